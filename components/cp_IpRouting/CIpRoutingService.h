#pragma once

#include "Events/IAutoConfigEvents.h"
#include "Events/IIfTableEvents.h"
#include "Events/IServiceEvents.h"
#include "Services/CVornService.h"
#include "cp_IpRouting/CIpRoutingProvisionSupplier.h"

#include <memory>

namespace JxTech
{

// "IpRouting": keeps the kernel's routes in line with the settings, the networks and what DHCP says. When it has
// stopped, its routes are gone and nothing is forwarded.
class CIpRoutingService final : public CVornService,
                                private IAutoConfigEvents,
                                private IIfTableEvents,
                                private IServiceEvents
{
private:
    ~CIpRoutingService() override = default;

    void OnServiceStarting() override;
    bool StartServiceS() override;
    void OnServiceStopped() override;
    void OnRelatedServiceStart(uint16_t) override { ForwardWhenFiltered(); }
    void EvServicesInitialStartCompletedA() override { ForwardWhenFiltered(); }
    void ForwardWhenFiltered();

    void EvClasslessStaticRoutesReceivedA(const CString& rstrNetwork) override;
    void EvDefaultRoutersReceivedA(const CString& rstrNetwork) override;
    void EvNetworkAddedA(uint32_t, const CSocketAddr&, const CString& rstrNetwork) override;
    void EvNetworkRemovedA(uint32_t, const CSocketAddr& rAddress, const CString& rstrNetwork) override
    {
        m_pSupplier->OnNetworkRemoved(rstrNetwork, rAddress);
    }

    std::unique_ptr<CIpRoutingProvisionSupplier> m_pSupplier;
};

} // namespace JxTech
