/*
 * Checks where requests and answers go: the next hop, request URI and Route headers of a request,
 * and the peer address of an answer. A test calls MakeContext, which puts the service into a
 * context of the bed, and then lets the bed send or receive an OPTIONS built by MakeOptions. The
 * hooks onUpdate, onSend and onFailure decide what becomes of a try. What went out is then read
 * from vecSent or lastRequest and mostly compared as text.
 */
#include "SipCoreSvc/CSipDestinationSelectionSvc.h"

#include "SipCore/testing/SSipCoreBed.h"

namespace JxTech
{

namespace
{

// The text must end with an empty line, or the parser would not report complete headers. Port 999
// of the peer is not among the ports expected later, so an answer that went back to it would be
// noticed.
CNewSipPacketPtr Parse(const std::string& text)
{
    CNewSipPacketPtr packet = CNewSipPacketPtr::Make();
    const char* pc = text.data();
    EXPECT_EQ(resS_SIPPARSER_HEADERS_COMPLETE, packet->AppendRawData(pc, text.data() + text.size()));
    EXPECT_EQ(resS_OK, packet->CommitRawDataList(nullptr));
    packet->SetPeerAddr(CSocketAddr("192.0.2.7", 999));
    packet->SetTransport(eUDP);
    return packet;
}

CNewSipPacketPtr MakeOptions(const std::string& uri, const std::string& route,
                             const std::string& via = "SIP/2.0/UDP pc.example.com")
{
    // The counter gives each request its own branch and Call-ID, z9hG4bK1 and c1 for the first, so
    // that none is taken for a repetition of an earlier one.
    static unsigned uCount = 0;
    const std::string number = std::to_string(++uCount);
    return Parse("OPTIONS " + uri + " SIP/2.0\r\nVia: " + via + ";branch=z9hG4bK" + number +
                 "\r\nFrom: <sip:a@example.com>;tag=a\r\nTo: <sip:b@example.com>\r\n"
                 "Call-ID: c" +
                 number + "\r\nCSeq: 1 OPTIONS\r\n" + (route.empty() ? "" : "Route: " + route + "\r\n") + "\r\n");
}

template <typename TValue>
std::string ToText(const TValue& rValue)
{
    CBlob blob;
    rValue.Serialize(blob);
    return std::string(blob.View());
}

std::string GetRoutes(const CSipPacket& rPacket)
{
    std::string routes;
    for (const CSipHeader* p = rPacket.GetHeaderList().Get(eHDR_ROUTE); p != nullptr; p = p->InternalGetNextHeader())
    {
        routes += ToText(p->GetNameAddr());
    }
    return routes;
}

struct CDestinationSelection : testing::Test
{
    ISipDestinationSelectionSvc& MakeContext()
    {
        ISipContext* pContext = bed.MakeContext({"CSipDestinationSelectionSvc", "CTestConnectionSvc", "CTestSvc"});
        CEComPtr<ISipDestinationSelectionSvc> svc;
        EXPECT_EQ(resS_OK, svc.QueryFrom(pContext));
        return *svc.Get(); // The bed holds the context.
    }

