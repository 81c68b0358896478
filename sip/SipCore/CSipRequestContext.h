#pragma once

#include "SipCore/CCoreObject.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipCore/ISipClientSvc.h"
#include "SipCore/ISipContext.h"
#include "SipCore/ISipCoreConfig.h"
#include "SipCore/ISipTransactionTimerSvc.h"

#include <list>
#include <optional>

namespace JxTech
{

// See ISipRequestContext.
class CSipRequestContext final : public CCoreObject,
                                 public ISipRequestContext,
                                 public ISipClientTransaction,
                                 public ISipClientEventControl,
                                 public ISipServerEventControl,
                                 private ISipContextObserver,
                                 private ISipTransactionUser,
                                 private ISipTransportUser
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipRequestContext;

    // At the start of the stack; null at its end.
    static void Initialize(ISipTransactionMgr* pTransactionMgr, ISipTransportMgr* pTransportMgr);
    // The stack does not end before they do.
    static unsigned GetCount() { return ms_uReqCtxCount; }
    static inline ISipCoreConfig::EServiceUnavailableHandlingMode ms_eServiceUnavailableHandlingMode =
        ISipCoreConfig::eTRY_NEXT_TARGET;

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
    void FinalizeEvents() override;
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
    enum class ERole // The first packet decides.
    {
        eNONE,
        eCLIENT,
        eSERVER
    };
    // How far the packet has come that is being sent. Responses that are given meanwhile wait.
    enum class EStage
    {
        eNONE,
        eCORE_SVCS,       // The core parts complete it,
        eCONNECTION_SVCS, // then the connection parts, anew for each target.
        eUNDER_WAY        // With its owner between the two, or sent. Here a request stays.
    };
    enum class ESendThrough
    {
        eTRANSACTION,
        eTRANSPORT,
        eTRANSPORT_AS_IS
    };

    struct SReIssueData
    {
        CEComPtr<ISipClientSvc> m_clientSvc;
        CToken m_tokMethod;
        std::unique_ptr<CHeaderList> m_pExtraHeaders;
        std::unique_ptr<CSipMessageBody> m_pBody;
        void* m_pOpaqueService;
    };
    struct SCancel
    {
        std::unique_ptr<CHeaderList> m_pExtraHeaders;
        std::unique_ptr<CSipMessageBody> m_pBody;
    };

    // Parts prepare the next send of a failed packet as often as they like; this ends it when they never stop.
    static constexpr unsigned uMAX_RETRIES = 100;
    static constexpr uint64_t uCANCEL_TIMEOUT_MS = 32000;
    static constexpr uint16_t uREQUEST_TIMEOUT = 408;
    static constexpr uint16_t uREQUEST_TERMINATED = 487;
    static constexpr uint16_t uSERVICE_UNAVAILABLE = 503;

    static inline ISipTransactionMgr* ms_pTransactionMgr = nullptr;
    static inline ISipTransportMgr* ms_pTransportMgr = nullptr;
    static inline unsigned ms_uReqCtxCount = 0;

    ~CSipRequestContext() override;

    // The transaction layer, on the core thread.
    void EvProvisionalResponse(const CSipPacket& rResponse, CSipTransaction* pTransaction) override;
    void EvSuccessResponse(const CSipPacket& rResponse, CSipTransaction* pTransaction) override;
    void EvFailureResponse(const CSipPacket& rResponse, CSipTransaction* pTransaction, JxResult res) override;
    void EvRequestCancelled(const CSipPacket& rCancel, CSipTransaction* pTransaction) override;
    void EvResponseSent(CSipTransaction* pTransaction) override;
    void EvSendFailed(CSipTransaction* pTransaction, JxResult res) override;
    void EvTransactionTerminated(CSipTransaction* pTransaction) override;
    bool EvLeaveAnswered(CSipTransaction* pTransaction) override;
    void EvCommandResult(JxResult res, void* pOpaque) override; // On the transport thread.
    void EvContextCleared(ISipContext& rContext) override;

