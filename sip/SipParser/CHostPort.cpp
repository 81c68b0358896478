#include "SipParser/CHostPort.h"

#include <charconv>

namespace JxTech
{

namespace
{

// One to uMaxDigits digits of the wanted kind at the start of the text; 0 when there are none or more.
template <typename TIsDigit>
size_t GetGroupLength(std::string_view text, size_t uMaxDigits, TIsDigit IsGroupDigit)
{
    size_t u = 0;
    while (u < text.size() && IsGroupDigit(text[u]))
    {
        ++u;
    }
    return u <= uMaxDigits ? u : 0;
}

bool IsIpv4Text(std::string_view text)
{
    unsigned uDots = 0;
    unsigned uDigits = 0;
    unsigned uValue = 0;
    for (const char c : text)
    {
        if (CStringHelper::IsDigitChar(c))
        {
            uValue = uValue * 10 + static_cast<unsigned>(c - '0');
            if (++uDigits > 3 || uValue > 255)
            {
                return false;
            }
            continue;
        }
        if (c != '.' || uDigits == 0 || ++uDots > 3)
        {
            return false;
        }
        uDigits = 0;
        uValue = 0;
    }
    return uDots == 3 && uDigits != 0;
}

bool IsHostNameText(std::string_view text)
{
    if (!text.empty() && text.back() == '.')
    {
        text.remove_suffix(1);
    }
    while (true)
    {
        const size_t uDot = text.find('.');
        const std::string_view label = text.substr(0, uDot);
        if (label.empty() || !CStringHelper::IsAlphaNumChar(label.front()) ||
            !CStringHelper::IsAlphaNumChar(label.back()))
        {
            return false;
        }
        for (const char c : label)
        {
            if (!CStringHelper::IsAlphaNumChar(c) && c != '-')
            {
                return false;
            }
        }
        if (uDot == std::string_view::npos)
        {
            return CStringHelper::IsAlphaChar(label.front());
        }
        text.remove_prefix(uDot + 1);
    }
}

bool IsIpv6ReferenceText(std::string_view text)
{
    if (text.size() < 4 || text.front() != '[' || text.back() != ']')
    {
        return false;
    }
    text = text.substr(1, text.size() - 2);

    bool bCompressed = text.starts_with("::");
    if (bCompressed)
    {
        text.remove_prefix(2);
    }
    bool bFirst = true;
    while (!text.empty())
    {
        if (const size_t uEnd = text.find_first_of(".:"); uEnd != std::string_view::npos && text[uEnd] == '.')
        {
            return (!bFirst || bCompressed) && IsIpv4Text(text);
        }
        const size_t uLength = GetGroupLength(text, 4, CStringHelper::IsHexDigitChar);
        if (uLength == 0)
        {
            return false;
        }
        text.remove_prefix(uLength);
        bFirst = false;
        if (text.empty())
        {
            return true;
        }
        if (text.starts_with("::"))
        {
            if (bCompressed)
            {
                return false;
            }
            bCompressed = true;
            text.remove_prefix(2);
            continue;
        }
        if (text.size() < 2 || text[0] != ':')
        {
            return false;
        }
        text.remove_prefix(1);
    }
    return bCompressed;
}

bool ReadIpv6Reference(const CString& rstrHost, CSocketAddr& rAddress)
{
    CString strAddress = rstrHost;
    return JxSucceeded(CHostPort::Ipv6ReferenceToIpv6Address(strAddress)) &&
           JxSucceeded(rAddress.SetAddress(strAddress.CStr(), 0)) && rAddress.GetAddressFamily() == CSocketAddr::eINET6;
}

} // namespace

void CHostPort::SetHost(const CString& rstrHost)
{
    CSocketAddr address;
    if (rstrHost.View().find(':') != std::string_view::npos && rstrHost[0] != '[' &&
        JxSucceeded(address.SetAddress(rstrHost.CStr(), 0)) && address.GetAddressFamily() == CSocketAddr::eINET6)
    {
        m_strHost = "[" + address.GetAddress(false) + ']';
        return;
    }
    m_strHost = rstrHost;
}

void CHostPort::Reset()
{
    m_strHost.EraseAll();
    m_uPort = 0;
}

JxResult CHostPort::Parse(CStringHelper::EAllowLws eAllowLws, const char*& rpc)
{
    Reset();
    const char* pc = rpc;
    const bool bReference = *pc == '[';
    if (bReference)
    {
        do
        {
            ++pc;
        }
        while (*pc == ':' || *pc == '.' || CStringHelper::IsHexDigitChar(*pc));
        pc += *pc == ']' ? 1 : 0;
    }
    else
    {
        while (CStringHelper::IsAlphaNumChar(*pc) || *pc == '-' || *pc == '.')
        {
            ++pc;
        }
    }
    const std::string_view host(rpc, static_cast<size_t>(pc - rpc));
    if (!(bReference ? IsIpv6ReferenceText(host) : IsIpv4Text(host) || IsHostNameText(host)))
    {
        return resFE_INVALID_ARGUMENT;
    }

    const auto SkipAllowedLws = [eAllowLws, &pc] {
        return eAllowLws == CStringHelper::eALLOW_LWS ? CStringHelper::SkipLWS(pc)
               : *pc == '\0'                          ? resS_OK
                                                      : resS_SIPPARSER_DATA_FOLLOWS;
    };
    JxResult res = SkipAllowedLws();
    unsigned uPort = 0;
    if (*pc == ':')
    {
        ++pc;
        SkipAllowedLws();
        const char* pcDigits = pc;
        for (; CStringHelper::IsDigitChar(*pc); ++pc)
        {
            uPort = uPort * 10 + static_cast<unsigned>(*pc - '0');
        }
        if (pc == pcDigits || pc - pcDigits > 5 || uPort > 0xFFFF)
        {
            return resFE_INVALID_ARGUMENT;
        }
        res = SkipAllowedLws();
    }
    if (JxFailed(m_strHost.Assign(host)))
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_uPort = static_cast<uint16_t>(uPort);
    rpc = pc;
    return res;
}

void CHostPort::Serialize(CBlob& rblob) const
{
    rblob.Append(m_strHost.View());
    if (m_uPort != 0)
    {
        char acPort[6] = {':'};
        const auto result = std::to_chars(acPort + 1, acPort + sizeof(acPort), m_uPort);
        rblob.Append(std::string_view(acPort, static_cast<size_t>(result.ptr - acPort)));
    }
}

bool CHostPort::IsSameHost(const CHostPort& rOther) const
{
    if (!rOther.IsIpv6Reference())
    {
        return IsEqualNoCase(m_strHost.View(), rOther.m_strHost.View());
    }
    CSocketAddr address;
    CSocketAddr otherAddress;
    return ReadIpv6Reference(m_strHost, address) && ReadIpv6Reference(rOther.m_strHost, otherAddress) &&
           address.IsEqualAddress(otherAddress);
}

bool CHostPort::operator==(const CHostPort& rOther) const
{
    return this == &rOther || (m_uPort == rOther.m_uPort && IsSameHost(rOther));
}

bool CHostPort::IsHostEquivalent(const CSocketAddr& rAddress) const
{
    CSocketAddr address;
    const bool bNumeric =
        rAddress.GetAddressFamily() == CSocketAddr::eINET6
            ? ReadIpv6Reference(m_strHost, address)
            : IsIpv4Address() && JxSucceeded(address.SetAddress(m_strHost.CStr(), 0, EJxBase::eDECIMAL));
    return bNumeric && address.IsEqualAddress(rAddress);
}

bool CHostPort::IsIpv4Address() const
{
    return IsIpv4Text(m_strHost.View());
}

bool CHostPort::IsIpv6Reference(const CString& rstrHost)
{
    return IsIpv6ReferenceText(rstrHost.View());
}

JxResult CHostPort::Ipv6ReferenceToIpv6Address(CString& rstrHost)
{
    const std::string_view host = rstrHost.View();
    if (host.size() <= 3 || host.front() != '[' || host.back() != ']')
    {
        return resFE_INVALID_ARGUMENT;
    }
    return rstrHost.Assign(host.substr(1, host.size() - 2));
}

} // namespace JxTech
