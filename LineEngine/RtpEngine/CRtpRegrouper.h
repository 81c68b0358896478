#pragma once

#include "MediaTransport/CRtpPacket.h"
#include "RtpEngine/CRtpEncodingConfig.h"

#include <vector>

namespace JxTech
{

// What the packetiser and the unpacketiser share: they cut and join the frames of a codec, hold a packet that is too
// short yet, and number what they let out. After each packet that goes in, GetNextPacket is called until it is null.
class CRtpRegrouper
{
public:
    std::unique_ptr<CRtpPacket> GetNextPacket();
    // Drops what is held, and numbers on from a random value.
    void Reset();

protected:
    // The lowest two bits of a G.723.1 frame.
    enum EG723FrameType : uint8_t
    {
        eG723_63,
        eG723_53,
        eG723_SID,
        eG723_RESERVED
    };

    // Sizes are in bytes, and those of whole payloads in frames.
    struct SCodec
    {
        unsigned m_uFrameMs;
        unsigned m_uFrameSize;
        unsigned m_uSidSize;
        unsigned m_uMinFramesOut; // Toward the network.
        unsigned m_uMaxFramesOut;
        unsigned m_uMinFramesIn; // Toward the DSP.
        unsigned m_uMaxFramesIn;
    };

    CRtpRegrouper(const CRtpEncodingConfig& rConfig, EEncodingMode eDirection);
    ~CRtpRegrouper() = default;

    static bool IsCodec(EEncodingName eName)
    {
        return eName >= eENCODING_NAME_MIN_CODEC && eName < eENCODING_NAME_MAX_CODEC;
    }
    static EG723FrameType GetFrameType(const CRtpPacket& rPacket);
    EEncodingName GetEncoding(const CRtpPacket& rPacket) const;

    // Makes the codec of the packet the current one. True when that changes the sizes.
    bool Follow(EEncodingName eEncoding, const CRtpPacket& rPacket);
    const SCodec& GetCodec() const;
    uint32_t GetDuration(unsigned uPayloadSize) const; // In timestamp units.

    void Drop();
    void Emit(std::unique_ptr<CRtpPacket> pPacket); // Takes null.
    // Fills the held packet up to that size from the front of another, and lets it out when it is full. Answers what
    // is left of the other one, or null.
    std::unique_ptr<CRtpPacket> Complete(std::unique_ptr<CRtpPacket> pPacket, unsigned uPayloadSize);
    // Lets that much of the packet out and answers the rest. Without room for the rest all is lost: null.
    std::unique_ptr<CRtpPacket> Split(std::unique_ptr<CRtpPacket> pPacket, unsigned uPayloadSize);

    EEncodingName m_eEncoding = eENCODING_NAME_MAX;
    std::unique_ptr<CRtpPacket> m_pIncompletePacket;

private:
    const CRtpEncodingConfig& m_rConfig;
    const EEncodingMode m_eDirection;
    EG723FrameType m_eG723FrameType = eG723_63;
    std::vector<std::unique_ptr<CRtpPacket>> m_vecQueue;
    size_t m_uNext = 0;
    uint16_t m_uSequence = 0;
};

} // namespace JxTech
