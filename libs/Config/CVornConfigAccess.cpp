#include "Config/CVornConfigAccess.h"

#include "Mix/CMixManager.h"

namespace JxTech
{

bool CVornConfigAccess::HasRight(const CString& rstrUser, bool bForAdmins, uint32_t uRight) const
{
    const IUsersConfigEvents::SUserRights* const pstRights = m_mapRights.FindPtr(rstrUser);
    return pstRights != nullptr && ((bForAdmins ? pstRights->m_uAdmin : pstRights->m_uOrdinary) & uRight) != 0;
}

bool CVornConfigAccess::MayRead(const CString& rstrUser, SUnalignedUInt16 uObject) const
{
    const bool bSecret = GetMixObject(uObject).IsSecret();
    return rstrUser.IsEmpty() ? !bSecret : HasRight(rstrUser, bSecret, IUsersConfigEvents::eRIGHTS_READ);
}

bool CVornConfigAccess::MayWrite(const CString& rstrUser, SUnalignedUInt16 uObject) const
{
    return !rstrUser.IsEmpty() &&
           HasRight(rstrUser, GetMixObject(uObject).IsForAdmins(), IUsersConfigEvents::eRIGHTS_WRITE);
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
