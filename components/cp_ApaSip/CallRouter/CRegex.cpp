#include "CallRouter/CRegex.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

CRegex::CRegex(const char* pszPattern)
{
    auto pCompiled = std::make_unique<regex_t>();
    if (regcomp(pCompiled.get(), pszPattern, REG_EXTENDED | REG_ICASE) == 0)
    {
        pCompiled->regs_allocated = REGS_FIXED; // Match brings the room for the groups.
        m_pCompiled.reset(pCompiled.release());
    }
}

void CRegex::SFree::operator()(regex_t* pCompiled) const
{
    regfree(pCompiled);
    delete pCompiled;
}

bool CRegex::Match(const CString& rstrText, std::span<std::string_view> parts) const
{
    if (!IsValid() || !JX_ASSERT(parts.size() <= uMAX_PARTS))
    {
        return false;
    }

    // Not regexec: with "911|.*112" it would try every place of a stranger's long text, each to its end.
    regoff_t anStart[uMAX_PARTS];
    regoff_t anEnd[uMAX_PARTS];
    re_registers places{static_cast<unsigned>(parts.size()), anStart, anEnd};
    if (re_match(m_pCompiled.get(), rstrText.CStr(), static_cast<regoff_t>(rstrText.GetSize()), 0,
                 parts.empty() ? nullptr : &places) < 0)
    {
        return false;
    }
    for (size_t u = 0; u < parts.size(); ++u)
    {
        parts[u] = anStart[u] < 0 ? std::string_view() : rstrText.View().substr(anStart[u], anEnd[u] - anStart[u]);
    }
    return true;
}

} // namespace JxTech
