#pragma once

#include "ECom/CEComPtr.h"
#include "SipCore/CSipReqCtxCoreSvc.h"
#include "SipCore/ISipRequestContext.h"
#include "SipUserAgent/CSipAutomaticAnswererReqCtxSvc.h"
#include "SipUserAgent/Sessions/ISipSessionSvc.h"

namespace JxTech
{

class CSipSessionSvc;

// One INVITE or BYE of a session, sent or received, from the request to the last thing that it needs: the ACK of an
// INVITE belongs to it, and the repetitions of its 2xx.
//
// The session asks its transactions what may happen next. Each lives until it has told the session that it is over, and
// its request context needs it no more.
class CSipSessionTransaction : public CSipReqCtxCoreSvc
{
public:
    static constexpr uint16_t uREQUEST_PENDING = 491;
    static constexpr uint16_t uSERVER_ERROR = 500;

    // The next request in the dialog: INVITE or BYE.
    virtual JxResult AllowSendingRequest(ESipMethod eMethod) const = 0;
    virtual SSipRefusal AllowReceivingRequest(ESipMethod eMethod) const = 0;

    // For a request of ours; the transaction owns it.
    virtual CEComPtr<ISipRequestContext> MakeRequestContext(void* pOpaque);

    // A packet that no SIP transaction took: an ACK, or a response to an INVITE.
    virtual bool CanHandlePacket(const CSipPacket&) const { return false; }
    virtual bool CanSendAck() const { return false; }
    virtual JxResult Ack(std::unique_ptr<CHeaderList>, std::unique_ptr<CSipMessageBody>) { return resFE_INVALID_STATE; }

    // Whether it still needs the dialog that another one wants to end; it then ends it with itself. Final: there will
    // be no further call.
    virtual bool IsHoldingSessionDialog(bool bFinal) { return false; }
    // The context is given up, or the request could not be sent.
    virtual void Clear() = 0;

    void ClearEvent(ISipRequestContext&, void*) override {}

    unsigned AddRcsRef() override;
    unsigned ReleaseRcsRef() override;

protected:
    explicit CSipSessionTransaction(CSipSessionSvc& rSession) : m_rSession(rSession) {}
    virtual ~CSipSessionTransaction() = default;

    // Tells the manager of a response by the event for its class.
    using CResponseEvent = void (ISipSessionMgr::*)(ISipSessionSvc& rSvc, ISipClientEventControl& rControl,
                                                    const CSipPacket& rResponse);
    void TellManager(ISipRequestContext& rReqCtx, const CSipPacket& rResponse, CResponseEvent progress,
                     CResponseEvent success, CResponseEvent failure);

    CSipSessionSvc& m_rSession; // A reference on the transaction is one on the session's context too.

private:
    unsigned m_uReferences = 0;
};

// A received BYE.
class CSipSessionTransactionUasBye final : public CSipSessionTransaction
{
public:
    explicit CSipSessionTransactionUasBye(CSipSessionSvc& rSession) : CSipSessionTransaction(rSession) {}

    JxResult AllowSendingRequest(ESipMethod eMethod) const override;
    SSipRefusal AllowReceivingRequest(ESipMethod eMethod) const override;
    void Clear() override;

    JxResult HandlePacket(const CSipPacket& rBye) override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rBye) override;
    JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest, uint16_t uStatusCode,
                          const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;
    JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rResponse) override;
    void OnRequestCancelled(ISipRequestContext&, const CSipPacket&) override {}
};

// A BYE of ours.
class CSipSessionTransactionUacBye final : public CSipSessionTransaction
{
public:
    explicit CSipSessionTransactionUacBye(CSipSessionSvc& rSession) : CSipSessionTransaction(rSession) {}

    // What any other request than a BYE is answered while ours is under way. On the core thread.
    static void SetRejectionStatus(uint16_t uStatusCode) { ms_uRejectionStatus = uStatusCode; }

    JxResult AllowSendingRequest(ESipMethod eMethod) const override;
    SSipRefusal AllowReceivingRequest(ESipMethod eMethod) const override;
    void Clear() override;

    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rResponse,
                          CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rResponse) override;
    JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rBye) override;

private:
    static inline uint16_t ms_uRejectionStatus = uSERVER_ERROR;
};

} // namespace JxTech
