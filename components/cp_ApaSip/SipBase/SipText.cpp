#include "SipBase/SipText.h"

#include "SipBase/CStorage.h"
#include "SipTransport/CSipPacket.h"

namespace JxTech
{

std::optional<CSocketAddr> ToSocketAddr(const CString& rstrHost, uint16_t uPort)
{
    const std::string_view host = rstrHost.View();
    const bool bBrackets = host.starts_with('[') && host.ends_with(']');
    const CString strBare = bBrackets ? CString(host.substr(1, host.size() - 2)) : rstrHost;
    const CSocketAddr address(strBare.CStr(), uPort);
    return address.IsValidAddress() ? std::optional(address) : std::nullopt;
}

bool IsAnIpAddress(const CString& rstrHost)
{
    return ToSocketAddr(rstrHost).has_value();
}

bool IsAnIpV6Address(const CString& rstrHost)
{
    const std::optional<CSocketAddr> address = ToSocketAddr(rstrHost);
    return address && address->GetAddressFamily() == CSocketAddr::eINET6;
}

bool IsSameServer(const CFqdn& rA, const CFqdn& rB)
{
    const std::optional<CSocketAddr> a = ToSocketAddr(rA);
    const std::optional<CSocketAddr> b = ToSocketAddr(rB);
    return a && b ? a->IsEqualAddress(*b) && a->IsEqualPort(*b) : rA == rB;
}

CString ConvertToDisplay(const CFqdn& rHost)
{
    CString strText;
    const bool bBrackets = IsAnIpV6Address(rHost.GetHost()) && rHost.GetHost()[0] != '[';
    strText.Format(0, bBrackets ? "[%s]:%d" : "%s:%d", rHost.GetHost().CStr(), rHost.GetPort());
    return strText;
}

CFqdn ToContactHost(const CString& rstrHost, uint16_t uPort)
{
    CHostPort parsed;
    const char* pc = rstrHost.CStr();
    const bool bHasPort = parsed.Parse(CStringHelper::eDISALLOW_LWS, pc) == resS_OK && parsed.GetPort() != 0;
    return bHasPort ? CFqdn(parsed.GetHost(), parsed.GetPort()) : CFqdn(rstrHost, uPort);
}

CString JoinNames(std::span<const CString> names)
{
    CString strText;
    for (const CString& rstrName : names)
    {
        strText += &rstrName == names.data() ? rstrName : ", " + rstrName;
    }
    return strText;
}

void EscapeDisplayString(CString& rstrText)
{
    // A name may come from a caller on a line. No quoting keeps a line end from beginning another header.
    std::string text(rstrText.View());
    std::erase_if(text, [](char c) { return c == '\r' || c == '\n'; });
    rstrText = CString(text);
    if (!rstrText.IsEmpty())
    {
        CStringHelper::StringToQuotedString(rstrText);
    }
}

bool ConvertToE164(std::string_view text, bool bStopAtSemicolon, CString* pstrNumber, bool* pbInternational,
                   std::string_view* pRest)
{
    constexpr std::string_view DIGITS = "0123456789*#abcdABCD";

    CString strUnwanted;
    CString& rstrNumber = pstrNumber != nullptr ? *pstrNumber : strUnwanted;
    rstrNumber.EraseAll();

    const bool bInternational = text.starts_with('+');
    if (pbInternational != nullptr)
    {
        *pbInternational = bInternational;
    }
    for (size_t u = bInternational ? 1 : 0; u < text.size(); ++u)
    {
        if (bStopAtSemicolon && text[u] == ';')
        {
            if (pRest != nullptr)
            {
                *pRest = text.substr(u + 1);
            }
            break;
        }
        if (DIGITS.find(text[u]) != DIGITS.npos)
        {
            rstrNumber += text[u];
        }
        else if (text[u] != '-')
        {
            return false;
        }
    }
    return !rstrNumber.IsEmpty();
}

void RemoveTransferHeaders(CSipUri& rUri)
{
    if (CHeaderList* const pHeaders = rUri.GetHeaderList())
    {
        pHeaders->RemoveHeaderType(eHDR_REPLACES);
        pHeaders->RemoveHeaderType(eHDR_REQUIRE);
        if (pHeaders->IsEmpty())
        {
            rUri.SetHeaderList(nullptr);
        }
    }
}

void ResolveRouteHeader(const CStorage& rStorage, CSipPacket& rRequest)
{
    CSipHeader* const pRoute = rRequest.GetHeaderList().Get(eHDR_ROUTE);
    CSipUri* const pUri = pRoute != nullptr ? pRoute->GetNameAddr().GetSipUri() : nullptr;
    const CFqdn& rProxy = rStorage.GetOutboundProxyHost();
    if (pUri != nullptr && pUri->GetHostPort() == CHostPort(rProxy.GetHost(), rProxy.GetPort()))
    {
        pUri->GetHostPort() = CHostPort(rRequest.GetPeerAddr().GetAddress(false), rRequest.GetPeerAddr().GetPort());
        pRoute->RemoveRawHeader();
    }
}

} // namespace JxTech
