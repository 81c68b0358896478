#include "EndPoints/CPotsEndPoint.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

namespace
{

// CAS states that last.
constexpr HSZCASPROFILE::SState stCAS_POWER_OFF{0x1E0F, 10};
constexpr HSZCASPROFILE::SState stCAS_IDLE{0x3E00, 10};
constexpr HSZCASPROFILE::SState stCAS_IDLE_NORMAL{0x3E0A, 10};
constexpr HSZCASPROFILE::SState stCAS_ACTIVE{0x9E00, 10};

constexpr uint16_t uCAS_SILENT_LEAD = 0x420A;
constexpr unsigned uCAS_CODE_CALLER_ID_POINT = 8;

constexpr unsigned uPOWER_PROTECTION_S = 60;
constexpr unsigned uPOWER_PROTECTION_MA = 20;

// With the end bit, half a second long.
constexpr uint8_t auFLASH_EVENT[] = {uFLASH_EVENT, 0x80, 0x0F, 0xA0};

} // namespace

CPotsEndPoint::CPotsEndPoint(unsigned uIndex, CDsp* pDsp, const SLinePort& rPort, const SEndPointContext& rContext)
    : CAnalogEndPoint(uIndex,
                      {eEND_POINT_FXS, ePACKAGE_POTS_END_POINT, &CCountryProperty::SCountry::m_stFxsGains,
                       HWSDK_SlicSetGain, HWSDK_SlicSetCompanding},
                      pDsp, rPort, rContext)
{
}

void CPotsEndPoint::SetPotsMgr(IPotsMgr* pMgr)
{
    m_pPotsMgr = pMgr;
    if (pMgr != nullptr && !IsOnHook())
    {
        pMgr->OffHookDetectA(GetNumber());
    }
}

void CPotsEndPoint::ConfigureLine()
{
    if (HasDriver())
    {
        WriteLineParameters();
        return;
    }
    const CLineEngineProvision::SLineSettings stLines = Provision().GetLineSettings();
    const CLineEngineProvision::SEndPointSettings stPort = GetSettings();
    const CCountryProperty::SCountry& rstCountry = GetCountry();
    const unsigned uChip = m_rPort.m_uCasIndex;

    if (m_rPort.m_bLongLoop)
    {
        CheckChip(HWSDK_SlicSetCurrentLimits(true, -3, 20, 25, uChip));
    }
    CheckChip(HWSDK_SlicSetCountry(ESlicCountry(rstCountry.m_uSlicCountry), uChip));
    CheckChip(HWSDK_SlicSetGain(eSLIC_GAIN_INPUT, static_cast<int>(rstCountry.m_stSlicAdjustments.m_dInput), uChip));
    CheckChip(HWSDK_SlicSetGain(eSLIC_GAIN_OUTPUT, static_cast<int>(rstCountry.m_stSlicAdjustments.m_dOutput), uChip));
    SetLoopCurrent(stPort.m_uLoopCurrentMa);
    if (m_rPort.m_bLongLoop)
    {
        SetRingAmplitude(stPort.m_eRingAmplitude);
    }
    CheckChip(HWSDK_SlicTtxConfig(
        stLines.m_eMeterPulse == CLineEngineProvision::eMETER_PULSE_16_KHZ ? eTTX_FREQ_0 : eTTX_FREQ_1, uChip));
}

void CPotsEndPoint::SetLoopCurrent(unsigned uMa)
{
    uMa = uMa != 0 ? uMa : Provision().GetLineSettings().m_uLoopCurrentMa;
    if (HasDriver())
    {
        WriteToLine("loop_current=%u\n", uMa);
        return;
    }
    CheckChip(HWSDK_SlicSetCurrent(uMa, m_rPort.m_uCasIndex));
}

void CPotsEndPoint::SetRingAmplitude(CLineEngineProvision::ERingAmplitude eAmplitude)
{
    if (JX_ASSERT(!HasDriver()) && JX_ASSERT(eAmplitude < CLineEngineProvision::eRING_AMPLITUDE_MAX))
    {
        CheckChip(HWSDK_SlicSetRingAmplitude(ESlicRingAmplitude(eAmplitude), m_rPort.m_uCasIndex));
    }
}

