/*
 * Holds our own side of a session as a fixed set of media lines, created once by the constructor
 * and from then on switched on and off through their ports. The wanted state and port of each kind
 * live in m_mapKinds, and ApplyPort derives the port of each line from them and from whether the
 * line has an address. Enable, SetPort and SetAddr can therefore come in any order, since each
 * ends in ApplyPort. SetGrouping looks at the enabled lines, so it belongs after them.
 */
#include "SdpTools/CSessionConfiguration.h"

namespace JxTech
{

namespace
{

constexpr int nT38_MAX_BIT_RATE = 14400;

// What sets one kind of line apart. The order of the table is the order of the lines in the
// session and of the groups in SetGrouping.
struct SLine
{
    SMediaKind m_stKind;
    CSdpParser::EMediaType m_eMediaType;
    CSdpParser::ETransportProto m_eTransport;
    const char* m_pszMidPrefix;
};
constexpr SLine g_astLINES[] = {{stSRTP_AUDIO, CSdpParser::eAUDIO, CSdpParser::eRTP_SAVP, "SRTP_"},
                                {stRTP_AUDIO, CSdpParser::eAUDIO, CSdpParser::eRTP_AVP, "RTP_"},
                                {stT38_IMAGE, CSdpParser::eIMAGE, CSdpParser::eUDPTL, "T38_"}};

CSdpLevelMedia MakeLine(const SLine& rstLine)
{
    CSdpLevelMedia media;
    media.m_mediaAnnouncement.SetMediaType(rstLine.m_eMediaType);
    media.m_mediaAnnouncement.SetTransport(rstLine.m_eTransport);
    DisableMedia(media);
    // The parameters of a T.38 line are fixed and written here once; audio lines get their codecs
    // later from SetSupportedAudioCodecs.
    if (rstLine.m_stKind == stT38_IMAGE)
    {
        media.m_mediaAnnouncement.m_vecstrFormats = {"t38"};
        media.m_t38Version.m_nValue = 0;
        media.m_maxBitRate.m_nValue = nT38_MAX_BIT_RATE;
        media.m_t38RateMgmnt.m_strValue = szT38_RATE_MANAGEMENT;
        media.m_t38ErrorControl.m_strValue = szT38_ERROR_CONTROL;
    }
    return media;
}

void SetAddress(CSdpAddressHolder& rHolder, const CString& rstrAddress)
{
    rHolder.SetNetworkType(CSdpParser::eIN);
    rHolder.SetAddressType(GetAddressTypeOf(rstrAddress));
    rHolder.m_strAddress = rstrAddress;
}

} // namespace

CSessionConfiguration::CSessionConfiguration(ISdpObserver* pObserver) : m_srtpHelper(pObserver)
{
    // Lines of one kind lie next to each other, one for each address that SetAddr can take.
    for (const SLine& rstLine : g_astLINES)
    {
        for (size_t u = 0; u < uNB_MEDIA_PER_GROUP; ++u)
        {
            GetSession().AddMedia(MakeLine(rstLine));
        }
    }
}

template <typename TEdit>
void CSessionConfiguration::ForEachLine(SMediaKind stKind, TEdit edit)
{
    for (CSdpLevelMedia& rMedia : Medias())
    {
        if (GetMediaKind(rMedia) == stKind)
        {
            edit(rMedia);
        }
    }
}

void CSessionConfiguration::Enable(SMediaKind stKind, bool bEnable, bool bClearPort)
{
    // A failed SRTP setup turns the request into a disable, so the line is not offered without
    // keys.
    if (bEnable && stKind == stSRTP_AUDIO && JxFailed(m_srtpHelper.InitializeSrtp()))
    {
        SdpToolsTrace(eTRACE_WARNING, "Failed to initialize SRTP stream. SRTP will be disabled");
        bEnable = false;
    }

    SKind& rstKind = m_mapKinds[stKind];
    // The exchange stores the new state and returns the old one, so the port is cleared only on
    // the step from enabled to disabled. A port set while the kind was off survives another
    // disable and is used at the next enable.
    if (std::exchange(rstKind.m_bEnabled, bEnable) && !bEnable && bClearPort)
    {
        rstKind.m_uPort = 0;
    }
    ApplyPort(stKind);
}

void CSessionConfiguration::SetPort(SMediaKind stKind, uint16_t uPort)
{
    // Remembered even while the kind is disabled; the lines then still show 0.
    m_mapKinds[stKind].m_uPort = uPort;
    ApplyPort(stKind);
}

void CSessionConfiguration::ApplyPort(SMediaKind stKind)
{
    const SKind& rstKind = m_mapKinds[stKind];
    ForEachLine(stKind, [&](CSdpLevelMedia& rMedia) {
        // Port 0 marks a line as unused in SDP. A kind with two lines but one address thus offers
        // only the first, and all its lines with an address share one port.
        rMedia.m_mediaAnnouncement.m_nPort =
            rstKind.m_bEnabled && !rMedia.m_vecConnectionData.empty() ? rstKind.m_uPort : 0;
    });
}

void CSessionConfiguration::SetAddr(SMediaKind stKind, std::span<const CSocketAddr> addresses)
{
    JX_ASSERT(!addresses.empty() && addresses.size() <= uNB_MEDIA_PER_GROUP);

    bool bOriginSet = false;
    ForEachLine(stKind, [&](CSdpLevelMedia& rMedia) {
        // Lines are served in order, one address each. Clearing first means that a line for which
        // no address is left loses its old one and is switched off by ApplyPort.
        rMedia.m_vecConnectionData.clear();
        if (addresses.empty())
        {
            return;
        }
        const CString strAddress = addresses.front().GetAddress(false);
        addresses = addresses.subspan(1);

        SetAddress(rMedia.GetExplicitConnectionData(0), strAddress);
        rMedia.GetExplicitConnectionData(0).Validate();
        // The pause address goes into the line only. As origin or restore address it would make
        // the hold permanent.
        if (strAddress == szIPV4_PAUSE_ADDRESS)
        {
            return;
        }
        // Kept for SetReadyToReceive, which writes it back after a hold. With several IPv4
        // addresses the last one stays.
        if (GetAddressTypeOf(strAddress) == CSdpParser::eIP4)
        {
            m_strHoldRestoreAddress = strAddress;
        }
        // The first real address becomes the session origin; later ones leave it alone.
        if (!std::exchange(bOriginSet, true))
        {
            SetAddress(GetSession().m_origin, strAddress);
        }
    });
    ApplyPort(stKind);
}

// A line without a direction is taken to do the opposite of what is being set.
void CSessionConfiguration::SetReadyToSend(SMediaKind stKind, bool bReady)
{
    ForEachLine(stKind, [=](CSdpLevelMedia& rMedia) {
        const ESdpDirection eNow = rMedia.GetDirection();
        // With no direction yet, becoming ready to send gives sendonly. A following
        // SetReadyToReceive(true) finds that it sends and makes it sendrecv.
        rMedia.SetDirection(MakeDirection(bReady, eNow == eNO_DIRECTION ? !bReady : Receives(eNow)));
    });
}

void CSessionConfiguration::SetReadyToReceive(SMediaKind stKind, bool bReady, bool bUseZeroAddress)
{
    ForEachLine(stKind, [=](CSdpLevelMedia& rMedia) {
        const ESdpDirection eNow = rMedia.GetDirection();
        rMedia.SetDirection(MakeDirection(eNow == eNO_DIRECTION ? !bReady : Sends(eNow), bReady));
    });
    // The address is swapped for the pause address only when both conditions hold. Otherwise the
    // one kept by SetAddr is written again, which also ends an earlier hold.
    SetAllIpv4Addr(!bReady && bUseZeroAddress ? CString(szIPV4_PAUSE_ADDRESS) : m_strHoldRestoreAddress);
}

void CSessionConfiguration::SetGrouping(bool bEnable)
{
    // Old groups go first, so that repeated calls do not pile them up.
    RemoveGroupingAttributes(true);
    if (!bEnable)
    {
        return;
    }

    for (const SLine& rstLine : g_astLINES)
    {
        CSdpFieldAttributeGroup& rGroup = GetSession().m_vecGroups.emplace_back();
        rGroup.m_strSemantics = CSdpParser::ms_apszGroupingMethodMap[CSdpParser::eANAT];
        ForEachLine(rstLine.m_stKind, [&](CSdpLevelMedia& rMedia) {
            if (IsMediaEnabled(rMedia))
            {
                const bool bIpv6 = rMedia.GetConnectionData(0).GetAddressType() == CSdpParser::eIP6;
                // Gives names such as SRTP_IPv4. They tell lines apart as long as a kind has one
                // line per address family.
                rMedia.m_mid.m_strValue = CString(rstLine.m_pszMidPrefix) + (bIpv6 ? "IPv6" : "IPv4");
                rMedia.m_mid.Validate();
                rGroup.m_vecstrMids.push_back(rMedia.m_mid.m_strValue);
            }
        });
    }
    UpdateGroups();
}

void CSessionConfiguration::SetSupportedAudioCodecs(ETransportProtocol eTransport, const PayloadTypes& rvecTypes)
{
    // The result is ignored on purpose of the call: a line that had none of the codecs reports an
    // error, yet has been filled with them.
    ForEachLine(AudioOver(eTransport),
                [&](CSdpLevelMedia& rMedia) { m_codecRules.SetAudioCodecs(rMedia, rvecTypes, true); });
}

PayloadTypes CSessionConfiguration::GetAudioCodecs(ETransportProtocol eTransport) const
{
    // The first line speaks for all of its transport, as SetSupportedAudioCodecs gives them the
    // same list. It need not be enabled.
    const auto it = std::ranges::find(Medias(), AudioOver(eTransport), GetMediaKind);
    return it == Medias().end() ? PayloadTypes() : GetPayloadTypes(*it);
}

unsigned CSessionConfiguration::GetNbSecureStreamEnabled() const
{
    // Counts lines, not kinds: SRTP enabled over two addresses counts as two.
    return static_cast<unsigned>(std::ranges::count_if(Medias(), [](const CSdpLevelMedia& rMedia) {
        return IsMediaEnabled(rMedia) && GetMediaKind(rMedia) == stSRTP_AUDIO;
    }));
}

const CSdpLevelMedia* CSessionConfiguration::FindReference(const CSdpLevelMedia& rMedia) const
{
    // Kind and address family must both match, so an IPv6 line is not given an IPv4 address. The
    // first match wins, and the pointer refers into this session.
    const auto it = std::ranges::find_if(Medias(), [&](const CSdpLevelMedia& rOurs) {
        return GetMediaKind(rOurs) == GetMediaKind(rMedia) &&
               rOurs.GetConnectionData(0).GetAddressType() == rMedia.GetConnectionData(0).GetAddressType();
    });
    return it == Medias().end() ? nullptr : &*it;
}

void CSessionConfiguration::CopyTransportAddress(const CSdpLevelMedia& rReference, CSdpLevelMedia& rMedia)
{
    rMedia.m_mediaAnnouncement.m_nPort = rReference.m_mediaAnnouncement.m_nPort;
    rMedia.m_vecConnectionData = rReference.m_vecConnectionData;
    rMedia.m_ptime = rReference.m_ptime;
    // An a=rtcp names a port that belonged to the old address, so it cannot stay once the address
    // is replaced.
    rMedia.m_rtcp.Reset();
}

} // namespace JxTech
