#pragma once

#include "RtpEngine/CRtpRegrouper.h"

namespace JxTech
{

// Regroups the peer's frames into the lengths that the DSP takes: G.711 in 10 to 30 ms, G.726 in 10 to 20 ms, G.729
// in pairs of frames, G.723.1 one by one. A piece that is too short is joined only by what follows it without a gap.
class CRtpUnpacketizer final : public CRtpRegrouper
{
public:
    explicit CRtpUnpacketizer(const CRtpEncodingConfig& rConfig) : CRtpRegrouper(rConfig, eENCODING_MODE_RECV) {}

    void Unpacketize(std::unique_ptr<CRtpPacket> pPacket);

private:
    bool ContinuesHeldPacket(const CRtpPacket& rPacket) const;
};

} // namespace JxTech
