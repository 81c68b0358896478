/*
 * Puts a loopback server and a client on one event loop, so that a test can act for both ends of a
 * connection. The constructor leaves the server listening; Connect starts a client, and WaitFor
 * turns the loop until the user's log contains an event. Events logged earlier count too, unless
 * the test has cleared them.
 */
#pragma once

#include "Tls/test/CTlsUser.h"

namespace JxTech
{

// A listening socket with one client and the connection that it has accepted.
struct CTlsPair : testing::Test
{
    CTlsPair()
    {
        server.fnAccepted = [this](IAsyncIoSocket* p) {
            // Replaces and destroys the user of the previous connection, so no reference to it may
            // be kept. The hook runs afterwards because it uses the new one.
            pAccepted = std::make_unique<CTlsUser>(p);
            if (fnAccepted)
            {
                fnAccepted();
            }
        };
        EXPECT_EQ(resS_OK, pTlsServer.QueryFrom(server.pSocket.Get()));
        serverContext = MakeContext("server", false);
        pTlsServer->SetAcceptedTlsContext(&serverContext);
        server.pServer->BindA(&g_LOOPBACK);
        EXPECT_TRUE(loop.TurnUntil([&] { return server.strEvents == "bound "; }));
        EXPECT_EQ(resS_OK, server.pServer->Listen(10));
    }

    void Connect(CTlsUser& rClient, const CTlsContext& rContext)
    {
        rClient.pTls->SetTlsContext(&rContext);
        rClient.pClient->BindA(&g_LOOPBACK);
        // ConnectA has to wait for the binding to complete.
        EXPECT_TRUE(loop.TurnUntil([&] { return rClient.Has("bound"); }));
        rClient.pClient->ConnectA(&server.address);
    }
    bool WaitFor(CTlsUser& rUser, const char* pszEvent)
    {
        return loop.TurnUntil([&] { return rUser.Has(pszEvent); });
    }
    // Both sides have approved each other.
    void Establish(const CTlsContext& rContext = MakeContext(nullptr, true))
    {
        Connect(client, rContext);
        ASSERT_TRUE(WaitFor(client, "connected"));
        // The two ends finish at different times, so the client's event says nothing about the
        // server's user.
        ASSERT_TRUE(loop.TurnUntil([&] { return pAccepted != nullptr && pAccepted->Has("approve"); }));
    }
    static std::string ReadAll(CTlsUser& rUser)
    {
        std::string text;
        uint8_t auBytes[20000];
        // Stops at the first Recv that succeeds with zero bytes, which means that nothing is
        // waiting.
        for (unsigned uReceived = 1; uReceived != 0;)
        {
            EXPECT_EQ(resS_OK, rUser.pIo->Recv(auBytes, sizeof auBytes, &uReceived));
            text.append(reinterpret_cast<char*>(auBytes), uReceived);
        }
        return text;
    }
    static unsigned Write(CTlsUser& rUser, std::string_view text)
    {
        unsigned uSent = 0;
        EXPECT_EQ(resS_OK, rUser.pIo->Send(reinterpret_cast<const uint8_t*>(text.data()), text.size(), &uSent));
        return uSent;
    }

    // Declared first so that it is destroyed last, after the sockets that use it.
    SSocketLoop loop;
    CSocketUser server{loop, {"SIP", "TLS, m=server", "TCP, m=server"}};
    CEComPtr<IAsyncTlsServerSocket> pTlsServer;
    CTlsContext serverContext;
    CTlsUser client{loop};
    std::unique_ptr<CTlsUser> pAccepted;
    std::function<void()> fnAccepted;
};
} // namespace JxTech
