#include "RuleTables/RuleAddresses.h"

#include "Config/Validators.h"
#include "NetLink/CNetLinkManager.h"

namespace JxTech
{

namespace
{

bool TakesSubnets(EAddressForm eForm)
{
    return eForm == EAddressForm::eSUBNET || eForm == EAddressForm::eSUBNET_OR_HOST;
}

} // namespace

CString GetNamedNetwork(const CString& rstrText)
{
    const CString strName(rstrText.View().substr(0, rstrText.View().find_first_of("/:")));
    return ValidateNetworkInterfaceName(strName) ? strName : CString();
}

bool IsValidRuleAddress(const CString& rstrText, EAddressForm eForm)
{
    const CString strNetwork = GetNamedNetwork(rstrText);
    if (strNetwork.IsEmpty())
    {
        return rstrText.IsEmpty() || ValidateIpAddrMask(rstrText, TakesSubnets(eForm), false, nFAMILY_INET);
    }
    return rstrText == strNetwork ? eForm != EAddressForm::eSUBNET
                                  : rstrText == strNetwork + '/' && TakesSubnets(eForm);
}

std::optional<CString> ResolveRuleAddress(const CString& rstrText, EAddressForm eForm)
{
    if (rstrText.IsEmpty())
    {
        return rstrText;
    }

    // Numbers are written anew too: a program that cannot read them as they stand would ask DNS.
    const CString strNetwork = GetNamedNetwork(rstrText);
    CSocketAddr address;
    uint8_t uPrefixLength = 0;
    const bool bKnown = strNetwork.IsEmpty()
                            ? ExtractIpAddrMask(rstrText, address, uPrefixLength)
                            : CNetLinkManager::Instance()->GetNetworkIpAddr(strNetwork, address, &uPrefixLength);
    if (!bKnown || address.GetAddressFamily() != CSocketAddr::eINET)
    {
        return std::nullopt;
    }

    CString strAddress = address.GetAddress(false);
    if (rstrText.View().find('/') != std::string_view::npos ||
        (!strNetwork.IsEmpty() && eForm == EAddressForm::eHOST_IN_SUBNET))
    {
        strAddress.Format(strAddress.GetSize(), "/%u", uPrefixLength);
    }
    return strAddress;
}

} // namespace JxTech
