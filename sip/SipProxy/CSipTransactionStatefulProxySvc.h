#pragma once

#include "SipCore/CoreThread.h"
#include "SipProxy/CSipProxySvc.h"

#include <list>

namespace JxTech
{

class ISipTransactionStatefulProxyMgr;

inline constexpr SEComGuid CLSID_CSipTransactionStatefulProxySvc{"CSipTransactionStatefulProxySvc"};

class ISipTransactionStatefulProxySvc : public ISipProxySvc<ISipTransactionStatefulProxyMgr>
{
public:
    static constexpr SEComGuid ms_iid{"ISipTransactionStatefulProxySvc"};

    // To one more target. After the time-out, 0 for none, the manager is asked what to do. An ACK is not forwarded
    // here.
    virtual JxResult ForwardRequest(CSipPacket& rRequest, void* pOpaque, CEComPtr<ISipClientTransaction>& rTransaction,
                                    uint64_t uTimeoutMs) = 0;

    // One final response goes back, and every 2xx. A failure has to wait until all targets have answered; any other
    // final response cancels those that have not.
    virtual JxResult ForwardResponse(CSipPacket& rResponse) = 0;
    virtual JxResult CancelAllClientTransactions() = 0;

protected:
    ~ISipTransactionStatefulProxySvc() = default;
};

// A response comes with the copy that is to be forwarded, too; the manager goes on with its control.
class ISipTransactionStatefulProxyMgr : public ISipStatefulProxyMgr<ISipTransactionStatefulProxySvc>
{
public:
    virtual void EvProvisionalResponse(ISipTransactionStatefulProxySvc* pSvc, ISipClientEventControl* pControl,
                                       const CSipPacket& rReceived, CSipPacket& rUpdated) = 0;
    virtual void EvSuccessResponse(ISipTransactionStatefulProxySvc* pSvc, ISipClientEventControl* pControl,
                                   const CSipPacket& rReceived, CSipPacket& rUpdated) = 0;
    virtual void EvFailureResponse(ISipTransactionStatefulProxySvc* pSvc, ISipClientEventControl* pControl,
                                   const CSipPacket& rReceived, CSipPacket& rUpdated) = 0;

protected:
    ~ISipTransactionStatefulProxyMgr() = default;
};

// Passes one request at a time on to one or more targets, each with a transaction, and the best of their responses
// back. Which one that is, the manager decides.
class CSipTransactionStatefulProxySvc final
    : public CSipProxySvc<CSipTransactionStatefulProxySvc, ISipTransactionStatefulProxySvc,
                          ISipTransactionStatefulProxyMgr>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipTransactionStatefulProxySvc;
    using CSipProxySvc::CSipProxySvc;

    JxResult ForwardRequest(CSipPacket& rRequest, void* pOpaque, CEComPtr<ISipClientTransaction>& rTransaction,
                            uint64_t uTimeoutMs) override;
    JxResult ForwardResponse(CSipPacket& rResponse) override;
    JxResult CancelAllClientTransactions() override;

    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket& rPacket) override;
    JxResult ClearCoreSvc() override;

    JxResult HandlePacket(const CSipPacket& rRequest) override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;
    void ClearEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent) override;
    JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest, uint16_t uStatusCode,
                          const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;
    void OnRequestCancelled(ISipRequestContext&, const CSipPacket&) override { CancelClients(); }

private:
    // A forwarded request that has no final response yet.
    struct SClientContext
    {
        CSipTransactionStatefulProxySvc& m_rSvc;
        CEComPtr<ISipRequestContext> m_reqCtx;
        CCoreTimer m_timer{[this] { m_rSvc.OnTimeout(m_reqCtx); }};
    };

    void CallClientEvent(ISipRequestContext& rReqCtx, CSipProxyHelper::SEvent& rstEvent, const CSipPacket& rResponse);
    void OnTimeout(CEComPtr<ISipRequestContext> reqCtx);
    void RemoveClient(const ISipRequestContext& rReqCtx);
    void CancelClients();

    JxResult CheckMayAnswer(const CSipPacket& rResponse) const;
    JxResult Answer(CSipPacket& rResponse);
    JxResult SendAnswer(CSipPacket& rResponse);
    void ReleaseServerIfDone();

    CEComPtr<ISipRequestContext> m_server; // Of the received request; null: there is none.
    std::list<SClientContext> m_lststClients;
    bool m_bFinalResponseGiven = false;
    bool m_bFinalResponseSent = false; // The server transaction has it: what comes now goes past it.
    unsigned m_uPending2xx = 0;        // Received, not forwarded yet.
    unsigned m_uAnswersUnderWay = 0;   // Their update had to wait.
};

} // namespace JxTech
