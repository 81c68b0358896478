#include "Config/Stubs/CVornMixStatusTableStub.h"

#include "Config/Stubs/MixStubs.h"
#include "Mix/CMixManager.h"

namespace JxTech
{

JxResult CVornMixStatusTableStub::Register(SUnalignedUInt16 uTable, CVornProvisionSupplier* pSupplier,
                                           IVornMixTableImplementer* pImplementer,
                                           IVornMixStatusTableImplementer* pRows, const CVector<CMixKey>& rvecKeys,
                                           const CVector<SUnalignedUInt16>& rvecSilentColumns)
{
    const unsigned uNbIndexes = GetMixObject(uTable).GetIndexes().GetSize();
    if (!JX_ASSERT(uNbIndexes == 1) ||
        !JX_ASSERT(pSupplier != nullptr && pImplementer != nullptr && pRows != nullptr && m_pSupplier == nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    const CMixOwnerLock lock(pSupplier);
    m_pSupplier = pSupplier;
    m_pImplementer = pImplementer;
    m_pRows = pRows;
    m_uTable = uTable;
    m_vecSilentColumns = rvecSilentColumns;
    const JxResult res = CMixManager::Instance()->RegisterTable(uTable, pSupplier, this, &rvecKeys);
    if (JxFailed(res))
    {
        m_pSupplier = nullptr;
    }
    return res;
}

void CVornMixStatusTableStub::Uninitialize()
{
    const CMixOwnerLock lock(m_pSupplier);
    if (std::exchange(m_pSupplier, nullptr) != nullptr)
    {
        CMixManager::Instance()->Unregister(m_uTable);
    }
}

JxResult CVornMixStatusTableStub::CheckRow(const CMixKey* pKey) const
{
    bool bExists = false;
    const JxResult res = pKey->IsEmpty() ? resS_OK : m_pRows->GetRowExistence(*pKey, bExists);
    return JxFailed(res) ? res : bExists ? resS_OK : resFE_MIX_ROW_NOT_FOUND;
}

JxResult CVornMixStatusTableStub::GetProperty(SUnalignedUInt16, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                              uint16_t uProperty, bool, void*, CMixValue* pValue)
{
    const JxResult res = CheckRow(pKey);
    return JxFailed(res) ? res : GetStubProperty(uColumnar, uProperty, pValue);
}

JxResult CVornMixStatusTableStub::GetValue(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                           bool, void*, CMixValue* pValue)
{
    JxResult res = CheckRow(pKey);
    if (JxFailed(res))
    {
        return res;
    }
    if (uColumnar == GetMixObject(uTable).GetIndexes()[0])
    {
        *pValue = *(*pKey)[0];
        return resS_OK;
    }
    res = m_pImplementer->GetColumnarValue(uTable, *(*pKey)[0], uColumnar, *pValue);
    return JxFailed(res) ? res : ConvertToDescribed(uColumnar, *pValue);
}

JxResult CVornMixStatusTableStub::SetValue(SUnalignedUInt16 uTable, const CMixKey* pKey, SUnalignedUInt16 uColumnar,
                                           const CMixValue* pValue, bool bNotify, bool bRegistering, bool bValidateOnly,
                                           void* pInfo)
{
    // Requests bring only actions here: the model refuses to write what is status.
    JxResult res = CheckRow(pKey);
    if (JxFailed(res) || bValidateOnly)
    {
        return res;
    }
    res = m_pImplementer->SetColumnarValue(uTable, *(*pKey)[0], uColumnar, *pValue, bRegistering, false,
                                           static_cast<CVornConfigRequestInfo*>(pInfo));
    if (bRegistering)
    {
        return IsMixRangeFailure(res) ? res : resS_OK; // Who has no use for a first value still answers for the cell.
    }
    if (JxSucceeded(res) && bNotify && m_vecSilentColumns.Find(0, uColumnar) == m_vecSilentColumns.GetSize())
    {
        CMixManager::Instance()->OnColumnarModificationA(uTable, pKey, uColumnar);
    }
    return res;
}

JxResult CVornMixStatusTableStub::InsertRow(SUnalignedUInt16, const CMixKey*, bool, bool, bool, void*)
{
    return resFE_MIX_ROW_INSERTION_REFUSED;
}

JxResult CVornMixStatusTableStub::DeleteRow(SUnalignedUInt16, const CMixKey*, bool, bool, void*)
{
    return resFE_MIX_ROW_DELETION_REFUSED;
}

JxResult CVornMixStatusTableStub::DeleteAllRows(SUnalignedUInt16, bool, bool, void*)
{
    return resFE_MIX_DELETE_ALL_REFUSED;
}

JxResult CVornMixStatusTableStub::GetFirstRow(SUnalignedUInt16, bool, void*, CMixKey* pKey, bool* pbEnd)
{
    return m_pRows->GetFirstRowKey(*pKey, *pbEnd);
}

JxResult CVornMixStatusTableStub::GetLastRow(SUnalignedUInt16, bool, void*, CMixKey* pKey, bool* pbEnd)
{
    return m_pRows->GetLastRowKey(*pKey, *pbEnd);
}

JxResult CVornMixStatusTableStub::GetNextRow(SUnalignedUInt16, bool, void*, CMixKey* pKey, bool* pbEnd)
{
    return m_pRows->GetNextRowKey(*pKey, *pbEnd);
}

JxResult CVornMixStatusTableStub::GetPreviousRow(SUnalignedUInt16, bool, void*, CMixKey* pKey, bool* pbEnd)
{
    return m_pRows->GetPreviousRowKey(*pKey, *pbEnd);
}

JxResult CVornMixStatusTableStub::GetRowExistence(SUnalignedUInt16, const CMixKey* pKey, bool, void*, bool* pbExists)
{
    return m_pRows->GetRowExistence(*pKey, *pbExists);
}

JxResult CVornMixStatusTableStub::GetTableSize(SUnalignedUInt16, bool, void*, unsigned* puSize)
{
    return m_pRows->GetTableSize(*puSize);
}

} // namespace JxTech
