#include "SipProxy/CSipStatelessProxySvc.h"

#include "SipProxy/test/SProxyBed.h"

namespace JxTech
{

namespace
{

std::string Serialize(const CSipPacket& rPacket)
{
    CBlob blob;
    rPacket.Serialize(blob);
    return std::string(blob.View());
}

CNewSipPacketPtr MakeReceived(const std::string& uri, const std::string& headers, ESipTransport eTransport = eUDP,
                              uint16_t uLocalPort = 5060)
{
    return SProxyBed::MakeReceived("INVITE " + uri, headers, "", eTransport, uLocalPort);
}

std::string GetValues(const CSipPacket& rPacket, ESipHeaderType eType)
{
    return SProxyBed::GetValues(rPacket, eType);
}
std::shared_ptr<CSipProxyConfig> MakeConfig()
{
    return SProxyBed::MakeConfig();
}

TEST(SipProxyHelper, CountsHops)
{
    const struct
    {
        const char* pszHeader;
        const char* pszForwarded;
    } astCASES[] = {{"", "70 "},
                    {"Max-Forwards: abc\r\n", "70 "},
                    {"Max-Forwards: 12\r\n", "11 "},
                    {"Max-Forwards: 1\r\n", "0 "},
                    {"Max-Forwards: 0\r\n", nullptr}};
    for (const auto& rst : astCASES)
    {
        CNewSipPacketPtr updated;
        const auto eEvent = CSipProxyHelper::ProcessReceivedRequest(
            *MakeConfig(), *MakeReceived("sip:bob@example.com", rst.pszHeader), updated);
        EXPECT_EQ(rst.pszForwarded != nullptr ? CSipProxyHelper::eREQUEST_TO_FORWARD : CSipProxyHelper::eTOO_MANY_HOPS,
                  eEvent);
        EXPECT_EQ(rst.pszForwarded != nullptr, static_cast<bool>(updated));
        if (updated)
        {
            EXPECT_EQ(rst.pszForwarded, GetValues(*updated, eHDR_MAX_FORWARDS));
        }
    }
}

TEST(SipProxyHelper, FollowsTheRouteSet)
{
    // As the proxy's own Record-Route comes back.
    const CNewSipPacketPtr first = MakeReceived("sip:bob@example.com", "");
    CNameAddr own;
    own.SetSipUri("proxy.example.com", 0, "");
    EXPECT_EQ(resS_OK, CSipProxyHelper::AddRecordRoute(*MakeConfig(), *first, own, nullptr));
    std::string ownUri = GetValues(*first, eHDR_RECORD_ROUTE);
    ownUri = ownUri.substr(1, ownUri.find('>') - 1);

    const struct
    {
        std::string uri;
        std::string route;
        std::string forwardedUri;
        std::string forwardedRoute;
    } astCASES[] = {
        {"sip:bob@pc.example.com", "<" + ownUri + ">, <sip:next.example.com;lr>", "sip:bob@pc.example.com",
         "<sip:next.example.com;lr> "},
        {"sip:bob@pc.example.com", "<sip:192.0.2.100;lr>", "sip:bob@pc.example.com", ""},
        {"sip:bob@pc.example.com", "<sip:next.example.com;lr>", "sip:bob@pc.example.com", "<sip:next.example.com;lr> "},
        // The hop before is a strict router.
        {ownUri, "<sip:next.example.com;lr>, <sip:bob@pc.example.com>", "sip:bob@pc.example.com",
         "<sip:next.example.com;lr> "},
        {ownUri, "<sip:bob@pc.example.com>", "sip:bob@pc.example.com", ""},
        {ownUri, "", ownUri, ""},
    };
    for (const auto& rst : astCASES)
    {
        CNewSipPacketPtr updated;
        CSipProxyHelper::ProcessReceivedRequest(
            *MakeConfig(), *MakeReceived(rst.uri, rst.route.empty() ? "" : "Route: " + rst.route + "\r\n"), updated);
        EXPECT_EQ("INVITE " + rst.forwardedUri + " SIP/2.0",
                  Serialize(*updated).substr(0, Serialize(*updated).find("\r\n")))
            << rst.route;
        EXPECT_EQ(rst.forwardedRoute, GetValues(*updated, eHDR_ROUTE)) << rst.route;
    }
}

TEST(SipProxyHelper, TellsRequestsForTheProxyFromOthers)
{
    const struct
    {
        const char* pszUri;
        ESipTransport eTransport;
        uint16_t uLocalPort;
        CSipProxyHelper::EServerProxyEvent eEvent;
    } astCASES[] = {
        {"sip:proxy.example.com", eUDP, 5060, CSipProxyHelper::eREQUEST_FOR_PROXY},
        {"sip:bob@example.com", eUDP, 5060, CSipProxyHelper::eREQUEST_TO_FORWARD},
        {"tel:+1555", eUDP, 5060, CSipProxyHelper::eREQUEST_FOR_PROXY},
        {"sip:proxy.example.com;maddr=192.0.2.100", eUDP, 5060, CSipProxyHelper::eREQUEST_FOR_PROXY},
        {"sip:proxy.example.com;maddr=192.0.2.100", eUDP, 5070, CSipProxyHelper::eREQUEST_TO_FORWARD},
        {"sip:proxy.example.com;maddr=192.0.2.100", eTCP, 5060, CSipProxyHelper::eREQUEST_TO_FORWARD},
        {"sip:proxy.example.com;maddr=192.0.2.200", eUDP, 5060, CSipProxyHelper::eREQUEST_TO_FORWARD},
        {"sip:proxy.example.com;maddr=192.0.2.100;transport=tcp", eTLS, 5060, CSipProxyHelper::eREQUEST_FOR_PROXY},
        {"sips:proxy.example.com;maddr=192.0.2.100", eTLS, 5061, CSipProxyHelper::eREQUEST_FOR_PROXY},
    };
    for (const auto& rst : astCASES)
    {
        CNewSipPacketPtr updated;
        EXPECT_EQ(rst.eEvent,
                  CSipProxyHelper::ProcessReceivedRequest(
                      *MakeConfig(), *MakeReceived(rst.pszUri, "", rst.eTransport, rst.uLocalPort), updated))
            << rst.pszUri << ' ' << rst.uLocalPort;
    }
}

TEST(SipProxyHelper, KeepsItsOwnCredentials)
{
    CNewSipPacketPtr updated;
    CSipProxyHelper::ProcessReceivedRequest(
        *MakeConfig(),
        *MakeReceived("sip:bob@example.com", "Proxy-Authorization: Digest realm=\"other.com\"\r\n"
                                             "Proxy-Authorization: Digest realm=\"example.com\",username=\"a\"\r\n"
                                             "Proxy-Authorization: Digest realm=\"example.com\",username=\"b\"\r\n"),
        updated);
    EXPECT_EQ("Digest realm=\"other.com\" Digest realm=\"example.com\",username=\"b\" ",
              GetValues(*updated, eHDR_PROXY_AUTHORIZATION));
}

TEST(SipProxyHelper, RecordsRoutesOfSipRequestsOnly)
{
    const CNewSipPacketPtr request = MakeReceived("sip:bob@example.com", "");
    const CNewSipPacketPtr response = CNewSipPacketPtr::Make(*request, 200, "OK", CSipPacket::eCOPY_RECORD_ROUTE);
    CNameAddr own;
    EXPECT_EQ(resFE_INVALID_ARGUMENT, CSipProxyHelper::AddRecordRoute(*MakeConfig(), *request, own, nullptr));
    own.SetSipUri("proxy.example.com", 0, "");
    own.GetSipUri()->SetParam("lr", "");
    EXPECT_EQ(resFE_INVALID_ARGUMENT, CSipProxyHelper::AddRecordRoute(*MakeConfig(), *response, own, nullptr));
    EXPECT_EQ(resS_OK, CSipProxyHelper::AddRecordRoute(*MakeConfig(), *request, own, nullptr));
    const std::string route = GetValues(*request, eHDR_RECORD_ROUTE);
    EXPECT_EQ(route.find(";lr"), route.rfind(";lr"));
}

struct CSipStatelessProxy : testing::Test, ISipStatelessProxyMgr
{
    CSipStatelessProxy()
    {
        EXPECT_EQ(resS_OK, svc.QueryFrom(bed.MakeProxyContext("CSipStatelessProxySvc")));
        EXPECT_EQ(resFE_INVALID_STATE, svc->ForwardRequest(*MakeReceived("sip:bob@192.0.2.9", "")));
        svc->SetManager(this);
        svc->SetConfig(MakeConfig());
    }
    ~CSipStatelessProxy() { svc.Reset(); }

