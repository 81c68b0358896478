#pragma once

#include "Network/CSocketAddr.h"
#include "SipCore/CoreThread.h"
#include "SipParser/CSipTransportTools.h"

#include <map>

namespace JxTech
{

// Destinations to which a message could not be sent lately. Each stays until the duration has passed since its last
// failure, or until it answers. On the core thread.
class CSipConnectionBlacklist
{
public:
    // For destinations that fail from now on.
    void SetBlacklistDuration(uint64_t uDurationMs) { m_uBlacklistDurationMs = uDurationMs; }

    // A destination is an address with its port and scope, and a transport.
    bool IsBlacklisted(const CSocketAddr& rAddr, ESipTransport eTransport) const
    {
        return m_mapDestinations.contains({rAddr, eTransport});
    }
    // resSW_SIPCORESVC_ALREADY_BLACKLISTED: its time has begun anew.
    JxResult AddToBlacklist(const CSocketAddr& rAddr, ESipTransport eTransport);
    JxResult RemoveFromBlacklist(const CSocketAddr& rAddr, ESipTransport eTransport);

private:
    static constexpr size_t uMAX_DESTINATIONS = 1000; // Peers say where their answers go, and may make them up.

    std::map<std::pair<CSocketAddr, ESipTransport>, CCoreTimer> m_mapDestinations;
    uint64_t m_uBlacklistDurationMs = 300000;
};

} // namespace JxTech
