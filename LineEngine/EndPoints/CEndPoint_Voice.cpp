// The modes in which the channel carries sound: pre-voice, voice, clear channel, music on hold and conference.

#include "Basic/JxAssert.h"
#include "EndPoints/CEndPoint.h"
#include "EndPoints/VoiceParts.h"
#include "LineControl/LineControls.h"

namespace JxTech
{

namespace
{

// Moves the DSP channel between pre-voice, voice, clear channel, music on hold and conference, and
// builds the configuration each needs. ChangeConnectionProperties() picks the mode from the
// connection options, and EnterVoiceMode() has encapsulation and keys configured before it
// requests voice. m_eDspState records the mode, m_connectionOptions what the call last asked for
// and m_applied what is in use. Changes that come too fast are kept in m_stWaiting and served
// later, the last of each kind winning. A call that must be secured and cannot be ends up in
// pre-voice.
constexpr uint8_t uDEFAULT_EVENT_PAYLOAD_TYPE = 96;

// The DSP's actions on a digit.
constexpr uint16_t uDIGIT_TELL_HOST = 1;
constexpr uint16_t uDIGIT_SEND_AS_EVENT = 2;
constexpr uint16_t uDIGIT_KEEP_OUT_OF_VOICE = 4;

// Null leaves the part out of a request. The pointer leads into the caller's variable, which must
// outlive the DSP call.
template <typename T>
const T* When(bool bWanted, const T& rstPart)
{
    return bWanted ? &rstPart : nullptr;
}

} // namespace

// Returns true only for a new session. A repeated call still replaces the stored options and the
// connection id, but reports false.
bool CEndPoint::BeginVoiceCommunication(const CConnectionOptions& rOptions, EJxPackageId eTracePackage)
{
    m_stWaiting = {};
    m_connectionOptions = rOptions;
    ChangeConnectionId(rOptions.m_uConnectionId);
    if (std::exchange(m_bStartVoiceActive, true))
    {
        NumberedTrace(eTracePackage, eTRACE_DEBUG, "EP%d StartVoiceCommunication mode is already NETMODE_PACKETVOICE");
        return false;
    }
    return true;
}

void CEndPoint::StopVoiceCommunication()
{
    m_bStartVoiceActive = false;
    m_discriminator.SetVoice();
    m_uPhaseReversalCount = 0;
    // Read before m_stWaiting is cleared: music that is playing goes on after the call unless its
    // end is already waiting. LeaveVoiceMode() is then left to ExitMohMode(), which finds
    // m_bStartVoiceActive false.
    const bool bMusicGoesOn = IsPlayingMusic() && m_stWaiting.m_music.value_or(true);
    m_stWaiting = {};
    if (!bMusicGoesOn)
    {
        LeaveVoiceMode();
    }
}

void CEndPoint::LeaveVoiceMode()
{
    ChangeConnectionId(0);
    m_bVoiceFlowEnabled = false;
    if (IsChannelOpen())
    {
        EnterIdleMode("StopVoiceCommunication");
        // Forgotten with the call, so that HHEventPacket() judges by form again until a packet of
        // the next mode arrives.
        m_eRealTimeState = eDSP_STATE_NONE;
        EnterPreVoiceMode();
    }
}

// Each change costs the DSP several messages, and its queue is shared by all its lines: a peer who holds and resumes
// without rest would silence them.
bool CEndPoint::MayChangeNow()
{
    constexpr unsigned uMOST_CHANGES = 6;
    constexpr uint64_t uPERIOD_MS = 500;
    // Refused changes are counted too. The first starts the period, the sixth is the last to pass,
    // and the seventh and later ones return false until ServeWaitingChanges() sets the count back.
    if (m_uChanges++ == 0)
    {
        StartTimer(eTIMER_ID_CALL_CHANGES, uPERIOD_MS);
    }
    return m_uChanges <= uMOST_CHANGES;
}

void CEndPoint::ServeWaitingChanges()
{
    // The count goes back and the waiting changes are taken out before any is served, since the
    // calls below go through MayChangeNow() again and start a new period. Options go first, so
    // that music entered or left afterwards works with the new ones.
    m_uChanges = 0;
    const SWaitingChanges stLast = std::exchange(m_stWaiting, {});
    if (stLast.m_options)
    {
        ChangeConnectionProperties(*stLast.m_options);
    }
    if (stLast.m_music)
    {
        *stLast.m_music ? EnterMohMode() : ExitMohMode();
    }
}

void CEndPoint::ChangeConnectionProperties(const CConnectionOptions& rOptions)
{
    if (!MayChangeNow())
    {
        // Only the last waiting options are kept, but a key change among the replaced ones must
        // survive: new keys followed by a plain refresh still wait as changed, or
        // ConfigureEncapsulation() would go on with the old keys.
        const bool bKeysWait = m_stWaiting.m_options && m_stWaiting.m_options->m_bSrtpKeysChanged;
        m_stWaiting.m_options = rOptions;
        m_stWaiting.m_options->m_bSrtpKeysChanged |= bKeysWait;
        return;
    }
    const auto trace = [this](const char* pszText) {
        NumberedTrace(ePACKAGE_LINE_ENGINE, eTRACE_DEBUG, "EP%d ChangeConnectionPropertiesA%s", pszText);
    };
    const bool bSecurityChanges = rOptions.m_bSrtpEnabled != m_connectionOptions.m_bSrtpEnabled;
    m_connectionOptions = rOptions;
    // A peer refreshes its session also while it holds the call. The options count when the music ends.
    if (IsPlayingMusic() && !rOptions.m_bForceClearChannel && !rOptions.m_bForceT38)
    {
        // ExitMohMode() enters voice with the options stored above. Clear channel and T.38 do not
        // wait for it and are entered even during the music.
        return;
    }
    if (bSecurityChanges && !m_bConferenceActive)
    {
        EnterIdleMode("ChangeConnectionPropertiesA");
    }
    else
    {
        trace(" skips idle mode (no change of RTP mode, or in conference)");
    }
    ChangeConnectionId(rOptions.m_uConnectionId);

    if (rOptions.m_bForceClearChannel)
    {
        trace(": Calling EnterClearChannelMode().");
        // The codec and the keys are those that have just been agreed on.
        if (rOptions.m_bMachineOptionsValid)
        {
            m_applied.m_uClearChannelCodec = rOptions.m_uClearChannelCodec;
            m_applied.m_uClearChannelPTimeMs = rOptions.m_uClearChannelPTimeMs;
        }
        // Passes straight on when the channel is closed, or when security is neither wanted nor in
        // place. Otherwise the keys must first be set or cleared; on failure the channel stays in
        // the pre-voice mode that ConfigureEncapsulation() has chosen.
        if (!IsChannelOpen() || !(rOptions.m_bSrtpEnabled || HasKeys()) || ConfigureEncapsulation(rOptions))
        {
            EnterClearChannelMode(rOptions.m_bForceDigitalClearChannel);
        }
    }
    else if (rOptions.m_bForceT38)
    {
        trace(": Calling EnterFaxMode().");
        EnterFaxMode();
        m_discriminator.SetFaxDevice();
        m_discriminator.SetFaxRelay();
    }
    else
    {
        trace(": Calling EnterVoiceMode().");
        EnterVoiceMode(rOptions);
        m_discriminator.SetVoice();
    }
}

// Serves as the silent resting mode, also when a call cannot be secured. A channel already in
// voice or pre-voice only gets a new playout; otherwise encapsulation is sent along with the
// start.
void CEndPoint::EnterPreVoiceMode()
{
    const DIM_VOICE_PLAYOUT stPlayout = BuildVoicePlayoutConfig(true);
    if (IsInVoiceOrPreVoice())
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d EnterPreVoiceMode: Already in PreVoice mode or Voice mode");
        ConfigureVoice({.playout = &stPlayout});
    }
    else
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d EnterPreVoiceMode: Going in PreVoice mode");
        const DIM_ENCAP_CONFIG stEncap = BuildEncapsulationConfig();
        StartVoiceMode({.encap = &stEncap, .playout = &stPlayout});
    }
    m_eDspState = eDSP_STATE_PREVOICE;

    SetDigitType(eDIGIT_TYPE_DTMF);
    StartPcmCapture();
    MuteDsp(eMUTED, eMUTED);
}

