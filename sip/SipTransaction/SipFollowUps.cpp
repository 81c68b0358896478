/*
 * Builds packets that derive from a request already sent. MakeFollowUp copies the addresses,
 * connection, request URI and identifying headers, so that the new request takes the same path and
 * matches the same transaction. MakeLocalResponse makes the answer that the user gets when the
 * network gave none.
 */
#include "SipTransaction/SipFollowUps.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

CNewSipPacketPtr MakeFollowUp(const CSipPacket& rRequest, const char* pszMethod,
                              std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody)
{
    CNewSipPacketPtr pFollowUp = CNewSipPacketPtr::Make(pszMethod, std::move(pExtraHeaders), std::move(pBody));
    pFollowUp->SetPeerAddr(rRequest.GetPeerAddr());
    pFollowUp->SetLocalAddr(rRequest.GetLocalAddr());
    pFollowUp->SetTransport(rRequest.GetTransport());
    pFollowUp->SetPersistentConnectionId(rRequest.GetPersistentConnectionId());
    pFollowUp->SetOpener(rRequest.GetOpener());
    pFollowUp->GetNextHopUri() = rRequest.GetNextHopUri();
    if (const IUri* pUri = rRequest.GetRequestLine()->GetRequestUri(); pUri != nullptr)
    {
        pFollowUp->GetRequestLine()->SetRequestUri(pUri->GenerateCopy());
    }

    for (ESipHeaderType eType : {eHDR_VIA, eHDR_CSEQ, eHDR_CALL_ID, eHDR_FROM, eHDR_TO, eHDR_ROUTE})
    {
        const CSipHeader* pHeader = rRequest.GetHeaderList().Get(eType, nullptr, 1);
        if (pHeader == nullptr)
        {
            // Route alone may be missing; without one of the others the follow-up could not be
            // matched by the peer.
            if (eType != eHDR_ROUTE && !JX_ASSERT(pHeader != nullptr))
            {
                return nullptr;
            }
            continue;
        }
        auto pCopy = std::make_unique<CSipHeader>(*pHeader);
        if (eType == eHDR_VIA)
        {
            // Keeps the top Via, which holds our branch, and cuts off those chained behind it.
            // Route keeps its whole chain.
            pCopy->ReplaceNextHeader(nullptr);
            pCopy->RemoveRawHeader();
        }
        else if (eType == eHDR_CSEQ)
        {
            // The sequence number stays and the method changes: "7 INVITE" becomes "7 ACK".
            pCopy->GetSecondValue() = pszMethod;
            pCopy->RemoveRawHeader();
        }
        // Replaces, so a header of the same type among the extra ones gives way to that of the
        // request.
        pFollowUp->GetHeaderList().ReplaceHeaderTypeWith(std::move(pCopy));
    }
    pFollowUp->GetHeaderList().Sort();
    return pFollowUp;
}

CNewSipPacketPtr MakeLocalResponse(const CSipPacket& rRequest, uint16_t uStatusCode)
{
    CNewSipPacketPtr pResponse = CNewSipPacketPtr::Make(rRequest, uStatusCode, JxGetDefaultReasonPhrase(uStatusCode),
                                                        CSipPacket::eDONT_COPY_RECORD_ROUTE);
    // The flag and the header both mark a response that never came over the network.
    pResponse->SetLocallyGenerated(true);
    pResponse->GetHeaderList().Insert(std::make_unique<CSipHeader>("X-K4W-Origin", CRawHeader("locally generated")));
    pResponse->GetHeaderList().Sort();
    return pResponse;
}

} // namespace JxTech
