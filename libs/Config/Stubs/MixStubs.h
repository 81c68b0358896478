#pragma once

#include "Mix/CMixKey.h"

// What the stubs have in common: values that come from somebody else.
namespace JxTech
{

// Gives a value the type of its object.
JxResult ConvertToDescribed(SUnalignedUInt16 uObject, CMixValue& rValue);

JxResult GetStubProperty(SUnalignedUInt16 uObject, uint16_t uProperty, CMixValue* pValue);

} // namespace JxTech
