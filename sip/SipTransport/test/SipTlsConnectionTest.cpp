#include "ECom/CEComPtr.h"
#include "SipTransport/CSipClientSocket.h"
#include "SipTransport/CSipTlsContextFactory.h"
#include "SipTransport/test/STransport.h"
#include "Tls/test/TlsCertificates.h"

#include <future>

using namespace JxTech;

// The certificate of the server names server.example and second.example.
struct STlsTransport : STransport
{
    void SetUp() override
    {
        STransport::SetUp();
        g_pResolverThread = resolver.activation.Get();
        CEComPtr<ISipTlsContextFactory> pFactory;
        ASSERT_EQ(resS_OK, CSipTlsContextFactory::GetInstance(pFactory.Receive()));
        pFactory->SetDefaultClientTlsContext(MakeContext(nullptr, true));
        pFactory->SetDefaultServerTlsContext(MakeContext("server", false));
    }
    void TearDown() override
    {
        // The factory lives on the thread of the test.
        FinalizeCSipTlsContextFactory();
        InitializeCSipTlsContextFactory();
        InitializeCSipClientSocket();
        STransport::TearDown();
        g_pResolverThread = nullptr;
    }

    static std::string ReadLog() { return std::string(GetAuthority().Read("served").View()); }
    // The "openssl" program as a server for so many connections, one after another.
    CSocketAddr Serve(unsigned uConnections)
    {
        GetAuthority().Run("rm -f served input; mkfifo input");
        served = std::async(std::launch::async, [uConnections] {
            return GetAuthority().Run(
                "exec 3<>input; timeout 20 openssl s_server -tls1_2 -accept 127.0.0.1:0 -cert server -key server.key"
                " -cert_chain intermediate -naccept " +
                std::to_string(uConnections) + " <&3 >served");
        });
        constexpr std::string_view ACCEPT = "ACCEPT 127.0.0.1:";
        std::string log;
        EXPECT_TRUE(loop.TurnUntil([&] {
            log = ReadLog();
            return log.find('\n', log.find(ACCEPT)) != std::string::npos && log.find(ACCEPT) != std::string::npos;
        }));
        return CSocketAddr("127.0.0.1", static_cast<uint16_t>(std::stoi(log.substr(log.find(ACCEPT) + ACCEPT.size()))));
    }
    // What the observer hears up to the end of a connection that is closed once it is established.
    std::string ConnectAndDisconnect(const CSocketAddr& rPeerAddr, const char* pszHostName)
    {
        strEvents.clear();
        pMgr->ConnectA(g_LOOPBACK, rPeerAddr, eTLS, pszHostName, this, nullptr, 0);
        EXPECT_TRUE(JxSucceeded(NextResult()));
        EXPECT_TRUE(loop.TurnUntil([&] { return !strEvents.empty(); }));
        if (strEvents == "established ")
        {
            pMgr->DisconnectA(connectedLocal, rPeerAddr, eTLS, this, nullptr, 0);
            EXPECT_EQ(resS_OK, NextResult());
        }
        EXPECT_TRUE(loop.TurnUntil([&] { return strEvents.ends_with("closed "); }));
        return strEvents;
    }

    SLoop resolver{"Resolver"};
    std::future<bool> served;
};

TEST_F(STlsTransport, ConnectsOnlyToTheHostOfTheCertificateAndResumesOnlyItsSessions)
{
    const CSocketAddr address = Serve(4);
    const auto hasResumed = [] { return ReadLog().find("Reused") != std::string::npos; };
    EXPECT_EQ("error closed ", ConnectAndDisconnect(address, "third.example"));
    EXPECT_EQ("established closed ", ConnectAndDisconnect(address, "server.example"));
    EXPECT_EQ("established closed ", ConnectAndDisconnect(address, "second.example"));
    EXPECT_FALSE(hasResumed()) << ReadLog();
    EXPECT_EQ("established closed ", ConnectAndDisconnect(address, "server.example"));
    EXPECT_TRUE(served.get());
    EXPECT_TRUE(hasResumed()) << ReadLog();
}

TEST_F(STlsTransport, GoesOnWhileAValidatorWaits)
{
    static std::promise<JxResult> s_verdict;
    static std::atomic<bool> s_bAsked;
    s_verdict = {};
    s_bAsked = false;
    CSipClientSocket::ms_pfnHandshakeValidator = [](bool, bool, const CCertificateChain&, const CString&,
                                                    const CSocketAddr&) {
        s_bAsked = true;
        return s_verdict.get_future().get();
    };
    const CSocketAddr address = Serve(1);
    pMgr->ConnectA(g_LOOPBACK, address, eTLS, "server.example", this, nullptr, 0);
    EXPECT_TRUE(JxSucceeded(NextResult()));
    ASSERT_TRUE(loop.TurnUntil([&] { return s_bAsked.load(); }));

    CUdpSocket peer;
    Open(peer, Listen(eUDP));
    Write(peer, MakeRequest("OPTIONS", "UDP"));
    EXPECT_TRUE(WaitForPackets(1));
    EXPECT_EQ("", strEvents);
    s_verdict.set_value(resS_OK);
    EXPECT_TRUE(loop.TurnUntil([&] { return strEvents == "established "; })) << strEvents;
    pMgr->DisconnectA(connectedLocal, address, eTLS, this, nullptr, 0);
    EXPECT_EQ(resS_OK, NextResult());
    EXPECT_TRUE(loop.TurnUntil([&] { return strEvents.ends_with("closed "); }));
    EXPECT_TRUE(served.get());
}

TEST_F(STlsTransport, ReadsTheMessagesOfAClient)
{
    const CSocketAddr address = Listen(eTLS);
    std::string stream;
    for (unsigned u = 0; u < 300; ++u)
    {
        stream += MakeRequest("OPTIONS", "TLS");
    }
    GetAuthority().Write("stream", CBlob(stream.data(), static_cast<unsigned>(stream.size())));
    served = std::async(std::launch::async, [port = std::to_string(address.GetPort())] {
        return GetAuthority().Run(
            "timeout 20 openssl s_client -CAfile root -verify_return_error -connect 127.0.0.1:" + port + " <stream");
    });
    EXPECT_TRUE(WaitForPackets(300)) << vecPackets.size();
    EXPECT_TRUE(loop.TurnUntil([&] { return strEvents == "established closedByPeer "; })) << strEvents;
    EXPECT_TRUE(served.get());
}
