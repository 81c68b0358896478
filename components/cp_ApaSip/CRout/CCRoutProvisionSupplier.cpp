#include "CRout/CCRoutProvisionSupplier.h"

#include "ApaSip/CApaSipProvisionUtility.h"
#include "CRout/RoutingText.h"
#include "Config/CVornCatalogManager.h"
#include "Config/CVornConfigurable.h"
#include "Config/SavedObjects.h"
#include "Mix/CMixRequest.h"
#include "Mix/MixTableUtilities.h"

namespace JxTech
{

namespace
{

using namespace MixObject;

constexpr SVornMsgInfo ms_stHUNT_DESTINATION_REMOVED{"UnsupportedHuntDestinationRemoved", 30, eSEV_WARNING};
constexpr SVornMsgInfo ms_stAPPLY_HAS_WARNINGS{"ApplyConfigHasWarnings", 40, eSEV_WARNING};

// The objects that belong to one rule table. Its columns are numbered in a row: the index, those that make the rule
// (in the same order in the status table), ConfigStatus, and the actions.
struct SRuleTable
{
    SUnalignedUInt16 m_uTable;
    SUnalignedUInt16 m_uConfigStatus;
    SUnalignedUInt16 m_uStatusTable;
    SUnalignedUInt16 m_uInsertCommand;
    SUnalignedUInt16 m_uDeleteAllCommand;

