#pragma once

#include <linux/if_vlan.h>

namespace JxTech
{

// A command of the board's kernel: the priority of the frames that have none of their own, in u.VID.
inline constexpr int nSET_VLAN_DEFAULT_PRIORITY_CMD = 10;
inline constexpr int nNO_PRIORITY_TAG = -1; // As that priority: such frames leave without a tag.

// ioctl(nSocket, SIOCSIFVLAN, &rRequest), for making and deleting a VLAN link, for asking whether a link is one
// (GET_VLAN_VID_CMD), and for the command above.
//
// Where the kernel under a played board has no VLANs, a link of the same name plays the VLAN: it has an index,
// addresses and events, and only the tag is missing. No played board can tag the frames of a link that is no VLAN.
int ControlVlan(int nSocket, const vlan_ioctl_args& rRequest);

} // namespace JxTech
