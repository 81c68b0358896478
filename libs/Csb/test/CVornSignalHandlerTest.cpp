#include "Csb/CVornSignalHandler.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

#include <csignal>
#include <unistd.h>

namespace JxTech
{

namespace
{

class CMgr : public IVornSignalMgr
{
public:
    explicit CMgr(const char* pszName) : m_strName(pszName) {}

    void OnSignal(int nSignal) override
    {
        CMutexLock lock(ms_mutex);
        EXPECT_EQ(SIGUSR1, nSignal);
        ms_strCalls += m_strName;
        m_semCalled.Signal();
    }

    static inline CMutex ms_mutex;
    static inline CString ms_strCalls;
    const CString m_strName;
    CBinarySemaphore m_semCalled{0};
};

// The handler keeps its managers for good.
CMgr ms_first("first ");
CMgr ms_second("second ");

void RegisterOnce()
{
    static const bool s_bRegistered = [] {
        CVornSignalHandler::Instance()->RegisterHandler(SIGUSR1, &ms_first);
        CVornSignalHandler::Instance()->RegisterHandler(SIGUSR1, &ms_second);
        return true;
    }();
    EXPECT_TRUE(s_bRegistered);
}

} // namespace

TEST(CVornSignalHandler, CallsTheManagersWhereTheyMayLockAndAllocate)
{
    RegisterOnce();
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGUSR1);
    pthread_sigmask(SIG_UNBLOCK, &signals, nullptr); // As on a thread that was there before.
    {
        CMutexLock lock(CMgr::ms_mutex); // The managers need it.
        CMgr::ms_strCalls = "";
        raise(SIGUSR1);
    }
    EXPECT_TRUE(ms_second.m_semCalled.Wait(uPATIENCE_MS));
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    CMutexLock lock(CMgr::ms_mutex);
    EXPECT_EQ("first second ", CMgr::ms_strCalls);
}

} // namespace JxTech
