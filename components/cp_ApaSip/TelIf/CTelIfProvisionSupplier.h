#pragma once

#include "Config/CVornProvisionSupplier.h"
#include "Config/Stubs/CVornMixTableStub.h"
#include "GeneratedDefs/TelIf.h"
#include "Interfaces/ITelIfService.h"
#include "LineProvision/CLineEngineProvision.h"

namespace JxTech
{

// The group "TelIf". Country, tones, gains and dialling are written to the line engine's store at the service's start;
// the rest is in force at once.
class CTelIfProvisionSupplier final : public CVornProvisionSupplier,
                                      public ITelIfProvision,
                                      private IVornMixTableImplementer
{
public:
    explicit CTelIfProvisionSupplier(CLineEngineProvision& rStore) : m_rStore(rStore) {}

    bool IsMachineDetectionEnabled(unsigned uLineId, EMachineDetection eKind) override;
    bool IsMusicOnHoldStreamingEnabled() override;
    CCountryProperty::ECountry GetCountry() override { return m_eCountry; }

private:
    void InitializeObjects() override;
    void ExportTable(SUnalignedUInt16, CVector<CVornConfigCommandId>&) override {} // The rows are the unit's.
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool, bool,
                              CVornConfigRequestInfo*) override
    {
        return resS_OK;
    }

    void WriteCountry();
    void WriteTones();
    void WriteDialing(const CMixKey& rLine);
    void WriteGains(const CMixKey& rLine);
    void WriteCedBehavior(const CMixKey& rLine);

    CLineEngineProvision& m_rStore;
    CVector<CMixKey> m_vecLines;
    std::atomic<CCountryProperty::ECountry> m_eCountry = CCountryProperty::COUNTRY_CODE_MAX;
    std::map<int32_t, CString> m_mapToneStatus; // The patterns that the last start has put in effect, by row.

    CMixOwnerScalar_TelIf_MusicOnHoldStreamingEnable m_musicOnHoldStreaming;
    CMixOwnerScalar_TelIf_CountrySelection m_country;
    CMixOwnerScalar_TelIf_DefaultCountryCustomizationUserGainInputOffset m_inputGain;
    CMixOwnerScalar_TelIf_DefaultCountryCustomizationUserGainOutputOffset m_outputGain;
    CMixOwnerScalar_TelIf_DefaultCountryCustomizationDialingOverride m_dialingOverride;
    CMixOwnerScalar_TelIf_DefaultCountryCustomizationDialingInterDtmfDialDelay m_interDtmfDelay;
    CMixOwnerScalar_TelIf_DefaultCountryCustomizationDialingDtmfDuration m_dtmfDuration;
    CMixOwnerScalar_TelIf_DefaultCountryCustomizationDialingInterMfR1DialDelay m_interMfR1Delay;
    CMixOwnerScalar_TelIf_DefaultCountryCustomizationDialingMfR1Duration m_mfR1Duration;
    CMixOwnerScalar_TelIf_DefaultMachineDetectionCngToneDetection m_cngDetection;
    CMixOwnerScalar_TelIf_DefaultMachineDetectionCedToneDetection m_cedDetection;
    CMixOwnerScalar_TelIf_DefaultMachineDetectionV21ModulationDetection m_v21Detection;
    CMixOwnerScalar_TelIf_DefaultMachineDetectionBehaviorOnCedToneDetection m_cedBehavior;
    CMixOwnerTable_TelIf_SpecificMachineDetection m_lineDetection;
    CMixOwnerTable_TelIf_SpecificCountryCustomizationUserGain m_lineGains;
    CMixOwnerTable_TelIf_SpecificCountryCustomizationDialing m_lineDialing;
    CMixOwnerTable_TelIf_InteropDtmfDetection m_dtmfDetection;
    CMixOwnerTable_TelIf_InteropStartCallInVbd m_startCallInVbd;
    CMixOwnerTable_TelIf_CountryCustomizationTone m_tones;
    CVornMixTableStub m_toneStatus;
};

} // namespace JxTech
