/*
 * Turns the descriptors of a call into the settings of an RTP session and of the RTCP session
 * beside it. Opening and modifying go the same way: mode and codec are picked from constant
 * tables, the RTP session takes them, and the RTCP session then gets addresses derived from those
 * the RTP session really has. The pointer to the RTCP session doubles as the open state, so what
 * touches that session needs a successful Open first. SetSessionSecurity brings the keys, the
 * rollover watch and the statistics together and decides whether the sent stream must start over.
 */
#include "RtpEngine/CRtpConnection.h"

#include "Basic/JxAssert.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>

// The text, and the connection's ids.
#define TRACE_CONNECTION(level, format, ...)                                                                           \
    VornDiagnosticTrace(ePACKAGE_RTP, level, format " - AID%u, SID0x%08X", __VA_ARGS__ __VA_OPT__(, ) m_uChannelId,    \
                        m_uConnectionId)

namespace JxTech
{

namespace
{

struct SModeRow
{
    EConnectionMode m_eMode;
    CRtpSession::EMode m_eSessionMode;
    // True for the modes that send, loopback included. The other two can be had before a usable
    // remote address is known.
    bool m_bNeedsPeer;
};

// With an unusable peer address MODE_SEND_RECV is refused by SelectSessionMode, while
// MODE_RECV_ONLY still passes.
constexpr SModeRow astMODES[] = {{MODE_SEND_ONLY, CRtpSession::eSEND_ONLY, true},
                                 {MODE_RECV_ONLY, CRtpSession::eRECV_ONLY, false},
                                 {MODE_SEND_RECV, CRtpSession::eSEND_RECV, true},
                                 {MODE_INACTIVE, CRtpSession::eINACTIVE, false},
                                 {MODE_NETWORK_LOOPBACK, CRtpSession::eNETWORK_LOOPBACK, true}};

// The packetisation times of a codec, in ms.
struct SAlgorithmRow
{
    ECompressionAlgorithm m_eAlgorithm;
    EEncodingName m_eEncoding;
    // Taken when it lies within the bounds of the descriptor; otherwise the minimum of the
    // descriptor is tried.
    uint16_t m_uDefault;
    uint16_t m_uMin;
    uint16_t m_uMax;
    // The chosen time must be a multiple of this. A step of 1 lets any whole number between the
    // codec's own bounds pass.
    uint16_t m_uStep;
};

// The order of the rows does not matter, as preference comes from the descriptor's list. For
// bounds of 40 to 60 ms the G.723 row fails: its default of 30 is too short, so 40 is tried, and
// 40 % 30 leaves 10.
constexpr SAlgorithmRow astALGORITHMS[] = {{eALGORITHM_PCMU, eENCODING_NAME_PCMU, 20, 10, 100, 1},
                                           {eALGORITHM_PCMA, eENCODING_NAME_PCMA, 20, 10, 100, 1},
                                           {eALGORITHM_G723, eENCODING_NAME_G723, 30, 30, 120, 30},
                                           {eALGORITHM_G726_40, eENCODING_NAME_G726_40, 20, 10, 100, 1},
                                           {eALGORITHM_G726_32, eENCODING_NAME_G726_32, 20, 10, 100, 1},
                                           {eALGORITHM_G726_24, eENCODING_NAME_G726_24, 20, 10, 100, 1},
                                           {eALGORITHM_G726_16, eENCODING_NAME_G726_16, 20, 10, 100, 1},
                                           {eALGORITHM_G729, eENCODING_NAME_G729, 20, 10, 100, 10}};

// RTCP uses the port above that of RTP, so 5004 gives 5005. Port 0 means that there is none yet
// and has to stay 0, or it would turn into a real port 1.
CSocketAddr GetRtcpAddress(CSocketAddr rtpAddress)
{
    rtpAddress.SetPort(rtpAddress.GetPort() == 0 ? 0 : rtpAddress.GetPort() + 1);
    return rtpAddress;
}

// The key goes in through a second interface of the same object, between the opening and the
// closing of the context. The first step that fails ends the chain without closing; CreateSrtp
// then drops the whole object, so a half-filled one is not used.
JxResult AddMasterKey(ISrtpCfg& rSrtp, ESrtpContext eContext, std::span<const uint8_t> key,
                      std::span<const uint8_t> salt)
{
    CEComPtr<ISrtpMasterKey> pKey;
    const bool bFilled = JxSucceeded(pKey.QueryFrom(&rSrtp)) && JxSucceeded(rSrtp.OpenMasterKey(eContext)) &&
                         JxSucceeded(pKey->SetMasterKey(key)) && JxSucceeded(pKey->SetMasterSalt(salt));
    return bFilled ? rSrtp.CloseMasterKey() : resFE_FAIL;
}

// Null when it cannot be had.
CEComPtr<ISrtpCfg> CreateSrtp(const CConnectionOptions& rOptions)
{
    CEComPtr<ISrtpCfg> pSrtp;
    // One option rules both encryption and authentication. The keys are set in either case, so a
    // failure to set them counts even when protection is off.
    const bool bProtect = rOptions.m_uSrtpEncryption != 0;
    // Keys are given to the two RTCP contexts alone, because the media packets are protected in
    // the DSP.
    const bool bReady = JX_ASSERT(JxSucceeded(pSrtp.CreateInstance(CLSID_CSrtp))) &&
                        JxSucceeded(pSrtp->SetEncryption(eSRTP_CONTEXT_ALL, bProtect)) &&
                        JxSucceeded(pSrtp->SetAuthentication(eSRTP_CONTEXT_ALL, bProtect)) &&
                        JxSucceeded(AddMasterKey(*pSrtp, eSRTP_CONTEXT_RTCP_SEND, rOptions.m_aucSrtpTxMasterKey,
                                                 rOptions.m_aucSrtpTxMasterSalt)) &&
                        JxSucceeded(AddMasterKey(*pSrtp, eSRTP_CONTEXT_RTCP_RECV, rOptions.m_aucSrtpRxMasterKey,
                                                 rOptions.m_aucSrtpRxMasterSalt));
    return bReady ? pSrtp : CEComPtr<ISrtpCfg>();
}

} // namespace

// Calls must not be nested: the inner one would enable the session while the outer change is still
// under way. Needs an open connection, since the RTCP session is used unchecked.
template <typename TChange>
void CRtpConnection::ConfigureRtcp(TChange change)
{
    m_pRtcpSession->SetEnableSession(false);
    change();
    // Asked after the change and not before, because the change may itself set or take away the
    // keys, as in SetSessionSecurity.
    m_pRtcpSession->SetEnableSession(!m_session.LacksKeys());
}

// The local address is allocated when the RTP session has a new one, that is at opening or when
// Apply has moved it. The remote address is set each time.
void CRtpConnection::SetRtcpAddresses(bool bBind)
{
    if (bBind)
    {
        m_pRtcpSession->AllocateTransportLocalAddress(GetRtcpAddress(m_session.GetBindedAddr()));
    }
    m_pRtcpSession->SetTransportRemoteAddress(GetRtcpAddress(m_session.GetPeerAddr()));
}

// Channel 3 gives "3@" and then the public address. Has to run again whenever the channel changes,
// or the reports would go on under the old name.
void CRtpConnection::RefreshCname()
{
    m_pRtcpSession->SetRtcpCanonicalName(std::to_string(m_uChannelId) + "@" + m_strPublicIpAddr.CStr());
}

// Changes nothing, so callers can ask it before they touch a session and give up without having to
// undo anything.
std::optional<CRtpSession::EMode> CRtpConnection::SelectSessionMode(EConnectionMode eMode,
                                                                    const CSocketAddr& rRemote) const
{
    const SModeRow* pstRow = std::ranges::find(astMODES, eMode, &SModeRow::m_eMode);
    // The row is looked into only once it is known to be there, so the order of the two tests
    // matters.
    if (pstRow == std::end(astMODES) || (pstRow->m_bNeedsPeer && !IsUsablePeer(rRemote)))
    {
        TRACE_CONNECTION(eTRACE_ERROR, "CRtpConnection::SelectSessionMode() - Fail - mode %d,", eMode);
        return std::nullopt;
    }
    TRACE_CONNECTION(eTRACE_DEBUG, "CRtpConnection::SelectSessionMode() - Success - mode = %d,",
                     pstRow->m_eSessionMode);
    return pstRow->m_eSessionMode;
}

// The first codec that can have its own default time within the bounds, or else their minimum.
std::optional<CRtpConnection::SCodec> CRtpConnection::SelectCompressionAlgorithm(
    const CRtpLocalConnectionDescriptor& rLocal) const
{
    // Lives outside the loop so that the trace of a failure can name the last codec that was
    // tried.
    SCodec stCodec;
    for (const ECompressionAlgorithm eAlgorithm : rLocal.m_vecAlgorithms)
    {
        const SAlgorithmRow* pstRow = std::ranges::find(astALGORITHMS, eAlgorithm, &SAlgorithmRow::m_eAlgorithm);
        if (pstRow == std::end(astALGORITHMS))
        {
            // An algorithm without a row does not end the search; the next in the list may still
            // do.
            stCodec.m_eEncoding = eENCODING_NAME_MAX;
            continue;
        }
        const bool bDefaultFits =
            rLocal.m_uMinPtimeMs <= pstRow->m_uDefault && pstRow->m_uDefault <= rLocal.m_uMaxPtimeMs;
        // For G.729 with bounds of 30 to 60 ms the default of 20 is too short, so 30 is taken. It
        // lies within 10 to 100 and is a multiple of 10, and the codec is chosen.
        const uint16_t uPtimeMs = bDefaultFits ? pstRow->m_uDefault : rLocal.m_uMinPtimeMs;
        stCodec = {pstRow->m_eEncoding, uPtimeMs};
        if (uPtimeMs >= pstRow->m_uMin && uPtimeMs <= pstRow->m_uMax && uPtimeMs % pstRow->m_uStep == 0)
        {
            TRACE_CONNECTION(eTRACE_DEBUG,
                             "CRtpConnection::SelectCompressionAlgorithm() - Success - payload = %s ptime = %d,",
                             GetDisplayName(stCodec.m_eEncoding), uPtimeMs);
            return stCodec;
        }
    }
    TRACE_CONNECTION(eTRACE_ERROR, "CRtpConnection::SelectCompressionAlgorithm() - Fail - payload = %s ptime = %d,",
                     GetDisplayName(stCodec.m_eEncoding), stCodec.m_uPtimeMs);
    return std::nullopt;
}

JxResult CRtpConnection::Open(const CRtpSession::SSettings& rstSettings, const CRtpLocalConnectionDescriptor& rLocal)
{
    // Opening over a running call would lose its RTCP session, so the caller has to close it
    // first.
    if (!JX_ASSERT(IsIdle()))
    {
        return resFE_RTP_CONNECTION_OPEN;
    }
    // Set before anything can fail, as the traces below print both ids. Close puts the invalid
    // ones back.
    m_uChannelId = rstSettings.m_uChannelId;
    m_uConnectionId = rstSettings.m_uSessionId;
    // OpenSessions reads the mode and the codec list from this copy.
    m_LocalDescriptor = rLocal;
    TRACE_CONNECTION(eTRACE_DEBUG, "CRtpConnection::Open() - Enter");

    const JxResult res = OpenSessions(rstSettings);
    if (JxFailed(res))
    {
        TRACE_CONNECTION(eTRACE_ERROR, "CRtpConnection::Open() - Fail");
        CRtpConnectionStatistics statistics;
        // Works on a half-opened connection too: without an RTCP session it just resets the
        // fields. Nobody wants the figures, so they are dropped.
        Close(statistics);
        return res;
    }
    TRACE_CONNECTION(eTRACE_DEBUG, "CRtpConnection::Open() - Success");
    return res;
}

// Selection comes first because it takes no resources. The RTP session follows, since the RTCP
// port is derived from the port it gets. The RTCP session comes last, and with it the connection
// stops being idle.
JxResult CRtpConnection::OpenSessions(const CRtpSession::SSettings& rstSettings)
{
    const auto eMode = SelectSessionMode(GetMode(), rstSettings.m_peerAddr);
    const auto stCodec = SelectCompressionAlgorithm(m_LocalDescriptor);
    if (!eMode || !stCodec)
    {
        return resFE_RTP_NOTHING_SELECTED;
    }
    m_stCodec = *stCodec;
    if (const JxResult res = m_session.Open(rstSettings, *eMode, m_stCodec.m_eEncoding, m_stCodec.m_uPtimeMs);
        JxFailed(res))
    {
        return res;
    }

    // A call whose RTCP port is taken goes without reports.
    m_pRtcpSession = m_rRtcpService.CreateRtcpSession();
    ConfigureRtcp([this] {
        RefreshCname();
        SetRtcpAddresses(true);
        m_pRtcpSession->SetRtcpIntervalManager(m_session);
    });
    return resS_OK;
}

bool CRtpConnection::Modify(EConnectionMode eMode)
{
    TRACE_CONNECTION(eTRACE_DEBUG, "CRtpConnection::Modify() - (Mode) Enter %d", eMode);
    // The peer stays the one that the session already has.
    const auto eSessionMode = SelectSessionMode(eMode, m_session.GetPeerAddr());
    if (!eSessionMode || JxFailed(m_session.Modify(*eSessionMode)))
    {
        TRACE_CONNECTION(eTRACE_ERROR, "CRtpConnection::Modify() - (Mode) Fail");
        return false;
    }
    // Stored after the session has agreed, so that after a failure GetMode and IsActive still tell
    // the mode in force.
    m_LocalDescriptor.m_eMode = eMode;
    TRACE_CONNECTION(eTRACE_DEBUG, "CRtpConnection::Modify() - (Mode) Success");
    return true;
}

bool CRtpConnection::Modify(const CRtpRemoteConnectionDescriptor& rRemote, const CRtpLocalConnectionDescriptor& rLocal)
{
    TRACE_CONNECTION(eTRACE_DEBUG, "CRtpConnection::Modify() - (Connection) Enter");
    if (!JX_ASSERT(!IsIdle()) || !Apply(rRemote, rLocal))
    {
        TRACE_CONNECTION(eTRACE_ERROR, "CRtpConnection::Modify() - (Connection) Fail");
        return false;
    }
    // A secure session that ends up inactive gets fresh fields and statistics at once, without
    // asking for another SSRC.
    if (m_session.IsSecure() && !IsActive())
    {
        BeginAnew(false);
    }
    TRACE_CONNECTION(eTRACE_DEBUG, "CRtpConnection::Modify() - (Connection) Success");
    return true;
}

void CRtpConnection::BeginAnew(bool bNewSsrc)
{
    // Together, or a report in between would find the counters gone backwards.
    ConfigureRtcp([&] {
        m_session.InitializeRandomFields(bNewSsrc);
        m_pRtcpSession->ResetStatistics();
    });
    // The totals begin again, so the base of the next difference must do so too.
    m_LastStatistics.Reset();
}

bool CRtpConnection::Apply(const CRtpRemoteConnectionDescriptor& rRemote, const CRtpLocalConnectionDescriptor& rLocal)
{
    // Both choices are made before the first change. A descriptor that cannot be met therefore
    // leaves the session and the members untouched.
    const auto eMode = SelectSessionMode(rLocal.m_eMode, rRemote);
    const auto stCodec = SelectCompressionAlgorithm(rLocal);
    if (!eMode || !stCodec)
    {
        return false;
    }

    // Kept for two uses: to go back when the new addresses are refused, and to see below whether
    // the local one has moved.
    const CSocketAddr formerBound = m_session.GetBindedAddr();
    const CSocketAddr formerRemote = m_session.GetPeerAddr();
    const bool bAddressed = JxSucceeded(m_session.Modify(rLocal.m_localAddr, rRemote));
    if (bAddressed)
    {
        // Descriptor, codec and mode follow only when the addresses have been taken, so after a
        // refusal they need no rollback.
        m_LocalDescriptor = rLocal;
        m_stCodec = *stCodec;
        m_session.Modify(*eMode);
        m_session.Modify(m_stCodec.m_eEncoding, m_stCodec.m_uPtimeMs);
    }
    else
    {
        m_session.Modify(formerBound, formerRemote);
    }
    // Done after a refusal as well, for going back may have ended on another local address. The
    // RTCP port is allocated again only if the bound address differs from the former one.
    ConfigureRtcp([&] {
        SetRtcpAddresses(m_session.GetBindedAddr() != formerBound);
        RefreshCname();
    });
    return bAddressed;
}

void CRtpConnection::Close(CRtpConnectionStatistics& rStatistics)
{
    if (!IsIdle())
    {
        // Not even a goodbye leaves a secure call in the clear.
        if (!m_session.LacksKeys())
        {
            m_pRtcpSession->EndSession();
        }
        // Must come before the RTCP session is deleted, as the figures are read from it.
        GetStatistics(rStatistics);
        rStatistics.m_uLastRemoteSrcUdpPort = m_session.GetLastRemoteSrcUdpPort();
        // From here on the connection is idle. The RTCP session goes before the RTP session
        // closes, because it has that one as its interval manager.
        m_rRtcpService.DeleteRtcpSession(std::exchange(m_pRtcpSession, nullptr));
        m_session.Close();
    }
    TRACE_CONNECTION(eTRACE_DEBUG, "CRtpConnection::Close()");

    // Not before the RTCP session is gone, which relies on it. Without it the next call starts its
    // SRTCP index from 0.
    m_pISrtpCfg.Reset();
    // The next call must not compare its keys with those of this one.
    m_aucTxKey = m_aucRxKey = {};
    m_uChannelId = RTP_INVALID_CHANNELID;
    m_uConnectionId = RTP_INVALID_CONNECTIONID;
    m_eRealConnectionMode = MODE_UNDEFINED;
    m_stCodec = {};
    m_strPublicIpAddr.EraseAll();
    m_LastStatistics.Reset();
}

// Both sessions carry the number, the RTCP one inside its CNAME. Needs an open connection.
void CRtpConnection::SetChannelId(uint16_t uChannelId)
{
    m_uChannelId = uChannelId;
    m_session.SetChannelId(uChannelId);
    ConfigureRtcp([this] { RefreshCname(); });
}

JxResult CRtpConnection::SetSessionSecurity(const CConnectionOptions& rOptions)
{
    if (!JX_ASSERT(!IsIdle()))
    {
        return resFE_RTP_CONNECTION_IDLE;
    }
    if (!m_session.IsSecure())
    {
        return resFE_RTP_NOT_SECURE;
    }

    // A null here turns into a failure result below, and the steps that need the object are then
    // skipped.
    const CEComPtr<ISrtpCfg> pSrtp = CreateSrtp(rOptions);
    CEComPtr<ISrtpProtect> pProtect;
    JxResult res = pSrtp ? pProtect.QueryFrom(pSrtp.Get()) : resFE_FAIL;
    ConfigureRtcp([&] {
        res = JxFailed(res) ? res : m_pRtcpSession->SetSrtcpProtect(*pProtect);
        // Must happen inside the change, since ConfigureRtcp asks about the keys right after it to
        // decide whether RTCP may run.
        m_session.SetKeyed(JxSucceeded(res));
        if (JxSucceeded(res))
        {
            // The index goes on (RFC 3711, 3.4): the key may well be the same.
            pSrtp->SetSrtcpIndex(m_pISrtpCfg ? m_pISrtpCfg->GetSrtcpIndex() : 0);
            // The former object is let go only now that the RTCP session has taken the new one.
            m_pISrtpCfg = pSrtp;
            VornDiagnosticTrace(ePACKAGE_RTP, eTRACE_DEBUG,
                                "CRtpConnection::SetSessionSecurity() - AID%u, SID0x%08X - SRTP done in DSP",
                                m_uChannelId, m_uConnectionId);
        }
    });

    // The exchange stores the new key and hands back the former one. The same key again keeps what
    // the watch knows of the received numbers.
    if (std::exchange(m_aucRxKey, rOptions.m_aucSrtpRxMasterKey) != rOptions.m_aucSrtpRxMasterKey)
    {
        m_session.GetRolloverWatch().ForgetReceived();
    }
    // With the old key and the old SSRC, numbers that were sent before the rollover would use the key stream twice.
    // For another SSRC the peer too counts from 0 (RFC 3711, 3.2.3).
    const bool bOldKey = std::exchange(m_aucTxKey, rOptions.m_aucSrtpTxMasterKey) == rOptions.m_aucSrtpTxMasterKey;
    // The configuring above is over by now, so BeginAnew can disable and enable RTCP once more
    // without nesting.
    if (m_session.GetRolloverWatch().MustBeginAnew(bOldKey))
    {
        BeginAnew(true);
    }
    return res;
}

void CRtpConnection::GetStatistics(CRtpConnectionStatistics& rStatistics) const
{
    // All figures come from one snapshot, so they belong to the same moment.
    const CRtcpSession::SRtcpStatistics stRtcp = m_pRtcpSession->GetStatistics();
    rStatistics.m_uPacketsSent = stRtcp.m_uPacketsSent;
    rStatistics.m_uOctetsSent = stRtcp.m_uOctetsSent;
    rStatistics.m_uPacketsReceived = stRtcp.m_uPacketsReceived;
    rStatistics.m_uOctetsReceived = stRtcp.m_uOctetsReceived;
    rStatistics.m_nPacketsLost = stRtcp.m_nPacketsLost;
    rStatistics.m_uJitter = stRtcp.m_uJitter;
    rStatistics.m_uJitterAverage = stRtcp.m_uAverageJitter;
    rStatistics.m_uLatency = stRtcp.m_uLastDelay;
    rStatistics.m_uLatencyMin = stRtcp.m_uMinDelay;
    rStatistics.m_uLatencyMax = stRtcp.m_uMaxDelay;
    rStatistics.m_uLatencyAverage = stRtcp.m_uAverageDelay;
    rStatistics.m_uDuration = stRtcp.m_uDuration;
}

bool CRtpConnection::IsStatisticsAvailable() const
{
    // Not by RTCP's figures: they are those of its last report, and a short call ends before the first.
    CRtpMonitoredStatistics statistics;
    // These are the counters of the RTP session itself.
    m_session.GetMonitoredRtpStatistics(statistics);
    return statistics.m_uPacketsSent != 0 || statistics.m_uPacketsReceived != 0;
}

void CRtpConnection::GetDifferentialStatistics(CRtpMonitoredStatistics& rDifferential,
                                               CRtpMonitoredStatistics& rCurrent)
{
    const CRtcpSession::SRtcpStatistics stRtcp = m_pRtcpSession->GetStatistics();
    // No round trip has been counted, yet there is a delay: a single first measurement.
    const bool bOnlyTheFirst = stRtcp.m_uRoundTrips == 0 && stRtcp.m_uMinDelay != 0;
    m_session.GetMonitoredRtpStatistics(rCurrent);
    rCurrent.m_uLatencyMin = stRtcp.m_uMinDelay;
    rCurrent.m_uLatencyMax = stRtcp.m_uMaxDelay;
    // The sum holds round trips and the delay is half of one, hence the doubling. A first delay of
    // 40 gives a sum of 80 over 1 sample.
    rCurrent.m_uLatencySum = bOnlyTheFirst ? 2 * stRtcp.m_uMinDelay : stRtcp.m_uRoundTripSum;
    rCurrent.m_uLatencySamples = bOnlyTheFirst ? 1 : stRtcp.m_uRoundTrips;

    // RTCP forgets its round trips with a channel or a peer, and a late duplicate takes a loss back: no difference
    // may be below zero.
    m_LastStatistics.m_uLatencySum = std::min(m_LastStatistics.m_uLatencySum, rCurrent.m_uLatencySum);
    // If the base held a sum of 500 over 5 samples and RTCP now has 80 over 1, the base is lowered
    // to 80 and 1, and the difference becomes 0.
    m_LastStatistics.m_uLatencySamples = std::min(m_LastStatistics.m_uLatencySamples, rCurrent.m_uLatencySamples);
    m_LastStatistics.m_uPacketsLost = std::min(m_LastStatistics.m_uPacketsLost, rCurrent.m_uPacketsLost);
    rDifferential.SetDifferential(rCurrent, m_LastStatistics);
    // Only after the difference is taken, since the old base is lost here. The extremes are not
    // carried into the next period.
    m_LastStatistics = rCurrent;
    m_LastStatistics.ResetMinMax();
}

void CRtpConnection::ResetStatistics()
{
    // The base of the differences is left alone; the lowering in GetDifferentialStatistics copes
    // with round trips that start again.
    ConfigureRtcp([this] { m_pRtcpSession->ResetStatistics(); });
}

} // namespace JxTech
