/*
 * Keeps a sent response as text with its addresses and transport data, and builds a packet from
 * them again when it is needed. The constructor serializes the packet, and Unpack parses the text
 * and restores what the text does not carry. Unpack changes nothing here, so it can be called
 * repeatedly.
 */
#include "SipTransaction/CPackedResponse.h"

namespace JxTech
{

CPackedResponse::CPackedResponse(const CSipPacket& rResponse)
    : m_localAddr(rResponse.GetLocalAddr()), m_peerAddr(rResponse.GetPeerAddr()),
      m_pNextHopUri(rResponse.AreNewConnectionsAllowed() ? std::make_unique<CSipUri>(rResponse.GetNextHopUri())
                                                         : nullptr),
      m_eTransport(rResponse.GetTransport()), m_bAuthenticatedConnection(rResponse.IsAuthenticatedConnection()),
      m_uPersistentConnectionId(rResponse.GetPersistentConnectionId()),
      m_nQualityOfService(rResponse.GetQualityOfService())
{
    constexpr unsigned uUSUAL_SIZE = 1000;
    CBlob blob(uUSUAL_SIZE);
    rResponse.Serialize(blob);
    // Copied, because the blob ends with the constructor.
    m_text = blob.View();
}

CSipPacketPtr CPackedResponse::Unpack() const
{
    const CNewSipPacketPtr pResponse = CNewSipPacketPtr::Make();
    const char* pc = m_text.data();
    const char* const pcEnd = pc + m_text.size();
    // Parsing moves pc to the end of the headers, so what lies between pc and pcEnd afterwards is
    // the body.
    if (pResponse->AppendRawData(pc, pcEnd) != resS_SIPPARSER_HEADERS_COMPLETE ||
        JxFailed(pResponse->CommitRawDataList(nullptr)))
    {
        return nullptr;
    }
    pResponse->SetBody(CBlob(pc, static_cast<unsigned>(pcEnd - pc)));
    pResponse->SetLocalAddr(m_localAddr);
    pResponse->SetPeerAddr(m_peerAddr);
    pResponse->SetTransport(m_eTransport);
    pResponse->SetAuthenticatedConnection(m_bAuthenticatedConnection);
    pResponse->SetPersistentConnectionId(m_uPersistentConnectionId);
    pResponse->SetQualityOfService(m_nQualityOfService);
    pResponse->AllowNewConnections(m_pNextHopUri != nullptr);
    if (m_pNextHopUri)
    {
        pResponse->GetNextHopUri() = *m_pNextHopUri;
    }
    return pResponse;
}

} // namespace JxTech
