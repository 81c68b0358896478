#pragma once

#include "GeneratedDefs/IpRouting.h"
#include "Network/CSocketAddr.h"
#include "cp_IpRouting/CIpRoutingCtrl.h"

#include <vector>

namespace JxTech
{

// The policy routes as they were last applied, one for each row. They follow their networks, and go with the object.
//
// The table of each also has the subnets of all the unit's networks. The unit's own answers may have a source that the
// rule takes, and its neighbours would not get them by way of another network.
//
//   Disabled        its row is.
//   InvalidConfig   it waits: a network is missing, or the kernel has refused it.
//   Active          its rule and its table are installed.
class CAdvancedRoutes
{
public:
    using SAdvancedRoute = CIpRoutingCtrl::SAdvancedRoute;

    CAdvancedRoutes() = default;
    ~CAdvancedRoutes() { RemoveAll(); }
    CAdvancedRoutes(const CAdvancedRoutes&) = delete;
    CAdvancedRoutes& operator=(const CAdvancedRoutes&) = delete;

    void Apply(const CMixOwnerTable_IpRouting_AdvancedIpRoutes& rTable);
    void OnNetworkAdded(const CString& rstrNetwork);
    void OnNetworkRemoved(const CString& rstrNetwork, const CSocketAddr& rAddress);
    void OnDefaultRouterChanged(const CString& rstrNetwork, const CString& rstrGateway);

    const std::vector<SAdvancedRoute>& Get() const { return m_vecRoutes; }

private:
    void RemoveAll();

    std::vector<SAdvancedRoute> m_vecRoutes;
};

// The first that the network has learned; empty when there is none.
CString GetDefaultRouterOf(const CString& rstrNetwork);

} // namespace JxTech