bool CPotsEndPoint::SetHookThresholds(int nActiveMa, int nRingMa)
{
    std::pair<int, int> active;
    std::pair<int, int> ring;
    return !HasDriver() &&
           HWSDK_SlicGetHookThresholdCurrentsLimits(nullptr, nullptr, &active.first, &active.second, &ring.first,
                                                    &ring.second, nullptr, nullptr, nullptr, nullptr,
                                                    m_rPort.m_uCasIndex) == HWSDK_SUCCESS &&
           nActiveMa >= active.first && nActiveMa <= active.second && nRingMa >= ring.first && nRingMa <= ring.second &&
           HWSDK_SlicSetHookThresholdCurrents(2, nActiveMa, nRingMa, 5, 20, m_rPort.m_uCasIndex) == HWSDK_SUCCESS;
}

void CPotsEndPoint::RegisterToCas()
{
    const int status = send_CAS_cmd(eCAS_CMD_CONFIGURE, eCAS_MODE_POTS, static_cast<uint16_t>(m_rPort.m_uCasIndex));
    JX_ASSERT(status == 0);
    SendCasFlashTiming();
}

void CPotsEndPoint::ConfigureCas()
{
    SendCasProfile(MakeCasProfile({stCAS_IDLE_NORMAL}));
}

void CPotsEndPoint::SendCasFlashTiming()
{
    const CCountryProperty::SFlashWindow stFlash = Provision().GetLineSettings().m_stFlash;
    if (const int nStatus = send_CAS_cmd(eCAS_CMD_FLASH_TIME, stFlash.m_uMinMs / 10, stFlash.m_uMaxMs / 10))
    {
        PotsTrace(eTRACE_ERROR, "HAPI_CAS_SET_FLASHDET_TIME fail EP:%d status:%d", nStatus);
    }
}

void CPotsEndPoint::CloseChannel()
{
    CancelVbdGeneration();
    CAnalogEndPoint::CloseChannel();
}

void CPotsEndPoint::ReceiveSignalingMsg(const SFxxSignalingMsg& rstMessage)
{
    const auto trace = [this](const char* pszType) {
        PotsTrace(eTRACE_DEBUG, "EP%d ReceiveSignalingMsg - eFXX_SIGNALING_%s.", pszType);
    };
    switch (rstMessage.m_eType)
    {
    case eFXX_SIGNALING_ON_HOOK:
    case eFXX_SIGNALING_OFF_HOOK:
        return HookStateDetected(rstMessage.m_eType == eFXX_SIGNALING_ON_HOOK);
    case eFXX_SIGNALING_FLASH_HOOK:
        trace("FLASH_HOOK");
        return FlashDetected();
    case eFXX_SIGNALING_START_RING:
        trace("START_RING");
        return Tell("RingOnDetectA", &IPotsMgr::RingOnDetectA);
    case eFXX_SIGNALING_STOP_RING:
        trace("STOP_RING");
        OnDriverRingOff();
        return Tell("RingOffDetectA", &IPotsMgr::RingOffDetectA);
    case eFXX_SIGNALING_SPLASH_RING:
        trace("SPLASH_RING");
        return OnDriverSplashOver();
    case eFXX_SIGNALING_POWER_DENIAL:
        trace("POWER_DENIAL");
        if (m_CallerIdInfoBuffer.GetTransmissionType() == CCallerIdInfo::eONHOOK_NO_RING_QUIET)
        {
            SendCallerId();
        }
        return;
    case eFXX_SIGNALING_ONHOOK_TRANSMIT_START:
        return trace("ONHOOK_TRANSMIT_START");
    case eFXX_SIGNALING_ONHOOK_TRANSMIT_STOP:
        return trace("ONHOOK_TRANSMIT_STOP");
    case eFXX_SIGNALING_POWER_PROTECTION_START:
        return Tell("PowerProtectionStartA", &IPotsMgr::PowerProtectionStartA, uPOWER_PROTECTION_S);
    case eFXX_SIGNALING_POWER_PROTECTION_END:
        return Tell("PowerProtectionEndDetectA", &IPotsMgr::PowerProtectionEndDetectA);
    case eFXX_SIGNALING_POWER_PROTECTION_LOWER_CURRENT:
        return Tell("PowerProtectionLowerILoopDetectA", &IPotsMgr::PowerProtectionLowerILoopDetectA,
                    uPOWER_PROTECTION_MA);
    default:
        return CAnalogEndPoint::ReceiveSignalingMsg(rstMessage);
    }
}

