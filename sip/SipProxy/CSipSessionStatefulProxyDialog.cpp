// How the proxy follows the dialog of its session, and what it repeats for it.

#include "SipProxy/CSipSessionStatefulProxySvc.h"

#include "SipCore/CSipForkedDialogGrouper.h"
#include "SipTransaction/CSipTransaction.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint16_t uTRYING = 100;

// The Via below that of this proxy, which is there or not.
const CSipHeader* GetUpstreamVia(const CSipPacket& rPacket, bool bBelowOwn)
{
    const CSipHeader* const pVia = rPacket.GetHeaderList().Get(eHDR_VIA, nullptr, 2);
    return pVia != nullptr && bBelowOwn ? pVia->InternalGetNextHeader() : pVia;
}

bool IsSameHop(const CSipHeader* pA, const CSipHeader* pB)
{
    if (pA == nullptr || pB == nullptr || !(pA->GetSentBy() == pB->GetSentBy()))
    {
        return false;
    }
    const CToken* const ptokA = pA->GetParam("branch");
    const CToken* const ptokB = pB->GetParam("branch");
    return ptokA == nullptr || ptokB == nullptr ? ptokA == ptokB : *ptokA == *ptokB;
}

} // namespace

// Packets that no transaction repeats

void CSipSessionStatefulProxySvc::AddForwardablePacket(const CSipPacket& rPacket,
                                                       const CEComPtr<ISipRequestContext>& rReqCtx)
{
    m_lststForwardablePackets.emplace_back(*this, CSipPacketPtr::Share(&rPacket), rReqCtx)
        .m_timer.Start(CSipTransaction::ms_uTimeoutTimerMs);
}

void CSipSessionStatefulProxySvc::OnForwardableExpired(const SForwardablePacket& rst)
{
    std::erase_if(m_lststForwardablePackets, [&](const SForwardablePacket& rstOther) { return &rstOther == &rst; });
    UnregisterDialogMatcherIfDone();
}

const CSipSessionStatefulProxySvc::SForwardablePacket* CSipSessionStatefulProxySvc::FindForwardablePacket(
    const CSipPacket& rReceived) const
{
    const auto repeats = [&](const SForwardablePacket& rst) {
        const CSipPacket& rSent = *rst.m_packet;
        return rSent.IsRequest() == rReceived.IsRequest() &&
               (rSent.IsRequest() || rSent.GetStatusLine()->GetClass() == rReceived.GetStatusLine()->GetClass()) &&
               rSent.GetFirstWord(eHDR_CSEQ) == rReceived.GetFirstWord(eHDR_CSEQ) &&
               rSent.GetMethod() == rReceived.GetMethod() &&
               rSent.GetFirstWord(eHDR_RSEQ) == rReceived.GetFirstWord(eHDR_RSEQ) &&
               rSent.GetTag(eHDR_TO) == rReceived.GetTag(eHDR_TO) &&
               IsSameHop(GetUpstreamVia(rSent, rSent.IsRequest()), GetUpstreamVia(rReceived, rReceived.IsResponse()));
    };
    const auto it = std::ranges::find_if(m_lststForwardablePackets, repeats);
    return it != m_lststForwardablePackets.end() ? &*it : nullptr;
}

bool CSipSessionStatefulProxySvc::ResendForwardablePacket(const CSipPacket& rReceived)
{
    const SForwardablePacket* const pst = FindForwardablePacket(rReceived);
    if (pst == nullptr)
    {
        return false;
    }
    // The transport may still read the former one.
    pst->m_reqCtx->SendPacketThroughTransportAsIs(*CNewSipPacketPtr::Make(*pst->m_packet));
    return true;
}

