#include "Csb/CVornSystemCall.h"

#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sys/wait.h>

namespace JxTech
{

namespace
{

class CVornSystemCallTest : public testing::Test
{
protected:
    ~CVornSystemCallTest() override
    {
        m_runner.Run([this] { m_call.Cancel(); });
        EXPECT_EQ(-1, waitpid(-1, nullptr, WNOHANG)) << "a child is left";
    }

    void Start(const CString& rstrCommand, uint32_t uTimeoutSec, const CString& rstrFolder = {},
               const CVector<CString>& rvecEnvironment = {})
    {
        m_runner.Run([&] {
            const auto done = [this](int nExitCode) {
                m_nExitCode = nExitCode;
                m_semDone.Signal();
            };
            m_call.Execute(*m_runner.GetThread(), rstrCommand, uTimeoutSec, done, rstrFolder, rvecEnvironment);
        });
    }
    int Run(const CString& rstrCommand, uint32_t uTimeoutSec, const CString& rstrFolder = {},
            const CVector<CString>& rvecEnvironment = {})
    {
        m_nExitCode = -2;
        Start(rstrCommand, uTimeoutSec, rstrFolder, rvecEnvironment);
        EXPECT_TRUE(m_semDone.Wait(uPATIENCE_MS));
        return m_nExitCode;
    }

    CBoardCopy m_board;
    CRunner m_runner;
    CVornSystemCall m_call;
    CBinarySemaphore m_semDone{0};
    int m_nExitCode = 0;
};

TEST_F(CVornSystemCallTest, TellsHowTheCommandEnded)
{
    struct SCase
    {
        const char* pszCommand;
        uint32_t uTimeoutSec;
        int nExitCode;
    };
    constexpr SCase astCASES[] = {
        {"true", 20, 0},
        {"exit 3", 20, 3},
        {"kill -9 $$", 20, -1},
        {"sleep 1000", 0, -1},
        {"exec no_such_program 2>&-", 20, 127},
        {"test \"$(tr '\\0' '\\n' < /proc/$$/environ)\" = \"PATH=$PATH\"", 20, 0},
    };
    for (const SCase& rstCase : astCASES)
    {
        EXPECT_EQ(rstCase.nExitCode, Run(rstCase.pszCommand, rstCase.uTimeoutSec)) << rstCase.pszCommand;
    }
}

TEST_F(CVornSystemCallTest, RunsWhereAndWithWhatItIsTold)
{
    EXPECT_EQ(0, Run("echo -n $COLOUR > here", 20, "/tmp", {"COLOUR=red"}));
    EXPECT_EQ("red", m_board.Read("/tmp/here"));
    EXPECT_EQ(-1, Run("true", 20, "/no/such/folder"));
}

TEST_F(CVornSystemCallTest, KillsWhatTheCommandHasStarted)
{
    EXPECT_EQ(-1, Run("sleep 1000 & echo $! > child; wait", 1, "/tmp"));
    const std::string strStat = "/proc/" + std::to_string(std::stoi(m_board.Read("/tmp/child"))) + "/stat";
    std::string strPid, strName, strState;
    do
    {
        strState = "gone";
        std::ifstream(strStat) >> strPid >> strName >> strState;
    }
    while (strState == "S" || strState == "R"); // It dies at its own pace.
    EXPECT_TRUE(strState == "gone" || strState == "Z" || strState == "X") << strState;
}

TEST_F(CVornSystemCallTest, SaysNothingOfACancelledCommand)
{
    Start("sleep 1000", 2000);
    m_runner.Run([this] { m_call.Cancel(); });
    m_runner.Run([this] {
        Start("exit 1", 20); // Cancelled by the next one, ended or not.
        Start("exit 2", 20);
    });
    EXPECT_TRUE(m_semDone.Wait(uPATIENCE_MS));
    EXPECT_EQ(2, m_nExitCode);
    EXPECT_FALSE(m_semDone.Wait(0));
}

} // namespace

} // namespace JxTech
