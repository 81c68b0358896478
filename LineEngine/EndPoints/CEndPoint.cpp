// The channel from its association to its end, and the settings that hold in every mode.

#include "EndPoints/CEndPoint.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "Crypto/CSecurePrng.h"
#include "EndPoints/VoiceParts.h"
#include "LineControl/LineControls.h"
#include "PcmCapture/CPcmCaptureMgr.h"
#include "VoiceDsp/CDsp.h"

namespace JxTech
{

namespace
{

constexpr uint64_t uOPEN_CONFIRMATION_MS = 75;
constexpr uint64_t uPLAYOUT_STATISTICS_MS = 30000;

// The mask covers the bits of both values below, 0x100 and 0x1F, so setting one state also clears
// the other.
constexpr uint16_t uSTATE_MASK = 0x11F;
constexpr uint16_t uSTATE_MUTED = 0x100;
constexpr uint16_t uSTATE_OPEN = 0x1F;

} // namespace

CEndPoint::CEndPoint(unsigned uIndex, EEndPointType eType, CDsp* pDsp, int nTimeSlot, const SEndPointContext& rContext)
    : m_rContext(rContext), m_uTcid(static_cast<uint16_t>(uIndex)), m_toneToDspKit(rContext.m_pDimChan2If, m_uTcid),
      m_eEndPointType(eType), m_pDsp(pDsp), m_nTimeSlot(nTimeSlot),
      m_applied(IPacketCtrl::MakePlainOptions(0, uVOICE_CODE_PCMU, false, 30)), m_discriminator(GetNumber())
{
}

// The timer service holds this object's address and would call into a destroyed endpoint.
CEndPoint::~CEndPoint()
{
    m_rContext.m_pTimerService->DropAllTimers(this);
}

void CEndPoint::Refuse()
{
    JX_ASSERT_MSG(false, "This kind of line cannot do that");
}

// Without a DSP or a free channel, m_uDspChannel stays empty and Reserve() refuses from then on.
// The kit's errors are only traced: the later requests are still made, and the channel number is
// kept for DeleteVhdAndService().
void CEndPoint::CreateVhdAndAddService()
{
    unsigned uChannel = 0;
    if (m_pDsp == nullptr || !JX_ASSERT(m_pDsp->AllocateChannel(uChannel)))
    {
        EndPointTrace(eTRACE_ERROR, "EP%d No channel available for this endpoint.");
        return;
    }
    m_uDspChannel = uChannel;
    EndPointTrace(eTRACE_DEBUG, "EP%d assoc PXD/ID:%d to dsp:%d and channel:%d. TimeSlot=%d", m_uTcid,
                  m_pDsp->GetIndex(), uChannel, m_nTimeSlot);

    const auto check = [](const char* pszRequest, int nError) {
        if (!JX_ASSERT(nError == DIM_OK))
        {
            VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_ERROR, "%s error = %d", pszRequest, nError);
        }
    };
    const DIM_IF_SET& rstResponses = m_rContext.m_stDimResponses;
    check("assoc_dsp_channel", m_rContext.m_pDimCommIf->dim_assoc_dsp_channel(
                                   m_uTcid, static_cast<uint16_t>(m_pDsp->GetIndex()), static_cast<uint16_t>(uChannel),
                                   rstResponses.legacy, rstResponses.pkt_send));
    check("register_if2", Dsp().dim_register_if2(m_uTcid, DIM_CHAN2_RESP_IF::ID, rstResponses.chan2));
    check("register_if2", Dsp().dim_register_if2(m_uTcid, DIM_DIAG2_RESP_IF::ID, rstResponses.diag2));
}

void CEndPoint::DeleteVhdAndService()
{
    // The open channel must be closed while it is still associated with its DSP.
    Free();
    if (!m_uDspChannel)
    {
        return;
    }
    // Empties m_uDspChannel in the same step, so a second call finds nothing to give back.
    m_pDsp->DeallocateChannel(*std::exchange(m_uDspChannel, std::nullopt));
    const int nError = m_rContext.m_pDimCommIf->dim_dis_assoc_dsp_channel(m_uTcid);
    if (!JX_ASSERT(nError == DIM_OK))
    {
        VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_ERROR, "dis_assoc_dsp_channel error = %d", nError);
    }
}

