// The objects of the group: which there are, what they accept, and what the status tables show.
#include "EpServ/CEpServProvisionSupplier.h"

#include "ApaSip/CApaSipProvisionUtility.h"
#include "CommandDigitsInterface/CDtmfTransformation.h"
#include "Config/Validators.h"
#include "EpServ/CCallCompletionList.h"
#include "EpServ/CSipCallPropertiesConverter.h"

namespace JxTech
{

namespace
{

using namespace MixObject;

constexpr unsigned uDIALLING_RULES = 10;

CVector<CMixKey> GetLineKeys(uint32_t uTypes)
{
    std::vector<CHardwareInfo::SLine> vecLines = CHardwareInfo::Instance()->GetLinesInfo();
    std::erase_if(vecLines, [uTypes](const CHardwareInfo::SLine& rstLine) { return (rstLine.m_uType & uTypes) == 0; });
    return CApaSipProvisionUtility::GenerateLineKeys(vecLines);
}

bool IsDigitMap(const CString& rstrText)
{
    return CDigitMap().Set(rstrText.CStr());
}

bool IsTransformation(const CString& rstrText)
{
    return CDtmfTransformation().Parse(rstrText);
}

bool IsHostPort(const CString& rstrText)
{
    return ValidateIpHostNamePort(rstrText, true, false);
}

bool IsAddress(const CString& rstrText)
{
    CCallProperties properties;
    return CSipCallPropertiesConverter::ConvertStringToCallProperties(rstrText.CStr(), properties);
}

struct SSyntax
{
    SUnalignedUInt16 m_uObject;
    bool (*m_pfnIsValid)(const CString& rstrText);
};

constexpr SSyntax ms_astSYNTAXES[] = {
    {EpServDefaultCallWaitingCancelDtmfMap, IsDigitMap},
    {EpServDefaultForwardUnconditionalDtmfMapActivation, IsDigitMap},
    {EpServDefaultForwardUnconditionalDtmfMapDeactivation, IsDigitMap},
    {EpServDefaultForwardOnBusyDtmfMapActivation, IsDigitMap},
    {EpServDefaultForwardOnBusyDtmfMapDeactivation, IsDigitMap},
    {EpServDefaultForwardNoAnswerDtmfMapActivation, IsDigitMap},
    {EpServDefaultForwardNoAnswerDtmfMapDeactivation, IsDigitMap},
    {EpServDefaultCallCompletionBusySubscriberDtmfMapActivation, IsDigitMap},
    {EpServDefaultCallCompletionNoReplyDtmfMapActivation, IsDigitMap},
    {EpServDefaultCallCompletionDtmfMapDeactivation, IsDigitMap},
    {EpServCallDtmfMapAllowedDtmfMap, IsDigitMap},
    {EpServCallDtmfMapRefuseDtmfMap, IsDigitMap},
    {EpServCallDtmfMapAllowedDtmfTransformation, IsTransformation},
    {EpServCallDtmfMapAllowedTargetHost, IsHostPort},
    {EpServDefaultAutoCallTargetAddress, IsAddress},
    {EpServEpSpecificAutoCallTargetAddress, IsAddress},
    {EpServDefaultDelayedHotlineTargetAddress, IsAddress},
    {EpServEpSpecificDelayedHotlineTargetAddress, IsAddress},
    {EpServForwardUnconditionalConfigForwardingAddress, IsAddress},
    {EpServForwardOnBusyConfigForwardingAddress, IsAddress},
    {EpServForwardNoAnswerConfigForwardingAddress, IsAddress},
};

JxResult CheckSyntax(SUnalignedUInt16 uObject, const CMixValue& rValue, bool bInitializing)
{
    const SSyntax* const pstSyntax = std::ranges::find(ms_astSYNTAXES, uObject, &SSyntax::m_uObject);
    if (pstSyntax == std::end(ms_astSYNTAXES) || rValue.GetText().empty() ||
        pstSyntax->m_pfnIsValid(CString(rValue.GetText())))
    {
        return resS_OK;
    }
    // Only a saved value that is out of range gives way to the default.
    return bInitializing ? resFE_MIX_VALUE_OUT_OF_RANGE : resFE_MIX_SYNTAX;
}

// A status column is active when one of its rows here is.
struct SStatus
{
    SUnalignedUInt16 m_uColumnar;
    ICallServicesProvision::EService m_eService;
};

constexpr SStatus ms_astSTATUSES[] = {
    {EpServHoldStatusState, ICallServicesProvision::eSERVICE_HOLD},
    {EpServCallWaitingStatusState, ICallServicesProvision::eSERVICE_CALL_WAITING},
    {EpServSecondCallStatusState, ICallServicesProvision::eSERVICE_SECOND_CALL},
    {EpServTransferStatusBlindState, ICallServicesProvision::eSERVICE_TRANSFER_BLIND},
    {EpServTransferStatusAttendedState, ICallServicesProvision::eSERVICE_TRANSFER_ATTENDED},
    {EpServConferenceStatusState, ICallServicesProvision::eSERVICE_CONFERENCE_LOCAL},
    {EpServConferenceStatusState, ICallServicesProvision::eSERVICE_CONFERENCE_SERVER},
};

unsigned ReadRow(const CMixKey& rKey)
{
    return rKey.IsEmpty() ? 0 : rKey[0]->GetUInt32();
}

} // namespace

void CEpServProvisionSupplier::InitializeObjects()
{
    AddCommonObjects(CApaSipProvisionUtility::GenerateLineKeys(CHardwareInfo::Instance()->GetLinesInfo()));
    if (const CVector<CMixKey> vecLines = GetLineKeys(CHardwareInfo::eLINE_FXS | CHardwareInfo::eMASK_ISDN);
        !vecLines.IsEmpty())
    {
        AddHoldObjects(vecLines);
    }
    if (const CVector<CMixKey> vecLines = GetLineKeys(CHardwareInfo::eLINE_FXS); !vecLines.IsEmpty())
    {
        AddTelephoneObjects(vecLines);
    }
}

void CEpServProvisionSupplier::AddCommonObjects(const CVector<CMixKey>& rvecLines)
{
    AddScalars({EpServDefaultCallHookFlashProcessing, EpServDefaultCallAllowDirectIp, EpServDefaultAutoCallEnable,
                EpServDefaultAutoCallTargetAddress, EpServDefaultDelayedHotlineEnable,
                EpServDefaultDelayedHotlineCondition, EpServDefaultDelayedHotlineTargetAddress,
                EpServDtmfMapTimeoutCompletion, EpServDtmfMapTimeoutFirstDtmf, EpServDtmfMapTimeoutInterDtmf});
    AddTables<CMixOwnerTable_EpServ_EpSpecificAutoCall, CMixOwnerTable_EpServ_EpSpecificCall,
              CMixOwnerTable_EpServ_EpSpecificDtmfMapTimeout>(rvecLines);

    CVector<CMixKey> vecRules;
    CApaSipProvisionUtility::GenerateLinearIndexs(1, uDIALLING_RULES, vecRules);
    Add(m_allowedCalls, &vecRules);
    Add(m_refusedCalls, &vecRules);
}

void CEpServProvisionSupplier::AddHoldObjects(const CVector<CMixKey>& rvecLines)
{
    AddScalars({EpServDefaultHoldEnable});
    AddTables<CMixOwnerTable_EpServ_EpSpecificHold>(rvecLines);
    AddStatusTable(EpServHoldStatus, this, rvecLines);
}

void CEpServProvisionSupplier::AddTelephoneObjects(const CVector<CMixKey>& rvecLines)
{
    AddScalars({EpServDefaultCallWaitingEnable, EpServDefaultCallWaitingCancelDtmfMap, EpServDefaultSecondCallEnable,
                EpServDefaultTransferBlindEnable, EpServDefaultTransferAttendedEnable, EpServDefaultConferenceEnable,
                EpServDefaultConferenceType, EpServDefaultEmergencyCallOverride});
    AddTables<CMixOwnerTable_EpServ_EpSpecificCallWaiting, CMixOwnerTable_EpServ_EpSpecificSecondCall,
              CMixOwnerTable_EpServ_EpSpecificTransfer, CMixOwnerTable_EpServ_EpSpecificConference,
              CMixOwnerTable_EpServ_EpSpecificDelayedHotline>(rvecLines);
    for (const SUnalignedUInt16 uTable :
         {EpServCallWaitingStatus, EpServSecondCallStatus, EpServTransferStatus, EpServConferenceStatus})
    {
        AddStatusTable(uTable, this, rvecLines);
    }

    AddScalars({EpServDefaultForwardUnconditionalEnable, EpServDefaultForwardUnconditionalDtmfMapActivation,
                EpServDefaultForwardUnconditionalDtmfMapDeactivation, EpServDefaultForwardOnBusyEnable,
                EpServDefaultForwardOnBusyDtmfMapActivation, EpServDefaultForwardOnBusyDtmfMapDeactivation,
                EpServDefaultForwardNoAnswerEnable, EpServDefaultForwardNoAnswerTimeout,
                EpServDefaultForwardNoAnswerDtmfMapActivation, EpServDefaultForwardNoAnswerDtmfMapDeactivation});
    AddTables<CMixOwnerTable_EpServ_EpSpecificForwardUnconditional, CMixOwnerTable_EpServ_ForwardUnconditionalConfig,
              CMixOwnerTable_EpServ_EpSpecificForwardOnBusy, CMixOwnerTable_EpServ_ForwardOnBusyConfig,
              CMixOwnerTable_EpServ_EpSpecificForwardNoAnswer, CMixOwnerTable_EpServ_ForwardNoAnswerConfig>(rvecLines);

    AddScalars({EpServDefaultCallCompletionBusySubscriberEnable,
                EpServDefaultCallCompletionBusySubscriberDtmfMapActivation, EpServDefaultCallCompletionNoReplyEnable,
                EpServDefaultCallCompletionNoReplyDtmfMapActivation, EpServDefaultCallCompletionDtmfMapDeactivation,
                EpServDefaultCallCompletionExpirationTimeout, EpServDefaultCallCompletionMethod,
                EpServDefaultCallCompletionAutoReactivateEnable, EpServDefaultCallCompletionAutoReactivateDelay,
                EpServDefaultCallCompletionEarlyMediaBehaviour, EpServDefaultCallCompletionPollingInterval});
    AddTables<CMixOwnerTable_EpServ_EpSpecificCallCompletion>(rvecLines);
    Add(m_callCompletionStatus, EpServCallCompletionConfig, this, this);
}

JxResult CEpServProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue&, CMixValue& rNew,
                                                  CVornConfigRequestInfo&, bool, bool bInitializing)
{
    return CheckSyntax(uScalar, rNew, bInitializing);
}

