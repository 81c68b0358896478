#include "Pots/CPotsProvisionSupplier.h"

#include "ApaSip/CApaSipProvisionUtility.h"
#include "EpAdm/CEpAdmService.h"
#include "EpServ/CEpServService.h"
#include "GeneratedDefs/Pots.h"
#include "Interfaces/ITelIfService.h"
#include "LineEngine/CLineEngine.h"
#include "Pots/CPotsService.h"

namespace JxTech
{

namespace
{

using namespace MixObject;
using CUtility = CApaSipProvisionUtility;
using CVisualMwiType = CMixOwnerScalar_Pots_FxsDefaultVisualMessageWaitingIndicatorType;

constexpr SVornMsgInfo ms_stUNSUPPORTED_VISUAL_MWI_TYPE{"UnsupportedVisualMessageWaitingIndicatorType", 500,
                                                        eSEV_ERROR};

constexpr SLineSetting ms_stMWI_ACTIVATION{PotsFxsDefaultMessageWaitingIndicatorActivation,
                                           PotsFxsSpecificMessageWaitingIndicatorActivation};

// Those that are read once, when the service or a line starts.
constexpr SUnalignedUInt16 ms_auNEED_RESTART[] = {PotsCallerIdCustomization,
                                                  PotsCallerIdTransmission,
                                                  PotsFxsLineSupervisionMode,
                                                  PotsFxsShutdownBehavior,
                                                  PotsFxsCountryCustomizationOverride,
                                                  PotsFxsCountryCustomizationLoopCurrent,
                                                  PotsFxsCountryCustomizationFlashHookDetectionRange,
                                                  PotsFxsBypassActivation,
                                                  PotsFxoLinkStateVerification,
                                                  PotsFxoFeocOnToneDetectionMode,
                                                  PotsFxoFeocToneCustomFrequency,
                                                  PotsFxoFeocToneCustomCadence,
                                                  PotsFxoFeocToneCustomRepetition};

constexpr unsigned uMS_PER_S = 1000;
constexpr unsigned uMIN_FLASH_MS = 10;
constexpr unsigned uMAX_FLASH_MS = 1200;
constexpr unsigned uCONNECTION_GUARD_MS = 300'000;
constexpr unsigned ms_auBLOCKING_MS[] = {10'000, 2000, 140'000}; // Australia's.

std::vector<CHardwareInfo::SLine> GetLines(CHardwareInfo::ELineType eType)
{
    std::vector<CHardwareInfo::SLine> vecLines = CHardwareInfo::Instance()->GetPotsLinesInfo();
    std::erase_if(vecLines, [eType](const CHardwareInfo::SLine& rstLine) { return rstLine.m_uType != eType; });
    return vecLines;
}

unsigned GetChannel(const CCallInterfaceId& rId)
{
    unsigned uLineId = 0;
    CHardwareInfo::Instance()->GetLineIdFromLineName(rId.GetName(), uLineId);
    const std::vector<unsigned> vecChannels = CHardwareInfo::Instance()->GetLineChannelIds(uLineId);
    return JX_ASSERT(!vecChannels.empty()) ? vecChannels.front() : 0;
}

JxResult CheckText(SUnalignedUInt16 uObject, const CMixValue& rValue)
{
    switch (uObject)
    {
    case PotsFxsCountryCustomizationFlashHookDetectionRange:
        return CUtility::ValidateUnsignedRange(CString(rValue.GetText()), uMIN_FLASH_MS, uMAX_FLASH_MS);
    case PotsFxoFeocToneCustomCadence:
        return CPotsProvisionSupplier::ParseCustomToneCadence(rValue.GetText()) ? resS_OK
                                                                                : resFE_MIX_VALUE_OUT_OF_RANGE;
    case PotsFxsBypassActivationDtmfMap:
        return rValue.GetText().empty() || CDigitMap().Set(CString(rValue.GetText()).CStr()) ? resS_OK
                                                                                             : resFE_MIX_SYNTAX;
    default:
        return resS_OK;
    }
}

JxResult Validate(SUnalignedUInt16 uObject, const CMixValue& rOld, const CMixValue& rNew,
                  CVornConfigRequestInfo& rReply, bool bInitializing)
{
    if (const JxResult res = CheckText(uObject, rNew); JxFailed(res))
    {
        // Only a saved value that is out of range gives way to the default.
        return bInitializing ? resFE_MIX_VALUE_OUT_OF_RANGE : res;
    }
    rReply.m_bNeedRestart |= !(rOld == rNew) && std::ranges::count(ms_auNEED_RESTART, uObject) != 0;
    return resS_OK;
}

} // namespace

std::optional<CPotsProvisionSupplier::CCadence> CPotsProvisionSupplier::ParseCustomToneCadence(std::string_view text)
{
    constexpr unsigned uMAX_MS = 32766;
    constexpr uint16_t uMIN_STEADY_TONE_MS = 200;

    CCadence auCadence{};
    size_t uPlace = 0;
    for (const char c : text)
    {
        if (c >= '0' && c <= '9' && auCadence[uPlace] * 10u + (c - '0') <= uMAX_MS)
        {
            auCadence[uPlace] = auCadence[uPlace] * 10 + (c - '0');
        }
        else if (c == ',' && uPlace + 1 < auCadence.size())
        {
            ++uPlace;
        }
        else if (c != ' ')
        {
            return std::nullopt;
        }
    }
    if (auCadence[1] == 0)
    {
        auCadence[0] = std::max(auCadence[0], uMIN_STEADY_TONE_MS);
    }
    // A cadence begins with its tone.
    return auCadence[0] != 0 ? std::optional(auCadence) : std::nullopt;
}

CPotsProvisionSupplier::CPotsProvisionSupplier(CPotsService& rService, const CApaSipComponentBase& rComponent)
    : m_rService(rService), m_rComponent(rComponent), m_vecTelephones(GetLines(CHardwareInfo::eLINE_FXS)),
      m_vecNetworkLines(GetLines(CHardwareInfo::eLINE_FXO))
{
    m_spCallManager.CreateInstance(CLSID_CCallManager);
    m_spMwiCtrl.CreateInstance(CLSID_CMwiCtrl);
    JX_ASSERT(m_spCallManager && m_spMwiCtrl);
    Initialize(&rService);
}

void CPotsProvisionSupplier::InitializeObjects()
{
    CLineEngine& rEngine = *m_rComponent.GetTelIfService()->GetLineEngine();

    AddScalars(
        {PotsCallerIdCustomization, PotsDtmfMapDigitDetection, PotsVocalUnitInformation, PotsCallerIdTransmission});
    AddStatusTable(PotsLine, this, CUtility::GenerateLineKeys(CHardwareInfo::Instance()->GetPotsLinesInfo()));
    std::vector<CHardwareInfo::SLine> vecWithRelay = m_vecTelephones;
    std::erase_if(vecWithRelay, [](const CHardwareInfo::SLine& rstLine) { return !rstLine.m_bBypassPresent; });
    AddTables<CMixOwnerTable_Pots_FxsBypass>(CUtility::GenerateLineKeys(vecWithRelay));
    ConfigureCallerId(rEngine);

    if (!m_vecTelephones.empty())
    {
        AddTelephoneObjects();
        ConfigureTelephones(rEngine);
        ApplyMwiRegistrations(true);
    }
    if (!m_vecNetworkLines.empty())
    {
        AddNetworkLineObjects();
        ConfigureToneDetection(rEngine);
    }
    for (const CHardwareInfo::SLine& rstLine : m_vecNetworkLines)
    {
        m_rComponent.GetEpAdmService()->DisableEndpointWhenLineNotOperationalA(rstLine.m_strName,
                                                                               IsOn(PotsFxoLinkStateVerification));
    }
}

void CPotsProvisionSupplier::UninitializeObjects()
{
    ApplyMwiRegistrations(false);
}

void CPotsProvisionSupplier::AddTelephoneObjects()
{
    AddScalars({PotsFxsCountryCustomizationOverride, PotsFxsCountryCustomizationLoopCurrent,
                PotsFxsCountryCustomizationFlashHookDetectionRange, PotsFxsDisconnectDelay, PotsFxsLineSupervisionMode,
                PotsFxsInbandRingback, PotsFxsShutdownBehavior, PotsFxsPowerDropOnDisconnectDuration,
                PotsFxsServiceActivation, PotsFxsCallerIdPrivateCallingPartyName,
                PotsFxsDefaultMessageWaitingIndicatorActivation, PotsFxsDefaultVisualMessageWaitingIndicatorType,
                PotsFxsDefaultAutoCancelTimeout});
    AddTables<CMixOwnerTable_Pots_FxsSpecificMessageWaitingIndicator>(CUtility::GenerateLineKeys(m_vecTelephones));
}

void CPotsProvisionSupplier::AddNetworkLineObjects()
{
    AddScalars({PotsFxoPreDialDelay, PotsFxoDialToneDetectionMode, PotsFxoDialToneDetectionTimeout,
                PotsFxoLinkStateVerification, PotsFxoLinkStateVerificationTimeout, PotsFxoFeocOnCallFailureEnable,
                PotsFxoFeocOnCallFailureTimeout, PotsFxoFeocOnSilenceDetectionMode,
                PotsFxoFeocOnSilenceDetectionTimeout, PotsFxoFeocOnToneDetectionMode, PotsFxoFeocToneCustomFrequency,
                PotsFxoFeocToneCustomCadence, PotsFxoFeocToneCustomRepetition});
    const CVector<CMixKey> vecRows = CUtility::GenerateLineKeys(m_vecNetworkLines);
    AddTables<CMixOwnerTable_Pots_FxoAnsweringDelay, CMixOwnerTable_Pots_FxoIncomingCallBehavior>(vecRows);
    AddStatusTable(PotsFxoLinkState, this, vecRows);
}

void CPotsProvisionSupplier::ConfigureCallerId(CLineEngine& rEngine)
{
    // Both in the order of their symbols, of which the first leaves it to the country.
    constexpr CLineEngineProvision::ECallerIdStandard aeSTANDARDS[] = {CLineEngineProvision::eCALLER_ID_NONE,
                                                                       CLineEngineProvision::eCALLER_ID_ETSI_DTMF,
                                                                       CLineEngineProvision::eCALLER_ID_ETSI_FSK};
    constexpr CCallerIdInfo::ETransmissionType aeTRANSMISSIONS[] = {
        CCallerIdInfo::eONHOOK_RING_DEFAULT, CCallerIdInfo::eONHOOK_FIRST_RING,
        CCallerIdInfo::eONHOOK_RING_PULSE,   CCallerIdInfo::eONHOOK_LINE_REVERSAL_RING_PULSE,
        CCallerIdInfo::eONHOOK_DT_AS,        CCallerIdInfo::eONHOOK_LINE_REVERSAL_DT_AS,
        CCallerIdInfo::eONHOOK_NO_RING_PULSE};

    const unsigned uStandard = GetSymbolPlace(GetNumber(PotsCallerIdCustomization));
    rEngine.SetCallerIdGenerationTypeA(uStandard == 0, aeSTANDARDS[uStandard]);
    if (const unsigned uTransmission = GetSymbolPlace(GetNumber(PotsCallerIdTransmission)); uTransmission != 0)
    {
        rEngine.SetCallerIdOnHookRingingTransmissionTypeA(aeTRANSMISSIONS[uTransmission]);
    }
}

void CPotsProvisionSupplier::ConfigureTelephones(CLineEngine& rEngine)
{
    if (!IsOn(PotsFxsCountryCustomizationOverride))
    {
        rEngine.SetFxsDcLoopCurrentA(true, 0);
        rEngine.SetFxsFlashHookDetectionTimingA(true, 0, 0);
        return;
    }
    rEngine.SetFxsDcLoopCurrentA(false, GetNumber(PotsFxsCountryCustomizationLoopCurrent));

    unsigned uMinMs = 0;
    unsigned uMaxMs = 0;
    const JxResult res = CUtility::ValidateUnsignedRange(GetText(PotsFxsCountryCustomizationFlashHookDetectionRange),
                                                         uMIN_FLASH_MS, uMAX_FLASH_MS, &uMinMs, &uMaxMs);
    rEngine.SetFxsFlashHookDetectionTimingA(!JX_ASSERT(JxSucceeded(res)), uMinMs, uMaxMs);
}

void CPotsProvisionSupplier::ConfigureToneDetection(CLineEngine& rEngine)
{
    using CMode = CMixOwnerScalar_Pots_FxoFeocOnToneDetectionMode;
    const auto detectAsCountry = [&](EToneDetectionTypeMsg eTone, bool bEnable) {
        constexpr uint16_t uUNUSED_HZ = 400;
        constexpr uint16_t uREPETITIONS = 3;
        rEngine.SetFxoToneDetectionServiceA(eTone, bEnable, true, uUNUSED_HZ, nullptr, uREPETITIONS);
    };

    if (const uint32_t uMode = GetNumber(PotsFxoFeocOnToneDetectionMode); uMode != CMode::eCustomTone)
    {
        detectAsCountry(FAR_END_DISCONNECT, uMode == CMode::eCountryTone);
    }
    else if (const std::optional<CCadence> auCadence = ParseCustomToneCadence(GetText(PotsFxoFeocToneCustomCadence));
             JX_ASSERT(auCadence.has_value()))
    {
        rEngine.SetFxoToneDetectionServiceA(FAR_END_DISCONNECT, true, false, GetNumber(PotsFxoFeocToneCustomFrequency),
                                            auCadence->data(), GetNumber(PotsFxoFeocToneCustomRepetition));
    }
    detectAsCountry(DIALTONE, true);
}

IMwiCtrl::EActivation CPotsProvisionSupplier::GetMwiActivation(std::string_view line)
{
    const bool bTelephone = GetCellNumber(ms_stMWI_ACTIVATION.m_uColumnar, line).has_value();
    return static_cast<IMwiCtrl::EActivation>(IMwiCtrl::eDISABLED +
                                              (bTelephone ? GetSymbolPlace(GetNumber(ms_stMWI_ACTIVATION, line)) : 0));
}

void CPotsProvisionSupplier::ApplyMwiRegistrations(bool bSet)
{
    for (const CHardwareInfo::SLine& rstLine : m_vecTelephones)
    {
        ApplyLineMwiRegistration(rstLine.m_strName, bSet);
    }
}

void CPotsProvisionSupplier::ApplyLineMwiRegistration(const CString& rstrLine, bool bSet)
{
    if (m_spMwiCtrl)
    {
        m_spMwiCtrl->SetMwiObserver(rstrLine, GetMwiActivation(rstrLine), &m_rService, bSet);
    }
}

JxResult CPotsProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                                                CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing)
{
    if (uScalar == PotsFxsDefaultVisualMessageWaitingIndicatorType && !bRegistering &&
        rNew.GetInt32() == CVisualMwiType::eFskAndVoltage)
    {
        BuildReply(rReply, ms_stUNSUPPORTED_VISUAL_MWI_TYPE);
        return resFE_MIX_VALUE_OUT_OF_RANGE;
    }
    return Validate(uScalar, rOld, rNew, rReply, bInitializing);
}

