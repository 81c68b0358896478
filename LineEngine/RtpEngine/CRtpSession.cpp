/*
 * Carries one RTP stream in each direction between a UDP socket and the receiver named in the
 * settings. Outgoing packets pass the checks of mode and keys, are regrouped and end in Send.
 * Incoming ones are read when the socket has its turn, then parsed, checked for their source, put
 * in order and regrouped. Secure packets skip ordering and regrouping both ways. Open comes before
 * any Modify, and Close clears the state of the stream for the next Open.
 */
#include "RtpEngine/CRtpSession.h"

#include "Basic/JxAssert.h"
#include "Crypto/CSecurePrng.h"
#include "Kernel/CTimer.h"
#include "MediaTransport/CPollMediaSocket.h"
#include "MediaTransport/IRtpCtrl.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "Rtcp/CRtcpSession.h"

// The text, and the session's ids.
#define TRACE_SESSION(level, format, ...)                                                                              \
    VornDiagnosticTrace(ePACKAGE_RTP, level, format " - AID%u, SID0x%08X", __VA_ARGS__ __VA_OPT__(, ) m_uChannelId,    \
                        m_uSessionId)

namespace JxTech
{

JxResult CRtpSession::Open(const SSettings& rstSettings, EMode eMode, EEncodingName eEncoding, uint16_t uPtimeMs)
{
    constexpr unsigned uPORTS_TO_SEARCH = 128;

    // If this or the socket fails, the session stays closed and Open may be tried again.
    if (!JX_ASSERT(!m_bOpen))
    {
        return resFE_RTP_SESSION_OPEN;
    }
    m_uSessionId = rstSettings.m_uSessionId;
    SetChannelId(rstSettings.m_uChannelId);
    TRACE_SESSION(eTRACE_DEBUG, "CRtpSession::Open() - Enter");

    // A port that is given is tried alone, with nothing to search. Port 0 leaves the choice open,
    // and the search starts at the base port.
    const uint16_t uPort = rstSettings.m_localAddr.GetPort();
    if (const JxResult res =
            m_socket.Open(rstSettings.m_localAddr.GetAddressFamily(),
                          uPort != 0 ? uPort : rstSettings.m_uBaseLocalUdpPort, uPort != 0 ? 0 : uPORTS_TO_SEARCH);
        JxFailed(res))
    {
        return res;
    }
    m_socket.SetPeer(rstSettings.m_peerAddr, rstSettings.m_bConnectSocket);

    // ApplyEncodingConfig does nothing on a closed session, so this comes before it, as do the
    // encoding and its configuration. InitializeRandomFields needs m_bSecure.
    m_bOpen = true;
    m_eMode = eMode;
    m_pPacketCtrl = rstSettings.m_pPacketCtrl;
    m_bConnectSocket = rstSettings.m_bConnectSocket;
    m_bSecure = rstSettings.m_bSecure;
    m_EncodingConfig = rstSettings.m_encodingConfig;
    m_eOutgoingEncodingName = eEncoding;
    m_packetizer.ChangeSettings(eEncoding, uPtimeMs);
    ApplyEncodingConfig();

    // The clock's offset is drawn here and not together with the SSRC, so a new SSRC alone does
    // not make the timestamps jump.
    m_uTimestampOffset = DrawRandom();
    InitializeRandomFields(true);
    TRACE_SESSION(eTRACE_DEBUG, "CRtpSession::Open() - Success");
    return resS_OK;
}

void CRtpSession::InitializeRandomFields(bool bNewSsrc)
{
    // Numbers that were sent are never sent again: under the same key the peer takes them for a replay, and they
    // would give the key stream away. The clock runs on too: a phone drops as old what lies behind the last it played.
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    if (const auto stSent = m_statistics.GetSentPosition(uNowMs))
    {
        m_uInitialSeq = stSent->m_uSequence;
        // Chosen so that the offset plus the time now gives the timestamp of the sent position:
        // with 50000 sent and a clock at 8000 units, it is 42000. Later times then continue from
        // there.
        m_uTimestampOffset = stSent->m_uTimestamp - ToRtpUnits(uNowMs);
    }
    if (bNewSsrc)
    {
        // A secure stream starts low, so that the peer hears it long before its numbers wrap.
        m_uSsrc = DrawRandom();
        // The shift leaves at most 16383, so at least 49152 numbers remain before the wrap at
        // 65536.
        m_uInitialSeq = static_cast<uint16_t>(DrawRandom()) >> (m_bSecure ? 2 : 0);
        m_rolloverWatch.ForgetSent();
    }
    m_statistics.ResetStatistics(uNowMs);
    TRACE_SESSION(eTRACE_DEBUG, "CRtpSession: Generate random sequence number (%d) and timestamp", m_uInitialSeq);
}

void CRtpSession::Close()
{
    // What belongs to one stream goes: the held packets, the key state, the rollover watch and the
    // source that was heard. The ids stay, and the trace below still needs them.
    m_socket.Close();
    m_sequencer.Reset();
    m_packetizer.Reset();
    m_unpacketizer.Reset();
    m_statistics.ResetStatistics(0);
    m_bOpen = false;
    m_eMode = eINACTIVE;
    m_bSecure = false;
    m_bKeyed = false;
    m_rolloverWatch = {};
    m_stSource.reset();
    m_uLastRemoteSrcUdpPort = 0;
    TRACE_SESSION(eTRACE_DEBUG, "CRtpSession::Close() - Success");
}

JxResult CRtpSession::Modify(EMode eMode)
{
    // Indexed by the mode, so the order must be that of EMode.
    static constexpr const char* s_apszNAMES[] = {"INACTIVE", "SEND_ONLY", "RECV_ONLY", "SEND_RECV",
                                                  "NETWORK_LOOPBACK"};

    if (!JX_ASSERT(m_bOpen))
    {
        TRACE_SESSION(eTRACE_ERROR, "CRtpSession::Modify() - Modify fail - m_State: %d", m_bOpen);
        return resFE_FAIL;
    }
    m_eMode = eMode;
    // In this mode ProcessOutgoingPacket sends nothing although packets are expected, so the
    // socket is told to open the way itself.
    if (eMode == eRECV_ONLY)
    {
        m_socket.OpenWay();
    }
    TRACE_SESSION(eTRACE_DEBUG, "CRtpSession::Modify() - Success - mode: %s", s_apszNAMES[eMode]);
    return resS_OK;
}

JxResult CRtpSession::Modify(EEncodingName eEncoding, uint16_t uPtimeMs)
{
    if (!JX_ASSERT(m_bOpen))
    {
        TRACE_SESSION(eTRACE_ERROR, "CRtpSession::Modify() - (Outgoing codec) - fail - payload: %s, ptime: %d",
                      GetDisplayName(eEncoding), uPtimeMs);
        return resFE_FAIL;
    }
    m_eOutgoingEncodingName = eEncoding;
    // This drops voice that is held but not yet sent. The marks depend on the encoding name, so
    // they are set after it.
    m_packetizer.ChangeSettings(eEncoding, uPtimeMs);
    ApplyEncodingConfig();
    TRACE_SESSION(eTRACE_DEBUG, "CRtpSession::Modify() - (Outgoing codec) - Success - payload: %s, ptime: %d",
                  GetDisplayName(eEncoding), uPtimeMs);
    return resS_OK;
}

JxResult CRtpSession::Modify(const CSocketAddr& rLocal, const CSocketAddr& rRemote)
{
    if (!JX_ASSERT(m_bOpen))
    {
        TRACE_SESSION(eTRACE_ERROR, "CRtpSession::Modify() - (Peer address) - fail - m_State: %d", m_bOpen);
        return resFE_FAIL;
    }
    // Only the step from IPv4 to IPv6 needs another socket; an IPv4 local address leaves an IPv6
    // socket as it is. If the move fails, the new peer is not set.
    if (rLocal.GetAddressFamily() == CSocketAddr::eINET6 && GetBindedAddr().GetAddressFamily() == CSocketAddr::eINET)
    {
        if (const JxResult res = MoveToIpv6(); JxFailed(res))
        {
            return res;
        }
    }
    return m_socket.SetPeer(rRemote, m_bConnectSocket);
}

JxResult CRtpSession::MoveToIpv6()
{
    const uint16_t uPort = GetBindedAddr().GetPort();
    // The old socket must go first, because the new one takes the same port. If IPv6 cannot be
    // had, the session returns to IPv4 on that port, and the family of the bound address decides
    // the result.
    m_socket.Close();
    if (JxFailed(m_socket.Open(CSocketAddr::eINET6, uPort, 0)))
    {
        m_socket.Open(CSocketAddr::eINET, uPort, 0);
    }
    // The marks belong to the socket, so the new one needs them again.
    ApplyEncodingConfig();
    return GetBindedAddr().GetAddressFamily() == CSocketAddr::eINET6 ? resS_OK : resFE_FAIL;
}

void CRtpSession::SetChannelId(uint16_t uChannelId)
{
    // Id 0 means that there was no channel yet, which is traced as setting and not as switching.
    // The rollover watch is told only of a real change.
    const uint16_t uFormer = std::exchange(m_uChannelId, uChannelId);
    if (uFormer != uChannelId)
    {
        m_rolloverWatch.LoseChannel();
    }
    if (uFormer == 0)
    {
        VornDiagnosticTrace(ePACKAGE_RTP, eTRACE_DEBUG, "CRtpSession::SetChannelId() - Setting AID%u - SID0x%08X",
                            uChannelId, m_uSessionId);
    }
    else if (uFormer != uChannelId)
    {
        VornDiagnosticTrace(ePACKAGE_RTP, eTRACE_DEBUG,
                            "CRtpSession::SetChannelId() - Switching from AID%u to AID%u - SID0x%08X", uFormer,
                            uChannelId, m_uSessionId);
    }
}

void CRtpSession::ApplyEncodingConfig()
{
    // To be called after each change of the encoding, its configuration or the socket. Open calls
    // it once the socket is there.
    if (m_bOpen)
    {
        m_socket.SetMarks(m_EncodingConfig.GetMarks(m_eOutgoingEncodingName));
    }
}

JxResult CRtpSession::GetRtpSsrc(uint32_t& ruSsrc) const
{
    if (!m_bOpen)
    {
        return resFE_RTP_SESSION_NOT_OPEN;
    }
    ruSsrc = m_uSsrc;
    return resS_OK;
}

JxResult CRtpSession::GetSeqAndTimestamp(uint16_t& ruSequence, uint32_t& ruTimestamp) const
{
    if (!m_bOpen)
    {
        return resFE_RTP_SESSION_NOT_OPEN;
    }
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    const auto stSent = m_statistics.GetSentPosition(uNowMs);
    // Before the first packet there is no sent position, so the caller gets the number drawn for
    // the start and the timestamp that the clock gives now. When the session is not open, both
    // arguments are left untouched.
    ruSequence = stSent ? stSent->m_uSequence : m_uInitialSeq;
    ruTimestamp = stSent ? stSent->m_uTimestamp : m_uTimestampOffset + ToRtpUnits(uNowMs);
    TRACE_SESSION(eTRACE_DEBUG, "CRtpSession::GetRtpSeqNumber() - Returns %s %d",
                  stSent ? "last sequence number sent" : "initial randomized sequence number", ruSequence);
    return resS_OK;
}

void CRtpSession::GetMonitoredRtpStatistics(CRtpMonitoredStatistics& rStatistics) const
{
    m_statistics.GetMonitoredStatistics(rStatistics);
}

// The SSRC stands still for as long as the RTCP session knows this one.
JxResult CRtpSession::EvRtcpReportDue(CRtcpSession& rSession)
{
    SRtcpInfo stInfo = m_statistics.TakeRtcpInfo(CTimer::GetSystemUpTimeMs());
    // As long as nothing was sent, the report names the session's own SSRC in place of the one in
    // the statistics.
    if (stInfo.m_uPacketsSent == 0)
    {
        stInfo.m_uLocalSsrc = m_uSsrc;
    }
    return rSession.UpdateStatistics(stInfo);
}

void CRtpSession::ProcessOutgoingPacket(uint16_t uChannelId, uint32_t uConnectionId,
                                        std::unique_ptr<CRtpPacket> pPacket)
{
    JX_ASSERT(uChannelId == m_uChannelId);
    // The session id keeps out packets meant for another session on the same channel. The size is
    // checked before the sequence number is read below.
    if (uConnectionId != m_uSessionId || LacksKeys() || pPacket->GetSize() < RTP_FIX_HEADER_SIZE)
    {
        return;
    }
    const bool bSends = m_eMode == eSEND_ONLY || m_eMode == eSEND_RECV;
    if (m_bSecure)
    {
        // The watch also hears of packets that the mode holds back, because their numbers run on
        // meanwhile and may wrap unsent.
        m_rolloverWatch.FollowSent(pPacket->GetSequence(), bSends);
    }
    if (!bSends)
    {
        return;
    }
    // An encrypted packet goes out as it came: cut, joined or renumbered, it would no longer match
    // what it was encrypted with.
    if (m_bSecure)
    {
        Send(*pPacket);
        return;
    }
    m_packetizer.Packetize(std::move(pPacket));
    // One packet in may give none, one or several out. Frames of 10 ms at a packet time of 20 ms
    // give one for every two.
    while (const auto pReady = m_packetizer.GetNextPacket())
    {
        Send(*pReady);
    }
}

void CRtpSession::Send(const CRtpPacket& rPacket)
{
    // Both ways of sending end here, so the statistics see the numbers that really go out, after
    // the packetizer has given its own.
    m_statistics.ProcessOutgoingRtpPacket(rPacket, CTimer::GetSystemUpTimeMs());
    CRtpParser::Format(rPacket);
    m_socket.Send(rPacket);
}

// A socket has two turns in a tick. What is of no use does not take one, or a little noise would fill the socket
// and the voice would wait behind it.
void CRtpSession::EvPolledSocketMgrAwaken(int, unsigned, void*)
{
    for (unsigned u = 0; u < CPollMediaSocket::uMAX_DATAGRAMS_PER_TURN; ++u)
    {
        std::unique_ptr<CRtpPacket> pPacket = CRtpPacket::Allocate();
        CSocketAddr sender;
        if (!m_socket.Receive(pPacket.get(), sender))
        {
            return;
        }
        // Noted before any check, so the port of a datagram that is then dropped counts too.
        m_uLastRemoteSrcUdpPort = sender.GetPort();
        // True means that the datagram was of use, and ends the turn. After a false one the loop
        // takes the next, up to the limit.
        if (pPacket == nullptr || ProcessIncomingPacket(std::move(pPacket), sender))
        {
            return;
        }
    }
}

bool CRtpSession::ProcessIncomingPacket(std::unique_ptr<CRtpPacket> pPacket, const CSocketAddr& rSender)
{
    // What cannot be used is refused before it is parsed, and leaves no trace in the statistics or
    // in the source.
    if (pPacket->GetPayloadSize() == 0 || m_eMode == eINACTIVE || m_eMode == eSEND_ONLY || LacksKeys())
    {
        return false;
    }
    // Sent back before parsing, so the payload type does not matter here.
    if (m_eMode == eNETWORK_LOOPBACK)
    {
        m_socket.Send(*pPacket);
        return true;
    }
    // Comes before IsHeard, because the SSRC may only be read from a header that has been checked.
    if (!m_parser.Parse(*pPacket, m_bSecure))
    {
        TRACE_SESSION(eTRACE_DEBUG, "CRtpSession::ProcessIncomingPacket() - Parse fail");
        return false;
    }
    if (!IsHeard(pPacket->GetSsrc(), rSender))
    {
        return false;
    }

    // Counted only after the source is accepted, so that a foreign stream does not upset the
    // figures for this one.
    m_statistics.ProcessIncomingRtpPacket(*pPacket, CTimer::GetSystemUpTimeMs());
    if (m_bSecure)
    {
        // The watch reads the header first, since the next line gives the packet away. The payload
        // is still encrypted, so its frames cannot be regrouped here.
        m_rolloverWatch.FollowReceived(pPacket->GetSsrc(), pPacket->GetSequence());
        m_pPacketCtrl->ProcessIncomingPacket(m_uChannelId, m_uSessionId, std::move(pPacket));
        return true;
    }
    m_sequencer.Resequence(std::move(pPacket));
    // A packet that fills a gap frees those waiting behind it: when 7 comes after 8 and 9, all
    // three leave in order. Each may in turn become several packets or none, hence the inner loop.
    while (auto pInOrder = m_sequencer.GetNextPacket())
    {
        m_unpacketizer.Unpacketize(std::move(pInOrder));
        while (auto pReady = m_unpacketizer.GetNextPacket())
        {
            m_pPacketCtrl->ProcessIncomingPacket(m_uChannelId, m_uSessionId, std::move(pReady));
        }
    }
    return true;
}

// Anybody may send, but what only looks like RTP must not throw the stream that runs off its course. So a new SSRC from
// a new address is heard from its second packet on, and not while the peer itself is speaking.
bool CRtpSession::IsHeard(uint32_t uSsrc, const CSocketAddr& rSender)
{
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    if (!m_stSource)
    {
        // The first packet sets the source, so the comparison below finds no difference and lets
        // it in.
        m_stSource = SSource{rSender, uSsrc, std::nullopt};
    }
    // Each packet from the peer's address renews the time in which strangers are refused.
    // Otherwise a change of only the SSRC or only the address is accepted at once.
    if (m_socket.IsPeer(rSender))
    {
        m_stSource->m_uReservedUntilMs = uNowMs + uLONGEST_PAUSE_MS;
    }
    else if (uSsrc != m_stSource->m_uSsrc && rSender != m_stSource->m_address &&
             (uNowMs < m_stSource->m_uReservedUntilMs || std::exchange(m_stSource->m_uOtherSsrc, uSsrc) != uSsrc))
    {
        // The time is tested first, so a stranger is not even remembered while the peer is
        // speaking. After that a new SSRC is stored and refused once, and accepted if it comes
        // again next. Two strangers that take turns replace each other and stay out.
        return false;
    }
    // The accepted sender becomes the source against which the next packet is compared.
    m_stSource->m_address = rSender;
    m_stSource->m_uSsrc = uSsrc;
    return true;
}

} // namespace JxTech
