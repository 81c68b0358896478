/*
 * Guards the table of user rights with one mutex: the whole table is copied in or out, or one
 * right of one user is changed in place.
 */
#include "Events/IUsersConfigEvents.h"

namespace JxTech
{

void CUsersConfigEventDispatcher::SetUserAccessRightsS(const CRights& rRights)
{
    CMutexLock lock(m_mutexRights);
    m_mapRights = rRights;
}

void CUsersConfigEventDispatcher::GetUserAccessRightsS(CRights& rRights) const
{
    CMutexLock lock(m_mutexRights);
    rRights = m_mapRights;
}

void CUsersConfigEventDispatcher::SetUserAccessRight(const CString& rstrUser, bool bAdmin, uint32_t uRights)
{
    CMutexLock lock(m_mutexRights);
    SUserRights* pstRights = m_mapRights.FindPtr(rstrUser);
    // An unknown user is added with no rights at all, and then gets the one.
    if (pstRights == nullptr && JxFailed(m_mapRights.InsertKey(rstrUser, &pstRights)))
    {
        return;
    }
    (bAdmin ? pstRights->m_uAdmin : pstRights->m_uOrdinary) = uRights;
}

} // namespace JxTech
