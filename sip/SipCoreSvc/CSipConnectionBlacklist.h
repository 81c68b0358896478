#pragma once

#include "SipCore/CoreThread.h"
#include "SipParser/CSipTransportTools.h"

#include <list>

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
    bool IsBlacklisted(const CSocketAddr& rAddr, ESipTransport eTransport) const;
    // resSW_SIPCORESVC_ALREADY_BLACKLISTED: its time has begun anew.
    JxResult AddToBlacklist(const CSocketAddr& rAddr, ESipTransport eTransport);
    JxResult RemoveFromBlacklist(const CSocketAddr& rAddr, ESipTransport eTransport);

private:
    struct SDestination
    {
        CSocketAddr m_addr;
        ESipTransport m_eTransport;
        std::unique_ptr<CCoreTimer> m_pTimer;
    };

    std::list<SDestination> m_lststDestinations;
    uint64_t m_uBlacklistDurationMs = 300000;
};

} // namespace JxTech
