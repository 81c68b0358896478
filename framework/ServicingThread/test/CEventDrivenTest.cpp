/*
 * Checks how objects derived from CEventDriven go away: on a thread of their own, on one they
 * share, or as a plain member. A CObject writes a letter to its CLog for what happens to it: 'm'
 * for message 0, 'e' or 's' for a timer that expired or was stopped, '1' for the first step of its
 * release and 'd' for its destructor. The tests compare the string. The log has to outlive the
 * object, so they wait for semDeleted or turn the loop until the 'd' is there.
 */
#include "Loops.h"

#include "Kernel/CTimer.h"
#include "ServicingThread/CallOnThread.h"

#include <filesystem>

namespace JxTech
{

// What happened, a letter each.
class CLog
{
public:
    void Add(char c)
    {
        CMutexLock lock(m_mutex);
        m_str += c;
    }
    std::string Get() const
    {
        CMutexLock lock(m_mutex);
        return m_str;
    }

    CBinarySemaphore semDeleted{0};

private:
    CMutex m_mutex;
    std::string m_str;
};

class CObject : public CEventDriven
{
public:
    explicit CObject(CLog& rLog) : m_rLog(rLog) {}
    ~CObject() override
    {
        m_rLog.Add('d');
        // Comes after the 'd', so whoever has waited finds the string complete and may then let
        // the log go.
        m_rLog.semDeleted.Signal();
    }

    void EvMessageServiceMgrAwaken(bool bWaitCompletion, unsigned uMessage, CMarshaler* pParams) override
    {
        if (uMessage == 0)
        {
            m_rLog.Add('m');
            return;
        }
        CEventDriven::EvMessageServiceMgrAwaken(bWaitCompletion, uMessage, pParams);
    }
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*) override
    {
        m_rLog.Add(bStopped ? 's' : 'e');
        StartTimer(uTimer); // It never gives up.
    }
    void ReleasionFirstStep() override
    {
        m_rLog.Add('1');
        // Posted before the base class takes its step, so a last message is still under way when
        // the release begins; it is the second 'm' in "m1md".
        PostMessage(false, 0, nullptr);
        CEventDriven::ReleasionFirstStep();
    }
    void StartTimer(unsigned uTimer) { m_pITimerService->StartTimer(this, uTimer, 10, nullptr, ITimerService::eONCE); }

private:
    CLog& m_rLog;
};

TEST(CEventDriven, GoesAtOnceWhenItWasNeverActivated)
{
    CLog log;
    (new CObject(log))->Release();
    (new CObject(log))->FinalizeAndReleaseA();
    // No '1': without a thread there are no steps, and both ways to let go delete the object
    // within the call.
    EXPECT_EQ("dd", log.Get());
}

TEST(CEventDriven, ReleaseFromAnotherThreadReturnsAfterTheFirstStep)
{
    CLog log;
    auto* pObject = new CObject(log);
    ASSERT_EQ(resS_OK, pObject->Activate(nullptr, "own"));
    EXPECT_EQ(resFE_INVALID_STATE, pObject->Activate(nullptr, "own"));
    pObject->PostMessage(false, 0, nullptr);
    pObject->Release();
    // Release has returned after the first step; the rest may or may not have followed by now, so
    // just two letters are compared.
    EXPECT_EQ("m1", log.Get().substr(0, 2));
    ASSERT_TRUE(log.semDeleted.Wait(uPATIENCE_MS));
    EXPECT_EQ("m1md", log.Get());
}