// Responses of further dialogs, and the end of early ones. Others come through their transaction.
JxResult CSipSessionStatefulProxySvc::HandleResponse(const CSipPacket& rResponse)
{
    if (rResponse.GetMethod() != eSIP_METHOD_INVITE)
    {
        return resFE_FAIL;
    }
    if (m_pstInitialInvite == nullptr && m_eDialog == EDialog::eNONE && GetOriginatorSvc())
    {
        const CEComPtr<ISipRequestContext> client = MakeRequestContext(rResponse, ESipDirection::eRECEIVED);
        if (!client)
        {
            JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                     "CSipSessionStatefulProxySvc(%p)::CreateInitialInviteTransactionHelper-unable to create client "
                     "request context",
                     this);
            return resFE_FAIL;
        }
        m_pstInitialInvite = &m_lststTransactions.emplace_back(*this, CEComPtr<ISipRequestContext>(), client);
    }
    if (m_pstInitialInvite == nullptr || !m_pstInitialInvite->m_client)
    {
        return resFE_FAIL;
    }
    const CEComPtr<ISipRequestContext> client = m_pstInitialInvite->m_client;
    client->HandleReceivedRequest(rResponse);
    return resS_OK;
}

CEComPtr<IPrivateSipSessionStatefulProxySvc> CSipSessionStatefulProxySvc::GetOriginatorSvc() const
{
    const auto context = GetFromContext<IPrivateSipContext>();
    const auto pGrouper = std::dynamic_pointer_cast<CSipForkedDialogGrouper>(context->GetForkedDialogGrouper());
    const CEComPtr<IPrivateSipContext> originator =
        pGrouper != nullptr ? pGrouper->GetOriginatorContext() : CEComPtr<IPrivateSipContext>();
    CEComPtr<IPrivateSipSessionStatefulProxySvc> svc;
    if (originator && originator.Get() != context.Get() && JxFailed(svc.QueryFrom(originator.Get())))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::GetOriginatorSvc- Originator (%p) does not support "
                 "ISipSessionStatefulProxySvc interface.",
                 static_cast<const void*>(this), originator.Get());
    }
    return svc;
}

JxResult CSipSessionStatefulProxySvc::GetInitialServerRequestContext(CEComPtr<ISipRequestContext>& rReqCtx)
{
    rReqCtx.Reset();
    if (m_pstInitialInvite == nullptr || !m_pstInitialInvite->m_server)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::GetInitialServerRequestContext-no server request context", this);
        return resFE_INVALID_STATE;
    }
    rReqCtx = m_pstInitialInvite->m_server;
    return resS_OK;
}

// The dialog

void CSipSessionStatefulProxySvc::TrackDialog(const ISipRequestContext& rReqCtx, const CSipPacket& rResponse,
                                              CSipCoreEventList& rEvents)
{
    const ESipMethod eMethod = rResponse.GetMethod();
    const ESipStatusClass eClass = rResponse.GetStatusLine()->GetClass();
    const bool bFinal = eClass != eSIP_STATUS_CLASS_PROVISIONAL;
    const bool b2xx = eClass == eSIP_STATUS_CLASS_SUCCESS;
    const EDialog eFormer = m_eDialog;
    if (m_eDialog == EDialog::eNONE)
    {
        const bool bEarly = !bFinal && rResponse.GetStatusLine()->GetCode() != uTRYING &&
                            !rResponse.GetTag(eHDR_TO).value_or("").empty();
        if (eMethod == eSIP_METHOD_INVITE && (b2xx || bEarly))
        {
            m_eDialog = b2xx ? EDialog::eCONFIRMED : EDialog::eEARLY;
            JoinDialog(rResponse);
        }
    }
    else if (eMethod == eSIP_METHOD_BYE && bFinal && m_uNbOngoingClientBye > 0)
    {
        --m_uNbOngoingClientBye;
        m_lastBye2xx = b2xx ? CSipPacketPtr::Share(&rResponse) : m_lastBye2xx;
        m_eDialog = m_uNbOngoingClientBye == 0 && m_lastBye2xx ? EDialog::eNONE : m_eDialog;
    }
    else if (eMethod == eSIP_METHOD_INVITE && bFinal && m_eDialog == EDialog::eEARLY && m_pstInitialInvite != nullptr &&
             m_pstInitialInvite->m_client.Get() == &rReqCtx)
    {
        m_eDialog = b2xx ? EDialog::eCONFIRMED : EDialog::eNONE;
    }

    if ((eFormer == EDialog::eNONE) != (m_eDialog == EDialog::eNONE))
    {
        rEvents.AddEvent(nullptr, this, false);
    }
    UnregisterDialogMatcherIfDone();
}

