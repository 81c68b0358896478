#include "SipCoreSvc/CSipStatelessDigestServerAuthSvc.h"

#include "SipCore/testing/SSipCoreBed.h"
#include "SipCoreSvc/SipDigest.h"

#include <regex>

namespace JxTech
{

namespace
{

struct CSipStatelessDigestServerAuth : testing::Test
{
    CSipStatelessDigestServerAuth()
    {
        EXPECT_EQ(resS_OK, svc.QueryFrom(bed.MakeContext({"CSipStatelessDigestServerAuthSvc", "CTestSvc"})));
        svc->SetRealm("example.com");
        svc->SetPrivateKey("secret");
    }
    ~CSipStatelessDigestServerAuth() { svc.Reset(); }

    // The challenge that was sent, as text.
    std::string Challenge(const CSipPacket& rRequest, unsigned uCode = 401)
    {
        EXPECT_EQ(resS_OK, svc->ChallengeRequest(rRequest, uCode, false));
        bed.Run();
        return GetLastSent();
    }
    std::string GetLastSent()
    {
        CBlob blob;
        bed.vecSent.back()->Serialize(blob);
        return std::string(blob.View());
    }
    static std::string GetNonce(const std::string& challenge)
    {
        std::smatch match;
        return std::regex_search(challenge, match, std::regex("nonce=\"([^\"]*)\"")) ? match[1].str() : "";
    }
    // A nonce of this server that ends at a time.
    static std::string MakeNonce(const char* pszExpiry, const char* pszCallId = "call1")
    {
        const std::string secret = std::string("secret00000000") + pszExpiry + pszCallId;
        CString strNonce;
        JxCalculateMd5Checksum(reinterpret_cast<const uint8_t*>(secret.data()), static_cast<unsigned>(secret.size()),
                               strNonce);
        return std::string(strNonce.CStr()) + "00000000" + pszExpiry;
    }
    static CNewSipPacketPtr MakeRequest(const std::string& credentials, const char* pszMethod = "REGISTER")
    {
        const CNewSipPacketPtr packet = MakePacket({.method = pszMethod});
        packet->GetHeaderList().Insert(std::make_unique<CSipHeader>("Authorization", CRawHeader(credentials.c_str())));
        return packet;
    }
    JxResult Check(const std::string& credentials)
    {
        CString strUser;
        return svc->ContainsCredentials(*MakeRequest(credentials), strUser);
    }

    CRegisteredClasses<CSipStatelessDigestServerAuthSvc> classes;
    SSipCoreBed bed;
    CEComPtr<ISipStatelessDigestServerAuthSvc> svc;
};

TEST_F(CSipStatelessDigestServerAuth, AcceptsTheAnswerToItsChallenge)
{
    for (const char* pszQop : {"", "auth", "auth-int"})
    {
        EXPECT_EQ(resS_OK, svc->SetQopOptions(3));
        EXPECT_EQ(resFE_INVALID_ARGUMENT, svc->SetQopOptions(4));
        const std::string challenge = Challenge(*MakePacket({.method = "REGISTER"}));
        EXPECT_TRUE(
            std::regex_search(challenge, std::regex("WWW-Authenticate: Digest realm=\"example.com\", ?qop=\"auth, "
                                                    "auth-int\", ?nonce=\"[^\"]*\", ?algorithm=MD5\r\n")))
            << challenge;

        CString strResponse;
        const std::string nonce = GetNonce(challenge);
        EXPECT_EQ(resS_OK,
                  JxCalculateDigestResponse("REGISTER", "alice", "example.com", "pw", "sip:example.com", pszQop, "",
                                            strResponse, nonce.c_str(), "00000001", "c1", nullptr));
        const std::string credentials =
            "Digest username=\"alice\", realm=\"example.com\", nonce=\"" + nonce +
            "\", uri=\"sip:example.com\", response=" + strResponse.CStr() +
            (*pszQop == '\0' ? "" : std::string(", qop=") + pszQop + ", nc=00000001, cnonce=\"c1\"");
        const CNewSipPacketPtr request = MakeRequest(credentials);
        CString strUser, strHashA1;
        EXPECT_EQ(resS_OK, svc->ContainsCredentials(*request, strUser));
        EXPECT_EQ("alice", strUser.View());
        EXPECT_EQ(resS_OK, svc->CalculateHashA1(strUser, "pw", strHashA1));
        EXPECT_EQ(resS_OK, svc->VerifyAuthentication(*request, strHashA1)) << pszQop;
        EXPECT_EQ(resS_OK, svc->CalculateHashA1(strUser, "wrong", strHashA1));
        EXPECT_EQ(resFE_FAIL, svc->VerifyAuthentication(*request, strHashA1));
        EXPECT_EQ(resFE_FAIL, svc->VerifyAuthentication(*MakeRequest(credentials, "INVITE"), strHashA1));
    }
}

TEST_F(CSipStatelessDigestServerAuth, RefusesWhatDoesNotProveAnything)
{
    const std::string user = "Digest username=\"a\", realm=\"example.com\"";
    const std::string valid = ", nonce=\"" + MakeNonce("FFFFFFFFFFFF") + "\"";
    const struct
    {
        std::string credentials;
        JxResult res;
    } astCASES[] = {
        {user + valid, resS_OK},
        {user + ", nonce=\"" + MakeNonce("1") + "\"", resFE_SIPCORESVC_STALE_NONCE},
        {user + ", nonce=\"" + MakeNonce("FFFFFFFFFFFF", "call2") + "\"", resFE_INVALID_ARGUMENT},
        {user + ", nonce=\"short\"", resFE_INVALID_ARGUMENT},
        {user, resFE_INVALID_ARGUMENT},
        {"Digest realm=\"example.com\"" + valid, resFE_INVALID_ARGUMENT},
        {"Digest username=\"a\", realm=\"elsewhere.com\"" + valid, resFE_FAIL},
        {user + valid + ", algorithm=SHA-256", resFE_INVALID_ARGUMENT},
        {user + valid + ", qop=auth, nc=1", resFE_INVALID_ARGUMENT},
        {user + valid + ", qop=other, nc=1, cnonce=\"1\"", resFE_INVALID_ARGUMENT},
    };
    for (const auto& rst : astCASES)
    {
        EXPECT_EQ(rst.res, Check(rst.credentials)) << rst.credentials;
    }
    svc->SetNonceValidity(0);
    EXPECT_EQ(resS_OK, Check(user + ", nonce=\"short\""));
    svc->SetQopRequired(true);
    EXPECT_EQ(resFE_INVALID_ARGUMENT, Check(user + valid));
}

TEST_F(CSipStatelessDigestServerAuth, AnswersAsAProxyOrWithARefusal)
{
    const CNewSipPacketPtr request = MakePacket({});
    EXPECT_NE(std::string::npos, Challenge(*request, 403).find("SIP/2.0 407 Proxy Authentication Required\r\n"));
    EXPECT_NE(std::string::npos, GetLastSent().find("\r\nProxy-Authenticate: "));
    bed.Take();
    EXPECT_EQ(resFE_INVALID_ARGUMENT, svc->RejectRequest(*request, 404, nullptr));
    EXPECT_EQ("", bed.Take());
    EXPECT_EQ(resS_OK, svc->RejectRequest(*request, 403, nullptr));
    EXPECT_EQ("403 ", bed.Take());
    for (const char* pszMethod : {"ACK", "CANCEL"})
    {
        EXPECT_EQ(resFE_INVALID_ARGUMENT, svc->ChallengeRequest(*MakePacket({.method = pszMethod}), 401, false));
    }
}

} // namespace

} // namespace JxTech
