/*
 * Turns calls from other threads into events for the state machine of one line. A call packs its
 * arguments into a lambda, PostEvent carries it to the line's thread, and there it is traced and
 * given to the state that the context holds at that moment. Activate posts the start of the state
 * machine, and events that find no state are reported and dropped. Progress and message objects
 * are first sorted by their type, and timers come in through EvTimerServiceMgrAwaken.
 */
#pragma once

#include "AnalogLine/CAnalogLineState.h"
#include "ServicingThread/CallOnThread.h"

// The event must be a string literal, as it is joined to the format. LineTrace itself fills the
// first %s. Trace before calling the state: the call may change the state, and the line should
// name the one that received the event.
#define LineEventTrace(event, ...)                                                                                     \
    LineTrace(eTRACE_DEBUG, "%s - Event " event " on state \"%s\"", __VA_ARGS__ __VA_OPT__(, ) GetStateName())

namespace JxTech
{

// The one way into the call control of an analog line, as far as telephones and network lines have it in common. Any
// thread may call; each call is carried to the thread "FxsInterface", traced, and given to the line's current state.
//
// It ends with its last reference, and from then on drops what it is given.
template <typename TContext, typename TInterface, typename TBypassMgr>
class CAnalogInterface : public CCallOnThread,
                         public TInterface,
                         public TBypassMgr,
                         public ICallInterface,
                         public ICommandDigitsInterfaceMgr,
                         public CEComDelegatingUnknown
{
public:
    JX_ECOM_UNKNOWN

    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override
    {
        return OfferIf<TInterface, TBypassMgr, ICallInterface>(this, riid, ppInterface)
                   ? resS_OK
                   : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
    }

    // Calls in the queue hold a bare this, so the caller must not delete the object here: false
    // leaves its end to Release().
    void UninitializeInstance(bool* pbDeleteThis) override
    {
        CEComDelegatingUnknown::UninitializeInstance(pbDeleteThis);
        *pbDeleteThis = false;
        Release();
    }

    void Activate(IEComUnknown* pServicingThread) override
    {
        if (!IsReleasing() && JX_ASSERT(JxSucceeded(CCallOnThread::Activate(pServicingThread))))
        {
            // Posted like the events, so the state machine starts on the same thread that later
            // uses it.
            PostToThread([this] { m_context.StartStateMachine(); });
        }
    }

    void Terminate() override
    {
        if (!IsReleasing())
        {
            OnThread([this] { m_context.StopStateMachine(); });
        }
    }

    void CallSetup(unsigned uCallId) override
    {
        PostEvent("CallSetupA", [=, this] {
            LineEventTrace("CallSetup(%d)", uCallId);
            State().CallSetup(uCallId);
        });
    }

    void CallProgress(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo) override
    {
        // The lambda owns the info, which therefore outlives this call. That makes it movable but
        // not copyable, so Post and PostEvent are templates that move it on; a std::function could
        // not hold it.
        PostEvent("CallProgressA", [=, this, pCallProgressInfo = std::move(pInfo)] {
            if (JX_ASSERT(pCallProgressInfo != nullptr))
            {
                OnCallProgress(uCallId, *pCallProgressInfo);
            }
        });
    }

    void CallConnect(unsigned uCallId, std::unique_ptr<ICallConnectInfo>) override
    {
        PostEvent("CallConnectA", [=, this] {
            LineEventTrace("CallConnectA(%d)", uCallId);
            State().CallConnect(uCallId);
        });
    }

    void CallRelease(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo>) override
    {
        PostEvent("CallReleaseA", [=, this] {
            LineEventTrace("CallReleaseA(%d, %d)", uCallId, uCause);
            // The state comes first, while the context still knows the call. ForgetCall and
            // DropCallReference follow, whatever the state has done with the release.
            State().CallRelease(uCallId, uCause);
            m_context.ForgetCall(uCallId);
            m_context.DropCallReference(uCallId);
        });
    }

    void CallMessage(unsigned uCallId, std::unique_ptr<ICallMessageInfo> pInfo) override
    {
        PostEvent("CallMessageA", [=, this, pMessage = std::move(pInfo)] {
            if (pMessage != nullptr)
            {
                OnCallMessage(uCallId, *pMessage);
            }
        });
    }

    void MakeCallA(CCallProperties called) override
    {
        PostEvent("MakeCallA", [this, called = std::move(called)] {
            LineEventTrace("MakeCall()");
            State().MakeCall(called);
        });
    }

    // These two are for the line's own thread.
    void StartTimer(unsigned uTimer, unsigned uMs) override
    {
        // Timers are started with this as their receiver, so none may begin once the release is
        // under way.
        if (!IsReleasing())
        {
            m_pITimerService->StartTimer(this, uTimer, uMs, nullptr, 0);
        }
    }
    void StopTimer(unsigned uTimer) override { CCallOnThread::StopTimer(uTimer); }

    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*) override
    {
        // A stopped timer is reported too and must not reach the state. The state can be null when
        // the state machine is not running.
        if (!bStopped && JX_ASSERT(m_context.GetCurrentState() != nullptr))
        {
            TraceTimer(uTimer);
            State().OnTimer(uTimer);
        }
    }

protected:
    explicit CAnalogInterface(IEComUnknown* pOuterIEComUnknown) : CEComDelegatingUnknown(pOuterIEComUnknown) {}

