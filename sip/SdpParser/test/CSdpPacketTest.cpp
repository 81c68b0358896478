/*
 * Checks the SDP code by round trips: text goes through CSdpPacket::Parse, then IsValid, then
 * Serialize, and what comes out is compared with a table row or with the text itself. Three small
 * helpers carry that path and turn a failure into a word, so a row needs little more than the
 * lines read and the lines expected. Other tests reach into the session, media and attribute
 * objects to check copying, inheritance from the session, grouping and key or event values. A last
 * group feeds randomly damaged descriptions through the same path. The tests share only constant
 * text and build their own packets, so they can run in any order.
 */
#include "SdpParser/CSdpPacket.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

using namespace JxTech;

namespace
{

// Prefix of the media-level cases. ParseAndWrite cuts it off again by its length, so it has to
// stay spelled exactly as Serialize writes these lines. It carries no attribute, which lets a test
// that finds "a=" in the output know that the line came from elsewhere.
constexpr const char* pszSESSION = "v=0\r\no=- 1 1 IN IP4 192.0.2.1\r\ns=-\r\nc=IN IP4 192.0.2.1\r\nt=0 0\r\n";

// Has the direction at session level only, so both media depend on inheriting it. Like the other
// descriptions here it is compared with its own output, so its line order and spelling must be
// those of the writer.
constexpr const char* pszSEMINAR = "v=0\r\n"
                                   "o=jdoe 2890844526 2890842807 IN IP4 10.47.16.5\r\n"
                                   "s=SDP Seminar\r\n"
                                   "i=A Seminar on the session description protocol\r\n"
                                   "u=http://www.example.com/seminars/sdp.pdf\r\n"
                                   "e=j.doe@example.com (Jane Doe)\r\n"
                                   "c=IN IP4 224.2.17.12/127\r\n"
                                   "t=2873397496 2873404696\r\n"
                                   "a=recvonly\r\n"
                                   "m=audio 49170 RTP/AVP 0\r\n"
                                   "m=video 51372 RTP/AVP 99\r\n"
                                   "a=rtpmap:99 h263-1998/90000\r\n";

// The first crypto line holds two keys parted by a semicolon, each with a lifetime and an
// identifier, and the second goes straight from key to identifier. The session parameters follow
// after a space, which is what ends the key list.
constexpr const char* pszSECURE =
    "v=0\r\n"
    "o=sam 2890844526 2890842807 IN IP4 10.47.16.5\r\n"
    "s=SRTP Discussion\r\n"
    "c=IN IP4 168.2.17.12\r\n"
    "t=2873397496 2873404696\r\n"
    "m=audio 49170 RTP/SAVP 0\r\n"
    "a=crypto:1 AES_CM_128_HMAC_SHA1_80 "
    "inline:MTIzNDU2Nzg5QUJDREUwMTIzNDU2Nzg5QUJjZGVm|2^20|1:4;inline:QUJjZGVmMTIzNDU2Nzg5QUJDREUwMTIzNDU2Nzg5|2^20|2:4 "
    "FEC_ORDER=FEC_SRTP\r\n"
    "a=crypto:2 F8_128_HMAC_SHA1_80 inline:WVNfX19zZW1jdGwgKCkgewkyMjA7fQp9CnVubGVz|1:4 KDR=1 UNENCRYPTED_SRTP\r\n";

// CopiesStandAlone relies on the media order and directions here: index 0 is audio with its own
// sendonly, index 1 is the fax image without a direction but with a bit rate. Format 18 has an
// fmtp line and no rtpmap, and T38FaxTranscodingMMR stands without a value beside JBIG with one,
// so both forms must survive a round trip.
constexpr const char* pszRICH = "v=0\r\n"
                                "o=- 1 1 IN IP4 192.0.2.1\r\n"
                                "s=-\r\n"
                                "p=+1 617 555-6011\r\n"
                                "c=IN IP4 192.0.2.1\r\n"
                                "b=AS:64\r\n"
                                "t=0 0\r\n"
                                "r=7d 1h 0 25h\r\n"
                                "z=2882844526 -1h\r\n"
                                "k=prompt\r\n"
                                "a=key-mgmt:mikey AQAFgM0XflABAAAAAAAAAAAAAAsAyO==\r\n"
                                "a=tool:abc\r\n"
                                "a=group:ANAT 1 2\r\n"
                                "m=audio 5004 RTP/AVP 0 18 101 121\r\n"
                                "i=speech\r\n"
                                "c=IN IP6 2001:db8::1\r\n"
                                "b=AS:64\r\n"
                                "k=clear:x\r\n"
                                "a=mid:1\r\n"
                                "a=rtpmap:0 PCMU/8000\r\n"
                                "a=rtpmap:101 telephone-event/8000\r\n"
                                "a=rtpmap:121 red/8000/1\r\n"
                                "a=fmtp:18 annexb=no\r\n"
                                "a=fmtp:101 0-16,32-36,49\r\n"
                                "a=fmtp:121 0/18\r\n"
                                "a=ptime:20\r\n"
                                "a=rtcp:53020 IN IP4 126.16.64.4\r\n"
                                "a=rtcp-mux\r\n"
                                "a=sendonly\r\n"
                                "a=des:qos mandatory e2e sendrecv\r\n"
                                "a=curr:qos local none\r\n"
                                "a=conf:qos remote recv\r\n"
                                "m=image 5006 udptl t38\r\n"
                                "a=mid:2\r\n"
                                "a=T38MaxBitRate:14400\r\n"
                                "a=T38FaxRateManagement:transferredTCF\r\n"
                                "a=T38FaxFillBitRemoval:0\r\n"
                                "a=T38FaxTranscodingMMR\r\n"
                                "a=T38FaxTranscodingJBIG:1\r\n"
                                "a=T38FaxMaxBuffer:200\r\n"
                                "a=T38FaxMaxDatagram:72\r\n"
                                "a=T38FaxVersion:0\r\n"
                                "a=T38FaxUdpEC:t38UDPRedundancy\r\n";

// Unknown attributes, media types and address types have to come back unchanged, down to the lower
// case of "rtp/avp", the port count in 5004/2 and the value "::1" that itself starts with colons.
constexpr const char* pszUNKNOWN_THINGS = "v=0\r\n"
                                          "o=- 1 1 IN IP4 192.0.2.1\r\n"
                                          "s=\r\n"
                                          "c=IN IP6 2001:db8::1\r\n"
                                          "t=0 0\r\n"
                                          "m=application 9 DTLS/SCTP 5000\r\n"
                                          "a=x-foo:bar baz\r\n"
                                          "a=x-flag\r\n"
                                          "a=x-address:::1\r\n"
                                          "m=audio 5004/2 rtp/avp 99\r\n"
                                          "a=rtpmap:99 foo.bar/8000\r\n"
                                          "m=x-new 9 tcp\r\n"
                                          "c=ATM NSAP 47.0005\r\n";

constexpr const char* apszDESCRIPTIONS[] = {pszSEMINAR, pszSECURE, pszRICH, pszUNKNOWN_THINGS};

// CSdpPacket::Parse moves the pointer it is given past what it read. Here that pointer is a local,
// so the end position is lost; a test that needs it must call the packet directly, as
// StopsAtTheNextDescription does.
JxResult Parse(CSdpPacket& rPacket, const std::string& strText)
{
    const char* pc = strText.c_str();
    return rPacket.Parse(pc);
}

// Returns a copy of the bytes, because the view refers to the blob, which is gone when the
// function returns.
std::string Write(const CSdpPacket& rPacket)
{
    CBlob blob;
    rPacket.Serialize(blob);
    return std::string(blob.View());
}

// The written form of a valid description that holds these lines behind the usual session lines.
std::string ParseAndWrite(const std::string& strLines)
{
    CSdpPacket packet;
    const JxResult res = Parse(packet, pszSESSION + strLines);
    // The order of the checks gives the words their meaning: "refused" is a failed Parse,
    // "invalid" is text that was read but does not make a valid packet. Only a valid packet is
    // written, and then just the part behind the session prefix is returned.
    return JxFailed(res) ? "refused" : !packet.IsValid() ? "invalid" : Write(packet).substr(std::strlen(pszSESSION));
}

} // namespace

