/*
 * Drives TLS client and server sockets over loopback and checks the order of their events, the
 * data they carry and the errors they end with. The fixture provides a listening server, a client
 * and the latest accepted connection, which share one event loop. A test starts an operation and
 * then turns the loop until the log of a user contains the awaited event, so a second event of the
 * same name is noticed only after the log was cleared. The last test needs no connection: it
 * builds sockets from descriptions and looks at the interfaces they offer.
 */
#include "Tls/test/CTlsPair.h"

#include <random>
#include <sys/socket.h>

using namespace JxTech;

TEST_F(CTlsPair, CarriesDataBothWaysAndEndsInOrder)
{
    Establish();
    // Comparing the whole log checks the order as well: the user approves the peer before
    // "connected" is told, and the session follows after it.
    EXPECT_EQ("bound approve connected session ", client.strEvents);
    CVector<CCertificate> vecPeer;
    client.peerChain.GetCertificates(&vecPeer);
    // The server's context has two certificates in its chain, its own and "intermediate"; the
    // third is the root that the client trusts. The peer's own certificate comes first.
    ASSERT_EQ(3u, vecPeer.GetSize()) << "up to the root";
    EXPECT_EQ(GetAuthority().Get("server"), *vecPeer[0]);
    unsigned uSize = 0;
    EXPECT_STREQ("TLS, m=accepted", pAccepted->pSocket->GetSocketType(&uSize)[1]);
    EXPECT_FALSE(pAccepted->pClient);

    EXPECT_EQ(4u, Write(client, "ping"));
    ASSERT_TRUE(WaitFor(*pAccepted, "recv"));
    EXPECT_EQ("ping", ReadAll(*pAccepted));
    EXPECT_EQ(4u, Write(*pAccepted, "pong"));
    ASSERT_TRUE(WaitFor(client, "recv"));
    EXPECT_EQ("pong", ReadAll(client));

    // What was taken before the close arrives, and the peer can tell the close from a cut.
    const std::string last(1'000'000, 'x');
    // One Send has to take the whole million bytes, though a TLS record carries at most 16384.
    // Closing right after it, without a turn of the loop, shows that a graceful closure lets them
    // through first.
    EXPECT_EQ(last.size(), Write(client, last));
    client.pSocket->CloseA(ISocket::eGRACEFUL);
    // A second close is permitted and gets an event of its own, hence "closed closed" in the log
    // below.
    client.pSocket->CloseA(ISocket::eGRACEFUL);
    std::string received;
    pAccepted->strEvents.clear();
    // Reading belongs into the condition, because a peer that nobody reads from is held back and
    // the closure would not come through. It stands before the check so that bytes arriving in the
    // same turn as the closure are still collected.
    ASSERT_TRUE(loop.TurnUntil([&] {
        received += ReadAll(*pAccepted);
        return pAccepted->Has("closedByPeer");
    }));
    EXPECT_EQ(last, received);
    EXPECT_FALSE(pAccepted->Has("error"));
    ASSERT_TRUE(loop.TurnUntil([&] { return client.strEvents.ends_with("closed closed "); }));
    unsigned uSent = 0;
    EXPECT_EQ(resFE_INVALID_STATE, client.pIo->Send(reinterpret_cast<const uint8_t*>("x"), 1, &uSent));
}

TEST_F(CTlsPair, ShowsTheConnectionOfTheLibraryWhileThereIsOne)
{
    CEComPtr<IAsyncTlsOpenSsl> pOpenSsl;
    SSL* pSsl = nullptr;
    ASSERT_EQ(resS_OK, pOpenSsl.QueryFrom(client.pSocket.Get()));
    // The interface can be queried from the start, but the SSL object is refused until there is a
    // connection.
    EXPECT_EQ(resFE_INVALID_STATE, pOpenSsl->GetSsl(&pSsl));
    Establish();
    ASSERT_EQ(resS_OK, pOpenSsl->GetSsl(&pSsl));
    EXPECT_EQ(1, SSL_is_init_finished(pSsl));
}

