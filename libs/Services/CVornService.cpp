#include "Services/CVornService.h"

#include "Config/CVornCatalogManager.h"
#include "DcmCore/IDcmCtrl.h"
#include "Services/CVornComponent.h"

#include <algorithm>
#include <utility>

namespace JxTech
{

namespace
{

// Null, which is an assertion, while there is no service control manager.
std::shared_ptr<IScmCtrl> GetScm()
{
    auto spScm = QueryCtrl<IScmCtrl>("Scm");
    JX_ASSERT(spScm != nullptr);
    return spScm;
}

} // namespace

CVornService::~CVornService() = default;

JxResult CVornService::Initialize(const CInitializeParam& rParam)
{
    m_param = rParam;
    m_strTextKey = rParam.m_pszTextKey;
    if (const auto spScm = QueryCtrl<IScmCtrl>("Scm"); spScm != nullptr && !spScm->IsServiceAllowed(m_strTextKey))
    {
        return resS_OK;
    }
    CVornRegistry::Instance()->RegisterServiceKey(GetNumKey(), m_strTextKey);
    GetComponent()->AttachService(this);
    constexpr unsigned uMODE_SHIFT = 2;
    static_assert(eFLAG_PARTIAL_RESET >> uMODE_SHIFT == uMODE_PARTIAL_RESET &&
                  eFLAG_BUTTON >> uMODE_SHIFT == uMODE_BUTTON);
    return CVornConfigurable::Initialize(GetComponent()->GetThread(),
                                         (rParam.m_uFlags & (eFLAG_PARTIAL_RESET | eFLAG_BUTTON)) >> uMODE_SHIFT);
}

const char* CVornService::GetComponentTextKey() const
{
    return GetComponent()->GetName().CStr();
}

void CVornService::DoRegister()
{
    const JxResult resFolder = VornMakeRepositoryDir(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE,
                                                     eSTORAGE_ENTITY_SERVICES, GetTextKey());
    JX_ASSERT(JxSucceeded(resFolder));
    const JxResult resPublish = m_ctrl.Publish(m_strTextKey, this, this);
    JX_ASSERT(JxSucceeded(resPublish));
    RegisterConfig();

    if ((m_param.m_uFlags & eFLAG_MANAGED) == 0)
    {
        ServiceRegisterCompletedA();
    }
    else if (const auto spScm = GetScm())
    {
        spScm->RegisterService({
            .m_uNumKey = GetNumKey(),
            .m_strTextKey = m_strTextKey,
            .m_strDisplayName = CVornCatalogManager::Instance()->GetConfigObjDisplayName(
                GetComponentTextKey(), GetTextKey(), GetTextKey(), GetCatalogEntity()),
            .m_uComponent = GetComponent()->GetNumKey(),
            .m_eClass = m_param.m_eClass,
            .m_eStartupType = IScmCtrl::eSTARTUP_AUTOMATIC,
            .m_vecRelatedServices = m_param.m_vecRelatedServices,
            .m_vecDependencies = m_param.m_vecDependencies,
            .m_uStartOrder = m_param.m_uStartOrder,
            .m_uStartTimeoutMs = m_param.m_uStartTimeoutMs,
            .m_uStopTimeoutMs = m_param.m_uStopTimeoutMs,
        });
    }
}

void CVornService::ServiceRegisterCompletedA()
{
    GetComponent()->ServiceRegisterCompleted();
}

void CVornService::DoUnregister()
{
    if ((m_param.m_uFlags & eFLAG_MANAGED) == 0)
    {
        if (m_eRun != ERun::eNONE)
        {
            ServiceStopA();
        }
        ServiceUnregisterCompletedA();
    }
    else if (const auto spScm = GetScm())
    {
        spScm->UnregisterService(GetNumKey());
    }
}

void CVornService::ServiceUnregisterCompletedA()
{
    UnregisterConfig();
    m_ctrl.Withdraw();
    GetComponent()->ServiceUnregisterCompleted();
}

void CVornService::ReleasionFirstStep()
{
    m_pITimerService->StopTimer(&m_patience, 0);
    // When its component has waited too long for the stop.
    if (m_eRun != ERun::eNONE)
    {
        StopConfig();
        OnServiceStopped();
    }
    UnregisterConfig();
    m_ctrl.Withdraw();
    CVornConfigurable::ReleasionFirstStep();
}

void CVornService::ServiceStartA()
{
    // One that did not respond is started without a stop. Its former run must end first, or its settings would go with
    // the supplier.
    if (m_eRun != ERun::eNONE)
    {
        m_pITimerService->StartTimer(&m_patience, 0, m_param.m_uStartTimeoutMs / 2, nullptr, ITimerService::eONCE);
        EndRun(ERun::eENDING_FOR_NEXT);
        return;
    }

    {
        // While it was stopped nobody told it of the others; now it hears of those that run.
        CMutexLock lock(m_mutexRelated);
        m_vecRelatedStarted.EraseAll();
    }
    OnServiceStarting();
    if (!StartConfig())
    {
        NotifyStartCompleted(false);
        return;
    }
    m_eRun = ERun::eRUNNING;

    if (const auto spDcm = QueryCtrl<IDcmCtrl>("Dcm"))
    {
        CVornHwComponent::SInstance stMainboard;
        CVector<CVornHwComponent::SInstance> vecBoards;
        spDcm->GetMainboardInstance(stMainboard);
        spDcm->GetInstances(vecBoards);
        vecBoards.Append(stMainboard);
        for (const CVornHwComponent::SInstance& rstBoard : vecBoards)
        {
            SetRelatedServiceStarted(rstBoard.m_strName, true);
        }
    }

    if ((m_param.m_uFlags & eFLAG_ASYNC) != 0)
    {
        StartServiceA();
    }
    else
    {
        NotifyStartCompleted(StartServiceS());
    }
}

void CVornService::StartServiceA()
{
    JX_ASSERT_MSG(false, "An asynchronous service starts itself");
}

void CVornService::StopServiceA()
{
    JX_ASSERT_MSG(false, "An asynchronous service stops itself");
}

void CVornService::NotifyStartCompleted(bool bSuccess)
{
    if (IsEnding() || (bSuccess && m_eRun == ERun::eNONE))
    {
        return; // That run is over.
    }
    if (!bSuccess)
    {
        StopConfig();
        m_eRun = ERun::eNONE;
    }
    if ((m_param.m_uFlags & eFLAG_MANAGED) != 0)
    {
        if (const auto spScm = GetScm())
        {
            spScm->StartCompleted(GetNumKey(), bSuccess);
        }
    }
}

void CVornService::ServiceStopA()
{
    EndRun(ERun::eENDING);
}

void CVornService::EndRun(ERun eHow)
{
    const bool bEnding = IsEnding();
    m_eRun = eHow;
    if (bEnding)
    {
        return;
    }
    if ((m_param.m_uFlags & eFLAG_ASYNC) != 0)
    {
        StopServiceA();
    }
    else
    {
        NotifyStopCompleted(StopServiceS());
    }
}

void CVornService::NotifyStopCompleted(bool bSuccess)
{
    if (!IsEnding())
    {
        return; // Too late: that run was ended without it.
    }
    const bool bStartWaits = std::exchange(m_eRun, ERun::eNONE) == ERun::eENDING_FOR_NEXT;
    m_pITimerService->StopTimer(&m_patience, 0);
    StopConfig();
    OnServiceStopped();
    if (bStartWaits)
    {
        // The caller may still be clearing up.
        PostToThread([this] {
            if (!IsReleasing() && m_eRun == ERun::eNONE)
            {
                ServiceStartA();
            }
        });
    }
    else if ((m_param.m_uFlags & eFLAG_MANAGED) != 0)
    {
        if (const auto spScm = GetScm())
        {
            spScm->StopCompleted(GetNumKey(), bSuccess);
        }
    }
}

void CVornService::SPatience::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    if (!bStopped)
    {
        m_rService.NotifyStopCompleted(false);
    }
}

