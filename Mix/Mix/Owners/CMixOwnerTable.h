#pragma once

#include "Mix/IMixOwner.h"
#include "Mix/Owners/CMixOwnerColumnar.h"

#include <memory>

namespace JxTech
{

class CMixOwnerTableBase;

// One row with all its cells, the key's among them: a single object.
class CMixOwnerRowBase
{
public:
    explicit CMixOwnerRowBase(CMixOwnerTableBase* pTable) : m_pTable(pTable) {}
    virtual ~CMixOwnerRowBase() = default;
    CMixOwnerRowBase(const CMixOwnerRowBase&) = delete;
    CMixOwnerRowBase& operator=(const CMixOwnerRowBase&) = delete;

    // Null for an object that is no column of the table.
    virtual CMixOwnerColumnarBase* GetColumnar(SUnalignedUInt16 uColumnar) = 0;

    // Gives the key's cells their values; all cells know their row by then.
    JxResult Initialize(const CMixKey* pKey);

    CMixOwnerTableBase* GetTable() const { return m_pTable; }
    void GetKey(CMixKey* pKey) const;
    // Negative, 0 or positive as the row sorts before, with or after the key. Of OIDs the shorter one comes first.
    int Compare(const CMixKey* pKey) const;

    JxResult GetProperty(SUnalignedUInt16 uColumnar, uint16_t uProperty, bool bValidateOnly, void* pInfo,
                         CMixValue* pValue) const;
    JxResult GetValue(SUnalignedUInt16 uColumnar, bool bValidateOnly, void* pInfo, CMixValue* pValue) const;
    // The service's checks may delete the row: it is then gone when this returns.
    virtual JxResult SetValue(SUnalignedUInt16 uColumnar, const CMixValue* pValue, bool bNotify, bool bRegistering,
                              bool bValidateOnly, void* pInfo);

private:
    const CMixOwnerColumnarBase* FindCell(SUnalignedUInt16 uColumnar) const
    {
        return const_cast<CMixOwnerRowBase*>(this)->GetColumnar(uColumnar);
    }

    CMixOwnerTableBase* const m_pTable;
};

// A table that a service keeps: its rows in the order of their keys.
//
// Services may change it directly; like requests, the operations hold the service's mutex while they run. Rows and
// cells that a service has in its hands are safe only while it holds that mutex.
class CMixOwnerTableBase : public CMixOwnerTable
{
public:
    CMixOwnerTableBase() = default;
    CMixOwnerTableBase(const CMixOwnerTableBase&) = delete;
    CMixOwnerTableBase& operator=(const CMixOwnerTableBase&) = delete;

    JxResult Uninitialize(); // Deletes the rows too. Nothing happens when it is not registered.

    SUnalignedUInt16 GetTableObjectIndex() const { return m_uTable; }
    CMixObjectInformation GetInformation() const;
    IMixOwnerValidator* GetValidator() const { return m_pValidator; } // Null while not registered.

    // Answers where the key's row is, with 0 in *pnWhere, or else where it would stand.
    unsigned FindRow(const CMixKey* pKey, int* pnWhere) const;
    CMixOwnerRowBase* GetRow(const CMixKey* pKey) const; // Null when there is none.
    unsigned GetRowCount() const { return m_vecRows.GetSize(); }
    CMixOwnerRowBase* GetRowAt(unsigned uPosition) const; // In the order of the keys; null past the last.

    // The operations below with a say in whether the service's checks are asked (bHooks).
    JxResult InternalInsertRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bNotify, bool bRegistering,
                               bool bHooks, bool bValidateOnly, void* pInfo);
    JxResult InternalDeleteRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bNotify, bool bHooks,
                               bool bValidateOnly, void* pInfo);
    JxResult InternalDeleteAllRows(SUnalignedUInt16 uTable, bool bNotify, bool bHooks, bool bValidateOnly, void* pInfo);

    JxResult GetProperty(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar, uint16_t uProperty,
                         bool bValidateOnly, void* pInfo, CMixValue* pValue) override;
    JxResult GetValue(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar, bool bValidateOnly,
                      void* pInfo, CMixValue* pValue) override;
    JxResult SetValue(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar, const CMixValue* pValue,
                      bool bNotify, bool bRegistering, bool bValidateOnly, void* pInfo) override;
    JxResult DeleteAllRows(SUnalignedUInt16 uTable, bool bNotify, bool bValidateOnly, void* pInfo) override;
    JxResult DeleteRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bNotify, bool bValidateOnly,
                       void* pInfo) override;
    JxResult InsertRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bNotify, bool bRegistering,
                       bool bValidateOnly, void* pInfo) override;
    JxResult GetFirstRow(SUnalignedUInt16 uTable, bool bValidateOnly, void* pInfo, CMixKey* pKey, bool* pbEnd) override;
    JxResult GetLastRow(SUnalignedUInt16 uTable, bool bValidateOnly, void* pInfo, CMixKey* pKey, bool* pbEnd) override;
    JxResult GetNextRow(SUnalignedUInt16 uTable, bool bValidateOnly, void* pInfo, CMixKey* pKey, bool* pbEnd) override;
    JxResult GetPreviousRow(SUnalignedUInt16 uTable, bool bValidateOnly, void* pInfo, CMixKey* pKey,
                            bool* pbEnd) override;
    JxResult GetRowExistence(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bValidateOnly, void* pInfo,
                             bool* pbExists) override;
    JxResult GetTableSize(SUnalignedUInt16 uTable, bool bValidateOnly, void* pInfo, unsigned* puSize) override;

protected:
    // Registers it. Stored rows come back first: all of them, or with initial rows only those among them. Then the
    // missing initial rows are made. The validator outlives the table.
    JxResult Initialize(SUnalignedUInt16 uTable, IMixOwnerValidator* pValidator,
                        const CVector<CMixKey>* pvecInitialRows);

    virtual JxResult CreateRow(std::unique_ptr<CMixOwnerRowBase>* ppRow, const CMixKey* pKey) = 0;

private:
    // The place for a new row, or why there is none.
    JxResult FindPlace(const CMixKey& rKey, unsigned* puPosition) const;
    JxResult Insert(const CMixKey& rKey, unsigned uPosition);
    void Erase(const CMixKey& rKey, unsigned uPosition, bool bNotify);
    // Whether there is a row at the position; its key then remembers the place.
    bool ReadKey(unsigned uPosition, CMixKey* pKey) const;
    JxResult Step(int nStep, CMixKey* pKey, bool* pbEnd) const;
    void OnRowsChanged(); // Gives the rows a revision that no table ever had.

    SUnalignedUInt16 m_uTable = 0;
    IMixOwnerValidator* m_pValidator = nullptr;
    uint64_t m_uRowsRevision = 0;
    CVector<std::unique_ptr<CMixOwnerRowBase>> m_vecRows;
};

} // namespace JxTech
