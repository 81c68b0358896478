#pragma once

#include "CallRouter/CCallCriteria.h"

namespace JxTech
{

// Makes the new value of a property from a template, in which \0 to \9 stand for the parts that a criteria has matched.
class CCallTransformation
{
public:
    // A property of integer kind takes only the name of a value.
    static bool IsValidTransformation(unsigned uType, const CString& rstrExpression);

    // False when the calling side has refused the value.
    bool Transform(const SSidedProperty& rstTarget, const CCallCriteria::CSubMatches& rSubMatches,
                   EJxPackageId ePackage, CCall& rCall) const;
    void Print(const CString& rstrPrefix) const;

    CString m_strExpression;

private:
    CString Expand(const CCallCriteria::CSubMatches& rSubMatches) const;
};

} // namespace JxTech
