#pragma once

#include "SipCore/CSipDialogMatcherList.h"
#include "SipCore/CoreThread.h"
#include "SipProxy/CSipProxySvc.h"

#include <list>

namespace JxTech
{

class ISipForkedDialogGrouperMgr;
class ISipSessionStatefulProxyMgr;

inline constexpr SEComGuid CLSID_CSipSessionStatefulProxySvc{"CSipSessionStatefulProxySvc"};

class ISipSessionStatefulProxySvc : public ISipProxySvc<ISipSessionStatefulProxyMgr>
{
public:
    static constexpr SEComGuid ms_iid{"ISipSessionStatefulProxySvc"};

    // Once. With it, each further dialog that a forwarded INVITE makes gets a context of its own, with this service in
    // it.
    virtual JxResult SetForkedDialogGrouperMgr(ISipForkedDialogGrouperMgr* pMgr) = 0;

    // The control is that of the received request, null for an ACK, which has no transaction either. A request has one
    // target at a time; when that has failed it may go to another one. After the time-out, 0 for none, the manager is
    // asked.
    virtual JxResult ForwardRequest(CSipPacket& rRequest, void* pOpaque, ISipServerEventControl* pControl,
                                    CEComPtr<ISipClientTransaction>& rTransaction, uint64_t uTimeoutMs) = 0;
    // With the transaction that came with the response.
    virtual JxResult ForwardResponse(CSipPacket& rResponse, void* pTransaction) = 0;
    virtual JxResult CancelAllClientTransactions(ISipServerEventControl* pControl) = 0;

    // Of the INVITE that made the dialog, in the context that received it.
    virtual JxResult GetInitialServerRequestContext(CEComPtr<ISipRequestContext>& rReqCtx) = 0;

protected:
    ~ISipSessionStatefulProxySvc() = default;
};

// For the services of the further dialogs.
class IPrivateSipSessionStatefulProxySvc : public ISipSessionStatefulProxySvc
{
public:
    static constexpr SEComGuid ms_iid{"IPrivateSipSessionStatefulProxySvc"};

    // Answers the INVITE for them.
    virtual JxResult ForwardForkedResponse(CSipPacket& rResponse) = 0;

protected:
    ~IPrivateSipSessionStatefulProxySvc() = default;
};

// An ACK has no control. A response comes with the copy that is to be forwarded, too; the manager goes on with its
// control.
class ISipSessionStatefulProxyMgr : public ISipStatefulProxyMgr<ISipSessionStatefulProxySvc>
{
public:
    virtual void EvProvisionalResponse(ISipSessionStatefulProxySvc* pSvc, void* pTransaction,
                                       ISipClientEventControl* pControl, const CSipPacket& rReceived,
                                       CSipPacket& rUpdated) = 0;
    virtual void EvSuccessResponse(ISipSessionStatefulProxySvc* pSvc, void* pTransaction,
                                   ISipClientEventControl* pControl, const CSipPacket& rReceived,
                                   CSipPacket& rUpdated) = 0;
    // Without a transaction it is not forwarded: the caller has another answer, or gets that of the first dialog.
    virtual void EvFailureResponse(ISipSessionStatefulProxySvc* pSvc, void* pTransaction,
                                   ISipClientEventControl* pControl, const CSipPacket& rReceived,
                                   CSipPacket& rUpdated) = 0;
    // Before the event of the response that made the dialog, or ended it.
    virtual void EvDialogCreated(ISipSessionStatefulProxySvc* pSvc, ISipClientEventControl* pControl,
                                 const CSipPacket& rResponse) = 0;
    virtual void EvDialogTerminated(ISipSessionStatefulProxySvc* pSvc, ISipClientEventControl* pControl,
                                    const CSipPacket& rResponse) = 0;

protected:
    ~ISipSessionStatefulProxyMgr() = default;
};

// Stays in the way of a whole session: passes on its requests and their responses, follows its dialog, and repeats what
// went past the transactions when its sender repeats it.
class CSipSessionStatefulProxySvc final
    : public CSipProxySvc<CSipSessionStatefulProxySvc, IPrivateSipSessionStatefulProxySvc, ISipSessionStatefulProxyMgr,
                          ISipDialogMatcher>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipSessionStatefulProxySvc;
    using CSipProxySvc::CSipProxySvc;

    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    JxResult SetForkedDialogGrouperMgr(ISipForkedDialogGrouperMgr* pMgr) override;
    JxResult ForwardRequest(CSipPacket& rRequest, void* pOpaque, ISipServerEventControl* pControl,
                            CEComPtr<ISipClientTransaction>& rTransaction, uint64_t uTimeoutMs) override;
    JxResult ForwardResponse(CSipPacket& rResponse, void* pTransaction) override;
    JxResult CancelAllClientTransactions(ISipServerEventControl* pControl) override;
    JxResult GetInitialServerRequestContext(CEComPtr<ISipRequestContext>& rReqCtx) override;
    JxResult ForwardForkedResponse(CSipPacket& rResponse) override;

