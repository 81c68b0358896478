#include "Csb/CVornSignalHandler.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

#include <csignal>
#include <unistd.h>

namespace JxTech
{

// The signal hits a thread that holds the very lock that the manager needs.
TEST(CVornSignalHandler, CallsTheManagersWhereTheyMayLockAndAllocate)
{
    struct SMgr : IVornSignalMgr
    {
        SMgr(CMutex& rMutex, CString& rstrCalls, const char* pszName) : m_rMutex(rMutex), m_rstrCalls(rstrCalls), m_strName(pszName) {}
        void OnSignal(int nSignal) override
        {
            CMutexLock lock(m_rMutex);
            EXPECT_EQ(SIGUSR1, nSignal);
            m_rstrCalls += m_strName;
            m_semCalled.Signal();
        }
        CMutex& m_rMutex;
        CString& m_rstrCalls;
        const CString m_strName;
        CBinarySemaphore m_semCalled{0};
    };
    // The handler keeps its managers for good.
    static CMutex s_mutex;
    static CString s_strCalls;
    static SMgr s_first{s_mutex, s_strCalls, "first "};
    static SMgr s_second{s_mutex, s_strCalls, "second "};
    CVornSignalHandler::Instance()->RegisterHandler(SIGUSR1, &s_first);
    CVornSignalHandler::Instance()->RegisterHandler(SIGUSR1, &s_second);

    CRunner runner; // Its thread keeps the signal away.
    runner.Run([]
    {
        sigset_t blocked;
        pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
        EXPECT_TRUE(sigismember(&blocked, SIGUSR1));
    });

    {
        CMutexLock lock(s_mutex);
        raise(SIGUSR1);
    }
    EXPECT_TRUE(s_second.m_semCalled.Wait(uPATIENCE_MS));
    EXPECT_EQ("first second ", s_strCalls);
}

} // namespace JxTech
