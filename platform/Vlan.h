#pragma once

#include <linux/if_vlan.h>

namespace JxTech
{

// A command of the board's kernel: the priority of the frames that have none of their own, in u.VID.
inline constexpr int nSET_VLAN_DEFAULT_PRIORITY_CMD = 10;

// ioctl(nSocket, SIOCSIFVLAN, &rRequest), for making and deleting a VLAN link and for the command above.
//
// Where the kernel under a played board has no VLANs, a link of the same name plays the VLAN: it has an index,
// addresses and events, and only the tag is missing.
int ControlVlan(int nSocket, const vlan_ioctl_args& rRequest);

} // namespace JxTech