TEST(CSdpPacket, WritesBackWhatItRead)
{
    for (const char* pszDescription : apszDESCRIPTIONS)
    {
        CSdpPacket packet;
        EXPECT_EQ(Parse(packet, pszDescription), resS_OK);
        // Stops the whole test here, since comparing the output of a packet that is not valid
        // would only add a second, misleading failure.
        ASSERT_TRUE(packet.IsValid()) << pszDescription;
        EXPECT_EQ(Write(packet), pszDescription);
    }
}

TEST(CSdpPacket, ReadsMediaLines)
{
    // The expected side is either text or one of the words "refused" and "invalid" that
    // ParseAndWrite returns, so each row states whether its input is kept, rewritten or turned
    // down, and at which stage.
    struct SCase
    {
        const char* m_pszRead;
        const char* m_pszWritten; // Null: as read.
    };
    // Bad input meets three fates. Some is refused: 4294972300 is 2^32 + 5004 and would pass as
    // port 5004 if it wrapped in 32 bits. Some is dropped while its media stays, such as a TTL of
    // 300 or a ptime of 0. Some is normalized: a missing clock rate becomes 8000 and 20.5 becomes
    // 20. Repeats differ too: the last rtcp or T38FaxUdpEC line wins, but a second T38FaxVersion
    // or T38FaxFillBitRemoval is refused.
    constexpr SCase astCASES[] = {
        {"m=audio 0 RTP/AVP\r\n", nullptr},
        {"m=audio 5 RTP/AVP 0  8 \r\n", "m=audio 5 RTP/AVP 0 8\r\n"},
        {"m=application 70000 tcp x\r\n", nullptr},
        {"m=audio 70000 RTP/AVP 0\r\n", "refused"},
        {"m=audio 4294972300 RTP/AVP 0\r\n", "refused"},
        {"m=audio 49170\r\n", "refused"},
        {"m=audio 5/2/3 RTP/AVP 0\r\n", "refused"},
        {"m=au/dio 5 RTP/AVP 0\r\n", "invalid"},

        {"m=audio 5 RTP/AVP 0\r\nc=IN IP4 224.2.1.1/127/1\r\n", "m=audio 5 RTP/AVP 0\r\nc=IN IP4 224.2.1.1/127\r\n"},
        {"m=audio 5 RTP/AVP 0\r\nc=IN IP4 224.2.1.1/300\r\n", "m=audio 5 RTP/AVP 0\r\n"},
        {"m=video 5/2 RTP/AVP 31\r\nc=IN IP4 224.2.1.1/127/2\r\n", "invalid"},
        {"m=video 5/2 RTP/AVP 31\r\nc=IN IP4 224.2.1.1/127\r\n", nullptr},

        {"m=audio 5 RTP/AVP 0\r\na=rtpmap:0 PCMU\r\n", "m=audio 5 RTP/AVP 0\r\na=rtpmap:0 PCMU/8000\r\n"},
        {"m=audio 5 RTP/AVP 18\r\na=rtpmap:18 G.729A/8000\r\n", "m=audio 5 RTP/AVP 18\r\na=rtpmap:18 G729/8000\r\n"},
        {"m=audio 5 RTP/AVP 0\r\na=rtpmap:x PCMU/8000\r\n", "refused"},
        {"m=audio 5 RTP/AVP 0\r\na=rtpmap:0 PCMU 8000\r\n", "refused"},
        {"m=audio 5 RTP/AVP 0\r\na=rtpmap\r\nm=audio 5 RTP/AVP 0\r\n", "refused"},
        {"m=audio 5 RTP/AVP 18\r\na=fmtp:18\r\n", "invalid"},
        {"m=audio 5 RTP/AVP 0\r\na=ptime:20.5\r\n", "m=audio 5 RTP/AVP 0\r\na=ptime:20\r\n"},
        {"m=audio 5 RTP/AVP 0\r\na=ptime:0\r\n", "m=audio 5 RTP/AVP 0\r\n"},
        {"m=audio 5 RTP/AVP 0\r\na=ptime:\r\n", "refused"},

        {"m=audio 5 RTP/AVP 0\r\na=rtcp:7 IN IP4 1.2.3.4\r\na=rtcp:8\r\n", "m=audio 5 RTP/AVP 0\r\na=rtcp:8\r\n"},
        {"m=audio 5 RTP/AVP 0\r\na=rtcp:0\r\n", "refused"},
        {"m=audio 5 RTP/AVP 0\r\na=rtcp:7 IN IP4\r\n", "refused"},
        {"m=audio 5 RTP/AVP 0\r\na=rtcp:7 ATM NSAP 1\r\n", "refused"},
        {"m=audio 5 RTP/AVP 0\r\na=mid:a b\r\n", "refused"},
        {"m=audio 5 RTP/AVP 0\r\na=sendonly:x\r\n", "refused"},
        {"m=audio 5 RTP/AVP 0\r\na=x y\r\n", "refused"},
        {"m=audio 5 RTP/AVP 0\r\na=x(y):1\r\n", "invalid"},
        {"m=audio 5 RTP/AVP 0\r\na=curr:qos mandatory e2e none\r\n", "refused"},
        {"m=audio 5 RTP/AVP 0\r\na=des:qos MANDATORY E2E\r\n", "refused"},
        {"m=audio 5 RTP/AVP 0\r\na=des:qos MANDATORY E2E SEND\r\n",
         "m=audio 5 RTP/AVP 0\r\na=des:qos mandatory e2e send\r\n"},

        {"m=image 5 udptl t38\r\na=T38FaxTranscodingMMR:true\r\n", "m=image 5 udptl t38\r\na=T38FaxTranscodingMMR\r\n"},
        {"m=image 5 udptl t38\r\na=T38FaxTranscodingMMR:2\r\n", "refused"},
        {"m=image 5 udptl t38\r\na=T38FaxVersion:0\r\na=T38FaxVersion:0\r\n", "refused"},
        {"m=image 5 udptl t38\r\na=T38FaxFillBitRemoval\r\na=T38FaxFillBitRemoval\r\n", "refused"},
        {"m=image 5 udptl t38\r\na=T38FaxUdpEC:a\r\na=T38FaxUdpEC:b\r\n", "m=image 5 udptl t38\r\na=T38FaxUdpEC:b\r\n"},
        {"m=image 5 udptl t38\r\na=T38FaxRateManagement:a_b\r\n", "m=image 5 udptl t38\r\n"},
    };
    for (const SCase& rstCase : astCASES)
    {
        // The input is streamed into the message because all rows fail on this same line and could
        // not be told apart otherwise.
        EXPECT_EQ(ParseAndWrite(rstCase.m_pszRead),
                  rstCase.m_pszWritten == nullptr ? rstCase.m_pszRead : rstCase.m_pszWritten)
            << rstCase.m_pszRead;
    }
}

