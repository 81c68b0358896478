/*
 * Checks how a SIP context answers challenges, reaches its proxy, writes contacts and judges
 * bodies, with a test bed in the place of the peer. SAsker sends an OPTIONS through the bed, the
 * fixture answers with Respond or Challenge, and the results are read from the bed's last request
 * and its log. MakeStorage builds the storage over m_provision, which a test fills first; some
 * fields are changed afterwards and are expected to count at once.
 */
#include "SipBase/CClientAuthCx.h"

#include "SipBase/testing/SFakeProvision.h"
#include "SipUserAgent/CSipDigestClientAuthSvc.h"
#include "SipUserAgent/CSipGenericSvc.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

// Sends each OPTIONS from a new context, as the forks of a call have one each.
struct SAsker : CClientAuthCx
{
    SAsker(CStorage& rStorage, SUserAgentBed& rBed) : m_rBed(rBed) { Initialize(&rStorage); }

    // An ASSERT that fails in here ends only Ask. The test that called it goes on to its own
    // checks.
    void Ask()
    {
        unsigned uIndex = 0;
        ASSERT_EQ(resS_OK, CreateBasicContext(uIndex, eATTACH_SERVER_LOCATION));
        // The basic context does not bring the user agent service, so it is attached before GetSvc
        // asks for it below.
        m_vecpContext[uIndex]->AttachService(CLSID_CSipUserAgentSvc);
        CNameAddr party;
        party.SetSipUri("10.0.0.1", 0, "peer");
        const auto userAgent = GetSvc<ISipUserAgentSvc>(uIndex);
        userAgent->SetLocalAddr(party);
        userAgent->SetRemoteAddr(party);
        userAgent->SetCurrentTarget(party.GetUri(), true);
        // Comes after the target is set, because for a strict router the target itself has to end
        // up in the Route header.
        ASSERT_EQ(resS_OK, ConfigureOutboundProxy(uIndex));
        CEComPtr<ISipClientTransaction> transaction;
        ASSERT_EQ(resS_OK,
                  GetSvc<ISipGenericSvc>(uIndex)->SendRequest("OPTIONS", nullptr, nullptr, nullptr, transaction));
        m_rBed.Run();
    }

    ISipGatewayProvision::SAuthEntityId GetAuthEntityId() const override { return {}; }
    CString GetAuthUserName() const override { return "100"; }
    void OnAuthenticationFailed(const CSipPacket&) override { m_rBed.log << "gave up "; }
    void EvSuccess(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }
    void EvFailure(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        m_rBed.log << "failed ";
        rControl.ClearClientEvents();
    }

    SUserAgentBed& m_rBed;
};

struct CSipCxTest : testing::Test
{
    CStorage& MakeStorage()
    {
        m_provision.m_stSettings.m_bUseSymmetricUdpSourcePort = false;
        // emplace destroys the storage of the call before, so no context may still be using that
        // one. Tests call this again after they have changed m_stConfig.
        m_storage.emplace().InitializeStep1({"default", CCallInterfaceId::nINT_TYPE_SIP}, nullptr, nullptr, nullptr,
                                            {.m_pGwProv = &m_provision, .m_pSipEpProv = &m_provision});
        m_storage->m_stContact.m_address = CSocketAddr("10.0.0.1", 5060);
        return *m_storage;
    }
    // The user with whom the request comes again.
    std::string Challenge(const std::string& realm)
    {
        m_bed.Respond(407, "Proxy-Authenticate: Digest realm=\"" + realm + "\",nonce=\"n\"\r\n");
        const std::string answer = m_bed.GetHeader(*m_bed.lastRequest, eHDR_PROXY_AUTHORIZATION);
        // 10 is the length of the searched text, up to and including its quote. Without the header
        // the search fails and uUser means nothing, but then the empty answer is returned before
        // it is used.
        const size_t uUser = answer.find("username=\"") + 10;
        return answer.empty() ? "" : answer.substr(uUser, answer.find('"', uUser) - uUser);
    }

    CRegisteredClasses<CSipGenericSvc, CSipDigestClientAuthSvc> m_classes;
    SUserAgentBed m_bed;
    SFakeProvision m_provision;
    // Declared after m_provision, whose address it was given, so that it is destroyed first.
    std::optional<CStorage> m_storage;
};

std::string Print(const CSipHeader& rHeader)
{
    CBlob blob;
    rHeader.Serialize(blob);
    return std::string(blob.View());
}

} // namespace

TEST_F(CSipCxTest, TriesTheCredentialsOfARealmInTurnAndAnewForEachContext)
{
    // For the realm "home" the first entry is passed over and the second gives "first". The third
    // repeats it and must not cost a request; the fourth fits any realm and gives "second".
    m_provision.m_vecCredentials = {
        {"other", {"stranger", "x"}}, {"home", {"first", "x"}}, {"home", {"first", "x"}}, {"", {"second", "x"}}};
    SAsker asker(MakeStorage(), m_bed);
    for (unsigned uFork = 0; uFork < 2; ++uFork)
    {
        asker.Ask();
        EXPECT_EQ("first", Challenge("home"));
        EXPECT_EQ("second", Challenge("home"));
        // No credentials are left, so no fourth OPTIONS follows. The result is not compared: the
        // last request is still the one signed by "second".
        Challenge("home");
        EXPECT_EQ("OPTIONS OPTIONS OPTIONS gave up failed ", m_bed.Take());
    }

    // This removes the entry that fits any realm. Nothing is left for "unknown", so the first
    // challenge already ends the attempt.
    m_provision.m_vecCredentials.pop_back();
    asker.Ask();
    EXPECT_EQ("", Challenge("unknown"));
    EXPECT_EQ("OPTIONS gave up failed ", m_bed.Take());
}

