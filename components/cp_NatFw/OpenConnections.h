#pragma once

#include "Network/CSocketAddr.h"

#include <set>

namespace JxTech
{

// Tells the packet filter of the unit's open TCP connections over IPv4.
//
// The kernel follows connections only from the first rule on that asks for their state. It would take the next packet
// of an older one for an opening, and the firewall would cut off whoever has just enabled it. A kernel that cannot be
// told keeps those on which the unit speaks first.
void TrackOpenConnections();

// Makes the packet filter forget the connections whose source it translates to none of these addresses, and
// the UDP flows from other addresses that nobody has answered: they may have slipped out before their rule was there.
//
// Only the first packet of a connection meets the rules of NAT. A phone that keeps sending from one port would stay
// behind the uplink's former address for good.
void ForgetTranslationsBut(const std::set<CSocketAddr>& rsetAddresses);

} // namespace JxTech
