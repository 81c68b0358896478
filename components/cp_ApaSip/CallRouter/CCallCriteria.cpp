/*
 * Decides whether a call fits one routing criterion, either an expression on a property's text or
 * a list of periods for the call's time. Parse sorts the expression into a kind, and that kind
 * steers the later matching. IsMatch sends time to the periods and other properties to the text of
 * the calling side, then of the called side, and can hand back the matched parts. Each comparison
 * is traced with its verdict.
 */
#include "CallRouter/CCallCriteria.h"

#include <cstdio>

namespace JxTech
{

namespace
{

constexpr char szUNDEFINED[] = "<undefined>";
constexpr char szDEFAULT[] = "<default>";

const char* Verdict(bool bMatch)
{
    return bMatch ? "match" : "don't match";
}

} // namespace

bool CCallCriteria::IsValidCriteria(unsigned uType, const CString& rstrText)
{
    CCallCriteria criteria;
    if (!criteria.Parse(uType, rstrText))
    {
        return false;
    }
    int nValue = 0;
    // Stricter than SetExpression: for a property with integer values, a plain expression must
    // also be a value that Convert knows.
    return criteria.m_eKind != EKind::eREGEX || !CCallProperties::IsIntProperties(uType) ||
           CCallProperties::Convert(uType, rstrText.CStr(), nValue);
}

bool CCallCriteria::SetExpression(unsigned uType, const CString& rstrText)
{
    // Parsed into a new object, so a bad expression leaves the present one in force, and the
    // periods start from an empty list.
    CCallCriteria criteria;
    if (!criteria.Parse(uType, rstrText))
    {
        return false;
    }
    *this = std::move(criteria);
    for (const CTimePeriodCriteria& rPeriod : m_vecPeriods)
    {
        VornDiagnosticTrace(ePACKAGE_CALL_ROUTER, eTRACE_DEBUG, "Time Criteria: %s.", rPeriod.ToStr("").CStr());
    }
    return true;
}

bool CCallCriteria::Parse(unsigned uType, const CString& rstrText)
{
    m_strExpression = rstrText;
    // The two special words are tested first and so take precedence over the property type.
    m_eKind = IsEqualNoCase(rstrText, szUNDEFINED) ? EKind::eUNDEFINED
              : IsEqualNoCase(rstrText, szDEFAULT) ? EKind::eDEFAULT
              : uType == uCP_TIME                  ? EKind::ePERIODS
                                                   : EKind::eREGEX;
    if (m_eKind == EKind::eREGEX)
    {
        // Ties the match to the start: "12" becomes "^12", which 312 does not fit. An expression
        // that brings its own '^' is refused, and the group limit keeps the parts within the array
        // in IsTextMatch.
        m_regex = CRegex(('^' + rstrText).CStr());
        return rstrText[0] != '^' && m_regex.IsValid() && m_regex.GetGroupCount() < uSUB_MATCHES;
    }
    return m_eKind != EKind::ePERIODS || ParsePeriods(rstrText);
}

bool CCallCriteria::ParsePeriods(const CString& rstrText)
{
    for (const CString& rstrPeriod : CTimePeriodCriteria::Split(rstrText))
    {
        // An invalid period is already in the list when it is found out. That does no harm, as the
        // callers drop the whole object when parsing fails.
        if (!m_vecPeriods.emplace_back(rstrPeriod).IsValid())
        {
            VornDiagnosticTrace(ePACKAGE_CALL_ROUTER, eTRACE_DEBUG, "Time Criteria(%s): Invalid format or parameters.",
                                rstrPeriod.CStr());
            return false;
        }
    }
    // One bad period spoils the whole expression, and so does having none.
    return !m_vecPeriods.empty();
}

bool CCallCriteria::IsMatch(const CCall& rCall, unsigned uType, unsigned uDirection, EJxPackageId ePackage,
                            CSubMatches* pSubMatches) const
{
    // No property to compare, so the expression and the direction are not looked at.
    if (uType == uCP_NONE)
    {
        VornDiagnosticTrace(ePackage, eTRACE_DEBUG, "Match default criteria.");
        return true;
    }
    if (uType == uCP_TIME)
    {
        // The time is read from the calling side whatever the direction, which here only labels
        // the trace.
        return IsTimeMatch(rCall.GetSrcCallPeer()->GetProperties(), uDirection, ePackage);
    }

    const auto isMatch = [&](unsigned uSide, const CCallPeer* pPeer) {
        if ((uDirection & uSide) == 0)
        {
            return false;
        }
        CString strText;
        const bool bPresent = pPeer->GetProperties().GetPropertyStr(uType, strText);
        // Without the property, both special words match and an expression does not. With it, even
        // if empty, "<undefined>" fails and "<default>" matches.
        const bool bMatch =
            bPresent ? IsTextMatch(strText, pSubMatches) : m_eKind == EKind::eUNDEFINED || m_eKind == EKind::eDEFAULT;
        VornDiagnosticTrace(ePackage, eTRACE_DEBUG, "Property %s='%s' %s expression '%s'.",
                            DescribeProperty(uSide, uType).CStr(), bPresent ? strText.CStr() : szUNDEFINED,
                            Verdict(bMatch), m_strExpression.CStr());
        return bMatch;
    };
    // The called side is tried only if the calling side fails, so the parts come from the first
    // side that matches.
    return isMatch(eDIRECTION_CALLING, rCall.GetSrcCallPeer()) || isMatch(eDIRECTION_CALLED, rCall.GetDstCallPeer());
}

bool CCallCriteria::IsTextMatch(const CString& rstrText, CSubMatches* pSubMatches) const
{
    if (m_eKind != EKind::eREGEX)
    {
        if (m_eKind == EKind::eDEFAULT && pSubMatches != nullptr)
        {
            // The default has no groups, so the whole text is handed over as the one part.
            pSubMatches->push_back(rstrText);
        }
        return m_eKind != EKind::eUNDEFINED;
    }
    if (pSubMatches == nullptr)
    {
        return m_regex.Match(rstrText);
    }
    // Parts go to the caller only after a match, and then all uSUB_MATCHES places are filled,
    // whether or not the expression has that many groups.
    std::string_view aParts[uSUB_MATCHES];
    if (!m_regex.Match(rstrText, aParts))
    {
        return false;
    }
    *pSubMatches = CSubMatches(std::begin(aParts), std::end(aParts));
    return true;
}

bool CCallCriteria::IsTimeMatch(const CCallProperties& rProperties, unsigned uDirection, EJxPackageId ePackage) const
{
    int nDay = 0;
    int nMs = 0;
    // A call that lacks either its date or its time fits no period.
    if (!rProperties.GetPropertyInt(uCP_DATE, nDay) || !rProperties.GetPropertyInt(uCP_TIME, nMs))
    {
        return false;
    }
    // Day and time are converted together because the shift can change the date: 23:30 UTC is
    // 00:30 of the next day one hour further east.
    const CTimePeriodCriteria::SMoment stLocal = CTimePeriodCriteria::ToLocal(nDay, nMs);
    const CTimePeriodCriteria::SDate& rstDate = stLocal.m_stDate;
    const CTimePeriodCriteria::STime& rstTime = stLocal.m_stTime;

    // Stops at the first period that fits, so later ones do not show up in the trace. An empty
    // list matches nothing.
    return std::ranges::any_of(m_vecPeriods, [&](const CTimePeriodCriteria& rPeriod) {
        const bool bMatch = rPeriod.IsMatch(stLocal);
        VornDiagnosticTrace(ePackage, eTRACE_DEBUG,
                            "Property %s='%s %02d.%02d.%04d - %02d:%02d:%02d' %s expression '%s'.",
                            DescribeProperty(uDirection, uCP_TIME).CStr(),
                            CTimePeriodCriteria::DayOfWeekToStr(CTimePeriodCriteria::GetDayOfWeek(rstDate)),
                            rstDate.m_uDay, rstDate.m_uMonth, rstDate.m_uYear, rstTime.m_uHour, rstTime.m_uMinute,
                            rstTime.m_uSecond, Verdict(bMatch), rPeriod.ToStr("").CStr());
        return bMatch;
    });
}

void CCallCriteria::Print(const CString& rstrPrefix) const
{
    // Shows the expression as it was given, without the '^' that Parse puts in front.
    std::printf("%s- Expression = %s\n", rstrPrefix.CStr(), m_strExpression.CStr());
}

void CCallCriteria::PrintPeriods() const
{
    std::printf("\nTime criteria list (size = %zu):\n", m_vecPeriods.size());
    for (const CTimePeriodCriteria& rPeriod : m_vecPeriods)
    {
        rPeriod.Print("");
    }
}

} // namespace JxTech
