#include "TelIf/CTelIfProvisionSupplier.h"

#include "ApaSip/CApaSipProvisionUtility.h"
#include "TelIf/CTonePatternParser.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using CCountrySetting = CMixOwnerScalar_TelIf_CountrySelection;
using CToneSetting = CMixOwnerColumnar_TelIf_CountryCustomizationTone_Tone;

struct SCountry
{
    int32_t m_nSetting;
    CCountryProperty::ECountry m_eCountry;
};
constexpr SCountry ms_astCOUNTRIES[] = {
    {CCountrySetting::eAustria1, CCountryProperty::AUSTRIA1},
    {CCountrySetting::eBrazil1, CCountryProperty::BRAZIL1},
    {CCountrySetting::eChina1, CCountryProperty::CHINA1},
    {CCountrySetting::eCzechRepublic1, CCountryProperty::CZECH_REPUBLIC1},
    {CCountrySetting::eFrance1, CCountryProperty::FRANCE1},
    {CCountrySetting::eGermany1, CCountryProperty::GERMANY1},
    {CCountrySetting::eGermany2, CCountryProperty::GERMANY2},
    {CCountrySetting::eIsrael2, CCountryProperty::ISRAEL2},
    {CCountrySetting::eItaly1, CCountryProperty::ITALY1},
    {CCountrySetting::eMexico1, CCountryProperty::MEXICO1},
    {CCountrySetting::eNorthAmerica1, CCountryProperty::NORTH_AMERICA1},
    {CCountrySetting::eSpain1, CCountryProperty::SPAIN1},
    {CCountrySetting::eSwitzerland1, CCountryProperty::SWITZERLAND1},
    {CCountrySetting::eUae2, CCountryProperty::UAE2},
    {CCountrySetting::eUae3, CCountryProperty::UAE3},
    {CCountrySetting::eUk1, CCountryProperty::UK1},
};

struct STone
{
    int32_t m_nRow;
    CToneProfile::EEndPointTone m_eTone;

    CMixKey GetKey() const
    {
        CMixKey_TelIf_CountryCustomizationTone key;
        key.Set_Tone(m_nRow);
        return key;
    }
};
constexpr STone ms_astTONES[] = {
    {CToneSetting::eBusy, CToneProfile::eTONE_BUSY},
    {CToneSetting::eCallWaiting, CToneProfile::eTONE_CALL_WAITING},
    {CToneSetting::eConfirmation, CToneProfile::eTONE_CONFIRMATION},
    {CToneSetting::eCongestion, CToneProfile::eTONE_CONGESTION},
    {CToneSetting::eDial, CToneProfile::eTONE_DIAL},
    {CToneSetting::eHold, CToneProfile::eTONE_HOLD},
    {CToneSetting::eIntercept, CToneProfile::eTONE_INTERCEPT},
    {CToneSetting::eMessageWaiting, CToneProfile::eTONE_MESSAGE_WAITING},
    {CToneSetting::ePreemption, CToneProfile::eTONE_PREEMPTION},
    {CToneSetting::eReorder, CToneProfile::eTONE_REORDER},
    {CToneSetting::eRingback, CToneProfile::eTONE_RINGBACK},
    {CToneSetting::eRoh, CToneProfile::eTONE_RECEIVER_OFF_HOOK},
    {CToneSetting::eSit, CToneProfile::eTONE_SPECIAL_INFORMATION},
    {CToneSetting::eStutter, CToneProfile::eTONE_STUTTER_DIAL},
};

