#pragma once

#include "MediaTransport/CRtpPacket.h"

// Where packets pass between the line engine and the network side. A channel is a DSP channel, counted from 1.
//
// All but RepeatOutgoingPacket are called inside a tick of the DSP poll thread, which holds the media lock.
namespace JxTech
{

class IRtpOutgoingPacket
{
public:
    virtual void ProcessOutgoingPacket(uint16_t uChannelId, uint32_t uConnectionId,
                                       std::unique_ptr<CRtpPacket> pPacket) = 0;

protected:
    ~IRtpOutgoingPacket() = default;
};

class IRtpIncomingPacket
{
public:
    virtual void ProcessIncomingPacket(uint16_t uChannelId, uint32_t uConnectionId,
                                       std::unique_ptr<CRtpPacket> pPacket) = 0;

protected:
    ~IRtpIncomingPacket() = default;
};

// Any thread may call it. The bytes are only read during the call.
class IT38OutgoingPacket
{
public:
    enum ET38FrameType : uint32_t
    {
        eFRAME_ORDINARY = 0,
        eFRAME_INITIAL = 1, // Sent only while the session has sent nothing.
        eFRAME_FINAL = 2,
        eFRAME_NOT_REPEATED = 3,
        eFRAME_NONE = 4
    };

    // Sends an IFP packet once, and uDuplicates times more.
    virtual void ProcessOutgoingPacket(uint16_t uChannelId, uint32_t uSessionId, std::span<const uint8_t> ifp,
                                       unsigned uDuplicates, ET38FrameType eFrameType) = 0;
    // Sends the last datagram again, which keeps a firewall open.
    virtual void RepeatOutgoingPacket(uint16_t uChannelId) = 0;

protected:
    ~IT38OutgoingPacket() = default;
};

class IT38IncomingPacket
{
public:
    // A UDPTL datagram as it came, of up to 4096 bytes, which are there during the call only. bFromPeer: it comes from
    // the address that the peer has named.
    virtual void ProcessIncomingPacket(uint16_t uChannelId, uint32_t uSessionId, std::span<const uint8_t> datagram,
                                       bool bFromPeer) = 0;

protected:
    ~IT38IncomingPacket() = default;
};

} // namespace JxTech