void CPotsEndPoint::CasEvent(const HSZEVT& rstEvent)
{
    const ECasEventCode eCode = GetCasEventCode(rstEvent.m_uData);
    if (rstEvent.m_eType == eCAS_EVENT_PULSE_DIGIT)
    {
        PotsTrace(eTRACE_DEBUG, "EP%d HHEvent - Pulse digit detected.");
        return;
    }
    if (rstEvent.m_eType == eCAS_EVENT_STATE_CONTROL)
    {
        PotsTrace(eTRACE_DEBUG, "EP%d HAPI_CAS_STATECTL_EVENT %d", eCode);
        CasStateEntered(eCode);
        return;
    }

    PotsTrace(eTRACE_DEBUG, "EP%d CAS HAPI_CAS_DETECT_EVENT %d.", eCode);
    if (eCode == eCAS_CODE_ON_HOOK || eCode == eCAS_CODE_OFF_HOOK)
    {
        HookStateDetected(eCode == eCAS_CODE_ON_HOOK);
    }
    else if (eCode == eCAS_CODE_FLASH)
    {
        CasStateEntered(eCode);
    }
    else if (!JX_ASSERT(eCode == eCAS_CODE_SHORT_OFF_HOOK || eCode == eCAS_CODE_LOOP_CURRENT))
    {
        VornDiagnosticTrace(ePACKAGE_POTS_END_POINT, eTRACE_ERROR, "Event %d for POTS not supposed to happen", eCode);
    }
}

void CPotsEndPoint::CasStateEntered(unsigned uCode)
{
    switch (uCode)
    {
    case eCAS_CODE_SHORT_OFF_HOOK:
        PotsTrace(eTRACE_DEBUG, "EP%d HHEvent - Wink detected.");
        break;
    case eCAS_CODE_FLASH:
        PotsTrace(eTRACE_DEBUG, "EP%d HHEvent - Flash detected.");
        FlashDetected();
        break;
    case eCAS_CODE_RING_ON:
        PotsTrace(eTRACE_DEBUG, "EP%d HHEvent - Ring on detected.");
        Tell("RingOnDetectA", &IPotsMgr::RingOnDetectA);
        break;
    case eCAS_CODE_RING_OFF:
    case eCAS_CODE_RING_OFF + 1:
        if (m_bRinging && std::exchange(m_bInFirstRing, false))
        {
            SendCallerId();
        }
        PotsTrace(eTRACE_DEBUG, "EP%d HHEvent - Ring off detected.");
        Tell("RingOffDetectA", &IPotsMgr::RingOffDetectA);
        break;
    case uCAS_CODE_CALLER_ID_POINT:
        if (IsOnHook())
        {
            SendCallerId();
        }
        break;
    case eCAS_CODE_RINGING_ENDED:
        m_bRinging = false;
        ForgetRingInGroup();
        TransmitPending();
        break;
    default:
        JX_ASSERT(uCode == eCAS_CODE_LOOP_CURRENT_REVERSED || uCode == eCAS_CODE_LOOP_CURRENT_OFF);
    }
}

void CPotsEndPoint::HookStateDetected(bool bOnHook)
{
    constexpr const char* apszEVENTS[] = {"eLHE_ON_HOOK_EVENT", "eLHE_OFF_HOOK_EVENT",
                                          "eLHE_OFF_HOOK_EVENT_POWER_DENIAL"};
    ResetDtmfFilter(); // Else a key that was down as the user hung up is not heard when it begins his next number.
    const ELastHookEvent eFormer =
        std::exchange(m_eLastHookEventSent, bOnHook ? eLHE_ON_HOOK_EVENT : eLHE_OFF_HOOK_EVENT);
    PotsTrace(eTRACE_DEBUG, "EP%d HookStateDetected. bOnHook:%d, m_eLastHookEventSent: %s", bOnHook,
              apszEVENTS[eFormer]);

    if (eFormer == m_eLastHookEventSent)
    {
        PotsTrace(eTRACE_DEBUG, "EP%d Ignoring Double %s hook detection", bOnHook ? "on" : "off");
    }
    else if (bOnHook)
    {
        PotsTrace(eTRACE_DEBUG, "EP%d HHEvent - On hook detected.");
        if (m_bMeterToneOn)
        {
            StopMeterPulse();
        }
        Tell("OnHookDetectA", &IPotsMgr::OnHookDetectA);
    }
    else if (eFormer == eLHE_ON_HOOK_EVENT)
    {
        // A ring that is tripped takes the line there by itself.
        if (!HasDriver() && !m_bRinging)
        {
            SendCasProfile(MakeCasProfile({stCAS_ACTIVE}));
        }
        PotsTrace(eTRACE_DEBUG, "EP%d HHEvent - Off hook detected.");
        m_bRinging = false;
        m_pendingCallId = {};
        ForgetRingInGroup();
        CancelVbdGeneration();
        Tell("OffHookDetectA", &IPotsMgr::OffHookDetectA);
    }
    else if (!HasDriver())
    {
        PotsTrace(eTRACE_DEBUG, "EP%d HHEvent -  eLHE_OFF_HOOK_EVENT_POWER_DENIAL");
        SendCasProfile(MakeCasProfile({stCAS_ACTIVE}));
    }
}

