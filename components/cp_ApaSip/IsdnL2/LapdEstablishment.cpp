#include "IsdnL2/CLapdState.h"

#include "IsdnBase/IsdnTrace.h"

namespace JxTech
{

namespace
{

void ClearExceptionConditions(CLapdInterface& rLink)
{
    rLink.m_bPeerBusy = false;
    rLink.m_bOwnBusy = false;
    rLink.m_bRejectException = false;
    rLink.m_bAcknowledgePending = false;
}

void DiscardIQueue(CLapdInterface& rLink)
{
    rLink.m_dequeI.clear();
    rLink.m_uStaleFrames = 0;
}

const char* GetHandlerName(ELapdUMsg eType)
{
    static constexpr SIsdnText astNAMES[] = {
        {eLAPD_DM, "HandleUFrameDm"},       {eLAPD_DISC, "HandleUFrameDisc"}, {eLAPD_UA, "HandleUFrameUa"},
        {eLAPD_SABME, "HandleUFrameSabme"}, {eLAPD_FRMR, "HandleUFrameFrmr"},
    };
    return FindIsdnText(astNAMES, eType);
}

// A SABME is always a command and a UA a response: when they seem not to be, the peer uses this side's C/R bit.
bool IsFromSameSide(const CIsdnDevice& rDevice, const CLapdDlc& rDlc, ELapdUMsg eType)
{
    return eType == (GetReceivedRole(rDevice, rDlc) == eLAPD_COMMAND ? eLAPD_UA : eLAPD_SABME);
}

} // namespace

void CLapdState::HandleDlEstablishReq(CLapdInterface& rLink)
{
    if (rLink.m_eState == eAWAITING_ESTABLISH)
    {
        DiscardIQueue(rLink);
        rLink.m_bLayer3Initiated = true;
    }
    else if (rLink.IsInTransfer())
    {
        DiscardIQueue(rLink);
        EstablishDataLink(rLink, true);
    }
    else
    {
        RequireLink(rLink);
    }
}

// Sets the link up, unless it is up or on its way: what waits for it then goes on waiting.
void CLapdState::RequireLink(CLapdInterface& rLink)
{
    switch (rLink.m_eState)
    {
    case eTEI_UNASSIGNED:
        m_teTeiMgmt.MdlAssignIndication(rLink.m_rDevice);
        return SetState(rLink, eESTABLISH_AWAITING_TEI);
    case eAWAITING_TEI:
        return SetState(rLink, eESTABLISH_AWAITING_TEI);
    case eTEI_ASSIGNED:
        return EstablishDataLink(rLink, true);
    case eAWAITING_RELEASE:
        return Unexpected(rLink, "DL Establish Request");
    default:
        return;
    }
}

void CLapdState::HandleDlReleaseReq(CLapdInterface& rLink)
{
    if (rLink.IsInTransfer())
    {
        DiscardIQueue(rLink);
        rLink.m_nRc = 0;
        SendUFrame(rLink, eLAPD_DISC, true);
        RestartTimer(rLink, eLAPD_T200);
        StopTimer(rLink, eLAPD_T203);
        SetState(rLink, eAWAITING_RELEASE);
    }
    else if (rLink.m_eState == eTEI_ASSIGNED)
    {
        SendDlPrimitive(rLink, eDL_RELEASE_CONFIRM);
    }
    else if (rLink.m_eState != eAWAITING_ESTABLISH)
    {
        Unexpected(rLink, "DL Release Request");
    }
}

void CLapdState::HandleDlDataReq(CLapdInterface& rLink, CLapdDlc dlc)
{
    if (!rLink.m_bEstablished)
    {
        RequireLink(rLink);
    }
    if (rLink.m_eState != eESTABLISH_AWAITING_TEI && rLink.m_eState != eAWAITING_ESTABLISH && !rLink.IsInTransfer())
    {
        return Unexpected(rLink, "DL Data Request");
    }

    // A peer may stay busy for ever, and all the while send what has to be answered.
    if (rLink.m_dequeI.size() >= uMAX_I_QUEUE)
    {
        return IsdnL2StateTrace(eTRACE_ERROR, "%d) I queue of TEI %d is full, Dropping frame !", rLink.GetIfNum(),
                                rLink.m_nTei);
    }
    rLink.m_dequeI.push_back(std::move(dlc));
    TransmitIFrames(rLink);
}

void CLapdState::HandleDlUnitDataReq(CLapdInterface& rLink, const CLapdDlc& rDlc)
{
    if (rLink.m_eState == eTEI_UNASSIGNED && !rLink.IsBroadcast())
    {
        m_teTeiMgmt.MdlAssignIndication(rLink.m_rDevice);
        SetState(rLink, eAWAITING_TEI);
    }
    const std::span<const uint8_t> information =
        rDlc.GetOctets().subspan(std::min(CLapdDlc::uUNNUMBERED_HEADER, rDlc.GetLength()));
    SendFrame(rLink,
              CLapdUHdr::MakeFrame(rLink.m_rDevice, nSAPI_CALL_CONTROL, rDlc.GetTei(), eLAPD_UI, false, information));
}

void CLapdState::HandleMdlAssignReq(CLapdInterface& rLink, int nTei)
{
    if (rLink.IsBroadcast())
    {
        // Whatever TEIs the terminals hold, they did not get them from this run.
        m_ntTeiMgmt.MdlAssignIndication(rLink.m_rDevice);
        m_ntTeiMgmt.RemoveTei(rLink.m_rDevice, nGROUP_TEI);
        nTei = nGROUP_TEI;
    }
    rLink.m_nTei = nTei;
    if (m_timers.IsRunning({&rLink, eLAPD_TPERMANENT_DL}))
    {
        RestartTimer(rLink, eLAPD_TPERMANENT_DL);
    }

    if (rLink.m_eState == eESTABLISH_AWAITING_TEI)
    {
        EstablishDataLink(rLink, true);
    }
    else
    {
        SetState(rLink, eTEI_ASSIGNED);
    }
}

void CLapdState::HandleUFrame(CLapdInterface& rLink, const CLapdDlc& rDlc)
{
    const CLapdUHdr header(rDlc);
    if (header.m_eType == eLAPD_UI)
    {
        return HandleUFrameUi(rLink, rDlc);
    }
    if (header.m_eType == eLAPD_XID)
    {
        return IsdnL2StateTrace(eTRACE_ERROR, "%d) XID (Exchange Identification) not implemented", rLink.GetIfNum());
    }
    if (IsFromSameSide(rLink.m_rDevice, rDlc, header.m_eType))
    {
        return IsdnL2StateTrace(eTRACE_ERROR, "%d) Config Error - Both sides of the ISDN link are set to %s.",
                                rLink.GetIfNum(),
                                rLink.m_rDevice.m_info.IsNetworkSide() ? "network (NT)" : "user (TE)");
    }
    if (header.m_eType == eLAPD_FRMR ? !rLink.IsInTransfer() : !rLink.HasTei())
    {
        return Incompatible(rLink, GetHandlerName(header.m_eType));
    }

    switch (header.m_eType)
    {
    case eLAPD_SABME:
        return HandleUFrameSabme(rLink, header.m_bPollFinal);
    case eLAPD_UA:
        return HandleUFrameUa(rLink, header.m_bPollFinal);
    case eLAPD_DM:
        return HandleUFrameDm(rLink, header.m_bPollFinal);
    case eLAPD_DISC:
        return HandleUFrameDisc(rLink, header.m_bPollFinal);
    default: // FRMR.
        return Reestablish(rLink, MdlError('K'));
    }
}

// Layer 3 gets it only when it can answer.
void CLapdState::HandleUFrameUi(CLapdInterface& rLink, const CLapdDlc& rDlc)
{
    if (rLink.IsInTransfer())
    {
        return SendDlPrimitive(rLink, eDL_UNIT_DATA_INDICATION, rDlc);
    }
    if (rLink.m_dequeHeldUi.size() == uMAX_HELD_UI)
    {
        rLink.m_dequeHeldUi.pop_front();
    }
    rLink.m_dequeHeldUi.push_back(rDlc);
    RequireLink(rLink);
}

void CLapdState::HandleUFrameSabme(CLapdInterface& rLink, bool bPoll)
{
    SendUFrame(rLink, rLink.m_eState == eAWAITING_RELEASE ? eLAPD_DM : eLAPD_UA, bPoll);
    if (rLink.m_eState == eTEI_ASSIGNED)
    {
        ClearExceptionConditions(rLink);
        SendDlPrimitive(rLink, eDL_ESTABLISH_INDICATION);
        EnterEstablished(rLink);
    }
    else if (rLink.IsInTransfer())
    {
        ClearExceptionConditions(rLink);
        ReportError(rLink, MdlError('F'));
        if (rLink.m_nVs != rLink.m_nVa)
        {
            DiscardIQueue(rLink);
            SendDlPrimitive(rLink, eDL_ESTABLISH_INDICATION);
        }
        EnterEstablished(rLink);
    }
}

void CLapdState::HandleUFrameUa(CLapdInterface& rLink, bool bFinal)
{
    if (rLink.m_eState != eAWAITING_ESTABLISH && rLink.m_eState != eAWAITING_RELEASE)
    {
        return ReportError(rLink, MdlError('C') | MdlError('D'));
    }
    if (!bFinal)
    {
        return ReportError(rLink, MdlError('D'));
    }
    if (rLink.m_eState == eAWAITING_RELEASE)
    {
        return EnterReleased(rLink, eTEI_ASSIGNED);
    }

    if (rLink.m_bLayer3Initiated)
    {
        SendDlPrimitive(rLink, eDL_ESTABLISH_CONFIRM);
    }
    else if (rLink.m_nVs != rLink.m_nVa)
    {
        // Nobody knows which of the old frames have arrived. Those that layer 3 has sent since are good.
        rLink.m_dequeI.erase(rLink.m_dequeI.begin(), rLink.m_dequeI.begin() + rLink.m_uStaleFrames);
        SendDlPrimitive(rLink, eDL_ESTABLISH_INDICATION);
    }
    EnterEstablished(rLink);
}

void CLapdState::HandleUFrameDm(CLapdInterface& rLink, bool bFinal)
{
    if (rLink.m_eState == eESTABLISHED && bFinal)
    {
        ReportError(rLink, MdlError('B'));
    }
    else if (rLink.IsInTransfer())
    {
        Reestablish(rLink, MdlError(bFinal ? 'B' : 'E'));
    }
    else if (rLink.m_eState == eTEI_ASSIGNED && !bFinal)
    {
        EstablishDataLink(rLink, true);
    }
    else if (rLink.m_eState != eTEI_ASSIGNED && bFinal)
    {
        EnterReleased(rLink, eTEI_ASSIGNED);
    }
}

void CLapdState::HandleUFrameDisc(CLapdInterface& rLink, bool bPoll)
{
    const bool bReleased = rLink.m_eState == eTEI_ASSIGNED || rLink.m_eState == eAWAITING_ESTABLISH;
    SendUFrame(rLink, bReleased ? eLAPD_DM : eLAPD_UA, bPoll);
    if (rLink.IsInTransfer())
    {
        EnterReleased(rLink, eTEI_ASSIGNED);
    }
}

void CLapdState::HandleT200(CLapdInterface& rLink)
{
    const bool bEstablishing = rLink.m_eState == eAWAITING_ESTABLISH;
    if (!bEstablishing && rLink.m_eState != eAWAITING_RELEASE)
    {
        Unexpected(rLink, "HandleT200");
    }
    else if (rLink.m_nRc == nN200)
    {
        ReportError(rLink, MdlError(bEstablishing ? 'G' : 'H'));
        EnterReleased(rLink, eTEI_ASSIGNED);
    }
    else
    {
        ++rLink.m_nRc;
        SendUFrame(rLink, bEstablishing ? eLAPD_SABME : eLAPD_DISC, true);
        StartTimer(rLink, eLAPD_T200);
    }
}

void CLapdState::EstablishDataLink(CLapdInterface& rLink, bool bLayer3Initiated)
{
    ClearExceptionConditions(rLink);
    rLink.m_nRc = 0;
    rLink.m_bLayer3Initiated = bLayer3Initiated;
    rLink.m_uStaleFrames = rLink.m_dequeI.size();
    SendUFrame(rLink, eLAPD_SABME, true);
    StopTimer(rLink, eLAPD_T203);
    RestartTimer(rLink, eLAPD_T200);
    SetState(rLink, eAWAITING_ESTABLISH);
}

void CLapdState::Reestablish(CLapdInterface& rLink, int nErrorCodes)
{
    ReportError(rLink, nErrorCodes);
    EstablishDataLink(rLink, false);
}

// Both ends count from 0 again.
void CLapdState::EnterEstablished(CLapdInterface& rLink)
{
    rLink.m_bEstablished = true;
    rLink.m_nVs = rLink.m_nVr = rLink.m_nVa = 0;
    for (; !rLink.m_dequeHeldUi.empty(); rLink.m_dequeHeldUi.pop_front())
    {
        SendDlPrimitive(rLink, eDL_UNIT_DATA_INDICATION, std::move(rLink.m_dequeHeldUi.front()));
    }
    StopTimer(rLink, eLAPD_T200);
    RestartTimer(rLink, eLAPD_T203);
    SetState(rLink, eESTABLISHED);
    TransmitIFrames(rLink);
}

// Every way down ends here. Nothing stays queued: old calls would ring when the link comes back.
void CLapdState::EnterReleased(CLapdInterface& rLink, CLapdInterface::EState eState)
{
    if (rLink.m_eState == eAWAITING_RELEASE)
    {
        SendDlPrimitive(rLink, eDL_RELEASE_CONFIRM);
    }
    else if (rLink.m_eState == eESTABLISH_AWAITING_TEI || rLink.m_eState > eTEI_ASSIGNED)
    {
        SendDlPrimitive(rLink, eDL_RELEASE_INDICATION);
        if (rLink.m_rDevice.m_info.m_bPermanentLink && !rLink.m_rDevice.m_info.IsNetworkOfBus())
        {
            RestartTimer(rLink, eLAPD_TPERMANENT_DL);
        }
    }
    if (rLink.m_eState > eTEI_ASSIGNED)
    {
        StopTimer(rLink, eLAPD_T200);
        StopTimer(rLink, eLAPD_T203);
    }
    rLink.m_bEstablished = false;
    rLink.m_dequeHeldUi.clear();
    DiscardIQueue(rLink);
    SetState(rLink, eState);
}

void CLapdState::SendUFrame(CLapdInterface& rLink, ELapdUMsg eType, bool bPollFinal)
{
    SendFrame(rLink, CLapdUHdr::MakeFrame(rLink.m_rDevice, nSAPI_CALL_CONTROL, rLink.m_nTei, eType, bPollFinal));
}

} // namespace JxTech
