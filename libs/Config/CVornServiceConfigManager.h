#pragma once

#include "Mix/CMixKey.h"

namespace JxTech
{

class CVornConfigurable;

// What a service's configuration was before anybody changed it: the unit's profile, or else the built-in defaults.
class CVornServiceConfigManager
{
public:
    explicit CVornServiceConfigManager(CVornConfigurable& rOwner) : m_rOwner(rOwner) {}

    void GetDefaultKeys(SUnalignedUInt16 uTable, CVector<CMixKey>& rvecKeys) const;
    void GetDefaultValue(SUnalignedUInt16 uObject, const CMixKey& rKey, CMixValue& rValue) const; // An empty key for a scalar.

private:
    CVornConfigurable& m_rOwner;
};

} // namespace JxTech
