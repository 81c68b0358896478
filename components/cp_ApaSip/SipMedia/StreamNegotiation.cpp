/*
 * Runs the SDP offer and answer exchange through the session manager and draws the consequences
 * for the media. For our offer the path is GenerateOffer, then InterpretAnswer; for the peer's it
 * is InterpretOffer, CanAnswer as a trial if wanted, then GenerateAnswer. Both end in
 * SettleTransport, which may close one of two open connections, and both compare GetPath() before
 * and after to tell the caller whether the running stream must be changed. The queries further
 * down read what was agreed, and the RTP code builds its connection from them.
 */
#include "Interfaces/ICapsProvision.h"
#include "MediaTransport/IRtpCtrl.h"
#include "SipMedia/CStream.h"

namespace JxTech
{

namespace
{

// CanAnswer and GenerateAnswer both take their rules from here, so the trial judges an offer
// exactly as the real answer will. The codec setting splits into two flags:
// eFIRST_COMMON_LOCAL_PRIORITY sets both, eALL_COMMON_LOCAL_PRIORITY just the local priority,
// eFIRST_COMMON_PEER_PRIORITY just the single codec.
CSessionDescription::SAnswerRules GetAnswerRules(const CStorage& rStorage)
{
    using enum ESdpAnswerCodecNegotiation;

    const ESdpAnswerCodecNegotiation eCodecs = rStorage.GetSdpAnswerCodecNegotiation();
    const bool bHoldInactive =
        rStorage.GetOnHoldAnswerSdpStreamDirection() == EOnHoldAnswerSdpStreamDirection::eINACTIVE;
    return {.m_bHoldInactive = bHoldInactive,
            .m_bZeroAddressHold =
                bHoldInactive && rStorage.GetOnHoldSdpConnectionAddress() == EOnHoldSdpConnectionAddress::eHOLD_ADDRESS,
            .m_bAllowMultipleActive = rStorage.IsAllowMultipleActiveMediaInAnswerEnable(),
            .m_bLocalPriority = eCodecs == eALL_COMMON_LOCAL_PRIORITY || eCodecs == eFIRST_COMMON_LOCAL_PRIORITY,
            .m_bFirstCodecOnly = eCodecs == eFIRST_COMMON_LOCAL_PRIORITY || eCodecs == eFIRST_COMMON_PEER_PRIORITY};
}

bool IsLinkLocal(const CSocketAddr& rAddress)
{
    // The range is fe80::/10, so the upper two bits of the second byte must be 10: febf passes
    // (0xBF & 0xC0 is 0x80), fec0 does not. The family is tested before any byte is indexed.
    const std::span<const uint8_t> bytes = rAddress.GetBytes();
    return rAddress.GetAddressFamily() == CSocketAddr::eINET6 && bytes[0] == 0xFE && (bytes[1] & 0xC0) == 0x80;
}

// A peer can ask for silence by the direction of the stream or by the pause address, and either is
// enough.
bool WantsMedia(const CSessionDescription& rRemote, SMediaKind stKind)
{
    return rRemote.IsReadyToReceive(stKind) && rRemote.GetAddr(stKind) != szIPV4_PAUSE_ADDRESS;
}

} // namespace

// What the next description says of the secure stream.
void CStream::PrepareSrtp(bool bKeepKeys)
{
    // Has to run before the session manager writes a description, as that takes the SSRC and the
    // keys from this helper. No keys are kept when the caller wants new ones or when the secure
    // peer is no longer heard.
    CSrtpNegotiationHelper& rSrtp = Configuration().GetSrtpHelper();
    // Read anew each time: after a rollover the stream may have gone on under another SSRC.
    if (uint32_t uSsrc = 0; IsSrtpOpen() && JX_ASSERT(JxSucceeded(m_pStorage->GetRtpCtrl()->GetRtpSsrc(
                                                RTP_INVALID_CHANNELID, GetConnectionId(eTRANSPORT_SRTP), uSsrc))))
    {
        rSrtp.SetLocalSsrc(uSsrc);
    }
    // Many phones take a key only once in a call, and a fax does not survive a new one, so hold, resume and the way to
    // G.711 go on with the same.
    rSrtp.SetKeysToKeep(bKeepKeys && !HasLostPeer() ? Result().GetSrtpKeys() : std::nullopt);
}

// We offer

JxResult CStream::GenerateOffer(ESdpToolsOfferType eType, CBlob& rblobSdp, bool bKeepKey)
{
    PrepareSrtp(bKeepKey);
    // What is already known of the peer's ANAT support decides. While it is unknown, a first offer
    // uses ANAT if we have more than one media address, say one IPv4 and one IPv6; later offers
    // leave the flag as it is.
    if (eType == eOFFER_FROM_CONFIGURATION && m_eAnatSupport != eANAT_UNKNOWN)
    {
        m_sesMgr.m_bAnatEnabled = m_eAnatSupport == eANAT_SUPPORTED;
    }
    else if (eType == eOFFER_FROM_CONFIGURATION && !Result().IsValid())
    {
        m_sesMgr.m_bAnatEnabled = m_vecMediaAddr.size() > 1;
    }
    return m_sesMgr.GenerateOffer(rblobSdp, eType);
}

JxResult CStream::InterpretAnswer(std::string_view sdp, SChange& rstChange)
{
    // Taken before the session manager replaces the result, or there would be nothing to compare
    // with.
    const auto before = GetPath();
    const uint8_t uEventNumberBefore = GetPeerEventNumber();
    if (const JxResult res =
            m_sesMgr.InterpretAnswer(sdp, rstChange.m_bMedia, m_pStorage->IsAllowMediaReactivationInAnswerEnable());
        JxFailed(res))
    {
        return res;
    }
    // Must precede the second GetPath(), which looks at the codec and address of the voice's
    // transport, and that may change here.
    SettleTransport("InterpretAnswer");
    // The result has our number for events, whatever the peer's is.
    rstChange.m_bMedia |= GetPeerEventNumber() != uEventNumberBefore;
    rstChange.m_bPath = GetPath() != before;
    // An answer without audio or image still counts as a success when it leaves us not to send, as
    // a hold does. Nothing is rolled back here on a failure, unlike in GenerateAnswer.
    return IsAudioNegotiated() || IsImageNegotiated() || IsRemotelyPaused() ? resS_OK
                                                                            : resFE_SDPTOOLS_NO_COMMON_PARAMETER;
}

// The peer offers

JxResult CStream::InterpretOffer(std::string_view sdp, bool& rbChanged, bool& rbImage)
{
    rbImage = false;
    if (const JxResult res = m_sesMgr.InterpretOffer(sdp, rbChanged); JxFailed(res))
    {
        return res;
    }
    ExtendCodecsForOffer();

    const CSessionDescription& rOffer = m_sesMgr.GetPendingOffer();
    const ERtpSecurityMode eMode = Caps().GetRtpSecurityMode(m_uLineId);
    // A line that is neither strictly secure nor strictly plain may take both kinds. With
    // eRTP_SECURE and an offer of plain RTP alone both flags are false, and the offer is refused
    // unless it has an image, which passes in any mode.
    const bool bPlainAudio = eMode != eRTP_SECURE && rOffer.GetFirstEnabled(stRTP_AUDIO) != nullptr;
    const bool bSecureAudio = eMode != eRTP_UNSECURE && rOffer.GetFirstEnabled(stSRTP_AUDIO) != nullptr;
    rbImage = rOffer.GetFirstEnabled(stT38_IMAGE) != nullptr;
    if (rbImage || bPlainAudio || bSecureAudio)
    {
        return resS_OK;
    }

    const bool bSecure = eMode == eRTP_SECURE;
    m_sesMgr.RestoreNegotiationBackup();
    ReportCallEvent(bSecure ? ISipCallObserver::eSECURE_RTP_NOT_SUPPORTED_BY_PEER
                            : ISipCallObserver::eUNSECURE_RTP_NOT_SUPPORTED_BY_PEER);
    return bSecure ? resFE_SIPENGINE_SRTP_REQUIRED : resFE_SIPENGINE_RTP_REQUIRED;
}

// A peer that offers none of the voice codecs may have a fax or a modem in mind.
void CStream::ExtendCodecsForOffer()
{
    for (const ETransportProtocol eTransport : ms_aeAUDIO_TRANSPORTS)
    {
        for (const EPayloadType eOffered : m_sesMgr.GetPendingOffer().GetSupportedAudioCodecs(eTransport))
        {
            // One voice codec in common, over either transport, is enough to leave the
            // configuration untouched.
            if (IsVoicePayload(eOffered) && Configuration().IsEnabledAudioPayload(eTransport, eOffered))
            {
                return;
            }
        }
    }

    const PayloadTypes vecData = ToPayloads(Caps().GetDataCodecs(m_uLineId));
    for (const ETransportProtocol eTransport : ms_aeAUDIO_TRANSPORTS)
    {
        PayloadTypes vecPayloads = Configuration().GetAudioCodecs(eTransport);
        // The data codecs go to the end, so the codecs already configured keep their place before
        // them.
        vecPayloads.insert(vecPayloads.end(), vecData.begin(), vecData.end());
        Configuration().SetSupportedAudioCodecs(eTransport, vecPayloads);
    }
}

bool CStream::CanAnswer() const
{
    // The answer is generated on a copy and thrown away, so the pending offer remains for
    // GenerateAnswer, and no connection is closed by the trial.
    CSessionManager trial = m_sesMgr;
    trial.GetConfiguration().GetSrtpHelper().ResetSrtp(); // Else its MIKEY message could not be read a second time.
    CBlob blobSdp;
    bool bChanged = false;
    const JxResult res = trial.GenerateAnswer(blobSdp, bChanged, GetAnswerRules(*m_pStorage));
    const CNegotiationResult& rResult = trial.GetNegotiationResult();
    const auto HasVoice = [&](ETransportProtocol eTransport) {
        return std::ranges::any_of(rResult.GetSupportedAudioCodecs(eTransport), IsVoicePayload);
    };
    return JxSucceeded(res) &&
           (rResult.GetFirstEnabled(stT38_IMAGE) != nullptr || std::ranges::any_of(ms_aeAUDIO_TRANSPORTS, HasVoice));
}

// Looks at the codecs of all lines together and never touches the session. A true result is
// therefore no promise: the line found later may lack the codec, which CanAnswer then tells.
bool CStream::CanAnyLineAnswer(std::string_view offer) const
{
    const Codecs vecCodecs = Caps().GetCodecsOfAllLines();
    const auto isKnown = [&](EPayloadType ePayload) {
        return IsVoicePayload(ePayload) && std::ranges::count(vecCodecs, FindCodec(ePayload)->m_eAlgorithm) != 0;
    };
    CSessionDescription description;
    description.Parse(offer);
    // Without any codec it is for the line to tell the operator so.
    return vecCodecs.empty() ||
           std::ranges::any_of(description.GetSession().m_vecMedias, [&](const CSdpLevelMedia& rMedia) {
               return IsMediaUsable(rMedia, stT38_IMAGE) ||
                      (IsMediaEnabled(rMedia) && std::ranges::any_of(GetPayloadTypes(rMedia), isKnown));
           });
}

JxResult CStream::GenerateAnswer(CBlob& rblobSdp, SChange& rstChange)
{
    PrepareSrtp(true);
    const auto before = GetPath();
    if (const JxResult res = m_sesMgr.GenerateAnswer(rblobSdp, rstChange.m_bMedia, GetAnswerRules(*m_pStorage));
        JxFailed(res))
    {
        return res;
    }
    // The check comes before SettleTransport because closing a connection cannot be undone by
    // restoring the backup.
    if (!IsAudioNegotiated() && !IsImageNegotiated())
    {
        m_sesMgr.RestoreNegotiationBackup();
        return resFE_SDPTOOLS_NO_COMMON_PARAMETER;
    }
    SettleTransport("GenerateAnswer");
    rstChange.m_bPath = GetPath() != before;
    return resS_OK;
}

// What was agreed

void CStream::SettleTransport(const char* pszOperation)
{
    // Holds at most once in a call, since one of the two is closed below. An answer with T.38
    // alone leaves both open, and the choice waits for the first one with audio.
    if (IsAudioNegotiated() && m_abOpen[eTRANSPORT_RTP] && m_abOpen[eTRANSPORT_SRTP])
    {
        const bool bSecure = IsAudioNegotiated(eTRANSPORT_SRTP);
        // Secure wins if both were agreed. The member is set before the other connection is
        // closed, because CloseRtpConnection publishes figures for the voice's transport, and
        // those of the unused connection would otherwise end up in the call's properties.
        m_eVoiceTransport = bSecure ? eTRANSPORT_SRTP : eTRANSPORT_RTP;
        m_bTransportSettled = true;
        CloseRtpConnection(bSecure ? eTRANSPORT_RTP : eTRANSPORT_SRTP);
        if (!bSecure)
        {
            ReportCallEvent(ISipCallObserver::eRTP_UNSECURE_FALLBACK);
        }
    }

    // Applies also to a line that had the secure connection alone. The configuration changes, not
    // the result just agreed, and clearing the flag keeps this from being repeated after the next
    // exchange.
    if (m_eVoiceTransport == eTRANSPORT_SRTP && m_bT38Configured && !Caps().IsUnsecureT38AllowedWithSrtp())
    {
        Configuration().Enable(stT38_IMAGE, false);
        m_bT38Configured = false;
        SipCallTrace(eTRACE_DEBUG, "- CStream::%s will not accept T.38 because of SRTP.", pszOperation);
    }
}

// The first of the answer; null when there is none.
const SCodec* CStream::FindNegotiatedCodec(ETransportProtocol eTransport, bool bForData) const
{
    // Payloads without an entry in the codec table are passed over, and with bForData also the
    // codecs that carry no data, so the codec found need not be the first payload of the answer.
    for (const EPayloadType ePayload : Result().GetSupportedAudioCodecs(eTransport))
    {
        if (const SCodec* const pstCodec = FindCodec(ePayload);
            pstCodec != nullptr && (!bForData || pstCodec->m_bCarriesData))
        {
            return pstCodec;
        }
    }
    return nullptr;
}

// The any address when the peer has named none that can be used.
CSocketAddr CStream::GetRemoteAddress(SMediaKind stKind) const
{
    CSocketAddr address(Result().GetAddr(stKind).CStr(), Result().GetPort(stKind));
    for (const CSocketAddr& rOurs : m_vecMediaAddr)
    {
        // SDP gives a link-local address without its interface, and the system cannot send to it
        // without a scope. It is borrowed from our own link-local address; if we have several, the
        // last one counts.
        if (IsLinkLocal(address) && IsLinkLocal(rOurs))
        {
            address.SetScopeId(rOurs.GetScopeId());
        }
    }
    return address;
}

// False before the first exchange, so a stream without a result is not taken for held. An address
// that cannot be used counts as a pause, as there is nowhere to send.
bool CStream::IsRemotelyPaused() const
{
    return Result().IsValid() && !(Result().IsReadyToReceive(Audio()) && GetRemoteAddress(Audio()).IsValidAddress());
}

// Asks the peer's own description, not the combined result, in which our hold would look like the
// peer's. One wanted medium is enough: a fax call whose audio is off is not paused.
bool CStream::IsTrulyRemotelyPaused() const
{
    const CSessionDescription& rRemote = m_sesMgr.GetRemoteDescription();
    return rRemote.IsValid() && !(IsAudioNegotiated() && WantsMedia(rRemote, Audio())) &&
           !(IsImageNegotiated() && WantsMedia(rRemote, stT38_IMAGE));
}

bool CStream::IsAnatEnabled() const
{
    return m_sesMgr.m_bAnatEnabled &&
           (Result().IsValid() ? Result().IsAnatEnabled() : m_sesMgr.GetConfiguration().IsAnatEnabled());
}

bool CStream::IsDtmfRelayInfoReqNegotiated() const
{
    return m_uLineId != 0 && Caps().IsDtmfRelayedViaSignalling(m_uLineId) &&
           m_pStorage->DtmfTransmittedViaCustomMethod();
}

bool CStream::IsInfoRequestPayloadSent() const
{
    return m_sesMgr.GetLocalDescription().IsEnabledAudioPayload(m_eVoiceTransport, ePAYLOAD_X_NT_INFOREQ);
}

} // namespace JxTech