JxResult CPotsProvisionSupplier::ValidateColumnar(SUnalignedUInt16, const CMixKey&, SUnalignedUInt16 uColumnar,
                                                  const CMixValue& rOld, CMixValue& rNew,
                                                  CVornConfigRequestInfo& rReply, bool, bool bInitializing)
{
    return Validate(uColumnar, rOld, rNew, rReply, bInitializing);
}

void CPotsProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue& rNew,
                                         CVornConfigRequestInfo&, bool, bool bInitializing)
{
    if (uScalar == PotsFxsDefaultVisualMessageWaitingIndicatorType)
    {
        m_rComponent.GetTelIfService()->GetLineEngineProvision()->EnableVoltageVmwi(rNew.GetInt32() ==
                                                                                    CVisualMwiType::eFskAndVoltage);
    }
    else if (uScalar == ms_stMWI_ACTIVATION.m_uDefault && !bInitializing)
    {
        ApplyMwiRegistrations(true);
    }
}

void CPotsProvisionSupplier::ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16,
                                           const CMixValue&, const CMixValue&, CVornConfigRequestInfo&, bool,
                                           bool bInitializing)
{
    if (uTable == PotsFxsSpecificMessageWaitingIndicator && !bInitializing)
    {
        ApplyLineMwiRegistration(CString(rKey[0]->GetText()), true);
    }
}

