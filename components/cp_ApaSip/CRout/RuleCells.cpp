/*
 * Shows the running rules as cells of table rows. CountRules and ShowRule both go through
 * VisitRules, which picks the rules by the number of the status table and hands them to a generic
 * lambda. The type of an element then selects the Show overload, which lists the columns in order,
 * with choices looked up in the RoutingChoices tables and lists written by JoinList. Cells wraps
 * each result in a CMixValue. Nothing is kept between calls.
 */
#include "CRout/RuleCells.h"

#include "CRout/RoutingChoices.h"
#include "CRout/RoutingText.h"

namespace JxTech
{

namespace
{

using namespace RoutingChoices;

// One expression of a mapping.
struct SExpressionRow
{
    // References into the rule tables, so a row must not outlive them or be used after they
    // change.
    const CCallMappingRule& m_rMapping;
    const CCallMappingRule::SMappingExpression& m_rstExpression;
};

// Flattens the mappings into one row per expression, in the order of the mappings: two expressions
// in m and one in n give m, m, n. A mapping without expressions gives no row.
std::vector<SExpressionRow> GetExpressionRows(const CCallMappingTable& rMappings)
{
    std::vector<SExpressionRow> vecRows;
    for (const CCallMappingRule& rMapping : rMappings)
    {
        for (const CCallMappingRule::SMappingExpression& rstExpression : rMapping.m_vecExpressions)
        {
            vecRows.push_back({rMapping, rstExpression});
        }
    }
    return vecRows;
}

// Whatever is neither CString nor uint32_t goes to SetInt32, so the type of a new column must
// convert to that. The fold over the comma runs from left to right, which keeps the cells in the
// order of the arguments.
template <typename... TValues>
CRuleCells Cells(const TValues&... values)
{
    CRuleCells cells;
    const auto append = [&]<typename TValue>(const TValue& rValue) {
        if constexpr (std::is_same_v<TValue, CString>)
        {
            cells.emplace_back().SetString(rValue);
        }
        else if constexpr (std::is_same_v<TValue, uint32_t>)
        {
            cells.emplace_back().SetUInt32(rValue);
        }
        else
        {
            cells.emplace_back().SetInt32(rValue);
        }
    };
    (append(values), ...);
    return cells;
}

CRuleCells Show(const CCallRouteRule& rRule)
{
    return Cells(ToValue(astROUTE_ORIGINS, rRule.m_eOrigin), JoinList(rRule.m_vecSources),
                 ToValue(astROUTE_CRITERIA, rRule.m_stTested), rRule.m_criteria.GetExpression(),
                 rRule.m_destination.ToString(), JoinList(rRule.m_vecMappings), rRule.m_strSignalingProperties);
}

CRuleCells Show(const CCallMappingRule& rRule)
{
    return Cells(rRule.m_strName, ToValue(astMAPPING_CRITERIA, rRule.m_stTested),
                 ToValue(astMAPPING_TARGETS, rRule.m_stWritten));
}

CRuleCells Show(const SExpressionRow& rstRow)
{
    const CCallMappingRule::SMappingExpression& rstExpression = rstRow.m_rstExpression;
    return Cells(rstRow.m_rMapping.m_strName, rstExpression.m_criteria.GetExpression(),
                 rstExpression.m_transformation.m_strExpression, JoinList(rstExpression.m_vecSubMappings));
}

CRuleCells Show(const CCallHuntRule& rRule)
{
    // The rule holds milliseconds and the column whole seconds: 30000 is shown as 30, and a
    // remainder is cut off.
    return Cells(rRule.m_strName, JoinList(rRule.m_vecDestinations), ToValue(astHUNT_ALGORITHMS, rRule.m_eAlgorithm),
                 rRule.m_uTimeoutMs / 1000, JoinList(rRule.m_vecCauses));
}

CRuleCells Show(const CCallSignalingPropertiesRule& rRule)
{
    unsigned uDirection = eDIRECTION_NONE;
    const auto number = [&](unsigned uType) {
        // What GetPropertyInt leaves untouched is shown as 0.
        int nValue = 0;
        rRule.GetPropertyInt(uType, uDirection, nValue);
        return nValue;
    };
    CString strHost;
    rRule.GetPropertyStr(uCP_HOST, uDirection, strHost);
    return Cells(rRule.m_strName, number(uCP_EARLY_CONNECT), number(uCP_EARLY_DISCONNECT), strHost,
                 number(uCP_ALLOW_180_SDP), number(uCP_ALLOW_183_NO_SDP),
                 ToValue(astPRIVACIES, number(uCP_SIP_PRIVACY)), JoinList(rRule.m_vecCallPropertiesTranslations),
                 JoinList(rRule.m_vecSipHeadersTranslations));
}

CRuleCells Show(const CSipHeadersTranslationRule& rRule)
{
    return Cells(rRule.m_strName, ToValue(astSIP_HEADERS, rRule.m_uSipHeader),
                 ToValue(astSIP_HEADER_SOURCES, rRule.m_uBuiltFrom), rRule.m_strFixValue);
}

CRuleCells Show(const CCallPropertiesTranslationRule& rRule)
{
    return Cells(rRule.m_strName, ToValue(astCALL_PROPERTIES, rRule.m_stWritten),
                 ToValue(astPROPERTY_SOURCES, rRule.m_uBuiltFrom), rRule.m_strFixValue);
}

CRuleCells Show(const CSipRedirectRule& rRule)
{
    return Cells(rRule.m_strName, rRule.m_strDestination);
}

// visit(rules), for those that the status table shows.
template <typename TVisit>
auto VisitRules(const SRoutingRules& rstRules, SUnalignedUInt16 uStatusTable, const TVisit& visit)
{
    // The return type is deduced, so visit must return the same type for every container. The
    // expression rows are a temporary that ends with the return statement, so visit must give back
    // a value and no reference into them.
    switch (uStatusTable)
    {
    case MixObject::CRoutRouteStatus:
        return visit(rstRules.m_routes);
    case MixObject::CRoutMappingTypeStatus:
        return visit(rstRules.m_mappings);
    case MixObject::CRoutMappingExpressionStatus:
        return visit(GetExpressionRows(rstRules.m_mappings));
    case MixObject::CRoutHuntStatus:
        return visit(rstRules.m_hunts);
    case MixObject::CRoutSignalingPropertiesStatus:
        return visit(rstRules.m_signalingProperties);
    case MixObject::CRoutSipHeadersTranslationStatus:
        return visit(rstRules.m_sipHeadersTranslations);
    case MixObject::CRoutCallPropertiesTranslationStatus:
        return visit(rstRules.m_callPropertiesTranslations);
    default:
        JX_ASSERT(uStatusTable == MixObject::CRoutSipRedirectStatus);
        return visit(rstRules.m_sipRedirects);
    }
}

} // namespace

unsigned CountRules(const SRoutingRules& rstRules, SUnalignedUInt16 uStatusTable)
{
    return VisitRules(rstRules, uStatusTable,
                      [](const auto& rRules) { return static_cast<unsigned>(std::ranges::size(rRules)); });
}

CRuleCells ShowRule(const SRoutingRules& rstRules, SUnalignedUInt16 uStatusTable, unsigned uPosition)
{
    // Positions count from 0. For the expression table each call builds all rows anew, even to
    // show a single one.
    return VisitRules(rstRules, uStatusTable, [&](const auto& rRules) {
        return uPosition < std::ranges::size(rRules) ? Show(rRules.begin()[uPosition]) : CRuleCells();
    });
}

} // namespace JxTech
