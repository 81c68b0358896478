/*
 * Puts the digest service of a test user agent through 401 and 407 challenges and reads its
 * reactions from a log. A test sends a request through mgr, answers it with Challenge or
 * bed.Respond, and compares the words from bed.Take with those expected, in order. The service
 * calls STestAuthMgr, which logs a word and then either repeats the request or passes the response
 * on, so that the generic manager's success or failure word follows. Check works out the digest
 * anew from the password and so plays the server.
 */
#include "SipUserAgent/CSipDigestClientAuthSvc.h"
#include "SipCoreSvc/SipDigest.h"
#include "SipUserAgent/CSipGenericSvc.h"
#include "SipUserAgent/SipUserAgentResults.h"
#include "SipUserAgent/testing/STestGenericMgr.h"

#include <gtest/gtest.h>

using namespace JxTech;

namespace
{

constexpr const char* pszUSER = "bob";
constexpr const char* pszPASSWORD = "secret";

// A missing parameter and an empty one both give an empty string, so an expected "" does not tell
// them apart. Without the quotation marks, qop=auth and qop="auth" compare alike.
std::string GetParam(const CSipHeader& rHeader, const char* pszName)
{
    const CToken* const ptokValue = rHeader.GetParam(pszName);
    CString strValue = ptokValue == nullptr ? CString() : CString(*ptokValue);
    RemoveQuotationMarks(strValue);
    return strValue.CStr();
}

// An application with one password for all realms.
struct STestAuthMgr : ISipDigestClientAuthMgr
{
    explicit STestAuthMgr(SUserAgentBed& rBed) : rBed(rBed) {}

    // Hands over a hash of user, realm and password, not the password. A listed realm must still
    // be open: the first SetCredentials has to succeed and a second one for the same realm has to
    // give resFE_DUPLICATE. The request is repeated once, after the loop, when the last realm has
    // been served.
    void EvCredentialsRequired(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                               const CSipPacket&) override
    {
        rBed.log << "required ";
        for (const ISipDigestClientAuthSvc::SChallengeData* pstChallenge : rSvc.GetChallenges())
        {
            CString strHash;
            JxGetMd5HashA1(pszUSER, pstChallenge->m_strRealm, pszPASSWORD, strHash);
            EXPECT_EQ(resS_OK, rSvc.SetCredentials(pstChallenge->m_strRealm, pszUSER, strHash));
            EXPECT_EQ(resFE_DUPLICATE, rSvc.SetCredentials(pstChallenge->m_strRealm, pszUSER, strHash));
        }
        Repeat(rControl);
    }
    void EvReadyToRespond(ISipDigestClientAuthSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        rBed.log << "ready ";
        Repeat(rControl);
    }
    void EvCredentialsRefused(ISipDigestClientAuthSvc&, ISipClientEventControl& rControl, const CString& rstrRealm,
                              const CSipPacket&) override
    {
        rBed.log << "refused:" << rstrRealm.CStr() << ' ';
        // Lets the response go on to the generic manager, which is why refused:r is followed by
        // failure:401 in the log.
        rControl.CallNextClientEvent();
    }
    void EvTooManyChallenges(ISipDigestClientAuthSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        rBed.log << "toomany ";
        rControl.CallNextClientEvent();
    }
    void EvAuthenticationInfoInvalid(ISipDigestClientAuthSvc&, ISipClientEventControl& rControl,
                                     const std::vector<JxResult>& rvecResults, const CSipPacket&) override
    {
        rBed.log << "invalid:" << std::hex << rvecResults.at(0) << std::dec << ' ';
        rControl.CallNextClientEvent();
    }

    static void Repeat(ISipClientEventControl& rControl)
    {
        CEComPtr<ISipClientTransaction> transaction;
        EXPECT_EQ(resS_OK, rControl.ReIssueRequest(nullptr, transaction));
    }

    SUserAgentBed& rBed;
};

struct CSipDigestClientAuthSvcTest : testing::Test
{
    // The order matters, as members are made from top to bottom and destroyed in reverse: the
    // classes are registered before a user agent is made and outlive it, and bed exists before the
    // managers that are built from it.
    CRegisteredClasses<CSipDigestClientAuthSvc, CSipGenericSvc> classes;
    SUserAgentBed bed;
    STestAuthMgr authMgr{bed};
    STestGenericMgr mgr{bed};
    CEComPtr<ISipDigestClientAuthSvc> svc;

    void SetUp() override
    {
        ISipContext* const pContext =
            bed.MakeUserAgent({"CSipDigestClientAuthSvc", "CSipSessionSvc", "CSipGenericSvc"});
        mgr.Attach(pContext);
        svc = bed.Get<ISipDigestClientAuthSvc>(pContext);
        ASSERT_EQ(resS_OK, svc->SetManager(&authMgr));
    }