TEST_F(CSipCxTest, ReachesTheOutboundProxyInTheWayThatItWants)
{
    // The packet goes to the proxy's address in every case, and only the Route header differs: a
    // loose router is named there itself, a strict one leaves that place to the real target.
    const struct
    {
        EOutboundProxyType m_eType;
        const char* m_pszRoute;
    } astCASES[] = {
        {EOutboundProxyType::eLOOSE_ROUTER, "<sip:10.0.0.9:5070;lr>"},
        {EOutboundProxyType::eSTRICT_ROUTER, "<sip:peer@10.0.0.1>"},
        {EOutboundProxyType::eNO_ROUTE_HEADER, ""},
    };
    m_provision.m_stConfig.m_outboundProxy = {"10.0.0.9", 5070};
    for (const auto& rst : astCASES)
    {
        m_provision.m_stConfig.m_eOutboundProxyType = rst.m_eType;
        // The asker is a temporary that ends with this statement, before the next round replaces
        // the storage under it.
        SAsker(MakeStorage(), m_bed).Ask();
        EXPECT_EQ(rst.m_pszRoute, m_bed.GetHeader(*m_bed.lastRequest, eHDR_ROUTE));
        EXPECT_EQ(CSocketAddr("10.0.0.9", 5070), m_bed.lastRequest->GetPeerAddr());
        m_bed.Respond(200);
    }
}

TEST_F(CSipCxTest, ContactsNameOnlyWhatThePeerCannotAssume)
{
    CNameAddr source;
    source.SetSipUri("home.example", 0, "100");
    source.GetSipUri()->SetParam("user", "phone");
    // The host of the source gives way to the contact address, while its user and parameters stay.
    // Port 5060 and UDP are what a peer assumes, so neither is written.
    EXPECT_EQ("<sip:100@10.0.0.1;user=phone>", Print(*CSipCx::CreateContact(MakeStorage(), source, 1, false)));

    m_provision.m_stConfig.m_uTransports = eTLS;
    m_provision.m_strUserAgentDomain = "line.example";
    CStorage& rStorage = MakeStorage();
    rStorage.m_stContact.m_bPortConfigured = true;
    // A second port yields a second contact, which differs from the first in nothing but the port.
    rStorage.m_uSecondContactPort = 16000;
    const auto vecpContacts = CSipCx::CreateContacts(rStorage, source, 1, true);
    ASSERT_EQ(2u, vecpContacts.size());
    EXPECT_EQ("<sip:100@line.example:5060;transport=tls;user=phone>", Print(*vecpContacts[0]));
    EXPECT_EQ("<sip:100@line.example:16000;transport=tls;user=phone>", Print(*vecpContacts[1]));

    // A port within the domain wins over the contact's own 5060. With false as the last argument
    // the transport is left out, although it is still TLS.
    m_provision.m_strUserAgentDomain = "line.example:5070";
    EXPECT_EQ("<sip:100@line.example:5070;user=phone>", Print(*CSipCx::CreateContact(rStorage, source, 1, false)));
}

TEST_F(CSipCxTest, JudgesBodiesAsStrictlyAsTheOperatorWants)
{
    // The text part makes the strictest setting refuse the whole body, while the SDP part is
    // enough for the middle one: "011".
    const std::string mixed =
        "--b\r\nContent-Type: text/plain\r\n\r\nhello\r\n--b\r\nContent-Type: application/sdp\r\n\r\nv=0\r\n--b--\r\n";
    const struct
    {
        std::string m_type;
        std::string m_body;
        const char* m_pszVerdicts; // By Reject, Allow and Ignore.
        bool m_bHasSdp;
    } astCASES[] = {
        {"application/sdp", "v=0", "111", true},
        {"Application/SDP;charset=\"utf-8\"", "v=0", "111", true},
        {"application/sdp;charset=latin1", "v=0", "001", true},
        {"text/plain", "hello", "001", false},
        {"text/plain", "", "111", false},
        {"multipart/mixed;boundary=b", mixed, "011", true},
    };
    const CStorage& rStorage = MakeStorage();
    m_bed.MakeUserAgent({});
    for (const auto& rst : astCASES)
    {
        SCOPED_TRACE(rst.m_type);
        const CNewSipPacketPtr request = m_bed.MakeRequest("INFO", "Content-Type: " + rst.m_type + "\r\n", rst.m_body);
        std::string verdicts;
        // The digits follow the numeric values 0, 1 and 2 of the enumeration, so the table depends
        // on their order.
        for (int nBehavior = 0; nBehavior < 3; ++nBehavior)
        {
            m_provision.m_stSettings.m_eUnsupportedContentTypeBehavior = EUnsupportedContentTypeBehavior{nBehavior};
            verdicts += CSipCx::AreContentTypesSupported(&rStorage, *request) ? '1' : '0';
        }
        EXPECT_EQ(rst.m_pszVerdicts, verdicts);
        const CBlob* const pSdp = CSipCx::GetPayload(*request, "application", "sdp");
        // A missing payload is compared as empty text, so null and an empty body look the same
        // here.
        EXPECT_EQ(rst.m_bHasSdp ? "v=0" : "", pSdp != nullptr ? pSdp->View() : "");
    }
}

} // namespace JxTech
