#include "Mix/CMixManager.h"

namespace JxTech
{

CMixManager::CMixManager(const SMixMibDescription& rstDescription)
    : m_mibInformation(rstDescription),
      m_astObjects(std::make_unique<SObject[]>(m_mibInformation.GetLastObjectIndex() + 1u))
{
}

JxResult CMixManager::Create(const SMixMibDescription& rstDescription)
{
    if (!JX_ASSERT(ms_pInstance == nullptr))
    {
        return resFE_MIX_ALREADY_INITIALIZED;
    }
    ms_pInstance = new CMixManager(rstDescription);
    return resS_OK;
}

void CMixManager::Destroy()
{
    if (ms_pInstance != nullptr)
    {
        ms_pInstance->Release();
        ms_pInstance->m_semReleased.Wait();
        delete std::exchange(ms_pInstance, nullptr);
    }
}

JxResult CMixManager::Initialize(IEComUnknown* pServicingThread)
{
    return m_pIActivationService != nullptr ? resFE_MIX_ALREADY_INITIALIZED : Activate(pServicingThread);
}

// Owners

JxResult CMixManager::SetOwner(SUnalignedUInt16 uObject, EMixObjectType eType, IMixOwner* pOwner, void* pOwned)
{
    if (!JX_ASSERT(m_mibInformation.GetObjectInformation(uObject).GetObjectType() == eType))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    const CMutexLock lock(m_mutex);
    if (!JX_ASSERT(m_astObjects[uObject].m_pOwner == nullptr))
    {
        return resFE_DUPLICATE;
    }
    m_astObjects[uObject] = {pOwner, pOwned};
    return resS_OK;
}

JxResult CMixManager::Unregister(SUnalignedUInt16 uObject)
{
    if (!JX_ASSERT(uObject <= m_mibInformation.GetLastObjectIndex()))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    const CMutexLock lock(m_mutex);
    m_astObjects[uObject] = {};
    return resS_OK;
}

template <class SET>
JxResult CMixManager::SetInitialValue(SUnalignedUInt16 uObject, const CMixValue* pStored, const SET& set) const
{
    if (pStored != nullptr && JxSucceeded(set(*pStored)))
    {
        return resS_OK;
    }
    // A value that was stored under other rules must not keep the service from starting.
    CMixValue value;
    if (!m_mibInformation.GetObjectInformation(uObject).GetDefaultValue(&value, true))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    const JxResult res = set(value);
    if (IsMixRangeFailure(res)) // The object keeps the value that it was made with.
    {
        return resS_OK;
    }
    JX_ASSERT(JxSucceeded(res));
    return res;
}

JxResult CMixManager::RegisterScalar(SUnalignedUInt16 uScalar, IMixOwner* pOwner, CMixOwnerScalar* pScalar)
{
    JxResult res = SetOwner(uScalar, eMIX_OT_SCALAR, pOwner, pScalar);
    if (JxFailed(res))
    {
        return res;
    }
    CMixValue stored;
    bool bStored = false;
    {
        const CMutexLock lock(m_mutex);
        bStored = m_valueStore.GetScalar(uScalar, &stored, true);
    }
    res = SetInitialValue(uScalar, bStored ? &stored : nullptr, [&](const CMixValue& rValue) {
        return SetScalar(uScalar, &rValue, false, false, false, true, false, nullptr);
    });
    if (JxFailed(res))
    {
        Unregister(uScalar);
    }
    return res;
}

JxResult CMixManager::RegisterTable(SUnalignedUInt16 uTable, IMixOwner* pOwner, CMixOwnerTable* pTable,
                                    const CVector<CMixKey>* pvecInitialRows)
{
    const JxResult res = SetOwner(uTable, eMIX_OT_TABLE, pOwner, pTable);
    if (JxFailed(res))
    {
        return res;
    }
    CVector<CMixKey> vecStored;
    {
        const CMutexLock lock(m_mutex);
        if (const CMixValueStore::CRows* const pRows = m_valueStore.GetRows(uTable))
        {
            vecStored.ReserveCapacity(pRows->GetSize());
            for (const CMixValueStore::SRow& rRow : *pRows)
            {
                vecStored.Append(rRow.m_key);
            }
        }
    }
    for (const CMixKey& rKey : vecStored)
    {
        if (pvecInitialRows == nullptr || pvecInitialRows->Find(0, rKey) != pvecInitialRows->GetSize())
        {
            // A row that no longer fits is dropped: the others, and the table, are of use without it.
            InsertRow(uTable, &rKey, false, false, false, false, true, false, nullptr);
        }
    }
    const CMutexLock lock(m_mutex);
    m_valueStore.RemoveTable(uTable);
    return resS_OK;
}

JxResult CMixManager::RegisterCommand(SUnalignedUInt16 uCommand, IMixOwner* pOwner, CMixOwnerCommand* pCommand)
{
    return SetOwner(uCommand, eMIX_OT_COMMAND, pOwner, pCommand);
}

JxResult CMixManager::RegisterColumnar(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar)
{
    if (!JX_ASSERT(m_mibInformation.GetObjectInformation(uColumnar).GetObjectType() == eMIX_OT_COLUMNAR))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    CMixValue stored;
    bool bStored = false;
    {
        const CMutexLock lock(m_mutex);
        bStored = m_valueStore.GetColumnar(uTable, pKey, uColumnar, &stored, false);
    }
    return SetInitialValue(uColumnar, bStored ? &stored : nullptr, [&](const CMixValue& rValue) {
        return SetColumnar(uTable, pKey, uColumnar, &rValue, false, false, false, true, false, nullptr);
    });
}

} // namespace JxTech
