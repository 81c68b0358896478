#pragma once

#include "Mix/CMixOwnedValue.h"
#include "Mix/Owners/CMixOwnerTyped.h"

namespace JxTech
{

// A scalar that a service keeps. It starts with the stored value, or else its default, and asks the service's checks
// about every change that is requested.
class CMixOwnerScalarBase : public CMixOwnerScalar, public CMixOwnedValue
{
public:
    JxResult Uninitialize(); // Nothing happens when it is not registered.

    IMixOwnerValidator* GetValidator() const { return m_pValidator; } // Null while not registered.
    // Tells the observers, for services that change values without bNotify.
    void OnScalarModification() const;

    JxResult GetProperty(SUnalignedUInt16 uScalar, uint16_t uProperty, bool bValidateOnly, void* pInfo,
                         CMixValue* pValue) override;
    JxResult GetValue(SUnalignedUInt16 uScalar, bool bValidateOnly, void* pInfo, CMixValue* pValue) override;
    JxResult SetValue(SUnalignedUInt16 uScalar, const CMixValue* pValue, bool bNotify, bool bRegistering,
                      bool bValidateOnly, void* pInfo) override;

protected:
    // Registers it. The validator outlives the scalar.
    JxResult Initialize(SUnalignedUInt16 uScalar, IMixOwnerValidator* pValidator);

    template <typename T>
    T HandOut(const T& rValue) const
    {
        const CMixOwnerLock lock(m_pValidator);
        return rValue;
    }
    void OnModification() const { OnScalarModification(); }

private:
    IMixOwnerValidator* m_pValidator = nullptr;
};

using CMixOwnerBoolScalar = CMixOwnerTyped<SMixBool, CMixOwnerScalarBase>;
using CMixOwnerInt32Scalar = CMixOwnerTyped<SMixInt32, CMixOwnerScalarBase>;
using CMixOwnerUInt32Scalar = CMixOwnerTyped<SMixUInt32, CMixOwnerScalarBase>;
using CMixOwnerUInt64Scalar = CMixOwnerTyped<SMixUInt64, CMixOwnerScalarBase>;
using CMixOwnerOctetStringScalar = CMixOwnerTyped<SMixOctetString, CMixOwnerScalarBase>;
using CMixOwnerStringScalar = CMixOwnerTyped<SMixString, CMixOwnerScalarBase>;
using CMixOwnerOIDScalar = CMixOwnerTyped<SMixOID, CMixOwnerScalarBase>;

} // namespace JxTech
