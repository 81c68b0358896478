#include "Kernel/CThread.h"

#include "Basic/CMutex.h"
#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxStringFormat.h"

#include <algorithm>
#include <cerrno>
#include <sched.h>
#include <string>
#include <string_view>
#include <sys/utsname.h>
#include <unistd.h>
#include <vector>

namespace JxTech
{

namespace
{

struct SScheduling
{
    int m_nPolicy;
    int m_nPriority;
};

constexpr SScheduling ms_stTIME_SHARED = {SCHED_OTHER, 0};
constexpr SScheduling ms_astSCHEDULING[] = {
    ms_stTIME_SHARED, ms_stTIME_SHARED, ms_stTIME_SHARED, ms_stTIME_SHARED, ms_stTIME_SHARED, {SCHED_RR, 10},
    {SCHED_RR, 30},   {SCHED_RR, 50},   {SCHED_RR, 70},   {SCHED_RR, 90},   {SCHED_RR, 95},
};

struct SKey
{
    unsigned m_uKey;
    void (*m_pfnDestructor)(void*);
};

CMutex ms_mutexKeys;
std::vector<SKey> ms_vecKeys;
unsigned ms_uLastKey = 0;

// Answers whether the key exists.
bool FindKey(unsigned uKey, SKey& rstKey)
{
    CMutexLock lock(ms_mutexKeys);
    const auto it = std::ranges::find(ms_vecKeys, uKey, &SKey::m_uKey);
    if (it == ms_vecKeys.end())
    {
        return false;
    }
    rstKey = *it;
    return true;
}

// The values that one thread holds.
class CThreadValues
{
public:
    ~CThreadValues() { Destroy(); }

    void* Get(unsigned uKey)
    {
        const auto it = Find(uKey);
        return it != m_vecValues.end() ? it->m_pValue : nullptr;
    }

    void Set(unsigned uKey, void* pValue)
    {
        const auto it = Find(uKey);
        if (it == m_vecValues.end())
        {
            m_vecValues.push_back({uKey, pValue});
        }
        else if (pValue != nullptr)
        {
            it->m_pValue = pValue;
        }
        else
        {
            m_vecValues.erase(it);
        }
    }

    void Destroy()
    {
        while (!m_vecValues.empty()) // A destructor may set values.
        {
            const SValue stValue = m_vecValues.back();
            m_vecValues.pop_back();
            SKey stKey;
            if (FindKey(stValue.m_uKey, stKey) && stKey.m_pfnDestructor != nullptr)
            {
                stKey.m_pfnDestructor(stValue.m_pValue);
            }
        }
    }

private:
    struct SValue
    {
        unsigned m_uKey;
        void* m_pValue;
    };

    std::vector<SValue>::iterator Find(unsigned uKey) { return std::ranges::find(m_vecValues, uKey, &SValue::m_uKey); }

