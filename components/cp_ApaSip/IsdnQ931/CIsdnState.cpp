#include "IsdnQ931/CIsdnState.h"

#include "IsdnBase/IsdnTrace.h"
#include "IsdnQ931/CIsdnAocState.h"

namespace JxTech
{

using namespace Q931;

namespace
{

// The messages that a state can refuse, as the traces name who does.
constexpr SIsdnText astHANDLERS[] = {
    {eISDN_MSG_ALERTING, "HandleAlerting"},
    {eISDN_MSG_CALL_PROCEEDING, "HandleCallProceeding"},
    {eISDN_MSG_PROGRESS, "HandleProgress"},
    {eISDN_MSG_CONNECT, "HandleConnect"},
    {eISDN_MSG_SETUP_ACKNOWLEDGE, "HandleSetupAcknowledge"},
    {eISDN_MSG_CONNECT_ACKNOWLEDGE, "HandleConnectAcknowledge"},
    {eISDN_MSG_INFORMATION, "HandleInfo"},
    {eISDN_MSG_SUSPEND, "HandleSuspend"},
    {eISDN_MSG_SUSPEND_ACKNOWLEDGE, "HandleSuspendAcknowledge"},
    {eISDN_MSG_SUSPEND_REJECT, "HandleSuspendReject"},
    {eISDN_MSG_RESUME, "HandleResume"},
    {eISDN_MSG_RESUME_ACKNOWLEDGE, "HandleResumeAcknowledge"},
    {eISDN_MSG_RESUME_REJECT, "HandleResumeReject"},
    {eISDN_MSG_DISCONNECT, "HandleDisconnect"},
    {eISDN_MSG_RELEASE, "HandleRelease"},
    {eISDN_MSG_RELEASE_COMPLETE, "HandleReleaseComplete"},
};

const CIsdnIes g_noIes;

bool IsOneOf(auto value, auto... candidates)
{
    return ((value == candidates) || ...);
}

bool OpensCall(EIsdnMsgType eType)
{
    return IsOneOf(eType, eISDN_MSG_SETUP, eISDN_MSG_RESUME);
}

// From a terminal of the bus to which the call has not been given, or not yet.
bool IsFromUnchosenTerminal(const CIsdnStep& rStep)
{
    return IsOfferedToBus(rStep.m_rCall) && rStep.m_nTei != rStep.m_rCall.m_nTei;
}

// False when the message is not to be handled any further, because of its elements.
bool CheckMessageIes(CIsdnStep& rStep, const SIsdnIeFindings& rstFindings)
{
    const bool bMissing = !rstFindings.m_vecMissing.empty() || rstFindings.m_bComprehensionRequired;
    if (!bMissing && rstFindings.m_vecUnrecognized.empty())
    {
        return true;
    }
    const EIsdnMsgType eType = rStep.m_pMessage->m_eType;
    if (IsFromUnchosenTerminal(rStep) && IsOneOf(eType, eISDN_MSG_DISCONNECT, eISDN_MSG_RELEASE))
    {
        return true; // Its fault must not end the call for the others.
    }

    const CIsdnIes cause = bMissing ? rStep.Cause(eISDN_CAUSE_MANDATORY_IE_MISSING, rstFindings.m_vecMissing)
                                    : rStep.Cause(eISDN_CAUSE_UNKNOWN_IE, rstFindings.m_vecUnrecognized);
    if (eType == eISDN_MSG_RELEASE || (bMissing && eType == eISDN_MSG_SETUP))
    {
        rStep.Send(eISDN_MSG_RELEASE_COMPLETE, cause);
        rStep.End(eISDN_RELEASE_INDICATION, rStep.m_rIes);
    }
    else if (!bMissing && eType == eISDN_MSG_DISCONNECT)
    {
        rStep.m_rSignaling.StopAllTimers(rStep.m_rCall);
        rStep.SendRelease(cause);
        rStep.Up(eISDN_RELEASE_INDICATION, rStep.m_rIes);
    }
    else if (bMissing && !IsOneOf(eType, eISDN_MSG_DISCONNECT, eISDN_MSG_RELEASE_COMPLETE))
    {
        rStep.SendStatus(cause);
    }
    else
    {
        return true;
    }
    return false;
}

void RefuseMessage(CIsdnStep& rStep, EIsdnMsgType eType)
{
    if (const char* pszHandler = FindIsdnText(astHANDLERS, eType, nullptr))
    {
        return rStep.MessageIncompatible(pszHandler);
    }
    rStep.IsNull() ? rStep.SendRelease(rStep.Cause(eISDN_CAUSE_INVALID_CALL_REFERENCE))
                   : rStep.SendStatus(rStep.Cause(eISDN_CAUSE_UNKNOWN_MESSAGE));
    const CIsdnCall& rCall = rStep.m_rCall;
    IsdnL3StateTrace(eTRACE_WARNING,
                     "CIsdnState::DispatchIsdnMsg - Unrecognized message %d dispatched to call %d (%s) in state %s",
                     eType, rCall.m_nCallRef, GetBoundText(rCall.m_eDirection), CallStatetoText(rCall.m_eState));
}

} // namespace

CIsdnState::CIsdnState(IIsdnCCbMessage& rUpward, ILapdDlMessage& rDownward, CIsdnTimerMux& rMux)
    : m_rUpward(rUpward), m_signaling(rUpward, rDownward, rMux, std::bind_front(&CIsdnState::OnTimerEvent, this)),
      m_cesState(*this, rUpward, rMux), m_globalState(rUpward, rDownward, rMux)
{
}

CIsdnInterface* CIsdnState::GetIfFromIfNum(int nIfNum)
{
    const auto it = std::ranges::find(m_dequeInterfaces, nIfNum, &CIsdnInterface::GetIfNum);
    return it == m_dequeInterfaces.end() ? nullptr : &*it;
}

void CIsdnState::DispatchCCbMsg(CIsdnCCbMessage message)
{
    const CIsdnCCbCall& rHandle = message.m_call;
    CIsdnInterface* pIf = GetIfFromIfNum(rHandle.m_nIfNum);
    if (pIf != nullptr && rHandle.m_nCallRef == CIsdnCCbCall::nGLOBAL_CALL_REF)
    {
        IsdnL3StateTrace(eTRACE_DEBUG, "CIsdnState::DispatchCCbMsg - Primitive request (%d) to global call",
                         message.m_ePrimitive);
        return m_globalState.DispatchCCbMsg(pIf->GetGlobalCall(rHandle.m_eDirection), message);
    }
    if (CIsdnCall* pCall = pIf != nullptr ? FindOrOpenCall(*pIf, message) : nullptr)
    {
        IsdnL3StateTrace(eTRACE_DEBUG, "CIsdnState::DispatchCCbMsg - Primitive request (%d) to call %#02x (%s)",
                         message.m_ePrimitive, pCall->m_nCallRef, GetBoundText(pCall->m_eDirection));
        return DispatchRequest(*pCall, message.m_ePrimitive, std::move(message.m_ies));
    }

    // Nobody is at fault: the request may have crossed the end of its call.
    IsdnL3StateTrace(eTRACE_ERROR, "Primitive request (%s) to call L4 %#02x (%s), if %d is non-existent at L3.",
                     CIsdnCCbMessage::ConvertPrimitiveToText(message.m_ePrimitive), rHandle.m_nCallRef,
                     GetBoundText(rHandle.m_eDirection), rHandle.m_nIfNum);
    if (message.m_ePrimitive == eISDN_SETUP_REQUEST)
    {
        m_rUpward.SendCCbMessage({rHandle, eISDN_RELEASE_INDICATION,
                                  CIsdnIes(CIsdnIeCause(eLOCATION_USER, eISDN_CAUSE_NETWORK_OUT_OF_ORDER))});
    }
}

CIsdnCall* CIsdnState::FindOrOpenCall(CIsdnInterface& rIf, const CIsdnCCbMessage& rMessage)
{
    const CIsdnCCbCall& rHandle = rMessage.m_call;
    const auto find = [&] { return rIf.GetIsdnCall(rHandle.m_eDirection, rHandle.m_nCallRef, rHandle.m_nTei); };
    if (!IsOneOf(rMessage.m_ePrimitive, eISDN_SETUP_REQUEST, eISDN_RESUME_REQUEST))
    {
        return find();
    }

    // The service is done with a call before its last messages have passed. What is left of it would take the answers.
    while (CIsdnCall* pFormer = find())
    {
        if (!IsOneOf(pFormer->m_eState, U19, N0, N19, N22))
        {
            return pFormer;
        }
        DispatchRequest(*pFormer, eISDN_Q931_RESTART_REQUEST, {});
    }

    const bool bToBus = rIf.m_info.IsNetworkOfBus();
    CIsdnCall& rCall = rIf.CreateCall(rHandle.m_nCallRef, rHandle.m_eDirection, bToBus, rHandle.m_nTei);
    if (rIf.m_info.IsMultipoint())
    {
        // A terminal's call is known to the service by the TEI that it has named, whichever the line has by now.
        rCall.m_nTei = bToBus ? nGROUP_TEI : rHandle.m_nTei;
    }
    return &rCall;
}

void CIsdnState::DispatchRequest(CIsdnCall& rCall, EIsdnPrimitive ePrimitive, CIsdnIes ies)
{
    CIsdnAocState::HandleAocCCMsg(rCall, ePrimitive, ies);
    m_diversionState.HandleDiversionRequest(rCall, ePrimitive, ies);
    if (IsOneOf(ePrimitive, eISDN_DISCONNECT_REQUEST, eISDN_RELEASE_REQUEST))
    {
        m_holdState.CallTermination(rCall);
    }
    rCall.m_bDisconnectRequested |= ePrimitive == eISDN_DISCONNECT_REQUEST;

    CIsdnStep step = MakeStep(rCall, ies);
    if (!RunTransition(ePrimitive, step) && !m_holdState.DispatchRequest(rCall, ePrimitive, ies))
    {
        step.UnexpectedPrimitive(ePrimitive);
    }
    ReleaseIsdnCallIfOver(step);
}

void CIsdnState::DispatchDlMsg(CLapdDlMessage message)
{
    CIsdnInterface* pIf = GetIfFromIfNum(message.m_nIfNum);
    if (pIf == nullptr)
    {
        return IsdnL3MsgTrace(eTRACE_ERROR, "CIsdnState::Receive - Unknown interface number (%d) exiting",
                              message.m_nIfNum);
    }
    IsdnL3MsgTrace(eTRACE_DEBUG, "DL - Primitive request (%s) to If (%d)",
                   CLapdDlMessage::ConvertPrimitiveToText(message.m_ePrimitive), message.m_nIfNum);
    switch (message.m_ePrimitive)
    {
    case eDL_UNIT_DATA_INDICATION:
    case eDL_DATA_INDICATION:
        return Receive(*pIf, std::move(message.m_dlc));
    case eDL_ESTABLISH_INDICATION:
    case eDL_ESTABLISH_CONFIRM:
    case eDL_RELEASE_INDICATION:
    case eDL_RELEASE_CONFIRM:
        return OnLinkEvent(*pIf, message.m_ePrimitive, message.m_nTei);
    case eDL_PHYSICAL_LINK_UP:
    case eDL_PHYSICAL_LINK_DOWN:
        pIf->m_bLineDown = message.m_ePrimitive == eDL_PHYSICAL_LINK_DOWN;
        return GlobalCallPrimitive(*pIf, pIf->m_bLineDown ? eISDN_PHYSICAL_LINK_DOWN : eISDN_PHYSICAL_LINK_UP);
    default:
        return IsdnL3StateTrace(eTRACE_ERROR, "ISDN if %d: Unexpected L2 primitive %s", message.m_nIfNum,
                                CLapdDlMessage::ConvertPrimitiveToText(message.m_ePrimitive));
    }
}

void CIsdnState::Receive(CIsdnInterface& rIf, CLapdDlc dlc)
{
    CIsdnMessage message(rIf.m_info);
    if (!message.ParseDlc(std::move(dlc)))
    {
        return IsdnL3MsgTrace(eTRACE_ERROR, "CIsdnState::Receive - Unable to parse DLC message");
    }
    const int nCallRef = message.m_header.m_nCallRef;
    const EIsdnCallDirection eDirection = message.GetDirection();
    if (nCallRef == CIsdnCCbCall::nGLOBAL_CALL_REF)
    {
        IsdnL3MsgTrace(eTRACE_DEBUG, "%d < RECV %d-%s %s (%d)", rIf.GetIfNum(), nCallRef,
                       ConvertDirection2Text(eDirection), message.GetTypeText(), message.m_eType);
        message.ParseIes();
        return m_globalState.DispatchIsdnMsg(rIf.GetGlobalCall(eDirection), message);
    }

    IsdnL3MsgTrace(eTRACE_DEBUG, "%d < Call %d-%s TEI %d %s RECV %s (%d)", rIf.GetIfNum(), nCallRef,
                   ConvertDirection2Text(eDirection), message.m_nTei, message.IsBroadcast() ? "Broadcast" : "Unicast",
                   message.GetTypeText(), message.m_eType);
    if (OpensCall(message.m_eType) && eDirection == eISDN_OUTBOUND)
    {
        return IsdnL3StateTrace(eTRACE_WARNING, "ISDN if %d: Ignoring %s with invalid call reference direction flag.",
                                rIf.GetIfNum(), message.m_eType == eISDN_MSG_SETUP ? "SETUP" : "RESUME");
    }
    if (CIsdnCall* pCall = FindOrOpenCall(rIf, message))
    {
        ReceiveInCall(*pCall, message);
    }
}

CIsdnCall* CIsdnState::FindOrOpenCall(CIsdnInterface& rIf, const CIsdnMessage& rMessage)
{
    if (rMessage.IsBroadcast() && rIf.m_info.IsNetworkOfBus())
    {
        IsdnL3StateTrace(eTRACE_WARNING, "ISDN if %d: Ignoring a message that names no terminal.", rIf.GetIfNum());
        return nullptr;
    }
    const int nCallRef = rMessage.m_header.m_nCallRef;
    const EIsdnCallDirection eDirection = rMessage.GetDirection();
    const int nTei = rMessage.IsBroadcast() ? rIf.m_info.m_nTei : rMessage.m_nTei;
    if (CIsdnCall* pCall = rIf.GetIsdnCall(eDirection, nCallRef, nTei))
    {
        return pCall;
    }
    if (rIf.GetIsdnCall((OpensCall(rMessage.m_eType) ? uMAX_CALLS : uMAX_CALLS_FOR_STRAYS) - 1) != nullptr)
    {
        IsdnL3StateTrace(eTRACE_WARNING, "ISDN if %d: Ignoring a message, there are too many calls.", rIf.GetIfNum());
        return nullptr;
    }
    CIsdnCall& rCall =
        rIf.CreateCall(nCallRef, eDirection, rMessage.IsBroadcast() && eDirection == eISDN_INBOUND, nTei);
    rCall.m_nTei = nTei;
    rCall.m_nCallRefLength = rMessage.m_header.m_nCallRefLength;
    return &rCall;
}

void CIsdnState::ReceiveInCall(CIsdnCall& rCall, CIsdnMessage& rMessage)
{
    CIsdnStep step = MakeStep(rCall, rMessage.m_ies);
    step.m_pMessage = &rMessage;
    if (!rMessage.IsBroadcast())
    {
        step.m_nTei = rMessage.m_nTei;
    }

    if (CheckMessageIes(step, rMessage.ParseIes()))
    {
        if (CIsdnCes* pCes = rCall.GetCesFromTei(step.m_nTei))
        {
            return m_cesState.DispatchMsg(*pCes, rMessage); // Which may delete the call.
        }
        if (IsFromUnchosenTerminal(step) && IsOneOf(rCall.m_eState, N0, N10, N11, N12, N15, N19))
        {
            return m_cesState.IntReleaseRequest(rCall.AddCes(step.m_nTei),
                                                step.Cause(eISDN_CAUSE_INVALID_CALL_REFERENCE));
        }
        DispatchIsdnMsg(step, rMessage);
    }
    ReleaseIsdnCallIfOver(step);
}

void CIsdnState::DispatchIsdnMsg(CIsdnStep& rStep, CIsdnMessage& rMessage)
{
    CIsdnCall& rCall = rStep.m_rCall;
    const EIsdnMsgType eType = rMessage.m_eType;
    IsdnL3StateTrace(eTRACE_DEBUG, "CIsdnState::DispatchIsdnMsg - %s message dispatched to call %d (%s)",
                     rMessage.GetTypeText(), rCall.m_nCallRef, GetBoundText(rCall.m_eDirection));
    if (rStep.GetInfo().m_bFacilityServices)
    {
        CIsdnAocState::HandleAocIsdnMsg(rCall, eType, rMessage.m_ies);
        m_diversionState.HandleDiversion(rCall, rStep.m_nTei, eType, rMessage.m_ies);
    }
    if (CIsdnHoldState::IsHoldMessage(eType))
    {
        return rStep.GetInfo().IsDss1() ? m_holdState.DispatchIsdnMsg(rCall, rStep.m_nTei, eType, rMessage.m_ies)
                                        : rStep.ReportMessageNotImplemented(); // The service has no answer for it.
    }
    if (IsOneOf(eType, eISDN_MSG_DISCONNECT, eISDN_MSG_RELEASE, eISDN_MSG_RELEASE_COMPLETE))
    {
        m_holdState.HandleClearing(rCall);
    }
    if (!RunTransition(eType, rStep))
    {
        RefuseMessage(rStep, eType);
    }
}

void CIsdnState::OnLinkEvent(CIsdnInterface& rIf, ELapdDlPrimitive eEvent, int nTei)
{
    const bool bUp = IsOneOf(eEvent, eDL_ESTABLISH_INDICATION, eDL_ESTABLISH_CONFIRM);
    if (bUp && rIf.m_info.IsTerminalOfBus())
    {
        rIf.m_info.m_nTei = nTei;
    }

    // A copy: each call may delete itself.
    std::vector<CIsdnCall*> vecpCalls;
    while (CIsdnCall* pCall = rIf.GetIsdnCall(vecpCalls.size()))
    {
        vecpCalls.push_back(pCall);
    }
    for (CIsdnCall* pCall : vecpCalls)
    {
        OnLinkEventInCall(*pCall, eEvent, nTei);
    }
    rIf.m_bLinkUp = bUp;

    if (!rIf.m_info.IsMultipoint())
    {
        m_globalState.OnDataLinkChanged(rIf.GetGlobalCall(eISDN_OUTBOUND));
    }
    if (bUp)
    {
        GlobalCallPrimitive(rIf, eISDN_DATA_LINK_UP, nTei);
    }
    else if (rIf.GetIsdnCall(0) == nullptr)
    {
        GlobalCallPrimitive(rIf, eISDN_DATA_LINK_DOWN);
    }
}

void CIsdnState::OnLinkEventInCall(CIsdnCall& rCall, ELapdDlPrimitive eEvent, int nTei)
{
    CIsdnCes* pCes = rCall.GetCesFromTei(nTei);
    if (pCes != nullptr && eEvent == eDL_ESTABLISH_INDICATION)
    {
        m_cesState.DlEstablishInd(*pCes);
    }
    else if (pCes != nullptr && eEvent == eDL_RELEASE_INDICATION)
    {
        m_cesState.DlReleaseInd(*pCes);
    }
    else if (rCall.m_nTei == nTei || rCall.m_rIf.m_info.IsTerminalOfBus())
    {
        CIsdnStep step = MakeStep(rCall, g_noIes);
        RunTransition(eEvent, step);
        ReleaseIsdnCallIfOver(step);
    }
}

void CIsdnState::GlobalCallPrimitive(CIsdnInterface& rIf, EIsdnPrimitive ePrimitive, std::optional<int> nParameter)
{
    m_rUpward.SendCCbMessage({rIf.GetGlobalCall(eISDN_OUTBOUND).GetCCbCall(), ePrimitive, {}, nParameter});
}

void CIsdnState::OnTimerEvent(CIsdnCall& rCall, EIsdnL3TimerId eTimer)
{
    if (IsOneOf(eTimer, eISDN_THLD, eISDN_TRET))
    {
        return m_holdState.OnTimerEvent(rCall, eTimer);
    }
    if (eTimer == eISDN_DIV_T1)
    {
        return m_diversionState.OnTimerEvent(rCall);
    }

    const int nIfNum = rCall.m_rIf.GetIfNum();
    IsdnL3StateTrace(eTRACE_INFO, "ISDN if %d, Call %d-%s: Timer %s expired in state %s.", nIfNum, rCall.m_nCallRef,
                     ConvertDirection2Text(rCall.m_eDirection), ConvertTimerToText(eTimer),
                     CallStatetoText(rCall.m_eState));
    CIsdnStep step = MakeStep(rCall, g_noIes);
    if (!RunTransition(eTimer, step))
    {
        IsdnL3StateTrace(eTRACE_ERROR, "ISDN if %d: Unhandled timer %s in state %s", nIfNum, ConvertTimerToText(eTimer),
                         CallStatetoText(rCall.m_eState));
    }
    ReleaseIsdnCallIfOver(step);
}

void CIsdnState::SendMessage(CIsdnCall& rCall, int nTei, EIsdnMsgType eType, const CIsdnIes& rIes, bool bBroadcast)
{
    m_signaling.SendMessage(rCall, nTei, eType, rIes, bBroadcast);
}

void CIsdnState::IntAlertingIndication(CIsdnCall&, CIsdnCes& rCes, CIsdnIes ies)
{
    OnTerminalReport(rCes, eISDN_ALERTING_INDICATION, ies);
}

void CIsdnState::IntCallProceedingIndication(CIsdnCall&, CIsdnCes& rCes, CIsdnIes ies)
{
    OnTerminalReport(rCes, eISDN_PROCEEDING_INDICATION, ies);
}

void CIsdnState::IntConnectIndication(CIsdnCall&, CIsdnCes& rCes, CIsdnIes ies)
{
    OnTerminalReport(rCes, eISDN_CONNECT_INDICATION, ies);
}

void CIsdnState::IntProgressIndication(CIsdnCall&, CIsdnCes& rCes, CIsdnIes ies)
{
    OnTerminalReport(rCes, eISDN_PROGRESS_INDICATION, ies);
}

void CIsdnState::IntInfoIndication(CIsdnCall&, CIsdnCes& rCes, CIsdnIes ies)
{
    OnTerminalReport(rCes, eISDN_INFO_INDICATION, ies);
}

void CIsdnState::IntReleaseIndication(CIsdnCall&, CIsdnCes& rCes, CIsdnIes ies)
{
    OnTerminalReport(rCes, eISDN_RELEASE_INDICATION, ies);
}

void CIsdnState::IntReleaseCompleteIndication(CIsdnCall&, CIsdnCes& rCes, CIsdnIes ies)
{
    OnTerminalReport(rCes, eISDN_RELEASE_CONFIRM, ies);
}

void CIsdnState::OnTerminalReport(CIsdnCes& rCes, EIsdnPrimitive eReport, const CIsdnIes& rIes)
{
    CIsdnStep step = MakeStep(rCes.m_rCall, rIes);
    step.m_pCes = &rCes;
    if (!RunTransition(STerminalReport{eReport}, step))
    {
        step.UnexpectedPrimitive(eReport);
    }
    if (eReport == eISDN_RELEASE_CONFIRM)
    {
        step.DeleteTerminal(rCes);
    }
    ReleaseIsdnCallIfOver(step);
}

void CIsdnState::ReleaseIsdnCallIfOver(const CIsdnStep& rStep)
{
    if (!rStep.IsNull())
    {
        return;
    }
    CIsdnCall& rCall = rStep.m_rCall;
    m_signaling.StopAllTimers(rCall);
    if (!rCall.m_lstCes.empty())
    {
        return IsdnL3MsgTrace(eTRACE_DEBUG, "CES (%zu) still present Call %d-%s", rCall.m_lstCes.size(),
                              rCall.m_nCallRef, ConvertDirection2Text(rCall.m_eDirection));
    }
    IsdnL3MsgTrace(eTRACE_DEBUG, "Releasing Call %d-%s", rCall.m_nCallRef, ConvertDirection2Text(rCall.m_eDirection));
    CIsdnInterface& rIf = rCall.m_rIf;
    rIf.ReleaseCall(rCall);

    // On any other line, this side's request for a new link has failed by now and told it.
    if (rIf.m_bLineDown && !rIf.m_bLinkUp && rIf.m_info.IsNetworkOfBus() && rIf.GetIsdnCall(0) == nullptr)
    {
        GlobalCallPrimitive(rIf, eISDN_DATA_LINK_DOWN);
    }
}

} // namespace JxTech
