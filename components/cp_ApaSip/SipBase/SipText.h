#pragma once

#include "Network/CFqdn.h"
#include "Network/CSocketAddr.h"
#include "SipParser/CSipTransportTools.h"

#include <optional>
#include <span>

namespace JxTech
{

class CSipPacket;
class CSipUri;
class CStorage;

// Of a numeric host, which may stand in brackets; none for a name and for the any address.
std::optional<CSocketAddr> ToSocketAddr(const CString& rstrHost, uint16_t uPort = 0);
inline std::optional<CSocketAddr> ToSocketAddr(const CFqdn& rHost)
{
    return ToSocketAddr(rHost.GetHost(), rHost.GetPort());
}
inline CFqdn ToFqdn(const CSocketAddr& rAddress)
{
    return {rAddress.GetAddress(true), rAddress.GetPort()};
}

bool IsAnIpAddress(const CString& rstrHost);
bool IsAnIpV6Address(const CString& rstrHost);
// Numeric hosts by their value, names by their text.
bool IsSameServer(const CFqdn& rA, const CFqdn& rB);

// "host:port", with an IPv6 address in brackets.
CString ConvertToDisplay(const CFqdn& rHost);

// Where the operator's text names a port, that takes the place of the gateway's.
CFqdn ToContactHost(const CString& rstrHost, uint16_t uPort);

CString JoinNames(std::span<const CString> names); // "a, b"

// Makes a quoted string of a text that is not empty.
void EscapeDisplayString(CString& rstrText);

// The digits of a telephone number, without its "+" and "-". False when it holds anything else, or none. With
// bStopAtSemicolon the rest is what follows that character. Each output may be null.
bool ConvertToE164(std::string_view text, bool bStopAtSemicolon, CString* pstrNumber, bool* pbInternational = nullptr,
                   std::string_view* pRest = nullptr);

// What a transferor has put into a URI is meant for the INVITE, not for the name of the party.
void RemoveTransferHeaders(CSipUri& rUri);

// A first Route that names the outbound proxy gets the address to which the request is really sent.
void ResolveRouteHeader(const CStorage& rStorage, CSipPacket& rRequest);

} // namespace JxTech
