#include "CallManager/CCallManager.h"

namespace JxTech
{

namespace
{

constexpr uint32_t uWATCHDOG_TIMEOUT_MS = 30000;

// False when the place does not hold the former.
bool Replace(auto& rpPlace, auto pFormer, auto pNew)
{
    if (rpPlace != pFormer)
    {
        return false;
    }
    rpPlace = pNew;
    return true;
}

} // namespace

JxResult CCallManager::InitializeCCallManager()
{
    return JX_ASSERT(JxSucceeded(RegisterECom(CLSID_CCallManager, &Create))) ? resS_OK : resFE_FAIL;
}

void CCallManager::FinalizeCCallManager()
{
    CMutexLock lock(ms_mutex);
    JX_ASSERT(ms_pInstance == nullptr);
    JX_ASSERT(JxSucceeded(UnregisterECom(CLSID_CCallManager)));
}

JxResult CCallManager::Create(IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject)
{
    CMutexLock lock(ms_mutex);
    if (ms_pInstance == nullptr)
    {
        ms_pInstance = new CCallManager(pOuterIEComUnknown);
    }
    else
    {
        ms_pInstance->NonDelegatingAddIfRef();
    }
    *ppObject = ms_pInstance;
    return resS_OK;
}

CCallManager::CCallManager(IEComUnknown* pOuterIEComUnknown) : CEComDelegatingUnknown(pOuterIEComUnknown)
{
    const JxResult res = Activate(nullptr, "CallManager", 0, CThread::eREAL_TIME_NORMAL);
    JX_ASSERT(JxSucceeded(res));
    Post([this] {
        m_pWatchdogHandle = CVornWatchdog::Instance()->Register("CallManager", uWATCHDOG_TIMEOUT_MS);
        m_pITimerService->StartTimer(this, uTIMER_WATCHDOG, uWATCHDOG_TIMEOUT_MS / 2, nullptr,
                                     ITimerService::eAFTER_SERVICE);
    });
}

CCallManager::~CCallManager()
{
    if (JX_ASSERT(m_pWatchdogHandle != nullptr))
    {
        CVornWatchdog::Instance()->Unregister(m_pWatchdogHandle);
    }
}

JxResult CCallManager::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    const JxResult res = OfferIf<ICallManager, ICallInterface>(this, riid, ppInterface)
                             ? resS_OK
                             : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
    JX_ASSERT(JxSucceeded(res));
    return res;
}

unsigned CCallManager::NonDelegatingReleaseIfRef()
{
    const unsigned uReferences = [this] {
        CMutexLock lock(ms_mutex);
        return CEComDelegatingUnknown::NonDelegatingReleaseIfRef();
    }();
    if (uReferences == 0)
    {
        Release(); // It waits for the thread, so not under the mutex.
    }
    return uReferences;
}

void CCallManager::UninitializeInstance(bool* pbDeleteThis)
{
    CEComDelegatingUnknown::UninitializeInstance(pbDeleteThis);
    *pbDeleteThis = false;
    JX_ASSERT(m_mapInterface.empty() && m_pCallRouter == nullptr && m_pObserver == nullptr);
    ms_pInstance = nullptr;
}

void CCallManager::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    if (bStopped)
    {
        return;
    }
    if (uTimer == uTIMER_WATCHDOG)
    {
        CVornWatchdog::Instance()->IAmAlive(m_pWatchdogHandle);
    }
    else
    {
        OnHuntTimeout(uTimer);
    }
}

bool CCallManager::Register(const std::function<bool()>& change)
{
    if (IsReleasing() || !OnThread(change))
    {
        return false;
    }
    AddIfRef();
    return true;
}

bool CCallManager::Unregister(const std::function<bool()>& change)
{
    if (IsReleasing() || !OnThread(change))
    {
        return false;
    }
    ReleaseIfRef();
    return true;
}

