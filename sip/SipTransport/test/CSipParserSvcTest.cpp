/*
 * Drives the parser service with raw bytes and checks what it passes up, answers or drops. Receive
 * puts bytes into the global principal buffer and calls the service; accepted packets end in
 * SUpperSvc, and answers are caught by the fixture as the data logger, since the sockets are not
 * open. Datagrams get a new socket each, while the stream tests keep one, because a message's
 * unfinished part lives in the socket's stream state. Several parser settings are static, so SetUp
 * or the tests themselves set them back.
 */
#include "SipTransport/SSipStreamState.h"
#include "SipTransport/test/STransport.h"

using namespace JxTech;

namespace
{

// The parser service between sockets that are not open and a test that notes what comes up and what would leave.
struct SParser : testing::Test, ISipDataLogger
{
    struct SUpperSvc : CSipTransportSvc
    {
        void ReceivedFromNetwork(const CSipPacket* pPacket, CSipClientSocket*) override
        {
            // Shares the packet rather than pointing to it, so that a test can inspect it after
            // the parser has let go of it.
            vecPackets.push_back(CSipPacketPtr::Share(pPacket));
        }
        void SocketError(CSipClientSocket&, JxResult) override {}
        // Does nothing, because this service is a member of the fixture and is destroyed with it.
        void Release() override {}
        JxResult SpecificShutdown(ISipTransportUser*, void*) override { return resS_OK; }

        std::vector<CSipPacketPtr> vecPackets;
    };

    void SetUp() override
    {
        // The buffer and the logger are reached through globals, so both are in place before the
        // parser is initialized.
        principalBuffer.ReserveCapacity(uPRINCIPAL_BUFFER_SIZE);
        g_pPrincipalBuffer = &principalBuffer;
        g_pSipDataLogger = this;
        pParser->Initialize(nullptr, &upper);
        // Static, and turned on by one of the tests; without this line the tests that expect
        // foreign responses to be dropped would depend on the order of running.
        CSipParserSvc::IgnoreTopViaSentByInReceivedResponses(false);
    }
    void TearDown() override
    {
        // The parser goes first, while the globals it uses still point to living objects.
        pParser->Release();
        g_pSipDataLogger = nullptr;
        g_pPrincipalBuffer = nullptr;
    }

    void LogRawData(bool, const CSocketAddr&, const CSocketAddr&, const CBlob&, unsigned) override {}
    void LogPacket(bool bSent, const CSipPacket& rPacket) override
    {
        // Only what is sent counts as an answer. It is kept as text, so it does not depend on the
        // packet's lifetime.
        if (bSent)
        {
            CBlob blob;
            rPacket.Serialize(blob);
            vecAnswers.emplace_back(blob.View());
        }
    }

    void Receive(CSipClientSocket& rSocket, std::string_view bytes)
    {
        principalBuffer.EraseAll();
        principalBuffer.Append(bytes);
        pParser->ReceivedFromNetwork(nullptr, &rSocket);
        // The parser must take all the bytes, even those of an unfinished message; what it needs
        // later it has to keep in the socket's stream state, since the next call erases this
        // buffer.
        EXPECT_TRUE(principalBuffer.IsEmpty());
    }
    // What becomes of one datagram: "taken", "dropped", or the answer.
    std::string ReceiveDatagram(std::string_view bytes)
    {
        // A new socket for each datagram, so that nothing is carried over from the one before.
        CSipClientSocket socket(*pParser, eUDP);
        vecAnswers.clear();
        upper.vecPackets.clear();
        Receive(socket, bytes);
        // A datagram is either passed up or answered, never both. The packets stay in the upper
        // service until the next call, so a test can look at them after "taken".
        EXPECT_LE(upper.vecPackets.size() + vecAnswers.size(), 1u);
        return !vecAnswers.empty() ? vecAnswers[0] : upper.vecPackets.empty() ? "dropped" : "taken";
    }

    CBlob principalBuffer;
    SUpperSvc upper;
    CSipParserSvc* pParser = new CSipParserSvc;
    std::vector<std::string> vecAnswers;
};

// Replaces the first occurrence only, so the pattern has to be long enough to hit the right place:
// "\r\nTo:" rather than "To:". A pattern that is missing fails the test, and the replace then
// throws, so no case runs on an unchanged text by mistake.
std::string Replace(std::string text, std::string_view from, std::string_view to)
{
    EXPECT_NE(std::string::npos, text.find(from)) << from;
    return text.replace(text.find(from), from.size(), to);
}

} // namespace

