#include "Mix/Owners/CMixOwnerColumnar.h"

#include "Mix/CMixManager.h"
#include "Mix/Owners/CMixOwnerTable.h"

namespace JxTech
{

void CMixOwnerColumnarBase::Initialize(SUnalignedUInt16 uColumnar, const CMixOwnerRowBase* pRow)
{
    m_uObject = uColumnar;
    m_pRow = pRow;
}

JxResult CMixOwnerColumnarBase::SetKeyValue(const CMixValue& rValue)
{
    CMixValue oldValue;
    CMixValue newValue;
    const JxResult res = PrepareChange(rValue, true, oldValue, newValue);
    if (JxSucceeded(res))
    {
        Store(newValue);
    }
    return res;
}

IMixOwnerValidator* CMixOwnerColumnarBase::GetValidator() const
{
    return m_pRow == nullptr ? nullptr : m_pRow->GetTable()->GetValidator();
}

bool CMixOwnerColumnarBase::IsAnIndex() const
{
    const CMixObjectList indexes = m_pRow->GetTable()->GetInformation().GetIndexes();
    return indexes.Find(m_uObject) != indexes.GetSize();
}

void CMixOwnerColumnarBase::OnColumnarModification() const
{
    CMixKey key;
    m_pRow->GetKey(&key);
    CMixManager::Instance()->OnColumnarModificationA(m_pRow->GetTable()->GetTableObjectIndex(), &key, m_uObject);
}

JxResult CMixOwnerColumnarBase::GetProperty(SUnalignedUInt16 uColumnar, uint16_t uProperty, bool, void*,
                                            CMixValue* pValue) const
{
    JX_ASSERT(uColumnar == m_uObject);
    return ReadProperty(uProperty, pValue);
}

JxResult CMixOwnerColumnarBase::GetValue(SUnalignedUInt16 uColumnar, bool, void*, CMixValue* pValue) const
{
    JX_ASSERT(uColumnar == m_uObject);
    return ReadAsDescribed(pValue);
}

JxResult CMixOwnerColumnarBase::SetValue(SUnalignedUInt16 uColumnar, const CMixValue* pValue, bool bNotify,
                                         bool bRegistering, bool bValidateOnly, void* pInfo)
{
    JX_ASSERT(uColumnar == m_uObject);
    CMixOwnerTableBase* const pTable = m_pRow->GetTable();
    IMixOwnerValidator* const pValidator = pTable->GetValidator();
    if (pValidator == nullptr)
    {
        return resFE_MIX_NO_OWNER;
    }
    CMixValue oldValue;
    CMixValue newValue;
    JxResult res = PrepareChange(*pValue, bRegistering, oldValue, newValue);
    if (JxFailed(res))
    {
        return res;
    }
    if (IsAnIndex())
    {
        // The rows are sorted by their keys, and found by them.
        return Compare(newValue) == 0 ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
    }

    CMixKey key;
    m_pRow->GetKey(&key);
    const SUnalignedUInt16 uTable = pTable->GetTableObjectIndex();
    res = pValidator->OnValidateColumnar(uTable, key, uColumnar, oldValue, newValue, pInfo, bRegistering);
    if (JxFailed(res))
    {
        return GetRefusal(res);
    }
    if (bValidateOnly)
    {
        return res;
    }

    // The check may have deleted the row, and this cell with it. Another row may stand in its place.
    CMixOwnerRowBase* const pRow = pTable->GetRow(&key);
    if (pRow == nullptr)
    {
        return resS_OK;
    }
    CMixOwnerColumnarBase* const pCell = pRow->GetColumnar(uColumnar);
    if (pCell->Store(newValue) && bNotify)
    {
        CMixManager::Instance()->OnColumnarModificationA(uTable, &key, uColumnar);
    }
    pValidator->OnColumnarModified(uTable, key, uColumnar, oldValue, newValue, pInfo, bRegistering);
    return resS_OK;
}

} // namespace JxTech
