#pragma once

#include "Mix/IMixOwner.h"

namespace JxTech
{

// What the scalars and the cells that services keep have in common: a value that is read, written and checked as
// the object's description says.
class CMixOwnedValue
{
public:
    bool IsDefaultValue() const; // False when none is declared.

protected:
    CMixOwnedValue() = default;
    ~CMixOwnedValue() = default;
    CMixOwnedValue(const CMixOwnedValue&) = delete;
    CMixOwnedValue& operator=(const CMixOwnedValue&) = delete;

    // The value itself; see CMixOwnerTyped.
    virtual void Read(CMixValue& rValue) const = 0;
    virtual bool Accepts(const CMixValue& rValue) const = 0;
    virtual bool Store(const CMixValue& rValue) = 0; // Whether the observers need to hear of it.
    virtual int Compare(const CMixValue& rOther) const = 0;

    JxResult ReadProperty(uint16_t uProperty, CMixValue* pValue) const;
    JxResult ReadAsDescribed(CMixValue* pValue) const; // In the object's type.

    // Makes the new value one of the object's type that may be stored, and tells the old one.
    JxResult PrepareChange(const CMixValue& rWritten, bool bRegistering, CMixValue& rOld, CMixValue& rNew) const;
    // The codes of the configuration model stay; to others a refusal is a refusal.
    static JxResult GetRefusal(JxResult res);

    // The declared default, or the smallest value. resFE_MIX_INVALID_OBJECT when there is none.
    JxResult StoreDefault(bool* pbTell);

    SUnalignedUInt16 m_uObject = 0;
};

} // namespace JxTech
