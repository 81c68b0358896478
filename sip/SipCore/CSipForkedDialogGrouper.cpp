/*
 * Sorts the packets that one request brings by their remote tag and hands each to the context of
 * its dialog. Activate stores the identifiers that packets must match. OnPacketReceived leaves the
 * first dialog to the originator context, asks the manager for a context when a new tag appears,
 * which comes back through ContextCreated, and passes later packets to the context already known.
 * The first 2xx starts a timer; when that fires, or when a failure follows an early dialog,
 * TerminateGrouper releases the contexts and ends the dialogs still pending. A failure code from
 * OnPacketReceived mostly means that the packet is left to the caller.
 */
#include "SipCore/CSipForkedDialogGrouper.h"

#include "Basic/JxAssert.h"
#include "SipCore/SipCoreResults.h"
#include "SipTransaction/CSipTransaction.h"
#include "SipTransaction/SipFollowUps.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint16_t uREQUEST_TIMEOUT = 408;

// The peer puts its own tag into From when it sends a request, and into To when it answers one.
std::optional<std::string_view> GetRemoteTag(const CSipPacket& rPacket)
{
    return rPacket.GetTag(rPacket.IsRequest() ? eHDR_FROM : eHDR_TO);
}

bool IsProvisional(const CSipPacket& rPacket)
{
    return rPacket.IsResponse() && rPacket.GetStatusLine()->GetClass() == eSIP_STATUS_CLASS_PROVISIONAL;
}

bool IsSuccess(const CSipPacket& rPacket)
{
    return rPacket.IsResponse() && rPacket.GetStatusLine()->GetClass() == eSIP_STATUS_CLASS_SUCCESS;
}

// Everything from 3xx up: a redirection makes no dialog either, so it ends the group like a 486
// does.
bool IsFailure(const CSipPacket& rPacket)
{
    return rPacket.IsResponse() && rPacket.GetStatusLine()->GetClass() > eSIP_STATUS_CLASS_SUCCESS;
}

} // namespace

CSipForkedDialogGrouper::CSipForkedDialogGrouper(ISipForkedDialogGrouperMgr& rMgr,
                                                 IPrivateSipContext& rOriginatorContext,
                                                 const CToken* ptokCreatingMethod)
    : m_rMgr(rMgr), m_originatorContext(CEComPtr<IPrivateSipContext>::Share(&rOriginatorContext))
{
    if (ptokCreatingMethod != nullptr)
    {
        m_tokCreatingMethod = *ptokCreatingMethod;
    }
}

CSipForkedDialogGrouper::~CSipForkedDialogGrouper() = default;

bool CSipForkedDialogGrouper::IsActiveFor(const CSipPacket& rRequest) const
{
    // An empty Call-ID means that Activate has not stored anything yet.
    if (!m_originatorContext || m_tokCallId.IsEmpty())
    {
        return false;
    }
    if (m_initialRequest)
    {
        if (m_eState != EState::eNO_FINAL_RESPONSE || !m_vecDialogs.empty())
        {
            JxTrace2(nullptr, g_stSipNode<CSipForkedDialogGrouper>,
                     "CSipForkedDialogGrouper(%p)::IsActiveFor- This object already received responses (%i, %zu, %zu)!",
                     this, static_cast<int>(m_eState), m_vecDialogs.size(),
                     static_cast<size_t>(std::ranges::count_if(m_vecDialogs, &SDialog::m_bPending)));
            return false;
        }
        // The packet object itself is compared, not its content; a request sent anew as another
        // packet is recognised only after FollowRequest.
        return m_initialRequest.Get() == &rRequest;
    }
    // When received requests are grouped, any request of the same Call-ID and local tag counts,
    // whatever packet it is.
    return rRequest.GetFirstWord(eHDR_CALL_ID) == m_tokCallId.View() &&
           rRequest.GetTag(eHDR_FROM) == m_tokLocalTag.View();
}

