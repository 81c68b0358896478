#include "Config/Stubs/CVornMixTableStub.h"

#include "Config/Stubs/MixStubs.h"
#include "Mix/CMixManager.h"

namespace JxTech
{

namespace
{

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
    const unsigned uNbIndexes = GetMixObject(uTable).GetIndexes().GetSize();
    if (!JX_ASSERT(uNbIndexes == 1) ||
        !JX_ASSERT(pSupplier != nullptr && pImplementer != nullptr && m_pSupplier == nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    const CMixOwnerLock lock(pSupplier);
    m_pSupplier = pSupplier;
    m_pImplementer = pImplementer;
    m_uTable = uTable;
    m_vecSilentColumns = rvecSilentColumns;

    // Rows that were saved come first, with their cells.
    CVector<CMixKey> vecKeys;
    for (const CMixValue& rRow : rvecRows)
    {
        vecKeys.Append(ToKey(Normalize(rRow)));
    }
    const JxResult res = CMixManager::Instance()->RegisterTable(uTable, pSupplier, this, &vecKeys);
    if (JxFailed(res))
    {
        m_pSupplier = nullptr;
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
        CMixManager::Instance()->Unregister(m_uTable);
        m_pSupplier = nullptr;
    }
}

// Rows

CMixValue CVornMixTableStub::Normalize(const CMixValue& rRow) const
{
    CMixValue row(rRow);
    ConvertToDescribed(GetMixObject(m_uTable).GetIndexes()[0], row);
    return row;
}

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
    const CMixValue row = Normalize(rRow);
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
    const CMixKey key = ToKey(row);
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
    const CMixValue row = Normalize(rRow);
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
        vecNew.Append(Normalize(rRow));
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
    const CMixValue row = Normalize(rRow);
    return IsRowAt(FindPlace(row), row);
}

// Requests

const CMixValue* CVornMixTableStub::GetRow(const CMixKey* pKey) const
{
    const CMixValue* const pRow = (*pKey)[0];
    const unsigned uPlace = pRow == nullptr ? m_vecRows.GetSize() : FindPlace(*pRow);
    return pRow != nullptr && IsRowAt(uPlace, *pRow) ? m_vecRows[uPlace] : nullptr;
}

JxResult CVornMixTableStub::GetProperty(SUnalignedUInt16, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                        uint16_t uProperty, bool, void*, CMixValue* pValue)
{
    return GetRow(pKey) == nullptr ? resFE_MIX_ROW_NOT_FOUND : GetStubProperty(uColumnar, uProperty, pValue);
}

JxResult CVornMixTableStub::GetValue(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar, bool,
                                     void*, CMixValue* pValue)
{
    const CMixValue* const pRow = GetRow(pKey);
    if (pRow == nullptr)
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    if (uColumnar == GetMixObject(uTable).GetIndexes()[0])
    {
        *pValue = *pRow;
        return resS_OK;
    }
    const JxResult res = m_pImplementer->GetColumnarValue(uTable, CMixValue(*pRow), uColumnar, *pValue);
    return JxFailed(res) ? res : ConvertToDescribed(uColumnar, *pValue);
}

JxResult CVornMixTableStub::SetValue(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                     const CMixValue* pValue, bool bNotify, bool bRegistering, bool bValidateOnly,
                                     void* pInfo)
{
    const CMixValue* const pRow = GetRow(pKey);
    if (pRow == nullptr)
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    if (bValidateOnly)
    {
        return resS_OK;
    }
    // The implementer may delete the row.
    const JxResult res = m_pImplementer->SetColumnarValue(uTable, CMixValue(*pRow), uColumnar, *pValue, bRegistering,
                                                          false, static_cast<CVornConfigRequestInfo*>(pInfo));
    if (bRegistering)
    {
        return IsMixRangeFailure(res) ? res : resS_OK; // Who has no use for a first value still answers for the cell.
    }
    if (JxSucceeded(res) && bNotify && m_vecSilentColumns.Find(0, uColumnar) == m_vecSilentColumns.GetSize())
    {
        CMixManager::Instance()->OnColumnarModificationA(uTable, pKey, uColumnar);
    }
    return res;
}

JxResult CVornMixTableStub::InsertRow(SUnalignedUInt16, const CMixKey* pKey, bool, bool bRegistering, bool, void*)
{
    const CMixValue* const pRow = (*pKey)[0];
    return bRegistering && pRow != nullptr ? AddRow(*pRow) : resFE_MIX_ROW_INSERTION_REFUSED;
}

JxResult CVornMixTableStub::DeleteRow(SUnalignedUInt16, const CMixKey*, bool, bool, void*)
{
    return resFE_MIX_ROW_DELETION_REFUSED;
}

JxResult CVornMixTableStub::DeleteAllRows(SUnalignedUInt16, bool, bool, void*)
{
    return resFE_MIX_DELETE_ALL_REFUSED;
}

void CVornMixTableStub::ReadKey(unsigned uPlace, CMixKey* pKey, bool* pbEnd) const
{
    *pbEnd = uPlace >= m_vecRows.GetSize();
    if (!*pbEnd)
    {
        *pKey = ToKey(*m_vecRows[uPlace]);
    }
}

JxResult CVornMixTableStub::Step(int nStep, CMixKey* pKey, bool* pbEnd) const
{
    const CMixValue* const pRow = GetRow(pKey);
    if (pRow == nullptr)
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    // Before the first there is none either: the place wraps.
    ReadKey(static_cast<unsigned>(pRow - m_vecRows.begin()) + nStep, pKey, pbEnd);
    return resS_OK;
}

JxResult CVornMixTableStub::GetFirstRow(SUnalignedUInt16, bool, void*, CMixKey* pKey, bool* pbEnd)
{
    ReadKey(0, pKey, pbEnd);
    return resS_OK;
}

JxResult CVornMixTableStub::GetLastRow(SUnalignedUInt16, bool, void*, CMixKey* pKey, bool* pbEnd)
{
    ReadKey(m_vecRows.GetSize() - 1, pKey, pbEnd);
    return resS_OK;
}

JxResult CVornMixTableStub::GetNextRow(SUnalignedUInt16, bool, void*, CMixKey* pKey, bool* pbEnd)
{
    return Step(1, pKey, pbEnd);
}

JxResult CVornMixTableStub::GetPreviousRow(SUnalignedUInt16, bool, void*, CMixKey* pKey, bool* pbEnd)
{
    return Step(-1, pKey, pbEnd);
}

JxResult CVornMixTableStub::GetRowExistence(SUnalignedUInt16, const CMixKey* pKey, bool, void*, bool* pbExists)
{
    *pbExists = GetRow(pKey) != nullptr;
    return resS_OK;
}

JxResult CVornMixTableStub::GetTableSize(SUnalignedUInt16, bool, void*, unsigned* puSize)
{
    *puSize = m_vecRows.GetSize();
    return resS_OK;
}

} // namespace JxTech
