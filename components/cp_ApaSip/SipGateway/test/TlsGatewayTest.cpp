/*
 * Runs a gateway that speaks only TLS against servers made with OpenSSL and a test certificate
 * authority. CTlsServer serves one connection at a time and tells what the gateway has called,
 * shown and sent; the fixture provides names, trust and targets. Connect starts the gateway,
 * releases it from its wait for the time, and numbers the connections from 1, as events such as
 * "tls 1" and "tls 2" do. The tests then accept, answer or drop connections and compare the
 * reported events. Settings are changed on the core thread once the gateway runs.
 */
#include "Pki/test/CTestAuthority.h"

#include "Resolver/test/CNameServer.h"
#include "SipGateway/testing/CPlayedPeer.h"
#include "SipRegistration/CRegistrand.h"
#include "Time/CTime.h"

#include <arpa/nameser.h>
#include <csignal>
#include <openssl/ssl.h>

namespace JxTech
{

namespace
{

// Built at the first call and shared by the tests, so none may change it; a test that needs
// another certificate works on a copy.
const CTestAuthority& GetAuthority()
{
    static const CTestAuthority s_authority("-algorithm EC -pkeyopt ec_paramgen_curve:P-256", "-sha256",
                                            "subjectAltName=DNS:sip.example,DNS:a.sip.example\\n");
    return s_authority;
}

// It refuses connections until it listens, and has one at a time.
class CTlsServer : public CPeerSocket
{
public:
    using CSession = std::unique_ptr<SSL, decltype(&SSL_free)>;

    explicit CTlsServer(bool bListen = true) : CPeerSocket(SOCK_STREAM, 0)
    {
        // Writing to a connection that the gateway has closed would otherwise end the whole test
        // process.
        signal(SIGPIPE, SIG_IGN);
        const CTestAuthority& rAuthority = GetAuthority();
        SSL_CTX_use_certificate(m_pContext.get(), rAuthority.Get("server").GetX509());
        // The gateway is given only the root, so the server has to send the intermediate
        // certificate along for the chain to close.
        SSL_CTX_add1_chain_cert(m_pContext.get(), rAuthority.Get("intermediate").GetX509());
        SSL_CTX_use_PrivateKey_file(m_pContext.get(), (rAuthority.GetPath() + "/server.key").c_str(), SSL_FILETYPE_PEM);
        // Asks for the client's certificate but accepts whatever comes, or none, so that a test
        // can look at it afterwards.
        SSL_CTX_set_verify(m_pContext.get(), SSL_VERIFY_PEER, [](int, X509_STORE_CTX*) { return 1; });
        // OpenSSL needs this context to resume a session when it also asks for certificates;
        // without it the handshake of a returning client fails.
        SSL_CTX_set_session_id_context(m_pContext.get(), &uRESUMES, 1);
        if (bListen)
        {
            Listen();
        }
    }

