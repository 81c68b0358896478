#pragma once

#include "NetLink/CNetLinkManager.h"

#include <functional>
#include <vector>

namespace JxTech
{

struct SRouteConfigInfo
{
    CSocketAddr m_destination;
    uint8_t m_uPrefixLength = 0;
    CSocketAddr m_gateway;
    CString m_strLink; // Empty: any.
};

// The routes that the service puts into the kernel's main table: the configured ones, and those that each network has
// got by DHCP. They go with the object.
class CStaticRoutes
{
public:
    using CRefused = std::function<void(const SRouteConfigInfo&)>;

    explicit CStaticRoutes(CRefused refused) : m_refused(std::move(refused)) {}
    ~CStaticRoutes();
    CStaticRoutes(const CStaticRoutes&) = delete;
    CStaticRoutes& operator=(const CStaticRoutes&) = delete;

    // Replaces the routes of that network, or without one the configured ones. A route that is refused is told and
    // kept.
    void Replace(const CString& rstrNetwork, const std::vector<SRouteConfigInfo>& rvecRoutes);
    // Adds them all again, and tells nothing: the kernel drops a route with the network of its gateway.
    void Retry();

private:
    struct SEntry
    {
        SRouteConfigInfo m_stRoute;
        CString m_strNetwork;
        bool m_bAdded = false;
    };

    static bool Add(const SEntry& rstEntry);
    static void Delete(const SEntry& rstEntry);

    const CRefused m_refused;
    std::vector<SEntry> m_vecEntries;
};

} // namespace JxTech