TEST_F(SParser, TakesRefusesOrDropsADatagram)
{
    const std::string good = MakeRequest("OPTIONS", "UDP");
    // One byte more than the largest body that is accepted.
    const std::string body(CSipParserSvc::uDEFAULT_MAX_PAYLOAD_SIZE + 1, 'x');
    std::string parameters;
    // Makes half the limit plus one. With a limit of 64 that would be 33 parameters, allowed in
    // one header, but 66 in the two headers that get them below; so the case shows that the limit
    // counts for the whole message.
    for (unsigned u = 0; u <= CSipParserSvc::uMAX_MESSAGE_PARAMETERS / 2; ++u)
    {
        parameters += ";p";
    }
    struct SCase
    {
        const char* pszWhat;
        std::string datagram;
        // Each of these pieces has to occur in the outcome, so a refusal can be checked by its
        // status line and its reason apart.
        std::vector<const char*> vecExpected;
    };
    // A datagram may have bytes behind its body, which are ignored, but not fewer than
    // Content-Length promises. Faulty requests are answered with the reason, except for an ACK,
    // which never gets a response. Faulty responses are dropped too, as is one whose top Via names
    // none of the listening addresses; here none has been added. The CSeq 4294967296 is the first
    // number that no longer fits 32 bits. Renaming From to X-From makes the header missing without
    // disturbing the rest.
    const SCase astCASES[] = {
        {"good", good, {"taken"}},
        {"no Content-Length", Replace(good, "Content-Length: 0\r\n", "") + "hello", {"taken"}},
        {"bytes behind the body", good + "more", {"taken"}},
        {"no SIP", std::string("\0\0\0\0", 4), {"dropped"}},
        {"no end of the headers", good.substr(0, good.size() - 4), {"dropped"}},
        {"too short a body",
         Replace(good, "Length: 0", "Length: 9"),
         {"SIP/2.0 400 Bad Request\r\n", "\r\n\r\nInvalid header(s): Content-Length"}},
        {"negative length", Replace(good, "Length: 0", "Length: -9"), {"SIP/2.0 400 Bad Request\r\n"}},
        {"huge length", Replace(good, "Length: 0", "Length: 4294967295"), {"SIP/2.0 400 Bad Request\r\n"}},
        {"large body", MakeRequest("OPTIONS", "UDP", "", body), {"SIP/2.0 513 Message Too Large\r\n"}},
        {"too many parameters together",
         Replace(Replace(good, "\r\nTo:", parameters + "\r\nTo:"), "\r\nFrom:", parameters + "\r\nFrom:"),
         {"SIP/2.0 513 ", "Too many parameters."}},
        {"other CSeq method", Replace(good, "1 OPTIONS", "1 INVITE"), {"SIP/2.0 400 ", "Invalid header(s): CSeq"}},
        {"method in other letters",
         Replace(good, "1 OPTIONS", "1 Options"),
         {"SIP/2.0 400 ", "Invalid header(s): CSeq"}},
        {"large CSeq", Replace(good, "1 OPTIONS", "4294967296 OPTIONS"), {"SIP/2.0 400 ", "Invalid header(s): CSeq"}},
        {"no From, no To",
         Replace(Replace(good, "From:", "X-From:"), "\r\nTo:", "\r\nX-To:"),
         {"SIP/2.0 400 ", "Invalid header(s): From To"}},
        {"no From, wrong Via",
         Replace(Replace(good, "From:", "X-From:"), "/UDP", "/TCP"),
         {"SIP/2.0 400 ", "Invalid header(s): top-most Via transport parameter"}},
        {"two Call-IDs",
         Replace(good, "CSeq:", "Call-ID: 2\r\nCSeq:"),
         {"SIP/2.0 400 ", "1 headers have been refused."}},
        {"address in brackets",
         Replace(good, "sip:bob@example.com SIP", "<sip:bob@example.com> SIP"),
         {"SIP/2.0 400 ", "Invalid request line."}},
        {"blanks in the address",
         Replace(good, "sip:bob@example.com SIP", "sip:bob@example.com; lr SIP"),
         {"SIP/2.0 400 ", "Invalid request line."}},
        {"other version", Replace(good, "com SIP/2.0", "com SIP/7.0"), {"SIP/2.0 505 SIP Version not supported\r\n"}},
        {"bad ACK", Replace(MakeRequest("ACK", "UDP"), "1 ACK", "1 BYE"), {"dropped"}},
        {"unknown one-letter header", Replace(good, "CSeq:", "y: identity\r\nCSeq:"), {"taken"}},
        {"response to somebody else",
         Replace(good, "OPTIONS sip:bob@example.com SIP/2.0", "SIP/2.0 200 OK"),
         {"dropped"}},
        {"response of another version",
         Replace(good, "OPTIONS sip:bob@example.com SIP/2.0", "SIP/7.0 200 OK"),
         {"dropped"}},
    };
    for (const SCase& rstCase : astCASES)
    {
        const std::string outcome = ReceiveDatagram(rstCase.datagram);
        for (const char* pszExpected : rstCase.vecExpected)
        {
            EXPECT_NE(std::string::npos, outcome.find(pszExpected)) << rstCase.pszWhat << ": " << outcome;
        }
    }

    // Without a length the body is what remains.
    ReceiveDatagram(Replace(good, "Content-Length: 0\r\n", "Content-Type: text/plain\r\n") + "hello");
    // Stops the test here if nothing came up, because the next lines index the first packet.
    ASSERT_EQ(1u, upper.vecPackets.size());
    ASSERT_NE(nullptr, upper.vecPackets[0]->GetBody());
    EXPECT_EQ("hello", upper.vecPackets[0]->GetBody()->View());
}

