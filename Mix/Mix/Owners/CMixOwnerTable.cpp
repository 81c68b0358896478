/*
 * Keeps the rows of a table in a vector sorted by key and answers requests on them. A request
 * finds its row by binary search; InternalInsertRow and InternalDeleteRow ask the validator,
 * change the vector through Insert and Erase, then tell observers and the validator. Each such
 * change draws a new revision, which outdates the row positions remembered in keys. Requests hold
 * the validator's lock, and nested calls take it again. A null m_pValidator means that the table
 * is not registered.
 */
#include "Mix/Owners/CMixOwnerTable.h"

#include "Mix/CMixManager.h"

#include <atomic>

namespace JxTech
{

// Gives the first value of the key to the first index columnar, the second to the second, and so
// on. A null value ends it with resFE_MIX_ROW_NOT_FOUND, and the cells before it have been set by
// then.
JxResult CMixOwnerRowBase::Initialize(const CMixKey* pKey)
{
    unsigned uPosition = 0;
    for (SUnalignedUInt16 uColumnar : m_pTable->GetInformation().GetIndexes())
    {
        const CMixValue* const pValue = (*pKey)[uPosition++];
        const JxResult res = pValue == nullptr ? resFE_MIX_ROW_NOT_FOUND : GetColumnar(uColumnar)->SetKeyValue(*pValue);
        if (JxFailed(res))
        {
            return res;
        }
    }
    return resS_OK;
}

void CMixOwnerRowBase::GetKey(CMixKey* pKey) const
{
    const CMixObjectList indexes = m_pTable->GetInformation().GetIndexes();
    // The key is about to get other values, so a position remembered for the old ones must go.
    // ReadKey sets the new position after this call for the same reason.
    pKey->InvalidateRowPosition();
    pKey->EraseAll();
    pKey->ReserveCapacity(indexes.GetSize());
    for (SUnalignedUInt16 uColumnar : indexes)
    {
        CMixValue value;
        FindCell(uColumnar)->GetValue(uColumnar, false, nullptr, &value);
        pKey->Append(std::move(value));
    }
}

// Negative when the row sorts before the key. The first index that differs decides: row (3, 7)
// against key (3, 9) is equal in the first and smaller in the second. A null key value makes the
// row the greater one, so a key that ends early sorts before the rows that begin with it.
int CMixOwnerRowBase::Compare(const CMixKey* pKey) const
{
    unsigned uPosition = 0;
    for (SUnalignedUInt16 uColumnar : m_pTable->GetInformation().GetIndexes())
    {
        const CMixValue* const pValue = (*pKey)[uPosition++];
        const int nOrder = pValue == nullptr ? 1 : FindCell(uColumnar)->Compare(*pValue);
        if (nOrder != 0)
        {
            return nOrder;
        }
    }
    return 0;
}

// A columnar without a cell trips the assertion and gives resFE_MIX_INVALID_OBJECT, as in GetValue
// and SetValue below.
JxResult CMixOwnerRowBase::GetProperty(SUnalignedUInt16 uColumnar, uint16_t uProperty, bool bValidateOnly, void* pInfo,
                                       CMixValue* pValue) const
{
    const CMixOwnerColumnarBase* const pCell = FindCell(uColumnar);
    return JX_ASSERT(pCell != nullptr) ? pCell->GetProperty(uColumnar, uProperty, bValidateOnly, pInfo, pValue)
                                       : resFE_MIX_INVALID_OBJECT;
}

JxResult CMixOwnerRowBase::GetValue(SUnalignedUInt16 uColumnar, bool bValidateOnly, void* pInfo,
                                    CMixValue* pValue) const
{
    const CMixOwnerColumnarBase* const pCell = FindCell(uColumnar);
    return JX_ASSERT(pCell != nullptr) ? pCell->GetValue(uColumnar, bValidateOnly, pInfo, pValue)
                                       : resFE_MIX_INVALID_OBJECT;
}

JxResult CMixOwnerRowBase::SetValue(SUnalignedUInt16 uColumnar, const CMixValue* pValue, bool bNotify,
                                    bool bRegistering, bool bValidateOnly, void* pInfo)
{
    CMixOwnerColumnarBase* const pCell = GetColumnar(uColumnar);
    return JX_ASSERT(pCell != nullptr) ? pCell->SetValue(uColumnar, pValue, bNotify, bRegistering, bValidateOnly, pInfo)
                                       : resFE_MIX_INVALID_OBJECT;
}

// Registration

JxResult CMixOwnerTableBase::Initialize(SUnalignedUInt16 uTable, IMixOwnerValidator* pValidator,
                                        const CVector<CMixKey>* pvecInitialRows)
{
    // Locks through the parameter, since m_pValidator is not set yet.
    const CMixOwnerLock lock(pValidator);
    if (!JX_ASSERT(m_pValidator == nullptr))
    {
        return resFE_INVALID_STATE;
    }
    // The members and the revision are ready before RegisterTable, so that requests arriving
    // during registration find a working table.
    m_uTable = uTable;
    m_pValidator = pValidator;
    OnRowsChanged();
    JxResult res = CMixManager::Instance()->RegisterTable(uTable, pValidator, this, pvecInitialRows);
    if (JxFailed(res))
    {
        m_pValidator = nullptr;
        return res;
    }
    if (pvecInitialRows != nullptr)
    {
        for (const CMixKey& rKey : *pvecInitialRows)
        {
            // A row may be there already, from registration or because the list names it twice;
            // inserting it again would give resFE_MIX_DUPLICATE_ROW. The hooks stay off, but
            // observers are told.
            res = GetRow(&rKey) == nullptr ? InternalInsertRow(uTable, &rKey, true, false, false, false, nullptr)
                                           : resS_OK;
            JX_ASSERT(JxSucceeded(res));
        }
    }
    return resS_OK;
}

JxResult CMixOwnerTableBase::Uninitialize()
{
    const CMixOwnerLock lock(m_pValidator);
    if (m_pValidator == nullptr)
    {
        return resS_OK;
    }
    CMixKey key;
    // Each Erase moves the next row to position 0, so the loop ends when the table is empty.
    // Observers hear of the deletions while the table is still registered; the validator's hooks
    // are not called.
    while (ReadKey(0, &key))
    {
        Erase(key, 0, true);
    }
    m_pValidator = nullptr;
    return CMixManager::Instance()->Unregister(m_uTable);
}

// Finding rows

CMixObjectInformation CMixOwnerTableBase::GetInformation() const
{
    return GetMixObject(m_uTable);
}

void CMixOwnerTableBase::OnRowsChanged()
{
    // One counter for all tables: a key may have been to another one, or here before the service started anew.
    static std::atomic<uint64_t> ms_uLastRevision{0};
    // Atomic because each table locks only its own validator, which does not protect a counter
    // that tables share. The first revision handed out is 1.
    m_uRowsRevision = ++ms_uLastRevision;
}

// Returns the position of the row with *pnWhere 0, or the place where it would have to be inserted
// with *pnWhere -1. A position remembered under the current revision is returned without
// comparing, so a key whose values change must have its position invalidated.
unsigned CMixOwnerTableBase::FindRow(const CMixKey* pKey, int* pnWhere) const
{
    *pnWhere = 0;
    if (const std::optional<unsigned> position = pKey->GetRowPosition(m_uRowsRevision))
    {
        return *position;
    }
    // The search relies on the sorted order, so key cells must not change while their row is in
    // the vector. With rows 10, 20, 30 and key 25, the middle 1 is too small and uFirst becomes 2;
    // the middle 2 is too great and uEnd becomes 2; the place is 2.
    unsigned uFirst = 0;
    unsigned uEnd = m_vecRows.GetSize();
    while (uFirst < uEnd)
    {
        // Stays below uEnd, so GetRowAt does not return null here.
        const unsigned uMiddle = uFirst + (uEnd - uFirst) / 2;
        const int nOrder = GetRowAt(uMiddle)->Compare(pKey);
        if (nOrder == 0)
        {
            pKey->SetRowPosition(uMiddle, m_uRowsRevision);
            return uMiddle;
        }
        (nOrder < 0 ? uFirst : uEnd) = nOrder < 0 ? uMiddle + 1 : uMiddle;
    }
    *pnWhere = -1;
    return uFirst;
}

CMixOwnerRowBase* CMixOwnerTableBase::GetRow(const CMixKey* pKey) const
{
    int nWhere = 0;
    const unsigned uPosition = FindRow(pKey, &nWhere);
    return nWhere == 0 ? GetRowAt(uPosition) : nullptr;
}

// Null for a position past the end. Callers count on this when they pass a position that has
// wrapped below zero.
CMixOwnerRowBase* CMixOwnerTableBase::GetRowAt(unsigned uPosition) const
{
    return uPosition < m_vecRows.GetSize() ? m_vecRows[uPosition]->get() : nullptr;
}

// Leaves the key alone and returns false when there is no such row. Otherwise the key remembers
// its position, so that Step can go on from it without a search.
bool CMixOwnerTableBase::ReadKey(unsigned uPosition, CMixKey* pKey) const
{
    const CMixOwnerRowBase* const pRow = GetRowAt(uPosition);
    if (pRow != nullptr)
    {
        pRow->GetKey(pKey);
        pKey->SetRowPosition(uPosition, m_uRowsRevision);
    }
    return pRow != nullptr;
}

// Inserting and deleting

JxResult CMixOwnerTableBase::FindPlace(const CMixKey& rKey, unsigned* puPosition) const
{
    int nWhere = 0;
    *puPosition = FindRow(&rKey, &nWhere);
    if (nWhere == 0)
    {
        return resFE_MIX_DUPLICATE_ROW; // Also in a full table.
    }
    // With a maximum of 4, a table of 3 rows takes another one and a table of 4 does not.
    return m_vecRows.GetSize() < GetInformation().GetMaxRowCount() ? resS_OK : resFE_MIX_TABLE_FULL;
}

// Checks for a duplicate and for room, asks the validator if bHooks, inserts, then tells observers
// and last the validator. With bValidateOnly it stops before the insertion.
JxResult CMixOwnerTableBase::InternalInsertRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bNotify,
                                               bool bRegistering, bool bHooks, bool bValidateOnly, void* pInfo)
{
    JX_ASSERT(uTable == m_uTable);
    const CMixOwnerLock lock(m_pValidator);
    // The copy lets OnRowInserted reach the same validator even if a call in between clears
    // m_pValidator.
    IMixOwnerValidator* const pValidator = m_pValidator;
    if (pValidator == nullptr)
    {
        return resFE_MIX_NO_OWNER;
    }
    unsigned uPosition = 0;
    JxResult res = FindPlace(*pKey, &uPosition);
    if (JxSucceeded(res) && bHooks)
    {
        res = pValidator->OnValidateRowInsertion(uTable, *pKey, bRegistering, pInfo);
        if (JxSucceeded(res) && !bValidateOnly)
        {
            res = FindPlace(*pKey, &uPosition); // The check may have changed the rows.
        }
    }
    if (JxFailed(res) || bValidateOnly)
    {
        return res;
    }
    res = Insert(*pKey, uPosition);
    if (JxFailed(res))
    {
        return res;
    }
    if (bNotify)
    {
        CMixManager::Instance()->OnRowInsertionA(uTable, pKey);
    }
    if (bHooks)
    {
        pValidator->OnRowInserted(uTable, *pKey, bRegistering, pInfo);
    }
    return resS_OK;
}

