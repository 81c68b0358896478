/*
 * Checks the text that the tracer makes of MIKEY messages, policies, crypto session bundles, keys
 * and settings, and what reaches the trace output. Describe turns an object into a text that stays
 * the same from run to run, which the tests compare whole or search for pieces. ExpectNoKey looks
 * for fixed pieces of a key and a salt, so the tests that call it have to use the key and salt
 * these come from.
 */
#include "Mikey/CMikeyMessageTracer.h"

#include "Crypto/CBase64.h"
#include "Mikey/CMikeyCryptoSessionBundle.h"

#include <gtest/gtest.h>

#include <regex>

using namespace JxTech;

namespace
{

// The offer of a secure call from one of our phones, with a key and a salt that can be read.
CBlob MakeOffer()
{
    const CBlob blobText(
        "AQAVgF5+Zb4CAAARIjNEAAAAAAAAAAAAAAAAAAUBAAVtaWtleQsAvBfCAA7ZFAAKFPTt3i8L5F6Rs4C55hAMtKbcIzPwAQAAADYC"
        "AQEDBAAAAKAEBAAAAHALBAAAAFAAAQEBBAAAAIAJAQAGAQAFAQAIAQEKAQEHAQEMBAAAAAAAAAAkABAAEDAxMjM0NTY3ODlhYmNk"
        "ZWYADmdoaWprbG1ub3BxcnN0AA==",
        228);
    CBlob blobOffer;
    CBase64 base64;
    base64.Begin(CCipher::eACTION_DECRYPT);
    base64.Update(&blobText, &blobOffer, false);
    base64.End(&blobOffer, true);
    return blobOffer;
}

// Its text, with a dot for each address and without blanks at the ends of lines.
template <typename TObject>
std::string Describe(const TObject& rObject)
{
    CString strText;
    rObject.DumpToString(strText, true);
    // Addresses differ from run to run; "(0x7f10)" becomes "(.)".
    const std::string strSame = std::regex_replace(strText.CStr(), std::regex("0x[0-9a-f]+\\)"), ".)");
    // Rows of a byte dump are padded with blanks, which the expected texts would otherwise have to
    // carry.
    return std::regex_replace(strSame, std::regex(" +\n"), "\n");
}

// Looks for pieces of the key "0123456789abcdef" and the salt "ghijklmnopqrst", as plain text and
// as the hex digits of a dump. A dump has sixteen bytes in a row, so a piece from the middle stays
// in one row when the dump starts with the key.
void ExpectNoKey(const std::string& rstrText)
{
    for (const char* pszKey : {"6789ab", "36 37 38 39 61 62", "klmnop", "6B 6C 6D 6E 6F 70"})
    {
        EXPECT_EQ(rstrText.find(pszKey), std::string::npos) << rstrText;
    }
}

} // namespace

TEST(CMikeyMessageTracer, DescribesAMessage)
{
    CMikeyMessage message;
    ASSERT_EQ(message.ParseMessage(MakeOffer().Span()), resS_OK);
    EXPECT_EQ(Describe(message), R"(IMikeyMessage - begin (.)
    Crypto session bundle ID = 1585341886
    Message Type = eMT_INITIATE (1)
    GeneralExtensions:
    GeneralExtension[0]:
    IMikeyGeneralExtension - begin (.)
        ExtensionType Type = 1
        Payload Size = 8
        Payload Type is ePT_GENERAL_EXT (21)
        General Extension:Data size = 5
        0000 6D 69 6B 65 79                                  mikey
    IMikeyGeneralExtension - end (.)
    No PeerIdentity.
    Payloads:
    Payload[0]:
    Payload Size = 28
    Payload Type is ePT_HEADER (65535)
    Payload[1]:
    Payload Size = 9
    Payload Type is ePT_T (5)
    Payload[2]:
    Payload Size = 21
    Payload Type is ePT_RAND (11)
    Payload[3]:
    Payload Size = 58
    Payload Type is ePT_SP (10)
    Payload[4]:
    Payload Size = 40
    Payload Type is ePT_KEMAC (1)
IMikeyMessage - end (.)
)");
}

