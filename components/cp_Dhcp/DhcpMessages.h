/*
 * Defines the messages of the DHCP component as constants, each with a name, a number and a
 * severity. The subnet server passes them to Notify with the values that the text needs, and the
 * number stands before the text that the operator sees, as in "80-The start address".
 */
#pragma once

#include "Config/SVornMsgInfo.h"

// What "Dhcp" tells the operator.
namespace JxTech::DhcpMessages
{

inline constexpr SVornMsgInfo ms_stSERVER_STARTED{"DhcpServerStarted", 10, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stSERVER_STOPPED{"DhcpServerStopped", 20, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stCONFIG_CHANGED{"DhcpServerConfigChanged", 30, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stLEASE_ASSIGNED{"DhcpLeaseAssigned", 40, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stLEASE_RENEWED{"DhcpLeaseRenewed", 45, eSEV_INFO};
inline constexpr SVornMsgInfo ms_stLEASE_EXPIRED{"DhcpLeaseExpired", 50, eSEV_INFO};
// Takes the address and then the subnet, as does the next; the third warning takes the subnet
// alone.
inline constexpr SVornMsgInfo ms_stSTART_OUTSIDE{"DhcpBadStartAddressVersusCidr", 80, eSEV_WARNING};
inline constexpr SVornMsgInfo ms_stEND_OUTSIDE{"DhcpBadEndAddressVersusCidr", 90, eSEV_WARNING};
inline constexpr SVornMsgInfo ms_stEND_BEFORE_START{"DhcpBadRangeStartEndCompatibility", 100, eSEV_WARNING};

// Commands that are refused answer with the names of these errors.
inline constexpr SVornMsgInfo ms_stSUBNET_EXISTS{"DhcpSubnetAlreadyDefined", 2010, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stSTATIC_LEASE_EXISTS{"StaticLeaseAlreadyDefined", 2020, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stBAD_START{"DhcpBadSubnetRangeStartAddress", 2030, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stBAD_END{"DhcpBadSubnetRangeEndAddress", 2040, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stBAD_LEASE_MAC{"DhcpBadStaticLeaseMacAddress", 2050, eSEV_ERROR};
inline constexpr SVornMsgInfo ms_stBAD_LEASE_ADDRESS{"DhcpBadStaticLeaseIpAddress", 2060, eSEV_ERROR};

} // namespace JxTech::DhcpMessages
