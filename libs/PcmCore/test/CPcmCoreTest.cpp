#include "PcmCore/CPcmCore.h"
#include "Events/IComponentEvents.h"
#include "PcmCore/test/CLog.h"

#include <gtest/gtest.h>

#include <thread>

namespace JxTech
{

namespace
{

class CTestComponent : public CVornComponent
{
public:
    CTestComponent(const char* pszName, uint16_t uNumKey, CLog& rLog) : m_rLog(rLog)
    {
        Initialize(pszName, uNumKey, 100000000);
    }

protected:
    ~CTestComponent() override { m_rLog.Add('~' + std::string(GetName().View())); }

    void OnComponentStarting() override { m_rLog.Add('+' + std::string(GetName().View())); }
    void OnComponentStopped() override { m_rLog.Add('-' + std::string(GetName().View())); }

    CLog& m_rLog;
};

// Starts when it may.
class CSlowComponent final : public CTestComponent
{
public:
    CSlowComponent(CLog& rLog, CBinarySemaphore& rsemGo) : CTestComponent("Slow", 7, rLog), m_rsemGo(rsemGo) {}

private:
    void OnComponentStarting() override
    {
        CTestComponent::OnComponentStarting();
        EXPECT_TRUE(m_rsemGo.Wait(uPATIENCE_MS));
    }

    CBinarySemaphore& m_rsemGo;
};

// Never tells that it has stopped.
class CStuckComponent final : public CTestComponent
{
public:
    explicit CStuckComponent(CLog& rLog) : CTestComponent("Stuck", 8, rLog) {}

private:
    void ComponentStopA() override { m_rLog.Add("?Stuck"); }
};

// Runs a core on a thread of its own, with "Scm" and the given components.
class CCoreRun : private IComponentEvents
{
public:
    CCoreRun(CLog& rLog, std::initializer_list<CVornComponent*> components, uint32_t uPatienceMs = 300000)
        : m_rLog(rLog)
    {
        m_runner.Run(
            [&] { GetEventDispatcher<CComponentEventDispatcher>().RegisterListener(this, m_runner.GetThread()); });
        m_thread = std::thread([=, this, vecComponents = CVector<CVornComponent*>(components)] {
            CPcmCore core(uPatienceMs);
            for (CVornComponent* pComponent : vecComponents)
            {
                EXPECT_TRUE(core.RegisterComponent(pComponent, true, 0));
            }
            core.Start(new CTestComponent("Scm", 401, m_rLog));
            core.Run();
        });
    }
    ~CCoreRun()
    {
        Join();
        m_runner.Run([&] { GetEventDispatcher<CComponentEventDispatcher>().UnregisterListener(this); });
    }

    void Join()
    {
        if (m_thread.joinable())
        {
            m_thread.join();
        }
    }
    static std::shared_ptr<IPcmCtrl> GetPcm() { return QueryCtrl<IPcmCtrl>("Pcm"); }

private:
    void EvComponentsRestartCompleted() override { m_rLog.Add("complete"); }
    void EvComponentStarted(const CString& rstrComponent) override
    {
        m_rLog.Add(std::string(rstrComponent.View()) + ":started");
    }
    void EvComponentStopped(const CString& rstrComponent) override
    {
        m_rLog.Add(std::string(rstrComponent.View()) + ":stopped");
    }

    CLog& m_rLog;
    CRunner m_runner;
    std::thread m_thread;
};

} // namespace

TEST(CPcmCore, StartsTheServiceControlFirstAndStopsItLast)
{
    CLog log;
    CCoreRun run(log, {new CTestComponent("A", 1, log)});
    log.WaitFor("complete");
    EXPECT_EQ("+Scm +A complete ", log.Get());

    CCoreRun::GetPcm()->StopComponentA("a"); // Nobody has that name.
    CCoreRun::GetPcm()->StopComponentA("A");
    log.WaitFor("A:stopped");
    CCoreRun::GetPcm()->StartComponentA("A");
    log.WaitFor("A:started");
    EXPECT_EQ("+Scm +A complete -A A:stopped +A A:started ", log.Get());

    if (const auto spPcm = CCoreRun::GetPcm()) // After the first one it may be gone.
    {
        spPcm->ShutdownA();
        spPcm->ShutdownA();
    }
    run.Join();
    EXPECT_TRUE(log.Get().ends_with("A:started -A -Scm ~A ~Scm ")) << log.Get();
    EXPECT_EQ(nullptr, CCoreRun::GetPcm());
}

TEST(CPcmCore, WaitsAtTheEndForWhatIsStillStarting)
{
    CLog log;
    CBinarySemaphore semGo{0};
    CCoreRun run(log, {new CSlowComponent(log, semGo)});
    log.WaitFor("+Slow");
    CCoreRun::GetPcm()->ShutdownA();
    semGo.Signal();
    run.Join();
    EXPECT_EQ("+Scm +Slow -Slow -Scm ~Slow ~Scm ", log.Get());
}

TEST(CPcmCore, GivesUpWhoDoesNotStop)
{
    CLog log;
    CCoreRun run(log, {new CStuckComponent(log)}, 20);
    log.WaitFor("complete");
    CCoreRun::GetPcm()->ShutdownA();
    run.Join();
    EXPECT_EQ("+Scm +Stuck complete ?Stuck -Scm ~Stuck ~Scm ", log.Get());
}

TEST(CPcmCore, TakesAKeyOnce)
{
    CLog log;
    {
        CPcmCore core;
        EXPECT_TRUE(core.RegisterComponent(new CTestComponent("A", 1, log), true, 0));
        auto* pSecond = new CTestComponent("B", 1, log);
        EXPECT_FALSE(core.RegisterComponent(pSecond, true, 0));
        pSecond->FinalizeAndReleaseA();
    }
    EXPECT_EQ("~B ~A ", log.Get());
}

} // namespace JxTech
