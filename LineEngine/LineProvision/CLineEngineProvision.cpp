#include "LineProvision/CLineEngineProvision.h"

#include "Basic/JxAssert.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using SState = CToneProfile::SState;
using SCustomToneState = CLineEngineProvision::SCustomToneState;

constexpr uint16_t uPROVISION_ALE_MAX_RING_TEMPO = 30000;
constexpr uint16_t uPROVISION_ALE_MIN_FXS_LOOP_CURRENT = 20;
constexpr uint16_t uPROVISION_ALE_MAX_FXS_LOOP_CURRENT = 32;
constexpr double dPROVISION_ALE_MIN_GAIN = -30;
constexpr double dPROVISION_ALE_MAX_GAIN = 20;
constexpr uint16_t uPROVISION_ALE_MIN_DTMF_LENGTH_MS = 5;
constexpr uint16_t uPROVISION_ALE_MAX_DTMF_LENGTH_MS = 600;

constexpr uint8_t uLONG_LOOP_CURRENT_MA = 22;
constexpr uint16_t uINFO_CUSTOM_TONE = 0x1000;

// By ECallerIdStandard.
constexpr auto astCALLER_ID_STANDARDS = [] {
    using enum CCallerIdInfo::EModulationType;
    using enum CCallerIdInfo::ETransmissionType;
    return std::to_array<CCountryProperty::SCallerIdKinds>({
        {eMODULATION_FSK_BELL, eONHOOK_FIRST_RING, eONHOOK_NO_RING_QUIET, eOFFHOOK_TYPE_2},
        {eMODULATION_FSK_ETSI, eONHOOK_LINE_REVERSAL_DT_AS, eONHOOK_NO_RING_LINE_REVERSAL_DT_AS, eOFFHOOK_TYPE_1},
        {eMODULATION_FSK_ETSI, eONHOOK_FIRST_RING, eONHOOK_NO_RING_DT_AS, eOFFHOOK_TYPE_1},
        {eMODULATION_FSK_ETSI, eONHOOK_LINE_REVERSAL_RING_PULSE, eONHOOK_NO_RING_DT_AS, eOFFHOOK_TYPE_1},
        {eMODULATION_DTMF_ETSI, eONHOOK_FIRST_RING, eONHOOK_NO_RING_QUIET, eOFFHOOK_TYPE_1},
        {eMODULATION_DTMF_A1_C, eONHOOK_NO_RING_PULSE, eONHOOK_NO_RING_QUIET, eOFFHOOK_TYPE_1},
        {eMODULATION_DTMF_A_HASH, eONHOOK_NO_RING_PULSE, eONHOOK_NO_RING_QUIET, eOFFHOOK_TYPE_1},
    });
}();

// The DSP's bit for each bit of the operator's filter.
constexpr uint32_t auSTATISTICS_BITS[] = {0x10, 0x01, 0x20, 0x02, 0x4000, 0, 0x1000, 0x04};

bool IsLoopCurrent(uint16_t uMa)
{
    return uMa >= uPROVISION_ALE_MIN_FXS_LOOP_CURRENT && uMa <= uPROVISION_ALE_MAX_FXS_LOOP_CURRENT;
}

bool IsDigitTime(uint16_t uMs)
{
    return uMs > uPROVISION_ALE_MIN_DTMF_LENGTH_MS && uMs <= uPROVISION_ALE_MAX_DTMF_LENGTH_MS;
}

bool CanBeCustomised(CToneProfile::EEndPointTone eTone)
{
    return (eTone >= CToneProfile::eTONE_SPECIAL_1 && eTone <= CToneProfile::eTONE_SPECIAL_16) ||
           JX_ASSERT(eTone < CToneProfile::MAX_NUMBER_STANDARD_TONE);
}

SState Encode(const SCustomToneState& rstState)
{
    unsigned uWord = rstState.m_eMode == SCustomToneState::eON          ? SState::uTONE_ON
                     : rstState.m_eMode == SCustomToneState::eCALLER_ID ? SState::uCALLER_ID_POINT
                                                                        : 0;
    for (unsigned uIndex = 0; uIndex < CToneProfile::uFREQUENCIES; ++uIndex)
    {
        uWord |= rstState.m_abFrequencies[uIndex] ? SState::uFREQUENCY_1 >> uIndex : 0;
    }
    uWord |= rstState.m_bLoop ? SState::uLOOP : 0;
    uWord |= rstState.m_uDurationMs == 0 ? SState::uSTOP : 0;
    uWord |= (std::max<unsigned>(rstState.m_uNextState, 1) - 1) << SState::uNEXT_SHIFT;
    return {static_cast<uint16_t>(uWord), rstState.m_uDurationMs};
}

