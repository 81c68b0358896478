/*
 * Feeds short texts to the classes that read and write SIP grammar and compares the result code,
 * the value kept and the text left over. Most tests walk a table whose rows hold an input and what
 * must come of it; the parsers move the caller's pointer, so the rest is checked by looking where
 * that pointer stands. Values are written back through Write, and URIs are made through ReadUri.
 * Two tests change state that outlives them, the character sets and the missing-port switch, so
 * each ends by setting it to a fixed value.
 */
#include "SipParser/CMessageSummary.h"
#include "SipParser/CNameAddr.h"
#include "SipParser/CTelUri.h"

#include <gtest/gtest.h>

#include <string>

namespace JxTech
{

namespace
{

// Takes any type with Serialize(CBlob&). The text is copied out of the blob because the view would
// not outlive this function.
template <typename TValue>
std::string Write(const TValue& rValue)
{
    CBlob blob;
    rValue.Serialize(blob);
    return std::string(blob.View());
}

// The result code is dropped, so a refusal shows only as a null pointer. Tests that dereference
// the result at once must pass text that parses.
std::unique_ptr<IUri> ReadUri(const char* pszUri,
                              IUri::ESpecialCharactersAllowed eSpecial = IUri::eALLOW_SPECIAL_CHARACTERS)
{
    std::unique_ptr<IUri> pUri;
    CUriFactory::ParseUri(eSpecial, pszUri, pUri);
    return pUri;
}

} // namespace

TEST(CToken, TakesItsCharactersAndLeavesTheRest)
{
    struct SCase
    {
        CToken::ECharSet eCharSet;
        const char* pszText;
        JxResult res;
        const char* pszToken;
        const char* pszRest;
    };
    // Blanks after a token are taken with it, even across a folded line, so "Alice \r\n  x" leaves
    // "x". The user set decodes escapes: %41 is A and %63 is c, which gives "Alice". An escape
    // without two hex digits ends the token before its percent sign. With no usable first
    // character the token is empty and the pointer stays.
    constexpr SCase astCASES[] = {
        {CToken::eCS_SIP_HEADER, "Alice ;tag", resS_SIPPARSER_DATA_FOLLOWS, "Alice", ";tag"},
        {CToken::eCS_SIP_HEADER, "Alice \r\n  x", resS_SIPPARSER_DATA_FOLLOWS, "Alice", "x"},
        {CToken::eCS_SIP_HEADER, "Alice", resS_OK, "Alice", ""},
        {CToken::eCS_SIP_HEADER, "\x80x", resFE_SIPPARSER_EMPTY_TOKEN, "", "\x80x"},
        {CToken::eCS_SIPURI_USER, "%41li%63e:x", resS_SIPPARSER_DATA_FOLLOWS, "Alice", ":x"},
        {CToken::eCS_SIPURI_USER, "a%4x", resS_SIPPARSER_DATA_FOLLOWS, "a", "%4x"},
        {CToken::eCS_SIPHEADER_PARAM, "[::1];x", resS_SIPPARSER_DATA_FOLLOWS, "[::1]", ";x"},
    };
    for (const SCase& rstCase : astCASES)
    {
        CToken tok(rstCase.eCharSet);
        const char* pc = rstCase.pszText;
        // The code also tells whether text is left: resS_OK at the end of the text,
        // resS_SIPPARSER_DATA_FOLLOWS otherwise.
        EXPECT_EQ(tok.Parse(pc), rstCase.res) << rstCase.pszText;
        EXPECT_EQ(tok.View(), rstCase.pszToken);
        EXPECT_STREQ(pc, rstCase.pszRest);
    }
}

TEST(CToken, AnEscapedNulDoesNotEndAName)
{
    const char* pc = "admin%00x";
    CToken tok(CToken::eCS_SIPURI_USER);
    EXPECT_EQ(tok.Parse(pc), resS_OK);
    // %00 becomes a zero byte within the token. A comparison that stopped there, as C strings do,
    // would take this user for "admin".
    EXPECT_FALSE(tok == "admin");
    // Five letters, the zero byte and the x make 7; writing must escape the zero byte again.
    EXPECT_EQ(tok.GetSize(), 7u);
    EXPECT_EQ(Write(tok), "admin%00x");
}

TEST(CToken, ASetCanBeChangedAndAsked)
{
    // The inner check makes sure that the question itself was accepted, so that a false answer
    // means "not a member" and not "refused".
    const auto IsMember = [](unsigned uCharacter, CToken::ECharSet eCharSet) {
        bool bMember = false;
        EXPECT_EQ(CToken::GetParserGrammar(uCharacter, bMember, eCharSet), resS_OK);
        return bMember;
    };
    // The order matters: true comes first so that '#' is out of the set when the test ends, since
    // the sets are shared by all tokens.
    for (const bool bMember : {true, false})
    {
        EXPECT_EQ(CToken::SetParserGrammar('#', bMember, CToken::eCS_SIPURI_PARAM), resS_OK);
        EXPECT_EQ(IsMember('#', CToken::eCS_SIPURI_PARAM), bMember);
        EXPECT_EQ(IsMember('#', CToken::eCS_TELURI_PARAM), bMember) << "Both are one grammar";
        EXPECT_FALSE(IsMember('#', CToken::eCS_SIPURI_USER));
    }

    // Starts as true so that a refused query that cleared it would show in the last check.
    bool bMember = true;
    // One bad argument in each pair: 128 is the first value beyond 7 bits, 'a' + 256 would turn
    // into 'a' if cut to 8 bits, and uCHAR_SET_COUNT is one past the last set.
    for (const auto& [uCharacter, uCharSet] : {std::pair(128u, 0u), {'a' + 256u, 0u}, {'a', CToken::uCHAR_SET_COUNT}})
    {
        const auto eCharSet = static_cast<CToken::ECharSet>(uCharSet);
        EXPECT_EQ(CToken::SetParserGrammar(uCharacter, false, eCharSet), resFE_INVALID_ARGUMENT);
        EXPECT_EQ(CToken::GetParserGrammar(uCharacter, bMember, eCharSet), resFE_INVALID_ARGUMENT);
    }
    // The refused calls above tried to remove characters, 'a' among them; it must still be a
    // member.
    EXPECT_TRUE(bMember && IsMember('a', CToken::eCS_SIP_HEADER));
}

TEST(CToken, ReadsNumbersWithinTheirBounds)
{
    struct SCase
    {
        const char* pszText;
        bool bUint16;
        bool bUint32;
        bool bInt32;
    };
    // 65536 and 4294967296 are one more than 16 and 32 bits hold. "065535" has a value that fits
    // 16 bits but is refused there for its sixth digit. Only the signed reading takes a sign, and
    // its lowest accepted value is -2147483647. One wrong character, as in "12x", refuses the
    // whole token.
    constexpr SCase astCASES[] = {{"65535", true, true, true},          {"65536", false, true, true},
                                  {"065535", false, true, true},        {"", false, false, false},
                                  {"+7", false, false, true},           {"-2147483647", false, false, true},
                                  {"-2147483648", false, false, false}, {"4294967296", false, false, false},
                                  {"12x", false, false, false}};
    for (const SCase& rstCase : astCASES)
    {
        const CToken tok(CToken::eCS_SIP_HEADER, rstCase.pszText);
        // Only success is checked here, so the three values need no start value and must not be
        // read.
        uint16_t u16;
        uint32_t u32;
        int32_t n32;
        EXPECT_EQ(JxSucceeded(tok.GetUint16(u16)), rstCase.bUint16) << rstCase.pszText;
        EXPECT_EQ(JxSucceeded(tok.GetUint32(u32)), rstCase.bUint32) << rstCase.pszText;
        EXPECT_EQ(JxSucceeded(tok.GetInt32(n32)), rstCase.bInt32) << rstCase.pszText;
    }

    int32_t nValue;
    uint32_t uDivisor;
    // The value is a whole number over a power of ten: "-0.50" loses its last zero and becomes -5
    // over 10. The sign must survive although the part before the point is 0.
    EXPECT_EQ(CToken(CToken::eCS_SIP_HEADER, "-0.50").GetFloat(nValue, uDivisor), resS_OK);
    EXPECT_EQ(nValue, -5);
    EXPECT_EQ(uDivisor, 10u);
    // A point needs digits after it, 99999999999 is too large for the value, and eleven decimals
    // would need a divisor of 10^11, beyond 32 bits. The outputs still hold -5 and 10 from above,
    // so the checks also show that a failure resets them to 0 over 1.
    for (const char* pszBad : {"1.", "", "99999999999", "0.00000000001"})
    {
        EXPECT_EQ(CToken(CToken::eCS_SIP_HEADER, pszBad).GetFloat(nValue, uDivisor), resFE_FAIL) << pszBad;
        EXPECT_EQ(nValue, 0);
        EXPECT_EQ(uDivisor, 1u);
    }
}

TEST(CToken, WritesAValueWithItsDivisor)
{
    struct SCase
    {
        int32_t nValue;
        uint32_t uDivisor;
        const char* pszText; // Null: refused.
    };
    // The divisor must be a power of ten, so 0 and 20 are refused. Zeros at the end are dropped
    // only behind the point: 150 over 100 is "1.5", but 100 over 1 stays "100". Missing places are
    // filled, so 7 over 1000 is "0.007". INT32_MIN has no positive counterpart in 32 bits, and
    // 10^9 is the largest power of ten that fits the divisor.
    constexpr SCase astCASES[] = {{15, 10, "1.5"},
                                  {-5, 10, "-0.5"},
                                  {150, 100, "1.5"},
                                  {12, 1, "12"},
                                  {120, 10, "12"},
                                  {0, 100, "0"},
                                  {7, 1000, "0.007"},
                                  {100, 1, "100"},
                                  {1, 0, nullptr},
                                  {1, 20, nullptr},
                                  {INT32_MIN, 1000000000, "-2.147483648"}};
    for (const SCase& rst : astCASES)
    {
        CToken tok(CToken::eCS_SIP_HEADER);
        EXPECT_EQ(tok.SetFloat(rst.nValue, rst.uDivisor), rst.pszText != nullptr ? resS_OK : resFE_INVALID_ARGUMENT);
        // After a refusal the fresh token must still be empty.
        EXPECT_EQ(tok, rst.pszText != nullptr ? rst.pszText : "");
    }
}

TEST(CStringHelper, TellsCharactersApart)
{
    struct SCase
    {
        const char* pszText;
        bool bAlpha;
        bool bAlphaNum;
        unsigned uBlanks;
        const char* pszPrintable;
    };
    // Empty text is neither alphabetic nor alphanumeric. In the last row three blanks lead (space,
    // tab, space). The control characters 0x01 and 0x1F become dots, while tab, CR, LF and the
    // byte 0x80 stay as they are.
    constexpr SCase astCASES[] = {{"aZ", true, true, 0, "aZ"},
                                  {"a1", false, true, 0, "a1"},
                                  {"", false, false, 0, ""},
                                  {" \t a\x01\r\n\x1F\x80", false, false, 3, " \t a.\r\n.\x80"}};
    for (const SCase& rst : astCASES)
    {
        EXPECT_EQ(CStringHelper::IsAlpha(rst.pszText), rst.bAlpha) << rst.pszText;
        EXPECT_EQ(CStringHelper::IsAlphaNum(rst.pszText), rst.bAlphaNum) << rst.pszText;
        const char* pc = rst.pszText;
        EXPECT_EQ(CStringHelper::SkipBlanks(pc), rst.uBlanks) << rst.pszText;
        EXPECT_EQ(pc, rst.pszText + rst.uBlanks);
        CString str(rst.pszText);
        CStringHelper::ReplaceUnprintable(str);
        EXPECT_EQ(str, rst.pszPrintable);
    }
    EXPECT_TRUE(CStringHelper::Is7Bit('\x7F'));
    EXPECT_FALSE(CStringHelper::Is7Bit('\x80'));
}

TEST(CStringHelper, QuotesAndUnquotes)
{
    CString str("a\"b\\c");
    // The helper changes the string in place: it puts a backslash before each quote and backslash,
    // then quotes around the whole. The way back must give the first text again.
    EXPECT_EQ(CStringHelper::StringToQuotedString(str), resS_OK);
    EXPECT_EQ(str, "\"a\\\"b\\\\c\"");
    EXPECT_EQ(CStringHelper::QuotedStringToString(str), resS_OK);
    EXPECT_EQ(str, "a\"b\\c");
    // A line break cannot be quoted: written out, it would end the header line and make the rest
    // read as a Via header of its own.
    str = "a\nVia: x";
    EXPECT_EQ(CStringHelper::StringToQuotedString(str), resFE_INVALID_ARGUMENT);
    str = "\"no end";
    EXPECT_EQ(CStringHelper::QuotedStringToString(str), resFE_INVALID_ARGUMENT);
}

TEST(CHostPort, AcceptsHostsAndRefusesWhatIsNone)
{
    struct SCase
    {
        const char* pszText;
        const char* pszWritten;
        const char* pszRest;
    };
    constexpr SCase astCASES[] = {{"10.0.0.1:5060", "10.0.0.1:5060", ""},
                                  {"10.0.0.1;transport=tcp", "10.0.0.1", ";transport=tcp"},
                                  {"host:0", "host", ""},
                                  {"[2001:db8::1]:5061", "[2001:db8::1]:5061", ""},
                                  {"[::ffff:10.0.0.1]", "[::ffff:10.0.0.1]", ""},
                                  {"a.b-c.d", "a.b-c.d", ""},
                                  {"abc.d.", "abc.d.", ""},
                                  {"010.0.0.1", "010.0.0.1", ""},
                                  {"host:65536", nullptr, nullptr},
                                  {"host:", nullptr, nullptr},
                                  {"host:x", nullptr, nullptr},
                                  {"[2001:db8::1", nullptr, nullptr},
                                  {"[1:::2]", nullptr, nullptr},
                                  {"[g::1]", nullptr, nullptr},
                                  {"[1.2.3.4]", nullptr, nullptr},
                                  {"[1::2::3]", nullptr, nullptr},
                                  {"-abc.d", nullptr, nullptr},
                                  {"abc-.d", nullptr, nullptr},
                                  {"abc..d", nullptr, nullptr},
                                  {"123.45", nullptr, nullptr},
                                  {"1.2.3.256", nullptr, nullptr},
                                  {"", nullptr, nullptr},
                                  {".", nullptr, nullptr}};
    for (const SCase& rstCase : astCASES)
    {
        CHostPort hostPort;
        const char* pc = rstCase.pszText;
        const JxResult res = hostPort.Parse(CStringHelper::eDISALLOW_LWS, pc);
        EXPECT_EQ(JxSucceeded(res), rstCase.pszWritten != nullptr) << rstCase.pszText;
        // A refused text leaves the pointer at its start, even if the host was good and only the
        // port failed, and the object writes nothing.
        EXPECT_STREQ(pc, rstCase.pszWritten == nullptr ? rstCase.pszText : rstCase.pszRest);
        EXPECT_EQ(Write(hostPort), rstCase.pszWritten == nullptr ? "" : rstCase.pszWritten);
    }
}

TEST(CHostPort, ComparesAddressesByValueAndNamesWithoutCase)
{
    EXPECT_TRUE(CHostPort("[::1]", 0) == CHostPort("[0:0:0:0:0:0:0:1]", 0));
    EXPECT_TRUE(CHostPort("PROXY1", 5060) == CHostPort("proxy1", 5060));
    // A missing port is not taken for 5060 here.
    EXPECT_FALSE(CHostPort("10.0.0.1", 0) == CHostPort("10.0.0.1", 5060));
    // An IPv6 address given without brackets gets them, and is put in its short lower-case form.
    EXPECT_EQ(CHostPort("2001:DB8:0:0:0:0:0:1", 0).GetHost(), "[2001:db8::1]");

    CSocketAddr address;
    address.SetAddress("10.0.0.1", 5070);
    // IsHostEquivalent leaves the port out; IsEquivalent counts it, so port 0 does not match 5070.
    EXPECT_TRUE(CHostPort("10.0.0.1", 0).IsHostEquivalent(address));
    EXPECT_FALSE(CHostPort("localhost", 0).IsHostEquivalent(address));
    EXPECT_TRUE(CHostPort("10.0.0.1", 5070).IsEquivalent(address));
    EXPECT_FALSE(CHostPort("10.0.0.1", 0).IsEquivalent(address));
}

TEST(IUri, WritesBackWhatItReads)
{
    // Each text must come back byte for byte: the colon of an empty password, the escaped @ in a
    // user, the separators in a telephone number and the lower-case hex digits of %2c.
    for (const char* pszUri :
         {"sip:alice:secret@gw1:5070;transport=tcp?Subject=hi", "sip:alice%40home@gw1", "sip:user:@gw1", "sips:gw1;lr",
          "tel:+1-212-555;ext=22", "urn:service:sos", "sip:a@h?Subject=x%2c%20y&Priority=urgent"})
    {
        const std::unique_ptr<IUri> pUri = ReadUri(pszUri);
        ASSERT_NE(pUri, nullptr) << pszUri;
        EXPECT_EQ(Write(*pUri), pszUri);
        EXPECT_TRUE(*pUri == *pUri->GenerateCopy()) << pszUri;
    }
    // In order: a scheme that starts with a digit, no colon, nothing after the colon, a bad host,
    // a number without digits, an empty parameter, a header without a value, and an empty header
    // after "&".
    for (const char* pszBad : {"1abc:x", "sip", "sip:", "sip:a@-", "tel:abc", "sip:a@h;", "sip:a@h?x", "sip:a@h?x=1&"})
    {
        EXPECT_EQ(ReadUri(pszBad), nullptr) << pszBad;
    }
}

// Each level holds the former URI in its Route header. If a comparison handled the inner URI twice
// at each level, 40 levels would take 2^40 steps, about 10^12, and the test would not end in
// useful time.
TEST(IUri, ComparesHeadersInHeadersWithoutDoublingTheWork)
{
    const auto nest = [](std::string strUri) {
        for (int nLevel = 0; nLevel < 40; ++nLevel)
        {
            std::string strEscaped;
            for (const char c : "<" + strUri + ">")
            {
                // The percent sign is escaped as well, so that each level is undone by exactly one
                // decoding: "<" is %3C after one level, %253C after two and %25253C after three.
                strEscaped += c == '%'   ? "%25"
                              : c == '<' ? "%3C"
                              : c == '>' ? "%3E"
                              : c == '=' ? "%3D"
                                         : std::string(1, c);
            }
            strUri = "sip:h?Route=" + strEscaped;
        }
        return ReadUri(strUri.c_str());
    };
    EXPECT_TRUE(*nest("sip:a") == *nest("sip:a"));
    // The only difference lies in the innermost URI, so the comparison must go all the way down to
    // find it.
    EXPECT_FALSE(*nest("sip:a") == *nest("sip:b"));
}

TEST(IUri, ComparesByTheRulesOfItsScheme)
{
    struct SCase
    {
        const char* pszA;
        const char* pszB;
        bool bEqual;
    };
    // Case counts in the user but not in the host or in the transport value. A parameter on one
    // side only is ignored for lr but not for transport, and one on both sides must agree.
    // Separators in telephone numbers do not count, also within phone-context. For other schemes
    // such as mailto, only the scheme is compared without case.
    constexpr SCase astCASES[] = {{"sip:alice@GW1", "sip:alice@gw1", true},
                                  {"sip:Alice@gw1", "sip:alice@gw1", false},
                                  {"sip:gw1;lr", "sip:gw1", true},
                                  {"sip:gw1;transport=udp", "sip:gw1", false},
                                  {"sip:gw1;transport=UDP", "sip:gw1;transport=udp", true},
                                  {"sip:gw1;foo=1", "sip:gw1;foo=2", false},
                                  {"sip:gw1", "sips:gw1", false},
                                  {"sip:gw1", "sip:gw1:5060", false},
                                  {"sip:a@h?Subject=x", "sip:a@h", false},
                                  {"tel:+1-212-555", "tel:+1(212)555", true},
                                  {"tel:+1;x", "tel:+1", false},
                                  {"tel:555;phone-context=+1-212", "tel:555;phone-context=+1212", true},
                                  {"MAILTO:x", "mailto:x", true},
                                  {"mailto:X", "mailto:x", false}};
    for (const SCase& rstCase : astCASES)
    {
        EXPECT_EQ(*ReadUri(rstCase.pszA) == *ReadUri(rstCase.pszB), rstCase.bEqual)
            << rstCase.pszA << " " << rstCase.pszB;
        // Compared the other way round too, because a parameter found on one side only could be
        // missed in one direction.
        EXPECT_EQ(*ReadUri(rstCase.pszB) == *ReadUri(rstCase.pszA), rstCase.bEqual)
            << rstCase.pszB << " " << rstCase.pszA;
    }

    // With the switch on, a missing port equals the default of the scheme: 5060 for sip, 5061 for
    // sips. It is static, so it must go back to false, or the "sip:gw1" and "sip:gw1:5060" row
    // above would fail in a repeated run.
    CSipUri::ms_bMissingPortBehavior = true;
    EXPECT_TRUE(*ReadUri("sip:gw1") == *ReadUri("sip:gw1:5060"));
    EXPECT_TRUE(*ReadUri("sips:gw1:5061") == *ReadUri("sips:gw1"));
    EXPECT_FALSE(*ReadUri("sip:gw1") == *ReadUri("sip:gw1:5061"));
    CSipUri::ms_bMissingPortBehavior = false;
}

TEST(CNameAddr, SeparatesNameUriAndWhatBelongsToTheHeader)
{
    struct SCase
    {
        const char* pszText;
        CNameAddr::EAngleBracket eBracket;
        const char* pszWritten;
        const char* pszRest;
    };
    // Without angle brackets, what follows the ";" belongs to the header, so tag=1 is left over
    // and the URI is written with brackets added. Within brackets, ";", "," and "?" are part of
    // the URI. Spaces after an unquoted name are written as one.
    constexpr SCase astCASES[] = {
        {"\"Alice Smith\" <sip:alice@gw1;transport=tcp>;tag=1", CNameAddr::eANGLE_BRACKET_OPTIONAL,
         "\"Alice Smith\" <sip:alice@gw1;transport=tcp>", ";tag=1"},
        {"Alice  <sip:alice@gw1>", CNameAddr::eANGLE_BRACKET_REQUIRED, "Alice <sip:alice@gw1>", ""},
        {"sip:alice@gw1;tag=1", CNameAddr::eANGLE_BRACKET_OPTIONAL, "<sip:alice@gw1>", ";tag=1"},
        {"sip:alice@gw1;tag=1", CNameAddr::eANGLE_BRACKET_REQUIRED, nullptr, nullptr},
        {"<sip:alice@gw1", CNameAddr::eANGLE_BRACKET_OPTIONAL, nullptr, nullptr},
        {"\"Alice <sip:alice@gw1>", CNameAddr::eANGLE_BRACKET_OPTIONAL, nullptr, nullptr},
        {"<tel:+1-212-555>", CNameAddr::eANGLE_BRACKET_REQUIRED, "<tel:+1-212-555>", ""},
        {"<http://gw1/a,b;c?d=e>;purpose=icon", CNameAddr::eANGLE_BRACKET_REQUIRED, "<http://gw1/a,b;c?d=e>",
         ";purpose=icon"}};
    for (const SCase& rstCase : astCASES)
    {
        CNameAddr nameAddr;
        const char* pc = rstCase.pszText;
        const JxResult res = nameAddr.Parse(pc, rstCase.eBracket);
        EXPECT_EQ(JxSucceeded(res), rstCase.pszWritten != nullptr) << rstCase.pszText;
        // Where the text is refused, neither the pointer nor the object is checked.
        if (rstCase.pszWritten != nullptr)
        {
            EXPECT_EQ(Write(nameAddr), rstCase.pszWritten);
            EXPECT_STREQ(pc, rstCase.pszRest);
        }
    }
}

TEST(CTelUri, TakesALocalNumberWithItsContext)
{
    CTelUri uri;
    EXPECT_EQ(uri.SetLocalNumber("555", "+1-212"), resS_OK);
    // A global number, an empty number, an empty context, letters as a number and a bare ";" as
    // context. Each must fail without touching what was set before, so the good number is written
    // after each one.
    for (const auto& [pszNumber, pszContext] :
         {std::pair{"+555", "+1"}, {"", "+1"}, {"555", ""}, {"abc", "+1"}, {"555", ";"}})
    {
        EXPECT_TRUE(JxFailed(uri.SetLocalNumber(pszNumber, pszContext))) << pszNumber << pszContext;
        EXPECT_EQ(Write(uri), "tel:555;phone-context=+1-212");
    }
    // The context is kept as an ordinary parameter and is the only one, so the second removal
    // finds an empty list and returns false.
    EXPECT_TRUE(uri.GetParamList()->RemoveAt(0));
    EXPECT_FALSE(uri.GetParamList()->RemoveAt(0));
    EXPECT_EQ(Write(uri), "tel:555");
}

TEST(CGenParamList, StopsAtATooLongList)
{
    std::string params;
    // One parameter more than the limit, which the list must refuse as a whole.
    for (unsigned u = 0; u < uMAX_PARAMETERS + 1; ++u)
    {
        params += ";p";
    }
    CGenParamList list;
    const char* pc = params.c_str();
    EXPECT_EQ(list.Parse(CGenericParam::eCS_SIP_HEADER, pc, CGenParamList::eSTART_WITH_SEPARATOR, ';'),
              resFE_UNEXPECTED);
}

TEST(CMessageSummary, ReadsCountsAndHeaders)
{
    // The empty line parts the summary from the message headers. The counts are new/old, then
    // urgent new/old in parentheses, so the last 2 is m_uOldUrgent.
    constexpr char szBODY[] = "Messages-Waiting: yes\r\nMessage-Account: sip:alice@vm1\r\nVoice-Message: 2/8 (0/2)\r\n"
                              "\r\nTo: <sip:alice@vm1>\r\nSubject: hi\r\n";
    CMessageSummary summary;
    const char* pc = szBODY;
    EXPECT_EQ(summary.Parse(pc), resS_OK);
    EXPECT_TRUE(summary.AreMessagesWaiting());
    // Must stop the test on failure, since the next line reads element 0.
    ASSERT_EQ(summary.GetSummaryLines().size(), 1u);
    EXPECT_EQ(summary.GetSummaryLines()[0].m_uOldUrgent, 2u);
    EXPECT_EQ(summary.GetMessageHeaders().GetSize(), 2u);
    EXPECT_EQ(Write(summary), szBODY);

    // In order: no line end, no Messages-Waiting line first, no slash between the counts, no line
    // end after the counts, a message class that is not accepted, and a header without a line end.
    for (const char* pszBad :
         {"Messages-Waiting: yes", "Message-Account: sip:a@b\r\n", "Messages-Waiting: no\r\nVoice-Message: 2 8\r\n",
          "Messages-Waiting: no\r\nVoice-Message: 2/8", "Messages-Waiting: no\r\nPhoto-Message: 1/0\r\n",
          "Messages-Waiting: no\r\n\r\nSubject: hi"})
    {
        pc = pszBad;
        EXPECT_EQ(summary.Parse(pc), resFE_INVALID_ARGUMENT) << pszBad;
        // The same object is used throughout and held "yes" from the good text; the first bad text
        // says "yes" as well. A failed parse must still leave the flag false.
        EXPECT_FALSE(summary.AreMessagesWaiting());
    }
}

} // namespace JxTech
