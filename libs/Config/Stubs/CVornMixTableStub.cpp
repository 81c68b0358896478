#include "Config/Stubs/CVornMixTableStub.h"

#include "Config/Stubs/MixStubs.h"
#include "Mix/CMixManager.h"

namespace JxTech
{

namespace
{

// In the type of the index column.
CMixValue Normalize(SUnalignedUInt16 uTable, const CMixValue& rRow)
{
    CMixValue row(rRow);
    ConvertToDescribed(GetMixObject(uTable).GetIndexes()[0], row);
    return row;
}

CMixKey ToKey(const CMixValue& rRow)
{
    CMixKey key;
    key.Append(rRow);
    return key;
}

} // namespace

// Registration

JxResult CVornMixTableStub::Initialize(SUnalignedUInt16 uTable, CVornProvisionSupplier* pSupplier,
                                       IVornMixTableImplementer* pImplementer, const CVector<CMixValue>& rvecRows,
                                       const CVector<SUnalignedUInt16>& rvecSilentColumns)
{
    const CMixOwnerLock lock(pSupplier);
    CVector<CMixKey> vecKeys;
    for (const CMixValue& rRow : rvecRows)
    {
        vecKeys.Append(ToKey(Normalize(uTable, rRow)));
    }
    // Rows that were saved come first, with their cells.
    const JxResult res = Register(uTable, pSupplier, pImplementer, this, vecKeys, rvecSilentColumns);
    if (JxFailed(res))
    {
        return res;
    }
    for (const CMixValue& rRow : rvecRows)
    {
        AddRow(rRow);
    }
    return resS_OK;
}

void CVornMixTableStub::Uninitialize()
{
    const CMixOwnerLock lock(m_pSupplier);
    if (m_pSupplier != nullptr)
    {
        SetAllRows({});
        CVornMixStatusTableStub::Uninitialize();
    }
}

// Rows

unsigned CVornMixTableStub::FindPlace(const CMixValue& rRow) const
{
    return m_vecRows.LowerBound(
        rRow, [](const CMixValue& rElement, const CMixValue& rOther) { return rElement.Compare(&rOther); });
}

bool CVornMixTableStub::IsRowAt(unsigned uPlace, const CMixValue& rRow) const
{
    return uPlace < m_vecRows.GetSize() && *m_vecRows[uPlace] == rRow;
}

JxResult CVornMixTableStub::AddRow(const CMixValue& rRow)
{
    const CMixOwnerLock lock(m_pSupplier);
    if (m_pSupplier == nullptr)
    {
        return resFE_MIX_NO_OWNER;
    }
    const CMixValue row = Normalize(m_uTable, rRow);
    const CMixKey key = ToKey(row);
    // A key outside the column's ranges would make the whole table unreadable.
    if (const JxResult res = key.CheckValidity(m_uTable); JxFailed(res))
    {
        return res;
    }
    const unsigned uPlace = FindPlace(row);
    if (IsRowAt(uPlace, row))
    {
        return resFE_MIX_DUPLICATE_ROW;
    }
    if (m_vecRows.GetSize() >= GetMixObject(m_uTable).GetMaxRowCount())
    {
        return resFE_MIX_TABLE_FULL;
    }
    m_vecRows.Insert(uPlace, 1, &row);
    CMixManager& rManager = *CMixManager::Instance();
    for (const SUnalignedUInt16 uColumnar : GetMixObject(m_uTable).GetColumnars())
    {
        rManager.RegisterColumnar(m_uTable, &key, uColumnar);
    }
    return rManager.OnRowInsertionA(m_uTable, &key);
}

JxResult CVornMixTableStub::DeleteRow(const CMixValue& rRow)
{
    const CMixOwnerLock lock(m_pSupplier);
    const CMixValue row = Normalize(m_uTable, rRow);
    const unsigned uPlace = FindPlace(row);
    if (!IsRowAt(uPlace, row))
    {
        return resFE_MIX_ENTRY_NOT_FOUND;
    }
    m_vecRows.Erase(uPlace);
    const CMixKey key = ToKey(row);
    return CMixManager::Instance()->OnRowDeletionA(m_uTable, &key);
}

void CVornMixTableStub::SetAllRows(const CVector<CMixValue>& rvecRows)
{
    const CMixOwnerLock lock(m_pSupplier);
    CVector<CMixValue> vecNew;
    for (const CMixValue& rRow : rvecRows)
    {
        vecNew.Append(Normalize(m_uTable, rRow));
    }
    const CVector<CMixValue> vecOld(m_vecRows);
    for (const CMixValue& rRow : vecOld)
    {
        if (vecNew.Find(0, rRow) == vecNew.GetSize())
        {
            DeleteRow(rRow);
        }
    }
    for (const CMixValue& rRow : vecNew)
    {
        AddRow(rRow); // Those that are there stay as they are.
    }
}

bool CVornMixTableStub::HasRow(const CMixValue& rRow) const
{
    const CMixOwnerLock lock(m_pSupplier);
    const CMixValue row = Normalize(m_uTable, rRow);
    return IsRowAt(FindPlace(row), row);
}

// Requests

JxResult CVornMixTableStub::InsertRow(SUnalignedUInt16, const CMixKey* pKey, bool, bool bRegistering, bool, void*)
{
    const CMixValue* const pRow = (*pKey)[0];
    return bRegistering && pRow != nullptr ? AddRow(*pRow) : resFE_MIX_ROW_INSERTION_REFUSED;
}

JxResult CVornMixTableStub::GetRowExistence(const CMixKey& rKey, bool& rbExists)
{
    rbExists = !rKey.IsEmpty() && IsRowAt(FindPlace(*rKey[0]), *rKey[0]);
    return resS_OK;
}

JxResult CVornMixTableStub::GetTableSize(unsigned& ruSize)
{
    ruSize = m_vecRows.GetSize();
    return resS_OK;
}

JxResult CVornMixTableStub::ReadKey(unsigned uPlace, CMixKey& rKey, bool& rbEnd) const
{
    rbEnd = uPlace >= m_vecRows.GetSize();
    if (!rbEnd)
    {
        rKey = ToKey(*m_vecRows[uPlace]);
    }
    return resS_OK;
}

JxResult CVornMixTableStub::Step(int nStep, CMixKey& rKey, bool& rbEnd) const
{
    const CMixValue* const pRow = std::as_const(rKey)[0];
    const unsigned uPlace = pRow == nullptr ? m_vecRows.GetSize() : FindPlace(*pRow);
    // Before the first there is none either: the place wraps.
    return pRow != nullptr && IsRowAt(uPlace, *pRow) ? ReadKey(uPlace + nStep, rKey, rbEnd) : resFE_MIX_ROW_NOT_FOUND;
}

} // namespace JxTech
