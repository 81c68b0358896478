#pragma once

#include "CallRouter/CRegex.h"
#include "CallRouter/CTimePeriodCriteria.h"
#include "CallRouter/RuleHelpers.h"

namespace JxTech
{

// The condition of a route or a mapping on one property of a call. Its expression is one of:
//
//     9(.*)           a regular expression for the beginning of the property's text, in any case
//     <undefined>     the property is absent
//     <default>       whatever it is, or is not
//     MON|24.12.2009  for uCP_TIME: the call was made in one of these periods
class CCallCriteria
{
public:
    // Of a regular expression: the whole match, then nine groups. Of "<default>": the property's text.
    using CSubMatches = std::vector<CString>;

    // Stricter than SetExpression: for a property of integer kind the text must be the name of a value.
    static bool IsValidCriteria(unsigned uType, const CString& rstrText);

    bool SetExpression(unsigned uType, const CString& rstrText); // False, and nothing changes, when it makes no sense.
    const CString& GetExpression() const { return m_strExpression; }

    // uCP_NONE always matches. With both directions the calling side is tried first.
    bool IsMatch(const CCall& rCall, unsigned uType, unsigned uDirection, EJxPackageId ePackage,
                 CSubMatches* pSubMatches) const;

    void Print(const CString& rstrPrefix) const;
    void PrintPeriods() const;

private:
    enum class EKind
    {
        eEMPTY,
        eUNDEFINED,
        eDEFAULT,
        ePERIODS,
        eREGEX
    };
    static constexpr size_t uSUB_MATCHES = 10;

    bool Parse(unsigned uType, const CString& rstrText);
    bool ParsePeriods(const CString& rstrText);
    bool IsTimeMatch(const CCallProperties& rProperties, unsigned uDirection, EJxPackageId ePackage) const;
    bool IsTextMatch(const CString& rstrText, CSubMatches* pSubMatches) const;

    CString m_strExpression;
    EKind m_eKind = EKind::eEMPTY;
    CRegex m_regex;
    std::vector<CTimePeriodCriteria> m_vecPeriods;
};

} // namespace JxTech
