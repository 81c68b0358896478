/*
 * Checks the validators and text helpers for addresses, hosts, names, lists and macros, mostly
 * with tables of inputs and expected results. Extracting and validating are tried side by side,
 * since the string form of host and port extraction also splits text that validation then refuses.
 * Helpers that write to a caller's string are also checked for what they leave there on failure.
 */
#include "Config/Validators.h"

#include <gtest/gtest.h>
#include <string>

namespace JxTech
{

TEST(Validators, AddressWithPrefixLength)
{
    struct SCase
    {
        const char* m_pszText;
        bool m_bNetwork;
        bool m_bBroadcast;
        int m_nFamily;
        bool m_bValid;
    };
    constexpr SCase astCASES[] = {
        {"10.0.0.1/8", false, false, nFAMILY_INET, true},
        {" 10.0.0.1 ", false, false, nFAMILY_INET, true},
        {"192.168.1.0/24", false, false, nFAMILY_INET, false},
        {"192.168.1.0/24", true, false, nFAMILY_INET, true},
        {"192.168.1.0", false, true, nFAMILY_INET, false}, // By its class.
        {"192.168.1.255/24", false, false, nFAMILY_INET, false},
        {"192.168.1.255/24", false, true, nFAMILY_INET, true},
        {"192.168.1.7/32", false, false, nFAMILY_INET, true}, // There are no host bits.
        {"0.0.0.1/8", true, true, nFAMILY_INET, false},
        {"255.0.0.1/8", true, true, nFAMILY_INET, false},
        {"10.0.0.1/0", true, true, nFAMILY_INET, false},
        {"10.0.0.1/33", true, true, nFAMILY_INET, false},
        {"10.0.0.1/", true, true, nFAMILY_INET, false},
        {"10.0.0.1/8x", true, true, nFAMILY_INET, false},
        {"10.0.1", true, true, nFAMILY_INET, false},
        {"2001:db8::1/128", false, false, nFAMILY_INET6, true},
        {"2001:db8::1/129", false, false, nFAMILY_INET6, false},
        {"2001:db8::1/64", false, false, nFAMILY_INET, false},
        {"10.0.0.1", false, false, nFAMILY_INET6, false},
        {"192.168.1.0/24", false, false, nFAMILY_ANY, true},
        {"", true, true, nFAMILY_ANY, false},
    };
    for (const SCase& rstCase : astCASES)
    {
        EXPECT_EQ(ValidateIpAddrMask(rstCase.m_pszText, rstCase.m_bNetwork, rstCase.m_bBroadcast, rstCase.m_nFamily),
                  rstCase.m_bValid)
            << rstCase.m_pszText << " " << rstCase.m_nFamily;
    }

    CSocketAddr address;
    uint8_t uPrefix = 0;
    for (const auto& [pszText, uExpected] : {std::pair("10.1.1.1", 8),
                                             {"172.16.0.1", 16},
                                             {"192.168.0.1", 24},
                                             {"224.0.0.1", 4},
                                             {"fe80::1", 64},
                                             {"10.1.1.1/30", 30}})
    {
        EXPECT_TRUE(ExtractIpAddrMask(pszText, address, uPrefix));
        EXPECT_EQ(uPrefix, uExpected) << pszText;
    }
}

TEST(Validators, HostAndPort)
{
    struct SCase
    {
        const char* m_pszText;
        bool m_bBrackets;
        const char* m_pszHost;
        const char* m_pszPort;
        bool m_bValid;
    };
    // Text with several colons is a host without port if it is an IPv6 address; otherwise the
    // first colon splits it, so "host:1:2" gets the port "1:2" and fails validation. "cafe" is all
    // hex digits but still a host name. A percent sign needs two hex digits after it: "%41"
    // passes, "%4" doesn't.
    constexpr SCase astCASES[] = {
        {"sip.example.com", true, "sip.example.com", "", true},
        {"sip.example.com:5060", true, "sip.example.com", "5060", true},
        {"10.0.0.1:65536", false, "10.0.0.1", "65536", false},
        {"cafe:5060", true, "cafe", "5060", true},
        {"host:50x", false, "host", "50x", false},
        {"[2001:db8::1]:5060", true, "2001:db8::1", "5060", true},
        {"[2001:db8::1]", true, "2001:db8::1", "", true},
        {"2001:db8::1", true, "2001:db8::1", "", true},
        {"2001:db8::1", false, "2001:db8::1", "", true},
        {"host:1:2", true, "host", "1:2", false},
        {":5060", true, "", "5060", false},
        {"under_score~%41", true, "under_score~%41", "", true},
        {"half%4", true, "half%4", "", false},
        {" host", true, " host", "", false},
        {"$(reboot) ", true, "$(reboot) ", "", false},
    };
    for (const SCase& rstCase : astCASES)
    {
        CString strHost(rstCase.m_pszText);
        CString strPort;
        // strHost is input and output at once, so the function must not lose the text while it
        // still reads it. It returns true even for the invalid rows.
        EXPECT_TRUE(ExtractIpHostNamePort(strHost, strHost, strPort, rstCase.m_bBrackets));
        EXPECT_STREQ(strHost.CStr(), rstCase.m_pszHost);
        EXPECT_STREQ(strPort.CStr(), rstCase.m_pszPort);
        EXPECT_EQ(ValidateIpHostNamePort(rstCase.m_pszText, rstCase.m_bBrackets, false), rstCase.m_bValid)
            << rstCase.m_pszText;
    }
    // The last argument admits a path after the port, though a blank in it is still refused.
    EXPECT_TRUE(ValidateIpHostNamePort("host:80/a?b=[1]", true, true));
    EXPECT_FALSE(ValidateIpHostNamePort("host:80/a b", true, true));

    CFqdn fqdn;
    EXPECT_TRUE(ExtractIpHostNamePort("[::1]:5061", fqdn, true));
    EXPECT_EQ(fqdn, CFqdn("::1", 5061));
    // The CFqdn form holds the port as a number, so unlike the string form it fails on a port out
    // of range or on text after the bracket.
    EXPECT_FALSE(ExtractIpHostNamePort("host:99999", fqdn, true));
    EXPECT_FALSE(ExtractIpHostNamePort("[::1]x", fqdn, true));
}

TEST(Validators, Names)
{
    EXPECT_TRUE(ValidateIpHostName("a.b-c.d1", true, false));
    EXPECT_FALSE(ValidateIpHostName("a..b", true, false));
    EXPECT_FALSE(ValidateIpHostName("a.b-", true, false));
    // Too long by itself: the characters are fine and both flags are off. The temporary string
    // lives until the end of the statement, so the view stays valid.
    EXPECT_FALSE(ValidateIpHostName(CString(std::string_view(std::string(256, 'a'))), false, false));
    EXPECT_TRUE(ValidateFqdnHostName("unit-1"));
    EXPECT_FALSE(ValidateFqdnHostName("1unit"));
    EXPECT_FALSE(ValidateFqdnHostName(CString(std::string_view(std::string(63, 'a')))));
    EXPECT_TRUE(ValidateNetworkInterfaceName("Lan_1"));
    EXPECT_FALSE(ValidateNetworkInterfaceName("1Lan"));
    EXPECT_FALSE(ValidateNetworkInterfaceName("Lan-1"));

    // The number starts at 4501 and is appended to the name. An empty name adds nothing to it, and
    // "A" supplies the leading letter.
    EXPECT_STREQ(MakeInterfaceNameValid("").CStr(), "A4501");
    EXPECT_STREQ(MakeInterfaceNameValid("a").CStr(), "a48630"); // 4501 * 33 + 97, modulo 100000.
    // A leading digit gets "A" in front; the blank and the byte outside ASCII each become "_". The
    // number follows, so only the start is compared.
    const CString strValid = MakeInterfaceNameValid("1 b\xE9");
    EXPECT_TRUE(strValid.View().starts_with("A1_b_")) << strValid.CStr();
    EXPECT_TRUE(ValidateNetworkInterfaceName(strValid));
}

TEST(Validators, ListsAndMacros)
{
    // The angle brackets make empty parts and leftover blanks visible in the result.
    const auto join = [](const char* pszText, char cSeparator) {
        CVector<CString> vecParts;
        ExtractVectorFromString(pszText, cSeparator, vecParts);
        std::string strAll;
        for (const CString& rstrPart : vecParts)
        {
            strAll += "<" + std::string(rstrPart) + ">";
        }
        return strAll;
    };
    // With a comma, outer blanks go, inner ones stay and an empty part counts. With a blank as
    // separator, a run of them separates once and gives no empty parts.
    EXPECT_EQ(join(" a, b c ,,d", ','), "<a><b c><><d>");
    EXPECT_EQ(join("  eth1   eth2 ", ' '), "<eth1><eth2>");
    EXPECT_EQ(join("  ", ','), "");

    CString strValue("old");
    EXPECT_TRUE(ExtractKeyValueFromString("1 Vorn-B1; 12  Vorn-B2 x;", "12", strValue));
    EXPECT_STREQ(strValue.CStr(), "Vorn-B2 x");
    // The key must match as a whole: "2" is not found in "12". A failed search also empties the
    // value, so the earlier one doesn't survive.
    EXPECT_FALSE(ExtractKeyValueFromString("1 Vorn-B1;12 Vorn-B2", "2", strValue));
    EXPECT_TRUE(strValue.IsEmpty());

    // The replacement contains the macro itself, so scanning it again would never end. The last
    // "%a" has no closing percent sign and stays.
    CString strText("%a%%a%b%a");
    EXPECT_TRUE(ReplaceStandardMacro("%a%", "<%a%>", strText)) << "What was put in is not looked at again";
    EXPECT_STREQ(strText.CStr(), "<%a%><%a%>b%a");
    // The text does contain both "a" and "%", so these are refused for their form: a macro needs a
    // percent sign at either end.
    EXPECT_FALSE(ReplaceStandardMacro("a", "x", strText));
    EXPECT_FALSE(ReplaceStandardMacro("%", "x", strText));
    // The line break becomes a blank and "%%" a single percent sign. "P" doesn't appear, as no
    // macro here calls for it.
    strText = "%product%/%version%\n%mac% 100%%";
    ReplaceUserAgentMacros("0090F8", "Vorn", "1.0", "P", strText);
    EXPECT_STREQ(strText.CStr(), "Vorn/1.0 0090F8 100%");
}

} // namespace JxTech
