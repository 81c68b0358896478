/*
 * Keeps the list of registered services and moves them in rounds on its own thread. In a round the
 * services look again in start order, ended ones are removed, and then pending restarts and the
 * end of the initial start are checked. Start, stop and restart orders pass through WhenUnlocked,
 * which runs them at once or keeps them until the lock is released. A restart after changes may
 * let calls end first; it then stops all affected services before any of them starts again.
 */
#include "cp_Scm/CManagedService.h"

#include "Config/IVornConfigCtrl.h"
#include "Services/CVornService.h"

#include <algorithm>
#include <cstdio>

namespace JxTech
{

namespace
{

// This component's own service, which knows what operators want to run. All others wait for it.
constexpr uint16_t uSERVICE_CONTROL = 400;

// The service that ends calls, and takes no new ones, before a restart.
constexpr uint16_t uENDPOINT_ADMINISTRATION = 1500;

// type_identity_t keeps the arguments out of the deduction, so the callback's signature alone sets
// the types and the values convert to them. A requester that cannot be found gets no answer.
template <typename... TArguments>
void Answer(const CString& rstrRequester, void (IScmCallbackCtrl::*pfnResult)(TArguments...),
            std::type_identity_t<TArguments>... arguments)
{
    if (const auto spRequester = QueryCtrl<IScmCallbackCtrl>(rstrRequester))
    {
        (*spRequester.*pfnResult)(arguments...);
    }
}

} // namespace

CScmManager::CScmManager(uint32_t uAcknowledgeMs) : m_uAcknowledgeMs(uAcknowledgeMs) {}

CScmManager::~CScmManager()
{
    // OnComponentStopped may have withdrawn it already, so Withdraw has to bear a second call.
    Withdraw();
}

void CScmManager::Publish(const CVornThread& rThread)
{
    // Activation is needed once; a Publish after a Withdraw goes straight on to the registrations.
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
    const auto itService = std::ranges::find_if(m_vecServices, [&](const std::unique_ptr<CManagedService>& rpService) {
        return rpService->GetInfo().m_uNumKey == uService;
    });
    return itService == m_vecServices.end() ? nullptr : itService->get();
}

CScmManager::CManagedService* CScmManager::Find(const CString& rstrTextKey) const
{
    const auto itService = std::ranges::find_if(m_vecServices, [&](const std::unique_ptr<CManagedService>& rpService) {
        return rpService->GetInfo().m_strTextKey == rstrTextKey;
    });
    return itService == m_vecServices.end() ? nullptr : itService->get();
}

bool CScmManager::IsAvailable(uint16_t uService) const
{
    CManagedService* pService = Find(uService);
    // A service that has not registered is unavailable, so those that depend on it wait until it
    // comes.
    return pService != nullptr && pService->IsAvailable();
}

CVector<CString> CScmManager::GetTextKeys() const
{
    CVector<CString> vecTextKeys;
    for (const std::unique_ptr<CManagedService>& rpService : m_vecServices)
    {
        vecTextKeys.Append(rpService->GetInfo().m_strTextKey);
    }
    return vecTextKeys;
}

void CScmManager::RegisterService(const SServiceInfo& rstInfo)
{
    // A number can be registered once. A second registration is dropped and gets no
    // ServiceRegisterCompletedA.
    if (!JX_ASSERT(Find(rstInfo.m_uNumKey) == nullptr))
    {
        return;
    }
    SServiceInfo stInfo = rstInfo;
    stInfo.m_eStartupType = GetStartupType(rstInfo);
    // The control service does not find itself here, as it is not in the list yet, and services of
    // its own component are left out by m_uComponent. For a service of another component the
    // dependencies {300} become {300, 400}.
    if (const CManagedService* pServiceControl = Find(uSERVICE_CONTROL);
        pServiceControl != nullptr && pServiceControl->GetInfo().m_uComponent != stInfo.m_uComponent)
    {
        stInfo.m_vecDependencies.Append(uSERVICE_CONTROL);
    }
    m_vecServices.Append(std::make_unique<CManagedService>(*this, stInfo));
    QueueRound();
    m_fnOnServices();
    if (const auto spService = QueryCtrl<IVornServiceCtrl>(stInfo.m_strTextKey); JX_ASSERT(spService != nullptr))
    {
        spService->ServiceRegisterCompletedA();
    }
}

void CScmManager::SetStartupType(const CString& rstrTextKey, EStartupType eType, bool bUnitStarts)
{
    // Erased first, so that the new type replaces an earlier choice whatever Insert does with a
    // key that is present.
    m_mapStartupTypes.EraseElement(rstrTextKey);
    m_mapStartupTypes.Insert(rstrTextKey, eType);
    CManagedService* pService = Find(rstrTextKey);
    if (bUnitStarts && pService != nullptr && pService->GetInfo().m_eClass != eCLASS_SYSTEM)
    {
        pService->Want(eType != eSTARTUP_MANUAL);
    }
}

CScmManager::EStartupType CScmManager::GetStartupType(const SServiceInfo& rstInfo) const
{
    const EStartupType* peType = m_mapStartupTypes.FindPtr(rstInfo.m_strTextKey);
    // A choice of the operators has no effect on a system service, which keeps the type that it
    // registered with.
    return peType == nullptr || rstInfo.m_eClass == eCLASS_SYSTEM ? rstInfo.m_eStartupType : *peType;
}

void CScmManager::UnregisterService(uint16_t uService)
{
    if (CManagedService* pService = Find(uService); JX_ASSERT(pService != nullptr))
    {
        // Only asks for the end. The entry stays in the list until the machine has terminated and
        // a round forgets it.
        pService->Unregister();
    }
}

void CScmManager::StartCompleted(uint16_t uService, bool bSuccess)
{
    if (CManagedService* pService = Find(uService); JX_ASSERT(pService != nullptr))
    {
        // Does not go straight to the machine, as StopCompleted does, because a late success needs
        // a stop instead.
        pService->OnStartCompleted(bSuccess);
    }
}

void CScmManager::StopCompleted(uint16_t uService, bool bSuccess)
{
    if (CManagedService* pService = Find(uService); JX_ASSERT(pService != nullptr))
    {
        pService->PrivEvStopCompleted(bSuccess);
    }
}

void CScmManager::AckServiceStopping(uint16_t uService, uint16_t uStoppingService)
{
    if (CManagedService* pStopping = Find(uStoppingService)) // It may be gone already.
    {
        // uService is the listener that lets go; the entry to erase is kept by the stopping
        // service.
        pStopping->PrivEvAckServiceStopping(uService);
    }
}

void CScmManager::GetRegisteredServices(CVector<uint16_t>& rvecKeys, CVector<CString>& rvecTextKeys)
{
    for (const std::unique_ptr<CManagedService>& rpService : m_vecServices)
    {
        rvecKeys.Append(rpService->GetInfo().m_uNumKey);
    }
    rvecTextKeys = GetTextKeys();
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
    // Changes in quick succession share one round. If posting fails the flag stays false, so the
    // next call tries again.
    if (!m_bRoundQueued)
    {
        m_bRoundQueued = JxSucceeded(PostToThread([this] { RunRound(); }));
        JX_ASSERT(m_bRoundQueued);
    }
}

void CScmManager::RunRound()
{
    // Cleared before the services look, so that a change during this round queues another one
    // instead of being lost.
    m_bRoundQueued = false;
    for (CManagedService* pService : GetByStartOrder())
    {
        pService->LookAgain();
    }
    // Runs backwards because Forget erases the place: of the places 0 to 3, when 2 goes, the
    // former 3 moves to 2 and has been seen already.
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
    // Stable, so that equal start orders keep the order of registration: 20, 10, 20 gives the
    // second, the first, the third.
    std::ranges::stable_sort(vecServices, {},
                             [](const CManagedService* pService) { return pService->GetInfo().m_uStartOrder; });
    return vecServices;
}

void CScmManager::Forget(unsigned uPlace)
{
    // Held here until the end of the function, since its keys are needed after its place in the
    // list is gone.
    const std::unique_ptr<CManagedService> pEnded = std::move(*m_vecServices[uPlace]);
    m_vecServices.Erase(uPlace);
    for (const std::unique_ptr<CManagedService>& rpOther : m_vecServices)
    {
        // It cannot acknowledge any more, so this is done for it; otherwise a stopping service
        // would wait for the timeout.
        rpOther->PrivEvAckServiceStopping(pEnded->GetInfo().m_uNumKey);
    }
    // A lock ends with its holder, or the waiting orders would never run.
    if (m_strLockedBy == pEnded->GetInfo().m_strTextKey)
    {
        Unlock();
    }
    m_fnOnServices();
}

void CScmManager::AnnounceInitialStart()
{
    // Checked after every round. EvComponentsRestartCompleted queues one too, so the announcement
    // also comes when the components are done later than the last service.
    auto& rEvents = GetEventDispatcher<CServiceEventDispatcher>();
    // A service that failed, or waits for one that did, does not hold up the unit.
    if (!rEvents.IsServicesInitialStartCompleted() && IsAtRest() &&
        GetEventDispatcher<CComponentEventDispatcher>().IsComponentsRestartCompleted())
    {
        puts("******************************************************\n"
             "**************    Boot up completed      **************\n"
             "******************************************************");
        rEvents.EvServicesInitialStartCompletedA();
    }
}

bool CScmManager::IsAtRest() const
{
    // A queued round counts as movement, since it may still start or stop something.
    return !m_bRoundQueued &&
           std::ranges::none_of(m_vecServices,
                                [](const std::unique_ptr<CManagedService>& rpService) { return rpService->IsBusy(); });
}

void CScmManager::StartServices(const CString& rstrRequester, uint16_t uService)
{
    // The order may run long after this call has returned, so it holds copies and looks for the
    // service only when it runs.
    WhenUnlocked([this, rstrRequester, uService] {
        if (CManagedService* pService = Find(uService))
        {
            // Wanted before the report is asked for: ReportTo answers at once for a service at
            // rest, and a stopped one would be reported as not started before it had its chance.
            pService->Want(true);
            pService->ReportTo(rstrRequester, &IScmCallbackCtrl::EvStartResult);
        }
        else
        {
            Answer(rstrRequester, &IScmCallbackCtrl::EvStartResult, uService, false);
        }
    });
}

void CScmManager::Order(uint16_t uService, EOrder eOrder)
{
    WhenUnlocked([this, uService, eOrder] {
        CManagedService* pService = Find(uService);
        if (pService == nullptr)
        {
            return;
        }
        // A restart of a service that is not started becomes a plain start, as Want gets true for
        // everything but eSTOP.
        if (eOrder == EOrder::eRESTART && pService->IsStarted())
        {
            pService->BeginRestart();
        }
        else
        {
            pService->Want(eOrder != EOrder::eSTOP);
        }
    });
}

void CScmManager::LockServices(const CString& rstrRequester)
{
    // The holder may ask again and succeeds. When nobody holds the lock, it is granted only while
    // no service is on its way.
    const bool bSuccess = m_strLockedBy.IsEmpty() ? IsAtRest() : m_strLockedBy == rstrRequester;
    if (bSuccess)
    {
        m_strLockedBy = rstrRequester;
    }
    Answer(rstrRequester, &IScmCallbackCtrl::EvLockResult, bSuccess);
}

void CScmManager::UnlockServices(const CString& rstrRequester)
{
    const bool bSuccess = !m_strLockedBy.IsEmpty() && m_strLockedBy == rstrRequester;
    // Answered before Unlock, which runs the waiting orders at once.
    Answer(rstrRequester, &IScmCallbackCtrl::EvUnlockResult, bSuccess);
    if (bSuccess)
    {
        Unlock();
    }
}

void CScmManager::Unlock()
{
    m_strLockedBy.EraseAll();
    // The lock is released and the list taken out before the loop, so an order that comes to
    // WhenUnlocked from here runs directly and does not change what is being walked through.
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
    // An order that waits for the lock would also restart what is changed only after it.
    if (!IsRestartRequired())
    {
        // The changes no longer need a restart, so one that is draining or due is dropped as well.
        CancelRestart();
        return;
    }
    WhenUnlocked([this, rstrRequester, uDelayMs] {
        // A new request takes the place of one that is still draining, with its own delay and
        // requester.
        EndDraining();
        // Asked again because the order may have waited for the lock. Without a delay, or without
        // the service that drains, the restart comes at once; when nothing needs it any more,
        // Restart finds no services and does nothing.
        if (uDelayMs == 0 || !IsAvailable(uENDPOINT_ADMINISTRATION) || !IsRestartRequired())
        {
            Restart(rstrRequester);
            return;
        }
        m_bDraining = true;
        m_strRestartRequester = rstrRequester;
        GetEventDispatcher<CServiceEventDispatcher>().EvDrainingRequestedA(uENDPOINT_ADMINISTRATION);
        // The upper limit for draining: with 60000 the restart is due after a minute at the
        // latest, even if calls go on, and then only the lock can hold it up.
        const JxResult res =
            m_pITimerService->StartTimer(this, eTIMER_DRAINING, uDelayMs, nullptr, ITimerService::eONCE);
        JX_ASSERT(JxSucceeded(res));
    });
}

void CScmManager::CancelRestart()
{
    // Covers both phases: the flag disarms an action that already waits for the lock, and
    // EndDraining ends a wait for calls.
    m_bRestartDue = false;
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
        // Clears m_bDraining, so of the event and the timer only the first to come has an effect.
        EndDraining();
        m_bRestartDue = true;
        WhenUnlocked([this] {
            // CancelRestart may have cleared the flag during the wait. Taking it here also lets
            // only one of several waiting actions restart.
            if (std::exchange(m_bRestartDue, false))
            {
                Restart(m_strRestartRequester);
            }
        });
    }
}

void CScmManager::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    if (!bStopped)
    {
        // Time that has run out counts as completed draining.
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
        // Comes before ReportTo, which would otherwise find the service still started and report
        // success at once. With the flag set the answer waits until EndRestart.
        pService->BeginRestart();
        pService->ReportTo(rstrRequester, &IScmCallbackCtrl::EvRestartResult);
    }
}

void CScmManager::StartRestartedServices()
{
    // All of them stop first: who waits for the services to be back then sees them go and come once.
    if (std::ranges::none_of(m_vecServices, [](const std::unique_ptr<CManagedService>& rpService) {
            return rpService->IsRestarting() && !rpService->HasStopped();
        }))
    {
        // Reached only when the last restarting service has stopped: with A stopped and B still
        // stopping, both keep their flag, and the round after B's stop releases them together,
        // lowest start order first.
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
