/*
 * Tests the TLS sockets against the "openssl" program, which acts as server in some tests and as
 * client in others. Commands run beside the test while its own thread turns the loop, because
 * waiting for a command without turning it would stall the very sockets the command talks to. The
 * program writes its output to files in the folder of the certificates, and the tests compare
 * these with the events and data seen on this side.
 */
#include "Network/CTcpSocket.h"
#include "Tls/test/CTlsPair.h"

#include <future>

using namespace JxTech;

// The "openssl" program as the peer.
struct CForeignPeer : CTlsPair
{
    // Runs a command in the folder of the certificates while the sockets work; true when it succeeded.
    bool Run(const std::string& command)
    {
        std::future<bool> result = Start(command);
        return Finish(result);
    }
    static std::future<bool> Start(const std::string& command)
    {
        // The time limit turns a hanging command into a failed one. The string is captured by
        // value since the thread may outlive the caller's copy.
        return std::async(std::launch::async, [command] { return GetAuthority().Run("timeout 20 " + command); });
    }
    bool Finish(std::future<bool>& rResult)
    {
        // Only polls, so the loop keeps turning; the result is fetched once it is ready and
        // skipped when the loop gives up.
        return loop.TurnUntil([&] { return rResult.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }) &&
               rResult.get();
    }
    static std::string Read(const char* pszFile) { return std::string(GetAuthority().Read(pszFile).View()); }
    // It shows "server" and the certificates of that file.
    std::future<bool> StartServer(const std::string& chain)
    {
        // An old file would yield the port of an earlier server.
        GetAuthority().Run("rm -f served");
        // Port 0 lets the system choose a free one, which the program prints. It serves a single
        // connection and then exits, which is what lets Finish succeed.
        std::future<bool> result =
            Start("openssl s_server -rev -tls1_2 -accept 127.0.0.1:0 -naccept 1 -cert server -key "
                  "server.key -cert_chain " +
                  chain + " >served 2>&1");
        std::string served;
        EXPECT_TRUE(loop.TurnUntil([&] {
            served = Read("served");
            // The final newline shows that the port has been written completely.
            return served.find("ACCEPT 127.0.0.1:") != std::string::npos && served.ends_with("\n");
        }));
        server.address =
            CSocketAddr("127.0.0.1", static_cast<uint16_t>(std::atoi(served.c_str() + served.find(':') + 1)));
        return result;
    }
    std::string ConnectToServer() const
    {
        return "openssl s_client -CAfile root -connect 127.0.0.1:" + std::to_string(server.address.GetPort()) + " ";
    }
};

TEST_F(CForeignPeer, AServerSeesTheSameCipherAndData)
{
    std::future<bool> result = StartServer("intermediate");
    Connect(client, MakeContext(nullptr, true));
    ASSERT_TRUE(WaitFor(client, "connected")) << client.strEvents;
    CString strCipher;
    unsigned uBits = 0;
    EXPECT_EQ(resS_OK, client.pTls->GetUsedCipher(&strCipher));
    EXPECT_EQ(resS_OK, client.pTls->GetUsedCipherStrength(&uBits));
    EXPECT_EQ(256u, uBits);
    // The server reverses line by line, so the newline is needed to get an answer and stays at the
    // end of it.
    EXPECT_EQ(5u, Write(client, "ping\n"));
    ASSERT_TRUE(WaitFor(client, "recv"));
    EXPECT_EQ("gnip\n", ReadAll(client));
    client.pSocket->CloseA(ISocket::eGRACEFUL);
    EXPECT_TRUE(Finish(result));
    EXPECT_NE(std::string::npos, Read("served").find("Ciphersuite: " + std::string(strCipher.View()) + "\n"))
        << Read("served");
}

TEST_F(CForeignPeer, AServerIsNobodyButWhomItHasProvedToBe)
{
    const CTestAuthority& rAuthority = GetAuthority();
    ASSERT_TRUE(rAuthority.Run("cp server.key forged.key"));
    ASSERT_TRUE(rAuthority.Issue("forged", "server", "/CN=bank.example", "server.ext", "-sha256"));
    // With its own certificate the server sends four: "server", the forged one and "intermediate"
    // twice. The client must show its user just the path from "server" to the trusted root, which
    // makes three.
    ASSERT_TRUE(rAuthority.Run("cat forged intermediate intermediate >sent"));
    std::future<bool> result = StartServer("sent");
    Connect(client, MakeContext(nullptr, true));
    ASSERT_TRUE(WaitFor(client, "connected")) << client.strEvents;

    CVector<CCertificate> vecShown;
    client.peerChain.GetCertificates(&vecShown);
    ASSERT_EQ(3u, vecShown.GetSize());
    for (unsigned u = 0; const char* pszName : {"server", "intermediate", "root"})
    {
        EXPECT_TRUE(*vecShown[u++] == rAuthority.Get(pszName)) << pszName;
    }
    client.pSocket->CloseA(ISocket::eGRACEFUL);
    EXPECT_TRUE(Finish(result));
}

