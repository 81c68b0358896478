#pragma once

#include "Cap/CVector.h"
#include "Network/CFqdn.h"
#include "Network/CSocketAddr.h"

// Checks and takes apart texts that operators write.
namespace JxTech
{

inline constexpr int nFAMILY_ANY = 0;
inline constexpr int nFAMILY_INET = 2;
inline constexpr int nFAMILY_INET6 = 10;

bool ValidateIpAddr(const CString& rstrText, int nFamily);

// "10.0.0.1/8"; without a prefix length the address's class decides, and 64 for IPv6.
bool ExtractIpAddrMask(const CString& rstrText, CSocketAddr& rAddress, uint8_t& ruPrefix);
// bNetworkAllowed and bBroadcastAllowed: the host's part may be all zeros, all ones.
bool ValidateIpAddrMask(const CString& rstrText, bool bNetworkAllowed, bool bBroadcastAllowed, int nFamily);

// "host", "host:port" or, with bBrackets, "[2001:db8::1]:port". Without a port it is 0, or the empty text.
bool ExtractIpHostNamePort(const CString& rstrText, CFqdn& rFqdn, bool bBrackets);
bool ExtractIpHostNamePort(const CString& rstrText, CString& rstrHost, CString& rstrPort, bool bBrackets);
// Up to the first "/". bWholeText: all of it must be what a URL may hold.
bool ValidateIpHostNamePort(const CString& rstrText, bool bBrackets, bool bWholeText);
bool ValidateServer(const CString& rstrText); // A host, perhaps with a port, and nothing behind them.
// bFqdn: labels of letters, digits and hyphens. bExtended: also the separators of a URL.
bool ValidateIpHostName(const CString& rstrText, bool bFqdn, bool bExtended);
bool ValidateFqdnHostName(const CString& rstrText); // One label.

bool ValidateNetworkInterfaceName(const CString& rstrName);
// A valid name that two different texts hardly share.
CString MakeInterfaceNameValid(const CString& rstrName);

// The parts, without the blanks around them.
void ExtractVectorFromString(const CString& rstrText, char cSeparator, CVector<CString>& rvecParts);
// From "key value; other value": false, and an empty value, when the key is not there.
bool ExtractKeyValueFromString(const CString& rstrText, const CString& rstrKey, CString& rstrValue);

// Puts the value wherever "%name%" stands.
bool ReplaceStandardMacro(const CString& rstrMacro, const CString& rstrValue, CString& rstrText);
// "%mac%", "%product%", "%version%" and "%profile%"; "%%" is a percent sign. Control characters become blanks: a line
// feed would begin a header of its own.
void ReplaceUserAgentMacros(const CString& rstrMac, const CString& rstrProduct, const CString& rstrVersion,
                            const CString& rstrProfile, CString& rstrText);

} // namespace JxTech
