#include "Services/UnitMacros.h"

#include "DcmCore/IDcmCtrl.h"

#include <algorithm>

namespace JxTech
{

std::vector<SUnitMacro> GetBoardMacros()
{
    const auto spDcm = QueryCtrl<IDcmCtrl>("Dcm");
    if (spDcm == nullptr)
    {
        return {};
    }
    CString strMac;
    CVornHwComponent::SInstance stMainboard;
    spDcm->GetMacAddress(strMac);
    spDcm->GetMainboardInstance(stMainboard);
    return {{"%mac%", strMac}, {"%product%", stMainboard.m_strProductName}};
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