TEST(CEventDriven, GetsNothingOfWhatItPostsWhileItGoes)
{
    class CTalkative final : public CCallOnThread
    {
    public:
        explicit CTalkative(std::shared_ptr<int> spCalls) : m_spCalls(std::move(spCalls)) {}
        void Start() { m_pITimerService->StartTimer(this, 1, 60'000, nullptr, ITimerService::eONCE); }

    private:
        ~CTalkative() override { Talk(); }
        void EvTimerServiceMgrAwaken(bool, unsigned, void*) override { Talk(); }
        void Talk()
        {
            // Each call holds a copy of the pointer, so a call that is dropped without being freed
            // shows in use_count.
            PostToThread([spCalls = m_spCalls] { ++*spCalls; });
        }

        const std::shared_ptr<int> m_spCalls;
    };

    CLog log;
    auto* pOther = new CObject(log);
    ASSERT_EQ(resS_OK, pOther->Activate(nullptr, "own"));
    const auto spCalls = std::make_shared<int>(0);
    auto* pObject = new CTalkative(spCalls);
    ASSERT_EQ(resS_OK, pObject->Activate(CEComPtr<IEComUnknown>::Attach(pOther->GetIEComUnknown()).Get()));
    // A minute is far off, so Talk comes from the stop of the timer during the release, and once
    // more from the destructor.
    pObject->Start();
    pObject->Release();
    pOther->PostMessage(true, 0, nullptr);
    pOther->Release();
    ASSERT_TRUE(log.semDeleted.Wait(uPATIENCE_MS));
    EXPECT_EQ(0, *spCalls);
    EXPECT_EQ(1, spCalls.use_count()) << "what the calls held is freed";
}

TEST(CEventDriven, ServesWhatWasPostedBeforeAReleaseOnItsOwnThread)
{
    SLoop loop;
    CLog log;
    auto* pObject = new CObject(log);
    ASSERT_EQ(resS_OK, pObject->Activate(loop.activation.Get()));
    pObject->PostMessage(false, 0, nullptr);
    EXPECT_FALSE(pObject->IsReleasing());
    pObject->Release();
    EXPECT_TRUE(pObject->IsReleasing());
    // On the object's own thread Release does not wait for the steps: they come when the loop
    // turns, after the message posted earlier.
    EXPECT_EQ("", log.Get());
    EXPECT_TRUE(loop.TurnUntil([&] { return log.Get().ends_with("d"); }));
    EXPECT_EQ("m1md", log.Get());
}

TEST(CEventDriven, LeavesNoTimerBehind)
{
    SLoop loop;
    CLog log;
    auto* pObject = new CObject(log);
    ASSERT_EQ(resS_OK, pObject->Activate(loop.activation.Get()));
    pObject->StartTimer(1);
    pObject->Release();
    ASSERT_TRUE(loop.TurnUntil([&] { return log.Get().ends_with("d"); }));
    // An expiry may have come first, hence just the end is compared. The 's' callback starts the
    // timer again, and still nothing follows it but the 'd'.
    EXPECT_TRUE(log.Get().ends_with("sd")) << log.Get();

    // As a plain member of another object it is just destroyed.
    const std::string strBefore = log.Get();
    {
        CObject member(log);
        member.Activate(loop.activation.Get());
        member.StartTimer(1);
    }
    loop.Turn(30);
    EXPECT_EQ(strBefore + "d", log.Get());
}

TEST(CEventDriven, IsReleasedEvenWhenTooManyThreadsWaitInARow)
{
    CLog log;
    auto* pObject = new CObject(log);
    ASSERT_EQ(resS_OK, pObject->Activate(nullptr, "victim"));
    SLoop aLoops[5] = {SLoop("1"), SLoop("2"), SLoop("3"), SLoop("4"), SLoop("5")};
    SMessageMgr next([&](unsigned uIndex) {
        if (uIndex < 4)
        {
            aLoops[uIndex + 1].PostAndWait(next, uIndex + 1);
        }
        else
        {
            // Five waits in a row are behind this call: the test's own thread and the first four
            // loops. A sixth gets resFE_OUT_OF_MEMORY, as LetsFiveThreadsWaitInARow shows, and
            // waiting for the victim's thread would be the sixth.
            pObject->Release();
        }
    });
    aLoops[0].PostAndWait(next, 0);
    EXPECT_TRUE(log.semDeleted.Wait(uPATIENCE_MS));
}

TEST(CEventDriven, EndsItsOwnThreadWithEverythingItHeld)
{
    const auto countEntries = [](const char* pszFolder) {
        return std::distance(std::filesystem::directory_iterator(pszFolder), {});
    };
    const auto nDescriptors = countEntries("/proc/self/fd");
    const auto nThreads = countEntries("/proc/self/task");
    for (int n = 0; n < 300; ++n)
    {
        CLog log;
        auto* pObject = new CObject(log);
        ASSERT_EQ(resS_OK, pObject->Activate(nullptr, "short"));
        IEComUnknown* pThread = nullptr;
        pObject->GetServicingThread(&pThread);
        // Whichever of the two lets go last, here or there, ends the thread.
        n % 2 == 0 ? pObject->Release() : pObject->FinalizeAndReleaseA();
        ReleaseIf(pThread);
        ASSERT_TRUE(log.semDeleted.Wait(uPATIENCE_MS));
    }
    // The object is deleted before its thread is gone, so the counts may take a while to fall
    // back.
    const uint64_t uEndMs = CTimer::GetSystemUpTimeMs() + uPATIENCE_MS;
    while ((countEntries("/proc/self/fd") > nDescriptors || countEntries("/proc/self/task") > nThreads) &&
           CTimer::GetSystemUpTimeMs() < uEndMs)
    {
        CTimer::ms_semWait.Wait(1);
    }
    EXPECT_LE(countEntries("/proc/self/fd"), nDescriptors);
    EXPECT_LE(countEntries("/proc/self/task"), nThreads);
}

} // namespace JxTech
