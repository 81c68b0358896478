#include "SipUserAgent/Sessions/CSipReplacesSvc.h"

#include "SipCore/CSipCoreEventList.h"
#include "SipCore/CSipDialogMatcherList.h"
#include "SipUserAgent/ISipUserAgentSvc.h"
#include "SipUserAgent/SipExtensions.h"
#include "SipUserAgent/SipOwnedRequests.h"

namespace JxTech
{

JxResult CSipReplacesSvc::UpdatePacket(ISipRequestContext&, CSipPacket& rPacket)
{
    const ESipMethod eMethod = rPacket.GetMethod();
    const bool bSuccess = rPacket.IsResponse() && rPacket.GetStatusLine()->GetClass() == eSIP_STATUS_CLASS_SUCCESS;
    if (eMethod == eSIP_METHOD_INVITE ? rPacket.IsRequest() || bSuccess : eMethod == eSIP_METHOD_OPTIONS && bSuccess)
    {
        AddSipOptionTag(rPacket.GetHeaderList(), eHDR_SUPPORTED, "replaces");
    }
    return resS_OK;
}

void CSipReplacesSvc::OnPacketReceived(ISipRequestContext&, const CSipPacket& rPacket, CSipCoreEventList& rEvents)
{
    if (rPacket.IsRequest(eSIP_METHOD_INVITE) && rPacket.GetHeaderList().Get(eHDR_REPLACES) != nullptr)
    {
        rEvents.AddEvent(nullptr, this, false);
    }
}

void CSipReplacesSvc::CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rInvite)
{
    void* pOpaque = rReqCtx.GetOpaque();
    CEComPtr<ISipUserAgentSvc> replaced;
    const SSipRefusal stRefusal = FindReplaced(rInvite, replaced);
    if (stRefusal.m_uStatusCode == 0)
    {
        const bool bEarlyOnly = rInvite.GetHeaderList().Get(eHDR_REPLACES)->GetParam("early-only") != nullptr;
        m_pMgr->EvReplacesMatched(*this, *replaced, bEarlyOnly, rInvite, pOpaque);
        rReqCtx.SetOpaque(pOpaque);
        return;
    }

    GetSipEventControl<ISipServerEventControl>(rReqCtx)->SendResponse(stRefusal.m_uStatusCode, nullptr, nullptr,
                                                                      nullptr);
    if (m_pMgr != nullptr)
    {
        m_pMgr->EvReplacesFailed(*this, pOpaque, rInvite, stRefusal.m_res);
    }
}

SSipRefusal CSipReplacesSvc::FindReplaced(const CSipPacket& rInvite, CEComPtr<ISipUserAgentSvc>& rReplaced) const
{
    const CEComPtr<ISipDialogMatcher> matcher = GetFromContext<ISipDialogMatcher>();
    const CSipDialogMatcherList* const pDialogs = matcher ? matcher->GetDialogMatcherList() : nullptr;
    if (pDialogs == nullptr || m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipReplacesSvc>,
                 "CSipReplacesSvc(%p)::CallEvent-Uninitialized dialog matcher list (%p) or manager (%p)", this,
                 pDialogs, m_pMgr);
        return {500, resFE_INVALID_STATE};
    }
    const CSipHeader& rReplaces = *rInvite.GetHeaderList().Get(eHDR_REPLACES);
    if (rReplaces.GetNbNextHeaders() > 0)
    {
        JxTrace2(nullptr, g_stSipNode<CSipReplacesSvc>,
                 "CSipReplacesSvc(%p)::CallEvent-received INVITE (%p) contains more than one Replaces header", this,
                 &rInvite);
        return {400, resFE_INVALID_ARGUMENT};
    }
    const CToken* const ptokToTag = rReplaces.GetParam("to-tag");
    const CToken* const ptokFromTag = rReplaces.GetParam("from-tag");
    if (ptokToTag == nullptr || ptokFromTag == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipReplacesSvc>,
                 "CSipReplacesSvc(%p)::CallEvent-missing \"%s\" parameter in  Replaces header", this,
                 ptokToTag == nullptr ? "to-tag" : "from-tag");
        return {400, resFE_INVALID_ARGUMENT};
    }

    for (const CEComPtr<ISipDialogMatcher>& rMatcher : pDialogs->GetDialogMatchers(rReplaces.GetValue().View()))
    {
        CEComPtr<ISipUserAgentSvc> userAgent;
        userAgent.QueryFrom(rMatcher.Get());
        if (!userAgent || userAgent->GetState() != ISipUserAgentSvc::eESTABLISHED ||
            userAgent->GetRemoteTag().View() != ptokFromTag->View() ||
            userAgent->GetLocalTag().View() != ptokToTag->View())
        {
            continue;
        }
        if (rReplaced)
        {
            JxTrace2(nullptr, g_stSipNode<CSipReplacesSvc>,
                     "CSipReplacesSvc(%p)::CallEvent-Received Replaces header matches more than one dialog", this);
            return {481, resFE_FAIL};
        }
        rReplaced = userAgent;
    }
    if (!rReplaced)
    {
        JxTrace2(nullptr, g_stSipNode<CSipReplacesSvc>,
                 "CSipReplacesSvc(%p)::CallEvent-Replaces header does not match any active dialog", this);
        return {481, resFE_FAIL};
    }
    return {};
}

} // namespace JxTech
