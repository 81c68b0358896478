/*
 * Connects a scalar value to CMixManager and to the service's validator. Reads come from the
 * inherited value, while a change is prepared, checked by the validator, stored, announced to
 * observers and last reported to the validator. A non-null m_pValidator marks the scalar as
 * registered.
 */
#include "Mix/Owners/CMixOwnerScalar.h"

#include "Mix/CMixManager.h"

namespace JxTech
{

JxResult CMixOwnerScalarBase::Initialize(SUnalignedUInt16 uScalar, IMixOwnerValidator* pValidator)
{
    const CMixOwnerLock lock(pValidator);
    if (!JX_ASSERT(m_pValidator == nullptr))
    {
        return resFE_INVALID_STATE;
    }
    m_uObject = uScalar;
    // Set before RegisterScalar, because a SetValue that arrives during registration would
    // otherwise return resFE_MIX_NO_OWNER. A failed registration clears it again, so Initialize
    // can be repeated.
    m_pValidator = pValidator;
    const JxResult res = CMixManager::Instance()->RegisterScalar(uScalar, pValidator, this);
    if (JxFailed(res))
    {
        m_pValidator = nullptr;
    }
    return res;
}

JxResult CMixOwnerScalarBase::Uninitialize()
{
    const CMixOwnerLock lock(m_pValidator);
    return std::exchange(m_pValidator, nullptr) == nullptr ? resS_OK : CMixManager::Instance()->Unregister(m_uObject);
}

void CMixOwnerScalarBase::OnScalarModification() const
{
    CMixManager::Instance()->OnScalarModificationA(m_uObject);
}

JxResult CMixOwnerScalarBase::GetProperty(SUnalignedUInt16 uScalar, uint16_t uProperty, bool, void*, CMixValue* pValue)
{
    JX_ASSERT(uScalar == m_uObject);
    return ReadProperty(uProperty, pValue);
}

JxResult CMixOwnerScalarBase::GetValue(SUnalignedUInt16 uScalar, bool, void*, CMixValue* pValue)
{
    JX_ASSERT(uScalar == m_uObject);
    return ReadAsDescribed(pValue);
}

JxResult CMixOwnerScalarBase::SetValue(SUnalignedUInt16 uScalar, const CMixValue* pValue, bool bNotify,
                                       bool bRegistering, bool bValidateOnly, void* pInfo)
{
    JX_ASSERT(uScalar == m_uObject);
    IMixOwnerValidator* const pValidator = m_pValidator;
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
    res = pValidator->OnValidateScalar(uScalar, oldValue, newValue, pInfo, bRegistering);
    if (JxFailed(res))
    {
        return GetRefusal(res);
    }
    if (bValidateOnly)
    {
        return res;
    }
    // Store has to stand first: with the operands swapped, a change without bNotify would not be
    // stored. Observers hear of it only if Store returns true, but OnScalarModified below is
    // called either way.
    if (Store(newValue) && bNotify)
    {
        OnScalarModification();
    }
    pValidator->OnScalarModified(uScalar, oldValue, newValue, pInfo, bRegistering);
    return resS_OK;
}

} // namespace JxTech
