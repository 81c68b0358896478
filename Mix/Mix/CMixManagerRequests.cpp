#include "Mix/CMixManager.h"

namespace JxTech
{

namespace
{

JxResult FinishRead(JxResult res, const CMixObjectInformation& rObject, CMixValue& rValue, bool bCheckRange,
                    bool bSymbolic)
{
    if (JxSucceeded(res) && bCheckRange)
    {
        res = rObject.CheckRead(rValue);
    }
    if (JxSucceeded(res) && bSymbolic)
    {
        rObject.ConvertEnumToSymbol(rValue);
    }
    return res;
}

JxResult PrepareWrite(const CMixObjectInformation& rObject, CMixValue& rValue, bool bCheckAccess, bool bCheckRange)
{
    // In this order: who writes a wrong value where he may not write hears of the value.
    JxResult res = bCheckRange ? rObject.TakeWritten(rValue) : rObject.ConvertWritten(rValue);
    if (JxSucceeded(res) && bCheckAccess && !rObject.IsWritable())
    {
        res = resFE_MIX_WRITE_FORBIDDEN;
    }
    return res;
}

JxResult CheckArguments(const CMixObjectInformation& rCommand, CMixValue& rArguments)
{
    if (rArguments.GetValueType() != eMIX_VT_VALUEVECTOR ||
        rArguments.GetValueVector().GetSize() < rCommand.GetArgumentCount())
    {
        return resFE_INVALID_ARGUMENT;
    }
    for (unsigned u = 0; u < rCommand.GetArgumentCount(); ++u)
    {
        const CMixObjectInformation argument = rCommand.GetArgument(u);
        CMixValue& rValue = *rArguments.GetValueVector()[u];
        const bool bList = rValue.GetValueType() == eMIX_VT_VALUEVECTOR;
        for (CMixValue& rElement :
             bList ? std::span(rValue.GetValueVector().begin(), rValue.GetValueVector().end()) : std::span(&rValue, 1))
        {
            if (JxFailed(argument.ConvertWritten(rElement)) || !argument.IsWithinRanges(&rElement))
            {
                return resFE_MIX_VALUE_OUT_OF_RANGE;
            }
        }
    }
    return resS_OK;
}

} // namespace

template <class REQUEST>
JxResult CMixManager::Run(REQUEST request, JxResult (IMixOwner::*pfnHook)(REQUEST*)) const
{
    std::shared_ptr<const CMutex> pMutex;
    {
        const CMutexLock lock(m_mutex);
        const SObject object = GetObject(request.m_uObject);
        if (object.m_pOwner == nullptr)
        {
            return resFE_MIX_NO_OWNER;
        }
        pMutex = object.m_pOwner->ShareMutex();
    }
    const CMutexLock ownerLock(*pMutex);

    // The owner may have gone while the request waited. From here on it cannot.
    SObject object;
    {
        const CMutexLock lock(m_mutex);
        object = GetObject(request.m_uObject);
        if (object.m_pOwner == nullptr || &object.m_pOwner->GetMutex() != pMutex.get())
        {
            return resFE_MIX_NO_OWNER;
        }
    }
    request.m_pOwned = static_cast<decltype(request.m_pOwned)>(object.m_pOwned);
    return (object.m_pOwner->*pfnHook)(&request);
}

// Values

JxResult CMixManager::GetScalar(SUnalignedUInt16 uScalar, CMixValue* pValue, bool bCheckAccess, bool bCheckRange,
                                bool bValidateOnly, void* pInfo, bool bSymbolic)
{
    const CMixObjectInformation scalar = m_mibInformation.GetObjectInformation(uScalar);
    if (!JX_ASSERT(scalar.GetObjectType() == eMIX_OT_SCALAR))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    if (bCheckAccess && !scalar.IsReadable())
    {
        return resFE_MIX_READ_FORBIDDEN;
    }
    const JxResult res =
        Run(CMixGetScalarRequest{uScalar, bValidateOnly, pInfo, nullptr, pValue}, &IMixOwner::OnGetScalarRequest);
    return FinishRead(res, scalar, *pValue, bCheckRange, bSymbolic);
}

JxResult CMixManager::GetColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                  CMixValue* pValue, bool bCheckAccess, bool bCheckRange, bool bValidateOnly,
                                  void* pInfo, bool bSymbolic)
{
    const CMixObjectInformation columnar = m_mibInformation.GetObjectInformation(uColumnar);
    if (!JX_ASSERT(columnar.GetObjectType() == eMIX_OT_COLUMNAR))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    if (bCheckAccess && !columnar.IsReadable())
    {
        return resFE_MIX_READ_FORBIDDEN;
    }
    uTable = uTable == 0 ? columnar.GetTable() : uTable;
    const CMixNormalKey key(uTable, pKey);
    if (JxFailed(key.GetResult()))
    {
        return key.GetResult();
    }
    const JxResult res =
        Run(CMixGetColumnarRequest{uTable, bValidateOnly, pInfo, nullptr, key.Get(), uColumnar, pValue},
            &IMixOwner::OnGetColumnarRequest);
    return FinishRead(res, columnar, *pValue, bCheckRange, bSymbolic);
}

