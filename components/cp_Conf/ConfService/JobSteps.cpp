#include "ConfService/JobSteps.h"

#include "ConfService/CConfService.h"
#include "DcmCore/IDcmCtrl.h"

namespace JxTech
{

namespace
{

constexpr uint64_t uFIRST_LOCK_RETRY_MS = 500;
constexpr uint64_t uLAST_LOCK_RETRY_MS = 4000;
constexpr uint64_t uANSWER_TIMEOUT_MS = 10000;

bool ListServicesAndBoards(CVector<uint16_t>& rvecKeys, CVector<CString>& rvecNames)
{
    const auto spScm = QueryCtrl<IScmCtrl>("Scm");
    const auto spDcm = QueryCtrl<IDcmCtrl>("Dcm");
    if (spScm == nullptr || spDcm == nullptr)
    {
        return false;
    }
    CVector<CVornHwComponent*> vecBoards;
    spScm->GetRegisteredServices(rvecKeys, rvecNames);
    spDcm->GetHwComponents(vecBoards);
    for (const CVornHwComponent* pBoard : vecBoards)
    {
        rvecKeys.Append(pBoard->GetNumKey());
        rvecNames.Append(pBoard->GetTextKey());
    }
    return true;
}

} // namespace

void SaveSettings()
{
    CVector<uint16_t> vecKeys;
    CVector<CString> vecNames;
    ListServicesAndBoards(vecKeys, vecNames);
    for (const CString& rstrName : vecNames)
    {
        if (const auto spConfig = QueryCtrl<IVornIEConfigCtrl>(rstrName))
        {
            CBlob blobSettings;
            spConfig->ExportConfigS(blobSettings); // This saves what has changed.
        }
    }
}

void CConfStep::FailAndStop()
{
    m_rService.DeferStop();
    m_onDone(false);
}

void CConfScmLockingState::ActivatedAction()
{
    m_uRetryDelayMs = uFIRST_LOCK_RETRY_MS;
    EvTimeout();
}

void CConfScmLockingState::EvTimeout()
{
    const auto spScm = QueryCtrl<IScmCtrl>("Scm");
    if (spScm == nullptr || m_rService.IsShuttingDown())
    {
        m_onDone(false);
        return;
    }
    spScm->LockServices(CConfService::szTEXT_KEY);
}

void CConfScmLockingState::EvScmLocked(bool bSuccess)
{
    if (bSuccess || m_uRetryDelayMs > uLAST_LOCK_RETRY_MS)
    {
        m_onDone(bSuccess);
        return;
    }
    StartTimer(m_uRetryDelayMs);
    m_uRetryDelayMs *= 2;
}

void CConfScmUnlockingState::ActivatedAction()
{
    const auto spScm = QueryCtrl<IScmCtrl>("Scm");
    if (spScm == nullptr)
    {
        m_onDone(false);
        return;
    }
    spScm->UnlockServices(CConfService::szTEXT_KEY);
}

void CConfBatchState::DoActions(void (IVornConfigCtrl::*pfnAction)(const CString&, const CString&))
{
    CVector<uint16_t> vecKeys;
    CVector<CString> vecNames;
    if (!ListServicesAndBoards(vecKeys, vecNames))
    {
        m_onDone(false);
        return;
    }

    m_vecAwaited.clear();
    m_bSuccess = true;
    for (unsigned u = 0; u < vecKeys.GetSize(); ++u)
    {
        // One that is about to stop would never answer.
        const auto spConfig = QueryCtrl<IVornConfigCtrl>(*vecNames[u]);
        if (spConfig != nullptr && m_rService.IsRelatedServiceStarted(*vecNames[u]))
        {
            m_vecAwaited.push_back(*vecKeys[u]);
            (*spConfig.*pfnAction)(CConfService::szTEXT_KEY, m_rstrCredentials);
        }
    }
    if (m_vecAwaited.empty())
    {
        m_onDone(true);
        return;
    }
    StartTimer(uANSWER_TIMEOUT_MS);
}

void CConfBatchState::ProcessAck(uint16_t uService, bool bSuccess)
{
    if (std::erase(m_vecAwaited, uService) == 0)
    {
        return;
    }
    m_bSuccess &= bSuccess;
    if (m_vecAwaited.empty())
    {
        m_onDone(m_bSuccess);
    }
}

void CConfServiceLockingState::ActivatedAction()
{
    DoActions(&IVornConfigCtrl::LockConfigA);
}

void CConfServiceUnlockingState::ActivatedAction()
{
    DoActions(&IVornConfigCtrl::UnlockConfigA);
}

void CConfThreadState::ActivatedAction()
{
    m_bStopThread = false;
    m_pThread = std::make_unique<CThread>();
    if (JxFailed(m_pThread->StartThread(&ThreadEntry, this, m_stThread.m_pszName, 0, CThread::eNORMAL)))
    {
        m_onDone(false);
    }
}

void CConfThreadState::EvServiceStop()
{
    m_rService.DeferStop();
    m_bStopThread = true;
}

void* CConfThreadState::ThreadEntry(void* pThis)
{
    auto& rThis = *static_cast<CConfThreadState*>(pThis);
    CVornWatchdog& rWatchdog = *CVornWatchdog::Instance();
    rThis.m_pWatchdogHandle = rWatchdog.Register(rThis.m_stThread.m_pszName, rThis.m_stThread.m_uWatchdogMs);
    const bool bSuccess = rThis.m_work();
    rWatchdog.Unregister(rThis.m_pWatchdogHandle);
    rThis.m_rService.PostToThread([&rThis, bSuccess] { rThis.m_onDone(bSuccess); });
    return nullptr;
}

} // namespace JxTech