void CCallManager::RegisterCallInterface(const CCallInterfaceId& rId, ICallInterface* pCallInterface)
{
    const auto insert = [&] {
        CMutexLock lock(m_mutexInterfaces);
        return m_mapInterface.emplace(rId, pCallInterface).second;
    };
    JX_ASSERT(pCallInterface != nullptr && Register(insert));
}

void CCallManager::UnregisterCallInterface(const CCallInterfaceId& rId)
{
    const auto erase = [&] {
        CMutexLock lock(m_mutexInterfaces);
        return m_mapInterface.erase(rId) != 0;
    };
    JX_ASSERT(Unregister(erase));
}

void CCallManager::RegisterCallRouter(ICallRouter* pRouter)
{
    JX_ASSERT(pRouter != nullptr && Register([&] { return Replace(m_pCallRouter, nullptr, pRouter); }));
}

void CCallManager::UnregisterCallRouter(ICallRouter* pRouter)
{
    JX_ASSERT(pRouter != nullptr && Unregister([&] { return Replace(m_pCallRouter, pRouter, nullptr); }));
}

void CCallManager::RegisterCallPermission(ICallPermission* pPermission)
{
    JX_ASSERT(pPermission != nullptr && Register([&] { return Replace(m_pPermission, nullptr, pPermission); }));
}

void CCallManager::UnregisterCallPermission(ICallPermission* pPermission)
{
    JX_ASSERT(pPermission != nullptr && Unregister([&] { return Replace(m_pPermission, pPermission, nullptr); }));
}

JxResult CCallManager::AddCallObserver(ICallObserver* pObserver)
{
    if (pObserver == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    return Register([&] { return Replace(m_pObserver, nullptr, pObserver); }) ? resS_OK : resFE_FAIL;
}

JxResult CCallManager::RemoveCallObserver(ICallObserver* pObserver)
{
    if (pObserver == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    return Unregister([&] { return Replace(m_pObserver, pObserver, nullptr); }) ? resS_OK : resFE_FAIL;
}

std::vector<CCallInterfaceId> CCallManager::GetInterfaceIds()
{
    CMutexLock lock(m_mutexInterfaces);
    std::vector<CCallInterfaceId> vecIds;
    for (const auto& [rId, pInterface] : m_mapInterface)
    {
        vecIds.push_back(rId);
    }
    return vecIds;
}

unsigned CCallManager::GetNumberOfInterfaces()
{
    CMutexLock lock(m_mutexInterfaces);
    return static_cast<unsigned>(m_mapInterface.size());
}

void CCallManager::GetInterfaceInfo(const CCallInterfaceId& rId, CString& rstrE164, CString& rstrUsername,
                                    CString& rstrName)
{
    m_autoRouting.GetInterfaceInfo(rId, rstrE164, rstrUsername, rstrName);
}

void CCallManager::SetInterfaceInfo(const CCallInterfaceId& rEpId, const CString& rstrE164, const CString& rstrUsername,
                                    const CString& rstrName)
{
    Post([=, this] { m_autoRouting.SetInterfaceInfo(rEpId, rstrE164, rstrUsername, rstrName); });
}

void CCallManager::SetAutoRouteData(const CCallInterfaceId& rEpId, bool bAutoRoutable,
                                    std::vector<CCallInterfaceId> vecGatewayIds, const CCallInterfaceId& rDstId)
{
    Post([=, this] { m_autoRouting.SetAutoRouteData(rEpId, bAutoRoutable, vecGatewayIds, rDstId); });
}

void CCallManager::SetAutoRoutingEnable(bool bEnable)
{
    Post([=, this] { m_autoRouting.SetEnable(bEnable); });
}

void CCallManager::SetAutoRoutingCriteriaType(int nCriteriaType)
{
    Post([=, this] { m_autoRouting.SetCriteriaType(nCriteriaType); });
}

void CCallManager::SetAutoRoutingConfig(SAutoRoutingConfig stConfig)
{
    Post([=, this] { m_autoRouting.SetConfig(stConfig); });
}

void CCallManager::RefreshInterfacesInfo()
{
    Post([this] { m_autoRouting.RefreshInterfacesInfo(); });
}

} // namespace JxTech
