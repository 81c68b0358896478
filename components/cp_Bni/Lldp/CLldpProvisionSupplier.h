#pragma once

#include "Config/Stubs/CVornMixTableStub.h"
#include "GeneratedDefs/Lldp.h"
#include "Lldp/ILldpProvision.h"

namespace JxTech
{

// The group "Lldp". Every change asks for a restart of the service.
class CLldpProvisionSupplier final : public CVornProvisionSupplier,
                                     public ILldpProvision,
                                     private IVornMixTableImplementer
{
public:
    CString GetNetworkInterface() const override { return m_networkInterface.Get(); }
    bool IsOverrideNetworkPolicyEnabled() const override;
    CLldpPortProvision GetPortConfig() const override;
    SLldpMedNetPolicy GetMedNetPolicy(int nIfIndex, uint8_t uAppType) const override;
    void SetMedNetPolicyStatus(const CString& rstrInterface, const CLldpPort& rRemotePort) override;
    void ClearMedNetPolicyStatus() override;

private:
    bool IsChassisIdNetworkAddress() const;

    void InitializeObjects() override;
    bool MayExport(const CVornConfigCommandId& rLine) override;
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool bRegistering,
                              bool, CVornConfigRequestInfo*) override
    {
        return bRegistering ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
    }

    CMixOwnerScalar_Lldp_NetworkInterface m_networkInterface;
    CMixOwnerScalar_Lldp_ChassisId m_chassisId;
    CMixOwnerScalar_Lldp_OverrideNetworkPolicyEnable m_overrideNetworkPolicyEnable;
    CLldpPort m_remotePort;
    CVornMixTableStub m_remoteMediaPolicyState;
};

} // namespace JxTech