JxResult CSipForkedDialogGrouper::Activate(const CSipPacket& rRequest)
{
    if (!m_originatorContext)
    {
        JxTrace2(nullptr, g_stSipNode<CSipForkedDialogGrouper>,
                 "CSipForkedDialogGrouper(%p)::Activate- originator context has been cleared.", this);
        return resFE_INVALID_STATE;
    }
    const std::string_view callId = rRequest.GetFirstWord(eHDR_CALL_ID);
    const std::string_view sequenceNumber = rRequest.GetFirstWord(eHDR_CSEQ);
    const std::optional<std::string_view> tag = rRequest.GetTag(eHDR_FROM);
    // Must be read before the method is stored below, since the token is then filled in both
    // modes. From there on m_initialRequest tells them apart: it is set only when responses are
    // grouped.
    const bool bGroupsResponses = m_tokCreatingMethod.IsEmpty();
    if (!rRequest.IsRequest() || callId.empty() || !tag || (bGroupsResponses && sequenceNumber.empty()))
    {
        JxTrace2(nullptr, g_stSipNode<CSipForkedDialogGrouper>,
                 "CSipForkedDialogGrouper(%p)::Activate- Missing or invalid CSeq, Call-ID or From in %p.", this,
                 &rRequest);
        return resFE_INVALID_ARGUMENT;
    }

    if (bGroupsResponses)
    {
        m_initialRequest = CSipPacketPtr::Share(&rRequest);
        m_tokSequenceNumber = CString(sequenceNumber);
        m_tokCreatingMethod = rRequest.GetRequestLine()->GetMethodToken();
    }
    m_tokCallId = CString(callId);
    m_tokLocalTag = CString(*tag);
    if (JxFailed(m_originatorContext->SetForkedDialogGrouper(shared_from_this())))
    {
        JxTrace2(nullptr, g_stSipNode<CSipForkedDialogGrouper>,
                 "CSipForkedDialogGrouper(%p)::Activate- Failed to set grouper on %p.", this,
                 m_originatorContext.Get());
        return resFE_FAIL;
    }
    return resS_OK;
}

void CSipForkedDialogGrouper::FollowRequest(const CSipPacket& rRequest)
{
    // Only the branch is read from the new packet. Call-ID, local tag and CSeq number stay those
    // stored by Activate, so the new packet must still carry them, or its answers will not match.
    if (m_initialRequest)
    {
        m_initialRequest = CSipPacketPtr::Share(&rRequest);
    }
}

bool CSipForkedDialogGrouper::DoIdentifiersMatch(const CSipPacket& rPacket) const
{
    const CSipHeader* pCSeq = rPacket.GetHeaderList().Get(eHDR_CSEQ);
    // The local tag stands in From of a response to our request, but in To of a request from the
    // peer. The method comes from the CSeq, as in "1 INVITE", because a response has no method of
    // its own.
    return rPacket.GetFirstWord(eHDR_CALL_ID) == m_tokCallId.View() &&
           rPacket.GetTag(m_initialRequest ? eHDR_FROM : eHDR_TO) == m_tokLocalTag.View() && pCSeq != nullptr &&
           pCSeq->GetSecondValue().View() == m_tokCreatingMethod.View();
}

bool CSipForkedDialogGrouper::MatchResponse(const CSipPacket& rResponse) const
{
    // After a failure nothing matches any more; after a 2xx only further 2xx do, so a late 180 or
    // 486 is refused. The CSeq number keeps attempts apart: an answer to "2 INVITE" is not for a
    // group that was activated with "1 INVITE".
    if (!m_initialRequest || !DoIdentifiersMatch(rResponse) || m_eState == EState::eFAILED ||
        (m_eState == EState::eSUCCEEDED && !IsSuccess(rResponse)) ||
        rResponse.GetFirstWord(eHDR_CSEQ) != m_tokSequenceNumber.View())
    {
        return false;
    }
    const CSipHeader* pVia = rResponse.GetHeaderList().Get(eHDR_VIA, nullptr, 1);
    const CSipHeader* pOwnVia = m_initialRequest->GetHeaderList().Get(eHDR_VIA, nullptr, 1);
    if (pVia == nullptr || pOwnVia == nullptr)
    {
        // True only if both are missing; a Via on one side alone is no match.
        return pVia == pOwnVia;
    }
    const CToken* ptokBranch = pVia->GetParam("branch");
    const CToken* ptokOwnBranch = pOwnVia->GetParam("branch");
    return ptokBranch != nullptr && ptokOwnBranch != nullptr && *ptokBranch == *ptokOwnBranch;
}

