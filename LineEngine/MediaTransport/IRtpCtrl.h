#pragma once

#include "MediaTransport/ConnectionDescriptors.h"
#include "MediaTransport/MediaStatistics.h"

namespace JxTech
{

class CConnectionOptions;

inline constexpr uint16_t RTP_INVALID_CHANNELID = 0xFFFF;
inline constexpr uint32_t RTP_INVALID_CONNECTIONID = 0xFFFFFFFF;

inline constexpr JxResult resFE_RTP_NOT_ACTIVATED{0x8000C408};
inline constexpr JxResult resFE_RTP_NO_CONNECTION{0x8000C409}; // The id is in use, or all connections are.
inline constexpr JxResult resFE_RTP_INVALID_ID{0x8000C40A};
inline constexpr JxResult resFE_RTP_NOTHING_SELECTED{0x8000C40B}; // No mode or no codec.
inline constexpr JxResult resFE_RTP_CONNECTION_OPEN{0x8000C40C};
inline constexpr JxResult resFE_RTP_CONNECTION_IDLE{0x8000C40D};
inline constexpr JxResult resFE_RTP_NOT_SECURE{0x8000C40E};
inline constexpr JxResult resFE_RTP_NO_RTCP_SESSION{0x8000C40F};
inline constexpr JxResult resFE_RTP_UDP_CHECKSUM{0x8000C410};
inline constexpr JxResult resFE_RTP_SESSION_OPEN{0x8000C411};
inline constexpr JxResult resFE_RTP_SESSION_NOT_OPEN{0x8000C412};

// Opens, changes and closes RTP connections. Any thread may call it; each operation holds the media lock and is done
// when it returns, so no lock that the DSP poll thread takes inside its tick may be held meanwhile.
//
// A connection has an id of the caller's choice, and belongs to a DSP channel (from 1) or, for a while, to none. Of
// the connections of a channel one at a time is in another mode than MODE_INACTIVE. RTP_INVALID_CHANNELID finds a
// connection on any channel.
class IRtpCtrl
{
public:
    // rLocalAddr gives the family and the port (0: the first free one from the base port) and receives the bound
    // address. A secure connection passes nothing until SetSessionSecurity has succeeded.
    virtual JxResult OpenConnection(uint16_t uChannelId, uint32_t uConnectionId,
                                    const CRtpRemoteConnectionDescriptor& rRemote,
                                    CRtpLocalConnectionDescriptor& rLocal, CSocketAddr& rLocalAddr, bool bSecure) = 0;
    virtual JxResult ModifyConnection(uint16_t uChannelId, uint32_t uConnectionId,
                                      const CRtpRemoteConnectionDescriptor& rRemote,
                                      CRtpLocalConnectionDescriptor& rLocal) = 0;
    // Without a channel a connection is inactive; it takes the mode that was asked for when it gets one.
    virtual JxResult BindConnection(uint32_t uConnectionId, uint16_t uChannelId) = 0;
    virtual JxResult UnbindConnection(uint32_t uConnectionId) = 0;
    virtual JxResult CloseConnection(uint16_t uChannelId, uint32_t uConnectionId,
                                     CRtpConnectionStatistics& rStatistics) = 0;
    virtual JxResult CloseAllConnections() = 0;