    // As the server sees it, which knows the password; answers the nonce count.
    static std::string Check(const CSipPacket& rRequest, ESipHeaderType eType = eHDR_AUTHORIZATION)
    {
        // Gives "none" without such a header, an empty string if the credentials have no nc, as is
        // the case without qop, and otherwise the count, such as 00000001.
        const CSipHeader* const pCredentials = rRequest.GetHeaderList().Get(eType);
        if (pCredentials == nullptr)
        {
            return "none";
        }
        // With qop=auth-int the digest covers the body as well.
        const CBlob* const pBody = rRequest.GetBody();
        CString strExpected;
        EXPECT_EQ(resS_OK,
                  JxCalculateDigestResponse(
                      rRequest.GetRequestLine()->GetMethodToken(), GetParam(*pCredentials, "username").c_str(),
                      GetParam(*pCredentials, "realm").c_str(), pszPASSWORD, GetParam(*pCredentials, "uri").c_str(),
                      GetParam(*pCredentials, "qop").c_str(), GetParam(*pCredentials, "algorithm").c_str(), strExpected,
                      GetParam(*pCredentials, "nonce").c_str(), GetParam(*pCredentials, "nc").c_str(),
                      GetParam(*pCredentials, "cnonce").c_str(), pBody));
        EXPECT_STREQ(strExpected.CStr(), pCredentials->GetParam("response")->CStr());
        return GetParam(*pCredentials, "nc");
    }
    // As the peer gets it.
    CNewSipPacketPtr GetLastRequest() const { return bed.Parse(bed.Print(*bed.lastRequest)); }
    // A code of 401 gives WWW-Authenticate, another one Proxy-Authenticate. The params go in
    // unchanged, so a line break and a further header inside them make a response with several
    // challenges.
    void Challenge(const std::string& params, uint16_t uCode = 401)
    {
        bed.Respond(uCode,
                    (uCode == 401 ? "WWW-Authenticate: Digest " : "Proxy-Authenticate: Digest ") + params + "\r\n");
    }
};

} // namespace

// Each row is a challenge with the qop that the credentials must then show. Row four offers auth,
// auth-int and an unknown value with stray blanks, and auth-int must win; row three writes its
// algorithm in mixed case; a 407 must be answered in Proxy-Authorization.
TEST_F(CSipDigestClientAuthSvcTest, AnswersEachKindOfChallenge)
{
    const struct
    {
        const char* pszParams;
        const char* pszQop;
        uint16_t uCode = 401;
    } astCASES[] = {
        {R"(realm="one", nonce="n1")", ""},
        {R"(realm="two", nonce="n1", algorithm=MD5, opaque="o", qop="auth")", "auth"},
        {R"(realm="three", nonce="n1", algorithm=md5-SESS, qop="auth")", "auth", 407},
        {R"(realm="four", nonce="n1", qop="auth , auth-int,other")", "auth-int"},
        {R"(realm="five", nonce="n1", qop=auth-int)", "auth-int", 407},
        {R"(realm="", nonce="a\"b", qop="auth")", "auth"},
    };
    for (const auto& rst : astCASES)
    {
        SCOPED_TRACE(rst.pszParams);
        svc->ClearChallenges(false);
        auto pBody = std::make_unique<CSipMessageBody>();
        pBody->AddBody(CBlob("text", 4), CSipMessageBody::MakeContentType("text", "plain"));
        ASSERT_EQ(resS_OK, mgr.Send("MESSAGE", nullptr, std::move(pBody)));
        Challenge(rst.pszParams, rst.uCode);
        const CNewSipPacketPtr request = GetLastRequest();
        const ESipHeaderType eType = rst.uCode == 401 ? eHDR_AUTHORIZATION : eHDR_PROXY_AUTHORIZATION;
        ASSERT_NE(nullptr, request->GetHeaderList().Get(eType));
        EXPECT_EQ(rst.pszQop, GetParam(*request->GetHeaderList().Get(eType), "qop"));
        // For the empty realm the test stops at the qop and does not work out the response.
        if (std::string_view(rst.pszParams).find("realm=\"\"") == std::string_view::npos)
        {
            EXPECT_EQ(*rst.pszQop == '\0' ? "" : "00000001", Check(*request, eType));
        }
        bed.Respond(200);
        EXPECT_EQ("MESSAGE required MESSAGE success:200 ", bed.Take());
    }
}

