/*
 * Plays a SIP peer against a running gateway and checks both the answers that the peer gets and
 * the events that the gateway reports. A test fills the provision, calls Start and waits with
 * Hears for the state that its next step depends on. Settings that the running gateway may read
 * are changed on the core thread. Some tests occupy the port themselves to force the error path.
 */
#include "SipGateway/CSipGateway.h"

#include "Resolver/test/CNameServer.h"
#include "SipCore/CSipContext.h"
#include "SipGateway/testing/CPlayedPeer.h"

namespace JxTech
{

namespace
{

constexpr char szNOT_ALLOWED[] = "405 Method Not Allowed";

struct CSipGatewayTest : testing::Test, CGatewayBed
{
    // Ten times the patience of the tests: unless a test lowers it, the retry timer stays out of
    // play, and an "open" after an error comes from UpdateConfig. Set anew for each test, as the
    // value is static.
    CSipGatewayTest() { CSipListeningSocket::ms_uRetryMs = 10 * uPATIENCE_MS; }

    void MoveTo(const CSocketAddr& rAddress)
    {
        OnCoreThread([&] { m_provision.m_localAddress = rAddress; });
        m_gateway->UpdateConfig();
    }

    CPlayedPeer m_peer;
};

} // namespace

TEST_F(CSipGatewayTest, AnswersWhatBelongsToNoDialog)
{
    m_provision.m_uChannels = 0; // Nor is there room for a new one.
    Start();
    ASSERT_TRUE(Hears("open"));
    // The two INVITE cases differ by the To tag: with one, the request claims a dialog that is not
    // there and gets 481; without, it asks for a new call and finds no channel.
    const struct
    {
        const char* m_pszMethod;
        const char* m_pszStatus;
        const char* m_pszToTag = "";
    } astCASES[] = {
        {"OPTIONS", szNOT_ALLOWED},
        {"REGISTER", szNOT_ALLOWED},
        {"BYE", "481 Call Leg/Transaction Does Not Exist", ";tag=gone"},
        {"INVITE", "481 Call Leg/Transaction Does Not Exist", ";tag=gone"},
        {"INVITE", "500 Server out of contexts"},
        {"NOTIFY", "481 Subscription does not exist"},
        {"REFER", "405 Out of dialog REFER not supported"},
        {"PUBLISH", "501 Not Implemented"},
        {"FROBNICATE", "501 Not Implemented"},
    };
    for (const auto& rst : astCASES)
    {
        EXPECT_EQ(rst.m_pszStatus, m_peer.AskStatus(rst.m_pszMethod, "", rst.m_pszToTag)) << rst.m_pszMethod;
    }
}

TEST_F(CSipGatewayTest, OptionsFollowTheSettingsOfTheMoment)
{
    Start();
    ASSERT_TRUE(Hears("open"));
    SSipSettings& rstSettings = m_provision.m_stSettings;

    OnCoreThread([&] { rstSettings.m_bAlwaysAnswer200OkOnOptions = true; });
    EXPECT_EQ("200 OK", m_peer.AskStatus("OPTIONS", "Require: magic\r\n"));

    OnCoreThread([&] { rstSettings.m_bRequiredHeaderIgnored = false; });
    const std::string refusal = m_peer.Ask(m_peer.MakeRequest("OPTIONS", "Require: Magic\r\n"));
    EXPECT_TRUE(refusal.starts_with("SIP/2.0 420 ")) << refusal;
    EXPECT_NE(refusal.npos, refusal.find("Unsupported: magic\r")) << refusal;

    OnCoreThread([&] { rstSettings.m_bIgnoreOptions = true; });
    // The PUBLISH proves the silence: if its 501 is the first thing to arrive, the OPTIONS sent
    // before it got no answer, and nobody had to wait for a timeout.
    m_peer.Send(m_peer.MakeRequest("OPTIONS"));
    m_peer.Send(m_peer.MakeRequest("PUBLISH"));
    EXPECT_TRUE(m_peer.Receive().starts_with("SIP/2.0 501 "));
}

TEST_F(CSipGatewayTest, WaitsForItsAddressAndAsksForARestartWhenItChanges)
{
    m_provision.m_localAddress = {};
    Start();
    ASSERT_TRUE(Hears("no address"));
    MoveTo(GetAddress());
    ASSERT_TRUE(Hears("open"));
    EXPECT_EQ(szNOT_ALLOWED, m_peer.AskStatus("OPTIONS"));

    // An open gateway only reports the new port; its successor, started below, listens on it.
    MoveTo(GetAddress(5070));
    ASSERT_TRUE(Hears("restart required"));
    StopGateway();
    Start();
    ASSERT_TRUE(Hears("open"));
    EXPECT_EQ(szNOT_ALLOWED, m_peer.AskStatus("OPTIONS", "", "", 5070));
}

TEST_F(CSipGatewayTest, TakesItsPortOnceItIsFreeThoughTheAddressWasGoneMeanwhile)
{
    CSipListeningSocket::ms_uRetryMs = 20;
    m_provision.m_stConfig.m_uTransports = eUDP | eTCP;
    std::optional<CPlayedPeer> squatter(5060);
    Start();
    ASSERT_TRUE(Hears("socket error"));
    MoveTo({});
    ASSERT_TRUE(Hears("no address"));
    ASSERT_TRUE(Hears("no address")); // By the timer.
    MoveTo(GetAddress());
    ASSERT_TRUE(Hears("socket error"));
    // Nobody calls UpdateConfig after this, so only the timer can lead to "open".
    squatter.reset();
    ASSERT_TRUE(Hears("open"));
    EXPECT_EQ(szNOT_ALLOWED, m_peer.AskStatus("OPTIONS"));
}

TEST_F(CSipGatewayTest, GivesUpItsUdpSocketWhileItsTcpPortIsTaken)
{
    m_provision.m_stConfig.m_uTransports = eUDP | eTCP;
    std::optional<CPeerSocket> squatter(std::in_place, SOCK_STREAM, 5060);
    Start();
    ASSERT_TRUE(Hears("socket error"));
    squatter.reset();
    // Tries again at once. It can open only if the UDP socket that was opened before the TCP
    // failure has been closed.
    m_gateway->UpdateConfig();
    EXPECT_TRUE(Hears("open"));
}

TEST_F(CSipGatewayTest, ItsSuccessorFindsThePortFree)
{
    m_provision.m_stConfig.m_uTransports = eUDP | eTCP;
    // Every round but the first needs the port that the round before has just left; a socket still
    // open would give an error instead of "open".
    for (unsigned uRound = 0; uRound < 200; ++uRound)
    {
        Start();
        ASSERT_TRUE(Hears("open")) << uRound;
        StopGateway();
    }
}

TEST_F(CSipGatewayTest, EndsAtWhateverMomentOfItsStartAndLeavesNothing)
{
    m_provision.m_stConfig.m_uTransports = eUDP | eTCP;
    m_provision.m_stConfig.m_eKeepAliveMethod = EKeepAliveMethod::eSIP_OPTIONS;
    m_provision.m_stConfig.m_homeDomainProxy = m_peer.GetHost(); // It never answers.
    for (unsigned uRound = 0; uRound < 100; ++uRound)
    {
        Start();
        // 0 to 19 turns of the core thread, each number five times in 100 rounds, so that the stop
        // meets the start at different stages.
        for (unsigned uTurn = 0; uTurn < uRound % 20; ++uTurn)
        {
            m_peer.Send(m_peer.MakeRequest("INVITE", "", ";tag=gone"));
            OnCoreThread([] {});
        }
        StopGateway();
    }
    Stop();
    OnCoreThread([] { EXPECT_EQ(0u, CSipContext::GetCount()); });
}

TEST_F(CSipGatewayTest, WantsItsAnswersAtThePortThatARouterHasGivenIt)
{
    m_provision.m_stConfig.m_eKeepAliveMethod = EKeepAliveMethod::eSIP_OPTIONS;
    m_provision.m_stConfig.m_homeDomainProxy = m_peer.GetHost();
    Start();
    const std::string request = m_peer.Receive();
    // Without a value, rport asks the server to answer to the port that the request came from.
    EXPECT_NE(request.npos, request.find(";rport\r\n")) << request;
}

TEST_F(CSipGatewayTest, CopiesItsMessagesToTheCollector)
{
    const CPlayedPeer collector;
    m_provision.m_signalingLogHost = collector.GetHost();
    Start();
    ASSERT_TRUE(Hears("open"));
    const std::string request = m_peer.MakeRequest("OPTIONS");
    const std::string response = m_peer.Ask(request);

    const std::string self = std::string("[") + ConvertToDisplay(ToFqdn(GetAddress(5060))).CStr();
    const std::string peer = ConvertToDisplay(m_peer.GetHost()).CStr() + std::string("\r\n");
    // The copies come in the order of the traffic, each with one line put before the unchanged
    // message.
    EXPECT_EQ(self + "] Received SIP packet from: " + peer + request, collector.Receive());
    EXPECT_EQ(self + "] Sending SIP packet to: " + peer + response, collector.Receive());
}

TEST_F(CSipGatewayTest, ACollectorThatNobodyKnowsHoldsUpNoMessage)
{
    CNameServer names;
    names.Hold("collector.example");
    m_provision.m_signalingLogHost = {"collector.example", 514};
    Start();
    ASSERT_TRUE(Hears("open"));
    names.WaitUntilHeld();
    EXPECT_EQ(szNOT_ALLOWED, m_peer.AskStatus("OPTIONS"));

    names.LetGo();
    for (unsigned u = 0; u < 200; ++u)
    {
        ASSERT_EQ(szNOT_ALLOWED, m_peer.AskStatus("OPTIONS"));
    }
    // Hundreds of messages were to be copied, yet the name may be asked for only once as IPv4 and
    // once as IPv6.
    EXPECT_LE(std::ranges::count(names.GetQueries(), '/'), 2) << names.GetQueries(); // One for each family.
}

} // namespace JxTech
