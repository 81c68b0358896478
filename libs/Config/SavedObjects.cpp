#include "Config/SavedObjects.h"

#include "Mix/CMixInitializer.h"
#include "Mix/MixOidSuffix.h"
#include "Mix/VectorGenerator.h"

#include <algorithm>
#include <string>

namespace JxTech
{

namespace
{

JxResult Store(const SSavedObject& rObject)
{
    CMixManager& rManager = *CMixManager::Instance();
    switch (GetMixObject(rObject.m_uObject).GetObjectType())
    {
    case eMIX_OT_SCALAR:
        return rManager.SetValueStoreScalar(rObject.m_uObject, &rObject.m_value);
    case eMIX_OT_COLUMNAR:
        return rManager.SetValueStoreColumnar(0, &rObject.m_key, rObject.m_uObject, &rObject.m_value);
    case eMIX_OT_TABLE:
        return rManager.InsertValueStoreRow(rObject.m_uObject, &rObject.m_key);
    default:
        return resFE_MIX_INVALID_OBJECT;
    }
}

} // namespace

CVector<SUnalignedUInt16> StoreObjects(const CVector<SSavedObject>& rvecObjects)
{
    CVector<SUnalignedUInt16> vecLeftOut;
    for (const SSavedObject& rObject : rvecObjects)
    {
        const JxResult res = Store(rObject);
        if (JxFailed(res))
        {
            const CString strName(GetMixObject(rObject.m_uObject).GetFullIdentifier());
            JxTrace2(nullptr, g_stMixPersistenceManager, "StoreObjects-%s: the stored value is not taken, %x.",
                     strName.CStr(), res);
            vecLeftOut.Append(rObject.m_uObject);
        }
    }
    return vecLeftOut;
}

bool IsSaved(const CMixObjectInformation& rObject)
{
    return rObject.IsScalarOrColumnar() && rObject.GetPersistenceType() == eMIX_PERSISTENCE_SAVED &&
           std::ranges::none_of(rObject.GetSymbols(),
                                [](const auto& rSymbol) { return std::string_view(rSymbol.pszSymbol) == "noOp"; });
}

bool HasSavedRows(const CMixObjectInformation& rTable)
{
    const CMixObjectList columnars = rTable.GetColumnars();
    return rTable.GetRowDeletionRule() ||
           std::any_of(columnars.begin(), columnars.end(),
                       [](SUnalignedUInt16 uColumnar) { return IsSaved(GetMixObject(uColumnar)); });
}

JxResult KeyFromText(std::string_view service, SUnalignedUInt16 uTable, std::string_view text, CMixKey& rKey)
{
    rKey = CMixKey();
    if (text.empty() || text == "*")
    {
        return resS_OK;
    }
    if (text.find('=') == text.npos)
    {
        CVector<uint32_t> vecArcs;
        const JxResult res = OIDFromString(text, &vecArcs);
        return JxFailed(res) ? resFE_MIX_SYNTAX
                             : KeyFromOIDSuffix(uTable, vecArcs.begin(), vecArcs.GetSize(), &rKey, nullptr);
    }
    std::string strLine(GetMixObject(uTable).GetIdentifier());
    strLine.append(" ").append(text);
    CMixColumnarDatabase database;
    SUnalignedUInt16 uFound = 0;
    return JxFailed(VectorGenerator(CString(service).CStr(), strLine.data(), database, true, uFound, rKey))
               ? resFE_MIX_SYNTAX
               : rKey.ConvertToNumbers(uTable);
}

CString KeyToSuffix(SUnalignedUInt16 uTable, const CMixKey& rKey)
{
    CVector<uint32_t> vecArcs;
    CString strSuffix;
    if (JxSucceeded(KeyToOIDSuffix(uTable, &vecArcs, &rKey)))
    {
        OIDToString(&strSuffix, vecArcs.begin(), vecArcs.GetSize());
    }
    return strSuffix;
}

CString DescribeRow(SUnalignedUInt16 uTable, const CString& rstrKey)
{
    CVector<uint32_t> vecArcs;
    CMixKey key;
    CString strText;
    if (JxSucceeded(OIDFromString(rstrKey, &vecArcs)))
    {
        KeyFromOIDSuffix(uTable, vecArcs.begin(), vecArcs.GetSize(), &key, &strText);
    }
    return strText.IsEmpty() ? CString(GetMixObject(uTable).GetIdentifier()) + ' ' + rstrKey : strText;
}

CVornConfigCommandId MakeCommandLine(SUnalignedUInt16 uObject, const char* pszPrimitive)
{
    const CMixObjectInformation object = GetMixObject(uObject);
    return CVornConfigCommandId::Command(CString(object.GetModuleIdentifier()), CString(object.GetIdentifier()),
                                         pszPrimitive);
}

JxResult ReadObject(SUnalignedUInt16 uObject, const CMixKey& rKey, CMixValue& rValue)
{
    CMixManager& rManager = *CMixManager::Instance();
    const bool bScalar = GetMixObject(uObject).GetObjectType() == eMIX_OT_SCALAR;
    const JxResult res = bScalar
                             ? rManager.GetScalar(uObject, &rValue, false, false, false, nullptr, false)
                             : rManager.GetColumnar(0, &rKey, uObject, &rValue, false, false, false, nullptr, false);
    if (res != resFE_MIX_NO_OWNER)
    {
        return res;
    }
    return bScalar ? rManager.GetValueStoreScalar(uObject, &rValue)
                   : rManager.GetValueStoreColumnar(0, &rKey, uObject, &rValue);
}

} // namespace JxTech
