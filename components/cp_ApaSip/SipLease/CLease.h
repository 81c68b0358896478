#pragma once

#include "SipLease/CLeaseCx.h"

// For the members of a CLease.
#define LeaseTrace(eLevel, pszFormat, ...)                                                                             \
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, (eLevel), "%s " pszFormat, Describe().CStr() __VA_OPT__(, ) __VA_ARGS__)

namespace JxTech
{

// What a server holds for us for a limited time: a registration or a subscription. This keeps one alive while it is
// wanted, by one attempt after the other, each with a CLeaseCx of its own. On the core thread.
//
//     IDLE              not wanted, or no network
//     PAUSE             a delay runs, so that many units do not come at the same moment
//     WAIT              an attempt has failed, and the next is not due
//     ATTEMPT           there is a context:
//         REQUESTING    its first request is under way
//         GRANTED       the server holds the lease
//         REFRESHING    and is asked to go on
//         CANCEL        the context is being ended, perhaps after a delay; then IDLE decides anew
//     TERMINATED        it may be deleted
class CLease : protected CTracedStateMachine, protected ILeaseCxMgr
{
public:
    static constexpr uint32_t ms_uRETRY_MS = 120000;
    // Servers shut out whoever comes with a wrong password too often, and with him all telephones of the unit.
    static constexpr uint32_t ms_uRETRY_REFUSED_MS = 300000;
    static constexpr uint32_t ms_uSHORTEST_PERIOD_MS = 10000; // Between two attempts, whoever asks for the second.

    // Once, before anything else. onTerminated comes once, by a message, and may delete it.
    void Start(bool bNetworkReady, std::function<void()> onTerminated);

    void Acquire();
    void Release();
    // Begins anew, with the settings of the moment. bTellServer: what it holds now is given back first.
    void Refresh(bool bOnlyIfWaiting, bool bTellServer, uint32_t uDelayMs);
    void Terminate();
    // After Terminate: whatever the server has not answered yet is not waited for.
    void Abandon() { Event(eEVENT_TERM_TIMEOUT); }
    // Ready once more: what was held before is renewed. A running attempt does not care for the opposite.
    void SetNetworkReady(bool bReady);

    bool IsWanted() const { return m_bWanted; }
    virtual bool HasNewSettings() const { return false; } // Since the last attempt.
    bool IsTerminating() const { return m_bTerminateRequested; }
    unsigned TraceContexts() const { return m_pContext ? m_pContext->TraceContexts() : 0; }

    // How one kind of lease is spoken of in traces.
    struct SWords
    {
        SNames m_stNames;
        const char* m_pszNoun;
        const char* m_pszRequesting;
        const char* m_pszGranted;
        const char* m_pszRefreshing;
    };

protected:
    enum : int
    {
        eSTATE_ROOT,
        eSTATE_IDLE,
        eSTATE_PAUSE,
        eSTATE_WAIT,
        eSTATE_ATTEMPT,
        eSTATE_REQUESTING,
        eSTATE_GRANTED,
        eSTATE_REFRESHING,
        eSTATE_CANCEL,
        eSTATE_TERMINATED,
        eSTATE_COUNT
    };
    enum : int
    {
        eEVENT_ACQUIRE = eEVENT_FIRST,
        eEVENT_RELEASE,
        eEVENT_REFRESH,
        eEVENT_TERMINATE,
        eEVENT_NETWORK_READY,
        eEVENT_TIMEOUT,
        eEVENT_CX_SUCCESS,
        eEVENT_CX_FAILURE,
        eEVENT_CX_REFRESH,
        eEVENT_CX_TERMINATED,
        eEVENT_TERM_TIMEOUT,
        eEVENT_COUNT
    };
    // In the order of the statuses that the observers of registrations and of message waiting know.
    enum class EStatus
    {
        eCREATED,
        eDELETED,
        eRELEASED,
        eRELEASING,
        eREQUESTING,
        eREFRESHING,
        eGRANTED,
        eUNREACHABLE,
        eAUTH_FAILED,
        eREJECTED,
        eCONFIG_ERROR,
        eSEND_FAILED,
        eINVALID_RESPONSE
    };

    CLease(const SWords& rstWords, const CString& rstrTracePrefix);

    // One that is ready for its first request. Null: the attempt has failed, and who needs to was told why.
    virtual std::unique_ptr<CLeaseCx> CreateContext() = 0;

    virtual CString Describe() const { return m_strTracePrefix; }
    virtual void ReloadSettings() {}
    virtual void Publish(EStatus eStatus) {}
    virtual void ReportFailure(SLeaseFailure stFailure) {}
    virtual void OnWaiting() {}
    virtual void OnReleasedWhileWaiting() { SetNextState(eSTATE_IDLE); }
    // Starts and ends are delayed by a random time below this. 0: they are not.
    virtual uint32_t GetMaxDelayMs() const { return 0; }
    // How long a server may take to let go. 0: the stack's own time-outs see to it.
    virtual uint32_t GetCancelLimitMs() const { return 0; }

    // Before the time. What comes too early after the last attempt is done later.
    void EvLeaseRefreshNeeded(ERefresh eRefresh) override { Raise(eEVENT_CX_REFRESH, eRefresh); }

    CCorePoster m_poster;

private:
    void EvLeaseGranted() override { Event(eEVENT_CX_SUCCESS); }
    void EvLeaseFailure(SLeaseFailure stFailure) override { Raise(eEVENT_CX_FAILURE, stFailure); }
    void EvLeaseTerminated() override { Event(eEVENT_CX_TERMINATED); }

    bool IsDue() const { return m_bWanted && m_bNetworkReady; }
    void DrawDelay();
    bool StartDelay(); // False: none is pending.
    void StopTimers();
    void StartAttempt();

    void OnIdle();
    void OnIdleAcquire();
    void OnIdleReload();
    void OnPause();
    void OnPauseTerminate();
    void OnWait();
    void OnAttemptExit() { m_pContext.reset(); }
    void OnAttemptCancel();
    void OnAttemptFailure(SLeaseFailure stFailure);
    void OnRequesting();
    void OnGranted();
    void OnRefreshNeeded(ERefresh eRefresh);
    void OnRefreshing();
    void OnCancel();
    void OnCancelTerminate();
    void EndContext();
    void AbortContext();
    void OnTerminated();

    static const SState ms_astSTATES[eSTATE_COUNT];
    static const std::array<Action, eSTATE_COUNT* int{eEVENT_COUNT}> ms_apfnACTIONS;

    const SWords& m_rstWords;
    std::function<void()> m_onTerminated;
    std::unique_ptr<CLeaseCx> m_pContext;
    CCoreTimer m_timer{[this] { Event(eEVENT_TIMEOUT); }};
    CCoreTimer m_cancelLimit{[this] { Event(eEVENT_TERM_TIMEOUT); }};
    CCoreTimer m_noHurry{[] {}};   // What was done at once is not done so again.
    CCoreTimer m_tooEarly{[this] { // After an attempt.
        if (m_bAttemptDue)
        {
            Event(eEVENT_TIMEOUT);
        }
    }};

    uint32_t m_uDelayMs = 0;   // Of the next pause or cancellation.
    uint32_t m_uBackOffMs = 0; // Doubles with each attempt that fails alike.
    SLeaseFailure::ERetry m_eLastRetry = SLeaseFailure::eRETRY_LATER;
    SLeaseFailure m_stFailure{}; // The last one.
    bool m_bAttemptDue = false;
    bool m_bWanted = false;
    bool m_bNetworkReady = false;
    bool m_bTellServer = true;
    bool m_bTerminateRequested = false;
};

} // namespace JxTech