TEST_F(SParser, KnowsTheServersToWhichTheUnitTurnsByItself)
{
    struct SCase
    {
        const char* pszSent;
        bool bNamedByPeer;
        bool bServer;
    };
    // Of these three only the REGISTER marks the far end as a server. The OPTIONS goes to a next
    // hop that the peer itself named, which must not count as the unit's own choice.
    for (const SCase& rst :
         {SCase{"INVITE", false, false}, SCase{"OPTIONS", true, false}, SCase{"REGISTER", false, true}})
    {
        // The mark belongs to the socket, so each case starts with a new one.
        CSipClientSocket socket(*pParser, eUDP);
        Receive(socket, MakeRequest(rst.pszSent, "UDP"));
        // A copy of the packet just received serves as the one to send, which gives it the method
        // of the case.
        const CNewSipPacketPtr pSent = CNewSipPacketPtr::Make(*upper.vecPackets.back());
        pSent->SetNextHopOfPeer(rst.bNamedByPeer);
        pParser->SendToNetwork(*pSent, &socket, nullptr, nullptr);
        // The same INVITE arrives each time on the socket used for sending; only what was sent
        // before can make IsFromServer differ.
        Receive(socket, MakeRequest("INVITE", "UDP"));
        EXPECT_EQ(rst.bServer, upper.vecPackets.back()->IsFromServer()) << rst.pszSent;
    }
}

