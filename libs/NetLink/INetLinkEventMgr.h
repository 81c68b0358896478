#pragma once

#include "Cap/CVList.h"
#include "Network/CSocketAddr.h"

namespace JxTech
{

// Hears what becomes of the named networks, and the routers on the links.
//
// The calls come from the netlink manager's thread or from the caller of RemoveNetwork, one at a time and under the
// manager's lock: return at once, and wait for nobody. Addresses come without port and scope.
class INetLinkEventMgr
{
public:
    struct SRouterAdvPrefixInfo
    {
        CString strPrefix;
        uint8_t uPrefixLength = 0;
        uint32_t uValidLifetime = 0;     // Seconds; 0xFFFFFFFF is for ever.
        uint32_t uPreferredLifetime = 0; // Never above the valid one.
    };

    struct SRouterAdvertisement
    {
        int nIfIndex = -1;                        // -1: unknown.
        bool bManaged = false;                    // Addresses come from DHCP.
        bool bOtherConfig = false;                // The rest of the configuration does.
        CSocketAddr routerAddr;                   // The any address when the sender is no default router.
        uint16_t uRouterLifetime = 0;             // Seconds for which it is one.
        CSocketAddr senderAddr;                   // With its scope.
        CVList<SRouterAdvPrefixInfo> lstPrefixes; // Those that a host may form addresses from.
    };

    // The address is in use. For IPv6: and nobody else on the link has it.
    virtual void EvNetworkAdded(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork) = 0;
    // Somebody else on the link has the address.
    virtual void EvNetworkConflict(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork) = 0;
    virtual void EvNetworkRemoved(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork) = 0;
    virtual void EvRouterAdvertisementReceived(const SRouterAdvertisement& rAdvertisement) = 0;

protected:
    ~INetLinkEventMgr() = default;
};

} // namespace JxTech
