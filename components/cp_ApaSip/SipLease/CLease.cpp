/*
 * Drives a lease through a table of nested states, from the wish to have it to its return to the
 * server. Public calls set flags and raise events; timers and the context raise the others. An
 * attempt creates a context, which lives until the ATTEMPT state is left, and a failure leads to
 * WAIT, which chooses the time of the next. Cancelled attempts come back to IDLE, where OnIdle
 * looks at m_bTerminateRequested, m_uDelayMs, m_bWanted and m_bNetworkReady to decide what
 * follows. Flags must therefore be set before their event is raised.
 */
#include "SipLease/CLease.h"

#include "Crypto/CSecurePrng.h"

namespace JxTech
{

namespace
{

constexpr double fMS_PER_MINUTE = 60000;
constexpr uint32_t uLONGEST_PERIOD_MS = 40000; // Somebody may be calling for help, again and again.

// uLimit must not be 0. The result may be 0, which means no delay.
uint32_t DrawBelow(uint32_t uLimit)
{
    return DrawRandom() % uLimit;
}

} // namespace

// One row per state, in the order of the enumeration: the parent, then the child entered with it.
// Entering ATTEMPT thus starts REQUESTING.
const CLease::SState CLease::ms_astSTATES[] = {
    {eSTATE_NONE, eSTATE_IDLE},       // ROOT
    {eSTATE_ROOT, eSTATE_NONE},       // IDLE
    {eSTATE_ROOT, eSTATE_NONE},       // PAUSE
    {eSTATE_ROOT, eSTATE_NONE},       // WAIT
    {eSTATE_ROOT, eSTATE_REQUESTING}, // ATTEMPT
    {eSTATE_ATTEMPT, eSTATE_NONE},    // REQUESTING
    {eSTATE_ATTEMPT, eSTATE_NONE},    // GRANTED
    {eSTATE_ATTEMPT, eSTATE_NONE},    // REFRESHING
    {eSTATE_ATTEMPT, eSTATE_NONE},    // CANCEL
    {eSTATE_ROOT, eSTATE_NONE},       // TERMINATED
};

// What a child state does not handle goes to its parent, so one ATTEMPT row cancels from
// REQUESTING, GRANTED and REFRESHING alike. CANCEL needs its own rows, NoAction among them, or a
// second release would begin the cancellation anew.
const decltype(CLease::ms_apfnACTIONS) CLease::ms_apfnACTIONS = MakeActions<eSTATE_COUNT, eEVENT_COUNT>({
    {eSTATE_IDLE, On(eEVENT_ACTIVITY), &Do<&CLease::OnIdle>},
    {eSTATE_IDLE, On(eEVENT_ACQUIRE, eEVENT_NETWORK_READY), &Do<&CLease::OnIdleAcquire>},
    {eSTATE_IDLE, On(eEVENT_RELEASE, eEVENT_REFRESH), &Do<&CLease::OnIdleReload>},
    {eSTATE_IDLE, On(eEVENT_TERMINATE), &GoTo<eSTATE_TERMINATED>},

    {eSTATE_PAUSE, On(eEVENT_ACTIVITY), &Do<&CLease::OnPause>},
    {eSTATE_PAUSE, On(eEVENT_TIMEOUT), &GoTo<eSTATE_IDLE>},
    {eSTATE_PAUSE, On(eEVENT_TERMINATE), &Do<&CLease::OnPauseTerminate>},
    {eSTATE_PAUSE, On(eEVENT_EXIT), &Do<&CLease::StopTimers>},

    {eSTATE_WAIT, On(eEVENT_ACTIVITY), &Do<&CLease::OnWait>},
    {eSTATE_WAIT, On(eEVENT_TIMEOUT, eEVENT_REFRESH, eEVENT_NETWORK_READY), &Do<&CLease::StartAttempt>},
    {eSTATE_WAIT, On(eEVENT_CX_REFRESH), &Do<&CLease::OnRefreshNeeded>},
    {eSTATE_WAIT, On(eEVENT_RELEASE), &Do<&CLease::OnReleasedWhileWaiting>},
    {eSTATE_WAIT, On(eEVENT_TERMINATE), &GoTo<eSTATE_IDLE>},
    {eSTATE_WAIT, On(eEVENT_EXIT), &Do<&CLease::StopTimers>},

    {eSTATE_ATTEMPT, On(eEVENT_RELEASE, eEVENT_REFRESH, eEVENT_TERMINATE, eEVENT_NETWORK_READY),
     &Do<&CLease::OnAttemptCancel>},
    {eSTATE_ATTEMPT, On(eEVENT_CX_FAILURE), &Do<&CLease::OnAttemptFailure>},
    {eSTATE_ATTEMPT, On(eEVENT_EXIT), &Do<&CLease::OnAttemptExit>},

    {eSTATE_REQUESTING, On(eEVENT_ACTIVITY), &Do<&CLease::OnRequesting>},
    {eSTATE_REQUESTING, On(eEVENT_CX_SUCCESS), &GoTo<eSTATE_GRANTED>},

    {eSTATE_GRANTED, On(eEVENT_ACTIVITY), &Do<&CLease::OnGranted>},
    {eSTATE_GRANTED, On(eEVENT_CX_REFRESH), &Do<&CLease::OnRefreshNeeded>},
    {eSTATE_GRANTED, On(eEVENT_TIMEOUT), &GoTo<eSTATE_REFRESHING>},
    {eSTATE_GRANTED, On(eEVENT_EXIT), &Do<&CLease::StopTimers>},

    {eSTATE_REFRESHING, On(eEVENT_ACTIVITY), &Do<&CLease::OnRefreshing>},
    {eSTATE_REFRESHING, On(eEVENT_CX_SUCCESS), &GoTo<eSTATE_GRANTED>},

    {eSTATE_CANCEL, On(eEVENT_ACTIVITY), &Do<&CLease::OnCancel>},
    {eSTATE_CANCEL, On(eEVENT_TIMEOUT), &Do<&CLease::EndContext>},
    {eSTATE_CANCEL, On(eEVENT_TERM_TIMEOUT), &Do<&CLease::AbortContext>},
    {eSTATE_CANCEL, On(eEVENT_TERMINATE), &Do<&CLease::OnCancelTerminate>},
    {eSTATE_CANCEL, On(eEVENT_RELEASE, eEVENT_REFRESH, eEVENT_NETWORK_READY), &NoAction},
    {eSTATE_CANCEL, On(eEVENT_CX_FAILURE), &Do<&CLease::ReportFailure>},
    {eSTATE_CANCEL, On(eEVENT_CX_TERMINATED), &GoTo<eSTATE_IDLE>},
    {eSTATE_CANCEL, On(eEVENT_EXIT), &Do<&CLease::StopTimers>},

    {eSTATE_TERMINATED, On(eEVENT_ACTIVITY), &Do<&CLease::OnTerminated>},
});

// The words are kept by reference and must outlive the lease.
CLease::CLease(const SWords& rstWords, const CString& rstrTracePrefix)
    : CTracedStateMachine(this, ms_astSTATES, ms_apfnACTIONS, rstWords.m_stNames, rstrTracePrefix), m_rstWords(rstWords)
{
}

// What its list asks

void CLease::Start(bool bNetworkReady, std::function<void()> onTerminated)
{
    m_bNetworkReady = bNetworkReady;
    m_onTerminated = std::move(onTerminated);
    ReloadSettings();
    LeaseTrace(eTRACE_DEBUG, "create %s.", m_rstWords.m_pszNoun);
    Publish(EStatus::eCREATED);
    // Last, because entering IDLE already reads the flags. Nothing is wanted yet, so eRELEASED is
    // published after eCREATED.
    StartStateMachine();
}

void CLease::Acquire()
{
    // A long delay that is pending tends to stay.
    if (const uint32_t uMaxMs = GetMaxDelayMs(); uMaxMs != 0 && DrawBelow(uMaxMs) >= m_uDelayMs)
    {
        DrawDelay();
    }
    m_bWanted = true;
    Event(eEVENT_ACQUIRE);
}

void CLease::Release()
{
    DrawDelay();
    m_bWanted = false;
    m_bTellServer = true;
    Event(eEVENT_RELEASE);
}

void CLease::Refresh(bool bOnlyIfWaiting, bool bTellServer, uint32_t uDelayMs)
{
    if (GetCurrentState() != eSTATE_CANCEL) // What is being given back stays so.
    {
        m_bTellServer = bTellServer;
    }
    if (bOnlyIfWaiting && GetCurrentState() != eSTATE_WAIT)
    {
        LeaseTrace(eTRACE_DEBUG, " is currently %s. Refresh ignored.", m_rstWords.m_pszRequesting);
        return;
    }
    // In CANCEL the event does nothing, but this delay stays for the pause that IDLE enters
    // afterwards.
    m_uDelayMs = uDelayMs;
    Event(eEVENT_REFRESH);
}

void CLease::Terminate()
{
    // Set before the event: StartDelay then refuses to wait, and OnIdle goes on to TERMINATED.
    m_bTerminateRequested = true;
    m_bTellServer = true;
    Event(eEVENT_TERMINATE);
}

void CLease::SetNetworkReady(bool bReady)
{
    m_bNetworkReady = bReady;
    if (bReady)
    {
        Event(eEVENT_NETWORK_READY);
    }
}

// Delays

void CLease::DrawDelay()
{
    if (const uint32_t uMaxMs = GetMaxDelayMs(); uMaxMs != 0)
    {
        m_uDelayMs = DrawBelow(uMaxMs);
    }
}

// The gateway's end waits for no delay.
bool CLease::StartDelay()
{
    // Taken even if no timer starts. Otherwise OnPause would return to IDLE, which would see the
    // delay and pause again, without end.
    const uint32_t uDelayMs = std::exchange(m_uDelayMs, 0);
    return uDelayMs != 0 && !m_bTerminateRequested && JxSucceeded(m_timer.Start(uDelayMs));
}

// Runs on leaving PAUSE, WAIT, GRANTED and CANCEL. m_noHurry goes on, since it has to span several
// attempts.
void CLease::StopTimers()
{
    m_timer.Stop();
    m_tooEarly.Stop();
    m_cancelLimit.Stop();
    m_bAttemptDue = false;
}

// Between attempts

void CLease::OnIdle()
{
    LeaseTrace(eTRACE_DEBUG, "is un%s.", m_rstWords.m_pszGranted);
    // Nothing to do: the lease rests here until an event comes.
    if (!m_bTerminateRequested && m_uDelayMs == 0 && !IsDue())
    {
        OnIdleReload();
        return;
    }

    Publish(EStatus::eRELEASED);
    if (m_bTerminateRequested)
    {
        SetNextState(eSTATE_TERMINATED);
    }
    else if (m_uDelayMs != 0)
    {
        SetNextState(eSTATE_PAUSE);
    }
    else
    {
        // Only a lease that is due gets here; the first test has kept the others back.
        StartAttempt();
    }
}

void CLease::OnIdleAcquire()
{
    if (IsDue())
    {
        // PAUSE also serves a drawn delay of 0: OnPause goes straight back to IDLE, and OnIdle
        // starts the attempt.
        GetMaxDelayMs() != 0 ? SetNextState(eSTATE_PAUSE) : StartAttempt();
    }
}

void CLease::OnIdleReload()
{
    ReloadSettings();
    Publish(EStatus::eRELEASED);
}

void CLease::OnPause()
{
    if (!StartDelay())
    {
        SetNextState(eSTATE_IDLE);
    }
}

void CLease::OnPauseTerminate()
{
    LeaseTrace(eTRACE_DEBUG, "pause process has been stopped.");
    SetNextState(eSTATE_IDLE);
}

void CLease::OnWait()
{
    OnWaiting();
    // Both values are taken out, so that a later wait without a reported failure does not see this
    // one.
    const auto [eReason, eRetry] = std::exchange(m_stFailure, {});
    const bool bAsBefore = std::exchange(m_eLastRetry, eRetry) == eRetry;
    // Equal failures in a row give 10000, 20000, 40000, 80000 and then 120000 ms, where it stays.
    // A different kind begins at 10000 again.
    m_uBackOffMs = std::clamp(bAsBefore ? 2 * m_uBackOffMs : 0, ms_uSHORTEST_PERIOD_MS, ms_uRETRY_MS);

    // A server that sends us away every time with "come back at once" is obeyed only now and then.
    if (eRetry == SLeaseFailure::eRETRY_NOW && !m_noHurry.IsRunning())
    {
        m_noHurry.Start(ms_uRETRY_MS);
        // If this attempt ends in the same way, m_noHurry is running and the branch below waits.
        StartAttempt();
    }
    else if (eRetry != SLeaseFailure::eRETRY_NEVER)
    {
        const bool bSoon = eRetry == SLeaseFailure::eRETRY_SOON;
        const uint32_t uWaitMs = bSoon                                    ? m_uBackOffMs
                                 : eReason == SLeaseFailure::eAUTH_FAILED ? ms_uRETRY_REFUSED_MS
                                                                          : ms_uRETRY_MS;
        LeaseTrace(eTRACE_DEBUG, "wait %.3g minutes before re-trying %s process.", uWaitMs / fMS_PER_MINUTE,
                   m_rstWords.m_pszNoun);
        m_timer.Start(uWaitMs);
        // Holds back requests from EvLeaseRefreshNeeded, not the retry itself. After three equal
        // failures that are not eRETRY_SOON, such a request waits up to 40 s, while the retry
        // comes after 120 s or more.
        m_tooEarly.Start(bSoon ? ms_uSHORTEST_PERIOD_MS : std::min(m_uBackOffMs, uLONGEST_PERIOD_MS));
    }
}

void CLease::OnTerminated()
{
    LeaseTrace(eTRACE_DEBUG, "delete %s.", m_rstWords.m_pszNoun);
    Publish(EStatus::eDELETED);
    // Posted and not called, because the callback may delete this object while its state machine
    // is still at work.
    m_poster.Post(std::move(m_onTerminated));
}

// An attempt

void CLease::StartAttempt()
{
    // Set before the change of state: entering ATTEMPT leads to OnRequesting, which uses the
    // context.
    m_pContext = CreateContext();
    SetNextState(m_pContext ? eSTATE_ATTEMPT : eSTATE_WAIT);
}

void CLease::OnRequesting()
{
    LeaseTrace(eTRACE_DEBUG, "is %s.", m_rstWords.m_pszRequesting);
    Publish(EStatus::eREQUESTING);
    m_pContext->Request();
}

// Entered after the first request and again after each refresh.
void CLease::OnGranted()
{
    LeaseTrace(eTRACE_DEBUG, "is %s.", m_rstWords.m_pszGranted);
    Publish(EStatus::eGRANTED);
    m_uBackOffMs = 0;
    m_tooEarly.Start(ms_uSHORTEST_PERIOD_MS);
}

void CLease::OnRefreshNeeded(ERefresh eRefresh)
{
    // At once, but not again and again: leases that follow each other from server to server might never come to rest.
    if (eRefresh == eELSEWHERE && !m_noHurry.IsRunning())
    {
        m_noHurry.Start(ms_uSHORTEST_PERIOD_MS);
        // With this timer stopped, the test below lets the request through. A second move within
        // 10 s finds m_noHurry running and has to wait.
        m_tooEarly.Stop();
    }
    if (eRefresh == eEXPIRED)
    {
        LeaseTrace(eTRACE_DEBUG, "is expired. Try to refresh.");
        Publish(EStatus::eRELEASED);
    }
    // A server that grants a second at a time is not asked every second.
    m_bAttemptDue = m_tooEarly.IsRunning();
    if (!m_bAttemptDue)
    {
        // WAIT has no context any more and needs a new one. GRANTED still has its own, which sends
        // the refresh.
        GetCurrentState() == eSTATE_WAIT ? StartAttempt() : SetNextState(eSTATE_REFRESHING);
    }
}

void CLease::OnRefreshing()
{
    LeaseTrace(eTRACE_DEBUG, "is %s.", m_rstWords.m_pszRefreshing);
    Publish(EStatus::eREFRESHING);
    m_pContext->Request();
}

void CLease::OnAttemptFailure(SLeaseFailure stFailure)
{
    ReportFailure(stFailure);
    // Kept for OnWait, which picks the waiting time from it.
    m_stFailure = stFailure;
    SetNextState(eSTATE_WAIT);
}

// Its end

void CLease::OnAttemptCancel()
{
    // Spreads the ends of many leases. Where GetMaxDelayMs is 0, the delay given to Refresh stays
    // and is used by OnCancel.
    DrawDelay();
    SetNextState(eSTATE_CANCEL);
}

void CLease::OnCancel()
{
    if (m_bTellServer)
    {
        LeaseTrace(eTRACE_DEBUG, "is un%s.", m_rstWords.m_pszRequesting);
        Publish(EStatus::eRELEASING);
    }
    if (!StartDelay())
    {
        EndContext();
    }
}

// Only the delay is cut short. The context is let finish: it may have a challenge to answer, with the gateway's
// storage.
void CLease::OnCancelTerminate()
{
    // If the timer is not running, EndContext has been called already and must not be repeated.
    if (m_timer.IsRunning())
    {
        LeaseTrace(eTRACE_DEBUG, "register cancel process has been stopped.");
        m_timer.Stop();
        EndContext();
    }
}

void CLease::EndContext()
{
    // The state is left when the context reports its end. If it has not done so within the limit,
    // AbortContext takes over.
    m_pContext->Terminate(m_bTellServer ? CLeaseCx::eORDERLY : CLeaseCx::eAT_ONCE);
    if (const uint32_t uLimitMs = GetCancelLimitMs(); uLimitMs != 0)
    {
        m_cancelLimit.Start(uLimitMs);
    }
}

// Does not wait for EvLeaseTerminated: going to IDLE leaves ATTEMPT, and that destroys the
// context. Abandon comes here too, but has an effect only in CANCEL.
void CLease::AbortContext()
{
    m_pContext->Terminate(CLeaseCx::eAT_ONCE);
    SetNextState(eSTATE_IDLE);
}

} // namespace JxTech
