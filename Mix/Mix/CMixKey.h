#pragma once

#include "Mix/CMixMibInformation.h"
#include "Mix/CMixValue.h"

#include <optional>

namespace JxTech
{

CMarshaler& operator<<(CMarshaler& rMarshaler, const class CMixKey& rKey);
CMarshaler& operator>>(CMarshaler& rMarshaler, class CMixKey& rKey);

// Names a row of a table: one value for each key column, in their order.
//
// It also remembers where its row was found, so that the next request for the row need not search. Whoever
// changes a value through operator[] makes it forget.
class CMixKey : public CVector<CMixValue>
{
public:
    CMixKey() = default;
    explicit CMixKey(SUnalignedUInt16 uTable); // One new value for each key column; 0: an empty key.
    explicit CMixKey(const CVector<CMixValue>& rvecValues) : CVector(rvecValues) {}

    const CMixValue* operator[](unsigned unIndex) const;
    CMixValue* operator[](unsigned unIndex);

    // -1, 0 or 1: value by value, then the shorter key first.
    int Compare(const CMixKey& rOther) const;
    bool operator==(const CMixKey& rOther) const;
    bool operator<(const CMixKey& rOther) const { return Compare(rOther) < 0; }

    // Whether such a row may exist: resFE_MIX_ROW_NOT_FOUND for a wrong count or a value outside its column's
    // ranges, resFE_MIX_VALUE_OUT_OF_RANGE for one that does not convert to the column's type.
    JxResult CheckValidity(SUnalignedUInt16 uTable) const;

    // Gives every value the type of its column, symbols as numbers; and back to symbols. What does not convert
    // stays. A key of the wrong size becomes empty and answers resFE_MIX_ROW_NOT_FOUND.
    JxResult ConvertToNumbers(SUnalignedUInt16 uTable);
    JxResult ConvertToSymbols(SUnalignedUInt16 uTable);

    // A revision stands for one state of the rows of one table, and no other; 0 for none.
    std::optional<unsigned> GetRowPosition(uint64_t uRowsRevision) const
    {
        return uRowsRevision != 0 && uRowsRevision == m_uRowsRevision ? std::optional(m_uRowPosition) : std::nullopt;
    }
    void SetRowPosition(unsigned uPosition, uint64_t uRowsRevision) const
    {
        m_uRowPosition = uPosition;
        m_uRowsRevision = uRowsRevision;
    }
    void InvalidateRowPosition() const { m_uRowsRevision = 0; }

private:
    friend CMarshaler& operator<<(CMarshaler& rMarshaler, const CMixKey& rKey);
    friend CMarshaler& operator>>(CMarshaler& rMarshaler, CMixKey& rKey);

    template <class CONVERT>
    JxResult Convert(SUnalignedUInt16 uTable, const CONVERT& convert);

    // A search changes nothing that the key says.
    mutable uint64_t m_uRowsRevision = 0;
    mutable unsigned m_uRowPosition = 0;
};

// A key as owners want it, every value in its column's type and range, whatever form the requester gave it.
//
//     const CMixNormalKey key(uTable, pKey);
//     if (JxFailed(key.GetResult())) { return key.GetResult(); }
//
// It copies only a key that needs converting. The requester's key must outlive it.
class CMixNormalKey
{
public:
    CMixNormalKey(SUnalignedUInt16 uTable, const CMixKey* pKey);
    CMixNormalKey(const CMixNormalKey&) = delete;
    CMixNormalKey& operator=(const CMixNormalKey&) = delete;

    JxResult GetResult() const { return m_res; } // That of CheckValidity.
    const CMixKey* Get() const { return m_pKey; }

private:
    const CMixKey* m_pKey;
    CMixKey m_converted;
    JxResult m_res;
};

} // namespace JxTech
