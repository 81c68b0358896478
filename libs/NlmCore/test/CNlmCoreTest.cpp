/*
 * Tests a started core from outside: the SNMP mailbox as its users reach it through QueryCtrl, and
 * the log socket on which other programs send their lines. The second test follows a line from
 * that socket through the process's logger to a UDP collector.
 */
#include "NlmCore/CNlmCore.h"

#include "CCollector.h"
#include "NlmCore/CNlmCoreSyslogLogger.h"
#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"

#include <filesystem>
#include <sys/un.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

class CNlmCoreTest : public testing::Test
{
protected:
    void SetUp() override { ASSERT_EQ(resS_OK, m_core.StartS()); }

    // Declared before m_core, so that it is there before the core is made and goes only after it.
    CBoardCopy m_board;
    CNlmCore m_core;
};

TEST_F(CNlmCoreTest, KeepsNotificationsInOrderForTheAgent)
{
    const auto spNlm = QueryCtrl<INlmCoreCtrl>("Nlm");
    ASSERT_NE(nullptr, spNlm);
    SNlmSnmpMsg stMessage;
    uint64_t uTimeMs = 0;
    EXPECT_FALSE(spNlm->IsPendingNotification());
    EXPECT_EQ(resFE_FAIL, spNlm->GetNotification(stMessage, uTimeMs));
    EXPECT_EQ(resFE_FAIL, spNlm->RemoveNotification());

    for (uint32_t u = 0; u < 75; ++u)
    {
        // The index in the first value shows later which message is the oldest.
        ASSERT_EQ(resS_OK, spNlm->SendNotification({SNlmSnmpMsg::eLINK_DOWN, "eth1", {u}}));
    }
    EXPECT_EQ(resFE_OUT_OF_MEMORY, spNlm->SendNotification({SNlmSnmpMsg::eLINK_UP, "eth1"}));

    // Reading twice gives message 0 both times, since only RemoveNotification takes it out.
    for (int n = 0; n < 2; ++n)
    {
        ASSERT_EQ(resS_OK, spNlm->GetNotification(stMessage, uTimeMs));
        EXPECT_EQ(0u, stMessage.m_auValues[0]);
        EXPECT_EQ("eth1", stMessage.m_strText);
        EXPECT_NE(0u, uTimeMs);
    }
    EXPECT_EQ(resS_OK, spNlm->RemoveNotification());
    // One removal makes room for exactly this one; message 1 is now the oldest.
    EXPECT_EQ(resS_OK, spNlm->SendNotification({SNlmSnmpMsg::eLINK_UP, "eth1"}));
    ASSERT_EQ(resS_OK, spNlm->GetNotification(stMessage, uTimeMs));
    EXPECT_EQ(1u, stMessage.m_auValues[0]);

    EXPECT_EQ(resS_OK, m_core.StopS());
    EXPECT_EQ(nullptr, QueryCtrl<INlmCoreCtrl>("Nlm"));
    // A pointer obtained before the stop may still be used and finds nothing waiting.
    EXPECT_FALSE(spNlm->IsPendingNotification());
}

TEST_F(CNlmCoreTest, ForwardsTheLocal7LinesOfOtherPrograms)
{
    CCollector collector;
    CNlmCoreSyslogLogger& rLogger = *CNlmCoreSyslogLogger::Instance();
    rLogger.SetServerFqdn(collector.GetServer());
    rLogger.StartService();

    const std::string strPath = RootedPath("/dev/log");
    // Programs of any user must be able to write to the socket.
    EXPECT_EQ(std::filesystem::perms(0666), std::filesystem::status(strPath).permissions());

    // Whatever else arrives goes unheard, and does no harm.
    const int nSocket = socket(AF_UNIX, SOCK_DGRAM, 0);
    sockaddr_un address{AF_UNIX, {}};
    // One byte less than the field, so that the zero at the end remains.
    strPath.copy(address.sun_path, sizeof address.sun_path - 1);
    ASSERT_EQ(0, connect(nSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address));
    const std::string strHeader = "<190>Dec 26 08:00:00 ";
    // Only local7, 184 to 191, is forwarded: 13, 183 and 192 lie outside. The others lack a date
    // or a text or are too long; the header has 21 bytes, so 1003 more make 1024.
    const std::string astrLINES[] = {"",
                                     std::string("\0\n", 2),
                                     "<190>",
                                     strHeader + "\r\n",
                                     "<13>" + strHeader,
                                     "<183>Dec 26 08:00:00 x",
                                     "<192>Dec 26 08:00:00 x",
                                     strHeader + std::string(1003, 'x'),
                                     strHeader + std::string(100'000, 'x')};
    for (const std::string& strLine : astrLINES)
    {
        EXPECT_EQ(static_cast<ssize_t>(strLine.size()), send(nSocket, strLine.data(), strLine.size(), 0));
    }
    close(nSocket);

    const std::string strLogger = "logger -u " + strPath + " -t prog ";
    EXPECT_EQ(0, system((strLogger + "-p user.info unheard").c_str()));
    EXPECT_EQ(0, system((strLogger + "-p local7.info hello").c_str()));
    std::string strLine;
    // Datagrams keep their order, so if one of the lines above had been forwarded, it would end
    // this loop and fail the comparison.
    do
    {
        strLine = collector.Receive();
    }
    while (strLine.find("syslog: ") != std::string::npos); // The process's own lines of before.
    // The date that logger writes is gone, while priority and tag remain.
    EXPECT_EQ("<190>prog: hello", strLine);
    // The logger belongs to the whole process and would otherwise go on sending after the
    // collector is gone.
    rLogger.StopService();
}

} // namespace

} // namespace JxTech
