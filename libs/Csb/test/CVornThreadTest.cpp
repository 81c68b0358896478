/*
 * Tests the watchdog, the ways a CVornThread can end, and AbortThread, all with real threads.
 * CVerdicts enters itself as the watchdog's manager and hands over one verdict per request, so a
 * test loops until the expected one comes instead of sleeping for a guessed time. The watchdog is
 * a single instance, so just one CVerdicts lives at a time.
 */
#include "Csb/CVornThread.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

#include <csignal>
#include <thread>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr uint32_t uPERIOD_MS = 5;

// Notes the verdicts of the watchdog's checks while it lives.
class CVerdicts : private IVornWatchdogMgr
{
public:
    CVerdicts() { CVornWatchdog::Instance()->StartMonitor(uPERIOD_MS, this); }
    ~CVerdicts() { CVornWatchdog::Instance()->StopMonitor(); }

    // Waits for the next one: 0, or the thread that hangs.
    int GetNext()
    {
        // Asks first and waits then, so the verdict was given after this call and is not an old
        // one.
        m_semTaken.Signal();
        EXPECT_TRUE(m_semVerdict.Wait(uPATIENCE_MS));
        return m_nThreadId;
    }

private:
    void KickWatchdog() override { Give(0); }
    void OnThreadHung(const char* pszName, int nThreadId) override { Give(nThreadId); }
    void Give(int nThreadId)
    {
        // Wait(0) does not hold up the watchdog: a verdict that nobody has asked for is dropped.
        // The id is stored before the signal, so GetNext reads the one that belongs to it.
        if (m_semTaken.Wait(0))
        {
            m_nThreadId = nThreadId;
            m_semVerdict.Signal();
        }
    }

    CBinarySemaphore m_semTaken{0};
    CBinarySemaphore m_semVerdict{0};
    int m_nThreadId = 0;
};

} // namespace

TEST(CVornWatchdog, ReportsAThreadThatIsLateUntilItGoesOn)
{
    CVornWatchdog& rWatchdog = *CVornWatchdog::Instance();
    CVerdicts verdicts;
    EXPECT_EQ(0, verdicts.GetNext());

    CVornWatchdog::STimerInfo* pHandle = rWatchdog.Register("Sleeper", 0);
    // A check that was already under way may still say 0, so the first verdicts do not count.
    while (verdicts.GetNext() != gettid())
    {
    }
    // A late thread is reported again by the next check, not just once.
    EXPECT_EQ(gettid(), verdicts.GetNext());
    rWatchdog.Unregister(pHandle);

    pHandle = rWatchdog.Register("Dead", 1'000'000);
    EXPECT_EQ(0, verdicts.GetNext());
    rWatchdog.IAmDead(pHandle);
    // A sign of life does not revoke IAmDead; the long limit rules out lateness as the cause.
    rWatchdog.IAmAlive(pHandle);
    while (verdicts.GetNext() != gettid())
    {
    }
    rWatchdog.Unregister(pHandle);
    while (verdicts.GetNext() != 0)
    {
    }
}

TEST(CVornThread, IsReportedWhileAHandlerBlocks)
{
    CRunner runner("Watched", 20); // Too short for the system, which says so, but not for a test.
    CVerdicts verdicts;
    int nThreadId = 0;
    runner.Run([&] { nThreadId = gettid(); });

    CBinarySemaphore semGo{0};
    // Post returns while the handler still blocks, which leaves the test free to watch.
    runner.Post([&] { EXPECT_TRUE(semGo.Wait(uPATIENCE_MS)); });
    while (verdicts.GetNext() != nThreadId)
    {
    }
    semGo.Signal();
    while (verdicts.GetNext() != 0)
    {
    }
}

TEST(CVornThread, EndsWhenAllOthersHaveLeftIt)
{
    CVornThread thread;
    ASSERT_EQ(resS_OK, thread.Activate("Shared", 0));
    const auto guest = CEComPtr<IEComUnknown>::Attach(thread.GetIEComUnknown());
    std::atomic<bool> bEnded{false};
    std::thread owner([&] {
        thread.Deactivate();
        bEnded = true;
    });

    // Still served for the one who is left.
    struct SMessage : IMessageServiceMgr
    {
        void EvMessageServiceMgrAwaken(bool, unsigned, CMarshaler*) override { ++m_uServed; }
        unsigned m_uServed = 0;
    } message;
    CEComPtr<IMessageService> messages;
    messages.QueryFrom(guest.Get());
    EXPECT_EQ(resS_OK, messages->PostMessage(&message, true, 1, nullptr));
    EXPECT_EQ(1u, message.m_uServed);
    EXPECT_FALSE(bEnded);

    // Deactivate returns in the other thread once both references are gone; a join before that
    // would wait forever.
    messages.Reset();
    const_cast<CEComPtr<IEComUnknown>&>(guest).Reset();
    owner.join();
}

TEST(CVornThread, MakesAThreadMainUntilItIsDeactivatedThere)
{
    CVornThread thread;
    CRunCtrlSerializer ctrl;
    struct SListener : IRunCtrl
    {
        JxResult RunA(const std::function<void()>& fn) override
        {
            fn();
            return resS_OK;
        }
        JxResult RunS(const std::function<void()>& fn) override
        {
            fn();
            return resS_OK;
        }
    } listener;

    thread.InitializeWrapper();
    ctrl.AttachListener(&listener, &thread);
    int nServedOn = 0;
    ctrl.RunA([&] { nServedOn = gettid(); }); // Waits in the queue.
    std::thread other([&] {
        // Queued behind the RunA above, so the id is noted before Deactivate lets WrapAround
        // return.
        ctrl.RunS([&] {
            ctrl.DetachListener();
            thread.Deactivate();
        });
    });
    thread.WrapAround(1000);
    other.join();
    EXPECT_EQ(gettid(), nServedOn);
}

TEST(CVornThread, GoesWithoutEverHavingRun)
{
    CVornThread thread;
    thread.Deactivate();
}

namespace
{
std::atomic<int> ms_nAborted{0};
}

TEST(AbortThread, ReachesTheThreadItself)
{
    struct sigaction action = {};
    struct sigaction former = {};
    // Replaces the default action, which would end the process, and notes which thread the signal
    // has reached.
    action.sa_handler = [](int) { ms_nAborted = gettid(); };
    sigaction(SIGABRT, &action, &former);

    CRunner runner;
    int nThreadId = 0;
    runner.Run([&] { nThreadId = gettid(); });
    AbortThread(nThreadId);
    runner.Run([] {}); // A signal comes before its thread goes on.
    EXPECT_EQ(nThreadId, ms_nAborted);

    sigaction(SIGABRT, &former, nullptr);
}

} // namespace JxTech
