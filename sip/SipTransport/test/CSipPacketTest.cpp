#include "SipTransport/CSipPacket.h"

#include <gtest/gtest.h>
#include <string>

using namespace JxTech;

namespace
{

// Expects the text to hold a complete header section, blank line included. The source port 40000
// differs from every port in the Via headers, so a test can tell which of the two was used.
CNewSipPacketPtr Receive(const std::string& text, ESipTransport eTransport = eUDP)
{
    CNewSipPacketPtr pPacket = CNewSipPacketPtr::Make();
    const char* pc = text.data();
    EXPECT_EQ(resS_SIPPARSER_HEADERS_COMPLETE, pPacket->AppendRawData(pc, text.data() + text.size()));
    EXPECT_EQ(resS_OK, pPacket->CommitRawDataList(nullptr));
    pPacket->SetPeerAddr(CSocketAddr("192.0.2.7", 40000));
    pPacket->SetTransport(eTransport);
    return pPacket;
}

// The Via parameters follow the host directly, so they may start with a port, as in ":5070;rport".
// The default To has no tag, so any To tag in a response was added by the stack.
std::string Invite(const std::string& viaParams, const std::string& to = "<sip:bob@example.com>")
{
    return "INVITE sip:bob@example.com SIP/2.0\r\nVia: SIP/2.0/UDP pc.example.com" + viaParams +
           "\r\nVia: SIP/2.0/UDP second.example.com\r\n" +
           "Record-Route: <sip:p1.example.com;lr>, <sip:p2.example.com;lr>\r\nFrom: "
           "<sip:alice@example.com>;tag=a1\r\nTo: " +
           to + "\r\nCall-ID: call1\r\nCSeq: 1 INVITE\r\nTimestamp: 54\r\n\r\n";
}

std::string Write(const CSipPacket& rPacket)
{
    CBlob blob;
    rPacket.Serialize(blob);
    return std::string(blob.View());
}

std::string GetToTag(CSipPacket& rPacket)
{
    const CToken* ptokTag = std::as_const(rPacket).GetHeaderList().Get(eHDR_TO, nullptr, 1)->GetParam("tag");
    return ptokTag != nullptr ? std::string(ptokTag->View()) : "";
}

} // namespace

TEST(CSipPacket, AnswersARequestWithItsHeaders)
{
    const CNewSipPacketPtr pRequest = Receive(Invite(";branch=z9hG4bK1"));
    const CNewSipPacketPtr pTrying =
        CNewSipPacketPtr::Make(*pRequest, 100, "Trying", CSipPacket::eDONT_COPY_RECORD_ROUTE);
    const CNewSipPacketPtr pRinging = CNewSipPacketPtr::Make(*pRequest, 180, "Ringing", CSipPacket::eCOPY_RECORD_ROUTE);
    const CNewSipPacketPtr pOk = CNewSipPacketPtr::Make(*pRequest, 200, "OK", CSipPacket::eCOPY_RECORD_ROUTE);

    // A 100 carries the Timestamp back but gets no To tag; the 200 below is the other way round.
    EXPECT_NE(std::string::npos, Write(*pTrying).find("Timestamp: 54"));
    EXPECT_EQ(std::string::npos, Write(*pTrying).find("Record-Route"));
    EXPECT_EQ("", GetToTag(*pTrying));

    const std::string ok = Write(*pOk);
    for (const char* pszPart :
         {"SIP/2.0 200 OK\r\n", "pc.example.com;branch=z9hG4bK1", "second.example.com", "p1.example.com",
          "p2.example.com", "tag=a1", "Call-ID: call1\r\n", "CSeq: 1 INVITE\r\n"})
    {
        EXPECT_NE(std::string::npos, ok.find(pszPart)) << pszPart << "\n" << ok;
    }
    EXPECT_EQ(std::string::npos, ok.find("Timestamp"));
    EXPECT_NE("", GetToTag(*pOk));
    // Both responses were made separately from one request, yet their tags must agree, because a
    // different To tag would mean a different dialog.
    EXPECT_EQ(GetToTag(*pRinging), GetToTag(*pOk));
    EXPECT_NE(std::string::npos, ok.find("tag=" + GetToTag(*pOk)));
}

