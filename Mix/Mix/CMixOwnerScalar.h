#pragma once

#include "Mix/CMixOwnerTyped.h"
#include "Mix/IMixOwner.h"

namespace JxTech
{

// A scalar that a service keeps. It starts with the stored value, or else its default, and asks the service's checks
// about every change that is requested.
class CMixOwnerScalarBase : public CMixOwnerScalar
{
public:
    CMixOwnerScalarBase() = default;
    ~CMixOwnerScalarBase() override; // Unregisters it.
    CMixOwnerScalarBase(const CMixOwnerScalarBase&) = delete;
    CMixOwnerScalarBase& operator=(const CMixOwnerScalarBase&) = delete;

    // The validator outlives the scalar.
    JxResult Initialize(SUnalignedUInt16 uScalar, IMixOwnerValidator* pValidator);
    JxResult Uninitialize();

    SUnalignedUInt16 GetScalarObjectIndex() const { return m_uScalar; }
    bool IsDefaultValue() const; // False when none is declared.
    // Without the service's checks. resFE_MIX_INVALID_OBJECT when there is nothing to set.
    JxResult SetToDefaultValue(bool bNotify);
    // Tells the observers, for services that change values without bNotify.
    void OnScalarModification() const;

    JxResult GetProperty(SUnalignedUInt16 uScalar, uint16_t uProperty, bool bValidateOnly, void* pInfo, CMixValue* pValue) override;
    JxResult GetValue(SUnalignedUInt16 uScalar, bool bValidateOnly, void* pInfo, CMixValue* pValue) override;
    JxResult SetValue(SUnalignedUInt16 uScalar, const CMixValue* pValue, bool bNotify, bool bRegistering,
                      bool bValidateOnly, void* pInfo) override;

protected:
    // See CMixOwnerTyped.
    virtual EMixValueType GetStoredType() const = 0;
    virtual bool IsText() const = 0;
    virtual void Read(CMixValue& rValue) const = 0;
    virtual void Store(const CMixValue& rValue, bool bNotify) = 0;
    void OnModification() const { OnScalarModification(); }

private:
    SUnalignedUInt16 m_uScalar = 0; // 0: not registered.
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