TEST_F(CTlsPair, RefusesWhoCannotBeTrusted)
{
    const CTlsContext trusting = MakeContext(nullptr, true);
    CTlsContext doubting = trusting;
    const CVector<CCertificate> vecNone;
    // With an empty list of authorities, the server's chain leads to nobody whom this client
    // trusts.
    doubting.SetTrustedCertificates(&vecNone);
    CTlsContext old = trusting;
    CVector<ETlsVersion> veceVersions;
    veceVersions.Append(eTLS_VERSION_SSLV3);
    old.SetProtocolVersions(&veceVersions);
    CTlsContext unknown = trusting;
    // The list still holds SSLv3, so here a known version stands beside an unknown one, and the
    // unknown one must be enough to refuse the whole list.
    veceVersions.Append(static_cast<ETlsVersion>(2));
    unknown.SetProtocolVersions(&veceVersions);
    CTlsContext cipherless = trusting;
    // The name is well formed, which is all that SetCiphers looks at; that no such cipher exists
    // shows only when the socket connects.
    EXPECT_EQ(resS_OK, cipherless.SetCiphers("NOSUCHCIPHER"));

    struct SCase
    {
        const char* pszName;
        // A reference, so the contexts above have to outlive the table.
        const CTlsContext& rContext;
        // The user's answer if it is asked. A refusal comes back as the error of the connection,
        // as the second case shows.
        JxResult resApproval;
        JxResult res;
    };
    const SCase astCASES[] = {
        {"no authority", doubting, resS_OK, resFE_TAVIKFW_TLS_SOCK_OUTGOINGUNKNOWNCA},
        {"rejected by the user", trusting, resFE_NOT_PERMITTED, resFE_NOT_PERMITTED},
        {"no version", old, resS_OK, resFE_TAVIKFW_TLS_SOCK_OUTGOINGPROTOCOLVERSION},
        {"no such version", unknown, resS_OK, resFE_INVALID_ARGUMENT},
        {"no such cipher", cipherless, resS_OK, resFE_INVALID_ARGUMENT},
    };
    for (const SCase& rstCase : astCASES)
    {
        CTlsUser user(loop);
        user.resApproval = rstCase.resApproval;
        Connect(user, rstCase.rContext);
        EXPECT_TRUE(WaitFor(user, "error")) << rstCase.pszName;
        EXPECT_EQ(rstCase.res, user.res) << rstCase.pszName << std::hex << user.res;
        EXPECT_FALSE(user.Has("connected")) << rstCase.pszName;
        // A failed socket still has to be closed by its user, and the closure is reported like
        // that of a working one.
        user.pSocket->CloseA(ISocket::eGRACEFUL);
        EXPECT_TRUE(WaitFor(user, "closed")) << rstCase.pszName;
    }
}

TEST_F(CTlsPair, AuthenticatesTheClientWhenItMust)
{
    serverContext = MakeContext("server", true);
    // Replaces the context that the fixture had set; connections accepted from now on must
    // authenticate their client.
    pTlsServer->SetAcceptedTlsContext(&serverContext);
    Connect(client, MakeContext(nullptr, true));
    // The first client shows no certificate, so the server fails before there is anybody to
    // approve. The pointer is tested because it stays null until the connection is accepted.
    ASSERT_TRUE(loop.TurnUntil([&] { return pAccepted != nullptr && pAccepted->Has("error"); }));
    EXPECT_FALSE(pAccepted->Has("approve"));

    CTlsUser known(loop);
    Connect(known, MakeContext("server", true));
    ASSERT_TRUE(WaitFor(known, "connected"));
    // By now pAccepted is the connection of "known", with a fresh log: accepting it replaced the
    // one that failed.
    ASSERT_TRUE(WaitFor(*pAccepted, "approve"));
    CCertificate peer;
    pAccepted->peerChain.GetEndEntityCertificate(&peer);
    EXPECT_EQ(GetAuthority().Get("server"), peer);
}

