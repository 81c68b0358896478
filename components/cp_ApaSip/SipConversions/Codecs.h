#pragma once

#include "MediaTransport/Encodings.h"
#include "SdpTools/SdpMedia.h"
#include "SipBase/SipSettings.h"

namespace JxTech
{

// One codec, by the names that the line's settings, SDP and the RTP engine have for it.
struct SCodec
{
    ECompressionAlgorithm m_eAlgorithm;
    EPayloadType m_ePayload;
    EEncodingName m_eEncoding; // None for the clear modes, which travel as G.711.
    bool m_bCarriesData;       // Good enough for a fax or a modem.

    bool IsClearMode() const { return m_eEncoding == eENCODING_NAME_MAX; }
    bool HasDynamicPayload() const { return g_astPAYLOADS[m_ePayload].m_uDefaultNumber >= uFIRST_DYNAMIC_PAYLOAD; }
};

// Null for what is no codec.
const SCodec* FindCodec(ECompressionAlgorithm eAlgorithm);
const SCodec* FindCodec(EPayloadType ePayload);

// The first known format of the first audio line that has one; ePAYLOAD_NONE without any.
EPayloadType ExtractSdpPreferedCodec(std::string_view sdp, ECodecVsBearerCapsPreferredCodecChoice eChoice);

} // namespace JxTech
