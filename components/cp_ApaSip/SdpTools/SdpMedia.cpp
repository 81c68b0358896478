/*
 * Classifies a parsed media line by stream, transport and codecs. The codec queries share one
 * path: GetPayloadType turns a format into a type through its a=rtpmap or the table g_astPAYLOADS,
 * and the lists, numbers and fmtp lookups build on that. Nothing is cached, so the results follow
 * the line as it stands at the call.
 */
#include "SdpTools/SdpMedia.h"

namespace JxTech
{

namespace
{

// The place in g_astPAYLOADS is the value of the enum, so both must keep the same order. "PCMA" is
// found at place 1, which is ePAYLOAD_PCMA; no match gives the end of the table, 14, which is
// ePAYLOAD_NONE.
template <typename TTest>
EPayloadType FindPayloadType(TTest test)
{
    return static_cast<EPayloadType>(std::ranges::find_if(g_astPAYLOADS, test) - g_astPAYLOADS);
}

EPayloadType GetPayloadType(const CSdpFieldAttributeRtpmap& rRtpmap)
{
    const EPayloadType eType = FindPayloadType(
        [&](const SPayloadDescriptor& rst) { return IsEqualNoCase(rst.m_pszEncodingName, rRtpmap.m_strEncodingName); });
    // Wideband phones offer events, noise and even G.711 once for each clock rate; the DSP has only one.
    return rRtpmap.m_nClockRate > nPAYLOAD_CLOCK_RATE ? ePAYLOAD_NONE : eType;
}

} // namespace

SMediaKind GetMediaKind(const CSdpLevelMedia& rMedia)
{
    const CSdpFieldMediaAnnouncement& rAnnouncement = rMedia.m_mediaAnnouncement;
    const EStreamType eStream = rAnnouncement.GetMediaType() == CSdpParser::eIMAGE ? eSTREAM_IMAGE : eSTREAM_AUDIO;
    switch (rAnnouncement.GetTransport())
    {
    case CSdpParser::eRTP_SAVP:
        return {eStream, eTRANSPORT_SRTP};
    case CSdpParser::eUDP:
    case CSdpParser::eUDPTL:
    case CSdpParser::eUDPTL_UPPER_CASE:
        return {eStream, eTRANSPORT_UDPTL};
    default:
        // A peer that wants its voice encrypted in some other way must not be answered with plain sound.
        const bool bSecure = rAnnouncement.m_strTransport.View().find("SAVP") != std::string_view::npos;
        return {eStream, bSecure ? eTRANSPORT_UNKNOWN : eTRANSPORT_RTP};
    }
}

CSdpParser::EAddressType GetAddressTypeOf(std::string_view address)
{
    // A host name has no colon either, so it counts as IPv4.
    return address.find(':') == address.npos ? CSdpParser::eIP4 : CSdpParser::eIP6;
}

bool IsMediaUsable(const CSdpLevelMedia& rMedia, SMediaKind stKind)
{
    const std::vector<CString>& rvecstrFormats = rMedia.m_mediaAnnouncement.m_vecstrFormats;
    // The check for an empty list must stay ahead of front().
    return IsMediaEnabled(rMedia) && !rvecstrFormats.empty() && GetMediaKind(rMedia) == stKind &&
           (stKind.m_eStream != eSTREAM_IMAGE || IsEqualNoCase(rvecstrFormats.front(), "t38"));
}

EPayloadType GetPayloadType(const CSdpLevelMedia& rMedia, std::string_view format)
{
    unsigned uNumber = 0;
    if (!CSdpFieldMediaAnnouncement::ParseMediaFormat(format, uNumber))
    {
        return ePAYLOAD_NONE;
    }
    const CSdpFieldAttributeRtpmap* const pRtpmap = rMedia.GetRtpmap(uNumber);
    const EPayloadType eNamed = pRtpmap == nullptr ? ePAYLOAD_NONE : GetPayloadType(*pRtpmap);
    // A name that we know wins over the number. Below 96 the number still counts when the name is
    // unknown or absent: "8" without an a=rtpmap is PCMA, while "101" without one is
    // ePAYLOAD_NONE.
    if (eNamed != ePAYLOAD_NONE || uNumber >= uFIRST_DYNAMIC_PAYLOAD)
    {
        return eNamed;
    }
    return FindPayloadType([=](const SPayloadDescriptor& rst) { return rst.m_uDefaultNumber == uNumber; });
}

PayloadTypes GetPayloadTypes(const CSdpLevelMedia& rMedia)
{
    PayloadTypes vecTypes;
    for (const CString& rstrFormat : rMedia.m_mediaAnnouncement.m_vecstrFormats)
    {
        const EPayloadType eType = GetPayloadType(rMedia, rstrFormat);
        if (eType != ePAYLOAD_NONE && std::ranges::count(vecTypes, eType) == 0)
        {
            vecTypes.push_back(eType);
        }
    }
    return vecTypes;
}

std::optional<unsigned> FindPayloadNumber(const CSdpLevelMedia& rMedia, EPayloadType eType)
{
    for (const CString& rstrFormat : rMedia.m_mediaAnnouncement.m_vecstrFormats)
    {
        unsigned uNumber = 0;
        // A format that is not a number has the type ePAYLOAD_NONE, so the type alone does not
        // prove that there is a number to return.
        if (GetPayloadType(rMedia, rstrFormat) == eType &&
            CSdpFieldMediaAnnouncement::ParseMediaFormat(rstrFormat, uNumber))
        {
            return uNumber;
        }
    }
    return std::nullopt;
}

CSdpFmtpTelEvent* FindTelephoneEvents(const CSdpLevelMedia& rMedia)
{
    const std::optional<unsigned> uNumber = FindPayloadNumber(rMedia, ePAYLOAD_TELEPHONE_EVENT);
    // Null also when the line lists the events but has no fmtp of this class for them.
    return uNumber ? dynamic_cast<CSdpFmtpTelEvent*>(rMedia.GetFmtp(*uNumber)) : nullptr;
}

bool IsEnabledG729Vad(const CSdpLevelMedia& rMedia)
{
    const std::optional<unsigned> uNumber = FindPayloadNumber(rMedia, ePAYLOAD_G729);
    const CSdpFieldAttributeFmtp* const pFmtp = uNumber ? rMedia.GetFmtp(*uNumber) : nullptr;
    // Annex B is on unless the fmtp turns it off, so a line without that fmtp gives true. The
    // whole parameter text is compared.
    return pFmtp == nullptr || pFmtp->GetParameters() != "annexb=no";
}

} // namespace JxTech
