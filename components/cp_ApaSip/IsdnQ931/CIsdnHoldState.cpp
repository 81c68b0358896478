#include "IsdnQ931/CIsdnHoldState.h"

#include "IsdnBase/IsdnTrace.h"

namespace JxTech
{

// Holding and retrieving are the same exchange, in opposite directions.
struct CIsdnHoldState::SProcedure
{
    const char* m_pszName;
    bool (*m_pfnIsAllowed)(const CIsdnCall& rCall, bool bPeerAsks);
    EIsdnL3TimerId m_eTimer;
    EIsdnHoldState m_eBefore, m_eRequested, m_eIndicated, m_eAfter;
    EIsdnMsgType m_eRequestMsg, m_eAcknowledgeMsg, m_eRejectMsg;
    EIsdnPrimitive m_eRequest, m_eIndication, m_eConfirm, m_eReject;
};

namespace
{

// By EIsdnHoldState.
constexpr const char* apszHOLD_STATES[] = {"H_IDLE",      "H_HOLD_REQUEST",     "H_HOLD_INDICATION",
                                           "H_CALL_HELD", "H_RETRIEVE_REQUEST", "H_RETRIEVE_INDICATION"};

// On either side.
bool IsInState(const CIsdnCall& rCall, std::initializer_list<uint8_t> states)
{
    return std::ranges::count(states, GetCallStateValue(rCall.m_eState)) > 0;
}

// Before the call is answered, a caller may hold it once it proceeds; who is called, only on a point-to-point line.
bool MayHold(const CIsdnCall& rCall, bool bPeerAsks)
{
    const bool bCallerAsks = bPeerAsks == (rCall.m_eDirection == eISDN_INBOUND);
    return IsInState(rCall, {10}) ||
           (bCallerAsks ? IsInState(rCall, {3, 4}) : IsInState(rCall, {7, 8, 9}) && !rCall.m_rIf.m_info.IsMultipoint());
}

bool MayRetrieve(const CIsdnCall& rCall, bool)
{
    return IsInState(rCall, {3, 4, 7, 8, 9, 10, 12});
}

void SetState(CIsdnCall& rCall, EIsdnHoldState eState)
{
    IsdnL3StateTrace(eTRACE_DEBUG, "If %d Call %#02x changed hold state from %s to %s", rCall.m_rIf.GetIfNum(),
                     rCall.m_nCallRef, apszHOLD_STATES[rCall.m_eHoldState], apszHOLD_STATES[eState]);
    rCall.m_eHoldState = eState;
}

void Trace(const CIsdnCall& rCall, ESyslogTracesLevel eLevel, const char* pszWhat, const char* pszName,
           const char* pszVerb = "")
{
    IsdnL3StateTrace(eLevel, "ISDN if %d: %s %s%s in state(%s, %s)", rCall.m_rIf.GetIfNum(), pszWhat, pszName, pszVerb,
                     CallStatetoText(rCall.m_eState), apszHOLD_STATES[rCall.m_eHoldState]);
}

void UnexpectedPrimitive(const CIsdnCall& rCall, EIsdnPrimitive ePrimitive)
{
    Trace(rCall, eTRACE_ERROR, "Unexpected primitive", CIsdnCCbMessage::ConvertPrimitiveToText(ePrimitive));
}

} // namespace

// clang-format off
const CIsdnHoldState::SProcedure CIsdnHoldState::ms_astPROCEDURES[] = {
    {"HOLD", MayHold, eISDN_THLD,
     eH_IDLE, eH_HOLD_REQUEST, eH_HOLD_INDICATION, eH_CALL_HELD,
     eISDN_MSG_HOLD, eISDN_MSG_HOLD_ACKNOWLEDGE, eISDN_MSG_HOLD_REJECT,
     eISDN_HOLD_REQUEST, eISDN_HOLD_INDICATION, eISDN_HOLD_CONFIRM, eISDN_HOLD_REJECT},
    {"RETRIEVE", MayRetrieve, eISDN_TRET,
     eH_CALL_HELD, eH_RETRIEVE_REQUEST, eH_RETRIEVE_INDICATION, eH_IDLE,
     eISDN_MSG_RETRIEVE, eISDN_MSG_RETRIEVE_ACKNOWLEDGE, eISDN_MSG_RETRIEVE_REJECT,
     eISDN_RETRIEVE_REQUEST, eISDN_RETRIEVE_INDICATION, eISDN_RETRIEVE_CONFIRM, eISDN_RETRIEVE_REJECT}};
// clang-format on

bool CIsdnHoldState::DispatchRequest(CIsdnCall& rCall, EIsdnPrimitive ePrimitive, const CIsdnIes& rIes)
{
    for (const SProcedure& rstProcedure : ms_astPROCEDURES)
    {
        if (ePrimitive == rstProcedure.m_eRequest)
        {
            Request(rCall, rstProcedure, rIes);
            return true;
        }
        if (ePrimitive == rstProcedure.m_eConfirm || ePrimitive == rstProcedure.m_eReject)
        {
            Answer(rCall, rstProcedure, ePrimitive == rstProcedure.m_eConfirm, rIes);
            return true;
        }
    }
    return false;
}

void CIsdnHoldState::Request(CIsdnCall& rCall, const SProcedure& rstProcedure, const CIsdnIes& rIes)
{
    if (rCall.m_eHoldState != rstProcedure.m_eBefore)
    {
        return UnexpectedPrimitive(rCall, rstProcedure.m_eRequest);
    }
    if (!rstProcedure.m_pfnIsAllowed(rCall, false))
    {
        UnexpectedPrimitive(rCall, rstProcedure.m_eRequest);
        return m_rSignaling.CallPrimitive(rCall, rstProcedure.m_eReject);
    }
    m_rSignaling.SendMessage(rCall, rCall.m_nTei, rstProcedure.m_eRequestMsg, rIes);
    m_rSignaling.StartTimer(rCall, rstProcedure.m_eTimer);
    SetState(rCall, rstProcedure.m_eRequested);
}

void CIsdnHoldState::Answer(CIsdnCall& rCall, const SProcedure& rstProcedure, bool bGranted, const CIsdnIes& rIes)
{
    if (rCall.m_eHoldState != rstProcedure.m_eIndicated)
    {
        return UnexpectedPrimitive(rCall, bGranted ? rstProcedure.m_eConfirm : rstProcedure.m_eReject);
    }
    m_rSignaling.SendMessage(rCall, rCall.m_nTei, bGranted ? rstProcedure.m_eAcknowledgeMsg : rstProcedure.m_eRejectMsg,
                             rIes);
    SetState(rCall, bGranted ? rstProcedure.m_eAfter : rstProcedure.m_eBefore);
}

bool CIsdnHoldState::IsHoldMessage(EIsdnMsgType eType)
{
    return std::ranges::any_of(ms_astPROCEDURES, [eType](const SProcedure& rstProcedure) {
        return eType == rstProcedure.m_eRequestMsg || eType == rstProcedure.m_eAcknowledgeMsg ||
               eType == rstProcedure.m_eRejectMsg;
    });
}

void CIsdnHoldState::DispatchIsdnMsg(CIsdnCall& rCall, int nSenderTei, EIsdnMsgType eType, const CIsdnIes& rIes)
{
    for (const SProcedure& rstProcedure : ms_astPROCEDURES)
    {
        if (eType == rstProcedure.m_eRequestMsg)
        {
            return HandleRequest(rCall, nSenderTei, rstProcedure, rIes);
        }
        const bool bGranted = eType == rstProcedure.m_eAcknowledgeMsg;
        if ((bGranted || eType == rstProcedure.m_eRejectMsg) && Conclude(rCall, rstProcedure, bGranted))
        {
            return;
        }
    }
    Trace(rCall, eTRACE_ERROR, "Unhandled message", ConvertMsgType2Text(eType));
}

void CIsdnHoldState::HandleRequest(CIsdnCall& rCall, int nSenderTei, const SProcedure& rstProcedure,
                                   const CIsdnIes& rIes)
{
    const bool bHold = rstProcedure.m_eRequestMsg == eISDN_MSG_HOLD;
    if (rCall.m_eHoldState == rstProcedure.m_eRequested)
    {
        // Both have asked at once. This side gives way, unless it is the network and they want the call back.
        if (!bHold && rCall.m_rIf.m_info.IsNetworkSide())
        {
            return;
        }
        m_rSignaling.StopTimer(rCall, rstProcedure.m_eTimer);
        SetState(rCall, rstProcedure.m_eBefore);
    }

    const bool bInTurn = rCall.m_eHoldState == rstProcedure.m_eBefore;
    if (bInTurn && rstProcedure.m_pfnIsAllowed(rCall, true))
    {
        Report(rCall, rstProcedure.m_eIndication, rstProcedure.m_eIndicated, rIes); // RETRIEVE may name a channel.
    }
    else if (const bool bClearing = IsInState(rCall, {12, 19}); !(bInTurn && bHold && bClearing))
    {
        Trace(rCall, eTRACE_WARNING, "Rejecting received message", rstProcedure.m_pszName);
        m_rSignaling.SendMessage(rCall, nSenderTei, rstProcedure.m_eRejectMsg,
                                 rCall.m_rIf.MakeCause(eISDN_CAUSE_WRONG_CALL_STATE));
    }
}

bool CIsdnHoldState::Conclude(CIsdnCall& rCall, const SProcedure& rstProcedure, bool bGranted)
{
    if (rCall.m_eHoldState != rstProcedure.m_eRequested)
    {
        return false;
    }
    m_rSignaling.StopTimer(rCall, rstProcedure.m_eTimer);
    Report(rCall, bGranted ? rstProcedure.m_eConfirm : rstProcedure.m_eReject,
           bGranted ? rstProcedure.m_eAfter : rstProcedure.m_eBefore);
    return true;
}

void CIsdnHoldState::OnTimerEvent(CIsdnCall& rCall, EIsdnL3TimerId eTimer)
{
    const char* pszTimer = eTimer == eISDN_THLD ? "THld" : "TRet";
    Trace(rCall, eTRACE_DEBUG, "Timer", pszTimer, " expired");
    if (!Conclude(rCall, *std::ranges::find(ms_astPROCEDURES, eTimer, &SProcedure::m_eTimer), false))
    {
        Trace(rCall, eTRACE_ERROR, "Unhandled timer", pszTimer);
    }
}

void CIsdnHoldState::CallTermination(CIsdnCall& rCall)
{
    if (rCall.m_eHoldState == eH_HOLD_INDICATION || rCall.m_eHoldState == eH_RETRIEVE_INDICATION)
    {
        Report(rCall, eISDN_ABORT_INDICATION, eH_IDLE);
    }
}

void CIsdnHoldState::HandleClearing(CIsdnCall& rCall)
{
    if (rCall.m_eHoldState == eH_HOLD_REQUEST || rCall.m_eHoldState == eH_CALL_HELD ||
        rCall.m_eHoldState == eH_RETRIEVE_REQUEST)
    {
        m_rSignaling.StopTimer(rCall, eISDN_THLD);
        m_rSignaling.StopTimer(rCall, eISDN_TRET);
        Report(rCall, eISDN_ABORT_INDICATION, eH_IDLE);
    }
}

void CIsdnHoldState::Report(CIsdnCall& rCall, EIsdnPrimitive ePrimitive, EIsdnHoldState eState, CIsdnIes ies)
{
    m_rSignaling.CallPrimitive(rCall, ePrimitive, std::move(ies));
    SetState(rCall, eState);
}

} // namespace JxTech
