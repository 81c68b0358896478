#pragma once

#include "Basic/CMutex.h"
#include "Rtcp/CRtcpIpTransport.h"
#include "Rtcp/IRtcpIntervalMgr.h"
#include "Srtp/ISrtp.h"

#include <optional>

namespace JxTech
{

// The RTCP of one RTP stream: a report about every five seconds, and the round trip from those of the peer.
//
// Any thread may call it. It sends and hears only while it is enabled, and is configured only while it is not.
class CRtcpSession final : IPrivateRtcpTransportMgr
{
public:
    // The figures of RTP are those of the last report. Times are in ms, and a delay is half a round trip.
    struct SRtcpStatistics
    {
        uint32_t m_uPacketsSent;
        uint32_t m_uOctetsSent;
        uint32_t m_uPacketsReceived;
        uint32_t m_uOctetsReceived;
        int32_t m_nPacketsLost;
        uint32_t m_uJitter;
        uint32_t m_uAverageJitter;
        uint32_t m_uLastDelay;
        uint32_t m_uMinDelay;
        uint32_t m_uMaxDelay;
        uint32_t m_uAverageDelay;
        uint32_t m_uDuration;
        uint32_t m_uRtcpPacketsReceived;
        uint32_t m_uRtcpErrors;
        uint32_t m_uRtcpPacketsSent;
        uint32_t m_uRoundTrips;
        uint32_t m_uRoundTripSum;
    };

    // The lock and the poll set are the service's.
    CRtcpSession(const CMutex& rMutex, CPollSocket& rPollSet);

    JxResult AllocateTransportLocalAddress(const CSocketAddr& rLocal, CSocketAddr* pActual = nullptr);
    JxResult SetTransportRemoteAddress(const CSocketAddr& rRemote); // After the local one.
    JxResult SetRtcpIntervalManager(IRtcpIntervalMgr& rMgr);
    JxResult SetRtcpCanonicalName(std::string_view name);
    JxResult SetSrtcpProtect(ISrtpProtect& rProtect); // It must live until it is replaced or the session is deleted.
    JxResult ResetStatistics();

    JxResult SetEnableSession(bool bEnable);
    // Sends a last report with a goodbye, enabled or not.
    JxResult EndSession();
    SRtcpStatistics GetStatistics() const;

    // The service's tick.
    void RtcpTxMgr(uint64_t uNowMs);
    // The interval manager's answer: sends the report.
    JxResult UpdateStatistics(const IRtcpIntervalMgr::SRtcpInfo& rstInfo);

private:
    enum class EState
    {
        eUNBOUND,
        eBOUND,
        eENDING
    };

    struct SLocal
    {
        IRtcpIntervalMgr::SRtcpInfo m_stReported{}; // The last time.
        uint32_t m_uRtcpPackets = 0;
        uint64_t m_uStartMs = 0;
    };

    // What has come from the peer, forgotten when another SSRC reports: that may be anybody's. Round trips are in the
    // short format of NTP.
    struct SRemote
    {
        uint32_t m_uSsrc = 0;
        uint32_t m_uLastSr = 0;
        std::optional<uint64_t> m_uLastSrArrivalMs{};
        std::optional<uint32_t> m_uLastRoundTrip{};
        uint32_t m_uMinRoundTrip = 0xFFFFFFFF;
        uint32_t m_uMaxRoundTrip = 0;
        uint64_t m_uRoundTripSum = 0;
        uint32_t m_uRoundTrips = 0;
        uint32_t m_uRtcpPackets = 0;
        uint32_t m_uRtcpErrors = 0;
    };

    JxResult EvRtcpPacketReceived(CRtcpPacket& rPacket) override;

    JxResult Refuse(JxResult res, const char* pszText) const;
    bool IsConfigurable() const { return !m_bEnabled && m_eState != EState::eENDING; }

    JxResult PrepareToSend();
    bool ValidateRtcpInfo(const IRtcpIntervalMgr::SRtcpInfo& rstInfo) const;
    void GenerateReport(CRtcpPacket& rPacket, const IRtcpIntervalMgr::SRtcpInfo& rstInfo) const;
    SRtcpReportBlock MakeReportBlock(const IRtcpIntervalMgr::SRtcpInfo& rstInfo) const;
    void Store(const IRtcpIntervalMgr::SRtcpInfo& rstInfo);
    JxResult ProcessOutgoingRtcpPacket(CRtcpPacket& rPacket);
    JxResult Protect(CRtcpPacket& rPacket);

    JxResult ProcessIncomingRtcpPacket(CRtcpPacket& rPacket);
    JxResult Unprotect(CRtcpPacket& rPacket);
    void TakeReport(const CRtcpPacket& rPacket);
    void MeasureRoundTrip(const SRtcpReportBlock& rstBlock, uint64_t uNowMs);

    const CMutex& m_rMutex;
    CRtcpIpTransport m_transport;
    IRtcpIntervalMgr* m_pIntervalMgr = nullptr;
    ISrtpProtect* m_pSrtpProtect = nullptr;
    std::string m_strCname; // Empty until it is set or first needed.
    EState m_eState = EState::eUNBOUND;
    bool m_bEnabled = false;
    bool m_bHasTicked = false;
    uint64_t m_uNextReportMs = 0;
    SLocal m_stLocal;
    SRemote m_stRemote;
};

} // namespace JxTech