TEST(CMikeyMessageTracer, DescribesAPolicyWithWhatIsWrongInIt)
{
    CMikeySecurityPolicy policy;
    // Each parameter is a type, a length and as many bytes: 0, 1, 2 is type 0 with the one byte 2,
    // and 77, 0 is type 77 without a value. Parsing accepts the unknown type and the FEC order 7;
    // it is the text that has to point them out.
    ASSERT_EQ(policy.ParseParameters(std::vector<uint8_t>{0, 1, 2, 8, 1, 1, 9, 1, 7, 77, 0}), resS_OK);
    EXPECT_EQ(Describe(policy), R"(IMikeySecurityPolicy - begin (.)
    Security Protocol = 0
    Payload Size = 15
    Payload Type is ePT_SP (10)
    Parameters:
    Parameter[0]:
    IMikeySecurityPolicyParameter - begin (.)
        Type = 0, Encryption algorithm, Encrypt=AES-F8
        Value:Data size = 1
        0000 02                                              .
    IMikeySecurityPolicyParameter - end (.)
    Parameter[1]:
    IMikeySecurityPolicyParameter - begin (.)
        Type = 8, SRTCP encryption off/on=ON
        Value:Data size = 1
        0000 01                                              .
    IMikeySecurityPolicyParameter - end (.)
    Parameter[2]:
    IMikeySecurityPolicyParameter - begin (.)
        Type = 9, sender's FEC order=Unknown
        Value:Data size = 1
        0000 07                                              .
    IMikeySecurityPolicyParameter - end (.)
    Parameter[3]:
    IMikeySecurityPolicyParameter - begin (.)
        Type = 77, Unknown
        Value:Data size = 0
    IMikeySecurityPolicyParameter - end (.)
    Encryption Algorithm is eEA_AES_F8 (2)
    An error occured getting FEC order: error 80000001
    Srtcp Encryption is active.
    Security Policy Number = 0
IMikeySecurityPolicy - end (.)
)");
}

TEST(CMikeyMessageTracer, DescribesASideWithoutItsKeys)
{
    const CBlob blobKey("0123456789abcdef", 16);
    const CBlob blobSalt("ghijklmnopqrst", 14);
    const CMikeyIdentity bob{CMikeyIdentity::eURI, CBlob("sip:bob@office", 14)};
    SMikeySettings stSettings;
    stSettings.m_localIdentity = {CMikeyIdentity::eNAI, CBlob("alice", 5)};
    stSettings.m_pPreSharedKeyCache = std::make_shared<CMikeyPreSharedKeyCache>();
    // Stored under the identity that becomes the bundle's peer below, since the text is expected
    // to give the size of this key.
    stSettings.m_pPreSharedKeyCache->InsertPreSharedKey(bob, blobKey);
    const auto pBundle = CMikeyCryptoSessionBundle::Create(std::make_shared<CMikey>(stSettings));
    pBundle->SetPeerIdentity(bob);
    pBundle->CreateCryptoSession(CMikeySecurityPolicy(), 1);
    for (const CMikeyKey::EKeyType eType :
         {CMikeyKey::eTGK, CMikeyKey::eTGK_SALT, CMikeyKey::eTEK, CMikeyKey::eTEK_SALT})
    {
        pBundle->AddKeys({{eType, CMikeyKey::eKVT_SPI, blobKey, blobSalt, CBlob("spi", 3), {}, {}}});
    }

    const std::string strText = Describe(*pBundle);
    // These pieces show that the text does describe the keys; without them an empty text would
    // pass ExpectNoKey.
    for (const char* pszText :
         {"alice", "sip:bob@office", "Pre-shared key:Data size = 16", "eTEK_SALT (3)", "GetSalt:Data size = 14", "spi"})
    {
        EXPECT_NE(strText.find(pszText), std::string::npos) << pszText << "\n" << strText;
    }
    ExpectNoKey(strText);
    // A salting key holds its secret in the salt alone and is not among the types above.
    ExpectNoKey(Describe(CMikeyKey{CMikeyKey::eSALTING, CMikeyKey::eKVT_NULL, {}, blobSalt, {}, {}, {}}));
}

TEST(CMikeyMessageTracer, DescribesABundleAsItWasSetLast)
{
    const auto pBundle = CMikeyCryptoSessionBundle::Create(std::make_shared<CMikey>(SMikeySettings()));
    pBundle->SetRandom(CBlob("set last", 8));
    pBundle->SetSecurityProtocol(static_cast<CMikeySecurityPolicy::ESecurityProtocol>(1));
    const std::string strText = Describe(*pBundle);
    EXPECT_NE(strText.find("Security Protocol = Unknown security protocol (1)"), std::string::npos) << strText;
    EXPECT_NE(strText.find("set last"), std::string::npos) << strText;
}

