#pragma once

#include "SipTransport/CSipPacket.h"

#include <string>

namespace JxTech
{

// Describes one audio stream. There is no sound: a socket swallows what the peer sends.
class CUaSdp
{
public:
    CUaSdp();
    ~CUaSdp();
    CUaSdp(const CUaSdp&) = delete;
    CUaSdp& operator=(const CUaSdp&) = delete;

    // "sendrecv", "sendonly" and their like.
    std::unique_ptr<CSipMessageBody> MakeOffer(const std::string& direction);
    // To the offer in a packet; without one it is an offer.
    std::unique_ptr<CSipMessageBody> MakeAnswer(const CSipPacket& rPacket);
    // What the peer offers; empty: no description.
    static std::string GetDirection(const CSipPacket& rPacket);

private:
    std::string MakeSession();
    std::string MakeAudio(const std::string& formats, const std::string& direction) const;

    int m_nSocket;
    uint16_t m_uPort;
    unsigned m_uVersion = 0;
};

} // namespace JxTech
