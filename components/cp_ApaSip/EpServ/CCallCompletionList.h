#pragma once

#include "Config/SVornMsgInfo.h"
#include "Interfaces/IEpServProvision.h"
#include "Interfaces/ISipEpCallCompletionCtrl.h"

#include <optional>
#include <vector>

namespace JxTech
{

// The call completions that telephones have asked for, from the request to its end. For one thread.
//
//     WAITING_ACTIVITY   Nobody answered: the destination must be seen in a call first.
//     MONITORING         It is busy.
//     RECALLING          It is idle, and the telephone is rung as soon as the recall delay is over.
class CCallCompletionList final : public IEpServCallCompletionCtrl
{
public:
    static constexpr unsigned uTICK_MS = 1000;

    class IOwner
    {
    public:
        // Null while the service in question does not run.
        virtual IEpServProvision* GetEpServProvision() = 0;
        virtual ISipEpCallCompletionCtrl* GetMonitor() = 0;
        virtual IPotsCallCompletionCtrl* GetTelephones() = 0;

        virtual void Announce(const SVornMsgInfo& rstMessage, const char* pszLine, const CString& rstrTarget) = 0;
        virtual void RequestTick() = 0; // One, after uTICK_MS.

    protected:
        ~IOwner() = default;
    };

    struct CCallCompletion
    {
        // These two as the status table shows them.
        enum EType : int32_t
        {
            eCCBS = 100,
            eCCNR = 200
        };
        enum ETargetState : int32_t
        {
            eTARGET_UNKNOWN = 100,
            eTARGET_IDLE = 200,
            eTARGET_BUSY = 300
        };
        enum EState
        {
            eCC_STATE_WAITING_ACTIVITY,
            eCC_STATE_MONITORING,
            eCC_STATE_RECALLING
        };

        unsigned m_uId;
        SCallToComplete m_stCall;
        CString m_strTarget;
        EType m_eType;
        EState m_eState;
        ETargetState m_eTargetState = eTARGET_UNKNOWN;

        // What is left, in ticks.
        unsigned m_uExpiration;
        unsigned m_uRecallDelay;
        std::optional<unsigned> m_uNextPoll = {}; // None: it is not polled. 0: a poll is due, or on its way.
    };

    explicit CCallCompletionList(IOwner& rOwner) : m_rOwner(rOwner) {}

    // By line, type and destination; no two are alike in all three.
    const std::vector<CCallCompletion>& GetCallCompletions() const { return m_vecRecords; }

    void ActivateCallCompletion(const SCallToComplete& rstCall, ECallCompletionKind eKind) override;
    void RemoveCallCompletion(unsigned uId, ECallCompletionEnd eReason) override;
    void RemoveLineCallCompletions(const CCallInterfaceId& rSource, ECallCompletionEnd eReason) override;
    void CallCompletionPolled(unsigned uId, EPollCallCompletionResult eResult) override;

    void OnStatus(unsigned uId, ECallCompletionEvent eEvent);
    void Tick();

    // For a service that has just started, and has missed what it was to do.
    void MonitorAll();
    void RecallAll();

    void Clear(); // Tells no operator.

private:
    CCallCompletion* Find(unsigned uId);
    void OnTargetIdle(CCallCompletion& rRecord);
    void OnTargetBusy(CCallCompletion& rRecord, bool bInCall);
    void OnTargetUnknown(CCallCompletion& rRecord);
    template <typename TPredicate>
    void EndAll(ECallCompletionEnd eReason, const TPredicate& isMeant);
    void Advance(CCallCompletion& rRecord);

    void Monitor(const CCallCompletion& rRecord);
    void StopMonitoring(const CCallCompletion& rRecord);
    void RecallIfDue(const CCallCompletion& rRecord);
    void CancelOnLine(const CCallCompletion& rRecord);
    void StopPolling(CCallCompletion& rRecord);
    void Announce(const SVornMsgInfo& rstMessage, const CCallCompletion& rRecord);

    IOwner& m_rOwner;
    std::vector<CCallCompletion> m_vecRecords;
    unsigned m_uNextId = 1;
};

} // namespace JxTech
