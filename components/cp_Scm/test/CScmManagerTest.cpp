#include "Config/IVornConfigCtrl.h"
#include "Events/IServiceEvents.h"
#include "Events/IUsersConfigEvents.h"
#include "GeneratedDefs/MixMib.h"
#include "Mix/CMixInitializer.h"
#include "Mix/CMixManager.h"
#include "PcmCore/CPcmCore.h"
#include "PcmCore/test/CLog.h"
#include "Services/CVornService.h"
#include "cp_Scm/CScmComponent.h"
#include "platform/testing/CBoardCopy.h"

#include <thread>

namespace JxTech
{

namespace
{

// The same names and numbers in all tests: the registry keeps them as long as the process runs.
struct SService
{
    const char* m_pszName;
    uint16_t m_uNumKey;
    CVector<uint16_t> m_vecDependencies = {};
    CVector<uint16_t> m_vecRelatedServices = {};
    uint16_t m_uStartOrder = 600;
    bool m_bFails = false;
    bool m_bNeedsRestart = false;
    IScmCtrl::EClass m_eClass = IScmCtrl::eCLASS_USER;
    bool m_bSlow = false; // It starts, and lets go of others, when the test says so.
};

// Writes down what it is told: "+A" starts, "-A" stops, "A^5" and "A_5" hears that service 5 has started, is to stop.
class CTestService final : public CVornService
{
public:
    CTestService(const SService& rst, CLog& rLog) : m_st(rst), m_rLog(rLog) {}

    std::atomic<bool> m_bNextStopHangs = false;
    std::atomic<unsigned> m_uEndedRuns = 0;

    void CompleteStart()
    {
        PostToThread([this] { NotifyStartCompleted(true); });
    }
    void NeedRestart()
    {
        PostToThread([this] { SetNeedRestart(true); });
    }
    void LetGoOf(uint16_t uService)
    {
        PostToThread([this, uService] { AckServiceStopping(uService); });
    }

private:
    void StartServiceA() override { StartServiceS(); }
    void StopServiceA() override
    {
        StopServiceS();
        if (!m_bNextStopHangs.exchange(false))
        {
            NotifyStopCompleted(true);
        }
    }
    void OnServiceStopped() override { ++m_uEndedRuns; }
    bool StartServiceS() override
    {
        m_rLog.Add(std::string("+") + m_st.m_pszName);
        SetNeedRestart(m_st.m_bNeedsRestart);
        return !m_st.m_bFails;
    }
    bool StopServiceS() override
    {
        m_rLog.Add(std::string("-") + m_st.m_pszName);
        return true;
    }
    void OnRelatedServiceStart(uint16_t uService) override
    {
        if (uService < 100) // Not the unit's own.
        {
            m_rLog.Add(std::string(m_st.m_pszName) + '^' + std::to_string(uService));
        }
    }
    bool OnRelatedServiceStop(uint16_t uService) override
    {
        m_rLog.Add(std::string(m_st.m_pszName) + '_' + std::to_string(uService));
        return !m_st.m_bSlow;
    }

    const SService m_st;
    CLog& m_rLog;
};

class CTestComponent final : public CVornComponent
{
public:
    // The slow service, if there is one, is told to rpSlow.
    CTestComponent(const CVector<SService>& rvecServices, CLog& rLog, CTestService*& rpSlow)
        : m_vecServices(rvecServices), m_rLog(rLog), m_rpSlow(rpSlow)
    {
        Initialize("CP_Test", 9, 1);
    }

private:
    void CreateServices() override
    {
        for (const SService& rst : m_vecServices)
        {
            auto* pService = new CTestService(rst, m_rLog);
            CVornService::CInitializeParam param{
                rst.m_pszName,     rst.m_uNumKey, this, rst.m_vecDependencies, rst.m_vecRelatedServices,
                rst.m_uStartOrder, rst.m_eClass};
            if (rst.m_bSlow)
            {
                param.m_uFlags |= CVornService::eFLAG_ASYNC;
                param.m_uStartTimeoutMs = 20;
                m_rpSlow = pService;
            }
            pService->Initialize(param);
        }
    }

    const CVector<SService> m_vecServices;
    CLog& m_rLog;
    CTestService*& m_rpSlow;
};

class CScmManagerTest : public testing::Test, private IServiceEvents, private IScmCallbackCtrl
{
protected:
    CScmManagerTest()
    {
        EXPECT_EQ(resS_OK, CMixInitializer::Initialize(g_stMixMib));
        CMixManager::Instance()->Initialize(
            CEComPtr<IEComUnknown>::Attach(m_model.GetThread()->GetIEComUnknown()).Get());
        GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight("admin", false,
                                                                             IUsersConfigEvents::eRIGHTS_READ_WRITE);
        m_runner.Run([this] {
            GetEventDispatcher<CServiceEventDispatcher>().RegisterListener(this, m_runner.GetThread());
            m_callback.Publish("Tester", this, m_runner.GetThread());
        });
    }
    void TearDown() override
    {
        if (m_thread.joinable())
        {
            Stop();
        }
        m_runner.Run([this] {
            m_callback.Withdraw();
            GetEventDispatcher<CServiceEventDispatcher>().UnregisterListener(this);
        });
        CMixInitializer::Finalize();
    }

