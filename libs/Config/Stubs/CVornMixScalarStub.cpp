#include "Config/Stubs/CVornMixScalarStub.h"

#include "Config/Stubs/MixStubs.h"
#include "Mix/CMixManager.h"

namespace JxTech
{

JxResult CVornMixScalarStub::Initialize(SUnalignedUInt16 uScalar, CVornProvisionSupplier* pSupplier,
                                        IVornMixScalarImplementer* pImplementer)
{
    if (!JX_ASSERT(pSupplier != nullptr && pImplementer != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    const CMixOwnerLock lock(pSupplier);
    m_pSupplier = pSupplier;
    m_pImplementer = pImplementer;
    m_uScalar = uScalar;
    return CMixManager::Instance()->RegisterScalar(uScalar, pSupplier, this);
}

void CVornMixScalarStub::Uninitialize()
{
    const CMixOwnerLock lock(m_pSupplier);
    if (std::exchange(m_pSupplier, nullptr) != nullptr)
    {
        CMixManager::Instance()->Unregister(m_uScalar);
    }
}

JxResult CVornMixScalarStub::GetProperty(SUnalignedUInt16 uScalar, uint16_t uProperty, bool, void*, CMixValue* pValue)
{
    return GetStubProperty(uScalar, uProperty, pValue);
}

JxResult CVornMixScalarStub::GetValue(SUnalignedUInt16 uScalar, bool, void*, CMixValue* pValue)
{
    const JxResult res = m_pImplementer->GetScalarValue(uScalar, *pValue);
    return JxFailed(res) ? res : ConvertToDescribed(uScalar, *pValue);
}

JxResult CVornMixScalarStub::SetValue(SUnalignedUInt16 uScalar, const CMixValue* pValue, bool bNotify,
                                      bool bRegistering, bool bValidateOnly, void* pInfo)
{
    if (bValidateOnly)
    {
        return resS_OK;
    }
    const JxResult res = m_pImplementer->SetScalarValue(uScalar, *pValue, bRegistering, false,
                                                        static_cast<CVornConfigRequestInfo*>(pInfo));
    if (bRegistering)
    {
        return IsMixRangeFailure(res) ? res : resS_OK; // Who has no use for a first value still answers for the object.
    }
    if (JxSucceeded(res) && bNotify)
    {
        CMixManager::Instance()->OnScalarModificationA(uScalar);
    }
    return res;
}

} // namespace JxTech