// Takes capacity from the DSP first and opens the channel second, giving the capacity back if
// opening fails. False leaves nothing reserved.
bool CEndPoint::Reserve(bool bConference, bool bUseReserve)
{
    if (IsChannelOpen() || !m_uDspChannel || !m_pDsp->ReserveChannel(bConference, bUseReserve))
    {
        return false;
    }
    if (!OpenChannel())
    {
        m_pDsp->FreeChannel(bConference);
        return false;
    }
    // Free() must give the channel back as the same kind as it was reserved.
    m_bReservedForConference = bConference;
    SetDspGain(false);
    return true;
}

void CEndPoint::Free()
{
    if (IsChannelOpen())
    {
        m_pDsp->FreeChannel(m_bReservedForConference);
        CloseChannel();
    }
}

// Runs both before opening and at closing, so nothing of one call reaches the next. Ingress starts
// muted; the timer eTIMER_ID_INGRESS_MUTE is one way to lift that.
void CEndPoint::ResetConnectionState()
{
    ResetDtmfFilter();
    m_discriminator.SetVoice();
    m_eDspState = eDSP_STATE_CLOSED;
    m_eRealTimeState = eDSP_STATE_NONE;
    m_bIngressMute = true;
    m_bVoiceFlowEnabled = false;
    m_bFirstPacketSeen = false;
    m_bConferenceActive = false;
    m_eSecurity = ESecurity::eNO_PROFILE;
    m_countedStream.reset();
}

// Opens the channel with RTP and waits for the kit's confirmation, then applies the default
// encoding, the mode before voice and the provisioned statistics. False means that the kit refused
// the request.
bool CEndPoint::OpenChannel()
{
    ResetConnectionState();

    // The kit is given the slot number plus one, so slot 0 is sent as 1, and the same number
    // serves both directions.
    const uint16_t uSlot = static_cast<uint16_t>(m_nTimeSlot + 1);
    const DIM_TDM_CONFIG stTdm{.valid_params = 3, .rx_timeslot = uSlot, .tx_timeslot = uSlot};
    const DIM_ENCAP_CONFIG stEncap{
        .valid_params = 0x25, .encap = DIM_ENCAP_RTP, .timestamp = DrawRandom(), .value16 = 1};
    const DIM_P2P_RX_CONFIG stEvents{.encap = DIM_ENCAP_RTP,
                                     .valid_params = 12,
                                     .streams = {{{}, {}, {.flags = 2, .size_bits = 160}, {.flags = 1}}}};
    const DIM_CHANNEL_CONFIG stConfig{.tdm = &stTdm, .encap = &stEncap, .p2p_rx = &stEvents};

    m_semOpenConfirm.Wait(0); // A confirmation that came too late.
    if (const int nError = Dsp().dim_api_open_channel2(m_uTcid, uTRANSACTION, &stConfig); !JX_ASSERT(nError == DIM_OK))
    {
        EndPointTrace(eTRACE_ERROR, "EP%d: open_channel2 error = %d", nError);
        // The kit takes the channel for open all the same, and would refuse every further opening.
        Dsp().dim_api_close_channel2(m_uTcid, 0, nullptr);
        return false;
    }
    // With no lock held: the thread that brings it takes them all.
    if (!m_semOpenConfirm.Wait(uOPEN_CONFIRMATION_MS))
    {
        // A missing confirmation is only traced, and the channel is used as if it had come.
        EndPointTrace(eTRACE_ERROR, "EP%d: No open_channel2 confirmation after 75ms");
    }
    // Must come before the settings below, because SetPcmEncoding() turns back when the channel
    // does not count as open.
    m_eDspState = eDSP_STATE_IDLE;

    SetPcmEncoding(m_eDefaultPcmEncoding);
    EnterPreVoiceMode();
    StartProvisionedStats();
    return true;
}

