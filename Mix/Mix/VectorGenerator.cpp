#include "Mix/VectorGenerator.h"

#include "Mix/CMixManager.h"
#include "Mix/CTokenizer.h"
#include "Mix/CompareNames.h"

namespace JxTech
{

namespace
{

constexpr char szQUOTES[] = "\"\"";
constexpr char szESCAPES[] = "\\";
constexpr char szESCAPABLES[] = "\"'";

const CMixMibInformation& GetMib()
{
    return CMixManager::Instance()->GetMibInformation();
}

JxResult GetDefault(const CMixObjectInformation& rElement, CMixValue* pValue, bool* pbHasDefault)
{
    const EMixObjectType eType = rElement.GetObjectType();
    if (eType != eMIX_OT_COLUMNAR && eType != eMIX_OT_COMMAND_ARGUMENT)
    {
        return resFE_INVALID_ARGUMENT;
    }
    *pbHasDefault = rElement.GetDefaultValue(pValue, false);
    return *pbHasDefault || rElement.GetDefaultValue(pValue, true) ? resS_OK : resFE_INVALID_ARGUMENT;
}

// Cuts the next token out of the text by a NUL behind it. Null at the end.
JxResult CutToken(CTokenizer& rTokenizer, char*& rpszToken)
{
    unsigned uLength = 0;
    const JxResult res = rTokenizer.GetToken(&rpszToken, &uLength, nullptr, nullptr);
    if (JxSucceeded(res) && rpszToken != nullptr)
    {
        rpszToken[uLength] = '\0';
    }
    return res;
}

JxResult ParseElement(char* pszText, bool bAllowSymbols, CMixValue& rValue);

JxResult ParseList(char* pszText, bool bAllowSymbols, CVector<CMixValue>& rvecValues)
{
    static constexpr const char* apszSEPARATORS[] = {",", nullptr};

    if (!JX_ASSERT(rvecValues.GetSize() > 0))
    {
        return resFE_UNEXPECTED;
    }
    const EMixValueType eType = rvecValues[0]->GetValueType();
    CTokenizer tokenizer(pszText, apszSEPARATORS, szQUOTES, szESCAPES, "\"", false);
    rvecValues.EraseAll();
    for (;;)
    {
        char* pszItem = nullptr;
        if (JxFailed(CutToken(tokenizer, pszItem)))
        {
            return resFE_UNEXPECTED;
        }
        if (pszItem == nullptr)
        {
            return resS_OK;
        }
        CMixValue item;
        item.ConvertFromText("", eType);
        if (JxFailed(ParseElement(pszItem, bAllowSymbols, item)))
        {
            return resFE_UNEXPECTED;
        }
        rvecValues.Append(std::move(item));
    }
}

// The value that an element has so far tells its type.
JxResult ParseElement(char* pszText, bool bAllowSymbols, CMixValue& rValue)
{
    if (JxFailed(CTokenizer::Straighten(pszText, szQUOTES, szESCAPES, pszText)))
    {
        return resFE_UNEXPECTED;
    }
    const EMixValueType eType = rValue.GetValueType();
    if (eType == eMIX_VT_VALUEVECTOR)
    {
        return ParseList(pszText, bAllowSymbols, rValue.GetValueVector());
    }
    if ((eType == eMIX_VT_OCTETSTRING || *pszText != '\0') && JxSucceeded(rValue.ConvertFromText(pszText, eType)))
    {
        return resS_OK;
    }
    if (eType == eMIX_VT_INT32 && bAllowSymbols)
    {
        rValue.SetText(pszText);
        return resS_OK;
    }
    return resFE_UNEXPECTED;
}

enum class EInitState : uint8_t
{
    eNONE,
    eDEFAULT,
    eGIVEN
};

struct SElements
{
    SUnalignedUInt16 m_uObject;
    ICommandDatabase& m_rDatabase;
    CVector<CMixValue>& m_rvecValues;
    CVector<EInitState> m_vecStates;