// A payload change or another mode sends the channel through idle first; otherwise voice that is
// already running is only reconfigured. EnterMohMode() sets bIgnorePayloadChange, and the RTP side
// is then not asked at all.
void CEndPoint::EnterVoiceMode(const CConnectionOptions& rOptions, bool bIgnorePayloadChange)
{
    if (!IsChannelOpen())
    {
        EndPointTrace(eTRACE_WARNING, "EP%d EnterVoiceMode: Failed going in VoiceMode, channel not opened.");
        return;
    }
    StopTimer(eTIMER_ID_CALL_WAITING_TONE);
    m_callWaiting = {};
    m_bVoiceFlowEnabled = true;
    m_bIngressMute = false;
    m_bEgressMute = false;

    const bool bPayloadChanged =
        !bIgnorePayloadChange && HasRtpConnection() &&
        m_rContext.m_pRtpCtrl->GetPayloadTypesChanged(static_cast<uint16_t>(GetNumber()), m_unCallId);
    SetEcanAndNlp(m_bEcanEnabled, m_bNlpEnabled, false);
    if (bPayloadChanged)
    {
        EndPointTrace(eTRACE_DEBUG,
                      "EP%d EnterVoiceMode: Change detected in dynamic payload type. Go through idle mode first.");
    }
    if (bPayloadChanged || m_eDspState != eDSP_STATE_VOICE)
    {
        EnterIdleMode("EnterVoiceMode");
    }

    // Kept from before ApplyOptions(), which may replace it: RequestVoiceMode() sends the tone
    // detection of a running voice mode again only if this flag differs.
    const bool bHadDiscriminator = m_applied.m_bDspEnableCDIS;
    ApplyOptions(rOptions);
    // Voice is requested only once the keys are in place or known not to be needed; on false the
    // channel stays silent in pre-voice.
    if (ConfigureEncapsulation(rOptions))
    {
        RequestVoiceMode(rOptions, m_applied.m_bDspEnableCDIS != bHadDiscriminator);
        StartPcmCapture();
    }
}