    SUnalignedUInt16 GetFirstColumn() const { return GetMixObject(m_uTable).GetIndexes()[0] + 1; }
};

constexpr SRuleTable ms_astRULE_TABLES[] = {
    {CRoutRoute, CRoutRouteConfigStatus, CRoutRouteStatus, CRoutInsertRoute, CRoutDeleteAllRoutes},
    {CRoutMappingType, CRoutMappingTypeConfigStatus, CRoutMappingTypeStatus, CRoutInsertMappingType,
     CRoutDeleteAllMappingTypes},
    {CRoutMappingExpression, CRoutMappingExpressionConfigStatus, CRoutMappingExpressionStatus,
     CRoutInsertMappingExpression, CRoutDeleteAllMappingExpressions},
    {CRoutHunt, CRoutHuntConfigStatus, CRoutHuntStatus, CRoutInsertHunt, CRoutDeleteAllHunts},
    {CRoutSignalingProperties, CRoutSignalingPropertiesConfigStatus, CRoutSignalingPropertiesStatus,
     CRoutInsertSignalingProperties, CRoutDeleteAllSignalingProperties},
    {CRoutSipHeadersTranslation, CRoutSipHeadersTranslationConfigStatus, CRoutSipHeadersTranslationStatus,
     CRoutInsertSipHeadersTranslation, CRoutDeleteAllSipHeadersTranslations},
    {CRoutCallPropertiesTranslation, CRoutCallPropertiesTranslationConfigStatus, CRoutCallPropertiesTranslationStatus,
     CRoutInsertCallPropertiesTranslation, CRoutDeleteAllCallPropertiesTranslations},
    {CRoutSipRedirect, CRoutSipRedirectConfigStatus, CRoutSipRedirectStatus, CRoutInsertSipRedirect, 0},
};

// In the order of their columns.
constexpr decltype(&MixTableRowUp) ms_apfnROW_ACTIONS[] = {&MixTableRowUp, &MixTableRowDown, &MixTableRowInsert,
                                                           &MixTableRowDelete};

// The one that has this object in that role; null when none has.
const SRuleTable* FindRuleTable(SUnalignedUInt16 SRuleTable::*puRole, SUnalignedUInt16 uObject)
{
    const auto it = std::ranges::find(ms_astRULE_TABLES, uObject, puRole);
    return it != std::end(ms_astRULE_TABLES) ? it : nullptr;
}

JxResult StoreCell(CMixOwnerRowBase& rRow, SUnalignedUInt16 uColumnar, const CMixValue& rValue)
{
    return rRow.SetValue(uColumnar, &rValue, true, false, false, nullptr);
}

void SwapRows(CMixOwnerRowBase* pFirst, CMixOwnerRowBase* pSecond)
{
    const SRuleTable& rstTable = *FindRuleTable(&SRuleTable::m_uTable, pFirst->GetTable()->GetTableObjectIndex());
    for (SUnalignedUInt16 uColumnar = rstTable.GetFirstColumn(); uColumnar < rstTable.m_uConfigStatus; ++uColumnar)
    {
        CMixValue first;
        CMixValue second;
        pFirst->GetValue(uColumnar, false, nullptr, &first);
        pSecond->GetValue(uColumnar, false, nullptr, &second);
        StoreCell(*pFirst, uColumnar, second);
        StoreCell(*pSecond, uColumnar, first);
    }
}

JxResult DeleteAllRows(CMixOwnerTableBase& rTable)
{
    return rTable.InternalDeleteAllRows(rTable.GetTableObjectIndex(), true, false, false, nullptr);
}

// The configured rules that the router runs, as the cells of their rows.
std::vector<CRuleCells> ReadRules(CCallRouter& rRouter, const SRuleTable& rstTable)
{
    const CCallRouterLock router(rRouter);
    std::vector<CRuleCells> vecRows;
    for (unsigned u = 0, uCount = CountRules(router->GetRules(), rstTable.m_uStatusTable); u < uCount; ++u)
    {
        CRuleCells cells = ShowRule(router->GetRules(), rstTable.m_uStatusTable, u);
        if (rstTable.m_uTable == CRoutRoute)
        {
            if (cells.front().GetInt32() != CMixOwnerColumnar_CRout_RouteStatus_Type::eUser)
            {
                continue;
            }
            cells.erase(cells.begin());
        }
        vecRows.push_back(std::move(cells));
    }
    return vecRows;
}

// A list that was written without blanks may not fit its column with them.
void ShortenToFit(SUnalignedUInt16 uColumnar, CMixValue& rValue)
{
    if (rValue.GetValueType() == eMIX_VT_OCTETSTRING && !GetMixObject(uColumnar).IsWithinRanges(&rValue))
    {
        std::string strList(rValue.GetText());
        strList.erase(
            std::unique(strList.begin(), strList.end(), [](char cKept, char c) { return cKept == ',' && c == ' '; }),
            strList.end());
        rValue.SetText(strList);
    }
}

JxResult ReplaceRows(CMixOwnerTableBase& rTable, SUnalignedUInt16 uFirstColumn, std::vector<CRuleCells> vecRows)
{
    if (const JxResult res = DeleteAllRows(rTable); JxFailed(res))
    {
        return res;
    }
    for (CRuleCells& rCells : vecRows)
    {
        if (const JxResult res = MixTableAppendRow(rTable); JxFailed(res))
        {
            return res;
        }
        SUnalignedUInt16 uColumnar = uFirstColumn;
        for (CMixValue& rCell : rCells)
        {
            ShortenToFit(uColumnar, rCell);
            if (const JxResult res = StoreCell(*rTable.GetRowAt(rTable.GetRowCount() - 1), uColumnar++, rCell);
                JxFailed(res))
            {
                return res;
            }
        }
    }
    return resS_OK;
}

} // namespace

void CCRoutProvisionSupplier::InitializeObjects()
{
    if (!JX_ASSERT(JxSucceeded(m_spCallManager.CreateInstance(CLSID_CCallManager))))
    {
        return;
    }

    Add(m_configModifiedStatus, CRoutConfigModifiedStatus, this);
    Add(m_autoRoutingEnable);
    Add(m_autoRoutingCriteriaType);
    Add(m_autoRoutingIncomingMappings);
    Add(m_autoRoutingOutgoingMappings);
    Add(m_autoRoutingIncomingSignalingProperties);
    Add(m_autoRoutingOutgoingSignalingProperties);

    m_tables.ForEachTable([this](auto& rTable) { Add(rTable); });
    const CVector<CMixKey> vecLines =
        CApaSipProvisionUtility::GenerateLineKeys(CHardwareInfo::Instance()->GetLinesInfo());
    Add(m_autoRouting, &vecLines);

    Add(m_interfaceStatus, CRoutInterfaceStatus, m_rRouter, *m_spCallManager);
    static_assert(std::extent_v<decltype(m_aRuleStatus)> == std::size(ms_astRULE_TABLES));
    for (size_t u = 0; u < std::size(ms_astRULE_TABLES); ++u)
    {
        Add(m_aRuleStatus[u], ms_astRULE_TABLES[u].m_uStatusTable, m_rRouter, *m_spCallManager);
    }
    std::apply([this](auto&... rCommands) { (Add(rCommands), ...); }, m_commands);

    for (unsigned u = 0; u < m_autoRouting.GetRowCount(); ++u)
    {
        PassAutoRoute(*m_autoRouting.GetRowAt(u));
    }
}

void CCRoutProvisionSupplier::RefreshAndApplyConfig()
{
    const CMutexLock lock(GetMutex());
    if (JX_ASSERT(m_spCallManager))
    {
        m_spCallManager->RefreshInterfacesInfo();
        ApplyConfig();
    }
}

JxResult CCRoutProvisionSupplier::OnGetColumnarRequest(CMixGetColumnarRequest* pRequest)
{
    const CMutexLock lock(GetMutex());
    const SRuleTable* pstTable = FindRuleTable(&SRuleTable::m_uConfigStatus, pRequest->m_uColumnar);
    if (pstTable == nullptr)
    {
        return CVornProvisionSupplier::OnGetColumnarRequest(pRequest);
    }

    const CMixNormalKey key(pstTable->m_uTable, pRequest->m_pKey);
    const auto eComplaint =
        JxSucceeded(key.GetResult()) ? m_tables.CheckRow(pstTable->m_uTable, *key.Get()) : CRoutingTables::eNONE;
    CString strText;
    if (eComplaint != CRoutingTables::eNONE)
    {
        const CVornConfigurable& rService = *GetConfigurable();
        strText = CVornCatalogManager::Instance()->GetUiDisplayText(
            rService.GetComponentTextKey(), rService.GetTextKey(), eComplaint, rService.GetCatalogEntity());
    }
    pRequest->m_pValue->SetString(strText);
    return resS_OK;
}

JxResult CCRoutProvisionSupplier::ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey,
                                                   SUnalignedUInt16 uColumnar, const CMixValue&, CMixValue& rNew,
                                                   CVornConfigRequestInfo& rReply, bool, bool bInitializing)
{
    if (const JxResult res = CRoutingTables::CheckValue(uColumnar, rNew); JxFailed(res))
    {
        return bInitializing ? resFE_MIX_VALUE_OUT_OF_RANGE : res;
    }
    const SRuleTable* pstTable = FindRuleTable(&SRuleTable::m_uTable, uTable);
    if (pstTable == nullptr)
    {
        return resS_OK;
    }

    const bool bIsAction = uColumnar > pstTable->m_uConfigStatus;
    const bool bActs = bIsAction && rNew.GetBool();
    if (bIsAction)
    {
        rNew.SetInt32(0);
    }
    if (bInitializing || rReply.m_bValidateOnly)
    {
        return resS_OK;
    }
    const JxResult res =
        bActs
            ? ms_apfnROW_ACTIONS[uColumnar - pstTable->m_uConfigStatus - 1](rKey, &SwapRows, m_tables.GetTable(uTable))
            : resS_OK;
    m_bModified |= JxSucceeded(res);
    return res;
}

void CCRoutProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue& rNew,
                                          CVornConfigRequestInfo&, bool, bool)
{
    const auto text = [&] { return CString(rNew.GetText()); };
    switch (uScalar)
    {
    case CRoutAutoRoutingEnable:
        m_spCallManager->SetAutoRoutingEnable(rNew.GetBool());
        break;
    case CRoutAutoRoutingCriteriaType:
        m_spCallManager->SetAutoRoutingCriteriaType(rNew.GetInt32() == m_autoRoutingCriteriaType.eSipUsername
                                                        ? ICallRouter::eCRITERIA_SIP_USERNAME
                                                        : ICallRouter::eCRITERIA_E164);
        break;
    case CRoutAutoRoutingIncomingMappings:
        m_spCallManager->SetAutoRoutingConfig({.m_vecIncomingMappings = SplitList(text())});
        break;
    case CRoutAutoRoutingOutgoingMappings:
        m_spCallManager->SetAutoRoutingConfig({.m_vecOutgoingMappings = SplitList(text())});
        break;
    case CRoutAutoRoutingIncomingSignalingProperties:
        m_spCallManager->SetAutoRoutingConfig({.m_strIncomingSignalingProperties = text()});
        break;
    case CRoutAutoRoutingOutgoingSignalingProperties:
        m_spCallManager->SetAutoRoutingConfig({.m_strOutgoingSignalingProperties = text()});
        break;
    default:
        break;
    }
}

void CCRoutProvisionSupplier::ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16,
                                            const CMixValue&, const CMixValue&, CVornConfigRequestInfo&, bool,
                                            bool bInitializing)
{
    if (uTable == CRoutAutoRouting && !bInitializing)
    {
        PassAutoRoute(*m_autoRouting.GetRow(&rKey));
    }
}

void CCRoutProvisionSupplier::PassAutoRoute(const CMixOwnerRow_CRout_AutoRouting& rRow)
{
    CCallInterfaceId epId;
    if (!CApaSipProvisionUtility::LineNameToEpId(rRow.m_EpId.Get(), epId))
    {
        return;
    }
    const auto& rChoice = rRow.m_Autoroutable;
    const bool bAutoRoutable = rChoice.Get() == rChoice.eEnable || (rChoice.Get() == rChoice.eHardwareDependent &&
                                                                    epId.GetType() == CCallInterfaceId::nINT_TYPE_FXS);

    std::vector<CCallInterfaceId> vecGatewayIds;
    for (const CString& rstrGateway : SplitList(rRow.m_AutoRoutingGateway.Get()))
    {
        vecGatewayIds.emplace_back(rstrGateway, CCallInterfaceId::nINT_TYPE_SIP);
    }
    CCallInterfaceId dstId;
    ParseInterfaceId(rRow.m_AutoRoutingDestination.Get(), dstId);
    m_spCallManager->SetAutoRouteData(epId, bAutoRoutable, std::move(vecGatewayIds), dstId);
}

