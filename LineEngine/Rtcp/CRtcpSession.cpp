#include "Rtcp/CRtcpSession.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Crypto/CSecurePrng.h"
#include "Kernel/CTimer.h"
#include "MediaTransport/MediaClock.h"
#include "Network/LocalAddresses.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "Rtcp/RtcpTrace.h"

// "CRtcpSession(%p)" and the text.
#define TRACE_SESSION(level, format, ...)                                                                              \
    VornDiagnosticTrace(ePACKAGE_RTCP, level, "CRtcpSession(%p)" format, this __VA_OPT__(, ) __VA_ARGS__)

namespace JxTech
{

namespace
{

constexpr uint32_t uFIRST_INTERVAL_MS = 2500;
constexpr uint32_t uINTERVAL_MS = 5000;
constexpr size_t uMAX_CNAME_SIZE = 255;

// From half of it to one and a half, so that the reports of many calls do not fall together.
uint32_t Spread(uint32_t uMs)
{
    return uMs / 2 + static_cast<uint32_t>(uint64_t{DrawRandom()} * (uMs + 1) >> 32);
}

const char* Goodbye(bool bGoodbye)
{
    return bGoodbye ? " (Goodbye)" : "";
}

} // namespace

CRtcpSession::CRtcpSession(const CMutex& rMutex, CPollSocket& rPollSet)
    : m_rMutex(rMutex), m_transport(*this, rPollSet), m_stLocal{.m_uStartMs = CTimer::GetSystemUpTimeMs()}
{
}

JxResult CRtcpSession::Refuse(JxResult res, const char* pszText) const
{
    return RefuseRtcp(res, "CRtcpSession", this, pszText);
}

JxResult CRtcpSession::AllocateTransportLocalAddress(const CSocketAddr& rLocal, CSocketAddr* pActual)
{
    CMutexLock lock(m_rMutex);
    if (!IsConfigurable())
    {
        return Refuse(resFE_INVALID_STATE, "AllocateTransportLocalAddress-Invalid session state.");
    }
    const JxResult res = m_transport.SetLocalAddress(rLocal, pActual);
    m_eState = JxSucceeded(res) ? EState::eBOUND : EState::eUNBOUND;
    return res;
}

JxResult CRtcpSession::SetTransportRemoteAddress(const CSocketAddr& rRemote)
{
    CMutexLock lock(m_rMutex);
    return !m_bEnabled && m_eState == EState::eBOUND
               ? m_transport.SetRemoteAddress(rRemote)
               : Refuse(resFE_INVALID_STATE, "SetTransportRemoteAddress-Invalid session state");
}

JxResult CRtcpSession::SetRtcpIntervalManager(IRtcpIntervalMgr& rMgr)
{
    CMutexLock lock(m_rMutex);
    if (!IsConfigurable())
    {
        return Refuse(resFE_INVALID_STATE, "SetRtcpIntervalManager-Invalid session state");
    }
    m_pIntervalMgr = &rMgr;
    return resS_OK;
}

JxResult CRtcpSession::SetRtcpCanonicalName(std::string_view name)
{
    CMutexLock lock(m_rMutex);
    if (name.size() > uMAX_CNAME_SIZE)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "SetRtcpCanonicalName-Invalid parameter: String length > 255");
    }
    if (!IsConfigurable())
    {
        return Refuse(resFE_INVALID_STATE, "SetRtcpCanonicalName-Invalid session state");
    }
    m_strCname = name;
    return resS_OK;
}

JxResult CRtcpSession::SetSrtcpProtect(ISrtpProtect& rProtect)
{
    CMutexLock lock(m_rMutex);
    if (!IsConfigurable())
    {
        return Refuse(resFE_INVALID_STATE, "SetSrtpProtect-Invalid session state");
    }
    m_pSrtpProtect = &rProtect;
    return resS_OK;
}