JxResult CMixManager::GetScalarProperty(SUnalignedUInt16 uScalar, uint16_t uProperty, CMixValue* pValue,
                                        bool bValidateOnly, void* pInfo)
{
    if (!JX_ASSERT(m_mibInformation.GetObjectInformation(uScalar).GetObjectType() == eMIX_OT_SCALAR))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    return Run(CMixGetScalarPropertyRequest{uScalar, bValidateOnly, pInfo, nullptr, uProperty, pValue},
               &IMixOwner::OnGetScalarPropertyRequest);
}

JxResult CMixManager::GetColumnarProperty(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                          uint16_t uProperty, CMixValue* pValue, bool bValidateOnly, void* pInfo)
{
    const CMixObjectInformation columnar = m_mibInformation.GetObjectInformation(uColumnar);
    if (!JX_ASSERT(columnar.GetObjectType() == eMIX_OT_COLUMNAR))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    uTable = uTable == 0 ? columnar.GetTable() : uTable;
    const CMixNormalKey key(uTable, pKey);
    return JxFailed(key.GetResult()) ? key.GetResult()
                                     : Run(CMixGetColumnarPropertyRequest{uTable, bValidateOnly, pInfo, nullptr,
                                                                          key.Get(), uColumnar, uProperty, pValue},
                                           &IMixOwner::OnGetColumnarPropertyRequest);
}

JxResult CMixManager::SetScalar(SUnalignedUInt16 uScalar, const CMixValue* pValue, bool bCheckAccess, bool bCheckRange,
                                bool bNotify, bool bRegistering, bool bValidateOnly, void* pInfo)
{
    const CMixObjectInformation scalar = m_mibInformation.GetObjectInformation(uScalar);
    if (!JX_ASSERT(scalar.GetObjectType() == eMIX_OT_SCALAR))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    CMixValue value(*pValue);
    const JxResult res = PrepareWrite(scalar, value, bCheckAccess, bCheckRange);
    return JxFailed(res)
               ? res
               : Run(CMixSetScalarRequest{uScalar, bValidateOnly, pInfo, nullptr, &value, bNotify, bRegistering},
                     &IMixOwner::OnSetScalarRequest);
}

JxResult CMixManager::SetColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                  const CMixValue* pValue, bool bCheckAccess, bool bCheckRange, bool bNotify,
                                  bool bRegistering, bool bValidateOnly, void* pInfo)
{
    const CMixObjectInformation columnar = m_mibInformation.GetObjectInformation(uColumnar);
    if (!JX_ASSERT(columnar.GetObjectType() == eMIX_OT_COLUMNAR))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    CMixValue value(*pValue);
    const JxResult res = PrepareWrite(columnar, value, bCheckAccess, bCheckRange);
    if (JxFailed(res))
    {
        return res;
    }
    uTable = uTable == 0 ? columnar.GetTable() : uTable;
    const CMixNormalKey key(uTable, pKey);
    return JxFailed(key.GetResult()) ? key.GetResult()
                                     : Run(CMixSetColumnarRequest{uTable, bValidateOnly, pInfo, nullptr, key.Get(),
                                                                  uColumnar, &value, bNotify, bRegistering},
                                           &IMixOwner::OnSetColumnarRequest);
}

// Rows

JxResult CMixManager::CheckTable(SUnalignedUInt16 uTable, bool bRefuseAugmenting) const
{
    const CMixObjectInformation table = m_mibInformation.GetObjectInformation(uTable);
    return JX_ASSERT(table.GetObjectType() == eMIX_OT_TABLE) &&
                   (!bRefuseAugmenting || JX_ASSERT(table.GetAugmentsTable() == 0))
               ? resS_OK
               : resFE_MIX_INVALID_OBJECT;
}

