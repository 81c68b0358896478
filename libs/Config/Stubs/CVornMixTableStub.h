#pragma once

#include "Config/CVornProvisionSupplier.h"

namespace JxTech
{

// A row is named by the value of its only index column.
class IVornMixTableImplementer
{
public:
    virtual JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                      CMixValue& rValue) = 0;
    // bRegistering: the value that the cell starts with, and no reply.
    virtual JxResult SetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                      const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                                      CVornConfigRequestInfo* pReply) = 0;

protected:
    ~IVornMixTableImplementer() = default;
};

// A table with one index column that keeps its rows' keys, sorted, but no cells: the implementer is asked each time.
class CVornMixTableStub final : private CMixOwnerTable
{
public:
    ~CVornMixTableStub() override { Uninitialize(); }

    // Writes to the silent columns tell no observer.
    JxResult Initialize(SUnalignedUInt16 uTable, CVornProvisionSupplier* pSupplier,
                        IVornMixTableImplementer* pImplementer, const CVector<CMixValue>& rvecRows = {},
                        const CVector<SUnalignedUInt16>& rvecSilentColumns = {});
    void Uninitialize();

    JxResult AddRow(const CMixValue& rRow);    // resFE_MIX_DUPLICATE_ROW when it is there.
    JxResult DeleteRow(const CMixValue& rRow); // resFE_MIX_ENTRY_NOT_FOUND when it is not.
    void SetAllRows(const CVector<CMixValue>& rvecRows);
    bool HasRow(const CMixValue& rRow) const;
    const CVector<CMixValue>& GetRows() const { return m_vecRows; } // With the supplier's mutex taken.

private:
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

    CMixValue Normalize(const CMixValue& rRow) const; // In the type of the index column.
    unsigned FindPlace(const CMixValue& rRow) const;
    bool IsRowAt(unsigned uPlace, const CMixValue& rRow) const;
    const CMixValue* GetRow(const CMixKey* pKey) const; // Null when there is none.
    void ReadKey(unsigned uPlace, CMixKey* pKey, bool* pbEnd) const;
    JxResult Step(int nStep, CMixKey* pKey, bool* pbEnd) const;

    CVornProvisionSupplier* m_pSupplier = nullptr; // Null while not registered.
    IVornMixTableImplementer* m_pImplementer = nullptr;
    SUnalignedUInt16 m_uTable = 0;
    CVector<CMixValue> m_vecRows;
    CVector<SUnalignedUInt16> m_vecSilentColumns;
};

} // namespace JxTech
