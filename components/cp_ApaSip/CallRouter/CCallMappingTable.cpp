/*
 * Rewrites properties of a call by named mappings. The table takes the names in order, looks up
 * the rule for each and lets it apply its first matching expression; if that expression names
 * sub-mappings, the table calls itself with them before it goes on to the next name. Later
 * mappings therefore test what earlier ones have written. The rules themselves stay unchanged, and
 * the expression that was applied is passed back as a pointer into them, so they must not be
 * replaced meanwhile.
 */
#include "CallRouter/CCallMappingTable.h"

#define TRACE_MAPPING(...) VornDiagnosticTrace(ePACKAGE_CALL_MAPPING_TABLE, eTRACE_DEBUG, __VA_ARGS__)

namespace JxTech
{

const CCallMappingRule::SMappingExpression* CCallMappingRule::HandleCall(CCall& rCall) const
{
    TRACE_MAPPING("Execute mapping '%s' (%s to %s)", m_strName.CStr(),
                  DescribeProperty(m_stTested.m_uDirection, m_stTested.m_uType).CStr(),
                  DescribeProperty(m_stWritten.m_uDirection, m_stWritten.m_uType).CStr());
    // As soon as one of the two properties is bound to a side, a single pass does: the first match
    // on the tested side or sides decides what is written.
    if (m_stTested.m_uDirection != eDIRECTION_BOTH || m_stWritten.m_uDirection != eDIRECTION_BOTH)
    {
        return Apply(rCall, m_stTested.m_uDirection, m_stWritten.m_uDirection);
    }
    // The called side goes first, and each side may match a different expression. If both match,
    // the sub-mappings of the calling side's expression are the ones that follow.
    const SMappingExpression* pstCalled = Apply(rCall, eDIRECTION_CALLED, eDIRECTION_CALLED);
    const SMappingExpression* pstCalling = Apply(rCall, eDIRECTION_CALLING, eDIRECTION_CALLING);
    return pstCalling != nullptr ? pstCalling : pstCalled;
}

const CCallMappingRule::SMappingExpression* CCallMappingRule::Apply(CCall& rCall, unsigned uTestedSides,
                                                                    unsigned uWrittenSides) const
{
    // Carries the matched text and groups from the criteria to the transformation of the same
    // expression.
    CCallCriteria::CSubMatches subMatches;
    for (const SMappingExpression& rstExpression : m_vecExpressions)
    {
        if (rstExpression.m_criteria.IsMatch(rCall, m_stTested.m_uType, uTestedSides, ePACKAGE_CALL_MAPPING_TABLE,
                                             &subMatches))
        {
            rstExpression.m_transformation.Transform({m_stWritten.m_uType, uWrittenSides}, subMatches,
                                                     ePACKAGE_CALL_MAPPING_TABLE, rCall);
            return &rstExpression;
        }
    }
    return nullptr;
}

void CCallMappingRule::Print(const CString& rstrPrefix) const
{
    const char* pszPrefix = rstrPrefix.CStr();
    std::printf("%s- Name: %s\n", pszPrefix, m_strName.CStr());
    std::printf("%s- CriteriaType = %s\n", pszPrefix, CCallProperties::ConvertTypeToStr(m_stTested.m_uType));
    std::printf("%s- CriteriaDirection = %s\n", pszPrefix, GetDirectionTitle(m_stTested.m_uDirection));
    std::printf("%s- Transformation Type = %s\n", pszPrefix, CCallProperties::ConvertTypeToStr(m_stWritten.m_uType));
    std::printf("%s- Transformation Direction = %s\n", pszPrefix, GetDirectionTitle(m_stWritten.m_uDirection));
    int nPosition = 0;
    for (const SMappingExpression& rstExpression : m_vecExpressions)
    {
        std::printf("%s- %d\n%s    - Criteria\n", pszPrefix, nPosition++, pszPrefix);
        rstExpression.m_criteria.Print(rstrPrefix + "        ");
        std::printf("%s    - Transformation\n", pszPrefix);
        rstExpression.m_transformation.Print(rstrPrefix + "        ");
        for (const CString& rstrName : rstExpression.m_vecSubMappings)
        {
            std::printf("%s    - SubMapping: %s,\n", pszPrefix, rstrName.CStr());
        }
    }
}

bool CCallMappingTable::HandleCall(const std::vector<CString>& rvecNames, CCall& rCall, unsigned uDepth) const
{
    if (uDepth == 0)
    {
        TRACE_MAPPING("Handle Call %d-%d.", rCall.GetSrcCallId(), rCall.GetDstCallId());
    }
    for (const CString& rstrName : rvecNames)
    {
        const CCallMappingRule::SMappingExpression* pstApplied = Apply(rstrName, rCall);
        // A name without a rule, or a rule without a match, is no error: the call stays as it is
        // and the next name has its turn.
        if (pstApplied == nullptr || pstApplied->m_vecSubMappings.empty())
        {
            continue;
        }
        // The router starts at depth 1, so mappings run at depths 1 to 4, and one applied at depth
        // 4 that still names sub-mappings ends everything. This also stops a mapping that names
        // itself.
        if (uDepth >= uMAX_DEPTH)
        {
            VornDiagnosticTrace(ePACKAGE_CALL_MAPPING_TABLE, eTRACE_ERROR, "Call %d-%d-%s Too many sub mappings.",
                                rCall.GetSrcCallId(), rCall.GetDstCallId(), rstrName.CStr());
            return false;
        }
        TRACE_MAPPING("Execute sub-mappings.");
        const bool bDone = HandleCall(pstApplied->m_vecSubMappings, rCall, uDepth + 1);
        TRACE_MAPPING("Sub-mappings terminated.");
        // The failure goes up through all levels, and the names that are left are skipped.
        if (!bDone)
        {
            return false;
        }
    }
    return true;
}

const CCallMappingRule::SMappingExpression* CCallMappingTable::Apply(const CString& rstrName, CCall& rCall) const
{
    // Several rules may share a name: when the first has no matching expression, the next one of
    // that name is tried.
    for (const CCallMappingRule& rRule : *this)
    {
        if (const auto* pstApplied = rRule.m_strName == rstrName ? rRule.HandleCall(rCall) : nullptr)
        {
            return pstApplied;
        }
    }
    return nullptr;
}

} // namespace JxTech