    // Returns when the last service has had its turn.
    void Start(const CVector<SService>& rvecServices, const char* pszLast)
    {
        m_thread = std::thread([this, vecServices = rvecServices] {
            CPcmCore core;
            core.RegisterComponent(new CTestComponent(vecServices, m_log, m_pSlow), true, 0);
            core.Start(new CScmComponent);
            core.Run();
        });
        m_log.WaitFor(pszLast);
    }
    void Stop()
    {
        QueryCtrl<IPcmCtrl>("Pcm")->ShutdownA();
        m_thread.join();
    }

    static std::shared_ptr<IScmCtrl> GetScm() { return QueryCtrl<IScmCtrl>("Scm"); }

    // What the manager has sent up to now has arrived.
    void Settle()
    {
        CVector<uint16_t> vecKeys;
        CVector<CString> vecTextKeys;
        GetScm()->GetRegisteredServices(vecKeys, vecTextKeys);
        uint32_t uVersion = 0;
        QueryCtrl<IVornServiceCtrl>("A")->GetComponentVersionS(uVersion);
        EXPECT_EQ(1u, uVersion);
        m_runner.Run([] {});
    }
    // The manager refuses the lock as long as services start.
    void Lock()
    {
        do
        {
            m_log.Take();
            GetScm()->LockServices("Tester");
            m_log.WaitForAny();
        }
        while (m_log.Get() == "lock0no ");
    }

    // As an operator does; answers the reply.
    static std::string Set(const CVornConfigObjectId& rObject, const char* pszValue)
    {
        CMixValue value;
        value.SetText(pszValue);
        CVornConfigRequestInfo reply;
        reply.m_strRequester = "admin";
        QueryCtrl<IVornConfigCtrl>("Scm")->SetValueS(rObject, value, reply);
        return reply.m_strKey.CStr();
    }
    static std::string Request(const CVornConfigObjectId& rObject, const char* pszArguments = "")
    {
        CMixValue result;
        CVornConfigRequestInfo reply;
        reply.m_strRequester = "admin";
        const JxResult res = QueryCtrl<IVornConfigCtrl>("Scm")->RequestS(rObject, pszArguments, reply, result);
        return JxFailed(res)                                  ? reply.m_strKey.CStr()
               : reply.m_bRestartServices                     ? "restarts"
               : result.GetValueType() == eMIX_VT_OCTETSTRING ? std::string(result.GetText())
                                                              : "done";
    }

    void EvDrainingRequestedA(uint32_t uService) override { m_log.Add("drain" + std::to_string(uService)); }
    void EvDrainingCancelledA(uint32_t uService) override { m_log.Add("drained" + std::to_string(uService)); }

    void EvRestartResult(uint16_t uService, bool bSuccess) override { Report("restart", uService, bSuccess); }
    void EvStartResult(uint16_t uService, bool bSuccess) override { Report("start", uService, bSuccess); }
    void EvLockResult(bool bSuccess) override { Report("lock", 0, bSuccess); }
    void EvUnlockResult(bool bSuccess) override { Report("unlock", 0, bSuccess); }
    void Report(const char* pszWhat, uint16_t uService, bool bSuccess)
    {
        m_log.Add(pszWhat + std::to_string(uService) + (bSuccess ? "ok" : "no"));
    }

