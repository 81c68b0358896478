#pragma once

#include "RtpEngine/CRtpRegrouper.h"

namespace JxTech
{

// Regroups the DSP's frames into packets of the negotiated length. Silence frames, and whatever is no voice, do not
// wait: the voice that is held goes out before them.
class CRtpPacketizer final : public CRtpRegrouper
{
public:
    explicit CRtpPacketizer(const CRtpEncodingConfig& rConfig) : CRtpRegrouper(rConfig, eENCODING_MODE_SEND) {}

    // Drops what is held. A time that the codec cannot have gives its shortest packets.
    void ChangeSettings(EEncodingName eEncoding, uint16_t uPtimeMs);
    void Packetize(std::unique_ptr<CRtpPacket> pPacket);

private:
    void ModifySettings();

    uint16_t m_uPtimeMs = 0;
    unsigned m_uCompletePayloadSize = 0;
};

} // namespace JxTech
