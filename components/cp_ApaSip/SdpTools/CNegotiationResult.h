#pragma once

#include "SdpTools/CSessionConfiguration.h"

namespace JxTech
{

// What the last exchange agreed on, in the form that a stream needs to run.
//
// Each line has the peer's address and port, the direction as the peer sees it, and the codecs in the order of the
// answer with our payload numbers.
class CNegotiationResult : public CSessionDescription
{
public:
    // Answers whether anything has changed. The remote description has at least the lines of the local one.
    // bAddCodecs: a codec of the answer counts even when it was not offered.
    bool UpdateWithLocalAndRemote(const CSessionDescription& rLocal, const CSessionDescription& rRemote,
                                  const CCodecRules& rCodecRules, bool bLocalIsAnswer, bool bAddCodecs);

    // Takes the keys of the SRTP line; false when there is no such line.
    bool UpdateSrtpInfo(CSrtpNegotiationHelper& rSrtp);
    void ResetSrtpValues() { m_srtpKeys.reset(); }
    const std::optional<SSrtpKeys>& GetSrtpKeys() const { return m_srtpKeys; }

    bool IsTelephonyEventAdvertised(ETransportProtocol eTransport, uint8_t uFirst, uint8_t uLast) const;

    // Our address, without a port, in the last line of that kind that was agreed on.
    std::optional<CSocketAddr> GetLocalAddress(SMediaKind stKind) const;

private:
    std::optional<SSrtpKeys> m_srtpKeys;
    std::map<SMediaKind, CSocketAddr> m_mapLocalAddresses;
};

} // namespace JxTech
