#pragma once

#include "Config/Stubs/CVornMixNumberedTableStub.h"
#include "RuleTables/CRuleProvisionSupplier.h"
#include "cp_IpRouting/CAdvancedRoutes.h"
#include "cp_IpRouting/CStaticRoutes.h"

namespace JxTech
{

// The group "IpRouting". Advanced routes and forwarding exist only on a unit with several links. Unlike the tables, the
// forwarding switch acts at once; and unlike the firewalls, a rollback programs the routes anew.
class CIpRoutingProvisionSupplier final : public CRuleProvisionSupplier
{
public:
    CIpRoutingProvisionSupplier();

    void Start(); // Of the routes. Nothing is forwarded yet.
    void StartForwarding();
    void OnNetworkAdded(const CString& rstrNetwork);
    void OnNetworkRemoved(const CString& rstrNetwork, const CSocketAddr& rAddress);
    void OnDefaultRouterChanged(const CString& rstrNetwork, const CString& rstrGateway);
    void SetClasslessStaticRoutes(const CString& rstrNetwork, const std::vector<SRouteConfigInfo>& rvecRoutes);

private:
    void InitializeObjects() override;
    JxResult CheckText(SUnalignedUInt16 uColumnar, const CString& rstrText, CVornConfigRequestInfo& rReply,
                       bool bInitializing) override;
    JxResult ApplyConfig() override;
    JxResult RestoreConfig() override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;

    bool IsIpv4ForwardingEnabled() const;
    void ApplyStaticRoutes();
    void ReadRoutesStatus();

    const bool m_bAdvancedRouting;
    CStaticRoutes m_staticRoutes;
    CAdvancedRoutes m_advancedRoutes;
    std::vector<CVornMixNumberedTableStub::CCells> m_vecRoutesStatus; // The main table, as of the last change here.

    CMixOwnerTable_IpRouting_StaticIpRoutes m_staticIpRoutes;
    CMixOwnerTable_IpRouting_AdvancedIpRoutes m_advancedIpRoutes;
    CMixOwnerScalar_IpRouting_Ipv4ForwardingEnable m_ipv4ForwardingEnable;
    CVornMixNumberedTableStub m_advancedIpRoutesStatus;
    CVornMixNumberedTableStub m_ipRoutesStatus;
    CMixOwnerCommand_IpRouting_InsertAdvancedRoute m_insertAdvancedRoute;
    CMixOwnerCommand_IpRouting_InsertStaticIpRoute m_insertStaticIpRoute;
    CMixOwnerCommand_IpRouting_ApplyConfig m_applyConfig;
    CMixOwnerCommand_IpRouting_RollbackConfig m_rollbackConfig;
};

} // namespace JxTech