JxResult CMixOwnerTableBase::Insert(const CMixKey& rKey, unsigned uPosition)
{
    std::unique_ptr<CMixOwnerRowBase> pRow;
    // Created before the vector is touched, so a failure here leaves the table as it was.
    JxResult res = CreateRow(&pRow, &rKey);
    if (JxFailed(res))
    {
        return res;
    }
    std::unique_ptr<CMixOwnerRowBase>* const pPlace = m_vecRows.Allocate(uPosition);
    if (pPlace == nullptr)
    {
        return resFE_OUT_OF_MEMORY;
    }
    // Allocate gives a place without an object in it, so the pointer is constructed there; an
    // assignment would try to release whatever the memory holds. Nothing may return between the
    // two steps.
    new (pPlace) std::unique_ptr<CMixOwnerRowBase>(std::move(pRow));
    OnRowsChanged();
    // Must follow OnRowsChanged, or the remembered position would be outdated at once.
    rKey.SetRowPosition(uPosition, m_uRowsRevision);

    for (SUnalignedUInt16 uColumnar : GetInformation().GetColumnars())
    {
        // The row is already in the vector, so requests for its cells during registration can find
        // it.
        res = CMixManager::Instance()->RegisterColumnar(m_uTable, &rKey, uColumnar);
        if (JxFailed(res))
        {
            // Nobody has been told of the new row yet, so it goes without hooks or notice.
            // Deleting by key finds it even if its position has changed meanwhile.
            InternalDeleteRow(m_uTable, &rKey, false, false, false, nullptr);
            return res;
        }
    }
    return resS_OK;
}

