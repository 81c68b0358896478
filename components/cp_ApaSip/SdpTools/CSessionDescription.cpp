/*
 * Turns SDP text into a bounded, normalized description, answers questions about its media lines,
 * and supplies the edits that offers and answers share: origin and version, groups, and attributes
 * common to all lines. Parse fills m_packet and the other methods work on that one packet, most
 * queries by way of the first usable line of a kind. Output writes from a copy, so that sending
 * never changes what Equals compares later. CountVersionFrom depends on that: it moves the version
 * only when the content differs from what was sent last.
 */
#include "SdpTools/CSessionDescription.h"

#include "SdpTools/CSessionConfiguration.h"

#include <random>
#include <string>

namespace JxTech
{

namespace
{

// Lines are searched through again and again, so a stranger must not choose their length.
constexpr size_t uMAX_MEDIAS = 64;
constexpr size_t uMAX_FORMATS = 128;

bool IsOfSaneSize(const CSdpLevelSession& rSession)
{
    // The longest of the three lists decides: 128 entries pass, 129 in just one of them refuse the
    // whole description.
    const auto IsSane = [](const CSdpLevelMedia& rMedia) {
        return std::max({rMedia.m_mediaAnnouncement.m_vecstrFormats.size(), rMedia.m_vecRtpmaps.size(),
                         rMedia.m_vecpFmtps.size()}) <= uMAX_FORMATS;
    };
    return rSession.m_vecMedias.size() <= uMAX_MEDIAS && rSession.m_vecGroups.size() <= uMAX_MEDIAS &&
           std::ranges::all_of(rSession.m_vecMedias, IsSane);
}

// Keeps the first of equal items and the order of the rest, since the order of formats is an order
// of preference: 0 8 0 101 8 becomes 0 8 101. Each round erases only behind the current item. The
// work grows with the square of the length, so the lists must have a bound first.
template <typename TList, typename TEqual = std::equal_to<>>
void RemoveDuplicates(TList& rList, TEqual isEqual = {})
{
    for (auto it = rList.begin(); it != rList.end(); ++it)
    {
        rList.erase(std::remove_if(it + 1, rList.end(), [&](const auto& rItem) { return isEqual(rItem, *it); }),
                    rList.end());
    }
}

void Normalize(CSdpLevelMedia& rMedia)
{
    RemoveDuplicates(rMedia.m_mediaAnnouncement.m_vecstrFormats);
    RemoveDuplicates(rMedia.m_vecRtpmaps);
    // These are held by pointer, so the contents are compared; two equal fmtp lines would
    // otherwise count as different.
    RemoveDuplicates(rMedia.m_vecpFmtps, [](const auto& rpA, const auto& rpB) { return *rpA == *rpB; });

    // Events that are not listed are the sixteen keys (RFC 4733).
    const std::optional<unsigned> uEvents = FindPayloadNumber(rMedia, ePAYLOAD_TELEPHONE_EVENT);
    // An event list that the peer did send stays as it is, even if it has fewer keys.
    if (uEvents && rMedia.GetFmtp(*uEvents) == nullptr)
    {
        CSdpFmtpTelEvent events;
        events.m_strMediaFormat = CString(std::to_string(*uEvents));
        events.SetTelEventSupport(CSdpFmtpTelEvent::eTEL_EVENT_DTMF, true);
        rMedia.AddFmtp(events);
    }
}

// Small enough for peers that read it into a signed number, with room to count on.
CString DrawOriginNumber(CSessionDescription::ESessionIDAndVersionMaxLength eForm)
{
    // One generator for each thread, so that drawing needs no lock.
    thread_local std::minstd_rand s_random{std::random_device()()};
    // The mask clears the bits 31 and 15. The result is at most 2147450879, which can be counted
    // up 32768 times before it passes the largest signed 32-bit number.
    const auto Draw = [] { return std::to_string(s_random() & 0x7FFF7FFF); };
    switch (eForm)
    {
    case CSessionDescription::eID_MAX_32_BITS:
        return CString(Draw());
    case CSessionDescription::eID_MAX_64_BITS:
    {
        // Two draws are joined as text: 12 and 1234567890 give 12123456789. With ten digits and
        // nine more, the largest is still below the signed 64-bit limit. A first draw of 0 is
        // replaced by a second one that stands alone, as joining would give a leading zero.
        const std::string first = Draw();
        return CString(first == "0" ? Draw() : first + Draw().substr(0, 9));
    }
    default:
        return "0";
    }
}

// Counts on the decimal text itself, so no integer type limits the length. A version with more
// digits than the form allows starts again at 0.
CString IncrementVersion(const CString& rstrVersion, CSessionDescription::ESessionIDAndVersionMaxLength eForm)
{
    const std::string_view last = eForm == CSessionDescription::eID_MAX_32_BITS ? "4294967296" : "18446744073709551615";
    if (eForm == CSessionDescription::eID_ZERO || !JX_ASSERT(rstrVersion.GetSize() <= last.size()))
    {
        return "0";
    }
    if (rstrVersion == last)
    {
        return CString(std::string(last.size(), '0'));
    }

    // The nines at the end turn to zeros and the digit before them goes up: 1299 becomes 1200,
    // then 1300. When there is no such digit, one is put in front: 999 becomes 000, then 1000.
    std::string digits(rstrVersion.View());
    auto it = digits.rbegin();
    for (; it != digits.rend() && *it == '9'; ++it)
    {
        *it = '0';
    }
    if (it != digits.rend())
    {
        ++*it;
    }
    else if (digits.size() < last.size())
    {
        digits = '1' + digits;
    }
    return CString(digits);
}

} // namespace

JxResult CSessionDescription::Parse(std::string_view sdp, bool bIgnoreDirections)
{
    const std::string text(sdp); // The parser wants a NUL at the end.
    const char* pc = text.c_str();
    if (const JxResult res = m_packet.Parse(pc); JxFailed(res))
    {
        return res;
    }
    // The size is checked before Normalize, whose search for duplicates compares items pair by
    // pair.
    if (!IsValid() || !IsOfSaneSize(GetSession()))
    {
        Reset();
        return resFE_SDPTOOLS_INVALID_SDP;
    }

    std::ranges::for_each(Medias(), Normalize);
    // Groups name lines by their mid. One line without a mid costs all groups and all mids, and
    // the lines are then handled as independent ones.
    if (!GetSession().m_vecGroups.empty() &&
        !std::ranges::all_of(Medias(), [](const CSdpLevelMedia& rMedia) { return rMedia.m_mid.IsValid(); }))
    {
        RemoveGroupingAttributes(true);
    }
    GetSession().ValidateGrouping();

    // Both levels are cleared, because in SDP a direction of the session also holds for lines that
    // have none of their own.
    if (bIgnoreDirections)
    {
        GetSession().SetDirection(eNO_DIRECTION);
        std::ranges::for_each(Medias(), [](CSdpLevelMedia& rMedia) { rMedia.SetDirection(eNO_DIRECTION); });
    }
    m_packet.Validate();
    return resS_OK;
}

bool CSessionDescription::Equals(const CSessionDescription& rOther) const
{
    // Everything but the version counts, the session id and the order of lines included. The
    // version is levelled in a copy, so neither description changes.
    CSdpPacket other = rOther.m_packet;
    other.m_session.m_origin.m_strSessionVersion = GetSession().m_origin.m_strSessionVersion;
    return m_packet == other;
}

JxResult CSessionDescription::Output(bool bItuT38Format, CBlob& rblobSdp) const
{
    if (!IsValid())
    {
        return resFE_SDPTOOLS_INVALID_SDP;
    }

    // The form of the switches is no part of what the description says: it must not make it differ from the next.
    CSdpPacket written = m_packet;
    written.m_session.SetT38BooleanEncoding(bItuT38Format);
    written.Validate();
    written.Serialize(rblobSdp);
    return resS_OK;
}

// The pointer leads into the list of lines: it is good only until the lines are replaced or
// removed. The wildcard is the parser's unknown address type, so lines of unknown type cannot be
// searched for on their own.
const CSdpLevelMedia* CSessionDescription::GetFirstEnabled(SMediaKind stKind,
                                                           CSdpParser::EAddressType eAddressType) const
{
    const auto it = std::ranges::find_if(Medias(), [=](const CSdpLevelMedia& rMedia) {
        return IsMediaUsable(rMedia, stKind) &&
               (eAddressType == eANY_ADDRESS_TYPE || rMedia.GetConnectionData(0).GetAddressType() == eAddressType);
    });
    return it == Medias().end() ? nullptr : &*it;
}

uint16_t CSessionDescription::GetPort(SMediaKind stKind) const
{
    const CSdpLevelMedia* const pMedia = GetFirstEnabled(stKind);
    return pMedia == nullptr ? 0 : static_cast<uint16_t>(pMedia->m_mediaAnnouncement.m_nPort);
}

CString CSessionDescription::GetAddr(SMediaKind stKind) const
{
    const CSdpLevelMedia* const pMedia = GetFirstEnabled(stKind);
    return pMedia == nullptr ? CString() : pMedia->GetConnectionData(0).m_strAddress;
}

PayloadTypes CSessionDescription::GetSupportedAudioCodecs(ETransportProtocol eTransport) const
{
    const CSdpLevelMedia* const pMedia = GetFirstEnabled(AudioOver(eTransport));
    return pMedia == nullptr ? PayloadTypes() : GetPayloadTypes(*pMedia);
}

bool CSessionDescription::IsEnabledAudioPayload(ETransportProtocol eTransport, EPayloadType eType) const
{
    const CSdpLevelMedia* const pMedia = GetFirstEnabled(AudioOver(eTransport));
    return pMedia != nullptr && FindPayloadNumber(*pMedia, eType);
}

// PCMU has the number 0 itself, so this cannot tell it from a missing codec; IsEnabledAudioPayload
// can.
uint8_t CSessionDescription::GetDynamicPayloadNumber(ETransportProtocol eTransport, EPayloadType eType) const
{
    const CSdpLevelMedia* const pMedia = GetFirstEnabled(AudioOver(eTransport));
    return pMedia == nullptr ? 0 : static_cast<uint8_t>(FindPayloadNumber(*pMedia, eType).value_or(0));
}

// The first usable line that is not inactive decides alone. With inactive, sendonly and sendrecv
// lines in this order the answer is no, as the third is not looked at.
bool CSessionDescription::IsReadyToReceive(SMediaKind stKind) const
{
    const auto it = std::ranges::find_if(
        Medias(), [=](const CSdpLevelMedia& rMedia) { return IsMediaUsable(rMedia, stKind) && !rMedia.IsInactive(); });
    return it != Medias().end() && !it->IsSendOnly();
}

bool CSessionDescription::IsAnatEnabled() const
{
    return std::ranges::any_of(GetSession().m_vecGroups, [](const CSdpFieldAttributeGroup& rGroup) {
        return IsEqualNoCase(rGroup.m_strSemantics, CSdpParser::ms_apszGroupingMethodMap[CSdpParser::eANAT]);
    });
}

bool CSessionDescription::HasDirection() const
{
    return std::ranges::any_of(Medias(),
                               [](const CSdpLevelMedia& rMedia) { return rMedia.GetDirection() != eNO_DIRECTION; });
}

bool CSessionDescription::IsIPv4PauseAddressPresent() const
{
    return GetSession().m_connectionData.m_strAddress == szIPV4_PAUSE_ADDRESS ||
           std::ranges::any_of(Medias(), [](const CSdpLevelMedia& rMedia) {
               return rMedia.GetConnectionData(0).m_strAddress == szIPV4_PAUSE_ADDRESS;
           });
}

// IPv6 connections and the address in the origin stay. A line without a connection of its own gets
// none, as that of the session holds for it.
void CSessionDescription::SetAllIpv4Addr(const CString& rstrAddress)
{
    const auto Set = [&](CSdpFieldConnectionData& rConnection) {
        if (rConnection.GetAddressType() == CSdpParser::eIP4)
        {
            rConnection.m_strAddress = rstrAddress;
        }
    };
    Set(GetSession().m_connectionData);
    for (CSdpLevelMedia& rMedia : Medias())
    {
        if (!rMedia.m_vecConnectionData.empty())
        {
            Set(rMedia.m_vecConnectionData.front());
        }
    }
}

// Replaces whatever version this description had. After a sent version 7, equal content goes out
// as 7 again and other content as 8; with eID_ZERO other content gets 0.
void CSessionDescription::CountVersionFrom(const CSessionDescription& rLastSent, ESessionIDAndVersionMaxLength eForm)
{
    const CString& rstrLast = rLastSent.GetSession().m_origin.m_strSessionVersion;
    GetSession().m_origin.m_strSessionVersion = Equals(rLastSent) ? rstrLast : IncrementVersion(rstrLast, eForm);
}

void CSessionDescription::UseMostSecureStream()
{
    const auto itPlain =
        std::ranges::find_if(Medias(), [](const CSdpLevelMedia& rMedia) { return IsMediaUsable(rMedia, stRTP_AUDIO); });
    if (itPlain != Medias().end() && GetFirstEnabled(stSRTP_AUDIO) != nullptr)
    {
        // The line is disabled and not erased, because an answer must have a line for each one of
        // the offer, in the same place.
        DisableMedia(*itPlain);
    }
    UpdateGroups();
}

void CSessionDescription::RemoveUnsupportedCodecs(const CSessionConfiguration& rConfiguration)
{
    for (CSdpLevelMedia& rMedia : Medias())
    {
        const SMediaKind stKind = GetMediaKind(rMedia);
        if (IsMediaEnabled(rMedia) && (stKind == stRTP_AUDIO || stKind == stSRTP_AUDIO))
        {
            CCodecRules::RemoveUnsupportedCodecs(rMedia, rConfiguration.GetAudioCodecs(stKind.m_eTransport));
            // A line that lost its last codec has nothing left to agree on. It is refused in its
            // place, while T.38 lines and lines already disabled are not touched.
            if (rMedia.m_mediaAnnouncement.m_vecstrFormats.empty())
            {
                DisableMedia(rMedia);
            }
        }
    }
}

void CSessionDescription::UpdateGroups()
{
    GetSession().UpdateGroupsIds();
    // Runs after the ids are updated, as that can leave a group without members.
    std::erase_if(GetSession().m_vecGroups,
                  [](const CSdpFieldAttributeGroup& rGroup) { return rGroup.m_vecstrMids.empty(); });
}

void CSessionDescription::RemoveGroupingAttributes(bool bAlsoMids)
{
    GetSession().m_vecGroups.clear();
    if (bAlsoMids)
    {
        std::ranges::for_each(Medias(), [](CSdpLevelMedia& rMedia) { rMedia.m_mid.Reset(); });
    }
}

void CSessionDescription::CopyGroupAttribute(const CSdpLevelSession& rSource)
{
    std::vector<CSdpFieldAttributeGroup>& rvecGroups = GetSession().m_vecGroups;
    for (const CSdpFieldAttributeGroup& rNew : rSource.m_vecGroups)
    {
        // A group counts as the same one if the semantics match and at least one mid is shared; it
        // is then replaced as a whole. With ANAT 1 2 here, ANAT 2 3 takes its place, while ANAT 3
        // 4 is added. Groups without a counterpart in the source stay.
        const auto it = std::ranges::find_if(rvecGroups, [&](const CSdpFieldAttributeGroup& rOld) {
            return rOld.m_strSemantics == rNew.m_strSemantics &&
                   std::ranges::any_of(rNew.m_vecstrMids, [&](const CString& rstr) { return rOld.IsMember(rstr); });
        });
        (it == rvecGroups.end() ? rvecGroups.emplace_back() : *it) = rNew;
    }
}

void CSessionDescription::CreateSessionLevel(ESessionIDAndVersionMaxLength eForm, const CString& rstrAddress)
{
    CSdpLevelSession& rSession = GetSession();
    rSession.m_protocolVersion.m_nVersion = 0;
    rSession.m_sessionName.m_strText = "-";

    CSdpFieldOrigin& rOrigin = rSession.m_origin;
    rOrigin.m_strUserName = "JxSIP";
    rOrigin.m_strSessionId = DrawOriginNumber(eForm);
    rOrigin.m_strSessionVersion = DrawOriginNumber(eForm);
    rOrigin.SetNetworkType(CSdpParser::eIN);
    rOrigin.SetAddressType(GetAddressTypeOf(rstrAddress));
    rOrigin.m_strAddress = rstrAddress;

    // SDP requires a time line; 0 0 means a session without start or end.
    rSession.m_vecTimes.assign(1, {});
    rSession.m_vecTimes.front().m_strStart = "0";
    rSession.m_vecTimes.front().m_strStop = "0";
}

// What all lines share moves to the session.
void CSessionDescription::FactorCommonAttributes(bool bKeepMediaLevel)
{
    // The first line sets the candidate, and a single line that differs, or a first line without
    // direction, leaves all directions where they are. This part comes first because the part on
    // connections may return early.
    const ESdpDirection eDirection = Medias().empty() ? eNO_DIRECTION : Medias().front().GetDirection();
    if (eDirection != eNO_DIRECTION &&
        std::ranges::all_of(Medias(), [=](const CSdpLevelMedia& r) { return r.GetDirection() == eDirection; }))
    {
        GetSession().SetDirection(eDirection);
        if (!bKeepMediaLevel)
        {
            std::ranges::for_each(Medias(), [](CSdpLevelMedia& rMedia) { rMedia.SetDirection(eNO_DIRECTION); });
        }
    }

    // Lines without a connection are passed over. Two that differ end the search, and every line
    // keeps its own. bKeepMediaLevel has no say here.
    const CSdpFieldConnectionData* pCommon = nullptr;
    for (const CSdpLevelMedia& rMedia : Medias())
    {
        if (!rMedia.m_vecConnectionData.empty())
        {
            if (pCommon != nullptr && *pCommon != rMedia.m_vecConnectionData.front())
            {
                return;
            }
            pCommon = &rMedia.m_vecConnectionData.front();
        }
    }
    if (pCommon != nullptr)
    {
        // Copy before clearing: pCommon points into one of the lists that are emptied next.
        GetSession().m_connectionData = *pCommon;
        std::ranges::for_each(Medias(), [](CSdpLevelMedia& rMedia) { rMedia.m_vecConnectionData.clear(); });
    }
}

} // namespace JxTech
