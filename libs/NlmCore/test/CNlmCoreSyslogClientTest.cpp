/*
 * Tests the syslog client against a real UDP collector: the form of its lines, its queue, its
 * bandwidth limit and its behaviour when server or address change. Tests that start with Connect
 * have a client that sends at once, so they may Peek. The others fill the queue first and then set
 * the server, start the service and activate the thread, in varying order, and wait with Receive.
 */
#include "NlmCore/CNlmCoreSyslogClient.h"

#include "CCollector.h"
#include "platform/testing/COwnNetwork.h"

#include <optional>

namespace JxTech
{

namespace
{

const COwnNetwork ms_network; // Before any thread that looks up a server.

class CNlmCoreSyslogClientTest : public testing::Test
{
protected:
    // From here on a line has left when Log returns.
    void Connect(CCollector& rCollector)
    {
        m_client.SetServerFqdn(rCollector.GetServer());
        m_client.StartService();
        EXPECT_EQ(resS_OK, m_client.Activate(CThread::eNORMAL));
        Log("first");
        // Waiting for this line makes sure that the client has found its server before a test goes
        // on.
        EXPECT_EQ("<006>first", rCollector.Receive());
    }

    void Log(const std::string& strText)
    {
        // The null arguments make the text plain, so a percent sign in it stays as it is.
        m_client.SendMessage(nullptr, eTRACE_INFO, eLOG_CALLERS_FACILITY, 0, strText.c_str(), nullptr);
    }