JxResult CRtcpSession::ResetStatistics()
{
    CMutexLock lock(m_rMutex);
    if (m_bEnabled)
    {
        TRACE_SESSION(eTRACE_ERROR, " Cannot reset stats, session not disabled.");
        return Refuse(resFE_INVALID_STATE, "ResetStatistics-Invalid session state");
    }
    TRACE_SESSION(eTRACE_DEBUG, " RTCP stats cleared.");
    m_stLocal = {.m_uStartMs = CTimer::GetSystemUpTimeMs()};
    m_stRemote = {};
    m_uNextReportMs = 0;
    return resS_OK;
}

JxResult CRtcpSession::SetEnableSession(bool bEnable)
{
    CMutexLock lock(m_rMutex);
    if (bEnable && m_eState != EState::eBOUND)
    {
        return Refuse(resFE_INVALID_STATE, "SetEnableSession-Invalid session state");
    }
    if (bEnable && !m_bHasTicked)
    {
        m_uNextReportMs = CTimer::GetSystemUpTimeMs() + Spread(uFIRST_INTERVAL_MS);
    }
    m_bEnabled = bEnable;
    return resS_OK;
}

JxResult CRtcpSession::EndSession()
{
    CMutexLock lock(m_rMutex);
    m_bEnabled = false;
    m_eState = EState::eENDING;
    return m_transport.ReadyToSend() && m_pIntervalMgr != nullptr
               ? m_pIntervalMgr->EvRtcpReportDue(*this)
               : Refuse(resFE_INVALID_STATE, "EndSession-Cannot send Goodbye");
}

CRtcpSession::SRtcpStatistics CRtcpSession::GetStatistics() const
{
    CMutexLock lock(m_rMutex);
    const IRtcpIntervalMgr::SRtcpInfo& rstRtp = m_stLocal.m_stReported;
    const SRemote& rstPeer = m_stRemote;
    const uint32_t uLast = rstPeer.m_uLastRoundTrip.value_or(0);
    const auto delay = [&](uint64_t uRoundTrip) {
        return NtpShortToMs(rstPeer.m_uRoundTrips == 0 ? uLast : static_cast<uint32_t>(uRoundTrip)) / 2;
    };
    return {.m_uPacketsSent = rstRtp.m_uPacketsSent,
            .m_uOctetsSent = rstRtp.m_uOctetsSent,
            .m_uPacketsReceived = rstRtp.m_uPacketsReceived,
            .m_uOctetsReceived = rstRtp.m_uOctetsReceived,
            .m_nPacketsLost = rstRtp.m_nPacketsLost,
            .m_uJitter = rstRtp.m_uJitterMs,
            .m_uAverageJitter = rstRtp.m_uAverageJitterMs,
            .m_uLastDelay = delay(uLast),
            .m_uMinDelay = delay(rstPeer.m_uMinRoundTrip),
            .m_uMaxDelay = delay(rstPeer.m_uMaxRoundTrip),
            .m_uAverageDelay = delay(rstPeer.m_uRoundTripSum / std::max(rstPeer.m_uRoundTrips, 1u)),
            .m_uDuration = static_cast<uint32_t>(CTimer::GetSystemUpTimeMs() - m_stLocal.m_uStartMs),
            .m_uRtcpPacketsReceived = rstPeer.m_uRtcpPackets,
            .m_uRtcpErrors = rstPeer.m_uRtcpErrors,
            .m_uRtcpPacketsSent = m_stLocal.m_uRtcpPackets,
            .m_uRoundTrips = rstPeer.m_uRoundTrips,
            .m_uRoundTripSum = NtpShortToMs(static_cast<uint32_t>(rstPeer.m_uRoundTripSum))};
}

void CRtcpSession::RtcpTxMgr(uint64_t uNowMs)
{
    CMutexLock lock(m_rMutex);
    if (!m_bEnabled)
    {
        return;
    }
    m_bHasTicked = true;
    if (uNowMs > m_uNextReportMs)
    {
        PrepareToSend();
        m_uNextReportMs = uNowMs + Spread(uINTERVAL_MS);
    }
}