JxResult CMixOwnerTableBase::InternalDeleteRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bNotify, bool bHooks,
                                               bool bValidateOnly, void* pInfo)
{
    JX_ASSERT(uTable == m_uTable);
    const CMixOwnerLock lock(m_pValidator);
    IMixOwnerValidator* const pValidator = m_pValidator;
    if (pValidator == nullptr || GetRow(pKey) == nullptr)
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    if (bHooks)
    {
        // The validator can refuse here, before anything has changed.
        const JxResult res = pValidator->OnValidateRowDeletion(uTable, *pKey, pInfo);
        if (JxFailed(res))
        {
            return res;
        }
    }
    int nWhere = 0;
    // Looks again, because the check may have moved the row. If the revision is the same, the key
    // still knows the position and no search is needed.
    const unsigned uPosition = FindRow(pKey, &nWhere);
    if (bValidateOnly || nWhere != 0) // The check may have deleted it itself.
    {
        return resS_OK;
    }
    Erase(*pKey, uPosition, bNotify);
    if (bHooks)
    {
        pValidator->OnRowDeleted(uTable, *pKey, pInfo);
    }
    return resS_OK;
}

// The row is gone before observers hear of it, so rKey must be a key of its own and not part of
// the row.
void CMixOwnerTableBase::Erase(const CMixKey& rKey, unsigned uPosition, bool bNotify)
{
    m_vecRows.Erase(uPosition);
    OnRowsChanged();
    if (bNotify)
    {
        CMixManager::Instance()->OnRowDeletionA(m_uTable, &rKey);
    }
}

