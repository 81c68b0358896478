#pragma once

#include "Basic/Result.h"
#include "Kernel/CSemaphore.h"

#include <atomic>
#include <pthread.h>

namespace JxTech
{

inline constexpr JxResult resFE_TAVIKFW_THREAD_SCHEDULING{0x80008419};
inline constexpr JxResult resFE_TAVIKFW_THREAD_START{0x8000841A};
inline constexpr JxResult resFE_TAVIKFW_THREAD_NO_MEMORY{0x8000841B};
inline constexpr JxResult resFE_TAVIKFW_THREAD_UNKNOWN_KEY{0x8000841C};
inline constexpr JxResult resFE_TAVIKFW_THREAD_SELF_JOIN{0x8000841D};

// A named thread with a priority step. Finalising the framework waits until every one of them has ended.
class CThread
{
public:
    // 0 to 4 are time-shared, 5 to 10 real-time. A process without the right to real-time threads runs
    // them time-shared.
    enum EPriority : unsigned
    {
        eLOWEST = 0,
        eNORMAL = 2,
        eREAL_TIME_LOWEST = 5,
        eREAL_TIME_NORMAL = 7,
        eREAL_TIME_HIGH = 8,
        eREAL_TIME_HIGHER = 9,
        eREAL_TIME_HIGHEST = 10
    };

    CThread() = default;
    virtual ~CThread(); // Waits for the thread, unless it is the thread itself that ends the object.
    CThread(const CThread&) = delete;
    CThread& operator=(const CThread&) = delete;

    // Returns once the thread runs, after the end of a former run. The name is cut to 31 characters; the
    // stack size is only recorded: threads get the platform's default stack, which the crypto library needs.
    JxResult StartThread(void* (*pfnEntry)(void*), void* pArgument, const char* pszName, unsigned uStackSize,
                         EPriority ePriority);

    // Waits for the thread's end, all its thread-specific values included. Called by the thread itself it
    // answers resFE_TAVIKFW_THREAD_SELF_JOIN.
    JxResult Join(void** ppExitValue);

    // A number of the process's own for the calling thread, from 1 on, never used again.
    static unsigned GetCurrentId();
    // The object that started the calling thread; null in other threads.
    static CThread* GetCurrentThread();

    unsigned GetId() const { return m_uId; }
    bool IsCurrentThread() const { return m_uId != 0 && m_uId == GetCurrentId(); }
    // The kernel's id of the thread, for tgkill and "/proc".
    JxResult GetOsThreadId(int& rnId) const;
    const char* GetName() const { return m_szName; }
    bool operator==(const CThread& rOther) const { return m_uId == rOther.m_uId; }

    // Values that each thread has of its own; the destructor runs at the thread's end. A null value takes
    // the thread's value away.
    static JxResult CreateKey(void (*pfnDestructor)(void*), unsigned& ruKey);
    static JxResult DeleteKey(unsigned uKey);
    static JxResult GetSpecific(unsigned uKey, void*& rpValue);
    static JxResult SetSpecific(unsigned uKey, void* pValue);

private:
    struct SStart;

    static void* ThreadBody(void* pStart);

    void WaitForEnd(); // Leaves the join semaphore taken.

    void* m_pExitValue = nullptr;
    char m_szName[32] = "(Not started)";
    unsigned m_uId = 0;
    unsigned m_uStackSize = 0;
    pthread_t m_thread{};
    bool m_bHasHandle = false;
    std::atomic<int> m_nOsThreadId{-1};
    CBinarySemaphore m_semJoin{1}; // Taken while the thread runs, by itself.
};

enum EOsType : unsigned
{
    eOS_OTHER = 0, // Every Linux after 2.6, too.
    eOS_LINUX_2_4 = 6,
    eOS_LINUX_2_6 = 7,
    eOS_SUNOS_5_8 = 8,
    eOS_SUNOS_5_10 = 9
};

EOsType GetOsType();

JxResult InitializeCThread();
void FinalizeCThread();

} // namespace JxTech
