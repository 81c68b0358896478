#include "Network/CSocketAddr.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <net/if.h>
#include <string_view>

namespace JxTech
{

namespace
{

constexpr unsigned uINET_SIZE = 4;
constexpr unsigned uINET6_SIZE = 16;
constexpr unsigned uGROUPS = 8;
constexpr ptrdiff_t nMAX_COLONS = 7;

constexpr uint8_t uLINK_LOCAL = 0x80; // The two bits that follow 0xFE.
constexpr uint8_t uSITE_LOCAL = 0xC0;

bool IsOfScope(std::span<const uint8_t> inet6, uint8_t uScope)
{
    return inet6[0] == 0xFE && (inet6[1] & 0xC0) == uScope;
}

// Reads a number and moves on behind it.
template <typename T>
bool ReadNumber(std::string_view& rText, int nBase, T& ruValue)
{
    const auto [pEnd, error] = std::from_chars(rText.data(), rText.data() + rText.size(), ruValue, nBase);
    rText.remove_prefix(static_cast<size_t>(pEnd - rText.data()));
    return error == std::errc();
}

bool ReadCharacter(std::string_view& rText, char c)
{
    if (!rText.starts_with(c))
    {
        return false;
    }
    rText.remove_prefix(1);
    return true;
}

// One of the up to four numbers of an IPv4 text.
bool ReadInetPart(std::string_view& rText, EJxBase eBase, uint32_t& ruValue)
{
    int nBase = eBase == CSocketAddr::eBASE_BY_PREFIX ? 10 : static_cast<int>(eBase);
    if ((eBase == CSocketAddr::eBASE_BY_PREFIX || eBase == EJxBase::eHEXADECIMAL) &&
        (rText.starts_with("0x") || rText.starts_with("0X")))
    {
        rText.remove_prefix(2);
        nBase = 16;
    }
    else if ((eBase == CSocketAddr::eBASE_BY_PREFIX || eBase == EJxBase::eOCTAL) && rText.size() >= 2 &&
             rText[0] == '0' && rText[1] != '.')
    {
        rText.remove_prefix(1);
        nBase = 8;
    }
    return ReadNumber(rText, nBase, ruValue);
}

// The last number fills all the bytes that the others leave.
bool ParseInet(std::string_view text, EJxBase eBase, bool bFullIpv4, uint8_t (&rauAddress)[uINET_SIZE])
{
    uint32_t auParts[uINET_SIZE];
    unsigned uParts = 0;
    do
    {
        if (!ReadInetPart(text, eBase, auParts[uParts++]))
        {
            return false;
        }
    }
    while (ReadCharacter(text, '.') && uParts < uINET_SIZE);

    if (!text.empty() || (bFullIpv4 && uParts != uINET_SIZE))
    {
        return false;
    }

    const uint64_t uLast = auParts[uParts - 1];
    if (uLast >> (8 * (uINET_SIZE + 1 - uParts)) != 0)
    {
        return false;
    }
    uint32_t uAddress = static_cast<uint32_t>(uLast);
    for (unsigned u = 0; u + 1 < uParts; ++u)
    {
        if (auParts[u] > 0xFF)
        {
            return false;
        }
        uAddress |= auParts[u] << (24 - 8 * u);
    }
    uAddress = htonl(uAddress);
    std::memcpy(rauAddress, &uAddress, uINET_SIZE);
    return true;
}

// Missing groups are zero: where "::" stands, else at the end.
bool ParseInet6Groups(std::string_view text, uint16_t (&rauGroups)[uGROUPS])
{
    if (std::count(text.begin(), text.end(), ':') > nMAX_COLONS)
    {
        return false;
    }

    uint16_t auRead[uGROUPS] = {};
    unsigned uRead = 0;
    unsigned uGap = uGROUPS; // Groups that stand before "::".
    if (text.starts_with("::"))
    {
        text.remove_prefix(2);
        uGap = 0;
    }
    while (!text.empty())
    {
        if (uRead == uGROUPS)
        {
            return false;
        }
        const size_t uEnd = text.find_first_of(":.");
        if (uEnd != std::string_view::npos && text[uEnd] == '.')
        {
            uint8_t auInet[uINET_SIZE];
            if (uRead > uGROUPS - 2 || !ParseInet(text, EJxBase::eDECIMAL, true, auInet) || text.back() == '.')
            {
                return false;
            }
            uGap = std::min(uGap, uRead);
            auRead[uRead++] = static_cast<uint16_t>(auInet[0] << 8 | auInet[1]);
            auRead[uRead++] = static_cast<uint16_t>(auInet[2] << 8 | auInet[3]);
            break;
        }
        if (!ReadNumber(text, 16, auRead[uRead++]))
        {
            return false;
        }
        if (text.empty())
        {
            break;
        }
        if (!ReadCharacter(text, ':') || text.empty())
        {
            return false;
        }
        if (ReadCharacter(text, ':'))
        {
            if (uGap != uGROUPS)
            {
                return false;
            }
            uGap = uRead;
        }
    }

    const unsigned uBefore = std::min(uGap, uRead);
    std::copy(auRead, auRead + uBefore, rauGroups);
    std::copy_backward(auRead + uBefore, auRead + uRead, rauGroups + uGROUPS);
    return true;
}

uint32_t ParseZone(std::string_view zone, bool bLinkLocal)
{
    if (bLinkLocal)
    {
        return if_nametoindex(CString(zone).CStr());
    }
    uint32_t uScopeId = 0;
    return ReadNumber(zone, 10, uScopeId) && zone.empty() ? uScopeId : 0;
}

char* WriteInet6(std::span<const uint8_t> address, char* pszText, char* pszEnd)
{
    uint16_t auGroups[uGROUPS];
    for (unsigned u = 0; u < uGROUPS; ++u)
    {
        auGroups[u] = static_cast<uint16_t>(address[2 * u] << 8 | address[2 * u + 1]);
    }

    // The first longest run of two or more zeros becomes "::".
    unsigned uRun = uGROUPS;
    unsigned uRunLength = 1;
    for (unsigned u = 0; u < uGROUPS; ++u)
    {
        unsigned uEnd = u;
        while (uEnd < uGROUPS && auGroups[uEnd] == 0)
        {
            ++uEnd;
        }
        if (uEnd - u > uRunLength)
        {
            uRun = u;
            uRunLength = uEnd - u;
        }
    }

    for (unsigned u = 0; u < uGROUPS; ++u)
    {
        if (u == uRun)
        {
            *pszText++ = ':';
            u += uRunLength - 1;
            if (u == uGROUPS - 1)
            {
                *pszText++ = ':';
            }
            continue;
        }
        if (u != 0)
        {
            *pszText++ = ':';
        }
        pszText = std::to_chars(pszText, pszEnd, auGroups[u], 16).ptr;
    }
    return pszText;
}

} // namespace

CSocketAddr::CSocketAddr(EStandardAddress eAddress, uint16_t uPort) : m_inet6{}
{
    m_inet.sin_family = AF_INET;
    SetPort(uPort);
    if (eAddress != eINET_ANY)
    {
        SetAddress(eAddress);
    }
}

CSocketAddr::CSocketAddr(const char* pszAddress, uint16_t uPort, EJxBase eBase, bool bFullIpv4)
    : CSocketAddr(eINET_ANY, uPort)
{
    JX_ASSERT(pszAddress != nullptr);
    SetAddress(pszAddress, 0, eBase, bFullIpv4);
}

CSocketAddr::CSocketAddr(const uint8_t* puAddress, unsigned uSize, EAddressFamily eFamily, uint16_t uPort)
    : CSocketAddr(eINET_ANY, uPort)
{
    JX_ASSERT(JxSucceeded(SetAddress(puAddress, uSize, eFamily)));
}

const CSocketAddr& CSocketAddr::InetAnyAddress()
{
    static const CSocketAddr s_address(eINET_ANY);
    return s_address;
}

const CSocketAddr& CSocketAddr::InetBroadcastAddress()
{
    static const CSocketAddr s_address(eINET_BROADCAST);
    return s_address;
}

const CSocketAddr& CSocketAddr::Inet6AnyAddress()
{
    static const CSocketAddr s_address(eINET6_ANY);
    return s_address;
}

const CSocketAddr& CSocketAddr::AnyAddress(EAddressFamily eFamily)
{
    return eFamily == eINET6 ? Inet6AnyAddress() : InetAnyAddress();
}

void CSocketAddr::SetBytes(const uint8_t* puAddress, EAddressFamily eFamily)
{
    const in_port_t uPort = m_inet.sin_port;
    const uint32_t uScopeId = GetScopeId();
    m_inet6 = {};
    m_inet.sin_port = uPort;
    if (eFamily == eINET6)
    {
        m_inet6.sin6_family = AF_INET6;
        m_inet6.sin6_scope_id = uScopeId;
        std::memcpy(&m_inet6.sin6_addr, puAddress, uINET6_SIZE);
        return;
    }
    m_inet.sin_family = AF_INET;
    std::memcpy(&m_inet.sin_addr, puAddress, uINET_SIZE);
}

JxResult CSocketAddr::SetAddress(const char* pszAddress, uint16_t uPort, EJxBase eBase, bool bFullIpv4)
{
    if (pszAddress == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (uPort != 0)
    {
        SetPort(uPort);
    }
    const bool bKnownBase = eBase == eBASE_BY_PREFIX || eBase == EJxBase::eBINARY || eBase == EJxBase::eOCTAL ||
                            eBase == EJxBase::eDECIMAL || eBase == EJxBase::eHEXADECIMAL;
    if (*pszAddress == '\0' || !bKnownBase)
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (std::strchr(pszAddress, ':') != nullptr)
    {
        return ParseInet6(pszAddress);
    }
    uint8_t auAddress[uINET_SIZE];
    if (!ParseInet(pszAddress, eBase, bFullIpv4, auAddress))
    {
        return resFE_FAIL;
    }
    SetBytes(auAddress, eINET);
    return resS_OK;
}

JxResult CSocketAddr::ParseInet6(const char* pszAddress)
{
    const std::string_view text(pszAddress);
    const size_t uPercent = std::min(text.find('%'), text.size());
    uint16_t auGroups[uGROUPS] = {};
    if (!ParseInet6Groups(text.substr(0, uPercent), auGroups))
    {
        return resFE_FAIL;
    }
    for (uint16_t& ruGroup : auGroups)
    {
        ruGroup = htons(ruGroup);
    }
    SetBytes(reinterpret_cast<const uint8_t*>(auGroups), eINET6);
    const std::string_view zone = text.substr(std::min(uPercent + 1, text.size()));
    m_inet6.sin6_scope_id = zone.empty() ? 0 : ParseZone(zone, IsOfScope(GetBytes(), uLINK_LOCAL));
    return resS_OK;
}

JxResult CSocketAddr::SetAddress(const uint8_t* puAddress, unsigned uSize, EAddressFamily eFamily, uint16_t uPort)
{
    if (puAddress == nullptr || eFamily > eINET6 || uSize < (eFamily == eINET6 ? uINET6_SIZE : uINET_SIZE))
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (uPort != 0)
    {
        SetPort(uPort);
    }
    SetBytes(puAddress, eFamily);
    return resS_OK;
}

JxResult CSocketAddr::SetAddress(EStandardAddress eAddress, uint16_t uPort)
{
    struct SStandardAddress
    {
        EAddressFamily m_eFamily;
        uint8_t m_auAddress[uINET6_SIZE];
    };
    static constexpr SStandardAddress astADDRESSES[] = {
        {eINET, {0, 0, 0, 0}},
        {eINET, {255, 255, 255, 255}},
        {eINET, {127, 0, 0, 1}},
        {eINET, {255, 255, 255, 255}},
        {eINET6, {}},
        {eINET6, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}},
    };
    if (uPort != 0)
    {
        SetPort(uPort);
    }
    if (eAddress >= std::size(astADDRESSES))
    {
        return resFE_FAIL;
    }
    const SStandardAddress& rstAddress = astADDRESSES[eAddress];
    SetBytes(rstAddress.m_auAddress, rstAddress.m_eFamily);
    SetScopeId(0);
    return resS_OK;
}

JxResult CSocketAddr::SetScopeId(uint32_t uScopeId)
{
    if (GetAddressFamily() != eINET6)
    {
        return resFE_INVALID_STATE;
    }
    m_inet6.sin6_scope_id = uScopeId;
    return resS_OK;
}

std::span<const uint8_t> CSocketAddr::GetBytes() const
{
    if (GetAddressFamily() == eINET6)
    {
        return {m_inet6.sin6_addr.s6_addr, uINET6_SIZE};
    }
    return {reinterpret_cast<const uint8_t*>(&m_inet.sin_addr), uINET_SIZE};
}

JxResult CSocketAddr::GetAddress(unsigned uCapacity, uint8_t* puAddress, unsigned* puSize) const
{
    const std::span<const uint8_t> bytes = GetBytes();
    if (puAddress == nullptr || puSize == nullptr || uCapacity < bytes.size())
    {
        return resFE_INVALID_ARGUMENT;
    }
    std::memcpy(puAddress, bytes.data(), bytes.size());
    *puSize = static_cast<unsigned>(bytes.size());
    return resS_OK;
}

CString CSocketAddr::GetAddress(bool bWithZone) const
{
    const std::span<const uint8_t> bytes = GetBytes();
    char szText[INET6_ADDRSTRLEN + 1 + IF_NAMESIZE];
    char* const pszEnd = szText + sizeof szText;
    if (GetAddressFamily() == eINET)
    {
        char* pszText = szText;
        for (const uint8_t uByte : bytes)
        {
            pszText = std::to_chars(pszText, pszEnd - 1, uByte).ptr;
            *pszText++ = '.';
        }
        return CString(szText, static_cast<unsigned>(pszText - 1 - szText));
    }

    char* pszText = WriteInet6(bytes, szText, pszEnd);
    const bool bLinkLocal = IsOfScope(bytes, uLINK_LOCAL);
    if (bWithZone && (bLinkLocal || IsOfScope(bytes, uSITE_LOCAL)))
    {
        *pszText++ = '%';
        if (bLinkLocal && if_indextoname(GetScopeId(), pszText) != nullptr)
        {
            pszText += std::strlen(pszText);
        }
        else
        {
            pszText = std::to_chars(pszText, pszEnd, GetScopeId()).ptr;
        }
    }
    return CString(szText, static_cast<unsigned>(pszText - szText));
}

JxResult CSocketAddr::GetAddress(CString& rstrAddress, bool bWithZone) const
{
    rstrAddress = GetAddress(bWithZone);
    return resS_OK;
}

bool CSocketAddr::IsEqualAddress(const CSocketAddr& rOther) const
{
    const std::span<const uint8_t> bytes = GetBytes();
    return GetAddressFamily() == rOther.GetAddressFamily() &&
           std::memcmp(bytes.data(), rOther.GetBytes().data(), bytes.size()) == 0;
}

bool CSocketAddr::IsValidAddress() const
{
    return !IsEqualAddress(AnyAddress(GetAddressFamily())) && !IsEqualAddress(InetBroadcastAddress());
}

bool CSocketAddr::IsInet6AddressGlobal() const
{
    if (GetAddressFamily() != eINET6)
    {
        return false;
    }
    const in6_addr& rAddress = m_inet6.sin6_addr;
    return !IN6_IS_ADDR_UNSPECIFIED(&rAddress) && !IN6_IS_ADDR_LOOPBACK(&rAddress) &&
           !IN6_IS_ADDR_MULTICAST(&rAddress) && !IN6_IS_ADDR_LINKLOCAL(&rAddress) &&
           !IN6_IS_ADDR_SITELOCAL(&rAddress) && !IN6_IS_ADDR_V4MAPPED(&rAddress);
}

bool CSocketAddr::IsEqualScope(const CSocketAddr& rOther) const
{
    if (GetAddressFamily() != eINET6 || rOther.GetAddressFamily() != eINET6)
    {
        return false;
    }
    const auto areBoth = [&](uint8_t uScope) {
        return IsOfScope(GetBytes(), uScope) && IsOfScope(rOther.GetBytes(), uScope);
    };
    return (IsInet6AddressGlobal() && rOther.IsInet6AddressGlobal()) || areBoth(uLINK_LOCAL) || areBoth(uSITE_LOCAL);
}

bool operator<(const CSocketAddr& rA, const CSocketAddr& rB)
{
    if (rA.GetAddressFamily() != rB.GetAddressFamily())
    {
        return rA.GetAddressFamily() < rB.GetAddressFamily();
    }
    const int nOrder = std::memcmp(rA.GetBytes().data(), rB.GetBytes().data(), rA.GetBytes().size());
    if (nOrder != 0)
    {
        return nOrder < 0;
    }
    return rA.GetPort() != rB.GetPort() ? rA.GetPort() < rB.GetPort() : rA.GetScopeId() < rB.GetScopeId();
}

} // namespace JxTech
