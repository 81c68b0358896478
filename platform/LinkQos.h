#pragma once

#include <cstdint>
#include <string>

// How the board's kernel marks and limits what leaves by a link.
namespace JxTech
{

// They set the mark of the unit's own packets that have none: the TOS byte of IPv4, the traffic class of IPv6.
inline constexpr unsigned long SIOCSDEFTOS = 0x89D1;
inline constexpr unsigned long SIOCSDEFTCLASS = 0x89D3;

// One of these requests, on a socket of its family; it answers like ioctl. On a played board a rule in the table
// "mangle" of the packet filter does the same.
int SetDefaultMark(int nSocket, unsigned long uRequest, const std::string& rstrLink, uint8_t uMark);

// A played board has a token bucket in the place of the queueing discipline "bwctl". The rate is in kbit/s, 0 for no
// limit. False when the kernel is still to be asked, as always on the board itself.
bool PlayBandwidthControl(const std::string& rstrLink, uint32_t uRate);

} // namespace JxTech