TEST(CMikeyMessageTracer, DescribesHowKeysAreAgreedOn)
{
    // The number is a set of bits: 9 is 8 + 1 and gives two lines, 0 has a line of its own, and 16
    // is none of the known methods.
    const std::pair<int, std::string> aCASES[] = {
        {0, "No Key Agreement Method\n"},
        {9, "Key Agreement is eKAM_DH_HMAC\nKey Agreement is eKAM_PS\n"},
        {16, "Unknown Key Agreement\n"},
    };
    for (const auto& [nMethods, strLines] : aCASES)
    {
        SMikeySettings stSettings;
        stSettings.m_eKeyAgreementMethod = static_cast<SMikeySettings::EKeyAgreementMethod>(nMethods);
        CString strText;
        CMikeyMessageTracer::DumpToString(stSettings, strText);
        // The line before and the start of the line behind are part of the search, so that an
        // extra or missing method is noticed.
        const std::string strAll = "Key Agreement = " + std::to_string(nMethods) + "\n" + strLines + "Mac Algorithm";
        EXPECT_NE(strText.View().find(strAll), std::string::npos) << strText.CStr();
    }
}

TEST(CMikeyMessageTracer, DescribesBytesBySixteen)
{
    CString strText;
    // The 17 bytes fill one row and put "f" into a second one at offset 0010. The length is given
    // because the text contains a zero byte. 00 and 7F are shown as dots, the blank as itself; it
    // also ends the escape \x7F, which would otherwise take in the digit 3.
    CMikeyMessageTracer::DumpToString(CBlob("A\0\x7F 3456789abcdef", 17), strText);
    EXPECT_EQ(strText, "0000 41 00 7F 20 33 34 35 36 37 38 39 61 62 63 64 65 A.. 3456789abcde\n"
                       "0010 66                                              f               \n");
}

TEST(CMikeyMessageTracer, IndentsByTheMarks)
{
    std::string strDeep;
    for (unsigned uLevel = 0; uLevel < 30; ++uLevel)
    {
        strDeep += "\n>";
    }
    // A ">" at the start of a line moves it and those behind it in by four blanks, a "<" moves
    // them back, and a mark inside a line is plain text. A "<" without a ">" before it ends the
    // text there. Thirty marks give only 84 blanks, which is 21 levels.
    const std::pair<std::string, std::string> aCASES[] = {
        {"a\n>b\n>c > d\n<e\n<f\n", "a\n    b\n        c > d\n    e\nf\n"},
        {"a\n><b\n", "a\nb\n"},
        {"never ended\n>b", "never ended\n    b"},
        {"never begun\n<b", "never begun\n"},
        {strDeep + "deep", "\n" + std::string(84, ' ') + "deep"},
    };
    for (const auto& [strText, strEnd] : aCASES)
    {
        CString strIndented = strText.c_str();
        CMikeyMessageTracer::Indent(strIndented);
        EXPECT_TRUE(strIndented.View().ends_with(strEnd)) << strIndented.CStr();
    }
}

TEST(CMikeyMessageTracer, EndsATextThatHasNoRoomForAll)
{
    CMikeyMessage message;
    // At sixteen bytes a row these make 3750 rows of 70 characters, 262,500 in all, and the 10,000
    // randoms come on top.
    message.m_vecGeneralExtensions = {{1, CBlob(std::string(60'000, 'x').data(), 60'000)}};
    message.m_vecblobRandoms.resize(10'000);
    ASSERT_EQ(message.GenerateMessage(), resS_OK);
    const std::string strText = Describe(message);
    EXPECT_NE(strText.find("    General Extension:Data size = 60000\n"), std::string::npos);
    EXPECT_TRUE(strText.ends_with("\nIMikeyMessage - end (.)\n"));
}

TEST(CMikeyMessageTracer, ShowsWhatBothSidesSendButNoKey)
{
    // Static, so that the handler can reach it without a capture and remain a plain function.
    static std::string s_strTrace;
    const JxTraceOutputHandler pfnNote = [](uint32_t, const void*, const char* pszLine, size_t) {
        s_strTrace += pszLine;
    };
    InitializeJxTrace();
    JxTraceSetOutputHandler(pfnNote);
    g_stMikey.m_uLevels = 0x100;
    g_stMikey.m_bEnabled = true;
    CMikeyMessage message;
    message.ParseMessage(MakeOffer().Span());
    message.m_vecuErrors = {10};
    message.GenerateMessage();
    // Switch and handler are global; left on, they would collect the traces of later tests.
    g_stMikey.m_bEnabled = false;
    JxTraceRemoveOutputHandler(pfnNote);

    for (const char* pszText :
         {"|Received MIKEY message:\n", "|        General Extension:Data size = 5\n", "|    Encrytion Key Size = 128\n",
          "|MIKEY message to send:\n", "|Its error: 10 (RFC 3830)\n"})
    {
        EXPECT_NE(s_strTrace.find(pszText), std::string::npos) << pszText << s_strTrace;
    }
    ExpectNoKey(s_strTrace);
}
