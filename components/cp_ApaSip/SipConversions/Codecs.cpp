/*
 * Relates the codec names of the line's settings, SDP and the RTP engine through one constant
 * table, and picks from an SDP text the format that stands for the call. The FindCodec functions
 * search that table by algorithm or by payload type, and ExtractSdpPreferedCodec uses the latter
 * to recognise clear modes. Its answer can be handed to FindCodec again to reach the algorithm.
 */
#include "SipConversions/Codecs.h"

#include "SdpTools/CSessionDescription.h"

namespace JxTech
{

namespace
{

// The order counts, since a search stops at the first hit: three rows share ePAYLOAD_G723, and a
// search for it answers eALGORITHM_G723. eENCODING_NAME_MAX is what IsClearMode tests.
constexpr SCodec g_astCODECS[] = {{eALGORITHM_PCMU, ePAYLOAD_PCMU, eENCODING_NAME_PCMU, true},
                                  {eALGORITHM_PCMA, ePAYLOAD_PCMA, eENCODING_NAME_PCMA, true},
                                  {eALGORITHM_G723, ePAYLOAD_G723, eENCODING_NAME_G723, false},
                                  {eALGORITHM_G723_63, ePAYLOAD_G723, eENCODING_NAME_G723, false},
                                  {eALGORITHM_G723_53, ePAYLOAD_G723, eENCODING_NAME_G723, false},
                                  {eALGORITHM_G726_40, ePAYLOAD_G726_40, eENCODING_NAME_G726_40, true},
                                  {eALGORITHM_G726_32, ePAYLOAD_G726_32, eENCODING_NAME_G726_32, true},
                                  {eALGORITHM_G726_24, ePAYLOAD_G726_24, eENCODING_NAME_G726_24, false},
                                  {eALGORITHM_G726_16, ePAYLOAD_G726_16, eENCODING_NAME_G726_16, false},
                                  {eALGORITHM_G729, ePAYLOAD_G729, eENCODING_NAME_G729, false},
                                  {eALGORITHM_CLEAR_MODE, ePAYLOAD_CLEARMODE, eENCODING_NAME_MAX, true},
                                  {eALGORITHM_CLEAR_CHANNEL, ePAYLOAD_X_CLEAR_CHANNEL, eENCODING_NAME_MAX, true},
                                  {eALGORITHM_X_CCD, ePAYLOAD_X_CCD, eENCODING_NAME_MAX, true}};

// The member pointer selects the column to search. The result points into the constant table, so
// it stays valid and nobody has to free it.
template <typename TKey>
const SCodec* FindCodecBy(TKey SCodec::*pKey, TKey key)
{
    const SCodec* const pFound = std::ranges::find(g_astCODECS, key, pKey);
    return pFound == std::end(g_astCODECS) ? nullptr : pFound;
}

} // namespace

const SCodec* FindCodec(ECompressionAlgorithm eAlgorithm)
{
    return FindCodecBy(&SCodec::m_eAlgorithm, eAlgorithm);
}

const SCodec* FindCodec(EPayloadType ePayload)
{
    return FindCodecBy(&SCodec::m_ePayload, ePayload);
}

EPayloadType ExtractSdpPreferedCodec(std::string_view sdp, ECodecVsBearerCapsPreferredCodecChoice eChoice)
{
    CSessionDescription description;
    description.Parse(sdp);
    for (const CSdpLevelMedia& rMedia : description.GetSession().m_vecMedias)
    {
        const CSdpFieldMediaAnnouncement& rLine = rMedia.m_mediaAnnouncement;
        const bool bAudio =
            IsMediaEnabled(rMedia) && rLine.GetMediaType() == CSdpParser::eAUDIO &&
            (rLine.GetTransport() == CSdpParser::eRTP_AVP || rLine.GetTransport() == CSdpParser::eRTP_SAVP);
        const PayloadTypes vecTypes = bAudio ? GetPayloadTypes(rMedia) : PayloadTypes();
        if (vecTypes.empty())
        {
            continue;
        }

        // Starting at the second entry relies on the check for an empty list above. FindCodec may
        // answer null for a format without a row, hence the test before IsClearMode.
        const auto itClear = std::find_if(vecTypes.begin() + 1, vecTypes.end(), [](EPayloadType eType) {
            return FindCodec(eType) != nullptr && FindCodec(eType)->IsClearMode();
        });
        const bool bClearFirst = eChoice == ECodecVsBearerCapsPreferredCodecChoice::ePRIORITIZE_CLEAR_CHANNEL;
        // For PCMA followed by CLEARMODE the answer is CLEARMODE if clear channels have priority,
        // otherwise PCMA. Either way the first suitable audio line decides, and later ones are not
        // looked at.
        return bClearFirst && itClear != vecTypes.end() ? *itClear : vecTypes.front();
    }
    return ePAYLOAD_NONE;
}

} // namespace JxTech
