/*
 * Looks up scalars by their number and offers the helpers that build, insert, delete and restore
 * table rows.
 */
#include "SipEpProvision/CSipEpObjects.h"

#include "Config/Validators.h"

namespace JxTech
{

unsigned CSipEpObjects::GetNumber(uint16_t uScalar) const
{
    // The unsigned scalars are searched first, then the signed ones. A negative value wraps when
    // it is converted, so -1 comes out as 4294967295.
    if (const auto it = m_mapUnsigned.find(uScalar); it != m_mapUnsigned.end())
    {
        return it->second.Get();
    }
    const auto it = m_mapSigned.find(uScalar);
    return it != m_mapSigned.end() ? static_cast<unsigned>(it->second.Get()) : 0;
}

namespace SipEpRows
{

CMixValue ToValue(std::string_view text)
{
    CMixValue value;
    value.SetText(text);
    return value;
}

CMixValue ToValue(unsigned uNumber)
{
    CMixValue value;
    value.SetUInt32(uNumber);
    return value;
}

JxResult InsertRow(CMixOwnerTableBase& rTable, const CMixKey& rKey)
{
    return rTable.InternalInsertRow(rTable.GetTableObjectIndex(), &rKey, true, false, false, false, nullptr);
}

JxResult DeleteRow(CMixOwnerTableBase& rTable, const CMixKey& rKey)
{
    return rTable.InternalDeleteRow(rTable.GetTableObjectIndex(), &rKey, true, false, false, nullptr);
}

void RestoreCell(CMixOwnerRowBase& rRow, uint16_t uColumnar, const CMixValue& rValue)
{
    // A cell that already has the value is not written again. The column must exist, as its
    // pointer is used unchecked.
    if (rRow.GetColumnar(uColumnar)->Compare(rValue) != 0)
    {
        rRow.SetValue(uColumnar, &rValue, true, true, false, nullptr);
    }
}

CFqdn ToHost(const CString& rstrText)
{
    CFqdn host;
    ExtractIpHostNamePort(rstrText, host, true);
    return host;
}

} // namespace SipEpRows

} // namespace JxTech
