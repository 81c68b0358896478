#include "SipBase/testing/SFakeProvision.h"
#include "SipConversions/CImsParser.h"
#include "SipConversions/CSipAocHeaderParser.h"
#include "SipConversions/CSipEngineHelper.h"
#include "SipConversions/InfoBodies.h"
#include "SipConversions/SipCauses.h"
#include "SipConversions/testing/SFakeCaps.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

struct CConversionsTest : testing::Test
{
    CConversionsTest()
    {
        m_provision.m_stConfig.m_homeDomainProxy = CFqdn("proxy", 0);
        m_provision.m_stConfig.m_bDiversionHeader = true;
        m_storage.InitializeStep1({"default", CCallInterfaceId::nINT_TYPE_SIP}, nullptr, nullptr, nullptr,
                                  {.m_pCapsProv = &m_caps, .m_pGwProv = &m_provision, .m_pSipEpProv = &m_provision});
    }

    static CNewSipPacketPtr Invite(const std::string& headers, const std::string& from = "<sip:1@a>",
                                   const std::string& body = "")
    {
        return SUserAgentBed::Parse("INVITE sip:2@b SIP/2.0\r\nVia: SIP/2.0/UDP a;branch=z9hG4bK1\r\nFrom: " + from +
                                    ";tag=1\r\nTo: <sip:2@b>\r\nCall-ID: c\r\nCSeq: 1 INVITE\r\n" + headers +
                                    "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
    }
    CCallProperties GetCaller(const CSipPacket& rInvite) const
    {
        CCallProperties source;
        CCallProperties destination;
        EXPECT_TRUE(
            CSipEngineHelper::ConvertSourceAndDestinationToCallProperties(rInvite, m_storage, source, destination));
        return source;
    }
    static CCallProperties Make(std::initializer_list<std::pair<unsigned, const char*>> texts,
                                std::initializer_list<std::pair<unsigned, int>> numbers = {})
    {
        CCallProperties properties;
        std::ranges::for_each(texts, [&](const auto& r) { properties.SetPropertyStr(r.first, r.second); });
        std::ranges::for_each(numbers, [&](const auto& r) { properties.SetPropertyInt(r.first, r.second); });
        return properties;
    }
    static std::string Print(const CHeaderList& rHeaders)
    {
        const CNewSipPacketPtr packet = Invite("");
        packet->GetHeaderList().Append(std::make_unique<CHeaderList>(rHeaders));
        return SUserAgentBed::Print(*packet);
    }

    SFakeProvision m_provision;
    SFakeCaps m_caps;
    CStorage m_storage;
};

} // namespace

TEST_F(CConversionsTest, ReadsTheCallerFromItsAddress)
{
    const std::tuple<const char*, const char*, const char*, bool> aCases[] = {
        {"\"A \\\"B\\\"\" <sip:555@a>", "555", "A \"B\"", false},
        {"<sip:+1-23@a>", "123", "", true},
        {"<sip:555;phone-context=x@a;user=phone>", "555", "", false},
        {"Bob <tel:+49-30>", "4930", "Bob", true},
        {"<sip:alice@a>", "", "", false},
    };
    for (const auto& [pszFrom, pszNumber, pszName, bInternational] : aCases)
    {
        const CCallProperties caller = GetCaller(*Invite("", pszFrom));
        EXPECT_EQ(pszNumber, caller.GetStr(uCP_E164)) << pszFrom;
        EXPECT_EQ(pszName, caller.GetStr(uCP_NAME)) << pszFrom;
        EXPECT_EQ(bInternational, caller.GetInt(uCP_TON) == CCallProperties::eTON_INTERNATIONAL) << pszFrom;
    }
}