JxResult CEpServProvisionSupplier::ValidateColumnar(SUnalignedUInt16, const CMixKey&, SUnalignedUInt16 uColumnar,
                                                    const CMixValue&, CMixValue& rNew, CVornConfigRequestInfo&, bool,
                                                    bool bInitializing)
{
    return CheckSyntax(uColumnar, rNew, bInitializing);
}

JxResult CEpServProvisionSupplier::GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow,
                                                    SUnalignedUInt16 uColumnar, CMixValue& rValue)
{
    if (uTable == EpServCallCompletionConfig)
    {
        return GetCallCompletionValue(rRow.GetUInt32(), uColumnar, rValue);
    }
    rValue.SetInt32(std::ranges::any_of(ms_astSTATUSES, [&](const SStatus& rstStatus) {
        return rstStatus.m_uColumnar == uColumnar && IsActive(rRow.GetText(), rstStatus.m_eService);
    }));
    return resS_OK;
}

JxResult CEpServProvisionSupplier::GetCallCompletionValue(unsigned uRow, SUnalignedUInt16 uColumnar,
                                                          CMixValue& rValue) const
{
    if (!IsRow(uRow))
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    const CCallCompletionList::CCallCompletion& rRecord = m_rCallCompletions.GetCallCompletions()[uRow - 1];
    switch (uColumnar)
    {
    case EpServCallCompletionConfigEpId:
        rValue.SetText(rRecord.m_stCall.m_source.GetName());
        return resS_OK;
    case EpServCallCompletionConfigType:
        rValue.SetInt32(rRecord.m_eType);
        return resS_OK;
    case EpServCallCompletionConfigTargetAddress:
        rValue.SetString(rRecord.m_strTarget);
        return resS_OK;
    case EpServCallCompletionConfigTargetState:
        rValue.SetInt32(rRecord.m_eTargetState);
        return resS_OK;
    default:
        return resFE_MIX_ROW_NOT_FOUND;
    }
}

