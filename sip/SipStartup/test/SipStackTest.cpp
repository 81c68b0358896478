/*
 * Sends OPTIONS requests through a whole running stack to a peer made of plain sockets, and looks
 * at what arrives there and what comes back. A small service, attached to a SIP context like those
 * of the stack, sends the request through a transaction and records the answers in static members.
 * The test thread builds and sends on the core thread, then plays the peer itself. The tests cover
 * the source port, repeated answers and the choice between UDP and TCP.
 */
#include "SipCore/CSipContextSvc.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipCore/CoreThread.h"
#include "SipCore/ISipClientTransaction.h"
#include "SipCore/ISipRequestContext.h"
#include "SipCore/SSipModule.h"
#include "SipStartup/test/SRunningStack.h"

#include <poll.h>
#include <regex>
#include <sys/socket.h>

namespace JxTech
{

namespace
{

// Lets the test reach the service through QueryFrom on the context. The destructor is protected,
// so nobody can delete the service through this interface.
class IRequestSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IRequestSvc"};
    virtual void Send(CSipPacket& rRequest) = 0;

protected:
    ~IRequestSvc() = default;
};

// Sends requests as they are and writes down the codes of the answers.
class CRequestSvc final : public CSipSharedCoreSvc<IRequestSvc>
{
public:
    static constexpr SEComGuid ms_clsid{"CRequestSvc"};
    // Static, because the context creates the service from its class identifier and the test never
    // holds the object itself.
    static inline std::vector<unsigned> ms_vecAnswers;
    static inline std::counting_semaphore<> ms_answered{0};
    using CSipSharedCoreSvc::CSipSharedCoreSvc;

    // Each request gets a request context of its own. The services of the SIP context must be
    // collected first, since UpdatePacket lets them work on the packet, and only the updated
    // packet may be sent. As owner, this service gets the events of the answer.
    void Send(CSipPacket& rRequest) override
    {
        CEComPtr<ISipRequestContext> reqCtx;
        EXPECT_EQ(resS_OK, reqCtx.CreateInstance(CLSID_CSipRequestContext));
        reqCtx->SetParent(static_cast<IRequestSvc*>(this));
        reqCtx->SetOwner(this);
        GetFromContext<IPrivateSipContext>()->CollectReqCtxConnectionSvc(rRequest, ESipDirection::eSENT,
                                                                         reqCtx->GetReqCtxConnectionSvcVector());
        EXPECT_EQ(resS_OK, reqCtx->UpdatePacket(rRequest));
        EXPECT_TRUE(JxSucceeded(reqCtx->SendPacketThroughTransaction(rRequest)));
    }
    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket&, ESipDirection) override { return {}; }
    void OnPacketReceived(ISipRequestContext&, const CSipPacket&, CSipCoreEventList& rEvents) override
    {
        // Only puts the answer on the list; it is dealt with when the event comes back through
        // CallEvent.
        rEvents.AddEvent(nullptr, this, false);
    }
    void CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rPacket) override
    {
        // Recorded before ms_answered is released, so a test that has acquired it may read the
        // vector.
        ms_vecAnswers.push_back(rPacket.GetStatusLine()->GetCode());
        CEComPtr<ISipClientEventControl> control;
        control.QueryFrom(&rReqCtx);
        control->ClearClientEvents();
        ms_answered.release();
    }
};

// A peer of plain sockets.
class CPeer
{
public:
    // Both sockets share one address and port, so the transport that the stack picks decides which
    // of them is reached.
    explicit CPeer(const CSocketAddr& rAddr) : m_nUdp(Open(SOCK_DGRAM, rAddr)), m_nTcp(Open(SOCK_STREAM, rAddr))
    {
        EXPECT_EQ(0, listen(m_nTcp, 1));
    }
    ~CPeer()
    {
        close(m_nUdp);
        close(m_nTcp);
    }

