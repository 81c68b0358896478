#pragma once

#include "ApaSip/CLineSettingsSupplier.h"
#include "Config/Stubs/CVornMixStatusTableStub.h"
#include "GeneratedDefs/EpServ.h"
#include "Interfaces/ICallServicesProvision.h"
#include "Interfaces/IEpServProvision.h"

namespace JxTech
{

class CApaSipComponentBase;
class CCallCompletionList;
class ITelIfProvision;

// The settings of "EpServ". It pushes nothing anywhere: a change counts from the next question on.
//
// Only the objects that fit the unit's lines exist. The call completions are read without a lock: every request arrives
// on the service's thread.
class CEpServProvisionSupplier final : public CLineSettingsSupplier,
                                       public IEpServProvision,
                                       public ICallServicesProvision,
                                       private IVornMixTableImplementer,
                                       private IVornMixStatusTableImplementer
{
public:
    CEpServProvisionSupplier(const CApaSipComponentBase& rComponent, const CCallCompletionList& rCallCompletions)
        : m_rComponent(rComponent), m_rCallCompletions(rCallCompletions)
    {
    }
    ~CEpServProvisionSupplier() override { StopObjects(); }

    unsigned GetTimeout(const CCallInterfaceId& rId, ETimeout eTimeout) override;
    bool IsServiceEnabled(const CCallInterfaceId& rId, EService eService) override;
    void GetServiceTarget(const CCallInterfaceId& rId, EService eService, CCallProperties& rTarget) override;
    void GetAllowedCallRules(const CCallInterfaceId& rId, std::vector<SAllowedCallRule>& rvecRules) override;
    void GetRefuseCallRules(const CCallInterfaceId& rId, std::vector<SRefuseCallRule>& rvecRules) override;
    void GetVoiceInfoRules(const CCallInterfaceId&, std::vector<SVoiceInfoRule>&) override {}
    void GetConfigRules(const CCallInterfaceId& rId, std::vector<SConfigRule>& rvecRules) override;
    bool GetConfigRule(const CCallInterfaceId& rId, EConfigRuleType eType, SConfigRule& rRule) override;
    bool IsEmergencyCallWithoutServices() override;

    bool IsHookFlashRelayedViaRtp(unsigned) override { return false; }
    bool IsHookFlashTransmitted(unsigned uLineId) override;
    void ActivateForwarding(const CCallInterfaceId& rId, EForwardType eType, const CCallProperties& rTarget) override;
    void DeactivateForwarding(const CCallInterfaceId& rId, EForwardType eType) override;
    unsigned GetCallCompletionExpirationTimeout() override;
    unsigned GetCallCompletionAutoReactivateDelay() override;
    bool IsCallCompletionPollingEnabled() override;
    unsigned GetCallCompletionPollingInterval() override;

private:
    void InitializeObjects() override;
    void AddCommonObjects(const CVector<CMixKey>& rvecLines);
    void AddHoldObjects(const CVector<CMixKey>& rvecLines);
    void AddTelephoneObjects(const CVector<CMixKey>& rvecLines);

    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult GetCallCompletionValue(unsigned uRow, SUnalignedUInt16 uColumnar, CMixValue& rValue) const;
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool, bool,
                              CVornConfigRequestInfo*) override
    {
        return resS_OK;
    }

    // The rows of the call completions, from 1.
    JxResult GetFirstRowKey(CMixKey& rKey, bool& rbEnd) override;
    JxResult GetLastRowKey(CMixKey& rKey, bool& rbEnd) override;
    JxResult GetNextRowKey(CMixKey& rKey, bool& rbEnd) override { return StepRowKey(1, rKey, rbEnd); }
    JxResult GetPreviousRowKey(CMixKey& rKey, bool& rbEnd) override { return StepRowKey(-1, rKey, rbEnd); }
    JxResult GetRowExistence(const CMixKey& rKey, bool& rbExists) override;
    JxResult GetTableSize(unsigned& ruSize) override;
    JxResult StepRowKey(int nStep, CMixKey& rKey, bool& rbEnd) const;
    JxResult SetRowKey(unsigned uRow, CMixKey& rKey, bool& rbEnd) const;
    bool IsRow(unsigned uRow) const;

    ITelIfProvision* GetTelIfProvision() const;
    void SetForwarding(const CCallInterfaceId& rId, EForwardType eType, bool bActive, const CString& rstrAddress);

    // The caller of these holds GetMutex().
    bool IsActive(std::string_view line, EService eService);
    bool IsHotlineActive(std::string_view line, uint32_t uCondition);
    CString GetTargetAddress(std::string_view line, EService eService);
    bool HasOneCompletionCode(std::string_view line);
    std::optional<SConfigRule> FindConfigRule(std::string_view line, EConfigRuleType eType);

    const CApaSipComponentBase& m_rComponent;
    const CCallCompletionList& m_rCallCompletions;

    CMixOwnerTable_EpServ_CallDtmfMapAllowed m_allowedCalls;
    CMixOwnerTable_EpServ_CallDtmfMapRefuse m_refusedCalls;
    CVornMixStatusTableStub m_callCompletionStatus;
};

} // namespace JxTech
