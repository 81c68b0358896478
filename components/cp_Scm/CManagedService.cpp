/*
 * Drives one registered service through start, stop and end by answering what the life cycle state
 * machine asks: which state is desired, and whether a start or a stop may happen now. The desire
 * comes from the flags of this object, the permission from the other services in the manager's
 * list. Requests go out through the service's IVornServiceCtrl, and a one-shot timer stands in for
 * an answer that does not come. A state change queues a round of the manager, in which the others
 * look again, so starts and stops spread along the dependencies.
 */
#include "cp_Scm/CManagedService.h"

#include "Services/CVornService.h"

#include <algorithm>

namespace JxTech
{

// A manual service begins unwanted and stays stopped until Want(true); with any other startup type
// it is wanted at once.
CScmManager::CManagedService::CManagedService(CScmManager& rManager, const SServiceInfo& rstInfo)
    : CServiceLifeCycleStateMachine(rstInfo.m_strTextKey), m_rManager(rManager), m_stInfo(rstInfo),
      m_bWanted(rstInfo.m_eStartupType != eSTARTUP_MANUAL)
{
}

CScmManager::CManagedService::~CManagedService()
{
    if (m_rManager.m_pITimerService != nullptr)
    {
        // StartTimer names this object as the receiver, so no timer may outlive it.
        m_rManager.m_pITimerService->DropAllTimers(this);
    }
}

void CScmManager::CManagedService::LookAgain()
{
    // A new machine has no state yet and needs Start; in later rounds it only checks its
    // conditions again. m_bEnded keeps a service that has ended from being started anew.
    if (GetCurrentState() == eSTATE_NONE && !m_bEnded)
    {
        Start();
    }
    else
    {
        PrivEvStateChanged();
    }
}

bool CScmManager::CManagedService::HasStopped() const
{
    const EState eState = GetCurrentState();
    // A service that does not respond counts as stopped, or the restart of the others and the
    // waiting requester would hang on it.
    return eState == eSTATE_STOPPED_IDLE || eState == eSTATE_NOT_RESPONDING || m_bEnded;
}

bool CScmManager::CManagedService::IsBusy() const
{
    const EState eState = GetCurrentState();
    // A restarting service is busy even while it rests between its stop and its start, so that
    // IsAtRest does not hold in that gap and nobody gets the lock there.
    return m_bRestarting || eState == eSTATE_STARTING || eState == eSTATE_STOP_PENDING || eState == eSTATE_STOPPING;
}

void CScmManager::CManagedService::Want(bool bStarted)
{
    m_bWanted = bStarted;
    PrivEvDesiredStateChanged();
}

void CScmManager::CManagedService::Unregister()
{
    m_bUnregistering = true;
    PrivEvDesiredStateChanged();
}

void CScmManager::CManagedService::BeginRestart()
{
    // m_bWanted stays as it is: a Want(false) during the restart still counts after EndRestart,
    // and the service then remains stopped.
    m_bRestarting = true;
    PrivEvDesiredStateChanged();
}

void CScmManager::CManagedService::EndRestart()
{
    m_bRestarting = false;
    PrivEvDesiredStateChanged();
}

void CScmManager::CManagedService::ReportTo(const CString& rstrRequester, FResult pfnResult)
{
    m_strRequester = rstrRequester;
    m_pfnResult = pfnResult;
    ReportAtRest();
}

void CScmManager::CManagedService::ReportAtRest()
{
    const bool bStarted = GetCurrentState() == eSTATE_STARTED_IDLE;
    if (m_pfnResult != nullptr && !m_bRestarting && (bStarted || HasStopped()))
    {
        // Cleared before the call, so that one request gets one answer even if the state changes
        // again meanwhile.
        const FResult pfnResult = std::exchange(m_pfnResult, nullptr);
        if (const auto spRequester = QueryCtrl<IScmCallbackCtrl>(m_strRequester))
        {
            (*spRequester.*pfnResult)(m_stInfo.m_uNumKey, bStarted);
        }
    }
}

CScmManager::CManagedService::EDesiredState CScmManager::CManagedService::GetDesiredState()
{
    // Unregistering outweighs everything, and a restart outweighs the wish: wanted and restarting
    // gives eDESIRED_STOPPED, and EndRestart turns it back into eDESIRED_STARTED.
    return m_bUnregistering ? eDESIRED_END : m_bWanted && !m_bRestarting ? eDESIRED_STARTED : eDESIRED_STOPPED;
}

bool CScmManager::CManagedService::IsAvailable()
{
    // Asks down the whole chain of dependencies. If A needs B, B needs C, and C is to stop, then C
    // is unavailable, so B is too, and A as well, although all three are still started.
    return GetCurrentState() == eSTATE_STARTED_IDLE && GetDesiredState() == eDESIRED_STARTED && CanStart();
}

bool CScmManager::CManagedService::CanStart()
{
    return std::ranges::all_of(m_stInfo.m_vecDependencies,
                               [&](uint16_t uDependency) { return m_rManager.IsAvailable(uDependency); });
}

CVector<CString> CScmManager::CManagedService::GetMissing() const
{
    CVector<CString> vecMissing;
    for (const uint16_t uDependency : m_stInfo.m_vecDependencies)
    {
        // A dependency that has not registered is missing too. The manager has no entry for it, so
        // its text key comes from the registry.
        if (!m_rManager.IsAvailable(uDependency))
        {
            CString strTextKey;
            CVornRegistry::Instance()->GetTextKey(uDependency, strTextKey);
            vecMissing.Append(strTextKey);
        }
    }
    return vecMissing;
}

bool CScmManager::CManagedService::CanStop()
{
    // Whoever depends on this service has to stop first, so a chain goes down from its far end.
    // Find gives a place, and one below the size means that the key is among the dependencies.
    return m_vecUnacknowledged.IsEmpty() &&
           std::ranges::none_of(m_rManager.m_vecServices, [&](const std::unique_ptr<CManagedService>& rpOther) {
               const CVector<uint16_t>& rvecDependencies = rpOther->m_stInfo.m_vecDependencies;
               return (rpOther->IsStarted() || rpOther->GetCurrentState() == eSTATE_STARTING) &&
                      rvecDependencies.Find(0, m_stInfo.m_uNumKey) < rvecDependencies.GetSize();
           });
}

void CScmManager::CManagedService::OnStateChanged()
{
    // The round is posted rather than run here, so that the other services do not move in the
    // middle of this transition.
    m_rManager.QueueRound();
    ReportAtRest();
}

void CScmManager::CManagedService::DoStart()
{
    const auto spService = QueryCtrl<IVornServiceCtrl>(GetName());
    if (!JX_ASSERT(spService != nullptr))
    {
        // Nobody is there to answer, so the start fails now instead of after the timeout.
        PrivEvStartCompleted(false);
        return;
    }
    StartTimer(eTIMER_ANSWER, m_stInfo.m_uStartTimeoutMs);
    spService->ServiceStartA();
}

void CScmManager::CManagedService::DoStop()
{
    const auto spService = QueryCtrl<IVornServiceCtrl>(GetName());
    if (!JX_ASSERT(spService != nullptr))
    {
        PrivEvStopCompleted(false);
        return;
    }
    StartTimer(eTIMER_ANSWER, m_stInfo.m_uStopTimeoutMs);
    spService->ServiceStopA();
}

// The timer of an answer may go on: it ends only a start or a stop, and each of these begins it anew.
void CScmManager::CManagedService::OnStartCompleted(bool bSuccess)
{
    const EState eState = GetCurrentState();
    // In these two states the machine takes the service for stopped, so the late success is
    // answered with a stop and kept from the machine. All other answers go on to it.
    if (bSuccess && (eState == eSTATE_STOPPED_IDLE || eState == eSTATE_START_PENDING))
    {
        // It had been given up, and is not wanted any more.
        if (const auto spService = QueryCtrl<IVornServiceCtrl>(GetName()))
        {
            spService->ServiceStopA();
        }
        return;
    }
    PrivEvStartCompleted(bSuccess);
}

void CScmManager::CManagedService::OnTerminate()
{
    // The flag only marks the object, which is still inside a call of its own state machine;
    // RunRound removes it later.
    m_bEnded = true;
    if (const auto spService = QueryCtrl<IVornServiceCtrl>(GetName()); JX_ASSERT(spService != nullptr))
    {
        spService->ServiceUnregisterCompletedA();
    }
}

bool CScmManager::CManagedService::Listens(const CManagedService& rTo) const
{
    return this != &rTo && std::ranges::any_of(m_stInfo.m_vecRelatedServices, [&](uint16_t uRelated) {
               return uRelated == rTo.m_stInfo.m_uNumKey || uRelated == uALL_SERVICES;
           });
}

void CScmManager::CManagedService::OnStartedIdle()
{
    const auto notify = [](const CManagedService& rListener, const CManagedService& rStarted) {
        if (const auto spListener = QueryCtrl<IVornServiceCtrl>(rListener.GetName());
            spListener != nullptr && rListener.Listens(rStarted))
        {
            spListener->NotifyServiceStartedA(rStarted.m_stInfo.m_uNumKey);
        }
    };
    // Tells both directions, so the order of starting does not matter: started listeners hear of
    // this service, and it hears of those that it listens to and that were there before. Listens
    // excludes the service itself.
    for (const std::unique_ptr<CManagedService>& rpOther : m_rManager.m_vecServices)
    {
        if (rpOther->GetCurrentState() == eSTATE_STARTED_IDLE)
        {
            notify(*rpOther, *this);
            notify(*this, *rpOther);
        }
    }
}

void CScmManager::CManagedService::OnStopNeeded()
{
    m_vecUnacknowledged.EraseAll();
    for (const std::unique_ptr<CManagedService>& rpListener : m_rManager.m_vecServices)
    {
        if (rpListener->Listens(*this) && rpListener->IsStarted())
        {
            if (const auto spListener = QueryCtrl<IVornServiceCtrl>(rpListener->GetName()))
            {
                // Entered before the notification, so that the acknowledgement finds its entry. A
                // listener without a control is left out, since it could not acknowledge.
                m_vecUnacknowledged.Append(rpListener->m_stInfo.m_uNumKey);
                spListener->NotifyServiceStoppingA(m_stInfo.m_uNumKey);
            }
        }
    }
    if (!m_vecUnacknowledged.IsEmpty())
    {
        StartTimer(eTIMER_ACKNOWLEDGEMENTS, m_rManager.m_uAcknowledgeMs);
    }
}

void CScmManager::CManagedService::OnAckServiceStopping(uint16_t uListener)
{
    m_vecUnacknowledged.Erase(m_vecUnacknowledged.Find(0, uListener));
    // With the last acknowledgement CanStop may become true, so the machine has to check again.
    PrivEvStateChanged();
}

void CScmManager::CManagedService::StartTimer(ETimer eTimer, uint32_t uTimeoutMs)
{
    const JxResult res =
        m_rManager.m_pITimerService->StartTimer(this, eTimer, uTimeoutMs, nullptr, ITimerService::eONCE);
    JX_ASSERT(JxSucceeded(res));
}

void CScmManager::CManagedService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    if (bStopped)
    {
        return;
    }
    if (uTimer == eTIMER_ANSWER)
    {
        PrivEvTimeout();
    }
    else
    {
        // Listeners that are still silent are waited for no longer. Services that depend on this
        // one still hold up the stop through CanStop.
        m_vecUnacknowledged.EraseAll();
        PrivEvStateChanged();
    }
}

} // namespace JxTech
