/*
 * Builds the set of states that one ISDN call runs through, and supplies the root, the two
 * clearing states and the digit sending that connected states inherit. A call that has failed with
 * a PROGRESS stays in AwaitDisconnecting until the caller leaves, the line ends it or a timer runs
 * out; then DISCONNECT goes out and AwaitReleasing waits for the line's release. Digit sending is
 * a loop driven by the engine's end report and a pause timer, with the waiting digits in one
 * string.
 */
#include "IsdnInterface/IsdnCallStates.h"

namespace JxTech
{

namespace IsdnCall
{

namespace
{

constexpr size_t uMAX_DTMF_AT_ONCE = 29; // What the line engine takes.
constexpr size_t uMAX_DTMF_PENDING = 1024;

class CRootState final : public CIsdnInterfaceState
{
public:
    explicit CRootState(CIsdnCallContext& rCall) : CIsdnInterfaceState(rCall, "Root") {}

    void CallMessage(unsigned, const ICallMessageInfo* pInfo) override
    {
        if (CallInfoAs<CCallMessageInfoTransfereeTransferRequest>(pInfo) != nullptr)
        {
            // Here no state has taken the request, so it is answered with a reject and the
            // transferor does not wait in vain.
            IsdnCallTrace(m_rCall, eTRACE_WARNING, "A transfer request cannot be accepted in the root state.");
            TellMessage<CCallMessageInfoTransfereeTransferReject>();
        }
    }
};

class CAwaitDisconnectingState final : public CIsdnInterfaceState
{
public:
    explicit CAwaitDisconnectingState(CIsdnCallContext& rCall) : CIsdnInterfaceState(rCall, "AwaitDisconnecting") {}

    void CallRelease(unsigned, unsigned uCause, const ICallReleaseInfo*) override
    {
        // The IP side is gone. AwaitReleasing reads this flag: without a listener it answers a
        // crossing DISCONNECT with a release.
        m_rCall.m_bIpListens = false;
        Disconnect(uCause);
    }

    void CallMessage(unsigned uCallId, const ICallMessageInfo* pInfo) override
    {
        if (!ReleaseOnDisconnectMessage(uCallId, pInfo))
        {
            CIsdnInterfaceState::CallMessage(uCallId, pInfo);
        }
    }

    void Timer(unsigned uTimer) override
    {
        if (uTimer != CIsdnCallContext::eTIMER_ID_LATE_PROGRESS_DISCONNECT)
        {
            return UnhandledTimer(uTimer);
        }
        IsdnCallTrace(m_rCall, eTRACE_ERROR,
                      "The peer side didn't release the call following the reception of a PROGRESS with cause. Release "
                      "the call.");
        Disconnect(uCAUSE_NORMAL_CLEARING);
    }

    void IsdnMessage(const CIsdnCCbMessage& rMessage) override
    {
        ReadTones(rMessage.m_ies, false);
        switch (rMessage.m_ePrimitive)
        {
        case eISDN_ABORT_INDICATION:
            return m_rCall.ReleaseCall(GetCause(rMessage.m_ies));
        case eISDN_SETUP_COMPLETE_INDICATION:
            // For the caller the call is answered: a PROGRESS does not make him hang up.
            return Disconnect(uCAUSE_NORMAL_CLEARING);
        default:
            return HandleOther(rMessage);
        }
    }

private:
    void Disconnect(unsigned uCause)
    {
        // Comes before the change of state: AwaitReleasing knows eTIMER_ID_LATE_DISCONNECT and
        // would report the late-progress timer as unhandled.
        m_rCall.StopAllTimers();
        m_rProtocol.SendDisconnectRequest(m_rCall, uCause, false);
        TransitionTo(eISDN_CALL_AWAIT_RELEASING);
    }
};

class CAwaitReleasingState final : public CIsdnInterfaceState
{
public:
    explicit CAwaitReleasingState(CIsdnCallContext& rCall) : CIsdnInterfaceState(rCall, "AwaitReleasing") {}

    void EntryAction() override { m_rCall.SetBearerState(IIsdnInterfaceProvision::eB_CLEARING); }

    void CallRelease(unsigned, unsigned, const ICallReleaseInfo* pInfo) override
    {
        KeepIpAoc(pInfo);
        m_rCall.SetBChannelConnected(false);
        // The state does not change here; the call ends in IsdnMessage, when the line confirms the
        // release.
        m_rProtocol.SendReleaseRequest(m_rCall, uCAUSE_NORMAL_CLEARING, false);
    }

    // The other side may be a line that has been disconnected too, and waits for a release just as this one does.
    void CallMessage(unsigned uCallId, const ICallMessageInfo* pInfo) override
    {
        if (!m_rCall.m_bIpListens || !ReleaseOnDisconnectMessage(uCallId, pInfo))
        {
            CIsdnInterfaceState::CallMessage(uCallId, pInfo);
        }
    }

    void Timer(unsigned uTimer) override
    {
        if (uTimer != CIsdnCallContext::eTIMER_ID_LATE_DISCONNECT)
        {
            return UnhandledTimer(uTimer);
        }
        IsdnCallTrace(m_rCall, eTRACE_ERROR, "The network side didn't release the call within T306. Release the call.");
        CancelCall(uCAUSE_NORMAL_CLEARING);
    }