JxResult CMixOwnerTableBase::InternalDeleteAllRows(SUnalignedUInt16 uTable, bool bNotify, bool bHooks,
                                                   bool bValidateOnly, void* pInfo)
{
    JX_ASSERT(uTable == m_uTable);
    const CMixOwnerLock lock(m_pValidator);
    IMixOwnerValidator* const pValidator = m_pValidator;
    if (pValidator == nullptr)
    {
        return resFE_MIX_NO_OWNER;
    }
    CMixKey key;
    if (bHooks)
    {
        JxResult res = pValidator->OnValidateAllRowsDeletion(uTable, pInfo);
        // Every row is checked before the first is deleted, so one refusal leaves the whole table
        // in place.
        for (unsigned u = 0; JxSucceeded(res) && ReadKey(u, &key); ++u)
        {
            res = pValidator->OnValidateRowDeletion(uTable, key, pInfo);
        }
        if (JxFailed(res))
        {
            return res;
        }
    }
    if (bValidateOnly)
    {
        return resS_OK;
    }
    // As many as there are now: the service may make new ones in their place.
    for (unsigned u = GetRowCount(); u > 0 && ReadKey(GetRowCount() - 1, &key); --u)
    {
        // Taking the last row moves no other. A table that starts with three rows loses at most
        // three here, even if OnRowDeleted adds new ones, so the loop is sure to end.
        Erase(key, GetRowCount() - 1, bNotify);
        if (bHooks)
        {
            pValidator->OnRowDeleted(uTable, key, pInfo);
        }
    }
    if (bHooks)
    {
        pValidator->OnAllRowsDeleted(uTable, pInfo);
    }
    return resS_OK;
}

