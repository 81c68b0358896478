#include "RuleTables/CRuleProvisionSupplier.h"

#include "Config/SavedObjects.h"
#include "Mix/MixTableUtilities.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr int32_t nMODIFIED_YES = 100;
constexpr int32_t nMODIFIED_NO = 200;
constexpr int32_t nNO_OP = 0;

struct SRowAction
{
    std::string_view m_column;
    decltype(&MixTableRowUp) m_pfnAct;
};
constexpr SRowAction ms_astROW_ACTIONS[] = {
    {"Up", &MixTableRowUp}, {"Down", &MixTableRowDown}, {"Insert", &MixTableRowInsert}, {"Delete", &MixTableRowDelete}};

std::string_view GetColumnName(SUnalignedUInt16 uTable, SUnalignedUInt16 uColumnar)
{
    return GetMixObject(uColumnar).GetIdentifier().substr(GetMixObject(uTable).GetIdentifier().size());
}

// Null for a column that holds a value.
const SRowAction* FindRowAction(SUnalignedUInt16 uTable, SUnalignedUInt16 uColumnar)
{
    const auto it = std::ranges::find(ms_astROW_ACTIONS, GetColumnName(uTable, uColumnar), &SRowAction::m_column);
    return it != std::end(ms_astROW_ACTIONS) ? it : nullptr;
}

std::vector<CMixValue> ReadCells(const CMixOwnerRowBase& rRow)
{
    std::vector<CMixValue> vecCells;
    for (const SUnalignedUInt16 uColumnar : rRow.GetTable()->GetInformation().GetColumnars())
    {
        rRow.GetValue(uColumnar, false, nullptr, &vecCells.emplace_back());
    }
    return vecCells;
}

// Past the checks, which would take each cell for an edit. A cell is a text or an enumerated value.
void WriteCells(CMixOwnerRowBase& rRow, const std::vector<CMixValue>& rvecCells)
{
    auto itValue = rvecCells.begin();
    for (const SUnalignedUInt16 uColumnar : rRow.GetTable()->GetInformation().GetColumnars())
    {
        const CMixValue& rValue = *itValue++;
        CMixOwnerColumnarBase* const pCell = rRow.GetColumnar(uColumnar);
        if (rValue.GetValueType() == eMIX_VT_OCTETSTRING)
        {
            static_cast<CMixOwnerStringColumnar*>(pCell)->Set(CString(rValue.GetText()), true);
        }
        else
        {
            static_cast<CMixOwnerInt32Columnar*>(pCell)->Set(rValue.GetInt32(), true);
        }
    }
}

JxResult ReplaceRows(CMixOwnerTableBase& rTable, const std::vector<std::vector<CMixValue>>& rvecRows)
{
    if (const JxResult res = rTable.InternalDeleteAllRows(rTable.GetTableObjectIndex(), true, false, false, nullptr);
        !JX_ASSERT(JxSucceeded(res)))
    {
        return res;
    }
    for (const std::vector<CMixValue>& rvecCells : rvecRows)
    {
        if (const JxResult res = MixTableAppendRow(rTable); !JX_ASSERT(JxSucceeded(res)))
        {
            return res;
        }
        WriteCells(*rTable.GetRowAt(rTable.GetRowCount() - 1), rvecCells);
    }
    return resS_OK;
}

} // namespace

// The snapshot

void CRuleProvisionSupplier::BeginEdit()
{
    if (!m_bConfigModified)
    {
        SaveConfig();
        m_bConfigModified = true;
    }
}

JxResult CRuleProvisionSupplier::Edit(const auto& change)
{
    const bool bWasModified = m_bConfigModified;
    BeginEdit();
    const JxResult res = change();
    if (JxFailed(res) && !bWasModified)
    {
        EndEdits();
    }
    return res;
}

void CRuleProvisionSupplier::EndEdits()
{
    m_bConfigModified = false;
    for (STable& rst : m_vecTables)
    {
        rst.m_vecSavedRows.clear();
    }
}

void CRuleProvisionSupplier::SaveConfig()
{
    for (STable& rst : m_vecTables)
    {
        for (unsigned u = 0; u < rst.m_pTable->GetRowCount(); ++u)
        {
            rst.m_vecSavedRows.push_back(ReadCells(*rst.m_pTable->GetRowAt(u)));
        }
    }
}

JxResult CRuleProvisionSupplier::RestoreConfig()
{
    for (const STable& rst : m_vecTables)
    {
        if (const JxResult res = ReplaceRows(*rst.m_pTable, rst.m_vecSavedRows); JxFailed(res))
        {
            return res;
        }
    }
    return resS_OK;
}

JxResult CRuleProvisionSupplier::RollbackConfig()
{
    const JxResult res = m_bConfigModified ? RestoreConfig() : resS_OK;
    if (JxSucceeded(res))
    {
        EndEdits();
    }
    return res;
}