    // The buffer is larger than any UDP datagram over IPv4, so nothing is cut off. A time-out or
    // an error yields an empty string, the -1 of recvfrom being raised to 0.
    std::string ReceiveDatagram(CSocketAddr& rFrom)
    {
        char szText[65536];
        socklen_t uLength = CSocketAddr::uSOCK_ADDR_CAPACITY;
        const ssize_t nSize = IsReadable(m_nUdp, uPATIENCE_MS)
                                  ? recvfrom(m_nUdp, szText, sizeof szText, 0, rFrom.GetSockAddr(), &uLength)
                                  : 0;
        return {szText, static_cast<size_t>(std::max<ssize_t>(nSize, 0))};
    }
    void SendDatagram(const std::string& text, const CSocketAddr& rTo)
    {
        EXPECT_EQ(static_cast<ssize_t>(text.size()),
                  sendto(m_nUdp, text.data(), text.size(), 0, rTo.GetSockAddr(), rTo.GetSockAddrLength()));
    }
    // True needs a TCP connection, data on it, and no datagram waiting. The last check need not be
    // patient: by then the message has already come over TCP.
    bool IsReachedOverTcpOnly()
    {
        const int nSocket = IsReadable(m_nTcp, uPATIENCE_MS) ? accept(m_nTcp, nullptr, nullptr) : -1;
        const bool bMessage = nSocket >= 0 && IsReadable(nSocket, uPATIENCE_MS) && !IsReadable(m_nUdp, 0);
        close(nSocket);
        return bMessage;
    }

private:
    static int Open(int nType, const CSocketAddr& rAddr)
    {
        const int nSocket = socket(AF_INET, nType, 0);
        const int nReuse = 1; // After the connections of the test before.
        setsockopt(nSocket, SOL_SOCKET, SO_REUSEADDR, &nReuse, sizeof nReuse);
        EXPECT_EQ(0, bind(nSocket, rAddr.GetSockAddr(), rAddr.GetSockAddrLength()));
        return nSocket;
    }
    // For a listening socket this means that a connection waits to be accepted.
    static bool IsReadable(int nSocket, int nPatienceMs)
    {
        pollfd stPoll{nSocket, POLLIN, 0};
        return poll(&stPoll, 1, nPatienceMs) == 1;
    }

    const int m_nUdp;
    const int m_nTcp;
};

// Swaps the request line for a status line and keeps the headers, so that Via, Call-ID and CSeq
// match the transaction. From Content-Length on, everything is replaced: "Content-Length: 1500"
// and its body become "Content-Length: 0" and an empty line. The request must hold at least one
// line end, or substr throws.
std::string MakeOk(const std::string& request)
{
    return "SIP/2.0 200 OK" + std::regex_replace(request.substr(request.find("\r\n")),
                                                 std::regex("Content-Length: \\d+\r\n[^]*"),
                                                 "Content-Length: 0\r\n\r\n");
}

// A started stack that listens on port 5070 over UDP and TCP, with a context whose services can
// send a request to the peer at port 5090.
struct CSipStackAtWork : SRunningStack
{
    CSipStackAtWork()
    {
        peerAddr.SetPort(5090);
        // The test's own service is no module of the stack, so it is made known here by hand;
        // otherwise AttachService could not create it.
        EXPECT_EQ(resS_OK, ms_stMODULE.m_pfnInitialize());
        SetThreads();
        EXPECT_EQ(resS_OK, config->Startup());
        void* pAddress = nullptr;
        EXPECT_EQ(resS_OK, config->AddLocalAddress(localAddr, {}, {}, pAddress));
        for (const ESipTransport eTransport : {eUDP, eTCP})
        {
            Listen(pAddress, 5070, eTransport);
            // Waits for each result, so both commands are done before a test sends anything.
            EXPECT_TRUE(Wait(results));
        }
        CallOnCore([&] {
            EXPECT_EQ(resS_OK, context.CreateInstance(CLSID_CSipContext));
            for (const SEComGuid& rclsid :
                 {SEComGuid("CSipDestinationSelectionSvc"), SEComGuid("CSipServerLocationSvc"),
                  SEComGuid("CSipViaManagementSvc"), SEComGuid("CSipSymmetricUdpSvc"), CRequestSvc::ms_clsid})
            {
                EXPECT_EQ(resS_OK, context->AttachService(rclsid)) << rclsid.m_pszName;
            }
        });
        // The static results outlast a test. The codes are cleared here but the semaphore is not,
        // so a test that gets an answer has to acquire it.
        CRequestSvc::ms_vecAnswers.clear();
    }
    ~CSipStackAtWork() override
    {
        // The context and its services are released on the core thread while it still serves the
        // stack. The service's module goes last, when nothing can create or use it any more.
        CallOnCore([&] {
            context->Clear();
            context.Reset();
        });
        EXPECT_EQ(resS_OK, config->ShutdownA());
        EXPECT_TRUE(Wait(ended));
        ms_stMODULE.m_pfnFinalize();
    }