TEST(CSipPacket, KeepsWhatItCannotReadOfTheRequest)
{
    // The opening quote of this To is never closed. The header must come back as it was received,
    // and the line end straight after it in the expected text shows that no tag was added.
    const CNewSipPacketPtr pRequest = Receive(Invite(";branch=z9hG4bK1", "\"Bob <sip:bob"));
    const CNewSipPacketPtr pResponse =
        CNewSipPacketPtr::Make(*pRequest, 400, "Bad Request", CSipPacket::eDONT_COPY_RECORD_ROUTE);
    EXPECT_NE(std::string::npos, Write(*pResponse).find("To: \"Bob <sip:bob\r\n")) << Write(*pResponse);
}

TEST(CSipPacket, AnswersWhereTheViaSays)
{
    struct SCase
    {
        const char* pszViaParams;
        ESipTransport eTransport;
        const char* pszAddress;
        uint16_t uPort;
    };
    constexpr SCase astCASES[] = {
        {"", eUDP, "192.0.2.7", 5060},
        {":5070", eUDP, "192.0.2.7", 5070},
        {":5070;rport", eUDP, "192.0.2.7", 40000},
        {":5070;maddr=192.0.2.9", eUDP, "192.0.2.9", 5070},
        {":5070;maddr=elsewhere.example", eUDP, "192.0.2.7", 5070},
        {":5070;maddr=192.0.2.9", eTCP, "192.0.2.7", 40000},
        {":5070;;", eUDP, "192.0.2.7", 40000}, // It cannot be read.
    };
    for (const SCase& rstCase : astCASES)
    {
        const CNewSipPacketPtr pRequest = Receive(Invite(rstCase.pszViaParams), rstCase.eTransport);
        const CNewSipPacketPtr pResponse = CNewSipPacketPtr::Make(*pRequest, 200, "OK", CSipPacket::eCOPY_RECORD_ROUTE);
        EXPECT_TRUE(CSocketAddr(rstCase.pszAddress, rstCase.uPort) == pResponse->GetPeerAddr()) << rstCase.pszViaParams;
    }
}

TEST(CSipPacket, NamesTheStackInWhatItMakes)
{
    const CNewSipPacketPtr pReceived = Receive(Invite(""));
    // These settings are static and hold for each packet made from here on, in later tests too.
    CSipPacket::SetEntityId("Agent/1", "Server/1");
    CSipPacket::SetMaxForwards(30);
    const std::string request = Write(*CNewSipPacketPtr::Make("OPTIONS", nullptr, nullptr));
    EXPECT_NE(std::string::npos, request.find("User-Agent: Agent/1\r\n"));
    EXPECT_NE(std::string::npos, request.find("Max-Forwards: 30\r\n"));
    EXPECT_NE(std::string::npos, Write(*CNewSipPacketPtr::Make(*pReceived, 200, "OK", CSipPacket::eCOPY_RECORD_ROUTE))
                                     .find("Server: Server/1\r\n"));

    // A User-Agent among the caller's own headers takes the place of the configured one; it is not
    // written beside it.
    auto pExtra = std::make_unique<CHeaderList>();
    auto pAgent = std::make_unique<CSipHeader>(eHDR_USER_AGENT);
    pAgent->GetValue() = "Mine";
    pExtra->Insert(std::move(pAgent));
    const std::string own = Write(*CNewSipPacketPtr::Make("OPTIONS", std::move(pExtra), nullptr));
    EXPECT_NE(std::string::npos, own.find("User-Agent: Mine\r\n"));
    EXPECT_EQ(std::string::npos, own.find("Agent/1"));

    // With an empty name no User-Agent is written at all.
    CSipPacket::SetEntityId("", "");
    CSipPacket::SetMaxForwards(70);
    EXPECT_EQ(std::string::npos, Write(*CNewSipPacketPtr::Make("OPTIONS", nullptr, nullptr)).find("User-Agent"));
}
