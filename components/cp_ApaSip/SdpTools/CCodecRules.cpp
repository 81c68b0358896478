/*
 * Rewrites the codecs of a media line while keeping three lists in step: the formats of the m=
 * line, their a=rtpmap entries and their a=fmtp entries. SetAudioCodecs filters the line, adds
 * what is missing through AddAudioCodec and puts the rest in order. NegotiateFmtpAttributes comes
 * after it, as it needs the final codecs, and may still drop telephone events. The payload numbers
 * and flags of the object are read at the time of a call, so they are set first; a later change
 * does not touch lines already written.
 */
#include "SdpTools/CCodecRules.h"

#include "SdpTools/SdpToolsResults.h"

#include <string>

namespace JxTech
{

namespace
{

using Events = decltype(CSdpFmtpTelEvent::m_events);
// Bit n stands for event n, so the masks split one set: bits 0 to 11, 12 to 15, and 16 for flash.
constexpr Events g_DIGITS{0x0FFF}; // 0 to 9, * and #.
constexpr Events g_LETTERS{0xF000};
constexpr Events g_DTMFS{0xFFFF};
constexpr Events g_FLASH{0x10000};

CString ToFormat(unsigned uNumber)
{
    return CString(std::to_string(uNumber));
}

// With its a=rtpmap and a=fmtp.
template <typename TTest>
void RemoveFormatsIf(CSdpLevelMedia& rMedia, TTest test)
{
    // The list is being compacted while the test runs, so a test must not read m_vecstrFormats. It
    // is asked before the format's own rtpmap and fmtp go, so it can still look those up.
    std::erase_if(rMedia.m_mediaAnnouncement.m_vecstrFormats, [&](const CString& rstrFormat) {
        if (!test(rstrFormat))
        {
            return false;
        }
        std::erase_if(rMedia.m_vecRtpmaps, [&](const CSdpFieldAttributeRtpmap& rRtpmap) {
            return ToFormat(rRtpmap.m_nPayloadType) == rstrFormat;
        });
        std::erase_if(rMedia.m_vecpFmtps, [&](const auto& rpFmtp) { return rpFmtp->m_strMediaFormat == rstrFormat; });
        return true;
    });
}

CSdpFieldAttributeRtpmap MakeRtpmap(unsigned uNumber, EPayloadType eType)
{
    CSdpFieldAttributeRtpmap rtpmap;
    rtpmap.m_nPayloadType = static_cast<int>(uNumber);
    rtpmap.m_strEncodingName = g_astPAYLOADS[eType].m_pszEncodingName;
    rtpmap.m_nClockRate = nPAYLOAD_CLOCK_RATE;
    return rtpmap;
}

// G.729 without an annexb parameter means that voice detection is allowed, so the refusal has to
// be written out. Any earlier fmtp of the number is replaced, which leaves a single answer.
void DisableG729Vad(CSdpLevelMedia& rMedia, unsigned uNumber)
{
    CSdpFieldAttributeFmtp fmtp;
    fmtp.m_strMediaFormat = ToFormat(uNumber);
    fmtp.SetParameters("annexb=no");
    rMedia.RemoveFmtp(uNumber);
    rMedia.AddFmtp(fmtp);
}

// The peer may have given our number to another codec earlier in the call.
unsigned FindFreeNumber(const CSdpLevelMedia& rMedia, unsigned uWanted)
{
    const auto IsTaken = [&](unsigned uNumber) {
        return std::ranges::count(rMedia.m_mediaAnnouncement.m_vecstrFormats, ToFormat(uNumber)) != 0;
    };
    if (!IsTaken(uWanted))
    {
        return uWanted;
    }
    // Counts up from the start of the dynamic range. If the first two numbers there are in the
    // list, the third is returned.
    unsigned uNumber = uFIRST_DYNAMIC_PAYLOAD;
    while (IsTaken(uNumber))
    {
        ++uNumber;
    }
    return uNumber;
}

} // namespace

CCodecRules::CCodecRules()
{
    std::ranges::transform(g_astPAYLOADS, m_auPayloadNumbers.begin(), &SPayloadDescriptor::m_uDefaultNumber);
}

bool CCodecRules::SetStaticPayloadTypeNumber(EPayloadType eType, unsigned uNumber)
{
    // ePAYLOAD_NONE is also the size of the array, so anything from there on would write past its
    // end.
    if (eType >= ePAYLOAD_NONE)
    {
        return false;
    }
    m_auPayloadNumbers[eType] = uNumber;
    return true;
}

void CCodecRules::RemoveUnsupportedCodecs(CSdpLevelMedia& rMedia, const PayloadTypes& rvecSupported)
{
    RemoveFormatsIf(rMedia, [&](const CString& rstrFormat) {
        return std::ranges::count(rvecSupported, GetPayloadType(rMedia, rstrFormat)) == 0;
    });
}

JxResult CCodecRules::SetAudioCodecs(CSdpLevelMedia& rMedia, const PayloadTypes& rvecTypes, bool bAddMissing) const
{
    RemoveUnsupportedCodecs(rMedia, rvecTypes);
    // Taken before anything is added: a line that had no common codec reports an error even when
    // bAddMissing then fills it.
    const bool bFound = !rMedia.m_mediaAnnouncement.m_vecstrFormats.empty();

    std::vector<CString> vecstrFormats;
    std::vector<CSdpFieldAttributeRtpmap> vecRtpmaps;
    // Builds the new lists in the order of rvecTypes. Asked for G.729 and telephone events, a line
    // with 101 (events), 0 and 18 first loses 0, then comes out as 18, 101.
    for (const EPayloadType eType : rvecTypes)
    {
        if (eType == ePAYLOAD_NONE)
        {
            continue;
        }
        std::optional<unsigned> uNumber = FindPayloadNumber(rMedia, eType);
        if (!uNumber && bAddMissing)
        {
            uNumber = AddAudioCodec(rMedia, eType);
        }
        // A type that is listed twice finds the same number again and is written once.
        if (!uNumber || std::ranges::count(vecstrFormats, ToFormat(*uNumber)) != 0)
        {
            continue;
        }

        vecstrFormats.push_back(ToFormat(*uNumber));
        if (const CSdpFieldAttributeRtpmap* const pRtpmap = rMedia.GetRtpmap(*uNumber))
        {
            vecRtpmaps.push_back(*pRtpmap);
        }
        else if (eType != ePAYLOAD_CN)
        {
            // A line may list a static number such as 18 without an a=rtpmap. It gets one here,
            // except for CN, which stays as it came.
            vecRtpmaps.push_back(MakeRtpmap(*uNumber, eType));
        }
    }

    // Clears what the loop did not pick, such as a second number for the same codec. This must
    // precede the assignments below, because it is what removes the fmtps of those formats.
    RemoveFormatsIf(rMedia, [&](const CString& rstr) { return std::ranges::count(vecstrFormats, rstr) == 0; });
    rMedia.m_mediaAnnouncement.m_vecstrFormats = std::move(vecstrFormats);
    rMedia.m_vecRtpmaps = std::move(vecRtpmaps);
    return bFound ? resS_OK : resFE_SDPTOOLS_NO_COMMON_PARAMETER;
}

unsigned CCodecRules::AddAudioCodec(CSdpLevelMedia& rMedia, EPayloadType eType) const
{
    const unsigned uNumber = FindFreeNumber(rMedia, m_auPayloadNumbers[eType]);
    // A peer may have described a number that its m= line does not list.
    std::erase_if(rMedia.m_vecRtpmaps, [=](const auto& r) { return r.m_nPayloadType == static_cast<int>(uNumber); });
    rMedia.RemoveFmtp(uNumber);

    rMedia.m_mediaAnnouncement.m_vecstrFormats.push_back(ToFormat(uNumber));
    // CN goes without an rtpmap only under its default number; under another one nothing would
    // tell the peer what the number means.
    if (eType != ePAYLOAD_CN || uNumber != g_astPAYLOADS[eType].m_uDefaultNumber)
    {
        rMedia.m_vecRtpmaps.push_back(MakeRtpmap(uNumber, eType));
    }

    if (eType == ePAYLOAD_TELEPHONE_EVENT)
    {
        CSdpFmtpTelEvent events;
        events.m_strMediaFormat = ToFormat(uNumber);
        events.SetTelEventSupport(CSdpFmtpTelEvent::eTEL_EVENT_DTMF, m_bDtmfsViaRtp || m_bAdvertiseDtmfs);
        events.SetTelEventSupport(CSdpFmtpTelEvent::eTEL_EVENT_FLASH, m_bFlashViaRtp);
        // If the events do not validate, the codec stays in the line with its rtpmap but without
        // this fmtp.
        if (events.Validate())
        {
            rMedia.AddFmtp(events);
        }
    }
    else if (eType == ePAYLOAD_G729 && !m_bG729AnnexB)
    {
        DisableG729Vad(rMedia, uNumber);
    }
    return uNumber;
}

void CCodecRules::NegotiateFmtpAttributes(CSdpLevelMedia& rOurs, const CSdpLevelMedia& rTheirs) const
{
    NegotiateTelephoneEvents(rOurs, rTheirs);

    const std::optional<unsigned> uG729 = FindPayloadNumber(rOurs, ePAYLOAD_G729);
    // This only switches voice detection off. If our line already refuses it, a peer that allows
    // it changes nothing.
    if (uG729 && !IsEnabledG729Vad(rTheirs))
    {
        DisableG729Vad(rOurs, *uG729);
    }
}

void CCodecRules::NegotiateTelephoneEvents(CSdpLevelMedia& rOurs, const CSdpLevelMedia& rTheirs) const
{
    CSdpFmtpTelEvent* const pOurs = FindTelephoneEvents(rOurs);
    if (pOurs == nullptr)
    {
        return;
    }

    if (const CSdpFmtpTelEvent* const pTheirs = FindTelephoneEvents(rTheirs))
    {
        const Events ours = pOurs->m_events & g_DTMFS;
        const Events theirs = pTheirs->m_events & g_DTMFS;
        // Normally the intersection: 0xFFFF and 0x0FFF give 0x0FFF. When digits are advertised and
        // one side lists none, the union keeps the other side's list, so 0xFFFF against flash
        // alone gives 0xFFFF.
        Events dtmfs = m_bAdvertiseDtmfs && (ours.none() || theirs.none()) ? ours | theirs : ours & theirs;

        // Half a keypad is of no use.
        const Events letters = dtmfs & g_LETTERS;
        // All twelve digits are required, and the letters come as four or not at all. A common set
        // of 0x1FFF has one letter, so it is dropped whole, digits included. Flash is agreed on
        // separately below.
        if ((dtmfs & g_DIGITS) != g_DIGITS || (letters.any() && letters != g_LETTERS))
        {
            dtmfs.reset();
        }
        pOurs->m_events = dtmfs | (pOurs->m_events & pTheirs->m_events & g_FLASH);
        if (pOurs->m_events.any())
        {
            return;
        }
    }
    // Reached when the peer has no events or nothing is left in common. The string is copied
    // because the removal erases the fmtp that pOurs was found in.
    const CString strEvents = pOurs->m_strMediaFormat;
    RemoveFormatsIf(rOurs, [&](const CString& rstrFormat) { return rstrFormat == strEvents; });
}

} // namespace JxTech