TEST_F(CTlsPair, ResumesASessionWithoutAskingAgain)
{
    Establish();
    CTlsUser second(loop);
    // The session has to be set before connecting, since the handshake is where it is offered.
    second.pTls->SetTlsSession(&client.session);
    Connect(second, MakeContext(nullptr, true));
    ASSERT_TRUE(WaitFor(second, "connected"));
    // "approve" is missing because the peer was approved when the session was made.
    EXPECT_EQ("bound connected ", second.strEvents);

    // New parameters hold for everybody.
    pTlsServer->SetAcceptedTlsContext(&serverContext);
    CTlsUser third(loop);
    third.pTls->SetTlsSession(&client.session);
    Connect(third, MakeContext(nullptr, true));
    ASSERT_TRUE(WaitFor(third, "connected"));
    // The expected text has 6 + 8 + 10 = 24 characters; cutting the log there leaves open whether
    // "session" has followed yet.
    EXPECT_EQ("bound approve connected ", third.strEvents.substr(0, 24));
}

TEST_F(CTlsPair, AStoredSessionIsResumedWhereItsPeerNeedsNoIntermediate)
{
    Establish();
    CBlob blobStored;
    CTlsSession restored;
    ASSERT_EQ(resS_OK, client.session.Store(blobStored));
    ASSERT_EQ(resS_OK, restored.Restore(blobStored));
    // A blob without its last byte is refused. The session restored before must survive that,
    // because both connections below start from it.
    blobStored.Erase(blobStored.GetSize() - 1, 1);
    EXPECT_EQ(resFE_FAIL, restored.Restore(blobStored));

    CTlsUser trusting(loop), checking(loop);
    for (CTlsUser* pUser : {&trusting, &checking})
    {
        pUser->pTls->SetTlsSession(&restored);
        // The two users differ only in whether they authenticate their peer: "checking" does and
        // is asked for approval, while "trusting" resumes without a question.
        Connect(*pUser, MakeContext(nullptr, pUser == &checking));
        ASSERT_TRUE(WaitFor(*pUser, "connected"));
    }
    EXPECT_TRUE(trusting.strEvents.starts_with("bound connected ")) << trusting.strEvents;
    EXPECT_TRUE(checking.strEvents.starts_with("bound approve connected ")) << checking.strEvents;
}

