/*
 * Parses the text of a number transformation into a list of steps and applies them to a number.
 * Parse splits the text at the x and has ParseSide turn each half into steps; Apply runs these in
 * order on the caller's string and stops at the first that fails. Parse has to come before Apply,
 * which without steps leaves the number alone.
 */
#include "CommandDigitsInterface/CDtmfTransformation.h"

#include <algorithm>
#include <numeric>

namespace JxTech
{

namespace
{

constexpr std::string_view KEYS = "0123456789*#ABCD";
constexpr std::string_view DIGITS = KEYS.substr(0, 10);

// Takes the leading characters that are of the set.
std::string_view TakeRun(std::string_view& rText, std::string_view set)
{
    // When all characters are of the set, the search gives npos and substr takes the whole text.
    const std::string_view run = rText.substr(0, rText.find_first_not_of(set));
    rText.remove_prefix(run.size());
    return run;
}

// Takes a run between two brackets. Empty, and nothing is taken, when the text does not begin with one.
std::string_view TakeEnclosed(std::string_view& rText, char cOpen, std::string_view set, char cClose)
{
    if (!rText.starts_with(cOpen))
    {
        return {};
    }
    // Works on a copy, so the caller's text is untouched if the closing bracket is missing.
    std::string_view rest = rText.substr(1);
    const std::string_view run = TakeRun(rest, set);
    if (run.empty() || !rest.starts_with(cClose))
    {
        return {};
    }
    rText = rest.substr(1);
    return run;
}

uint8_t ReadCount(std::string_view digits)
{
    return std::accumulate(digits.begin(), digits.end(), uint8_t{0},
                           [](uint8_t uCount, char c) { return uCount * 10 + (c - '0'); });
}

} // namespace

bool CDtmfTransformation::Parse(const CString& rstrText)
{
    m_vecElements.clear();
    const std::string_view text = rstrText;
    if (text.empty())
    {
        return true;
    }
    if (text.find_first_not_of(KEYS) == text.npos)
    {
        m_vecElements.push_back({SElement::eREPLACE, true, rstrText});
        return true;
    }

    // Splits at the first x. A second one fails in ParseSide, as x is no key.
    const size_t uNumber = text.find('x');
    if (uNumber != text.npos && ParseSide(text.substr(0, uNumber), true) && ParseSide(text.substr(uNumber + 1), false))
    {
        return true;
    }
    // Steps read before the error must not remain.
    m_vecElements.clear();
    return false;
}

bool CDtmfTransformation::ParseSide(std::string_view text, bool bAtStart)
{
    while (!text.empty())
    {
        if (const std::string_view added = TakeRun(text, KEYS); !added.empty())
        {
            m_vecElements.push_back({SElement::eADD, bAtStart, CString(added)});
        }
        else if (const std::string_view removed = TakeEnclosed(text, '{', KEYS, '}'); !removed.empty())
        {
            m_vecElements.push_back({SElement::eREMOVE_KEYS, bAtStart, CString(removed)});
        }
        else if (const std::string_view count = TakeEnclosed(text, '(', DIGITS, ')'); !count.empty())
        {
            m_vecElements.push_back({SElement::eREMOVE_COUNT, bAtStart, {}, ReadCount(count)});
        }
        else
        {
            return false;
        }
    }
    return true;
}

bool CDtmfTransformation::Apply(CString& rstrNumber) const
{
    return std::ranges::all_of(m_vecElements, [&](const SElement& rstElement) { return rstElement.Apply(rstrNumber); });
}

bool CDtmfTransformation::SElement::Apply(CString& rstrNumber) const
{
    // uCount must not exceed the size, or the subtraction wraps round; both callers check that
    // first.
    const auto remove = [&](unsigned uCount) {
        rstrNumber.Erase(m_bAtStart ? 0 : rstrNumber.GetSize() - uCount, uCount);
    };
    switch (m_eKind)
    {
    case eADD:
        rstrNumber = m_bAtStart ? m_strKeys + rstrNumber : rstrNumber + m_strKeys;
        break;
    case eREMOVE_KEYS:
        // Missing keys are no error. "{0}49x" makes 4912 of 012, and 4912 of 12 as well.
        if (m_bAtStart ? rstrNumber.View().starts_with(m_strKeys) : rstrNumber.View().ends_with(m_strKeys))
        {
            remove(m_strKeys.GetSize());
        }
        break;
    case eREMOVE_COUNT:
        if (rstrNumber.GetSize() < m_uCount)
        {
            return false;
        }
        remove(m_uCount);
        break;
    case eREPLACE:
        rstrNumber = m_strKeys;
        break;
    }
    return true;
}

} // namespace JxTech
