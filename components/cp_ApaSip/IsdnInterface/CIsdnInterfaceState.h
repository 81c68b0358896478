#pragma once

#include "Architecture/CState.h"
#include "IsdnInterface/CIsdnProtocolCtrl.h"

namespace JxTech
{

// The base of a call's states: the events, which go to the parent unless a state takes them, and what several states do
// alike. The information that comes with an event may be null, and lasts until the event has been served.
class CIsdnInterfaceState : public CState
{
public:
    CIsdnInterfaceState(CIsdnCallContext& rCall, const char* pszName)
        : CState(pszName), m_rCall(rCall), m_rConfig(rCall.m_rConfig), m_rProtocol(rCall.m_rProtocol),
          m_rEnv(rCall.m_rEnv)
    {
    }

    const char* Name() const { return GetName().CStr(); }
    void TransitionTo(EIsdnCallState eTarget) const;

    // From the line engine.
    virtual void DtmfDetected(char cDigit);
    virtual void DialDtmfStringTerminated();
    virtual void RtpReceived();

    // From the call manager.
    virtual void CallSetup(unsigned uCallId);
    virtual void CallProgress(unsigned uCallId, const ICallProgressInfo* pInfo);
    virtual void CallConnect(unsigned uCallId, const ICallConnectInfo* pInfo);
    virtual void CallRelease(unsigned uCallId, unsigned uCause, const ICallReleaseInfo* pInfo);
    virtual void CallMessage(unsigned uCallId, const ICallMessageInfo* pInfo);

    virtual void IsdnMessage(const CIsdnCCbMessage& rMessage);
    virtual void Timer(unsigned uTimer);
    virtual void ValidNumberReceived(const CCallProperties& rCalled);
    virtual void InvalidNumberReceived();

    // A lock or a STATUS ends the call. Unless a state knows better, both sides are released.
    virtual void CancelCall(unsigned uCause);
    void HandleAutoCancelTimeout();

protected:
    using EHoldRequest = CIsdnCallContext::EHoldRequest;
    using EProceeding = CIsdnCallContext::EProceeding;

    void SetCurrentState(CState*) final { m_rCall.ChangeState(*this); }

    template <class INFO, typename... TArguments>
    void TellMessage(TArguments&&... arguments) const
    {
        m_rEnv.m_pCallInterface->CallMessage(m_rCall.m_uIpCallId,
                                             std::make_unique<INFO>(std::forward<TArguments>(arguments)...));
    }

    // The peer's HOLD or RETRIEVE, as a request to the IP side. It may still be at one that has been refused.
    template <class REQUEST>
    void AskIpSide() const
    {
        m_rCall.StartTimer(CIsdnCallContext::eTIMER_HOLD_ANSWER);
        if (std::exchange(m_rCall.m_eHoldRequest, EHoldRequest::eASKED) != EHoldRequest::eREFUSED)
        {
            TellMessage<REQUEST>();
        }
    }

    // What has been done for a peer that was refused meanwhile is taken back.
    template <class OPPOSITE>
    bool IsAnswerTooLate(bool bDone) const
    {
        m_rCall.StopTimer(CIsdnCallContext::eTIMER_HOLD_ANSWER);
        const bool bTooLate = std::exchange(m_rCall.m_eHoldRequest, EHoldRequest::eNONE) == EHoldRequest::eREFUSED;
        if (bTooLate && bDone)
        {
            m_rCall.m_eHoldRequest = EHoldRequest::eUNDOING;
            TellMessage<OPPOSITE>();
        }
        return bTooLate;
    }

    // What the line says. Those that end the call may free the context.
    void ReadTones(const CIsdnIes& rIes, bool bConnect) const; // bConnect: open the channel for what is announced.
    unsigned GetCause(const CIsdnIes& rIes, unsigned uOtherwise = uCAUSE_NORMAL_CLEARING) const;
    void HandleOther(const CIsdnCCbMessage& rMessage,
                     ESyslogTracesLevel eUnhandled = eTRACE_ERROR); // Clearing, time-outs.
    void HandleIsdnDisconnect(const CIsdnIes& rIes);
    void HandleIsdnTimeout(EIsdnL3TimerId eTimer);
    void HandleIsdnProceeding() const;
    void HandleIsdnProgress(unsigned uCause, const CIsdnIes& rIes);
    void HandleIsdnAlerting(const CIsdnIes& rIes);
    void HandleIsdnConnect(const CIsdnIes& rIes);
    void Unhandled(const CIsdnCCbMessage& rMessage, ESyslogTracesLevel eLevel) const;
    void UnhandledTimer(unsigned uTimer, ESyslogTracesLevel eLevel = eTRACE_WARNING) const;

    // Supplementary services.
    void HandleIsdnFacility(const CIsdnIes& rIes);
    bool HandleIsdnDiverting(const CIsdnIes& rIes, CCallProperties& rTo) const; // Whether there was any.
    void HandleIsdnCallingName(const CIsdnIes& rIes, CCallProperties& rTo) const;
    void HandleIsdnAocChargingInfo(const CIsdnIes& rIes) const;
    void KeepIpAoc(const ICallReleaseInfo* pInfo) const;
    void HandleCmCallRerouteing(const CCallProperties& rRequest);

    void HandleIpCallRelease(unsigned uCause);
    bool ReleaseOnDisconnectMessage(unsigned uCallId, const ICallMessageInfo* pInfo); // As CallRelease, if it is one.
    void PreConfigureVoicePath() const;
    void StopRingback() const;

    CIsdnCallContext& m_rCall;
    const CIsdnInterfaceConfig& m_rConfig;
    const CIsdnProtocolCtrl& m_rProtocol;
    const SIsdnEnvironment& m_rEnv;

private:
    template <typename... TParameters, typename... TArguments>
    void PassOn(const char* pszEvent, void (CIsdnInterfaceState::*pfnEvent)(TParameters...), TArguments&&... arguments);
    void TellProgress(bool bTrying, const CCallProperties& rProperties = {}) const;
    void GiveUpWaiting(unsigned uIsdnCause);
    void LeaveCaller(unsigned uCause);
    bool GoToChannelOfAnswer(const CIsdnIes& rIes) const;
    void PlayReleaseTone(unsigned uCause) const;
    void HandleIsdnCallRerouteing(const CIsdnIes& rIes);
    void RerouteCallLocally(const CCallProperties& rRequest);
};

} // namespace JxTech
