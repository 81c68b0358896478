#include "IsdnL2/CLapdState.h"

#include "IsdnBase/IsdnTrace.h"

namespace JxTech
{

namespace
{

constexpr int nWINDOW = 7;

int Advance(int nNumber, int nSteps)
{
    return (nNumber + nSteps + nLAPD_MODULUS) % nLAPD_MODULUS;
}

// Where the frame of that number stands in the I queue.
int GetPosition(const CLapdInterface& rLink, int nNumber)
{
    return Advance(nNumber, -rLink.m_nVa);
}

} // namespace

void CLapdState::HandleIFrame(CLapdInterface& rLink, const CLapdDlc& rDlc)
{
    IsdnL2MsgTrace(eTRACE_DEBUG, "%d) < VR: %03d VS: %03d VA: %03d", rLink.GetIfNum(), rLink.m_nVr, rLink.m_nVs,
                   rLink.m_nVa);
    if (!rLink.IsInTransfer())
    {
        return Incompatible(rLink, "HandleIFrame");
    }
    ReceiveInformation(rLink, rDlc);

    const int nNr = CLapdIHdr(rDlc).m_nNr;
    const bool bProgress = nNr != rLink.m_nVa;
    if (AcknowledgeFrames(rLink, nNr) && rLink.m_eState == eESTABLISHED && !rLink.m_bPeerBusy)
    {
        SuperviseAcknowledged(rLink, bProgress);
    }
}

void CLapdState::ReceiveInformation(CLapdInterface& rLink, const CLapdDlc& rDlc)
{
    const CLapdIHdr header(rDlc);
    const bool bTaken = !rLink.m_bOwnBusy && header.m_nNs == rLink.m_nVr;
    if (bTaken)
    {
        rLink.m_nVr = Advance(rLink.m_nVr, 1);
        rLink.m_bRejectException = false;
        SendDlPrimitive(rLink, eDL_DATA_INDICATION, rDlc);
    }

    if (!bTaken && !rLink.m_bOwnBusy && !rLink.m_bRejectException)
    {
        rLink.m_bRejectException = true;
        SendSFrame(rLink, eLAPD_RESPONSE, eLAPD_REJ, header.m_bPoll);
        if (rLink.m_eState == eESTABLISHED)
        {
            rLink.m_bAcknowledgePending = false;
        }
    }
    else if (header.m_bPoll)
    {
        SendReceiverState(rLink, eLAPD_RESPONSE, true);
    }
    else if (bTaken)
    {
        SendSFrame(rLink, eLAPD_RESPONSE, eLAPD_RR, false);

        // What came during a recovery is acknowledged twice, until a frame of this side has carried the number.
        if (rLink.m_eState == eTIMER_RECOVERY)
        {
            rLink.m_bAcknowledgePending = true;
        }
        else if (rLink.m_bAcknowledgePending)
        {
            SendSFrame(rLink, eLAPD_COMMAND, eLAPD_RR, false);
        }
    }
}

void CLapdState::HandleSFrame(CLapdInterface& rLink, const CLapdDlc& rDlc)
{
    static constexpr const char* apszHANDLERS[] = {"HandleSFrameRr", "HandleSFrameRnr", "HandleSFrameRej"};
    const CLapdSHdr header(rDlc);
    if (header.m_eType > eLAPD_REJ)
    {
        return IsdnL2StateTrace(eTRACE_ERROR, "%d) Invalid S-Frame type", rLink.GetIfNum());
    }
    if (!rLink.IsInTransfer())
    {
        return Incompatible(rLink, apszHANDLERS[header.m_eType]);
    }

    rLink.m_bPeerBusy = header.m_eType == eLAPD_RNR;
    const bool bFinal = header.m_bPollFinal && GetReceivedRole(rLink.m_rDevice, rDlc) == eLAPD_RESPONSE;
    const bool bRecovering = rLink.m_eState == eTIMER_RECOVERY;
    if (header.m_bPollFinal && !bFinal)
    {
        SendReceiverState(rLink, eLAPD_RESPONSE, true);
    }
    if (bFinal && !bRecovering)
    {
        ReportError(rLink, MdlError('A'));
    }

    // Only the answer to the poll ends a recovery.
    const bool bProgress = header.m_nNr != rLink.m_nVa;
    if (!AcknowledgeFrames(rLink, header.m_nNr) || (bRecovering && !bFinal))
    {
        return;
    }
    SetState(rLink, eESTABLISHED);
    if (bRecovering || header.m_eType == eLAPD_REJ)
    {
        rLink.m_nVs = rLink.m_nVa; // All that is not acknowledged is sent again.
    }

    if (rLink.m_bPeerBusy)
    {
        StopTimer(rLink, eLAPD_T203);
        RestartTimer(rLink, eLAPD_T200);
    }
    else
    {
        SuperviseAcknowledged(rLink, bProgress);
    }
}

// False when the peer acknowledges what was never sent: then the link starts anew.
bool CLapdState::AcknowledgeFrames(CLapdInterface& rLink, int nNr)
{
    const int nAcknowledged = GetPosition(rLink, nNr);
    if (nAcknowledged > GetPosition(rLink, rLink.m_nVs))
    {
        IsdnL2StateTrace(eTRACE_DEBUG, "%d) ACK Received for %d outside of window of %d to %d", rLink.GetIfNum(), nNr,
                         rLink.m_nVa, rLink.m_nVs);
        Reestablish(rLink, MdlError('J'));
        return false;
    }
    IsdnL2StateTrace(eTRACE_DEBUG, "%d) ACKing all packets from %d to (but not including) %d", rLink.GetIfNum(),
                     rLink.m_nVa, nNr);
    rLink.m_dequeI.erase(rLink.m_dequeI.begin(), rLink.m_dequeI.begin() + nAcknowledged);
    rLink.m_nVa = nNr;
    return true;
}

// T200 watches the oldest frame that is under way, T203 the silence when none is.
void CLapdState::SuperviseAcknowledged(CLapdInterface& rLink, bool bProgress)
{
    if (rLink.m_nVa == rLink.m_nVs)
    {
        StopTimer(rLink, eLAPD_T200);
        RestartTimer(rLink, eLAPD_T203);
    }
    else if (bProgress)
    {
        RestartTimer(rLink, eLAPD_T200);
    }
    TransmitIFrames(rLink);
}

void CLapdState::TransmitIFrames(CLapdInterface& rLink)
{
    if (rLink.m_eState != eESTABLISHED || rLink.m_bPeerBusy)
    {
        return;
    }
    while (GetPosition(rLink, rLink.m_nVs) < std::min<ptrdiff_t>(nWINDOW, std::ssize(rLink.m_dequeI)))
    {
        if (!m_timers.IsRunning({&rLink, eLAPD_T200}))
        {
            StopTimer(rLink, eLAPD_T203);
            StartTimer(rLink, eLAPD_T200);
        }
        TransmitIFrame(rLink, rLink.m_nVs, false);
        rLink.m_nVs = Advance(rLink.m_nVs, 1);
    }
}

void CLapdState::TransmitIFrame(CLapdInterface& rLink, int nNs, bool bPoll)
{
    CLapdDlc dlc = rLink.m_dequeI[GetPosition(rLink, nNs)];
    CLapdIHdr::Write(rLink, nNs, bPoll, dlc);
    rLink.m_bAcknowledgePending = false;
    SendFrame(rLink, std::move(dlc));
}

void CLapdState::HandleT200InTransfer(CLapdInterface& rLink)
{
    if (rLink.m_eState == eESTABLISHED)
    {
        rLink.m_nRc = 0;
    }
    else if (rLink.m_nRc == nN200)
    {
        return Reestablish(rLink, MdlError('I'));
    }

    // The last frame that is under way serves as the poll.
    if (rLink.m_bPeerBusy || rLink.m_nVs == rLink.m_nVa)
    {
        SendReceiverState(rLink, eLAPD_COMMAND, true);
    }
    else
    {
        TransmitIFrame(rLink, Advance(rLink.m_nVs, -1), true);
    }
    StartTimer(rLink, eLAPD_T200);
    ++rLink.m_nRc;
    SetState(rLink, eTIMER_RECOVERY);
}

void CLapdState::HandleT203(CLapdInterface& rLink)
{
    if (rLink.m_eState != eESTABLISHED)
    {
        return Unexpected(rLink, "HandleT203");
    }
    SendReceiverState(rLink, eLAPD_COMMAND, true);
    StartTimer(rLink, eLAPD_T200);
    rLink.m_nRc = 0;
    SetState(rLink, eTIMER_RECOVERY);
}

void CLapdState::ChangeOwnRecvBusy(CLapdInterface& rLink, bool bBusy)
{
    if (!rLink.IsInTransfer())
    {
        Unexpected(rLink, bBusy ? "SetOwnRecvBusy" : "ClearOwnRecvBusy");
    }
    else if (rLink.m_bOwnBusy != bBusy)
    {
        rLink.m_bOwnBusy = bBusy;
        SendReceiverState(rLink, eLAPD_RESPONSE, false);
    }
}

void CLapdState::SendReceiverState(CLapdInterface& rLink, ELapdRole eRole, bool bPollFinal)
{
    SendSFrame(rLink, eRole, rLink.m_bOwnBusy ? eLAPD_RNR : eLAPD_RR, bPollFinal);
    rLink.m_bAcknowledgePending = false;
}

void CLapdState::SendSFrame(CLapdInterface& rLink, ELapdRole eRole, ELapdSMsg eType, bool bPollFinal)
{
    SendFrame(rLink, CLapdSHdr::MakeFrame(rLink, eRole, eType, bPollFinal));
}

} // namespace JxTech
