#pragma once

#include "Config/CVornProvisionSupplier.h"

namespace JxTech
{

class IVornMixScalarImplementer
{
public:
    virtual JxResult GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue) = 0;
    // bRegistering: the value that the object starts with, and no reply.
    virtual JxResult SetScalarValue(SUnalignedUInt16 uScalar, const CMixValue& rValue, bool bRegistering,
                                    bool bValidateOnly, CVornConfigRequestInfo* pReply) = 0;

protected:
    ~IVornMixScalarImplementer() = default;
};

// A scalar that keeps no value: the implementer is asked each time.
class CVornMixScalarStub final : private CMixOwnerScalar
{
public:
    ~CVornMixScalarStub() override { Uninitialize(); }

    JxResult Initialize(SUnalignedUInt16 uScalar, CVornProvisionSupplier* pSupplier,
                        IVornMixScalarImplementer* pImplementer);
    void Uninitialize();

private:
    JxResult GetProperty(SUnalignedUInt16 uScalar, uint16_t uProperty, bool bValidateOnly, void* pInfo,
                         CMixValue* pValue) override;
    JxResult GetValue(SUnalignedUInt16 uScalar, bool bValidateOnly, void* pInfo, CMixValue* pValue) override;
    JxResult SetValue(SUnalignedUInt16 uScalar, const CMixValue* pValue, bool bNotify, bool bRegistering,
                      bool bValidateOnly, void* pInfo) override;

    CVornProvisionSupplier* m_pSupplier = nullptr; // Null while not registered.
    IVornMixScalarImplementer* m_pImplementer = nullptr;
    SUnalignedUInt16 m_uScalar = 0;
};

} // namespace JxTech
