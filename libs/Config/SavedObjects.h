#pragma once

#include "Config/CVornConfigId.h"
#include "Mix/CMixManager.h"
#include "Mix/CompareNames.h"

namespace JxTech
{

// A value of a scalar or a cell, or a row itself, as it is kept while its service is not there.
struct SSavedObject
{
    SUnalignedUInt16 m_uObject; // Scalar, columnar, or the row's table.
    CMixKey m_key;              // Of the row.
    CMixValue m_value;
};

// Gives them to the configuration model: the service's objects start with them. What no longer fits is left out: the
// answer is their numbers.
CVector<SUnalignedUInt16> StoreObjects(const CVector<SSavedObject>& rvecObjects);

// Whether an object's values are worth keeping. Those of an action are not: it would run again at every start.
bool IsSaved(const CMixObjectInformation& rObject);
bool HasSavedRows(const CMixObjectInformation& rTable);

// "Column=value Other=value", or the arcs of an OID suffix. Empty or "*": an empty key.
JxResult KeyFromText(std::string_view service, SUnalignedUInt16 uTable, std::string_view text, CMixKey& rKey);

// The same row as an OID suffix; empty when it cannot be one.
CString KeyToSuffix(SUnalignedUInt16 uTable, const CMixKey& rKey);
// For the operator, as far as it can be read: "PeersName=first".
CString DescribeRow(SUnalignedUInt16 uTable, const CString& rstrKey);

// The line of an exported configuration that runs the command, or the primitive on the table.
CVornConfigCommandId MakeCommandLine(SUnalignedUInt16 uObject, const char* pszPrimitive = "");

// These also reach objects that wait in the model for their service.
JxResult ReadObject(SUnalignedUInt16 uObject, const CMixKey& rKey, CMixValue& rValue);

// Calls onObject(const CMixObjectInformation&) for every object of a service, by rising numbers.
template <class CALL>
void ForEachObject(std::string_view service, const CALL& onObject)
{
    const CMixMibInformation& rMib = CMixManager::Instance()->GetMibInformation();
    for (unsigned u = rMib.GetFirstObjectIndex(); u <= rMib.GetLastObjectIndex(); ++u)
    {
        const CMixObjectInformation object = rMib.GetObjectInformation(static_cast<SUnalignedUInt16>(u));
        if (CompareNames(object.GetModuleIdentifier(), service) == 0)
        {
            onObject(object);
        }
    }
}

// Calls onRow(const CMixKey&) for every row. A failure when the rows change meanwhile.
template <class CALL>
JxResult ForEachRow(SUnalignedUInt16 uTable, const CALL& onRow)
{
    CMixManager& rManager = *CMixManager::Instance();
    CMixKey key;
    bool bEnd = true;
    JxResult res = rManager.GetFirstRow(uTable, &key, &bEnd, false, nullptr, false);
    const bool bWaiting = res == resFE_MIX_NO_OWNER;
    if (bWaiting)
    {
        res = rManager.GetValueStoreFirstRow(uTable, &key, &bEnd);
    }
    while (JxSucceeded(res) && !bEnd)
    {
        onRow(key);
        res = bWaiting ? rManager.GetValueStoreNextRow(uTable, &key, &bEnd)
                       : rManager.GetNextRow(uTable, &key, &bEnd, false, nullptr, false);
    }
    return res;
}

} // namespace JxTech
