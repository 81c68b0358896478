#pragma once

#include "Cap/CString.h"

#include <optional>

// The addresses of rules: empty for any, an IPv4 address with or without a prefix length, or the name of one of the
// unit's networks, whose address may come, change and go.
namespace JxTech
{

// What a column takes. "Lan/" always stands for "192.168.10.5/24".
enum class EAddressForm
{
    eSUBNET,         // "Lan/", and the address of a host or a network.
    eSUBNET_OR_HOST, // Also "Lan", for "192.168.10.5".
    eHOST,           // "Lan" for "192.168.10.5", and the address of a host.
    eHOST_IN_SUBNET  // Written like that, but "Lan" stands for "192.168.10.5/24".
};

bool IsValidRuleAddress(const CString& rstrText, EAddressForm eForm);

// "Lan" of "Lan", "Lan/" and "Lan:80"; empty when the text names no network.
CString GetNamedNetwork(const CString& rstrText);

// The text in numbers, as of now. Nothing when it is no address, or names a network that has none of IPv4.
std::optional<CString> ResolveRuleAddress(const CString& rstrText, EAddressForm eForm);

} // namespace JxTech