// For one algorithm: the challenge with n1 gives count 1, the second OPTIONS shows the credentials
// unasked with count 2, and n2 starts again at 1. The new nonce raises ready and not required, as
// the hash still holds for the realm.
TEST_F(CSipDigestClientAuthSvcTest, KeepsItsCredentialsForTheNextRequestsAndNonces)
{
    for (const char* pszAlgorithm : {"MD5", "MD5-sess"})
    {
        SCOPED_TRACE(pszAlgorithm);
        // The second round uses the same realm; without clearing, its first OPTIONS would already
        // carry credentials and required would be absent from the log.
        svc->ClearChallenges(false);
        const std::string params = std::string("realm=\"r\", qop=\"auth\", algorithm=") + pszAlgorithm;
        mgr.Send("OPTIONS");
        Challenge(params + ", nonce=\"n1\"");
        EXPECT_EQ("00000001", Check(*GetLastRequest()));
        bed.Respond(200);
        mgr.Send("OPTIONS");
        EXPECT_EQ("00000002", Check(*GetLastRequest()));
        Challenge(params + ", nonce=\"n2\", stale=TRUE");
        EXPECT_EQ("00000001", Check(*GetLastRequest()));
        bed.Respond(200);
        EXPECT_EQ("OPTIONS required OPTIONS success:200 OPTIONS ready OPTIONS success:200 ", bed.Take());
    }
}

// In the first part n1 asks for credentials, n2 says that just the nonce was stale, so ready, and
// n3 denies that, so the credentials themselves are refused.
TEST_F(CSipDigestClientAuthSvcTest, TellsWhenCredentialsAreRefused)
{
    mgr.Send("OPTIONS");
    Challenge(R"(realm="r", nonce="n1")");
    Challenge(R"(realm="r", nonce="n2", stale=true)");
    Challenge(R"(realm="r", nonce="n3", stale=false)");
    EXPECT_EQ("OPTIONS required OPTIONS ready OPTIONS refused:r failure:401 ", bed.Take());

    // Once they have served, they may be old, but not twice in a row.
    mgr.Send("OPTIONS");
    // The 183 shows that the credentials have passed, so n4 is taken for the successor of an aged
    // nonce although it comes without stale. Nothing lies between n4 and n5, which makes n5 a
    // refusal.
    bed.Respond(183);
    Challenge(R"(realm="r", nonce="n4")");
    Challenge(R"(realm="r", nonce="n5")");
    EXPECT_EQ("OPTIONS progress:183 ready OPTIONS refused:r failure:401 ", bed.Take());
}

// A 423 turns down the REGISTER for its own sake, after the credentials have been accepted. The
// challenge with n2 therefore gives ready and not refused.
TEST_F(CSipDigestClientAuthSvcTest, WhoRefusesTheRequestItselfHasTakenThem)
{
    mgr.Send("REGISTER");
    Challenge(R"(realm="r", nonce="n1")");
    bed.Respond(423);
    mgr.Send("REGISTER");
    Challenge(R"(realm="r", nonce="n2")");
    EXPECT_EQ("REGISTER required REGISTER failure:423 REGISTER ready REGISTER ", bed.Take());
}

// The 183 before each challenge keeps refused from coming, so the count has to end the exchange.
// With a limit of 3 the first challenge gives required, the second ready and the third toomany,
// without another repeat. With a limit of 1 the first challenge would already be the last.
TEST_F(CSipDigestClientAuthSvcTest, APeerThatAlwaysAsksAgainEndsItAfterAll)
{
    EXPECT_EQ(resFE_FAIL, svc->SetMaxChallengeCount(1));
    EXPECT_EQ(resS_OK, svc->SetMaxChallengeCount(3));
    mgr.Send("OPTIONS");
    for (int i = 0; i < 3; ++i)
    {
        bed.Respond(183);
        Challenge(R"(realm="r", nonce="n")");
    }
    EXPECT_EQ("OPTIONS progress:183 required OPTIONS progress:183 ready OPTIONS progress:183 toomany failure:401 ",
              bed.Take());
}

// Of two requests that are under way, the one that is challenged first brings the new nonce for both.
TEST_F(CSipDigestClientAuthSvcTest, ARequestThatNeverShowedTheNonceIsNotRefused)
{
    mgr.Send("OPTIONS");
    Challenge(R"(realm="r", nonce="n1")");
    bed.Respond(200);
    mgr.Send("INFO");
    const CSipPacketPtr info = bed.lastRequest;
    mgr.Send("MESSAGE");
    Challenge(R"(realm="r", nonce="n2")");
    // The INFO went out with n1, before n2 was known, so its challenge says nothing against the
    // credentials with n2 and gives ready.
    bed.Respond(401, "WWW-Authenticate: Digest realm=\"r\", nonce=\"n3\"\r\n", "peer", info.Get());
    EXPECT_EQ("OPTIONS required OPTIONS success:200 INFO MESSAGE ready MESSAGE ready INFO ", bed.Take());
}

