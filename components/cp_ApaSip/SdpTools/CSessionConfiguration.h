#pragma once

#include "Network/CSocketAddr.h"
#include "SdpTools/CCodecRules.h"
#include "SdpTools/CSessionDescription.h"
#include "SdpTools/CSrtpNegotiationHelper.h"

namespace JxTech
{

// The only modes of T.38 that the gateway has.
inline constexpr char szT38_RATE_MANAGEMENT[] = "transferredTCF";
inline constexpr char szT38_ERROR_CONTROL[] = "t38UDPRedundancy";

// What one media stream is ready to offer or accept, as a description that is never sent itself.
//
// It has two lines each for SRTP audio, RTP audio and T.38: one for each address of the gateway. A line has a port
// while it has an address and its kind is enabled.
class CSessionConfiguration : public CSessionDescription
{
public:
    static constexpr size_t uNB_MEDIA_PER_GROUP = 2;

    explicit CSessionConfiguration(ISdpObserver* pObserver);

    // The port is kept for the next time, unless it is cleared.
    void Enable(SMediaKind stKind, bool bEnable, bool bClearPort = false);
    void SetPort(SMediaKind stKind, uint16_t uPort);
    void SetAddr(SMediaKind stKind, std::span<const CSocketAddr> addresses); // One or two.

    void SetReadyToSend(SMediaKind stKind, bool bReady);
    // bUseZeroAddress: while not ready, all IPv4 addresses are the pause address.
    void SetReadyToReceive(SMediaKind stKind, bool bReady, bool bUseZeroAddress);

    // Whether the two lines of a kind are offered as alternatives (RFC 4091).
    void SetGrouping(bool bEnable);

    // Set the rules first: they say how the codecs are written.
    void SetSupportedAudioCodecs(ETransportProtocol eTransport, const PayloadTypes& rvecTypes);
    PayloadTypes GetAudioCodecs(ETransportProtocol eTransport) const; // Also while the kind is disabled.

    unsigned GetNbSecureStreamEnabled() const;

    // Our line of the same kind and address family, enabled or not; null when there is none.
    const CSdpLevelMedia* FindReference(const CSdpLevelMedia& rMedia) const;
    static void CopyTransportAddress(const CSdpLevelMedia& rReference, CSdpLevelMedia& rMedia);

    CCodecRules& GetCodecRules() { return m_codecRules; }
    const CCodecRules& GetCodecRules() const { return m_codecRules; }
    CSrtpNegotiationHelper& GetSrtpHelper() { return m_srtpHelper; }

private:
    struct SKind
    {
        bool m_bEnabled = false;
        uint16_t m_uPort = 0;
    };

    template <typename TEdit>
    void ForEachLine(SMediaKind stKind, TEdit edit);
    void ApplyPort(SMediaKind stKind);

    CCodecRules m_codecRules;
    CSrtpNegotiationHelper m_srtpHelper;
    std::map<SMediaKind, SKind> m_mapKinds;
    CString m_strHoldRestoreAddress = szIPV4_PAUSE_ADDRESS;
};

} // namespace JxTech