JxResult CPotsProvisionSupplier::GetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                                  CMixValue& rValue)
{
    using CType = CMixOwnerColumnar_Pots_Line_TypeStatus;
    using CState = CMixOwnerColumnar_Pots_Line_State;
    using CLink = CMixOwnerColumnar_Pots_FxoLinkState_LinkState;
    constexpr int32_t anSTATES[] = {CState::eIdle, CState::eInUse, CState::eDisabled, CState::eBypass, CState::eDown};
    constexpr int32_t anLINKS[] = {CLink::eDown, CLink::eUp, CLink::eUnknown};

    const CString strLine(rRow.GetText());
    switch (uColumnar)
    {
    case PotsLineTypeStatus:
        rValue.SetInt32(std::ranges::count(m_vecNetworkLines, strLine, &CHardwareInfo::SLine::m_strName) != 0
                            ? CType::eFxo
                            : CType::eFxs);
        return resS_OK;
    case PotsLineState:
        rValue.SetInt32(anSTATES[m_rService.GetLineStatus(strLine).m_eState]);
        return resS_OK;
    case PotsFxoLinkStateLinkState:
        rValue.SetInt32(anLINKS[m_rService.GetLineStatus(strLine).m_eLink]);
        return resS_OK;
    default:
        return resFE_MIX_ROW_NOT_FOUND;
    }
}

