/*
 * Feeds hand-built DNS messages to CDnsPacket::Parse and checks what the packet holds afterwards.
 * The bytes come from the helpers of CNameServer.h, and PointingRecord adds records whose names
 * are compression pointers into the question. The tests go from a well-formed message, through
 * records with unusable data and messages cut short, to random damage. DataOf fetches the typed
 * data of a parsed record and turns a wrong type into a test failure.
 */
#include "Resolver/CDnsPacket.h"

#include "Resolver/test/CNameServer.h"

#include <gtest/gtest.h>
#include <random>

using namespace JxTech;

namespace
{

JxResult Parse(CDnsPacket& rPacket, std::string_view message)
{
    return rPacket.Parse({reinterpret_cast<const uint8_t*>(message.data()), message.size()});
}

// Falls back to a shared empty value when the record is null or holds another type: the failure is
// recorded, and the caller still gets a valid reference. It has to be EXPECT, since gtest's ASSERT
// macros cannot stand in a function that returns a value.
template <typename T>
const T& DataOf(const CDnsPacket::SRecord* pRecord)
{
    static const T none{};
    const T* const pData = pRecord == nullptr ? nullptr : std::get_if<T>(&pRecord->data);
    EXPECT_NE(nullptr, pData);
    return pData == nullptr ? none : *pData;
}

// "example.com" stands at 12, "com" at 20.
const std::string ms_strEXAMPLE("\xC0\x0C", 2);
const std::string ms_strCOM("\xC0\x14", 2);

// The owner is a pointer to the question's name, so this fits only into a message that asks for
// "example.com". The length is that of the packed data: "\3ns1" and a pointer make 4 + 2 = 6.
std::string PointingRecord(uint16_t uType, const std::string& strData)
{
    return ms_strEXAMPLE + Number(uType) + Number(1) + Number(60, 4) + Number(strData.size()) + strData;
}

// 0x8183 ends in response code 3, so this also shows that records are read from a message that
// reports a name error. Names in the data mix labels with pointers: "\2ns" and the pointer to 20
// give "ns.com".
TEST(CDnsPacket, ReadsEveryKindOfRecord)
{
    CDnsPacket packet;
    ASSERT_EQ(
        resS_OK,
        Parse(packet,
              Message("example.com", CDnsPacket::eNAPTR, 0x8183,
                      {
                          PointingRecord(CDnsPacket::eNS, "\3ns1" + ms_strEXAMPLE),
                          PointingRecord(CDnsPacket::eSOA, "\2ns" + ms_strCOM + "\5admin" + ms_strEXAMPLE +
                                                               Number(1, 4) + Number(2, 4) + Number(3, 4) +
                                                               Number(4, 4) + Number(0xFFFFFFFF, 4)),
                          PointingRecord(CDnsPacket::eSRV,
                                         Number(10) + Number(20) + Number(5060) + "\3sip" + ms_strEXAMPLE),
                          PointingRecord(CDnsPacket::eNAPTR, Number(50) + Number(60) + Text("s") + Text("SIP+D2U") +
                                                                 Text("") + "\4_udp" + ms_strEXAMPLE),
                      },
                      {Address("a.example.com", "2001:db8::1")})));

    EXPECT_EQ(7, packet.uIdentifier);
    EXPECT_EQ(CDnsPacket::eNXDOMAIN, packet.GetResponseCode());
    EXPECT_TRUE(packet.lstQuestions[0]->strName == "example.com");
    EXPECT_TRUE(packet.lstAnswers[0]->strName == "example.com");
    EXPECT_EQ(60u, packet.lstAnswers[0]->uTimeToLiveS);
    EXPECT_TRUE(DataOf<CString>(packet.lstAnswers[0]) == "ns1.example.com");

    const auto& rSoa = DataOf<CDnsPacket::SSoaRecordData>(packet.lstAnswers[1]);
    EXPECT_TRUE(rSoa.strPrimaryServer == "ns.com");
    EXPECT_TRUE(rSoa.strMailbox == "admin.example.com");
    // The last of five numbers behind two names: it comes out right only if both names were
    // measured as they are packed, not as they expand. The value needs all 32 bits.
    EXPECT_EQ(0xFFFFFFFF, rSoa.uMinimum);

    const SSrvRecord& rSrv = DataOf<SSrvRecord>(packet.lstAnswers[2]);
    EXPECT_EQ(10, rSrv.uPriority);
    EXPECT_EQ(20, rSrv.uWeight);
    EXPECT_EQ(5060, rSrv.uPort);
    EXPECT_TRUE(rSrv.strTarget == "sip.example.com");

    const SNaptrRecord& rNaptr = DataOf<SNaptrRecord>(packet.lstAnswers[3]);
    EXPECT_EQ(50, rNaptr.uOrder);
    EXPECT_EQ(60, rNaptr.uPreference);
    EXPECT_TRUE(rNaptr.strFlags == "s");
    EXPECT_TRUE(rNaptr.strService == "SIP+D2U");
    // An empty string still takes its length byte. If that were not consumed, the replacement
    // below would be read from the wrong place.
    EXPECT_TRUE(rNaptr.strRegexp == "");
    EXPECT_TRUE(rNaptr.strReplacement == "_udp.example.com");

    EXPECT_TRUE(DataOf<CSocketAddr>(packet.lstAdditionals[0]) == CSocketAddr("2001:db8::1"));
}

TEST(CDnsPacket, KeepsUnusableRecordsWithoutTheirData)
{
    const std::string strGood = Address("example.com", "192.0.2.1");
    // Each unusable record stands before a good one, so Parse must step over it by its stated
    // length to find the second answer.
    for (const std::string& rstrBad : {
             // Besides zero addresses and a type whose data is not kept, these are data that end
             // too early. "\x09truncated" has its nine letters but no closing zero, and "\xC0\xFF"
             // points to 255 in a message of 81 bytes.
             Address("example.com", "0.0.0.0"),
             Record("example.com", CDnsPacket::eA, "123"),
             Record("example.com", CDnsPacket::eAAAA, std::string(16, '\0')),
             Record("example.com", 15, Number(10) + Name("mail.example.com")),
             Record("example.com", CDnsPacket::eCNAME, ""),
             Record("example.com", CDnsPacket::eCNAME, "\x09truncated"),
             Record("example.com", CDnsPacket::eCNAME, "\xC0\xFF"),
             Record("example.com", CDnsPacket::eSOA, Name("a") + Name("b") + Number(1, 4)),
             Record("example.com", CDnsPacket::eSRV, Number(1) + Number(2) + Number(3)),
             Record("example.com", CDnsPacket::eNAPTR, Number(1) + Number(2) + "\xFFs"),
         })
    {
        CDnsPacket packet;
        // Bad data does not fail the message: the record stays in the list, with std::monostate in
        // place of its data.
        EXPECT_EQ(resS_OK, Parse(packet, Message("example.com", CDnsPacket::eA, 0x8180, {rstrBad, strGood})));
        ASSERT_EQ(2u, packet.lstAnswers.GetSize());
        EXPECT_TRUE(std::holds_alternative<std::monostate>(packet.lstAnswers[0]->data))
            << testing::PrintToString(rstrBad);
        EXPECT_TRUE(DataOf<CSocketAddr>(packet.lstAnswers[1]) == CSocketAddr("192.0.2.1"));
    }
}

TEST(CDnsPacket, KeepsWhatComesBeforeTheMessageBreaksOff)
{
    const std::string strMessage = Message("example.com", CDnsPacket::eA, 0x8180,
                                           {Address("example.com", "192.0.2.1"), Address("example.com", "192.0.2.2")});
    // Header and question take 29 bytes and each record 27, so the second record starts at 56 of
    // 83. From that size on, the first answer is complete.
    const size_t uSecond = strMessage.size() - Address("example.com", "192.0.2.2").size();
    // The full size is left out, so each round must fail. That includes the cut at exactly 56,
    // because the header still promises two answers.
    for (size_t uSize = 0; uSize < strMessage.size(); ++uSize)
    {
        CDnsPacket packet;
        EXPECT_EQ(resFE_FAIL, Parse(packet, std::string_view(strMessage).substr(0, uSize)));
        EXPECT_EQ(uSize >= uSecond ? 1u : 0u, packet.lstAnswers.GetSize());
        // The identifier stays 0 until the 12 bytes of the header are all there; 7 is what Message
        // writes.
        EXPECT_EQ(uSize < 12 ? 0 : 7, packet.uIdentifier);
    }
}

TEST(CDnsPacket, SurvivesDamagedMessages)
{
    const std::string strMessage = Message(
        "example.com", CDnsPacket::eNAPTR, 0x8180,
        {PointingRecord(CDnsPacket::eSOA, "\2ns" + ms_strCOM + "\5admin" + ms_strEXAMPLE + std::string(20, 'x')),
         PointingRecord(CDnsPacket::eSRV, Number(10) + Number(20) + Number(5060) + "\3sip" + ms_strEXAMPLE),
         PointingRecord(CDnsPacket::eNAPTR,
                        Number(50) + Number(60) + Text("s") + Text("SIP+D2U") + Text("") + "\4_udp" + ms_strEXAMPLE),
         Address("example.com", "192.0.2.1")});
    // The fixed seed gives the same damage on each run, so a failure can be repeated.
    std::mt19937 random(1);
    unsigned uRead = 0;
    for (unsigned uRound = 0; uRound < 100'000; ++uRound)
    {
        std::string strDamaged = strMessage;
        // Makes zero to three changes. A round with none keeps intact messages in the mix.
        for (unsigned uChange = random() % 4; uChange-- > 0;)
        {
            strDamaged[random() % strDamaged.size()] = static_cast<char>(random());
        }
        // In a block of its own size, past which a sanitizer sees every access.
        const std::vector<uint8_t> message(strDamaged.begin(),
                                           strDamaged.end() - (random() % 8 == 0 ? random() % 40 : 0));
        CDnsPacket packet;
        // A changed byte may leave the message readable, so the result is counted and not checked
        // round by round.
        uRead += JxSucceeded(packet.Parse(message));
    }
    // A quarter of the rounds change nothing and seven in eight of those are not cut, which leaves
    // about 22,000 intact messages to be read. The upper bound shows that some damage was noticed.
    EXPECT_GT(uRead, 20'000u);
    EXPECT_LT(uRead, 100'000u);
}

} // namespace
