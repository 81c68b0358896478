#include "IsdnBase/IsdnTrace.h"

#include <algorithm>

namespace JxTech
{

const char* FindIsdnText(std::span<const SIsdnText> texts, int nValue, const char* pszOtherwise)
{
    const auto it = std::ranges::find(texts, nValue, &SIsdnText::m_nValue);
    return it == texts.end() ? pszOtherwise : it->m_pszText;
}

std::string DumpOctets(std::span<const uint8_t> octets)
{
    constexpr char szDIGITS[] = "0123456789abcdef";
    std::string strDump;
    for (const uint8_t uOctet : octets)
    {
        strDump += {szDIGITS[uOctet >> 4], szDIGITS[uOctet & 0x0F], ' '};
    }
    return strDump;
}

} // namespace JxTech
