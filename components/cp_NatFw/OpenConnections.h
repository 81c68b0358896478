#pragma once

namespace JxTech
{

// Tells the packet filter of the unit's open TCP connections over IPv4.
//
// The kernel follows connections only from the first rule on that asks for their state. It would take the next packet
// of an older one for an opening, and the firewall would cut off whoever has just enabled it. A kernel that cannot be
// told keeps those on which the unit speaks first.
void TrackOpenConnections();

} // namespace JxTech