    // Null when there is no such element, or it was given before.
    CMixValue* Give(const char* pszName)
    {
        const int nPosition = m_rDatabase.GetElementPosition(m_uObject, pszName);
        EInitState* const peState = nPosition < 0 ? nullptr : m_vecStates[static_cast<unsigned>(nPosition)];
        if (peState == nullptr || *peState == EInitState::eGIVEN)
        {
            return nullptr;
        }
        *peState = EInitState::eGIVEN;
        return m_rvecValues[static_cast<unsigned>(nPosition)];
    }
};

// "-Name" or "Name=value".
JxResult ParseItem(char* pszItem, bool bAllowSymbols, SElements& rElements)
{
    static constexpr const char* apszSEPARATORS[] = {"=", nullptr};

    if (*pszItem == '-')
    {
        CMixValue* const pValue = rElements.Give(pszItem + 1);
        if (pValue == nullptr)
        {
            return resFE_UNEXPECTED;
        }
        pValue->SetInt32(1);
        return resS_OK;
    }

    CTokenizer tokenizer(pszItem, apszSEPARATORS, szQUOTES, szESCAPES, szESCAPABLES, false);
    char* pszName = nullptr;
    char* pszValue = nullptr;
    char* pszRest = nullptr;
    if (JxFailed(CutToken(tokenizer, pszName)) || JxFailed(CutToken(tokenizer, pszValue)) ||
        JxFailed(CutToken(tokenizer, pszRest)) || pszValue == nullptr || pszRest != nullptr)
    {
        return resFE_UNEXPECTED;
    }
    CMixValue* const pValue = rElements.Give(pszName);
    return pValue == nullptr ? resFE_UNEXPECTED : ParseElement(pszValue, bAllowSymbols, *pValue);
}

} // namespace

SUnalignedUInt16 ICommandDatabase::GetObjectIndex(const char* pszModuleIdentifier, const char* pszIdentifier)
{
    return GetMib().GetObjectIndex(pszModuleIdentifier, pszIdentifier, false);
}

int CMixColumnarDatabase::GetElementCount(SUnalignedUInt16 uObject)
{
    const CMixObjectInformation table = GetMib().GetObjectInformation(uObject);
    return table.GetObjectType() == eMIX_OT_TABLE ? static_cast<int>(table.GetIndexes().GetSize()) : -1;
}

int CMixColumnarDatabase::GetElementPosition(SUnalignedUInt16 uObject, const char* pszName)
{
    const CMixObjectInformation table = GetMib().GetObjectInformation(uObject);
    int nPosition = 0;
    for (SUnalignedUInt16 uColumnar : table.GetIndexes())
    {
        std::string_view name = GetMib().GetObjectInformation(uColumnar).GetIdentifier();
        if (name.starts_with(table.GetIdentifier()))
        {
            name.remove_prefix(table.GetIdentifier().size());
        }
        if (CompareNames(name, pszName) == 0)
        {
            return nPosition;
        }
        ++nPosition;
    }
    return -1;
}

JxResult CMixColumnarDatabase::GetElementDefault(SUnalignedUInt16 uObject, int nPosition, CMixValue* pValue,
                                                 bool* pbHasDefault)
{
    if (nPosition < 0 || nPosition >= GetElementCount(uObject))
    {
        return resFE_INVALID_ARGUMENT;
    }
    const CMixObjectList indexes = GetMib().GetObjectInformation(uObject).GetIndexes();
    return GetDefault(GetMib().GetObjectInformation(indexes[static_cast<unsigned>(nPosition)]), pValue, pbHasDefault);
}

int CMixCommandDatabase::GetElementCount(SUnalignedUInt16 uObject)
{
    const CMixObjectInformation command = GetMib().GetObjectInformation(uObject);
    return command.GetObjectType() == eMIX_OT_COMMAND ? static_cast<int>(command.GetArgumentCount()) : -1;
}

int CMixCommandDatabase::GetElementPosition(SUnalignedUInt16 uObject, const char* pszName)
{
    const CMixObjectInformation command = GetMib().GetObjectInformation(uObject);
    for (unsigned u = 0; u < command.GetArgumentCount(); ++u)
    {
        if (CompareNames(command.GetArgument(u).GetIdentifier(), pszName) == 0)
        {
            return static_cast<int>(u);
        }
    }
    return -1;
}

JxResult CMixCommandDatabase::GetElementDefault(SUnalignedUInt16 uObject, int nPosition, CMixValue* pValue,
                                                bool* pbHasDefault)
{
    return GetDefault(GetMib().GetObjectInformation(uObject).GetArgument(static_cast<unsigned>(nPosition)), pValue,
                      pbHasDefault);
}

JxResult VectorGenerator(const char* pszModuleIdentifier, char* pszText, ICommandDatabase& rDatabase,
                         bool bAllowSymbols, SUnalignedUInt16& ruObject, CVector<CMixValue>& rvecValues,
                         unsigned* puMissing)
{
    static constexpr const char* apszSEPARATORS[] = {" ", nullptr};

    if (pszText == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    CTokenizer tokenizer(pszText, apszSEPARATORS, szQUOTES, szESCAPES, szESCAPABLES, false);
    char* pszToken = nullptr;
    if (JxFailed(CutToken(tokenizer, pszToken)) || pszToken == nullptr)
    {
        return resFE_UNEXPECTED;
    }
    ruObject = rDatabase.GetObjectIndex(pszModuleIdentifier, pszToken);
    const int nCount = ruObject == 0 ? -1 : rDatabase.GetElementCount(ruObject);
    if (nCount < 0)
    {
        return resFE_UNEXPECTED;
    }

    rvecValues.EraseAll();
    rvecValues.Insert(0, static_cast<unsigned>(nCount), nullptr);
    SElements elements{ruObject, rDatabase, rvecValues, {}};
    for (int n = 0; n < nCount; ++n)
    {
        bool bHasDefault = false;
        if (JxFailed(rDatabase.GetElementDefault(ruObject, n, rvecValues[static_cast<unsigned>(n)], &bHasDefault)))
        {
            return resFE_UNEXPECTED;
        }
        elements.m_vecStates.Append(bHasDefault ? EInitState::eDEFAULT : EInitState::eNONE);
    }

    for (;;)
    {
        if (JxFailed(CutToken(tokenizer, pszToken)))
        {
            return resFE_UNEXPECTED;
        }
        if (pszToken == nullptr)
        {
            break;
        }
        if (JxFailed(ParseItem(pszToken, bAllowSymbols, elements)))
        {
            return resFE_UNEXPECTED;
        }
    }
    const unsigned uMissing = elements.m_vecStates.Find(0, EInitState::eNONE);
    if (uMissing == elements.m_vecStates.GetSize())
    {
        return resS_OK;
    }
    if (puMissing != nullptr)
    {
        *puMissing = uMissing;
    }
    return resFE_UNEXPECTED;
}

} // namespace JxTech
