#pragma once

#include "IsdnIe/CIsdnIeFacility.h"
#include "IsdnQ931/CIsdnSignaling.h"

namespace JxTech
{

// Call rerouteing: a user asks the network to take a call elsewhere. It watches the Facility elements that pass, tags
// them, and adds its own.
//
//     U_DIV_IDLE                 N_DIV_IDLE                nothing is under way
//     U_PRIVATE_NET_DIVERTING    N_PUBLIC_NET_DIVERTING    this side has sent a call that was diverted before
//     U_DIV_WAIT_ROUTE                                     the user has asked, and waits for the answer (Div-T1)
//                                N_DIV_WAIT_ROUTE          the network has accepted, and says so when it clears
class CIsdnDiversionState
{
public:
    explicit CIsdnDiversionState(CIsdnSignaling& rSignaling) : m_rSignaling(rSignaling) {}

    void HandleDiversionRequest(CIsdnCall& rCall, EIsdnPrimitive ePrimitive, CIsdnIes& rIes);
    void HandleDiversion(CIsdnCall& rCall, int nSenderTei, EIsdnMsgType eType, CIsdnIes& rIes);
    void OnTimerEvent(CIsdnCall& rCall);

private:
    void AskForRerouteing(CIsdnCall& rCall, const CIsdnRoseInvoke& rInvoke);
    void EndWithCall(CIsdnCall& rCall, CIsdnIes& rIes);
    void HandleRerouteingRequestInvoke(CIsdnCall& rCall, int nSenderTei, CIsdnIeFacility& rFacility);
    void HandleRerouteingAnswer(CIsdnCall& rCall, CIsdnIeFacility& rFacility);

    CIsdnSignaling& m_rSignaling;
};

} // namespace JxTech
