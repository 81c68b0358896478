#pragma once

#include "SdpParser/CSdpLevelSession.h"

#include <optional>

// What the gateway reads from one media line: its kind, its direction, its codecs.
namespace JxTech
{

enum EStreamType : uint8_t
{
    eSTREAM_AUDIO, // Everything but "image".
    eSTREAM_IMAGE
};

enum ETransportProtocol : uint8_t
{
    eTRANSPORT_RTP, // Also every transport that is not one of those below.
    eTRANSPORT_SRTP,
    eTRANSPORT_UDPTL,
    eTRANSPORT_UNKNOWN // Encrypted, but in none of our ways.
};

struct SMediaKind
{
    auto operator<=>(const SMediaKind&) const = default;

    EStreamType m_eStream;
    ETransportProtocol m_eTransport;
};

constexpr SMediaKind AudioOver(ETransportProtocol eTransport)
{
    return {eSTREAM_AUDIO, eTransport};
}
inline constexpr SMediaKind stRTP_AUDIO = AudioOver(eTRANSPORT_RTP);
inline constexpr SMediaKind stSRTP_AUDIO = AudioOver(eTRANSPORT_SRTP);
inline constexpr SMediaKind stT38_IMAGE{eSTREAM_IMAGE, eTRANSPORT_UDPTL};

enum EPayloadType : uint8_t
{
    ePAYLOAD_PCMU,
    ePAYLOAD_PCMA,
    ePAYLOAD_G723,
    ePAYLOAD_G729,
    ePAYLOAD_TELEPHONE_EVENT,
    ePAYLOAD_CN,
    ePAYLOAD_X_NT_INFOREQ,
    ePAYLOAD_G726_16,
    ePAYLOAD_G726_24,
    ePAYLOAD_G726_32,
    ePAYLOAD_G726_40,
    ePAYLOAD_CLEARMODE,
    ePAYLOAD_X_CLEAR_CHANNEL,
    ePAYLOAD_X_CCD,
    ePAYLOAD_NONE
};
using PayloadTypes = std::vector<EPayloadType>;

struct SPayloadDescriptor
{
    const char* m_pszEncodingName;
    unsigned m_uDefaultNumber;
};
inline constexpr SPayloadDescriptor g_astPAYLOADS[ePAYLOAD_NONE] = {{"PCMU", 0},
                                                                    {"PCMA", 8},
                                                                    {"G723", 4},
                                                                    {"G729", 18},
                                                                    {"telephone-event", 96},
                                                                    {"CN", 13},
                                                                    {"X-nt-inforeq", 111},
                                                                    {"G726-16", 97},
                                                                    {"G726-24", 98},
                                                                    {"G726-32", 99},
                                                                    {"G726-40", 100},
                                                                    {"CLEARMODE", 124},
                                                                    {"X-CLEAR-CHANNEL", 125},
                                                                    {"X-CCD", 126}};

// From here on a number means only what an a=rtpmap says.
inline constexpr unsigned uFIRST_DYNAMIC_PAYLOAD = 96;
inline constexpr int nPAYLOAD_CLOCK_RATE = 8000;

// As the address of a c= line: "send me nothing".
inline constexpr char szIPV4_PAUSE_ADDRESS[] = "0.0.0.0";

using ESdpDirection = CSdpParser::EAttributeType;
inline constexpr ESdpDirection eNO_DIRECTION = CSdpParser::eUNKNOWN_ATTRIBUTE_TYPE;

// No direction means both ways.
constexpr bool Sends(ESdpDirection eDirection)
{
    return eDirection != CSdpParser::eRECVONLY && eDirection != CSdpParser::eINACTIVE;
}
constexpr bool Receives(ESdpDirection eDirection)
{
    return eDirection != CSdpParser::eSENDONLY && eDirection != CSdpParser::eINACTIVE;
}
constexpr ESdpDirection MakeDirection(bool bSends, bool bReceives)
{
    if (bSends)
    {
        return bReceives ? CSdpParser::eSENDRECV : CSdpParser::eSENDONLY;
    }
    return bReceives ? CSdpParser::eRECVONLY : CSdpParser::eINACTIVE;
}

SMediaKind GetMediaKind(const CSdpLevelMedia& rMedia);
CSdpParser::EAddressType GetAddressTypeOf(std::string_view address);

inline bool IsMediaEnabled(const CSdpLevelMedia& rMedia)
{
    return rMedia.m_mediaAnnouncement.m_nPort != 0;
}
inline void DisableMedia(CSdpLevelMedia& rMedia)
{
    rMedia.m_mediaAnnouncement.m_nPort = 0;
}
// Enabled, of that kind and with a format; the first format of an image must be "t38".
bool IsMediaUsable(const CSdpLevelMedia& rMedia, SMediaKind stKind);

// A codec, as opposed to what travels beside one.
constexpr bool IsVoicePayload(EPayloadType eType)
{
    return eType != ePAYLOAD_TELEPHONE_EVENT && eType != ePAYLOAD_CN && eType != ePAYLOAD_X_NT_INFOREQ &&
           eType != ePAYLOAD_NONE;
}

EPayloadType GetPayloadType(const CSdpLevelMedia& rMedia, std::string_view format);
// In the order of the m= line, without the unknown ones and without repetitions.
PayloadTypes GetPayloadTypes(const CSdpLevelMedia& rMedia);
std::optional<unsigned> FindPayloadNumber(const CSdpLevelMedia& rMedia, EPayloadType eType);

// Null when the line has no events.
CSdpFmtpTelEvent* FindTelephoneEvents(const CSdpLevelMedia& rMedia);
bool IsEnabledG729Vad(const CSdpLevelMedia& rMedia);

} // namespace JxTech
