#pragma once

#include "Config/Stubs/CVornMixTableStub.h"
#include "GeneratedDefs/Scm.h"
#include "cp_Scm/CScmManager.h"

namespace JxTech
{

// What operators see of the services, and their orders to them.
class CScmProvisionSupplier final : public CVornProvisionSupplier, private IVornMixTableImplementer
{
public:
    explicit CScmProvisionSupplier(CScmManager& rManager) : m_rManager(rManager) {}
    ~CScmProvisionSupplier() override { StopObjects(); }

private:
    void InitializeObjects() override;
    void UninitializeObjects() override;
    void ExportTable(SUnalignedUInt16, CVector<CVornConfigCommandId>&) override {} // The rows come with the services.
    void ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar, const CMixValue& rOld,
                       const CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                       bool bInitializing) override;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                              CVornConfigRequestInfo* pReply) override;

    void OnServices();
    CString GetComment(const CScmManager::CManagedService& rService) const;

    CScmManager& m_rManager;
    CVornMixTableStub m_servicesInfo;
    CVornMixTableStub m_serviceCommands;
    CMixOwnerTable_Scm_ServicesConfig m_servicesConfig;
    CMixOwnerCommand_Scm_RestartRequiredServices m_restartRequiredServices;
    CMixOwnerCommand_Scm_CancelRestartRequiredServices m_cancelRestartRequiredServices;
};

} // namespace JxTech
