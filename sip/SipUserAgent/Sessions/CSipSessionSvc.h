#pragma once

#include "SipCore/CSipManagedSvc.h"
#include "SipCore/ISipForkedDialogGrouper.h"
#include "SipUserAgent/CSipClientSvc.h"
#include "SipUserAgent/ISipUserAgentSvc.h"
#include "SipUserAgent/Sessions/CSipSessionTransaction.h"
#include "SipUserAgent/Sessions/ISipSessionSvc.h"

namespace JxTech
{

// See ISipSessionSvc. The work is that of its transactions: one for each INVITE and BYE.
class CSipSessionSvc final : public CSipManagedSvc<CSipSessionSvc, ISipSessionSvc, ISipSessionMgr, CSipClientSvc>,
                             private ISipForkedDialogGrouperMgr
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipSessionSvc;
    using CSipManagedSvc::CSipManagedSvc;

    JxResult Invite(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                    CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult Ack(std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody) override;
    JxResult Bye(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                 CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult HandleOriginalInviteResponseNewSession(void* pOpaque, ISipSessionSvc* pNewSession,
                                                    const CSipPacket& rResponse) override;

    // An INVITE or BYE, also one that is sent again.
    JxResult SendRequest(void* pOpaque, const CToken& rtokMethod, std::unique_ptr<CHeaderList> pExtraHeaders,
                         std::unique_ptr<CSipMessageBody> pBody, void* pOpaqueService,
                         CEComPtr<ISipClientTransaction>& rTransaction, CSipPacketPtr* ppPacket,
                         ISipForkedDialogGrouperMgr* pGrouperMgr, const CToken* ptokCreatingMethod) override;

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket&, ESipDirection) override { return {}; }
    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket& rPacket) override;
    CReqCtxCoreSvcPtr GetOwnerInstance(const CSipPacket& rPacket) override;
    JxResult ClearCoreSvc() override;

    // For the transactions.
    ISipSessionMgr* GetManager() const { return m_pMgr; }
    ISipSessionSvc& GetSelf() { return *this; }
    CEComPtr<IPrivateSipUserAgentSvc> GetUserAgent() const { return GetFromContext<IPrivateSipUserAgentSvc>(); }
    // The first response to the first INVITE makes the dialog.
    void EstablishDialog(const CSipPacket& rPacket, ESipDirection eDirection);
    // The transaction is done with the dialog, which ends when no other one holds it. Final: the call is over, there is
    // no next one.
    void EndDialog(const CSipSessionTransaction& rTransaction, bool bFinal);
    void Forget(const CSipSessionTransaction& rTransaction);

private:
    enum class EState
    {
        eNOT_ESTABLISHED,
        eESTABLISHED,
        eTERMINATED
    };

    // Holds the transaction, which is on the way to its end: the vector changes while they are asked.
    class CTransactionPtr
    {
    public:
        explicit CTransactionPtr(CSipSessionTransaction* pTransaction) : m_pPart(pTransaction) {}
        CSipSessionTransaction* Get() const { return static_cast<CSipSessionTransaction*>(m_pPart.Get()); }
        CSipSessionTransaction* operator->() const { return Get(); }

    private:
        CReqCtxCoreSvcPtr m_pPart;
    };

    struct SForkedResponse
    {
        std::shared_ptr<ISipForkedDialogGrouper> m_pGrouper;
        CSipPacketPtr m_response;
    };

    CEComPtr<ISipRequestContext> CreateRequestContext(void* pOpaque, const CToken& rtokMethod) override;
    void AbortRequestContext(ISipRequestContext& rReqCtx) override { rReqCtx.SetOwner(nullptr); }
    void EvNewForkedDialog(std::shared_ptr<ISipForkedDialogGrouper> pGrouper, const CSipPacket& rPacket,
                           IPrivateSipContext& rOriginatorContext) override;

    JxResult IsSendingRequestAllowed(ESipMethod eMethod) const;
    SSipRefusal IsReceivingRequestAllowed(const CSipPacket& rRequest) const;
    CSipSessionTransaction* FindTransactionFor(const CSipPacket& rPacket) const;
    bool IsFirstOfForkedDialog(const CSipPacket& rResponse) const;

    EState m_eState = EState::eNOT_ESTABLISHED;
    bool m_bDialogHeld = false; // Another transaction ends it.
    std::vector<CTransactionPtr> m_vecTransactions;
    CSipSessionTransaction* m_pSending = nullptr;      // While its request is being made.
    std::vector<SForkedResponse> m_vecForkedResponses; // That wait for a context.
};

} // namespace JxTech