// Requests

JxResult CMixOwnerTableBase::GetProperty(SUnalignedUInt16, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                         uint16_t uProperty, bool bValidateOnly, void* pInfo, CMixValue* pValue)
{
    const CMixOwnerLock lock(m_pValidator);
    // A missing row is an error here; unlike GetValue, reading a property does not insert it.
    const CMixOwnerRowBase* const pRow = GetRow(pKey);
    return pRow == nullptr ? resFE_MIX_ROW_NOT_FOUND
                           : pRow->GetProperty(uColumnar, uProperty, bValidateOnly, pInfo, pValue);
}

JxResult CMixOwnerTableBase::GetValue(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                      bool bValidateOnly, void* pInfo, CMixValue* pValue)
{
    const CMixOwnerLock lock(m_pValidator);
    const CMixOwnerRowBase* pRow = GetRow(pKey);
    const bool bMissing = pRow == nullptr;
    if (bMissing)
    {
        // Under these two rules, reading a missing row creates it.
        const EMixRowInsertion eRule = GetInformation().GetRowInsertionRule();
        if (eRule != eMIX_INSERTION_READ && eRule != eMIX_INSERTION_READ_WRITE)
        {
            return resFE_MIX_ROW_NOT_FOUND;
        }
        // The validator takes part only if the caller passed a pInfo.
        const JxResult res = InternalInsertRow(uTable, pKey, true, false, pInfo != nullptr, false, pInfo);
        // Looked up anew, since the insertion gives back no row and a hook may have deleted it
        // again.
        pRow = JxFailed(res) ? nullptr : GetRow(pKey);
        if (pRow == nullptr)
        {
            return JxFailed(res) ? res : resFE_MIX_ROW_NOT_FOUND;
        }
    }
    const JxResult res = pRow->GetValue(uColumnar, bValidateOnly, pInfo, pValue);
    if (JxFailed(res) && bMissing)
    {
        // A row made just for this read does not stay when the read fails. Observers were told of
        // its insertion, so they are told of its removal too.
        InternalDeleteRow(uTable, pKey, true, false, false, pInfo);
    }
    return res;
}

JxResult CMixOwnerTableBase::SetValue(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                      const CMixValue* pValue, bool bNotify, bool bRegistering, bool bValidateOnly,
                                      void* pInfo)
{
    const CMixOwnerLock lock(m_pValidator);
    CMixOwnerRowBase* pRow = GetRow(pKey);
    const bool bMissing = pRow == nullptr;
    if (bMissing)
    {
        const EMixRowInsertion eRule = GetInformation().GetRowInsertionRule();
        if (eRule != eMIX_INSERTION_WRITE && eRule != eMIX_INSERTION_READ_WRITE)
        {
            return resFE_MIX_ROW_NOT_FOUND;
        }
        // Unlike in GetValue, the hooks run whatever pInfo is, and bValidateOnly is passed on.
        // When only validating, a missing row is checked for insertion, but the value for its cell
        // is not.
        const JxResult res = InternalInsertRow(uTable, pKey, bNotify, bRegistering, true, bValidateOnly, pInfo);
        pRow = JxFailed(res) ? nullptr : GetRow(pKey);
        if (pRow == nullptr)
        {
            return res; // Of a validation there is no row; otherwise the service has deleted it again.
        }
    }
    const JxResult res = pRow->SetValue(uColumnar, pValue, bNotify, bRegistering, bValidateOnly, pInfo);
    if (JxFailed(res) && bMissing)
    {
        // Takes back only a row that this call has inserted; one that was there before keeps its
        // place when the cell refuses the value.
        InternalDeleteRow(uTable, pKey, bNotify, false, false, pInfo);
    }
    return res;
}