TEST_F(CSipDigestClientAuthSvcTest, AnotherServerThatAsksHasNotRefusedThem)
{
    mgr.Send("OPTIONS");
    Challenge(R"(realm="r", nonce="n1")");
    for (const char* pszServer : {"10.0.0.3", "10.0.0.2", "10.0.0.2"})
    {
        const CNewSipPacketPtr challenge =
            CNewSipPacketPtr::Make(*bed.lastRequest, 401, "", CSipPacket::eCOPY_RECORD_ROUTE);
        challenge->GetHeaderList().Insert(
            std::make_unique<CSipHeader>("WWW-Authenticate", CRawHeader(R"(Digest realm="r", nonce="n2")")));
        const CNewSipPacketPtr received = bed.Parse(bed.Print(*challenge));
        received->SetPeerAddr(CSocketAddr(pszServer, 5060));
        bed.Receive(*received);
    }
    EXPECT_EQ("OPTIONS required OPTIONS ready OPTIONS ready OPTIONS refused:r failure:401 ", bed.Take());
}

// Two nonces are counted apart under one realm: the proxy's n1 has gone out twice by the end,
// first alone and then beside the server's n2, which is at its first use. The second challenge
// gives required again despite the known realm.
TEST_F(CSipDigestClientAuthSvcTest, SatisfiesAProxyAndTheServerBehindItInOneRealm)
{
    mgr.Send("OPTIONS");
    Challenge(R"(realm="r", nonce="n1", qop="auth")", 407);
    Challenge(R"(realm="r", nonce="n2", qop="auth")", 401);
    EXPECT_EQ("00000002", Check(*GetLastRequest(), eHDR_PROXY_AUTHORIZATION));
    EXPECT_EQ("00000001", Check(*GetLastRequest(), eHDR_AUTHORIZATION));
    EXPECT_EQ("OPTIONS required OPTIONS required OPTIONS ", bed.Take());
}

// A 401 from behind the proxy proves that the proxy took p1, so its next 407 gives ready. The
// server answers the request that shows r1 with r2, and nothing in between shows that it took r1,
// so that is a refusal.
TEST_F(CSipDigestClientAuthSvcTest, AProxyWhoseNonceServesOnceHasNotRefusedThem)
{
    mgr.Send("OPTIONS");
    Challenge(R"(realm="p", nonce="p1")", 407);
    Challenge(R"(realm="r", nonce="r1")", 401);
    Challenge(R"(realm="p", nonce="p2")", 407);
    Challenge(R"(realm="r", nonce="r2")", 401);
    EXPECT_EQ("OPTIONS required OPTIONS required OPTIONS ready OPTIONS refused:r failure:401 ", bed.Take());
}

// The four rows lack the realm, lack the nonce, name an unsupported algorithm and offer an
// unsupported qop. The manager hears nothing of them, and the 401 arrives as a plain failure.
TEST_F(CSipDigestClientAuthSvcTest, SkipsChallengesThatItCannotAnswer)
{
    for (const char* pszParams : {R"(nonce="n")", R"(realm="r")", R"(realm="r", nonce="n", algorithm=SHA-256)",
                                  R"(realm="r", nonce="n", qop="auth-conf")"})
    {
        mgr.Send("OPTIONS");
        Challenge(pszParams);
        EXPECT_EQ("OPTIONS failure:401 ", bed.Take()) << pszParams;
    }
    mgr.Send("OPTIONS");
    Challenge("realm=\"r\", nonce=\"n\", algorithm=SHA-256\r\nWWW-Authenticate: Digest realm=\"r\", nonce=\"m\"");
    EXPECT_EQ("OPTIONS required OPTIONS ", bed.Take());
    // Empty and not "none": the credentials for nonce m are there and correct, but have no count
    // because no qop was offered.
    EXPECT_EQ("", Check(*GetLastRequest()));
    EXPECT_EQ(resFE_FAIL, svc->SetCredentials("other", pszUSER, "0"));
}

