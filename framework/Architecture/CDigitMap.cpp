#include "Architecture/CDigitMap.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

namespace
{

constexpr uint32_t uANY_DIGIT = 0x3FF;

constexpr bool IsDigit(char c)
{
    return c >= '0' && c <= '9';
}
constexpr bool IsBlank(char c)
{
    return c == ' ' || c == '\t' || c == '\r';
}

// Each character that can be dialled is one bit of a set; 0 for every other one.
constexpr uint32_t SetOf(char c)
{
    const char cLower = c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    return IsDigit(c)                       ? 1u << (c - '0')
           : cLower >= 'a' && cLower <= 'd' ? 1u << (cLower - 'a' + 10)
           : c == '#'                       ? 1u << 14
           : c == '*'                       ? 1u << 15
           : cLower == 't'                  ? 1u << 16
                                            : 0;
}

constexpr uint32_t SetOfElement(char c)
{
    return c == 'x' || c == 'X' ? uANY_DIGIT : SetOf(c);
}

const char* SkipBlanks(const char* psz)
{
    while (IsBlank(*psz))
    {
        ++psz;
    }
    return psz;
}

// Answers the end of a run of elements with their dots. A dot follows an element; one that does not ends the run.
const char* ParseRun(const char* psz, bool bElementBefore)
{
    for (; SetOfElement(*psz) != 0 || (*psz == '.' && bElementBefore); ++psz)
    {
        bElementBefore = *psz != '.';
    }
    return psz;
}

// From behind a "[" to behind its "]"; null when what stands there is no group.
const char* ParseGroup(const char* psz)
{
    if (*psz == ']')
    {
        return nullptr;
    }
    for (; *psz != ']'; ++psz)
    {
        if (SetOf(*psz) == 0)
        {
            return nullptr;
        }
        if (IsDigit(psz[0]) && psz[1] == '-')
        {
            psz += 2;
            if (!IsDigit(*psz))
            {
                return nullptr;
            }
        }
    }
    return psz + 1;
}

// Reads one alternative and the blanks behind it, or answers null.
const char* ParsePattern(const char* psz, CString& rstrPattern)
{
    if (*psz != '[' && SetOfElement(*psz) == 0)
    {
        return nullptr;
    }

    bool bGroupBefore = false;
    for (;;)
    {
        const char* pszEnd = ParseRun(psz, bGroupBefore);
        rstrPattern += std::string_view(psz, pszEnd);
        psz = SkipBlanks(pszEnd);
        if (*psz != '[')
        {
            return psz;
        }

        pszEnd = ParseGroup(psz + 1);
        if (pszEnd == nullptr)
        {
            return nullptr;
        }
        rstrPattern += std::string_view(psz, pszEnd);
        psz = pszEnd;
        bGroupBefore = true;
    }
}

// Reads the set of one element of a compiled pattern, a character or a group, and moves behind it.
uint32_t TakeElement(const char*& rpsz)
{
    if (*rpsz != '[')
    {
        return SetOfElement(*rpsz++);
    }

    uint32_t uSet = 0;
    for (++rpsz; *rpsz != ']'; ++rpsz)
    {
        if (rpsz[1] == '-')
        {
            // A range that does not rise is its last digit alone.
            for (char c = rpsz[0]; c < rpsz[2]; ++c)
            {
                uSet |= SetOf(c);
            }
            rpsz += 2;
        }
        uSet |= SetOf(*rpsz);
    }
    ++rpsz;
    return uSet;
}

EDigitMapResult Match(const char* pszPattern, const char* pszDigits)
{
    while (*pszPattern != '\0')
    {
        if (*pszDigits == '\0')
        {
            return eDIGIT_MAP_UNDER_QUALIFIED;
        }

        const uint32_t uSet = TakeElement(pszPattern);
        if (*pszPattern == '.')
        {
            ++pszPattern;
            while ((uSet & SetOf(*pszDigits)) != 0)
            {
                ++pszDigits;
            }
        }
        else if ((uSet & SetOf(*pszDigits++)) == 0)
        {
            return eDIGIT_MAP_OVER_QUALIFIED;
        }
    }
    return *pszDigits == '\0' ? eDIGIT_MAP_QUALIFIED : eDIGIT_MAP_OVER_QUALIFIED;
}

} // namespace

bool CDigitMap::Set(const char* pszDigitMap)
{
    m_vecstrPatterns.EraseAll();
    if (!JX_ASSERT(pszDigitMap != nullptr))
    {
        return false;
    }

    const char* psz = SkipBlanks(pszDigitMap);
    const bool bInParentheses = *psz == '(';
    do
    {
        if (bInParentheses)
        {
            ++psz; // The "(" or a "|".
        }
        CString strPattern;
        psz = ParsePattern(psz, strPattern);
        if (!strPattern.IsEmpty())
        {
            m_vecstrPatterns.Append(std::move(strPattern));
        }
        if (psz == nullptr)
        {
            return false;
        }
    }
    while (bInParentheses && *psz == '|');

    if (bInParentheses && *psz++ != ')')
    {
        return false;
    }
    if (static_cast<size_t>(psz - pszDigitMap) > uMAX_SIZE)
    {
        return false;
    }

    // A line end may follow.
    psz += *psz == '\r';
    psz += *psz == '\n';
    return *psz == '\0';
}

EDigitMapResult CDigitMap::Apply(const char* pszDigits, unsigned& ruIndex) const
{
    ruIndex = uNO_PATTERN;
    EDigitMapResult eResult = eDIGIT_MAP_OVER_QUALIFIED;
    if (!JX_ASSERT(pszDigits != nullptr))
    {
        return eResult;
    }
    for (const CString& rstrPattern : m_vecstrPatterns)
    {
        const EDigitMapResult ePattern = Match(rstrPattern.CStr(), pszDigits);
        if (ePattern == eDIGIT_MAP_QUALIFIED)
        {
            ruIndex = static_cast<unsigned>(&rstrPattern - m_vecstrPatterns.begin());
            return ePattern;
        }
        if (ePattern == eDIGIT_MAP_UNDER_QUALIFIED)
        {
            eResult = ePattern;
        }
    }
    return eResult;
}

} // namespace JxTech