bool CPotsProvisionSupplier::IsBypassActivationPowerOff(const CString& rstrLine)
{
    constexpr uint32_t uPOWER_OFF = CMixOwnerColumnar_Pots_FxsBypass_Activation::ePowerOff;
    return GetCellNumber(PotsFxsBypassActivation, rstrLine).value_or(uPOWER_OFF) == uPOWER_OFF;
}

CString CPotsProvisionSupplier::GetBypassActivationDtmfMap(const CString& rstrLine)
{
    return GetCellText(PotsFxsBypassActivationDtmfMap, rstrLine);
}

bool CPotsProvisionSupplier::IsDtmfMapDigitDetectionOnRelease()
{
    return GetNumber(PotsDtmfMapDigitDetection) == CMixOwnerScalar_Pots_DtmfMapDigitDetection::eWhenReleased;
}

bool CPotsProvisionSupplier::IsVocalUnitInformationEnabled()
{
    return GetNumber(PotsVocalUnitInformation) == CMixOwnerScalar_Pots_VocalUnitInformation::eAll;
}

void CPotsProvisionSupplier::GetCallerIdentityProperties(const CCallInterfaceId& rId, CCallProperties& rProperties)
{
    CString strE164, strUser, strName;
    if (m_spCallManager)
    {
        m_spCallManager->GetInterfaceInfo(rId, strE164, strUser, strName);
    }
    rProperties.Clear();
    for (const auto& [uType, pstrText] : {std::pair{uCP_E164, &strE164}, {uCP_USER, &strUser}, {uCP_NAME, &strName}})
    {
        if (!pstrText->IsEmpty())
        {
            rProperties.SetPropertyStr(uType, *pstrText);
        }
    }
}

