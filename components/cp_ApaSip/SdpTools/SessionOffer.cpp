/*
 * Turns an SDP description into the next offer to send. Lines that the peer already knows keep
 * their places: they are refreshed from the matching configured line or disabled, and the places
 * of disabled lines go into a list of free places. Kinds of media that then have no enabled line
 * are added, on a free place first. Groups and directions follow once the lines are final, and the
 * result is validated, with a reset description on failure.
 */
#include "SdpTools/CSessionConfiguration.h"

namespace JxTech
{

namespace
{

void UpdateT38Offer(CSdpLevelMedia& rMedia, const CSdpLevelMedia& rReference)
{
    rMedia.m_t38Version = rReference.m_t38Version;
    rMedia.m_maxBitRate = rReference.m_maxBitRate;
    rMedia.m_fillBitRemoval = rReference.m_fillBitRemoval;
    rMedia.m_transcodingMmr = rReference.m_transcodingMmr;
    rMedia.m_transcodingJbig = rReference.m_transcodingJbig;
}

// Brings a line that the peer knows up to date, or disables it.
void UpdateOfferedMedia(CSdpLevelMedia& rMedia, CSessionConfiguration& rConfiguration)
{
    const SMediaKind stKind = GetMediaKind(rMedia);
    const CSdpLevelMedia* const pReference = rConfiguration.FindReference(rMedia);
    // The order of the tests matters: the null check guards the next one, and CreateSrtpOffer()
    // writes key material into the line, so it runs just for secure audio whose configured line is
    // enabled.
    if (pReference == nullptr || !IsMediaEnabled(*pReference) ||
        (stKind == stSRTP_AUDIO && JxFailed(rConfiguration.GetSrtpHelper().CreateSrtpOffer(rMedia))))
    {
        DisableMedia(rMedia);
        return;
    }

    if (stKind == stT38_IMAGE)
    {
        UpdateT38Offer(rMedia, *pReference);
    }
    else
    {
        rConfiguration.GetCodecRules().SetAudioCodecs(rMedia, GetPayloadTypes(*pReference), true);
    }
    CSessionConfiguration::CopyTransportAddress(*pReference, rMedia);
    rMedia.SetDirection(pReference->GetExplicitDirection());
}

} // namespace

JxResult CSessionDescription::UpdateOfferWithConfiguration(CSessionConfiguration& rConfiguration,
                                                           ESessionIDAndVersionMaxLength eForm, bool bKeepMediaLevel,
                                                           bool bSendDirection)
{
    FreePlaces vecuFree;
    for (size_t uPlace = 0; uPlace < Medias().size(); ++uPlace)
    {
        CSdpLevelMedia& rMedia = Medias()[uPlace];
        if (IsMediaEnabled(rMedia))
        {
            UpdateOfferedMedia(rMedia, rConfiguration);
        }
        // Tested again and not as an else, because UpdateOfferedMedia() may have just disabled the
        // line.
        if (!IsMediaEnabled(rMedia))
        {
            vecuFree.push_back(uPlace);
        }
    }
    // Done before lines are added, since a new SRTP line may put its MIKEY attribute at session
    // level.
    if (GetFirstEnabled(stSRTP_AUDIO) == nullptr)
    {
        CSrtpNegotiationHelper::RemoveSrtpAttributes(GetSession());
    }
    for (const SMediaKind stKind : {stRTP_AUDIO, stSRTP_AUDIO, stT38_IMAGE})
    {
        if (GetFirstEnabled(stKind) == nullptr)
        {
            AddMediaToOffer(rConfiguration, stKind, vecuFree);
        }
    }

    if (rConfiguration.IsAnatEnabled())
    {
        CopyGroupAttribute(rConfiguration.GetSession());
    }
    else
    {
        RemoveGroupingAttributes(false);
    }
    UpdateGroups();

    GetSession().SetDirection(eNO_DIRECTION);
    FactorCommonAttributes(bKeepMediaLevel);
    GetSession().SetSendDirection(bSendDirection);

    if (!GetSession().m_origin.IsValid())
    {
        CreateSessionLevel(eForm, rConfiguration.GetSession().m_origin.m_strAddress);
    }

    if (!m_packet.Validate() || Medias().empty())
    {
        Reset();
        return resFE_SDPTOOLS_INVALID_RESULT;
    }
    return resS_OK;
}

// A description never gets shorter, so the places of disabled lines are used again (RFC 3264, 8.1).
void CSessionDescription::AddMediaToOffer(CSessionConfiguration& rConfiguration, SMediaKind stKind,
                                          FreePlaces& rvecuFree)
{
    for (const CSdpLevelMedia& rConfigured : rConfiguration.GetSession().m_vecMedias)
    {
        if (GetMediaKind(rConfigured) != stKind || !IsMediaEnabled(rConfigured))
        {
            continue;
        }

        CSdpLevelMedia* pMedia = nullptr;
        if (rvecuFree.empty())
        {
            GetSession().AddMedia(rConfigured);
            pMedia = &Medias().back();
        }
        else
        {
            // A place that held the same kind is preferred, else the first free one is taken. With
            // places 0 and 2 free and an image line at 2, a T.38 line goes to 2 and place 0 stays
            // free.
            auto it = std::ranges::find_if(rvecuFree, [&](size_t u) { return GetMediaKind(Medias()[u]) == stKind; });
            it = it == rvecuFree.end() ? rvecuFree.begin() : it;
            pMedia = &(Medias()[*it] = rConfigured);
            rvecuFree.erase(it);
        }

        if (stKind == stSRTP_AUDIO && JxFailed(rConfiguration.GetSrtpHelper().CreateSrtpOffer(*pMedia)))
        {
            DisableMedia(*pMedia);
        }
        // With ANAT the loop goes on, so that several configured lines of one kind, such as one
        // for each address family, are offered together.
        if (!rConfiguration.IsAnatEnabled())
        {
            return;
        }
    }
}

} // namespace JxTech