SCustomToneState Decode(const SState& rstState)
{
    const bool bLast = rstState.Has(SState::uCONTINUOUS | SState::uSTOP);
    return {rstState.Has(SState::uTONE_ON)           ? SCustomToneState::eON
            : rstState.Has(SState::uCALLER_ID_POINT) ? SCustomToneState::eCALLER_ID
                                                     : SCustomToneState::eOFF,
            {rstState.HasFrequency(0), rstState.HasFrequency(1), rstState.HasFrequency(2), rstState.HasFrequency(3)},
            rstState.Has(SState::uLOOP),
            rstState.m_uDurationMs,
            static_cast<uint16_t>(bLast ? 0 : rstState.GetNext() + 1)};
}

CCountryProperty::SCountryToneDetection MakeToneDetection(EToneDetectionTypeMsg eType, uint16_t uFreq,
                                                          const uint16_t* auCadence, uint16_t uRepetitions)
{
    JX_ASSERT(uFreq >= 350 && uFreq <= 620);
    JX_ASSERT(auCadence[0] > 0);
    CCountryProperty::SCountryToneDetection stTone{.m_uFrequency1 = uFreq, .m_uRepetitions = uRepetitions};
    if (auCadence[1] == 0)
    {
        stTone.m_uContinuousMs = auCadence[0];
        stTone.m_astSteps[0].m_bOn = true;
        return stTone;
    }
    stTone.m_uContinuousMs =
        eType == DIALTONE ? CCountryProperty::uDIAL_TONE_MS : CCountryProperty::uDISCONNECT_TONE_MS;
    for (size_t i = 0; i < stTone.m_astSteps.size(); ++i)
    {
        JX_ASSERT(auCadence[i] < 32768);
        stTone.m_astSteps[i] = {i % 2 == 0 && auCadence[i] != 0, auCadence[i]};
    }
    return stTone;
}

} // namespace

template <typename T, typename TOwner>
void CLineEngineProvision::Set(TOwner& rstOwner, T TOwner::*pField, const std::type_identity_t<T>& rValue)
{
    CMutexLock lock(m_mutex);
    rstOwner.*pField = rValue;
}

template <typename T>
void CLineEngineProvision::SetOfPort(unsigned uEndPointNumber, T SEndPointSettings::*pField,
                                     const std::type_identity_t<T>& rValue)
{
    if (IsPort(uEndPointNumber))
    {
        Set(m_vecEndPoints[uEndPointNumber - 1], pField, rValue);
    }
}

bool CLineEngineProvision::IsPort(unsigned uEndPointNumber) const
{
    return JX_ASSERT((uEndPointNumber - 1) < m_uNumberOfPhysicalPort);
}

CLineEngineProvision::CLineEngineProvision(IProvisionedLineEngine* pLineEngine)
    : m_rLineEngine(*pLineEngine), m_uNumberOfPhysicalPort(pLineEngine->GetNumberOfPhysicalPort()),
      m_vecEndPoints(std::max(m_uNumberOfPhysicalPort, pLineEngine->GetTotalUsableChannelCount()))
{
    for (unsigned uPort = 1; uPort <= m_uNumberOfPhysicalPort; ++uPort)
    {
        const EEndPointType eType = pLineEngine->GetPortType(uPort);
        SEndPointSettings& rstPort = m_vecEndPoints[uPort - 1];
        rstPort.m_bFxsSupport = eType == eEND_POINT_FXS || eType == eEND_POINT_DUAL;
        rstPort.m_teDualPortMode = eType == eEND_POINT_DUAL ? FXS_MODE : FIXED_MODE;
        if (pLineEngine->GetPortLongLoopSupport(uPort))
        {
            rstPort.m_bLongLoopSupport = m_stLines.m_bAnyLongLoop = true;
            rstPort.m_eRingAmplitude = eRING_AMPLITUDE_HIGH;
        }
    }
    for (uint32_t uTone = CToneProfile::MAX_NUMBER_STANDARD_TONE; uTone < CToneProfile::eTONE_COUNT; ++uTone)
    {
        m_tstToneProfile[uTone] = CToneProfile::GetDefaultTone(0, CToneProfile::EEndPointTone(uTone));
    }
    SetDefaultCountry(CCountryProperty::NORTH_AMERICA1);
    SetFxoToneDetectionService(NO_DETECTION, false, false, 0, nullptr, 0);
}

