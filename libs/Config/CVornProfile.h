#pragma once

#include "Cap/CSingleton.h"
#include "Config/SavedObjects.h"

namespace JxTech
{

// The unit's profile, "DefaultSettings/application.mds": what the configuration is before anybody has changed it.
// Without it the defaults are the model's own.
class CVornProfile : public CSingleton<CVornProfile>
{
public:
    // Before any service starts; the calls after the first one do nothing.
    void LoadOnce();
    void Load();

    // The rows and values that a service begins with.
    const CVector<SSavedObject>& GetObjects() const { return m_vecObjects; }
    uint32_t GetPrivateEnterpriseNumber() const { return m_uPrivateEnterpriseNumber; }

private:
    CMutex m_mutex;
    bool m_bLoaded = false;
    CVector<SSavedObject> m_vecObjects;
    uint32_t m_uPrivateEnterpriseNumber = 0;
};

} // namespace JxTech
