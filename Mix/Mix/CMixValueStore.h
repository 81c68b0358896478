#pragma once

#include "Cap/CMap.h"
#include "Cap/CVList.h"
#include "Mix/CMixKey.h"

namespace JxTech
{

// Values of objects that have no owner yet: loaded from files before their service starts, and taken by the
// owners when they register.
//
// It has no lock: the manager holds its own around every call.
class CMixValueStore
{
public:
    struct SRow
    {
        CMixKey m_key;
        CMap<SUnalignedUInt16, CMixValue> m_mapValues; // By columnar.
    };
    using CRows = CVList<SRow>;

    void SetScalar(SUnalignedUInt16 uScalar, const CMixValue* pValue);
    // False, and the value stays, when there is none.
    bool GetScalar(SUnalignedUInt16 uScalar, CMixValue* pValue, bool bRemove);

    // A row that this makes comes before all others.
    void SetColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar, const CMixValue* pValue);
    // Rows and tables go with their last value.
    bool GetColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar, CMixValue* pValue,
                     bool bRemove);

    // Adds a row without values behind the others; false when there is one with this key.
    bool InsertRow(SUnalignedUInt16 uTable, const CMixKey* pKey);
    void RemoveTable(SUnalignedUInt16 uTable);

    // The rows of a table in their order; null when nothing is stored for it.
    const CRows* GetRows(SUnalignedUInt16 uTable) const;
    // The place of a row among them; their count when it is not there.
    unsigned FindRow(SUnalignedUInt16 uTable, const CMixKey* pKey) const;

private:
    struct STable
    {
        CRows m_rows;
        mutable unsigned m_uLastFound = 0; // Files name the values of one row after another.

        unsigned Find(const CMixKey& rKey) const;
    };

    STable* MakeTable(SUnalignedUInt16 uTable); // Or finds it; null without memory.

    CMap<SUnalignedUInt16, CMixValue> m_mapScalars;
    CMap<SUnalignedUInt16, STable> m_mapTables;
};

} // namespace JxTech