    CNlmCoreSyslogClient m_client;
    CCollector m_collector;
};

TEST_F(CNlmCoreSyslogClientTest, WritesEachClassOfLineItsOwnWay)
{
    struct SCase
    {
        const char* pszTag;
        uint32_t uLevel;
        ELogClass eClass;
        uint8_t uFacility;
        const char* pszLine;
    };
    // The number in front is facility plus severity, in three digits: 8 + 4 = 012 for a
    // notification, 184 + 6 = 190 for a trace. The caller's 128 counts only in its own class, 128
    // + 6 = 134, and is ignored for the last line, 8 + 2 = 010. Of several level bits the most
    // severe decides, and only traces carry the running number.
    constexpr SCase astCASES[] = {
        {"Aaa", eTRACE_WARNING, eLOG_NOTIFICATION, 0, "<012>Aaa: 100%s"},
        {"Sip", eTRACE_INFO, eLOG_DIAGNOSTIC_TRACE, 0, "<190>syslog: Sip [0000] 100%s"},
        {"Sip", eTRACE_DEBUG | eTRACE_ERROR, eLOG_DIAGNOSTIC_TRACE, 0, "<187>syslog: Sip [0001] 100%s"},
        {nullptr, eTRACE_INFO, eLOG_CALLERS_FACILITY, 128, "<134>100%s"},
        {"Cdr", eTRACE_DEBUG, eLOG_CALLERS_FACILITY, 128, "<135>Cdr: 100%s"},
        {"Aaa", eTRACE_CRITICAL, eLOG_NOTIFICATION, 128, "<010>Aaa: 100%s"},
    };
    Connect(m_collector);
    for (const SCase& rstCase : astCASES)
    {
        m_client.SendMessage(rstCase.pszTag, static_cast<ESyslogTracesLevel>(rstCase.uLevel), rstCase.eClass,
                             rstCase.uFacility, "100%s", nullptr);
        EXPECT_EQ(rstCase.pszLine, m_collector.Peek());
    }
}

TEST_F(CNlmCoreSyslogClientTest, DropsALineOfMoreThan1024Characters)
{
    Connect(m_collector);
    // The "<006>" in front counts too: 1020 + 5 is one too many, 1019 + 5 = 1024 just fits.
    Log(std::string(1020, 'x'));
    Log(std::string(1019, 'x'));
    EXPECT_EQ("<006>" + std::string(1019, 'x'), m_collector.Peek());
    EXPECT_EQ("(nothing)", m_collector.Peek());
}

TEST_F(CNlmCoreSyslogClientTest, KeepsACallersNameFromBeginningAnotherLine)
{
    Connect(m_collector);
    // CR, LF, ESC and DEL each become one space, while the tab and the bytes of the UTF-8 letter
    // stay. The forged "<008>" thus remains in the middle of the line.
    Log("Call\tfrom \r\n<008>login: root\x1B[2J\x7F of Z\xC3\xBCrich");
    EXPECT_EQ("<006>Call\tfrom   <008>login: root [2J  of Z\xC3\xBCrich", m_collector.Peek());
}

TEST_F(CNlmCoreSyslogClientTest, KeepsLinesUntilThereIsAServer)
{
    constexpr int nLINES = 30;
    for (int n = 0; n < nLINES; ++n)
    {
        Log(std::to_string(n));
    }
    ASSERT_EQ(resS_OK, m_client.Activate(CThread::eNORMAL));
    EXPECT_EQ(resS_OK, m_client.StartService());
    // A second start fails while the service runs, and the lines below still arrive.
    EXPECT_EQ(resFE_FAIL, m_client.StartService());
    m_client.SetServerFqdn(m_collector.GetServer());
    for (int n = 0; n < nLINES; ++n)
    {
        EXPECT_EQ("<006>" + std::to_string(n), m_collector.Receive());
    }

    // Stopping keeps the queue open: the line waits and goes to the server that is set at the next
    // start.
    m_client.StopService();
    Log("stopped");
    EXPECT_EQ("(nothing)", m_collector.Peek());

    CCollector other;
    m_client.SetServerFqdn(other.GetServer());
    m_client.StartService();
    EXPECT_EQ("<006>stopped", other.Receive());
}

TEST_F(CNlmCoreSyslogClientTest, GoesOnWhenTheUnitGetsAnotherAddress)
{
    if (!ms_network.IsEntered())
    {
        GTEST_SKIP() << "This machine gives no network of one's own.";
    }
    ASSERT_TRUE(COwnNetwork::Run("ip link set lan1 up; ip addr add 192.168.0.10/24 dev lan1"));
    std::optional<CCollector> farCollector;
    // Made at the far end, so that its socket belongs to that network, though it is read from
    // here.
    ms_network.AtFarEnd([&] { farCollector.emplace("192.168.0.20"); });
    Connect(*farCollector);

    // Takes away the address from which the client has sent so far.
    ASSERT_TRUE(COwnNetwork::Run("ip addr del 192.168.0.10/24 dev lan1; ip addr add 192.168.0.11/24 dev lan1"));
    Log("second");
    m_client.SetServerFqdn(farCollector->GetServer()); // It would look again within 30 s.
    EXPECT_EQ("<006>second", farCollector->Receive());
}

TEST_F(CNlmCoreSyslogClientTest, ReplacesTheOldestLinesAndSaysSo)
{
    constexpr int nLINES = 100;
    const std::string strFilling(1000, 'x');
    for (int n = 0; n < nLINES; ++n)
    {
        Log(strFilling + std::to_string(n));
    }
    m_client.SetServerFqdn(m_collector.GetServer());
    m_client.StartService();
    ASSERT_EQ(resS_OK, m_client.Activate(CThread::eNORMAL));
    // The report of the loss comes before the lines that are left: 184 + 4, a warning.
    EXPECT_EQ("<188>syslog: syslog [0000] SYSLOG MESSAGES HAS BEEN LOST", m_collector.Receive());

    const std::string strOldest = m_collector.Receive();
    const int nOldest = std::stoi(strOldest.substr(strOldest.rfind('x') + 1));
    // An oldest line of 31 to 44 means that 56 to 69 lines of about 1007 bytes were kept. From
    // there on none may be missing.
    EXPECT_GT(nOldest, 30);
    EXPECT_LT(nOldest, 45);
    for (int n = nOldest + 1; n < nLINES; ++n)
    {
        ASSERT_EQ("<006>" + strFilling + std::to_string(n), m_collector.Receive());
    }
}

TEST_F(CNlmCoreSyslogClientTest, CountsLinesAsLostThatNoQueueCanHold)
{
    // A queue of this size has no room even for a line of four letters.
    ASSERT_EQ(resS_OK, m_client.SetQueueSize(100));
    Log("lost");
    ASSERT_EQ(resS_OK, m_client.SetQueueSize(4000));
    m_client.SetServerFqdn(m_collector.GetServer());
    m_client.StartService();
    ASSERT_EQ(resS_OK, m_client.Activate(CThread::eNORMAL));
    EXPECT_TRUE(m_collector.Receive().ends_with("LOST"));
    Log("kept");
    EXPECT_EQ("<006>kept", m_collector.Receive());
}

TEST_F(CNlmCoreSyslogClientTest, HoldsBackWhatIsOverItsLimit)
{
    Connect(m_collector);
    // Two lines may pass in each period; "first" went out before the limit was set and does not
    // count.
    m_client.SetBandwidthLimitation(2, UINT32_MAX); // Longer than the machine runs.
    m_client.SetBandwidthLimitationState(true);
    for (const char* psz : {"a", "b", "c"})
    {
        Log(psz);
    }
    EXPECT_EQ("<006>a", m_collector.Peek());
    EXPECT_EQ("<006>b", m_collector.Peek());
    EXPECT_EQ("(nothing)", m_collector.Peek());
    m_client.SetBandwidthLimitationState(false);
    // The line held back was kept, not dropped, and goes out ahead of the new one.
    Log("d");
    EXPECT_EQ("<006>c", m_collector.Peek());
    EXPECT_EQ("<006>d", m_collector.Peek());
}

// A trace from inside the client must neither wait for it nor go round for ever.
TEST_F(CNlmCoreSyslogClientTest, DropsLinesThatItCausesItself)
{
    m_client.RegisterSyslogHanlder(
        [](void* pClient, std::string_view line) {
            EXPECT_EQ("<006>once", line);
            // Runs inside the SendMessage that Log called, on the same thread, so it enters the
            // client a second time.
            static_cast<CNlmCoreSyslogClient*>(pClient)->SendMessage("again", eTRACE_INFO, eLOG_NOTIFICATION, 0, "",
                                                                     nullptr);
        },
        &m_client);
    Log("once");
    // Taken off before "end", which the handler would report as an unexpected line.
    m_client.RegisterSyslogHanlder(nullptr, nullptr);
    m_client.SetServerFqdn(m_collector.GetServer());
    m_client.StartService();
    ASSERT_EQ(resS_OK, m_client.Activate(CThread::eNORMAL));
    EXPECT_EQ("<006>once", m_collector.Receive());
    Log("end");
    // Had "again" been queued, it would have arrived here, ahead of "end".
    EXPECT_EQ("<006>end", m_collector.Receive());
}

} // namespace

} // namespace JxTech
