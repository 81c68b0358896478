#include "Mix/MixTableUtilities.h"

#include <optional>
#include <utility>

namespace JxTech
{

namespace
{

JxResult InsertRow(CMixOwnerTableBase& rTable, const CMixValue& rIndex)
{
    const CMixKey key(CVector<CMixValue>{rIndex});
    return rTable.InternalInsertRow(rTable.GetTableObjectIndex(), &key, true, false, false, false, nullptr);
}

JxResult DeleteRow(CMixOwnerTableBase& rTable, unsigned uPosition)
{
    CMixKey key;
    rTable.GetRowAt(uPosition)->GetKey(&key);
    return rTable.InternalDeleteRow(rTable.GetTableObjectIndex(), &key, true, false, false, nullptr);
}

// With the row behind it.
void SwapRows(CMixOwnerTableBase& rTable, unsigned uPosition, MixSwapRows pfnSwap)
{
    if (JX_ASSERT(pfnSwap != nullptr))
    {
        pfnSwap(rTable.GetRowAt(uPosition), rTable.GetRowAt(uPosition + 1));
    }
}

std::optional<unsigned> Find(const CMixOwnerTableBase& rTable, const CMixKey& rKey)
{
    int nWhere = 0;
    const unsigned uPosition = rTable.FindRow(&rKey, &nWhere);
    return nWhere == 0 ? std::optional(uPosition) : std::nullopt;
}

} // namespace

JxResult MixTableAppendRow(CMixOwnerTableBase& rTable)
{
    const CMixOwnerLock lock(rTable.GetValidator());
    CMixValue number;
    number.SetUInt32(1);
    if (rTable.GetRowCount() != 0)
    {
        CMixKey last;
        rTable.GetRowAt(rTable.GetRowCount() - 1)->GetKey(&last);
        number.SetUInt32(last[0]->GetUInt32() + 1);
    }
    return InsertRow(rTable, number);
}

JxResult MixTableRowInsert(const CMixKey& rKey, MixSwapRows pfnSwap, CMixOwnerTableBase& rTable)
{
    const CMixOwnerLock lock(rTable.GetValidator());
    const JxResult res = MixTableAppendRow(rTable);
    if (JxSucceeded(res))
    {
        for (unsigned u = rTable.GetRowCount() - 1; u > 0 && rTable.GetRowAt(u)->Compare(&rKey) != 0; --u)
        {
            SwapRows(rTable, u - 1, pfnSwap);
        }
    }
    return res;
}

JxResult MixTableRowDelete(const CMixKey& rKey, MixSwapRows pfnSwap, CMixOwnerTableBase& rTable)
{
    const CMixOwnerLock lock(rTable.GetValidator());
    const std::optional<unsigned> position = Find(rTable, rKey);
    if (!position)
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    for (unsigned u = *position; u + 1 < rTable.GetRowCount(); ++u)
    {
        SwapRows(rTable, u, pfnSwap);
    }
    return DeleteRow(rTable, rTable.GetRowCount() - 1);
}

JxResult MixTableRowUp(const CMixKey& rKey, MixSwapRows pfnSwap, CMixOwnerTableBase& rTable)
{
    const CMixOwnerLock lock(rTable.GetValidator());
    const std::optional<unsigned> position = Find(rTable, rKey);
    if (position.value_or(0) != 0)
    {
        SwapRows(rTable, *position - 1, pfnSwap);
    }
    return position ? resS_OK : resFE_MIX_ROW_NOT_FOUND;
}

JxResult MixTableRowDown(const CMixKey& rKey, MixSwapRows pfnSwap, CMixOwnerTableBase& rTable)
{
    const CMixOwnerLock lock(rTable.GetValidator());
    const std::optional<unsigned> position = Find(rTable, rKey);
    if (position && *position + 1 < rTable.GetRowCount())
    {
        SwapRows(rTable, *position, pfnSwap);
    }
    return position ? resS_OK : resFE_MIX_ROW_NOT_FOUND;
}

void UpdateTable(CMixOwnerTableBase& rTable, const CVector<CMixValue>& rvecValues)
{
    const CMixOwnerLock lock(rTable.GetValidator());
    for (unsigned u = 0; u < rTable.GetRowCount();)
    {
        CMixKey key;
        rTable.GetRowAt(u)->GetKey(&key);
        const bool bStays = rvecValues.Find(0, *key[0]) != rvecValues.GetSize();
        if (!bStays && !JX_ASSERT(JxSucceeded(DeleteRow(rTable, u))))
        {
            return;
        }
        u += bStays ? 1 : 0;
    }
    for (const CMixValue& rValue : rvecValues)
    {
        const CMixKey key(CVector<CMixValue>{rValue});
        JX_ASSERT(rTable.GetRow(&key) != nullptr || JxSucceeded(InsertRow(rTable, rValue)));
    }
}

} // namespace JxTech