void CCRoutProvisionSupplier::InterfaceInfoChanged(const CCallInterfaceId& rEpId, const CString& rstrE164,
                                                   const CString& rstrUsername, const CString& rstrName)
{
    CMixKey_CRout_AutoRouting key;
    key.Set_EpId(rEpId.GetName());

    const CMutexLock lock(GetMutex());
    if (CMixOwnerRow_CRout_AutoRouting* pRow = m_autoRouting.GetRow(&key))
    {
        pRow->m_E164.Set(rstrE164, true);
        pRow->m_SipUsername.Set(rstrUsername, true);
        pRow->m_Name.Set(rstrName, true);
    }
}

JxResult CCRoutProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue&,
                                                 CVornConfigRequestInfo& rReply)
{
    if (const SRuleTable* pstTable = FindRuleTable(&SRuleTable::m_uInsertCommand, uCommand))
    {
        return MixTableAppendRow(m_tables.GetTable(pstTable->m_uTable));
    }
    if (const SRuleTable* pstTable = FindRuleTable(&SRuleTable::m_uDeleteAllCommand, uCommand))
    {
        m_bModified = true;
        return DeleteAllRows(m_tables.GetTable(pstTable->m_uTable));
    }
    if (uCommand == CRoutRollbackConfig)
    {
        return RollbackConfig();
    }
    if (uCommand == CRoutApplyConfig && !ApplyConfig())
    {
        BuildReply(rReply, ms_stAPPLY_HAS_WARNINGS);
    }
    return resS_OK;
}

bool CCRoutProvisionSupplier::ApplyConfig()
{
    std::vector<CString> vecTrimmedHunts;
    m_rRouter.ReplaceRules(m_tables.MakeRules(vecTrimmedHunts));
    m_bModified = false;

    // A router that has just been registered has no automatic routes yet.
    if (m_autoRoutingEnable.Get() == m_autoRoutingEnable.eEnable)
    {
        m_spCallManager->SetAutoRoutingEnable(true);
    }
    for (const CString& rstrHunt : vecTrimmedHunts)
    {
        GetConfigurable()->Notify(ms_stHUNT_DESTINATION_REMOVED, {rstrHunt});
    }
    return vecTrimmedHunts.empty();
}

JxResult CCRoutProvisionSupplier::RollbackConfig()
{
    for (const SRuleTable& rstTable : ms_astRULE_TABLES)
    {
        const JxResult res = ReplaceRows(m_tables.GetTable(rstTable.m_uTable), rstTable.GetFirstColumn(),
                                         ReadRules(m_rRouter, rstTable));
        if (JxFailed(res))
        {
            return res;
        }
    }
    m_bModified = false;
    return resS_OK;
}

void CCRoutProvisionSupplier::ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines)
{
    const SRuleTable* pstTable = FindRuleTable(&SRuleTable::m_uTable, uTable);
    if (!JX_ASSERT_MSG(pstTable != nullptr, "Missing table exportation for CRout"))
    {
        return;
    }
    const CMutexLock lock(GetMutex());
    rvecLines.Append(MakeCommandLine(uTable, szMIX_PRIMITIVE_DELETEALLROWS));
    const CVornConfigCommandId insert = MakeCommandLine(pstTable->m_uInsertCommand);
    rvecLines.Insert(rvecLines.GetSize(), m_tables.GetTable(uTable).GetRowCount(), &insert);
}

void CCRoutProvisionSupplier::ExportCommands(CVector<CVornConfigCommandId>& rvecLines)
{
    rvecLines.Append(MakeCommandLine(CRoutApplyConfig));
}

JxResult CCRoutProvisionSupplier::GetScalarValue(SUnalignedUInt16, CMixValue& rValue)
{
    using CStatus = CMixOwnerScalar_CRout_ConfigModifiedStatus;
    rValue.SetInt32(m_bModified ? CStatus::eYes : CStatus::eNo);
    return resS_OK;
}

JxResult CCRoutProvisionSupplier::SetScalarValue(SUnalignedUInt16, const CMixValue&, bool bRegistering, bool,
                                                 CVornConfigRequestInfo*)
{
    return bRegistering ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
}

} // namespace JxTech
