#include "cp_Cwmp/CwmpText.h"

#include <algorithm>
#include <charconv>

namespace JxTech::CwmpText
{

namespace
{

constexpr std::string_view SEPARATOR = "://";
constexpr uint32_t uMAX_KEEP_ALIVE_S = 3600;

bool BeginsWith(std::string_view text, std::string_view beginning)
{
    return IsEqualNoCase(text.substr(0, beginning.size()), beginning);
}

std::optional<uint32_t> ReadNumber(std::string_view text)
{
    uint32_t uNumber = 0;
    const auto [pcEnd, eError] = std::from_chars(text.begin(), text.end(), uNumber);
    return eError == std::errc() && pcEnd == text.end() ? std::optional(uNumber) : std::nullopt;
}

std::string_view WithoutCredentials(std::string_view authority)
{
    return authority.substr(authority.rfind('@') + 1);
}

bool IsServer(std::string_view text)
{
    const size_t uColon = text.find(':');
    return uColon == text.npos || text[0] == '[' || ReadNumber(text.substr(uColon + 1));
}

// Host, port and credentials. A password may hold a "/": what stands before it looks like a host whose port is no
// number.
std::string_view GetAuthority(std::string_view url)
{
    const size_t uSeparator = url.find(SEPARATOR);
    url.remove_prefix(uSeparator == url.npos ? url.size() : uSeparator + SEPARATOR.size());
    size_t uEnd = url.find('/');
    while (uEnd != url.npos && !IsServer(WithoutCredentials(url.substr(0, uEnd))))
    {
        uEnd = url.find('/', uEnd + 1);
    }
    return url.substr(0, uEnd);
}

} // namespace

bool IsAcsUrl(std::string_view text)
{
    const auto hasScheme = [&](std::string_view scheme) {
        return text.size() > scheme.size() && BeginsWith(text, scheme);
    };
    return text.empty() || ((hasScheme("http://") || hasScheme("https://")) && std::ranges::count(text, ':') <= 2);
}

bool IsHttps(std::string_view url)
{
    return BeginsWith(url, "https");
}

CString GetHost(std::string_view url)
{
    const std::string_view server = WithoutCredentials(GetAuthority(url));
    return CString(server.substr(0, server.find(':')));
}

std::string_view GetCredentials(std::string_view url)
{
    const std::string_view authority = GetAuthority(url);
    const size_t uAt = authority.rfind('@');
    return authority.substr(0, uAt == authority.npos ? 0 : uAt);
}

CString HideCredentials(std::string_view url)
{
    const std::string_view authority = GetAuthority(url);
    return CString(std::string_view(url.begin(), authority.begin())) +
           CString(std::string_view(WithoutCredentials(authority).begin(), url.end()));
}

CString JoinHostPort(const CString& rstrHost, uint32_t uPort)
{
    const bool bBare = rstrHost.View().find(':') != std::string_view::npos && rstrHost[0] != '[';
    CString strText;
    strText.Format(0, bBare ? "[%s]:%u" : "%s:%u", rstrHost.CStr(), uPort);
    return strText;
}

bool IsDateTime(std::string_view text)
{
    constexpr std::string_view HIGHEST = "9999-19-39T29:59:59Z"; // Digit by digit.
    return std::ranges::equal(text, HIGHEST, [](char c, char cHighest) {
        return cHighest >= '0' && cHighest <= '9' ? c >= '0' && c <= cHighest : c == cHighest;
    });
}

CString ConvertSystemTime(const CString& rstrTime)
{
    unsigned uDay = 1, uMonth = 1, uYear = 1, uHour = 0, uMinute = 0, uSecond = 0; // TR-069's unknown time.
    sscanf(rstrTime.CStr(), "%2u/%2u/%4u %2u:%2u:%2u", &uDay, &uMonth, &uYear, &uHour, &uMinute, &uSecond);
    CString strTime;
    strTime.Format(0, "%04u-%02u-%02uT%02u:%02u:%02uZ", uYear, uMonth, uDay, uHour, uMinute, uSecond);
    return strTime;
}

std::optional<uint32_t> ReadKeepAlivePeriod(std::string_view text)
{
    const size_t uDash = text.find('-');
    const std::optional<uint32_t> uMinimum = ReadNumber(text.substr(0, uDash));
    const bool bValid =
        uDash != text.npos && uMinimum <= uMAX_KEEP_ALIVE_S && uMinimum == ReadNumber(text.substr(uDash + 1));
    return bValid ? uMinimum : std::nullopt;
}

} // namespace JxTech::CwmpText
