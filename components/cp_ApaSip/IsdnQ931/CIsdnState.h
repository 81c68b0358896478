#pragma once

#include "IsdnL3/CIsdnGlobalState.h"
#include "IsdnQ931/CIsdnDiversionState.h"
#include "IsdnQ931/CIsdnHoldState.h"
#include "IsdnQ931/Transitions.h"

#include <deque>

namespace JxTech
{

// Call control (Q.931) for all lines: finds the call that an input is for, and the machine that must have it. The
// transitions of a call stand in Transitions.h. Its states, on the user side and on the network side:
//
//     U0   N0     there is no call
//     U1   N6     this side has sent SETUP
//     U2   N25        and the peer wants more digits
//     U3   N9         and the peer has all that it needs
//     U4   N7         and it rings there
//          N8         and the user has answered
//     U6   N1     the peer has sent SETUP
//     U25  N2         and this side wants more digits
//     U9   N3         and this side has all that it needs
//     U7   N4         and it rings here
//     U8              and this user has answered
//     U10  N10    the call is active
//     U15  N15    the user asks to suspend it
//     U17  N17    the user asks to resume one
//     U11  N12    this side has sent DISCONNECT
//     U12  N11    the peer has sent DISCONNECT
//     U19  N19    this side has sent RELEASE
//          N22    a call offered to a bus is given up, and terminals may still answer
class CIsdnState final : private IIsdnCesMgr
{
public:
    // How many calls a line may have for the peer's message to make one more. Stray messages, which get one until
    // their RELEASE is answered, leave room for SETUPs.
    static constexpr size_t uMAX_CALLS_FOR_STRAYS = 256;
    static constexpr size_t uMAX_CALLS = 512;

    CIsdnState(IIsdnCCbMessage& rUpward, ILapdDlMessage& rDownward, CIsdnTimerMux& rMux);

    CIsdnInterface& RegisterInterface(const CIsdnInterfaceInfo& rInfo) { return m_dequeInterfaces.emplace_back(rInfo); }
    CIsdnInterface* GetIfFromIfNum(int nIfNum);
    bool HasCalls(int nIfNum) { return GetIfFromIfNum(nIfNum)->GetIsdnCall(0) != nullptr; }

    void DispatchCCbMsg(CIsdnCCbMessage message);
    void DispatchDlMsg(CLapdDlMessage message);

private:
    // Requests of the service.
    CIsdnCall* FindOrOpenCall(CIsdnInterface& rIf, const CIsdnCCbMessage& rMessage);
    void DispatchRequest(CIsdnCall& rCall, EIsdnPrimitive ePrimitive, CIsdnIes ies);

    // Messages of the peer.
    void Receive(CIsdnInterface& rIf, CLapdDlc dlc);
    CIsdnCall* FindOrOpenCall(CIsdnInterface& rIf, const CIsdnMessage& rMessage);
    void ReceiveInCall(CIsdnCall& rCall, CIsdnMessage& rMessage);
    void DispatchIsdnMsg(CIsdnStep& rStep, CIsdnMessage& rMessage);

    // Events of a link, and timers.
    void OnLinkEvent(CIsdnInterface& rIf, ELapdDlPrimitive eEvent, int nTei);
    void OnLinkEventInCall(CIsdnCall& rCall, ELapdDlPrimitive eEvent, int nTei);
    void GlobalCallPrimitive(CIsdnInterface& rIf, EIsdnPrimitive ePrimitive, std::optional<int> nParameter = {});
    void OnTimerEvent(CIsdnCall& rCall, EIsdnL3TimerId eTimer);

    // What the machines of a bus's terminals send and report.
    void SendMessage(CIsdnCall& rCall, int nTei, EIsdnMsgType eType, const CIsdnIes& rIes, bool bBroadcast) override;
    void IntAlertingIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) override;
    void IntCallProceedingIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) override;
    void IntConnectIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) override;
    void IntProgressIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) override;
    void IntInfoIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) override;
    void IntReleaseIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) override;
    void IntReleaseCompleteIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) override;
    void OnTerminalReport(CIsdnCes& rCes, EIsdnPrimitive eReport, const CIsdnIes& rIes);

    CIsdnStep MakeStep(CIsdnCall& rCall, const CIsdnIes& rIes)
    {
        return {m_signaling, m_cesState, rCall, rIes, rCall.m_nTei};
    }

    // Ends every step. A call in the null state loses its timers, and is deleted once it has no terminal left.
    void ReleaseIsdnCallIfOver(const CIsdnStep& rStep);

    IIsdnCCbMessage& m_rUpward;
    std::deque<CIsdnInterface> m_dequeInterfaces;
    CIsdnSignaling m_signaling;
    CIsdnCesState m_cesState;
    CIsdnGlobalState m_globalState;
    CIsdnHoldState m_holdState{m_signaling};
    CIsdnDiversionState m_diversionState{m_signaling};
};

} // namespace JxTech
