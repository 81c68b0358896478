/*
 * Turns the settings of a line and the properties of the calling party into what the next session
 * description of a call may say. SetupLocalCaps picks the codecs, sets up the session manager,
 * opens the RTP connections and then adds T.38, in an order its steps depend on. The SetupSdpFor
 * methods build on this and switch audio and image on or off for voice, image, hold or clear
 * channel fax. They only write to Configuration(); the text is generated later. Trouble that the
 * operator should know of goes to the call observer as events.
 */
#include "SipMedia/CStream.h"

#include "CallManager/CCallProperties.h"
#include "Interfaces/ICapsProvision.h"
#include "NetLink/CNetLinkManager.h"

namespace JxTech
{

namespace
{

constexpr int nCLEAR_CHANNEL_MU_LAW = 2; // As the call property "ccc" says it.

bool IsG711(ECompressionAlgorithm eCodec)
{
    return eCodec == eALGORITHM_PCMU || eCodec == eALGORITHM_PCMA;
}

} // namespace

// m_bAllowAudioAndImage and the two direction settings are read here, whereas SetupSessionManager
// reads its own settings anew at each setup.
CStream::CStream(CStorage& rStorage, unsigned uCallId)
    : m_pStorage(&rStorage), m_uCallId(uCallId),
      m_sesMgr(rStorage.IsSdpDirectionAttributeEnable(), rStorage.IsSdpAutomaticDirectionAttributeEnable(), this),
      m_bAllowAudioAndImage(rStorage.IsAllowAudioAndImageNegotiationEnable())
{
}

bool CStream::IsMediaNetworkAvailable() const
{
    const CNetLinkManager* const pNetLink = CNetLinkManager::Instance();
    // One media address on an interface whose link is up is enough. Without addresses or without a
    // link manager the result is false.
    return std::ranges::any_of(m_pStorage->GetMediaAddresses(), [=](const CSocketAddr& rAddress) {
        unsigned uIfIndex = 0;
        return pNetLink != nullptr && pNetLink->GetNetworkIfIndex(rAddress, uIfIndex) &&
               pNetLink->IsLinkUp(static_cast<int>(uIfIndex));
    });
}

// What the operator hears of

void CStream::ReportCallEvent(ISipCallObserver::ECallEvent eEvent, const CString& rstrFirst,
                              const CString& rstrSecond) const
{
    // Without an observer the event is dropped.
    if (ISipCallObserver* const pObserver = m_pStorage->GetCallObserver())
    {
        pObserver->EvCallEvent(m_pStorage->GetCallInterfaceId(), m_uCallId, m_uLineId, rstrFirst, rstrSecond, eEvent);
    }
}

void CStream::EvMikeyProtocolError()
{
    ReportCallEvent(ISipCallObserver::eMIKEY_PROTOCOL_ERROR);
}

void CStream::EvSdesProtocolError()
{
    ReportCallEvent(ISipCallObserver::eSDES_PROTOCOL_ERROR);
}

void CStream::EvWrongKeyManagementProtocol()
{
    // The line's own protocol is named first and the other second. Anything but SDES counts as
    // MIKEY.
    const bool bSdes = Caps().GetKeyManagement(m_uLineId) == ICapsProvision::eKEY_MANAGEMENT_SDES;
    ReportCallEvent(ISipCallObserver::eWRONG_KEY_MANAGEMENT_PROTOCOL, bSdes ? "SDES" : "MIKEY",
                    bSdes ? "MIKEY" : "SDES");
}

// What the line can do

bool CStream::SetupLocalCaps(const CCallProperties& rCaller)
{
    int nValue = 0;
    // Without the call property, the first G.711 codec among the line's data codecs decides, or
    // A-law if there is none. With it, 2 means mu-law and any other value A-law.
    m_eClearChannelLaw = !rCaller.GetPropertyInt(uCP_CCC, nValue) ? FindFirstG711DataCodec().value_or(eALGORITHM_PCMA)
                         : nValue == nCLEAR_CHANNEL_MU_LAW        ? eALGORITHM_PCMU
                                                                  : eALGORITHM_PCMA;

    Codecs vecCodecs = Caps().GetVoiceCodecs(m_uLineId);
    if (rCaller.GetPropertyInt(uCP_ITC, nValue))
    {
        // Set only when the property is present; otherwise the value of an earlier setup stays.
        m_bDigitalData = nValue == CCallProperties::eITC_UNRESTRICTED;
        ApplyCodecVsBearerCapsMapping(nValue, vecCodecs);
    }
    // Digital data may go on without a voice codec, since SetupDigitalDataCaps takes its codecs
    // from the data list.
    if (vecCodecs.empty() && !m_bDigitalData)
    {
        // With T.38 enabled no failure is reported, because SetupFullOffer then still tries an
        // image offer.
        if (!Caps().IsT38Enabled(m_uLineId))
        {
            SipCallTrace(eTRACE_ERROR, "- Current configuration does not support any voice streams.");
            ReportCallEvent(ISipCallObserver::eCALL_FAIL_NO_CODEC);
        }
        return false;
    }

    SetupSessionManager();
    const PayloadTypes vecPayloads = m_bDigitalData ? SetupDigitalDataCaps() : SetupVoiceCaps(vecCodecs);
    // The tests run from left to right, so no connection is opened for a call that has no payload
    // or no address.
    if (vecPayloads.empty() || !SetupSdpAddresses() || !OpenRtpConnections())
    {
        return false;
    }
    // Each transport with an open connection gets the same codecs. When both RTP and SRTP are open
    // both are enabled, and the peer's answer may leave both in place.
    for (const ETransportProtocol eTransport : ms_aeAUDIO_TRANSPORTS)
    {
        if (m_abOpen[eTransport])
        {
            Configuration().SetSupportedAudioCodecs(eTransport, vecPayloads);
            Configuration().Enable(AudioOver(eTransport), true);
            Configuration().SetReadyToReceive(AudioOver(eTransport), true, false);
            Configuration().SetReadyToSend(AudioOver(eTransport), true);
        }
    }
    // Must follow SetupSessionManager, which takes eIDLE to mean that no description has been set
    // up yet. A state beyond eIDLE is kept, so a new setup does not disturb running sound.
    SetRtpState(m_eRtpState == eIDLE ? eINACTIVE : m_eRtpState);
    // Must follow OpenRtpConnections, because T.38 may be ruled out by an open SRTP connection.
    SetupT38Caps();
    return true;
}

void CStream::SetupSessionManager()
{
    m_sesMgr.m_bAllowLessMedia = m_pStorage->IsAllowLessMediaInResponse();
    m_sesMgr.m_bOfferAnswerModelEnforced = m_pStorage->IsOfferAnswerModelEnforced();
    m_sesMgr.m_bItuT38ParametersFormat = m_pStorage->IsSdpItuT38ParametersFormatUsed();
    m_sesMgr.m_bDirectionAtMediaAndSessionLevel =
        m_pStorage->GetSdpDirectionAttributeLevel() == ESdpDirectionAttributeLevel::eMEDIA_AND_SESSION_LEVEL;
    // The version of a description that has been sent must still fit.
    if (m_eRtpState == eIDLE)
    {
        // Chosen at the first setup only, before SetupLocalCaps takes the state out of eIDLE.
        const bool bShort =
            m_pStorage->GetSdpOriginLineSessionIDAndVersionMaxLength() == ESdpOriginLineMaxLength::eMAX_32_BITS;
        m_sesMgr.m_eOriginForm = bShort ? CSessionDescription::eID_MAX_32_BITS : CSessionDescription::eID_MAX_64_BITS;
    }

    if (IsTransportOffered(eTRANSPORT_SRTP))
    {
        // Any setting but null encryption selects AES-CM, and any key management but SDES selects
        // MIKEY.
        const bool bEncrypt = Caps().GetRtpEncryption(m_uLineId) != ICapsProvision::eENCRYPTION_NULL;
        const bool bSdes = Caps().GetKeyManagement(m_uLineId) == ICapsProvision::eKEY_MANAGEMENT_SDES;
        Configuration().GetSrtpHelper().SetSrtpCapabilities(bEncrypt ? eENCRYPTION_AES_CM : eENCRYPTION_NULL,
                                                            bSdes ? eKEY_MGMT_SDES : eKEY_MGMT_MIKEY);
        // SRTP becomes the voice transport even when plain RTP is offered as well.
        m_eVoiceTransport = eTRANSPORT_SRTP;
    }
}

bool CStream::IsTransportOffered(ETransportProtocol eTransport) const
{
    // Once the transport is settled, the line's security mode no longer counts and the other
    // transport is not offered.
    if (m_bTransportSettled)
    {
        return eTransport == m_eVoiceTransport;
    }
    // A transport is offered unless the mode demands the other one. With eRTP_SECURE, SRTP passes
    // and RTP does not; a mode that is neither secure nor unsecure lets both pass.
    return Caps().GetRtpSecurityMode(m_uLineId) != (eTransport == eTRANSPORT_SRTP ? eRTP_UNSECURE : eRTP_SECURE);
}

std::optional<ECompressionAlgorithm> CStream::FindFirstG711DataCodec() const
{
    const Codecs vecCodecs = Caps().GetDataCodecs(m_uLineId);
    const auto it = std::ranges::find_if(vecCodecs, IsG711);
    return it == vecCodecs.end() ? std::nullopt : std::optional(*it);
}

void CStream::ApplyCodecVsBearerCapsMapping(int nCapability, Codecs& rvecCodecs) const
{
    using CItem = ICapsProvision::CCodecVsBearerCapsMappingItem;

    const std::vector<CItem> vecItems = Caps().GetCodecVsBearerCapsMapping();
    // The first item for this capability wins; without one the codecs stay as they are.
    const auto itItem = std::ranges::find(vecItems, nCapability, &CItem::m_uInformationTransferCap);
    if (itItem == vecItems.end())
    {
        return;
    }

    const bool bSelect = itItem->m_eMappingType == CItem::eSELECT;
    const auto itCodec = std::ranges::find(rvecCodecs, itItem->m_eCodec);
    if (itCodec != rvecCodecs.end())
    {
        // Moves the codec to the front and keeps the order of the others: A, B, C with C mapped
        // becomes C, A, B. For eSELECT the list is then cut to C alone.
        std::rotate(rvecCodecs.begin(), itCodec, itCodec + 1);
        rvecCodecs.resize(bSelect ? 1 : rvecCodecs.size());

        CString strCapability;
        CCallProperties::Convert(uCP_ITC, nCapability, strCapability);
        SipGatewayTrace(*m_pStorage, eTRACE_DEBUG, "Received ITC matches(%s). %s %s", strCapability.CStr(),
                        bSelect ? "Selecting codec" : "Setting preferred codec to",
                        CRtpLocalConnectionDescriptor::ConvertAlgo(itItem->m_eCodec));
    }
    else if (bSelect)
    {
        // A codec that must be selected but is not enabled leaves nothing to offer, and the empty
        // list makes a voice setup fail. A codec that is merely preferred leaves the list
        // unchanged when it is missing.
        rvecCodecs.clear();
        SipCallTrace(eTRACE_ERROR, "- Codec selected in codec vs bearer capabilities mapping is disabled.");
        ReportCallEvent(ISipCallObserver::eCALL_FAIL_MISSING_CODEC);
    }
}

// Those without a fixed number get the line's.
PayloadTypes CStream::ToPayloads(const Codecs& rvecCodecs)
{
    PayloadTypes vecPayloads;
    for (const ECompressionAlgorithm eCodec : rvecCodecs)
    {
        // A codec that FindCodec does not know is left out, so the result can be shorter than the
        // list or empty. The order of the rest is kept.
        if (const SCodec* const pstCodec = FindCodec(eCodec))
        {
            vecPayloads.push_back(pstCodec->m_ePayload);
            if (pstCodec->HasDynamicPayload())
            {
                Configuration().GetCodecRules().SetStaticPayloadTypeNumber(
                    pstCodec->m_ePayload, Caps().GetDynamicPayloadType(m_uLineId, eCodec));
            }
        }
    }
    return vecPayloads;
}

PayloadTypes CStream::SetupVoiceCaps(const Codecs& rvecCodecs)
{
    CCodecRules& rRules = Configuration().GetCodecRules();
    rRules.m_bG729AnnexB = Caps().IsG729VadEnabled(m_uLineId);
    rRules.m_bFlashViaRtp = m_pStorage->IsHookFlashRelayedViaRtp(m_uLineId);
    rRules.m_bAdvertiseDtmfs = Caps().IsRtpEventRelayAllowed(m_uLineId);
    // A hook flash relayed over RTP brings the DTMFs along, provided that RTP events may be
    // advertised on the line.
    rRules.m_bDtmfsViaRtp =
        Caps().IsDtmfRelayedViaRtp(m_uLineId) || (rRules.m_bFlashViaRtp && rRules.m_bAdvertiseDtmfs);

    // The voice codecs come first; the payloads for events, comfort noise and signalling are added
    // behind them.
    PayloadTypes vecPayloads = ToPayloads(rvecCodecs);
    // A flash over RTP needs telephone events in any case. DTMFs alone need them only while the
    // relay by INFO request has not been negotiated.
    if (rRules.m_bFlashViaRtp || (rRules.m_bDtmfsViaRtp && !IsDtmfRelayInfoReqNegotiated()))
    {
        rRules.SetStaticPayloadTypeNumber(ePAYLOAD_TELEPHONE_EVENT, Caps().GetDtmfPayloadType(m_uLineId));
        vecPayloads.push_back(ePAYLOAD_TELEPHONE_EVENT);
    }
    if (Caps().IsGenericVadOffered(m_uLineId))
    {
        vecPayloads.push_back(ePAYLOAD_CN);
    }
    if (Caps().IsDtmfRelayedViaSignalling(m_uLineId) && m_pStorage->DtmfTransmittedViaDraftChoudhuri())
    {
        vecPayloads.push_back(ePAYLOAD_X_NT_INFOREQ);
    }
    return vecPayloads;
}

// Only what leaves every bit as it is.
PayloadTypes CStream::SetupDigitalDataCaps()
{
    Codecs vecCodecs = Caps().GetDataCodecs(m_uLineId);
    // Applied before the filter below, so a selected codec that would alter the bits is removed as
    // well, and the empty result makes SetupLocalCaps fail.
    ApplyCodecVsBearerCapsMapping(CCallProperties::eITC_UNRESTRICTED, vecCodecs);
    // Keeps clear mode codecs and the G.711 law of this call. With A-law chosen, a list of mu-law,
    // A-law and clear mode becomes A-law and clear mode: the other law would mean a conversion.
    std::erase_if(vecCodecs, [this](ECompressionAlgorithm eCodec) {
        return eCodec != m_eClearChannelLaw && (FindCodec(eCodec) == nullptr || !FindCodec(eCodec)->IsClearMode());
    });

    if (vecCodecs.empty())
    {
        SipCallTrace(eTRACE_ERROR, "- Failed to setup RTP stream for digital fax.");
    }
    else
    {
        SipCallTrace(eTRACE_DEBUG, "- Setup RTP stream for digital data.");
    }
    return ToPayloads(vecCodecs);
}

void CStream::SetupT38Caps()
{
    // A digital call carries the fax as data in its RTP stream, so image is not set up for it.
    if (m_bDigitalData || !Caps().IsT38Enabled(m_uLineId))
    {
        return;
    }
    if (IsSrtpOpen() && !Caps().IsUnsecureT38AllowedWithSrtp())
    {
        SipCallTrace(eTRACE_INFO, "- T.38 disabled with SRTP.");
        return;
    }

    // The port is set only the first time. Later setups find another state and leave the port and
    // a running fax as they are.
    if (m_eT38State == eT38_NONE)
    {
        Configuration().SetPort(stT38_IMAGE, Caps().GetT38Port(m_uChannelId));
        m_eT38State = eT38_CLOSED;
    }
    m_bT38Configured = true;
    Configuration().Enable(stT38_IMAGE, true);
    Configuration().SetReadyToReceive(stT38_IMAGE, true, false);
    Configuration().SetReadyToSend(stT38_IMAGE, true);
}

// What the next description is to say

bool CStream::SetupSdpAddresses()
{
    m_vecMediaAddr = m_pStorage->GetMediaAddresses();
    if (m_vecMediaAddr.empty())
    {
        return false;
    }
    // All three kinds get the same addresses, whether or not they are enabled, so that one
    // switched on later already has them.
    for (const SMediaKind stKind : {stRTP_AUDIO, stSRTP_AUDIO, stT38_IMAGE})
    {
        Configuration().SetAddr(stKind, m_vecMediaAddr);
    }
    return true;
}

bool CStream::SetupSdpForAudioCall(const CCallProperties& rCaller)
{
    if (!SetupLocalCaps(rCaller))
    {
        return false;
    }
    // Overrides SetupT38Caps, which has just enabled image: beside audio it is listed only if the
    // two are allowed together.
    Configuration().Enable(stT38_IMAGE, MayUseT38() && m_bAllowAudioAndImage);
    return true;
}

bool CStream::SetupSdpForImageCall()
{
    if (!MayUseT38() || !SetupSdpAddresses())
    {
        return false;
    }
    Configuration().Enable(stT38_IMAGE, true);
    // Audio is switched off in the description only; its connections are not closed here.
    Configuration().Enable(Audio(), false);
    return true;
}

bool CStream::SetupSdpForHold(bool bHold)
{
    // Opens nothing itself, so a hold or resume needs a connection from an earlier setup.
    if (!HasConnection() || !SetupSdpAddresses())
    {
        return false;
    }
    const bool bZeroAddress = m_pStorage->GetOnHoldSdpConnectionAddress() == EOnHoldSdpConnectionAddress::eHOLD_ADDRESS;
    const bool bSendOnHold = m_pStorage->GetOnHoldSdpStreamDirection() != EOnHoldSdpStreamDirection::eINACTIVE;
    Configuration().SetReadyToReceive(Audio(), !bHold, bZeroAddress);
    // On hold we stop receiving, and the configured direction decides whether we still send: with
    // eINACTIVE neither way is ready, otherwise sending alone. A resume makes both ways ready
    // whatever the setting.
    Configuration().SetReadyToSend(Audio(), !bHold || bSendOnHold);
    // Image is left out of a resume as well as of a hold.
    Configuration().Enable(stT38_IMAGE, false);
    return true;
}

bool CStream::SetupSdpForClearChannelFax()
{
    const PayloadTypes vecPayloads = ToPayloads(Caps().GetDataCodecs(m_uLineId));
    // Like a hold, this relies on connections that an earlier audio setup has opened.
    if (vecPayloads.empty() || !HasConnection() || !SetupSdpAddresses())
    {
        SipCallTrace(eTRACE_ERROR, "- Failed to setup RTP stream for clear channel fax.");
        return false;
    }
    // Puts the data codecs in place for the current voice transport. They stay there until an
    // audio setup runs again, which is why a hold after such a fax calls SetupAudioOffer first.
    Configuration().SetSupportedAudioCodecs(m_eVoiceTransport, vecPayloads);
    Configuration().Enable(Audio(), true);
    Configuration().Enable(stT38_IMAGE, false);
    return true;
}

void CStream::UpdateStreamSupport()
{
    // The result is not needed, because the loop looks at each connection: a transport that could
    // not be opened is disabled.
    OpenRtpConnections();
    for (const ETransportProtocol eTransport : ms_aeAUDIO_TRANSPORTS)
    {
        Configuration().Enable(AudioOver(eTransport), m_abOpen[eTransport]);
    }
    // Depends on MayUseT38 alone, without the test of m_bAllowAudioAndImage that
    // SetupSdpForAudioCall makes.
    Configuration().Enable(stT38_IMAGE, MayUseT38());
}

} // namespace JxTech