void CEndPoint::ApplyOptions(const CConnectionOptions& rOptions)
{
    m_applied.Dump();
    rOptions.Dump();

    // The copy is needed because m_applied may be replaced whole just below. Options that are
    // valid for the machine part but not for DTMF then take both DTMF flags from the former state
    // and the rest from rOptions.
    const CConnectionOptions former = m_applied;
    if (rOptions.m_bMachineOptionsValid)
    {
        m_applied = rOptions;
    }
    const CConnectionOptions& rDtmf = rOptions.m_bDtmfEncoderIsValid ? rOptions : former;
    m_applied.m_bInbandDtmf = rDtmf.m_bInbandDtmf;
    m_applied.m_bRtpDtmf = rDtmf.m_bRtpDtmf;
    m_applied.m_bRtpFlashTx = (rOptions.m_bFlashTxValid ? rOptions : former).m_bRtpFlashTx;
    m_applied.m_bRtpFlashGen = (rOptions.m_bFlashRxValid ? rOptions : former).m_bRtpFlashGen;
    m_applied.m_uCodec = rOptions.m_uCodec;
}

// False when the call is to be secure and cannot be: the channel is then in pre-voice mode, where nothing leaves.
bool CEndPoint::ConfigureEncapsulation(const CConnectionOptions& rOptions)
{
    if (HasRtpConnection() && m_rContext.m_pRtpCtrl->MustBeginAnew(static_cast<uint16_t>(GetNumber()), m_unCallId,
                                                                   rOptions.m_bSrtpKeysChanged))
    {
        EnterIdleMode("ConfigureEncapsulation");
        LoseKeys();
    }
    if (!rOptions.m_bSrtpEnabled)
    {
        ClearSecurity();
        return true;
    }

    // A secure stream that runs numbers on by itself: set back, it would repeat what has left meanwhile.
    const bool bRunsOn =
        HasKeys() && m_eDspState == eDSP_STATE_VOICE && m_countedStream->first == rOptions.m_uConnectionId;
    // Unchanged keys stay in the DSP. Encapsulation is sent again unless the stream runs on, since
    // its sequence number would then be set from outside while packets are leaving.
    if (HasKeys() && m_bSrtpAllowed && !rOptions.m_bSrtpKeysChanged)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d SecurityManager - SRTP already configured (keys have not changed).");
        if (!bRunsOn)
        {
            SendStreamConfig(true, nullptr);
        }
        return true;
    }
    if (ActivateSrtp(rOptions))
    {
        // Connection id and receive key together name a stream. The comparison with the one
        // counted last goes into the security configuration, so a call resumed after music under
        // the same key is told from a new one.
        const std::pair stream(rOptions.m_uConnectionId, rOptions.m_aucSrtpRxMasterKey);
        const DIM_SECURITY_CONFIG stSecurity =
            BuildSecurityConfig(rOptions, !HasSecurityProfile(), m_countedStream != stream);
        if (SendStreamConfig(!bRunsOn, &stSecurity))
        {
            // Set no later than the keyed state, because bRunsOn dereferences m_countedStream as
            // soon as HasKeys() is true.
            m_countedStream = stream;
            m_eSecurity = ESecurity::eKEYED;
            return true;
        }
    }
    LoseKeys();
    EnterPreVoiceMode();
    return false;
}

void CEndPoint::ClearSecurity()
{
    if (!HasSecurityProfile())
    {
        SendStreamConfig(true, nullptr);
        return;
    }
    EndPointTrace(eTRACE_DEBUG, "EP%d SecurityManager - SRTP cleared.");
    // Sent while the security profile is still in place, so that BuildEncapsulationConfig() adds
    // its margin to the sequence number. During music the protection is suspended instead of
    // cleared.
    SendStreamConfig(true, IsPlayingMusic() ? &g_stSUSPEND_SECURITY : &g_stCLEAR_SECURITY);
    LoseKeys();
    // While music plays the stream is remembered, so that ConfigureEncapsulation() can recognise
    // it when the call resumes.
    if (!IsPlayingMusic())
    {
        m_countedStream.reset();
    }
}

bool CEndPoint::SendStreamConfig(bool bWithEncapsulation, const DIM_SECURITY_CONFIG* pstSecurity)
{
    const DIM_ENCAP_CONFIG stEncap = BuildEncapsulationConfig();
    const DIM_CHANNEL_CONFIG stConfig{.encap = When(bWithEncapsulation, stEncap), .security = pstSecurity};
    const int nError = Dsp().dim_api_channel_config2(m_uTcid, uTRANSACTION, &stConfig);
    if (nError != DIM_OK)
    {
        EndPointTrace(eTRACE_ERROR,
                      "EP%d EnterVoiceMode:  Failed to configure encapsulation with security(%s) in DSP (error %d).",
                      pstSecurity == nullptr                ? "off"
                      : pstSecurity->keys.valid_params != 0 ? "on"
                                                            : "reset",
                      nError);
    }
    return nError == DIM_OK;
}

