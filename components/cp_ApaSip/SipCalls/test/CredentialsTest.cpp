/*
 * Checks to whom the gateway shows its digest credentials when a request of a call is challenged
 * with 407. The fixture fills two process-wide singletons, the known servers and the firewall
 * rules, and its destructor empties them again for the next test. Connect brings up a call whose
 * Record-Route and Contact headers decide where later requests go. The tests then challenge such a
 * request, read from Take what was sent and told to the line, and look for the signature in the
 * last request.
 */
#include "NetLink/CLocalFirewall.h"
#include "SCallsBed.h"
#include "SipTransport/CSipServers.h"

namespace JxTech
{

namespace
{

// The realm is the one the fixture has credentials for, so a request that stays unsigned was held
// back on purpose and not for want of a password.
const std::string g_challenge = "Proxy-Authenticate: Digest realm=\"home\",nonce=\"n\"\r\n";

// The unit's proxy is at 10.0.0.1, and its registrar at 10.0.0.4. The firewall lets in 10.0.0.2 and 10.0.0.3, but not
// the stranger at 10.0.0.66.
struct CCredentialsTest : CCallTest
{
    CCredentialsTest()
    {
        m_provision.m_vecCredentials = {{"home", {"user", "secret"}}};
        CSipServers::Instance()->Note(CSocketAddr("10.0.0.4", 5060));
        CLocalFirewall::Instance()->SetRules([](uint8_t, const CSocketAddr& rSource, const CSocketAddr&) {
            const CString strSource = rSource.GetAddress(false);
            return strSource == "10.0.0.2" || strSource == "10.0.0.3";
        });
    }
    ~CCredentialsTest() override
    {
        CSipServers::Instance()->Forget();
        CLocalFirewall::Instance()->SetRules(nullptr);
    }

