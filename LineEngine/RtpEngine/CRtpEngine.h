/*
 * Ties channel numbers and connection ids to RTP connections, and passes voice between the DSP
 * channels and the network. Control arrives through the overrides of IRtpCtrl, many of which name
 * their target by channel and connection id. Voice from the DSP arrives at ProcessOutgoingPacket,
 * and the entry of its channel in m_vecChannels tells whether it goes on to a session or to a
 * mixer. The connections and the channel table are shared state, which the private helpers expect
 * the media lock to guard. Initialize brings the receiver of incoming packets and the poll thread,
 * so it belongs before the first OpenConnection.
 */
#pragma once

#include "MediaTransport/IMediaPollThread.h"
#include "MediaTransport/IRtpCtrl.h"
#include "MediaTransport/PacketSinks.h"
#include "RtpEngine/CRtpEncodingConfig.h"
#include "ServicingThread/CEventDriven.h"

namespace JxTech
{

// Pointers and references need no more than these names, but destroying what a std::unique_ptr
// owns needs the complete type. The destructor of the engine, and code that resets or shrinks its
// owning members, must therefore be compiled where these classes are fully defined.
class CRtcpService;
class CRtpConnection;
class CRtpMixer;
class CRtpSession;

inline constexpr unsigned RTP_MAX_SESSION_INSTANCE = 128;

// Owns the RTP connections, and knows for each DSP channel where its packets go: to the session of its active
// connection, to its conference, or nowhere.
//
// Any thread may call it. Its own thread only runs the timer of RTCP. It ends by Release, which needs the poll thread.
class CRtpEngine final : public CEventDriven, public IRtpCtrl, public IRtpOutgoingPacket
{
public:
    // The channels are 1 to uEndPointCount. The second number is that of the connections made in advance.
    CRtpEngine(unsigned uEndPointCount, unsigned unDefaultNumberOfSession);

    JxResult Initialize(IActivationService* pService, IRtpIncomingPacket* pRtpIncomingPacket,
                        IMediaPollThread& rPollThread);

    void SetRtpBasePort(uint16_t uPort);
    void SetSrtpBasePort(uint16_t uPort);
    void SetStatisticsManager(IRtpStatisticsMgr* pMgr);
    // Adds what the connections of the channels with an active one have done since the last call.
    void SummarizeStatistics(CRtpMonitoredStatistics& rTotal);

    JxResult OpenConnection(uint16_t uChannelId, uint32_t uConnectionId, const CRtpRemoteConnectionDescriptor& rRemote,
                            CRtpLocalConnectionDescriptor& rLocal, CSocketAddr& rLocalAddr, bool bSecure) override;
    JxResult ModifyConnection(uint16_t uChannelId, uint32_t uConnectionId,
                              const CRtpRemoteConnectionDescriptor& rRemote,
                              CRtpLocalConnectionDescriptor& rLocal) override;
    // The id comes first here and the channel second, the reverse of the calls around it. Both are
    // unsigned integers that convert silently, so swapped arguments still compile.
    JxResult BindConnection(uint32_t uConnectionId, uint16_t uChannelId) override;
    JxResult UnbindConnection(uint32_t uConnectionId) override;
    JxResult CloseConnection(uint16_t uChannelId, uint32_t uConnectionId,
                             CRtpConnectionStatistics& rStatistics) override;
    JxResult CloseAllConnections() override;
    JxResult GetSocketHandle(uint16_t uChannelId, uint32_t uConnectionId, int& rnSocket) override;
    JxResult GetConnectionStatistics(uint16_t uChannelId, uint32_t uConnectionId,
                                     CRtpConnectionStatistics& rStatistics) override;
    JxResult SetCname(uint16_t uChannelId, uint32_t uConnectionId, const CString& rstrPublicAddress) override;
    JxResult GetRtpFields(uint16_t uChannelId, uint32_t uConnectionId, uint16_t& ruSequence, uint32_t& ruSsrc,
                          uint32_t& ruTimestamp) override;
    JxResult GetRtpSsrc(uint16_t uChannelId, uint32_t uConnectionId, uint32_t& ruSsrc) override;
    bool MustBeginAnew(uint16_t uChannelId, uint32_t uConnectionId, bool bKeysDue) override;
    bool HasLostPeer(uint16_t uChannelId, uint32_t uConnectionId) override;
    JxResult SetDSFieldValue(EEncodingName eEncodingName, uint8_t uValue, uint16_t uChannelId,
                             uint32_t uConnectionId) override;
    JxResult SetTrafficClass(EEncodingName eEncodingName, uint8_t uValue, uint16_t uChannelId,
                             uint32_t uConnectionId) override;
    JxResult SetUserPriority(EEncodingName eEncodingName, uint8_t uValue, uint16_t uChannelId,
                             uint32_t uConnectionId) override;
    JxResult SetDynamicPayloadType(EEncodingName eEncodingName, uint8_t uPayloadType, uint16_t uChannelId,
                                   uint32_t uConnectionId, EEncodingMode eMode) override;
    uint8_t GetPayloadType(EEncodingName eEncodingName, uint16_t uChannelId, uint32_t uConnectionId,
                           EEncodingMode eMode) override;
    bool GetPayloadTypesChanged(uint16_t uChannelId, uint32_t uConnectionId) override;
    JxResult EnableComfortNoiseTransport(bool bEnable, uint16_t uChannelId, uint32_t uConnectionId) override;
    JxResult EnableFec(bool bEnable, uint16_t uChannelId, uint32_t uConnectionId) override;
    JxResult EnableRedundancy(bool bEnable, uint16_t uChannelId, uint32_t uConnectionId) override;
    JxResult SetRedundancyLevel(uint8_t uLevel, uint16_t uChannelId, uint32_t uConnectionId) override;
    bool IsFecEnabled(uint16_t uChannelId, uint32_t uConnectionId) override;
    bool IsRedundancyEnabled(uint16_t uChannelId, uint32_t uConnectionId) override;
    uint8_t GetRedundancyLevel(uint16_t uChannelId, uint32_t uConnectionId) override;
    JxResult RetransmitOobDtmfTransition(bool bEnable) override;
    JxResult ConnectRtpSessionSockets(bool bConnect) override;
    JxResult ConferenceIn(uint16_t uChannelId, uint32_t uConnectionIdA, uint32_t uConnectionIdB) override;
    JxResult ConferenceOut(uint16_t uChannelId, uint32_t uConnectionIdA, uint32_t uConnectionIdB) override;
    JxResult HoldConference(uint16_t uChannelId, bool bHold) override;
    JxResult SetSessionSecurity(const CConnectionOptions& rOptions, uint16_t uChannelId,
                                uint32_t uConnectionId) override;

