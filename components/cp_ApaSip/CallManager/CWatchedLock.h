#pragma once

#include "Kernel/CSemaphore.h"
#include "NlmCore/VornDiagnosticTrace.h"

namespace JxTech
{

// A lock that complains once a minute while it cannot be had. It is not recursive, and not bound to a thread.
class CWatchedLock
{
public:
    CWatchedLock(const char* pszWhat, EJxPackageId ePackage) : m_pszWhat(pszWhat), m_ePackage(ePackage) {}

    void Lock();
    void Unlock();
    bool IsLocked() const { return m_nHolder.load(std::memory_order_relaxed) != 0; } // By whomever.

private:
    static constexpr int nPATIENCE_MS = 60000;

    const char* const m_pszWhat;
    const EJxPackageId m_ePackage;
    CBinarySemaphore m_semaphore{1};
    std::atomic<int> m_nHolder{0}; // The kernel's id of its thread.
};

// Holds the lock of a call table or a router to the end of the scope, and gives access to it meanwhile.
template <typename TLockable>
class [[nodiscard]] CScopedAccess
{
public:
    explicit CScopedAccess(TLockable* pLockable) : m_pLockable(pLockable) { m_pLockable->Lock(); }
    explicit CScopedAccess(TLockable& rLockable) : CScopedAccess(&rLockable) {}
    ~CScopedAccess() { m_pLockable->Unlock(); }

    CScopedAccess(const CScopedAccess&) = delete;
    CScopedAccess& operator=(const CScopedAccess&) = delete;

    TLockable* operator->() const { return m_pLockable; }
    TLockable& operator*() const { return *m_pLockable; }

private:
    TLockable* const m_pLockable;
};

} // namespace JxTech
