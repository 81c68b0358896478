#pragma once

#include "Mix/CMixOwnedValue.h"
#include "Mix/Owners/CMixOwnerTyped.h"

namespace JxTech
{

class CMixOwnerRowBase;

// One cell: a member of its row, and gone with it. Whoever uses it holds the service's mutex.
class CMixOwnerColumnarBase : public CMixOwnedValue
{
public:
    void Initialize(SUnalignedUInt16 uColumnar, const CMixOwnerRowBase* pRow);
    JxResult SetKeyValue(const CMixValue& rValue); // For a cell of the key, while its row is being made.

    SUnalignedUInt16 GetColumnarObjectIndex() const { return m_uObject; }
    IMixOwnerValidator* GetValidator() const; // Null when its table is not registered.
    bool IsAnIndex() const;                   // Whether it is part of the row's key.
    // Tells the observers, for services that change values without bNotify.
    void OnColumnarModification() const;

    using CMixOwnedValue::Compare;

    JxResult GetProperty(SUnalignedUInt16 uColumnar, uint16_t uProperty, bool bValidateOnly, void* pInfo,
                         CMixValue* pValue) const;
    JxResult GetValue(SUnalignedUInt16 uColumnar, bool bValidateOnly, void* pInfo, CMixValue* pValue) const;
    // The service's checks may delete the row: the cell is then gone when this returns.
    JxResult SetValue(SUnalignedUInt16 uColumnar, const CMixValue* pValue, bool bNotify, bool bRegistering,
                      bool bValidateOnly, void* pInfo);

protected:
    template <typename T>
    const T& HandOut(const T& rValue) const
    {
        return rValue;
    }
    void OnModification() const { OnColumnarModification(); }

private:
    const CMixOwnerRowBase* m_pRow = nullptr;
};

using CMixOwnerBoolColumnar = CMixOwnerTyped<SMixBool, CMixOwnerColumnarBase>;
using CMixOwnerInt32Columnar = CMixOwnerTyped<SMixInt32, CMixOwnerColumnarBase>;
using CMixOwnerUInt32Columnar = CMixOwnerTyped<SMixUInt32, CMixOwnerColumnarBase>;
using CMixOwnerUInt64Columnar = CMixOwnerTyped<SMixUInt64, CMixOwnerColumnarBase>;
using CMixOwnerOctetStringColumnar = CMixOwnerTyped<SMixOctetString, CMixOwnerColumnarBase>;
using CMixOwnerStringColumnar = CMixOwnerTyped<SMixString, CMixOwnerColumnarBase>;
using CMixOwnerOIDColumnar = CMixOwnerTyped<SMixOID, CMixOwnerColumnarBase>;

} // namespace JxTech
