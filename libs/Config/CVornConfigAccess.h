#pragma once

#include "Events/IUsersConfigEvents.h"
#include "Mix/CMixObjectInformation.h"

namespace JxTech
{

// Who may do what with one service's configuration: the users' rights, and the lock.
//
// The definitions say what is kept for administrators. Nobody's own requests, without a user name, only read what
// every user may read.
class CVornConfigAccess
{
public:
    void SetRights(IUsersConfigEvents::CRights mapRights) { m_mapRights = std::move(mapRights); }

    bool MayRead(const CString& rstrUser, SUnalignedUInt16 uObject) const;
    bool MayWrite(const CString& rstrUser, SUnalignedUInt16 uObject) const; // And run.

    bool Lock(const CString& rstrUser);   // False when another user holds it.
    bool Unlock(const CString& rstrUser); // The same.
    void ReleaseLock() { m_bLocked = false; }
    bool IsLockedFor(const CString& rstrUser) const { return m_bLocked && !(m_strLockHolder == rstrUser); }
    bool IsLockedBy(const CString& rstrUser) const { return m_bLocked && m_strLockHolder == rstrUser; }

private:
    bool HasRight(const CString& rstrUser, bool bForAdmins, uint32_t uRight) const;

    IUsersConfigEvents::CRights m_mapRights;
    bool m_bLocked = false;
    CString m_strLockHolder;
};

} // namespace JxTech
