/*
 * Turns the rows of the configuration tables into the rules that the router works with. Texts are
 * first tested one by one in CheckValue, then a whole row is judged against its neighbours by the
 * Check overloads, whose first complaint is the result. MakeRules runs the same checks again and
 * skips rows with an error, while rows with a mere warning still make their rule. Mapping
 * expressions have no rule list of their own: they are hung into the mappings of the same name
 * once those exist. The rows are only read here, and corrections such as trimming a hunt are made
 * to the rules.
 */
#include "CRout/CRoutingTables.h"

#include "CRout/RoutingChoices.h"
#include "CRout/RoutingText.h"

#include <ranges>

namespace JxTech
{

namespace
{

using namespace RoutingChoices;
using EComplaint = CRoutingTables::EComplaint;

// The texts that tell which values a property has.
struct SValueComplaints
{
    // The key, a property without its side: called and calling variants share their texts.
    unsigned m_uType;
    // Used when the property is tested, by a route or a mapping expression.
    uint16_t m_uCriteria;
    // Used when a mapping expression writes the property.
    uint16_t m_uTransformation;
};

// Last and original diverting properties share their texts, so a bad reason gives 50200 as
// criteria and 50210 as transformation for either. The time has no text of its own for writing, as
// astMAPPING_TARGETS does not offer it.
constexpr SValueComplaints ms_astVALUE_COMPLAINTS[] = {
    {uCP_TON, 50030, 50090},
    {uCP_NPI, 50040, 50100},
    {uCP_ITC, 50050, 50110},
    {uCP_PI, 50060, 50120},
    {uCP_SI, 50070, 50130},
    {uCP_TIME, 50190, CRoutingTables::eTRANSFORMATION_INVALID},
    {uCP_LAST_DIV_REASON, 50200, 50210},
    {uCP_ORIG_DIV_REASON, 50200, 50210},
    {uCP_LAST_DIV_PNT, 50220, 50230},
    {uCP_ORIG_DIV_PNT, 50220, 50230},
    {uCP_LAST_DIV_PRIVATE_TON, 50240, 50250},
    {uCP_ORIG_DIV_PRIVATE_TON, 50240, 50250},
    {uCP_LAST_DIV_PUBLIC_TON, 50260, 50270},
    {uCP_ORIG_DIV_PUBLIC_TON, 50260, 50270},
    {uCP_LAST_DIV_PRESENTATION, 50280, 50290},
    {uCP_ORIG_DIV_PRESENTATION, 50280, 50290},
};

// A property without an entry gets the general texts. uCP_TON gives 50030 and 50090, uCP_E164
// gives 50080 and 50140.
SValueComplaints GetValueComplaints(unsigned uType)
{
    const auto it = std::ranges::find(ms_astVALUE_COMPLAINTS, uType, &SValueComplaints::m_uType);
    return it != std::end(ms_astVALUE_COMPLAINTS)
               ? *it
               : SValueComplaints{uType, CRoutingTables::eCRITERIA_INVALID, CRoutingTables::eTRANSFORMATION_INVALID};
}

// Tells whether a complaint keeps the row from making a rule. A new warning has to be listed here,
// or MakeRules drops the rows that get it.
bool IsError(EComplaint eComplaint)
{
    return eComplaint != CRoutingTables::eNONE && eComplaint != CRoutingTables::eNOT_ONLY_PHONES &&
           eComplaint != CRoutingTables::eSOURCE_CANNOT_CALL && eComplaint != CRoutingTables::eNO_SUCH_DESTINATION;
}

// The view refers to the table and takes the row count when it is made, so the table must outlive
// it and keep its rows meanwhile.
template <typename TTable>
auto Rows(const TTable& rTable)
{
    return std::views::iota(0u, rTable.GetRowCount()) |
           std::views::transform([&rTable](unsigned u) -> const auto& { return *rTable.GetRowAt(u); });
}

// The first; null when there is none.
template <typename TTable>
auto FindByName(const TTable& rTable, const CString& rstrName) -> decltype(&*Rows(rTable).begin())
{
    for (const auto& rRow : Rows(rTable))
    {
        if (rRow.m_Name.Get() == rstrName)
        {
            // Rows yields references, so this is the address of the row in the table and not of a
            // copy. The check for duplicate names relies on that.
            return &rRow;
        }
    }
    return nullptr;
}

int GetInterfaceType(const CString& rstrText)
{
    CCallInterfaceId id;
    ParseInterfaceId(rstrText, id);
    return id.GetType();
}

CCallRouteRule MakeRule(const CMixOwnerRow_CRout_Route& rRow)
{
    CCallRouteRule rule;
    ParseInterfaceIds(rRow.m_SourceCriteria.Get(), rule.m_vecSources);
    // Comes before the expression, which is interpreted according to the type of the property
    // tested.
    rule.m_stTested = ToMeaning(astROUTE_CRITERIA, rRow.m_PropertiesCriteria.Get());
    rule.m_criteria.SetExpression(rule.m_stTested.m_uType, rRow.m_ExpressionCriteria.Get());
    ParseInterfaceId(rRow.m_Destination.Get(), rule.m_destination);
    rule.m_vecMappings = SplitList(rRow.m_Mappings.Get());
    rule.m_strSignalingProperties = rRow.m_SignalingProperties.Get();
    return rule;
}

// Leaves the expressions empty, because they stand in another table; AddExpressions fills them in.
// Check also uses this rule just to learn the two property types.
CCallMappingRule MakeRule(const CMixOwnerRow_CRout_MappingType& rRow)
{
    CCallMappingRule rule;
    rule.m_strName = rRow.m_Name.Get();
    rule.m_stTested = ToMeaning(astMAPPING_CRITERIA, rRow.m_Criteria.Get());
    rule.m_stWritten = ToMeaning(astMAPPING_TARGETS, rRow.m_Transformation.Get());
    return rule;
}

CCallHuntRule MakeRule(const CMixOwnerRow_CRout_Hunt& rRow)
{
    CCallHuntRule rule;
    rule.m_strName = rRow.m_Name.Get();
    ParseInterfaceIds(rRow.m_Destinations.Get(), rule.m_vecDestinations);
    rule.m_eAlgorithm = ToMeaning(astHUNT_ALGORITHMS, rRow.m_SelectionAlgorithm.Get());
    // The row holds seconds, the rule milliseconds: 5 becomes 5000.
    rule.m_uTimeoutMs = rRow.m_Timeout.Get() * 1000;
    ParseCauses(rRow.m_Causes.Get(), rule.m_vecCauses);
    return rule;
}

// Each value is stored together with the side of the call it applies to, and that side is fixed
// here, not configured.
CCallSignalingPropertiesRule MakeRule(const CMixOwnerRow_CRout_SignalingProperties& rRow)
{
    CCallSignalingPropertiesRule rule;
    rule.m_strName = rRow.m_Name.Get();
    rule.SetPropertyInt(uCP_EARLY_CONNECT, eDIRECTION_CALLED, rRow.m_EarlyConnect.Get());
    rule.SetPropertyInt(uCP_EARLY_DISCONNECT, eDIRECTION_BOTH, rRow.m_EarlyDisconnect.Get());
    rule.SetPropertyStr(uCP_HOST, eDIRECTION_CALLED, rRow.m_DestinationHost.Get());
    rule.SetPropertyInt(uCP_ALLOW_180_SDP, eDIRECTION_CALLING, rRow.m_Allow180Sdp.Get());
    rule.SetPropertyInt(uCP_ALLOW_183_NO_SDP, eDIRECTION_CALLING, rRow.m_Allow183NoSdp.Get());
    rule.SetPropertyInt(uCP_SIP_PRIVACY, eDIRECTION_BOTH, ToMeaning(astPRIVACIES, rRow.m_Privacy.Get()));
    rule.m_vecCallPropertiesTranslations = SplitList(rRow.m_CallPropertiesTranslation.Get());
    rule.m_vecSipHeadersTranslations = SplitList(rRow.m_SipHeadersTranslation.Get());
    return rule;
}

// The inner braces fill the part that both kinds of translation have in common: name, source and
// fixed value. The target follows. The fixed value is handed over whichever source is chosen.
CSipHeadersTranslationRule MakeRule(const CMixOwnerRow_CRout_SipHeadersTranslation& rRow)
{
    return {{rRow.m_Name.Get(), ToMeaning(astSIP_HEADER_SOURCES, rRow.m_BuiltFrom.Get()), rRow.m_FixValue.Get()},
            ToMeaning(astSIP_HEADERS, rRow.m_SipHeader.Get())};
}

CCallPropertiesTranslationRule MakeRule(const CMixOwnerRow_CRout_CallPropertiesTranslation& rRow)
{
    return {{rRow.m_Name.Get(), ToMeaning(astPROPERTY_SOURCES, rRow.m_BuiltFrom.Get()), rRow.m_FixValue.Get()},
            ToMeaning(astCALL_PROPERTIES, rRow.m_CallProperty.Get())};
}

CSipRedirectRule MakeRule(const CMixOwnerRow_CRout_SipRedirect& rRow)
{
    return {rRow.m_Name.Get(), rRow.m_DestinationHost.Get()};
}

} // namespace

// Judges a text by itself, without looking at other rows or tables; what depends on those is left
// to CheckRow.
JxResult CRoutingTables::CheckValue(SUnalignedUInt16 uColumnar, const CMixValue& rValue)
{
    switch (uColumnar)
    {
    case MixObject::CRoutRouteSourceCriteria:
    case MixObject::CRoutHuntDestinations:
    {
        std::vector<CCallInterfaceId> vecIds;
        return ParseInterfaceIds(CString(rValue.GetText()), vecIds) ? resS_OK : resFE_MIX_SYNTAX;
    }
    case MixObject::CRoutRouteDestination:
    case MixObject::CRoutAutoRoutingAutoRoutingDestination:
    {
        CCallInterfaceId id;
        return ParseInterfaceId(rValue.GetText(), id) ? resS_OK : resFE_MIX_SYNTAX;
    }
    case MixObject::CRoutHuntCauses:
    {
        std::vector<unsigned> vecCauses;
        // Passed on as it is, since the parser itself tells a malformed text from a number out of
        // range.
        return ParseCauses(CString(rValue.GetText()), vecCauses);
    }
    default:
        return resS_OK;
    }
}

// Goes through all tables and keeps the one whose index matches. An index that belongs to none
// leaves the pointer null, so the caller must pass a valid one.
CMixOwnerTableBase& CRoutingTables::GetTable(SUnalignedUInt16 uTable)
{
    CMixOwnerTableBase* pTable = nullptr;
    ForEachTable(
        [&](CMixOwnerTableBase& rTable) { pTable = rTable.GetTableObjectIndex() == uTable ? &rTable : pTable; });
    return *pTable;
}

EComplaint CRoutingTables::CheckRow(SUnalignedUInt16 uTable, const CMixKey& rKey)
{
    EComplaint eComplaint = eNONE;
    // The lambda is generic so that each table keeps its own row type, which selects the Check
    // overload. The key is looked up only in the table asked for.
    ForEachTable([&](const auto& rTable) {
        if (const auto* pRow = rTable.GetTableObjectIndex() == uTable ? rTable.GetRow(&rKey) : nullptr)
        {
            eComplaint = Check(*pRow);
        }
    });
    return eComplaint;
}

// The order matters: the errors come first and the two warnings last. A warning returned earlier
// would hide an error behind it, and MakeRules would then let the row through.
EComplaint CRoutingTables::Check(const CMixOwnerRow_CRout_Route& rRow) const
{
    if (rRow.m_SourceCriteria.Get().IsEmpty())
    {
        return eSOURCE_EMPTY;
    }
    const unsigned uType = ToMeaning(astROUTE_CRITERIA, rRow.m_PropertiesCriteria.Get()).m_uType;
    if (!CCallCriteria::IsValidCriteria(uType, rRow.m_ExpressionCriteria.Get()))
    {
        // A bad expression for the called or the calling TON gives 50030; for a property without
        // its own text it gives eCRITERIA_INVALID.
        return EComplaint{GetValueComplaints(uType).m_uCriteria};
    }
    if (rRow.m_Destination.Get().IsEmpty())
    {
        return eDESTINATION_EMPTY;
    }
    // Of several sources the first decides.
    const bool bRedirects = GetInterfaceType(rRow.m_Destination.Get()) == CCallInterfaceId::nINT_TYPE_SIPREDIRECT;
    if (bRedirects && GetInterfaceType(rRow.m_SourceCriteria.Get()) != CCallInterfaceId::nINT_TYPE_SIP)
    {
        return eREDIRECT_NOT_FROM_SIP;
    }
    if (!IsThere(MakeRule(rRow).m_destination))
    {
        return eNO_SUCH_DESTINATION;
    }
    return EachSourceCanCall(rRow) ? eNONE : eSOURCE_CANNOT_CALL;
}

// Lines and gateways come and go: of these, calls tell.
bool CRoutingTables::IsThere(const CCallInterfaceId& rDestination) const
{
    // Looks at the route rows as they stand and does not call Check on them. Check calls this
    // method, so two routes that lead to each other would otherwise recurse without end.
    switch (rDestination.GetType())
    {
    case CCallInterfaceId::nINT_TYPE_ROUTE:
        return std::ranges::any_of(Rows(m_routes), [&](const CMixOwnerRow_CRout_Route& rRow) {
            return MakeRule(rRow).HasSource(rDestination);
        });
    case CCallInterfaceId::nINT_TYPE_HUNT:
        return FindByName(m_hunts, rDestination.GetName()) != nullptr;
    default:
        return true;
    }
}

// Of a hunt's members one is enough. What leads on to other routes is not followed.
bool CRoutingTables::EachSourceCanCall(const CMixOwnerRow_CRout_Route& rRow) const
{
    const CCallRouteRule route = MakeRule(rRow);
    std::vector<CCallInterfaceId> vecDestinations{route.m_destination};
    if (route.m_destination.GetType() == CCallInterfaceId::nINT_TYPE_HUNT)
    {
        CCallHuntTable hunts;
        // Checking the hunts leads to IsThere but not back to this method, so there is no
        // recursion. A hunt whose row has an error is missing from the result, and the destination
        // then stays the hunt itself.
        MakeRules(m_hunts, hunts);
        const auto it = std::ranges::find(hunts, CString(route.m_destination.GetName()), &CCallHuntRule::m_strName);
        if (it != hunts.end())
        {
            // Trims the local copy as the final MakeRules does, so that sources are tested against
            // the members that will really be called.
            it->RemoveUnsupportedDestinations();
            vecDestinations = it->m_vecDestinations;
        }
    }
    // Every source that is a caller needs at least one destination it may call. If one of two
    // sources reaches a member and the other reaches none, the row gets the warning. A hunt left
    // without members fails for any such source, because any_of is false for an empty list.
    return std::ranges::all_of(route.m_vecSources, [&](const CCallInterfaceId& rSource) {
        return !rSource.IsCaller() || std::ranges::any_of(vecDestinations, [&](const CCallInterfaceId& rDestination) {
            return !rDestination.IsCaller() || rSource.MayCall(rDestination);
        });
    });
}

EComplaint CRoutingTables::Check(const CMixOwnerRow_CRout_MappingType& rRow) const
{
    const CString& rstrName = rRow.m_Name.Get();
    if (rstrName.IsEmpty())
    {
        return eNAME_EMPTY;
    }
    // Compares addresses: of two rows with the same name the first is accepted and the second is
    // taken to be the duplicate. The row passed in must therefore be the one in the table, not a
    // copy.
    if (FindByName(m_mappingTypes, rstrName) != &rRow)
    {
        return eNAME_TAKEN;
    }
    // One expression of this name is enough, whether or not it is valid. Without any, the type
    // makes no rule.
    return FindByName(m_mappingExpressions, rstrName) == nullptr ? eNO_MAPPING_EXPRESSION : eNONE;
}

EComplaint CRoutingTables::Check(const CMixOwnerRow_CRout_MappingExpression& rRow) const
{
    if (rRow.m_Name.Get().IsEmpty())
    {
        return eNAME_EMPTY;
    }
    // The expression does not say what it tests or writes; only the type of the same name does.
    // Hence neither text can be judged before the type is found.
    const CMixOwnerRow_CRout_MappingType* pType = FindByName(m_mappingTypes, rRow.m_Name.Get());
    if (pType == nullptr)
    {
        return eNO_MAPPING_TYPE;
    }
    const CCallMappingRule mapping = MakeRule(*pType);
    if (!CCallCriteria::IsValidCriteria(mapping.m_stTested.m_uType, rRow.m_Criteria.Get()))
    {
        return EComplaint{GetValueComplaints(mapping.m_stTested.m_uType).m_uCriteria};
    }
    if (!CCallTransformation::IsValidTransformation(mapping.m_stWritten.m_uType, rRow.m_Transformation.Get()))
    {
        return EComplaint{GetValueComplaints(mapping.m_stWritten.m_uType).m_uTransformation};
    }
    return eNONE;
}

EComplaint CRoutingTables::Check(const CMixOwnerRow_CRout_Hunt& rRow) const
{
    if (rRow.m_Name.Get().IsEmpty())
    {
        return eNAME_EMPTY;
    }
    if (rRow.m_Destinations.Get().IsEmpty())
    {
        return eDESTINATION_EMPTY;
    }
    // Not const, since finding out about unsupported destinations removes them from this temporary
    // rule.
    CCallHuntRule hunt = MakeRule(rRow);
    if (hunt.m_eAlgorithm == CCallHuntRule::eSIMULTANEOUS)
    {
        // Returns before the causes are looked at, so a simultaneous hunt may leave them empty.
        return hunt.RemoveUnsupportedDestinations() ? eNOT_ONLY_PHONES : eNONE;
    }
    if (rRow.m_Causes.Get().IsEmpty())
    {
        return eCAUSES_EMPTY;
    }
    // A warning, therefore tested after the empty causes, which are an error.
    const bool bAllThere =
        std::ranges::all_of(hunt.m_vecDestinations, [this](const CCallInterfaceId& rId) { return IsThere(rId); });
    return bAllThere ? eNONE : eNO_SUCH_DESTINATION;
}

// Appends in row order. For a row type without its own Check overload, the template in the class
// applies, which asks only for a name. A hunt with eNOT_ONLY_PHONES still makes its rule, one with
// eCAUSES_EMPTY does not.
template <typename TTable, typename TRule>
void CRoutingTables::MakeRules(const TTable& rRows, CRuleTable<TRule>& rRules) const
{
    for (const auto& rRow : Rows(rRows))
    {
        if (const EComplaint eComplaint = Check(rRow); !IsError(eComplaint))
        {
            rRules.AppendRule(MakeRule(rRow));
        }
    }
}

void CRoutingTables::AddExpressions(CCallMappingRule& rMapping) const
{
    for (const CMixOwnerRow_CRout_MappingExpression& rRow : Rows(m_mappingExpressions))
    {
        // Expressions are checked one by one, so a bad one is left out while its mapping and the
        // others stay. If none passes, the mapping remains with an empty list.
        if (rRow.m_Name.Get() == rMapping.m_strName && Check(rRow) == eNONE)
        {
            CCallMappingRule::SMappingExpression& rstExpression = rMapping.m_vecExpressions.emplace_back();
            // The property type comes from the mapping, as the row has only the text.
            rstExpression.m_criteria.SetExpression(rMapping.m_stTested.m_uType, rRow.m_Criteria.Get());
            rstExpression.m_transformation = {rRow.m_Transformation.Get()};
            rstExpression.m_vecSubMappings = SplitList(rRow.m_SubMappings.Get());
        }
    }
}

// Takes two passes: first the rules of each table, then what needs finished rules, namely the
// expressions and the trimming. The tables are named one by one because the mapping expressions
// make no list here. Names are appended to rvecTrimmedHunts, which is not cleared.
SRoutingRules CRoutingTables::MakeRules(std::vector<CString>& rvecTrimmedHunts) const
{
    SRoutingRules stRules;
    MakeRules(m_routes, stRules.m_routes);
    MakeRules(m_mappingTypes, stRules.m_mappings);
    MakeRules(m_hunts, stRules.m_hunts);
    MakeRules(m_signalingProperties, stRules.m_signalingProperties);
    MakeRules(m_sipHeadersTranslations, stRules.m_sipHeadersTranslations);
    MakeRules(m_callPropertiesTranslations, stRules.m_callPropertiesTranslations);
    MakeRules(m_sipRedirects, stRules.m_sipRedirects);

    for (CCallMappingRule& rMapping : stRules.m_mappings)
    {
        AddExpressions(rMapping);
    }
    for (CCallHuntRule& rHunt : stRules.m_hunts)
    {
        if (rHunt.RemoveUnsupportedDestinations())
        {
            rvecTrimmedHunts.push_back(rHunt.m_strName);
        }
    }
    return stRules;
}

} // namespace JxTech
