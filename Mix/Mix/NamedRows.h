#pragma once

#include "Mix/CMixKey.h"

// For tables whose first key is a name: that of a link, a port or a network.
namespace JxTech
{

inline CMixValue ToRow(const CString& rstrName)
{
    CMixValue row;
    row.SetString(rstrName);
    return row;
}

inline CVector<CMixValue> ToRows(const CVector<CString>& rvecNames)
{
    CVector<CMixValue> vecRows;
    for (const CString& rstrName : rvecNames)
    {
        vecRows.Append(ToRow(rstrName));
    }
    return vecRows;
}

inline CMixKey ToKey(const CString& rstrName)
{
    return CMixKey(CVector<CMixValue>{ToRow(rstrName)});
}

inline CString GetRowName(const CMixKey& rKey)
{
    return rKey.IsEmpty() ? CString() : CString(rKey[0]->GetText());
}

// Null when there is none.
auto* FindRow(const auto& rTable, const CString& rstrName)
{
    const CMixKey key = ToKey(rstrName);
    return rTable.GetRow(&key);
}

} // namespace JxTech
