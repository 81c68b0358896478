#include "Mix/CMixManager.h"

namespace JxTech
{

namespace
{

CString ToText(std::string_view name, std::string_view value)
{
    CString strText(name);
    strText += '=';
    strText += value;
    return strText;
}

void AppendText(CVector<CMixValue>& rvecValues, std::string_view text)
{
    CMixValue value;
    value.SetText(text);
    rvecValues.Append(std::move(value));
}

} // namespace

JxResult CMixManager::GetValueStoreScalar(SUnalignedUInt16 uScalar, CMixValue* pValue)
{
    const CMixObjectInformation scalar = m_mibInformation.GetObjectInformation(uScalar);
    if (!JX_ASSERT(scalar.GetObjectType() == eMIX_OT_SCALAR))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    {
        const CMutexLock lock(m_mutex);
        JX_ASSERT(HasNoOwner(uScalar));
        if (!m_valueStore.GetScalar(uScalar, pValue, false))
        {
            return resFE_MIX_NO_STORED_VALUE;
        }
    }
    return scalar.CheckRead(*pValue);
}

JxResult CMixManager::SetValueStoreScalar(SUnalignedUInt16 uScalar, const CMixValue* pValue)
{
    const CMixObjectInformation scalar = m_mibInformation.GetObjectInformation(uScalar);
    if (!JX_ASSERT(scalar.GetObjectType() == eMIX_OT_SCALAR))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    CMixValue value(*pValue);
    const JxResult res = scalar.TakeWritten(value);
    if (JxSucceeded(res))
    {
        const CMutexLock lock(m_mutex);
        JX_ASSERT(HasNoOwner(uScalar));
        m_valueStore.SetScalar(uScalar, &value);
    }
    return res;
}

JxResult CMixManager::GetValueStoreColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                            CMixValue* pValue)
{
    const CMixObjectInformation columnar = m_mibInformation.GetObjectInformation(uColumnar);
    if (!JX_ASSERT(columnar.GetObjectType() == eMIX_OT_COLUMNAR))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    uTable = uTable == 0 ? columnar.GetTable() : uTable;
    const CMixNormalKey key(uTable, pKey);
    if (JxFailed(key.GetResult()))
    {
        return key.GetResult();
    }
    {
        const CMutexLock lock(m_mutex);
        JX_ASSERT(HasNoOwner(uTable));
        if (!m_valueStore.GetColumnar(uTable, key.Get(), uColumnar, pValue, false))
        {
            return resFE_MIX_NO_STORED_VALUE;
        }
    }
    return columnar.CheckRead(*pValue);
}

JxResult CMixManager::SetValueStoreColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                            const CMixValue* pValue)
{
    const CMixObjectInformation columnar = m_mibInformation.GetObjectInformation(uColumnar);
    if (!JX_ASSERT(columnar.GetObjectType() == eMIX_OT_COLUMNAR))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    CMixValue value(*pValue);
    const JxResult res = columnar.TakeWritten(value);
    if (JxFailed(res))
    {
        return res;
    }
    uTable = uTable == 0 ? columnar.GetTable() : uTable;
    const CMixNormalKey key(uTable, pKey);
    if (JxSucceeded(key.GetResult()))
    {
        const CMutexLock lock(m_mutex);
        JX_ASSERT(HasNoOwner(uTable));
        m_valueStore.SetColumnar(uTable, key.Get(), uColumnar, &value);
    }
    return key.GetResult();
}

JxResult CMixManager::InsertValueStoreRow(SUnalignedUInt16 uTable, const CMixKey* pKey)
{
    if (const JxResult res = CheckTable(uTable, false); JxFailed(res))
    {
        return res;
    }
    const CMixNormalKey key(uTable, pKey);
    if (JxSucceeded(key.GetResult()))
    {
        const CMutexLock lock(m_mutex);
        JX_ASSERT(HasNoOwner(uTable));
        m_valueStore.InsertRow(uTable, key.Get());
    }
    return key.GetResult();
}