CLineEngineProvision::SLineSettings CLineEngineProvision::GetLineSettings() const
{
    CMutexLock lock(m_mutex);
    return m_stLines;
}

CLineEngineProvision::SMediaSettings CLineEngineProvision::GetMediaSettings() const
{
    CMutexLock lock(m_mutex);
    return m_stMedia;
}

CLineEngineProvision::SEndPointSettings CLineEngineProvision::GetEndPointSettings(unsigned uEndpointNumber) const
{
    CMutexLock lock(m_mutex);
    return JX_ASSERT((uEndpointNumber - 1) < m_vecEndPoints.size()) ? m_vecEndPoints[uEndpointNumber - 1]
                                                                    : SEndPointSettings{};
}

void CLineEngineProvision::SetDefaultCountry(CCountryProperty::ECountry eCountry)
{
    if (!JX_ASSERT(eCountry < CCountryProperty::COUNTRY_CODE_MAX))
    {
        return;
    }
    const CCountryProperty::SBasicCountry& rstBasic = CCountryProperty::GetBasicCountry(eCountry);

    CMutexLock lock(m_mutex);
    m_stLines.m_eCountry = eCountry;
    m_stLines.m_uLoopCurrentMa = GetCountryLoopCurrent();
    m_stLines.m_stFlash = rstBasic.m_stFlash;
    m_stLines.m_stCallerId = rstBasic.m_stCallerId;
    m_stLines.m_dCallerIdLevelDbm = CCountryProperty::dCALLER_ID_LEVEL;
    m_stLines.m_uFxoWaitBeforeAnsweringMs = rstBasic.m_uWaitBeforeAnswering;
    m_stLines.m_uFxoWaitBeforeDialingMs = rstBasic.m_uWaitBeforeDialing;
    m_stLines.m_stDialTone = CCountryProperty::GetToneDetection(eCountry, DIALTONE);
    m_stLines.m_stDisconnectTone = CCountryProperty::GetToneDetection(eCountry, FAR_END_DISCONNECT);

    for (uint32_t uTone = 0; uTone < CToneProfile::MAX_NUMBER_STANDARD_TONE; ++uTone)
    {
        m_tstToneProfile[uTone] = CToneProfile::GetDefaultTone(CCountryProperty::GetCountry(eCountry).m_uToneCountry,
                                                               CToneProfile::EEndPointTone(uTone));
    }
    for (SEndPointSettings& rstEndPoint : m_vecEndPoints)
    {
        rstEndPoint.m_stDtmfTimes = {rstBasic.m_uDtmfTime, rstBasic.m_uDtmfTime};
        rstEndPoint.m_stMfR1Times = {CCountryProperty::uMF_R1_TIME_MS, CCountryProperty::uMF_R1_TIME_MS};
    }

    SRing stRing{"Default Ring"};
    std::ranges::copy(rstBasic.m_auRing, stRing.m_auMs.begin());
    for (uint32_t uType = 0; uType < RING_MAX; ++uType)
    {
        StoreRing(ERingType(uType), stRing);
    }
    StoreRing(RING_SPLASH, {"Default Splash", {CCountryProperty::uSPLASH_ON_MS}});
}

uint8_t CLineEngineProvision::GetCountryLoopCurrent() const
{
    return m_stLines.m_bAnyLongLoop ? uLONG_LOOP_CURRENT_MA : CCountryProperty::uLOOP_CURRENT_MA;
}

void CLineEngineProvision::SetRingTempo(ERingType eRingType, uint16_t uOn1Ms, uint16_t uOff1Ms, uint16_t uOn2Ms,
                                        uint16_t uOff2Ms, uint16_t uOn3Ms, uint16_t uOff3Ms, uint16_t uOn4Ms,
                                        uint16_t uOff4Ms)
{
    if (!JX_ASSERT(eRingType < RING_MAX))
    {
        return;
    }
    const SRing stRing{"Custom Ring", {uOn1Ms, uOff1Ms, uOn2Ms, uOff2Ms, uOn3Ms, uOff3Ms, uOn4Ms, uOff4Ms}};
    JX_ASSERT(uOn1Ms > 0 && std::ranges::max(stRing.m_auMs) <= uPROVISION_ALE_MAX_RING_TEMPO);
    JX_ASSERT(eRingType == RING_SPLASH ? uOn2Ms + uOff2Ms + uOn3Ms + uOff3Ms + uOn4Ms + uOff4Ms == 0 : uOff1Ms > 0);

    CMutexLock lock(m_mutex);
    StoreRing(eRingType, stRing);
}

