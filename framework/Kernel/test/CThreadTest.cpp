#include "Kernel/CThread.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/test/CTraceLines.h"
#include "Kernel/CAliveObj.h"
#include "Kernel/test/ProcessEntries.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <thread>
#include <unistd.h>

using namespace JxTech;

namespace
{

void* Nothing(void*)
{
    return nullptr;
}

TEST(CThread, RunsWithItsNameAndIdentity)
{
    struct SCase
    {
        const char* pszName;
        const char* pszCutName;
        const char* pszSystemName;
    };
    constexpr SCase astCASES[] = {
        {"CThing", "CThing", "CThing"},
        {nullptr, "CThread", "CThread"},
        {"0123456789012345678901234567890123456789", "0123456789012345678901234567890", "012345678901234"},
    };
    unsigned uLastId = 0;
    for (const SCase& rstCase : astCASES)
    {
        CThread thread;
        const auto run = [](void* pSystemName) -> void* {
            pthread_getname_np(pthread_self(), static_cast<char*>(pSystemName), 16);
            CThread* pThread = CThread::GetCurrentThread();
            int nOsId = 0;
            const bool bOk =
                pThread->IsCurrentThread() && pThread->GetOsThreadId(nOsId) == resS_OK && nOsId == gettid();
            return bOk ? pThread : nullptr;
        };
        char szSystemName[16];
        ASSERT_EQ(thread.StartThread(run, szSystemName, rstCase.pszName, 0, CThread::eNORMAL), resS_OK);
        void* pExitValue = nullptr;
        EXPECT_EQ(thread.Join(&pExitValue), resS_OK);
        EXPECT_EQ(pExitValue, &thread);
        EXPECT_STREQ(thread.GetName(), rstCase.pszCutName);
        EXPECT_STREQ(szSystemName, rstCase.pszSystemName);
        EXPECT_GT(thread.GetId(), uLastId);
        EXPECT_FALSE(thread.IsCurrentThread());
        uLastId = thread.GetId();
    }
    EXPECT_EQ(CThread::GetCurrentThread(), nullptr);
    EXPECT_EQ(CThread::GetCurrentId(), CThread::GetCurrentId());
}

TEST(CThread, RefusesAnUnknownPriority)
{
    CThread thread;
    EXPECT_EQ(thread.StartThread(Nothing, nullptr, "", 0, static_cast<CThread::EPriority>(11)),
              resFE_TAVIKFW_THREAD_START);
    void* pExitValue = &thread;
    EXPECT_EQ(thread.Join(&pExitValue), resS_OK);
    EXPECT_EQ(pExitValue, nullptr);
}

TEST(CThread, NextRunWaitsForTheFormerOne)
{
    CThread thread;
    std::atomic<int> nRunning{0};
    const auto run = [](void* pRunning) -> void* {
        std::atomic<int>& rnRunning = *static_cast<std::atomic<int>*>(pRunning);
        const int nOthers = rnRunning++;
        std::this_thread::yield();
        --rnRunning;
        return reinterpret_cast<void*>(static_cast<intptr_t>(nOthers));
    };
    for (int nRun = 0; nRun < 200; ++nRun)
    {
        ASSERT_EQ(thread.StartThread(run, &nRunning, "CRunner", 0, CThread::eNORMAL), resS_OK);
    }
    void* pOthers = nullptr;
    thread.Join(&pOthers);
    EXPECT_EQ(pOthers, nullptr);
}

TEST(CThread, MayDestroyItsOwnObject)
{
    std::thread([] {}).join(); // A sanitizer adds a thread of its own to the first one.
    const auto setThreads = ListEntries("/proc/self/task");
    const CBinarySemaphore semDestroyed(0);
    for (int nRun = 0; nRun < 200; ++nRun)
    {
        CThread* pThread = new CThread;
        const auto run = [](void* psem) -> void* {
            CThread* pSelf = CThread::GetCurrentThread();
            EXPECT_EQ(pSelf->Join(nullptr), resFE_TAVIKFW_THREAD_SELF_JOIN);
            delete pSelf;
            EXPECT_EQ(CThread::GetCurrentThread(), nullptr);
            static_cast<const CBinarySemaphore*>(psem)->Signal();
            return nullptr;
        };
        ASSERT_EQ(
            pThread->StartThread(run, const_cast<CBinarySemaphore*>(&semDestroyed), "CSuicide", 0, CThread::eNORMAL),
            resS_OK);
        semDestroyed.Wait();
    }
    FinalizeCThread();
    EXPECT_TRUE(DoOtherThreadsEnd(setThreads));
}

TEST(CThread, JoinWaitsForTheValuesOfTheThread)
{
    static unsigned s_uKey;
    static unsigned s_uKeyWithout;
    ASSERT_EQ(CThread::CreateKey(
                  [](void* pCount) {
                      EXPECT_NE(CThread::GetCurrentThread(), nullptr);
                      ++*static_cast<int*>(pCount);
                  },
                  s_uKey),
              resS_OK);
    ASSERT_EQ(CThread::CreateKey(nullptr, s_uKeyWithout), resS_OK);

    const auto run = [](void* pCount) -> void* {
        void* pValue = pCount;
        EXPECT_EQ(CThread::GetSpecific(s_uKey, pValue), resS_OK);
        EXPECT_EQ(pValue, nullptr);
        CThread::SetSpecific(s_uKey, &pValue);
        CThread::SetSpecific(s_uKey, nullptr);
        CThread::SetSpecific(s_uKey, pCount);
        CThread::SetSpecific(s_uKeyWithout, pCount);
        CThread::GetSpecific(s_uKey, pValue);
        return pValue;
    };
    int nCount = 0;
    void* pExitValue = nullptr;
    CThread thread;
    thread.StartThread(run, &nCount, "CValues", 0, CThread::eNORMAL);
    thread.Join(&pExitValue);
    EXPECT_EQ(pExitValue, &nCount);
    EXPECT_EQ(nCount, 1);

    EXPECT_EQ(CThread::DeleteKey(s_uKey), resS_OK);
    EXPECT_EQ(CThread::DeleteKey(s_uKeyWithout), resS_OK);
    EXPECT_EQ(CThread::SetSpecific(s_uKey, nullptr), resFE_TAVIKFW_THREAD_UNKNOWN_KEY);
    EXPECT_EQ(CThread::GetSpecific(0, pExitValue), resFE_TAVIKFW_THREAD_UNKNOWN_KEY);
}

// Runs in a process of its own, as it gives its rights away.
void StartRealTimeThreadsWithoutTheRight()
{
    CTraceLines lines;
    JxTraceRegisterNode(&g_stTraceRoot, &g_stFrameworkKernelCThread, "CThread");
    setgid(65534);
    setuid(65534);
    bool bOk = true;
    for (int nRun = 0; nRun < 2; ++nRun)
    {
        CThread thread;
        bOk = bOk && thread.StartThread(
                         [](void*) -> void* {
                             return sched_getscheduler(0) == SCHED_OTHER ? CThread::GetCurrentThread() : nullptr;
                         },
                         nullptr, "CRealTime", 0, CThread::eREAL_TIME_NORMAL) == resS_OK;
        void* pExitValue = nullptr;
        thread.Join(&pExitValue);
        bOk = bOk && pExitValue == &thread;
    }
    _exit(bOk && lines.Get().size() == 1 ? 0 : 1);
}

TEST(CThreadDeathTest, RunsTimeSharedWithoutTheRightToRealTime)
{
    EXPECT_EXIT(StartRealTimeThreadsWithoutTheRight(), testing::ExitedWithCode(0), "");
}

class CWorker : public CAliveObj
{
public:
    explicit CWorker(bool bDestroysItself = false) : m_bDestroysItself(bDestroysItself) {}

