#pragma once

#include "CallRouter/CCallTransformation.h"
#include "CallRouter/CRuleTable.h"

namespace JxTech
{

// Tests one property and writes one, with the first of its expressions that matches.
class CCallMappingRule
{
public:
    static constexpr char szTABLE_TITLE[] = "Mappings";

    struct SMappingExpression
    {
        CCallCriteria m_criteria;
        CCallTransformation m_transformation;
        std::vector<CString> m_vecSubMappings; // To be applied right after it.
    };

    // The expression that was applied, last; null when none matched. When both sides are tested and written, each
    // is mapped by itself.
    const SMappingExpression* HandleCall(CCall& rCall) const;
    void Print(const CString& rstrPrefix) const;

    CString m_strName;
    SSidedProperty m_stTested;
    SSidedProperty m_stWritten;
    std::vector<SMappingExpression> m_vecExpressions;

private:
    const SMappingExpression* Apply(CCall& rCall, unsigned uTestedSides, unsigned uWrittenSides) const;
};

class CCallMappingTable : public CRuleTable<CCallMappingRule>
{
public:
    // Applies the mappings of these names. False when sub-mappings nest too deep; what was rewritten stays so.
    bool HandleCall(const std::vector<CString>& rvecNames, CCall& rCall, unsigned uDepth) const;

private:
    static constexpr unsigned uMAX_DEPTH = 4;

    const CCallMappingRule::SMappingExpression* Apply(const CString& rstrName, CCall& rCall) const;
};

} // namespace JxTech
