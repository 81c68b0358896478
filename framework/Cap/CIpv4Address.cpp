#include "Cap/CIpv4Address.h"

#include "Basic/JxStringFormat.h"

#include <cstdio>

namespace JxTech
{

bool CIpv4Address::Set(const char* pszAddress)
{
    // Numbers too long for their type come out as its largest value.
    unsigned long au[4];
    if (pszAddress == nullptr || std::sscanf(pszAddress, "%lu.%lu.%lu.%lu", &au[0], &au[1], &au[2], &au[3]) != 4 ||
        au[0] > 255 || au[1] > 255 || au[2] > 255 || au[3] > 255)
    {
        return false;
    }
    for (unsigned i = 0; i < 4; ++i)
    {
        m_au[i] = static_cast<uint8_t>(au[i]);
    }
    return true;
}

size_t CIpv4Address::GetString(char* pszBuffer, size_t uSize) const
{
    return JxSnprintf(pszBuffer, uSize, "%u.%u.%u.%u", m_au[0], m_au[1], m_au[2], m_au[3]);
}

} // namespace JxTech