    // Updating and sending.
    bool IsUpdating() const { return m_eStage == EStage::eCORE_SVCS || m_eStage == EStage::eCONNECTION_SVCS; }
    bool IsGivenUp(const CSipPacket& rPacket) const;
    JxResult UpdatePacketHelper(CSipPacket& rPacket, bool bNotifyOwner);
    JxResult UpdateWithCoreSvcs(CSipPacket& rPacket, bool bNotifyOwner);
    JxResult SendPacketHelper(CSipPacket& rPacket, ESendThrough eSendThrough);
    CNewSipPacketPtr CopyLastPacketSent(); // To send it again; the copy takes its place.
    JxResult SendToNewTarget(CSipPacket& rPacket);
    JxResult SendToTargets(CSipPacket& rPacket, JxResult res);
    JxResult SendToTarget(CSipPacket& rPacket);
    JxResult DoSendPacket(CSipPacket& rPacket);
    bool AskForRetry(JxResult resReason);
    void TellSendSuccess();
    void LeavePacket();
    void EndSending(); // And begins with the next response.

    // What became of it.
    void OnUpdateFailed(CSipPacket& rPacket, uint16_t uStatusCode);
    void OnResponse(const CSipPacket& rResponse);
    void GuardAgainstLateAnswers(const CSipPacket* p2xx = nullptr) const;
    void OnRequestFailed(const CSipPacket& rResponse, JxResult res);
    void OnTransportResult(JxResult res);
    void GiveUpResponse(const CSipPacket& rResponse, JxResult res);
    void GiveUpRequest();
    void ReportFailure(const CSipPacket& rResponse);

    void ProcessResponse(const CSipPacket& rResponse);
    void OfferPacket(const CSipPacket& rPacket);

    // Events of the transaction wait until the managers are done with the present packet.
    template <typename TEvent>
    void WhenIdle(TEvent event)
    {
        if (m_eventList.IsProcessingEvents())
        {
            m_lstBufferedEvents.emplace_back(std::move(event));
        }
        else
        {
            event();
        }
    }
    void ServeBufferedEvents();

    template <typename TData>
    JxResult RemoveReIssueData(const char* pszOperation, std::unique_ptr<TData> SReIssueData::*pMember,
                               std::unique_ptr<TData>* ppData);
    template <typename TData>
    JxResult ExchangeReIssueData(const char* pszOperation, std::unique_ptr<TData> SReIssueData::*pMember,
                                 std::unique_ptr<TData>& rpData);

    bool IsCancelled() const { return m_pendingCancel || m_cancelTimer.IsRunning(); }
    JxResult CancelRequestHelper(SCancel stCancel);
    void SetTransaction(CSipTransaction* pTransaction);
    const ISipTransactionMgr::STransactionsTimers* GetTimers() const
    {
        return m_timers ? m_timers->GetTransactionsTimers() : nullptr;
    }

    CEComPtr<ISipContext> m_context;
    CEComPtr<ISipTransactionTimerSvc> m_timers;
    CEComPtr<ISipTransactionStatistics> m_statistics;
    std::vector<CReqCtxCoreSvcPtr> m_vecCoreSvcs;
    std::vector<ISipReqCtxConnectionSvc*> m_vecpConnectionSvcs;
    CReqCtxCoreSvcPtr m_pOwner;
    std::shared_ptr<CSipForkedDialogGrouper> m_pGrouper;
    std::optional<SReIssueData> m_reIssueData;
    void* m_pOpaque = nullptr;

    ERole m_eRole = ERole::eNONE;
    CNewSipPacketPtr m_lastPacketSent;
    CSipPacketPtr m_lastPacketReceived;

    // Of the packet that is being sent.
    EStage m_eStage = EStage::eNONE;
    size_t m_uNextPart = 0; // That the update goes on with.
    ESendThrough m_eSendThrough = ESendThrough::eTRANSACTION;
    bool m_bOutcomeExpected = false; // Somebody was told that it is on its way, and must hear how it went.
    unsigned m_uRetries = 0;
    uint16_t m_uFailureCode = uSERVICE_UNAVAILABLE;     // When no target is left that the packet could go to.
    std::vector<CNewSipPacketPtr> m_vecResponsesToSend; // After it.

    CSipTransaction* m_pTransaction = nullptr;
    CEComPtr<ISipRequestContext> m_selfForTransaction; // As long as the transaction reports here.
    bool m_bFinalResponseGiven = false;
    bool m_bIgnoreCancel = false;

    ECancelBehavior m_eCancelBehavior = eKEEP_RETRANSMITTING;
    std::optional<SCancel> m_pendingCancel;                // Until the peer has answered anything.
    CCoreTimer m_cancelTimer{[this] { GiveUpRequest(); }}; // From the CANCEL to the end of the request.

    CSipCoreEventList m_eventList;
    std::list<std::function<void()>> m_lstBufferedEvents;
    bool m_bServingBufferedEvents = false;
};

} // namespace JxTech
