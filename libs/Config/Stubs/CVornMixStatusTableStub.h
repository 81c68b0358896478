#pragma once

#include "Config/CVornProvisionSupplier.h"

namespace JxTech
{

// The cells of a table. A row is named by the value of its only index column.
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

// The rows of a table, in order. rbEnd: there is no such row, and the key stays.
class IVornMixStatusTableImplementer
{
public:
    virtual JxResult GetFirstRowKey(CMixKey& rKey, bool& rbEnd) = 0;
    virtual JxResult GetLastRowKey(CMixKey& rKey, bool& rbEnd) = 0;
    virtual JxResult GetNextRowKey(CMixKey& rKey, bool& rbEnd) = 0;
    virtual JxResult GetPreviousRowKey(CMixKey& rKey, bool& rbEnd) = 0;
    virtual JxResult GetRowExistence(const CMixKey& rKey, bool& rbExists) = 0;
    virtual JxResult GetTableSize(unsigned& ruSize) = 0;

protected:
    ~IVornMixStatusTableImplementer() = default;
};

// A table with one index column that keeps nothing: rows and cells are asked for each time. Requests cannot add or
// delete rows.
class CVornMixStatusTableStub : private CMixOwnerTable
{
public:
    ~CVornMixStatusTableStub() override { Uninitialize(); }

    JxResult Initialize(SUnalignedUInt16 uTable, CVornProvisionSupplier* pSupplier,
                        IVornMixTableImplementer* pImplementer, IVornMixStatusTableImplementer* pRows)
    {
        return Register(uTable, pSupplier, pImplementer, pRows, {}, {});
    }
    void Uninitialize();

protected:
    // Of the rows that were saved those in rvecKeys come back, by InsertRow. Writes to the silent columns tell no
    // observer.
    JxResult Register(SUnalignedUInt16 uTable, CVornProvisionSupplier* pSupplier,
                      IVornMixTableImplementer* pImplementer, IVornMixStatusTableImplementer* pRows,
                      const CVector<CMixKey>& rvecKeys, const CVector<SUnalignedUInt16>& rvecSilentColumns);

    CVornProvisionSupplier* m_pSupplier = nullptr; // Null while not registered.
    SUnalignedUInt16 m_uTable = 0;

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

    JxResult CheckRow(const CMixKey* pKey) const;

    IVornMixTableImplementer* m_pImplementer = nullptr;
    IVornMixStatusTableImplementer* m_pRows = nullptr;
    CVector<SUnalignedUInt16> m_vecSilentColumns;
};

} // namespace JxTech