JxResult CMixManager::DeleteAllRows(SUnalignedUInt16 uTable, bool bRefuseAugmenting, bool bCheckRule, bool bNotify,
                                    bool bValidateOnly, void* pInfo)
{
    const JxResult res = CheckTable(uTable, bRefuseAugmenting);
    if (JxFailed(res))
    {
        return res;
    }
    if (bCheckRule && !m_mibInformation.GetObjectInformation(uTable).GetRowDeletionRule())
    {
        return resFE_MIX_DELETE_ALL_REFUSED;
    }
    return Run(CMixDeleteAllRowsRequest{uTable, bValidateOnly, pInfo, nullptr, bNotify},
               &IMixOwner::OnDeleteAllRowsRequest);
}

JxResult CMixManager::DeleteRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bRefuseAugmenting, bool bCheckRule,
                                bool bNotify, bool bValidateOnly, void* pInfo)
{
    const JxResult res = CheckTable(uTable, bRefuseAugmenting);
    if (JxFailed(res))
    {
        return res;
    }
    const CMixNormalKey key(uTable, pKey);
    if (JxFailed(key.GetResult()))
    {
        return key.GetResult();
    }
    if (bCheckRule && !m_mibInformation.GetObjectInformation(uTable).GetRowDeletionRule())
    {
        return resFE_MIX_ROW_DELETION_REFUSED;
    }
    return Run(CMixDeleteRowRequest{uTable, bValidateOnly, pInfo, nullptr, key.Get(), bNotify},
               &IMixOwner::OnDeleteRowRequest);
}

JxResult CMixManager::InsertRow(SUnalignedUInt16 uTable, const CMixKey* pKey, bool bRefuseAugmenting,
                                bool bCheckReferences, bool bCheckRule, bool bNotify, bool bRegistering,
                                bool bValidateOnly, void* pInfo)
{
    JxResult res = CheckTable(uTable, bRefuseAugmenting);
    if (JxFailed(res))
    {
        return res;
    }
    const CMixNormalKey key(uTable, pKey);
    if (JxFailed(key.GetResult()))
    {
        return key.GetResult();
    }
    const CMixObjectInformation table = m_mibInformation.GetObjectInformation(uTable);
    if (bCheckRule && table.GetRowInsertionRule() == eMIX_INSERTION_REFUSED)
    {
        return resFE_MIX_ROW_INSERTION_REFUSED;
    }
    if (bCheckReferences && table.GetAugmentsTable() == 0)
    {
        res = CheckReferences(table, *key.Get());
        if (JxFailed(res))
        {
            return res;
        }
    }
    return Run(CMixInsertRowRequest{uTable, bValidateOnly, pInfo, nullptr, key.Get(), bNotify, bRegistering},
               &IMixOwner::OnInsertRowRequest);
}

JxResult CMixManager::CheckReferences(const CMixObjectInformation& rTable, const CMixKey& rKey)
{
    const SUnalignedUInt16 uTable = rTable.GetObjectIndex();
    SUnalignedUInt16 uChecked = uTable;
    for (SUnalignedUInt16 uColumnar : rTable.GetIndexes())
    {
        const SUnalignedUInt16 uReferenced = m_mibInformation.GetObjectInformation(uColumnar).GetTable();
        if (uReferenced == uTable || uReferenced == uChecked)
        {
            continue;
        }
        CVector<CMixKey> vecKeys;
        const JxResult res = GetRelatedRows(uTable, rKey, uReferenced, &vecKeys);
        if (JxFailed(res) || vecKeys.IsEmpty())
        {
            return JxFailed(res) ? res : resFE_MIX_ROW_NOT_FOUND;
        }
        uChecked = uReferenced;
    }
    return resS_OK;
}

JxResult CMixManager::GetRelatedRows(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uOther,
                                     CVector<CMixKey>* pvecKeys)
{
    const CMixObjectList indexes = m_mibInformation.GetObjectInformation(uTable).GetIndexes();
    const CMixObjectList otherIndexes = m_mibInformation.GetObjectInformation(uOther).GetIndexes();
    const auto isRelated = [&](const CMixKey& rOther) {
        for (unsigned u = 0; u < indexes.GetSize(); ++u)
        {
            const unsigned uShared = otherIndexes.Find(indexes[u]);
            if (uShared != otherIndexes.GetSize() && !(*rKey[u] == *rOther[uShared]))
            {
                return false;
            }
        }
        return true;
    };

    CMixKey other;
    bool bEnd = false;
    JxResult res = GetFirstRow(uOther, &other, &bEnd, false, nullptr, false);
    while (JxSucceeded(res) && !bEnd)
    {
        if (isRelated(other))
        {
            pvecKeys->Append(other);
        }
        res = GetNextRow(uOther, &other, &bEnd, false, nullptr, false);
    }
    return res;
}

