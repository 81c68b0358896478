#pragma once

#include "ECom/CEComPtr.h"
#include "MediaTransport/CConnectionOptions.h"
#include "MediaTransport/IRtpCtrl.h"
#include "Rtcp/CRtcpService.h"
#include "RtpEngine/CRtpSession.h"

namespace JxTech
{

// An RTP session with its RTCP session. It turns the descriptors of a call into their settings.
//
// The caller holds the media lock. When it is closed it is idle, and can be opened again.
class CRtpConnection
{
public:
    explicit CRtpConnection(CRtcpService& rRtcpService) : m_rRtcpService(rRtcpService) {}

    // A failure leaves it idle.
    JxResult Open(const CRtpSession::SSettings& rstSettings, const CRtpLocalConnectionDescriptor& rLocal);
    // A failure leaves it as it was.
    bool Modify(EConnectionMode eMode);
    bool Modify(const CRtpRemoteConnectionDescriptor& rRemote, const CRtpLocalConnectionDescriptor& rLocal);
    void Close(CRtpConnectionStatistics& rStatistics);

    void SetChannelId(uint16_t uChannelId);
    // For the CNAME, from the next change of the descriptors or the channel on.
    void SetPublicIpAddr(const CString& rstrAddress) { m_strPublicIpAddr = rstrAddress; }
    // After a failure the connection passes nothing.
    JxResult SetSessionSecurity(const CConnectionOptions& rOptions);

    // Those that RTCP knows; the other fields stay.
    void GetStatistics(CRtpConnectionStatistics& rStatistics) const;
    bool IsStatisticsAvailable() const;
    // The totals, and what has been added since the last call.
    void GetDifferentialStatistics(CRtpMonitoredStatistics& rDifferential, CRtpMonitoredStatistics& rCurrent);
    void ResetStatistics(); // Those of RTCP.

    bool IsIdle() const { return m_pRtcpSession == nullptr; }
    bool IsActive() const { return !IsIdle() && GetMode() != MODE_INACTIVE; }
    EConnectionMode GetMode() const { return m_LocalDescriptor.m_eMode; }
    uint16_t GetChannelId() const { return m_uChannelId; }
    uint32_t GetConnectionId() const { return m_uConnectionId; }
    EEncodingName GetSelectedEncoding() const { return m_stCodec.m_eEncoding; }
    uint16_t GetSelectedPtime() const { return m_stCodec.m_uPtimeMs; }
    CRtpSession& GetSession() { return m_session; }

    // The mode that was asked for last. Without a channel the connection takes it when it gets one.
    EConnectionMode m_eRealConnectionMode = MODE_UNDEFINED;

private:
    struct SCodec
    {
        EEncodingName m_eEncoding = eENCODING_NAME_MAX;
        uint16_t m_uPtimeMs = 0;
    };

    std::optional<CRtpSession::EMode> SelectSessionMode(EConnectionMode eMode, const CSocketAddr& rRemote) const;
    std::optional<SCodec> SelectCompressionAlgorithm(const CRtpLocalConnectionDescriptor& rLocal) const;
    JxResult OpenSessions(const CRtpSession::SSettings& rstSettings);
    bool Apply(const CRtpRemoteConnectionDescriptor& rRemote, const CRtpLocalConnectionDescriptor& rLocal);

    // Runs the change while RTCP is disabled. Afterwards it is enabled, unless the keys are lacking.
    template <typename TChange>
    void ConfigureRtcp(TChange change);
    void SetRtcpAddresses(bool bBind);
    void RefreshCname();
    void BeginAnew(bool bNewSsrc); // The statistics, and perhaps the stream that is sent.

    CRtcpService& m_rRtcpService;
    CRtpSession m_session;
    CRtcpSession* m_pRtcpSession = nullptr; // The service's.
    CEComPtr<ISrtpCfg> m_pISrtpCfg;         // The RTCP session relies on it.
    CConnectionOptions::MasterKey m_aucTxKey{};
    CConnectionOptions::MasterKey m_aucRxKey{};

    uint16_t m_uChannelId = RTP_INVALID_CHANNELID;
    uint32_t m_uConnectionId = RTP_INVALID_CONNECTIONID;
    CRtpLocalConnectionDescriptor m_LocalDescriptor;
    SCodec m_stCodec;
    CString m_strPublicIpAddr;
    CRtpMonitoredStatistics m_LastStatistics;
};

} // namespace JxTech