TEST_F(SParser, TakesMessagesThatOnlyLookWrong)
{
    // Of RFC 4475: blanks and folds wherever they may be, and names that hold a NUL.
    ASSERT_EQ("taken",
              ReceiveDatagram(
                  "INVITE sip:vivekg@chair-dnrc.example.com;unknownparam SIP/2.0\r\n"
                  "TO :\r\n sip:vivekg@chair-dnrc.example.com ;   tag    = 1918181833n\r\n"
                  "from   : \"J Rosenberg \\\\\\\"\"       <sip:jdrosen@example.com>\r\n  ;\r\n  tag = 98asjd8\r\n"
                  "MaX-fOrWaRdS: 0068\r\nCall-ID: wsinv.ndaksdj@192.0.2.1\r\nContent-Length   : 2\r\ncseq: 0009\r\n  "
                  "INVITE\r\n"
                  "Via  : SIP  /   2.0\r\n /UDP\r\n    192.0.2.2;branch=390skdjuw\r\ns :\r\n"
                  "NewFangledHeader:   newfangled value\r\n continued newfangled value\r\n"
                  "UnknownHeaderWithUnusualValue: ;;,,;;,;\r\nContent-Type: application/sdp\r\n"
                  "Route:\r\n <sip:services.example.com;lr;unknownwith=value;unknown-no-value>\r\n"
                  "v:  SIP  / 2.0  / TCP     spindle.example.com   ;\r\n  branch  =   z9hG4bK9ikj8  ,\r\n"
                  " SIP  /    2.0   / UDP  192.168.255.111   ; branch=\r\n z9hG4bK30239\r\n"
                  "m:\"Quoted string \\\"\\\"\" <sip:jdrosen@example.com> ; newparam =\r\n      newvalue ;\r\n"
                  "  secondparam ; q = 0.33\r\n\r\nv="));
    // The tag is found although blanks and line folds stand around the semicolon, the name and the
    // equals sign.
    EXPECT_EQ("98asjd8", upper.vecPackets[0]->GetHeaderList().Get(eHDR_FROM, nullptr, 1)->GetParam("tag")->View());

    ASSERT_EQ("taken",
              ReceiveDatagram(
                  "REGISTER sip:example.com SIP/2.0\r\nTo: sip:null-%00-null@example.com\r\n"
                  "From: sip:null-%00-null@example.com;tag=839923423\r\nMax-Forwards: 70\r\nCall-ID: escnull.39203\r\n"
                  "CSeq: 14398234 REGISTER\r\nVia: SIP/2.0/UDP host5.example.com;branch=z9hG4bKkdjuw\r\n"
                  "Contact: <sip:%00@example.com>\r\nContact: <sip:%00%00@example.com>\r\nL:0\r\n\r\n"));
    const CSipHeader* pContact = upper.vecPackets[0]->GetHeaderList().Get(eHDR_CONTACT);
    // Two Contact headers are kept as one header with one next header.
    ASSERT_EQ(1u, pContact->GetNbNextHeaders());
    // One user name is a single escaped NUL, the other two. Were they cut at the NUL, both would
    // be empty and compare as equal.
    EXPECT_FALSE(pContact->IsSingleHdrEquivalent(*pContact->InternalGetNextHeader()));
}

TEST_F(SParser, TakesResponsesToItsListeningAddresses)
{
    // The top Via of this response names Client.example:5070, which decides whether it is meant
    // for this unit.
    const std::string response = Replace(MakeRequest("OPTIONS", "UDP", "", "", "Client.example:5070"),
                                         "OPTIONS sip:bob@example.com SIP/2.0", "SIP/2.0 200 OK");
    // Written in other letters than the Via, because host names are compared without regard to
    // case.
    const CVector<CString> aliases{"client.EXAMPLE"};
    pParser->AddListenAddress("192.0.2.1", 5070, &aliases);
    pParser->AddListenAddress("client.example", 5070, nullptr);
    // The same name was added twice, once as an alias and once as an address. Removing one of them
    // must leave the other in force, so the response is still taken.
    pParser->RemoveListenAddress("client.example", 5070, nullptr);
    EXPECT_EQ("taken", ReceiveDatagram(response));
    pParser->RemoveListenAddress("192.0.2.1", 5070, &aliases);
    EXPECT_EQ("dropped", ReceiveDatagram(response));
}

TEST_F(SParser, CutsAStreamIntoMessagesWhereverItIsTorn)
{
    const std::string first = MakeRequest("MESSAGE", "TCP", "", "hello");
    // Lacks a From and is therefore refused, but its length is readable. The parser has to skip
    // its body, or the word "dropped" would be read as the start of the next message.
    const std::string refused = Replace(MakeRequest("MESSAGE", "TCP", "", "dropped"), "From:", "X-From:");
    const std::string last = MakeRequest("OPTIONS", "TCP");
    // The empty lines before, between and behind the messages have to be skipped as well.
    const std::string stream = "\r\n\r\n" + first + "\r\n" + refused + "\r\n\r\n" + last + "\r\n";
    // Tries every place where the stream can be torn with at least one byte on each side: within a
    // line end, a header name, a body or the empty lines between messages.
    for (size_t uCut = 1; uCut < stream.size(); ++uCut)
    {
        CSipClientSocket socket(*pParser, eTCP);
        vecAnswers.clear();
        upper.vecPackets.clear();
        Receive(socket, std::string_view(stream).substr(0, uCut));
        Receive(socket, std::string_view(stream).substr(uCut));
        // Asserts rather than expects, since the lines below index the packets and one bad cut is
        // enough to report.
        ASSERT_EQ(2u, upper.vecPackets.size()) << uCut;
        ASSERT_EQ("hello", upper.vecPackets[0]->GetBody()->View()) << uCut;
        ASSERT_EQ(eSIP_METHOD_OPTIONS, upper.vecPackets[1]->GetRequestLine()->GetMethod()) << uCut;
        ASSERT_EQ(1u, vecAnswers.size()) << uCut;
        ASSERT_TRUE(vecAnswers[0].starts_with("SIP/2.0 400 ")) << uCut;
    }
}