    CBinarySemaphore m_semWork{0};
    std::atomic<int> m_nRuns{0};

private:
    void Behavior() override
    {
        m_semWork.Wait();
        ++m_nRuns;
    }
    void OnBehaviorEnded() override
    {
        if (m_bDestroysItself)
        {
            delete this;
        }
    }

    const bool m_bDestroysItself;
};

TEST(CAliveObj, RunsOnceAtATimeAndAgain)
{
    CWorker worker;
    EXPECT_TRUE(worker.IsInactive());
    for (int nRun = 1; nRun <= 2; ++nRun)
    {
        ASSERT_EQ(worker.Activate("CWorker", 0, CThread::eNORMAL), resS_OK);
        EXPECT_TRUE(worker.IsActive());
        EXPECT_EQ(worker.Activate("CWorker", 0, CThread::eNORMAL), resFE_INVALID_STATE);
        worker.m_semWork.Signal();
        worker.Join(nullptr);
        EXPECT_TRUE(worker.IsEnded());
        EXPECT_EQ(worker.m_nRuns, nRun);
    }
    EXPECT_EQ(worker.Activate("CWorker", 0, static_cast<CThread::EPriority>(11)), resFE_TAVIKFW_THREAD_START);
    EXPECT_TRUE(worker.IsEnded());
}

TEST(CAliveObj, MayDestroyItselfWhileActivateReturns)
{
    for (int nRun = 0; nRun < 200; ++nRun)
    {
        CWorker* pWorker = new CWorker(true);
        pWorker->m_semWork.Signal();
        ASSERT_EQ(pWorker->Activate("CWorker", 0, CThread::eNORMAL), resS_OK);
    }
    FinalizeCThread();
}

} // namespace