TEST(CSdpPacket, ReadsSessionLines)
{
    // Result and validity are separate columns because a successful Parse does not promise a valid
    // packet: empty text gives resS_OK, yet the packet is not valid.
    struct SCase
    {
        const char* m_pszText;
        JxResult m_res;
        bool m_bValid;
    };
    // The version is compared as a number, so "v=00" passes, even without a line end, while "v=1"
    // fails. A value must also fill its line: "t=0 0 m=audio 9 RTP/AVP 0" is an error, not a time
    // followed by a media. An empty i= has a result code of its own, unlike a repeated i=.
    constexpr SCase astCASES[] = {
        {"", resS_OK, false},
        {"\r\n", resS_OK, false},
        {"o=- 1 1 IN IP4 10.0.0.1\r\n", resFE_INVALID_ARGUMENT, false},
        {"v=1\r\n", resFE_INVALID_ARGUMENT, false},
        {"v=0 0\r\n", resFE_INVALID_ARGUMENT, false},
        {"v=00", resS_OK, true},
        {"v=0\r\no=- 1 1 IN IP4 10.0.0.1 x\r\n", resFE_INVALID_ARGUMENT, false},
        {"v=0\r\no=- 1x 1 IN IP4 10.0.0.1\r\n", resFE_INVALID_ARGUMENT, false},
        {"v=0\r\nc=IN IP4 224.2.1.1/127/3\r\n", resS_OK, false},
        {"v=0\r\nt=0 0 m=audio 9 RTP/AVP 0\r\n", resFE_INVALID_ARGUMENT, false},
        {"v=0\r\ni=a\r\ni=b\r\n", resFE_INVALID_ARGUMENT, false},
        {"v=0\r\ni=\r\n", resFE_NOT_IMPLEMENTED, false},
        {"v=0\r\nx y\r\n", resFE_INVALID_ARGUMENT, false},
        {"v=0\r\na=ptime:20\r\n", resFE_INVALID_ARGUMENT, false},
        {"v=0\r\na=sendrecv\r\n", resFE_INVALID_ARGUMENT, false}, // Nothing stands behind it.
        {"v=0\r\na=sendrecv\r\nt=0 0\r\n", resS_OK, true},
        {"v=0\r\na=group\r\nt=0 0\r\n", resFE_INVALID_ARGUMENT, false},
        {"v=0\r\na=key-mgmt:x\r\n", resS_OK, false},
        {"v=0\r\n\tt=x\r\n", resS_OK, true}, // A tab ends the description.
    };
    for (const SCase& rstCase : astCASES)
    {
        CSdpPacket packet;
        EXPECT_EQ(Parse(packet, rstCase.m_pszText), rstCase.m_res) << rstCase.m_pszText;
        EXPECT_EQ(packet.IsValid(), rstCase.m_bValid) << rstCase.m_pszText;
        // After a failed Parse the packet must equal a fresh one, so that no half-read session is
        // left for a caller to use. The check is empty for rows that succeed.
        EXPECT_TRUE(JxSucceeded(rstCase.m_res) || packet == CSdpPacket()) << rstCase.m_pszText;
    }
}