TEST_F(CConversionsTest, MakesAnAddressThatNoPropertyCanBreak)
{
    const std::pair<CCallProperties, const char*> aCases[] = {
        {Make({{uCP_E164, "555"}, {uCP_HOST, "192.0.2.7:5070"}}, {{uCP_TON, CCallProperties::eTON_INTERNATIONAL}}),
         "<sip:+555@192.0.2.7:5070;user=phone>"},
        {Make({{uCP_E164, "+555"}}, {{uCP_TON, CCallProperties::eTON_INTERNATIONAL}}), "<sip:+555@proxy;user=phone>"},
        {Make({{uCP_E164, "1"}, {uCP_HOST, "2001:db8::1"}}), "<sip:1@[2001:db8::1]>"},
        {Make({}), "<sip:anonymous@proxy>"},
        {Make({{uCP_USER, "a>\r\nb"}}), "<sip:a%3e%0d%0ab@proxy>"},
        {Make({{uCP_E164, "1"}, {uCP_URI, "sip:x@y"}}), "<sip:x@y>"},
    };
    for (const auto& [properties, pszAddress] : aCases)
    {
        CNameAddr address;
        EXPECT_TRUE(CSipEngineHelper::ConvertCallPropertiesToUri(properties, m_storage, address));
        EXPECT_EQ(pszAddress, ToSipText(address));
    }

    CNameAddr address;
    CSipEngineHelper::ConvertCallPropertiesToUri(Make({{uCP_NAME, "\"\r\nEvil: 1"}}), m_storage, address);
    EXPECT_EQ(std::string::npos, ToSipText(address).View().find("\nEvil"));
    EXPECT_FALSE(CSipEngineHelper::ConvertCallPropertiesToUri(Make({{uCP_URI, "nonsense"}}), m_storage, address));
}

TEST_F(CConversionsTest, DiversionsAndIdentitiesSurviveTheWayThroughSip)
{
    const CCallProperties source =
        Make({{uCP_LAST_DIV_E164, "100"}, {uCP_ORIG_DIV_E164, "200"}}, {{uCP_LAST_DIV_REASON, 2},
                                                                        {uCP_ORIG_DIV_REASON, 1},
                                                                        {uCP_DIV_COUNTER, 3},
                                                                        {uCP_PI, CCallProperties::ePI_RESTRICTED}});
    const CCallProperties destination =
        Make({{uCP_SIP_ID_USER, "77"}, {uCP_SIP_ID_TEL, "88"}}, {{uCP_SIP_PRIVACY, CCallProperties::ePRIVACY_ID}});
    CNameAddr from;
    from.SetSipUri("a", 0, "1");
    CHeaderList headers;
    CSipEngineHelper::BuildDiversionHeaders(source, m_storage, headers);
    CSipEngineHelper::BuildPrivacyHeaders(source, destination, *from.GetSipUri(), m_storage, headers);
    const std::string text = Print(headers);
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "<sip:100@proxy>;reason=user-busy;counter=2", text);

    const CCallProperties received = GetCaller(*SUserAgentBed::Parse(text));
    for (const unsigned uType :
         {uCP_LAST_DIV_E164, uCP_ORIG_DIV_E164, uCP_LAST_DIV_REASON, uCP_ORIG_DIV_REASON, uCP_DIV_COUNTER})
    {
        EXPECT_EQ(source.GetStr(uType), received.GetStr(uType)) << uType;
    }
    for (const unsigned uType : {uCP_SIP_ID_USER, uCP_SIP_ID_TEL, uCP_SIP_PRIVACY})
    {
        EXPECT_EQ(destination.GetStr(uType), received.GetStr(uType)) << uType << text;
    }
}

TEST_F(CConversionsTest, OnlyANumberHasDiverted)
{
    for (const auto& [pszUser, pszNumber] : {std::pair("<sip:+1-23@a>", "123"), {"<sip:1001x@a>", ""}})
    {
        EXPECT_EQ(pszNumber,
                  GetCaller(*Invite(std::string("Diversion: ") + pszUser + "\r\n")).GetStr(uCP_LAST_DIV_E164));
    }
}

TEST_F(CConversionsTest, ThePreferredCodecTellsTheBearer)
{
    using CItem = ICapsProvision::CCodecVsBearerCapsMappingItem;
    m_caps.m_vecBearerMapping = {{eALGORITHM_CLEAR_MODE, CItem::eSELECT, CCallProperties::eITC_UNRESTRICTED}};
    const CNewSipPacketPtr invite = Invite("Content-Type: application/sdp\r\n", "<sip:1@a>",
                                           "v=0\r\no=- 1 1 IN IP4 192.0.2.2\r\ns=-\r\nc=IN IP4 192.0.2.2\r\nt=0 "
                                           "0\r\nm=audio 9 RTP/AVP 8 97\r\na=rtpmap:97 CLEARMODE/8000\r\n");
    EXPECT_EQ(-1, GetCaller(*invite).GetInt(uCP_ITC, -1));
    m_provision.m_stSettings.m_eCodecVsBearerCapsPreferredCodecChoice =
        ECodecVsBearerCapsPreferredCodecChoice::ePRIORITIZE_CLEAR_CHANNEL;
    EXPECT_EQ(CCallProperties::eITC_UNRESTRICTED, GetCaller(*invite).GetInt(uCP_ITC, -1));
}

