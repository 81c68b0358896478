#pragma once

#include "SipCore/ISipContextSvc.h"
#include "SipTransaction/ISipTransactionMgr.h"

#include <memory>
#include <vector>

namespace JxTech
{

class CSipForkedDialogGrouper;
class ISipClientSvc;

inline constexpr SEComGuid CLSID_CSipRequestContext{"CSipRequestContext"};

// One request, sent or received, from the first packet to the last, as the services use it on the core thread. It also
// offers ISipClientTransaction, ISipClientEventControl and ISipServerEventControl.
//
// To send a request, a service creates one and calls
//     SetParent(this service), SetOwner(its part),
//     the context's CollectReqCtxCoreSvc and CollectReqCtxConnectionSvc into the two vectors,
//     UpdatePacket(request), and on resS_OK SendPacketThroughTransaction(request).
// When the update has to wait, the owner's OnPacketUpdated sends it. To handle a received request, the last line is
//     CreateServerTransaction(role, request), HandleReceivedRequest(request);
// the owner's SendResponse makes the response, and sends it as a request is sent.
//
// It keeps itself alive until what it has sent has its outcome.
class ISipRequestContext : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipRequestContext"};

    // The context, by any interface of one of its services. Null: none.
    virtual JxResult SetParent(IEComUnknown* pParent) = 0;
    // Null: the owner is done. It hears nothing more; what it has sent goes on, a request without its final response is
    // given up.
    virtual void SetOwner(ISipReqCtxCoreSvc* pOwner) = 0;
    virtual std::vector<CReqCtxCoreSvcPtr>& GetReqCtxCoreSvcVector() = 0;
    virtual std::vector<ISipReqCtxConnectionSvc*>& GetReqCtxConnectionSvcVector() = 0;

    // Lets the core parts complete a packet. resSW_SIPCORE_WAIT_ASYNC_RESPONSE: OnPacketUpdated follows.
    virtual JxResult UpdatePacket(CSipPacket& rPacket) = 0;
    // From the part that had to wait, with how it went.
    virtual JxResult ContinueUpdatePacket(JxResult res, CSipPacket& rPacket) = 0;

    // Let the connection parts complete a packet, then send it. Whatever happens to a request from here on is its
    // outcome, which the parts hear as a response, in the worst case a 503 that was made here.
    virtual JxResult SendPacketThroughTransaction(CSipPacket& rPacket) = 0;
    virtual JxResult SendPacketThroughTransport(CSipPacket& rPacket) = 0;     // Without a transaction, as an ACK.
    virtual JxResult SendPacketThroughTransportAsIs(CSipPacket& rPacket) = 0; // And without the connection parts.

    // resFE_DUPLICATE: the request came by another way too, and is answered already.
    virtual JxResult CreateServerTransaction(ISipTransactionMgr::ETransactionRole eRole,
                                             const CSipPacket& rRequest) = 0;
    // Offers a received request to the parts and calls their events.
    virtual void HandleReceivedRequest(const CSipPacket& rRequest) = 0;
    // Drops the events of the present packet that were not called yet.
    virtual void FinalizeEvents() = 0;
    // A CANCEL is answered, but the owner does not hear of it.
    virtual void SetIgnoreCancel(bool bIgnore) = 0;

    // Before the first packet is sent.
    virtual JxResult EnableForkedDialogGrouper(std::shared_ptr<CSipForkedDialogGrouper> pGrouper) = 0;

    // What it takes to send the request again. Headers and body are copied, and may be null.
    virtual void SetReIssueData(ISipClientSvc* pClientSvc, const CToken& rtokMethod, const CHeaderList* pExtraHeaders,
                                const CSipMessageBody* pBody, void* pOpaqueService) = 0;

    // A value of the application for this request.
    virtual void* GetOpaque() = 0;
    virtual void SetOpaque(void* pOpaque) = 0;
    virtual void SetTransactionStatistics(ISipTransactionStatistics* pStatistics) = 0;

    // Brings the request to an end: cancels an INVITE, gives up another request with a 408 made here, answers a
    // received one with 487.
    virtual JxResult Terminate() = 0;

    // Null: none yet.
    virtual CNewSipPacketPtr GetLastSentPacket() = 0;
    virtual CSipPacketPtr GetLastReceivedPacket() = 0;

protected:
    ~ISipRequestContext() = default;
};

} // namespace JxTech