void CLineEngineProvision::StoreRing(ERingType eRingType, const SRing& rstRing)
{
    m_astRings[eRingType] = rstRing;
    std::apply([&](auto... uMs) { GetRingManager().UpdateRingInfo(eRingType, uMs...); }, rstRing.m_auMs);
}

CLineEngineProvision::SRing CLineEngineProvision::GetRing(ERingType eRingType) const
{
    CMutexLock lock(m_mutex);
    return JX_ASSERT(eRingType < RING_MAX) ? m_astRings[eRingType] : SRing{};
}

HSZCASPROFILE CLineEngineProvision::GetRingProfile(ERingType eRingType) const
{
    // State words without their next state.
    constexpr uint16_t uRING = 0x4050;
    constexpr uint16_t uPAUSE = 0x406A;
    constexpr uint16_t uSPLASH_END = 0x3EEA;
    constexpr uint16_t uSHORTEST_MS = 10;

    const std::array<uint16_t, 8> auMs = GetRing(eRingType).m_auMs;
    const bool bSplash = eRingType == RING_SPLASH;
    size_t uStates = 2;
    while (!bSplash && uStates < auMs.size() && auMs[uStates] != 0)
    {
        uStates += 2;
    }

    HSZCASPROFILE stProfile;
    for (size_t uState = 0; uState < uStates; ++uState)
    {
        const size_t uNext = bSplash ? uState + 1 : (uState + 1) % uStates;
        stProfile.m_astStates[uState] = {static_cast<uint16_t>((uState % 2 == 0 ? uRING : uPAUSE) | uNext << 9),
                                         uState == 1 ? std::max(auMs[uState], uSHORTEST_MS) : auMs[uState]};
    }
    if (bSplash)
    {
        stProfile.m_astStates[uStates] = {uSPLASH_END, uSHORTEST_MS};
    }
    return stProfile;
}

std::unique_ptr<CRingManager::CRingInfo> CLineEngineProvision::GetRingInfo(ERingType eRingType) const
{
    CMutexLock lock(m_mutex);
    return m_stLines.m_bStaggerRings ? GetRingManager().GetRingInfo(eRingType) : nullptr;
}

std::unique_ptr<CRingManager::CRingInfo> CLineEngineProvision::GetEmptyRingInfo() const
{
    return GetLineSettings().m_bStaggerRings ? std::make_unique<CRingManager::CRingInfo>() : nullptr;
}

void CLineEngineProvision::SetStaggerRings(bool bStagger)
{
    Set(m_stLines, &SLineSettings::m_bStaggerRings, bStagger);
}

void CLineEngineProvision::SetTone(CToneProfile::EEndPointTone eTone,
                                   const CVector<SCustomToneFrequency>& vecstCustomToneFrequencies, uint16_t uLoopCount,
                                   const CVector<SCustomToneState>& vecstCustomToneState)
{
    if (!JX_ASSERT(vecstCustomToneFrequencies.GetSize() == 4) || !JX_ASSERT(vecstCustomToneState.GetSize() == 8) ||
        !CanBeCustomised(eTone))
    {
        return;
    }
    CToneProfile::SProfile stProfile{.m_uInfo = uINFO_CUSTOM_TONE, .m_uLoopCount = uLoopCount};
    std::ranges::transform(vecstCustomToneFrequencies, stProfile.hsxFreq.begin(), &SCustomToneFrequency::m_uFrequency);
    std::ranges::transform(vecstCustomToneFrequencies, stProfile.hsxAmp.begin(), &SCustomToneFrequency::m_nAmplitude);
    std::ranges::transform(vecstCustomToneState, stProfile.m_astStates.begin(), Encode);
    Set(m_tstToneProfile[eTone], &CToneProfile::SCustomTone::profile, stProfile);
}

