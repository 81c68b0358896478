#pragma once

#include "NetLink/INetLinkEventMgr.h"

#include <span>

// What routers and hosts tell each other on a link (IPv6 Neighbor Discovery).
namespace JxTech
{

// A socket that hears the advertisements on all links; -1 on failure.
int ListenToRouterAdvertisement();

// Takes the next message. False when it is none to be believed: anybody could send it from outside the link, or it is
// malformed.
bool ReceiveRouterAdvertisement(int nSocket, INetLinkEventMgr::SRouterAdvertisement& rAdvertisement);

// The message's own part, from its ICMPv6 type on; interface and sender are the caller's to set before.
bool ParseRouterAdvertisement(std::span<const uint8_t> message, INetLinkEventMgr::SRouterAdvertisement& rAdvertisement);

} // namespace JxTech