    // The packet is passed by value, so the caller has given it up whichever way the channel is
    // routed.
    void ProcessOutgoingPacket(uint16_t uChannelId, uint32_t uConnectionId,
                               std::unique_ptr<CRtpPacket> pPacket) override;

private:
    // Both base ports start from this value, so plain and secure connections share one base until
    // a setter changes either.
    static constexpr uint16_t uDEFAULT_BASE_PORT = 5004;

    // At most one of the two is set.
    struct SChannel
    {
        // Borrowed, not owned. It has to be cleared before the session is destroyed, because a
        // stale pointer would still look like an active session.
        CRtpSession* m_pActiveSession = nullptr;
        // Owned. Resetting it during a conference makes the sessions of the parties inactive and
        // gives them back their former packet destinations, so those sessions must still exist at
        // that moment.
        std::unique_ptr<CRtpMixer> m_pMixer;
    };

    using Parties = std::array<CRtpConnection*, 2>;
    using MarkSetter = JxResult (CRtpEncodingConfig::*)(EEncodingName, uint8_t);

    // Being private, it keeps other code from deleting the engine or placing it on the stack.
    ~CRtpEngine() override;
    void ReleasionFirstStep() override;
    void EvMessageServiceMgrAwaken(bool bWaitCompletion, unsigned uMessage, CMarshaler* pParams) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    // The callers of all these hold the media lock.
    bool IsChannel(uint16_t uChannelId) const { return uChannelId > 0 && uChannelId <= m_vecChannels.size(); }
    // Channel 1 is at index 0 and channel 128 at index 127. IsChannel must have accepted the
    // number first: nothing is checked here, and channel 0 would turn into a huge index.
    SChannel& Channel(uint16_t uChannelId) { return m_vecChannels[uChannelId - 1]; }
    CRtpConnection* Find(uint16_t uChannelId, uint32_t uConnectionId) const;
    CRtpConnection* FindOrTrace(const char* pszOperation, uint16_t uChannelId, uint32_t uConnectionId) const;
    CRtpConnection* GetOrCreate(uint32_t uConnectionId);
    bool MayTakeMode(CRtpConnection& rConnection, EConnectionMode eMode);
    // The channel's packets go to the connection, or no longer.
    void Route(CRtpConnection& rConnection, bool bActive);
    template <typename TModify>
    JxResult Modify(CRtpConnection& rConnection, EConnectionMode eMode, TModify modify);
    JxResult ChangeMode(CRtpConnection& rConnection, EConnectionMode eMode);

    bool NamesDefaults(uint16_t uChannelId, uint32_t uConnectionId) const;
    CRtpEncodingConfig* FindConfig(uint16_t uChannelId, uint32_t uConnectionId);
    // The setter comes as a pointer to member, so one body can serve each kind of mark whose
    // setter has this signature.
    JxResult SetMark(MarkSetter pfnSet, EEncodingName eEncodingName, uint8_t uValue, uint16_t uChannelId,
                     uint32_t uConnectionId);

    // The mixer dictates the order: the transport is set and the parties are added before its
    // ConferenceIn. It takes a party only while the session is inactive, not secure and not yet in
    // the mixer.
    JxResult StartConference(SChannel& rstChannel, const Parties& rapParties);
    // The mixer refuses RemoveSession while it is conferencing, so its ConferenceOut has to come
    // before parties are removed one by one.
    JxResult EndConference(SChannel& rstChannel, const Parties& rapParties);

    // A plain pointer without ownership, so the receiver has to outlive its use by the engine.
    IRtpIncomingPacket* m_pRtpIncomingPacket = nullptr;
    IRtpStatisticsMgr* m_pStatisticsMgr = nullptr;
    std::unique_ptr<CRtcpService> m_pRtcpService;
    // Each connection has its own allocation, so a CRtpConnection pointer stays valid when the
    // vector grows.
    std::vector<std::unique_ptr<CRtpConnection>> m_vecConnections; // Idle ones are used again.
    // The size of this vector is what IsChannel accepts as the highest channel. Resizing it could
    // invalidate any SChannel reference in use.
    std::vector<SChannel> m_vecChannels;

    CRtpEncodingConfig m_EncodingConfig;
    uint16_t m_uRtpBasePort = uDEFAULT_BASE_PORT;
    uint16_t m_uSrtpBasePort = uDEFAULT_BASE_PORT;
    bool m_bRetransmitOobDtmfTransition = false;
    bool m_bConnectRtpSessionSockets = false;
    bool m_bFecEnabled = false;
    bool m_bRedundancyEnabled = false;
    uint8_t m_uRedundancyLevel = 0;
};

} // namespace JxTech