    EJxPackageId GetPackage() const { return m_context.GetPackage(); }
    const char* GetDisplayId() const { return m_context.GetDisplayId(); }
    const char* GetStateName() const { return State().GetName().CStr(); }
    // Follows the pointer without a check. PostEvent and EvTimerServiceMgrAwaken test it for null
    // before they use this; a new way in must do the same.
    auto& State() const { return *m_context.GetCurrentState(); }

    // Drops the call once the release has begun, so nothing new is queued for a line that is
    // ending.
    template <typename TCall>
    void Post(TCall call)
    {
        if (!IsReleasing())
        {
            PostToThread(std::move(call));
        }
    }

    // The event runs only on a line that has been started.
    template <typename TEvent>
    void PostEvent(const char* pszHandler, TEvent event)
    {
        // The state is tested on the line's thread, just before the event runs: at the time of
        // posting, the start may still be waiting in the queue.
        Post([this, pszHandler, event = std::move(event)] {
            if (m_context.GetCurrentState() == nullptr)
            {
                LineTrace(eTRACE_ERROR, "%s - %s - Invalid current state.", pszHandler);
                JX_ASSERT(false);
                return;
            }
            event();
        });
    }

    // Virtual so that a derived interface can trace its timers in its own way.
    virtual void TraceTimer(unsigned uTimer) const { LineEventTrace("OnTimer(%d)", uTimer); }

    // An override gives the messages that are not its own to this one.
    virtual void OnCallMessage(unsigned uCallId, const ICallMessageInfo& rMessage)
    {
        const ICallMessageInfo::EType eType = rMessage.GetType();
        if (const auto* pDtmf = CallInfoAs<CCallMessageInfoDtmf>(&rMessage))
        {
            LineEventTrace("ReceiveDtmfString(%d, %s)", uCallId, pDtmf->GetDtmf().CStr());
            State().ReceiveDtmfString(uCallId, pDtmf->GetDtmf());
        }
        else if (eType == ICallMessageInfo::eHOLD || eType == ICallMessageInfo::eRESUME)
        {
            const bool bHeld = eType == ICallMessageInfo::eHOLD;
            // Noted before the state hears of it, so that the state finds the context up to date.
            m_context.NoteRemoteHold(uCallId, bHeld);
            LineEventTrace("RemoteHold(%d, %d)", uCallId, bHeld);
            State().RemoteHold(uCallId, bHeld);
        }
        else if (const auto* pRequest = CallInfoAs<CCallMessageInfoTransfereeTransferRequest>(&rMessage))
        {
            // The event carries the call's number and no target, so the target must be in the
            // context before the state is called.
            m_context.m_transferTarget = pRequest->GetTarget();
            LineEventTrace("TransferRequest(%d)", uCallId);
            State().TransferRequest(uCallId);
        }
        else
        {
            LineTrace(eTRACE_DEBUG, "%s - The received message %d is ignored.", eType);
        }
    }

    TContext m_context;

private:
    void OnCallProgress(unsigned uCallId, const ICallProgressInfo& rInfo)
    {
        const auto* pRinging = CallInfoAs<CCallProgressInfoRinging>(&rInfo);
        const auto* pProgressing = CallInfoAs<CCallProgressInfoProgressing>(&rInfo);
        if (pRinging == nullptr && pProgressing == nullptr)
        {
            LineTrace(eTRACE_DEBUG, "%s - The received progressing %d is ignored.", rInfo.GetType());
        }
        else if (pProgressing != nullptr && !pProgressing->m_bStreamOn)
        {
            LineTrace(eTRACE_DEBUG,
                      "%s - C%d - %s - CallProgress for progressing without set the stream on is ignored.", uCallId,
                      GetStateName());
        }
        else
        {
            // Progressing gets here only with its stream on, so true is right for it, while
            // ringing brings its own flag. Ringing without a stream becomes CallRinging(id, false,
            // false), progressing with one CallRinging(id, true, true).
            const bool bStreamOn = pRinging == nullptr || pRinging->m_bStreamOn;
            LineEventTrace("CallRinging(%d, %d)", uCallId, bStreamOn);
            State().CallRinging(uCallId, bStreamOn, pProgressing != nullptr);
        }
    }
};

} // namespace JxTech