// One response names the 40 realms 0 to 39, of which ms_uMAX_REALMS are kept. A limit above 40
// would make this test fail, as it could not be reached.
TEST_F(CSipDigestClientAuthSvcTest, LearnsALimitedNumberOfRealms)
{
    mgr.Send("OPTIONS");
    std::string params = R"(realm="0", nonce="n")";
    for (unsigned u = 1; u < 40; ++u)
    {
        params += "\r\nWWW-Authenticate: Digest realm=\"" + std::to_string(u) + "\", nonce=\"n\"";
    }
    Challenge(params);
    EXPECT_EQ(CSipDigestClientAuthSvc::ms_uMAX_REALMS, svc->GetChallenges().size());
    EXPECT_EQ(CSipDigestClientAuthSvc::ms_uMAX_REALMS - 1,
              GetLastRequest()->GetHeaderList().Get(eHDR_AUTHORIZATION)->GetNbNextHeaders());
}

// The ACK repeats the header of the INVITE to the letter, with nc still at 00000001, instead of
// counting the nonce up.
TEST_F(CSipDigestClientAuthSvcTest, ShowsInTheAckWhatTheInviteHasShown)
{
    STestSessionMgr sessionMgr(bed);
    const CEComPtr<ISipSessionSvc> session = bed.Get<ISipSessionSvc>(mgr.svc.Get());
    session->SetManager(&sessionMgr);
    CEComPtr<ISipClientTransaction> transaction;
    ASSERT_EQ(resS_OK, session->Invite(nullptr, nullptr, nullptr, transaction));
    bed.Run();
    Challenge(R"(realm="r", nonce="n", qop="auth")", 407);
    const std::string credentials = bed.GetHeader(*bed.lastRequest, eHDR_PROXY_AUTHORIZATION);
    EXPECT_EQ("00000001", Check(*GetLastRequest(), eHDR_PROXY_AUTHORIZATION));
    bed.Respond(200);
    EXPECT_STREQ("ACK", bed.lastRequest->GetRequestLine()->GetMethodToken().CStr());
    EXPECT_EQ(credentials, bed.GetHeader(*bed.lastRequest, eHDR_PROXY_AUTHORIZATION));
}

// The 200 responses bring a right proof with a nonce for the next request, then a proof made with
// another password, then none. The last two raise the invalid event with different results, and
// success:200 still follows because the manager passes the response on.
TEST_F(CSipDigestClientAuthSvcTest, ChecksThatTheServerKnowsTheSecretToo)
{
    svc->EnableAuthenticationInfoValidation(true);
    mgr.Send("OPTIONS");
    Challenge(R"(realm="r", nonce="n", qop="auth")");

    const auto respond = [this](const char* pszPassword, const std::string& more) {
        const CNewSipPacketPtr request = GetLastRequest();
        const CSipHeader& rCredentials = *request->GetHeaderList().Get(eHDR_AUTHORIZATION);
        CString strHashA1, strHashA2, strProof;
        JxGetMd5HashA1(pszUSER, "r", pszPassword, strHashA1);
        // The server's proof leaves the method out of this part, so it begins with the colon.
        const std::string a2 = ":" + GetParam(rCredentials, "uri");
        JxCalculateMd5Checksum(reinterpret_cast<const uint8_t*>(a2.data()), static_cast<unsigned>(a2.size()),
                               strHashA2);
        // The inner parentheses make a std::string first; two plain char pointers could not be
        // added.
        const std::string secret = strHashA1.CStr() + (":" + GetParam(rCredentials, "nonce")) + ":" +
                                   GetParam(rCredentials, "nc") + ":" + GetParam(rCredentials, "cnonce") +
                                   ":auth:" + strHashA2.CStr();
        JxCalculateMd5Checksum(reinterpret_cast<const uint8_t*>(secret.data()), static_cast<unsigned>(secret.size()),
                               strProof);
        bed.Respond(200, std::string("Authentication-Info: rspauth=\"") + strProof.CStr() +
                             "\", qop=auth, nc=" + GetParam(rCredentials, "nc") + ", cnonce=\"" +
                             GetParam(rCredentials, "cnonce") + "\"" + more + "\r\n");
    };
    respond(pszPASSWORD, ", nextnonce=\"next\"");
    EXPECT_EQ("OPTIONS required OPTIONS success:200 ", bed.Take());

    mgr.Send("OPTIONS");
    // nextnonce replaces n without a new challenge, and its count begins at 1.
    EXPECT_EQ("next", GetParam(*GetLastRequest()->GetHeaderList().Get(eHDR_AUTHORIZATION), "nonce"));
    EXPECT_EQ("00000001", Check(*GetLastRequest()));
    respond("guess", "");
    EXPECT_EQ("OPTIONS invalid:8003040b success:200 ", bed.Take());
    mgr.Send("OPTIONS");
    bed.Respond(200);
    EXPECT_EQ("OPTIONS invalid:8000000c success:200 ", bed.Take());
}