void CSipSessionStatefulProxySvc::CallDialogEvent(ISipRequestContext& rReqCtx, const CSipPacket& rResponse)
{
    const auto control = GetSipEventControl<ISipClientEventControl>(rReqCtx);
    const CSipPacketPtr lastBye2xx = std::move(m_lastBye2xx);
    if (m_pMgr == nullptr)
    {
        control->ClearClientEvents();
    }
    else if (m_eDialog != EDialog::eNONE)
    {
        m_pMgr->EvDialogCreated(this, control.Get(), rResponse);
    }
    else
    {
        m_pMgr->EvDialogTerminated(this, control.Get(), lastBye2xx ? *lastBye2xx : rResponse);
    }
}

void CSipSessionStatefulProxySvc::JoinDialog(const CSipPacket& rPacket)
{
    m_tokCallId = CString(rPacket.GetFirstWord(eHDR_CALL_ID));
    m_strToTag = CString(rPacket.GetTag(eHDR_TO).value_or(""));
    m_strFromTag = CString(rPacket.GetTag(eHDR_FROM).value_or(""));
    if (!m_bRegistered && GetDialogMatcherList() != nullptr)
    {
        m_bRegistered = JxSucceeded(GetDialogMatcherList()->RegisterSipDialogMatcher(*this, m_tokCallId));
    }
}

void CSipSessionStatefulProxySvc::UnregisterDialogMatcherIfDone()
{
    if (m_bRegistered && m_eDialog == EDialog::eNONE && m_pstInitialInvite == nullptr &&
        m_lststForwardablePackets.empty())
    {
        m_bRegistered = false;
        if (GetDialogMatcherList() != nullptr)
        {
            GetDialogMatcherList()->UnregisterSipDialogMatcher(*this, m_tokCallId);
        }
    }
}

void CSipSessionStatefulProxySvc::GetDialogIdentifiers(CString& rstrCallId, CString& rstrLocalTag,
                                                       CString& rstrRemoteTag)
{
    rstrCallId = m_tokCallId;
    rstrLocalTag = m_strFromTag;
    rstrRemoteTag = m_strToTag;
}

bool CSipSessionStatefulProxySvc::BelongsToDialog(const CSipPacket& rPacket) const
{
    const std::string_view toTag = rPacket.GetTag(eHDR_TO).value_or("");
    const std::string_view fromTag = rPacket.GetTag(eHDR_FROM).value_or("");
    if (rPacket.IsResponse() && m_pForkedDialogGrouperMgr != nullptr && m_pstInitialInvite != nullptr)
    {
        // The other one may be that of a new dialog.
        return fromTag == m_strFromTag.View() || fromTag == m_strToTag.View();
    }
    return (toTag == m_strToTag.View() && fromTag == m_strFromTag.View()) ||
           (toTag == m_strFromTag.View() && fromTag == m_strToTag.View());
}

JxResult CSipSessionStatefulProxySvc::OnPacketReceived(const CSipPacket& rPacket)
{
    const bool bInvite = rPacket.IsRequest(eSIP_METHOD_INVITE);
    const bool bMine =
        rPacket.GetFirstWord(eHDR_CALL_ID) != m_tokCallId.View() ? false
        : m_eDialog != EDialog::eNONE || (bInvite && m_pstInitialInvite != nullptr)
            ? BelongsToDialog(rPacket)
            : FindForwardablePacket(rPacket) != nullptr || (rPacket.IsResponse() && m_pstInitialInvite != nullptr);
    if (!bMine)
    {
        return resFE_INVALID_STATE;
    }
    const auto context = GetFromContext<ISipContext>();
    const JxResult res = context->ReceivePacket(rPacket);
    return JxFailed(res) && res != resFE_DUPLICATE ? resFE_FAIL : resS_OK;
}

} // namespace JxTech
