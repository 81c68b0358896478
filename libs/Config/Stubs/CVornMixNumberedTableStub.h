#pragma once

#include "Config/Stubs/CVornMixStatusTableStub.h"

#include <functional>

namespace JxTech
{

// Shows a list of the service as a read-only table with the rows 1 to N. It keeps nothing.
class CVornMixNumberedTableStub final : private IVornMixTableImplementer, private IVornMixStatusTableImplementer
{
public:
    using CCells = std::vector<CMixValue>; // Those behind the index, in the order of their columns' numbers.
    using CCountRows = std::function<size_t()>;
    using CShowRow = std::function<CCells(size_t uPosition)>; // From 0, right after the count; empty when it has gone.

    JxResult Initialize(CVornProvisionSupplier* pSupplier, SUnalignedUInt16 uTable, CCountRows countRows,
                        CShowRow showRow);
    void Uninitialize() { m_stub.Uninitialize(); }

    // Of texts and enumerated values.
    static CCells MakeCells(const auto&... values)
    {
        CCells cells;
        (Set(cells.emplace_back(), values), ...);
        return cells;
    }

private:
    static void Set(CMixValue& rCell, const CString& rstrText) { rCell.SetString(rstrText); }
    static void Set(CMixValue& rCell, int32_t nValue) { rCell.SetInt32(nValue); }

    bool HasRow(const CMixKey& rKey) const;
    JxResult GoTo(size_t uRow, CMixKey& rKey, bool& rbEnd) const;

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool, bool,
                              CVornConfigRequestInfo*) override
    {
        return resS_OK;
    }

    JxResult GetFirstRowKey(CMixKey& rKey, bool& rbEnd) override { return GoTo(1, rKey, rbEnd); }
    JxResult GetLastRowKey(CMixKey& rKey, bool& rbEnd) override { return GoTo(m_countRows(), rKey, rbEnd); }
    JxResult GetNextRowKey(CMixKey& rKey, bool& rbEnd) override;
    JxResult GetPreviousRowKey(CMixKey& rKey, bool& rbEnd) override;
    JxResult GetRowExistence(const CMixKey& rKey, bool& rbExists) override;
    JxResult GetTableSize(unsigned& ruSize) override;

    SUnalignedUInt16 m_uTable = 0;
    CCountRows m_countRows;
    CShowRow m_showRow;
    CVornMixStatusTableStub m_stub;
};

} // namespace JxTech