void CLineEngineProvision::GetTone(CToneProfile::EEndPointTone eTone, CVector<SCustomToneFrequency>& rvecFrequencies,
                                   uint16_t& ruLoopCount, CVector<SCustomToneState>& rvecStates) const
{
    const CToneProfile::SProfile stProfile =
        CanBeCustomised(eTone) ? GetToneProfile(eTone).profile : CToneProfile::SProfile{};
    ruLoopCount = stProfile.m_uLoopCount;

    rvecFrequencies.EraseAll();
    for (size_t uIndex = 0; uIndex < stProfile.hsxFreq.size(); ++uIndex)
    {
        rvecFrequencies.Append({stProfile.hsxFreq[uIndex], static_cast<int32_t>(stProfile.hsxAmp[uIndex])});
    }
    rvecStates.EraseAll();
    for (const SState& rstState : stProfile.m_astStates)
    {
        rvecStates.Append(rstState != SState{} ? Decode(rstState) : SCustomToneState{});
    }
}

CToneProfile::SCustomTone CLineEngineProvision::GetToneProfile(CToneProfile::EEndPointTone eTone) const
{
    CMutexLock lock(m_mutex);
    return JX_ASSERT(eTone < CToneProfile::eTONE_COUNT) ? m_tstToneProfile[eTone] : CToneProfile::SCustomTone{};
}

void CLineEngineProvision::SetCallerIdGenerationType(bool bUseCountry, ECallerIdStandard eStandard)
{
    CMutexLock lock(m_mutex);
    if (bUseCountry)
    {
        m_stLines.m_stCallerId = CCountryProperty::GetBasicCountry(m_stLines.m_eCountry).m_stCallerId;
    }
    else if (JX_ASSERT(eStandard < astCALLER_ID_STANDARDS.size()))
    {
        m_stLines.m_stCallerId = astCALLER_ID_STANDARDS[eStandard];
    }
}

void CLineEngineProvision::SetCallerIdTransmissionType(CCallerIdInfo::ETransmissionType eWithRing)
{
    Set(m_stLines.m_stCallerId, &CCountryProperty::SCallerIdKinds::m_eWithRing, eWithRing);
}

void CLineEngineProvision::SetCallerIdTxGain(double dCallerIdTxGain_dBm)
{
    JX_ASSERT(dCallerIdTxGain_dBm < 1.0 && dCallerIdTxGain_dBm > -55.0);
    Set(m_stLines, &SLineSettings::m_dCallerIdLevelDbm, dCallerIdTxGain_dBm);
}

void CLineEngineProvision::SetHideAcknowledgeDigit(bool bHide)
{
    Set(m_stLines, &SLineSettings::m_bHideAcknowledgeDigit, bHide);
}

void CLineEngineProvision::SetFXSFlashHookDetectionTiming(bool bUseCountry, uint16_t uMinTime_ms, uint16_t uMaxTime_ms)
{
    JX_ASSERT(bUseCountry || uMinTime_ms <= uMaxTime_ms);
    CMutexLock lock(m_mutex);
    m_stLines.m_stFlash = bUseCountry ? CCountryProperty::GetBasicCountry(m_stLines.m_eCountry).m_stFlash
                                      : CCountryProperty::SFlashWindow{uMinTime_ms, uMaxTime_ms};
}

void CLineEngineProvision::SetFXSDcLoopCurrent(bool bUseCountry, uint16_t uLoopCurrent_mA)
{
    JX_ASSERT(bUseCountry || IsLoopCurrent(uLoopCurrent_mA));
    CMutexLock lock(m_mutex);
    m_stLines.m_uLoopCurrentMa = bUseCountry ? GetCountryLoopCurrent() : static_cast<uint8_t>(uLoopCurrent_mA);
}

void CLineEngineProvision::SetFxsLoopCurrent(unsigned uPort, uint16_t uLoopCurrent_mA)
{
    JX_ASSERT(GetEndPointSettings(uPort).m_bFxsSupport);
    JX_ASSERT(uLoopCurrent_mA == 0 || IsLoopCurrent(uLoopCurrent_mA));
    SetOfPort(uPort, &SEndPointSettings::m_uLoopCurrentMa, uLoopCurrent_mA);
}

void CLineEngineProvision::SetFxsRingAmplitude(unsigned uPort, ERingAmplitude eRingAmplitude)
{
    const SEndPointSettings stPort = GetEndPointSettings(uPort);
    JX_ASSERT(stPort.m_bFxsSupport);
    JX_ASSERT(eRingAmplitude < eRING_AMPLITUDE_MAX);
    JX_ASSERT(stPort.m_bLongLoopSupport || eRingAmplitude == eRING_AMPLITUDE_NORMAL);
    SetOfPort(uPort, &SEndPointSettings::m_eRingAmplitude, eRingAmplitude);
}

