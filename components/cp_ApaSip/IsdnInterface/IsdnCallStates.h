#pragma once

#include "IsdnInterface/CIsdnInterfaceState.h"

namespace JxTech
{

// The states of one ISDN call:
//
//     Root
//       Idle                 No call; or a SETUP with its whole number, which waits for the verdict on it.
//       OverlapDialing       SETUP ACKNOWLEDGE has passed: more digits may follow.
//       AwaitFacility        The number is good; a FACILITY may still bring the caller's name.
//       CallSetup            The call is offered, to one side or the other.
//       Alerting             It rings.
//       Connecting           CONNECT has been sent and is not acknowledged yet.
//       Active               They talk.
//       Held                 The ISDN user holds the call, which has no B channel.
//       AwaitDisconnecting   A PROGRESS has told why the call fails; the caller listens to that.
//       AwaitReleasing       DISCONNECT has passed.
namespace IsdnCall
{

using TState = std::unique_ptr<CIsdnInterfaceState>;

std::array<TState, eISDN_CALL_STATES> CreateStates(CIsdnCallContext& rCall);

// By the file of their family.
TState CreateIdle(CIsdnCallContext& rCall); // IsdnDialingStates.cpp
TState CreateOverlapDialing(CIsdnCallContext& rCall);
TState CreateAwaitFacility(CIsdnCallContext& rCall);
TState CreateCallSetup(CIsdnCallContext& rCall); // IsdnSetupStates.cpp
TState CreateAlerting(CIsdnCallContext& rCall);
TState CreateConnecting(CIsdnCallContext& rCall); // IsdnConnectedStates.cpp
TState CreateActive(CIsdnCallContext& rCall);
TState CreateHeld(CIsdnCallContext& rCall);

// A state in which the digits of the IP side are played on the B channel.
class CDtmfSendingState : public CIsdnInterfaceState
{
public:
    using CIsdnInterfaceState::CIsdnInterfaceState;

protected:
    void ExitAction() override;
    void DialDtmfStringTerminated() override;
    void Timer(unsigned uTimer) override;
    void CallMessage(unsigned uCallId, const ICallMessageInfo* pInfo) override; // Also takes a disconnection.
    void CallRelease(unsigned, unsigned uCause, const ICallReleaseInfo*) override { HandleIpCallRelease(uCause); }

private:
    enum EDialing
    {
        eSILENT,
        ePLAYING, // The line engine has a part of them.
        ePAUSING
    };

    void HandleDtmfToDial();

    std::string m_strPending;
    EDialing m_eDialing = eSILENT;
};

} // namespace IsdnCall

} // namespace JxTech