// This and the next two are the requests with hooks; internal callers choose for themselves
// whether the validator is asked.
JxResult CMixOwnerTableBase::DeleteAllRows(SUnalignedUInt16 uTable, bool bNotify, bool bValidateOnly, void* pInfo)
{
    return InternalDeleteAllRows(uTable, bNotify, true, bValidateOnly, pInfo);
}

JxResult CMixOwnerTableBase::DeleteRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bNotify, bool bValidateOnly,
                                       void* pInfo)
{
    return InternalDeleteRow(uTable, pKey, bNotify, true, bValidateOnly, pInfo);
}

JxResult CMixOwnerTableBase::InsertRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bNotify, bool bRegistering,
                                       bool bValidateOnly, void* pInfo)
{
    return InternalInsertRow(uTable, pKey, bNotify, bRegistering, true, bValidateOnly, pInfo);
}

// An empty table is no error: *pbEnd becomes true, the key stays as it was and the result is
// resS_OK.
JxResult CMixOwnerTableBase::GetFirstRow(SUnalignedUInt16, bool, void*, CMixKey* pKey, bool* pbEnd)
{
    const CMixOwnerLock lock(m_pValidator);
    *pbEnd = !ReadKey(0, pKey);
    return resS_OK;
}

JxResult CMixOwnerTableBase::GetLastRow(SUnalignedUInt16, bool, void*, CMixKey* pKey, bool* pbEnd)
{
    // In an empty table the count minus one wraps to the largest unsigned number, for which
    // GetRowAt has no row, so *pbEnd becomes true.
    const CMixOwnerLock lock(m_pValidator);
    *pbEnd = !ReadKey(GetRowCount() - 1, pKey);
    return resS_OK;
}

// Moves the key to a neighbouring row. The key must name an existing row, so a walk fails with
// resFE_MIX_ROW_NOT_FOUND if its current row is deleted. With three rows, a step of 1 from
// position 2 asks for 3 and reports the end, leaving the key unchanged.
JxResult CMixOwnerTableBase::Step(int nStep, CMixKey* pKey, bool* pbEnd) const
{
    const CMixOwnerLock lock(m_pValidator);
    int nWhere = 0;
    const unsigned uPosition = FindRow(pKey, &nWhere);
    if (nWhere != 0)
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    *pbEnd = !ReadKey(uPosition + nStep, pKey); // Before the first there is none either: the position wraps.
    return resS_OK;
}

JxResult CMixOwnerTableBase::GetNextRow(SUnalignedUInt16, bool, void*, CMixKey* pKey, bool* pbEnd)
{
    return Step(1, pKey, pbEnd);
}
JxResult CMixOwnerTableBase::GetPreviousRow(SUnalignedUInt16, bool, void*, CMixKey* pKey, bool* pbEnd)
{
    return Step(-1, pKey, pbEnd);
}

JxResult CMixOwnerTableBase::GetRowExistence(SUnalignedUInt16, const CMixKey* pKey, bool, void*, bool* pbExists)
{
    const CMixOwnerLock lock(m_pValidator);
    *pbExists = GetRow(pKey) != nullptr;
    // A missing row is a valid answer and not a failure, so the result is the same for both.
    return resS_OK;
}

JxResult CMixOwnerTableBase::GetTableSize(SUnalignedUInt16, bool, void*, unsigned* puSize)
{
    const CMixOwnerLock lock(m_pValidator);
    *puSize = GetRowCount();
    return resS_OK;
}

} // namespace JxTech