JxResult CRtcpSession::PrepareToSend()
{
    if (!m_transport.ReadyToSend())
    {
        return Refuse(resFE_INVALID_STATE, "SendRtcpPacket-Transport is not ready to send a Rtcp packet");
    }
    return m_pIntervalMgr != nullptr ? m_pIntervalMgr->EvRtcpReportDue(*this)
                                     : Refuse(resFE_INVALID_STATE, "PrepareToSend-Interval Manager not defined");
}

JxResult CRtcpSession::UpdateStatistics(const IRtcpIntervalMgr::SRtcpInfo& rstInfo)
{
    CMutexLock lock(m_rMutex);
    if (!ValidateRtcpInfo(rstInfo))
    {
        // The next figures are held against these, or none would ever pass again.
        Store(rstInfo);
        JxTrace2(nullptr, g_stAllTracesNode, "CRtcpSession(%p)::UpdateStatistics() Invalid Stats\n", this);
        return Refuse(resFE_FAIL, "UpdateStatistics-ERROR Sending a RTCP packet");
    }
    if (m_strCname.empty())
    {
        m_strCname = std::string("unknown@") + GetLocalIPAddr(CSocketAddr::InetAnyAddress()).GetAddress(false).CStr();
    }

    CRtcpPacket packet;
    GenerateReport(packet, rstInfo);
    packet.Add<CRtcpPacketSdes>().m_vecChunks = {{rstInfo.m_uLocalSsrc, {{CRtcpPacketSdes::uITEM_CNAME, m_strCname}}}};
    if (m_eState == EState::eENDING)
    {
        packet.Add<CRtcpPacketBye>().m_vecSsrcs = {rstInfo.m_uLocalSsrc};
    }
    Store(rstInfo);

    const JxResult res = ProcessOutgoingRtcpPacket(packet);
    return JxFailed(res) ? Refuse(res, "UpdateStatistics-ERROR Sending a RTCP packet") : res;
}

// Whether the figures can follow from those of the last report.
bool CRtcpSession::ValidateRtcpInfo(const IRtcpIntervalMgr::SRtcpInfo& rstInfo) const
{
    constexpr uint32_t uFLAG_PACKETS = 0x10;
    constexpr uint32_t uFLAG_OCTETS = 0x100;
    constexpr uint32_t uFLAG_JITTER = 0x10000;
    constexpr uint32_t uMAX_PACKETS = 5000;
    constexpr uint32_t uMAX_OCTETS = 5000000;
    constexpr uint32_t uMAX_JITTER_MS = 1000;

    if (m_stLocal.m_uRtcpPackets == 0)
    {
        return true;
    }

    using CInfo = IRtcpIntervalMgr::SRtcpInfo;
    constexpr struct
    {
        uint32_t m_uFlag;
        const char* m_pszName;
        uint32_t CInfo::*m_puCounter;
        uint32_t m_uLimit;
    } astCOUNTERS[] = {{uFLAG_PACKETS, "TX packet", &CInfo::m_uPacketsSent, uMAX_PACKETS},
                       {uFLAG_PACKETS, "RX packet", &CInfo::m_uPacketsReceived, uMAX_PACKETS},
                       {uFLAG_OCTETS, "RX bytes", &CInfo::m_uOctetsReceived, uMAX_OCTETS},
                       {uFLAG_OCTETS, "TX bytes", &CInfo::m_uOctetsSent, uMAX_OCTETS}};
    uint32_t uFlags = 0;
    for (const auto& [uFlag, pszName, puCounter, uLimit] : astCOUNTERS)
    {
        const uint32_t uNew = rstInfo.*puCounter;
        const uint32_t uStored = m_stLocal.m_stReported.*puCounter;
        if ((uFlags & uFlag) == 0 && uNew - uStored > uLimit)
        {
            uFlags |= uFlag;
            TRACE_SESSION(eTRACE_DEBUG, "::ValidateRtcpInfo(%p) Error flag %x for total %s %u - %u > %u.", &rstInfo,
                          uFlag, pszName, uNew, uStored, uLimit);
        }
    }
    if (rstInfo.m_uJitterMs > uMAX_JITTER_MS)
    {
        uFlags |= uFLAG_JITTER;
        TRACE_SESSION(eTRACE_DEBUG, "::ValidateRtcpInfo(%p) Error flag %x for inter arrival jitter %u > %u.", &rstInfo,
                      uFLAG_JITTER, rstInfo.m_uJitterMs, uMAX_JITTER_MS);
    }
    if (uFlags != 0)
    {
        TRACE_SESSION(eTRACE_WARNING, " Invalid RTCP stats (Flags = %x). Cannot send packet.", uFlags);
    }
    return uFlags == 0;
}