void CPotsEndPoint::FlashDetected()
{
    ResetDtmfFilter();
    if (GetAppliedOptions().m_bRtpFlashTx && GetDspState() == eDSP_STATE_VOICE)
    {
        const DIM_P2P_MSG stEvent{
            .layer = DIM_ENCAP_RTP, .control = 0x8000, .event_space = 4, .payload = auFLASH_EVENT};
        if (const int nError = SendGenerationRequest(DIM_GEN_ELEMENT(&stEvent)))
        {
            PotsTrace(eTRACE_ERROR, "EP%d Send RTP Flash Failed = %d", nError);
        }
    }
    Tell("FlashDetectedA", &IPotsMgr::FlashDetectedA);
}

void CPotsEndPoint::SendDtmfEventToManager(char cDigit, bool bOn)
{
    PotsTrace(eTRACE_DEBUG, "EP%d SendDtmfEventToManager dtmf=%c on=%d.", cDigit, bOn);
    bOn ? Tell("DtmfDetectA", &IPotsMgr::DtmfDetectA, cDigit)
        : Tell("DtmfTerminatedA", &IPotsMgr::DtmfTerminatedA, cDigit);
}

ERingType CPotsEndPoint::GetDefinedRing(ERingType eRingType) const
{
    if (Provision().GetRing(eRingType).m_auMs[0] != 0)
    {
        return eRingType;
    }
    PotsTrace(eTRACE_DEBUG, "EP%d Ring %d is not defined, default to NORMAL_RING", eRingType);
    return RING_NORMAL;
}

void CPotsEndPoint::StartRing(ERingType eRingType)
{
    eRingType = GetDefinedRing(eRingType);
    const CLineEngineProvision::SRing stRing = Provision().GetRing(eRingType);
    m_bRinging = m_bInFirstRing = true;
    PotsTrace(eTRACE_DEBUG, "EP%d StartRing. Profile : %s", stRing.m_pszName);

    if (HasDriver() && eRingType == RING_SPLASH)
    {
        SendToDriver(eFXX_SIGNALING_SPLASH_RING, {stRing.m_auMs[0]});
        return;
    }
    if (HasDriver())
    {
        std::apply([this](auto... uMs) { WriteToLine("ring_tempo=%u-%u-%u-%u-%u-%u-%u-%u", uMs...); }, stRing.m_auMs);
        SendToDriver(eFXX_SIGNALING_START_RING);
        return;
    }

    m_CallerIdInfoBuffer = {};
    HSZCASPROFILE stProfile = Provision().GetRingProfile(eRingType);
    if (eRingType == RING_SPLASH && std::exchange(stProfile.m_astStates[1].m_uDurationMs, 10) != 10)
    {
        PotsTrace(eTRACE_DEBUG, "EP%d StartRing. Splash ring off time set to minimal value");
    }
    PlaceRingInGroup(stProfile, Provision().GetRingInfo(eRingType), {});
    if (const int nStatus = SendWithPolarity(stProfile))
    {
        PotsTrace(eTRACE_ERROR, "EP%d StartRing HAPIPOTSCTLRINGCTL failed (status=%d)", nStatus);
    }
}

void CPotsEndPoint::StopRing()
{
    PotsTrace(eTRACE_DEBUG, "EP%d StopRing");
    StopTimer(eTIMER_ID_RING_AFTER_DATA);
    m_CallerIdInfoBuffer.m_eRingTypeAfterCid = RING_NOT_DEFINED;
    if (!std::exchange(m_bRinging, false))
    {
        PotsTrace(eTRACE_DEBUG, "EP%d StopRing (Nothing done)");
        return;
    }

    StopTimer(eTIMER_ID_DATA_DELAY);
    StopTimer(eTIMER_ID_ALERTING_TONE);
    m_CallerIdInfoBuffer = {};
    if (HasDriver())
    {
        SendToDriver(eFXX_SIGNALING_STOP_RING);
        TransmitPending();
        return;
    }
    ForgetRingInGroup();
    m_pendingCallId = {};
    if (const int nStatus = SendCasProfile(MakeCasProfile({stCAS_IDLE})))
    {
        PotsTrace(eTRACE_ERROR, "EP%d StopRing HAPIPOTSCTLRINGCTL failed (status=%d)", nStatus);
    }
}