bool CSipForkedDialogGrouper::MatchPacket(const CSipPacket& rPacket) const
{
    // A 100 comes from the next hop and makes no dialog, so it is left to the request.
    return rPacket.IsResponse() ? rPacket.GetStatusLine()->GetCode() != 100 && MatchResponse(rPacket)
                                : !m_initialRequest && DoIdentifiersMatch(rPacket);
}

// The pointer leads into the vector and is invalid once an entry is added or removed. Don't keep
// it across a call to the manager or to a context.
CSipForkedDialogGrouper::SDialog* CSipForkedDialogGrouper::FindDialog(const CString& rstrRemoteTag)
{
    const auto it = std::ranges::find_if(m_vecDialogs, [&](const SDialog& rstDialog) {
        return rstDialog.m_strRemoteTag.CaseInsCmp(rstrRemoteTag.CStr()) == 0;
    });
    return it == m_vecDialogs.end() ? nullptr : &*it;
}

JxResult CSipForkedDialogGrouper::OnPacketReceived(const CSipPacket& rPacket)
{
    const std::optional<std::string_view> remoteTag = GetRemoteTag(rPacket);
    // Without a remote tag a packet cannot be assigned to a dialog. A failure may lack it, because
    // it ends the whole group anyway.
    if (!MatchPacket(rPacket) || (!remoteTag && !IsFailure(rPacket)))
    {
        return resFE_FAIL;
    }
    // The calls below may make the contexts drop their references on the group; this one keeps it
    // alive until the return.
    const std::shared_ptr<CSipForkedDialogGrouper> pSelf = shared_from_this();
    const CString strRemoteTag(remoteTag.value_or(""));

    if (m_vecDialogs.empty())
    {
        return OnFirstPacket(rPacket, strRemoteTag);
    }
    // No 2xx can have come before, since MatchResponse refuses failures after one. After 180 from
    // tags a and b, a 486 therefore ends both early dialogs.
    if (IsFailure(rPacket))
    {
        TerminateGrouper(&rPacket);
        return resS_OK;
    }

    const SDialog* pstDialog = FindDialog(strRemoteTag);
    if (pstDialog == nullptr)
    {
        // Without the originator there is no context to derive a new one from. A request is left
        // to others, while a response goes on, as its 2xx must still start the timer.
        if (!m_originatorContext && rPacket.IsRequest())
        {
            return resFE_FAIL;
        }
        // Entries whose context was cleared count as well. With 32 entries, the packet of a 33rd
        // tag is taken and goes nowhere.
        if (m_originatorContext && m_vecDialogs.size() < uMAX_DIALOGS)
        {
            // The temporary pointer holds the context during the call, even if ContextCleared
            // resets the member meanwhile.
            m_rMgr.EvNewForkedDialog(pSelf, rPacket, *CEComPtr<IPrivateSipContext>(m_originatorContext));
        }
        if (IsSuccess(rPacket))
        {
            OnSuccess(strRemoteTag); // Also without a context for it: the request has no other end any more.
        }
        return resS_OK;
    }
    // Copied, because OnSuccess and HandlePacket follow and the entry may change or vanish during
    // the latter.
    const CEComPtr<IPrivateSipContext> context = pstDialog->m_context;
    // An early response of the first dialog is a matter of the request that is still under way.
    const bool bOwnResponse =
        rPacket.IsResponse() && m_eState == EState::eNO_FINAL_RESPONSE && context.Get() == m_originatorContext.Get();
    // Has to come after bOwnResponse, which depends on the state changed here. The first 2xx of
    // the first dialog is thus still left to its request, while a repeated one finds eSUCCEEDED
    // and goes to HandlePacket.
    if (IsSuccess(rPacket))
    {
        OnSuccess(strRemoteTag); // Also when nobody wants the dialog any more: the others wait no longer than this.
    }
    if (!context)
    {
        return resS_OK;
    }
    if (!bOwnResponse && JxFailed(context->HandlePacket(rPacket)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipForkedDialogGrouper>,
                 "CSipForkedDialogGrouper(%p)::OnPacketReceived- Error %p failed to handle packet %p", this,
                 context.Get(), &rPacket);
        return resFE_FAIL;
    }
    return bOwnResponse ? resFE_FAIL : resS_OK;
}