bool CEndPoint::ActivateSrtp(const CConnectionOptions& rOptions)
{
    // Checked before the RTP side is touched. Either failure in this method makes
    // ConfigureEncapsulation() drop the keys and fall back to pre-voice, so the call stays silent
    // and does not go out in the clear.
    if (!m_bSrtpAllowed)
    {
        EndPointTrace(eTRACE_ERROR,
                      "EP%d SecurityManager - Cannot secure call. Crypt keys are available but SRTP is disabled.");
        return false;
    }
    if (m_rContext.m_pRtpCtrl == nullptr ||
        JxFailed(m_rContext.m_pRtpCtrl->SetSessionSecurity(rOptions, static_cast<uint16_t>(GetNumber()), m_unCallId)))
    {
        EndPointTrace(eTRACE_ERROR, "EP%d SecurityManager - Problem activating SRTP. Session will NOT be secure!");
        return false;
    }
    EndPointTrace(eTRACE_DEBUG, "EP%d SecurityManager - SRTP activated.");
    return true;
}

void CEndPoint::RequestVoiceMode(const CConnectionOptions& rOptions, bool bToneDetectionChanged)
{
    const bool bDigital = rOptions.m_bForceDigitalClearChannel;
    const bool bVbd = GetSettings().m_bStartCallInVbd;
    // Digital clear channel and voice-band data both count as data: no voice activity detection,
    // the data jitter buffer and a data echo canceller.
    const bool bData = bDigital || bVbd;
    const bool bFresh = m_eDspState != eDSP_STATE_VOICE;
    if (bVbd)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d EnterVoiceMode: Ajusting call settings to start in voiceband data.");
    }

    const CConnectionOptions::SDspKitCodec stCodec = bVbd ? GetClearChannelCodec() : rOptions.GetDspKitCodec();
    if (bDigital)
    {
        m_applied.m_bDspEnableCDIS = false;
        SetDspGain(true);
        MatchPcmEncoding(stCodec.m_eCoding);
    }

    const bool bVad = stCodec.m_bVad && !bData;
    const DIM_ENCODE_CONFIG stEncode = BuildEncodeConfig(stCodec);
    const DIM_EC_CONFIG stCanceller = bData ? BuildDataEchoCancellerConfig(!bDigital) : BuildVoiceEchoCancellerConfig();
    const DIM_DIGIT_DETECT stDigits = BuildDigitDetectionConfig(!bVbd, true);
    const DIM_TONE_DETECT stTones =
        bDigital ? g_stNO_TONE_DETECTION : BuildToneDetectionConfig(m_applied.m_bDspEnableCDIS);
    const DIM_VOICE_PLAYOUT stPlayout = BuildVoicePlayoutConfig(!bData);
    const DIM_VAD stVad = BuildVadConfig(bVad);
    // Parts that stay null are left out. Fresh ordinary voice sends encoder, digits, playout and
    // VAD, with tones if there are any to detect; a running one sends encoder and VAD, and tones
    // only if their detection changed. ISDN adds the echo canceller in both cases. The parts are
    // pointers to locals, which live until the DSP call has returned.
    const DIM_VOICE_CONFIG stConfig{.encode = &stEncode,
                                    .echo_canceller = When(bData || m_eEndPointType == eEND_POINT_ISDN, stCanceller),
                                    .digit_detect = When(bFresh && !bDigital, stDigits),
                                    .tone_detect =
                                        When((bFresh || bToneDetectionChanged) && stTones.tones != 0, stTones),
                                    .playout = When(bFresh, stPlayout),
                                    .vad = &stVad,
                                    .dc_offset = When(bDigital || (bFresh && bVbd), g_stMODE_OFF),
                                    .signal_limiter = When(!bDigital && bFresh && bVbd, g_stMODE_OFF)};
    EndPointTrace(eTRACE_DEBUG, "EP%d EnterVoiceMode: Voice encoder rate change to %s Vad=%d pTime=%d payloadType=%d",
                  CConnectionOptions::GetDspKitCodecName(stCodec.m_eCoding), bVad,
                  CConnectionOptions::GetPTime(stCodec.m_eCoding, stCodec.m_uFrameBits), stEncode.payload_type);

    if (bFresh)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d EnterVoiceMode: Going in Voice mode");
        StartVoiceMode(stConfig);
        m_eDspState = eDSP_STATE_VOICE;
        return;
    }
    EndPointTrace(eTRACE_DEBUG, "EP%d EnterVoiceMode: Already in Voice mode. Voice playout%s unchanged.",
                  bToneDetectionChanged ? "" : " and Tone detection");
    ConfigureVoice(stConfig);
}