    virtual JxResult GetSocketHandle(uint16_t uChannelId, uint32_t uConnectionId, int& rnSocket) = 0;
    virtual JxResult GetConnectionStatistics(uint16_t uChannelId, uint32_t uConnectionId,
                                             CRtpConnectionStatistics& rStatistics) = 0;
    virtual JxResult SetCname(uint16_t uChannelId, uint32_t uConnectionId, const CString& rstrPublicAddress) = 0;
    // What the DSP goes on from in the headers that it writes.
    virtual JxResult GetRtpFields(uint16_t uChannelId, uint32_t uConnectionId, uint16_t& ruSequence, uint32_t& ruSsrc,
                                  uint32_t& ruTimestamp) = 0;
    virtual JxResult GetRtpSsrc(uint16_t uChannelId, uint32_t uConnectionId, uint32_t& ruSsrc) = 0;
    // Nobody can tell a DSP how often the numbers of a secure stream have rolled over: it counts from 0 when it is
    // given a key. Whether the stream that is sent must therefore stop, get its keys and its RTP fields anew, and go on
    // under another SSRC: when the keys are due in any case, or because the peer has not heard it for too long.
    virtual bool MustBeginAnew(uint16_t uChannelId, uint32_t uConnectionId, bool bKeysDue) = 0;
    // Whether the channel that has followed the peer's numbers beyond 0 is gone, or has been another connection's: the
    // peer is heard again only when it changes its key.
    virtual bool HasLostPeer(uint16_t uChannelId, uint32_t uConnectionId) = 0;

    // In this group either of the two invalid ids names the defaults, which a connection takes when it is opened.
    virtual JxResult SetDSFieldValue(EEncodingName eEncodingName, uint8_t uValue, uint16_t uChannelId,
                                     uint32_t uConnectionId) = 0;
    virtual JxResult SetTrafficClass(EEncodingName eEncodingName, uint8_t uValue, uint16_t uChannelId,
                                     uint32_t uConnectionId) = 0;
    virtual JxResult SetUserPriority(EEncodingName eEncodingName, uint8_t uValue, uint16_t uChannelId,
                                     uint32_t uConnectionId) = 0;
    virtual JxResult SetDynamicPayloadType(EEncodingName eEncodingName, uint8_t uPayloadType, uint16_t uChannelId,
                                           uint32_t uConnectionId, EEncodingMode eMode) = 0;
    virtual uint8_t GetPayloadType(EEncodingName eEncodingName, uint16_t uChannelId, uint32_t uConnectionId,
                                   EEncodingMode eMode) = 0;
    // Reading clears it. The defaults have no such flag.
    virtual bool GetPayloadTypesChanged(uint16_t uChannelId, uint32_t uConnectionId) = 0;
    virtual JxResult EnableComfortNoiseTransport(bool bEnable, uint16_t uChannelId, uint32_t uConnectionId) = 0;
    // These exist as defaults only, which exclude each other; a connection refuses them.
    virtual JxResult EnableFec(bool bEnable, uint16_t uChannelId, uint32_t uConnectionId) = 0;
    virtual JxResult EnableRedundancy(bool bEnable, uint16_t uChannelId, uint32_t uConnectionId) = 0;
    virtual JxResult SetRedundancyLevel(uint8_t uLevel, uint16_t uChannelId, uint32_t uConnectionId) = 0;
    virtual bool IsFecEnabled(uint16_t uChannelId, uint32_t uConnectionId) = 0;
    virtual bool IsRedundancyEnabled(uint16_t uChannelId, uint32_t uConnectionId) = 0;
    virtual uint8_t GetRedundancyLevel(uint16_t uChannelId, uint32_t uConnectionId) = 0;

    virtual JxResult RetransmitOobDtmfTransition(bool bEnable) = 0;
    // Connections that are opened from now on hear only their peer's address and port.
    virtual JxResult ConnectRtpSessionSockets(bool bConnect) = 0;

    // Mixes two inactive G.711 connections of a channel with its line.
    virtual JxResult ConferenceIn(uint16_t uChannelId, uint32_t uConnectionIdA, uint32_t uConnectionIdB) = 0;
    virtual JxResult ConferenceOut(uint16_t uChannelId, uint32_t uConnectionIdA, uint32_t uConnectionIdB) = 0;
    virtual JxResult HoldConference(uint16_t uChannelId, bool bHold) = 0;

    // The keys for RTCP, before the DSP is given them for the voice.
    virtual JxResult SetSessionSecurity(const CConnectionOptions& rOptions, uint16_t uChannelId,
                                        uint32_t uConnectionId) = 0;

protected:
    ~IRtpCtrl() = default;
};

} // namespace JxTech
