// Caller identity and message waiting toward a phone.

#include "Basic/JxAssert.h"
#include "EndPoints/CPotsEndPoint.h"
#include "Kernel/CTimer.h"

namespace JxTech
{

namespace
{

using enum CCallerIdInfo::ETransmissionType;

// Both limits only lead to a warning in DataTransmission; a longer number or name is still sent.
constexpr unsigned uSTANDARD_MAX_NUMBER = 20;
constexpr unsigned uSTANDARD_MAX_NAME = 50;
constexpr size_t uMAX_RAW_BYTES = 102;
constexpr size_t uFRAME_BYTES = 3; // Type, length and checksum.

constexpr unsigned uQUIET_AFTER_DATA_MS = 300;
constexpr unsigned uPOWER_CUT_MS = 300;
constexpr unsigned uALERTING_LIMIT_MS = 600; // The tone takes 200.
constexpr unsigned uCONFIRMATION_MS = 1500;
// Compared with a strict less-than in DigitDetected, so an answer after 220 ms counts and one
// after 221 ms does not.
constexpr unsigned uANSWER_WINDOW_MS = 221;
constexpr unsigned uMUTE_FOR_ANSWER_MS = 600;

constexpr uint8_t uSTANDARD_BELL = 1;
constexpr uint8_t uSTANDARD_ETSI = 3;

// Durations in a profile have 16 bits. A sum that is too long stops at 65535 instead of wrapping:
// 70000 gives 65535, where a bare cast would give 4464.
uint16_t Ms(unsigned uMs)
{
    return static_cast<uint16_t>(std::min(uMs, 0xFFFFu));
}

} // namespace

// Takes on-hook types only; a request that fails the assertion is dropped without a report. All
// others are stored first, since the alerting, the timers and the DSP events that follow work on
// the stored copy and not on rCallId.
void CPotsEndPoint::DataTransmission(const CCallerIdInfo& rCallId, ERingType eRingType)
{
    PotsTrace(eTRACE_DEBUG, "EP%d DataTransmission TransType: %d ModType: %d", rCallId.GetTransmissionType(),
              rCallId.GetModulationType());
    const bool bWithRing = rCallId.TransmissionTypeIsOnHookWithRing();
    if (!JX_ASSERT(rCallId.IsValid() && (bWithRing || rCallId.TransmissionTypeIsOnHookWithoutRing())))
    {
        return;
    }
    if (rCallId.GetNumber().GetSize() > uSTANDARD_MAX_NUMBER)
    {
        PotsTrace(eTRACE_WARNING, "EP%d Caller ID number is too big (ETSI 300 659-3)");
    }
    if (rCallId.GetName().GetSize() > uSTANDARD_MAX_NAME)
    {
        PotsTrace(eTRACE_WARNING, "EP%d Caller ID name is too big (ETSI 300 659-3)");
    }

    // The newest request wins. This comes before the hook test, so a request that is refused
    // because the handset is lifted still ends the one before it.
    if (m_CallerIdInfoBuffer.IsValid())
    {
        CancelVbdGeneration();
    }
    // The handset was lifted while the request was on its way.
    if (!IsOnHook())
    {
        ReportData(rCallId.m_bIsVmwi, false);
        return;
    }

    // With a driver, whatever arrives during ringing waits. Without one, only a request that
    // brings no ring waits, because a request with a ring sends a whole new ring profile. There is
    // room for one waiting request: a second overwrites the first.
    const bool bMustWait = m_bRinging && (HasDriver() || !bWithRing);
    CCallerIdInfo& rStore = bMustWait ? m_pendingCallId : m_CallerIdInfoBuffer;
    rStore = rCallId;
    rStore.m_bDataSent = false;
    // Only TransmitWithDriver sets this again. Without a driver it stays undefined, as the CAS
    // profile already contains the ring and a second one must not be started after the data.
    rStore.m_eRingTypeAfterCid = RING_NOT_DEFINED;
    if (bMustWait)
    {
        return;
    }
    if (HasDriver())
    {
        TransmitWithDriver(bWithRing ? eRingType : RING_NOT_DEFINED);
    }
    else
    {
        bWithRing ? TransmitWithCasRing(eRingType) : TransmitWithoutCasRing(false);
    }
}

// Does nothing while the handset is lifted, and the request then stays pending. The ring type of a
// request is not stored with it when it has to wait, so with a driver the data go out with
// RING_NOT_DEFINED.
void CPotsEndPoint::TransmitPending()
{
    if (m_pendingCallId.IsValid() && IsOnHook())
    {
        m_CallerIdInfoBuffer = std::exchange(m_pendingCallId, {});
        HasDriver() ? TransmitWithDriver(RING_NOT_DEFINED) : TransmitWithoutCasRing(true);
    }
}

unsigned CPotsEndPoint::GetDataLengthMs() const
{
    const CLineEngineProvision::SDigitTimes stTimes = GetSettings().m_stDtmfTimes;
    return m_CallerIdInfoBuffer.GetCallerIdLengthMs(stTimes.m_uOnMs, stTimes.m_uOffMs);
}

unsigned CPotsEndPoint::GetDataTimeMs() const
{
    return GetDataLengthMs() + m_CallerIdInfoBuffer.GetDelayBetweenAlertingAndData();
}

// With a driver, each step is a separate command: this method starts the alerting, and the end of
// the ring, splash or tone leads to SendCallerId. The ring wanted afterwards is kept in the
// buffer, where RingAfterData finds it.
void CPotsEndPoint::TransmitWithDriver(ERingType eRingType)
{
    if (eRingType == RING_SPLASH)
    {
        PotsTrace(eTRACE_DEBUG, "EP%d Splash ring requested after CID transmission, default to RING_NORMAL");
        eRingType = RING_NORMAL;
    }
    m_CallerIdInfoBuffer.m_eRingTypeAfterCid = eRingType;

    switch (m_CallerIdInfoBuffer.GetTransmissionType())
    {
    case eONHOOK_FIRST_RING:
        // Delay, data and the quiet time must fit into the pause after the first ring. With 1500
        // ms of delay and data, 1800 ms are needed: a pause of 4000 will do, one of 1600 will not,
        // and a splash goes first instead.
        if (GetDataTimeMs() + uQUIET_AFTER_DATA_MS <= Provision().GetRing(GetDefinedRing(eRingType)).m_auMs[1])
        {
            return StartRing(eRingType);
        }
        PotsTrace(eTRACE_DEBUG, "EP%d Adding Ring Pulse since 1st ring off too short. ");
        // The stored type must change along with the plan. OnDriverSplashOver sends the data only
        // for the pulse types, and RingFollowsData denies a later ring to eONHOOK_FIRST_RING.
        m_CallerIdInfoBuffer.SetTransmissionType(eONHOOK_ADDED_RING_PULSE);
        return StartRing(RING_SPLASH);
    case eONHOOK_LINE_REVERSAL_RING_PULSE:
        TogglePolarity();
        [[fallthrough]];
    case eONHOOK_ADDED_RING_PULSE:
    case eONHOOK_RING_PULSE:
    case eONHOOK_NO_RING_RING_PULSE:
        return StartRing(RING_SPLASH);
    case eONHOOK_LINE_REVERSAL_DT_AS:
    case eONHOOK_NO_RING_LINE_REVERSAL_DT_AS:
        TogglePolarity();
        [[fallthrough]];
    case eONHOOK_DT_AS:
    case eONHOOK_NO_RING_DT_AS:
        // On a closed channel no tone could end and carry the sequence on. SendRawData then gives
        // up at once, which reports the failure and starts the ring.
        return IsChannelOpen() ? PlayAlertingTone() : SendRawData();
    case eONHOOK_NO_RING_QUIET:
        return SendToDriver(eFXX_SIGNALING_POWER_DENIAL, {uPOWER_CUT_MS});
    default:
        return SendCallerId();
    }
}

void CPotsEndPoint::OnDriverRingOff()
{
    // The exchange has to stay first in the condition: it uses up the flag, so that the pauses
    // later in the same ringing do not send anything.
    if (!std::exchange(m_bInFirstRing, false) || !m_bRinging ||
        m_CallerIdInfoBuffer.GetTransmissionType() != eONHOOK_FIRST_RING)
    {
        return;
    }
    SendCallerId();
    // The one ring was only there to alert the phone.
    if (m_CallerIdInfoBuffer.IsValid() && m_CallerIdInfoBuffer.GetRingTypeAfterCID() == RING_NOT_DEFINED)
    {
        m_bRinging = false;
        SendToDriver(eFXX_SIGNALING_STOP_RING);
    }
}

void CPotsEndPoint::OnDriverSplashOver()
{
    // Cleared before SendCallerId, which may give up the data and start the real ring from within
    // this call.
    m_bRinging = false;
    const CCallerIdInfo::ETransmissionType eType = m_CallerIdInfoBuffer.GetTransmissionType();
    // The range relies on the order of the enumerators: a type inserted between these two would
    // also have its data sent at the end of the splash. For the other types the splash was a plain
    // ring, and a waiting request can go now.
    if ((eType >= eONHOOK_ADDED_RING_PULSE && eType <= eONHOOK_LINE_REVERSAL_RING_PULSE) ||
        eType == eONHOOK_NO_RING_RING_PULSE)
    {
        SendCallerId();
        return;
    }
    TransmitPending();
}

// Works out what must precede the cadence so that the data have room: a silence, a pulse with its
// pause, or nothing when the cadence's own first pause is long enough. It may also turn the
// polarity and change the stored type, so call it just once for a request.
CPotsEndPoint::SRingLead CPotsEndPoint::MakeRingLead(unsigned uFirstPauseMs)
{
    const std::array<uint16_t, 8> auPulse = Provision().GetRing(RING_SPLASH).m_auMs;
    const unsigned uDataMs = GetDataTimeMs();
    switch (m_CallerIdInfoBuffer.GetTransmissionType())
    {
    case eONHOOK_LINE_REVERSAL_RING_PULSE:
        TogglePolarity();
        return {0, auPulse[0], uDataMs + uQUIET_AFTER_DATA_MS};
    case eONHOOK_LINE_REVERSAL_DT_AS:
        TogglePolarity();
        return {uDataMs + 600};
    case eONHOOK_DT_AS:
        return {uDataMs + 500};
    case eONHOOK_NO_RING_PULSE:
        return {uDataMs + 150};
    case eONHOOK_FIRST_RING:
        if (uDataMs + uQUIET_AFTER_DATA_MS <= uFirstPauseMs)
        {
            return {};
        }
        PotsTrace(eTRACE_DEBUG,
                  "EP%d OnHookDataTransmissionWithRinging. Adding Ring Pulse since 1st ring off too short.");
        m_CallerIdInfoBuffer.SetTransmissionType(eONHOOK_ADDED_RING_PULSE);
        [[fallthrough]];
    default:
        // The pause is never shorter than that of the splash ring itself. With 1200 ms of delay
        // and data, 1500 are needed; if the splash has a pause of 2000, it is 2000.
        return {0, auPulse[0], std::max<unsigned>(uDataMs + uQUIET_AFTER_DATA_MS, auPulse[1])};
    }
}

// Without a driver, lead, data pause and cadence form a single profile, so the ring needs no timer
// after the data. The type of the ring goes into the profile and not into the buffer.
void CPotsEndPoint::TransmitWithCasRing(ERingType eRingType)
{
    if (eRingType == RING_SPLASH || eRingType == RING_NOT_DEFINED)
    {
        PotsTrace(eTRACE_DEBUG, "EP%d Ring %d is not defined OR splash ring, default to RING_NORMAL", eRingType);
        eRingType = RING_NORMAL;
    }
    eRingType = GetDefinedRing(eRingType);
    m_bRinging = m_bInFirstRing = true;

    HSZCASPROFILE stProfile = Provision().GetRingProfile(eRingType);
    // The first pause is read before anything is put in front of the cadence, as the index would
    // then point at another state.
    const SRingLead stLead = MakeRingLead(stProfile.m_astStates[1].m_uDurationMs);
    if (stLead.m_uDelayMs != 0)
    {
        Prepend(stProfile, {{0x420A, Ms(stLead.m_uDelayMs)}});
    }
    else if (stLead.m_uPulseOnMs != 0)
    {
        JX_ASSERT(stLead.m_uPulseOnMs < 2000 && stLead.m_uPulseOffMs < 10000);
        Prepend(stProfile, {{0x4250, Ms(stLead.m_uPulseOnMs)}, {0x446A, Ms(stLead.m_uPulseOffMs)}});
    }
    const unsigned uOffsetMs = PlaceRingInGroup(stProfile, Provision().GetRingInfo(eRingType), stLead);

    const CCallerIdInfo& rData = m_CallerIdInfoBuffer;
    PotsTrace(eTRACE_DEBUG, "EP%d StartRing. Profile : %s, CID : %s,%s,%s,NetworkMsg=%d, Raw (hex) :%s ",
              Provision().GetRing(eRingType).m_pszName, rData.GetName().CStr(), rData.GetNumber().CStr(),
              rData.GetTime().CStr(), rData.GetNetworkMessageSystemStatus(), rData.GetRawData().CStr());
    // With a pulse or an unchanged cadence the ring itself alerts the phone, and nothing more is
    // started here. Only a leading silence needs the tone, or the data, to be started by this
    // method.
    if (SendWithPolarity(stProfile) != 0 || stLead.m_uDelayMs == 0)
    {
        return;
    }
    if (rData.GetTransmissionType() == eONHOOK_NO_RING_PULSE)
    {
        SendCallerId();
    }
    else
    {
        // The ring group can shift the profile by an offset, and the tone has to move with it. An
        // offset of 400 ms starts the timer with 350; one of 80 plays the tone at once.
        uOffsetMs < 100 ? PlayAlertingTone() : StartTimer(eTIMER_ID_ALERTING_TONE, uOffsetMs - 50);
    }
}

// Goes straight to the base class, because the override would hold the tone back if one were still
// marked as playing. ToneComplete then ends the alerting and sends the data.
void CPotsEndPoint::PlayAlertingTone()
{
    const bool bAtOnce = !HasDriver() && m_CallerIdInfoBuffer.GetTransmissionType() == eONHOOK_DT_AS;
    CAnalogEndPoint::PlayTone(bAtOnce ? CToneProfile::eTONE_CID_DT_AS : CToneProfile::eTONE_CID_DELAYED_DT_AS, true,
                              false);
    m_bAlerting = true;
    // A change of mode ends the tone without a report, and the phone would never ring.
    StartTimer(eTIMER_ID_ALERTING_OVERDUE, uALERTING_LIMIT_MS);
}

void CPotsEndPoint::EndAlerting()
{
    StopTimer(eTIMER_ID_ALERTING_OVERDUE);
    // Must be false before the held-up tone is played, or PlayTone would only put it aside again.
    m_bAlerting = false;
    if (const std::optional<SToneRequest> stTone = std::exchange(m_stHeldUpTone, std::nullopt))
    {
        PlayTone(stTone->m_eTone, stTone->m_bTowardsTelephony, stTone->m_bTowardsPacket);
    }
}

void CPotsEndPoint::PlayTone(CToneProfile::EEndPointTone eTone, bool bTowardsTelephony, bool bTowardsPacket)
{
    if (m_bAlerting)
    {
        // Only the latest request is kept; it replaces one that was already waiting.
        m_stHeldUpTone = {eTone, bTowardsTelephony, bTowardsPacket};
        return;
    }
    CAnalogEndPoint::PlayTone(eTone, bTowardsTelephony, bTowardsPacket);
}

void CPotsEndPoint::StopTone()
{
    // Otherwise a tone that has been stopped would still be played once the alerting ends.
    m_stHeldUpTone.reset();
    CAnalogEndPoint::StopTone();
}

// The states with the event code 8 tell when the data are due.
void CPotsEndPoint::TransmitWithoutCasRing(bool bWasPending)
{
    constexpr HSZCASPROFILE::SState stIDLE{0x3E0A, 10};
    const unsigned uDataMs = GetDataTimeMs();
    switch (m_CallerIdInfoBuffer.GetTransmissionType())
    {
    case eONHOOK_NO_RING_QUIET:
        // With 1000 ms of delay and data, the states last 300, 1210 and 10 ms.
        SendWithPolarity(MakeCasProfile({{0x020F, uPOWER_CUT_MS}, {0x448A, Ms(uDataMs + 210)}, stIDLE}));
        break;
    case eONHOOK_NO_RING_LINE_REVERSAL_DT_AS:
        TogglePolarity();
        [[fallthrough]];
    case eONHOOK_NO_RING_DT_AS:
        // No state here has the event code 8: the data follow the end of the alerting tone,
        // through ToneComplete.
        SendWithPolarity(MakeCasProfile({{0x420A, Ms(uDataMs + 440)}, stIDLE}));
        PlayAlertingTone();
        break;
    case eONHOOK_NO_RING_RING_PULSE:
    {
        const uint16_t uPulseMs = Provision().GetRing(RING_SPLASH).m_auMs[0];
        HSZCASPROFILE stProfile =
            MakeCasProfile({{0x4250, uPulseMs}, {0x440A, 10}, {0x468A, Ms(uDataMs + 220)}, stIDLE});
        // The pause given to the group must equal the states after the pulse: 10, data plus 220,
        // and 10 make data plus 240. Change one and the other has to follow.
        PlaceRingInGroup(stProfile, Provision().GetEmptyRingInfo(), {0, uPulseMs, uDataMs + 240});
        SendWithPolarity(stProfile);
        break;
    }
    default:
        // A request that waited comes right after ringing, so it begins with 500 ms instead of 10.
        SendWithPolarity(
            MakeCasProfile({{0x220A, Ms(bWasPending ? 500 : 10)}, {0x448A, 10}, {0x460A, Ms(uDataMs + 220)}, stIDLE}));
    }
}

// Can be called more than once for the same data, since DataWaits turns false as soon as they are
// sent. Data for the DSP's generator first wait out the type's delay, if there is one; digits are
// dialled at once.
void CPotsEndPoint::SendCallerId()
{
    if (!DataWaits())
    {
        return;
    }
    if (!m_CallerIdInfoBuffer.IsModulationDtmfBased())
    {
        if (const unsigned uDelayMs = m_CallerIdInfoBuffer.GetDelayBetweenAlertingAndData())
        {
            StartTimer(eTIMER_ID_DATA_DELAY, uDelayMs);
            return;
        }
        SendRawData();
        PotsTrace(eTRACE_DEBUG, "EP%d HAPI_CLIDTX_START send for");
        return;
    }

    const CLineEngineProvision::SDigitTimes stTimes = GetSettings().m_stDtmfTimes;
    if (!m_CallerIdInfoBuffer.ValidateDtmfDuration(stTimes.m_uOnMs, stTimes.m_uOffMs))
    {
        PotsTrace(eTRACE_WARNING, "EP%d SendCallerID Dtmf duration not in spec on");
    }
    const CString& rstrDigits = m_CallerIdInfoBuffer.GetDtmfData();
    PotsTrace(eTRACE_DEBUG, "EP%d SendCallerID Dtmf dtmf=%s", rstrDigits.CStr());
    if (rstrDigits.IsEmpty() || !IsChannelOpen())
    {
        GiveUpData();
        return;
    }
    // Set before dialling, because DigitGenerationDone recognises the digits of a caller identity
    // by this flag.
    m_CallerIdInfoBuffer.m_bDataSent = true;
    SendOnHookTransmission();
    DialDtmf(rstrDigits, 0, 0, 0);
    ScheduleRingAfterData();
}

void CPotsEndPoint::SendRawData()
{
    if (!DataWaits())
    {
        return;
    }
    if (!IsChannelOpen())
    {
        PotsTrace(eTRACE_WARNING, "EP%d Could not generate caller id, channel is not opened.");
        return GiveUpData();
    }
    if (!IsInVoiceOrPreVoice())
    {
        PotsTrace(eTRACE_WARNING, "EP%d Could not generate caller id, channel is in invalid state (%d)", GetDspState());
        return GiveUpData();
    }
    // The DSP may still be busy with a cancelled request, as CancelVbdGeneration leaves this state
    // alone. The new data stay in the buffer until EndGeneration calls this method again.
    if (m_eCallerIdState != eSENDING_NOTHING)
    {
        m_bDataHeldUp = true;
        return;
    }

    if (const int nError = RequestGeneration())
    {
        PotsTrace(eTRACE_ERROR, "EP%d SendRawData Failed = %d", nError);
        return GiveUpData();
    }
    m_CallerIdInfoBuffer.m_bDataSent = true;
    // The condition is the whole "or" expression: on a line provisioned for DTMF, whatever is sent
    // here is reported as message waiting, even if m_bIsVmwi is false.
    m_eCallerIdState = m_CallerIdInfoBuffer.m_bIsVmwi || IsDtmfProvisioned() ? eSENDING_VMWI : eSENDING_CALLER_ID;
    StartTimer(eTIMER_ID_RECEIVE_CID_CONFIRMATION, uCONFIRMATION_MS);
    ScheduleRingAfterData();
}

int CPotsEndPoint::RequestGeneration()
{
    CCallerIdInfo& rData = m_CallerIdInfoBuffer;
    // Raw data that came with the request take precedence over the separate fields.
    if (rData.GetRawData().IsEmpty())
    {
        rData.ConvertCallerIdDataToRawData();
    }
    rData.ShortenRawData(uMAX_RAW_BYTES);
    PotsTrace(eTRACE_DEBUG, "EP%d RawData = %s", rData.GetRawData().CStr());

    std::array<uint8_t, uMAX_RAW_BYTES + 1> auBytes{};
    const size_t uBytes = rData.GetRawDataByte(auBytes);
    // A frame without payload is refused. This also keeps the subtraction of 2 below from
    // wrapping.
    if (uBytes <= uFRAME_BYTES)
    {
        return DIM_ERR_REFUSED;
    }
    SendOnHookTransmission();

    // The output gain is taken off beforehand. A level of -13.5 with a gain of -4 gives -9.5,
    // which the cast cuts to -9; results outside -63 to -1 are clamped.
    const int nLevelDbm = static_cast<int>(Provision().GetLineSettings().m_dCallerIdLevelDbm - GetOutputGain());
    // The payload starts after type and length, and its length byte is not believed beyond the
    // bytes present: of 10 bytes, a length of 7 gives 7, a length of 20 gives 8. It is a view of
    // auBytes, so the request must not outlive this call.
    const DIM_VBD_REQ stRequest{
        .std_type = rData.GetModulationType() == CCallerIdInfo::eMODULATION_FSK_ETSI ? uSTANDARD_ETSI : uSTANDARD_BELL,
        .action = DIM_VBD_REQ::GENERATE,
        .valid_params = 0xE,
        .level = static_cast<int16_t>(std::clamp(nLevelDbm, -63, -1)),
        .on_hook = !rData.TransmissionTypeIsOffHook(),
        .options = 1,
        .msg_type = auBytes[0],
        .payload = std::span(auBytes).subspan(2, std::min<size_t>(auBytes[1], uBytes - 2))};
    return SendGenerationRequest(DIM_GEN_ELEMENT(&stRequest));
}

void CPotsEndPoint::SendOnHookTransmission()
{
    if (HasDriver() && IsOnHook())
    {
        const unsigned uMs = GetDataLengthMs() + 200;
        PotsTrace(eTRACE_DEBUG, "EP%d Send eFXX_SIGNALING_ONHOOK_TRANSMIT with a duration of %dms.", uMs);
        SendToDriver(eFXX_SIGNALING_ONHOOK_TRANSMIT, {uMs});
    }
}

// After eONHOOK_FIRST_RING the cadence is already running, so no new ring may be started.
bool CPotsEndPoint::RingFollowsData() const
{
    return m_CallerIdInfoBuffer.GetRingTypeAfterCID() != RING_NOT_DEFINED &&
           m_CallerIdInfoBuffer.GetTransmissionType() != eONHOOK_FIRST_RING;
}

void CPotsEndPoint::ScheduleRingAfterData()
{
    if (RingFollowsData())
    {
        StartTimer(eTIMER_ID_RING_AFTER_DATA, GetDataLengthMs() + uQUIET_AFTER_DATA_MS);
    }
}

void CPotsEndPoint::RingAfterData()
{
    // Read before the buffer is emptied, as both the type of the ring and the transmission type
    // are lost with it.
    const ERingType eRingType = RingFollowsData() ? m_CallerIdInfoBuffer.GetRingTypeAfterCID() : RING_NOT_DEFINED;
    m_CallerIdInfoBuffer = {};
    if (eRingType != RING_NOT_DEFINED)
    {
        StartRing(eRingType);
    }
}

// The phone rings all the same.
void CPotsEndPoint::GiveUpData()
{
    ReportData(m_CallerIdInfoBuffer.m_bIsVmwi, false);
    RingAfterData();
}

void CPotsEndPoint::ReportData(bool bVmwi, bool bSuccess)
{
    bVmwi ? Tell("VmwiTerminatedA", &IPotsMgr::VmwiTerminatedA, bSuccess)
          : Tell("CallerIdTerminatedA", &IPotsMgr::CallerIdTerminatedA, bSuccess);
}

void CPotsEndPoint::ForgetSentData()
{
    // While a ring is still due, the buffer has to stay: RingAfterData takes the ring type from it
    // and empties it then.
    if (m_CallerIdInfoBuffer.m_bDataSent && m_CallerIdInfoBuffer.GetRingTypeAfterCID() == RING_NOT_DEFINED)
    {
        m_CallerIdInfoBuffer = {};
    }
}

bool CPotsEndPoint::IsDtmfProvisioned() const
{
    return CCallerIdInfo::IsModulationDtmfBased(Provision().GetLineSettings().m_stCallerId.m_eModulation);
}

void CPotsEndPoint::VbdGenerationEvent(uint16_t uResult)
{
    PotsTrace(eTRACE_DEBUG,
              "EP%d - Received VbdGenerationEvent. m_eCallerIdState == %d. m_CallerIdInfoBuffer.m_bDataSent == %d",
              m_eCallerIdState, m_CallerIdInfoBuffer.m_bDataSent);
    if (uResult != uGENERATION_DONE)
    {
        return;
    }
    if (m_eCallerIdState != eSENDING_NOTHING)
    {
        EndGeneration(true);
    }
    else if (IsDtmfProvisioned())
    {
        ReportData(true, true); // Digits can light no lamp, so the line engine only pretends that it was sent.
    }
}

void CPotsEndPoint::EndGeneration(bool bSuccess)
{
    StopTimer(eTIMER_ID_RECEIVE_CID_CONFIRMATION);
    if (!bSuccess)
    {
        DeactivateGeneration(); // Or the channel would refuse all further data.
    }
    // The state returns to eSENDING_NOTHING before the held-up data are tried, or SendRawData
    // would hold them up once more.
    ReportData(std::exchange(m_eCallerIdState, eSENDING_NOTHING) == eSENDING_VMWI, bSuccess);
    if (std::exchange(m_bDataHeldUp, false))
    {
        SendRawData();
        return;
    }
    ForgetSentData();
}

void CPotsEndPoint::DigitGenerationDone(uint16_t uStatus)
{
    // Digits dialled for other purposes end here too; the flag and the modulation single out those
    // of a caller identity.
    if (m_CallerIdInfoBuffer.m_bDataSent && m_CallerIdInfoBuffer.IsModulationDtmfBased())
    {
        ReportData(m_CallerIdInfoBuffer.m_bIsVmwi, true);
        ForgetSentData();
    }
    if (uStatus != 0)
    {
        PotsTrace(eTRACE_DEBUG, "EP%d Dialing dtmf terminated error %d.", uStatus);
        return;
    }
    PotsTrace(eTRACE_DEBUG, "EP%d Dialing dtmf terminated.");
    Tell("DialDtmfStringTerminatedA", &IPotsMgr::DialDtmfStringTerminatedA);
}

void CPotsEndPoint::DeactivateGeneration()
{
    const DIM_VBD_REQ stRequest{.action = DIM_VBD_REQ::DEACTIVATE};
    // A closed channel has nothing to deactivate and counts as success.
    if (const int nError = IsChannelOpen() ? SendGenerationRequest(DIM_GEN_ELEMENT(&stRequest)) : DIM_OK)
    {
        PotsTrace(eTRACE_ERROR, "EP%d Failed cancelling caller id. Error = %d", nError);
    }
}

// The DSP reports nothing afterwards: the manager hears of it when the confirmation is overdue.
void CPotsEndPoint::CancelVbdGeneration()
{
    PotsTrace(eTRACE_DEBUG, "EP%d Cancelling current VBD generation.");
    DeactivateGeneration();
    // Who has lifted the handset is not to hear the rest.
    if (m_CallerIdInfoBuffer.m_bDataSent && m_CallerIdInfoBuffer.IsModulationDtmfBased())
    {
        StopDialDtmf();
    }
    if (m_bAlerting)
    {
        // The override would also drop the held-up tone, which EndAlerting is still to play below.
        CAnalogEndPoint::StopTone();
    }
    // The confirmation timer is left running and m_eCallerIdState unchanged, so the cancelled
    // request still gets its report, and new data wait until then.
    for (const unsigned uTimer : {eTIMER_ID_DATA_DELAY, eTIMER_ID_RING_AFTER_DATA, eTIMER_ID_ALERTING_TONE})
    {
        StopTimer(uTimer);
    }
    m_CallerIdInfoBuffer = {};
    m_bDataHeldUp = false;
    m_uAlertedAtMs.reset();
    EndAlerting();
}

void CPotsEndPoint::PlayCallWaitingToneWithCid(const CCallerIdInfo& rCallId)
{
    // Stored before the base class is called, so that BuildCwtProfile has it when the marked pause
    // is reached.
    m_callWaitingCallId = rCallId;
    m_callWaitingCallId.m_bDataSent = false;
    m_callWaitingCallId.m_eRingTypeAfterCid = RING_NOT_DEFINED;
    CAnalogEndPoint::PlayCallWaitingToneWithCid(rCallId);
}

// In the pause that is marked for it, a tone asks the phone whether it can show who is waiting.
CToneProfile::SCustomTone CPotsEndPoint::BuildCwtProfile(unsigned& ruDurationMs)
{
    const CToneProfile::SCustomTone stPiece = CAnalogEndPoint::BuildCwtProfile(ruDurationMs);
    const unsigned uMode = stPiece.profile.m_astStates[0].m_uWord & CToneProfile::SState::uMODE_BITS;
    if (uMode != CToneProfile::SState::uCALLER_ID_POINT || !m_callWaitingCallId.IsValid() ||
        !JX_ASSERT(m_callWaitingCallId.TransmissionTypeIsOffHook()))
    {
        return stPiece;
    }
    // ToneComplete decides by the type in this buffer, and SendCallerId sends from it. The stored
    // original keeps m_bDataSent false, so each marked pause can ask again.
    m_CallerIdInfoBuffer = m_callWaitingCallId;
    return Provision().GetToneProfile(m_callWaitingCallId.GetTransmissionType() == eOFFHOOK_TYPE_1
                                          ? CToneProfile::eTONE_CID_DT_AS
                                          : CToneProfile::eTONE_CID_SAS_CAS);
}

void CPotsEndPoint::ToneComplete()
{
    // For on-hook data the end of the tone is the signal to send. Off hook, the phone must answer
    // first, so only the time is noted and DigitDetected continues.
    if (!m_CallerIdInfoBuffer.TransmissionTypeIsOffHook())
    {
        EndAlerting();
        SendCallerId();
        return;
    }
    m_uAlertedAtMs = CTimer::GetSystemUpTimeMs();
    MuteEgress(uMUTE_FOR_ANSWER_MS); // The far end is not to hear the phone's answer.
}

void CPotsEndPoint::DigitDetected(char cDigit, bool bOn)
{
    PotsTrace(eTRACE_DEBUG, "EP%d DTMF %s %c", bOn ? "On" : "Off", cDigit);
    // The first digit that begins after the alerting uses up the time stamp, early or late, so
    // there is one chance per tone. Alerted at 10000, a digit at 10180 sends the data; one at
    // 10300 does not, and is handled as an ordinary digit.
    if (bOn && m_uAlertedAtMs &&
        CTimer::GetSystemUpTimeMs() - *std::exchange(m_uAlertedAtMs, std::nullopt) < uANSWER_WINDOW_MS)
    {
        SendCallerId();
        if (Provision().GetLineSettings().m_bHideAcknowledgeDigit)
        {
            return;
        }
    }
    if (!IsOnHook())
    {
        DtmfEventFilter(cDigit, bOn);
    }
}

} // namespace JxTech
