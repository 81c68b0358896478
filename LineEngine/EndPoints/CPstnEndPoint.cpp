/*
 * Runs one analogue line to an exchange and turns what happens there into events for the manager.
 * Line events enter through ReceiveSignalingMsg or CasEvent, and both lead to the same RingOn,
 * RingOff, FarEndGone and Tell. Results from the DSP enter through ToneDetected,
 * SilencePeriodDetected, VbdDetectionResult and DigitDetected. m_bOnHook decides whether a digit
 * belongs to a caller's number or to the call, while m_bRinging and m_bDetectingCallerId decide
 * whether a caller identity is asked for. Commands such as TakeLine, PlayTone and GenerateFlash
 * also change which tones m_toneAnalyserMgr follows, and that object reports its matches to the
 * manager itself.
 */
#include "EndPoints/CPstnEndPoint.h"

#include "Basic/JxAssert.h"
#include "Cap/ByteCursor.h"
#include "Kernel/CTimer.h"

namespace JxTech
{

namespace
{

// A ring that starts at most this long after the last ring edge belongs to the same call; after a
// longer pause RingOn treats it as a new one.
constexpr uint64_t uLONGEST_RING_PAUSE_MS = 7000;
constexpr uint64_t uFLASH_SPACING_MS = 600;
constexpr unsigned uSILENCE_PERIOD_MS = 5000;
// A silence report may come up to this much late and still continue the silence before it: under
// 5500 ms since the last one it adds up, from 5500 ms on the count starts again.
constexpr unsigned uSILENCE_REPORT_SLACK_MS = 500;
// Bounds m_strCallerIdDigits when the digits never form a complete number.
constexpr size_t uMAX_CALLER_ID_DIGITS = 30;

// Used in two ways: as the code that ToneDetected compares, and as a bit position in the detector
// masks, where 1 << 3 gives 8.
constexpr uint16_t uTONE_CALL_PROGRESS = 3;

// The DSP's results of listening for a caller identity.
constexpr uint16_t uHEARD_WHOLE = 0;
constexpr uint16_t uHEARING_BEGUN = 1;
// Indexed by the DSP's result code. The last entry, at index 14, also serves for larger codes,
// because VbdDetectionResult clamps the index.
constexpr const char* apszDETECTION_RESULTS[] = {"",           "",           "TIMEOUT",    "DEACT",       "LOST_SIGNAL",
                                                 "NO_END_BIT", "LONG_MARKS", "TRNCTD_MSG", "BAD_CHCKSUM", "UNKNOWN",
                                                 "UNKNOWN",    "BAD_PARITY", "BAD_CRC",    "BAD_STD",     "UNKNOWN"};

constexpr uint16_t uSINGLE_DATA_MESSAGE = 0x04;
constexpr uint16_t uMULTIPLE_DATA_MESSAGE = 0x80;
constexpr size_t uMAX_MESSAGE_SIZE = 1021;
constexpr size_t uTIME_SIZE = CCallerIdInfo::CALLERID_TIME_STR_LENGTH;

// The parameters of a multiple data message.
constexpr struct
{
    uint8_t m_uType;
    // Applied twice: to the raw length, where a misfit rejects the message, and to the text after
    // ToText has cut it, where a misfit only leaves the parameter out.
    size_t m_uMinSize;
    size_t m_uMaxSize;
    bool (CCallerIdInfo::*m_pfnSet)(const CString&);
} astPARAMETERS[] = {
    {1, uTIME_SIZE, uTIME_SIZE, &CCallerIdInfo::SetTime},
    {2, 0, 31, &CCallerIdInfo::SetNumber},
    {3, 0, 31, &CCallerIdInfo::SetNumber},
    {4, 0, 1, &CCallerIdInfo::SetNumber}, // Why there is none.
    {7, 0, 59, &CCallerIdInfo::SetName},
    {8, 0, 1, &CCallerIdInfo::SetName},
};

// What the exchange sends ends up in SIP headers and traces: it ends at a character that cannot be shown.
CString ToText(std::span<const uint8_t> bytes)
{
    // The bytes are compared unsigned, so 0xE9 counts as 233 and stays in the text, while a line
    // feed (10) ends it.
    const auto itEnd = std::ranges::find_if(bytes, [](uint8_t uByte) { return uByte < ' '; });
    return CString(std::string_view(reinterpret_cast<const char*>(bytes.data()), itEnd - bytes.begin()));
}

// Walks through records of type, length and value. For example 2, 3, '1', '2', '3' sets the number
// to "123". Types that are not in the table are skipped. On failure the fields set so far stay in
// rCallId, so the caller must discard it.
bool DecodeParameters(std::span<const uint8_t> bytes, CCallerIdInfo& rCallId)
{
    for (CByteReader reader(bytes); reader.GetRemaining() > 0;)
    {
        const uint8_t uType = reader.Read();
        const std::span<const uint8_t> value = reader.ReadBytes(reader.Read());
        // One check covers the three reads above; it has to come before the value is used, since a
        // length may point past the end of the message.
        if (reader.HasFailed())
        {
            return false;
        }
        for (const auto& rstParameter : astPARAMETERS)
        {
            if (rstParameter.m_uType != uType)
            {
                continue;
            }
            if (value.size() < rstParameter.m_uMinSize || value.size() > rstParameter.m_uMaxSize)
            {
                return false;
            }
            const CString strValue = ToText(value);
            // A time that was cut short is dropped here while the rest of the message still
            // counts. With a minimum of 0 even an empty text is passed on.
            if (strValue.GetSize() >= rstParameter.m_uMinSize)
            {
                (rCallId.*rstParameter.m_pfnSet)(strValue);
            }
        }
    }
    return true;
}

// A single data message is a time of fixed size followed by the number, so it needs at least one
// byte beyond the time. Shorter ones, and other message types, fall through to the second return
// and give false.
bool DecodeCallerId(uint16_t uMessageType, std::span<const uint8_t> bytes, CCallerIdInfo& rCallId)
{
    if (uMessageType == uSINGLE_DATA_MESSAGE && bytes.size() > uTIME_SIZE)
    {
        const CString strTime = ToText(bytes.first(uTIME_SIZE));
        // A partly readable time is replaced by an empty one, so that half a time is not passed
        // on; the number is decoded regardless.
        rCallId.SetTime(strTime.GetSize() == uTIME_SIZE ? strTime : "");
        return rCallId.SetNumber(ToText(bytes.subspan(uTIME_SIZE)));
    }
    return uMessageType == uMULTIPLE_DATA_MESSAGE && bytes.size() <= uMAX_MESSAGE_SIZE &&
           DecodeParameters(bytes, rCallId);
}

} // namespace

CPstnEndPoint::CPstnEndPoint(unsigned uIndex, CDsp* pDsp, const SLinePort& rPort, const SEndPointContext& rContext)
    : CAnalogEndPoint(uIndex,
                      {eEND_POINT_FXO, ePACKAGE_PSTN_END_POINT, &CCountryProperty::SCountry::m_stFxoGains,
                       HWSDK_DaaSetGain, HWSDK_DaaSetCompanding},
                      pDsp, rPort, rContext),
      m_toneAnalyserMgr(rContext.m_pTimerService, GetNumber())
{
}

// Calls the given member of the manager with this end point's number as the first argument.
// Without a manager the event is traced and lost; it is not kept for a manager set later.
template <typename TEvent, typename... TArguments>
void CPstnEndPoint::Tell(const char* pszEvent, TEvent pfnEvent, const TArguments&... arguments)
{
    if (m_pPstnMgr == nullptr)
    {
        PstnTrace(eTRACE_DEBUG, "EP%d No manager to send event %s.", pszEvent);
        return;
    }
    (m_pPstnMgr->*pfnEvent)(GetNumber(), arguments...);
}

// Both pointers must change together: Tell uses the first, but detected tones go from
// m_toneAnalyserMgr straight to the second.
void CPstnEndPoint::SetPstnMgr(IPstnMgr* pMgr)
{
    m_pPstnMgr = pMgr;
    m_toneAnalyserMgr.SetToneMgr(pMgr);
}

bool CPstnEndPoint::IsInService() const
{
    return GetSettings().m_uDualPortRole == 0;
}

void CPstnEndPoint::ConfigureLine()
{
    // With a driver the parameters are handed over as a whole; without one the country and both
    // gains are written to the chip here.
    if (HasDriver())
    {
        WriteLineParameters();
        return;
    }
    CheckChip(HWSDK_DaaSetCountry(ESlicCountry(GetCountry().m_uSlicCountry), m_rPort.m_uCasIndex));
    CheckChip(HWSDK_DaaSetGain(eSLIC_GAIN_INPUT, 0, m_rPort.m_uCasIndex));
    CheckChip(HWSDK_DaaSetGain(eSLIC_GAIN_OUTPUT, 0, m_rPort.m_uCasIndex));
}

void CPstnEndPoint::RegisterToCas()
{
    PstnTrace(eTRACE_DEBUG, "EP%d Register PSTN to CAS (CasIndex=%d)", m_rPort.m_uCasIndex);
    if (const int nStatus =
            send_CAS_cmd(eCAS_CMD_CONFIGURE, eCAS_MODE_PSTN, static_cast<uint16_t>(m_rPort.m_uCasIndex)))
    {
        PstnTrace(eTRACE_ERROR, "EP%d HAPI_CAS_CONFIG fail status:%d", nStatus);
    }
}

void CPstnEndPoint::ConfigureCas()
{
    SendCasProfile(MakeCasProfile({{0x1E0A, 10}}));
}

void CPstnEndPoint::SendCasFlashTiming()
{
    PstnTrace(eTRACE_DEBUG, "EP%d Cannot configure flash timing.");
}

// Prepares the tone analysers, goes off hook and then reports the line as taken. Taking it before
// the answer guard has run out gives a warning but is not refused.
void CPstnEndPoint::TakeLine()
{
    PstnTrace(eTRACE_DEBUG, "EP%d TakeLine");
    if (GetAnswerGuardMs(CTimer::GetSystemUpTimeMs()) != 0)
    {
        PstnTrace(eTRACE_WARNING, "EP%d didn't wait long enough before takeline!");
    }
    if (!IsInService())
    {
        return;
    }

    // Listening starts before the line goes off hook, so that the first edge of a dial tone
    // already meets an analyser.
    ListenFor(DIALTONE, true);
    ListenFor(FAR_END_DISCONNECT, IsVoiceStarted());
    if (IsVoiceStarted())
    {
        DoubtDialTone();
    }
    if (HasDriver())
    {
        SendToDriver(eFXX_SIGNALING_OFF_HOOK);
    }
    else if (SendCasProfile(MakeCasProfile({{0x3E2F, 10}})) != 0)
    {
        PstnTrace(eTRACE_ERROR, "EP%d TakeLine failed!");
    }
    m_bOnHook = false;
    // With this setting the line counts as taken when loop current flows, so the event is left to
    // CasEvent or to the driver's off-hook message.
    if (!Provision().GetLineSettings().m_bFxoTakenByLoopCurrent)
    {
        Tell("LineTakenA", &IPstnMgr::LineTakenA);
    }
}

void CPstnEndPoint::ReleaseLine()
{
    PstnTrace(eTRACE_DEBUG, "EP%d ReleaseLine");
    // Cleared before the service check, so that a line out of service does not keep a ring or a
    // pending detection either.
    m_bDetectingCallerId = m_bRinging = false;
    if (!IsInService())
    {
        return;
    }

    if (HasDriver())
    {
        SendToDriver(eFXX_SIGNALING_ON_HOOK);
    }
    else
    {
        if (SendCasProfile(MakeCasProfile({{0x1E1A, 10}})) != 0)
        {
            PstnTrace(eTRACE_ERROR, "EP%d ReleaseLine failed!");
        }
        // Without an edge time the next RingOn starts a new call, with a full guard and no old
        // digits, even if it comes within the longest ring pause.
        m_uLastRingEdgeMs.reset();
    }
    m_bOnHook = true;
    m_strCallerIdDigits.EraseAll();
    ListenFor(DIALTONE, false); // What was half heard must not count for the next call.
    ListenFor(FAR_END_DISCONNECT, false);
}

void CPstnEndPoint::GenerateFlash(bool bFromRtp)
{
    // A flash relayed from the network needs the option; one asked for locally does not.
    if (bFromRtp && !GetAppliedOptions().m_bRtpFlashGen)
    {
        PstnTrace(eTRACE_DEBUG, "EP%d Rtp Flash Relay ignored");
        return;
    }
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    // Without a driver, requests too close together are dropped: one 600 ms after the last flash
    // is ignored, one after 601 ms goes out. A dropped request leaves m_uLastFlashMs alone, so
    // repeated requests cannot put off the next flash for ever.
    if (!HasDriver() && uNowMs - m_uLastFlashMs <= uFLASH_SPACING_MS)
    {
        return;
    }
    m_uLastFlashMs = uNowMs;

    PstnTrace(eTRACE_DEBUG, "EP%d GenerateFlash (fromRtp=%d)", bFromRtp);
    ListenFor(DIALTONE, false); // The one that follows was asked for.
    if (HasDriver())
    {
        SendToDriver(eFXX_SIGNALING_FLASH_HOOK);
    }
    else if (const int nStatus = SendCasProfile(MakeCasProfile({{0x020A, 500}, {0x3E4F, 10}})))
    {
        PstnTrace(eTRACE_ERROR, "EP%d GenerateFlash failed %d", nStatus);
    }
}

// Takes the driver's messages. On hook and the start of a power denial both mean that the far end
// has gone; types not listed go to the base class.
void CPstnEndPoint::ReceiveSignalingMsg(const SFxxSignalingMsg& rstMessage)
{
    const auto trace = [this](const char* pszText) { PstnTrace(eTRACE_DEBUG, "EP%d %s", pszText); };
    switch (rstMessage.m_eType)
    {
    case eFXX_SIGNALING_ON_HOOK:
        trace("On hook");
        return FarEndGone();
    case eFXX_SIGNALING_OFF_HOOK:
        trace("Off hook");
        return Tell("LineTakenA", &IPstnMgr::LineTakenA);
    case eFXX_SIGNALING_FLASH_HOOK:
        trace("Flash hook terminated");
        return Tell("FlashTerminatedA", &IPstnMgr::FlashTerminatedA);
    case eFXX_SIGNALING_START_RING:
        return RingOn();
    case eFXX_SIGNALING_STOP_RING:
        return RingOff();
    case eFXX_SIGNALING_SPLASH_RING:
        return trace("Splash ring");
    case eFXX_SIGNALING_POWER_DENIAL:
        // The first value tells start from end: uFXX_UNTIL_FURTHER_NOTICE starts the denial and 0
        // ends it. Only the start is reported to the manager.
        if (rstMessage.m_auValues[0] != uFXX_UNTIL_FURTHER_NOTICE)
        {
            JX_ASSERT(rstMessage.m_auValues[0] == 0);
            return trace("Power denial end");
        }
        trace("Power denial start");
        return FarEndGone();
    case eFXX_SIGNALING_START_METERING:
        return trace("Metering pulse On");
    case eFXX_SIGNALING_STOP_METERING:
        return trace("Metering pulse Off");
    case eFXX_SIGNALING_POWER_PROTECTION_START:
        return trace("Power protection started");
    case eFXX_SIGNALING_POWER_PROTECTION_END:
        return trace("Power protection ended");
    case eFXX_SIGNALING_POLARITY_NORMAL:
        return trace("Battery Polarity Normal");
    case eFXX_SIGNALING_POLARITY_REVERSED:
        return trace("Battery Polarity Reversed");
    default:
        PstnTrace(eTRACE_DEBUG, "EP%d ReceiveSignalingMsg(%d).", rstMessage.m_eType);
        return CAnalogEndPoint::ReceiveSignalingMsg(rstMessage);
    }
}

// State control events concern the hook state, and of these only a finished flash is passed on.
// Detect events tell what was noticed on the line, such as ringing or loop current.
void CPstnEndPoint::CasEvent(const HSZEVT& rstEvent)
{
    const ECasEventCode eCode = GetCasEventCode(rstEvent.m_uData);
    if (rstEvent.m_eType == eCAS_EVENT_STATE_CONTROL)
    {
        if (eCode == eCAS_CODE_ON_HOOK || eCode == eCAS_CODE_OFF_HOOK)
        {
            PstnTrace(eTRACE_DEBUG, "EP%d %s hook", eCode == eCAS_CODE_ON_HOOK ? "On" : "Off");
        }
        else if (eCode != eCAS_CODE_SHORT_OFF_HOOK && JX_ASSERT(eCode == eCAS_CODE_FLASH))
        {
            PstnTrace(eTRACE_DEBUG, "EP%d Flash hook terminated");
            Tell("FlashTerminatedA", &IPstnMgr::FlashTerminatedA);
        }
        return;
    }
    if (!JX_ASSERT(rstEvent.m_eType == eCAS_EVENT_DETECT))
    {
        return;
    }

    switch (eCode)
    {
    case eCAS_CODE_RING_ON:
        return RingOn();
    case eCAS_CODE_RING_OFF:
        return RingOff();
    case eCAS_CODE_LOOP_CURRENT:
    case eCAS_CODE_LOOP_CURRENT_REVERSED:
        PstnTrace(eTRACE_DEBUG, "EP%d Loop current On");
        // Counterpart of TakeLine, which holds back LineTakenA under this same setting.
        if (IsInService() && Provision().GetLineSettings().m_bFxoTakenByLoopCurrent)
        {
            Tell("LineTakenA", &IPstnMgr::LineTakenA);
        }
        return;
    case eCAS_CODE_LOOP_CURRENT_OFF:
        PstnTrace(eTRACE_DEBUG, "EP%d Loop current Off");
        return FarEndGone();
    default:
        // These codes are expected here and need no action; other ones are asserted and traced.
        if (!JX_ASSERT(eCode == eCAS_CODE_ON_HOOK || eCode == eCAS_CODE_OFF_HOOK || eCode == eCAS_CODE_RINGING_ENDED))
        {
            PstnTrace(eTRACE_ERROR, "EP%d Unhandled CAS event = %d", eCode);
        }
    }
}

void CPstnEndPoint::FarEndGone()
{
    if (JX_ASSERT(IsInService()))
    {
        Tell("RemotePartyHangupA", &IPstnMgr::RemotePartyHangupA);
    }
}

// Gives what is left of the wait before answering: the rest noted at the last ring edge less the
// time since then, but not below 0. With 2000 noted, 500 ms later gives 1500 and 9000 ms later
// gives 0. Limiting the elapsed time first keeps both the subtraction and the cast in range.
unsigned CPstnEndPoint::GetAnswerGuardMs(uint64_t uNowMs) const
{
    const uint64_t uSinceEdgeMs = uNowMs - m_uLastRingEdgeMs.value_or(0);
    return m_uAnswerGuardMs - static_cast<unsigned>(std::min<uint64_t>(uSinceEdgeMs, m_uAnswerGuardMs));
}

// Handles the start of a burst. With a wait of 2000 ms, a ring at 10000 reports a guard of 2000;
// if it stops at 11000, 1000 is left; the next burst at 14000 is within the longest pause, so the
// 3000 ms use up the rest and 0 is reported.
void CPstnEndPoint::RingOn()
{
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    if (m_uLastRingEdgeMs && uNowMs - *m_uLastRingEdgeMs <= uLONGEST_RING_PAUSE_MS)
    {
        // Must run before m_uLastRingEdgeMs is overwritten, since the time since the old edge is
        // subtracted.
        m_uAnswerGuardMs = GetAnswerGuardMs(uNowMs);
    }
    else
    {
        m_uAnswerGuardMs = Provision().GetLineSettings().m_uFxoWaitBeforeAnsweringMs;
        // Digits left from an earlier call would otherwise be put in front of this caller's
        // number.
        m_strCallerIdDigits.EraseAll();
    }
    m_uLastRingEdgeMs = uNowMs;

    m_bRinging = true;
    // With the channel closed nothing is asked for yet; OpenChannel does it later if the burst
    // still lasts.
    if (IsChannelOpen())
    {
        StartCallerIdDetection();
    }
    if (JX_ASSERT(IsInService()))
    {
        PstnTrace(eTRACE_DEBUG, "EP%d Ring On");
        Tell("RingOnDetectA", &IPstnMgr::RingOnDetectA, m_uAnswerGuardMs);
    }
}

// Notes the rest of the guard and then the new edge, in that order. A caller identity detection
// that is under way is left running through the pause.
void CPstnEndPoint::RingOff()
{
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    m_bRinging = false;
    m_uAnswerGuardMs = GetAnswerGuardMs(uNowMs);
    m_uLastRingEdgeMs = uNowMs;
    PstnTrace(eTRACE_DEBUG, "EP%d Ring Off");
    Tell("RingOffDetectA", &IPstnMgr::RingOffDetectA);
}

bool CPstnEndPoint::OpenChannel()
{
    if (!CAnalogEndPoint::OpenChannel())
    {
        return false;
    }
    // A flag left from an earlier opening would make StartCallerIdDetection return at once, so it
    // is cleared first. The request goes out only when the channel opens during a burst.
    m_bDetectingCallerId = false;
    StartCallerIdDetection();
    return true;
}

void CPstnEndPoint::EnterPreVoiceMode()
{
    CAnalogEndPoint::EnterPreVoiceMode();
    DetectTones();
}

// The analysers are set up before the base class starts the voice. DoubtDialTone tightens a dial
// tone that is being listened for, but does not add one.
void CPstnEndPoint::StartVoiceCommunication(const CConnectionOptions& rOptions)
{
    JX_ASSERT(!IsVoiceStarted());
    ListenFor(FAR_END_DISCONNECT, true);
    DoubtDialTone();
    CAnalogEndPoint::StartVoiceCommunication(rOptions);
}

void CPstnEndPoint::OnVoiceStarted()
{
    // A report time of 0 means that there was no former report, so the first one of this call is
    // not measured against one from the call before.
    m_uLastSilenceReportMs = m_uSilenceMs = 0;
    DetectSilence();
    DetectTones();
}

void CPstnEndPoint::StopVoiceCommunication()
{
    if (IsInVoiceOrPreVoice())
    {
        // The mask names the detector while .enable stays zero, which switches it off. This has to
        // happen before the base class ends the voice mode that the condition above asks for.
        for (const uint32_t uDetector : {1u << uTONE_CALL_PROGRESS, DIM_TONE_DETECT::SILENCE})
        {
            const DIM_TONE_DETECT stOff{.valid_params = 2, .tones = uDetector};
            ConfigureVoice({.tone_detect = &stOff});
        }
    }
    CAnalogEndPoint::StopVoiceCommunication();
}

void CPstnEndPoint::PlayTone(CToneProfile::EEndPointTone eTone, bool bTowardsTelephony, bool bTowardsPacket)
{
    ListenFor(FAR_END_DISCONNECT, true);
    // The line may hear itself, and many of its own tones are like a dial tone.
    eTone == CToneProfile::eTONE_RINGBACK ? DoubtDialTone() : ListenFor(DIALTONE, false);
    CAnalogEndPoint::PlayTone(eTone, bTowardsTelephony, bTowardsPacket);
}

// A tone that it listens for already may be half heard.
void CPstnEndPoint::ListenFor(EToneDetectionTypeMsg eType, bool bListen)
{
    if (!bListen)
    {
        // Removing the analyser also drops its progress and the stricter limits set by
        // DoubtDialTone; a later call with true starts from the provisioned values.
        m_toneAnalyserMgr.RemoveTone(eType);
        return;
    }
    const CLineEngineProvision::SLineSettings stLines = Provision().GetLineSettings();
    const auto& rstTone = eType == DIALTONE ? stLines.m_stDialTone : stLines.m_stDisconnectTone;
    // An analyser that is already there keeps its progress and limits. A tone whose first
    // frequency is 0 is not provisioned, and nothing listens for it.
    if (m_toneAnalyserMgr.FindTone(eType) == nullptr && rstTone.m_uFrequency1 != 0)
    {
        m_toneAnalyserMgr.AddTone(eType, rstTone);
        PstnTrace(eTRACE_DEBUG, "EP%d Set Tone Detection to %s(%d)",
                  eType == DIALTONE ? "DIALTONE" : "FAR_END_DISCONNECT", eType);
    }
}

// Beside voices and ring-back a short one may be chance.
void CPstnEndPoint::DoubtDialTone()
{
    if (CToneAnalyser* const pDialTone = m_toneAnalyserMgr.FindTone(DIALTONE))
    {
        pDialTone->MakeSure();
    }
}

void CPstnEndPoint::DetectTones()
{
    // Called on entering pre-voice and again once voice has started, so the detector is configured
    // in both modes.
    if (!IsInVoiceOrPreVoice())
    {
        return;
    }
    PstnTrace(eTRACE_DEBUG, "EP%d TONE detection enabled.");
    const DIM_TONE_DETECT stDetection{.valid_params = 2,
                                      .tones = 1 << uTONE_CALL_PROGRESS,
                                      .enable = 1 << uTONE_CALL_PROGRESS,
                                      .single_tone = {-37, 150, 0, 250, 700}};
    ConfigureVoice({.tone_detect = &stDetection});
}

// The DSP reports one period, and must then be asked again.
void CPstnEndPoint::DetectSilence()
{
    if (!IsInVoiceOrPreVoice())
    {
        return;
    }
    PstnTrace(eTRACE_DEBUG, "EP%d SILENCE detection enabled.");
    const DIM_TONE_DETECT stDetection{.valid_params = 2,
                                      .tones = DIM_TONE_DETECT::SILENCE,
                                      .enable = DIM_TONE_DETECT::SILENCE,
                                      .single_tone = {GetSettings().m_nSilenceThresholdDb, uSILENCE_PERIOD_MS}};
    ConfigureVoice({.tone_detect = &stDetection});
}

// Call progress edges go to the cadence analysers; other codes are left to the base class.
void CPstnEndPoint::ToneDetected(const DIM_TONE_IND& rstTone)
{
    rstTone.code == uTONE_CALL_PROGRESS ? m_toneAnalyserMgr.ProcessToneDetectEvent(rstTone)
                                        : CAnalogEndPoint::ToneDetected(rstTone);
}

// Adds up periods of 5000 ms until the provisioned silence is reached. With a limit of 12000 the
// first event goes out at the third report with 15000; if the silence goes on, the next report
// sends 20000, because the sum is not cleared.
void CPstnEndPoint::SilencePeriodDetected()
{
    if (!IsVoiceStarted())
    {
        return;
    }
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    const uint64_t uFormerMs = std::exchange(m_uLastSilenceReportMs, uNowMs);
    // A late report means that there was sound in between. Reports at 20000 and 27000 are 7000 ms
    // apart, so the sum returns to 0 and this report makes it 5000.
    if (uFormerMs != 0 && uNowMs - uFormerMs >= uSILENCE_PERIOD_MS + uSILENCE_REPORT_SLACK_MS)
    {
        PstnTrace(
            eTRACE_DEBUG,
            "EP%d SilencePeriodDetected: expected elapsed time exceeded (%lld > %d). Resets the silence detection.",
            static_cast<long long>(uNowMs - uFormerMs), uSILENCE_PERIOD_MS);
        m_uSilenceMs = 0;
    }
    m_uSilenceMs += uSILENCE_PERIOD_MS;
    PstnTrace(eTRACE_DEBUG, "EP%d SilencePeriodDetected: continuous silence detected so far = %d ms.", m_uSilenceMs);

    if (m_uSilenceMs >= GetSettings().m_uSilenceMs)
    {
        PstnTrace(eTRACE_DEBUG, "EP%d SilencePeriodDetected: sending event after %d ms.", m_uSilenceMs);
        Tell("SilencePeriodDetectedA", &IPstnMgr::SilencePeriodDetectedA, m_uSilenceMs, m_uSilenceMs);
    }
    DetectSilence();
}

// While a burst rings, for one whole cadence.
void CPstnEndPoint::StartCallerIdDetection()
{
    if (!m_bRinging || m_bDetectingCallerId)
    {
        return;
    }
    // The flag stays false here, so that the attempt can be repeated when the channel opens.
    if (!IsChannelOpen())
    {
        PstnTrace(eTRACE_DEBUG, "EP%d Cannot initiate the STD Bell Caller ID detection since the channel is not open.");
        return;
    }
    PstnTrace(eTRACE_DEBUG, "EP%d Initiate the STD Bell caller-ID detection.");
    const auto& rauRing = CCountryProperty::GetBasicCountry(Provision().GetLineSettings().m_eCountry).m_auRing;
    // The options carry the sum of the four ring values as the length of the cadence: 2000, 4000,
    // 0 and 0 would give 6000. The sum has to fit in 16 bits.
    const DIM_VBD_REQ stRequest{.std_type = 1,
                                .action = DIM_VBD_REQ::DETECT,
                                .valid_params = 0xE,
                                .on_hook = true,
                                .options = static_cast<uint16_t>(rauRing[0] + rauRing[1] + rauRing[2] + rauRing[3])};
    // Set only when the DSP accepted the request; after a refusal the next burst may try again.
    m_bDetectingCallerId = JX_ASSERT(SendGenerationRequest(DIM_GEN_ELEMENT(&stRequest)) == DIM_OK);
}

void CPstnEndPoint::VbdDetectionResult(uint16_t uResult, uint16_t uMessageType, std::span<const uint8_t> bytes)
{
    // An interim report: the request is still running, so m_bDetectingCallerId must stay set or a
    // second one could be sent.
    if (uResult == uHEARING_BEGUN)
    {
        return;
    }
    m_bDetectingCallerId = false;

    CCallerIdInfo callId;
    if (uResult != uHEARD_WHOLE)
    {
        PstnTrace(eTRACE_DEBUG, "EP%d Caller ID detection result error: %s (%d)",
                  apszDETECTION_RESULTS[std::min<size_t>(uResult, std::size(apszDETECTION_RESULTS) - 1)], uResult);
    }
    else if (!DecodeCallerId(uMessageType, bytes, callId))
    {
        PstnTrace(eTRACE_DEBUG, "EP%d Caller ID not decoded : data=%s", SHexText(bytes).m_szText);
    }
    else
    {
        PstnTrace(eTRACE_DEBUG, "EP%d Caller ID detected: %s,%s,%s", callId.GetName().CStr(), callId.GetNumber().CStr(),
                  callId.GetTime().CStr());
        Tell("CallerIdDetectedA", &IPstnMgr::CallerIdDetectedA, callId);
        return;
    }
    // Reached after an error or an undecodable message. It asks again only if the burst still
    // lasts, since StartCallerIdDetection checks m_bRinging.
    StartCallerIdDetection();
}

// Gathers the digits that arrive on hook and decodes the whole string anew after each one. This
// applies only in countries whose caller identity is sent as DTMF.
void CPstnEndPoint::CollectCallerIdDigit(char cDigit)
{
    const CCallerIdInfo::EModulationType eModulation =
        CCountryProperty::GetBasicCountry(Provision().GetLineSettings().m_eCountry).m_stCallerId.m_eModulation;
    if (!CCallerIdInfo::IsModulationDtmfBased(eModulation))
    {
        return;
    }
    m_strCallerIdDigits += cDigit;

    CCallerIdInfo callId;
    callId.SetNumber("");
    callId.SetModulationType(eModulation);
    const CCallerIdInfo::EDtmfDecoding eDecoding = callId.ConvertDtmfCallerIdToNumber(m_strCallerIdDigits);
    // Only an incomplete number is worth keeping. A complete or unusable one is cleared, as is one
    // still incomplete at 30 digits, so that the next number starts empty.
    if (eDecoding != CCallerIdInfo::eDTMF_INCOMPLETE || m_strCallerIdDigits.GetSize() >= uMAX_CALLER_ID_DIGITS)
    {
        m_strCallerIdDigits.EraseAll();
    }
    if (eDecoding == CCallerIdInfo::eDTMF_COMPLETE)
    {
        PstnTrace(eTRACE_DEBUG, "EP%d DTMF Caller ID detected: %s,%s,%s", callId.GetName().CStr(),
                  callId.GetNumber().CStr(), callId.GetTime().CStr());
        Tell("CallerIdDetectedA", &IPstnMgr::CallerIdDetectedA, callId);
    }
}

void CPstnEndPoint::DigitDetected(char cDigit, bool bOn)
{
    PstnTrace(eTRACE_DEBUG, "EP%d DTMF %s %c%s", bOn ? "On" : "Off", cDigit,
              m_bOnHook ? ". (On hook: not forwarded to host)" : "");
    // On hook no call is up, so digits can only be a caller's number. Counting just the start of
    // each keeps a digit from being added twice.
    if (m_bOnHook)
    {
        if (bOn)
        {
            CollectCallerIdDigit(cDigit);
        }
        return;
    }
    if (bOn)
    {
        // A digit during the call ends the wait for a dial tone, while the disconnect tone stays
        // of interest.
        ListenFor(DIALTONE, false);
        ListenFor(FAR_END_DISCONNECT, true);
    }
    DtmfEventFilter(cDigit, bOn);
}

void CPstnEndPoint::SendDtmfEventToManager(char cDigit, bool bOn)
{
    bOn ? Tell("DtmfDetectA", &IPstnMgr::DtmfDetectA, cDigit)
        : Tell("DtmfTerminatedA", &IPstnMgr::DtmfTerminatedA, cDigit);
}

void CPstnEndPoint::DigitGenerationDone(uint16_t uStatus)
{
    // After a failure the manager gets no event; it is told only of dialling that ended well.
    if (uStatus != 0)
    {
        PstnTrace(eTRACE_DEBUG, "EP%d Dialing DTMF string error %d.", uStatus);
        return;
    }
    PstnTrace(eTRACE_DEBUG, "EP%d Dialing DTMF string terminated.");
    Tell("DialDtmfStringTerminatedA", &IPstnMgr::DialDtmfStringTerminatedA);
}

} // namespace JxTech
