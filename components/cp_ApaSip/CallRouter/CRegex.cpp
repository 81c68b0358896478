#include "CallRouter/CRegex.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace JxTech
{

namespace
{

// The compiler writes each repetition out: "((1{99}){99}){99}" would take all the memory there is.
constexpr double fMAX_WRITTEN_SIZE = 1000;

// Behind the opening brace.
double ReadTimes(const char*& rpsz)
{
    char* pszEnd = nullptr;
    unsigned long uTimes = strtoul(rpsz, &pszEnd, 10);
    if (*pszEnd == ',')
    {
        uTimes = std::max(uTimes, strtoul(pszEnd + 1, &pszEnd, 10));
    }
    rpsz = pszEnd + (*pszEnd == '}' ? 1 : 0);
    return static_cast<double>(uTimes) + 1; // "1{2,}" is written as "111*".
}

// Up to the end of the group or of the pattern.
double GetWrittenSize(const char*& rpsz)
{
    double fSize = 0;
    double fPart = 0; // The part that a repetition would repeat.
    while (*rpsz != '\0' && *rpsz != ')')
    {
        const char c = *rpsz++;
        if (c == '+' || c == '{')
        {
            const double fRepeated = fPart * (c == '+' ? 2 : ReadTimes(rpsz));
            fSize += fRepeated - fPart;
            fPart = fRepeated;
        }
        else if (c == '(')
        {
            fPart = 1 + GetWrittenSize(rpsz);
            fSize += fPart;
            rpsz += *rpsz == ')' ? 1 : 0;
        }
        else if (c != '*' && c != '?')
        {
            if (c == '[')
            {
                rpsz += *rpsz == '^' ? 1 : 0;
                const char* pszEnd = *rpsz == '\0' ? nullptr : strchr(rpsz + 1, ']'); // The first may be a member.
                rpsz = pszEnd == nullptr ? rpsz : pszEnd + 1;
            }
            else if (c == '\\' && *rpsz != '\0')
            {
                ++rpsz;
            }
            fPart = 1;
            ++fSize;
        }
    }
    return fSize;
}

bool IsTooLarge(const char* psz)
{
    double fSize = GetWrittenSize(psz);
    while (*psz != '\0') // A parenthesis that closes nothing.
    {
        fSize += GetWrittenSize(++psz);
    }
    return fSize > fMAX_WRITTEN_SIZE;
}

} // namespace

CRegex::CRegex(const char* pszPattern)
{
    if (IsTooLarge(pszPattern))
    {
        return;
    }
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

    // A stranger's text may be long, and the work grows faster than that. What is cut has no end for "$" to match.
    const size_t uSize = std::min<size_t>(rstrText.GetSize(), uMAX_TEXT);
    regex_t compiled = *m_pCompiled; // Refers to the compiled pattern, as a view does.
    compiled.not_eol = uSize < rstrText.GetSize();

    // Not regexec: with "911|.*112" it would try every place of the text, each to its end.
    regoff_t anStart[uMAX_PARTS];
    regoff_t anEnd[uMAX_PARTS];
    re_registers places{static_cast<unsigned>(parts.size()), anStart, anEnd};
    if (re_match(&compiled, rstrText.CStr(), static_cast<regoff_t>(uSize), 0, parts.empty() ? nullptr : &places) < 0)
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
