#include "CRout/CRoutingStatusTable.h"

#include "GeneratedDefs/CRout.h"
#include "Mix/CMixManager.h"

namespace JxTech
{

namespace
{

// 0, which no row has, for what is no number.
uint32_t ToRow(const CMixValue& rIndex)
{
    CMixValue number;
    number.SetValue(&rIndex, eMIX_VT_UINT32);
    return number.GetUInt32();
}

uint32_t ToRow(const CMixKey& rKey)
{
    return rKey.IsEmpty() ? 0 : ToRow(*rKey[0]);
}

} // namespace

JxResult CRoutingStatusTable::Initialize(CVornProvisionSupplier* pSupplier, SUnalignedUInt16 uTable,
                                         CCallRouter& rRouter, ICallManager& rCallManager)
{
    m_uTable = uTable;
    m_pRouter = &rRouter;
    m_pCallManager = &rCallManager;
    return m_stub.Initialize(uTable, pSupplier, this, this);
}

unsigned CRoutingStatusTable::CountRows() const
{
    if (m_uTable == MixObject::CRoutInterfaceStatus)
    {
        return m_pCallManager->GetNumberOfInterfaces();
    }
    const CCallRouterLock router(m_pRouter);
    return CountRules(router->GetRules(), m_uTable);
}

CRuleCells CRoutingStatusTable::ShowRow(unsigned uPosition) const
{
    if (m_uTable == MixObject::CRoutInterfaceStatus)
    {
        const std::vector<CCallInterfaceId> vecIds = m_pCallManager->GetInterfaceIds();
        CRuleCells cells;
        if (uPosition < vecIds.size())
        {
            cells.emplace_back().SetString(vecIds[uPosition].ToString());
        }
        return cells;
    }
    const CCallRouterLock router(m_pRouter);
    return ShowRule(router->GetRules(), m_uTable, uPosition);
}

JxResult CRoutingStatusTable::GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow,
                                               SUnalignedUInt16 uColumnar, CMixValue& rValue)
{
    // The columns are numbered on from the index.
    const size_t uCell = uColumnar - GetMixObject(uTable).GetIndexes()[0] - 1;
    const CRuleCells cells = ShowRow(ToRow(rRow) - 1);
    if (uCell >= cells.size())
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    rValue = cells[uCell];
    return resS_OK;
}

bool CRoutingStatusTable::HasRow(const CMixKey& rKey) const
{
    return ToRow(rKey) >= 1 && ToRow(rKey) <= CountRows();
}

JxResult CRoutingStatusTable::GoTo(uint32_t uRow, CMixKey& rKey, bool& rbEnd) const
{
    CMixKey key(m_uTable);
    key[0]->SetUInt32(uRow);
    rbEnd = !HasRow(key);
    if (!rbEnd)
    {
        rKey = key;
    }
    return resS_OK;
}

JxResult CRoutingStatusTable::GetNextRowKey(CMixKey& rKey, bool& rbEnd)
{
    return HasRow(rKey) ? GoTo(ToRow(rKey) + 1, rKey, rbEnd) : resFE_MIX_ENTRY_NOT_FOUND;
}

JxResult CRoutingStatusTable::GetPreviousRowKey(CMixKey& rKey, bool& rbEnd)
{
    return HasRow(rKey) ? GoTo(ToRow(rKey) - 1, rKey, rbEnd) : resFE_MIX_ENTRY_NOT_FOUND;
}

JxResult CRoutingStatusTable::GetRowExistence(const CMixKey& rKey, bool& rbExists)
{
    rbExists = HasRow(rKey);
    return resS_OK;
}

JxResult CRoutingStatusTable::GetTableSize(unsigned& ruSize)
{
    ruSize = CountRows();
    return resS_OK;
}

} // namespace JxTech
