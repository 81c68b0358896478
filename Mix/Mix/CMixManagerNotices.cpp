#include "Mix/CMixInitializer.h"
#include "Mix/CMixManager.h"

namespace JxTech
{

template <class CALL>
JxResult CMixManager::OnManagerThread(const CALL& call) const
{
    return m_pIActivationService == nullptr ? resFE_INVALID_STATE : OnThread(call);
}

// Observers

template <class OBSERVER>
JxResult CMixManager::AddObserver(CObservers<OBSERVER>& rmapObservers, SUnalignedUInt16 uObject, OBSERVER* pObserver)
{
    if (!JX_ASSERT(uObject <= m_mibInformation.GetLastObjectIndex()))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    return OnManagerThread([&] {
        CVector<OBSERVER*>* pvecObservers = rmapObservers.FindPtr(uObject);
        const JxResult res = pvecObservers == nullptr ? rmapObservers.InsertKey(uObject, &pvecObservers) : resS_OK;
        return JxFailed(res) ? res : pvecObservers->Append(pObserver);
    });
}

template <class OBSERVER>
JxResult CMixManager::RemoveObserver(CObservers<OBSERVER>& rmapObservers, SUnalignedUInt16 uObject, OBSERVER* pObserver)
{
    return OnManagerThread([&] {
        CVector<OBSERVER*>* const pvecObservers = rmapObservers.FindPtr(uObject);
        const unsigned uPosition = pvecObservers == nullptr ? 0 : pvecObservers->Find(0, pObserver);
        if (pvecObservers == nullptr || uPosition == pvecObservers->GetSize())
        {
            return resFE_MIX_INVALID_OBJECT;
        }
        pvecObservers->Erase(uPosition);
        return resS_OK;
    });
}

template <class OBSERVER, class CALL>
JxResult CMixManager::Tell(const CObservers<OBSERVER>& rmapObservers, SUnalignedUInt16 uObject, const CMixKey& rKey,
                           const CALL& call) const
{
    const auto tellAll = [&rmapObservers, uObject, call](const CMixKey& rRow) {
        for (SUnalignedUInt16 uListed : {uObject, uEVERY_OBJECT})
        {
            const CVector<OBSERVER*>* const pvecObservers = rmapObservers.FindPtr(uListed);
            for (unsigned u = 0; pvecObservers != nullptr && u < pvecObservers->GetSize();)
            {
                OBSERVER* const pObserver = *(*pvecObservers)[u];
                call(*pObserver, &rRow);
                // It may have taken itself off the list.
                u += u < pvecObservers->GetSize() && *(*pvecObservers)[u] == pObserver ? 1 : 0;
            }
        }
    };
    const JxResult res = OnManagerThread([&] {
        tellAll(rKey);
        return resS_OK;
    });
    // When too many threads already wait for one another, nobody waits, but no change gets lost.
    return res == resFE_OUT_OF_MEMORY ? PostToThread([tellAll, key = rKey] { tellAll(key); }) : res;
}

JxResult CMixManager::RegisterScalarObserver(SUnalignedUInt16 uScalar, IMixScalarObserver* pObserver)
{
    return JX_ASSERT(uScalar != 0) ? AddObserver(m_mapScalarObservers, uScalar, pObserver) : resFE_MIX_INVALID_OBJECT;
}

JxResult CMixManager::RegisterColumnarObserver(SUnalignedUInt16 uColumnar, IMixColumnarObserver* pObserver)
{
    return JX_ASSERT(uColumnar != 0) ? AddObserver(m_mapColumnarObservers, uColumnar, pObserver)
                                     : resFE_MIX_INVALID_OBJECT;
}

JxResult CMixManager::RegisterTableObserver(SUnalignedUInt16 uTable, IMixTableObserver* pObserver)
{
    return JX_ASSERT(uTable != 0) ? AddObserver(m_mapTableObservers, uTable, pObserver) : resFE_MIX_INVALID_OBJECT;
}

JxResult CMixManager::RegisterGenericObserver(IMixGenericObserver* pObserver)
{
    return OnManagerThread([&] {
        AddObserver<IMixScalarObserver>(m_mapScalarObservers, uEVERY_OBJECT, pObserver);
        AddObserver<IMixColumnarObserver>(m_mapColumnarObservers, uEVERY_OBJECT, pObserver);
        return AddObserver<IMixTableObserver>(m_mapTableObservers, uEVERY_OBJECT, pObserver);
    });
}

JxResult CMixManager::UnregisterScalarObserver(SUnalignedUInt16 uScalar, IMixScalarObserver* pObserver)
{
    return RemoveObserver(m_mapScalarObservers, uScalar, pObserver);
}

JxResult CMixManager::UnregisterColumnarObserver(SUnalignedUInt16 uColumnar, IMixColumnarObserver* pObserver)
{
    return RemoveObserver(m_mapColumnarObservers, uColumnar, pObserver);
}

JxResult CMixManager::UnregisterTableObserver(SUnalignedUInt16 uTable, IMixTableObserver* pObserver)
{
    return RemoveObserver(m_mapTableObservers, uTable, pObserver);
}

JxResult CMixManager::UnregisterGenericObserver(IMixGenericObserver* pObserver)
{
    return OnManagerThread([&] {
        RemoveObserver<IMixScalarObserver>(m_mapScalarObservers, uEVERY_OBJECT, pObserver);
        RemoveObserver<IMixColumnarObserver>(m_mapColumnarObservers, uEVERY_OBJECT, pObserver);
        return RemoveObserver<IMixTableObserver>(m_mapTableObservers, uEVERY_OBJECT, pObserver);
    });
}

// Notices

JxResult CMixManager::OnScalarModificationA(SUnalignedUInt16 uScalar)
{
    if (!JX_ASSERT(m_mibInformation.GetObjectInformation(uScalar).GetObjectType() == eMIX_OT_SCALAR))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    return Tell(m_mapScalarObservers, uScalar, CMixKey(),
                [uScalar](IMixScalarObserver& rObserver, const CMixKey*) { rObserver.EvScalarModified(uScalar); });
}

JxResult CMixManager::OnColumnarModificationA(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar)
{
    if (!JX_ASSERT(m_mibInformation.GetObjectInformation(uColumnar).GetObjectType() == eMIX_OT_COLUMNAR))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    const CMixNormalKey key(uTable, pKey);
    return Tell(m_mapColumnarObservers, uColumnar, *key.Get(),
                [uTable, uColumnar](IMixColumnarObserver& rObserver, const CMixKey* pRow) {
                    rObserver.EvColumnarModified(uTable, pRow, uColumnar);
                });
}

// The rows that depend on this one follow here, and not on the manager's thread: their service may be the one that
// waits for the notice.
JxResult CMixManager::OnRowInsertionA(SUnalignedUInt16 uTable, const CMixKey* pKey)
{
    const JxResult res = CheckTable(uTable, false);
    if (JxFailed(res))
    {
        return res;
    }
    const CMixNormalKey key(uTable, pKey);
    const CMixObjectInformation table = m_mibInformation.GetObjectInformation(uTable);
    for (SUnalignedUInt16 uAugmenting : table.GetAugmentedByTables())
    {
        InsertDependentRow(uAugmenting, *key.Get(), false);
    }
    if (table.GetAugmentsTable() != 0)
    {
        InsertDependentRow(table.GetAugmentsTable(), *key.Get(), true);
    }
    return Tell(m_mapTableObservers, uTable, *key.Get(),
                [uTable](IMixTableObserver& rObserver, const CMixKey* pRow) { rObserver.EvRowInserted(uTable, pRow); });
}

void CMixManager::InsertDependentRow(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bCheckRule)
{
    const JxResult res = InsertRow(uTable, &rKey, false, true, bCheckRule, true, false, nullptr);
    if (res == resFE_MIX_NO_OWNER)
    {
        JxTrace2(this, g_stMixMixCMixManager,
                 "CMixManager(%p)::InternalOnRowInsertionA()No Owner, Table not handled in MIX (%u)", this, uTable);
        return;
    }
    JX_ASSERT(JxSucceeded(res) || res == resFE_MIX_DUPLICATE_ROW); // The row whose insertion made this one.
}

JxResult CMixManager::OnRowDeletionA(SUnalignedUInt16 uTable, const CMixKey* pKey)
{
    const JxResult res = CheckTable(uTable, false);
    if (JxFailed(res))
    {
        return res;
    }
    const CMixNormalKey key(uTable, pKey);
    const CMixObjectInformation table = m_mibInformation.GetObjectInformation(uTable);
    const auto deleteRow = [this](SUnalignedUInt16 uDependent, const CMixKey& rKey) {
        const JxResult resDeletion = DeleteRow(uDependent, &rKey, false, false, true, false, nullptr);
        JX_ASSERT(JxSucceeded(resDeletion) || resDeletion == resFE_MIX_NO_OWNER);
    };
    for (SUnalignedUInt16 uAugmenting : table.GetAugmentedByTables())
    {
        deleteRow(uAugmenting, *key.Get());
    }
    for (SUnalignedUInt16 uIndexed : table.GetIndexedByTables())
    {
        CVector<CMixKey> vecKeys;
        GetRelatedRows(uTable, *key.Get(), uIndexed, &vecKeys);
        for (const CMixKey& rKey : vecKeys)
        {
            deleteRow(uIndexed, rKey);
        }
    }
    return Tell(m_mapTableObservers, uTable, *key.Get(),
                [uTable](IMixTableObserver& rObserver, const CMixKey* pRow) { rObserver.EvRowDeleted(uTable, pRow); });
}

} // namespace JxTech