void CPotsEndPoint::ForgetRingInGroup()
{
    Provision().GetRingManager().RemoveRingInfo(m_uTcid, true);
}

// Delays the ring so that few phones on the same chips draw power at once, and answers by how many ms.
unsigned CPotsEndPoint::PlaceRingInGroup(HSZCASPROFILE& rstProfile, std::unique_ptr<CRingManager::CRingInfo> pInfo,
                                         const SRingLead& rstLead)
{
    if (pInfo == nullptr)
    {
        return 0;
    }
    ForgetRingInGroup();
    CRingManager& rManager = Provision().GetRingManager();
    const unsigned uOffsetMs = rManager.ComputeRingDelayOffset(
        m_uTcid, m_rPort.m_nSpiIndex, pInfo.get(), rstLead.m_uDelayMs, rstLead.m_uPulseOnMs, rstLead.m_uPulseOffMs);
    if (uOffsetMs != 0)
    {
        Prepend(rstProfile, {{uCAS_SILENT_LEAD, static_cast<uint16_t>(uOffsetMs)}});
    }
    rManager.InsertRingInfo(m_uTcid, std::move(pInfo));
    return uOffsetMs;
}

void CPotsEndPoint::Prepend(HSZCASPROFILE& rstProfile, std::initializer_list<HSZCASPROFILE::SState> states) const
{
    const std::span<HSZCASPROFILE::SState> all = rstProfile.m_astStates;
    if (std::ranges::any_of(all.last(states.size()), &HSZCASPROFILE::SState::m_uWord))
    {
        PotsTrace(eTRACE_ERROR, "EP%d Unable to Shift CAS profile ahead by %zu", states.size());
        return;
    }
    for (HSZCASPROFILE::SState& rstState : all)
    {
        if (rstState.m_uWord != 0 && GetCasNextState(rstState.m_uWord) != uCAS_END_OF_PROFILE)
        {
            rstState.m_uWord = static_cast<uint16_t>(rstState.m_uWord + (states.size() << 9));
        }
    }
    std::shift_right(all.begin(), all.end(), states.size());
    std::ranges::copy(states, all.begin());
}

int CPotsEndPoint::SendWithPolarity(HSZCASPROFILE stProfile)
{
    for (HSZCASPROFILE::SState& rstState : stProfile.m_astStates)
    {
        const ECasSignalling eSignalling = GetCasSignalling(rstState.m_uWord);
        if (m_bLineReversalOn && (eSignalling == eCAS_SIGNAL_NORMAL || eSignalling == eCAS_SIGNAL_REVERSED))
        {
            rstState.m_uWord ^= eCAS_SIGNAL_NORMAL ^ eCAS_SIGNAL_REVERSED;
        }
    }
    return SendCasProfile(stProfile);
}

void CPotsEndPoint::PowerDenial(bool bPowerDown)
{
    if (HasDriver())
    {
        SendToDriver(eFXX_SIGNALING_POWER_DENIAL, {bPowerDown ? uFXX_UNTIL_FURTHER_NOTICE : 0});
    }
    else
    {
        SendCasProfile(MakeCasProfile({bPowerDown ? stCAS_POWER_OFF : stCAS_IDLE_NORMAL}));
    }
    if (!bPowerDown && m_eLastHookEventSent == eLHE_OFF_HOOK_EVENT)
    {
        m_eLastHookEventSent = eLHE_OFF_HOOK_EVENT_POWER_DENIAL;
    }
}

// Without a driver the next profile brings it to the line.
void CPotsEndPoint::TogglePolarity()
{
    m_bLineReversalOn = !m_bLineReversalOn;
    PotsTrace(eTRACE_DEBUG, "EP%d bLineReveralOn state change to : %d", m_bLineReversalOn);
    if (HasDriver())
    {
        WriteToLine("polarity=%s", m_bLineReversalOn ? "reverse" : "normal");
    }
}

