#pragma once

#include "Cap/CBlob.h"
#include "Cap/CMap.h"
#include "Csb/CVornEventDispatcher.h"
#include "Network/CSocketAddr.h"

#include <optional>

namespace JxTech
{

// What a network learns by DHCP, PPP or IPv6 auto-configuration. The events only name the network: the values stand
// in the dispatcher, stored before the event is raised.
// Heard by CConfService, CCwmpService, CDhcpService, CHocService, CIpRoutingService, CLedManager.
class IAutoConfigEvents : public IVornEvents
{
public:
    virtual void EvDnsServersReceivedA(const CString& rstrNetwork) {}
    virtual void EvClasslessStaticRoutesReceivedA(const CString& rstrNetwork) {}
    virtual void EvDefaultRoutersReceivedA(const CString& rstrNetwork) {}
    virtual void EvNtpServersReceivedA(const CString& rstrNetwork) {}
    virtual void EvDomainNameReceivedA(const CString& rstrNetwork) {}
    virtual void EvAutoConfigStartedA(const CString& rstrNetwork) {}
    virtual void EvAutoConfigStoppedA(const CString& rstrNetwork) {}
    virtual void EvAutoConfigCompletedA(const CString& rstrNetwork) {} // The network can be used.
    virtual void EvOptionsReceivedA(const CString& rstrNetwork) {}
    virtual void EvVendorOptionsReceivedA(const CString& rstrNetwork) {}
};

class CAutoConfigEventDispatcher final : public CVornEventDispatcher<IAutoConfigEvents>
{
public:
    struct SClasslessStaticRoute
    {
        CSocketAddr m_destination;
        CSocketAddr m_router;
        uint32_t m_uPrefixLength;

        bool operator==(const SClasslessStaticRoute&) const = default;
    };

    void EvDnsServersReceivedA(const CString& rstrNetwork) override
    {
        Raise(&IAutoConfigEvents::EvDnsServersReceivedA, rstrNetwork);
    }
    void EvClasslessStaticRoutesReceivedA(const CString& rstrNetwork) override
    {
        Raise(&IAutoConfigEvents::EvClasslessStaticRoutesReceivedA, rstrNetwork);
    }
    void EvDefaultRoutersReceivedA(const CString& rstrNetwork) override
    {
        Raise(&IAutoConfigEvents::EvDefaultRoutersReceivedA, rstrNetwork);
    }
    void EvNtpServersReceivedA(const CString& rstrNetwork) override
    {
        Raise(&IAutoConfigEvents::EvNtpServersReceivedA, rstrNetwork);
    }
    void EvDomainNameReceivedA(const CString& rstrNetwork) override
    {
        Raise(&IAutoConfigEvents::EvDomainNameReceivedA, rstrNetwork);
    }
    void EvAutoConfigStartedA(const CString& rstrNetwork) override
    {
        Raise(&IAutoConfigEvents::EvAutoConfigStartedA, rstrNetwork);
    }
    void EvAutoConfigStoppedA(const CString& rstrNetwork) override
    {
        Raise(&IAutoConfigEvents::EvAutoConfigStoppedA, rstrNetwork);
    }
    void EvAutoConfigCompletedA(const CString& rstrNetwork) override
    {
        Raise(&IAutoConfigEvents::EvAutoConfigCompletedA, rstrNetwork);
    }
    void EvOptionsReceivedA(const CString& rstrNetwork) override
    {
        Raise(&IAutoConfigEvents::EvOptionsReceivedA, rstrNetwork);
    }
    void EvVendorOptionsReceivedA(const CString& rstrNetwork) override
    {
        Raise(&IAutoConfigEvents::EvVendorOptionsReceivedA, rstrNetwork);
    }

    // Each replaces the network's former values; an empty list is known too. These answer whether it is news: a lease
    // is renewed again and again, and listeners stop and start daemons.
    bool SetReceivedDnsList(const CVector<CSocketAddr>& rvecServers, const CString& rstrNetwork);
    bool SetReceivedRouterList(const CVector<CSocketAddr>& rvecRouters, const CString& rstrNetwork);
    bool SetReceivedNtpsList(const CVector<CString>& rvecServers, const CString& rstrNetwork);
    bool SetReceivedDomainName(const CString& rstrDomain, const CString& rstrNetwork);
    bool SetReceivedClasslessStaticRoutesList(const CVector<SClasslessStaticRoute>& rvecRoutes,
                                              const CString& rstrNetwork);
    void SetOptionsReceived(const CString& rstrNetwork, const CMap<uint32_t, CString>& rmapOptions);
    void SetVendorOptionsReceived(const CString& rstrNetwork, const CMap<uint8_t, CBlob>& rmapOptions);
    void ClearNetworkData(const CString& rstrNetwork);

    // False, and the output stays, when the network has none. An empty option counts as none.
    bool GetLastDnsServersChange(const CString& rstrNetwork, CVector<CSocketAddr>& rvecServers) const;
    bool GetLastDefaultRoutersChange(const CString& rstrNetwork, CVector<CSocketAddr>& rvecRouters) const;
    bool GetLastNtpServersChange(const CString& rstrNetwork, CVector<CString>& rvecServers) const;
    bool GetLastDomainNameChange(const CString& rstrNetwork, CString& rstrDomain) const;
    bool GetLastClasslessStaticRoutesReceived(const CString& rstrNetwork,
                                              CVector<SClasslessStaticRoute>& rvecRoutes) const;
    bool GetLastOptionReceived(const CString& rstrNetwork, uint32_t uOption, CString& rstrValue) const;
    bool GetLastVendorOptionReceived(const CString& rstrNetwork, uint8_t uOption, CBlob& rblobValue) const;

private:
    struct SConfigCache
    {
        std::optional<CVector<CSocketAddr>> m_vecDnsServers;
        std::optional<CVector<CSocketAddr>> m_vecDefaultRouters;
        std::optional<CVector<CString>> m_vecNtpServers;
        std::optional<CString> m_strDomain;
        std::optional<CVector<SClasslessStaticRoute>> m_vecRoutes;
        CMap<uint32_t, CString> m_mapOptions;
        CMap<uint8_t, CBlob> m_mapVendorOptions;
    };

    template <typename T>
    void Store(const CString& rstrNetwork, T SConfigCache::*pMember, const auto& rValue);
    template <typename T>
    bool StoreNews(const CString& rstrNetwork, std::optional<T> SConfigCache::*pMember, const T& rValue);
    template <typename T>
    bool Read(const CString& rstrNetwork, std::optional<T> SConfigCache::*pMember, T& rValue) const;
    template <typename K, typename T>
    bool ReadOption(const CString& rstrNetwork, CMap<K, T> SConfigCache::*pMember, K uOption, T& rValue) const;

    CMutex m_mutexNetworks;
    CMap<CString, SConfigCache> m_mapNetworks;
};

} // namespace JxTech
