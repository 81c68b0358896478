#include "cp_Scm/CManagedService.h"

#include "Config/IVornConfigCtrl.h"
#include "Services/CVornService.h"

#include <algorithm>
#include <cstdio>

namespace JxTech
{

namespace
{

// The service that ends calls, and takes no new ones, before a restart.
constexpr uint16_t uENDPOINT_ADMINISTRATION = 1500;

template <typename... TArguments>
void Answer(const CString& rstrRequester, void (IScmCallbackCtrl::*pfnResult)(TArguments...), std::type_identity_t<TArguments>... arguments)
{
    if (const auto spRequester = QueryCtrl<IScmCallbackCtrl>(rstrRequester))
    {
        (*spRequester.*pfnResult)(arguments...);
    }
}

} // namespace

CScmManager::CScmManager(uint32_t uAcknowledgeMs) : m_uAcknowledgeMs(uAcknowledgeMs)
{
}

CScmManager::~CScmManager()
{
    Withdraw();
}

void CScmManager::Publish(const CVornThread& rThread)
{
    if (m_pIActivationService == nullptr)
    {
        const auto thread = CEComPtr<IEComUnknown>::Attach(rThread.GetIEComUnknown());
        const JxResult res = Activate(thread.Get());
        JX_ASSERT(JxSucceeded(res));
    }
    const JxResult res = m_ctrl.Publish("Scm", this, this);
    JX_ASSERT(JxSucceeded(res));
    GetEventDispatcher<CComponentEventDispatcher>().RegisterListener(this, this);
    GetEventDispatcher<CServiceEventDispatcher>().RegisterListener(this, this);
}

void CScmManager::Withdraw()
{
    GetEventDispatcher<CServiceEventDispatcher>().UnregisterListener(this);
    GetEventDispatcher<CComponentEventDispatcher>().UnregisterListener(this);
    m_ctrl.Withdraw();
}

CScmManager::CManagedService* CScmManager::Find(uint16_t uService) const
{
    const auto itService = std::ranges::find_if(m_vecServices, [&](const std::unique_ptr<CManagedService>& rpService)
                                                { return rpService->GetInfo().m_uNumKey == uService; });
    return itService == m_vecServices.end() ? nullptr : itService->get();
}

void CScmManager::RegisterService(const SServiceInfo& rstInfo)
{
    if (!JX_ASSERT(Find(rstInfo.m_uNumKey) == nullptr))
    {
        return;
    }
    m_vecServices.Append(std::make_unique<CManagedService>(*this, rstInfo));
    QueueRound();
    if (const auto spService = QueryCtrl<IVornServiceCtrl>(rstInfo.m_strTextKey); JX_ASSERT(spService != nullptr))
    {
        spService->ServiceRegisterCompletedA();
    }
}

void CScmManager::UnregisterService(uint16_t uService)
{
    if (CManagedService* pService = Find(uService); JX_ASSERT(pService != nullptr))
    {
        pService->Unregister();
    }
}

void CScmManager::StartCompleted(uint16_t uService, bool bSuccess)
{
    if (CManagedService* pService = Find(uService); JX_ASSERT(pService != nullptr))
    {
        pService->OnStartCompleted(bSuccess);
    }
}

void CScmManager::StopCompleted(uint16_t uService, bool bSuccess)
{
    if (CManagedService* pService = Find(uService); JX_ASSERT(pService != nullptr))
    {
        pService->OnStopCompleted(bSuccess);
    }
}

void CScmManager::AckServiceStopping(uint16_t uService, uint16_t uStoppingService)
{
    if (CManagedService* pStopping = Find(uStoppingService)) // It may be gone already.
    {
        pStopping->PrivEvAckServiceStopping(uService);
    }
}

void CScmManager::GetRegisteredServices(CVector<uint16_t>& rvecKeys, CVector<CString>& rvecTextKeys)
{
    for (const std::unique_ptr<CManagedService>& rpService : m_vecServices)
    {
        rvecKeys.Append(rpService->GetInfo().m_uNumKey);
        rvecTextKeys.Append(rpService->GetInfo().m_strTextKey);
    }
}

bool CScmManager::GetServiceClass(uint16_t uService, EClass& reClass)
{
    const CManagedService* pService = Find(uService);
    if (pService != nullptr)
    {
        reClass = pService->GetInfo().m_eClass;
    }
    return pService != nullptr;
}

void CScmManager::QueueRound()
{
    if (!m_bRoundQueued)
    {
        m_bRoundQueued = JxSucceeded(PostToThread([this] { RunRound(); }));
        JX_ASSERT(m_bRoundQueued);
    }
}

void CScmManager::RunRound()
{
    m_bRoundQueued = false;
    for (CManagedService* pService : GetByStartOrder())
    {
        pService->LookAgain();
    }
    for (unsigned u = m_vecServices.GetSize(); u-- > 0;)
    {
        if ((*m_vecServices[u])->IsEnded())
        {
            Forget(u);
        }
    }
    StartRestartedServices();
    AnnounceInitialStart();
}

CVector<CScmManager::CManagedService*> CScmManager::GetByStartOrder() const
{
    CVector<CManagedService*> vecServices;
    vecServices.ReserveCapacity(m_vecServices.GetSize());
    for (const std::unique_ptr<CManagedService>& rpService : m_vecServices)
    {
        vecServices.Append(rpService.get());
    }
    std::ranges::stable_sort(vecServices, {}, [](const CManagedService* pService) { return pService->GetInfo().m_uStartOrder; });
    return vecServices;
}

void CScmManager::Forget(unsigned uPlace)
{
    const std::unique_ptr<CManagedService> pEnded = std::move(*m_vecServices[uPlace]);
    m_vecServices.Erase(uPlace);
    for (const std::unique_ptr<CManagedService>& rpOther : m_vecServices)
    {
        rpOther->PrivEvAckServiceStopping(pEnded->GetInfo().m_uNumKey);
    }
    if (m_strLockedBy == pEnded->GetInfo().m_strTextKey)
    {
        Unlock();
    }
}

void CScmManager::AnnounceInitialStart()
{
    auto& rEvents = GetEventDispatcher<CServiceEventDispatcher>();
    // A service that failed, or waits for one that did, does not hold up the unit.
    if (!rEvents.IsServicesInitialStartCompleted() && IsSettled() &&
        GetEventDispatcher<CComponentEventDispatcher>().IsComponentsRestartCompleted())
    {
        puts("******************************************************\n"
             "**************    Boot up completed      **************\n"
             "******************************************************");
        rEvents.EvServicesInitialStartCompletedA();
    }
}

bool CScmManager::IsSettled() const
{
    return !m_bRoundQueued && std::ranges::none_of(m_vecServices, [](const std::unique_ptr<CManagedService>& rpService) { return rpService->IsBusy(); });
}

void CScmManager::StartServices(const CString& rstrRequester, uint16_t uService)
{
    WhenUnlocked([this, rstrRequester, uService]
    {
        if (CManagedService* pService = Find(uService))
        {
            pService->Want(true);
            pService->ReportTo(rstrRequester, &IScmCallbackCtrl::EvStartResult);
        }
        else
        {
            Answer(rstrRequester, &IScmCallbackCtrl::EvStartResult, uService, false);
        }
    });
}

void CScmManager::LockServices(const CString& rstrRequester)
{
    const bool bSuccess = m_strLockedBy.IsEmpty() ? IsSettled() : m_strLockedBy == rstrRequester;
    if (bSuccess)
    {
        m_strLockedBy = rstrRequester;
    }
    Answer(rstrRequester, &IScmCallbackCtrl::EvLockResult, bSuccess);
}

void CScmManager::UnlockServices(const CString& rstrRequester)
{
    const bool bSuccess = !m_strLockedBy.IsEmpty() && m_strLockedBy == rstrRequester;
    Answer(rstrRequester, &IScmCallbackCtrl::EvUnlockResult, bSuccess);
    if (bSuccess)
    {
        Unlock();
    }
}

void CScmManager::Unlock()
{
    m_strLockedBy.EraseAll();
    for (const std::function<void()>& rfn : std::exchange(m_vecWhenUnlocked, {}))
    {
        rfn();
    }
}

void CScmManager::WhenUnlocked(std::function<void()> fn)
{
    if (m_strLockedBy.IsEmpty())
    {
        fn();
    }
    else
    {
        m_vecWhenUnlocked.Append(std::move(fn));
    }
}

void CScmManager::RestartRequiredServices(const CString& rstrRequester, uint32_t uDelayMs)
{
    WhenUnlocked([this, rstrRequester, uDelayMs]
    {
        EndDraining();
        CManagedService* pCalls = Find(uENDPOINT_ADMINISTRATION);
        if (uDelayMs == 0 || pCalls == nullptr || !pCalls->IsAvailable() || !IsRestartRequired())
        {
            Restart(rstrRequester);
            return;
        }
        m_bDraining = true;
        m_strRestartRequester = rstrRequester;
        GetEventDispatcher<CServiceEventDispatcher>().EvDrainingRequestedA(uENDPOINT_ADMINISTRATION);
        const JxResult res = m_pITimerService->StartTimer(this, eTIMER_DRAINING, uDelayMs, nullptr, ITimerService::eONCE);
        JX_ASSERT(JxSucceeded(res));
    });
}

void CScmManager::CancelRestart()
{
    EndDraining();
}

void CScmManager::EndDraining()
{
    if (m_bDraining)
    {
        m_bDraining = false;
        StopTimer(eTIMER_DRAINING);
        GetEventDispatcher<CServiceEventDispatcher>().EvDrainingCancelledA(uENDPOINT_ADMINISTRATION);
    }
}

void CScmManager::EvDrainingCompletedA(uint32_t uService)
{
    // Others drain calls too.
    if (m_bDraining && uService == uENDPOINT_ADMINISTRATION)
    {
        EndDraining();
        WhenUnlocked([this] { Restart(m_strRestartRequester); });
    }
}

void CScmManager::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    if (!bStopped)
    {
        EvDrainingCompletedA(uENDPOINT_ADMINISTRATION);
    }
}

