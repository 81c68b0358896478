#include "SipUserAgent/Sessions/CSipSessionSvc.h"

#include "Basic/JxAssert.h"
#include "SipUserAgent/Sessions/CSipSessionTransactionUacInvite.h"
#include "SipUserAgent/Sessions/CSipSessionTransactionUasInvite.h"
#include "SipUserAgent/SipOwnedRequests.h"
#include "SipUserAgent/SipUserAgentResults.h"

#include <algorithm>
#include <ranges>

namespace JxTech
{

namespace
{

CToken MakeMethod(ESipMethod eMethod)
{
    return CToken(CToken::eCS_SIP_HEADER, JxConvertSipMethod(eMethod));
}

} // namespace

// Sending

JxResult CSipSessionSvc::IsSendingRequestAllowed(ESipMethod eMethod) const
{
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>, "CSipSessionSvc(%p)::IsSendingRequestAllowed()-Manager is NULL",
                 this);
        return resFE_INVALID_STATE;
    }
    if (m_eState == EState::eTERMINATED ||
        (eMethod == eSIP_METHOD_BYE && m_eState == EState::eNOT_ESTABLISHED && m_vecTransactions.empty()))
    {
        return resFE_INVALID_STATE;
    }
    for (const CTransactionPtr& rTransaction : m_vecTransactions)
    {
        if (const JxResult res = rTransaction->AllowSendingRequest(eMethod); JxFailed(res))
        {
            return res;
        }
    }
    return resS_OK;
}

JxResult CSipSessionSvc::Invite(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    const CEComPtr<IPrivateSipUserAgentSvc> userAgent = GetUserAgent();
    if (!userAgent || JxFailed(userAgent->ValidateConfiguration()))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>,
                 "CSipSessionSvc(%p)::Invite- cannot send INVITE without an ISipUserAgentSvc.", this);
        return resFE_INVALID_STATE;
    }
    pExtraHeaders = pExtraHeaders == nullptr ? std::make_unique<CHeaderList>() : std::move(pExtraHeaders);
    ReplaceContactWithDummy(*pExtraHeaders);
    return SendRequest(pOpaque, MakeMethod(eSIP_METHOD_INVITE), std::move(pExtraHeaders), std::move(pBody), nullptr,
                       rTransaction, nullptr, nullptr, nullptr);
}

JxResult CSipSessionSvc::Bye(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                             std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction)
{
    return SendRequest(pOpaque, MakeMethod(eSIP_METHOD_BYE), std::move(pExtraHeaders), std::move(pBody), nullptr,
                       rTransaction, nullptr, nullptr, nullptr);
}

JxResult CSipSessionSvc::SendRequest(void* pOpaque, const CToken& rtokMethod,
                                     std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                                     void*, CEComPtr<ISipClientTransaction>& rTransaction, CSipPacketPtr* ppPacket,
                                     ISipForkedDialogGrouperMgr*, const CToken*)
{
    rTransaction.Reset();
    const ESipMethod eMethod = JxConvertSipMethod(rtokMethod.View());
    JxResult res = IsSendingRequestAllowed(eMethod);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>, "CSipSessionSvc(%p):%s- Sending %s is forbidden", this,
                 eMethod == eSIP_METHOD_BYE ? "Bye" : "Invite", rtokMethod.CStr());
        return res;
    }

    // Whoever else answers the INVITE that makes the dialog gets a context of his own.
    const CEComPtr<IPrivateSipUserAgentSvc> userAgent = GetUserAgent();
    const bool bMakesDialog =
        eMethod == eSIP_METHOD_INVITE && userAgent && userAgent->GetState() != ISipUserAgentSvc::eESTABLISHED;
    const CTransactionPtr pTransaction(
        eMethod == eSIP_METHOD_BYE ? static_cast<CSipSessionTransaction*>(new CSipSessionTransactionUacBye(*this))
                                   : new CSipSessionTransactionUacInvite(*this, m_eState == EState::eESTABLISHED));
    m_vecTransactions.push_back(pTransaction);
    m_pSending = pTransaction.Get();
    res = CSipClientSvc::SendRequest(pOpaque, rtokMethod, std::move(pExtraHeaders), std::move(pBody), nullptr,
                                     rTransaction, ppPacket, bMakesDialog ? this : nullptr, nullptr);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>, "CSipSessionSvc(%p):%s- Could not send %s (%x)", this,
                 eMethod == eSIP_METHOD_BYE ? "Bye" : "Invite", rtokMethod.CStr(), res);
        pTransaction->Clear();
    }
    return res;
}

CEComPtr<ISipRequestContext> CSipSessionSvc::CreateRequestContext(void* pOpaque, const CToken&)
{
    return m_pSending->MakeRequestContext(pOpaque);
}