TEST_F(SParser, GoesOnAfterManyPipelinedMessages)
{
    // Together they are longer than one message may be.
    const std::string message = MakeRequest("OPTIONS", "TCP");
    std::string stream;
    // Leaves the stream as whole messages that still fit the buffer. With a buffer of 1000 and
    // messages of 300 bytes it would stop at 900, as 1200 is too many.
    while (stream.size() + message.size() < uPRINCIPAL_BUFFER_SIZE - 1)
    {
        stream += message;
    }
    CSipClientSocket socket(*pParser, eTCP);
    // The first byte comes alone, so a message is already under way when the large block arrives.
    // That block lacks the first byte but ends with the first byte of one more message, so it is
    // as long as the stream itself.
    Receive(socket, message.substr(0, 1));
    Receive(socket, stream.substr(1) + message.substr(0, 1));
    Receive(socket, message.substr(1));
    // The messages of the stream plus the one completed last; in the example above, 3 + 1.
    EXPECT_EQ(stream.size() / message.size() + 1, upper.vecPackets.size());
}

TEST_F(SParser, TellsARequestWhereItCameFrom)
{
    struct SCase
    {
        const char* pszSentBy;
        const char* pszParams;
        const char* pszExpected;
    };
    constexpr SCase astCASES[] = {
        {"10.0.0.5:5060", ";rport", "10.0.0.5:5060;rport=5062;received=10.0.0.5\r\n"},
        {"10.0.0.5:5060", ";received=1.2.3.4", "10.0.0.5:5060\r\n"},
        {"10.0.0.5:5060", "", "10.0.0.5:5060\r\n"},
        {"host.example", "", "host.example;received=10.0.0.5\r\n"},
        {"10.0.0.6", ";rport", "10.0.0.6;rport=5062;received=10.0.0.5\r\n"},
    };
    CSipClientSocket socket(*pParser, eTCP);
    for (const SCase& rstCase : astCASES)
    {
        // The state holds the sender's address before the headers come.
        Receive(socket, "O");
        socket.m_pStreamState->m_pPacket->SetPeerAddr(CSocketAddr("10.0.0.5", 5062));
        upper.vecPackets.clear();
        Receive(socket, Replace(MakeRequest("OPTIONS", "TCP"), "client.example;branch=z9hG4bK1;rport",
                                std::string(rstCase.pszSentBy) + rstCase.pszParams)
                            .substr(1));
        ASSERT_EQ(1u, upper.vecPackets.size());
        CBlob blob;
        upper.vecPackets[0]->Serialize(blob);
        EXPECT_NE(std::string_view::npos, blob.View().find(rstCase.pszExpected)) << blob.View();
    }
}

TEST_F(SParser, LosesPacketsWhileTooManyWait)
{
    const std::string good = MakeRequest("OPTIONS", "UDP");
    std::vector<CNewSipPacketPtr> vecHeld;
    do
    {
        // Fills the room for waiting packets until one is refused. That last one holds nothing and
        // is removed again, so the room is exactly full for this message.
        vecHeld.push_back(CNewSipPacketPtr::Make());
    }
    while (vecHeld.back()->Weigh(good));
    vecHeld.pop_back();
    EXPECT_EQ("dropped", ReceiveDatagram(good));
    // A packet from another address still finds room, so one sender cannot use up everything.
    const CNewSipPacketPtr pOfAnother = CNewSipPacketPtr::Make();
    pOfAnother->SetPeerAddr(CSocketAddr("192.0.2.9", 5060));
    EXPECT_TRUE(pOfAnother->Weigh(good));
    // Gives back what this packet took, so that it has no part in the result below.
    pOfAnother->EndWaiting();
    // Dropping one held packet frees the room for one message of the same size.
    vecHeld.pop_back();
    EXPECT_EQ("taken", ReceiveDatagram(good));
}