void CPotsEndPoint::LineReversal(bool bReversed)
{
    if (bReversed == m_bLineReversalOn)
    {
        return;
    }
    TogglePolarity();
    if (HasDriver())
    {
        return;
    }
    if (std::exchange(m_bRinging, false))
    {
        PotsTrace(eTRACE_WARNING, "EP%d Line Reversal command sent while phone was ringing. Ring is Cancel!");
        ForgetRingInGroup();
    }
    HSZCASPROFILE::SState stState = IsOnHook() ? stCAS_IDLE : stCAS_ACTIVE;
    stState.m_uWord |= bReversed ? eCAS_SIGNAL_REVERSED : eCAS_SIGNAL_NORMAL;
    SendCasProfile(MakeCasProfile({stState}));
}

void CPotsEndPoint::StartMeterPulse(unsigned uPulses, unsigned uOnMs, unsigned uOffMs)
{
    if (!JX_ASSERT(uPulses > 0 && uOnMs >= 80 && uOffMs >= 80))
    {
        return;
    }
    if (IsOnHook())
    {
        PotsTrace(eTRACE_WARNING, "EP%d StartMeterPulse failed. Port is on hook");
        return;
    }
    if (HasDriver())
    {
        SendToDriver(eFXX_SIGNALING_START_METERING, {uPulses, uOnMs, uOffMs});
        return;
    }

    // Pulses join the last sequence that was asked for when they are like it; one other sequence can wait.
    SMeterPulses& rstLast = m_stNextMeterPulses.m_uCount != 0 ? m_stNextMeterPulses : m_stMeterPulses;
    if (rstLast.m_uOnMs == uOnMs && rstLast.m_uOffMs == uOffMs)
    {
        rstLast.m_uCount += uPulses;
    }
    else if (m_stNextMeterPulses.m_uCount == 0)
    {
        m_stNextMeterPulses = {uPulses, uOnMs, uOffMs};
    }
    else
    {
        PotsTrace(eTRACE_WARNING, "EP%d StartMeterPulse failed. NextSequenceBuffer already full!");
    }
    if (!m_bMeterToneOn)
    {
        NextMeterStep();
    }
}

void CPotsEndPoint::NextMeterStep()
{
    const bool bOn = m_bMeterToneOn != true;
    if (bOn && m_stMeterPulses.m_uCount == 0)
    {
        m_stMeterPulses = std::exchange(m_stNextMeterPulses, {});
        if (m_stMeterPulses.m_uCount == 0)
        {
            m_bMeterToneOn.reset();
            return;
        }
    }
    m_stMeterPulses.m_uCount -= bOn;
    m_bMeterToneOn = bOn;
    CheckChip(HWSDK_SlicTtxEnable(bOn ? eTTX_ON : eTTX_OFF, m_rPort.m_uCasIndex));
    StartTimer(eTIMER_ID_METER_PULSE, bOn ? m_stMeterPulses.m_uOnMs : m_stMeterPulses.m_uOffMs);
}

void CPotsEndPoint::StopMeterPulse()
{
    if (HasDriver())
    {
        SendToDriver(eFXX_SIGNALING_STOP_METERING);
        return;
    }
    m_stMeterPulses = m_stNextMeterPulses = {};
    m_bMeterToneOn.reset();
    StopTimer(eTIMER_ID_METER_PULSE);
    CheckChip(HWSDK_SlicTtxEnable(eTTX_OFF, m_rPort.m_uCasIndex));
}

void CPotsEndPoint::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (bStopped)
    {
        return;
    }
    switch (uTimer)
    {
    case eTIMER_ID_METER_PULSE:
        return NextMeterStep();
    case eTIMER_ID_DATA_DELAY:
        if (m_CallerIdInfoBuffer.TransmissionTypeIsOffHook() != IsOnHook())
        {
            SendRawData();
        }
        return;
    case eTIMER_ID_RING_AFTER_DATA:
        return RingAfterData();
    case eTIMER_ID_ALERTING_TONE:
        return PlayAlertingTone();
    case eTIMER_ID_ALERTING_OVERDUE:
        return ToneComplete();
    case eTIMER_ID_RECEIVE_CID_CONFIRMATION:
        PotsTrace(eTRACE_WARNING,
                  "EP%d Timer eTIMER_ID_RECEIVE_CID_CONFIRMATION expired. State=%d Valid=%d DataSent=%d.",
                  m_eCallerIdState, m_CallerIdInfoBuffer.IsValid(), m_CallerIdInfoBuffer.m_bDataSent);
        return EndGeneration(false);
    default:
        return CAnalogEndPoint::EvTimerServiceMgrAwaken(bStopped, uTimer, pOpaque);
    }
}

} // namespace JxTech