void CLineEngineProvision::SetMeterPulseFrequency(EMeterPulseFrequency eFreq)
{
    JX_ASSERT(eFreq < eMAX_METER_PULSE);
    Set(m_stLines, &SLineSettings::m_eMeterPulse, eFreq);
}

void CLineEngineProvision::SetFxoToneDetectionService(EToneDetectionTypeMsg eType, bool bEnable, bool bUseCountry,
                                                      uint16_t uFreq, const uint16_t* auCadence, uint16_t uRepetitions)
{
    CMutexLock lock(m_mutex);
    if (!bEnable)
    {
        if (eType != FAR_END_DISCONNECT)
        {
            m_stLines.m_stDialTone.m_uFrequency1 = 0;
        }
        if (eType != DIALTONE)
        {
            m_stLines.m_stDisconnectTone.m_uFrequency1 = 0;
        }
        return;
    }

    JX_ASSERT(eType == DIALTONE || eType == FAR_END_DISCONNECT);
    auto& rstTone = eType == DIALTONE ? m_stLines.m_stDialTone : m_stLines.m_stDisconnectTone;
    if (bUseCountry)
    {
        rstTone = CCountryProperty::GetToneDetection(m_stLines.m_eCountry, eType);
    }
    else if (JX_ASSERT(auCadence != nullptr))
    {
        rstTone = MakeToneDetection(eType, uFreq, auCadence, uRepetitions);
    }
}

unsigned CLineEngineProvision::GetFXOTimeToWaitBeforeAnswering(unsigned uEndPointNumber) const
{
    IsPort(uEndPointNumber);
    return GetLineSettings().m_uFxoWaitBeforeAnsweringMs;
}

unsigned CLineEngineProvision::GetFXOTimeToWaitBeforeDialing(unsigned uEndPointNumber) const
{
    IsPort(uEndPointNumber);
    return GetLineSettings().m_uFxoWaitBeforeDialingMs;
}

void CLineEngineProvision::SetFXOTimeToWaitBeforeAnswering(uint16_t uMs)
{
    Set(m_stLines, &SLineSettings::m_uFxoWaitBeforeAnsweringMs, uMs);
}

void CLineEngineProvision::SetFXOTimeToWaitBeforeDialing(uint16_t uMs)
{
    Set(m_stLines, &SLineSettings::m_uFxoWaitBeforeDialingMs, uMs);
}

void CLineEngineProvision::SetFxoTakenByLoopCurrent(bool bByLoopCurrent)
{
    Set(m_stLines, &SLineSettings::m_bFxoTakenByLoopCurrent, bByLoopCurrent);
}

void CLineEngineProvision::SetDualPortRole(unsigned uPort, unsigned uRole)
{
    SetOfPort(uPort, &SEndPointSettings::m_uDualPortRole, uRole);
}

void CLineEngineProvision::SetSilenceDetectionTime(unsigned uEndPointNumber, unsigned uSilenceDetectionTime_s)
{
    JX_ASSERT(uSilenceDetectionTime_s != 0);
    SetOfPort(uEndPointNumber, &SEndPointSettings::m_uSilenceMs, uSilenceDetectionTime_s * 1000);
}

void CLineEngineProvision::SetSilenceDetectionThreshold(unsigned uEndPointNumber, int16_t nSilenceDetectionThreshold_db)
{
    JX_ASSERT(nSilenceDetectionThreshold_db >= -70 && nSilenceDetectionThreshold_db < 0);
    SetOfPort(uEndPointNumber, &SEndPointSettings::m_nSilenceThresholdDb, nSilenceDetectionThreshold_db);
}

void CLineEngineProvision::SetUserGain(unsigned uEndPointNumber, double dUserInputGain_dBm, double dUserOutputGain_dBm)
{
    JX_ASSERT(dUserInputGain_dBm >= dPROVISION_ALE_MIN_GAIN && dUserInputGain_dBm <= dPROVISION_ALE_MAX_GAIN);
    JX_ASSERT(dUserOutputGain_dBm >= dPROVISION_ALE_MIN_GAIN && dUserOutputGain_dBm <= dPROVISION_ALE_MAX_GAIN);
    SetOfPort(uEndPointNumber, &SEndPointSettings::m_stUserGains, {dUserInputGain_dBm, dUserOutputGain_dBm});
}