JxResult CSipForkedDialogGrouper::OnFirstPacket(const CSipPacket& rPacket, const CString& rstrRemoteTag)
{
    // There is no dialog to end yet: the contexts are let go, and the request itself deals with
    // the failure.
    if (IsFailure(rPacket))
    {
        Abort();
        m_eState = EState::eFAILED;
        return resFE_FAIL;
    }
    const CEComPtr<IPrivateSipContext> originator = m_originatorContext;
    // A pending entry must have a context, as TerminateGrouper uses it without a check.
    // ContextCleared keeps to this by resetting both together.
    m_vecDialogs.push_back({rstrRemoteTag, originator, originator && IsProvisional(rPacket)});
    if (IsSuccess(rPacket))
    {
        OnSuccess(rstrRemoteTag);
    }
    // A first response is left to the request that it answers; only a first received request is
    // handed over here.
    if (rPacket.IsResponse() || !originator)
    {
        return resFE_FAIL;
    }
    originator->HandlePacket(rPacket);
    return resS_OK;
}

void CSipForkedDialogGrouper::OnSuccess(const CString& rstrRemoteTag)
{
    // There may be no entry, if the manager made no context or the group was full.
    if (SDialog* pstDialog = FindDialog(rstrRemoteTag); pstDialog != nullptr)
    {
        pstDialog->m_bPending = false;
    }
    // Only the first 2xx starts the timer; later ones do not prolong the wait of the early
    // dialogs.
    if (m_eState == EState::eNO_FINAL_RESPONSE)
    {
        m_eState = EState::eSUCCEEDED;
        m_timer.Start(CSipTransaction::ms_uTimeoutTimerMs);
    }
}

JxResult CSipForkedDialogGrouper::ContextCreated(ISipContext& rNewContext, const CSipPacket& rPacket, void* pOpaque)
{
    const std::shared_ptr<CSipForkedDialogGrouper> pSelf = shared_from_this();
    const std::optional<std::string_view> remoteTag = GetRemoteTag(rPacket);
    if (!remoteTag)
    {
        JxTrace2(nullptr, g_stSipNode<CSipForkedDialogGrouper>,
                 "CSipForkedDialogGrouper(%p)::ContextCreated-Invalid packet (%p)", this, &rPacket);
        return resFE_INVALID_ARGUMENT;
    }
    const CString strRemoteTag(*remoteTag);
    // Keeps the remote tags unique, on which FindDialog relies.
    if (FindDialog(strRemoteTag) != nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipForkedDialogGrouper>,
                 "CSipForkedDialogGrouper(%p)::ContextCreated-Dialog already exist (%p)", this, &rPacket);
        return resFE_DUPLICATE;
    }
    CEComPtr<IPrivateSipContext> context;
    context.QueryFrom(&rNewContext);
    if (!JX_ASSERT(context.Get() != nullptr) || JxFailed(context->SetForkedDialogGrouper(pSelf)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipForkedDialogGrouper>,
                 "CSipForkedDialogGrouper(%p)::ContextCreated-unable to set grouper in context (%p)", this,
                 &rNewContext);
        return resFE_INVALID_ARGUMENT;
    }

    // The context may be given up while it takes the packet: it is known before.
    m_vecDialogs.push_back({strRemoteTag, context, IsProvisional(rPacket)});
    if (IsSuccess(rPacket))
    {
        OnSuccess(strRemoteTag);
    }
    // The manager's value can be read through GetCurrentOpaque only while the context takes its
    // first packet.
    m_pCurrentOpaque = pOpaque;
    const JxResult res = context->HandlePacket(rPacket);
    m_pCurrentOpaque = nullptr;
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipForkedDialogGrouper>,
                 "CSipForkedDialogGrouper(%p)::ContextCreated-context (%p) failed to handle packet (%p)", this,
                 context.Get(), &rPacket);
        // Searched by context, since the vector may have changed during HandlePacket. With the
        // entry gone, the next packet of this tag counts as that of a new dialog.
        std::erase_if(m_vecDialogs,
                      [&](const SDialog& rstDialog) { return rstDialog.m_context.Get() == context.Get(); });
        Detach(*context);
    }
    return res;
}

