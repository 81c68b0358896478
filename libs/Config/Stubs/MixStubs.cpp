/*
 * Gives stubs a value in the type that the MIX model describes for its object, and answers the one
 * property they have, number 0, with the object's persistence.
 */
#include "Config/Stubs/MixStubs.h"

#include "Mix/CMixManager.h"

namespace JxTech
{

JxResult ConvertToDescribed(SUnalignedUInt16 uObject, CMixValue& rValue)
{
    const EMixValueType eType = GetMixObject(uObject).GetValueType();
    if (rValue.GetValueType() == eType)
    {
        return resS_OK;
    }
    // The old value moves out first, because SetValue writes rValue while it reads from its
    // source.
    const CMixValue value(std::move(rValue));
    return rValue.SetValue(&value, eType);
}

JxResult GetStubProperty(SUnalignedUInt16 uObject, uint16_t uProperty, CMixValue* pValue)
{
    if (uProperty != 0)
    {
        return resFE_MIX_INVALID_PROPERTY;
    }
    const CMixObjectInformation object = GetMixObject(uObject);
    // Every persistence but the volatile one is told as saved.
    pValue->SetUInt32(object.GetPersistenceType() == eMIX_PERSISTENCE_VOLATILE ? eMIX_PERSISTENCE_VOLATILE
                                                                               : eMIX_PERSISTENCE_SAVED);
    return resS_OK;
}

} // namespace JxTech
