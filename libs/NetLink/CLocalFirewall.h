#pragma once

#include "Basic/CMutex.h"
#include "Cap/CSingleton.h"
#include "Network/CSocketAddr.h"

#include <functional>

namespace JxTech
{

// Whom the local firewall lets speak to the unit.
//
// The kernel asks its rules only when a connection begins, and whoever is at the far end of one that the unit has
// opened may say anything over it. So who serves such requests asks for himself. Any thread; nobody waits for long.
class CLocalFirewall : public CSingleton<CLocalFirewall>
{
public:
    // How it would treat the first packet from there to there. The protocol is IPPROTO_UDP or IPPROTO_TCP.
    using FAdmits = std::function<bool(uint8_t uProtocol, const CSocketAddr& rSource, const CSocketAddr& rDestination)>;

    void SetRules(FAdmits admits); // Null: everybody.
    bool Admits(uint8_t uProtocol, const CSocketAddr& rSource, const CSocketAddr& rDestination) const;

private:
    CMutex m_mutex;
    FAdmits m_admits;
};

} // namespace JxTech