// Stops what still uses the channel, then resets the state, and only then sends the closing
// requests to the DSP.
void CEndPoint::CloseChannel()
{
    StopTimer(eTIMER_ID_CALL_WAITING_TONE);
    m_callWaiting = {};
    if (m_bDspStatsEnabled)
    {
        StopTimer(eTIMER_ID_DSP_STATS);
        // The last report, which also resets the counters. It has to precede
        // ResetConnectionState(), since RequestStats() asks nothing of a closed channel.
        RequestStats(true);
        m_bDspStatsEnabled = false;
        m_uDspStatsMask = 0;
    }
    StopPcmCapture();
    {
        CMutexLock lock(m_mtxChannel);
        ResetConnectionState();
    }
    if (IsPlayingMusic())
    {
        ChangeConnectionId(0);
    }

    // The channel counts as closed whatever the answers are, or it could never be opened again.
    const int nIdleError = Dsp().idle_mode2(m_uTcid, 0, nullptr);
    const int nCloseError = Dsp().dim_api_close_channel2(m_uTcid, 0, nullptr);
    // Both requests have been sent by now, whatever the first one answered. If both failed, the
    // error of the idle request is the one traced.
    if (const int nError = nIdleError != DIM_OK ? nIdleError : nCloseError; !JX_ASSERT(nError == DIM_OK))
    {
        EndPointTrace(eTRACE_ERROR, "EP%d idle_channel2 or close_channel2 error = %d", nError);
    }
}

void CEndPoint::EnterIdleMode(const char* pszReason)
{
    if (m_eDspState == eDSP_STATE_IDLE)
    {
        return;
    }
    EndPointTrace(eTRACE_DEBUG, "EP%d %s Going in idle mode", pszReason);
    // A line gives its channel back without waiting for the last requests of its call.
    if (!IsChannelOpen())
    {
        return;
    }
    m_eDspState = eDSP_STATE_IDLE;
    if (const int nError = Dsp().idle_mode2(m_uTcid, 0, nullptr))
    {
        EndPointTrace(eTRACE_ERROR, "EP%d: idle_mode2 error = %d", nError);
    }
}

void CEndPoint::ChangeConnectionId(uint32_t uConnectionId)
{
    // The exchange stores the new number and yields the former one in a single step, so the trace
    // names the value that was really replaced.
    const uint32_t uFormer = m_unCallId.exchange(uConnectionId);
    if (uFormer == uConnectionId)
    {
        return;
    }
    if (uFormer == 0)
    {
        PotsTrace(eTRACE_DEBUG, "EP%d Set CID to 0x%08X.", uConnectionId);
    }
    else
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d Change CID from 0x%08X to 0x%08X.", uFormer, uConnectionId);
    }
}

// Each direction is set on its own. MuteDsp(eMUTED, eUNCHANGED) sends 0x100 under the mask 0x11F
// towards the network and leaves the fields towards the line at their defaults.
void CEndPoint::MuteDsp(EMuting eToNetwork, EMuting eToLine)
{
    if (!IsChannelOpen())
    {
        return;
    }
    DIM_CHANNEL_STATE stState;
    if (eToNetwork != eUNCHANGED)
    {
        stState.to_net_mask = uSTATE_MASK;
        stState.to_net = eToNetwork == eMUTED ? uSTATE_MUTED : uSTATE_OPEN;
    }
    if (eToLine != eUNCHANGED)
    {
        stState.to_line_mask = uSTATE_MASK;
        stState.to_line = eToLine == eMUTED ? uSTATE_MUTED : uSTATE_OPEN;
    }
    const DIM_CHANNEL_CONFIG stConfig{.channel_state = &stState};
    Dsp().dim_api_channel_config2(m_uTcid, uTRANSACTION, &stConfig);
}

// Zero gains are sent without touching m_dspGains, so a later call with false brings the former
// gains back.
void CEndPoint::SetDspGain(bool bZero)
{
    const auto [nInput, nOutput] = bZero ? std::pair(0, 0) : m_dspGains;
    const DIM_GAIN stGain{
        .valid_params = 3, .gain0 = static_cast<int16_t>(nInput), .gain1 = static_cast<int16_t>(nOutput)};
    const DIM_CHANNEL_CONFIG stConfig{.gain = &stGain};
    Dsp().dim_api_channel_config2(m_uTcid, 0, &stConfig);
}