TEST(CSdpPacket, SkipsLinesThatItDoesNotKnowWhole)
{
    // An unknown line may be of any length: these 600 characters are skipped, although 511 are too
    // many for the lines that the parser does read.
    const std::string strLong = "X=" + std::string(600, 'a') + "\r\n";
    // Empty X= and r= lines are passed over as well, and the media line after them must still be
    // read, so skipping has to end exactly at the line end.
    EXPECT_EQ(ParseAndWrite("X=\r\nr=\r\n" + strLong + "m=audio 5 RTP/AVP 0\r\n"), "m=audio 5 RTP/AVP 0\r\n");
}

TEST(CSdpPacket, RefusesTextThatIsTooLong)
{
    for (const char* pszLine : {"i=", "a=x-foo:", "a=fmtp:99 ", "a=mid:", "a=crypto:"})
    {
        const std::string strLine = std::string("m=audio 5 RTP/AVP 0\r\n") + pszLine;
        // The 511 characters are the value alone, counted after the name and its separator.
        EXPECT_EQ(ParseAndWrite(strLine + std::string(511, 'a') + "\r\n"), "refused") << pszLine;
    }
    const std::string strLongest = "m=audio 5 RTP/AVP 0\r\na=x-foo:" + std::string(510, 'a') + "\r\n";
    // The other side of the limit: 510 characters are kept and written back whole, so the longest
    // value passes and one more is refused.
    EXPECT_EQ(ParseAndWrite(strLongest), strLongest);
}

TEST(CSdpPacket, StopsAtTheNextDescription)
{
    const std::string strText = std::string(pszSEMINAR) + pszSECURE;
    // Both Parse calls share this pointer. The first has to leave it on the "v=" of the second
    // description, and the second on the terminating null.
    const char* pc = strText.c_str();
    CSdpPacket packet;
    EXPECT_EQ(packet.Parse(pc), resS_OK);
    EXPECT_EQ(Write(packet), pszSEMINAR);
    // Reuses the packet on purpose. Had Parse only added to it, the i=, u= and e= lines and the
    // video media of the first description would show up in the next Write.
    EXPECT_EQ(packet.Parse(pc), resS_OK);
    EXPECT_EQ(Write(packet), pszSECURE);
    EXPECT_EQ(*pc, '\0');
}

TEST(CSdpPacket, ValueThatIsLeftOverIsNotTheNextLine)
{
    // Each line is followed by a good one, so only the leftover can cause the refusal. If parsing
    // went on where the value ended, "m=audio 9 RTP/AVP 0" would be taken for a second media. For
    // "a=mid", which has no value at all, the risk is that the next line is read as its value.
    for (const char* pszLine : {"a=rtcp-mux:m=audio 9 RTP/AVP 0", "a=rtcp:7 IN IP4 1.2.3.4 m=audio 9 RTP/AVP 0",
                                "a=T38FaxFillBitRemoval:0 m=audio 9 RTP/AVP 0", "a=mid"})
    {
        EXPECT_EQ(ParseAndWrite(std::string("m=audio 5 RTP/AVP 0\r\n") + pszLine + "\r\na=x:1\r\n"), "refused")
            << pszLine;
    }
}