JxResult CSipSessionSvc::Ack(std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody)
{
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>, "CSipSessionSvc(%p)::Ack()-Manager is NULL", this);
        return resFE_INVALID_STATE;
    }
    const auto it = std::ranges::find_if(
        m_vecTransactions, [](const CTransactionPtr& rTransaction) { return rTransaction->CanSendAck(); });
    if (it == m_vecTransactions.end())
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>, "CSipSessionSvc(%p):Ack- Cannot send ACK (%zu transactions).",
                 this, m_vecTransactions.size());
        return resFE_INVALID_STATE;
    }
    const CTransactionPtr pTransaction = *it;
    const JxResult res = pTransaction->Ack(std::move(pExtraHeaders), std::move(pBody));
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>, "CSipSessionSvc(%p):Ack- Failed to send ACK (%x)", this, res);
    }
    return res;
}

JxResult CSipSessionSvc::ClearCoreSvc()
{
    m_pMgr = nullptr;
    m_vecForkedResponses.clear();
    const std::vector<CTransactionPtr> vecTransactions = m_vecTransactions;
    for (const CTransactionPtr& rTransaction : vecTransactions | std::views::reverse)
    {
        rTransaction->Clear();
    }
    return resS_OK;
}

// The dialog

void CSipSessionSvc::EstablishDialog(const CSipPacket& rPacket, ESipDirection eDirection)
{
    if (m_eState != EState::eNOT_ESTABLISHED)
    {
        return;
    }
    const CEComPtr<IPrivateSipUserAgentSvc> userAgent = GetUserAgent();
    if (!JX_ASSERT(userAgent.Get() != nullptr) || JxFailed(userAgent->Establish(rPacket, eDirection)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>,
                 "CSipSessionSvc(%p)::EvEstablishSessionDialog- Failed to establish session dialog on %p.", this,
                 userAgent.Get());
    }
    m_eState = EState::eESTABLISHED;
}

void CSipSessionSvc::EndDialog(const CSipSessionTransaction& rTransaction, bool bFinal)
{
    const bool bHasDialog = m_eState == EState::eESTABLISHED || m_bDialogHeld;
    if (bHasDialog)
    {
        m_bDialogHeld = std::ranges::any_of(m_vecTransactions, [&](const CTransactionPtr& rOther) {
            return rOther.Get() != &rTransaction && rOther->IsHoldingSessionDialog(bFinal);
        });
        const CEComPtr<IPrivateSipUserAgentSvc> userAgent = GetUserAgent();
        if (!m_bDialogHeld && JX_ASSERT(userAgent.Get() != nullptr))
        {
            userAgent->TerminateUsage();
        }
    }
    if (m_eState != EState::eTERMINATED && (bFinal || bHasDialog))
    {
        m_eState = bFinal ? EState::eTERMINATED : EState::eNOT_ESTABLISHED;
    }
}

void CSipSessionSvc::Forget(const CSipSessionTransaction& rTransaction)
{
    std::erase_if(m_vecTransactions, [&](const CTransactionPtr& rOther) { return rOther.Get() == &rTransaction; });
}

// Receiving

SSipRefusal CSipSessionSvc::IsReceivingRequestAllowed(const CSipPacket& rRequest) const
{
    const ESipMethod eMethod = rRequest.GetMethod();
    if (const bool bUserAgent = static_cast<bool>(GetUserAgent()); !bUserAgent || m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>,
                 "CSipSessionSvc(%p)::IsReceivingRequestAllowed- no %s; rejecting %i (%p).", this,
                 bUserAgent ? "manager" : "ISipUserAgent attached to the context", eMethod, &rRequest);
        return {CSipSessionTransaction::uSERVER_ERROR, resFE_SIPUSERAGENT_NO_USER_AGENT};
    }
    if (const SSipRefusal stRefusal = eMethod == eSIP_METHOD_INVITE ? FindContactRefusal(rRequest) : SSipRefusal();
        stRefusal.m_uStatusCode != 0)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>,
                 "CSipSessionSvc(%p)::IsReceivingRequestAllowed- no Contact in INVITE %p; rejecting.", this, &rRequest);
        return stRefusal;
    }
    if (m_eState == EState::eTERMINATED || (eMethod == eSIP_METHOD_BYE && m_eState != EState::eESTABLISHED))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>,
                 "CSipSessionSvc(%p)::IsReceivingRequestAllowed- no session transaction (session state %i); returning "
                 "%x for request %i (%p).",
                 this, static_cast<int>(m_eState), resFE_SIPUSERAGENT_NO_DIALOG, eMethod, &rRequest);
        return {481, resFE_SIPUSERAGENT_NO_DIALOG};
    }
    SSipRefusal stWorst;
    for (const CTransactionPtr& rTransaction : m_vecTransactions)
    {
        const SSipRefusal stRefusal = rTransaction->AllowReceivingRequest(eMethod);
        stWorst = stRefusal.m_uStatusCode > stWorst.m_uStatusCode ? stRefusal : stWorst;
    }
    return stWorst;
}

CSipSessionTransaction* CSipSessionSvc::FindTransactionFor(const CSipPacket& rPacket) const
{
    const auto it = std::ranges::find_if(
        m_vecTransactions, [&](const CTransactionPtr& rTransaction) { return rTransaction->CanHandlePacket(rPacket); });
    return it == m_vecTransactions.end() ? nullptr : it->Get();
}