    void EvRequestToForward(ISipStatelessProxySvc*, const CSipPacket&, CSipPacket& rUpdated) override
    {
        CNameAddr own;
        own.SetSipUri("", 0, "");
        EXPECT_EQ(resS_OK, svc->AddLocalRecordRoute(rUpdated, own, nullptr));
        EXPECT_EQ(resS_OK, svc->ForwardRequest(rUpdated));
    }
    void EvRequestForProxy(ISipStatelessProxySvc*, const CSipPacket&, CSipPacket&) override { bed.log << "mine "; }
    void EvTooManyHops(ISipStatelessProxySvc*, const CSipPacket&) override { bed.log << "hops "; }
    void EvResponseToForward(ISipStatelessProxySvc*, const CSipPacket&, CSipPacket& rUpdated) override
    {
        EXPECT_EQ(resS_OK, svc->ForwardResponse(rUpdated));
    }

    CRegisteredClasses<CSipStatelessProxySvc> classes;
    SProxyBed bed;
    CEComPtr<ISipStatelessProxySvc> svc;
};

TEST_F(CSipStatelessProxy, PassesARequestOnAndItsResponseBack)
{
    bed.Receive(*MakeReceived("sip:bob@192.0.2.9", ""));
    EXPECT_EQ("INVITE ", bed.Take());
    EXPECT_EQ(CSocketAddr("192.0.2.9", 5060), bed.lastRequest->GetPeerAddr());
    EXPECT_NE(std::string::npos, GetValues(*bed.lastRequest, eHDR_RECORD_ROUTE).find("@192.0.2.100;lr"));

    bed.Respond(200);
    EXPECT_EQ("200 ", bed.Take());
    const CSipPacket& rResponse = *bed.vecSent.back();
    EXPECT_EQ(CSocketAddr("192.0.2.7", 5080), rResponse.GetPeerAddr());
    EXPECT_EQ("SIP/2.0/UDP 192.0.2.7:5080;branch=z9hG4bKINVITE ", GetValues(rResponse, eHDR_VIA));
}

TEST_F(CSipStatelessProxy, PassesOnNothingElse)
{
    bed.Receive(*MakeReceived("sip:bob@192.0.2.9", "Max-Forwards: 0\r\n"));
    bed.Receive(*MakeReceived("sip:192.0.2.100", ""));
    bed.Receive(*CNewSipPacketPtr::Make(*MakeReceived("sip:bob@192.0.2.9", ""), 200, "OK",
                                        CSipPacket::eCOPY_RECORD_ROUTE)); // To nobody's request.
    EXPECT_EQ("hops mine ", bed.Take());
}

} // namespace

} // namespace JxTech