    // The headers travel in the INVITE of the peer or in his 200, whichever he sends. The final
    // Take drops the trace of the setup, so that the tests see only what follows.
    SCall Connect(bool bByPeer, const std::string& headers)
    {
        SCall call;
        if (bByPeer)
        {
            call = Invite(Sdp(), headers);
            Lift(call);
            Run();
            Send(call, "ACK");
        }
        else
        {
            call = Dial();
            Reply("INVITE", 200, Sdp(), headers);
        }
        Take();
        return call;
    }
    bool IsSigned() { return Last("INVITE").find("Proxy-Authorization: ") != std::string::npos; }
};

} // namespace

TEST_F(CCredentialsTest, GoOnlyWhereNoStrangerCouldReadWhatIsGoodForACall)
{
    // With eALWAYS later requests are signed unasked, with eWHEN_ASKED only the challenged one is
    // repeated with a signature, and with eNEVER the challenge counts as a refusal.
    enum EOutcome
    {
        eALWAYS,
        eWHEN_ASKED,
        eNEVER
    };
    const struct
    {
        const char* m_pszWho;
        bool m_bByPeer;
        std::string m_routes;
        std::string m_contact;
        EOutcome m_eOutcome;
    } astCASES[] = {
        {"one server", false, "", "200@10.0.0.1", eALWAYS},
        {"one server, known by his name", true, "<sip:10.0.0.1;lr>, <sip:Provider.Example;lr>", "200@provider.example",
         eALWAYS},
        {"the second one behind that name", true, "<sip:10.0.0.3;lr>", "200@10.0.0.2", eALWAYS},
        {"a proxy before the called party", false, "<sip:10.0.0.1;lr>", "200@10.0.0.66", eWHEN_ASKED},
        {"an edge and an inner server", false, "<sip:10.0.0.3;lr>, <sip:10.0.0.1;lr>", "200@10.0.0.66", eWHEN_ASKED},
        {"the registrar behind another server", true, "<sip:10.0.0.2;lr>", "200@10.0.0.4:5070", eALWAYS},
        {"an inner server whom no rule lets in", false, "<sip:10.9.9.9;lr>, <sip:10.0.0.1;lr>", "200@10.0.0.3", eNEVER},
        {"a caller", true, "<sip:10.0.0.2;lr>, <sip:10.0.0.66;lr>", "0900@10.0.0.2", eNEVER},
        {"a caller who is called directly", true, "", "0900@10.0.0.66", eNEVER},
        {"a called party", false, "<sip:10.0.0.66;lr>, <sip:10.0.0.1;lr>", "0900@10.0.0.1", eNEVER},
        {"a caller who goes by a name", true, "<sip:10.0.0.2;lr>, <sip:stranger.example;lr>", "0900@10.0.0.2", eNEVER},
        {"a caller beside the server", true, "<sip:10.0.0.2;lr>", "0900@10.0.0.2;maddr=10.0.0.66", eNEVER},
        {"a caller on the server's way", true, "<sip:10.0.0.2;maddr=10.0.0.66;lr>", "0900@10.0.0.2", eNEVER},
    };
    for (const auto& rst : astCASES)
    {
        SCOPED_TRACE(rst.m_pszWho);
        const std::string routes = rst.m_routes.empty() ? "" : "Record-Route: " + rst.m_routes + "\r\n";
        const SCall call = Connect(rst.m_bByPeer, routes + "Contact: <sip:" + rst.m_contact + ">\r\n");
        Tell<CCallMessageInfoHold>(call);
        Reply("INVITE", 407, "", g_challenge);
        if (rst.m_eOutcome == eNEVER)
        {
            // The hold fails after the ACK for the 407, and the line is told so; the call itself
            // goes on with its sound.
            EXPECT_EQ("INVITE ACK <held:no ", Take());
            EXPECT_EQ("both", Sound(call));
        }
        else
        {
            EXPECT_EQ("INVITE ACK INVITE ", Take());
            EXPECT_TRUE(IsSigned());
            Reply("INVITE", 200, Sdp(), "Contact: <sip:" + rst.m_contact + ">\r\n");
            // An ACK for a 200 gets no answer, so nobody can ask for its credentials. It has them
            // unasked or not at all.
            EXPECT_EQ(rst.m_eOutcome == eALWAYS, Last("ACK").find("Proxy-Authorization: ") != std::string::npos);
            Tell<CCallMessageInfoResume>(call);
            EXPECT_EQ(rst.m_eOutcome == eALWAYS, IsSigned());
            Reply("INVITE", 200, Sdp());
        }
        EXPECT_EQ(rst.m_eOutcome == eNEVER, HasReported(eCREDENTIALS_WITHHELD));
        HangUp(call.m_uId);
        Reply("BYE", 407, "", g_challenge);
        // A BYE is signed in each of the cases, even for a stranger. The digest covers the method,
        // so what he reads there does not fit an INVITE.
        EXPECT_HAS(Last("BYE"), "Proxy-Authorization: ");
        Reply("BYE", 200);
        ForgetThePast();
    }
}

TEST_F(CCredentialsTest, GoToTheServerThatTheUnitHasChosenForTheCall)
{
    CCallProperties called = Number("200");
    // This host is neither the proxy nor the registrar of the fixture, and the firewall rule does
    // not name it. What makes it known is the choice made for this one call.
    called.SetPropertyStr(uCP_HOST, "10.0.0.5");
    const SCall call = Dial(called);
    Reply("INVITE", 200, Sdp(), "Record-Route: <sip:10.0.0.5;lr>\r\nContact: <sip:200@10.0.0.66>\r\n");
    Tell<CCallMessageInfoHold>(call);
    Reply("INVITE", 407, "", g_challenge);
    EXPECT_EQ("INVITE ACK <connect INVITE ACK INVITE ", Take());
}

TEST_F(CCredentialsTest, KnowAServerByEachFormOfItsIpv6Address)
{
    m_storage.m_stContact.m_address = CSocketAddr("2001:db8::1", 5060);
    CSipServers::Instance()->Note(CSocketAddr("2001:db8::2", 5060));
    EXPECT_TRUE(m_storage.IsLetIn("[2001:db8::2]"));
    // The same address in another spelling: letter case and a written zero group must not matter,
    // so comparing the texts would not do.
    EXPECT_TRUE(m_storage.IsLetIn("[2001:DB8:0::2]"));
    EXPECT_FALSE(m_storage.IsLetIn("[2001:db8::66]"));
}

TEST_F(CCredentialsTest, FollowACallOnlyToWhomTheFirewallLetsIn)
{
    for (const auto& [pszTarget, bLetIn] : {std::pair{"sip:300@10.0.0.2", true},
                                            {"sip:300@10.0.0.66", false},
                                            {"sip:0900@10.0.0.2;maddr=10.0.0.66", false}})
    {
        SCOPED_TRACE(pszTarget);
        SCall call = Connect(true, "");
        Send(call, "REFER", "", std::string("Refer-To: <") + pszTarget + ">\r\n");
        Reply("NOTIFY", 200);
        Dial(m_target);
        EXPECT_EQ("202 NOTIFY <transfer INVITE ", Take());
        Reply("INVITE", 407, "", g_challenge);
        // Without credentials the transferred call fails, and the NOTIFY tells the transferor
        // before the line is released.
        EXPECT_EQ(bLetIn ? "ACK INVITE " : "ACK NOTIFY <release:21 ", Take());
        Reply("INVITE", 404);
        Send(call, "BYE");

        Dial();
        Reply("INVITE", 407, "", g_challenge);
        EXPECT_TRUE(IsSigned()); // The line has dialled that number itself.
        Reply("INVITE", 302, "", std::string("Contact: <") + pszTarget + ">\r\n");
        EXPECT_EQ(bLetIn, IsSigned());
        Take();
        // A stale nonce means that the signature was not wrong, only too old. A server that is let
        // in gets a second one, while the other target still gets none.
        Reply("INVITE", 407, "", "Proxy-Authenticate: Digest realm=\"home\",nonce=\"m\",stale=true\r\n");
        EXPECT_EQ(bLetIn ? "ACK INVITE " : "ACK <release:21 ", Take());
        Reply("INVITE", 404);
        Take();
    }
}

TEST_F(CCredentialsTest, ACallWhoseRefreshGetsNoneIsRefreshedByUpdate)
{
    for (const uint16_t uAnswer : {200, 405})
    {
        const SCall call = Connect(false, "Contact: <sip:200@10.0.0.66>\r\n");
        // Just over half an hour, when the refresh of the session is due. The peer challenges the
        // INVITE and gets no signature, so an UPDATE takes its place at once.
        Run(1800100);
        Reply("INVITE", 407, "", g_challenge);
        EXPECT_EQ("INVITE ACK UPDATE ", Take());
        Reply("UPDATE", uAnswer);
        Run(1800100);
        // The next refresh starts with UPDATE and no longer tries INVITE. A 405 serves as well as
        // a 200 here, and the call stays up.
        EXPECT_EQ("UPDATE ", Take()) << uAnswer;
        Reply("UPDATE", uAnswer);
        Run(1700000);
        EXPECT_EQ("", Take()) << uAnswer;
        HangUp(call.m_uId);
        Reply("BYE", 200);
        Take();
    }
}

} // namespace JxTech
