#pragma once

#include "Mix/CMixKey.h"

namespace JxTech
{

// What a service's configuration was before anybody changed it: the unit's profile, or else the built-in defaults.
class CVornServiceConfigManager
{
public:
    // Of the rows of a table, or of the table of a columnar.
    void GetDefaultKeys(SUnalignedUInt16 uTable, CVector<CMixKey>& rvecKeys) const;
    void GetDefaultValue(SUnalignedUInt16 uObject, const CMixKey& rKey,
                         CMixValue& rValue) const; // An empty key for a scalar.
};

} // namespace JxTech
