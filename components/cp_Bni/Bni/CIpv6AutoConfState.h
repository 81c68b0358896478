#pragma once

#include "Bni/BasicStates.h"

namespace JxTech
{

// Does IPv6 auto-configuration in the kernel's place: asks for routers, forms an address of each prefix that they
// advertise, and runs DHCPv6 when they say so or when there are none. Each address is a network, "Uplink-GU-1".
class CIpv6AutoConfState final : public CInterfaceState
{
public:
    using CInterfaceState::CInterfaceState;

    EConnStatus GetStatus(const CString& rstrNetwork) const override { return GetNetworkStatus(rstrNetwork); }
    void EntryAction() override;
    void ExitAction() override;

    void EvIpv6LinkLocalReady() override;
    void EvIpv6SolicitationTimeout() override;
    void EvIpv6LifetimeEnded() override { ForgetWhatHasEnded(); }
    void EvIpv6RouterAdvertisementReceived(const SRouterAdvertisement& rstAdvertisement) override;

    void EvStartDhcpClient() override;
    void EvDhcp6Ack(const SPrefixedAddress& rstLease) override;
    void EvDhcp6Renew(const SPrefixedAddress& rstLease) override;
    void EvDhcp6LeaseExpired(const CSocketAddr& rAddress) override;

    void EvNetworkRemoved(const CSocketAddr& rAddress) override;
    void EvDadResult(const CSocketAddr& rAddress, bool bUnique) override;
    void EvConflicting(const CString& rstrNetwork) override;
    void EvVerifyNetworkConflict() override;

private:
    using SPrefix = INetLinkEventMgr::SRouterAdvPrefixInfo;

    void SolicitRouters();
    void TakeRouter(const SRouterAdvertisement& rstAdvertisement);
    void TakePrefixes(const SRouterAdvertisement& rstAdvertisement);
    void TakeAddress(const CSocketAddr& rAddress, const SPrefix& rstPrefix, const CSocketAddr& rSender);
    CSocketAddr FormAddress(const SPrefix& rstPrefix) const;
    void ForgetRouter();
    void ForgetWhatHasEnded(); // And sets the timer for the next end.

    uint32_t& GetIndexMask(const CSocketAddr& rAddress);
    // Null when no name is left. A lease has no sender.
    SNetworkInfo* AddNetwork(const SPrefixedAddress& rstAddress, const CSocketAddr& rSender = {});
    void MakeRoom(const CSocketAddr& rAddress, const CSocketAddr& rSender);
    void RemoveNetworks(const std::function<bool(const SNetworkInfo&)>& isMeant);

    CString m_strIpv6InterfaceId;
    uint32_t m_uGlobalIndexMask = 0; // Bit 0 stands for the number 1 in a name.
    uint32_t m_uUniqueLocalIndexMask = 0;
    unsigned m_uSolicitationCount = 0; // 0 once a router has answered.
    CSocketAddr m_router;              // The default router; the any address when there is none.
    uint64_t m_uRouterUntilMs = SNetworkInfo::uFOR_EVER;
};

} // namespace JxTech