// A closed channel, or a call whose keys are missing, is left as it is. A channel in voice or
// pre-voice is reconfigured in place, while one in another mode is started with encapsulation
// included.
void CEndPoint::EnterClearChannelMode(bool bEchoCanceller)
{
    if (!IsChannelOpen())
    {
        EndPointTrace(eTRACE_WARNING,
                      "EP%d EnterClearChannelMode: Failed going in ClearChannelMode, channel not opened.");
        return;
    }
    // A modem's tone must not make a call speak that could not be secured.
    if (m_connectionOptions.m_bSrtpEnabled && !HasKeys())
    {
        return;
    }

    const CConnectionOptions::SDspKitCodec stCodec = GetClearChannelCodec();
    const DIM_ENCODE_CONFIG stEncode = BuildEncodeConfig(stCodec);
    const DIM_EC_CONFIG stCanceller = BuildDataEchoCancellerConfig(true);
    const DIM_DIGIT_DETECT stDigits = BuildDigitDetectionConfig(false, false);
    const DIM_VOICE_PLAYOUT stPlayout = BuildVoicePlayoutConfig(false);
    const DIM_VAD stVad = BuildVadConfig(false);
    DIM_VOICE_CONFIG stConfig{.encode = &stEncode,
                              .echo_canceller = When(bEchoCanceller, stCanceller),
                              .digit_detect = &stDigits,
                              .playout = &stPlayout,
                              .vad = &stVad,
                              .dc_offset = &g_stMODE_OFF,
                              .signal_limiter = &g_stMODE_OFF};
    EndPointTrace(eTRACE_DEBUG,
                  "EP%d EnterClearChannelMode: Voice encoder rate change to %s Vad=0 pTime=%d payloadType=%d",
                  CConnectionOptions::GetDspKitCodecName(stCodec.m_eCoding),
                  CConnectionOptions::GetPTime(stCodec.m_eCoding, stCodec.m_uFrameBits), stEncode.payload_type);

    if (IsInVoiceOrPreVoice())
    {
        ConfigureVoice(stConfig);
    }
    else
    {
        const DIM_ENCAP_CONFIG stEncap = BuildEncapsulationConfig();
        stConfig.encap = &stEncap;
        StartVoiceMode(stConfig);
    }
    // Opens the state checks in ReceivePacket() and HHEventPacket(), also when the channel came
    // from pre-voice.
    m_eDspState = eDSP_STATE_VOICE;
    StartPcmCapture();
}

void CEndPoint::MatchPcmEncoding(TSG_CODING_ID_tag eCoding)
{
    if (const std::optional<EPcmEncoding> eEncoding = GetPcmEncodingOf(eCoding);
        eEncoding && eEncoding != m_ePcmEncoding)
    {
        SetPcmEncoding(*eEncoding);
    }
}

void CEndPoint::StartVoiceMode(const DIM_VOICE_CONFIG& rstConfig)
{
    // The profile with its payload types goes out ahead of the mode request, so the DSP has them
    // when voice starts.
    SetDefaultVoiceProfile();
    if (const int nError = Dsp().dim_api_voice_mode2(m_uTcid, uTRANSACTION, &rstConfig))
    {
        EndPointTrace(eTRACE_ERROR, "EP%d: voice_mode2 error = %d", nError);
    }
}

void CEndPoint::EnterMohMode()
{
    EndPointTrace(eTRACE_DEBUG, "EP%d EnterMohMode");
    if (!IsChannelOpen())
    {
        return;
    }
    if (!MayChangeNow())
    {
        m_stWaiting.m_music = true;
        return;
    }
    // The id changes first: HHEventPacket() reads it for each packet, so packets judged from here
    // on do not carry the call's id. ExitMohMode() does the reverse and goes idle before the
    // call's id returns.
    ChangeConnectionId(uMOH_CONNECTION_ID);
    EnterIdleMode("EnterMohMode");
    EnterVoiceMode(IPacketCtrl::MakePlainOptions(m_connectionOptions.m_uConnectionId, uVOICE_CODE_PCMU, false, 30),
                   true);
    // Comes after EnterVoiceMode(), which lowers both mute flags and would undo an earlier mute.
    MuteDsp(eMUTED, eOPEN);
}

void CEndPoint::ExitMohMode()
{
    EndPointTrace(eTRACE_DEBUG, "EP%d ExitMohMode");
    // The call has ended during the music: there is nothing to go back to.
    if (!m_bStartVoiceActive)
    {
        // Finishes what StopVoiceCommunication() left undone because the music was playing.
        LeaveVoiceMode();
        return;
    }
    if (m_eDspState == eDSP_STATE_FAX) // It has ended the music.
    {
        return;
    }
    if (!MayChangeNow())
    {
        m_stWaiting.m_music = false;
        return;
    }
    EnterIdleMode("ExitMohMode");
    ChangeConnectionId(m_connectionOptions.m_uConnectionId);
    // Uses the options as they are now, including those that ChangeConnectionProperties() stored
    // during the music.
    EnterVoiceMode(m_connectionOptions);
    MuteDsp(eOPEN, eOPEN);
}