template <class REQUEST>
JxResult CMixManager::GetEndRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd, bool bValidateOnly, void* pInfo,
                                bool bSymbolic, JxResult (IMixOwner::*pfnHook)(REQUEST*)) const
{
    JxResult res = CheckTable(uTable, false);
    if (JxSucceeded(res))
    {
        res = Run(REQUEST{uTable, bValidateOnly, pInfo, nullptr, pKey, pbEnd}, pfnHook);
    }
    if (JxSucceeded(res) && bSymbolic)
    {
        pKey->ConvertToSymbols(uTable);
    }
    return res;
}

template <class REQUEST>
JxResult CMixManager::GetNeighbourRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd, bool bValidateOnly,
                                      void* pInfo, bool bSymbolic, JxResult (IMixOwner::*pfnHook)(REQUEST*)) const
{
    JxResult res = CheckTable(uTable, false);
    if (JxSucceeded(res))
    {
        pKey->ConvertToNumbers(uTable);
        res = pKey->CheckValidity(uTable);
    }
    return JxFailed(res) ? res : GetEndRow(uTable, pKey, pbEnd, bValidateOnly, pInfo, bSymbolic, pfnHook);
}

JxResult CMixManager::GetFirstRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd, bool bValidateOnly, void* pInfo,
                                  bool bSymbolic)
{
    return GetEndRow(uTable, pKey, pbEnd, bValidateOnly, pInfo, bSymbolic, &IMixOwner::OnGetFirstRowRequest);
}

JxResult CMixManager::GetLastRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd, bool bValidateOnly, void* pInfo,
                                 bool bSymbolic)
{
    return GetEndRow(uTable, pKey, pbEnd, bValidateOnly, pInfo, bSymbolic, &IMixOwner::OnGetLastRowRequest);
}

JxResult CMixManager::GetNextRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd, bool bValidateOnly, void* pInfo,
                                 bool bSymbolic)
{
    return GetNeighbourRow(uTable, pKey, pbEnd, bValidateOnly, pInfo, bSymbolic, &IMixOwner::OnGetNextRowRequest);
}

JxResult CMixManager::GetPreviousRow(SUnalignedUInt16 uTable, CMixKey* pKey, bool* pbEnd, bool bValidateOnly,
                                     void* pInfo, bool bSymbolic)
{
    return GetNeighbourRow(uTable, pKey, pbEnd, bValidateOnly, pInfo, bSymbolic, &IMixOwner::OnGetPreviousRowRequest);
}

JxResult CMixManager::GetRowExistence(SUnalignedUInt16 uTable, const CMixKey* pKey, bool* pbExists, bool bValidateOnly,
                                      void* pInfo)
{
    const JxResult res = CheckTable(uTable, false);
    if (JxFailed(res))
    {
        return res;
    }
    const CMixNormalKey key(uTable, pKey);
    return JxFailed(key.GetResult())
               ? key.GetResult()
               : Run(CMixGetRowExistenceRequest{uTable, bValidateOnly, pInfo, nullptr, key.Get(), pbExists},
                     &IMixOwner::OnGetRowExistenceRequest);
}

JxResult CMixManager::GetTableSize(SUnalignedUInt16 uTable, unsigned* puSize, bool bValidateOnly, void* pInfo)
{
    const JxResult res = CheckTable(uTable, false);
    return JxFailed(res) ? res
                         : Run(CMixGetTableSizeRequest{uTable, bValidateOnly, pInfo, nullptr, puSize},
                               &IMixOwner::OnGetTableSizeRequest);
}

// Commands

JxResult CMixManager::ExecuteCommand(SUnalignedUInt16 uCommand, CMixValue* pArguments, bool bCheckArguments,
                                     bool bValidateOnly, void* pInfo)
{
    const CMixObjectInformation command = m_mibInformation.GetObjectInformation(uCommand);
    if (!JX_ASSERT(command.GetObjectType() == eMIX_OT_COMMAND))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    const JxResult res = bCheckArguments ? CheckArguments(command, *pArguments) : resS_OK;
    return JxFailed(res) ? res
                         : Run(CMixExecuteCommandRequest{uCommand, bValidateOnly, pInfo, nullptr, pArguments},
                               &IMixOwner::OnExecuteCommandRequest);
}

} // namespace JxTech