// Each part loses its fraction before the addition: 1.9 and 1.9 give 2, not 3 or 4. The sums are
// then limited to nMAX_GAIN_DB either way, with one warning even if both are out of range.
std::pair<int, int> CEndPoint::GetLimitedGains(const CCountryProperty::SGains& rstAdjustments) const
{
    const CCountryProperty::SGains stUser = GetSettings().m_stUserGains;
    const int nInput = static_cast<int>(stUser.m_dInput) + static_cast<int>(rstAdjustments.m_dInput);
    const int nOutput = static_cast<int>(stUser.m_dOutput) + static_cast<int>(rstAdjustments.m_dOutput);
    if (std::max(abs(nInput), abs(nOutput)) > nMAX_GAIN_DB)
    {
        NumberedTrace(ePACKAGE_LINE_ENGINE, eTRACE_WARNING,
                      "EP%d : total gain value were out of range. (limitation done)");
    }
    return {std::clamp(nInput, -nMAX_GAIN_DB, nMAX_GAIN_DB), std::clamp(nOutput, -nMAX_GAIN_DB, nMAX_GAIN_DB)};
}

const CCountryProperty::SCountry& CEndPoint::GetCountry() const
{
    return CCountryProperty::GetCountry(Provision().GetLineSettings().m_eCountry);
}

// dNO_GAIN is a marker and not a level, so it must not enter a calculation; it counts as 0 here.
double CEndPoint::GetOutputGain() const
{
    const double dGain = GetCountry().m_stFxoGains.m_dOutput;
    return dGain != CCountryProperty::dNO_GAIN ? dGain : 0;
}

// With bRemember false the switch goes to the DSP only, and the two members still hold the earlier
// choice.
void CEndPoint::SetEcanAndNlp(bool bEcan, bool bNlp, bool bRemember)
{
    if (bRemember)
    {
        m_bEcanEnabled = bEcan;
        m_bNlpEnabled = bNlp;
    }
    const DIM_EC_CONFIG stCanceller = BuildEchoCancellerSwitch(bEcan, bNlp);
    ConfigureVoice({.echo_canceller = &stCanceller});
}

// On a closed channel this does nothing and traces nothing.
void CEndPoint::ConfigureVoice(const DIM_VOICE_CONFIG& rstConfig)
{
    if (const int nError = IsChannelOpen() ? Dsp().voice_config2(m_uTcid, uTRANSACTION, &rstConfig) : DIM_OK)
    {
        EndPointTrace(eTRACE_ERROR, "EP%d: voice_config2 error = %d", nError);
    }
}

// Unlike ConfigureVoice(), this tells the caller about a closed channel, with DIM_ERR_REFUSED. The
// element is the function's own copy, and the kit gets a span of one over it.
int CEndPoint::SendGenerationRequest(DIM_GEN_ELEMENT element)
{
    return IsChannelOpen() ? Dsp().dim_api_gen_req2(m_uTcid, 0, {&element, 1}) : DIM_ERR_REFUSED;
}

void CEndPoint::SetPcmEncoding(EPcmEncoding eEncoding)
{
    // By EPcmEncoding, and for any other value.
    constexpr struct
    {
        uint16_t m_uCompanding;
        const char* m_pszName;
    } astLAWS[] = {{2, "linear"}, {1, "uLaw"}, {0, "aLaw"}, {0, "unknown"}};

    if (!IsChannelOpen())
    {
        EndPointTrace(eTRACE_WARNING, "EP%d SetPcmEncoding: Failed to set pcm encoding, channel not opened.");
        return;
    }
    // A value past the A-law entry lands on the last row, which has the companding of A-law. The
    // next line limits the stored encoding to A-law too, so the two agree.
    const auto& rstLaw = astLAWS[std::min<size_t>(eEncoding, std::size(astLAWS) - 1)];
    m_ePcmEncoding = std::min(eEncoding, ePCM_ENCODING_ALAW);
    // The lock lasts for this if statement only and is released before the request to the DSP.
    if (CMutexLock lock(m_mtxPcmCapture); m_pPcmCaptureMgr != nullptr)
    {
        m_pPcmCaptureMgr->SetPcmEncoding(m_ePcmEncoding);
    }

    const DIM_TDM_CONFIG stTdm{.valid_params = 16, .companding = rstLaw.m_uCompanding};
    const DIM_CHANNEL_CONFIG stConfig{.tdm = &stTdm};
    if (Dsp().dim_api_channel_config2(m_uTcid, 0, &stConfig) != DIM_OK)
    {
        EndPointTrace(eTRACE_ERROR, "EP%d: Failed to set companding to %s.", rstLaw.m_pszName);
        return;
    }
    EndPointTrace(eTRACE_DEBUG, "EP%d: Line-side companding successully set to %s.", rstLaw.m_pszName);
}