void CLineEngineProvision::SetEchoCanceller(unsigned uEndPointNumber, bool bOn)
{
    SetOfPort(uEndPointNumber, &SEndPointSettings::m_bEchoCanceller, bOn);
}

void CLineEngineProvision::SetVAD(unsigned uEndPointNumber, EVADLevel eLevel)
{
    SetOfPort(uEndPointNumber, &SEndPointSettings::m_eVadLevel, eLevel);
}

void CLineEngineProvision::SetVadOffsets(int nVadOffsetToOutgoingPacket_db, int nVadOffsetToIncomingPacket_db)
{
    JX_ASSERT(abs(nVadOffsetToOutgoingPacket_db + nVadOffsetToIncomingPacket_db) < 20);
    CMutexLock lock(m_mutex);
    m_stMedia.m_nVadOffsetOutgoingDb = nVadOffsetToOutgoingPacket_db;
    m_stMedia.m_nVadOffsetIncomingDb = nVadOffsetToIncomingPacket_db;
}

void CLineEngineProvision::SetJitterBuffer(unsigned uEndPointNumber, uint16_t uMinMs, uint16_t uNominalMs,
                                           uint16_t uMaxMs, uint16_t uDataMinMs, uint16_t uDataNominalMs,
                                           uint16_t uDataMaxMs, EJitterBufferType eDataType)
{
    if (IsPort(uEndPointNumber))
    {
        CMutexLock lock(m_mutex);
        SEndPointSettings& rstPort = m_vecEndPoints[uEndPointNumber - 1];
        rstPort.m_stVoiceJitterBuffer = {uMinMs, uNominalMs, uMaxMs, eJITTER_BUFFER_ADAPT_SILENCE};
        rstPort.m_stDataJitterBuffer = {uDataMinMs, uDataNominalMs, uDataMaxMs, eDataType};
    }
}

void CLineEngineProvision::SetDynamicPayloadCodecsInfo(unsigned uEndPointNumber, ECompressionAlgorithm eCodec,
                                                       const SDynPloadTypeCodecsInfo& rstInfo)
{
    if (IsPort(uEndPointNumber))
    {
        CMutexLock lock(m_mutex);
        m_mapPayloadTypes[{uEndPointNumber - 1, eCodec}] = rstInfo;
    }
}

CLineEngineProvision::SDynPloadTypeCodecsInfo CLineEngineProvision::GetDynamicPayloadCodecsInfo(
    unsigned uIndex, ECompressionAlgorithm eCodec) const
{
    CMutexLock lock(m_mutex);
    if (const auto itPair = m_mapConferencePairs.find(uIndex); itPair != m_mapConferencePairs.end())
    {
        uIndex = static_cast<unsigned>(itPair->second);
    }
    // The lines work before the media service has started, so a codec without an entry is no fault.
    const auto itInfo = m_mapPayloadTypes.find({uIndex, eCodec});
    return itInfo != m_mapPayloadTypes.end() ? itInfo->second : SDynPloadTypeCodecsInfo{};
}

void CLineEngineProvision::SetConferencePair(int nPortIndex, unsigned uChannelIndex)
{
    CMutexLock lock(m_mutex);
    m_mapConferencePairs[uChannelIndex] = nPortIndex;
}

void CLineEngineProvision::SetMohStreamingFifoPath(const CString& rstrPath)
{
    CMutexLock lock(m_mutex);
    m_strMohFifoPath = rstrPath;
}

CString CLineEngineProvision::GetMohStreamingFifoPath() const
{
    CMutexLock lock(m_mutex);
    return m_strMohFifoPath;
}

void CLineEngineProvision::SetDtmfGeneration(unsigned uEndPointNumber, uint16_t uOnMs, uint16_t uOffMs)
{
    JX_ASSERT(IsDigitTime(uOnMs) && IsDigitTime(uOffMs));
    SetOfPort(uEndPointNumber, &SEndPointSettings::m_stDtmfTimes, {uOnMs, uOffMs});
}

void CLineEngineProvision::SetMfR1Generation(unsigned uEndPointNumber, uint16_t uOnMs, uint16_t uOffMs)
{
    JX_ASSERT(IsDigitTime(uOnMs) && IsDigitTime(uOffMs));
    SetOfPort(uEndPointNumber, &SEndPointSettings::m_stMfR1Times, {uOnMs, uOffMs});
}

void CLineEngineProvision::SetDtmfDetectionConfig(unsigned uEndPointNumber, const SDtmfDetectConfig& rstConfig)
{
    SetOfPort(uEndPointNumber, &SEndPointSettings::m_stDtmfDetection, rstConfig);
}