    void Listen() const { listen(m_nSocket, 4); }
    // The test may do something when the client has begun and the server has not answered yet.
    bool Accept(const std::function<void()>& meanwhile = {})
    {
        m_pSession.reset(SSL_new(m_pContext.get()));
        pollfd stClient{accept4(m_nSocket, nullptr, nullptr, SOCK_CLOEXEC), POLLIN, 0};
        if (meanwhile)
        {
            // Readable means that the client's first bytes are there. They stay unread, so the
            // handshake is under way while the test's function runs.
            EXPECT_EQ(1, poll(&stClient, 1, uPATIENCE_MS));
            meanwhile();
        }
        // BIO_CLOSE hands the socket to the session: freeing the session closes the connection.
        // One BIO serves both directions.
        BIO* const pSocket = BIO_new_socket(stClient.fd, BIO_CLOSE);
        SSL_set_bio(m_pSession.get(), pSocket, pSocket);
        return SSL_accept(m_pSession.get()) == 1;
    }
    // That the client has called; empty when it called an address.
    std::string GetCalledName() const
    {
        const char* const pszName = SSL_get_servername(m_pSession.get(), TLSEXT_NAMETYPE_host_name);
        return pszName != nullptr ? pszName : "";
    }
    // By the certificate that the client has shown.
    std::string GetClientName() const
    {
        char acName[64] = "";
        if (const std::unique_ptr<X509, decltype(&X509_free)> pShown(SSL_get1_peer_certificate(m_pSession.get()),
                                                                     &X509_free);
            pShown != nullptr)
        {
            X509_NAME_get_text_by_NID(X509_get_subject_name(pShown.get()), NID_commonName, acName, sizeof acName);
        }
        return acName;
    }
    // It stays open while the next one is served.
    auto KeepSession() { return std::move(m_pSession); }
    void Use(CSession pSession) { m_pSession = std::move(pSession); }
    bool IsSpokenTo() const
    {
        // Looks at the socket without reading, for half a second. The end of the connection counts
        // as speech too.
        pollfd stSession{SSL_get_fd(m_pSession.get()), POLLIN, 0};
        return poll(&stSession, 1, 500) == 1;
    }
    // Empty when the connection has ended.
    std::string Receive() const
    {
        char acText[8192];
        // An error gives a negative count, which becomes an empty text like an orderly end.
        return {acText, static_cast<size_t>(std::max(0, SSL_read(m_pSession.get(), acText, sizeof acText)))};
    }
    void Send(const std::string& text) const
    {
        SSL_write(m_pSession.get(), text.data(), static_cast<int>(text.size()));
    }
    void AnswerOptions() const
    {
        const std::string request = Receive();
        EXPECT_TRUE(request.starts_with("OPTIONS ")) << request;
        Send(MakeResponse(request));
    }
    void Drop()
    {
        SSL_shutdown(m_pSession.get());
        m_pSession.reset();
    }

private:
    static constexpr unsigned char uRESUMES = 1; // Who comes back need not show his certificate again.

    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> m_pContext{SSL_CTX_new(TLS_server_method()), &SSL_CTX_free};
    CSession m_pSession{nullptr, &SSL_free};
};

struct TlsGatewayTest : testing::Test, CGatewayBed
{
    TlsGatewayTest()
    {
        m_provision.m_stConfig.m_uTransports = eTLS;
        m_provision.m_stConfig.m_eKeepAliveMethod = EKeepAliveMethod::eSIP_OPTIONS;
        m_provision.m_vecTrusted.Append(GetAuthority().Get("root"));
        m_provision.m_uTlsRetryIntervalMs = 100;
    }
    // Stops the gateway before m_names goes, which as a member is destroyed ahead of the base
    // class.
    void TearDown() override { Stop(); }

    void Name(const char* pszName)
    {
        m_names.Answer(pszName, ns_t_a, {Address(pszName, GetAddress().GetAddress(false).CStr())});
    }
    void Connect(std::initializer_list<CFqdn> servers)
    {
        m_provision.m_vecTlsConnections.clear();
        for (const CFqdn& rServer : servers)
        {
            // The number is the position from 1, by which the events name a connection; 16000 is
            // the port that GetContact expects.
            m_provision.m_vecTlsConnections.push_back(
                {static_cast<unsigned>(m_provision.m_vecTlsConnections.size() + 1), true, true, true, 16000, rServer});
        }
        Start();
        // With TLS the socket waits until the time is known, and reports that; SetTlsReady lets it
        // open.
        EXPECT_TRUE(Hears("no time"));
        m_gateway->SetTlsReady(true);
        EXPECT_TRUE(Hears("open"));
    }

    // From the next reading of the certificates on.
    void Show(const char* pszName)
    {
        // The chain holds this one certificate with its key. It replaces the former chains, so
        // with a running gateway the call belongs on the core thread.
        CCertificate certificate = GetAuthority().Get(pszName);
        CPrivateKey key;
        const CBlob blobKey = GetAuthority().Read(std::string(pszName) + ".key");
        EXPECT_EQ(resS_OK, key.RestorePem(&blobKey, nullptr));
        EXPECT_EQ(resS_OK, certificate.SetPrivateKey(&key));
        CCertificateChain chain;
        EXPECT_EQ(resS_OK, chain.Extend(&certificate, false));
        m_provision.m_vecChains = {chain};
    }

    static std::string GetContact()
    {
        return "Contact: <sip:100@" + std::string(ConvertToDisplay(ToFqdn(GetAddress(16000))).CStr()) +
               ";transport=tls>";
    }

