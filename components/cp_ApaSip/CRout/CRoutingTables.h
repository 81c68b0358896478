#pragma once

#include "CallRouter/CCallRouter.h"
#include "GeneratedDefs/CRout.h"

namespace JxTech
{

// The eight tables that the operator fills: what is wrong with a row, and the rules that the good ones make.
//
// Whoever uses them holds the supplier's mutex.
class CRoutingTables
{
public:
    // The number of a text in the catalog.
    enum EComplaint : uint16_t
    {
        eNONE = 0,
        eDESTINATION_EMPTY = 50000,
        eSOURCE_EMPTY = 50010,
        eNAME_EMPTY = 50020,
        eCRITERIA_INVALID = 50080, // Both have variants that name the values of a property.
        eTRANSFORMATION_INVALID = 50140,
        eCAUSES_EMPTY = 50150,
        eNO_MAPPING_TYPE = 50160,
        eNO_MAPPING_EXPRESSION = 50170,
        eNAME_TAKEN = 50180,
        eNOT_ONLY_PHONES = 50300, // A warning: the row makes its rule, without the others.
        eREDIRECT_NOT_FROM_SIP = 50310,
        eSOURCE_CANNOT_CALL = 50320, // A warning: calls from other sources go on.
        eNO_SUCH_DESTINATION = 50330 // A warning: without the row another route would take its calls.
    };

    // resFE_MIX_SYNTAX or resFE_MIX_VALUE_OUT_OF_RANGE for a text that this column of the group cannot take.
    static JxResult CheckValue(SUnalignedUInt16 uColumnar, const CMixValue& rValue);

    template <typename TVisit>
    void ForEachTable(const TVisit& visit)
    {
        visit(m_routes);
        visit(m_mappingTypes);
        visit(m_mappingExpressions);
        visit(m_hunts);
        visit(m_signalingProperties);
        visit(m_sipHeadersTranslations);
        visit(m_callPropertiesTranslations);
        visit(m_sipRedirects);
    }
    CMixOwnerTableBase& GetTable(SUnalignedUInt16 uTable); // One of the eight.

    EComplaint CheckRow(SUnalignedUInt16 uTable, const CMixKey& rKey); // None when there is no such row.

    // The names are those of ring groups that have lost members.
    SRoutingRules MakeRules(std::vector<CString>& rvecTrimmedHunts) const;

private:
    EComplaint Check(const CMixOwnerRow_CRout_Route& rRow) const;
    bool EachSourceCanCall(const CMixOwnerRow_CRout_Route& rRow) const;
    bool IsThere(const CCallInterfaceId& rDestination) const;
    EComplaint Check(const CMixOwnerRow_CRout_MappingType& rRow) const;
    EComplaint Check(const CMixOwnerRow_CRout_MappingExpression& rRow) const;
    EComplaint Check(const CMixOwnerRow_CRout_Hunt& rRow) const;
    template <typename TRow>
    EComplaint Check(const TRow& rRow) const
    {
        return rRow.m_Name.Get().IsEmpty() ? eNAME_EMPTY : eNONE;
    }

    template <typename TTable, typename TRule>
    void MakeRules(const TTable& rRows, CRuleTable<TRule>& rRules) const;
    void AddExpressions(CCallMappingRule& rMapping) const;

    CMixOwnerTable_CRout_Route m_routes;
    CMixOwnerTable_CRout_MappingType m_mappingTypes;
    CMixOwnerTable_CRout_MappingExpression m_mappingExpressions;
    CMixOwnerTable_CRout_Hunt m_hunts;
    CMixOwnerTable_CRout_SignalingProperties m_signalingProperties;
    CMixOwnerTable_CRout_SipHeadersTranslation m_sipHeadersTranslations;
    CMixOwnerTable_CRout_CallPropertiesTranslation m_callPropertiesTranslations;
    CMixOwnerTable_CRout_SipRedirect m_sipRedirects;
};

} // namespace JxTech