// The scalars and tables that only a start puts into effect.
constexpr uint16_t ms_auAT_START[] = {
    MixObject::TelIfCountrySelection,
    MixObject::TelIfDefaultCountryCustomizationUserGainInputOffset,
    MixObject::TelIfDefaultCountryCustomizationUserGainOutputOffset,
    MixObject::TelIfDefaultCountryCustomizationDialingOverride,
    MixObject::TelIfDefaultCountryCustomizationDialingInterDtmfDialDelay,
    MixObject::TelIfDefaultCountryCustomizationDialingDtmfDuration,
    MixObject::TelIfDefaultCountryCustomizationDialingInterMfR1DialDelay,
    MixObject::TelIfDefaultCountryCustomizationDialingMfR1Duration,
    MixObject::TelIfSpecificCountryCustomizationUserGain,
    MixObject::TelIfSpecificCountryCustomizationDialing,
    MixObject::TelIfCountryCustomizationTone,
};

bool NeedsRestart(uint16_t uObject, const CMixValue& rOld, const CMixValue& rNew, bool bInitializing)
{
    return !bInitializing && rOld != rNew && std::ranges::count(ms_auAT_START, uObject) != 0;
}

std::vector<unsigned> GetChannels(const CMixKey& rLine)
{
    unsigned uLineId = 0;
    return JX_ASSERT(CApaSipProvisionUtility::MixKeyToLineId(&rLine, &uLineId))
               ? CHardwareInfo::Instance()->GetLineChannelIds(uLineId)
               : std::vector<unsigned>();
}

} // namespace

void CTelIfProvisionSupplier::InitializeObjects()
{
    m_vecLines = CApaSipProvisionUtility::GenerateLineKeys(CHardwareInfo::Instance()->GetLinesInfo());
    CVector<CMixKey> vecToneKeys;
    CVector<CMixValue> vecToneRows;
    for (const STone& rstTone : ms_astTONES)
    {
        CMixValue row;
        row.SetInt32(rstTone.m_nRow);
        vecToneRows.Append(row);
        vecToneKeys.Append(rstTone.GetKey());
    }

    Add(m_musicOnHoldStreaming);
    Add(m_country);
    Add(m_inputGain);
    Add(m_outputGain);
    Add(m_dialingOverride);
    Add(m_interDtmfDelay);
    Add(m_dtmfDuration);
    Add(m_interMfR1Delay);
    Add(m_mfR1Duration);
    Add(m_cngDetection);
    Add(m_cedDetection);
    Add(m_v21Detection);
    Add(m_cedBehavior);
    Add(m_lineDetection, &m_vecLines);
    Add(m_lineGains, &m_vecLines);
    Add(m_lineDialing, &m_vecLines);
    Add(m_dtmfDetection, &m_vecLines);
    Add(m_startCallInVbd, &m_vecLines);
    Add(m_tones, &vecToneKeys);

    // The country first: the others replace parts of what it sets.
    WriteCountry();
    WriteTones();
    for (const CMixKey& rLine : m_vecLines)
    {
        WriteCedBehavior(rLine);
        WriteDialing(rLine);
        WriteGains(rLine);
    }
    Add(m_toneStatus, MixObject::TelIfCountryToneStatus, this, vecToneRows);
}

void CTelIfProvisionSupplier::WriteCountry()
{
    const SCountry* const pstCountry = std::ranges::find(ms_astCOUNTRIES, m_country.Get(), &SCountry::m_nSetting);
    m_eCountry =
        JX_ASSERT(pstCountry != std::end(ms_astCOUNTRIES)) ? pstCountry->m_eCountry : CCountryProperty::NORTH_AMERICA1;
    m_rStore.SetDefaultCountry(m_eCountry);

    // The distinctive rings are the same everywhere.
    m_rStore.SetRingTempo(RING_BELLCORE_DR2, 800, 400, 800, 4000, 0, 0, 0, 0);
    m_rStore.SetRingTempo(RING_BELLCORE_DR3, 400, 200, 400, 200, 800, 4000, 0, 0);
    m_rStore.SetRingTempo(RING_BELLCORE_DR4, 300, 200, 1000, 200, 300, 4000, 0, 0);
}

