#pragma once

#include "AnalogLine/CAnalogLineState.h"
#include "FxoInterface/CFxoInterfaceContext.h"

namespace JxTech
{

// A state of a line to the telephone network (their tree is in FxoStates.h): the events that only such a line has, and
// what its states have in common.
class CFxoInterfaceState : public CAnalogLineState
{
    using Self = CFxoInterfaceState;

public:
    enum ETimer : unsigned
    {
        eTIMER_FIRST = 2000, // Those below belong to the command digits.
        eTIMER_TAKE_LINE,
        eTIMER_WAIT_BEFORE_DIALING,
        eTIMER_DIAL_DTMF_PAUSE,
        eTIMER_RELEASE_BLOCKING,
        eTIMER_CONNECTION_GUARD,
        eTIMER_WAIT_RING,
        eTIMER_ANSWER_COUNTRY,
        eTIMER_ANSWER_USER,
        eTIMER_DIAL_TONE_DETECTION,
        eTIMER_CALL_FAILURE,
        eTIMER_LINE_UNAVAILABLE,
        eTIMER_BYPASS_AVAILABLE
    };

    static constexpr ECallPropertyType uCP_REMOTE_HOLD = uCP_FXO_INT1;

    static const char* TimerToStr(unsigned uTimer);

    CFxoInterfaceState(CFxoInterfaceContext& rContext, EFxoState eState)
        : CAnalogLineState(rContext, eState), m_rContext(rContext)
    {
    }

    // From the PSTN.
    virtual void RingOnDetect() { PassUp(__func__, &Self::RingOnDetect); }
    virtual void CallerIdDetected(const CCallerIdInfo& rCallerId)
    {
        PassUp(__func__, &Self::CallerIdDetected, rCallerId);
    }
    virtual void LineTaken() { PassUp(__func__, &Self::LineTaken); }
    virtual void DialToneDetected() { PassUp(__func__, &Self::DialToneDetected); }
    virtual void DtmfDetect(char cDigit) { PassUp(__func__, &Self::DtmfDetect, cDigit); }
    virtual void CommandFailed() { PassUp(__func__, &Self::CommandFailed); }
    virtual void RemotePartyHangUp() { PassUp(__func__, &Self::RemotePartyHangUp); }

    virtual void ReceiveHookFlash(unsigned uCallId) { PassUp(__func__, &Self::ReceiveHookFlash, uCallId); }
    virtual void BypassActivated(bool bActive) { PassUp(__func__, &Self::BypassActivated, bActive); }

protected:
    using enum IFxoProvision::ETimeout;

    // With a longer pause between two rings the caller has given up.
    static constexpr unsigned uRING_PAUSE_MS = 7000;

    using CAnalogLineState::StartTimer;
    void StartTimer(ETimer eTimer, IFxoProvision::ETimeout eTimeout) const
    {
        m_rContext.StartTimer(eTimer, m_rContext.GetTimeout(eTimeout));
    }
    void ResetLineToProtocolConnectionGuard() const { StartTimer(eTIMER_CONNECTION_GUARD, eTIMEOUT_CONNECTION_GUARD); }

    void GoOnHook() const { TransitionTo(eFXO_ON_HOOK_IDLE); }
    void HangUp(unsigned uCause = uCAUSE_NORMAL_CLEARING) const; // With the call, if there is one.

    // Each asks the line engine only when it changes something.
    void SendTakeLineA() const;
    void SendReleaseLineA() const;
    // False: LineTaken is to be awaited, or else eTIMER_TAKE_LINE.
    bool TakeLine() const;

    unsigned GetCallId() const { return m_rContext.m_uCallId; }
    bool IsCurrent(unsigned uCallId) const { return uCallId != uNO_CALL && uCallId == GetCallId(); }
    void SendCallReleaseA(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo = nullptr) const;
    void ClearCall() const; // One that should not be there any more.
    void SyslogUnexpectedCalls(unsigned uCallId, const char* pszEvent) const;

    void NoteCallerId(const CCallerIdInfo& rCallerId) const;
    bool AnswersToRefuse() const;

    CFxoInterfaceContext& m_rContext;
};

} // namespace JxTech