unsigned CPotsProvisionSupplier::GetFxsTimeoutMs(const CCallInterfaceId& rId, IFxsProvision::ETimeout eTimeout)
{
    switch (eTimeout)
    {
    case eTIMEOUT_DISCONNECT_DELAY:
        return GetNumber(PotsFxsDisconnectDelay) * uMS_PER_S;
    case eTIMEOUT_BYPASS_DEACTIVATION:
        return GetCellNumber(PotsFxsBypassDeactivationTimeout, rId.GetName()).value_or(0) * uMS_PER_S;
    case eTIMEOUT_POWER_DROP_ON_DISCONNECT:
        return GetNumber(PotsFxsPowerDropOnDisconnectDuration);
    case eTIMEOUT_AUTO_CANCEL:
        return GetNumber(PotsFxsDefaultAutoCancelTimeout) * uMS_PER_S;
    }
    return 0;
}

bool CPotsProvisionSupplier::IsFxsFeatureEnabled(const CCallInterfaceId& rId, IFxsProvision::EFeature eFeature)
{
    const auto shows = [&](IMwiCtrl::EActivation eWay) {
        const IMwiCtrl::EActivation eActivation = GetMwiActivation(rId.GetName());
        return eActivation == eWay || eActivation == IMwiCtrl::eTONE_AND_VISUAL;
    };
    switch (eFeature)
    {
    case eFEATURE_MWI_TONE:
        return shows(IMwiCtrl::eTONE);
    case eFEATURE_MWI_VISUAL:
        return shows(IMwiCtrl::eVISUAL);
    case eFEATURE_INBAND_RINGBACK:
        return IsOn(PotsFxsInbandRingback);
    case eFEATURE_POWER_DROP_AT_SHUTDOWN:
        return GetNumber(PotsFxsShutdownBehavior) == CMixOwnerScalar_Pots_FxsShutdownBehavior::ePowerDrop;
    case eFEATURE_FLASH_AND_DIGIT:
        return GetNumber(PotsFxsServiceActivation) == CMixOwnerScalar_Pots_FxsServiceActivation::eFlashHookAndDigit;
    }
    return false;
}

