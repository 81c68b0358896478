// Faxes and modems: noticing them, and the relay over T.38.

#include "EndPoints/CEndPoint.h"
#include "EndPoints/VoiceParts.h"
#include "Kernel/CTimer.h"
#include "MediaTransport/MediaClock.h"

namespace JxTech
{

namespace
{

using enum CCallDiscriminator::EDisEventToAnalyse;
using enum CCallDiscriminator::EDisEventDetectionDirection;

// The peer's last packets of a fax must not start another.
constexpr uint64_t uT38_DEAF_AFTER_FAX_MS = 2000;

constexpr uint8_t auIFP_NO_SIGNAL[] = {0x00};
constexpr uint8_t auIFP_CNG[] = {0x02};

constexpr struct
{
    uint16_t m_uCode;
    CCallDiscriminator::EDisEventToAnalyse m_eEvent;
    CCallDiscriminator::EDisEventDetectionDirection m_eSide;
} astMACHINE_TONES[] = {
    {0, eV21_HDLC, eFROM_TELEPHONY},
    {1, eCED_NO_PHASE_REVERSAL, eFROM_TELEPHONY},
    {2, eCED_PHASE_REVERSAL, eFROM_TELEPHONY},
    {7, eCNG, eFROM_TELEPHONY},
    {15, eCED_NO_PHASE_REVERSAL, eFROM_PACKET},
    {16, eCED_PHASE_REVERSAL, eFROM_PACKET},
};

IT38OutgoingPacket::ET38FrameType GetFrameType(std::span<const uint8_t> ifp)
{
    if (std::ranges::equal(ifp, auIFP_NO_SIGNAL))
    {
        return IT38OutgoingPacket::eFRAME_INITIAL;
    }
    if (std::ranges::equal(ifp, auIFP_CNG))
    {
        return IT38OutgoingPacket::eFRAME_ORDINARY;
    }
    // One field of V.21 or of V.29 at 9600 bit/s that ends the signal. Nothing follows that would repeat it.
    const bool bEndsSignal = ifp.size() >= 3 && ifp[1] == 0x01 &&
                             ((ifp[0] == 0xC0 && (ifp[2] == 0x40 || ifp[2] == 0x10)) ||
                              (ifp[0] == 0xC8 && (ifp[2] == 0x70 || ifp[2] == 0xF0)));
    return bEndsSignal ? IT38OutgoingPacket::eFRAME_FINAL : IT38OutgoingPacket::eFRAME_NOT_REPEATED;
}

} // namespace

void CEndPoint::ToneDetected(const DIM_TONE_IND& rstTone)
{
    for (const auto& rstMachineTone : astMACHINE_TONES)
    {
        if (rstMachineTone.m_uCode == rstTone.code)
        {
            CallDiscriminatorAnalyser(rstMachineTone.m_eEvent, rstMachineTone.m_eSide);
        }
    }
}

void CEndPoint::CallDiscriminatorAnalyser(CCallDiscriminator::EDisEventToAnalyse eEvent,
                                          CCallDiscriminator::EDisEventDetectionDirection eSide)
{
    if (!m_bStartVoiceActive)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d CallDiscriminator ignoring event since voice not started");
        return;
    }
    if (eEvent == eCED_PHASE_REVERSAL)
    {
        MuteAtPhaseReversal(eSide);
    }
    else if ((eEvent == eV21_HDLC || eEvent == eV21_TIMEOUT) && !m_applied.m_bIgnoreV21Switchover &&
             m_bIngressMute.exchange(false))
    {
        StopTimer(eTIMER_ID_INGRESS_MUTE);
        EndPointTrace(eTRACE_DEBUG, "EP%d %s (mode 1 off)", eEvent == eV21_HDLC ? "HDLC" : "V21 timeout");
    }

    const std::optional<CCallDiscriminatorEvent> verdict = m_discriminator.Analyse(
        eEvent, eSide,
        {.m_rOptions = m_applied,
         .m_bFaxOnlyPort = GetSettings().m_eBehaviorOnCed == CLineEngineProvision::eCED_FAX_MODE,
         .m_bInFaxMode = m_eDspState == eDSP_STATE_FAX,
         .m_bSendMultipleCngEvent = Provision().GetMediaSettings().m_bSendMultipleCngEvent});
    if (!verdict)
    {
        return;
    }
    EndPointTrace(eTRACE_DEBUG, "EP%d Device Detected: %s Action to do: %s. Local Machine direction is: %s",
                  verdict->GetDeviceTypeName(), verdict->GetActionTypeName(), verdict->GetDeviceDirectionName());
    CallDiscriminatorAction(*verdict, eEvent != eCED_PHASE_REVERSAL);
    SendCallDiscriminatorEvent(*verdict);
}