// Only remembers the law. OpenChannel() applies it the next time, and a channel that is open now
// keeps its own.
void CEndPoint::SetDefaultPcmEncoding(EPcmEncoding eEncoding)
{
    if (JX_ASSERT_MSG(eEncoding == ePCM_ENCODING_ULAW || eEncoding == ePCM_ENCODING_ALAW,
                      "SetDefaultPcmEncoding unknown encoding"))
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d SetDefaultPcmEncoding(%s)",
                      eEncoding == ePCM_ENCODING_ULAW ? "ulaw" : "alaw");
        m_eDefaultPcmEncoding = eEncoding;
    }
}

void CEndPoint::EnablePcmCapture(bool bEnable)
{
    // The wish is kept even if the channel is closed and nothing can start now. StartPcmCapture()
    // checks it whenever it is called.
    m_bPcmCaptureEnabled = bEnable;
    bEnable ? StartPcmCapture() : StopPcmCapture();
}

// Does nothing if a capture is already running, so repeated calls are harmless.
void CEndPoint::StartPcmCapture()
{
    CMutexLock lock(m_mtxPcmCapture);
    if (!m_bPcmCaptureEnabled || !IsChannelOpen() || m_pPcmCaptureMgr != nullptr)
    {
        return;
    }
    auto pCapture = std::make_unique<CPcmCaptureMgr>(m_uTcid, m_rContext.m_pDimDiag2If);
    if (!pCapture->Initialize(Provision().GetPcmCaptureAddress(), m_ePcmEncoding))
    {
        EndPointTrace(eTRACE_ERROR, "EP%d StartPcmCapture: Failed to start PCM capture.");
        return;
    }
    pCapture->Start();
    // Stored only after a successful start and under the lock, so CapturePcm() finds either no
    // capture or one that runs.
    m_pPcmCaptureMgr = std::move(pCapture);
}

void CEndPoint::StopPcmCapture()
{
    CMutexLock lock(m_mtxPcmCapture);
    if (m_pPcmCaptureMgr != nullptr)
    {
        // The member is emptied first, then the capture is stopped and destroyed at the end of
        // this statement. The lock is held throughout, so no block can reach it meanwhile.
        std::exchange(m_pPcmCaptureMgr, nullptr)->Stop();
    }
}

void CEndPoint::CapturePcm(bool bFromLine, std::span<const uint8_t> block, uint16_t uSequence)
{
    CMutexLock lock(m_mtxPcmCapture);
    if (m_pPcmCaptureMgr != nullptr)
    {
        bFromLine ? m_pPcmCaptureMgr->SendPcmIn(block, uSequence) : m_pPcmCaptureMgr->SendPcmOut(block, uSequence);
    }
}

// Sends the pattern and listens for the same one. The channel goes idle first; detection is
// requested even when the channel is closed, generation only when it is open.
void CEndPoint::StarBERT(uint16_t uPattern)
{
    EnterIdleMode("StarBERT");
    m_rContext.m_pDimChanIf->dim_set_pcm_pattern_detect(m_uTcid, 1, uPattern, 10, uPattern);
    if (IsChannelOpen())
    {
        const DIM_PATTERN_GEN stPattern{.valid_params = 3, .on = true, .pattern = uPattern};
        const DIM_ALARM stAlarm{.pattern_gen = &stPattern};
        Dsp().alarm_proc2(m_uTcid, 0, &stAlarm);
    }
}

void CEndPoint::StartProvisionedStats()
{
    const CLineEngineProvision::SMediaSettings stMedia = Provision().GetMediaSettings();
    if (!stMedia.m_bDspStats || stMedia.m_uDspStatsMask == 0)
    {
        return;
    }
    m_bDspStatsEnabled = true;
    // Adds to the mask, so statistics that were asked for otherwise stay in it.
    m_uDspStatsMask |= stMedia.m_uDspStatsMask;
    EndPointTrace(eTRACE_INFO, "EP%d: DSP debug stats enabled. Mask=0x%x, Interval=%d (seconds).", m_uDspStatsMask,
                  stMedia.m_uDspStatsPeriodS);
    // A period of 0 starts no timer; the figures are then requested once, when CloseChannel()
    // runs. The multiplication is done in 64 bits, so a long period cannot overflow.
    if (stMedia.m_uDspStatsPeriodS != 0)
    {
        StartTimer(eTIMER_ID_DSP_STATS, stMedia.m_uDspStatsPeriodS * uint64_t{1000}, ITimerService::eAFTER_DEADLINE);
    }
}

