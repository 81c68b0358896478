#pragma once

#include "Config/Stubs/CVornMixStatusTableStub.h"

namespace JxTech
{

// A table with one index column that keeps its rows' keys, sorted, but no cells: the implementer is asked each time.
class CVornMixTableStub final : private CVornMixStatusTableStub, private IVornMixStatusTableImplementer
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
    JxResult InsertRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bNotify, bool bRegistering,
                       bool bValidateOnly, void* pInfo) override;
    JxResult GetFirstRowKey(CMixKey& rKey, bool& rbEnd) override { return ReadKey(0, rKey, rbEnd); }
    JxResult GetLastRowKey(CMixKey& rKey, bool& rbEnd) override
    {
        return ReadKey(m_vecRows.GetSize() - 1, rKey, rbEnd);
    }
    JxResult GetNextRowKey(CMixKey& rKey, bool& rbEnd) override { return Step(1, rKey, rbEnd); }
    JxResult GetPreviousRowKey(CMixKey& rKey, bool& rbEnd) override { return Step(-1, rKey, rbEnd); }
    JxResult GetRowExistence(const CMixKey& rKey, bool& rbExists) override;
    JxResult GetTableSize(unsigned& ruSize) override;

    unsigned FindPlace(const CMixValue& rRow) const;
    bool IsRowAt(unsigned uPlace, const CMixValue& rRow) const;
    JxResult ReadKey(unsigned uPlace, CMixKey& rKey, bool& rbEnd) const;
    JxResult Step(int nStep, CMixKey& rKey, bool& rbEnd) const;

    CVector<CMixValue> m_vecRows;
};

} // namespace JxTech
