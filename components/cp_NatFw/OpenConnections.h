#pragma once

#include "Network/CSocketAddr.h"

#include <functional>

namespace JxTech
{

// Tells the packet filter of the unit's open TCP connections over IPv4.
//
// The kernel follows connections only from the first rule on that asks for their state. It would take the next packet
// of an older one for an opening, and the firewall would cut off whoever has just enabled it. A kernel that cannot be
// told keeps those on which the unit speaks first.
void TrackOpenConnections();

// A connection as the kernel follows it: how its first packet came in, and how it went on.
struct SConnection
{
    uint8_t m_uProtocol = 0; // IPPROTO_UDP ...
    CSocketAddr m_source;
    CSocketAddr m_destination;
    CSocketAddr m_newSource; // Another one when it is translated.
    CSocketAddr m_newDestination;
    bool m_bFromUnit = false;
    bool m_bToUnit = false;
    bool m_bAnswered = false;
    bool m_bHasRequests = false; // Of the unit, over SIP. A kernel without marks does not know.
};

using FIsOutdated = std::function<bool(const SConnection&)>;

// Makes the packet filter forget the connections over IPv4 for which this is true.
//
// Only the first packet of a connection meets all rules. What is sent over UDP without a pause would be treated for
// good as the rules were when it began.
void ForgetConnections(const FIsOutdated& isOutdated);

} // namespace JxTech