void CTelIfProvisionSupplier::WriteTones()
{
    for (const STone& rstTone : ms_astTONES)
    {
        const CMixKey key = rstTone.GetKey();
        const auto* const pRow = m_tones.GetRow(&key);
        CString& rstrPattern = m_mapToneStatus[rstTone.m_nRow];
        CVector<CTonePatternParser::SFrequency> vecFrequencies;
        uint16_t uLoopCount = 0;
        CVector<CTonePatternParser::SState> vecStates;

        if (pRow == nullptr || !pRow->m_Override.Get())
        {
            m_rStore.GetTone(rstTone.m_eTone, vecFrequencies, uLoopCount, vecStates);
            CTonePatternParser::GetTonePattern(vecFrequencies, uLoopCount, vecStates, rstrPattern);
            continue;
        }
        rstrPattern = pRow->m_Pattern.Get();
        if (CTonePatternParser parser; JX_ASSERT(parser.Parse(rstrPattern.CStr())))
        {
            parser.GetCustomTone(vecFrequencies, uLoopCount, vecStates);
            m_rStore.SetTone(rstTone.m_eTone, vecFrequencies, uLoopCount, vecStates);
        }
    }
}

void CTelIfProvisionSupplier::WriteDialing(const CMixKey& rLine)
{
    const auto* const pRow = m_lineDialing.GetRow(&rLine);
    const bool bOwn = pRow != nullptr && pRow->m_EnableConfig.Get();
    if (!(bOwn ? pRow->m_Override.Get() : m_dialingOverride.Get()))
    {
        return; // The country's hold.
    }
    for (const unsigned uChannel : GetChannels(rLine))
    {
        m_rStore.SetDtmfGeneration(uChannel, bOwn ? pRow->m_DtmfDuration.Get() : m_dtmfDuration.Get(),
                                   bOwn ? pRow->m_InterDtmfDialDelay.Get() : m_interDtmfDelay.Get());
        m_rStore.SetMfR1Generation(uChannel, bOwn ? pRow->m_MfR1Duration.Get() : m_mfR1Duration.Get(),
                                   bOwn ? pRow->m_InterMfR1DialDelay.Get() : m_interMfR1Delay.Get());
    }
}

void CTelIfProvisionSupplier::WriteGains(const CMixKey& rLine)
{
    const auto* const pRow = m_lineGains.GetRow(&rLine);
    const bool bOwn = pRow != nullptr && pRow->m_EnableConfig.Get();
    for (const unsigned uChannel : GetChannels(rLine))
    {
        m_rStore.SetUserGain(uChannel, bOwn ? pRow->m_InputOffset.Get() : m_inputGain.Get(),
                             bOwn ? pRow->m_OutputOffset.Get() : m_outputGain.Get());
    }
}

void CTelIfProvisionSupplier::WriteCedBehavior(const CMixKey& rLine)
{
    const auto* const pRow = m_lineDetection.GetRow(&rLine);
    const bool bOwn = pRow != nullptr && pRow->m_EnableConfig.Get();
    const bool bFax = (bOwn ? pRow->m_BehaviorOnCedToneDetection.Get() : m_cedBehavior.Get()) == m_cedBehavior.eFaxmode;
    for (const unsigned uChannel : GetChannels(rLine))
    {
        m_rStore.SetBehaviorOnCedDetection(uChannel, bFax ? CLineEngineProvision::eCED_FAX_MODE
                                                          : CLineEngineProvision::eCED_PASSTHROUGH);
    }
}

JxResult CTelIfProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                                                 CVornConfigRequestInfo& rReply, bool, bool bInitializing)
{
    rReply.m_bNeedRestart |= NeedsRestart(uScalar, rOld, rNew, bInitializing);
    return resS_OK;
}