bool CEpServProvisionSupplier::IsRow(unsigned uRow) const
{
    return uRow >= 1 && uRow <= m_rCallCompletions.GetCallCompletions().size();
}

JxResult CEpServProvisionSupplier::SetRowKey(unsigned uRow, CMixKey& rKey, bool& rbEnd) const
{
    rbEnd = !IsRow(uRow);
    if (!rbEnd)
    {
        rKey = CMixKey(EpServCallCompletionConfig);
        rKey[0]->SetUInt32(uRow);
    }
    return resS_OK;
}

JxResult CEpServProvisionSupplier::StepRowKey(int nStep, CMixKey& rKey, bool& rbEnd) const
{
    const unsigned uRow = ReadRow(rKey);
    return IsRow(uRow) ? SetRowKey(uRow + nStep, rKey, rbEnd) : resFE_MIX_ENTRY_NOT_FOUND;
}

JxResult CEpServProvisionSupplier::GetFirstRowKey(CMixKey& rKey, bool& rbEnd)
{
    return SetRowKey(1, rKey, rbEnd);
}

JxResult CEpServProvisionSupplier::GetLastRowKey(CMixKey& rKey, bool& rbEnd)
{
    return SetRowKey(m_rCallCompletions.GetCallCompletions().size(), rKey, rbEnd);
}

JxResult CEpServProvisionSupplier::GetRowExistence(const CMixKey& rKey, bool& rbExists)
{
    rbExists = IsRow(ReadRow(rKey));
    return resS_OK;
}

JxResult CEpServProvisionSupplier::GetTableSize(unsigned& ruSize)
{
    ruSize = m_rCallCompletions.GetCallCompletions().size();
    return resS_OK;
}

} // namespace JxTech
