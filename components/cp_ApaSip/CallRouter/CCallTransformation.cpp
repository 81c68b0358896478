#include "CallRouter/CCallTransformation.h"

#include <cstdio>

namespace JxTech
{

bool CCallTransformation::IsValidTransformation(unsigned uType, const CString& rstrExpression)
{
    int nValue = 0;
    return !CCallProperties::IsIntProperties(uType) || CCallProperties::Convert(uType, rstrExpression.CStr(), nValue);
}

CString CCallTransformation::Expand(const CCallCriteria::CSubMatches& rSubMatches) const
{
    CString strText;
    for (const char* psz = m_strExpression.CStr(); *psz != '\0'; ++psz)
    {
        if (psz[0] != '\\' || psz[1] < '0' || psz[1] > '9')
        {
            strText += *psz;
        }
        else if (const size_t uPart = *++psz - '0'; uPart < rSubMatches.size())
        {
            strText += rSubMatches[uPart];
        }
    }
    return strText;
}

bool CCallTransformation::Transform(const SSidedProperty& rstTarget, const CCallCriteria::CSubMatches& rSubMatches,
                                    EJxPackageId ePackage, CCall& rCall) const
{
    const CString strValue = Expand(rSubMatches);
    const auto store = [&](unsigned uSide) {
        if (rstTarget.m_uType == uCP_NONE || (rstTarget.m_uDirection & uSide) == 0)
        {
            return true;
        }
        VornDiagnosticTrace(ePackage, eTRACE_DEBUG, "Transform %s with expression '%s' to '%s'.",
                            DescribeProperty(uSide, rstTarget.m_uType).CStr(), m_strExpression.CStr(), strValue.CStr());
        return GetSideProperties(rCall, uSide).SetPropertyStr(rstTarget.m_uType, strValue);
    };
    store(eDIRECTION_CALLED);
    return store(eDIRECTION_CALLING);
}

void CCallTransformation::Print(const CString& rstrPrefix) const
{
    std::printf("%s- Expression = %s\n", rstrPrefix.CStr(), m_strExpression.CStr());
}

} // namespace JxTech