    void IsdnMessage(const CIsdnCCbMessage& rMessage) override
    {
        ReadTones(rMessage.m_ies, false);
        switch (rMessage.m_ePrimitive)
        {
        case eISDN_RELEASE_INDICATION:
            // Must come before ReleaseCall below, so that charges brought by this last message can
            // still go out with the release.
            HandleIsdnAocChargingInfo(rMessage.m_ies);
            [[fallthrough]];
        case eISDN_REJECT_INDICATION:
        case eISDN_RELEASE_CONFIRM:
            return m_rCall.ReleaseCall(
                GetCause(rMessage.m_ies),
                m_rCall.IsAocEValid() ? std::make_unique<CCallReleaseAoc>(m_rCall.m_aocEProperties) : nullptr);
        case eISDN_DISCONNECT_INDICATION: // It has crossed ours.
            return m_rCall.m_bIpListens ? Unhandled(rMessage, eTRACE_ERROR)
                                        : m_rProtocol.SendReleaseRequest(m_rCall, uCAUSE_NORMAL_CLEARING, false);
        case eISDN_ABORT_INDICATION:
            return;
        default:
            return HandleOther(rMessage);
        }
    }
};

} // namespace

std::array<TState, eISDN_CALL_STATES> CreateStates(CIsdnCallContext& rCall)
{
    // The order must be that of the eISDN_CALL_ constants, because a state is found by its
    // constant as index.
    std::array<TState, eISDN_CALL_STATES> apStates = {std::make_unique<CRootState>(rCall),
                                                      CreateIdle(rCall),
                                                      CreateOverlapDialing(rCall),
                                                      CreateAwaitFacility(rCall),
                                                      CreateCallSetup(rCall),
                                                      CreateAlerting(rCall),
                                                      CreateConnecting(rCall),
                                                      CreateActive(rCall),
                                                      CreateHeld(rCall),
                                                      std::make_unique<CAwaitDisconnectingState>(rCall),
                                                      std::make_unique<CAwaitReleasingState>(rCall)};
    for (const TState& rpState : apStates)
    {
        rpState->SetHierarchy(apStates[eISDN_CALL_ROOT].get(), nullptr);
    }
    // Must follow the loop, which has also given the root itself as its parent; this call replaces
    // that with none, and names Idle as the state below it.
    apStates[eISDN_CALL_ROOT]->SetHierarchy(nullptr, apStates[eISDN_CALL_IDLE].get());
    return apStates;
}

void CDtmfSendingState::ExitAction()
{
    // In a pause the engine has no digits to stop, so the stop goes out for ePLAYING alone. The
    // exchange leaves eSILENT, so that the next digits after a new entry start at once.
    if (std::exchange(m_eDialing, eSILENT) == ePLAYING)
    {
        m_rEnv.m_rIsdnCtrl.StopDialDtmfStringA(m_rCall.GetEndpoint());
    }
    m_rCall.StopTimer(CIsdnCallContext::eTIMER_DTMF_PAUSE);
    m_strPending.clear();
}

void CDtmfSendingState::DialDtmfStringTerminated()
{
    HandleDtmfToDial();
}

void CDtmfSendingState::Timer(unsigned uTimer)
{
    uTimer == CIsdnCallContext::eTIMER_DTMF_PAUSE ? HandleDtmfToDial() : UnhandledTimer(uTimer);
}

void CDtmfSendingState::CallMessage(unsigned uCallId, const ICallMessageInfo* pInfo)
{
    if (const auto* const pDtmf = CallInfoAs<CCallMessageInfoDtmf>(pInfo))
    {
        // Between two B channels the digits pass as sound.
        if (!CIsdnCallContext::IsBetweenIsdnLines(m_rCall.LockTable()->GetCall(uCallId)) &&
            m_strPending.size() < uMAX_DTMF_PENDING)
        {
            // The length is tested before the append, so the string can pass the limit once: 1023
            // waiting and 1024 new digits make 2047. After that, new digits are dropped until it
            // has shrunk below 1024.
            m_strPending += pDtmf->GetDtmf().View().substr(0, uMAX_DTMF_PENDING);
        }
        // While a part plays or a pause runs, the end report or the timer fetches the new digits;
        // starting here too would put two parts into the engine at once.
        if (m_eDialing == eSILENT)
        {
            HandleDtmfToDial();
        }
    }
    else if (!ReleaseOnDisconnectMessage(uCallId, pInfo))
    {
        CIsdnInterfaceState::CallMessage(uCallId, pInfo);
    }
}

void CDtmfSendingState::HandleDtmfToDial()
{
    // The number of digits before the first pause character, or the whole length if there is none.
    // Zero with a string that is not empty means that a pause character stands in front.
    size_t uCount = std::min(m_strPending.find_first_of(",;p"), m_strPending.size());
    m_eDialing = m_strPending.empty() ? eSILENT : uCount > 0 ? ePLAYING : ePAUSING;
    if (uCount > uMAX_DTMF_AT_ONCE)
    {
        uCount = uMAX_DTMF_AT_ONCE;
        // The comma splits a long run by a pause. Of 40 digits, 29 play now and a comma and 11
        // digits remain; the end report then finds the comma, pauses, and the timer sends the 11.
        m_strPending.insert(uCount, 1, ',');
    }

    if (m_eDialing == ePLAYING)
    {
        m_rEnv.m_rIsdnCtrl.DialDtmfStringA(m_rCall.GetEndpoint(), m_strPending.substr(0, uCount).c_str(), 0, 0, 0);
        m_strPending.erase(0, uCount);
    }
    else if (m_eDialing == ePAUSING)
    {
        // The pause character itself is used up here; otherwise the timer would find it again and
        // the pause would never end.
        m_strPending.erase(0, 1);
        m_rCall.StartTimer(CIsdnCallContext::eTIMER_DTMF_PAUSE);
    }
}

} // namespace IsdnCall

} // namespace JxTech
