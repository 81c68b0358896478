#pragma once

#include "Network/CAsyncSocketFactory.h"
#include "Network/CTcpServerSocket.h"
#include "Network/CTcpSocket.h"
#include "Network/CUdpSocket.h"
#include "ServicingThread/test/Loops.h"
#include "SipTransport/CSipConnectionSvc.h"
#include "SipTransport/CSipParserSvc.h"
#include "SipTransport/CSipTransportMgr.h"
#include "SipTransport/SipStackGlobals.h"

#include <string>

namespace JxTech
{

inline const CSocketAddr g_LOOPBACK(CSocketAddr::eINET_LOOPBACK);

// A request with what every one must have. The Via names the sender's real address when it is given.
inline std::string MakeRequest(const std::string& method, const std::string& transport,
                               const std::string& moreHeaders = "", const std::string& body = "",
                               const std::string& sentBy = "client.example")
{
    return method + " sip:bob@example.com SIP/2.0\r\nVia: SIP/2.0/" + transport + " " + sentBy +
           ";branch=z9hG4bK1;rport\r\n" +
           "From: <sip:alice@example.com>;tag=a1\r\nTo: <sip:bob@example.com>\r\nCall-ID: call1\r\nCSeq: 1 " + method +
           "\r\n" + moreHeaders + "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

// The transport on the thread of the test, which plays its user, its only observer and its peers.
struct STransport : testing::Test, ISipTransportObserver, ISipTransportUser
{
    void SetUp() override
    {
        principalBuffer.ReserveCapacity(uPRINCIPAL_BUFFER_SIZE);
        g_pPrincipalBuffer = &principalBuffer;
        g_pTransportThread = loop.activation.Get();
        ASSERT_EQ(resS_OK, pMgr->Initialize());
        pMgr->AddObserverA(this, ISipTransportMgr::eLAST);
        CSipParserSvc::IgnoreTopViaSentByInReceivedResponses(true);
    }
    void TearDown() override
    {
        vecPackets.clear();
        vecResults.clear();
        if (uRemoved == 0)
        {
            pMgr->ShutdownA(this, nullptr);
            EXPECT_EQ(resS_OK, NextResult());
        }
        EXPECT_EQ(1u, uRemoved);
        pMgr->Release();
        for (unsigned u = 0; u < 100; ++u)
        {
            loop.Turn();
        }
        g_pTransportThread = nullptr;
        g_pPrincipalBuffer = nullptr;
    }

    JxResult EvPacketReceived(const CSipPacket& rPacket, bool) override
    {
        vecPackets.push_back(CSipPacketPtr::Share(&rPacket));
        return resS_OK;
    }
    void EvTransportError(JxResult res, const CSocketAddr&, const CSocketAddr&, ESipTransport) override
    {
        strEvents += "error ";
        resError = res;
    }
    void EvConnectionClosed(const CSocketAddr&, const CSocketAddr&, ESipTransport, EClosureType eType) override
    {
        strEvents += eType == eCLOSURE_PEER ? "closedByPeer " : "closed ";
    }
    void EvConnectionEstablished(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport) override
    {
        strEvents += "established ";
        connectedLocal = rLocalAddr;
        connectedPeer = rPeerAddr;
    }
    void EvObserverRemoved() override { ++uRemoved; }
    void EvCommandResult(JxResult res, void*) override { vecResults.push_back(res); }

    // The outcome of a command, in the order of their coming.
    JxResult NextResult()
    {
        if (!loop.TurnUntil([&] { return !vecResults.empty(); }))
        {
            return resFE_TIMEOUT;
        }
        const JxResult res = vecResults.front();
        vecResults.erase(vecResults.begin());
        return res;
    }

    // Listens on a port that the kernel chooses.
    CSocketAddr Listen(ESipTransport eTransport)
    {
        EXPECT_EQ(resS_OK, pMgr->ListenA(eTransport, g_LOOPBACK, this, nullptr));
        EXPECT_EQ(resS_OK, NextResult());
        CSocketAddr address;
        for (const auto& rpSocket : CAsyncSocketFactory::GetSocketList())
        {
            unsigned uSize = 0;
            const std::string type = rpSocket->GetSocketType(&uSize)[1];
            if (type == (eTransport == eUDP ? "UDP" : eTransport == eTCP ? "TCP, m=server" : "TLS, m=server"))
            {
                rpSocket->GetLocalAddress(&address);
            }
        }
        return address;
    }

    // As the peer. It lets as many wait as the backlog says.
    static void Listen(CTcpServerSocket& rServer, int nBacklog, CSocketAddr& rAddress)
    {
        ASSERT_EQ(resS_OK, rServer.Create(CSocketAddr::eINET));
        ASSERT_EQ(resS_OK, rServer.Bind(&g_LOOPBACK, &rAddress));
        ASSERT_EQ(resS_OK, rServer.Listen(nBacklog));
    }
    static void Open(CIoSocket& rSocket, const CSocketAddr& rPeerAddr)
    {
        ASSERT_EQ(resS_OK, rSocket.Create(CSocketAddr::eINET));
        ASSERT_EQ(resS_OK, rSocket.Bind(&g_LOOPBACK, nullptr));
        ASSERT_EQ(resS_OK, rSocket.Connect(&rPeerAddr));
        ASSERT_EQ(resS_OK, rSocket.SetBlocking(false));
    }
    static void Write(CIoSocket& rSocket, std::string_view bytes)
    {
        unsigned uSent = 0;
        EXPECT_EQ(resS_OK, rSocket.Send(reinterpret_cast<const uint8_t*>(bytes.data()),
                                        static_cast<unsigned>(bytes.size()), &uSent));
        EXPECT_EQ(bytes.size(), uSent);
    }
    // What has come when it contains the text, or after too long.
    std::string ReadUntil(CIoSocket& rSocket, std::string_view text)
    {
        std::string read;
        loop.TurnUntil([&] {
            uint8_t auBytes[65536];
            unsigned uReceived = 0;
            if (JxSucceeded(rSocket.Recv(auBytes, sizeof auBytes, &uReceived)))
            {
                read.append(reinterpret_cast<char*>(auBytes), uReceived);
            }
            return read.find(text) != std::string::npos;
        });
        return read;
    }
    bool WaitForPackets(size_t uCount)
    {
        return loop.TurnUntil([&] { return vecPackets.size() >= uCount; });
    }

    CNewSipPacketPtr MakePacket(ESipTransport eTransport, const CSocketAddr& rPeerAddr)
    {
        CNewSipPacketPtr pPacket = CNewSipPacketPtr::Make("OPTIONS", nullptr, nullptr);
        auto pUri = std::make_unique<CSipUri>();
        pUri->Set("example.com", 0, "bob");
        pPacket->GetRequestLine()->SetRequestUri(std::move(pUri));
        pPacket->SetTransport(eTransport);
        pPacket->SetPeerAddr(rPeerAddr);
        return pPacket;
    }

    SLoop loop;
    CBlob principalBuffer;
    CSipTransportMgr* pMgr = new CSipTransportMgr;
    std::vector<CSipPacketPtr> vecPackets;
    std::vector<JxResult> vecResults;
    std::string strEvents;
    CSocketAddr connectedLocal;
    CSocketAddr connectedPeer;
    JxResult resError = resS_OK;
    unsigned uRemoved = 0;
};

} // namespace JxTech