    std::vector<SValue> m_vecValues;
};

std::atomic<unsigned> ms_uLastId{0};
std::atomic<unsigned> ms_uRunning{0}; // Threads started by a CThread that have not ended.

thread_local unsigned ms_uCurrentId = 0;
thread_local CThread* ms_pCurrentThread = nullptr; // Null again once the thread has destroyed its object.
thread_local bool ms_bOrphan = false;              // Nobody else joins the thread.
thread_local CThreadValues ms_values;

int CreateThread(const SScheduling& rstScheduling, void* (*pfnBody)(void*), void* pArgument)
{
    const sched_param stParameters = {rstScheduling.m_nPriority};
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setinheritsched(&attributes, PTHREAD_EXPLICIT_SCHED);
    pthread_attr_setschedpolicy(&attributes, rstScheduling.m_nPolicy);
    pthread_attr_setschedparam(&attributes, &stParameters);
    pthread_t thread; // The new thread notes its handle itself: it may be through with its object before we return.
    const int nError = pthread_create(&thread, &attributes, pfnBody, pArgument);
    pthread_attr_destroy(&attributes);
    return nError;
}

// Orphans are joined by the next one to end, the last by the end of the framework, which none outlives.
void JoinFormerOrphan(pthread_t next)
{
    static std::atomic<pthread_t> s_former{0};
    if (const pthread_t former = s_former.exchange(next))
    {
        pthread_join(former, nullptr);
    }
}

void OnThreadEnded()
{
    if (--ms_uRunning == 0)
    {
        ms_uRunning.notify_all();
    }
}

} // namespace

struct CThread::SStart
{
    CThread* m_pThread;
    void* (*m_pfnEntry)(void*);
    void* m_pArgument;
    CBinarySemaphore m_semRuns{0};
};

CThread::~CThread()
{
    if (Join(nullptr) == resFE_TAVIKFW_THREAD_SELF_JOIN)
    {
        ms_pCurrentThread = nullptr;
    }
}

JxResult CThread::StartThread(void* (*pfnEntry)(void*), void* pArgument, const char* pszName, unsigned uStackSize,
                              EPriority ePriority)
{
    constexpr unsigned uDEFAULT_STACK_SIZE = 16384;

    if (ePriority > eREAL_TIME_HIGHEST)
    {
        return resFE_TAVIKFW_THREAD_START;
    }
    if (ms_pCurrentThread == this)
    {
        return resFE_TAVIKFW_THREAD_SELF_JOIN;
    }

    WaitForEnd();
    m_uId = ++ms_uLastId;
    m_pExitValue = nullptr;
    m_uStackSize = uStackSize != 0 ? uStackSize : uDEFAULT_STACK_SIZE;
    JxSnprintf(m_szName, sizeof(m_szName), "%s", pszName != nullptr ? pszName : "CThread");
    m_bHasHandle = true;
    ++ms_uRunning;

    SStart stStart = {this, pfnEntry, pArgument};
    int nError = CreateThread(ms_astSCHEDULING[ePriority], ThreadBody, &stStart);
    if (nError == EPERM)
    {
        static std::atomic_flag s_bTraced;
        if (!s_bTraced.test_and_set())
        {
            JxTrace2(nullptr, g_stFrameworkKernelCThread,
                     "CThread(%p)::StartThread-No right to real-time threads: they run time-shared.", this);
        }
        nError = CreateThread(ms_stTIME_SHARED, ThreadBody, &stStart);
    }
    if (nError != 0)
    {
        JxTrace2(nullptr, g_stFrameworkKernelCThread, "CThread(%p)::StartThread-Failed to create thread \"%s\".", this,
                 m_szName);
        m_bHasHandle = false;
        m_semJoin.Signal();
        OnThreadEnded();
        return resFE_TAVIKFW_THREAD_START;
    }

    // Afterwards the thread may have destroyed this object.
    stStart.m_semRuns.Wait();
    return resS_OK;
}

void* CThread::ThreadBody(void* pStart)
{
    SStart& rstStart = *static_cast<SStart*>(pStart);
    CThread& rThread = *rstStart.m_pThread;
    void* (*const pfnEntry)(void*) = rstStart.m_pfnEntry;
    void* const pArgument = rstStart.m_pArgument;

    ms_pCurrentThread = &rThread;
    ms_uCurrentId = rThread.m_uId;
    rThread.m_thread = pthread_self();
    rThread.m_nOsThreadId = gettid();
    char szSystemName[16]; // What the kernel shows holds no more.
    JxSnprintf(szSystemName, sizeof(szSystemName), "%s", rThread.m_szName);
    pthread_setname_np(pthread_self(), szSystemName);
    rstStart.m_semRuns.Signal();

    void* const pExitValue = pfnEntry != nullptr ? pfnEntry(pArgument) : nullptr;
    ms_values.Destroy();
    if (ms_pCurrentThread != nullptr)
    {
        ms_pCurrentThread->m_pExitValue = pExitValue;
        ms_pCurrentThread->m_semJoin.Signal();
    }
    if (ms_bOrphan)
    {
        JoinFormerOrphan(pthread_self());
    }
    OnThreadEnded();
    return nullptr;
}

void CThread::WaitForEnd()
{
    m_semJoin.Wait();
    if (m_bHasHandle)
    {
        pthread_join(m_thread, nullptr);
        m_bHasHandle = false;
    }
}

JxResult CThread::Join(void** ppExitValue)
{
    if (ms_pCurrentThread == this)
    {
        ms_bOrphan = true;
        m_bHasHandle = false;
        return resFE_TAVIKFW_THREAD_SELF_JOIN;
    }

    WaitForEnd();
    if (ppExitValue != nullptr)
    {
        *ppExitValue = m_pExitValue;
    }
    m_semJoin.Signal();
    return resS_OK;
}

unsigned CThread::GetCurrentId()
{
    if (ms_uCurrentId == 0)
    {
        ms_uCurrentId = ++ms_uLastId;
    }
    return ms_uCurrentId;
}

CThread* CThread::GetCurrentThread()
{
    return ms_pCurrentThread;
}

JxResult CThread::GetOsThreadId(int& rnId) const
{
    rnId = m_nOsThreadId;
    return rnId < 0 ? resFE_FAIL : resS_OK;
}

JxResult CThread::CreateKey(void (*pfnDestructor)(void*), unsigned& ruKey)
{
    CMutexLock lock(ms_mutexKeys);
    ruKey = ++ms_uLastKey;
    ms_vecKeys.push_back({ruKey, pfnDestructor});
    return resS_OK;
}

JxResult CThread::DeleteKey(unsigned uKey)
{
    CMutexLock lock(ms_mutexKeys);
    return std::erase_if(ms_vecKeys, [uKey](const SKey& rst) { return rst.m_uKey == uKey; }) != 0
               ? resS_OK
               : resFE_TAVIKFW_THREAD_UNKNOWN_KEY;
}

JxResult CThread::GetSpecific(unsigned uKey, void*& rpValue)
{
    SKey stKey;
    if (!FindKey(uKey, stKey))
    {
        return resFE_TAVIKFW_THREAD_UNKNOWN_KEY;
    }
    rpValue = ms_values.Get(uKey);
    return resS_OK;
}

JxResult CThread::SetSpecific(unsigned uKey, void* pValue)
{
    SKey stKey;
    if (!FindKey(uKey, stKey))
    {
        return resFE_TAVIKFW_THREAD_UNKNOWN_KEY;
    }
    ms_values.Set(uKey, pValue);
    return resS_OK;
}

EOsType GetOsType()
{
    struct SRow
    {
        std::string_view m_strBegin;
        EOsType m_eType;
    };
    constexpr SRow astROWS[] = {{"Linux 2.4", eOS_LINUX_2_4},
                                {"Linux 2.6", eOS_LINUX_2_6},
                                {"SunOS 5.8", eOS_SUNOS_5_8},
                                {"SunOS 5.10", eOS_SUNOS_5_10}};

    static std::atomic<EOsType> s_eType{eOS_OTHER};
    if (s_eType == eOS_OTHER)
    {
        utsname stSystem{};
        uname(&stSystem);
        const std::string strSystem = std::string(stSystem.sysname) + ' ' + stSystem.release;
        const auto it =
            std::ranges::find_if(astROWS, [&](const SRow& rst) { return strSystem.starts_with(rst.m_strBegin); });
        s_eType = it != std::end(astROWS) ? it->m_eType : eOS_OTHER;
    }
    return s_eType;
}

JxResult InitializeCThread()
{
    return resS_OK;
}

void FinalizeCThread()
{
    while (const unsigned uRunning = ms_uRunning)
    {
        ms_uRunning.wait(uRunning);
    }
    JoinFormerOrphan(0);
    ms_values.Destroy();
    CMutexLock lock(ms_mutexKeys);
    ms_vecKeys = {};
}

} // namespace JxTech
