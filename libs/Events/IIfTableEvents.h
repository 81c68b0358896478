#pragma once

#include "Csb/CVornEventDispatcher.h"
#include "Network/CSocketAddr.h"

namespace JxTech
{

// Links and IP networks. A link is named by the kernel's interface index too.
// Heard by CBniService, CCwmpService, CDhcpService, CFilterService, CHocService, CIpRoutingService, CLedManager,
// CLldpService, CLQosService, CSipEpService.
class IIfTableEvents : public IVornEvents
{
public:
    virtual void EvLinkAddedA(uint32_t uLink, const CString& rstrLink) {}
    virtual void EvLinkRemovedA(uint32_t uLink, const CString& rstrLink) {}
    virtual void EvLinkUpA(uint32_t uLink, const CString& rstrLink) {}
    virtual void EvLinkDownA(uint32_t uLink, const CString& rstrLink) {}
    virtual void EvNetworkAddedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) {}
    virtual void EvNetworkRemovedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) {}
};

class CIfTableEventDispatcher final : public CVornEventDispatcher<IIfTableEvents>
{
public:
    void EvLinkAddedA(uint32_t uLink, const CString& rstrLink) override
    {
        Raise(&IIfTableEvents::EvLinkAddedA, uLink, rstrLink);
    }
    void EvLinkRemovedA(uint32_t uLink, const CString& rstrLink) override
    {
        Raise(&IIfTableEvents::EvLinkRemovedA, uLink, rstrLink);
    }
    void EvLinkUpA(uint32_t uLink, const CString& rstrLink) override
    {
        Raise(&IIfTableEvents::EvLinkUpA, uLink, rstrLink);
    }
    void EvLinkDownA(uint32_t uLink, const CString& rstrLink) override
    {
        Raise(&IIfTableEvents::EvLinkDownA, uLink, rstrLink);
    }
    void EvNetworkAddedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) override
    {
        Raise(&IIfTableEvents::EvNetworkAddedA, uLink, rAddress, rstrNetwork);
    }
    void EvNetworkRemovedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) override
    {
        Raise(&IIfTableEvents::EvNetworkRemovedA, uLink, rAddress, rstrNetwork);
    }
};

} // namespace JxTech