void CLineEngineProvision::SetDtmfDetectionPositiveTwist(unsigned uEndPointNumber, uint16_t uTwistDb)
{
    if (IsPort(uEndPointNumber))
    {
        Set(m_vecEndPoints[uEndPointNumber - 1].m_stDtmfDetection, &SDtmfDetectConfig::m_nPositiveTwist,
            static_cast<int16_t>(uTwistDb));
    }
}

void CLineEngineProvision::SetDtmfDetectionWidth(unsigned uEndPointNumber, uint16_t unDtmfDetectionWidth_ms)
{
    JX_ASSERT(unDtmfDetectionWidth_ms >= uPROVISION_ALE_MIN_DTMF_LENGTH_MS &&
              unDtmfDetectionWidth_ms <= uPROVISION_ALE_MAX_DTMF_LENGTH_MS);
    SetOfPort(uEndPointNumber, &SEndPointSettings::m_uDtmfDetectionWidthMs, unDtmfDetectionWidth_ms);
}

void CLineEngineProvision::SetDtmfDetectionRiseTimeCriteria(unsigned uEndPointNumber,
                                                            EDtmfDetectionRiseTimeCriteria eCriteria)
{
    SetOfPort(uEndPointNumber, &SEndPointSettings::m_eRiseTimeCriteria, eCriteria);
}

void CLineEngineProvision::SetDtmfRtpInitialPacketQty(int16_t nPackets)
{
    Set(m_stMedia, &SMediaSettings::m_nDtmfRtpInitialPackets, nPackets);
}

void CLineEngineProvision::SetStartCallInVbd(unsigned uEndPointNumber, bool bStart)
{
    SetOfPort(uEndPointNumber, &SEndPointSettings::m_bStartCallInVbd, bStart);
}

void CLineEngineProvision::SetBehaviorOnCedDetection(unsigned uEndPointNumber, EBehaviorOnCedDetection eBehavior)
{
    SetOfPort(uEndPointNumber, &SEndPointSettings::m_eBehaviorOnCed, eBehavior);
}

void CLineEngineProvision::SetT38DetectionThreshold(unsigned uEndPointNumber, ET38DetectionThreshold eThreshold)
{
    SetOfPort(uEndPointNumber, &SEndPointSettings::m_eT38DetectionThreshold, eThreshold);
}

void CLineEngineProvision::SetNbDuplicatesForT38FinalFrames(unsigned uDuplicates)
{
    Set(m_stMedia, &SMediaSettings::m_uT38FinalFrameDuplicates, uDuplicates);
}

void CLineEngineProvision::SetT38NoSignalTimeout(unsigned uSeconds)
{
    Set(m_stMedia, &SMediaSettings::m_uT38KeepAliveS, uSeconds);
}

void CLineEngineProvision::SetT38Tracing(bool bSent, bool bReceived)
{
    CMutexLock lock(m_mutex);
    m_stMedia.m_bTraceSentT38 = bSent;
    m_stMedia.m_bTraceReceivedT38 = bReceived;
}

void CLineEngineProvision::SetDspStats(bool bEnable, unsigned uPeriodS, uint32_t uFilter)
{
    CMutexLock lock(m_mutex);
    m_stMedia.m_bDspStats = bEnable;
    m_stMedia.m_uDspStatsPeriodS = uPeriodS;
    m_stMedia.m_uDspStatsMask = 0;
    for (size_t uBit = 0; uBit < std::size(auSTATISTICS_BITS); ++uBit)
    {
        m_stMedia.m_uDspStatsMask |= (uFilter >> uBit & 1) != 0 ? auSTATISTICS_BITS[uBit] : 0;
    }
}

void CLineEngineProvision::SetPcmCapture(unsigned uEndPointNumber, bool bEnable, const CSocketAddr* pDestination)
{
    IsPort(uEndPointNumber);
    if (pDestination != nullptr)
    {
        CMutexLock lock(m_mutex);
        m_pcmCaptureAddress = *pDestination;
    }
    m_rLineEngine.EnablePcmCaptureA(uEndPointNumber,
                                    bEnable && pDestination != nullptr && pDestination->IsValidAddress());
}

CSocketAddr CLineEngineProvision::GetPcmCaptureAddress() const
{
    CMutexLock lock(m_mutex);
    return m_pcmCaptureAddress;
}

} // namespace JxTech