TEST_F(CTlsPair, SurvivesRenegotiationsUnderLoadInBothDirections)
{
    constexpr size_t uTOTAL = 10'000'000;
    std::string data(uTOTAL, '\0');
    // The fixed seed gives the same bytes in each run, and random content reveals pieces that are
    // lost, repeated or swapped.
    std::mt19937 random(1);
    std::ranges::generate(data, [&] { return static_cast<char>(random()); });

    Establish();
    struct SStream
    {
        CTlsUser& rUser;
        size_t uSent = 0;
        std::string received{};
    } astStreams[] = {{client}, {*pAccepted}};
    for (SStream& rstStream : astStreams)
    {
        rstStream.rUser.fnReadyToRecv = [&] { rstStream.received += ReadAll(rstStream.rUser); };
        rstStream.rUser.fnReadyToSend = [&] {
            // Writes until the socket takes nothing more or the total is reached; the next
            // ready-to-send event goes on from uSent. If 30,000 of a piece of 50,000 bytes are
            // taken, the next piece begins 30,000 further on. Starting uTaken at 1 merely lets the
            // loop begin.
            for (unsigned uTaken = 1; uTaken != 0 && rstStream.uSent < uTOTAL; rstStream.uSent += uTaken)
            {
                uTaken = Write(rstStream.rUser, std::string_view(data).substr(rstStream.uSent, 50'000));
            }
        };
        // Nothing here calls RenegotiateA, so the renegotiations counted below are the sockets'
        // own, made while 10 MB flow each way. Without this call they would go unreported.
        rstStream.rUser.pRenegotiation->EnableRenegotiationNotification(true);
        rstStream.rUser.strEvents.clear();
    }
    for (SStream& rstStream : astStreams)
    {
        // The first push is made by hand, as the event that the sockets are ready may have passed
        // before the handler was set.
        rstStream.rUser.fnReadyToSend();
    }
    ASSERT_TRUE(loop.TurnUntil([&] {
        return astStreams[0].received.size() >= uTOTAL && astStreams[1].received.size() >= uTOTAL;
    })) << astStreams[0].received.size()
        << ' ' << astStreams[1].received.size() << client.strEvents.substr(0, 200);
    for (SStream& rstStream : astStreams)
    {
        EXPECT_TRUE(rstStream.received == data);
        EXPECT_GE(rstStream.rUser.Count("renegotiated"), 3u);
        // The peer shows the same certificate each time, so there is nothing new to approve.
        EXPECT_FALSE(rstStream.rUser.Has("approve"));
    }
}

TEST_F(CTlsPair, RenegotiatesOnRequestAndTellsOnce)
{
    // Both have shown who they are, and stay who they are.
    serverContext = MakeContext("server", true);
    pTlsServer->SetAcceptedTlsContext(&serverContext);
    Establish(serverContext);
    for (CTlsUser* pUser : {&client, pAccepted.get()})
    {
        client.strEvents.clear();
        pAccepted->strEvents.clear();
        pUser->pRenegotiation->RenegotiateA(5000);
        ASSERT_TRUE(WaitFor(*pUser, "renegotiated"));
        // Data sent afterwards must still arrive, which shows that both ends have moved on to the
        // new keys together.
        EXPECT_EQ(4u, Write(client, "ping"));
        ASSERT_TRUE(WaitFor(*pAccepted, "recv"));
        EXPECT_EQ("ping", ReadAll(*pAccepted));
        // Notification was not enabled on either side, so only the one who asked is told and the
        // sum over both logs is one.
        EXPECT_EQ(1u, client.Count("renegotiated") + pAccepted->Count("renegotiated"));
        EXPECT_FALSE(client.Has("approve") || client.Has("error")) << client.strEvents;
        EXPECT_FALSE(pAccepted->Has("approve") || pAccepted->Has("error")) << pAccepted->strEvents;
    }
}

TEST_F(CTlsPair, EndsAConnectionWhoseRenegotiationTakesTooLong)
{
    Establish();
    // The peer comes to it only when its user has read what is before it.
    EXPECT_EQ(4u, Write(client, "ping"));
    ASSERT_TRUE(WaitFor(*pAccepted, "recv"));
    // As "ping" stays unread, the limit of 20 runs out. This ends in an error for the connection
    // instead of a return to the state before.
    client.pRenegotiation->RenegotiateA(20);
    ASSERT_TRUE(WaitFor(client, "error"));
    EXPECT_EQ(resFE_TAVIKFW_TLS_SOCK_RENEGOTIATIONTIMEREXPIRED, client.res);
    EXPECT_FALSE(client.Has("renegotiated"));
}

TEST_F(CTlsPair, AcceptsNobodyWithoutAContext)
{
    // This server listens without a call of SetAcceptedTlsContext.
    CSocketUser bare(loop, {"TLS, m=server", "TCP, m=server"});
    bare.pServer->BindA(&g_LOOPBACK);
    ASSERT_TRUE(loop.TurnUntil([&] { return bare.strEvents == "bound "; }));
    ASSERT_EQ(resS_OK, bare.pServer->Listen(1));
    // Connect takes its destination from the fixture's server, so this sends the client to the
    // bare one.
    server.address = bare.address;
    Connect(client, MakeContext(nullptr, true));
    ASSERT_TRUE(WaitFor(client, "error"));
    // There is no accepted socket to carry the error, so the listening socket reports it after the
    // request.
    EXPECT_EQ("bound requested error ", bare.strEvents);
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bare.res);
}

TEST_F(CTlsPair, AsksAgainWhenAPeerComesBackAsAnother)
{
    Establish();
    // MakeContext joins every certificate with "server.key", so the new certificate must be issued
    // to a copy of that same key.
    EXPECT_TRUE(GetAuthority().Run("cp server.key another.key"));
    EXPECT_TRUE(GetAuthority().Issue("another", "intermediate", "/CN=another.example", "server.ext", "-sha256"));
    const CTlsContext another = MakeContext("another", false);
    // Set on a live connection, the new context is used by the renegotiation below, in which the
    // server appears under another name.
    ASSERT_EQ(resS_OK, pAccepted->pTls->SetTlsContext(&another));
    client.strEvents.clear();
    client.bApproves = false;
    pAccepted->pRenegotiation->RenegotiateA(5000);
    ASSERT_TRUE(WaitFor(client, "approve"));

    // Nothing passes before the answer.
    EXPECT_EQ(4u, Write(*pAccepted, "pong"));
    // That nothing happens cannot be awaited as an event, so the loop gets twenty turns in which
    // "pong" could wrongly come through.
    for (unsigned u = 0; u < 20; ++u)
    {
        loop.Turn(1);
    }
    EXPECT_EQ("", ReadAll(client));
    client.pTls->TlsHandshakingApprovalCompletedA(resS_OK);
    ASSERT_TRUE(WaitFor(client, "recv"));
    EXPECT_EQ("pong", ReadAll(client));
}

TEST_F(CTlsPair, ASlowReaderHoldsBackItsPeerAndNothingElse)
{
    Establish();
    // Both offer all they can, and nobody reads.
    const std::string block(16'384, 'x');
    size_t auSent[2] = {};
    CTlsUser* const apUsers[] = {&client, pAccepted.get()};
    // Counts consecutive turns in which neither side took a byte and starts again from zero
    // whenever one did. A hundred idle turns mean that both directions are full.
    for (unsigned uIdle = 0; uIdle < 100;)
    {
        bool bMoved = false;
        for (unsigned u = 0; u < 2; ++u)
        {
            const unsigned uSent = Write(*apUsers[u], block);
            auSent[u] += uSent;
            bMoved |= uSent != 0;
        }
        uIdle = bMoved ? 0 : uIdle + 1;
        loop.Turn();
    }
    // Without a limit on what is buffered, the loop above would go on taking data.
    EXPECT_LT(auSent[0], 50'000'000u);

    size_t auReceived[2] = {};
    EXPECT_TRUE(loop.TurnUntil([&] {
        for (unsigned u = 0; u < 2; ++u)
        {
            auReceived[u] += ReadAll(*apUsers[u]).size();
        }
        // The indices cross: what the client received must equal what the accepted side had taken
        // for sending, and the reverse.
        return auReceived[0] == auSent[1] && auReceived[1] == auSent[0];
    })) << auReceived[0]
        << " of " << auSent[1];
}

TEST_F(CTlsPair, TellsACutAndAForgeryFromAClosure)
{
    // Ends the stream of TCP without the closing message of TLS, so the peer cannot take it for an
    // orderly end.
    const auto cut = [](int nSocket) { EXPECT_EQ(0, shutdown(nSocket, SHUT_WR)); };
    const auto forge = [](int nSocket) {
        // The length 5 is spelled out because the header contains a zero byte, at which a plain C
        // string would end after three. The header's last two bytes announce a body of 0x30, that
        // is 48 bytes, which matches what is appended.
        const std::string record = std::string("\x17\x03\x03\0\x30", 5) + std::string(0x30, 'x');
        EXPECT_EQ(static_cast<ssize_t>(record.size()), send(nSocket, record.data(), record.size(), 0));
    };
    struct SCase
    {
        void (*pfnHarm)(int);
        JxResult res;
    };
    for (const SCase& rstCase :
         {SCase{cut, resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST}, SCase{forge, resFE_TAVIKFW_TLS_SOCK_OUTGOINGBADRECORDMAC}})
    {
        CTlsUser victim(loop);
        Connect(victim, MakeContext(nullptr, true));
        ASSERT_TRUE(WaitFor(victim, "connected"));
        int nSocket = -1;
        // Writing to the descriptor itself bypasses the victim's TLS layer, so the record reaches
        // the peer without valid protection.
        ASSERT_EQ(resS_OK, victim.pSocket->GetHandle(&nSocket));
        rstCase.pfnHarm(nSocket);
        ASSERT_TRUE(WaitFor(*pAccepted, "error"));
        EXPECT_EQ(rstCase.res, pAccepted->res);
        EXPECT_FALSE(pAccepted->Has("closedByPeer"));
    }
}

TEST_F(CTlsPair, AConnectionClosedWhenItIsAcceptedStaysClosed)
{
    // Runs inside the server's accept callback, as soon as pAccepted is set and before its
    // handshake has made any progress in the log.
    fnAccepted = [&] { pAccepted->pSocket->CloseA(ISocket::eABORTIVE); };
    Connect(client, MakeContext(nullptr, true));
    ASSERT_TRUE(WaitFor(client, "error"));
    ASSERT_TRUE(WaitFor(*pAccepted, "closed"));
    EXPECT_EQ("closed ", pAccepted->strEvents);
}

TEST_F(CTlsPair, ALateVerdictTroublesNobody)
{
    client.bApproves = false;
    Connect(client, MakeContext(nullptr, true));
    ASSERT_TRUE(WaitFor(client, "approve"));
    client.pSocket->CloseA(ISocket::eGRACEFUL);
    ASSERT_TRUE(WaitFor(client, "closed"));
    // The answer comes after the closure that made it pointless; the unchanged log below shows
    // that it has no effect.
    client.pTls->TlsHandshakingApprovalCompletedA(resS_OK);
    for (unsigned u = 0; u < 20; ++u)
    {
        loop.Turn(1);
    }
    EXPECT_EQ("bound approve closed ", client.strEvents);

    // The same object serves another connection.
    client.strEvents.clear();
    client.bApproves = true;
    Establish();
}

TEST(CAsyncTlsSocketFactoryCreationMgr, MakesWhatTheDescriptionSays)
{
    SSocketLoop loop;
    struct SCase
    {
        // Layers from the outermost down to TCP, each with its options.
        std::vector<const char*> type;
        JxResult res;
        bool bServer;
    };
    // The TLS layer alone decides between client and server: the second case is a server although
    // its TCP layer says client. A layer without a mode, or TLS with nothing beneath it, is
    // refused.
    const SCase astCASES[] = {
        {{"SIP", "TLS, m=client", "TCP, m=client"}, resS_OK, false},
        {{"TLS, m=server", "TCP, m=client"}, resS_OK, true},
        {{"SIP", "TLS", "TCP"}, resFE_FAIL, false},
        {{"TLS, m=client"}, resFE_FAIL, false},
    };
    for (const SCase& rstCase : astCASES)
    {
        CEComPtr<IAsyncSocket> pSocket;
        ASSERT_EQ(rstCase.res, CAsyncSocketFactory::CreateAsyncSocket(loop.activation.Get(), rstCase.type.data(),
                                                                      rstCase.type.size(), pSocket.Receive()));
        if (pSocket)
        {
            CEComPtr<IAsyncTlsSocket> pTls;
            CEComPtr<IAsyncTlsServerSocket> pTlsServer;
            CEComPtr<IAsyncSocketTcpOptions> pOptions;
            EXPECT_EQ(!rstCase.bServer, JxSucceeded(pTls.QueryFrom(pSocket.Get())));
            EXPECT_EQ(rstCase.bServer, JxSucceeded(pTlsServer.QueryFrom(pSocket.Get())));
            // The options of the TCP layer can be reached through the layers above it.
            EXPECT_EQ(resS_OK, pOptions.QueryFrom(pSocket.Get()));
        }
    }
}