    JxResult ClearCoreSvc() override;

    JxResult HandlePacket(const CSipPacket& rPacket) override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;
    void ClearEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent) override;
    JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest, uint16_t uStatusCode,
                          const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;
    void OnRequestCancelled(ISipRequestContext& rReqCtx, const CSipPacket& rCancel) override;

    // As the dialog matcher.
    JxResult OnPacketReceived(const CSipPacket& rPacket) override;
    void GetDialogIdentifiers(CString& rstrCallId, CString& rstrLocalTag, CString& rstrRemoteTag) override;

private:
    // A received request. Its pointer is the application's handle.
    struct STransaction
    {
        CSipSessionStatefulProxySvc& m_rSvc;
        CEComPtr<ISipRequestContext>
            m_server; // Null: the INVITE of a further dialog. The service that received it answers it.
        CEComPtr<ISipRequestContext> m_client; // Null: not forwarded, or answered.
        bool m_bFinalResponseGiven = false;
        bool m_bFinalResponseSent = false; // The server transaction has it: what comes now goes past it.
        CCoreTimer m_clientTimer{[this] { m_rSvc.OnClientTimeout(*this); }};
        CCoreTimer m_endTimer{
            [this] { m_rSvc.End(*this); }}; // Of an INVITE, from its 2xx on: there may be more of them.
    };

    // What no transaction repeats: an ACK, a 2xx of an INVITE, a reliable provisional response.
    struct SForwardablePacket
    {
        CSipSessionStatefulProxySvc& m_rSvc;
        CSipPacketPtr m_packet;
        CEComPtr<ISipRequestContext> m_reqCtx;
        CCoreTimer m_timer{[this] { m_rSvc.OnForwardableExpired(*this); }};
    };

    enum class EDialog
    {
        eNONE,
        eEARLY,
        eCONFIRMED
    };

    // Transactions
    JxResult HandleRequest(const CSipPacket& rRequest);
    void CallClientEvent(ISipRequestContext& rReqCtx, CSipProxyHelper::SEvent& rstEvent, const CSipPacket& rResponse);
    void OnClientTimeout(const STransaction& rst);
    JxResult SendRequest(ISipRequestContext& rReqCtx, CSipPacket& rRequest, bool bInitialInvite);
    JxResult Answer(STransaction& rst, CSipPacket& rResponse, bool bForked);
    JxResult SendAnswer(STransaction& rst, CSipPacket& rResponse);
    static void Cancel(const STransaction& rst);
    static void ReleaseClient(STransaction& rst);
    void End(STransaction& rst);
    STransaction* Find(const void* pTransaction);
    STransaction* FindByServer(const ISipRequestContext* pReqCtx);
    STransaction* FindByClient(const ISipRequestContext* pReqCtx);
    STransaction* FindByControl(ISipServerEventControl* pControl);

    // The dialog
    JxResult HandleResponse(const CSipPacket& rResponse);
    CEComPtr<IPrivateSipSessionStatefulProxySvc> GetOriginatorSvc()
        const; // Null: this is the first dialog, or that one is gone.
    void TrackDialog(const ISipRequestContext& rReqCtx, const CSipPacket& rResponse, CSipCoreEventList& rEvents);
    void CallDialogEvent(ISipRequestContext& rReqCtx, const CSipPacket& rResponse);
    void JoinDialog(const CSipPacket& rPacket);
    bool BelongsToDialog(const CSipPacket& rPacket) const;
    void UnregisterDialogMatcherIfDone();
    void AddForwardablePacket(const CSipPacket& rPacket, const CEComPtr<ISipRequestContext>& rReqCtx);
    const SForwardablePacket* FindForwardablePacket(const CSipPacket& rReceived) const;
    bool ResendForwardablePacket(const CSipPacket& rReceived);
    void OnForwardableExpired(const SForwardablePacket& rst);

    ISipForkedDialogGrouperMgr* m_pForkedDialogGrouperMgr = nullptr;
    std::list<STransaction> m_lststTransactions;
    STransaction* m_pstInitialInvite = nullptr; // Among them: the one that makes the dialog.
    std::list<SForwardablePacket> m_lststForwardablePackets;

    EDialog m_eDialog = EDialog::eNONE;
    CToken m_tokCallId{CToken::eCS_SIP_HEADER};
    CString m_strToTag;
    CString m_strFromTag;
    bool m_bRegistered = false;
    unsigned m_uNbOngoingClientBye = 0;
    CSipPacketPtr m_lastBye2xx; // Ends the dialog when there is no other BYE.
};

} // namespace JxTech
