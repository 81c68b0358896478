/*
 * Feeds SIP text to the parser and compares result codes and rewritten text with what is expected,
 * from whole messages down to single headers, multipart bodies and name lookup. Read gives a
 * packet its head, then its body, then commits it; Write turns the packet back into text, so that
 * many tests are round trips. Received takes a shorter path to one header, which the test itself
 * then parses. The setting changed by JxSetGenCombined lies outside the packets, so a test that
 * changes it must put it back.
 */
#include "SipParser/CSipPacketParser.h"

#include <gtest/gtest.h>

#include <string>

namespace JxTech
{

namespace
{

// It brings together what is hard to cut: a short header name, two Via values on one line and a
// third on the next, a folded Subject, uneven blanks around commas and an own header. It has no
// Content-Length.
constexpr char szINVITE[] = "INVITE sip:bob@gw2 SIP/2.0\r\n"
                            "v: SIP/2.0/UDP 10.0.0.1:5060;branch=z9hG4bK1;rport, SIP/2.0/TCP p1;branch=z9hG4bK2\r\n"
                            "Via: SIP/2.0/UDP p2\r\n"
                            "From: \"Alice\" <sip:alice@gw1>;tag=1\r\n"
                            "To: <sip:bob@gw2>\r\n"
                            "Call-ID: 1@gw1\r\n"
                            "CSeq: 7 INVITE\r\n"
                            "Subject: two\r\n lines\r\n"
                            "Allow: INVITE,ACK , BYE\r\n"
                            "X-Own: a, b\r\n"
                            "Content-Type: application/sdp\r\n"
                            "\r\n";

// Gives the text in two pieces and answers the worst that came of it.
JxResult Read(CSipPacketParser& rPacket, const std::string& rText, size_t uFirstPiece)
{
    // AppendRawData moves pc past what it has taken. The second call goes on from there, and what
    // then lies between pc and pcEnd is the body.
    const char* pc = rText.data();
    const char* pcMiddle = pc + uFirstPiece;
    const char* pcEnd = pc + rText.size();
    JxResult res = rPacket.AppendRawData(pc, pcMiddle);
    // When the cut lies behind the blank line the head is already complete, and a second call
    // would give body bytes to the header reader.
    if (JxSucceeded(res) && res != resS_SIPPARSER_HEADERS_COMPLETE)
    {
        res = rPacket.AppendRawData(pc, pcEnd);
    }
    if (res != resS_SIPPARSER_HEADERS_COMPLETE)
    {
        return res;
    }
    // The whole rest becomes the body, even when it is empty. A Content-Length in the text is not
    // consulted here.
    rPacket.SetBody(CBlob(pc, static_cast<unsigned>(pcEnd - pc)));
    return rPacket.CommitRawDataList(nullptr);
}

std::string Write(const CSipPacketParser& rPacket)
{
    CBlob blob;
    rPacket.Serialize(blob);
    return std::string(blob.View());
}

// Each line in rHeaders must bring its own line end; the blank line behind the headers is added
// here.
std::string Message(const std::string& rHeaders, const std::string& rBody = "")
{
    return "OPTIONS sip:h SIP/2.0\r\n" + rHeaders + "\r\n" + rBody;
}

std::unique_ptr<CSipHeader> Received(const std::string& rLine)
{
    // The list lives only as long as this call, so its first header is copied. Results are not
    // looked at here: the line must be one that the list keeps, and errors in its value show up
    // when the test calls Parse.
    CHeaderList list;
    const std::string text = rLine + "\r\n\r\n";
    const char* pc = text.data();
    list.AppendRawData(pc, pc + text.size());
    list.CommitRawDataList(nullptr);
    std::unique_ptr<CSipHeader> pHeader = std::make_unique<CSipHeader>(*list.GetAt(0));
    return pHeader;
}

} // namespace

TEST(CSipPacketParser, IsTheSameWhereverTheTextIsCut)
{
    // A first piece of length 0 gives the text in one go and serves as the reference for the cuts.
    CSipPacketParser whole;
    ASSERT_EQ(Read(whole, szINVITE, 0), resS_OK);
    const std::string expected = Write(whole);
    // sizeof counts the closing zero, so the last cut leaves just the final line feed for the
    // second piece.
    for (size_t u = 1; u < sizeof(szINVITE) - 1; ++u)
    {
        CSipPacketParser packet;
        ASSERT_EQ(Read(packet, szINVITE, u), resS_OK) << u;
        ASSERT_EQ(Write(packet), expected) << u;
    }
}

TEST(CSipPacketParser, KeepsReceivedTextAndAddsTheLength)
{
    CSipPacketParser packet;
    ASSERT_EQ(Read(packet, std::string(szINVITE) + "v=0\r\n", 0), resS_OK);
    // The setting is put back before the checks, so that later tests write Via as before. While it
    // is off, the two received Via lines stay two lines, and the values that shared a line still
    // share it.
    JxSetGenCombined(eHDR_VIA, false);
    const std::string text = Write(packet);
    JxSetGenCombined(eHDR_VIA, true);
    EXPECT_NE(text.find("\r\nVia: SIP/2.0/UDP 10.0.0.1:5060;branch=z9hG4bK1;rport, SIP/2.0/TCP "
                        "p1;branch=z9hG4bK2\r\nVia: SIP/2.0/UDP p2\r\n"),
              std::string::npos);
    EXPECT_NE(text.find("Subject: two\r\n lines\r\n"), std::string::npos);
    // The received text has no Content-Length; the 5 is counted from the body, "v=0" and its line
    // end.
    EXPECT_TRUE(text.ends_with("\r\nContent-Length: 5\r\n\r\nv=0\r\n"));

    CSipPacketParser bare;
    // A one-letter name that stands for no known header vanishes without an error, and an empty
    // body still gets its length of 0.
    ASSERT_EQ(Read(bare, Message("y: dropped\r\n"), 0), resS_OK);
    EXPECT_EQ(Write(bare), Message("Content-Length: 0\r\n"));
}

TEST(CSipPacketParser, TellsWhatIsWrongWithAStartLine)
{
    // bHeaders tells whether the Call-ID can still be found after the error. A wrong version or a
    // bad URI leaves the headers readable; a request line without a version or a bad status code
    // does not.
    struct SCase
    {
        const char* pszLine;
        JxResult res;
        bool bHeaders;
    };
    constexpr SCase astCASES[] = {{"INVITE sip:h SIP/3.0", resFE_SIPPARSER_VERSION_NOT_SUPPORTED, true},
                                  {"INVITE <sip:h> SIP/2.0", resFE_SIPPARSER_INVALID_REQUEST_LINE, true},
                                  {"INVITE sip:h; lr SIP/2.0", resFE_SIPPARSER_INVALID_REQUEST_LINE, true},
                                  {"INVITE sip:h", resFE_UNEXPECTED, false},
                                  {"SIP/2.0 99 Low", resFE_INVALID_ARGUMENT, false},
                                  {"SIP/7.0 200 OK", resFE_INVALID_ARGUMENT, false},
                                  {"sip / 2.0 200 All right", resS_OK, true}};
    for (const SCase& rstCase : astCASES)
    {
        CSipPacketParser packet;
        EXPECT_EQ(Read(packet, std::string(rstCase.pszLine) + "\r\nCall-ID: 1\r\n\r\n", 0), rstCase.res)
            << rstCase.pszLine;
        EXPECT_EQ(packet.GetHeaderList().Get(eHDR_CALL_ID) != nullptr, rstCase.bHeaders) << rstCase.pszLine;
        // After an error the packet is neither request nor response, even where its headers can be
        // read.
        EXPECT_EQ(packet.IsRequest() || packet.IsResponse(), rstCase.res == resS_OK);
    }
}

TEST(CHeaderList, RefusesLinesThatHideOthers)
{
    // A lone CR or LF is not a line end. Were it one, "Via: a\nFrom: b" would be two headers here
    // and a single one for a stricter reader. A missing colon, an empty name and a head without
    // headers are refused too.
    for (const char* pszHeaders :
         {"Via: a\nFrom: b\r\n", "\rVia: a\r\n", "Via a\r\n", ": a\r\n", "", "Via: a\r\n\rx", "Via: a\rFrom: b\r\n"})
    {
        CSipPacketParser packet;
        EXPECT_EQ(Read(packet, Message(pszHeaders), 0), resFE_UNEXPECTED) << pszHeaders;
    }
    CSipPacketParser packet;
    // The length of 10 is needed: without it the string would end at the zero byte that is to be
    // refused.
    EXPECT_EQ(Read(packet, Message(std::string("Via: a\0b\r\n", 10)), 0), resFE_UNEXPECTED);
}

TEST(CHeaderList, HandsBackASecondFromAndDropsUnknownLetters)
{
    CSipPacketParser packet;
    // Of five lines two headers remain. The second From is handed back, "y" is dropped, and "x-a"
    // joins "X-A" as its next value because case does not count in names.
    const std::string text = Message("From: <sip:a@h>;tag=1\r\ny: identity\r\nFrom: <sip:b@h>\r\nX-A: 1\r\nx-a: 2\r\n");
    const char* pc = text.data();
    // Read is not used, because it commits without a place for refused headers.
    ASSERT_EQ(packet.AppendRawData(pc, pc + text.size()), resS_SIPPARSER_HEADERS_COMPLETE);
    std::vector<std::unique_ptr<CSipHeader>> vecRefused;
    EXPECT_EQ(packet.CommitRawDataList(&vecRefused), resSW_SIPPARSER_HEADERS_REFUSED);
    EXPECT_EQ(vecRefused.size(), 1u);
    EXPECT_EQ(packet.GetHeaderList().GetSize(), 2u);
    EXPECT_EQ(packet.GetHeaderList().Get("X-A")->GetNbNextHeaders(), 1u);
}

TEST(CHeaderList, WritesNoLineEndsOfItsOwn)
{
    CHeaderList list;
    std::unique_ptr<IUri> pUri;
    // Unescaped, the first value holds CR, LF and a zero byte, and each of them is written as one
    // blank. The other two names contain a CR and a colon; no header comes of them.
    const char* pc = "sip:a@h?Subject=x%0D%0AVia:%20y%00&X%0DA=b&Via%3Ay=z";
    CUriFactory::ParseUri(IUri::eALLOW_SPECIAL_CHARACTERS, pc, pUri);
    list.Append(std::make_unique<CHeaderList>(*static_cast<CSipUri&>(*pUri).GetHeaderList()));
    auto pFrom = std::make_unique<CSipHeader>(eHDR_FROM);
    pFrom->GetNameAddr().SetSipUri("h", 0, "a", CSipUri::eNOT_SECURE, "\"A\r\nB\"");
    list.Insert(std::move(pFrom));
    CBlob blob;
    list.Serialize(IUri::eABSOLUTE, blob);
    EXPECT_EQ(blob.View(), "Subject: x  Via: y \r\nFrom: \"A  B\" <sip:a@h>");

    blob.EraseAll();
    CSipStatusLine(200, "OK\nVia: y").Serialize(blob);
    EXPECT_EQ(blob.View(), "SIP/2.0 200 OK Via: y\r\n");
}

TEST(CHeaderList, SortsViaFirstAndLengthLast)
{
    CHeaderList list;
    for (const ESipHeaderType eType : {eHDR_CONTENT_LENGTH, eHDR_VIA, eHDR_SUBJECT, eHDR_FROM, eHDR_ACCEPT})
    {
        list.Insert(std::make_unique<CSipHeader>(eType));
    }
    list.Sort();
    std::vector<ESipHeaderType> vecOrder;
    for (unsigned u = 0; u < list.GetSize(); ++u)
    {
        vecOrder.push_back(list.GetAt(u)->GetType());
    }
    // Content-Length was inserted first and must end up last; Accept was inserted last and goes
    // ahead of Via.
    EXPECT_EQ(vecOrder,
              (std::vector<ESipHeaderType>{eHDR_ACCEPT, eHDR_VIA, eHDR_FROM, eHDR_SUBJECT, eHDR_CONTENT_LENGTH}));
}

TEST(CSipHeader, ParsesEachKindOfValue)
{
    struct SCase
    {
        const char* pszLine;
        JxResult res;
        const char* pszWritten;
    };
    // Some rows differ in one detail. Both dates are Saturdays, so it is the one-digit day that is
    // refused. The tag behind a From without angle brackets belongs to the header and not to the
    // URI, so it is written outside the brackets. Replaces takes parameters where Call-ID does
    // not.
    constexpr SCase astCASES[] = {
        {"CSeq: 7  INVITE", resS_OK, "7 INVITE"},
        {"CSeq: 7", resFE_UNEXPECTED, nullptr},
        {"RAck: 1 2 INVITE", resS_OK, "1 2 INVITE"},
        {"Content-Type: multipart / mixed;boundary=\"a b\"", resS_OK, "multipart/mixed;boundary=\"a b\""},
        {"Via: SIP / 2.0 / UDP 10.0.0.1 : 5060 ;branch=x", resS_OK, "SIP/2.0/UDP 10.0.0.1:5060;branch=x"},
        {"Via: SIP/2.0/UDP", resFE_INVALID_ARGUMENT, nullptr},
        {"Contact: *", resS_OK, "*"},
        {"Contact: *x", resFE_INVALID_ARGUMENT, nullptr},
        {"Route: sip:a@h", resFE_UNEXPECTED, nullptr},
        {"From: sip:a@h;tag=1", resS_OK, "<sip:a@h>;tag=1"},
        {"Retry-After: 120 (busy) ;duration=3", resS_OK, "120 (busy);duration=3"},
        {"Retry-After: soon", resFE_UNEXPECTED, nullptr},
        {"WWW-Authenticate: Digest realm=\"a, b\", nonce=\"1\"", resS_OK, "Digest realm=\"a, b\",nonce=\"1\""},
        {"Supported:", resS_OK, ""},
        {"Subject:", resS_OK, ""},
        {"To:", resFE_INVALID_ARGUMENT, nullptr},
        {"Call-ID: 1;x=2", resFE_UNEXPECTED, nullptr},
        {"Call-ID: a\"b@c)(><:/]", resS_OK, "a\"b@c)(><:/]"},
        {"Call-ID: a@b ", resS_OK, "a@b"},
        {"Replaces: a@b\r\n ;from-tag=1\r\n ;to-tag=2", resS_OK, "a@b;from-tag=1;to-tag=2"},
        {"Content-ID: <part1@[10.0.0.1]>", resS_OK, "part1@10.0.0.1"},
        {"Date: Sat, 13 Nov 2010 23:29:00 GMT", resS_OK, "Sat, 13 Nov 2010 23:29:00 GMT"},
        {"Date: Sat, 6 Nov 2010 23:29:00 GMT", resFE_INVALID_ARGUMENT, nullptr},
        {"Content-ID: <part1@host>", resS_OK, "part1@host"}};
    for (const SCase& rstCase : astCASES)
    {
        const std::unique_ptr<CSipHeader> pHeader = Received(rstCase.pszLine);
        EXPECT_EQ(pHeader->Parse(0), rstCase.res) << rstCase.pszLine;
        if (rstCase.pszWritten != nullptr)
        {
            // Without this Serialize would give back the received text, and the row would prove
            // nothing about what was parsed.
            pHeader->RemoveRawHeader();
            CBlob blob;
            pHeader->Serialize(blob);
            EXPECT_EQ(blob.View(), rstCase.pszWritten);
        }
    }
}

TEST(CSipHeader, AQuoteWithoutEndDoesNotReachIntoTheNextHeader)
{
    CSipPacketParser packet;
    // The From value is a single quote mark, and the next one stands in To. Reading the message
    // succeeds because values are parsed when they are asked for; the error comes with Get.
    ASSERT_EQ(Read(packet, Message("From: \"\r\nTo: \" <sip:a@h>\r\n"), 0), resS_OK);
    JxResult res;
    packet.GetHeaderList().Get(eHDR_FROM, &res);
    EXPECT_EQ(res, resFE_UNEXPECTED);
}

TEST(CSipHeader, SplitsCommaValuesAsTheyAreAskedFor)
{
    const std::unique_ptr<CSipHeader> pHeader = Received("Via: SIP/2.0/UDP a, SIP/2.0/UDP b,SIP/2.0/UDP c");
    // One value is parsed, and the unread rest "b, c" counts as one next header. Parse(0) then
    // takes all three.
    EXPECT_EQ(pHeader->Parse(1), resS_SIPPARSER_DATA_FOLLOWS);
    EXPECT_EQ(pHeader->GetNbNextHeaders(), 1u);
    EXPECT_EQ(pHeader->Parse(0), resS_OK);
    EXPECT_EQ(pHeader->GetNbParsedHeaders(), 3u);
    // The index counts from the value behind the first one, so 1 is the third value.
    EXPECT_EQ(pHeader->InternalGetNextHeader(1)->GetSentBy().GetHost(), "c");
    EXPECT_EQ(pHeader->GetRawHeader()->View(), "SIP/2.0/UDP a");
    EXPECT_EQ(pHeader->Parse(4), resSW_SIPPARSER_FEWER_VALUES);

    // The order of the values does not matter for equivalence, but their number does.
    const std::unique_ptr<CSipHeader> pOther = Received("Via: SIP/2.0/UDP c, SIP/2.0/UDP a, SIP/2.0/UDP b");
    EXPECT_TRUE(pHeader->IsEquivalent(*pOther));
    EXPECT_FALSE(pHeader->IsEquivalent(*Received("Via: SIP/2.0/UDP a, SIP/2.0/UDP b")));
}

TEST(CSipHeader, EndsAtTheCeilingOfValues)
{
    std::string line = "Allow: a";
    // This makes 30001 values on a single line.
    for (unsigned u = 0; u < 30000; ++u)
    {
        line += ",a";
    }
    EXPECT_EQ(Received(line)->Parse(0), resFE_UNEXPECTED);

    std::string headers;
    // The names differ, so it is the number of header lines that goes over the limit and not the
    // values of one header.
    for (unsigned u = 0; u < uMAX_HEADER_LINES + 1; ++u)
    {
        headers += "X" + std::to_string(u) + ": 1\r\n";
    }
    CSipPacketParser packet;
    EXPECT_EQ(Read(packet, Message(headers), 0), resFE_UNEXPECTED);
}

TEST(CSipMessageBody, ReadsPartsAndWritesThemBack)
{
    // The text before the first delimiter is no part. The line end in front of a delimiter belongs
    // to the delimiter, so the first part keeps one of its two. "--B  " counts as a delimiter
    // despite its case and blanks, and the part behind it has no headers, which makes it
    // text/plain.
    const std::string body =
        "preamble\r\n--b\r\nContent-Type: application/sdp\r\n\r\nv=0\r\n\r\n--B  \r\n\r\ntext\r\n--b\r\n"
        "Content-Type: text/html\r\n\r\n--b--\r\n";
    CSipPacketParser packet;
    ASSERT_EQ(Read(packet, Message("Content-Type: multipart/mixed;boundary=\"b\"\r\n", body), 0), resS_OK);
    CSipMessageBody* pBody = packet.CreateSipMessageBody();
    ASSERT_NE(pBody, nullptr);
    ASSERT_EQ(pBody->GetPartCount(), 3u);
    EXPECT_EQ(pBody->GetBlobBody(0)->View(), "v=0\r\n");
    EXPECT_EQ(pBody->GetBlobBody(1)->View(), "text");
    EXPECT_TRUE(pBody->GetMimeHeaders(1)->Get(eHDR_CONTENT_TYPE)->GetSecondValue() == "plain");
    EXPECT_EQ(pBody->GetBlobBody(2)->View(), "");
    EXPECT_TRUE(Write(packet).ends_with("\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body));

    // Just the request line and the body are given, so the Content-Type with its boundary must
    // come from the body. Otherwise the reader of this text could not find the three parts again.
    CSipPacketParser own;
    own.SetRequestLine(std::make_unique<CRequestLine>(*packet.GetRequestLine()));
    own.SetSipMessageBody(std::make_unique<CSipMessageBody>(*pBody));
    const std::string text = Write(own);
    CSipPacketParser again;
    ASSERT_EQ(Read(again, text, 0), resS_OK) << text;
    ASSERT_NE(again.CreateSipMessageBody(), nullptr) << text;
    EXPECT_EQ(again.CreateSipMessageBody()->GetBlobBody(0)->View(), "v=0\r\n");
    EXPECT_EQ(again.CreateSipMessageBody()->GetPartCount(), 3u);
}

TEST(CSipMessageBody, RefusesBrokenAndBottomlessParts)
{
    std::string nested;
    // It opens a hundred parts and closes none.
    for (unsigned u = 0; u < 100; ++u)
    {
        nested += "--b\r\nContent-Type: multipart/mixed;boundary=b\r\n\r\n";
    }
    for (const std::string& rBody : {std::string("--b\r\n\r\nx -- y\r\n--b--"), std::string("--b\r\n\r\nx\r\n"),
                                     std::string("--b--\r\n"), std::string("--b"), std::string(""), nested})
    {
        CSipPacketParser packet;
        // Reading the message succeeds with a broken body; the parts are looked at in
        // CreateSipMessageBody, which answers null.
        ASSERT_EQ(Read(packet, Message("Content-Type: multipart/mixed;boundary=b\r\n", rBody), 0), resS_OK);
        EXPECT_EQ(packet.CreateSipMessageBody(), nullptr) << rBody.substr(0, 60);
    }
}

TEST(SipVocabulary, FindsHeadersAndMethodsByTheirNames)
{
    for (unsigned u = 0; u < eHDR_EXTENSION; ++u)
    {
        // The descriptor table must keep the order of the enumeration. A new type goes in front of
        // eHDR_EXTENSION, which is the end of this loop and also the answer for unknown names.
        EXPECT_EQ(JxConvertSipHeader(g_astHeaderDescriptor[u].m_longName), u);
    }
    struct SCase
    {
        const char* pszName;
        ESipHeaderType eType;
    };
    constexpr SCase astCASES[] = {{"i", eHDR_CALL_ID},  {"I", eHDR_CALL_ID},         {"CALL-ID", eHDR_CALL_ID},
                                  {"v", eHDR_VIA},      {"y", eHDR_EXTENSION},       {"1", eHDR_EXTENSION},
                                  {"", eHDR_EXTENSION}, {"UNKNOWN", eHDR_EXTENSION}, {"Vi", eHDR_EXTENSION}};
    for (const SCase& rstCase : astCASES)
    {
        EXPECT_EQ(JxConvertSipHeader(rstCase.pszName), rstCase.eType) << rstCase.pszName;
    }
    EXPECT_EQ(JxConvertSipMethod("INVITE"), eSIP_METHOD_INVITE);
    // Unlike header names, method names depend on case.
    EXPECT_EQ(JxConvertSipMethod("invite"), eSIP_METHOD_UNKNOWN);
    EXPECT_STREQ(JxGetDefaultReasonPhrase(486), "Busy Here");
    // A code without a phrase gives an empty string and not null.
    EXPECT_STREQ(JxGetDefaultReasonPhrase(199), "");
}

} // namespace JxTech