JxResult CTelIfProvisionSupplier::ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey,
                                                   SUnalignedUInt16 uColumnar, const CMixValue& rOld, CMixValue& rNew,
                                                   CVornConfigRequestInfo& rReply, bool, bool bInitializing)
{
    if (uColumnar == MixObject::TelIfCountryCustomizationTonePattern)
    {
        int32_t nRow = 0;
        CMixKey_TelIf_CountryCustomizationTone(rKey).Get_Tone(&nRow);
        const STone* const pstTone = std::ranges::find(ms_astTONES, nRow, &STone::m_nRow);
        if (pstTone == std::end(ms_astTONES) ||
            !CTonePatternParser().Parse(CString(rNew.GetText()).CStr(), &pstTone->m_eTone))
        {
            return resFE_MIX_VALUE_OUT_OF_RANGE;
        }
    }
    rReply.m_bNeedRestart |= NeedsRestart(uTable, rOld, rNew, bInitializing);
    return resS_OK;
}

void CTelIfProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue&,
                                          CVornConfigRequestInfo&, bool, bool bInitializing)
{
    if (uScalar == MixObject::TelIfDefaultMachineDetectionBehaviorOnCedToneDetection && !bInitializing)
    {
        std::ranges::for_each(m_vecLines, [this](const CMixKey& rLine) { WriteCedBehavior(rLine); });
    }
}

void CTelIfProvisionSupplier::ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                            const CMixValue&, const CMixValue& rNew, CVornConfigRequestInfo&, bool,
                                            bool bInitializing)
{
    if (uTable == MixObject::TelIfSpecificMachineDetection && !bInitializing)
    {
        WriteCedBehavior(rKey);
    }
    if (uTable != MixObject::TelIfInteropDtmfDetection && uTable != MixObject::TelIfInteropStartCallInVbd)
    {
        return;
    }
    for (const unsigned uChannel : GetChannels(rKey))
    {
        switch (uColumnar)
        {
        case MixObject::TelIfInteropDtmfDetectionRiseTimeCriteria:
            m_rStore.SetDtmfDetectionRiseTimeCriteria(
                uChannel, rNew.GetInt32() == CMixOwnerColumnar_TelIf_InteropDtmfDetection_RiseTimeCriteria::eConfirmSnr
                              ? CLineEngineProvision::eRISE_TIME_CONFIRM_SNR
                              : CLineEngineProvision::eRISE_TIME_CHECK_SR);
            break;
        case MixObject::TelIfInteropDtmfDetectionPositiveTwist:
            m_rStore.SetDtmfDetectionPositiveTwist(uChannel, static_cast<uint16_t>(rNew.GetUInt32()));
            break;
        case MixObject::TelIfInteropStartCallInVbdEnable:
            m_rStore.SetStartCallInVbd(uChannel, rNew.GetBool());
            break;
        default:
            break;
        }
    }
}

JxResult CTelIfProvisionSupplier::GetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                                   CMixValue& rValue)
{
    if (uColumnar == MixObject::TelIfCountryToneStatusPattern)
    {
        rValue.SetString(m_mapToneStatus[rRow.GetInt32()]);
    }
    else
    {
        rValue = rRow;
    }
    return resS_OK;
}

bool CTelIfProvisionSupplier::IsMachineDetectionEnabled(unsigned uLineId, EMachineDetection eKind)
{
    CMixKey line;
    CApaSipProvisionUtility::LineIdToMixKey(uLineId, &line);

    const CMutexLock lock(GetMutex());
    const auto* const pRow = m_lineDetection.GetRow(&line);
    if (!JX_ASSERT(pRow != nullptr && eKind <= eDETECT_V21))
    {
        return false;
    }
    const int32_t anOwn[] = {pRow->m_CngToneDetection.Get(), pRow->m_CedToneDetection.Get(),
                             pRow->m_V21ModulationDetection.Get()};
    const int32_t anDefault[] = {m_cngDetection.Get(), m_cedDetection.Get(), m_v21Detection.Get()};
    return (pRow->m_EnableConfig.Get() ? anOwn : anDefault)[eKind] != 0;
}

bool CTelIfProvisionSupplier::IsMusicOnHoldStreamingEnabled()
{
    const CMutexLock lock(GetMutex());
    return m_musicOnHoldStreaming.Get() != 0;
}

} // namespace JxTech
