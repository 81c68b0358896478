/*
 * Builds our answer to a peer's offer, and checks the peer's answer to ours. To answer,
 * UpdateAnswerWithConfiguration copies the offer with its directions mirrored, then narrows the
 * lines one by one to what the configuration allows and sets the port of a refused line to 0.
 * Keys, groups and the session level are settled after that, because the loop still needs the
 * offered ones. ValidateAnswer runs on our offer and may repair the answer before it judges it. In
 * both, offer and answer lines belong together by their place, so no line may be dropped or moved.
 */
#include "SdpTools/CSessionConfiguration.h"

#include <set>

namespace JxTech
{

namespace
{

using SAnswerRules = CSessionDescription::SAnswerRules;

void InvertDirection(CSdpLevel& rLevel)
{
    // sendonly becomes recvonly and the reverse; sendrecv and inactive stay. A level without a
    // direction stays without one, so that it does not override the other level.
    if (rLevel.m_eDirection != eNO_DIRECTION)
    {
        rLevel.SetDirection(MakeDirection(Receives(rLevel.m_eDirection), Sends(rLevel.m_eDirection)));
    }
}

// In an answer an attribute means "accepted", and the gateway does none of these.
void RemoveForeignAttributes(CSdpLevelMedia& rMedia)
{
    // These are the peer's addresses. As the copy loses them here, the address check in
    // UpdateAnswerWithConfiguration has to look at the offered line.
    rMedia.m_vecConnectionData.clear();
    rMedia.m_mediaAnnouncement.m_nNbPorts = 1;
    rMedia.m_bRtcpMux = false;
    rMedia.m_strEncryptionKey.EraseAll();
    rMedia.m_vecPreConds.clear();
    rMedia.m_vecOthers.clear();
    // A secure line keeps the peer's keys for now, because CreateSrtpAnswer works on this copy.
    // RemoveUnansweredKeys takes the echoes out later.
    if (GetMediaKind(rMedia) != stSRTP_AUDIO)
    {
        CSrtpNegotiationHelper::RemoveSrtpAttributes(rMedia);
    }
}

// Not a host name: until it was found the call would be mute.
bool HasSoundAddress(const CSdpLevelMedia& rMedia)
{
    const CSdpFieldConnectionData& rConnection = rMedia.GetConnectionData(0);
    return rConnection.IsValid() && rConnection.GetNetworkType() == CSdpParser::eIN &&
           rConnection.GetAddressType() == GetAddressTypeOf(rConnection.m_strAddress) &&
           JxSucceeded(CSocketAddr().SetAddress(rConnection.m_strAddress.CStr()));
}

// False when the offer asks for another mode than ours.
template <typename TAttribute>
bool AnswerT38Mode(TAttribute& rAnswered, const TAttribute& rOurs)
{
    // An offer that is silent about the mode gets ours and so matches. A mode that differs is not
    // overwritten, and case does not matter.
    if (!rAnswered.IsValid())
    {
        rAnswered = rOurs;
    }
    return IsEqualNoCase(rAnswered.m_strValue, rOurs.m_strValue);
}

bool AnswerT38(CSdpLevelMedia& rMedia, const CSdpLevelMedia& rReference)
{
    rMedia.m_t38Version = rReference.m_t38Version;
    // The lower rate wins: 14400 offered against our 9600 gives 9600, and 9600 offered against our
    // 14400 stays 9600. An offer without a rate gets ours.
    if (!rMedia.m_maxBitRate.IsValid() || rReference.m_maxBitRate.m_nValue < rMedia.m_maxBitRate.m_nValue)
    {
        rMedia.m_maxBitRate = rReference.m_maxBitRate;
    }
    rMedia.m_fillBitRemoval = rReference.m_fillBitRemoval;
    rMedia.m_transcodingMmr = rReference.m_transcodingMmr;
    rMedia.m_transcodingJbig = rReference.m_transcodingJbig;

    // Kept in a variable so that the error control is filled in even when the rate management does
    // not match; a plain && of the two calls would skip it.
    const bool bRateManagement = AnswerT38Mode(rMedia.m_t38RateMgmnt, rReference.m_t38RateMgmnt);
    return AnswerT38Mode(rMedia.m_t38ErrorControl, rReference.m_t38ErrorControl) && bRateManagement;
}

bool AnswerCodecs(CSdpLevelMedia& rMedia, const CSdpLevelMedia& rReference, const CCodecRules& rCodecRules,
                  const SAnswerRules& rstRules)
{
    const PayloadTypes vecOurs = GetPayloadTypes(rReference);
    // Local priority hands over our list in our order. Otherwise the peer's formats are merely
    // thinned out by it.
    if (rstRules.m_bLocalPriority)
    {
        rCodecRules.SetAudioCodecs(rMedia, vecOurs, false);
    }
    else
    {
        CCodecRules::RemoveUnsupportedCodecs(rMedia, vecOurs);
    }

    // Read again, because the formats have just changed. If PCMA, PCMU and events are left and one
    // codec is wanted, PCMA and the events remain; comfort noise goes as well. Without a voice
    // codec the list stays as it is.
    const PayloadTypes vecCommon = GetPayloadTypes(rMedia);
    const auto itFirst = std::ranges::find_if(vecCommon, IsVoicePayload);
    if (rstRules.m_bFirstCodecOnly && itFirst != vecCommon.end())
    {
        CCodecRules::RemoveUnsupportedCodecs(rMedia, {*itFirst, ePAYLOAD_TELEPHONE_EVENT});
    }
    // Comes after the last removal, so that it works on the final formats.
    rCodecRules.NegotiateFmtpAttributes(rMedia, rReference);
    return !rMedia.m_mediaAnnouncement.m_vecstrFormats.empty();
}

bool AnswerAudio(CSdpLevelMedia& rMedia, const CSdpLevelMedia& rReference, CSessionConfiguration& rConfiguration,
                 const SAnswerRules& rstRules)
{
    CSrtpNegotiationHelper& rSrtp = rConfiguration.GetSrtpHelper();
    // Wrong or absent keys refuse the line before its codecs are compared. When the codecs fail
    // afterwards, an a=crypto made here is cleared again by RemoveUnansweredKeys.
    if (GetMediaKind(rMedia) == stSRTP_AUDIO &&
        (!rSrtp.IsKeyMgmtSupportedInMedia(rMedia) || JxFailed(rSrtp.CreateSrtpAnswer(rMedia))))
    {
        return false;
    }
    return AnswerCodecs(rMedia, rReference, rConfiguration.GetCodecRules(), rstRules);
}

// The offer is of the address family that the peer prefers.
CString ChooseOriginAddress(const CSessionConfiguration& rConfiguration, const CSessionDescription& rOffer)
{
    const std::deque<CSdpLevelMedia>& rvecMedias = rConfiguration.GetSession().m_vecMedias;
    // The first configured line of the offer's address family with a valid address is taken.
    // Failing that, the first enabled line serves whatever its family, and with none of those the
    // address is empty.
    auto it = std::ranges::find_if(rvecMedias, [&](const CSdpLevelMedia& rMedia) {
        const CSdpFieldConnectionData& rConnection = rMedia.GetConnectionData(0);
        return rConnection.GetAddressType() == rOffer.GetSession().m_origin.GetAddressType() &&
               CSocketAddr(rConnection.m_strAddress.CStr()).IsValidAddress();
    });
    it = it == rvecMedias.end() ? std::ranges::find_if(rvecMedias, IsMediaEnabled) : it;
    return it == rvecMedias.end() ? CString() : it->GetConnectionData(0).m_strAddress;
}

bool IsSameMedia(const CSdpLevelMedia& rA, const CSdpLevelMedia& rB)
{
    // Type and transport both count: an RTP/AVP line does not answer an RTP/SAVP one.
    return rA.m_mediaAnnouncement.GetMediaType() == rB.m_mediaAnnouncement.GetMediaType() &&
           rA.m_mediaAnnouncement.GetTransport() == rB.m_mediaAnnouncement.GetTransport();
}

// Abilities that were not offered do not count: a peer that reads ":0" as "yes" names them, too.
JxResult ValidateAnsweredT38(const CSdpLevelMedia& rAnswered)
{
    const auto Differs = [](const auto& rAttribute, std::string_view ours) {
        // A mode that the answer leaves out is taken as agreed.
        return rAttribute.IsValid() && !IsEqualNoCase(rAttribute.m_strValue, ours);
    };
    if (Differs(rAnswered.m_t38RateMgmnt, szT38_RATE_MANAGEMENT))
    {
        return resFE_SDPTOOLS_T38_RATE_MANAGEMENT;
    }
    return Differs(rAnswered.m_t38ErrorControl, szT38_ERROR_CONTROL) ? resFE_SDPTOOLS_T38_ERROR_CONTROL : resS_OK;
}

// Whatever its direction: many peers answer a hold with what they would offer themselves.
JxResult ValidateAnsweredMedia(const CSdpLevelMedia& rOffered, const CSdpLevelMedia& rAnswered, bool bEnforced,
                               bool bAllowReactivation)
{
    if (!IsSameMedia(rOffered, rAnswered))
    {
        return resFE_SDPTOOLS_MEDIA_MISMATCH;
    }
    // A refusal is a valid answer, so it must pass before the address and the codecs are looked
    // at.
    if (!IsMediaEnabled(rAnswered))
    {
        return resS_OK;
    }
    if (!IsMediaEnabled(rOffered))
    {
        return bAllowReactivation ? resS_OK : resFE_SDPTOOLS_MEDIA_REACTIVATED;
    }
    if (!HasSoundAddress(rAnswered))
    {
        return resFE_SDPTOOLS_CONNECTION_DATA;
    }
    if (GetMediaKind(rOffered) == stT38_IMAGE)
    {
        return ValidateAnsweredT38(rAnswered);
    }
    // One common type is enough, and it may have another number in the answer, since types are
    // compared.
    const auto IsAnswered = [&](EPayloadType eType) { return FindPayloadNumber(rAnswered, eType).has_value(); };
    return !bEnforced || std::ranges::any_of(GetPayloadTypes(rOffered), IsAnswered) ? resS_OK
                                                                                    : resFE_SDPTOOLS_NO_COMMON_CODEC;
}

} // namespace

// The answer begins as the offer, seen from our side.
void CSessionDescription::UpdateAnswerWithNewOffer(const CSessionDescription& rOffer, bool bHoldInactive)
{
    CSdpLevelSession& rSession = GetSession();
    const CSdpLevelSession& rOffered = rOffer.GetSession();

    // MIKEY may be offered for the whole session, and the secure lines look for it there when they
    // have none of their own.
    rSession.CopyAllKeyMgmt(rOffered);
    Medias().clear();
    for (const CSdpLevelMedia& rMedia : rOffer.Medias())
    {
        rSession.AddMedia(rMedia);
        RemoveForeignAttributes(Medias().back());
    }
    CopyGroupAttribute(rOffered);
    UpdateGroups();

    if (rSession.m_eDirection != rOffered.m_eDirection)
    {
        // Hold with m_bHoldInactive silences both ways. The inversion below leaves inactive as it
        // is.
        if (bHoldInactive && (rOffer.IsIPv4PauseAddressPresent() || rOffered.m_eDirection == CSdpParser::eSENDONLY))
        {
            rSession.SetDirection(CSdpParser::eINACTIVE);
            std::ranges::for_each(Medias(), [](CSdpLevelMedia& r) { r.SetDirection(CSdpParser::eINACTIVE); });
        }
        else
        {
            // The zero address without a direction is read as sendonly, which the inversion below
            // turns into recvonly for us.
            const bool bPaused = rOffered.m_eDirection == eNO_DIRECTION &&
                                 rOffered.m_connectionData.m_strAddress == szIPV4_PAUSE_ADDRESS;
            rSession.SetDirection(bPaused ? CSdpParser::eSENDONLY : rOffered.m_eDirection);
        }
    }
    // Must run once, after the directions were copied: a second pass would turn them back to the
    // peer's view.
    InvertDirection(rSession);
    std::ranges::for_each(Medias(), InvertDirection);
}

// Each enabled line must pass two stages: the general conditions in bPossible, then AnswerT38 or
// AnswerAudio. The second stage changes the line and may create keys, so it is not entered for a
// line that is already ruled out.
JxResult CSessionDescription::UpdateAnswerWithConfiguration(CSessionConfiguration& rConfiguration,
                                                            const CSessionDescription& rOffer,
                                                            const SAnswerRules& rstRules,
                                                            ESessionIDAndVersionMaxLength eForm, bool bKeepMediaLevel)
{
    UpdateAnswerWithNewOffer(rOffer, rstRules.m_bHoldInactive);

    bool bExamined = false;
    std::set<SMediaKind> setAccepted; // One line of each kind.
    for (size_t uPlace = 0; uPlace < Medias().size(); ++uPlace)
    {
        CSdpLevelMedia& rMedia = Medias()[uPlace];
        if (!IsMediaEnabled(rMedia))
        {
            continue;
        }

        const CSdpLevelMedia& rOffered = rOffer.Medias()[uPlace];
        const CSdpLevelMedia* const pReference = rConfiguration.FindReference(rOffered);
        const SMediaKind stKind = GetMediaKind(rMedia);
        // The exchange runs for every enabled line, so just the first one is looked at unless
        // several are allowed. With audio at port 0, audio at 4000 and an image at 4002, the audio
        // at 4000 is tried and the image refused, even if that audio fails.
        const bool bLookedAt = !std::exchange(bExamined, true) || rstRules.m_bAllowMultipleActive;
        const bool bPossible = bLookedAt && HasSoundAddress(rOffered) && IsMediaUsable(rMedia, stKind) &&
                               pReference != nullptr && IsMediaEnabled(*pReference) && !setAccepted.contains(stKind);
        if (!bPossible || !(stKind == stT38_IMAGE ? AnswerT38(rMedia, *pReference)
                                                  : AnswerAudio(rMedia, *pReference, rConfiguration, rstRules)))
        {
            // Even a refused line must name a format.
            rMedia.m_mediaAnnouncement.m_vecstrFormats = rOffered.m_mediaAnnouncement.m_vecstrFormats;
            // The line stays in its place at port 0, because the steps below pair it with the
            // offer by index.
            DisableMedia(rMedia);
            continue;
        }

        const ESdpDirection eWanted = rMedia.GetDirection();
        const ESdpDirection eOurs = pReference->GetDirection();
        // Each way needs both sides. A peer that offers sendonly gives recvonly here; if our
        // reference is sendonly, nothing is left and the line becomes inactive.
        rMedia.SetDirection(MakeDirection(Sends(eWanted) && Sends(eOurs), Receives(eWanted) && Receives(eOurs)));
        CSessionConfiguration::CopyTransportAddress(*pReference, rMedia);
        setAccepted.insert(stKind);
        // Alternatives further down are now at port 0, so the loop skips them.
        DisableOtherGroupMembers(rMedia);
    }

    // Not before the loop is done, which reads the peer's keys from the answer itself.
    RemoveUnansweredKeys(rOffer);
    // The groups had to last until here, because DisableOtherGroupMembers finds the alternatives
    // through them.
    if (!rOffer.IsAnatEnabled())
    {
        RemoveGroupingAttributes(false);
    }
    UpdateGroups();
    FactorCommonAttributes(bKeepMediaLevel);
    if (rstRules.m_bZeroAddressHold && rOffer.IsIPv4PauseAddressPresent())
    {
        SetAllIpv4Addr(szIPV4_PAUSE_ADDRESS);
    }
    // An origin that is already valid is kept. A new one takes its address from the configuration,
    // so the zero address of a hold does not get into it.
    if (!GetSession().m_origin.IsValid())
    {
        CreateSessionLevel(eForm, ChooseOriginAddress(rConfiguration, rOffer));
    }
    return m_packet.Validate() ? resS_OK : resFE_SDPTOOLS_INVALID_RESULT;
}

// The lines of a group are alternatives.
void CSessionDescription::DisableOtherGroupMembers(const CSdpLevelMedia& rAccepted)
{
    // A line outside any group has no alternatives, and nothing is disabled.
    const CSdpFieldAttributeGroup* const pGroup = GetSession().FindGroupOfAMid(rAccepted.m_mid.m_strValue);
    for (CSdpLevelMedia& rMedia : Medias())
    {
        if (pGroup != nullptr && &rMedia != &rAccepted && pGroup->IsMember(rMedia.m_mid.m_strValue))
        {
            DisableMedia(rMedia);
        }
    }
}

// The peer's own keys do not go back to it. A MIKEY error message does.
void CSessionDescription::RemoveUnansweredKeys(const CSessionDescription& rOffer)
{
    const auto RemoveEchoes = [](CSdpLevel& rAnswered, const CSdpLevel& rOffered) {
        // Compared by content, not by pointer, since the answer has copies. An attribute that
        // differs from all the offered ones is our own reply and stays.
        rAnswered.RemoveKeyMgmtIf([&](const auto& rpOurs) {
            return std::ranges::any_of(rOffered.m_vecpKeyMgmt, [&](const auto& rp) { return *rp == *rpOurs; });
        });
    };
    RemoveEchoes(GetSession(), rOffer.GetSession());
    for (size_t uPlace = 0; uPlace < Medias().size(); ++uPlace)
    {
        CSdpLevelMedia& rMedia = Medias()[uPlace];
        RemoveEchoes(rMedia, rOffer.Medias()[uPlace]);
        // A refused line shows no a=crypto, neither the peer's nor one made before the refusal.
        if (!IsMediaEnabled(rMedia))
        {
            rMedia.m_vecCryptos.clear();
        }
    }
}

// The steps depend on their order: surplus alternatives are disabled first, then gaps are filled,
// and after that the count and the single lines are judged. The answer keeps these changes even
// when the result is a failure.
JxResult CSessionDescription::ValidateAnswer(CSessionDescription& rAnswer, bool bEnforced, bool bCompleteMissing,
                                             bool bAllowReactivation) const
{
    std::deque<CSdpLevelMedia>& rvecAnswered = rAnswer.Medias();

    // Of two alternatives that were both accepted, the first counts.
    for (size_t uPlace = 1; uPlace < rvecAnswered.size(); ++uPlace)
    {
        const CSdpLevelMedia& rBefore = rvecAnswered[uPlace - 1];
        // Only the media type is compared, so secure and plain audio side by side count as
        // alternatives: with ports 4000 and 4002 the second gets port 0.
        if (IsMediaEnabled(rBefore) &&
            rBefore.m_mediaAnnouncement.GetMediaType() == rvecAnswered[uPlace].m_mediaAnnouncement.GetMediaType())
        {
            DisableMedia(rvecAnswered[uPlace]);
        }
    }
    rAnswer.UpdateGroups();

    for (size_t uPlace = 0; bCompleteMissing && uPlace < Medias().size(); ++uPlace)
    {
        // The offered line is appended, disabled and rotated into its place. If audio and image
        // were offered and the answer has just the image, audio at port 0 goes to place 0 and the
        // image moves to 1. The size must be tested before the index is used.
        if (uPlace == rvecAnswered.size() || !IsSameMedia(Medias()[uPlace], rvecAnswered[uPlace]))
        {
            rAnswer.GetSession().AddMedia(Medias()[uPlace]);
            DisableMedia(rvecAnswered.back());
            std::rotate(rvecAnswered.begin() + uPlace, rvecAnswered.end() - 1, rvecAnswered.end());
        }
    }
    // Too few lines always fail. Surplus ones fail if the model is enforced; otherwise they are
    // not examined, as the loop below follows the offer.
    if (rvecAnswered.size() < Medias().size() || (bEnforced && rvecAnswered.size() > Medias().size()))
    {
        return resFE_SDPTOOLS_MEDIA_COUNT;
    }

    for (size_t uPlace = 0; uPlace < Medias().size(); ++uPlace)
    {
        // The first line that fails decides the result.
        const JxResult res =
            ValidateAnsweredMedia(Medias()[uPlace], rvecAnswered[uPlace], bEnforced, bAllowReactivation);
        if (JxFailed(res))
        {
            return res;
        }
    }
    return resS_OK;
}

} // namespace JxTech
