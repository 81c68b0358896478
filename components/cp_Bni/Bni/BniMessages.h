/*
 * Gives each message a name, a number and a severity as a compile-time constant, to be passed to
 * Notify or BuildReply together with its arguments. The constants are grouped by what they are
 * about, so the numbers do not run on through the list: 190 is followed by 330, and 325 by 230.
 * Each number occurs once here. Being inline, a constant is one object for all the sources that
 * include it.
 */
#pragma once

#include "Config/SVornMsgInfo.h"

// What "Bni" tells the operator.
namespace JxTech::BniMessage
{

inline constexpr SVornMsgInfo stSTATIC_CONFIG_CHANGED{"StaticConfigChanged", 10, eSEV_DEBUG};

inline constexpr SVornMsgInfo stPPP_CONFIG_CHANGED{"PppConfigChanged", 20, eSEV_DEBUG};
inline constexpr SVornMsgInfo stPPP_CONNECTED{"PppConnected", 30, eSEV_INFO};
inline constexpr SVornMsgInfo stPPP_CLOSED_BY_PEER{"PppClosedByPeer", 40, eSEV_WARNING};
inline constexpr SVornMsgInfo stPPP_PEER_NOT_RESPONDING{"PppPeerNotResponding", 50, eSEV_WARNING};
inline constexpr SVornMsgInfo stPPP_NEGOTIATION_FAILED{"PppNegotiationFailed", 60, eSEV_WARNING};
inline constexpr SVornMsgInfo stPPP_AUTHENTICATION_FAILED{"PppAuthenticationFailed", 70, eSEV_ERROR};
inline constexpr SVornMsgInfo stPPP_CLOSED_LOCALLY{"PppClosedLocally", 80, eSEV_DEBUG};

inline constexpr SVornMsgInfo stDHCP_ACK{"DhcpAck", 100, eSEV_INFO};
inline constexpr SVornMsgInfo stDHCP_NAK{"DhcpNak", 110, eSEV_ERROR};
inline constexpr SVornMsgInfo stDHCP_LEASE_EXPIRED{"DhcpLeaseExpired", 120, eSEV_ERROR};
inline constexpr SVornMsgInfo stDHCP_RENEW{"DhcpRenew", 130, eSEV_DEBUG};
inline constexpr SVornMsgInfo stDHCP_INVALID_DATA{"DhcpInvalidData", 140, eSEV_WARNING};

// Takes the received text and then the interface, as the NTP, router and domain messages do. An
// address is announced before it is checked, so a bad one is seen here too.
inline constexpr SVornMsgInfo stDNS_RECEIVED{"DnsAddrReceived", 150, eSEV_DEBUG};
inline constexpr SVornMsgInfo stNTP_RECEIVED{"NtpsAddrReceived", 160, eSEV_DEBUG};
inline constexpr SVornMsgInfo stROUTER_RECEIVED{"RouterAddrReceived", 170, eSEV_DEBUG};
inline constexpr SVornMsgInfo stDOMAIN_RECEIVED{"DomainNameReceived", 175, eSEV_DEBUG};
// Names only the interface. The text itself stands in the message of receipt, which ReadAddresses
// sends just before.
inline constexpr SVornMsgInfo stBAD_DNS_RECEIVED{"BadDnsAddrReceived", 180, eSEV_WARNING};
inline constexpr SVornMsgInfo stBAD_ROUTER_RECEIVED{"BadRouterAddrReceived", 190, eSEV_WARNING};
inline constexpr SVornMsgInfo stPROVISIONING_RECEIVED{"DhcpAutoprovisionningReceived", 330, eSEV_DEBUG};
// The first argument is the number of options, not their contents.
inline constexpr SVornMsgInfo stVENDOR_OPTIONS_RECEIVED{"DhcpVendorOptionsReceived", 340, eSEV_DEBUG};
inline constexpr SVornMsgInfo stBAD_VENDOR_OPTIONS_RECEIVED{"BadDhcpVendorOptionsReceived", 350, eSEV_WARNING};
// Destination, prefix length, router and interface, in this order. The message for a bad route
// takes the same four.
inline constexpr SVornMsgInfo stROUTE_RECEIVED{"DhcpClasslessStaticRouteReceived", 360, eSEV_INFO};
inline constexpr SVornMsgInfo stBAD_ROUTE_RECEIVED{"BadDhcpClasslessStaticRouteReceived", 370, eSEV_WARNING};

// These three limits answer a change that is accepted all the same: CheckDynamicConnectionLimits
// only fills in the reply, and the validation still succeeds. The two below also take the maximum.
inline constexpr SVornMsgInfo stTOO_MANY_DYNAMIC{"ErrorMaximumDynamicExceeded", 200, eSEV_ERROR};
inline constexpr SVornMsgInfo stTOO_MANY_DHCP{"ErrorMaximumDhcpExceeded", 204, eSEV_ERROR};
inline constexpr SVornMsgInfo stTOO_MANY_PPP{"ErrorMaximumPppExceeded", 205, eSEV_ERROR};
inline constexpr SVornMsgInfo stCANNOT_DELETE_RESCUE{"ErrorCannotDeleteRescueNetwork", 210, eSEV_ERROR};
inline constexpr SVornMsgInfo stFORBIDDEN_NAME{"ErrorForbiddenNetworkName", 220, eSEV_ERROR};
// A warning, since the link name is already in the row when ApplyColumnar looks for the link.
inline constexpr SVornMsgInfo stNEW_LINK_DOES_NOT_EXIST{"NewLinkDoesNotExist", 250, eSEV_WARNING};
inline constexpr SVornMsgInfo stNEW_ADDRESS_CONFLICTS{"NewStaticIpAddressConflictsWithCurrentAddress", 260,
                                                      eSEV_WARNING};
inline constexpr SVornMsgInfo stINVALID_NAME{"InvalidNetworkInterfaceName", 310, eSEV_ERROR};
inline constexpr SVornMsgInfo stDYNAMIC_ON_SAME_LINK{"MultipleDynamicOnSameLink", 320, eSEV_WARNING};
inline constexpr SVornMsgInfo stAUTOCONF_ON_SAME_LINK{"MultipleIpv6AutoConfOnSameLink", 325, eSEV_WARNING};

inline constexpr SVornMsgInfo stRESET_DISABLED_INTERFACE{"PartialResetDisabledInterface", 230, eSEV_WARNING};
inline constexpr SVornMsgInfo stRESET_CHANGED_CONFIG{"PartialResetChangedNetworkConfig", 240, eSEV_WARNING};
inline constexpr SVornMsgInfo stNAME_UPDATED{"InvalidInterfaceNameUpdated", 290, eSEV_WARNING};
inline constexpr SVornMsgInfo stNAME_UPDATED_TWICE{"ErrorDuringInterfaceNameUpdate", 300, eSEV_ERROR};

inline constexpr SVornMsgInfo stLINK_DOES_NOT_EXIST{"CannotEnableInterfaceLinkDoesNotExist", 270, eSEV_ERROR};
inline constexpr SVornMsgInfo stADDRESS_CONFLICTS{"CannotEnableInterfaceAddressConflictsWithCurrentAddress", 280,
                                                  eSEV_ERROR};
inline constexpr SVornMsgInfo stADDRESS_IN_USE{"CannotEnableInterfaceNetworkAddressConflict", 285, eSEV_ERROR};

} // namespace JxTech::BniMessage
