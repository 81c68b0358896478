/*
 * Merges a local and a remote description into one that describes the peer's end of each line.
 * UpdateWithLocalAndRemote starts from a copy of the local session, which brings our payload
 * numbers, and then overwrites address, port, direction, keys and codecs line by line. The other
 * methods read what it left behind, so it runs first. UpdateSrtpInfo is a separate step that turns
 * the SRTP attributes of the merged line into keys.
 */
#include "SdpTools/CNegotiationResult.h"

namespace JxTech
{

namespace
{

// Mirrors the local view: if we only send, the peer only receives. Local sendonly with remote
// sendrecv gives recvonly. Sides that state no direction end up as sendrecv, the SDP default.
ESdpDirection GetPeerDirection(ESdpDirection eLocal, ESdpDirection eRemote)
{
    if (eLocal == CSdpParser::eINACTIVE || eRemote == CSdpParser::eINACTIVE)
    {
        return CSdpParser::eINACTIVE;
    }
    if (eLocal == CSdpParser::eRECVONLY || eRemote == CSdpParser::eSENDONLY)
    {
        return CSdpParser::eSENDONLY;
    }
    if (eLocal == CSdpParser::eSENDONLY || eRemote == CSdpParser::eRECVONLY)
    {
        return CSdpParser::eRECVONLY;
    }
    return CSdpParser::eSENDRECV;
}

// The comparison of two lines leaves their parameters out. Which side's key they show depends on who has answered.
bool IsSameLine(CSdpLevelMedia a, CSdpLevelMedia b)
{
    CSrtpNegotiationHelper::RemoveSrtpAttributes(a);
    CSrtpNegotiationHelper::RemoveSrtpAttributes(b);
    return a == b && a.m_vecpFmtps == b.m_vecpFmtps;
}

} // namespace

bool CNegotiationResult::UpdateWithLocalAndRemote(const CSessionDescription& rLocal, const CSessionDescription& rRemote,
                                                  const CCodecRules& rCodecRules, bool bLocalIsAnswer, bool bAddCodecs)
{
    // The old lines are moved out before the session is overwritten; the return value compares
    // against them.
    const std::deque<CSdpLevelMedia> vecBefore = std::move(Medias());
    GetSession() = rLocal.GetSession();
    GetSession().m_connectionData.Reset();
    CSrtpNegotiationHelper::RemoveSrtpAttributes(GetSession());

    // Each line is complete in itself: it takes nothing from the session.
    for (size_t uPlace = 0; uPlace < Medias().size(); ++uPlace)
    {
        CSdpLevelMedia& rMedia = Medias()[uPlace];
        const CSdpLevelMedia& rOurs = rLocal.GetSession().m_vecMedias[uPlace];
        const CSdpLevelMedia& rTheirs = rRemote.GetSession().m_vecMedias[uPlace];
        const CSdpLevelMedia& rAnswered = bLocalIsAnswer ? rOurs : rTheirs;

        // A line that either side refuses is kept but disabled, so that the places still match in
        // both descriptions. Its kind keeps any local address noted earlier.
        if (!IsMediaEnabled(rOurs) || !IsMediaEnabled(rTheirs))
        {
            DisableMedia(rMedia);
            continue;
        }
        rMedia.m_mediaAnnouncement.m_nPort = rTheirs.m_mediaAnnouncement.m_nPort;
        rMedia.m_vecConnectionData = {rTheirs.GetConnectionData(0)};
        rMedia.SetDirection(GetPeerDirection(rOurs.GetDirection(), rTheirs.GetDirection()));

        const SMediaKind stKind = GetMediaKind(rMedia);
        // Read from rOurs, because rMedia already holds the peer's address. A later line of the
        // same kind overwrites the entry.
        m_mapLocalAddresses[stKind] = CSocketAddr(rOurs.GetConnectionData(0).m_strAddress.CStr());
        if (stKind == stSRTP_AUDIO)
        {
            CSrtpNegotiationHelper::CopySrtpAttributes(rAnswered, rMedia);
        }
        if (stKind.m_eStream == eSTREAM_AUDIO)
        {
            // The order comes from the answer, the numbers from our own line. The parameters are
            // negotiated afterwards, since a codec may only be added here.
            rCodecRules.SetAudioCodecs(rMedia, GetPayloadTypes(rAnswered), bAddCodecs);
            rCodecRules.NegotiateFmtpAttributes(rMedia, rAnswered);
        }
    }
    UpdateGroups();
    m_packet.Validate();
    // A different number of lines counts as a change too.
    return !std::ranges::equal(vecBefore, Medias(), IsSameLine);
}

bool CNegotiationResult::UpdateSrtpInfo(CSrtpNegotiationHelper& rSrtp)
{
    // Without an enabled SRTP line, earlier keys stay until ResetSrtpValues is called.
    const CSdpLevelMedia* const pMedia = GetFirstEnabled(stSRTP_AUDIO);
    if (pMedia != nullptr)
    {
        m_srtpKeys = rSrtp.ExtractSrtpKeys(*pMedia);
    }
    return pMedia != nullptr;
}

bool CNegotiationResult::IsTelephonyEventAdvertised(ETransportProtocol eTransport, uint8_t uFirst, uint8_t uLast) const
{
    const CSdpLevelMedia* const pMedia = GetFirstEnabled(AudioOver(eTransport));
    const CSdpFmtpTelEvent* const pEvents = pMedia == nullptr ? nullptr : FindTelephoneEvents(*pMedia);
    bool bAll = pEvents != nullptr;
    // The counter is wider than uint8_t, so a uLast of 255 still ends the loop. An empty range is
    // true as long as the line has telephone events.
    for (unsigned uEvent = uFirst; bAll && uEvent <= uLast; ++uEvent)
    {
        bAll = pEvents->m_events[uEvent];
    }
    return bAll;
}

std::optional<CSocketAddr> CNegotiationResult::GetLocalAddress(SMediaKind stKind) const
{
    const auto it = m_mapLocalAddresses.find(stKind);
    return it == m_mapLocalAddresses.end() ? std::nullopt : std::optional(it->second);
}

} // namespace JxTech