void CEndPoint::EnterConferenceMode()
{
    EndPointTrace(eTRACE_DEBUG, "EP%d EnterConferenceMode");
    // Set even when the tone detection cannot be changed; while it is set,
    // ChangeConnectionProperties() does not go through idle for a change of security.
    m_bConferenceActive = true;
    if (!JX_ASSERT(m_eDspState == eDSP_STATE_VOICE))
    {
        EndPointTrace(eTRACE_WARNING, "EP%d Cannot disable tone detection, not in Voice mode");
    }
    else if (!m_connectionOptions.m_bForceDigitalClearChannel)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d Tone detection disabled.");
        m_applied.m_bDspEnableCDIS = false;
        ConfigureVoice({.tone_detect = &g_stNO_TONE_DETECTION});
    }
}

void CEndPoint::ExitConferenceMode()
{
    EndPointTrace(eTRACE_DEBUG, "EP%d ExitConferenceMode");
    m_bConferenceActive = false;
    // EnterConferenceMode() leaves the tone detection of a digital clear channel alone, so there
    // is nothing to restore for it.
    if (IsChannelOpen() && !m_connectionOptions.m_bForceDigitalClearChannel)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d ExitConferenceMode: Enable tone detection.");
        const DIM_TONE_DETECT stTones = BuildToneDetectionConfig(m_applied.m_bDspEnableCDIS);
        ConfigureVoice({.tone_detect = &stTones});
    }
}

void CEndPoint::SetDigitType(EDigitType eDigitType)
{
    // The type serves as an index into the digit tables, so a value past the last type is refused
    // and the former one kept; the detection is still configured anew with that.
    if (JX_ASSERT(eDigitType <= eDIGIT_TYPE_R2_BACKWARD))
    {
        m_eDigitType = eDigitType;
    }
    if (IsChannelOpen())
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d ModifyDigitDetectionConfig: Modify digit detection configuration");
        const DIM_DIGIT_DETECT stDigits = BuildDigitDetectionConfig(true, true);
        ConfigureVoice({.digit_detect = &stDigits});
    }
}

// Empty without an RTP connection or when the RTP side refuses. BuildEncapsulationConfig() then
// leaves the numbering out of its request, and SetDefaultVoiceProfile() uses default fields.
std::optional<CEndPoint::SRtpFields> CEndPoint::GetRtpFields() const
{
    if (!HasRtpConnection())
    {
        return std::nullopt;
    }
    SRtpFields stFields;
    if (JxFailed(m_rContext.m_pRtpCtrl->GetRtpFields(static_cast<uint16_t>(GetNumber()), m_unCallId,
                                                     stFields.m_uSequence, stFields.m_uSsrc, stFields.m_uTimestamp)))
    {
        EndPointTrace(eTRACE_INFO, "EP%d Cannot configure SSRC, Timestamp and SequenceNumber for CID 0x%08X.",
                      m_unCallId.load());
        return std::nullopt;
    }
    return stFields;
}

// Turns the number that means none into an empty optional, so callers can add their own fallback.
// Without a call, that is with id 0, the RTP side is not asked.
std::optional<uint8_t> CEndPoint::GetPayloadType(EEncodingName eEncoding, EEncodingMode eMode) const
{
    if (m_rContext.m_pRtpCtrl == nullptr || m_unCallId == 0)
    {
        return std::nullopt;
    }
    const uint8_t uType =
        m_rContext.m_pRtpCtrl->GetPayloadType(eEncoding, static_cast<uint16_t>(GetNumber()), m_unCallId, eMode);
    return uType != uRTP_NO_PAYLOAD_TYPE ? std::optional(uType) : std::nullopt;
}

// The call's, else the configured one; none for a codec that is not to be had.
std::optional<uint8_t> CEndPoint::FindPayloadType(TSG_CODING_ID_tag eCoding) const
{
    const SCodecNames& rstCodec = GetCodecNames(eCoding);
    if (rstCodec.IsCompressed() && !m_bCompressedCodecAllowed)
    {
        return std::nullopt;
    }
    if (!rstCodec.HasDynamicPayloadType())
    {
        return rstCodec.m_uPayloadType;
    }
    if (const std::optional<uint8_t> uType = GetPayloadType(rstCodec.m_eEncoding, eENCODING_MODE_RECV))
    {
        return uType;
    }
    const auto stInfo = Provision().GetDynamicPayloadCodecsInfo(m_uTcid, rstCodec.m_eAlgorithm);
    // Either permission, voice or data, is enough. If provisioning has the codec but no number for
    // it, the one from the codec table serves.
    if (!stInfo.m_bVoiceEnable && !stInfo.m_bDataEnable)
    {
        return std::nullopt;
    }
    return stInfo.m_uPayloadType != uRTP_NO_PAYLOAD_TYPE ? stInfo.m_uPayloadType : rstCodec.m_uPayloadType;
}

