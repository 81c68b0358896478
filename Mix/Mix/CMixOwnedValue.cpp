#include "Mix/CMixOwnedValue.h"

#include "Mix/CMixManager.h"

namespace JxTech
{

bool CMixOwnedValue::IsDefaultValue() const
{
    const CMixObjectInformation object = GetMixObject(m_uObject);
    CMixValue standard;
    CMixValue value;
    return object.IsScalarOrColumnar() && object.GetDefaultValue(&standard, false) &&
           JxSucceeded(ReadAsDescribed(&value)) && value == standard;
}

JxResult CMixOwnedValue::ReadProperty(uint16_t uProperty, CMixValue* pValue) const
{
    if (uProperty != 0)
    {
        return resFE_MIX_INVALID_PROPERTY;
    }
    const bool bVolatile = GetMixObject(m_uObject).GetPersistenceType() == eMIX_PERSISTENCE_VOLATILE;
    pValue->SetUInt32(bVolatile ? eMIX_PERSISTENCE_VOLATILE : eMIX_PERSISTENCE_SAVED);
    return resS_OK;
}

JxResult CMixOwnedValue::ReadAsDescribed(CMixValue* pValue) const
{
    Read(*pValue);
    const EMixValueType eType = GetMixObject(m_uObject).GetValueType();
    if (pValue->GetValueType() == eType)
    {
        return resS_OK;
    }
    const CMixValue value(std::move(*pValue));
    return pValue->SetValue(&value, eType);
}

JxResult CMixOwnedValue::PrepareChange(const CMixValue& rWritten, bool bRegistering, CMixValue& rOld,
                                       CMixValue& rNew) const
{
    rNew = rWritten;
    const JxResult res = GetMixObject(m_uObject).ConvertWritten(rNew);
    if (JxFailed(res))
    {
        return res;
    }
    if (!Accepts(rNew))
    {
        return resFE_MIX_VALUE_OUT_OF_RANGE;
    }
    if (bRegistering)
    {
        rOld = rNew;
        return resS_OK;
    }
    return ReadAsDescribed(&rOld);
}

JxResult CMixOwnedValue::GetRefusal(JxResult res)
{
    return IsMixFailure(res) ? res : resFE_MIX_WRITE_FORBIDDEN;
}

JxResult CMixOwnedValue::StoreDefault(bool* pbTell)
{
    const CMixObjectInformation object = GetMixObject(m_uObject);
    CMixValue value;
    if (!object.IsScalarOrColumnar() || !object.GetDefaultValue(&value, true))
    {
        return resFE_MIX_INVALID_OBJECT;
    }
    *pbTell = Store(value);
    return resS_OK;
}

} // namespace JxTech
