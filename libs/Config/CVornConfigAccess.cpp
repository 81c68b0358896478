#include "Config/CVornConfigAccess.h"

namespace JxTech
{

void CVornConfigAccess::LimitToAdmin(SUnalignedUInt16 uObject, bool bRead, bool bWrite)
{
    uint32_t* puRights = m_mapAdminOnly.FindPtr(uObject);
    if (puRights != nullptr || JxSucceeded(m_mapAdminOnly.InsertKey(uObject, &puRights)))
    {
        *puRights |=
            (bRead ? IUsersConfigEvents::eRIGHTS_READ : 0u) | (bWrite ? IUsersConfigEvents::eRIGHTS_WRITE : 0u);
    }
}

bool CVornConfigAccess::HasLimit(SUnalignedUInt16 uObject, uint32_t uRight) const
{
    const uint32_t* const puRights = m_mapAdminOnly.FindPtr(uObject);
    return puRights != nullptr && (*puRights & uRight) != 0;
}

bool CVornConfigAccess::HasRight(const CString& rstrUser, SUnalignedUInt16 uObject, uint32_t uRight) const
{
    const IUsersConfigEvents::SUserRights* const pstRights = m_mapRights.FindPtr(rstrUser);
    if (pstRights == nullptr)
    {
        return false;
    }
    return ((HasLimit(uObject, uRight) ? pstRights->m_uAdmin : pstRights->m_uOrdinary) & uRight) != 0;
}

bool CVornConfigAccess::MayRead(const CString& rstrUser, SUnalignedUInt16 uObject) const
{
    return rstrUser.IsEmpty() ? !IsSecret(uObject) : HasRight(rstrUser, uObject, IUsersConfigEvents::eRIGHTS_READ);
}

bool CVornConfigAccess::MayWrite(const CString& rstrUser, SUnalignedUInt16 uObject) const
{
    return !rstrUser.IsEmpty() && HasRight(rstrUser, uObject, IUsersConfigEvents::eRIGHTS_WRITE);
}

bool CVornConfigAccess::Lock(const CString& rstrUser)
{
    if (IsLockedFor(rstrUser))
    {
        return false;
    }
    m_bLocked = true;
    m_strLockHolder = rstrUser;
    return true;
}

bool CVornConfigAccess::Unlock(const CString& rstrUser)
{
    if (IsLockedFor(rstrUser))
    {
        return false;
    }
    m_bLocked = false;
    return true;
}

} // namespace JxTech
