#include "Config/CVornServiceConfigManager.h"

#include "Config/CVornProfile.h"

namespace JxTech
{

void CVornServiceConfigManager::GetDefaultKeys(SUnalignedUInt16 uTable, CVector<CMixKey>& rvecKeys) const
{
    const CMixObjectInformation object = GetMixObject(uTable);
    uTable = object.GetObjectType() == eMIX_OT_COLUMNAR ? object.GetTable() : uTable;
    rvecKeys.EraseAll();
    for (const SSavedObject& rObject : CVornProfile::Instance()->GetObjects())
    {
        if (rObject.m_uObject == uTable)
        {
            rvecKeys.Append(rObject.m_key);
        }
    }
}

void CVornServiceConfigManager::GetDefaultValue(SUnalignedUInt16 uObject, const CMixKey& rKey, CMixValue& rValue) const
{
    const CMixObjectInformation object = GetMixObject(uObject);
    for (const SSavedObject& rObject : CVornProfile::Instance()->GetObjects())
    {
        if (rObject.m_uObject == uObject && rObject.m_key == rKey)
        {
            rValue = rObject.m_value;
            if (JxSucceeded(object.ConvertWritten(rValue)))
            {
                return;
            }
        }
    }
    object.GetDefaultValue(&rValue, true);
}

} // namespace JxTech