TEST_F(SParser, MessagesThatNeverEndHoldUpNoWholeOne)
{
    const std::string good = MakeRequest("OPTIONS", "TCP");
    {
        CSipClientSocket socket(*pParser, eTCP);
        Receive(socket, "OPTIONS sip:a SIP/2.0\r\nX: " + std::string(10000, ','));
        // An unfinished message is charged to a room of its own and not to the one for whole
        // packets. Its charge exceeds the 10000 commas, as the start of the message counts too.
        EXPECT_EQ(0u, CSipPacket::ms_waitingRoom.GetUsed());
        EXPECT_GT(SSipStreamState::ms_unfinishedRoom.GetUsed(), 10000u);
    }
    // The earlier socket is gone by now, and its share of the room with it; otherwise the last
    // check could not find zero.
    CSipClientSocket socket(*pParser, eTCP);
    Receive(socket, good.substr(0, 20));
    Receive(socket, good.substr(20));
    EXPECT_EQ(1u, upper.vecPackets.size());
    // Once the message is complete, nothing of it is charged as unfinished any longer.
    EXPECT_EQ(0u, SSipStreamState::ms_unfinishedRoom.GetUsed());
}

TEST_F(SParser, FindsTheWayBackInTheBranchOfItsProxy)
{
    struct SCase
    {
        const char* pszKey;
        // What the proxy hides in its branch. The length is given explicitly, since the bytes
        // contain NULs that would end a plain C string.
        std::string_view plain;
        const char* pszLocal;
    };
    const SCase astCASES[] = {
        {"secret key", std::string_view("\x13\xC4\x9C\x40\x02\x0A\x00\x00\x01", 9), "10.0.0.1"},
        {"12345", std::string_view("\x13\xC4\x9C\x40\x01\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\x01", 21),
         "::1"}, // As long as the Call-ID.
    };
    const std::string text =
        Replace(MakeRequest("OPTIONS", "UDP"), "OPTIONS sip:bob@example.com SIP/2.0", "SIP/2.0 200 OK");
    for (const SCase& rstCase : astCASES)
    {
        // The responses name a host that is not a listening address, so without this they would be
        // dropped before the branch is looked at.
        CSipParserSvc::IgnoreTopViaSentByInReceivedResponses(true);
        ASSERT_EQ("taken", ReceiveDatagram(text));
        CBlob blobHidden;
        CString strBranch;
        // Hides the bytes with the key and the packet. This has to come before the next
        // ReceiveDatagram, which clears the packets.
        CSipParserSvc::GenerateViaKey(rstCase.pszKey, *upper.vecPackets[0],
                                      reinterpret_cast<const uint8_t*>(rstCase.plain.data()),
                                      static_cast<unsigned>(rstCase.plain.size()), blobHidden);
        CStringHelper::ConvertToHexAscii(blobHidden, strBranch);
        // The branch is the usual z9hG4bK prefix, the hidden bytes in hexadecimal and a suffix
        // behind a dot. Set above the old Via, it makes a response with two of them.
        const std::string via =
            "Via: SIP/2.0/UDP proxy.example;branch=z9hG4bK" + std::string(strBranch.View()) + ".1\r\n";
        const std::string response = Replace(text, "Via:", via + "Via:");

        const auto receiveWithKeys = [&](std::unique_ptr<CVector<CString>> pvecstrKeys, const std::string& datagram) {
            CSipParserSvc::SetUaResponseMultipleViasCheck(true, std::move(pvecstrKeys));
            return ReceiveDatagram(datagram);
        };
        // With the check on, a response with several Vias is dropped if there are no keys or none
        // of them fits.
        EXPECT_EQ("dropped", receiveWithKeys(nullptr, response));
        EXPECT_EQ("dropped",
                  receiveWithKeys(std::make_unique<CVector<CString>>(CVector<CString>{"", "other"}), response));
        // The fitting key stands second, so the parser must go on after a key that fails.
        EXPECT_EQ("taken",
                  receiveWithKeys(std::make_unique<CVector<CString>>(CVector<CString>{"other", rstCase.pszKey}),
                                  Replace(response, "client.example;", "client.example;received=10.0.0.9;")));
        ASSERT_EQ(1u, upper.vecPackets.size());
        EXPECT_TRUE(CSocketAddr(rstCase.pszLocal, 5060) == upper.vecPackets[0]->GetLocalAddr());
        EXPECT_TRUE(CSocketAddr("10.0.0.9", 40000) == upper.vecPackets[0]->GetPeerAddr());
        EXPECT_EQ(static_cast<ESipTransport>(rstCase.plain[4]), upper.vecPackets[0]->GetTransport());
        // Static as well, so it is turned off before the next case and the next test.
        CSipParserSvc::SetUaResponseMultipleViasCheck(false, nullptr);
    }
}