JxResult CMixManager::GetValueStoreFirstRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd)
{
    if (const JxResult res = CheckTable(uTable, false); JxFailed(res))
    {
        return res;
    }
    const CMutexLock lock(m_mutex);
    JX_ASSERT(HasNoOwner(uTable));
    const CMixValueStore::CRows* const pRows = m_valueStore.GetRows(uTable);
    *pbEnd = pRows == nullptr || pRows->IsEmpty();
    if (!*pbEnd)
    {
        *pKey = (*pRows)[0]->m_key;
    }
    return resS_OK;
}

JxResult CMixManager::GetValueStoreNextRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd)
{
    if (const JxResult res = CheckTable(uTable, false); JxFailed(res))
    {
        return res;
    }
    const CMixNormalKey key(uTable, pKey);
    if (JxFailed(key.GetResult()))
    {
        return key.GetResult();
    }
    const CMutexLock lock(m_mutex);
    const CMixValueStore::CRows* const pRows = m_valueStore.GetRows(uTable);
    const unsigned uRow = m_valueStore.FindRow(uTable, key.Get());
    if (pRows == nullptr || uRow == pRows->GetSize())
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    *pbEnd = uRow + 1 == pRows->GetSize();
    if (!*pbEnd)
    {
        *pKey = (*pRows)[uRow + 1]->m_key;
    }
    return resS_OK;
}

JxResult CMixManager::GetValueStoreRowExistence(SUnalignedUInt16 uTable, const CMixKey* pKey)
{
    if (const JxResult res = CheckTable(uTable, false); JxFailed(res))
    {
        return res;
    }
    const CMixNormalKey key(uTable, pKey);
    if (JxFailed(key.GetResult()))
    {
        return key.GetResult();
    }
    const CMutexLock lock(m_mutex);
    const CMixValueStore::CRows* const pRows = m_valueStore.GetRows(uTable);
    if (pRows == nullptr)
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    return m_valueStore.FindRow(uTable, key.Get()) == pRows->GetSize() ? resFE_MIX_NO_STORED_VALUE : resS_OK;
}

JxResult CMixManager::GetValueStoreTableSize(SUnalignedUInt16 uTable, unsigned* puSize)
{
    const CMutexLock lock(m_mutex);
    const CMixValueStore::CRows* const pRows = m_valueStore.GetRows(uTable);
    *puSize = pRows == nullptr ? 0 : pRows->GetSize();
    return resS_OK;
}

JxResult CMixManager::ConvertEnumToSymbol(SUnalignedUInt16 uObject, CMixValue& rValue) const
{
    return m_mibInformation.GetObjectInformation(uObject).ConvertEnumToSymbol(rValue);
}

JxResult CMixManager::ConvertEnumToNumerical(SUnalignedUInt16 uObject, CMixValue& rValue) const
{
    return m_mibInformation.GetObjectInformation(uObject).ConvertEnumToNumerical(rValue);
}

JxResult CMixManager::GetEnumValues(SUnalignedUInt16 uObject, CMixValue& rValues, CMixValue& rSymbols) const
{
    return m_mibInformation.GetObjectInformation(uObject).GetEnumValues(rValues, rSymbols);
}

JxResult CMixManager::GetCmdArgs(SUnalignedUInt16 uCommand, bool bSymbols, CMixValue& rArguments) const
{
    const CMixObjectInformation command = m_mibInformation.GetObjectInformation(uCommand);
    rArguments.SetValueVector();
    CVector<CMixValue>& rvecArguments = rArguments.GetValueVector();
    for (unsigned u = 0; u < command.GetArgumentCount(); ++u)
    {
        const CMixObjectInformation argument = command.GetArgument(u);
        const auto symbols = argument.GetSymbols();
        if (symbols.empty())
        {
            AppendText(rvecArguments, argument.GetIdentifier());
        }
        for (const auto& [nValue, pszSymbol] : symbols)
        {
            CString strNumber;
            strNumber.Format(0, "%d", nValue);
            AppendText(rvecArguments, ToText(argument.GetIdentifier(), bSymbols ? pszSymbol : strNumber.View()));
        }
    }
    return rvecArguments.IsEmpty() ? resFE_INVALID_ARGUMENT : resS_OK;
}

} // namespace JxTech