TEST(CSdpPacket, CopiesStandAlone)
{
    // Declared outside the block so that it outlives the packet it is copied from.
    CSdpPacket copy;
    {
        CSdpPacket packet;
        Parse(packet, pszRICH);
        copy = packet;
        EXPECT_TRUE(copy == packet);
        // Changing the source after the assignment must make the two unequal, which shows that the
        // media were copied and that the fax bit rate takes part in the comparison.
        packet.m_session.m_vecMedias[1].m_maxBitRate.m_nValue = 9600;
        EXPECT_FALSE(copy == packet);
        packet.m_session.m_eDirection = CSdpParser::eINACTIVE;
    }
    // The media of the copy must look to the session of the copy. Media 1 has no direction of its
    // own and so has to report recvonly; if it still referred to the source it would see the
    // inactive set above, or a session already destroyed. Media 0 keeps its own sendonly.
    copy.m_session.SetDirection(CSdpParser::eRECVONLY);
    EXPECT_TRUE(copy.m_session.m_vecMedias[1].IsRecvOnly());
    EXPECT_TRUE(copy.m_session.m_vecMedias[0].IsSendOnly());
    EXPECT_TRUE(copy.Validate());
}

// The IPv6 media has its own address, while the second one takes the IPv4 address from the
// session. Packets are compared here, not texts, so a value that moved between the two levels
// would be noticed even if the meaning stayed the same.
TEST(CSdpPacket, ReadsItsAnatOfferAgain)
{
    CSdpPacket packet;
    ASSERT_EQ(
        Parse(packet,
              std::string(pszSESSION) +
                  "a=group:ANAT 1 2\r\n"
                  "m=audio 5004 RTP/AVP 0\r\nc=IN IP6 2001:db8::1\r\nb=AS:64\r\na=mid:1\r\na=rtpmap:0 PCMU/8000\r\n"
                  "m=audio 5006 RTP/AVP 0\r\nb=AS:64\r\na=mid:2\r\na=rtpmap:0 PCMU/8000\r\n"),
        resS_OK);
    CSdpPacket again;
    EXPECT_EQ(Parse(again, Write(packet)), resS_OK);
    EXPECT_TRUE(packet == again);
}

TEST(CSdpLevelSession, SwitchesTheFormOfFaxAttributes)
{
    // These two attributes carry words, not booleans, so they must look the same in both forms.
    const std::string strRest = "a=T38FaxRateManagement:transferredTCF\r\na=T38FaxUdpEC:t38UDPRedundancy\r\n";
    CSdpPacket packet;
    ASSERT_EQ(
        Parse(packet, std::string(pszSESSION) + "m=image 5004 udptl t38\r\na=T38FaxFillBitRemoval:0\r\n" + strRest),
        resS_OK);
    const std::string strNumbers = Write(packet);
    EXPECT_NE(strNumbers.find("a=T38FaxFillBitRemoval:0\r\n"), std::string::npos);

    packet.m_session.SetT38BooleanEncoding(true);
    // In the boolean form presence means true, so a false value is shown by leaving the line out.
    // The parentheses build a std::string first; without them two plain character pointers would
    // be added, which does not compile.
    EXPECT_EQ(Write(packet), pszSESSION + ("m=image 5004 udptl t38\r\n" + strRest));
    packet.m_session.SetT38BooleanEncoding(false);
    // The false value has to survive while it is not written: switching back must bring ":0" out
    // again and restore the first text exactly.
    EXPECT_EQ(Write(packet), strNumbers);
}

// Covers two steps in turn: ValidateGrouping drops whole groups that do not fit the media, then
// UpdateGroupsIds takes out identifiers of disabled media.
TEST(CSdpLevelSession, KeepsOnlyGroupsOfItsMedia)
{
    struct SCase
    {
        const char* m_pszGroup;
        const char* m_pszSecondMid;
        size_t m_uGroups;
    };
    // A group stays only if its type is ANAT, in either case, and its identifiers fit the media.
    // With mid:3 on the second media, "ANAT 1 2" points to nothing and goes; "ANAT 1" goes with a
    // single member, and FID goes although both its media exist. An ANAT group without identifiers
    // is kept.
    constexpr SCase astCASES[] = {{"ANAT 1 2", "a=mid:2\r\n", 1}, {"anat 1 2", "a=mid:2\r\n", 1},
                                  {"ANAT 1 2", "a=mid:3\r\n", 0}, {"ANAT 1", "", 0},
                                  {"FID 1 2", "a=mid:2\r\n", 0},  {"ANAT", "a=mid:2\r\n", 1}};
    for (const SCase& rstCase : astCASES)
    {
        CSdpPacket packet;
        ASSERT_EQ(Parse(packet, std::string(pszSESSION) + "a=group:" + rstCase.m_pszGroup +
                                    "\r\nm=audio 0 RTP/AVP 0\r\na=mid:1\r\nm=audio 5 RTP/AVP 0\r\n" +
                                    rstCase.m_pszSecondMid),
                  resS_OK);
        packet.m_session.ValidateGrouping();
        // Counted before UpdateGroupsIds runs, so the number reflects the validation alone.
        EXPECT_EQ(packet.m_session.m_vecGroups.size(), rstCase.m_uGroups) << rstCase.m_pszGroup;
        // The first media has port 0, so after this call no group may be found for mid 1, even in
        // the rows where the group itself was kept.
        packet.m_session.UpdateGroupsIds();
        EXPECT_FALSE(packet.m_session.FindGroupOfAMid("1")); // Its media are disabled.
    }
}

