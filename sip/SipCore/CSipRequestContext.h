#pragma once

#include "SipCore/CCoreObject.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipCore/ISipClientSvc.h"
#include "SipCore/ISipCoreConfig.h"

namespace JxTech
{

// See ISipRequestContext.
class CSipRequestContext final : public CCoreObject,
                                 public ISipRequestContext,
                                 public ISipClientTransaction,
                                 public ISipClientEventControl,
                                 public ISipServerEventControl,
                                 private ISipTransactionUser,
                                 private ISipTransportUser
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipRequestContext;

    // At the start of the stack; null at its end.
    static void Initialize(ISipTransactionMgr* pTransactionMgr, ISipTransportMgr* pTransportMgr);
    // The stack does not end before they do.
    static unsigned GetCount() { return ms_uReqCtxCount; }
    static inline ISipCoreConfig::EServiceUnavailableHandlingMode ms_eServiceUnavailableHandlingMode = ISipCoreConfig::eTRY_NEXT_TARGET;

    explicit CSipRequestContext(IEComUnknown* pOuterIEComUnknown);

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    JxResult SetParent(IEComUnknown* pParent) override;
    void SetOwner(ISipReqCtxCoreSvc* pOwner) override;
    std::vector<CReqCtxCoreSvcPtr>& GetReqCtxCoreSvcVector() override { return m_vecCoreSvcs; }
    std::vector<ISipReqCtxConnectionSvc*>& GetReqCtxConnectionSvcVector() override { return m_vecpConnectionSvcs; }
    JxResult UpdatePacket(CSipPacket& rPacket) override;
    JxResult ContinueUpdatePacket(JxResult res, CSipPacket& rPacket) override;
    JxResult SendPacketThroughTransaction(CSipPacket& rPacket) override;
    JxResult SendPacketThroughTransport(CSipPacket& rPacket) override;
    JxResult SendPacketThroughTransportAsIs(CSipPacket& rPacket) override;
    JxResult CreateServerTransaction(ISipTransactionMgr::ETransactionRole eRole, const CSipPacket& rRequest) override;
    void HandleReceivedRequest(const CSipPacket& rRequest) override;
    void FinalizeEvents() override { m_eventList.Finalize(); }
    void SetIgnoreCancel(bool bIgnore) override { m_bIgnoreCancel = bIgnore; }
    JxResult EnableForkedDialogGrouper(std::shared_ptr<CSipForkedDialogGrouper> pGrouper) override;
    void SetReIssueData(ISipClientSvc* pClientSvc, const CToken& rtokMethod, const CHeaderList* pExtraHeaders,
                        const CSipMessageBody* pBody, void* pOpaqueService) override;
    void SetTransactionStatistics(ISipTransactionStatistics* pStatistics) override;
    JxResult Terminate() override;
    CNewSipPacketPtr GetLastSentPacket() override { return m_lastPacketSent; }
    CSipPacketPtr GetLastReceivedPacket() override { return m_lastPacketReceived; }

    // Of all its interfaces.
    void* GetOpaque() override { return m_pOpaque; }
    void SetOpaque(void* pOpaque) override { m_pOpaque = pOpaque; }

    JxResult CancelRequest(std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody) override;
    void SetCancelBehavior(ECancelBehavior eBehavior) override { m_eCancelBehavior = eBehavior; }

    JxResult CallNextClientEvent() override;
    JxResult ClearClientEvents() override;
    JxResult ReIssueRequest(void* pOpaque, CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult RemoveReIssueMessageBody(std::unique_ptr<CSipMessageBody>* ppBody) override;
    JxResult OverrideReIssueMessageBody(std::unique_ptr<CSipMessageBody> pBody) override;
    JxResult RemoveReIssueExtraHeaders(std::unique_ptr<CHeaderList>* ppExtraHeaders) override;
    JxResult OverrideReIssueExtraHeaders(std::unique_ptr<CHeaderList> pExtraHeaders) override;

    JxResult SendResponse(uint16_t uStatusCode, const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;

private:
    static inline ISipTransactionMgr* ms_pTransactionMgr = nullptr;
    static inline ISipTransportMgr* ms_pTransportMgr = nullptr;
    static inline unsigned ms_uReqCtxCount = 0;

    ~CSipRequestContext() override;

    void EvProvisionalResponse(const CSipPacket& rResponse, CSipTransaction* pTransaction) override;
    void EvSuccessResponse(const CSipPacket& rResponse, CSipTransaction* pTransaction) override;
    void EvFailureResponse(const CSipPacket& rResponse, CSipTransaction* pTransaction, JxResult res) override;
    void EvRequestCancelled(const CSipPacket& rCancel, CSipTransaction* pTransaction) override;
    void EvResponseSent(CSipTransaction* pTransaction) override;
    void EvSendFailed(CSipTransaction* pTransaction, JxResult res) override;
    void EvTransactionTerminated(CSipTransaction* pTransaction) override;
    void EvCommandResult(JxResult res, void* pOpaque) override; // On the transport thread.

    std::vector<CReqCtxCoreSvcPtr> m_vecCoreSvcs;
    std::vector<ISipReqCtxConnectionSvc*> m_vecpConnectionSvcs;
    CReqCtxCoreSvcPtr m_pOwner;
    CSipCoreEventList m_eventList;
    CNewSipPacketPtr m_lastPacketSent;
    CSipPacketPtr m_lastPacketReceived;
    void* m_pOpaque = nullptr;
    ECancelBehavior m_eCancelBehavior = eKEEP_RETRANSMITTING;
    bool m_bIgnoreCancel = false;
};

} // namespace JxTech
