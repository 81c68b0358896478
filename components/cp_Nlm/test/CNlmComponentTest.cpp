#include "cp_Nlm/CNlmComponent.h"

#include "Config/IVornConfigCtrl.h"
#include "Events/IServiceEvents.h"
#include "Events/IUsersConfigEvents.h"
#include "GeneratedDefs/MixMib.h"
#include "Mix/CMixInitializer.h"
#include "Mix/CMixManager.h"
#include "Network/CUdpSocket.h"
#include "NlmCore/CNlmCoreSyslogLogger.h"
#include "PcmCore/CPcmCore.h"
#include "cp_Scm/CScmComponent.h"
#include "platform/testing/CBoardCopy.h"
#include "testing/CRunner.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <thread>

namespace JxTech
{

// A syslog server on the loopback, on a port of the kernel's choice.
class CServer
{
public:
    CServer()
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t uLength = sizeof address;
        const timeval patience{20, 0};
        EXPECT_EQ(bind(m_nSocket, reinterpret_cast<sockaddr*>(&address), uLength), 0);
        EXPECT_EQ(getsockname(m_nSocket, reinterpret_cast<sockaddr*>(&address), &uLength), 0);
        EXPECT_EQ(setsockopt(m_nSocket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience), 0);
        m_strName = "127.0.0.1:" + std::to_string(ntohs(address.sin_port));
    }
    ~CServer() { close(m_nSocket); }

    // The next line that holds the text.
    std::string WaitFor(std::string_view text) const
    {
        char acLine[2048];
        for (;;)
        {
            const ssize_t nLength = recv(m_nSocket, acLine, sizeof acLine, 0);
            if (nLength < 0)
            {
                return "nothing";
            }
            if (const std::string_view line(acLine, nLength); line.find(text) != line.npos)
            {
                return std::string(line);
            }
        }
    }

    const int m_nSocket = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    std::string m_strName;
};

class CNlmComponentTest : public testing::Test, private IServiceEvents
{
protected:
    void SetUp() override
    {
        ASSERT_EQ(CMixInitializer::Initialize(g_stMixMib), resS_OK);
        ASSERT_EQ(CMixManager::Instance()->Initialize(
                      CEComPtr<IEComUnknown>::Attach(m_model.GetThread()->GetIEComUnknown()).Get()),
                  resS_OK);
        ASSERT_EQ(CNlmCoreSyslogLogger::Instance()->Activate(CThread::eNORMAL), resS_OK);
        GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight("admin", false,
                                                                             IUsersConfigEvents::eRIGHTS_READ_WRITE);
        m_runner.Run(
            [&] { GetEventDispatcher<CServiceEventDispatcher>().RegisterListener(this, m_runner.GetThread()); });
        m_thread = std::thread([] {
            CPcmCore core;
            core.RegisterComponent(new CNlmComponent, true, 0);
            core.Start(new CScmComponent);
            core.Run();
        });
        ASSERT_TRUE(m_semStarted.Wait(uPATIENCE_MS));
    }
    void TearDown() override
    {
        QueryCtrl<IPcmCtrl>("Pcm")->ShutdownA();
        m_thread.join();
        m_runner.Run([&] { GetEventDispatcher<CServiceEventDispatcher>().UnregisterListener(this); });
        CNlmCoreSyslogLogger::Instance()->Terminate();
        CMixInitializer::Finalize();
    }
    void EvServicesInitialStartCompletedA() override { m_semStarted.Signal(); }

    static std::string Set(const char* pszObject, const std::string& rstrValue)
    {
        CMixValue value;
        value.SetText(rstrValue);
        CVornConfigRequestInfo reply;
        reply.m_strRequester = "admin";
        const auto spNlm = QueryCtrl<IVornConfigCtrl>("Nlm");
        if (spNlm == nullptr)
        {
            return "not running";
        }
        spNlm->SetValueS({"Nlm", pszObject, {}, {}}, value, reply);
        return reply.m_strKey.CStr();
    }

    CBoardCopy m_board;
    CRunner m_model{"Model"};
    CRunner m_runner;
    CBinarySemaphore m_semStarted{0};
    std::thread m_thread;
};

TEST_F(CNlmComponentTest, SendsSyslogLinesWhereTheOperatorWantsThem)
{
    EXPECT_EQ(Set("SyslogRemoteHost", "not a host"), "CsbErrSyntax");
    EXPECT_EQ(Set("SyslogRemoteHost", "127.0.0.1:5514/x"), "CsbErrSyntax");
    const CServer server;
    NlmCoreSendSyslog("Test", eTRACE_INFO, eLOG_NOTIFICATION, "early");
    EXPECT_EQ(Set("SyslogRemoteHost", server.m_strName), "CsbOkWritten");
    EXPECT_NE(server.WaitFor("early"), "nothing");

    VornDiagnosticTrace(ePACKAGE_CDR, eTRACE_INFO, "unwanted");
    EXPECT_EQ(Set("DiagnosticTracesEnable", "Enable"), "CsbOkWritten");
    VornDiagnosticTrace(ePACKAGE_CDR, eTRACE_INFO, "wanted %d", 1);
    EXPECT_EQ(server.WaitFor("wanted").find("unwanted"), std::string::npos);

    const CServer other;
    EXPECT_EQ(Set("SyslogRemoteHost", other.m_strName), "CsbOkWritten");
    NlmCoreSendSyslog("Test", eTRACE_INFO, eLOG_NOTIFICATION, "late");
    EXPECT_NE(other.WaitFor("late"), "nothing");
}

} // namespace JxTech