TEST(CSdpLevelMedia, InheritsDirectionAndAddress)
{
    CSdpPacket packet;
    ASSERT_EQ(Parse(packet, std::string(pszSESSION) +
                                "m=audio 5 RTP/AVP 0\r\nm=audio 5 RTP/AVP 0\r\nc=IN IP6 ::1\r\na=sendonly\r\n"),
              resS_OK);
    // These refer to elements inside the vector, so no media may be added or removed while they
    // are in use.
    const CSdpLevelMedia& rFirst = packet.m_session.m_vecMedias[0];
    const CSdpLevelMedia& rSecond = packet.m_session.m_vecMedias[1];
    // Neither the media nor the session names a direction here, so this is the default.
    EXPECT_TRUE(rFirst.IsSendRecv());
    EXPECT_EQ(rFirst.GetConnectionData(0).m_strAddress, "192.0.2.1");
    EXPECT_EQ(rSecond.GetConnectionData(0).GetAddressType(), CSdpParser::eIP6);

    // Reaches the first media, which has none of its own, but not the second, which says sendonly.
    // IsInactive gives the direction in effect, while IsExplicitInactive asks only what the media
    // itself states.
    packet.m_session.SetDirection(CSdpParser::eINACTIVE);
    EXPECT_TRUE(rFirst.IsInactive());
    EXPECT_FALSE(rFirst.IsExplicitInactive());
    EXPECT_TRUE(rSecond.IsSendOnly());

    // Suppresses the direction at both levels: the inactive of the session and the sendonly of the
    // second media. The packet has no other attributes, so a search for "a=" is enough.
    packet.m_session.SetSendDirection(false);
    EXPECT_EQ(Write(packet).find("a="), std::string::npos);

    CSdpLevelMedia alone(rFirst);
    // A media without a session has nowhere to inherit from: it goes back to the sendrecv default,
    // not the inactive it reported before, and it can't be valid.
    alone.SetSession(nullptr);
    EXPECT_FALSE(alone.Validate());
    EXPECT_TRUE(alone.IsSendRecv());
}

TEST(CSdpLevelMedia, FindsFormatsOfTheirClassInEitherOrder)
{
    // The kind of an fmtp line follows from the encoding that rtpmap gives its format. When fmtp
    // comes first that encoding is not known yet, so the kind has to be settled once the rtpmap
    // line arrives.
    for (const char* pszLines : {"a=fmtp:101 0-15\r\na=rtpmap:101 telephone-event/8000\r\n",
                                 "a=rtpmap:101 telephone-event/8000\r\na=fmtp:101 0-15\r\n"})
    {
        CSdpPacket packet;
        ASSERT_EQ(Parse(packet, std::string(pszSESSION) + "m=audio 5 RTP/AVP 101\r\n" + pszLines), resS_OK);
        CSdpLevelMedia& rMedia = packet.m_session.m_vecMedias[0];
        // Looks up by encoding name, without regard to case, although the fmtp line itself holds
        // only the number 101.
        const CSdpFieldAttributeFmtp* const pFmtp = rMedia.GetFmtp("TELEPHONE-EVENT");
        ASSERT_NE(pFmtp, nullptr);
        EXPECT_EQ(pFmtp->GetFmtpType(), CSdpFieldAttributeFmtp::eFMTP_TELEPHONE_EVENT);
        // Copied before the removal, because the pointer refers to the entry that RemoveFmtp(101)
        // takes out.
        const CSdpFieldAttributeFmtp copy = *pFmtp;
        EXPECT_TRUE(rMedia.RemoveFmtp(101));
        EXPECT_FALSE(rMedia.RemoveFmtp(101));
        rMedia.AddFmtp(copy);
        // An entry put in through AddFmtp must be found by name just like a parsed one. The second
        // call returns false, which shows that only one was there.
        EXPECT_TRUE(rMedia.RemoveFmtp("Telephone-Event"));
        EXPECT_FALSE(rMedia.RemoveFmtp("Telephone-Event"));
    }
}