// What is stored is still that of the last report.
void CRtcpSession::GenerateReport(CRtcpPacket& rPacket, const IRtcpIntervalMgr::SRtcpInfo& rstInfo) const
{
    SRtcpReport stReport{rstInfo.m_uLocalSsrc, {}};
    if (rstInfo.m_uPacketsReceived != m_stLocal.m_stReported.m_uPacketsReceived)
    {
        stReport.m_vecBlocks = {MakeReportBlock(rstInfo)};
    }

    const bool bEnding = m_eState == EState::eENDING;
    // Every datagram begins with a report (RFC 3550, 6.1), also the goodbye of one who has sent nothing.
    if (rstInfo.m_uPacketsSent == 0 || (rstInfo.m_uPacketsSent == m_stLocal.m_stReported.m_uPacketsSent && !bEnding))
    {
        if (stReport.m_vecBlocks.empty())
        {
            TRACE_SESSION(eTRACE_DEBUG, " Send RR. Local SSRC=0x%08X.", rstInfo.m_uLocalSsrc);
        }
        else
        {
            TRACE_SESSION(eTRACE_DEBUG, " Send RR. Local SSRC=0x%08X, Remote SSRC=0x%08X, Extended Sequence Number=%u.",
                          rstInfo.m_uLocalSsrc, rstInfo.m_uRemoteSsrc, rstInfo.m_uExtendedHighestSeq);
        }
        static_cast<SRtcpReport&>(rPacket.Add<CRtcpPacketRr>()) = std::move(stReport);
        return;
    }

    TRACE_SESSION(eTRACE_DEBUG, " Send SR%s. Local SSRC=0x%08X, TxPacketCount=%u, RtpTimestamp=%u.", Goodbye(bEnding),
                  rstInfo.m_uLocalSsrc, rstInfo.m_uPacketsSent, rstInfo.m_uRtpTimestamp);
    CRtcpPacketSr& rSr = rPacket.Add<CRtcpPacketSr>();
    static_cast<SRtcpReport&>(rSr) = std::move(stReport);
    rSr.m_uNtpTimestamp = ToNtp(rstInfo.m_uUpTimeMs);
    rSr.m_uRtpTimestamp = rstInfo.m_uRtpTimestamp;
    rSr.m_uPacketCount = rstInfo.m_uPacketsSent;
    rSr.m_uOctetCount = rstInfo.m_uOctetsSent;
}

SRtcpReportBlock CRtcpSession::MakeReportBlock(const IRtcpIntervalMgr::SRtcpInfo& rstInfo) const
{
    const auto uArrivalMs = m_stRemote.m_uLastSrArrivalMs;
    return {.m_uSsrc = rstInfo.m_uRemoteSsrc,
            .m_uFractionLost = rstInfo.m_uFractionLost,
            .m_uCumulativeLost = static_cast<uint32_t>(rstInfo.m_nPacketsLost),
            .m_uExtendedHighestSeq = rstInfo.m_uExtendedHighestSeq,
            .m_uJitter = rstInfo.m_uJitterMs * uRTP_UNITS_PER_MS,
            .m_uLastSr = m_stRemote.m_uLastSr,
            .m_uDelaySinceLastSr = uArrivalMs ? ToNtpShort(rstInfo.m_uUpTimeMs - *uArrivalMs) : 0};
}

