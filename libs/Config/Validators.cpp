/*
 * Checks and splits texts for addresses, host names, ports, interface names, lists and macros,
 * working on views into the caller's string and copying what it gives back. Numbers pass through
 * ReadNumber and addresses through ParseAddress. The host functions build on each other:
 * ValidateServer calls ValidateIpHostNamePort, which splits the text with ExtractIpHostNamePort
 * and hands the host to ValidateIpHostName. Nothing is kept between calls, and the checks answer
 * bad input with false.
 */
#include "Config/Validators.h"

#include <algorithm>
#include <charconv>

namespace JxTech
{

namespace
{

constexpr std::string_view szHOST_MARKS = "._~!$&'()*+,;=-";
constexpr std::string_view szURL_MARKS = "/:@#?[]";
constexpr size_t uMAX_HOST_LENGTH = 255;
constexpr size_t uMAX_LABEL_LENGTH = 62;

// Of ASCII, whatever the locale.
bool IsDigit(char c)
{
    return c >= '0' && c <= '9';
}
bool IsLetter(char c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
bool IsAlphanumeric(char c)
{
    return IsLetter(c) || IsDigit(c);
}
bool IsWordCharacter(char c)
{
    return IsAlphanumeric(c) || c == '_';
}
bool IsHexDigit(char c)
{
    return IsDigit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
}

// Digits and nothing else, up to a highest value.
bool ReadNumber(std::string_view text, unsigned uHighest, unsigned& ruNumber)
{
    // from_chars takes no blank and no sign here and reports an overflow as an error; pEnd shows
    // what it has left unread. "80x" fails, but ruNumber already holds 80 then, so it means
    // nothing after false.
    const auto [pEnd, error] = std::from_chars(text.data(), text.data() + text.size(), ruNumber);
    return error == std::errc() && pEnd == text.data() + text.size() && ruNumber <= uHighest;
}

// The view may end in the middle of a longer string, so CString makes a copy that ends there.
bool ParseAddress(std::string_view text, CSocketAddr& rAddress)
{
    return !text.empty() &&
           JxSucceeded(rAddress.SetAddress(CString(text).CStr(), 0, CSocketAddr::eBASE_BY_PREFIX, true));
}

uint8_t GetClassPrefix(const CSocketAddr& rAddress)
{
    if (rAddress.GetAddressFamily() == CSocketAddr::eINET6)
    {
        return 64;
    }
    const uint8_t uFirst = rAddress.GetBytes()[0];
    // 10.x gives 8, 172.x gives 16, 192.x gives 24, and 224.x and above give 4.
    return uFirst < 128 ? 8 : uFirst < 192 ? 16 : uFirst < 224 ? 24 : 4;
}

// "label": a letter, then letters, digits and hyphens, with no hyphen at the end.
bool IsLabel(std::string_view text)
{
    return !text.empty() && IsLetter(text.front()) && IsAlphanumeric(text.back()) &&
           std::ranges::all_of(text, [](char c) { return IsAlphanumeric(c) || c == '-'; });
}

// Checks one label per round and cuts it off with its dot. "a.b" passes; "a..b" and "a.b." fail,
// because an empty label is left between or behind the dots.
bool IsDomainName(std::string_view text)
{
    for (;;)
    {
        const size_t uDot = std::min(text.find('.'), text.size());
        if (!IsLabel(text.substr(0, uDot)))
        {
            return false;
        }
        if (uDot == text.size())
        {
            return true;
        }
        text.remove_prefix(uDot + 1);
    }
}

bool HasOnlyUrlCharacters(std::string_view text, bool bExtended)
{
    for (size_t u = 0; u < text.size(); ++u)
    {
        if (text[u] == '%')
        {
            // Two hexadecimal digits must follow. In "%4" u + 2 is 2, the size of the text, and it
            // fails; "%41" passes and the loop goes on behind it.
            if (u + 2 >= text.size() || !IsHexDigit(text[u + 1]) || !IsHexDigit(text[u + 2]))
            {
                return false;
            }
            u += 2;
        }
        else if (!IsAlphanumeric(text[u]) && szHOST_MARKS.find(text[u]) == text.npos &&
                 (!bExtended || szURL_MARKS.find(text[u]) == text.npos))
        {
            return false;
        }
    }
    return true;
}

} // namespace

// Addresses

bool ValidateIpAddr(const CString& rstrText, int nFamily)
{
    CSocketAddr address;
    // Every family but nFAMILY_INET6 counts as IPv4, nFAMILY_ANY too, so a caller who allows both
    // must pass the family it has found.
    const auto eFamily = nFamily == nFAMILY_INET6 ? CSocketAddr::eINET6 : CSocketAddr::eINET;
    return ParseAddress(rstrText, address) && address.GetAddressFamily() == eFamily && address.IsValidAddress();
}

bool ExtractIpAddrMask(const CString& rstrText, CSocketAddr& rAddress, uint8_t& ruPrefix)
{
    const std::string_view text = Trim(rstrText);
    const size_t uSlash = text.find('/');
    unsigned uPrefix = 0;
    if (!ParseAddress(text.substr(0, uSlash), rAddress) ||
        (uSlash != text.npos && !ReadNumber(text.substr(uSlash + 1), 128, uPrefix)))
    {
        return false;
    }
    ruPrefix = uPrefix != 0 ? static_cast<uint8_t>(uPrefix) : GetClassPrefix(rAddress);
    return true;
}

bool ValidateIpAddrMask(const CString& rstrText, bool bNetworkAllowed, bool bBroadcastAllowed, int nFamily)
{
    const std::string_view text = Trim(rstrText);
    const size_t uSlash = text.find('/');
    const CString strAddress(text.substr(0, uSlash));
    CSocketAddr address;
    uint8_t uPrefix = 0;
    if (!ExtractIpAddrMask(rstrText, address, uPrefix))
    {
        return false;
    }
    const bool bInet6 = address.GetAddressFamily() == CSocketAddr::eINET6;
    unsigned uWritten = 0;
    if (uSlash != text.npos && (!ReadNumber(text.substr(uSlash + 1), bInet6 ? 128 : 32, uWritten) || uWritten == 0))
    {
        return false;
    }
    if (!ValidateIpAddr(strAddress, nFamily != nFAMILY_ANY ? nFamily : bInet6 ? nFAMILY_INET6 : nFAMILY_INET))
    {
        return false;
    }
    // What follows needs an address of 32 bits. With nFAMILY_ANY the two flags play no part.
    if (bInet6 || nFamily == nFAMILY_ANY)
    {
        return true;
    }

    uint32_t uAddress = 0;
    for (const uint8_t uByte : address.GetBytes())
    {
        uAddress = uAddress << 8 | uByte;
    }
    const uint32_t uHostMask = uPrefix == 32 ? 0 : UINT32_MAX >> uPrefix;
    const uint32_t uNetwork = uAddress & ~uHostMask;
    const uint32_t uHost = uAddress & uHostMask;
    // A network of all zeros or all ones is refused whatever the flags say. With /32 there is no
    // host part to check.
    return uNetwork != 0 && uNetwork != ~uHostMask &&
           (uHostMask == 0 || ((uHost != 0 || bNetworkAllowed) && (uHost != uHostMask || bBroadcastAllowed)));
}

// Hosts and ports

bool ExtractIpHostNamePort(const CString& rstrText, CString& rstrHost, CString& rstrPort, bool bBrackets)
{
    const std::string_view text = rstrText;
    CSocketAddr address;
    size_t uHostEnd = text.find(':');
    if (text.starts_with('[') && text.find(']') != text.npos)
    {
        // In "[2001:db8::1]:5060" the bracket closes at 12, so the host ends at 13, where the
        // colon must be, and the port begins at 14.
        uHostEnd = text.find(']') + 1;
        if (uHostEnd < text.size() && text[uHostEnd] != ':')
        {
            return false;
        }
    }
    else if (uHostEnd == text.npos || (uHostEnd != text.rfind(':') && ParseAddress(text, address)))
    {
        // An IPv6 address without brackets has no port. "cafe:5060" would pass for one too.
        uHostEnd = text.size();
    }
    // "a:b:c" is no address and splits at its first colon into "a" and "b:c", which ReadNumber
    // refuses later.
    std::string_view host = text.substr(0, uHostEnd);
    if (bBrackets && host.starts_with('[') && host.ends_with(']'))
    {
        // Both brackets are there, so the size is at least 2 and the subtraction cannot wrap.
        host = host.substr(1, host.size() - 2);
    }
    // The port is copied before rstrHost is written, as both parts are views into the text.
    // Without a port the start is held to the size, which gives an empty string.
    CString strPort(text.substr(std::min(uHostEnd + 1, text.size())));
    rstrHost = CString(host); // The text may be this very string.
    rstrPort = std::move(strPort);
    return true;
}

bool ExtractIpHostNamePort(const CString& rstrText, CFqdn& rFqdn, bool bBrackets)
{
    // Blanks around the port are allowed, and an empty port gives 0. The host is not checked, and
    // rFqdn stays as it was on false.
    CString strHost;
    CString strPort;
    unsigned uPort = 0;
    if (!ExtractIpHostNamePort(rstrText, strHost, strPort, bBrackets) ||
        (!Trim(strPort).empty() && !ReadNumber(Trim(strPort), UINT16_MAX, uPort)))
    {
        return false;
    }
    rFqdn = CFqdn(strHost, static_cast<uint16_t>(uPort));
    return true;
}

bool ValidateIpHostNamePort(const CString& rstrText, bool bBrackets, bool bWholeText)
{
    const std::string_view text = rstrText;
    CString strHost;
    CString strPort;
    unsigned uPort = 0;
    // Cutting at the slash first keeps a colon behind it from being taken for the port's:
    // "host/a:b" leaves "host".
    if (!ExtractIpHostNamePort(CString(text.substr(0, text.find('/'))), strHost, strPort, bBrackets))
    {
        return false;
    }
    return (strPort.IsEmpty() || ReadNumber(Trim(strPort), UINT16_MAX, uPort)) &&
           ValidateIpHostName(bWholeText ? rstrText : strHost, false, bWholeText);
}

bool ValidateServer(const CString& rstrText)
{
    // The slash must be refused here, since ValidateIpHostNamePort would cut the text there.
    return rstrText.View().find('/') == std::string_view::npos && ValidateIpHostNamePort(rstrText, true, false);
}

bool ValidateIpHostName(const CString& rstrText, bool bFqdn, bool bExtended)
{
    const std::string_view whole = rstrText;
    // If there are only slashes, find_last_not_of gives npos, and npos + 1 wraps to 0: the view is
    // empty and refused.
    const std::string_view text = whole.substr(0, whole.find_last_not_of('/') + 1);
    if (text.empty() || text.size() > uMAX_HOST_LENGTH || text.front() == ' ')
    {
        return false;
    }
    CSocketAddr address;
    // Without bExtended an IPv6 address passes only through ParseAddress, because ':' is not in
    // szHOST_MARKS.
    return ParseAddress(text, address) || (HasOnlyUrlCharacters(text, bExtended) && (!bFqdn || IsDomainName(text)));
}

bool ValidateFqdnHostName(const CString& rstrText)
{
    return rstrText.GetSize() <= uMAX_LABEL_LENGTH && IsLabel(rstrText);
}

// Names

bool ValidateNetworkInterfaceName(const CString& rstrName)
{
    return !rstrName.IsEmpty() && IsLetter(rstrName[0]) && std::ranges::all_of(rstrName.View(), IsWordCharacter);
}

// The number comes from the text before its characters are replaced, so that names which look
// alike afterwards still differ: "a-b" becomes "a_b59653" and "a_b" becomes "a_b61303". Valid
// names get a number too, and an empty one becomes "A4501".
CString MakeInterfaceNameValid(const CString& rstrName)
{
    CString strValid(rstrName.IsEmpty() || !IsLetter(rstrName[0]) ? "A" : "");
    uint32_t uHash = 4501;
    for (const char c : rstrName.View())
    {
        strValid += IsWordCharacter(c) ? c : '_';
        // Through signed char, bytes from 0x80 up give the same sum whether the platform's char is
        // signed or not.
        uHash = uHash * 33 + static_cast<uint32_t>(static_cast<signed char>(c));
    }
    strValid.Format(strValid.GetSize(), "%u", uHash % 100000);
    return strValid;
}

// Lists and macros

void ExtractVectorFromString(const CString& rstrText, char cSeparator, CVector<CString>& rvecParts)
{
    rvecParts.EraseAll();
    std::string_view text = Trim(rstrText);
    for (bool bMore = !text.empty(); bMore;)
    {
        // Another round follows each separator, even at the end: "a," gives "a" and an empty part.
        // An empty text gives no parts.
        const size_t uEnd = text.find(cSeparator);
        const std::string_view part = Trim(text.substr(0, uEnd));
        if (cSeparator != ' ' || !part.empty()) // A run of blanks is one separator.
        {
            rvecParts.Append(CString(part));
        }
        bMore = uEnd != text.npos;
        text.remove_prefix(bMore ? uEnd + 1 : text.size());
    }
}

bool ExtractKeyValueFromString(const CString& rstrText, const CString& rstrKey, CString& rstrValue)
{
    // This comes first, so rstrValue must be a different string from rstrText and rstrKey.
    rstrValue.EraseAll();
    std::string_view text = rstrText;
    while (!text.empty())
    {
        const size_t uEnd = std::min(text.find(';'), text.size());
        const std::string_view entry = Trim(text.substr(0, uEnd));
        const size_t uKeyEnd = std::min(entry.find(' '), entry.size());
        // The whole word must match and the first entry wins. In "timeout 30; mode fast" the key
        // "mode" gives "fast". An entry with the key alone gives true and an empty value.
        if (!entry.empty() && entry.substr(0, uKeyEnd) == rstrKey)
        {
            rstrValue = CString(Trim(entry.substr(uKeyEnd)));
            return true;
        }
        text.remove_prefix(std::min(uEnd + 1, text.size()));
    }
    return false;
}

bool ReplaceStandardMacro(const CString& rstrMacro, const CString& rstrValue, CString& rstrText)
{
    const unsigned uLength = rstrMacro.GetSize();
    if (uLength < 2 || rstrMacro[0] != '%' || rstrMacro[uLength - 1] != '%')
    {
        return false;
    }
    const std::string_view text = rstrText;
    CString strResult;
    size_t uFrom = 0;
    // The search goes on behind the macro in the old text, so an inserted value is not searched in
    // this call even if it holds the macro itself.
    for (size_t uAt; (uAt = text.find(rstrMacro.View(), uFrom)) != text.npos; uFrom = uAt + uLength)
    {
        strResult.Append(text.substr(uFrom, uAt - uFrom));
        strResult += rstrValue;
    }
    strResult.Append(text.substr(uFrom));
    rstrText = strResult;
    return true;
}

void ReplaceUserAgentMacros(const CString& rstrMac, const CString& rstrProduct, const CString& rstrVersion,
                            const CString& rstrProfile, CString& rstrText)
{
    ReplaceStandardMacro("%mac%", rstrMac, rstrText);
    ReplaceStandardMacro("%product%", rstrProduct, rstrText);
    ReplaceStandardMacro("%version%", rstrVersion, rstrText);
    ReplaceStandardMacro("%profile%", rstrProfile, rstrText);
    // This comes last, so that a percent sign made here cannot become the beginning of one of the
    // macros above.
    ReplaceStandardMacro("%%", "%", rstrText);
    std::string strLine(rstrText.View());
    // It runs after the values are in, so their control characters go too. With unsigned char,
    // bytes from 0x80 up do not compare below the blank.
    std::ranges::replace_if(
        strLine, [](unsigned char c) { return c < ' ' || c == 0x7F; }, ' ');
    rstrText = CString(strLine);
}

} // namespace JxTech