    void SendOptions(size_t uBodySize = 0)
    {
        CallOnCore([&] {
            auto pUri = std::make_unique<CSipUri>();
            pUri->Set(peerAddr.GetAddress(false), peerAddr.GetPort(), "bob");
            const CNewSipPacketPtr packet = CNewSipPacketPtr::Make("OPTIONS", nullptr, nullptr);
            packet->GetRequestLine()->SetRequestUri(std::move(pUri));
            // No Via is given here: the one that the peer sees is added on the way out.
            const std::string headers = "From: <sip:alice@example.com>;tag=a\r\nTo: <sip:bob@example.com>\r\nCall-ID: "
                                        "c1\r\nCSeq: 1 OPTIONS\r\n\r\n";
            const char* pc = headers.data();
            packet->GetHeaderList().AppendRawData(pc, headers.data() + headers.size());
            packet->GetHeaderList().CommitRawDataList(nullptr);
            CBlob blobBody;
            blobBody.Append(std::string(uBodySize, 'x'));
            packet->SetBody(std::move(blobBody));
            CEComPtr<IRequestSvc> svc;
            // A failure leaves only the lambda, not the test.
            ASSERT_EQ(resS_OK, svc.QueryFrom(context.Get()));
            svc->Send(*packet);
        });
    }

    static constexpr SSipModule ms_stMODULE = MakeSipServiceModule<CRequestSvc>();

    CSocketAddr peerAddr = localAddr;
    CEComPtr<ISipContext> context;
};

TEST_F(CSipStackAtWork, ExchangesARequestAndItsAnswerFromThePortThatListens)
{
    CPeer peer(peerAddr);
    SendOptions();
    CSocketAddr from;
    const std::string request = peer.ReceiveDatagram(from);
    CSocketAddr listeningAddr = localAddr;
    listeningAddr.SetPort(5070);
    // The request must leave from the listening port and not from one chosen at random, and its
    // Via must name the same port for the answer.
    EXPECT_EQ(listeningAddr, from);
    const std::string via =
        "Via: SIP/2.0/UDP " + std::string(localAddr.GetAddress(false).CStr()) + ":5070;branch=z9hG4bK[0-9a-f]{17}\r\n";
    EXPECT_TRUE(std::regex_search(request, std::regex(via))) << request;

    // The answer comes twice; behind it a request tells that both were served.
    peer.SendDatagram(MakeOk(request), from);
    peer.SendDatagram(MakeOk(request), from);
    peer.SendDatagram(request, from);
    // The request sent back belongs to no transaction and so ends up in EvPacketReceived. It was
    // sent behind both answers, so their handling is over by now and try_acquire need not wait.
    EXPECT_TRUE(Wait(received));
    EXPECT_TRUE(CRequestSvc::ms_answered.try_acquire());
    // Two copies of the answer have arrived, but the service was told of just one.
    EXPECT_EQ(std::vector{200u}, CRequestSvc::ms_vecAnswers);
}

TEST_F(CSipStackAtWork, SendsALargeRequestOverTcpWhenItMay)
{
    CPeer peer(peerAddr);
    SendOptions(1500);
    // The body of 1500 bytes makes the stack leave UDP, although the same request without a body
    // goes out as a datagram.
    EXPECT_TRUE(peer.IsReachedOverTcpOnly());
}

TEST_F(CSipStackAtWork, SendsALargeRequestAsOneDatagramWhenItMust)
{
    CPeer peer(peerAddr);
    // With UDP alone allowed, there is no other transport to turn to.
    EXPECT_EQ(resS_OK, config->SetSupportedSipTransport(eUDP));
    SendOptions(1500);
    CSocketAddr from;
    const std::string request = peer.ReceiveDatagram(from);
    // The body arrives whole, in a single datagram.
    EXPECT_TRUE(request.ends_with(std::string(1500, 'x')));
    EXPECT_EQ(resS_OK, config->SetSupportedSipTransport(eUDP | eTCP | eTLS));
    peer.SendDatagram(MakeOk(request), from);
    EXPECT_TRUE(Wait(CRequestSvc::ms_answered));
}

} // namespace

} // namespace JxTech
