#pragma once

#include "SipCore/testing/SListeningBed.h"
#include "SipCoreSvc/CSipDestinationSelectionSvc.h"
#include "SipCoreSvc/CSipServerLocationSvc.h"
#include "SipCoreSvc/CSipViaManagementSvc.h"
#include "SipProxy/CSipProxyConfig.h"

namespace JxTech
{

// A proxy at 192.0.2.100:5060, whose contexts have all that a service needs to forward messages.
struct SProxyBed : SListeningBed
{
    SProxyBed() { Listen(AddInterface("192.0.2.100"), 5060); }

    ISipContext* MakeProxyContext(const char* pszService)
    {
        return MakeContext(
            {"CSipDestinationSelectionSvc", "CSipServerLocationSvc", "CSipViaManagementSvc", pszService});
    }
    static std::shared_ptr<CSipProxyConfig> MakeConfig()
    {
        auto pConfig = std::make_shared<CSipProxyConfig>();
        pConfig->m_vecLocalAddresses.Append(CHostPort("192.0.2.100", 0));
        pConfig->m_vecLocalAddresses.Append(CHostPort("proxy.example.com", 0));
        pConfig->m_strRealm = "example.com";
        return pConfig;
    }

    // As it arrives from 192.0.2.7:5080.
    static CNewSipPacketPtr MakeReceived(const std::string& start, const std::string& headers = "",
                                         const std::string& toTag = "", ESipTransport eTransport = eUDP,
                                         uint16_t uLocalPort = 5060)
    {
        const std::string method = start.substr(0, start.find(' '));
        const std::string text = start + " SIP/2.0\r\nVia: SIP/2.0/UDP 192.0.2.7:5080;branch=z9hG4bK" + method +
                                 "\r\nFrom: <sip:alice@example.com>;tag=a1\r\nTo: <sip:bob@example.com>" +
                                 (toTag.empty() ? "" : ";tag=" + toTag) + "\r\nCall-ID: call1\r\nCSeq: 7 " + method +
                                 "\r\n" + headers + "\r\n";
        const CNewSipPacketPtr packet = CNewSipPacketPtr::Make();
        const char* pc = text.data();
        EXPECT_EQ(resS_SIPPARSER_HEADERS_COMPLETE, packet->AppendRawData(pc, text.data() + text.size()));
        EXPECT_EQ(resS_OK, packet->CommitRawDataList(nullptr));
        packet->SetLocalAddr(CSocketAddr("192.0.2.100", uLocalPort));
        packet->SetPeerAddr(CSocketAddr("192.0.2.7", 5080));
        packet->SetTransport(eTransport);
        return packet;
    }
    // From the target of a request that was forwarded.
    static CNewSipPacketPtr MakeResponse(const CSipPacket& rRequest, uint16_t uCode, const char* pszToTag = "b1",
                                         const char* pszRSeq = nullptr)
    {
        const CNewSipPacketPtr response = CNewSipPacketPtr::Make(rRequest, uCode, "", CSipPacket::eCOPY_RECORD_ROUTE);
        CSipHeader& rTo = *response->GetHeaderList().Get(eHDR_TO);
        rTo.SetParam("tag", pszToTag);
        rTo.RemoveRawHeader();
        if (pszRSeq != nullptr)
        {
            response->GetHeaderList().Insert(std::make_unique<CSipHeader>("RSeq", CRawHeader(pszRSeq)));
        }
        return response;
    }

    // All values of a header, with a blank behind each.
    static std::string GetValues(const CSipPacket& rPacket, ESipHeaderType eType)
    {
        CBlob blob;
        for (const CSipHeader* pHeader = rPacket.GetHeaderList().Get(eType); pHeader != nullptr;
             pHeader = pHeader->InternalGetNextHeader())
        {
            pHeader->Serialize(blob);
            blob.Append(std::string(" "));
        }
        return std::string(blob.View());
    }

    CRegisteredClasses<CSipDestinationSelectionSvc, CSipServerLocationSvc, CSipViaManagementSvc> classes;
};

} // namespace JxTech