// Requests

const CRuleProvisionSupplier::STable* CRuleProvisionSupplier::FindTable(SUnalignedUInt16 uTable) const
{
    const auto it =
        std::ranges::find(m_vecTables, uTable, [](const STable& rst) { return rst.m_pTable->GetTableObjectIndex(); });
    return it != m_vecTables.end() ? &*it : nullptr;
}

void CRuleProvisionSupplier::SwapRows(CMixOwnerRowBase* pFirst, CMixOwnerRowBase* pSecond)
{
    const CCells first = ReadCells(*pFirst);
    WriteCells(*pFirst, ReadCells(*pSecond));
    WriteCells(*pSecond, first);
}

JxResult CRuleProvisionSupplier::ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey,
                                                  SUnalignedUInt16 uColumnar, const CMixValue& rOld, CMixValue& rNew,
                                                  CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing)
{
    const bool bEdit = !bRegistering && !bInitializing && !rReply.m_bValidateOnly;
    if (const SRowAction* const pstAction = FindRowAction(uTable, uColumnar))
    {
        const bool bAct = bEdit && rNew.GetInt32() != nNO_OP;
        rNew.SetInt32(nNO_OP);
        return bAct ? Edit([&] { return pstAction->m_pfnAct(rKey, &SwapRows, *FindTable(uTable)->m_pTable); })
                    : resS_OK;
    }

    // A row begins with empty texts, also where nobody may write one.
    if (rNew.GetValueType() == eMIX_VT_OCTETSTRING && !(bRegistering && rNew.GetText().empty()))
    {
        if (const JxResult res = CheckText(uColumnar, CString(rNew.GetText()), rReply, bInitializing); JxFailed(res))
        {
            return res;
        }
    }
    if (bEdit && rOld != rNew)
    {
        BeginEdit();
    }
    return resS_OK;
}

JxResult CRuleProvisionSupplier::ValidateAllRowsDeletion(SUnalignedUInt16 uTable, CVornConfigRequestInfo& rReply)
{
    if (!rReply.m_bValidateOnly && FindTable(uTable)->m_pTable->GetRowCount() != 0)
    {
        BeginEdit();
    }
    return resS_OK;
}

JxResult CRuleProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue&, CVornConfigRequestInfo&)
{
    if (uCommand == m_stObjects.m_uRollbackConfig)
    {
        return RollbackConfig();
    }
    if (uCommand == m_stObjects.m_uApplyConfig)
    {
        const JxResult res = m_bConfigModified ? ApplyConfig() : resS_OK;
        if (JxSucceeded(res))
        {
            EndEdits();
        }
        return res;
    }
    const auto it = std::ranges::find(m_vecTables, uCommand, &STable::m_uInsertCommand);
    return it != m_vecTables.end() ? Edit([&] { return MixTableAppendRow(*it->m_pTable); }) : resFE_MIX_NOT_SUPPORTED;
}

JxResult CRuleProvisionSupplier::GetScalarValue(SUnalignedUInt16, CMixValue& rValue)
{
    rValue.SetInt32(m_bConfigModified ? nMODIFIED_YES : nMODIFIED_NO);
    return resS_OK;
}

// Export

void CRuleProvisionSupplier::ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines)
{
    const STable* const pst = FindTable(uTable);
    if (pst == nullptr)
    {
        return; // Not every unit has every table of its group.
    }
    rvecLines.Append(MakeCommandLine(uTable, szMIX_PRIMITIVE_DELETEALLROWS));
    for (unsigned u = 0; u < pst->m_pTable->GetRowCount(); ++u)
    {
        rvecLines.Append(MakeCommandLine(pst->m_uInsertCommand));
    }
}

void CRuleProvisionSupplier::ExportCommands(CVector<CVornConfigCommandId>& rvecLines)
{
    rvecLines.Append(MakeCommandLine(m_stObjects.m_uApplyConfig));
}

// An unfinished row has texts empty that must not be. The new row has them empty anyway.
bool CRuleProvisionSupplier::MayExport(const CVornConfigCommandId& rLine)
{
    if (rLine.GetKind() != CVornConfigCommandId::EKind::eASSIGNMENT || !rLine.GetText().IsEmpty())
    {
        return true;
    }
    for (const STable& rst : m_vecTables)
    {
        for (const SUnalignedUInt16 uColumnar : rst.m_pTable->GetInformation().GetColumnars())
        {
            if (GetColumnName(rst.m_pTable->GetTableObjectIndex(), uColumnar) == rLine.GetObject().m_strColumn.View())
            {
                CVornConfigRequestInfo reply;
                return JxSucceeded(CheckText(uColumnar, {}, reply, false));
            }
        }
    }
    return true;
}

} // namespace JxTech
