#pragma once

#include "IsdnQ931/CIsdnSignaling.h"

namespace JxTech
{

// Holds and retrieves calls, beside their main state.
//
//     H_IDLE                   the call is not held
//     H_HOLD_REQUEST           this side has sent HOLD (THld)
//     H_HOLD_INDICATION        the peer has sent HOLD, and the service has not answered
//     H_CALL_HELD              the call is held
//     H_RETRIEVE_REQUEST       this side has sent RETRIEVE (TRet)
//     H_RETRIEVE_INDICATION    the peer has sent RETRIEVE, and the service has not answered
class CIsdnHoldState
{
public:
    explicit CIsdnHoldState(CIsdnSignaling& rSignaling) : m_rSignaling(rSignaling) {}

    // False for a primitive that is none of its six.
    bool DispatchRequest(CIsdnCall& rCall, EIsdnPrimitive ePrimitive, const CIsdnIes& rIes);

    static bool IsHoldMessage(EIsdnMsgType eType);
    void DispatchIsdnMsg(CIsdnCall& rCall, int nSenderTei, EIsdnMsgType eType, const CIsdnIes& rIes);

    void OnTimerEvent(CIsdnCall& rCall, EIsdnL3TimerId eTimer);

    void CallTermination(CIsdnCall& rCall); // The service clears the call.
    void HandleClearing(CIsdnCall& rCall);  // The peer does.

private:
    struct SProcedure;

    void Request(CIsdnCall& rCall, const SProcedure& rstProcedure, const CIsdnIes& rIes);
    void Answer(CIsdnCall& rCall, const SProcedure& rstProcedure, bool bGranted, const CIsdnIes& rIes);
    void HandleRequest(CIsdnCall& rCall, int nSenderTei, const SProcedure& rstProcedure, const CIsdnIes& rIes);
    bool Conclude(CIsdnCall& rCall, const SProcedure& rstProcedure, bool bGranted); // False when nothing was asked.
    void Report(CIsdnCall& rCall, EIsdnPrimitive ePrimitive, EIsdnHoldState eState, CIsdnIes ies = {});

    static const SProcedure ms_astPROCEDURES[2];

    CIsdnSignaling& m_rSignaling;
};

} // namespace JxTech