std::optional<uint8_t> CEndPoint::FindClearChannelPayloadType() const
{
    const EEncodingName eEncoding = GetCodecNames(GetClearChannelCodec().m_eCoding).m_eEncoding;
    if (const std::optional<uint8_t> uType = GetPayloadType(eEncoding, eENCODING_MODE_RECV))
    {
        return uType;
    }
    // The first of the three that is enabled and has a number wins. Unlike FindPayloadType() there
    // is no last fallback, and BuildProfile() then adds no clear channel.
    for (const ECompressionAlgorithm eCodec : {eALGORITHM_CLEAR_MODE, eALGORITHM_CLEAR_CHANNEL, eALGORITHM_X_CCD})
    {
        const auto stInfo = Provision().GetDynamicPayloadCodecsInfo(m_uTcid, eCodec);
        if ((stInfo.m_bVoiceEnable || stInfo.m_bDataEnable) && stInfo.m_uPayloadType != uRTP_NO_PAYLOAD_TYPE)
        {
            return stInfo.m_uPayloadType;
        }
    }
    return std::nullopt;
}

DIM_PROFILE CEndPoint::BuildProfile(const std::set<uint8_t>& rsetEventPayloadTypes) const
{
    DIM_PROFILE stProfile{
        .encap = DIM_ENCAP_RTP, .pktViolFilter = 271, .pktViolThrottle = 1000, .hostPktThrottle = 1000};

    std::map<uint8_t, const char*> mapDynamicNames;
    const auto add = [&](TSG_CODING_ID_tag eCoding, uint8_t uType, uint16_t uFrameBits, const char* pszDynamicName) {
        stProfile.vp[stProfile.num_vp++] = {.coding_type = eCoding, .payload_type = uType, .vif = uFrameBits};
        // The entry is already added when a clash is found, so both codecs stay in the profile and
        // the trace names them. emplace() keeps the first name.
        if (pszDynamicName != nullptr && !mapDynamicNames.emplace(uType, pszDynamicName).second)
        {
            EndPointTrace(eTRACE_ERROR, "EP%d Payload type %d is used by codec %s and %s", uType,
                          mapDynamicNames[uType], pszDynamicName);
        }
    };
    for (const SCodecNames& rstCodec : g_astCODEC_NAMES)
    {
        if (const std::optional<uint8_t> uType = FindPayloadType(rstCodec.m_eCoding))
        {
            add(rstCodec.m_eCoding, *uType, rstCodec.m_uFrameBits,
                rstCodec.HasDynamicPayloadType() ? CConnectionOptions::GetDspKitCodecName(rstCodec.m_eCoding)
                                                 : nullptr);
        }
    }
    add(TSG_CODING_COMFORT_NOISE,
        GetPayloadType(eENCODING_NAME_COMFORT_NOISE, eENCODING_MODE_RECV).value_or(uRTP_PAYLOAD_TYPE_COMFORT_NOISE), 32,
        nullptr);
    if (const std::optional<uint8_t> uType = FindClearChannelPayloadType())
    {
        add(GetClearChannelCodec().m_eCoding, *uType, GetClearChannelCodec().m_uFrameBits, "Clear Channel");
    }

    // The DSP plays the events 0 to 15, the digits, and hands the hook flash to the host.
    for (const uint8_t uType : rsetEventPayloadTypes)
    {
        stProfile.pp[stProfile.num_pp++] = {.first_payload_type = uType, .num_types = 16, .route = 3};
        stProfile.pp[stProfile.num_pp++] = {
            .first_payload_type = uType, .first_nse_subtype = 16, .num_types = 1, .route = 4};
    }
    return stProfile;
}

void CEndPoint::SetDefaultVoiceProfile()
{
    const auto getEventType = [this](EEncodingMode eMode) {
        return GetPayloadType(eENCODING_NAME_TELEPHONE_EVENT, eMode).value_or(uDEFAULT_EVENT_PAYLOAD_TYPE);
    };
    const uint8_t uEventType = getEventType(eENCODING_MODE_SEND);
    const DIM_ENCAP_CONFIG stEncap{.valid_params = 1, .encap = DIM_ENCAP_RTP};
    // The numbers go in as a set, so equal ones for sending and receiving merge: 96 for both gives
    // two event entries in the profile, 96 and 101 give four.
    const DIM_PROFILE stProfile = BuildProfile({getEventType(eENCODING_MODE_RECV), uEventType});

    DIM_P2P_TX_CONFIG stEvents{.valid_params = 12};
    stEvents.groups[3] = {.initial_packets = 3,
                          .interval_ms = 20,
                          .ssrc = GetRtpFields().value_or(SRtpFields{}).m_uSsrc,
                          .payload_type = uEventType};
    stEvents.groups[2] = stEvents.groups[3];
    stEvents.groups[2].initial_packets = static_cast<uint16_t>(Provision().GetMediaSettings().m_nDtmfRtpInitialPackets);

    const DIM_CHANNEL_CONFIG stConfig{.encap = &stEncap, .profile = &stProfile, .p2p_tx = &stEvents};
    if (const int nError = Dsp().dim_api_channel_config2(m_uTcid, uTRANSACTION, &stConfig); !JX_ASSERT(nError == 0))
    {
        EndPointTrace(eTRACE_ERROR, "EP%d SetDefaultVoiceProfile Error = %d", nError);
    }
}