    CNameServer m_names;
};

} // namespace

TEST_F(TlsGatewayTest, SpeaksOnlyWithTheServerThatItWanted)
{
    using enum ETlsCertificateValidation;
    // The certificate bears sip.example, a.sip.example and server.example, so b.sip.example passes
    // only where the name is not compared. Case and a final dot make no difference.
    const struct
    {
        const char* m_pszHost;
        ETlsCertificateValidation m_eValidation;
        bool m_bAccepted;
    } astCASES[] = {
        {"sip.example", eHOST_NAME, true},           {"SERVER.example", eHOST_NAME, true},
        {"sip.example.", eHOST_NAME, true},          {"b.sip.example", eHOST_NAME, false},
        {"b.sip.example", eDNS_SRV_RESPONSE, false}, {"b.sip.example", eTRUSTED_CERTIFICATE, true},
    };
    for (const auto& rst : astCASES)
    {
        SCOPED_TRACE(rst.m_pszHost);
        CTlsServer server;
        Name(rst.m_pszHost);
        m_provision.m_eValidation = rst.m_eValidation;
        Connect({{rst.m_pszHost, server.GetPort()}});
        // The result is left open: the client may refuse after the server's side has finished, so
        // the verdict is taken from what is received.
        server.Accept();
        // The name is called without its final dot, which has to be put back for the comparison.
        EXPECT_EQ(rst.m_pszHost, server.GetCalledName() + (std::string_view(rst.m_pszHost).ends_with('.') ? "." : ""));
        EXPECT_EQ(rst.m_bAccepted ? "OPTIONS" : "", server.Receive().substr(0, 7));
        EXPECT_TRUE(Hears(rst.m_bAccepted ? "tls 1 unverified" : "tls 1 down other name"));
        server.Drop();
        StopGateway();
    }
}

TEST_F(TlsGatewayTest, RegistersAndUnregistersOverItsConnection)
{
    CRegistrand::InitializeCRegistrand();
    Name("sip.example");
    m_provision.m_stConfig.m_eKeepAliveMethod = EKeepAliveMethod::eNONE;
    m_provision.m_eValidation = ETlsCertificateValidation::eTRUSTED_CERTIFICATE;
    m_provision.m_mapUsers["Port1"] = {"100", ""};
    // Once by name and once by address. TLS knows no server name for an address, so GetCalledName
    // is then empty.
    for (const CString& rstrHost : {CString("sip.example"), GetAddress().GetAddress(false)})
    {
        SCOPED_TRACE(rstrHost.CStr());
        CTlsServer server;
        m_provision.m_stConfig.m_registrar = m_provision.m_stConfig.m_homeDomainProxy = {rstrHost, server.GetPort()};
        Connect({m_provision.m_stConfig.m_registrar});
        const auto registrand = GetInterface<IRegistrandCtrl>(m_gateway.Get());
        registrand->SetUsersA({"Port1"}, true);
        registrand->RegisterA("Port1");
        ASSERT_TRUE(server.Accept());
        EXPECT_EQ(IsAnIpAddress(rstrHost) ? "" : rstrHost.CStr(), server.GetCalledName());

        const std::string contact = GetContact();
        std::string request = server.Receive();
        EXPECT_PRED_FORMAT2(testing::IsSubstring, contact + "\r\n", request);
        // The answer repeats the contact, as a registrar does to confirm the binding.
        server.Send(CPeerSocket::MakeResponse(request, "200 OK\r\n" + contact));

        registrand->UnregisterA("Port1");
        request = server.Receive();
        EXPECT_PRED_FORMAT2(testing::IsSubstring, contact + ";expires=0\r\n", request);
        server.Send(CPeerSocket::MakeResponse(request));
        StopGateway();
    }
    CRegistrand::FinalizeCRegistrand();
}

TEST_F(TlsGatewayTest, RefusesAnUnknownAuthority)
{
    CTlsServer server;
    // A second authority with keys of its own. As the name is not compared, only the unknown root
    // can cause the refusal.
    m_provision.m_vecTrusted = {CTestAuthority().Get("root")};
    m_provision.m_eValidation = ETlsCertificateValidation::eTRUSTED_CERTIFICATE;
    Connect({server.GetHost()});
    EXPECT_FALSE(server.Accept());
    EXPECT_TRUE(Hears("tls 1 down not trusted"));
}

TEST_F(TlsGatewayTest, ShowsTheNextCertificateWhenOneEnds)
{
    CTime::SetSystemTime();
    m_provision.m_eValidation = ETlsCertificateValidation::eTRUSTED_CERTIFICATE;

    Show("intermediate");
    CTlsServer server;
    Connect({server.GetHost()});
    ASSERT_TRUE(server.Accept());
    EXPECT_EQ("Intermediate", server.GetClientName());

    OnCoreThread([&] {
        // A copy, since the authority's certificate is shared by the tests; it ends in 2 s.
        const std::unique_ptr<X509, decltype(&X509_free)> pEnding(X509_dup(GetAuthority().Get("server").GetX509()),
                                                                  &X509_free);
        X509_gmtime_adj(X509_getm_notAfter(pEnding.get()), 2);
        m_provision.m_vecHostCertificates.Append(CCertificate(pEnding.get()));
        m_pEngine->UpdateDefaultTlsContexts();
        // Comes after the update, so the new certificate is not read by it but only when the
        // ending one calls for the next reading.
        Show("server");
    });
    // With 100 ms between attempts, 300 rounds leave ample time for the 2 s to pass.
    for (unsigned u = 0; u < 300 && server.GetClientName() == "Intermediate"; ++u)
    {
        server.Drop();
        ASSERT_TRUE(server.Accept());
    }
    EXPECT_EQ("server.example", server.GetClientName());
}

TEST_F(TlsGatewayTest, ShowsTheNextCertificateAfterAHandshakeThatTheFormerOneOutlasted)
{
    m_provision.m_eValidation = ETlsCertificateValidation::eTRUSTED_CERTIFICATE;
    Show("intermediate");
    CTlsServer server;
    Connect({server.GetHost()});
    // The certificate changes while the handshake is under way: this connection must finish with
    // the former one, and the next one shows the new.
    ASSERT_TRUE(server.Accept([this] {
        OnCoreThread([this] {
            Show("server");
            m_pEngine->UpdateDefaultTlsContexts();
        });
    }));
    EXPECT_EQ("Intermediate", server.GetClientName());
    server.AnswerOptions();
    server.Drop();
    ASSERT_TRUE(server.Accept());
    EXPECT_EQ("server.example", server.GetClientName());
}

TEST_F(TlsGatewayTest, ASilentResponderRefusesOnlyWhenItsAnswerIsMandatory)
{
    const CPeerSocket responder(SOCK_STREAM, 0);
    // The responder is bound but does not listen, so asking it fails. Both rounds report that, and
    // only the mandatory one refuses the connection.
    m_provision.m_strOcspUrl = "http://" + ConvertToDisplay(responder.GetHost());
    m_provision.m_eValidation = ETlsCertificateValidation::eTRUSTED_CERTIFICATE;
    for (const bool bMandatory : {false, true})
    {
        CTlsServer server;
        m_provision.m_eTrustLevel =
            bMandatory ? ETlsCertificateTrustLevel::eOCSP_MANDATORY : ETlsCertificateTrustLevel::eOCSP_OPTIONAL;
        Connect({server.GetHost()});
        server.Accept();
        EXPECT_TRUE(Hears("ocsp unreachable server.example"));
        EXPECT_TRUE(Hears(bMandatory ? "tls 1 down not trusted" : "tls 1 up"));
        server.Drop();
        StopGateway();
    }
}

TEST_F(TlsGatewayTest, HoldsItsConnectionThoughAnotherTargetIsOfNoUse)
{
    CTlsServer server(false);
    m_provision.m_eValidation = ETlsCertificateValidation::eTRUSTED_CERTIFICATE;
    // The second target is an IPv6 address, of no use to a gateway on IPv4; its failure must not
    // disturb the first.
    Connect({server.GetHost(), {"::1", 5061}});
    ASSERT_TRUE(Hears("tls 1 down refused"));
    server.Listen();
    for (unsigned u = 0; u < 3; ++u)
    {
        ASSERT_TRUE(server.Accept());
        ASSERT_TRUE(Hears("tls 1 up"));

        // The server's requests come over the same connection.
        std::string request = CPlayedPeer().MakeRequest("PUBLISH");
        // MakeRequest writes UDP into the Via header, which has to name the transport in use.
        server.Send(request.replace(request.find("/UDP"), 4, "/TLS"));
        std::string text;
        // Keep-alive requests may come in between and are answered until the response to the
        // PUBLISH arrives.
        while ((text = server.Receive()).starts_with("OPTIONS "))
        {
            server.Send(server.MakeResponse(text));
        }
        EXPECT_TRUE(text.starts_with("SIP/2.0 501 ")) << text;

        server.Drop();
        ASSERT_TRUE(Hears("tls 1 down"));
    }
}

TEST_F(TlsGatewayTest, IsReadyAsLongAsItsServerAnswers)
{
    CTlsServer server;
    m_provision.m_eValidation = ETlsCertificateValidation::eTRUSTED_CERTIFICATE;
    m_provision.m_stSettings.m_uKeepAliveIntervalS = 1;
    m_provision.m_uTransmissionTimeoutMs = 1000;
    Connect({server.GetHost()});
    ASSERT_TRUE(server.Accept());
    server.AnswerOptions();
    ASSERT_TRUE(Hears("server reachable"));

    // A question that was lost with its connection says nothing of the next one.
    EXPECT_TRUE(server.Receive().starts_with("OPTIONS "));
    // The request just read stays unanswered. Its timeout of 1000 ms may fall into the time of the
    // next connection and must not make that one look dead.
    server.Drop();
    ASSERT_TRUE(server.Accept());
    for (unsigned u = 0; u < 3; ++u)
    {
        server.AnswerOptions();
    }

    // Nobody accepts the next connection, so no more answers come.
    server.Drop();
    EXPECT_TRUE(Hears("server unreachable"));
}

TEST_F(TlsGatewayTest, ReachesOneServerByEachOfItsNames)
{
    CRegistrand::InitializeCRegistrand();
    CTlsServer server;
    Name("sip.example");
    Name("a.sip.example");
    m_provision.m_stConfig.m_eKeepAliveMethod = EKeepAliveMethod::eNONE;
    m_provision.m_mapUsers["Port1"] = {"100", ""};
    m_provision.m_stConfig.m_homeDomainProxy = {"sip.example", server.GetPort()};
    m_provision.m_stConfig.m_registrar = {"a.sip.example", server.GetPort()};
    // The server tells them apart by their order.
    m_names.Hold("a.sip.example");
    // sip.example resolves at once and connects first as 1; a.sip.example follows as 2 after
    // LetGo.
    Connect({m_provision.m_stConfig.m_homeDomainProxy, m_provision.m_stConfig.m_registrar});
    ASSERT_TRUE(server.Accept());
    ASSERT_TRUE(Hears("tls 1 up"));
    // Keeps the first connection open. After the next Accept the server reads from the second, so
    // the REGISTER must come over the connection of the registrar's name.
    const auto pFirst = server.KeepSession();
    m_names.LetGo();
    ASSERT_TRUE(server.Accept());
    ASSERT_TRUE(Hears("tls 2 up"));
    // A connection that comes up registers everybody anew, in a second step.
    OnCoreThread([] {});
    OnCoreThread([] {});

    const auto registrand = GetInterface<IRegistrandCtrl>(m_gateway.Get());
    registrand->SetUsersA({"Port1"}, true);
    registrand->RegisterA("Port1");
    std::string request = server.Receive();
    EXPECT_TRUE(request.starts_with("REGISTER sip:a.sip.example")) << request;
    server.Send(CPeerSocket::MakeResponse(request, "200 OK\r\n" + GetContact() + ";expires=600"));

    // Also of the server, whoever is called.
    request = CPlayedPeer().MakeRequest("PUBLISH");
    server.Send(request.replace(request.find("/UDP"), 4, "/TLS"));
    request = server.Receive();
    EXPECT_TRUE(request.starts_with("SIP/2.0 501 ")) << request;

    registrand->UnregisterA("Port1");
    server.Send(CPeerSocket::MakeResponse(server.Receive()));
    StopGateway();
    CRegistrand::FinalizeCRegistrand();
}

TEST_F(TlsGatewayTest, WatchesAServerOverWhicheverConnectionIsLeft)
{
    CTlsServer server;
    Name("sip.example");
    m_names.Hold("sip.example");
    m_provision.m_eValidation = ETlsCertificateValidation::eTRUSTED_CERTIFICATE;
    m_provision.m_stSettings.m_uKeepAliveIntervalS = 1;
    // Two connections to one server, by address and by name; the held name makes the second come
    // later.
    Connect({server.GetHost(), {"sip.example", server.GetPort()}});
    ASSERT_TRUE(server.Accept());
    server.AnswerOptions();
    ASSERT_TRUE(Hears("tls 1 up"));
    auto pOther = server.KeepSession();
    m_names.LetGo();
    ASSERT_TRUE(server.Accept());
    ASSERT_TRUE(Hears("tls 2 unverified"));

    // The one that it asks over is lost.
    if (!server.IsSpokenTo())
    {
        // Nothing came over the second within half a second, so the first is taken as the one in
        // use. After the swap, what is dropped below is the connection that the gateway asks over.
        auto pAsked = std::move(pOther);
        pOther = server.KeepSession();
        server.Use(std::move(pAsked));
    }
    server.AnswerOptions();
    server.Drop();
    server.Use(std::move(pOther));
    for (unsigned u = 0; u < 3; ++u)
    {
        server.AnswerOptions();
    }
}

TEST_F(TlsGatewayTest, FailsOverAndSwitchesBack)
{
    CTlsServer first(false);
    CTlsServer second;
    const char* const pszService = "_sips._tcp.domain.example";
    // The lower number is preferred: sip.example with 1 is the first choice, a.sip.example with 2
    // the fallback.
    m_names.Answer(pszService, ns_t_srv,
                   {Server(pszService, 1, 0, first.GetPort(), "sip.example"),
                    Server(pszService, 2, 0, second.GetPort(), "a.sip.example")});
    Name("sip.example");
    Name("a.sip.example");
    m_provision.m_eValidation = ETlsCertificateValidation::eDNS_SRV_RESPONSE;
    m_provision.m_uTlsRetryIntervalMs = 5000; // The least that a switchback takes.
    Connect({{"domain.example", 0}});

    ASSERT_TRUE(Hears("tls 1 down refused"));
    ASSERT_TRUE(second.Accept());
    ASSERT_TRUE(Hears("tls 2 unverified"));
    second.AnswerOptions();
    ASSERT_TRUE(Hears("tls 2 up"));

    first.Listen();
    ASSERT_TRUE(first.Accept());
    // A 503 is an answer, yet it counts against the connection: it is reported down, and the
    // gateway has to connect once more before it leaves the second server.
    first.Send(CPeerSocket::MakeResponse(first.Receive(), "503 Service Unavailable"));
    ASSERT_TRUE(Hears("tls 1 down"));
    ASSERT_TRUE(first.Accept());
    first.AnswerOptions();
    ASSERT_TRUE(Hears("tls 1 up"));
    ASSERT_TRUE(Hears("tls 2 retiring"));
    // Empty: the gateway itself has ended the connection that it retired.
    EXPECT_EQ("", second.Receive());
    second.Drop();
    EXPECT_TRUE(Hears("tls 2 down"));

    // Nobody asks any more whether the second is there.
    unsigned uContexts = 0;
    OnCoreThread([] {});
    OnCoreThread([&] { uContexts = m_pEngine->TraceContextSnapshot(); });
    EXPECT_EQ(2u, uContexts) << "but the one for requests outside calls, and the first server's";
}

TEST_F(TlsGatewayTest, EndsInTheMiddleOfAHandshakeOrOfALookUp)
{
    // Listens without ever accepting: the system completes the connection, and the handshake stays
    // unanswered.
    const CTlsServer mute;
    Name("sip.example");
    for (unsigned uRound = 0; uRound < 20; ++uRound)
    {
        Connect({uRound % 2 == 0 ? mute.GetHost() : CFqdn("sip.example", mute.GetPort())});
        // Each round gives the core thread one more turn, from 0 to 19, so the stop comes at
        // different stages; even rounds use the address, odd ones the name.
        for (unsigned uTurn = 0; uTurn < uRound; ++uTurn)
        {
            OnCoreThread([] {});
        }
        StopGateway();
    }

    m_names.Hold("slow.example");
    Connect({{"slow.example", 5061}});
    m_names.WaitUntilHeld();
    StopGateway();
    // The look-up is let go only when the gateway that asked is gone.
    m_names.LetGo();
}

} // namespace JxTech