CVector<CScmManager::CManagedService*> CScmManager::GetServicesToRestart() const
{
    CVector<CManagedService*> vecServices;
    for (const std::unique_ptr<CManagedService>& rpService : m_vecServices)
    {
        // A system service only restarts with the unit.
        if (rpService->GetInfo().m_eClass != eCLASS_SYSTEM && rpService->IsStarted())
        {
            const auto spConfig = QueryCtrl<IVornConfigCtrl>(rpService->GetName());
            if (spConfig != nullptr && spConfig->IsRestartNeededS())
            {
                vecServices.Append(rpService.get());
            }
        }
    }
    return vecServices;
}

void CScmManager::Restart(const CString& rstrRequester)
{
    // First all answers, which take their time, then the first change.
    for (CManagedService* pService : GetServicesToRestart())
    {
        pService->BeginRestart();
        pService->ReportTo(rstrRequester, &IScmCallbackCtrl::EvRestartResult);
    }
}

void CScmManager::StartRestartedServices()
{
    // All of them stop first: who waits for the services to be back then sees them go and come once.
    if (std::ranges::none_of(m_vecServices, [](const std::unique_ptr<CManagedService>& rpService)
                             { return rpService->IsRestarting() && rpService->IsStarted(); }))
    {
        for (CManagedService* pService : GetByStartOrder())
        {
            if (pService->IsRestarting())
            {
                pService->EndRestart();
            }
        }
    }
}

} // namespace JxTech