void CVornService::NotifyServiceStartedA(uint16_t uRelatedService)
{
    CString strTextKey;
    CVornRegistry::Instance()->GetTextKey(uRelatedService, strTextKey);
    SetRelatedServiceStarted(strTextKey, true);
    OnRelatedServiceStart(uRelatedService);
}

void CVornService::NotifyServiceStoppingA(uint16_t uRelatedService)
{
    CString strTextKey;
    CVornRegistry::Instance()->GetTextKey(uRelatedService, strTextKey);
    SetRelatedServiceStarted(strTextKey, false);
    if (OnRelatedServiceStop(uRelatedService))
    {
        AckServiceStopping(uRelatedService);
    }
}

void CVornService::AckServiceStopping(uint16_t uService)
{
    if (const auto spScm = GetScm())
    {
        spScm->AckServiceStopping(GetNumKey(), uService);
    }
}

void CVornService::SetRelatedServiceStarted(const CString& rstrTextKey, bool bStarted)
{
    CMutexLock lock(m_mutexRelated);
    const unsigned uPlace = m_vecRelatedStarted.Find(0, rstrTextKey);
    if (uPlace < m_vecRelatedStarted.GetSize())
    {
        m_vecRelatedStarted.Erase(uPlace);
    }
    if (bStarted)
    {
        m_vecRelatedStarted.Append(rstrTextKey);
    }
}

bool CVornService::IsRelatedServiceStarted(const CString& rstrTextKey) const
{
    const auto isIt = [&](const CString& rstrOther) { return rstrOther.CaseInsCmp(rstrTextKey.CStr()) == 0; };
    CMutexLock lock(m_mutexRelated);
    return isIt(m_strTextKey) || std::ranges::any_of(m_vecRelatedStarted, isIt);
}

void CVornService::GetRelatedServicesStartedTextKeys(CVector<CString>& rvecTextKeys) const
{
    {
        CMutexLock lock(m_mutexRelated);
        rvecTextKeys.Insert(rvecTextKeys.GetSize(), m_vecRelatedStarted);
    }
    rvecTextKeys.Sort();
}

void CVornService::GetComponentNameS(CString& rstrName)
{
    rstrName = GetComponent()->GetName();
}

void CVornService::GetComponentVersionS(uint32_t& ruVersion)
{
    ruVersion = GetComponent()->GetVersion();
}

CString CVornService::ConvertVersionToString(uint32_t uVersion)
{
    CString strVersion;
    strVersion.Format(0, "%u.%u.%u.%u", uVersion / 100000000, uVersion % 100000000 / 1000000, uVersion % 1000000 / 1000,
                      uVersion % 1000);
    return strVersion;
}

} // namespace JxTech