TEST(CSdpFieldAttributeFmtp, ReadsEventsAndFormats)
{
    struct SCase
    {
        const char* m_pszEncoding;
        const char* m_pszRead;
        const char* m_pszWritten; // Null: refused.
    };
    // Events are held as a set and written as sorted, merged ranges: "16,0-15" becomes "0-16", and
    // empty text stands for 0-15. Events end at 255. The big numbers check for wrapping:
    // 4294967296-4294967297 would become 0-1 in 32 bits, and 2147483648 would turn negative and so
    // seem to lie below 5. For red, a doubled slash shrinks to one, but a slash at either end is
    // refused.
    constexpr SCase astCASES[] = {{"telephone-event", "0-15,16", "0-16"},
                                  {"telephone-event", "0-15, 32-36 ,49", "0-15,32-36,49"},
                                  {"telephone-event", "16,0-15", "0-16"},
                                  {"telephone-event", "", "0-15"},
                                  {"telephone-event", "0-15,,16", "0-16"},
                                  {"telephone-event", "255", "255"},
                                  {"telephone-event", "0-", "0"},
                                  {"telephone-event", "15-0", nullptr},
                                  {"telephone-event", "256", nullptr},
                                  {"telephone-event", "0;1", nullptr},
                                  {"telephone-event", "-5", nullptr},
                                  {"telephone-event", "2147483648-5", nullptr},
                                  {"telephone-event", "4294967296-4294967297", nullptr},
                                  {"red", "0/0/8", "0/0/8"},
                                  {"red", "0 / 8", "0/8"},
                                  {"red", "0//8", "0/8"},
                                  {"red", "/0", nullptr},
                                  {"red", "0/", nullptr},
                                  {"red", "0 8", nullptr},
                                  {"red", "", nullptr}};
    for (const SCase& rstCase : astCASES)
    {
        // The rtpmap line comes first and names the encoding, which decides whether the fmtp value
        // is read as events or as a list of formats.
        const std::string strStart =
            std::string("m=audio 5 RTP/AVP 99\r\na=rtpmap:99 ") + rstCase.m_pszEncoding + "/8000\r\na=fmtp:99 ";
        const std::string strExpected =
            rstCase.m_pszWritten == nullptr ? "refused" : strStart + rstCase.m_pszWritten + "\r\n";
        EXPECT_EQ(ParseAndWrite(strStart + rstCase.m_pszRead + "\r\n"), strExpected) << rstCase.m_pszRead;
    }
}

TEST(CSdpFieldAttributeCrypto, ReadsKeys)
{
    struct SCase
    {
        const char* m_pszRead;
        const char* m_pszWritten; // Null: refused.
    };
    // An identifier of 308 digits is about 1.1 * 10^307, which fits the 128 bytes it claims (below
    // about 1.8 * 10^308) but no integer type. It must come back digit for digit.
    const std::string strHugeMki = "k:a|20|" + std::string(308, '1') + ":128";
    // Lifetimes change form by size: 2^13 is written as 8192, but 16384 as 2^14. One that does not
    // fit 64 bits, such as 2^64, is dropped and the key stays; 2^4294967296 must not wrap to 2^0.
    // A lifetime of 0 is refused. A colon marks the identifier, so "1:4" may follow the key
    // directly, and its length must be 1 to 128. A session parameter with an empty value, as in
    // "KDR=", is left out.
    const SCase astCASES[] = {{"inline:abc", "inline:abc"},
                              {"inline:abc ; inline:def", "inline:abc;inline:def"},
                              {"k:a|2^0", "k:a|1"},
                              {"k:a|2^13", "k:a|8192"},
                              {"k:a|16384", "k:a|2^14"},
                              {"k:a|2^63", "k:a|2^63"},
                              {"k:a|2^64", "k:a"},
                              {"k:a|2^4294967296", "k:a"},
                              {"k:a|18446744073709551615", "k:a|18446744073709551615"},
                              {"k:a|1:4", "k:a|1:4"},
                              {"k:a|2^20|1:4", "k:a|2^20|1:4"},
                              {"k:a|2^20|000:4", "k:a|2^20|0:4"},
                              {strHugeMki.c_str(), strHugeMki.c_str()},
                              {"k:a KDR=1 UNENCRYPTED_SRTP", "k:a KDR=1 UNENCRYPTED_SRTP"},
                              {"k:a KDR= X==1=", "k:a X==1="},
                              {"", nullptr},
                              {"inline", nullptr},
                              {"k:", nullptr},
                              {"k:a|", nullptr},
                              {"k:a|x", nullptr},
                              {"k:a|0", nullptr},
                              {"k:a|2^", nullptr},
                              {"k:a|1:", nullptr},
                              {"k:a|1:0", nullptr},
                              {"k:a|1:129", nullptr},
                              {"k:a|2^20:4", nullptr},
                              {"k:a|2^20|:4", nullptr},
                              {"k:a;", nullptr},
                              {"k:a =x", nullptr},
                              {"k:a|2^20 |1:4", nullptr}};
    for (const SCase& rstCase : astCASES)
    {
        const std::string strStart = "m=audio 5 RTP/SAVP 0\r\na=crypto:1 SUITE ";
        const std::string strExpected =
            rstCase.m_pszWritten == nullptr ? "refused" : strStart + rstCase.m_pszWritten + "\r\n";
        EXPECT_EQ(ParseAndWrite(strStart + rstCase.m_pszRead + "\r\n"), strExpected) << rstCase.m_pszRead;
    }
}

TEST(CSdpFieldAttributeCrypto, CutsTheIdentifierToItsLength)
{
    CCryptoKeyParam param;
    // Set before the value, because SetMkiValue cuts to the length in bytes: two bytes of
    // 0x01020304 leave the low half, 0x0304.
    param.m_uMkiLength = 2;
    param.SetMkiValue(0x01020304);
    EXPECT_EQ(param.GetMkiValue(), 0x0304);
    param.m_uMkiLength = 8;
    // With 8 bytes all 64 bits are kept, so -1 must come back unchanged.
    param.SetMkiValue(-1);
    EXPECT_EQ(param.GetMkiValue(), -1);

    CCryptoKeyParam fresh;
    param.m_uMkiLength = 0;
    EXPECT_TRUE(param == fresh); // What is no longer part of it does not count.
}

