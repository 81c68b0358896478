#pragma once

#include <pthread.h>

namespace JxTech
{

// The recursive lock used everywhere. Usable from program start, before any initialiser has run.
class CMutex
{
public:
    // For locks that real-time and time-shared threads take in turn: the holder runs at the waiter's priority.
    enum class EProtocol
    {
        ePRIORITY_INHERITANCE
    };

    constexpr CMutex() = default;

    explicit CMutex(EProtocol)
    {
        pthread_mutexattr_t attributes;
        pthread_mutexattr_init(&attributes);
        pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
        pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
        pthread_mutex_init(&m_mutex, &attributes);
        pthread_mutexattr_destroy(&attributes);
    }

    // No destructor: threads that still run while the process ends may lock a static one, and there is
    // nothing to give back.

    CMutex(const CMutex&) = delete;
    CMutex& operator=(const CMutex&) = delete;

    void Lock() const { pthread_mutex_lock(&m_mutex); }
    void Unlock() const { pthread_mutex_unlock(&m_mutex); }

private:
    mutable pthread_mutex_t m_mutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
};

// Holds a mutex from here to the end of the scope.
class [[nodiscard]] CMutexLock
{
public:
    explicit CMutexLock(const CMutex& rMutex) : m_rMutex(rMutex) { m_rMutex.Lock(); }
    ~CMutexLock() { m_rMutex.Unlock(); }

    CMutexLock(const CMutexLock&) = delete;
    CMutexLock& operator=(const CMutexLock&) = delete;

private:
    const CMutex& m_rMutex;
};

} // namespace JxTech
