/*
 * Holds the configuration and status objects of the clock synchronisation and gives the service
 * typed access to them. The service makes one for each run, with its engine and its remembered
 * role, and reads role, port and masters through the getters when it starts the engine. Both
 * references must outlive the object.
 */
#pragma once

#include "Config/Stubs/CVornMixScalarStub.h"
#include "GeneratedDefs/IpSync.h"

#include <optional>

namespace JxTech
{

class CClkSyncEngine;

// The unit's role, its port and its masters, which count from the next start on, and what the engine tells of itself.
class CIpSyncProvisionSupplier final : public CVornProvisionSupplier, private IVornMixScalarImplementer
{
public:
    // The role is never saved. ronUnitType carries it from one run of the service to the next.
    CIpSyncProvisionSupplier(CClkSyncEngine& rEngine, std::optional<int32_t>& ronUnitType)
        : m_rEngine(rEngine), m_ronUnitType(ronUnitType)
    {
    }

    // Whatever is not the master value counts as a slave.
    bool IsMasterUnit() const { return m_hiddenUnitType.Get() == CMixOwnerScalar_IpSync_HiddenUnitType::eMaster; }
    uint16_t GetPort() const { return static_cast<uint16_t>(m_port.Get()); }
    // Empty when none is configured. The service then leaves a slave idle, even if a redundant
    // host is set.
    CString GetStaticMasterHost() const { return m_staticMasterHost.Get(); }
    CString GetRedundantStaticMasterHost() const { return m_redundantStaticMasterHost.Get(); }

private:
    void InitializeObjects() override;
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;

    JxResult GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue) override;
    JxResult SetScalarValue(SUnalignedUInt16 uScalar, const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                            CVornConfigRequestInfo* pReply) override;

    // Asked on each status read, so the service destroys this object before the engine.
    CClkSyncEngine& m_rEngine;
    // Belongs to the service and is empty until a role has been set. ApplyScalar writes it and the
    // next object's registration reads it.
    std::optional<int32_t>& m_ronUnitType;

    CMixOwnerScalar_IpSync_Port m_port;
    CMixOwnerScalar_IpSync_StaticMasterHost m_staticMasterHost;
    CMixOwnerScalar_IpSync_RedundantStaticMasterHost m_redundantStaticMasterHost;
    CMixOwnerScalar_IpSync_HiddenUnitType m_hiddenUnitType;
    // These three are stubs without a value of their own, unlike the settings above.
    CVornMixScalarStub m_tdmBusPrecisionStatus;
    CVornMixScalarStub m_jitterStatus;
    CVornMixScalarStub m_unitStatus;
    CMixOwnerCommand_IpSync_ResetSyncData m_resetSyncData;
};

} // namespace JxTech