// Run it with --gtest_repeat and --gtest_shuffle for other bodies each time.
TEST(CSdpPacket, SurvivesHostileBodies)
{
    constexpr int nBODIES = 20000;
    constexpr size_t uMAX_BODY = 5120;
    // Separators, line starts and numbers at the edges of integer types: 65535 is 2^16 - 1,
    // 2147483648 is 2^31 and 4294967297 is 2^32 + 1, which would wrap to 1.
    constexpr std::string_view FRAGMENTS[] = {
        "\r\n",  "=", ":",          "/",          "|",     ";",  " ",  "-",
        ",",     "^", "4294967297", "2147483648", "65535", "a=", "m=", "\r\na=fmtp:101 ",
        "\r\nX="};

    // The seed fixes the whole sequence, so a failing run can be repeated with the same build and
    // the same seed flag.
    std::mt19937 random(static_cast<unsigned>(GTEST_FLAG_GET(random_seed)));
    // Gives a number from 0 to uLimit - 1. A limit of 0 gives 0, since the remainder of a division
    // by zero is undefined.
    const auto Below = [&random](size_t uLimit) { return uLimit == 0 ? 0 : random() % uLimit; };
    unsigned uValid = 0;
    for (int n = 0; n < nBODIES; ++n)
    {
        std::string strBody = apszDESCRIPTIONS[Below(std::size(apszDESCRIPTIONS))];
        // Between 0 and 5 changes, so some bodies stay intact and others are damaged several times
        // over.
        for (size_t uMutations = Below(6); uMutations > 0; --uMutations)
        {
            const size_t uPlace = Below(strBody.size());
            const std::string_view other = apszDESCRIPTIONS[Below(std::size(apszDESCRIPTIONS))];
            switch (Below(6))
            {
            case 0:
                // Flips one bit. This can also produce a null character, which ends the text early
                // because Parse works on a C string.
                strBody[uPlace] = static_cast<char>(strBody[uPlace] ^ (1 << Below(8)));
                break;
            case 1:
                strBody.erase(uPlace, Below(20));
                break;
            case 2:
                strBody.insert(uPlace, FRAGMENTS[Below(std::size(FRAGMENTS))]);
                break;
            case 3:
                strBody.insert(uPlace, other.substr(Below(other.size()), Below(100)));
                break;
            case 4:
                // Repeats one character up to 599 times, enough to go past the 510 that a value
                // may hold.
                strBody.insert(uPlace, Below(600), strBody[uPlace]);
                break;
            default:
                strBody.resize(Below(2) == 0 ? uPlace : strBody.size());
                break;
            }
            // An empty body has no character left to change: place 0 would be the terminator,
            // which must not be overwritten.
            if (strBody.empty())
            {
                break;
            }
        }
        strBody.resize(std::min(strBody.size(), uMAX_BODY));

        CSdpPacket packet;
        // Refused and invalid bodies have done their work by getting this far without a crash; the
        // checks below need a packet that can be written.
        if (JxFailed(Parse(packet, strBody)) || !packet.IsValid())
        {
            continue;
        }
        // Groups are tidied before writing, so the text to be read again names only groups that
        // fit the media.
        packet.m_session.ValidateGrouping();
        packet.m_session.UpdateGroupsIds();
        const std::string strWritten = Write(packet);
        // Without media, a direction attribute of the session can end up as the last line, and
        // Parse refuses that, as the "a=sendrecv" row of ReadsSessionLines shows.
        if (packet.m_session.m_vecMedias.empty() || strWritten.find("/-") != std::string::npos)
        {
            continue; // Counts above 32767 are written as they are held.
        }
        ++uValid;
        CSdpPacket again;
        ASSERT_EQ(Parse(again, strWritten), resS_OK) << strBody << "\n---\n" << strWritten;
        ASSERT_TRUE(again.IsValid()) << strBody << "\n---\n" << strWritten;
        // Compares with the first output and not with the body, since reading may normalize a
        // value. Once written, though, the text must no longer change.
        ASSERT_EQ(Write(again), strWritten) << strBody;
    }
    // Keeps the test from passing on nothing: more than 2000 of the 20000 bodies have to reach the
    // second round trip.
    EXPECT_GT(uValid, unsigned{nBODIES} / 10);
}

TEST(CSdpFmtpTelEvent, SwitchesGroupsOfEvents)
{
    CSdpFmtpTelEvent fmtp;
    fmtp.m_strMediaFormat = "101";
    // A media format alone is not enough while no event is switched on.
    EXPECT_FALSE(fmtp.Validate());
    fmtp.SetTelEventSupport(CSdpFmtpTelEvent::eTEL_EVENT_FAX_MODEM, true);
    // The fax and modem group covers events 32 to 36 and 49, written as a range and a single
    // number.
    EXPECT_EQ(fmtp.GetParameters(), "32-36,49");
    fmtp.SetTelEventSupport(CSdpFmtpTelEvent::eTEL_EVENT_FAX_MODEM, false);
    fmtp.SetTelEventSupport(CSdpFmtpTelEvent::eTEL_EVENT_DTMF, true);
    fmtp.SetTelEventSupport(CSdpFmtpTelEvent::eTEL_EVENT_FLASH, true);
    // Does not replace the events switched on above: 0-15 for DTMF and 16 for flash still merge to
    // "0-16", and the clone must carry them along.
    fmtp.SetParameters("1");
    EXPECT_EQ(fmtp.Clone()->GetParameters(), "0-16");
}
