/*
 * Checks how the gateway watches its server, by OPTIONS requests or by the ping program, and what
 * it reports about it. Watch sets the method and the proxy and starts the gateway; the tests then
 * play the server, a name server or the ping program and look at the requests or wait for the
 * reported event. Settings that a test needs are made before the gateway starts.
 */
#include "Resolver/test/CNameServer.h"

#include "SipGateway/testing/CPlayedPeer.h"
#include "SipRegistration/CRegistrand.h"
#include "platform/testing/CBoardCopy.h"

#include <arpa/nameser.h>
#include <thread>

namespace JxTech
{

namespace
{

struct KeepAliveTest : testing::Test, CGatewayBed
{
    KeepAliveTest() { m_provision.m_stSettings.m_uKeepAliveIntervalS = 1; }

    void Watch(EKeepAliveMethod eMethod, const CFqdn& rProxy)
    {
        m_stConfig.m_eKeepAliveMethod = eMethod;
        m_stConfig.m_homeDomainProxy = rProxy;
        Start();
    }

    // A reference into the provision: what a test changes here is there for the next Start.
    SGatewayConfig& m_stConfig = m_provision.m_stConfig;
    CPlayedPeer m_server;
};

} // namespace

TEST_F(KeepAliveTest, AnyResponseToOptionsIsASignOfLife)
{
    m_provision.m_uTransmissionTimeoutMs = 1000;
    Watch(EKeepAliveMethod::eSIP_OPTIONS, m_server.GetHost());
    ASSERT_TRUE(Hears("server unreachable"));

    // A server's own 408 is not the stack's.
    const std::jthread server([this](std::stop_token stop) {
        // Receive blocks, so the stop sends the server a datagram from itself; the loop wakes,
        // ignores it and sees the stop.
        const std::stop_callback wake(stop, [this] { m_server.Send("-", m_server.GetPort()); });
        while (!stop.stop_requested())
        {
            if (const std::string request = m_server.Receive(); request.starts_with("OPTIONS "))
            {
                m_server.Send(m_server.MakeResponse(request, "408 Request Timeout"));
            }
        }
    });
    EXPECT_TRUE(Hears("server reachable"));
}

TEST_F(KeepAliveTest, OptionsGoWhereCallsGo)
{
    const std::string server = ConvertToDisplay(m_server.GetHost()).CStr();
    m_stConfig.m_outboundProxy = m_server.GetHost();
    // The home domain proxy is a mere name here; with an outbound proxy set, the request must go
    // there instead and carry it as Route.
    Watch(EKeepAliveMethod::eSIP_OPTIONS, {"proxy.example", 0});
    const std::string request = m_server.Receive();
    EXPECT_TRUE(request.starts_with("OPTIONS sip:" + server)) << request;
    EXPECT_NE(request.npos, request.find("Route: <sip:" + server + ";lr>")) << request;
    StopGateway();

    const CPlayedPeer alternate;
    m_stConfig.m_eKeepAliveDestination = EKeepAliveDestination::eALTERNATE_DESTINATION;
    m_stConfig.m_keepAliveAlternateDestination = alternate.GetHost();
    Start();
    const std::string direct = alternate.Receive();
    EXPECT_TRUE(direct.starts_with("OPTIONS ") && direct.find("Route:") == direct.npos) << direct;
}

TEST_F(KeepAliveTest, OptionsComeFromAUserWhomTheServerKnows)
{
    // Answers as a server on which the user 100 is gone, until such a request has come.
    const auto serveUntil = [this](const char* pszWanted) {
        static const std::regex ms_CONTACT("\r\nContact:[^\r]*");
        std::string request;
        // At most ten requests, so that a wanted one that is not among them ends in a failed
        // check.
        for (unsigned u = 0; u < 10 && !std::regex_search(request, std::regex(pszWanted)); ++u)
        {
            request = m_server.Receive();
            std::smatch contact;
            std::regex_search(request, contact, ms_CONTACT);
            const bool bGone = request.starts_with("REGISTER ") && request.find("<sip:100@") != request.npos;
            // The match starts with its line break, so the Contact of the request follows the
            // status line as a header and confirms the registration.
            m_server.Send(m_server.MakeResponse(request, bGone ? "403 Forbidden" : "200 OK" + contact.str()));
        }
        EXPECT_TRUE(std::regex_search(request, std::regex(pszWanted))) << request;
    };
    CRegistrand::InitializeCRegistrand();
    m_provision.m_mapUsers = {{"Port1", {}}, {"Port2", {"100", ""}}, {"Port3", {"200", ""}}};
    m_stConfig.m_registrar = m_server.GetHost();
    Watch(EKeepAliveMethod::eSIP_OPTIONS, m_server.GetHost());
    // Nobody is registered yet: the first port with a user, Port2 with 100, gives the sender.
    // After the 403 for him and the 200 for user 200, the sender changes.
    serveUntil("^OPTIONS [^]*\nFrom: <sip:100@");

    const auto registrand = GetInterface<IRegistrandCtrl>(m_gateway.Get());
    registrand->SetUsersA({"Port2", "Port3"}, true);
    registrand->RegisterA("Port2");
    registrand->RegisterA("Port3");
    serveUntil("^OPTIONS [^]*\nFrom: <sip:200@");
    registrand->UnregisterA("Port3");
    serveUntil("^REGISTER [^]*;expires=0");
    StopGateway();
    CRegistrand::FinalizeCRegistrand();
}

TEST_F(KeepAliveTest, TellsWhatIsWrongWithItsDestination)
{
    const struct
    {
        EKeepAliveMethod m_eMethod;
        CFqdn m_proxy;
        const char* m_pszEvent;
    } astCASES[] = {
        {EKeepAliveMethod::ePING, {}, "no destination"},
        {EKeepAliveMethod::eSIP_OPTIONS, {"::1", 0}, "wrong IP version"},
        {EKeepAliveMethod::eSIP_OPTIONS, {"nobody.example", 0}, "server unreachable"},
        {EKeepAliveMethod::eNONE, {"::1", 0}, "server reachable"},
    };
    // It is given no answers, so nobody.example does not resolve.
    const CNameServer names;
    for (const auto& rst : astCASES)
    {
        Watch(rst.m_eMethod, rst.m_proxy);
        EXPECT_TRUE(Hears(rst.m_pszEvent)) << rst.m_pszEvent;
        StopGateway();
    }
}

TEST_F(KeepAliveTest, PingsEachAddressOfANameThatResolvesLate)
{
    const CBoardCopy board;
    board.PlayProgram("/sbin/ping", R"(test "$*" = "-q -c 1 -w 32 127.0.0.3")");
    CNameServer names;
    Watch(EKeepAliveMethod::ePING, {"proxy.example", 5060});
    ASSERT_TRUE(Hears("server unreachable proxy.example"));
    names.Answer("proxy.example", ns_t_a,
                 {Address("proxy.example", "127.0.0.2"), Address("proxy.example", "127.0.0.3")});
    EXPECT_TRUE(Hears("server reachable proxy.example"));
    // Ends the gateway while the played ping and the name server still exist.
    Stop();
}

TEST_F(KeepAliveTest, APingThatDoesNotReturnHoldsUpNeitherMessagesNorTheEnd)
{
    const CBoardCopy board;
    // The script reports to the peer over UDP, then becomes a sleep of 100 s. Once the message has
    // come, the ping is known to hang.
    board.PlayProgram("/sbin/ping", std::string("exec bash -c 'echo pinging >/dev/udp/") +
                                        m_server.GetHost().GetHost().CStr() + '/' + std::to_string(m_server.GetPort()) +
                                        "; exec sleep 100'");
    Watch(EKeepAliveMethod::ePING, m_server.GetHost());
    ASSERT_EQ("pinging\n", m_server.Receive());
    EXPECT_EQ("405 Method Not Allowed", m_server.AskStatus("OPTIONS"));
    Stop();
}

} // namespace JxTech
