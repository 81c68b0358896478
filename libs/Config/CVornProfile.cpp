#include "Config/CVornProfile.h"

#include "Config/CConfigFileReader.h"
#include "Config/ReplaceFile.h"
#include "Csb/VornStorage.h"
#include "Mix/CMixInitializer.h"

namespace JxTech
{

namespace
{

constexpr char szPROFILE_FILE[] = "DefaultSettings/application.mds";
constexpr char szPROFILE_ROOT[] = "JX_ProfileFile";

JxResult SetDefault(const SSavedObject& rDefault)
{
    CMixMibInformation& rMib = CMixManager::Instance()->GetMibInformation();
    const CMixObjectInformation object = rMib.GetObjectInformation(rDefault.m_uObject);
    CMixValue value(rDefault.m_value);
    JxResult res = object.ConvertWritten(value);
    if (JxSucceeded(res) && !object.IsWithinRanges(&value) && !object.UpdateToNearestRange(&value, &value))
    {
        res = resFE_MIX_VALUE_OUT_OF_RANGE;
    }
    return JxFailed(res) ? res : rMib.SetDefaultValue(rDefault.m_uObject, &value);
}

} // namespace

void CVornProfile::LoadOnce()
{
    const CMutexLock lock(m_mutex);
    if (!m_bLoaded)
    {
        Load();
    }
}

void CVornProfile::Load()
{
    const CMutexLock lock(m_mutex);
    m_bLoaded = true;
    m_vecObjects.EraseAll();
    m_uPrivateEnterpriseNumber = 0;

    const CString strPath = VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL,
                                                  eSTORAGE_ENTITY_PROFILE, szPROFILE_FILE);
    std::string strText;
    CConfigFileReader reader(szPROFILE_ROOT);
    const JxResult res = ReadWholeFile(strPath, strText) ? reader.Read(strText) : resFE_FAIL;
    if (JxFailed(res))
    {
        // Half a profile would be a configuration that nobody has ever seen.
        JxTrace2(nullptr, g_stMixPersistenceManager, "CVornProfile(%p)::Load-\"%s\" cannot be read, %x.", this,
                 strPath.CStr(), res);
        return;
    }
    m_vecObjects = reader.GetObjects();
    m_uPrivateEnterpriseNumber = reader.GetPrivateEnterpriseNumber();
    for (const SSavedObject& rDefault : reader.GetDefaults())
    {
        const JxResult resDefault = SetDefault(rDefault);
        if (JxFailed(resDefault))
        {
            JxTrace2(nullptr, g_stMixPersistenceManager,
                     "CVornProfile(%p)::Load-the default of object %u is not taken, %x.", this, rDefault.m_uObject,
                     resDefault);
        }
    }
}

} // namespace JxTech
