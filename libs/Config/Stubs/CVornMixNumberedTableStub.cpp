#include "Config/Stubs/CVornMixNumberedTableStub.h"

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

JxResult CVornMixNumberedTableStub::Initialize(CVornProvisionSupplier* pSupplier, SUnalignedUInt16 uTable,
                                               CCountRows countRows, CShowRow showRow)
{
    m_uTable = uTable;
    m_countRows = std::move(countRows);
    m_showRow = std::move(showRow);
    return m_stub.Initialize(uTable, pSupplier, this, this);
}

JxResult CVornMixNumberedTableStub::GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow,
                                                     SUnalignedUInt16 uColumnar, CMixValue& rValue)
{
    // The columns are numbered on from the index.
    const size_t uCell = uColumnar - GetMixObject(uTable).GetIndexes()[0] - 1;
    const CCells cells = m_showRow(ToRow(rRow) - 1);
    if (uCell >= cells.size())
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    rValue = cells[uCell];
    return resS_OK;
}

bool CVornMixNumberedTableStub::HasRow(const CMixKey& rKey) const
{
    return ToRow(rKey) >= 1 && ToRow(rKey) <= m_countRows();
}

JxResult CVornMixNumberedTableStub::GoTo(size_t uRow, CMixKey& rKey, bool& rbEnd) const
{
    CMixKey key(m_uTable);
    key[0]->SetUInt32(static_cast<uint32_t>(uRow));
    rbEnd = !HasRow(key);
    if (!rbEnd)
    {
        rKey = key;
    }
    return resS_OK;
}

JxResult CVornMixNumberedTableStub::GetNextRowKey(CMixKey& rKey, bool& rbEnd)
{
    return HasRow(rKey) ? GoTo(ToRow(rKey) + 1, rKey, rbEnd) : resFE_MIX_ENTRY_NOT_FOUND;
}

JxResult CVornMixNumberedTableStub::GetPreviousRowKey(CMixKey& rKey, bool& rbEnd)
{
    return HasRow(rKey) ? GoTo(ToRow(rKey) - 1, rKey, rbEnd) : resFE_MIX_ENTRY_NOT_FOUND;
}

JxResult CVornMixNumberedTableStub::GetRowExistence(const CMixKey& rKey, bool& rbExists)
{
    rbExists = HasRow(rKey);
    return resS_OK;
}

JxResult CVornMixNumberedTableStub::GetTableSize(unsigned& ruSize)
{
    ruSize = static_cast<unsigned>(m_countRows());
    return resS_OK;
}

} // namespace JxTech