IFxsProvision::ELineSupervisionMode CPotsProvisionSupplier::GetLineSupervisionMode()
{
    return ELineSupervisionMode{GetSymbolPlace(GetNumber(PotsFxsLineSupervisionMode))};
}

CString CPotsProvisionSupplier::GetPrivateCallingPartyName(const CCallInterfaceId&)
{
    return GetText(PotsFxsCallerIdPrivateCallingPartyName);
}

bool CPotsProvisionSupplier::BlocksAfterCall() const
{
    const CCountryProperty::ECountry eCountry = m_rComponent.GetTelIfService()->GetTelIfProvision()->GetCountry();
    return eCountry == CCountryProperty::AUSTRALIA1 || eCountry == CCountryProperty::AUSTRALIA2 ||
           eCountry == CCountryProperty::AUSTRALIA3;
}

unsigned CPotsProvisionSupplier::GetFxoTimeoutMs(const CCallInterfaceId& rId, IFxoProvision::ETimeout eTimeout)
{
    switch (eTimeout)
    {
    case eTIMEOUT_LINE_VERIFICATION:
        return GetNumber(PotsFxoLinkStateVerificationTimeout);
    case eTIMEOUT_DIAL_TONE_DETECTION:
        return GetNumber(PotsFxoDialToneDetectionTimeout);
    case eTIMEOUT_PRE_DIAL:
        return GetNumber(PotsFxoPreDialDelay);
    case eTIMEOUT_PRE_DIAL_COUNTRY:
        return m_rComponent.GetTelIfService()->GetLineEngineProvision()->GetFXOTimeToWaitBeforeDialing(GetChannel(rId));
    case eTIMEOUT_CONNECTION_GUARD:
        return uCONNECTION_GUARD_MS;
    case eTIMEOUT_BEFORE_ANSWERING_COUNTRY:
        return m_rComponent.GetTelIfService()->GetLineEngineProvision()->GetFXOTimeToWaitBeforeAnswering(
            GetChannel(rId));
    case eTIMEOUT_BEFORE_ANSWERING:
        return GetCellNumber(PotsFxoAnsweringDelayWaitBeforeAnsweringDelay, rId.GetName()).value_or(0);
    case eTIMEOUT_END_ON_CALL_FAILURE:
        return GetNumber(PotsFxoFeocOnCallFailureTimeout) * uMS_PER_S;
    case eTIMEOUT_BLOCKING_FIRST:
    case eTIMEOUT_BLOCKING_SECOND:
    case eTIMEOUT_BLOCKING_THIRD:
        return BlocksAfterCall() ? ms_auBLOCKING_MS[eTimeout - eTIMEOUT_BLOCKING_FIRST] : 0;
    case eTIMEOUT_END_ON_SILENCE:
        return GetNumber(PotsFxoFeocOnSilenceDetectionTimeout) * uMS_PER_S;
    }
    return 0;
}