void CRtcpSession::Store(const IRtcpIntervalMgr::SRtcpInfo& rstInfo)
{
    m_stLocal.m_stReported = rstInfo;
    // A peer that sends no RTP is known by its reports alone.
    if (rstInfo.m_uPacketsReceived != 0)
    {
        m_stRemote.m_uSsrc = rstInfo.m_uRemoteSsrc;
    }
}

JxResult CRtcpSession::ProcessOutgoingRtcpPacket(CRtcpPacket& rPacket)
{
    if (!m_transport.ReadyToSend())
    {
        TRACE_SESSION(eTRACE_WARNING, "::ProcessOutgoingRtcpPacket Transport is not ready to send Rtcp packets.");
        return resFE_INVALID_STATE;
    }
    JxResult res = rPacket.GenerateBuffer();
    res = JxFailed(res) ? res : Protect(rPacket);
    res = JxFailed(res) ? res : m_transport.SendPacket(rPacket);
    if (JxFailed(res))
    {
        TRACE_SESSION(eTRACE_WARNING, "::ProcessOutgoingRtcpPacket Cannot send packet (%d).", static_cast<int>(res));
        return res;
    }
    ++m_stLocal.m_uRtcpPackets;
    return res;
}

JxResult CRtcpSession::Protect(CRtcpPacket& rPacket)
{
    ISrtpProtect::SPacket stPacket{rPacket.GetBytes(), rPacket.GetBuffer()};
    const JxResult res = m_pSrtpProtect != nullptr ? m_pSrtpProtect->ProtectRtcp(stPacket) : resSW_SRTP_NOT_ACTIVE;
    if (JxFailed(res))
    {
        TRACE_SESSION(eTRACE_ERROR, " Cannot encrypt outgoing SRTCP packet.");
        return Refuse(res, "ProcessOutgoingRtcpPacket-Srtp Protect error");
    }
    if (res != resSW_SRTP_NOT_ACTIVE)
    {
        rPacket.SetSize(stPacket.m_out.size());
    }
    return res;
}

JxResult CRtcpSession::EvRtcpPacketReceived(CRtcpPacket& rPacket)
{
    const JxResult res = m_bEnabled ? ProcessIncomingRtcpPacket(rPacket) : resS_OK;
    if (JxFailed(res))
    {
        ++m_stRemote.m_uRtcpErrors;
        return Refuse(res, "ProcessIncomingRtcpPacket-ERROR in incoming packet");
    }
    return res;
}

JxResult CRtcpSession::ProcessIncomingRtcpPacket(CRtcpPacket& rPacket)
{
    // Version 2, no padding, and a sender or receiver report first (RFC 3550, A.2).
    constexpr uint16_t uVALID_MASK = 0xE0FE;
    constexpr uint16_t uVALID_VALUE = 0x80C8;

    uint16_t uFirst = 0;
    uint16_t uLength = 0;
    uint32_t uSsrc = 0;
    CByteReader(rPacket.GetBytes()).ReadInto(uFirst, uLength, uSsrc);
    if ((uFirst & uVALID_MASK) != uVALID_VALUE)
    {
        return Refuse(resFE_FAIL, "ProcessIncomingRtcpPacket-Bad packet format");
    }
    if (const JxResult res = Unprotect(rPacket); JxFailed(res))
    {
        return res;
    }
    // Before the SSRC is believed: noise must not cost the call its statistics.
    if (const JxResult res = rPacket.ParseBuffer(); JxFailed(res))
    {
        return res;
    }

    if (uSsrc != m_stRemote.m_uSsrc)
    {
        TRACE_SESSION(eTRACE_DEBUG, "::ProcessIncomingRtcpPacket - Remote SSRC has changed from (%x) to (%x)",
                      m_stRemote.m_uSsrc, uSsrc);
        m_stRemote = {.m_uSsrc = uSsrc};
    }
    ++m_stRemote.m_uRtcpPackets;
    TakeReport(rPacket);
    return resS_OK;
}

