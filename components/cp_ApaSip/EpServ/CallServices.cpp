// What the settings of the group mean for a line.
#include "ApaSip/CApaSipProvisionUtility.h"
#include "EpServ/CEpServProvisionSupplier.h"
#include "EpServ/CSipCallPropertiesConverter.h"
#include "Interfaces/CApaSipComponentBase.h"
#include "Interfaces/ITelIfService.h"
#include "Mix/CMixManager.h"

namespace JxTech
{

namespace
{

using namespace MixObject;
using IProvision = ICallServicesProvision;
using CHookFlash = CMixOwnerScalar_EpServ_DefaultCallHookFlashProcessing;
using CConferenceType = CMixOwnerScalar_EpServ_DefaultConferenceType;
using CEarlyMedia = CMixOwnerScalar_EpServ_DefaultCallCompletionEarlyMediaBehaviour;
using CHotlineCondition = CMixOwnerScalar_EpServ_DefaultDelayedHotlineCondition;

// Each pair names the object for the whole unit and the one specific to a line. IsOn, GetNumber
// and GetText take the pair together with the name of the line; settings without such a pair are
// passed as a single object and hold for all lines.
constexpr SLineSetting ms_stHOOK_FLASH{EpServDefaultCallHookFlashProcessing, EpServEpSpecificCallHookFlashProcessing};
constexpr SLineSetting ms_stAUTO_CALL{EpServDefaultAutoCallEnable, EpServEpSpecificAutoCallEnable};
constexpr SLineSetting ms_stAUTO_CALL_TARGET{EpServDefaultAutoCallTargetAddress, EpServEpSpecificAutoCallTargetAddress};
constexpr SLineSetting ms_stHOLD{EpServDefaultHoldEnable, EpServEpSpecificHoldEnable};
constexpr SLineSetting ms_stCALL_WAITING{EpServDefaultCallWaitingEnable, EpServEpSpecificCallWaitingEnable};
constexpr SLineSetting ms_stSECOND_CALL{EpServDefaultSecondCallEnable, EpServEpSpecificSecondCallEnable};
constexpr SLineSetting ms_stBLIND_TRANSFER{EpServDefaultTransferBlindEnable, EpServEpSpecificTransferBlindEnable};
constexpr SLineSetting ms_stATTENDED_TRANSFER{EpServDefaultTransferAttendedEnable,
                                              EpServEpSpecificTransferAttendedEnable};
constexpr SLineSetting ms_stCONFERENCE{EpServDefaultConferenceEnable, EpServEpSpecificConferenceEnable};
constexpr SLineSetting ms_stCONFERENCE_TYPE{EpServDefaultConferenceType, EpServEpSpecificConferenceType};
constexpr SLineSetting ms_stFORWARD_UNCONDITIONAL{EpServDefaultForwardUnconditionalEnable,
                                                  EpServEpSpecificForwardUnconditionalEnable};
constexpr SLineSetting ms_stFORWARD_ON_BUSY{EpServDefaultForwardOnBusyEnable, EpServEpSpecificForwardOnBusyEnable};
constexpr SLineSetting ms_stFORWARD_NO_ANSWER{EpServDefaultForwardNoAnswerEnable,
                                              EpServEpSpecificForwardNoAnswerEnable};
constexpr SLineSetting ms_stNO_ANSWER_TIMEOUT{EpServDefaultForwardNoAnswerTimeout,
                                              EpServEpSpecificForwardNoAnswerTimeout};
constexpr SLineSetting ms_stCCBS{EpServDefaultCallCompletionBusySubscriberEnable,
                                 EpServEpSpecificCallCompletionBusySubscriberEnable};
constexpr SLineSetting ms_stCCNR{EpServDefaultCallCompletionNoReplyEnable, EpServEpSpecificCallCompletionNoReplyEnable};
constexpr SLineSetting ms_stHOTLINE{EpServDefaultDelayedHotlineEnable, EpServEpSpecificDelayedHotlineEnable};
constexpr SLineSetting ms_stHOTLINE_CONDITION{EpServDefaultDelayedHotlineCondition,
                                              EpServEpSpecificDelayedHotlineCondition};
constexpr SLineSetting ms_stHOTLINE_TARGET{EpServDefaultDelayedHotlineTargetAddress,
                                           EpServEpSpecificDelayedHotlineTargetAddress};
constexpr SLineSetting ms_stFIRST_DTMF_TIMEOUT{EpServDtmfMapTimeoutFirstDtmf, EpServEpSpecificDtmfMapTimeoutFirstDtmf};
constexpr SLineSetting ms_stCOMPLETION_TIMEOUT{EpServDtmfMapTimeoutCompletion,
                                               EpServEpSpecificDtmfMapTimeoutCompletion};
constexpr SLineSetting ms_stINTER_DTMF_TIMEOUT{EpServDtmfMapTimeoutInterDtmf, EpServEpSpecificDtmfMapTimeoutInterDtmf};

// Fixed for all lines; no setting changes it.
constexpr unsigned uVOICE_INFORMATION_PAUSE_MS = 1500;

// The one country whose rules limit what a forgotten handset hears.
constexpr unsigned uISRAEL2_BUSY_TONE_MS = 50'000;
constexpr unsigned uISRAEL2_HOWLER_MS = 240'000;

// Ties a forwarding service to the two columns that hold its state for each line: whether it is
// active and where it leads. Reading goes by m_eService through GetForwarding, writing by position
// through SetForwarding, so the order of the table matters as well as its contents.
struct SForwarding
{
    IProvision::EService m_eService;
    SUnalignedUInt16 m_uActivation;
    SUnalignedUInt16 m_uAddress;
};

// By EForwardType.
constexpr SForwarding ms_astFORWARDINGS[] = {
    {IProvision::eSERVICE_FORWARD_UNCONDITIONAL, EpServForwardUnconditionalConfigActivation,
     EpServForwardUnconditionalConfigForwardingAddress},
    {IProvision::eSERVICE_FORWARD_ON_BUSY, EpServForwardOnBusyConfigActivation,
     EpServForwardOnBusyConfigForwardingAddress},
    {IProvision::eSERVICE_FORWARD_NO_ANSWER, EpServForwardNoAnswerConfigActivation,
     EpServForwardNoAnswerConfigForwardingAddress},
};

// Takes only the three forwarding services. The result of the search is used unchecked, so any
// other value would read past the end of the table.
const SForwarding& GetForwarding(IProvision::EService eService)
{
    return *std::ranges::find(ms_astFORWARDINGS, eService, &SForwarding::m_eService);
}

// One code that a user can dial: the kind of rule, the setting with its digit map and the setting
// that must be on for the line. The maps are common to all lines; only the permission differs from
// line to line.
struct SServiceCode
{
    IProvision::EConfigRuleType m_eType;
    SUnalignedUInt16 m_uDigitMap;
    const SLineSetting* m_pstEnable; // Null: every line has it.
};

// In the order in which dialled keys are tried against them.
constexpr SServiceCode ms_astSERVICE_CODES[] = {
    {IProvision::eCONFIG_FU_ACTIVATION, EpServDefaultForwardUnconditionalDtmfMapActivation,
     &ms_stFORWARD_UNCONDITIONAL},
    {IProvision::eCONFIG_FU_DEACTIVATION, EpServDefaultForwardUnconditionalDtmfMapDeactivation,
     &ms_stFORWARD_UNCONDITIONAL},
    {IProvision::eCONFIG_FOB_ACTIVATION, EpServDefaultForwardOnBusyDtmfMapActivation, &ms_stFORWARD_ON_BUSY},
    {IProvision::eCONFIG_FOB_DEACTIVATION, EpServDefaultForwardOnBusyDtmfMapDeactivation, &ms_stFORWARD_ON_BUSY},
    {IProvision::eCONFIG_FNA_ACTIVATION, EpServDefaultForwardNoAnswerDtmfMapActivation, &ms_stFORWARD_NO_ANSWER},
    {IProvision::eCONFIG_FNA_DEACTIVATION, EpServDefaultForwardNoAnswerDtmfMapDeactivation, &ms_stFORWARD_NO_ANSWER},
    {IProvision::eCONFIG_CW_CANCEL, EpServDefaultCallWaitingCancelDtmfMap, nullptr},
    {IProvision::eCONFIG_CCBS_ACTIVATION, EpServDefaultCallCompletionBusySubscriberDtmfMapActivation, &ms_stCCBS},
    {IProvision::eCONFIG_CCNR_ACTIVATION, EpServDefaultCallCompletionNoReplyDtmfMapActivation, &ms_stCCNR},
    {IProvision::eCONFIG_CC_ACTIVATION, EpServDefaultCallCompletionBusySubscriberDtmfMapActivation, &ms_stCCBS},
    {IProvision::eCONFIG_CC_DEACTIVATION, EpServDefaultCallCompletionDtmfMapDeactivation, &ms_stCCNR},
};

// Compares whole names: in "Port1,Port12" the line "Port1" matches the first entry and not the
// second. An empty name matches nothing, even if the list has an empty entry.
bool IsListed(std::string_view line, const CString& rstrList)
{
    return !line.empty() && std::ranges::count(CApaSipProvisionUtility::SplitAtCommas(rstrList), line) != 0;
}

// take(row, map) for each dialling rule that is on, meant for the line, and has a map.
template <class TABLE, typename TTake>
void ForEachRule(const TABLE& rTable, std::string_view line, const TTake& take)
{
    // Rows come in table order until GetRowAt returns null. The callers hold the mutex for the
    // whole walk, since take reads further cells of the row.
    for (unsigned u = 0; const auto* const pRow = rTable.GetRowAt(u); ++u)
    {
        const bool bApplies = pRow->m_Enable.Get() != 0 &&
                              (pRow->m_ApplyTo.Get() == pRow->m_ApplyTo.eUnit || IsListed(line, pRow->m_EpId.Get()));
        // bApplies is tested first, so a map is compiled only for a rule that concerns the line. A
        // rule whose map does not compile is passed over, and the rest still count.
        if (CDigitMap map; bApplies && map.Set(pRow->m_DtmfMap.Get().CStr()))
        {
            take(*pRow, std::move(map));
        }
    }
}

} // namespace

// Null when there is no such service or when it has no provision at the moment, so each caller has
// to check. It is looked up on every call and never stored.
ITelIfProvision* CEpServProvisionSupplier::GetTelIfProvision() const
{
    ITelIfService* const pTelIf = m_rComponent.GetTelIfService();
    return pTelIf == nullptr ? nullptr : pTelIf->GetTelIfProvision();
}

// The line's own settings give the dialling and no-answer times; the remaining ones are constants,
// of which two depend on the country.
unsigned CEpServProvisionSupplier::GetTimeout(const CCallInterfaceId& rId, ETimeout eTimeout)
{
    // Without a TelIf provision the country is unknown and counts as another one, which makes both
    // country times 0.
    const auto isIsrael2 = [this] {
        ITelIfProvision* const pTelIf = GetTelIfProvision();
        return pTelIf != nullptr && pTelIf->GetCountry() == CCountryProperty::ISRAEL2;
    };
    switch (eTimeout)
    {
    case eTIMEOUT_FIRST_DTMF:
        return GetNumber(ms_stFIRST_DTMF_TIMEOUT, rId.GetName());
    case eTIMEOUT_COMPLETION:
        return GetNumber(ms_stCOMPLETION_TIMEOUT, rId.GetName());
    case eTIMEOUT_INTER_DTMF:
        return GetNumber(ms_stINTER_DTMF_TIMEOUT, rId.GetName());
    case eTIMEOUT_FIXED_1500:
        return uVOICE_INFORMATION_PAUSE_MS;
    case eTIMEOUT_FORWARD_NO_ANSWER:
        return GetNumber(ms_stNO_ANSWER_TIMEOUT, rId.GetName());
    case eTIMEOUT_COUNTRY_SHORT:
        return isIsrael2() ? uISRAEL2_BUSY_TONE_MS : 0;
    case eTIMEOUT_COUNTRY_LONG:
        return isIsrael2() ? uISRAEL2_HOWLER_MS : 0;
    }
    JX_ASSERT(false);
    return 0;
}

bool CEpServProvisionSupplier::IsServiceEnabled(const CCallInterfaceId& rId, EService eService)
{
    // Answered before the mutex is taken, so that the two locks are not nested here. IsActive has
    // no case for this service.
    if (eService == eSERVICE_MUSIC_ON_HOLD_STREAMING)
    {
        ITelIfProvision* const pTelIf = GetTelIfProvision(); // It has a lock of its own.
        return pTelIf != nullptr && pTelIf->IsMusicOnHoldStreamingEnabled();
    }
    // Taken once here and not in IsActive, which calls itself: the service and all those it stands
    // on are then judged under one hold of the lock.
    const CMutexLock lock(GetMutex());
    return IsActive(rId.GetName(), eService);
}

// Most services stand on another: a hook flash that is passed on takes hold away, and with it all that follows.
bool CEpServProvisionSupplier::IsActive(std::string_view line, EService eService)
{
    switch (eService)
    {
    case eSERVICE_HOOK_FLASH_TRANSMIT:
        // Every value other than local processing counts as passing the flash on.
        return GetNumber(ms_stHOOK_FLASH, line) != CHookFlash::eProcessLocally;
    case eSERVICE_HOLD:
        return IsOn(ms_stHOLD, line) && !IsActive(line, eSERVICE_HOOK_FLASH_TRANSMIT);
    case eSERVICE_CALL_WAITING:
        return IsOn(ms_stCALL_WAITING, line) && IsActive(line, eSERVICE_HOLD);
    case eSERVICE_SECOND_CALL:
        // An active automatic call rules out a second call, and through it transfers and
        // conferences. Take a line with all settings on and an automatic call target: hold and
        // call waiting remain, the second call is off, and so both transfers fail in turn.
        return IsOn(ms_stSECOND_CALL, line) && IsActive(line, eSERVICE_HOLD) && !IsActive(line, eSERVICE_AUTO_CALL);
    case eSERVICE_TRANSFER_BLIND:
        return IsOn(ms_stBLIND_TRANSFER, line) && IsActive(line, eSERVICE_SECOND_CALL);
    case eSERVICE_TRANSFER_ATTENDED:
        return IsOn(ms_stATTENDED_TRANSFER, line) && IsActive(line, eSERVICE_SECOND_CALL);
    case eSERVICE_CONFERENCE_LOCAL:
    case eSERVICE_CONFERENCE_SERVER:
        // The two comparisons must agree, so at most one kind of conference is active. With the
        // type eLocal, the local service gives true == true and is on, while the server one gives
        // true == false and is off.
        return IsOn(ms_stCONFERENCE, line) && IsActive(line, eSERVICE_SECOND_CALL) &&
               (GetNumber(ms_stCONFERENCE_TYPE, line) == CConferenceType::eLocal) ==
                   (eService == eSERVICE_CONFERENCE_LOCAL);

    // Whether the user has the codes for a forwarding does not matter here.
    case eSERVICE_FORWARD_UNCONDITIONAL:
    case eSERVICE_FORWARD_NO_ANSWER:
    case eSERVICE_FORWARD_ON_BUSY:
        // Activation alone is not enough: a forwarding with no address counts as off, so callers
        // that find it active also find a target.
        return GetCellNumber(GetForwarding(eService).m_uActivation, line) == 1u &&
               !GetTargetAddress(line, eService).IsEmpty();
    case eSERVICE_AUTO_CALL:
        return IsOn(ms_stAUTO_CALL, line) && !GetTargetAddress(line, eService).IsEmpty();
    case eSERVICE_DELAYED_HOTLINE_FIRST_DTMF:
        return IsHotlineActive(line, CHotlineCondition::eFirstDtmfTimeout);
    case eSERVICE_DELAYED_HOTLINE_INTER_DTMF:
        return IsHotlineActive(line, CHotlineCondition::eInterDtmfOrCompletionTimeout);

    case eSERVICE_DIRECT_IP_CALL:
        return IsOn(EpServDefaultCallAllowDirectIp);
    case eSERVICE_CC_AUTO_REACTIVATE:
        return IsOn(EpServDefaultCallCompletionAutoReactivateEnable);
    case eSERVICE_CC_EARLY_MEDIA_CCBS:
        return GetNumber(EpServDefaultCallCompletionEarlyMediaBehaviour) == CEarlyMedia::eCcbs;
    case eSERVICE_CC_EARLY_MEDIA_CCNR:
        return GetNumber(EpServDefaultCallCompletionEarlyMediaBehaviour) == CEarlyMedia::eCcnr;
    // eSERVICE_NONE is a valid question with the answer no. A new service needs a case above, or
    // it ends in the assertion.
    default:
        JX_ASSERT(eService == eSERVICE_NONE);
        return false;
    }
}

bool CEpServProvisionSupplier::IsHotlineActive(std::string_view line, uint32_t uCondition)
{
    // With eAnyTimeout both hotline services are active at once; with one of the other conditions
    // only the service that asks for that condition is. An empty target switches off both.
    const uint32_t uWanted = GetNumber(ms_stHOTLINE_CONDITION, line);
    return IsOn(ms_stHOTLINE, line) && !GetText(ms_stHOTLINE_TARGET, line).IsEmpty() &&
           (uWanted == uCondition || uWanted == CHotlineCondition::eAnyTimeout);
}

// Gives the address as it was written, possibly empty, whether or not the service is active. Both
// hotline services share one target. Services without a target end in the assertion.
CString CEpServProvisionSupplier::GetTargetAddress(std::string_view line, EService eService)
{
    switch (eService)
    {
    case eSERVICE_FORWARD_UNCONDITIONAL:
    case eSERVICE_FORWARD_NO_ANSWER:
    case eSERVICE_FORWARD_ON_BUSY:
        return GetCellText(GetForwarding(eService).m_uAddress, line);
    case eSERVICE_AUTO_CALL:
        return GetText(ms_stAUTO_CALL_TARGET, line);
    case eSERVICE_DELAYED_HOTLINE_FIRST_DTMF:
    case eSERVICE_DELAYED_HOTLINE_INTER_DTMF:
        return GetText(ms_stHOTLINE_TARGET, line);
    default:
        JX_ASSERT(false);
        return {};
    }
}

void CEpServProvisionSupplier::GetServiceTarget(const CCallInterfaceId& rId, EService eService,
                                                CCallProperties& rTarget)
{
    // The target is cleared before it is filled. An empty address converts successfully and leaves
    // it without properties, so the assertion concerns only text that is neither keys nor a SIP
    // address.
    const bool bConverted = CSipCallPropertiesConverter::ConvertStringToCallProperties(
        GetTargetAddress(rId.GetName(), eService).CStr(), rTarget);
    JX_ASSERT(bConverted);
}

void CEpServProvisionSupplier::GetAllowedCallRules(const CCallInterfaceId& rId,
                                                   std::vector<SAllowedCallRule>& rvecRules)
{
    // Rules are appended to what the caller's vector already holds, in table order, and each is a
    // copy that can be used after the lock is released.
    const CMutexLock lock(GetMutex());
    ForEachRule(m_allowedCalls, rId.GetName(), [&](const auto& rRow, CDigitMap map) {
        rvecRules.push_back(
            {std::move(map), rRow.m_DtmfTransformation.Get(), rRow.m_TargetHost.Get(), rRow.m_Emergency.Get() != 0});
    });
}

void CEpServProvisionSupplier::GetRefuseCallRules(const CCallInterfaceId& rId, std::vector<SRefuseCallRule>& rvecRules)
{
    const CMutexLock lock(GetMutex());
    ForEachRule(m_refusedCalls, rId.GetName(),
                [&](const auto&, CDigitMap map) { rvecRules.push_back({std::move(map)}); });
}

void CEpServProvisionSupplier::GetConfigRules(const CCallInterfaceId& rId, std::vector<SConfigRule>& rvecRules)
{
    const CMutexLock lock(GetMutex());
    // The order of the table becomes the order of the rules. Codes that the line may not use, or
    // whose map does not compile, leave no gap.
    for (const SServiceCode& rstCode : ms_astSERVICE_CODES)
    {
        if (std::optional<SConfigRule> stRule = FindConfigRule(rId.GetName(), rstCode.m_eType))
        {
            rvecRules.push_back(std::move(*stRule));
        }
    }
}

bool CEpServProvisionSupplier::GetConfigRule(const CCallInterfaceId& rId, EConfigRuleType eType, SConfigRule& rRule)
{
    // The range is checked before the search, because FindConfigRule uses what it finds in the
    // table without a check.
    if (!JX_ASSERT(eType >= eCONFIG_CC_ACTIVATION && eType <= eCONFIG_CC_DEACTIVATION))
    {
        return false;
    }
    const CMutexLock lock(GetMutex());
    const std::optional<SConfigRule> stRule = FindConfigRule(rId.GetName(), eType);
    // Without a rule the caller's object keeps its value; only the returned flag tells the two
    // cases apart.
    rRule = stRule.value_or(rRule);
    return stRule.has_value();
}

std::optional<ICallServicesProvision::SConfigRule> CEpServProvisionSupplier::FindConfigRule(std::string_view line,
                                                                                            EConfigRuleType eType)
{
    const SServiceCode& rstCode = *std::ranges::find(ms_astSERVICE_CODES, eType, &SServiceCode::m_eType);
    // A null m_pstEnable skips the test, so cancelling call waiting is offered even on a line
    // where call waiting is off.
    if (rstCode.m_pstEnable != nullptr && !IsOn(*rstCode.m_pstEnable, line))
    {
        return std::nullopt;
    }
    // When both kinds of call completion have the same code, it is one rule in place of their two.
    const bool bActivatesCompletion =
        eType == eCONFIG_CC_ACTIVATION || eType == eCONFIG_CCBS_ACTIVATION || eType == eCONFIG_CCNR_ACTIVATION;
    // Suppose both kinds are on and both have the code "*66": HasOneCompletionCode is true, the
    // common rule passes and the two single ones are dropped. If the codes differ, or only one
    // kind is on, it is false: the common rule is dropped and the single ones stay. So the same
    // keys never stand for two activation rules.
    if (bActivatesCompletion && HasOneCompletionCode(line) != (eType == eCONFIG_CC_ACTIVATION))
    {
        return std::nullopt;
    }
    SConfigRule stRule{{}, eType};
    // A map that does not compile means no rule, just like a service that is off.
    return stRule.m_digitMap.Set(GetText(rstCode.m_uDigitMap).CStr()) ? std::optional(stRule) : std::nullopt;
}

// Compares the texts of the maps, not what they match: two maps written differently count as two
// codes even if the same keys fit both. If either kind is off for the line there is nothing to
// merge.
bool CEpServProvisionSupplier::HasOneCompletionCode(std::string_view line)
{
    return IsOn(ms_stCCBS, line) && IsOn(ms_stCCNR, line) &&
           GetText(EpServDefaultCallCompletionBusySubscriberDtmfMapActivation) ==
               GetText(EpServDefaultCallCompletionNoReplyDtmfMapActivation);
}

bool CEpServProvisionSupplier::IsEmergencyCallWithoutServices()
{
    // Any other value of the override gives false.
    return GetNumber(EpServDefaultEmergencyCallOverride) ==
           CMixOwnerScalar_EpServ_DefaultEmergencyCallOverride::eNoServices;
}

bool CEpServProvisionSupplier::IsHookFlashTransmitted(unsigned uLineId)
{
    CString strLine;
    const bool bKnownLine = CHardwareInfo::Instance()->GetLineNameFromLineId(uLineId, strLine);
    // An id without a line trips the assertion and gives false, as the name would then be of no
    // use to IsActive.
    return JX_ASSERT(bKnownLine) && IsActive(strLine, eSERVICE_HOOK_FLASH_TRANSMIT);
}

void CEpServProvisionSupplier::ActivateForwarding(const CCallInterfaceId& rId, EForwardType eType,
                                                  const CCallProperties& rTarget)
{
    CString strAddress;
    // A target that cannot be written as text leaves the present forwarding as it was.
    const bool bConverted = CSipCallPropertiesConverter::ConvertCallPropertiesToString(rTarget, strAddress);
    if (JX_ASSERT(bConverted))
    {
        SetForwarding(rId, eType, true, strAddress);
    }
}

void CEpServProvisionSupplier::DeactivateForwarding(const CCallInterfaceId& rId, EForwardType eType)
{
    // The empty address takes the same path as a new one: once past the range check, it replaces
    // the former address. The next activation has to bring its own.
    SetForwarding(rId, eType, false, {});
}

void CEpServProvisionSupplier::SetForwarding(const CCallInterfaceId& rId, EForwardType eType, bool bActive,
                                             const CString& rstrAddress)
{
    // The type is the index into the table, so it must be below 3, and the order of EForwardType
    // must match that of the rows.
    if (!JX_ASSERT(eType < std::size(ms_astFORWARDINGS)))
    {
        return;
    }
    const SForwarding& rstForwarding = ms_astFORWARDINGS[eType];

    // A user can dial more than the setting holds; saved, it would be lost at the next start with the former address.
    CMixValue address;
    address.SetString(rstrAddress);
    // Checked before either cell is touched, so a refused address leaves activation and address
    // both unchanged. The caller is not told.
    if (!GetMixObject(rstForwarding.m_uAddress).IsWithinRanges(&address))
    {
        return;
    }

    // Both cells change under one hold of the lock, so IsServiceEnabled cannot see the new
    // activation beside the old address.
    const CMutexLock lock(GetMutex());
    // The casts rely on the kinds of the columns: the activation must be an integer column and the
    // address a string column. A new row in the table has to keep to this. A line without an
    // activation cell gets nothing written.
    auto* const pActivation =
        static_cast<CMixOwnerInt32Columnar*>(FindCell(rstForwarding.m_uActivation, rId.GetName()));
    if (JX_ASSERT(pActivation != nullptr))
    {
        pActivation->Set(bActive, true);
        static_cast<CMixOwnerStringColumnar*>(FindCell(rstForwarding.m_uAddress, rId.GetName()))
            ->Set(rstrAddress, true);
    }
}

unsigned CEpServProvisionSupplier::GetCallCompletionExpirationTimeout()
{
    // This and the call completion settings below belong to the unit: they take no line, so a
    // change applies to all lines alike.
    return GetNumber(EpServDefaultCallCompletionExpirationTimeout);
}

unsigned CEpServProvisionSupplier::GetCallCompletionAutoReactivateDelay()
{
    return GetNumber(EpServDefaultCallCompletionAutoReactivateDelay);
}

bool CEpServProvisionSupplier::IsCallCompletionPollingEnabled()
{
    // Polling comes only in addition to monitoring; any other method gives false.
    return GetNumber(EpServDefaultCallCompletionMethod) ==
           CMixOwnerScalar_EpServ_DefaultCallCompletionMethod::eMonitoringAndPolling;
}

unsigned CEpServProvisionSupplier::GetCallCompletionPollingInterval()
{
    return GetNumber(EpServDefaultCallCompletionPollingInterval);
}

} // namespace JxTech