// T.38 needs the peer's consent, so that switch is left to the manager.
void CEndPoint::CallDiscriminatorAction(const CCallDiscriminatorEvent& rVerdict, bool bEchoCanceller)
{
    if (rVerdict.m_eActionType == CCallDiscriminatorEvent::SWITCHING_TO_CLEAR_CHANNEL)
    {
        EnterClearChannelMode(bEchoCanceller);
    }
    else if (rVerdict.m_eActionType == CCallDiscriminatorEvent::SWITCHING_TO_VOICE)
    {
        ReturnToVoice();
    }
}

void CEndPoint::SendCallDiscriminatorEvent(const CCallDiscriminatorEvent& rVerdict)
{
    if (m_rContext.m_pMachineDetectionMgr == nullptr)
    {
        EndPointTrace(eTRACE_WARNING, "EP%d SendCallDiscriminatorEvent - No machine detection manager set.");
        return;
    }
    m_rContext.m_pMachineDetectionMgr->EvCallDiscriminatorEvent(GetNumber(), m_unCallId, rVerdict);
}

// Two V.34 faxes that do not hear each other's first signals fall back to the speeds that T.38 can relay.
void CEndPoint::MuteAtPhaseReversal(CCallDiscriminator::EDisEventDetectionDirection eSide)
{
    if (++m_uPhaseReversalCount != 1 || !m_applied.m_bT38)
    {
        return;
    }
    const CLineEngineProvision::SMediaSettings stMedia = Provision().GetMediaSettings();
    if (eSide == eFROM_TELEPHONY && m_applied.m_bNoV34In && !m_bIngressMute.exchange(true))
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d First ingress Phase reversal detect (mode 1)");
        StartTimer(eTIMER_ID_INGRESS_MUTE, stMedia.m_uFirstIngressReversalMuteMs);
    }
    if (eSide == eFROM_PACKET && m_applied.m_bNoV34Out && !m_bEgressMute)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d First egress Phase reversal detect (mode 2)");
        MuteEgress(stMedia.m_uFirstEgressReversalMuteMs);
    }
}

void CEndPoint::ReturnToVoice()
{
    if (m_eDspState == eDSP_STATE_FAX)
    {
        m_ullVoiceReturnTimeMs = CTimer::GetSystemUpTimeMs();
        EnterIdleMode("CallDiscriminatorAction");
    }

    // Only the codec changes: a secure call stays secure, with the keys that it has.
    CConnectionOptions options = m_connectionOptions;
    options.SetBasicOptions(m_unCallId, m_applied.m_uCodec, 30);
    options.m_bMachineOptionsValid = options.m_bDtmfEncoderIsValid = false;
    options.m_bFlashTxValid = options.m_bFlashRxValid = false;
    options.m_bForceDigitalClearChannel = options.m_bSrtpKeysChanged = false;
    EnterVoiceMode(options);
}

void CEndPoint::EnterFaxMode()
{
    if (const SWaitingChanges stOlder = std::exchange(m_stWaiting, {}); stOlder.m_options)
    {
        m_connectionOptions = *stOlder.m_options;
    }
    if (m_eDspState == eDSP_STATE_FAX || !IsChannelOpen())
    {
        return;
    }
    if (IsPlayingMusic())
    {
        ChangeConnectionId(m_connectionOptions.m_uConnectionId);
        MuteDsp(eOPEN, eOPEN);
    }
    EnterIdleMode("EnterFaxMode");
    EndPointTrace(eTRACE_DEBUG, "EP%d EnterFaxMode");
    m_usT38SequenceNumber = 0;
    m_eDspState = eDSP_STATE_FAX;

    const DIM_ENCAP_CONFIG stEncap{.valid_params = 1, .encap = DIM_ENCAP_UDP};
    const DIM_FAX_RELAY_PARAMS stParams = BuildFaxRelayParams(GetSettings().m_eT38DetectionThreshold);
    const DIM_FAX_RELAY_MODE stMode{.encap = &stEncap, .params = &stParams};
    if (const int nError = Dsp().dim_api_fax_relay_mode2(m_uTcid, uTRANSACTION, &stMode))
    {
        EndPointTrace(eTRACE_ERROR, "EP%d: fax_relay_mode2 error = %d", nError);
    }
    StartPcmCapture();
    m_discriminator.SetFaxRelay();
}

