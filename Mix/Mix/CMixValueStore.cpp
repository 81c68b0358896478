#include "Mix/CMixValueStore.h"

namespace JxTech
{

namespace
{

// Replaces or adds.
void Store(CMap<SUnalignedUInt16, CMixValue>& rmapValues, SUnalignedUInt16 uObject, const CMixValue& rValue)
{
    CMixValue* pStored = rmapValues.FindPtr(uObject);
    if (pStored != nullptr || JxSucceeded(rmapValues.InsertKey(uObject, &pStored)))
    {
        *pStored = rValue;
    }
}

bool Take(CMap<SUnalignedUInt16, CMixValue>& rmapValues, SUnalignedUInt16 uObject, CMixValue& rValue, bool bRemove)
{
    CMixValue* const pStored = rmapValues.FindPtr(uObject);
    if (pStored == nullptr)
    {
        return false;
    }
    if (bRemove)
    {
        rValue = std::move(*pStored);
        rmapValues.EraseElement(uObject);
    }
    else
    {
        rValue = *pStored;
    }
    return true;
}

} // namespace

unsigned CMixValueStore::STable::Find(const CMixKey& rKey) const
{
    const SRow* const pLast = m_rows[m_uLastFound];
    if (pLast == nullptr || !(pLast->m_key == rKey))
    {
        m_uLastFound =
            m_rows.Find(0, rKey, [](const SRow& rRow, const CMixKey& rOther) { return rRow.m_key == rOther ? 0 : 1; });
    }
    return m_uLastFound;
}

void CMixValueStore::SetScalar(SUnalignedUInt16 uScalar, const CMixValue* pValue)
{
    Store(m_mapScalars, uScalar, *pValue);
}

bool CMixValueStore::GetScalar(SUnalignedUInt16 uScalar, CMixValue* pValue, bool bRemove)
{
    return Take(m_mapScalars, uScalar, *pValue, bRemove);
}

void CMixValueStore::SetColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                 const CMixValue* pValue)
{
    STable* const pTable = MakeTable(uTable);
    if (pTable == nullptr)
    {
        return;
    }
    unsigned uRow = pTable->Find(*pKey);
    if (uRow == pTable->m_rows.GetSize())
    {
        uRow = 0;
        if (JxFailed(pTable->m_rows.Insert(0, 1, nullptr)))
        {
            return;
        }
        pTable->m_rows[0]->m_key = *pKey;
        pTable->m_uLastFound = 0;
    }
    Store(pTable->m_rows[uRow]->m_mapValues, uColumnar, *pValue);
}

bool CMixValueStore::GetColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                 CMixValue* pValue, bool bRemove)
{
    STable* const pTable = m_mapTables.FindPtr(uTable);
    const unsigned uRow = pTable == nullptr ? 0 : pTable->Find(*pKey);
    SRow* const pRow = pTable == nullptr ? nullptr : pTable->m_rows[uRow];
    if (pRow == nullptr || !Take(pRow->m_mapValues, uColumnar, *pValue, bRemove))
    {
        return false;
    }
    if (bRemove && pRow->m_mapValues.IsEmpty())
    {
        pTable->m_rows.Erase(uRow);
        if (pTable->m_rows.IsEmpty())
        {
            m_mapTables.EraseElement(uTable);
        }
    }
    return true;
}

bool CMixValueStore::InsertRow(SUnalignedUInt16 uTable, const CMixKey* pKey)
{
    STable* const pTable = MakeTable(uTable);
    if (pTable == nullptr || pTable->Find(*pKey) != pTable->m_rows.GetSize())
    {
        return false;
    }
    return JxSucceeded(pTable->m_rows.Append(SRow{*pKey, {}}));
}

void CMixValueStore::RemoveTable(SUnalignedUInt16 uTable)
{
    m_mapTables.EraseElement(uTable);
}

const CMixValueStore::CRows* CMixValueStore::GetRows(SUnalignedUInt16 uTable) const
{
    const STable* const pTable = m_mapTables.FindPtr(uTable);
    return pTable == nullptr ? nullptr : &pTable->m_rows;
}

unsigned CMixValueStore::FindRow(SUnalignedUInt16 uTable, const CMixKey* pKey) const
{
    const STable* const pTable = m_mapTables.FindPtr(uTable);
    return pTable == nullptr ? 0 : pTable->Find(*pKey);
}

CMixValueStore::STable* CMixValueStore::MakeTable(SUnalignedUInt16 uTable)
{
    STable* pTable = m_mapTables.FindPtr(uTable);
    if (pTable == nullptr)
    {
        m_mapTables.InsertKey(uTable, &pTable);
    }
    return pTable;
}

} // namespace JxTech
