#pragma once

#include "SdpTools/SdpMedia.h"

#include <array>

namespace JxTech
{

// How this side writes its codecs into a media line, and how it agrees on their parameters with a peer.
class CCodecRules
{
public:
    CCodecRules();

    // The number that a codec gets when it is added to a line. False for no codec.
    bool SetStaticPayloadTypeNumber(EPayloadType eType, unsigned uNumber);

    // Leaves the line with these codecs in this order; those that it has keep their numbers.
    // resFE_SDPTOOLS_NO_COMMON_PARAMETER when it had none of them.
    JxResult SetAudioCodecs(CSdpLevelMedia& rMedia, const PayloadTypes& rvecTypes, bool bAddMissing) const;

    // Narrows our telephone events and G.729 voice detection to what the other line has too.
    void NegotiateFmtpAttributes(CSdpLevelMedia& rOurs, const CSdpLevelMedia& rTheirs) const;

    // Keeps the line's own order.
    static void RemoveUnsupportedCodecs(CSdpLevelMedia& rMedia, const PayloadTypes& rvecSupported);

    bool m_bG729AnnexB = true;
    bool m_bDtmfsViaRtp = false;
    bool m_bFlashViaRtp = false;
    // Digits are listed among the events even when they go another way, and a peer that lists none accepts ours.
    bool m_bAdvertiseDtmfs = false;

private:
    unsigned AddAudioCodec(CSdpLevelMedia& rMedia, EPayloadType eType) const;
    void NegotiateTelephoneEvents(CSdpLevelMedia& rOurs, const CSdpLevelMedia& rTheirs) const;

    std::array<unsigned, ePAYLOAD_NONE> m_auPayloadNumbers;
};

} // namespace JxTech