TEST_F(CForeignPeer, ClientsAreServedWithTls12AndMayResume)
{
    // The lowered security level lets the program itself offer TLS 1.1, so that the refusal is
    // left to the server.
    EXPECT_FALSE(Run(ConnectToServer() + "-tls1_1 -cipher ALL@SECLEVEL=0 >old"));
    EXPECT_TRUE(Run(ConnectToServer() + "-verify_return_error >flexible"));
    EXPECT_NE(std::string::npos, Read("flexible").find("New, TLSv1.2, Cipher is")) << Read("flexible");

    // With -reconnect the program connects once and then five more times with the same session,
    // hence five reuses.
    EXPECT_TRUE(Run(ConnectToServer() + "-tls1_2 -reconnect >resumed"));
    unsigned uReused = 0;
    const std::string resumed = Read("resumed");
    for (size_t u = 0; (u = resumed.find("Reused, ", u)) != std::string::npos; ++u)
    {
        ++uReused;
    }
    EXPECT_EQ(5u, uReused) << resumed;
}

TEST_F(CForeignPeer, AClientMayRenegotiate)
{
    // A pipe to the program's input is needed to give it commands during the connection.
    FILE* pInput =
        popen(("cd " + GetAuthority().GetPath() + " && timeout 20 " + ConnectToServer() + "-tls1_2 >renegotiated 2>&1")
                  .c_str(),
              "w");
    // Unbuffered, or the short commands would stay in this process while the loop waits for their
    // effect.
    setbuf(pInput, nullptr);
    ASSERT_TRUE(loop.TurnUntil([&] { return pAccepted != nullptr && pAccepted->Has("approve"); }));
    // The program starts the renegotiations, and this side is told of them only when it has asked
    // to be.
    pAccepted->pRenegotiation->EnableRenegotiationNotification(true);
    ASSERT_TRUE(WaitFor(*pAccepted, "renegotiated")); // The first handshake counts too.
    for (unsigned u = 0; u < 3; ++u)
    {
        pAccepted->strEvents.clear();
        // A line beginning with "R" makes the program renegotiate instead of sending the text.
        fputs("R\n", pInput);
        ASSERT_TRUE(WaitFor(*pAccepted, "renegotiated")) << pAccepted->strEvents;
        fputs("ping\n", pInput);
        ASSERT_TRUE(WaitFor(*pAccepted, "recv"));
        EXPECT_EQ("ping\n", ReadAll(*pAccepted));
    }
    pAccepted->pSocket->CloseA(ISocket::eGRACEFUL);
    ASSERT_TRUE(WaitFor(*pAccepted, "closed"));
    // pclose blocks without turning the loop, so it comes after the closure has completed.
    EXPECT_EQ(0, pclose(pInput));
}

TEST_F(CForeignPeer, WhoSpeaksNoTlsIsRefusedAndTheNextIsServed)
{
    CTcpSocket browser;
    ASSERT_EQ(resS_OK, browser.Create(CSocketAddr::eINET));
    ASSERT_EQ(resS_OK, browser.Bind(&g_LOOPBACK));
    // Needs no turn of the loop: the system itself completes a TCP connection to a listening
    // socket.
    ASSERT_EQ(resS_OK, browser.Connect(&server.address));
    unsigned uSent = 0;
    const char szRequest[] = "GET / HTTP/1.0\r\n\r\n";
    // Leaves out the terminating zero, so 18 bytes are sent.
    ASSERT_EQ(resS_OK, browser.Send(reinterpret_cast<const uint8_t*>(szRequest), sizeof szRequest - 1, &uSent));
    ASSERT_TRUE(loop.TurnUntil([&] { return pAccepted != nullptr && pAccepted->Has("error"); }));
    EXPECT_EQ(resFE_TAVIKFW_TLS_SOCK_UNABLETOCONNECTINTLS, pAccepted->res);
    // The failure belongs to the accepted connection alone; the listening socket goes on to serve
    // a proper client.
    Establish();
}
