#pragma once

#include "Mix/CMixOwnerTyped.h"
#include "Mix/IMixOwner.h"

namespace JxTech
{

class CMixOwnerRowBase;

// One cell: a member of its row, and gone with it.
class CMixOwnerColumnarBase
{
public:
    CMixOwnerColumnarBase() = default;
    virtual ~CMixOwnerColumnarBase() = default;
    CMixOwnerColumnarBase(const CMixOwnerColumnarBase&) = delete;
    CMixOwnerColumnarBase& operator=(const CMixOwnerColumnarBase&) = delete;

    JxResult Initialize(SUnalignedUInt16 uColumnar, const CMixOwnerRowBase* pRow);

    SUnalignedUInt16 GetColumnarObjectIndex() const { return m_uColumnar; }
    bool IsAnIndex() const; // Whether it is part of the row's key.
    bool IsDefaultValue() const; // False when none is declared.
    // Without the service's checks. resFE_MIX_INVALID_OBJECT when there is nothing to set.
    JxResult SetToDefaultValue(bool bNotify);
    // Tells the observers, for services that change values without bNotify.
    void OnColumnarModification() const;

    JxResult GetProperty(SUnalignedUInt16 uColumnar, uint16_t uProperty, bool bValidateOnly, void* pInfo, CMixValue* pValue);
    JxResult GetValue(SUnalignedUInt16 uColumnar, bool bValidateOnly, void* pInfo, CMixValue* pValue) const;
    // The service's check may delete the row: the cell is then gone when this returns.
    JxResult SetValue(SUnalignedUInt16 uColumnar, const CMixValue* pValue, bool bNotify, bool bRegistering,
                      bool bValidateOnly, void* pInfo);

protected:
    // See CMixOwnerTyped.
    virtual EMixValueType GetStoredType() const = 0;
    virtual bool IsText() const = 0;
    virtual void Read(CMixValue& rValue) const = 0;
    virtual void Store(const CMixValue& rValue, bool bNotify) = 0;
    void OnModification() const { OnColumnarModification(); }

private:
    const CMixOwnerRowBase* m_pRow = nullptr;
    SUnalignedUInt16 m_uColumnar = 0;
};

using CMixOwnerBoolColumnar = CMixOwnerTyped<SMixBool, CMixOwnerColumnarBase>;
using CMixOwnerInt32Columnar = CMixOwnerTyped<SMixInt32, CMixOwnerColumnarBase>;
using CMixOwnerUInt32Columnar = CMixOwnerTyped<SMixUInt32, CMixOwnerColumnarBase>;
using CMixOwnerUInt64Columnar = CMixOwnerTyped<SMixUInt64, CMixOwnerColumnarBase>;
using CMixOwnerOctetStringColumnar = CMixOwnerTyped<SMixOctetString, CMixOwnerColumnarBase>;
using CMixOwnerStringColumnar = CMixOwnerTyped<SMixString, CMixOwnerColumnarBase>;
using CMixOwnerOIDColumnar = CMixOwnerTyped<SMixOID, CMixOwnerColumnarBase>;

} // namespace JxTech