// This context was made for it.
bool CSipSessionSvc::IsFirstOfForkedDialog(const CSipPacket& rResponse) const
{
    const CEComPtr<IPrivateSipContext> context = GetFromContext<IPrivateSipContext>();
    const std::shared_ptr<ISipForkedDialogGrouper> pGrouper = context ? context->GetForkedDialogGrouper() : nullptr;
    return m_vecTransactions.empty() && pGrouper != nullptr && pGrouper->GetCreatingMethod() == "INVITE";
}

ESipOwnerConfidenceLevel CSipSessionSvc::GetOwnerConfidenceLevel(const CSipPacket& rPacket)
{
    if (rPacket.IsRequest())
    {
        switch (rPacket.GetMethod())
        {
        case eSIP_METHOD_ACK:
            return FindTransactionFor(rPacket) != nullptr ? eEXPECTED : eUNABLE;
        case eSIP_METHOD_INVITE:
        case eSIP_METHOD_BYE:
            return IsReceivingRequestAllowed(rPacket).m_uStatusCode == 0 ? eEXPECTED : eEXPECTED_ERROR;
        default:
            return eUNABLE;
        }
    }
    const bool bInvite = rPacket.GetMethod() == eSIP_METHOD_INVITE;
    return bInvite && (FindTransactionFor(rPacket) != nullptr || IsFirstOfForkedDialog(rPacket)) ? eEXPECTED : eUNABLE;
}

CReqCtxCoreSvcPtr CSipSessionSvc::GetOwnerInstance(const CSipPacket& rPacket)
{
    if (CSipSessionTransaction* const pTransaction = FindTransactionFor(rPacket); pTransaction != nullptr)
    {
        return CReqCtxCoreSvcPtr(pTransaction);
    }
    const bool bInDialog = m_eState == EState::eESTABLISHED;
    if (rPacket.IsResponse())
    {
        m_vecTransactions.emplace_back(new CSipSessionTransactionUacInvite(*this, bInDialog));
        return CReqCtxCoreSvcPtr(m_vecTransactions.back().Get());
    }
    if (const SSipRefusal stRefusal = IsReceivingRequestAllowed(rPacket); stRefusal.m_uStatusCode != 0)
    {
        return MakeSipRefuser(&GetSelf(), stRefusal, [this](void* pOpaque, const CSipPacket& rRequest, JxResult res) {
            if (m_pMgr != nullptr)
            {
                m_pMgr->EvRequestRejected(*this, pOpaque, rRequest, res);
            }
        });
    }
    if (rPacket.GetMethod() == eSIP_METHOD_BYE)
    {
        m_vecTransactions.emplace_back(new CSipSessionTransactionUasBye(*this));
    }
    else
    {
        m_vecTransactions.emplace_back(new CSipSessionTransactionUasInvite(*this, bInDialog));
    }
    return CReqCtxCoreSvcPtr(m_vecTransactions.back().Get());
}

// Forked dialogs

void CSipSessionSvc::EvNewForkedDialog(std::shared_ptr<ISipForkedDialogGrouper> pGrouper, const CSipPacket& rPacket,
                                       IPrivateSipContext&)
{
    if (m_pMgr != nullptr)
    {
        m_vecForkedResponses.push_back({std::move(pGrouper), CSipPacketPtr::Share(&rPacket)});
        m_pMgr->EvNewSessionNeeded(*this, rPacket);
    }
}

JxResult CSipSessionSvc::HandleOriginalInviteResponseNewSession(void* pOpaque, ISipSessionSvc* pNewSession,
                                                                const CSipPacket& rResponse)
{
    if (pNewSession == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>,
                 "CSipSessionSvc(%p):HandleOriginalInviteResponseNewSession- pNewSessionSvc is NULL", this);
        return resFE_INVALID_ARGUMENT;
    }
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>,
                 "CSipSessionSvc(%p):HandleOriginalInviteResponseNewSession- m_pMgr is NULL", this);
        return resFE_INVALID_STATE;
    }
    const auto it = std::ranges::find_if(
        m_vecForkedResponses, [&](const SForkedResponse& rst) { return rst.m_response.Get() == &rResponse; });
    if (it == m_vecForkedResponses.end())
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>,
                 "CSipSessionSvc(%p):HandleOriginalInviteResponseNewSession- Did not find packet %p.", this,
                 &rResponse);
        return m_vecForkedResponses.empty() ? resFE_INVALID_STATE : resFE_INVALID_ARGUMENT;
    }
    CEComPtr<ISipContext> newContext;
    if (!JX_ASSERT(JxSucceeded(newContext.QueryFrom(pNewSession))))
    {
        return resFE_INVALID_ARGUMENT;
    }
    const SForkedResponse stResponse = *it;
    m_vecForkedResponses.erase(it);
    const JxResult res = stResponse.m_pGrouper->ContextCreated(*newContext, *stResponse.m_response, pOpaque);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionSvc>,
                 "CSipSessionSvc(%p):HandleOriginalInviteResponseNewSession- ISipForkedDialogGrouper %p could not "
                 "handle the packet (%x)",
                 this, stResponse.m_pGrouper.get(), res);
        m_vecForkedResponses.push_back(stResponse); // Another context may take it.
    }
    return res;
}

} // namespace JxTech
