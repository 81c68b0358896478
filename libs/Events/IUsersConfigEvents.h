#pragma once

#include "Cap/CMap.h"
#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// Heard by CVornConfigurable.
class IUsersConfigEvents : public IVornEvents
{
public:
    enum ERights : uint32_t
    {
        eRIGHTS_NONE = 0,
        eRIGHTS_READ = 1,
        eRIGHTS_WRITE = 2,
        eRIGHTS_READ_WRITE = 3
    };

    struct SUserRights
    {
        uint32_t m_uOrdinary = eRIGHTS_NONE; // On most objects.
        uint32_t m_uAdmin = eRIGHTS_NONE;    // On those that are kept for administrators.

        bool operator==(const SUserRights&) const = default;
    };
    using CRights = CMap<CString, SUserRights>; // By user name.

    virtual void EvUserAccessRightsChangedA() {}
};

// Also keeps the rights of all users. Who changes them raises the event afterwards.
class CUsersConfigEventDispatcher final : public CVornEventDispatcher<IUsersConfigEvents>
{
public:
    void EvUserAccessRightsChangedA() override { Raise(&IUsersConfigEvents::EvUserAccessRightsChangedA); }

    void SetUserAccessRightsS(const CRights& rRights);
    void GetUserAccessRightsS(CRights& rRights) const;
    void SetUserAccessRight(const CString& rstrUser, bool bAdmin, uint32_t uRights);

private:
    CMutex m_mutexRights;
    CRights m_mapRights;
};

} // namespace JxTech
