/*
 * Holds the settings of the endpoint administration and answers them as plain yes-or-no questions,
 * while the operator's reads, writes and commands come in through the private overrides. The
 * service creates the object in OnServiceStarting, after its endpoints, and asks the questions in
 * StartServiceA. It keeps the answers of three of them as copies or in the unit's entity, so what
 * is changed here later does not reach the running service.
 */
#pragma once

#include "Config/Stubs/CVornMixScalarStub.h"
#include "Config/Stubs/CVornMixTableStub.h"
#include "GeneratedDefs/EpAdm.h"

#include <map>

namespace JxTech
{

class CEpAdmService;

// The settings of "EpAdm", which count from its next start, and the operator's view of the states and hand on the
// locks.
//
// It uses the service without a lock: every request arrives on the service's thread.
class CEpAdmProvisionSupplier final : public CVornProvisionSupplier,
                                      private IVornMixScalarImplementer,
                                      private IVornMixTableImplementer
{
public:
    explicit CEpAdmProvisionSupplier(CEpAdmService& rService);

    bool IsEndpointInitiallyLocked(const CString& rstrEndpoint) const; // An unknown one is.
    // When this is off, SipGatewayReadyA reports SIP as ready to the unit even while no gateway
    // is.
    bool IsUnitDisabledWhenNoGatewayReady() const { return m_unitDisabledWhenNoGatewayReady.Get() != 0; }
    // When this is off, TellController activates an endpoint whatever its state.
    bool IsEndpointAutomaticShutdownEnabled() const { return m_automaticShutdown.Get() != 0; }
    // Decides how a graceful lock is reported: with new calls allowed, a line that is still usable
    // or busy is not yet called locked.
    bool AreNewCallsAllowedWhileShuttingDown() const { return m_behavior.Get() == m_behavior.eAllowNewCalls; }

private:
    void InitializeObjects() override;
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;

    JxResult GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue) override;
    JxResult SetScalarValue(SUnalignedUInt16 uScalar, const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                            CVornConfigRequestInfo* pReply) override;
    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                              CVornConfigRequestInfo* pReply) override;

    // The service owns this object through a unique_ptr, so the reference cannot outlive its
    // target.
    CEpAdmService& m_rService;
    std::map<CString, int32_t> m_mapInitialAdminStates; // By endpoint.

    CMixOwnerScalar_EpAdm_UnitDisabledWhenNoGatewayReadyEnable m_unitDisabledWhenNoGatewayReady;
    CMixOwnerScalar_EpAdm_EndpointAutomaticShutdownEnable m_automaticShutdown;
    CMixOwnerScalar_EpAdm_BehaviorWhileInUnitShuttingDownState m_behavior;
    CVornMixScalarStub m_unitAdminState;
    CVornMixScalarStub m_unitOpState;
    CVornMixScalarStub m_unitUsageState;
    CVornMixTableStub m_endpoints;
    CMixOwnerCommand_EpAdm_UnitUnlock m_unitUnlock;
    CMixOwnerCommand_EpAdm_UnitLock m_unitLock;
    CMixOwnerCommand_EpAdm_UnitForceLock m_unitForceLock;
};

} // namespace JxTech