JxResult CRtcpSession::Unprotect(CRtcpPacket& rPacket)
{
    ISrtpProtect::SPacket stPacket{rPacket.GetBytes(), rPacket.GetBuffer()};
    const JxResult res = m_pSrtpProtect != nullptr ? m_pSrtpProtect->UnprotectRtcp(stPacket) : resSW_SRTP_NOT_ACTIVE;
    if (res == resFE_SRTP_AUTHENTICATION)
    {
        TRACE_SESSION(eTRACE_INFO, " Error decrypting incoming SRTCP packet. Authentication failed.");
    }
    else if (res >= resFE_SRTP_MASTER_KEY_NOT_SET && res <= resFE_SRTP_NO_KEY_OPEN)
    {
        TRACE_SESSION(eTRACE_INFO, " Error decrypting incoming SRTCP packet (SRTP error id %x).",
                      res - resFE_SRTP_MASTER_KEY_NOT_SET);
    }
    else if (JxFailed(res))
    {
        TRACE_SESSION(eTRACE_INFO, " Error decrypting incoming SRTCP packet.");
    }
    else if (res != resSW_SRTP_NOT_ACTIVE)
    {
        rPacket.SetSize(stPacket.m_out.size());
    }
    return res;
}

// Of several reports in a compound the last one counts.
void CRtcpSession::TakeReport(const CRtcpPacket& rPacket)
{
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    const char* const pszGoodbye = Goodbye(rPacket.Find<CRtcpPacketBye>() != nullptr);
    const SRtcpReport* pstReport = nullptr;
    for (size_t u = rPacket.GetPacketCount(); u > 0 && pstReport == nullptr; --u)
    {
        const CRtcpPacketSingle& rSingle = *rPacket.GetPacketAt(u - 1);
        if (rSingle.GetType() == CRtcpPacketSr::eTYPE)
        {
            const auto& rSr = static_cast<const CRtcpPacketSr&>(rSingle);
            TRACE_SESSION(eTRACE_DEBUG,
                          " Recv SR%s. Peer Local SSRC=0x%08X, Peer TxPacketCount=%u, Peer RtpTimestamp=%u.",
                          pszGoodbye, rSr.m_uSsrc, rSr.m_uPacketCount, rSr.m_uRtpTimestamp);
            m_stRemote.m_uLastSr = static_cast<uint32_t>(rSr.m_uNtpTimestamp >> 16);
            m_stRemote.m_uLastSrArrivalMs = uNowMs;
            pstReport = &rSr;
        }
        else if (rSingle.GetType() == CRtcpPacketRr::eTYPE)
        {
            pstReport = &static_cast<const CRtcpPacketRr&>(rSingle);
            TRACE_SESSION(eTRACE_DEBUG, " Recv RR%s. Peer Local SSRC=0x%08X.", pszGoodbye, pstReport->m_uSsrc);
        }
    }
    if (pstReport != nullptr && !pstReport->m_vecBlocks.empty())
    {
        MeasureRoundTrip(pstReport->m_vecBlocks.front(), uNowMs);
    }
}

void CRtcpSession::MeasureRoundTrip(const SRtcpReportBlock& rstBlock, uint64_t uNowMs)
{
    if (rstBlock.m_uLastSr == 0 || rstBlock.m_uDelaySinceLastSr == 0)
    {
        return;
    }
    // On a short path the peer's rounding can bring it below zero.
    const auto nRoundTrip =
        static_cast<int32_t>(ToNtpShort(uNowMs) - rstBlock.m_uLastSr - rstBlock.m_uDelaySinceLastSr);
    const auto uRoundTrip = static_cast<uint32_t>(std::max(nRoundTrip, 0));

    // The first one does not count.
    if (std::exchange(m_stRemote.m_uLastRoundTrip, uRoundTrip))
    {
        ++m_stRemote.m_uRoundTrips;
        m_stRemote.m_uMinRoundTrip = std::min(m_stRemote.m_uMinRoundTrip, uRoundTrip);
        m_stRemote.m_uMaxRoundTrip = std::max(m_stRemote.m_uMaxRoundTrip, uRoundTrip);
        m_stRemote.m_uRoundTripSum += uRoundTrip;
    }
}

} // namespace JxTech