bool CPotsProvisionSupplier::IsFxoFeatureEnabled(const CCallInterfaceId& rId, IFxoProvision::EFeature eFeature)
{
    switch (eFeature)
    {
    case eFEATURE_LINE_VERIFICATION:
        return IsOn(PotsFxoLinkStateVerification);
    case eFEATURE_DIAL_TONE_DETECTION:
        return GetNumber(PotsFxoDialToneDetectionMode) == CMixOwnerScalar_Pots_FxoDialToneDetectionMode::eCountryTone;
    case eFEATURE_ANSWER_ON_CALLER_ID:
        return GetCellNumber(PotsFxoAnsweringDelayAnsweringOnCallerIdDetection, rId.GetName()) == 1u;
    case eFEATURE_INCOMING_CALLS:
        return true;
    case eFEATURE_WAIT_FOR_CALLEE:
        return GetCellNumber(PotsFxoAnsweringDelayWaitForCalleeToAnswer, rId.GetName()) == 1u &&
               m_rComponent.GetEpServService()->GetCallServicesProvision()->IsServiceEnabled(
                   rId, ICallServicesProvision::eSERVICE_AUTO_CALL);
    case eFEATURE_END_ON_CALL_FAILURE:
        return IsOn(PotsFxoFeocOnCallFailureEnable);
    case eFEATURE_BLOCKING_AFTER_CALL:
        return BlocksAfterCall();
    }
    return false;
}

IFxoProvision::ENotAllowedBehavior CPotsProvisionSupplier::GetIncomingCallNotAllowedBehavior(
    const CCallInterfaceId& rId)
{
    const std::optional<uint32_t> uBehavior =
        GetCellNumber(PotsFxoIncomingCallBehaviorNotAllowedBehavior, rId.GetName());
    return JX_ASSERT(uBehavior.has_value()) ? ENotAllowedBehavior{GetSymbolPlace(*uBehavior)} : eNOT_ALLOWED_UNKNOWN;
}

IFxoProvision::ESilenceDetectionMode CPotsProvisionSupplier::GetSilenceDetectionMode()
{
    return ESilenceDetectionMode{GetSymbolPlace(GetNumber(PotsFxoFeocOnSilenceDetectionMode))};
}

} // namespace JxTech