void CSipForkedDialogGrouper::ContextCleared(IPrivateSipContext& rContext)
{
    const std::shared_ptr<CSipForkedDialogGrouper> pSelf = shared_from_this();
    // The entry stays, without its context. Were it removed, the next packet of this dialog would
    // make the manager create a context again.
    for (SDialog& rstDialog : m_vecDialogs)
    {
        if (rstDialog.m_context.Get() == &rContext)
        {
            rstDialog.m_context.Reset();
            rstDialog.m_bPending = false;
        }
    }
    if (m_originatorContext.Get() == &rContext)
    {
        m_originatorContext.Reset();
    }
    Detach(rContext);
}

void CSipForkedDialogGrouper::Detach(IPrivateSipContext& rContext)
{
    if (rContext.GetForkedDialogGrouper().get() == this) // Not that of another request.
    {
        rContext.SetForkedDialogGrouper(nullptr);
    }
}

void CSipForkedDialogGrouper::Abort()
{
    ReleaseContexts();
}

std::vector<CSipForkedDialogGrouper::SDialog> CSipForkedDialogGrouper::ReleaseContexts()
{
    const std::shared_ptr<CSipForkedDialogGrouper> pSelf = shared_from_this();
    m_timer.Stop();
    // Emptied before any context is called, so that nothing coming back from there meets a
    // half-released list. The returned copy keeps the contexts alive for TerminateGrouper.
    std::vector<SDialog> vecDialogs = std::exchange(m_vecDialogs, {});
    for (const SDialog& rstDialog : vecDialogs)
    {
        if (rstDialog.m_context)
        {
            Detach(*rstDialog.m_context);
        }
    }
    if (const CEComPtr<IPrivateSipContext> originator = std::move(m_originatorContext); originator)
    {
        Detach(*originator);
    }
    return vecDialogs;
}

// The early dialogs get the final response of the others, or one made here.
void CSipForkedDialogGrouper::TerminateGrouper(const CSipPacket* pFinalResponse)
{
    const std::shared_ptr<CSipForkedDialogGrouper> pSelf = shared_from_this();
    // Set before the contexts hear anything, so that MatchResponse refuses whatever arrives from
    // now on.
    m_eState = EState::eFAILED;
    const std::vector<SDialog> vecDialogs = ReleaseContexts();
    // Grouped requests have no final response to wait for, and dialogs that had their 2xx are left
    // as they are.
    if (!m_initialRequest || std::ranges::none_of(vecDialogs, &SDialog::m_bPending))
    {
        return;
    }

    CSipPacketPtr answer = CSipPacketPtr::Share(pFinalResponse);
    // The timer passes null. Example: 180 from tag a, then 200 from tag b; when the timer fires, a
    // is still pending and gets the 408, while b is only detached.
    if (!answer)
    {
        const CNewSipPacketPtr timeout = MakeLocalResponse(*m_initialRequest, uREQUEST_TIMEOUT);
        CSipHeader* pTo = timeout->GetHeaderList().Get(eHDR_TO);
        if (CGenParamList* pParamList = pTo == nullptr ? nullptr : pTo->InternalGetParamList(); pParamList != nullptr)
        {
            pParamList->Remove("tag"); // It belongs to none of the dialogs.
            pTo->RemoveRawHeader();
        }
        answer = timeout;
    }
    for (const SDialog& rstDialog : vecDialogs)
    {
        if (rstDialog.m_bPending && JxFailed(rstDialog.m_context->HandlePacket(*answer)))
        {
            JxTrace2(nullptr, g_stSipNode<CSipForkedDialogGrouper>,
                     "CSipForkedDialogGrouper(%p)::TerminateGrouper- Failed to handle packet %p in %p", this,
                     answer.Get(), rstDialog.m_context.Get());
        }
    }
}

} // namespace JxTech