void CEndPoint::EnableVoicePlayoutStatistic(bool bEnable)
{
    if (bEnable)
    {
        m_bDspStatsEnabled = true;
        m_uDspStatsMask |= 1 << DIM_STAT_ID_VP;
        m_uAveragePlayoutDelay = 0; // Else a call that ends before its first report is given that of the call before.
        StartTimer(eTIMER_ID_DSP_STATS, uPLAYOUT_STATISTICS_MS, ITimerService::eAFTER_DEADLINE);
        return;
    }
    // Disabling falls back to the provisioned statistics, if there are any. Without them the mask
    // and the enabled flag stay, and CloseChannel() still makes its last request.
    StopTimer(eTIMER_ID_DSP_STATS);
    if (const auto stMedia = Provision().GetMediaSettings(); stMedia.m_bDspStats && stMedia.m_uDspStatsMask != 0)
    {
        // StartProvisionedStats() only adds bits, so the playout bit has to be cleared beforehand.
        m_uDspStatsMask = 0;
        StartProvisionedStats();
    }
}

void CEndPoint::RequestStats(bool bReset)
{
    // A channel without a security profile has no such statistics.
    const DIM_STAT_REQ stRequest{m_uDspStatsMask & ~(HasSecurityProfile() ? 0 : 1u << DIM_STAT_ID_SEC_RTP), bReset};
    // Without a security profile, a mask holding only DIM_STAT_ID_SEC_RTP has become 0 by now, and
    // there is nothing to ask for.
    if (!IsChannelOpen() || stRequest.mask == 0)
    {
        return;
    }
    if (const int nError = Dsp().stat_req2(m_uTcid, uTRANSACTION, &stRequest); !JX_ASSERT(nError == DIM_OK))
    {
        JxTrace2(nullptr, g_stAllTracesNode, "CEndPoint(%p)::RequestStats() error = %d", this, nError);
    }
}

void CEndPoint::StartTimer(unsigned uTimer, uint64_t uMs, ITimerService::EPeriodicity ePeriodicity)
{
    m_rContext.m_pTimerService->StartTimer(this, uTimer, uMs, nullptr, ePeriodicity);
}

void CEndPoint::MuteEgress(unsigned uMs)
{
    // Set before the timer starts, so that even an immediate expiry comes after it and can lift
    // the mute.
    m_bEgressMute = true;
    StartTimer(eTIMER_ID_EGRESS_MUTE, uMs);
}

void CEndPoint::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    // The service also reports timers that were stopped. Those must have no effect, or stopping a
    // mute timer would lift the mute.
    if (bStopped)
    {
        return;
    }
    switch (uTimer)
    {
    case eTIMER_ID_T38_KEEP_ALIVE:
        if (m_rContext.m_pT38Sink != nullptr)
        {
            m_rContext.m_pT38Sink->RepeatOutgoingPacket(static_cast<uint16_t>(GetNumber()));
        }
        break;
    case eTIMER_ID_INGRESS_MUTE:
        m_bIngressMute = false;
        EndPointTrace(eTRACE_DEBUG, "EP%d Timer event (mode 1 off)");
        break;
    case eTIMER_ID_EGRESS_MUTE:
        m_bEgressMute = false;
        EndPointTrace(eTRACE_DEBUG, "EP%d Timer event (mode 2 off)");
        break;
    case eTIMER_ID_DSP_STATS:
        RequestStats(false);
        break;
    case eTIMER_ID_DTMF_OFF:
        OnDtmfOffMissing();
        break;
    case eTIMER_ID_CALL_WAITING_TONE:
        OnCallWaitingPieceOver();
        break;
    case eTIMER_ID_CALL_CHANGES:
        ServeWaitingChanges();
        break;
    default:
        JxTrace3(nullptr, g_stAllTracesNode, "CEndPoint received timer event from unknown ID");
    }
}

} // namespace JxTech
