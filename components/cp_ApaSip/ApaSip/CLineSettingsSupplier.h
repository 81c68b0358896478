#pragma once

#include "Config/Stubs/CVornMixTableStub.h"
#include "Mix/Owners/CMixOwnerScalar.h"
#include "Mix/Owners/CMixOwnerTable.h"

#include <map>
#include <optional>

namespace JxTech
{

// A setting that each line may have for itself: the cell counts when the line's row has EnableConfig on, and the scalar
// otherwise, also for a line without a row.
struct SLineSetting
{
    SUnalignedUInt16 m_uDefault = 0;
    SUnalignedUInt16 m_uColumnar = 0;

    constexpr bool Has(SUnalignedUInt16 uObject) const { return uObject == m_uDefault || uObject == m_uColumnar; }
};

// The place of a symbol among those of its object, which go 100, 200, 300 and so on.
constexpr unsigned GetSymbolPlace(uint32_t uSymbol)
{
    return uSymbol / 100 - 1;
}

// Base of the suppliers that keep many settings, most of them for each line. It owns the objects, and reads them by
// their numbers, so that what is known about them can stand in tables.
//
// Any thread may read. An object that this unit does not have is 0 or empty.
class CLineSettingsSupplier : public CVornProvisionSupplier
{
protected:
    ~CLineSettingsSupplier() override { StopObjects(); }

    void AddScalars(std::initializer_list<SUnalignedUInt16> scalars);
    template <class... TABLES>
    void AddTables(const CVector<CMixKey>& rvecRows)
    {
        (AddTable(std::make_unique<TABLES>(), rvecRows), ...);
    }
    // With the same rows, and cells that the implementer computes.
    void AddStatusTable(SUnalignedUInt16 uTable, IVornMixTableImplementer* pImplementer,
                        const CVector<CMixKey>& rvecRows);

    uint32_t GetNumber(SUnalignedUInt16 uScalar);
    CString GetText(SUnalignedUInt16 uScalar);
    bool IsOn(SUnalignedUInt16 uScalar) { return GetNumber(uScalar) != 0; }

    uint32_t GetNumber(const SLineSetting& rstSetting, std::string_view line);
    CString GetText(const SLineSetting& rstSetting, std::string_view line);
    bool IsOn(const SLineSetting& rstSetting, std::string_view line) { return GetNumber(rstSetting, line) != 0; }

    // A cell of a table that has the lines' names as its key.
    std::optional<uint32_t> GetCellNumber(SUnalignedUInt16 uColumnar, std::string_view line); // None without a row.
    CString GetCellText(SUnalignedUInt16 uColumnar, std::string_view line);
    CMixOwnerColumnarBase* FindCell(SUnalignedUInt16 uColumnar, std::string_view line); // The caller holds GetMutex().

private:
    template <class TABLE>
    void AddTable(std::unique_ptr<TABLE> pTable, const CVector<CMixKey>& rvecRows)
    {
        Add(*pTable, &rvecRows);
        KeepTable(std::move(pTable));
    }
    void KeepTable(std::unique_ptr<CMixOwnerTableBase> pTable);
    template <class OWNER>
    void AddScalar(SUnalignedUInt16 uScalar);

    // The caller of these holds GetMutex().
    CMixOwnerScalarBase* FindScalar(SUnalignedUInt16 uScalar);
    bool IsOverridden(const SLineSetting& rstSetting, std::string_view line);

    struct STable
    {
        std::unique_ptr<CMixOwnerTableBase> m_pOwner;
        SUnalignedUInt16 m_uKey;
        SUnalignedUInt16 m_uEnableConfig; // 0: it has none.
    };

    std::map<SUnalignedUInt16, std::unique_ptr<CMixOwnerScalarBase>> m_mapScalars;
    std::map<SUnalignedUInt16, STable> m_mapTables;
    std::map<SUnalignedUInt16, CVornMixTableStub> m_mapStatusTables;
};

} // namespace JxTech