DIM_ENCAP_CONFIG CEndPoint::BuildEncapsulationConfig() const
{
    DIM_ENCAP_CONFIG stEncap{.valid_params = 0x21, .encap = DIM_ENCAP_RTP, .value16 = 1};
    if (const std::optional<SRtpFields> stFields = GetRtpFields())
    {
        stEncap.valid_params = 0xA7;
        stEncap.ssrc = stFields->m_uSsrc;
        stEncap.timestamp = stFields->m_uTimestamp;
        // What the DSP still sends before it obeys must not come twice under the same key.
        constexpr uint16_t uMOST_ON_THE_WAY = 8;
        // The cast lets the number wrap: 65530 is followed by 65531, but under a security profile
        // by 65530 + 1 + 8 = 65539, which becomes 3.
        stEncap.seq_num =
            static_cast<uint16_t>(stFields->m_uSequence + 1 + (HasSecurityProfile() ? uMOST_ON_THE_WAY : 0));
    }
    return stEncap;
}

DIM_ENCODE_CONFIG CEndPoint::BuildEncodeConfig(const CConnectionOptions::SDspKitCodec& rstCodec) const
{
    const SCodecNames& rstNames = GetCodecNames(rstCodec.m_eCoding);
    if (!JX_ASSERT(m_bCompressedCodecAllowed || !rstNames.IsCompressed()))
    {
        EndPointTrace(eTRACE_ERROR,
                      "EP%d Codec changed to a prohibited codec (%s). This may render the system unstable.",
                      CConnectionOptions::GetDspKitCodecName(rstCodec.m_eCoding));
    }
    // G.711 may have another number too, as a clear channel.
    const bool bNegotiable = !rstNames.IsCompressed() || rstNames.HasDynamicPayloadType();
    // The sending number counts here, whereas the profile lists receiving ones for the codecs. A
    // compressed codec with a fixed number is not looked up and takes the table's, as does one
    // with nothing agreed.
    const std::optional<uint8_t> uAgreed =
        bNegotiable ? GetPayloadType(rstNames.m_eEncoding, eENCODING_MODE_SEND) : std::nullopt;
    return {.valid_params = 7,
            .type = DIM_ENCODE_CONFIG::VOICE_CODER,
            .coding_type = static_cast<uint16_t>(rstCodec.m_eCoding),
            .payload_type = uAgreed.value_or(rstNames.m_uPayloadType),
            .vif = rstCodec.m_uFrameBits};
}

DIM_DIGIT_DETECT CEndPoint::BuildDigitDetectionConfig(bool bWithTransport, bool bWithDetector) const
{
    const CLineEngineProvision::SEndPointSettings stSettings = GetSettings();
    // As a number this is 0 or 1, so the XOR below flips the lowest bit for R2 alone and one
    // direction becomes the other; DTMF and R1 keep their type.
    const bool bR2 = m_eDigitType >= eDIGIT_TYPE_R2_FORWARD;

    // Who sends one direction of R2 listens for the other.
    DIM_DIGIT_DETECT stDigits{
        .valid_params = 0x203, .detection = static_cast<uint16_t>(m_eDigitType ^ bR2), .actions = uDIGIT_TELL_HOST};
    stDigits.word_v = stSettings.m_eRiseTimeCriteria == CLineEngineProvision::eRISE_TIME_CONFIRM_SNR ? 5 : 0;
    if (bWithTransport && !m_applied.m_bInbandDtmf)
    {
        // Inband digits leave the actions at 1. Kept out of the voice they make 1 + 4 = 5, and
        // with RTP events 1 + 4 + 2 = 7.
        stDigits.actions |= uDIGIT_KEEP_OUT_OF_VOICE | (m_applied.m_bRtpDtmf ? uDIGIT_SEND_AS_EVENT : 0);
    }
    if (bWithDetector)
    {
        const CLineEngineProvision::SDtmfDetectConfig& rstDtmf = stSettings.m_stDtmfDetection;
        stDigits.valid_params |= 0x8;
        stDigits.detector =
            bR2 ? DIM_DETECTOR_WORDS{-37, -3, 8, 8, -39}
            : m_eDigitType == eDIGIT_TYPE_MF_R1
                ? DIM_DETECTOR_WORDS{-37, 0, 7, 7, -22}
                : DIM_DETECTOR_WORDS{rstDtmf.m_nLowestPower, rstDtmf.m_nHighestPower, rstDtmf.m_nPositiveTwist,
                                     rstDtmf.m_nNegativeTwist, rstDtmf.m_nBreakPower};
    }
    return stDigits;
}

DIM_VOICE_PLAYOUT CEndPoint::BuildVoicePlayoutConfig(bool bVoice) const
{
    const CLineEngineProvision::SEndPointSettings stSettings = GetSettings();
    return BuildPlayoutConfig(bVoice ? stSettings.m_stVoiceJitterBuffer : stSettings.m_stDataJitterBuffer, bVoice,
                              GetNumber());
}

} // namespace JxTech