    // Declared before the bed, so that the class is registered before the bed exists and until
    // after it is gone.
    CRegisteredClasses<CSipDestinationSelectionSvc> classes;
    SSipCoreBed bed;
};

TEST_F(CDestinationSelection, RoutesRequests)
{
    struct SCase
    {
        const char* pszUri;
        const char* pszRoute;
        const char* pszNextHop;
        const char* pszSentUri;
        const char* pszSentRoute;
    };
    constexpr SCase astCASES[] = {
        {"sip:bob@b.com", "", "sip:bob@b.com", "sip:bob@b.com", ""},
        {"sip:bob@b.com", "<sip:p1.com;lr>, <sip:p2.com>", "sip:p1.com;lr", "sip:bob@b.com",
         "<sip:p1.com;lr><sip:p2.com>"},
        {"sips:bob@b.com", "<sip:p1.com;lr>", "sips:p1.com;lr", "sips:bob@b.com", "<sip:p1.com;lr>"},
        {"tel:+1234", "<sip:p1.com;lr>", "sip:p1.com;lr", "tel:+1234", "<sip:p1.com;lr>"},
        // A router of the old kind.
        {"sip:bob@b.com", "<sip:p1.com>, <sip:p2.com;lr>", "sip:p1.com", "sip:p1.com",
         "<sip:p2.com;lr><sip:bob@b.com>"},
    };
    MakeContext().SetConnectionId(7);
    bed.onUpdate = [](ISipRequestContext&, CSipPacket& rPacket) {
        rPacket.GetHeaderList().Get(eHDR_VIA)->RemoveRawHeader();
        *rPacket.GetHeaderList().Get(eHDR_VIA)->GetParam("branch") += "x"; // Each try is a transaction of its own.
        return resS_OK;
    };
    for (const SCase& rstCase : astCASES)
    {
        // The peer refuses the first copy; the second one must be the same.
        bed.onSend = [this](const CSipPacket&) { return bed.vecSent.size() % 2 == 1 ? resFE_FAIL : resS_OK; };
        // A try is in vecSent before onSend is asked: the size is 1 for the first, which fails,
        // and 2 for the second, which passes. The result returned here brings the second one
        // about.
        bed.onFailure = [](const CSipPacket&, JxResult, ISipReqCtxConnectionSvc::ERetryState&) {
            return resSW_SIPCORE_MUST_RETRY;
        };
        bed.vecSent.clear();
        EXPECT_EQ(resS_OK, bed.Send(MakeOptions(rstCase.pszUri, rstCase.pszRoute)));
        ASSERT_EQ(2u, bed.vecSent.size());
        const CSipPacket& rSent = *bed.vecSent.back();
        EXPECT_EQ(rstCase.pszNextHop, ToText(rSent.GetNextHopUri()));
        EXPECT_EQ(rstCase.pszSentUri, ToText(*rSent.GetRequestLine()->GetRequestUri()));
        EXPECT_EQ(rstCase.pszSentRoute, GetRoutes(rSent));
        EXPECT_EQ(7u, rSent.GetPersistentConnectionId());
        bed.Respond(200);
    }
}

TEST_F(CDestinationSelection, SendsEverythingToAnOutboundProxy)
{
    CSipUri proxy;
    proxy.Set("proxy.com", 5070, "");
    MakeContext().SetDestination(proxy);
    EXPECT_EQ(resS_OK, bed.Send(MakeOptions("sip:bob@b.com", "<sip:p1.com>")));
    EXPECT_EQ("sip:proxy.com:5070", ToText(bed.lastRequest->GetNextHopUri()));
    // p1.com has no lr parameter, yet the Route stays as it was: the proxy takes over the next hop
    // and leaves the routes alone.
    EXPECT_EQ("<sip:p1.com>", GetRoutes(*bed.lastRequest));
    bed.Respond(200);
}

TEST_F(CDestinationSelection, KnowsWhetherAPeerHasNamedTheNextHop)
{
    // The request is outside a dialog unless a tag for To is given. The flag is set to bInDialog
    // before sending, and what is returned is the flag that the sent request carries.
    const auto isOfPeer = [this](const char* pszTag, bool bInDialog = false) {
        const CNewSipPacketPtr packet = MakeOptions("sip:bob@b.com", "");
        packet->SetNextHopOfPeer(bInDialog);
        if (*pszTag != '\0')
        {
            packet->GetHeaderList().Get(eHDR_TO)->SetParam("tag", pszTag);
        }
        EXPECT_EQ(resS_OK, bed.Send(packet));
        bed.Respond(200);
        return bed.lastRequest->IsNextHopOfPeer();
    };
    ISipDestinationSelectionSvc& rSvc = MakeContext();
    EXPECT_FALSE(isOfPeer(""));
    EXPECT_TRUE(isOfPeer("b")) << "from its Contact";
    EXPECT_TRUE(isOfPeer("", true)) << "in a dialog with a peer who has no tag";
    rSvc.SetTargetOfPeer();
    EXPECT_TRUE(isOfPeer(""));
    // A destination outweighs both the target set before and the tag in To.
    rSvc.SetDestination(CSipUri());
    EXPECT_FALSE(isOfPeer("b")) << "the operator's proxy";
}

TEST_F(CDestinationSelection, AnswersWhereTheViaSays)
{
    struct SCase
    {
        const char* pszVia;
        const char* pszPeer;
        uint16_t uPort;
    };
    // The address comes from maddr, else from received, else from the sender of the packet; the
    // port from rport, else from Via, else it is 5060. With maddr the port of Via counts, hence
    // 5070 and not 4000. An rport of 99999 does not fit into 16 bits and not.a.number is no
    // address, so both are passed over.
    constexpr SCase astCASES[] = {
        {"SIP/2.0/UDP pc.com", "192.0.2.7", 5060},
        {"SIP/2.0/UDP pc.com:5070", "192.0.2.7", 5070},
        {"SIP/2.0/UDP pc.com:5070;received=192.0.2.8;rport=4000", "192.0.2.8", 4000},
        {"SIP/2.0/UDP pc.com:5070;received=192.0.2.8;rport=4000;maddr=192.0.2.9", "192.0.2.9", 5070},
        {"SIP/2.0/UDP pc.com:5070;rport=99999;maddr=not.a.number", "192.0.2.7", 5070},
        {"SIP/2.0/UDP pc.com:5070;received=[2001:db8::1]", "2001:db8::1", 5070},
    };
    MakeContext();
    for (const SCase& rstCase : astCASES)
    {
        bed.Receive(*MakeOptions("sip:gw.com", "", rstCase.pszVia));
        bed.serverControl->SendResponse(200, nullptr, nullptr, nullptr);
        bed.Run();
        EXPECT_EQ(CSocketAddr(rstCase.pszPeer, rstCase.uPort), bed.vecSent.back()->GetPeerAddr()) << rstCase.pszVia;
    }
}

TEST_F(CDestinationSelection, LooksForTheSenderWhenAnAnswerFails)
{
    struct SCase
    {
        const char* pszVia;
        const char* pszNextHop;
    };
    // The second try goes by the name in Via and no longer by the address of the sender. Port 5070
    // is kept, and TLS turns into a sips URI over TCP.
    constexpr SCase astCASES[] = {
        {"SIP/2.0/UDP pc.com:5070", "sip:pc.com:5070;transport=UDP"},
        {"SIP/2.0/tls pc.com", "sips:pc.com;transport=TCP"},
    };
    MakeContext();
    for (const SCase& rstCase : astCASES)
    {
        bed.vecSent.clear();
        bed.onSend = [this](const CSipPacket&) { return bed.vecSent.size() == 1 ? resFE_FAIL : resS_OK; };
        bed.onFailure = [](const CSipPacket&, JxResult, ISipReqCtxConnectionSvc::ERetryState&) {
            return resSW_SIPCORE_MUST_RETRY;
        };
        bed.Receive(*MakeOptions("sip:gw.com", "", rstCase.pszVia));
        bed.serverControl->SendResponse(200, nullptr, nullptr, nullptr);
        bed.Run();
        ASSERT_EQ(2u, bed.vecSent.size());
        EXPECT_EQ(rstCase.pszNextHop, ToText(bed.vecSent.back()->GetNextHopUri()));
    }
}

} // namespace

} // namespace JxTech