void CEndPoint::ReceiveT38PacketSwitchToT38()
{
    EndPointTrace(eTRACE_DEBUG, "EP%d Receive T38 packet. Switching to T38");
    EnterFaxMode();
    CallDiscriminatorAnalyser(eT38_PACKET, eFROM_PACKET);
}

void CEndPoint::T38PathIsFunctionnal()
{
    EnterFaxMode();
    if (m_discriminator.IsLocalFaxSender())
    {
        SendIfp(auIFP_CNG);
    }
}

void CEndPoint::StartT38FirewallKeepAlive()
{
    SendIfp(auIFP_NO_SIGNAL);
    if (const uint64_t uSeconds = Provision().GetMediaSettings().m_uT38KeepAliveS)
    {
        StartTimer(eTIMER_ID_T38_KEEP_ALIVE, uSeconds * 1000, ITimerService::eAFTER_DEADLINE);
    }
}

void CEndPoint::StopT38FirewallKeepAlive()
{
    StopTimer(eTIMER_ID_T38_KEEP_ALIVE);
}

bool CEndPoint::ReceiveT38Packet(uint32_t uConnectionId, std::span<const uint8_t> datagram, bool bFromPeer)
{
    CMutexLock lock(m_mtxChannel);
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    const bool bSwitch = m_eDspState != eDSP_STATE_FAX;
    // A stranger must not end a conversation. A peer behind NAT looks like one, but has stopped speaking.
    const bool bDeaf = uNowMs - m_ullVoiceReturnTimeMs <= uT38_DEAF_AFTER_FAX_MS ||
                       (!bFromPeer && uNowMs - m_uVoiceHeardMs <= uLONGEST_PAUSE_MS);
    if (!IsChannelOpen() || datagram.empty() || datagram.size() > RTP_RAW_PACKET_SIZE || (bSwitch && bDeaf))
    {
        return false;
    }
    if (IsOwnConnection(uConnectionId) && m_bVoiceFlowEnabled)
    {
        if (Provision().GetMediaSettings().m_bTraceReceivedT38)
        {
            EndPointTrace(eTRACE_DEBUG, "EP%d receive T38 packet : %s", SHexText(datagram).m_szText);
        }
        if (std::unique_ptr<CRtpPacket> pPacket = CRtpPacket::Allocate())
        {
            pPacket->Assign(datagram);
            PassToDsp(std::move(pPacket));
        }
    }
    return bSwitch;
}

// The DSP gives a number, a length and an IFP packet.
void CEndPoint::SendT38Packet(std::span<const uint8_t> fromDsp)
{
    CByteReader reader(fromDsp);
    const uint16_t uNumber = reader.Read<uint16_t>();
    const std::span<const uint8_t> ifp = reader.ReadBytes(reader.Read<uint8_t>());
    const bool bOld = static_cast<int16_t>(uNumber - m_usT38SequenceNumber) < 0;
    if (reader.HasFailed() || bOld)
    {
        return;
    }
    m_usT38SequenceNumber = static_cast<uint16_t>(uNumber + 1);
    SendIfp(ifp);
}

void CEndPoint::SendIfp(std::span<const uint8_t> ifp)
{
    const CLineEngineProvision::SMediaSettings stMedia = Provision().GetMediaSettings();
    if (stMedia.m_bTraceSentT38)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d sending T38 packet : %s", SHexText(ifp).m_szText);
    }
    if (m_rContext.m_pT38Sink != nullptr)
    {
        const IT38OutgoingPacket::ET38FrameType eType = GetFrameType(ifp);
        m_rContext.m_pT38Sink->ProcessOutgoingPacket(
            static_cast<uint16_t>(GetNumber()), m_unCallId, ifp,
            eType == IT38OutgoingPacket::eFRAME_FINAL ? static_cast<uint16_t>(stMedia.m_uT38FinalFrameDuplicates) : 0,
            eType);
    }
}

} // namespace JxTech
