#include "Services/UnitMacros.h"

#include "DcmCore/UnitIdentity.h"

#include <algorithm>

namespace JxTech
{

std::vector<SUnitMacro> GetBoardMacros()
{
    const SUnitIdentity stUnit = GetUnitIdentity();
    return {{"%mac%", stUnit.m_strMac}, {"%product%", stUnit.m_strProduct}};
}

CString ExpandUnitMacros(std::string_view text, const std::vector<SUnitMacro>& rvecMacros)
{
    CString strResult;
    while (!text.empty())
    {
        const auto it = std::ranges::find_if(rvecMacros, [&](const SUnitMacro& rst) {
            return IsEqualNoCase(text.substr(0, rst.m_name.size()), rst.m_name);
        });
        const bool bMacro = it != rvecMacros.end();
        strResult += bMacro ? it->m_strValue.View() : text.substr(0, 1);
        text.remove_prefix(bMacro ? it->m_name.size() : 1);
    }
    return strResult;
}

} // namespace JxTech