    CBoardCopy m_board;
    CRunner m_model{"Model"};
    CLog m_log;
    CRunner m_runner;
    CVornPublishedCtrl<CScmCallbackCtrlSerializer> m_callback;
    std::thread m_thread;
    CTestService* m_pSlow = nullptr;
};

} // namespace

TEST_F(CScmManagerTest, RunsAServiceWhileThoseItDependsOnRun)
{
    Start({{"D", 4, {2}}, {"C", 3, {1}}, {"B", 2, {1}, {1}, 200}, {"A", 1}}, "+D");
    EXPECT_EQ("+A +B +C B^1 +D ", m_log.Take());
    Stop();
    const std::string strStop = m_log.Get();
    EXPECT_EQ(0u, strStop.find("B_1 ")) << strStop;
    EXPECT_LT(strStop.find("-D"), strStop.find("-B")) << strStop;
    EXPECT_LT(strStop.find("-B"), strStop.find("-A")) << strStop;
    EXPECT_LT(strStop.find("-C"), strStop.find("-A")) << strStop;
}

TEST_F(CScmManagerTest, AFailedServiceHoldsUpOnlyThoseThatNeedIt)
{
    Start({{"B", 2, {1}}, {"A", 1, {}, {}, 600, true}, {"C", 3}}, "+C");
    while (!GetEventDispatcher<CServiceEventDispatcher>().IsServicesInitialStartCompleted())
    {
        std::this_thread::yield();
    }
    EXPECT_EQ(std::string::npos, m_log.Take().find("+B"));
    EXPECT_EQ("Waits for A", Request({"Scm", "ServicesInfo", "Comment", "Name=B"}));

    GetScm()->StartServices("Tester", 3);
    m_log.WaitFor("start3ok");
    GetScm()->StartServices("Tester", 1);
    m_log.WaitFor("start1no");
    EXPECT_EQ("start3ok +A start1no ", m_log.Get());
}

TEST_F(CScmManagerTest, WaitsForAServiceThatTakesItsTime)
{
    SService stSlow{"B", 2, {}, {1}};
    stSlow.m_bSlow = true;
    Start({{"A", 1}, stSlow, {"C", 3, {2}}}, "+B");
    while (Request({"Scm", "ServicesInfo", "ExecState", "Name=B"}) != "NotResponding")
    {
        std::this_thread::yield();
    }
    EXPECT_EQ("+A +B ", m_log.Take());
    m_pSlow->CompleteStart(); // Better late than never.
    m_log.WaitFor("+C");

    Set({"Scm", "ServiceCommands", "Stop", "Name=A"}, "Stop");
    Settle();
    EXPECT_TRUE(m_log.Take().ends_with(" B_1 "));
    EXPECT_EQ("Stopping", Request({"Scm", "ServicesInfo", "ExecState", "Name=A"}));
    m_pSlow->LetGoOf(1);
    m_log.WaitFor("-A");
}

TEST_F(CScmManagerTest, EndsTheRunOfAServiceThatDoesNotRespondBeforeItStartsAgain)
{
    SService stSlow{"B", 2};
    stSlow.m_bSlow = true;
    Start({{"A", 1}, stSlow}, "+B");
    unsigned uRuns = 0;
    for (const bool bStopHangs : {false, true})
    {
        while (Request({"Scm", "ServicesInfo", "ExecState", "Name=B"}) != "NotResponding")
        {
            std::this_thread::yield();
        }
        m_log.Take();
        m_pSlow->m_bNextStopHangs = bStopHangs;
        Set({"Scm", "ServiceCommands", "Restart", "Name=B"}, "Restart");
        m_log.WaitFor("+B");
        EXPECT_EQ("-B +B ", m_log.Get());
        EXPECT_EQ(++uRuns, m_pSlow->m_uEndedRuns);
    }
}

TEST_F(CScmManagerTest, EndsALateStartThatNobodyWantsAnyMore)
{
    SService stSlow{"B", 2};
    stSlow.m_bSlow = true;
    Start({{"A", 1}, stSlow}, "+B");
    while (Request({"Scm", "ServicesInfo", "ExecState", "Name=B"}) != "NotResponding")
    {
        std::this_thread::yield();
    }
    Set({"Scm", "ServiceCommands", "Stop", "Name=B"}, "Stop");
    EXPECT_EQ("Stopped", Request({"Scm", "ServicesInfo", "ExecState", "Name=B"}));
    m_log.Take();
    m_pSlow->CompleteStart();
    m_log.WaitFor("-B");
    Set({"Scm", "ServiceCommands", "Start", "Name=B"}, "Start");
    m_log.WaitFor("+B");
    EXPECT_EQ("-B +B ", m_log.Get());
}

TEST_F(CScmManagerTest, RestartsAllThatNeedItAtOnce)
{
    Start({{"A", 1, {}, {}, 600, false, true},
           {"B", 2, {1}},
           {"C", 3, {}, {}, 600, false, true},
           {"D", 4, {1, 2, 3}, {}, 600, false, true, IScmCtrl::eCLASS_SYSTEM}},
          "+D");
    Lock();
    GetScm()->RestartRequiredServices("Tester");
    Settle();
    EXPECT_EQ("lock0ok ", m_log.Take());
    GetScm()->UnlockServices("Tester");
    for (const char* pszLast : {"+D", "restart1ok", "restart3ok"})
    {
        m_log.WaitFor(pszLast);
    }
    const std::string strLog = m_log.Get();
    EXPECT_LT(strLog.rfind('-'), strLog.find('+')) << strLog;
    EXPECT_LT(strLog.find("-B"), strLog.find("-A")) << strLog;
    EXPECT_EQ(std::string::npos, strLog.find("restart4")) << strLog;
}

TEST_F(CScmManagerTest, AnOrderToRestartThatFindsNothingDoesNotMeetLaterChanges)
{
    SService stSlow{"A", 1};
    stSlow.m_bSlow = true;
    Start({stSlow}, "+A");
    m_pSlow->CompleteStart();
    while (Request({"Scm", "ServicesInfo", "ExecState", "Name=A"}) != "Started")
    {
        std::this_thread::yield();
    }
    Lock();
    EXPECT_EQ("done", Request({"Scm", "RestartRequiredServices", {}, {}}, "GraceDelay=0"));
    m_pSlow->NeedRestart();
    GetScm()->UnlockServices("Tester");
    Settle();
    EXPECT_EQ("lock0ok unlock0ok ", m_log.Take());
    EXPECT_EQ("restarts", Request({"Scm", "RestartRequiredServices", {}, {}}, "GraceDelay=0"));
    m_log.WaitFor("-A");
}

TEST_F(CScmManagerTest, AnswersEveryLockAndUnlock)
{
    Start({{"A", 1}}, "+A");
    Lock();
    GetScm()->LockServices("Tester");
    GetScm()->UnlockServices("Somebody");
    EXPECT_EQ("CsbOkWritten", Set({"Scm", "ServiceCommands", "Stop", "Name=A"}, "Stop"));
    Settle();
    EXPECT_EQ("lock0ok lock0ok ", m_log.Take());
    GetScm()->UnlockServices("Tester");
    GetScm()->UnlockServices("Tester");
    m_log.WaitFor("unlock0ok");
    m_log.WaitFor("unlock0no");
    m_log.WaitFor("-A");
}

TEST_F(CScmManagerTest, LetsCallsEndBeforeARestart)
{
    Start({{"A", 1}, {"EpAdm", 1500, {1}, {}, 600, false, true}}, "+EpAdm");
    Lock();
    GetScm()->UnlockServices("Tester");
    m_log.WaitFor("unlock0ok");
    m_log.Take();

    EXPECT_EQ("restarts", Request({"Scm", "RestartRequiredServices", {}, {}}, "GraceDelay=60"));
    m_log.WaitFor("drain1500");
    Request({"Scm", "CancelRestartRequiredServices", {}, {}});
    m_log.WaitFor("drained1500");
    GetEventDispatcher<CServiceEventDispatcher>().EvDrainingCompletedA(1500); // Too late.
    Settle();
    EXPECT_EQ("drain1500 drained1500 ", m_log.Take());

    // The calls have ended just as a script begins, which calls the restart off.
    Request({"Scm", "RestartRequiredServices", {}, {}}, "GraceDelay=60");
    m_log.WaitFor("drain1500");
    Lock();
    GetEventDispatcher<CServiceEventDispatcher>().EvDrainingCompletedA(1500);
    m_log.WaitFor("drained1500");
    Request({"Scm", "CancelRestartRequiredServices", {}, {}});
    GetScm()->UnlockServices("Tester");
    m_log.WaitFor("unlock0ok");
    Settle();
    EXPECT_EQ(std::string::npos, m_log.Take().find("-EpAdm"));

    Request({"Scm", "RestartRequiredServices", {}, {}}, "GraceDelay=60");
    m_log.WaitFor("drain1500");
    GetEventDispatcher<CServiceEventDispatcher>().EvDrainingCompletedA(1500);
    m_log.WaitFor("+EpAdm");
    EXPECT_NE(std::string::npos, m_log.Get().find("-EpAdm"));
}

TEST_F(CScmManagerTest, OperatorsDecideWhatStartsButNotAboutTheUnitsOwn)
{
    Start({{"A", 1}, {"B", 2}}, "+B");
    EXPECT_EQ("NoCommandOnSystemService", Set({"Scm", "ServiceCommands", "Stop", "Name=Pcm"}, "Stop"));
    EXPECT_EQ("CsbOkWritten", Set({"Scm", "ServicesConfig", "StartupType", "Name=A"}, "Manual"));
    Stop();
    EXPECT_EQ("+A +B -B -A ", m_log.Take());

    Start({{"A", 1}, {"B", 2}}, "+B");
    Settle();
    EXPECT_EQ("+B ", m_log.Take());
    EXPECT_EQ("Stopped", Request({"Scm", "ServicesInfo", "ExecState", "Name=A"}));
    EXPECT_EQ("CsbOkWritten", Set({"Scm", "ServiceCommands", "Start", "Name=A"}, "Start"));
    m_log.WaitFor("+A");
}

} // namespace JxTech
