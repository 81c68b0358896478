/*
 * Checks the digest functions against fixed expected values and for the arguments they must
 * refuse. Each test runs a table of cases through one function and compares the text it leaves in
 * its output string. The first test also checks the hash of A1 on its own.
 */
#include "SipCoreSvc/SipDigest.h"

#include "Basic/Result.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(SipDigest, AnswersTheChallengeOfRfc2617)
{
    const CString strBody("v=0");
    CBlob body;
    body.Append(strBody.View());
    // An empty body and a null one must count the same: both auth-int rows without content expect
    // 5e66...
    const CBlob empty;
    struct SCase
    {
        const char* pszQop;
        const char* pszAlgorithm;
        const CBlob* pBody;
        const char* pszResponse;
    };
    // With auth the body is left out, so the first two rows agree although only the second has
    // one; auth-int hashes it. The algorithm is matched without regard to case, and auth-conf,
    // which is not supported, gets the same response as the row above it.
    const SCase astCASES[] = {
        {"auth", "", nullptr, "\"6629fae49393a05397450978507c4ef1\""},
        {"auth", "md5", &body, "\"6629fae49393a05397450978507c4ef1\""},
        {"auth", "MD5-SESS", nullptr, "\"8e3825c57e897f5a0dec6c2d4e5059d0\""},
        {"auth-int", "MD5", &body, "\"5db8f67ee86f54b921ff197961aee76e\""},
        {"auth-int", "MD5", &empty, "\"5e6610ecf9ba3017a4870ad48e3ad30b\""},
        {"auth-int", "MD5", nullptr, "\"5e6610ecf9ba3017a4870ad48e3ad30b\""},
        {"", "MD5", nullptr, "\"670fd8c2df070c60b045671b8b24ff02\""},
        {"auth-conf", "MD5", nullptr, "\"670fd8c2df070c60b045671b8b24ff02\""},
    };
    for (const SCase& rst : astCASES)
    {
        // The old content shows that the result replaces the string and is not appended to it.
        CString strResponse("old");
        EXPECT_EQ(resS_OK,
                  JxCalculateDigestResponse("GET", "Mufasa", "testrealm@host.com", "Circle Of Life", "/dir/index.html",
                                            rst.pszQop, rst.pszAlgorithm, strResponse,
                                            "dcd98b7102dd2f0e8b11d0f600bfb0c093", "00000001", "0a4f113b", rst.pBody));
        EXPECT_STREQ(rst.pszResponse, strResponse.CStr()) << rst.pszQop << ' ' << rst.pszAlgorithm;
    }

    // This hash comes back bare, while the response above carries its quotation marks.
    CString strHash("old");
    EXPECT_EQ(resS_OK, JxGetMd5HashA1("Mufasa", "testrealm@host.com", "Circle Of Life", strHash));
    EXPECT_STREQ("939e7578ed9e3c518a452acee763bce9", strHash.CStr());
}

TEST(SipDigest, RefusesWhatItCannotCompute)
{
    struct SCase
    {
        const char* pszUser;
        const char* pszUri;
        const char* pszAlgorithm;
        const char* pszCnonce;
    };
    // Each row spoils one argument: the user, the URI, the algorithm, and the client nonce, which
    // MD5-sess needs for its A1.
    for (const SCase& rst : {SCase{"", "sip:a", "MD5", "c"}, SCase{"u", "", "MD5", "c"},
                             SCase{"u", "sip:a", "SHA-256", "c"}, SCase{"u", "sip:a", "MD5-sess", ""}})
    {
        CString strResponse;
        EXPECT_EQ(resFE_INVALID_ARGUMENT,
                  JxCalculateDigestResponse("GET", rst.pszUser, "r", "p", rst.pszUri, "auth", rst.pszAlgorithm,
                                            strResponse, "n", "1", rst.pszCnonce, nullptr));
        // The string starts empty, so this proves that a refusal writes nothing.
        EXPECT_TRUE(strResponse.IsEmpty());
    }
}

TEST(SipDigest, RemovesQuotationMarks)
{
    // The leading mark decides: without it a trailing one stays, and with it a missing trailing
    // one is forgiven. A single mark alone is left as it is.
    const std::pair<const char*, const char*> aCASES[] = {{"\"abc\"", "abc"}, {"\"abc", "abc"}, {"abc\"", "abc\""},
                                                          {"\"\"", ""},       {"\"", "\""},     {"", ""}};
    for (const auto& [pszText, pszExpected] : aCASES)
    {
        CString strText(pszText);
        RemoveQuotationMarks(strText);
        EXPECT_STREQ(pszExpected, strText.CStr());
    }
}

} // namespace JxTech