TEST_F(CConversionsTest, ReadsAndWritesAdviceOfCharge)
{
    const std::pair<const char*, const char*> aCases[] = {
        {"type=active;charging;charging-info=currency;amount=25;multiplier=0.010;currency=EUR",
         "type=active;charging;charging-info=currency;amount=25;multiplier=0.01;currency=EUR;"},
        {"type=terminated;free-of-charge;", "type=terminated;free-of-charge;"},
        {"type=active;charging;charging-info=pulse;recorded-units=3",
         "type=active;charging;charging-info=pulse;recorded-units=3;"},
        {"type=active;charging;charging-info=pulse;recorded-units=1000000", ""},
        {"type=active;charging;charging-info=currency;amount=-1;multiplier=1", ""},
        {"type=active;charging;charging-info=currency;amount=1;multiplier=5", ""},
        {"type=active", ""},
    };
    for (const auto& [pszReceived, pszWritten] : aCases)
    {
        std::optional<CCallProperties> aoc;
        CSipAocHeaderParser::ParseHeader(*Invite(std::string("AOC: ") + pszReceived + "\r\n"), m_storage, aoc);
        EXPECT_EQ(pszWritten, aoc ? ToSipText(*CSipAocHeaderParser::GenerateHeader(*aoc, m_storage)) : CString());
    }
    EXPECT_EQ(nullptr, CSipAocHeaderParser::GenerateHeader(Make({}, {{uCP_AOC_TYPE, 0}, {uCP_AOC, 0}}), m_storage));
}

TEST_F(CConversionsTest, TakesOnlyCausesThatCanBe)
{
    const std::pair<const char*, std::optional<unsigned>> aCases[] = {
        {"SIP;cause=200, Q.850;cause=17;text=\"a, b\"", 17},
        {"Q.850;cause=999", std::nullopt},
        {"Q.850", std::nullopt}};
    for (const auto& [pszReason, uCause] : aCases)
    {
        EXPECT_EQ(uCause,
                  CSipReasonHeaderParser::Parse(*Invite(std::string("Reason: ") + pszReason + "\r\n")).m_uQ850Cause)
            << pszReason;
    }
}

TEST(CImsParserTest, FindsTheAlternativeService)
{
    const auto GetAction = [](const std::string& version) {
        CImsParser parser;
        parser.Parse("<ims-3gpp version=\"" + version +
                     "\"><alternative-service><type>restoration</type><reason/><action>initial-registration</action></"
                     "alternative-service></ims-3gpp>");
        return parser.GetAlternativeService().value_or(CImsParser::SAlternativeService()).m_strAction;
    };
    EXPECT_EQ("initial-registration", GetAction("1"));
    EXPECT_EQ("", GetAction("2"));
    EXPECT_TRUE(JxFailed(CImsParser().Parse("<ims-3gpp")));
}

TEST(CInfoBodiesTest, ReadsDigitsAndTheWaitingCaller)
{
    EXPECT_EQ("#", ReadDtmfRelayDigits(BuildDtmfRelayBody('#', 100)->GetBlobBody()->View()));
    EXPECT_EQ("5", ReadNortelDigits(BuildNortelDigitsBody('5')->GetBlobBody()->View()));
    EXPECT_EQ("", ReadDtmfRelayDigits("Signal"));

    const CCallWaitingTonePacket packet(
        "play tone CallWaitingTone2\r\nCalling-Name: \"A: B\"\r\nCalling-Number: 555\r\n");
    EXPECT_EQ(CCallWaitingTonePacket::ePLAY, packet.m_eCommand);
    EXPECT_EQ("A: B", packet.m_strName);
    EXPECT_TRUE(packet.IsNumberPrivate("1|5+"));
    EXPECT_FALSE(packet.IsNumberPrivate("5|1"));
    EXPECT_FALSE(packet.IsNumberPrivate("("));
}

} // namespace JxTech
