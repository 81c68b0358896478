#pragma once

#include "CRout/CRoutingStatusTable.h"
#include "CRout/CRoutingTables.h"
#include "Config/Stubs/CVornMixScalarStub.h"

#include <tuple>

namespace JxTech
{

// The group "CRout". What the operator writes into the eight rule tables reaches the router with ApplyConfig, and
// RollbackConfig brings back what the router runs. The settings of automatic routes go to the call manager at once.
class CCRoutProvisionSupplier final : public CVornProvisionSupplier,
                                      public ICallRouterMgr,
                                      private IVornMixScalarImplementer
{
public:
    // The router outlives it.
    explicit CCRoutProvisionSupplier(CCallRouter& rRouter) : m_rRouter(rRouter) {}
    ~CCRoutProvisionSupplier() override { StopObjects(); }

    void RefreshAndApplyConfig(); // Once the router is registered with the call manager.

private:
    void InitializeObjects() override;

    JxResult OnGetColumnarRequest(CMixGetColumnarRequest* pRequest) override;
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;
    void ApplyRowDeletion(SUnalignedUInt16, const CMixKey&, CVornConfigRequestInfo&) override { m_bModified = true; }
    void ApplyAllRowsDeletion(SUnalignedUInt16, CVornConfigRequestInfo&) override { m_bModified = true; }
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;
    void ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines) override;
    void ExportCommands(CVector<CVornConfigCommandId>& rvecLines) override;

    JxResult GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue) override;
    JxResult SetScalarValue(SUnalignedUInt16 uScalar, const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                            CVornConfigRequestInfo* pReply) override;

    void InterfaceInfoChanged(const CCallInterfaceId& rEpId, const CString& rstrE164, const CString& rstrUsername,
                              const CString& rstrName) override;

    bool ApplyConfig(); // False: with warnings.
    JxResult RollbackConfig();
    void PassAutoRoute(const CMixOwnerRow_CRout_AutoRouting& rRow);

    CCallRouter& m_rRouter;
    CEComPtr<ICallManager> m_spCallManager;
    bool m_bModified = false; // The tables have been written since they were last applied or rolled back.

    CVornMixScalarStub m_configModifiedStatus;
    CMixOwnerScalar_CRout_AutoRoutingEnable m_autoRoutingEnable;
    CMixOwnerScalar_CRout_AutoRoutingCriteriaType m_autoRoutingCriteriaType;
    CMixOwnerScalar_CRout_AutoRoutingIncomingMappings m_autoRoutingIncomingMappings;
    CMixOwnerScalar_CRout_AutoRoutingOutgoingMappings m_autoRoutingOutgoingMappings;
    CMixOwnerScalar_CRout_AutoRoutingIncomingSignalingProperties m_autoRoutingIncomingSignalingProperties;
    CMixOwnerScalar_CRout_AutoRoutingOutgoingSignalingProperties m_autoRoutingOutgoingSignalingProperties;
    CRoutingTables m_tables;
    CMixOwnerTable_CRout_AutoRouting m_autoRouting;
    CRoutingStatusTable m_interfaceStatus;
    CRoutingStatusTable m_aRuleStatus[8];
    // clang-format off
    std::tuple<CMixOwnerCommand_CRout_InsertRoute, CMixOwnerCommand_CRout_DeleteAllRoutes,
               CMixOwnerCommand_CRout_InsertMappingType, CMixOwnerCommand_CRout_DeleteAllMappingTypes,
               CMixOwnerCommand_CRout_InsertMappingExpression, CMixOwnerCommand_CRout_DeleteAllMappingExpressions,
               CMixOwnerCommand_CRout_InsertHunt, CMixOwnerCommand_CRout_DeleteAllHunts,
               CMixOwnerCommand_CRout_InsertSignalingProperties, CMixOwnerCommand_CRout_DeleteAllSignalingProperties,
               CMixOwnerCommand_CRout_InsertSipHeadersTranslation,
               CMixOwnerCommand_CRout_DeleteAllSipHeadersTranslations,
               CMixOwnerCommand_CRout_InsertCallPropertiesTranslation,
               CMixOwnerCommand_CRout_DeleteAllCallPropertiesTranslations,
               CMixOwnerCommand_CRout_InsertSipRedirect,
               CMixOwnerCommand_CRout_ApplyConfig, CMixOwnerCommand_CRout_RollbackConfig> m_commands;
    // clang-format on
};

} // namespace JxTech
