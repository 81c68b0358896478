#include "SipUserAgent/Subscriptions/CSipTransferSvc07.h"

#include "Basic/JxAssert.h"
#include "SipUserAgent/ISipUserAgentSvc.h"
#include "SipUserAgent/SipUserAgentResults.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// Calls are transferred, to somebody who can be called.
bool IsAcceptable(const CNameAddr& rReferTo)
{
    const CSipUri* const pUri = rReferTo.GetSipUri();
    const CToken* const ptokMethod = pUri == nullptr ? nullptr : pUri->GetParam("method");
    return pUri != nullptr && (ptokMethod == nullptr || *ptokMethod == "INVITE");
}

bool IsAcceptable(const CSipHeader* pReferTo)
{
    return pReferTo != nullptr && IsAcceptable(pReferTo->GetNameAddr());
}

// Whether a proxy that was called by this name has recorded its route by its IP address. The port tells, unless another
// proxy stands before it.
bool IsNameOfProxy(const CHostPort& rName, const CHostPort& rProxy, const CSipHeader* pFirstRoute)
{
    const CSipUri* const pFirst = pFirstRoute != nullptr ? pFirstRoute->GetNameAddr().GetSipUri() : nullptr;
    const auto isAddress = [](const CHostPort& r) { return r.IsIpv4Address() || r.IsIpv6Reference(); };
    return isAddress(rProxy) && !isAddress(rName) && rProxy.GetPort() == rName.GetPort() &&
           (pFirst == nullptr || pFirst->GetHostPort().GetHost() == rName.GetHost());
}

// An address may lack the port and transport that whoever is reached there has named: the peer itself, or its proxy.
// Who only had the address would try UDP. A proxy that goes by its host alone is left to be found as usual.
void AddNextHopDetails(CSipUri& rAddress, const ISipUserAgentSvc& rDialog)
{
    const CSipHeader* const pRoute = rDialog.GetEstablishedRoute();
    const auto* const pNextHop =
        dynamic_cast<const CSipUri*>(pRoute != nullptr ? pRoute->GetNameAddr().GetUri() : rDialog.GetCurrentTarget());
    CHostPort& rHostPort = rAddress.GetHostPort();
    if (pNextHop == nullptr || (pRoute != nullptr && rHostPort.GetPort() == 0) ||
        (pNextHop->GetHostPort().GetHost() != rHostPort.GetHost() &&
         !(pRoute != nullptr && IsNameOfProxy(rHostPort, pNextHop->GetHostPort(), rDialog.GetPreloadedRoute()))))
    {
        return;
    }
    rAddress.SetSecure(rAddress.IsSecure() || pNextHop->IsSecure());
    rHostPort.SetPort(pNextHop->GetHostPort().GetPort());
    if (const CToken* const ptokTransport = pNextHop->GetParam("transport"))
    {
        rAddress.SetParam("transport", *ptokTransport);
    }
}

CSipStatusLine MakeStatusLine(uint16_t uCode)
{
    return {uCode, CString()};
}

} // namespace

CSipTransferSvc07::CSipTransferSvc07(IEComUnknown* pOuterIEComUnknown) : CSipManagedSvc(pOuterIEComUnknown)
{
    m_referee.SetManager(this);
    m_referrer.SetManager(this);
}

JxResult CSipTransferSvc07::ClearCoreSvc()
{
    CSipManagedSvc::ClearCoreSvc();
    m_offerReqCtx.Reset();
    m_finalStatusReqCtx.Reset();
    return JxRGetWorstOf(m_referee.ClearCoreSvc(), m_referrer.ClearCoreSvc());
}

// Requests of the peer

ESipOwnerConfidenceLevel CSipTransferSvc07::GetOwnerConfidenceLevel(const CSipPacket& rPacket)
{
    if (rPacket.IsRequest(eSIP_METHOD_REFER))
    {
        return IsBeingTransferred() || !IsAcceptable(rPacket.GetHeaderList().Get(eHDR_REFER_TO)) ? eEXPECTED_ERROR
                                                                                                 : eCERTAIN;
    }
    return std::min(m_referrer.GetOwnerConfidenceLevel(rPacket), m_referee.GetOwnerConfidenceLevel(rPacket));
}

CReqCtxCoreSvcPtr CSipTransferSvc07::GetOwnerInstance(const CSipPacket& rPacket)
{
    return rPacket.IsRequest(eSIP_METHOD_NOTIFY) ? m_referrer.GetOwnerInstance(rPacket)
                                                 : m_referee.GetOwnerInstance(rPacket);
}

CReqCtxCoreSvcPtr CSipTransferSvc07::GetReqCtxCoreSvc(const CSipPacket& rPacket, ESipDirection eDirection)
{
    const bool bDecides = rPacket.IsRequest(eSIP_METHOD_REFER) ||
                          (rPacket.IsRequest(eSIP_METHOD_NOTIFY) &&
                           GetSipSubscriptionState(rPacket.GetHeaderList()) == ESipSubscriptionState::eTERMINATED);
    return eDirection == ESipDirection::eRECEIVED && bDecides ? CReqCtxCoreSvcPtr(this) : CReqCtxCoreSvcPtr();
}

JxResult CSipTransferSvc07::UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rResponse)
{
    if (!rResponse.IsFinalResponse())
    {
        return resS_OK;
    }
    const bool bAccepted = rResponse.GetStatusLine()->GetClass() == eSIP_STATUS_CLASS_SUCCESS;
    if (&rReqCtx == m_offerReqCtx.Get())
    {
        m_offerReqCtx.Reset();
        m_bTransfereeActive = bAccepted;
    }
    else if (&rReqCtx == m_finalStatusReqCtx.Get())
    {
        m_finalStatusReqCtx.Reset();
        m_eTransferor = bAccepted ? ETransferor::eIDLE : m_eTransferor;
    }
    return resS_OK;
}

// This side transfers

JxResult CSipTransferSvc07::Transfer(void* pOpaque, const CNameAddr& rReferTo,
                                     std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                                     CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransferSvc07>,
                 "CSipTransferSvc07(%p)::Transfer-REFER cannot be sent when manager was not set", this);
        return resFE_INVALID_STATE;
    }
    if (m_eTransferor == ETransferor::eAWAITING_REPORT)
    {
        JxTrace2(
            nullptr, g_stSipNode<CSipTransferSvc07>,
            "CSipTransferSvc07(%p)::Transfer-REFER cannot be sent there is already a transfer managed as a transferor",
            this);
        return resFE_INVALID_STATE;
    }
    if (!IsAcceptable(rReferTo))
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransferSvc07>,
                 "CSipTransferSvc07(%p)::Transfer-REFER cannot be sent because URI type is not supported.", this);
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res =
        m_referrer.Refer(rReferTo, pOpaque, std::move(pExtraHeaders), std::move(pBody), m_uSentReferId, rTransaction);
    m_eTransferor = JxSucceeded(res) ? ETransferor::eAWAITING_REPORT : ETransferor::eIDLE;
    return res;
}

JxResult CSipTransferSvc07::Transfer(void* pOpaque, ISipUserAgentSvc* pReplaced,
                                     std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                                     CEComPtr<ISipClientTransaction>& rTransaction, bool bUseRemoteAddr)
{
    rTransaction.Reset();
    if (pReplaced == nullptr || pReplaced->GetState() != ISipUserAgentSvc::eESTABLISHED)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransferSvc07>,
                 "CSipTransferSvc07(%p)::Transfer-attended transfer cannot be done because ISipUserAgentSvc to use is "
                 "NULL or is in the wrong state.",
                 this);
        return resFE_INVALID_ARGUMENT;
    }
    CNameAddr referTo = bUseRemoteAddr                             ? pReplaced->GetRemoteAddr()
                        : pReplaced->GetCurrentTarget() != nullptr ? CNameAddr(*pReplaced->GetCurrentTarget())
                                                                   : CNameAddr();
    CSipUri* const pUri = referTo.GetSipUri();
    if (pUri == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransferSvc07>,
                 "CSipTransferSvc07(%p)::Transfer-attended transfer cannot be done because Transfer Target URI type is "
                 "not SIP or SIPS.",
                 this);
        return resFE_INVALID_ARGUMENT;
    }

    if (bUseRemoteAddr)
    {
        AddNextHopDetails(*pUri, *pReplaced);
    }

    // As the other party sees its dialog with this side.
    auto pReplaces = std::make_unique<CSipHeader>(eHDR_REPLACES);
    pReplaces->GetValue() = pReplaced->GetCallId().GetValue();
    pReplaces->SetParam("to-tag", pReplaced->GetRemoteTag());
    pReplaces->SetParam("from-tag", pReplaced->GetLocalTag());
    if (pUri->GetHeaderList() == nullptr)
    {
        pUri->SetHeaderList(std::make_unique<CHeaderList>());
    }
    pUri->GetHeaderList()->ReplaceHeaderTypeWith(std::move(pReplaces));
    return Transfer(pOpaque, referTo, std::move(pExtraHeaders), std::move(pBody), rTransaction);
}

void CSipTransferSvc07::EvReferRequestProgress(ISipReferrerSvc&, ISipClientEventControl& rControl, unsigned,
                                               const CSipPacket& rResponse)
{
    m_pMgr->EvReferProvisional(*this, rControl, rResponse);
}

void CSipTransferSvc07::EvReferRequestSuccess(ISipReferrerSvc&, ISipClientEventControl& rControl, unsigned,
                                              const CSipPacket& rResponse)
{
    m_pMgr->EvReferAccepted(*this, rControl, rResponse);
}

void CSipTransferSvc07::EvReferRequestFailure(ISipReferrerSvc&, ISipClientEventControl& rControl, unsigned,
                                              const CSipPacket& rResponse)
{
    m_eTransferor = ETransferor::eIDLE;
    m_pMgr->EvReferFailure(*this, rControl, rResponse);
}

void CSipTransferSvc07::EvReferStatus(ISipReferrerSvc&, ISipServerEventControl& rControl, unsigned uReferId,
                                      ESubscriptionState eState, const CSipStatusLine& rStatusLine,
                                      const CHeaderList* pFragmentHeaders, const CSipPacket& rNotify)
{
    if (m_eTransferor == ETransferor::eIDLE || uReferId != m_uSentReferId)
    {
        rControl.SendResponse(200, "OK", nullptr, nullptr); // Of a transfer that is over.
        return;
    }
    if (eState != eTERMINATED)
    {
        m_pMgr->EvReferProgress(*this, rControl, eState, rStatusLine, pFragmentHeaders, rNotify);
        return;
    }
    m_finalStatusReqCtx.QueryFrom(&rControl);
    m_pMgr->EvReferFinalStatus(*this, rControl, rStatusLine, pFragmentHeaders, rNotify);
}

void CSipTransferSvc07::EvInvalidNotify(ISipReferrerSvc&, void* pOpaque, const CSipPacket& rNotify, JxResult resReason)
{
    EvInvalidRequest(m_referee, pOpaque, rNotify, resReason);
}

void CSipTransferSvc07::EvExpired(ISipReferrerSvc&, unsigned uReferId)
{
    if (m_eTransferor != ETransferor::eIDLE && uReferId == m_uSentReferId)
    {
        m_eTransferor = ETransferor::eEXPIRED;
        m_pMgr->EvReferExpired(*this, uReferId);
    }
}

// The subscriptions of referrals are never refreshed.
void CSipTransferSvc07::EvSubscribeProgress(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                                            const CSipPacket& rResponse)
{
    EvSubscribeFailure(rSvc, rControl, uReferId, rResponse);
}

void CSipTransferSvc07::EvSubscribeSuccess(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                                           const CSipPacket& rResponse)
{
    EvSubscribeFailure(rSvc, rControl, uReferId, rResponse);
}

void CSipTransferSvc07::EvIntervalTooSmall(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, uint32_t,
                                           unsigned uReferId, const CSipPacket& rResponse)
{
    EvSubscribeFailure(rSvc, rControl, uReferId, rResponse);
}

void CSipTransferSvc07::EvSubscribeFailure(ISipReferrerSvc&, ISipClientEventControl& rControl, unsigned,
                                           const CSipPacket&)
{
    JX_ASSERT(false);
    rControl.ClearClientEvents();
}

// This side is transferred

void CSipTransferSvc07::EvReferred(ISipRefereeSvc&, ISipServerEventControl& rControl, uint64_t uReferId,
                                   const CNameAddr& rReferTo, const CSipPacket& rRefer)
{
    if (m_pMgr == nullptr)
    {
        rControl.SendResponse(500, "Internal Server Error", nullptr, nullptr);
        return;
    }
    void* const pOpaque = rControl.GetOpaque();
    if (IsBeingTransferred())
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransferSvc07>,
                 "CSipTransferSvc07(%p)::EvReferred-REFER received while there is a transfer", this);
        rControl.SendResponse(491, "Request Pending", nullptr, nullptr);
        m_pMgr->EvInvalidTransferRequest(*this, pOpaque, rRefer, resFE_SIPUSERAGENT_REQUEST_PENDING);
        return;
    }
    if (!IsAcceptable(rReferTo))
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransferSvc07>,
                 "CSipTransferSvc07(%p)::EvReferred-REFER received with an unsupported URI type", this);
        rControl.SendResponse(488, "Unsupported Refer-To URI Scheme", nullptr, nullptr);
        m_pMgr->EvInvalidTransferRequest(*this, pOpaque, rRefer, resFE_SIPUSERAGENT_UNSUPPORTED_URI_SCHEME);
        return;
    }
    m_uReceivedReferId = uReferId;
    m_offerReqCtx.QueryFrom(&rControl);
    m_pMgr->EvTransferOffered(*this, rControl, rReferTo, rRefer);
}

void CSipTransferSvc07::EvSubscriptionRefreshed(ISipRefereeSvc&, ISipServerEventControl& rControl, uint64_t, uint32_t,
                                                const CSipPacket&)
{
    rControl.SendResponse(200, "OK", nullptr, nullptr);
}

void CSipTransferSvc07::EvUnsubscribed(ISipRefereeSvc&, ISipServerEventControl& rControl, uint64_t uReferId,
                                       const CSipPacket& rSubscribe)
{
    rControl.SendResponse(200, "OK", nullptr, nullptr);
    if (m_bTransfereeActive && uReferId == m_uReceivedReferId)
    {
        m_pMgr->EvFinalStatusRequired(*this, &rSubscribe);
    }
}

void CSipTransferSvc07::EvExpired(ISipRefereeSvc&, uint64_t uReferId)
{
    if (m_bTransfereeActive && uReferId == m_uReceivedReferId)
    {
        m_pMgr->EvFinalStatusRequired(*this, nullptr);
    }
}

void CSipTransferSvc07::EvInvalidRequest(ISipRefereeSvc&, void* pOpaque, const CSipPacket& rRequest, JxResult resReason)
{
    if (m_pMgr != nullptr)
    {
        m_pMgr->EvInvalidTransferRequest(*this, pOpaque, rRequest, resReason);
    }
}

void CSipTransferSvc07::EvNotifyProgress(ISipRefereeSvc&, ISipClientEventControl& rControl, uint64_t uReferId,
                                         const CSipPacket& rResponse)
{
    TellReport(&ISipTransferMgr07::EvStatusReportProgress, rControl, uReferId, rResponse);
}

void CSipTransferSvc07::EvNotifySuccess(ISipRefereeSvc&, ISipClientEventControl& rControl, uint64_t uReferId,
                                        const CSipPacket& rResponse)
{
    TellReport(&ISipTransferMgr07::EvStatusReportSuccess, rControl, uReferId, rResponse);
}

void CSipTransferSvc07::EvNotifyFailure(ISipRefereeSvc&, ISipClientEventControl& rControl, uint64_t uReferId,
                                        const CSipPacket& rResponse)
{
    TellReport(&ISipTransferMgr07::EvStatusReportFailure, rControl, uReferId, rResponse);
}

void CSipTransferSvc07::TellReport(ReportEvent pfnEvent, ISipClientEventControl& rControl, uint64_t uReferId,
                                   const CSipPacket& rResponse)
{
    if (uReferId != m_uReceivedReferId)
    {
        rControl.ClearClientEvents(); // Of a transfer that is over.
        return;
    }
    (m_pMgr->*pfnEvent)(*this, rControl, rResponse);
}

// Reports

JxResult CSipTransferSvc07::CheckReport(const char* pszOperation) const
{
    if (m_bTransfereeActive && m_pMgr != nullptr)
    {
        return resS_OK;
    }
    JxTrace2(nullptr, g_stSipNode<CSipTransferSvc07>, "CSipTransferSvc07(%p)::%s-NOTIFY cannot be sent when %s", this,
             pszOperation, m_bTransfereeActive ? "manager is not set" : "there is no transfer");
    return resFE_INVALID_STATE;
}

JxResult CSipTransferSvc07::ReportProgress(ISipNotifierSvc::ESubscriptionState eState, uint32_t uExpirationSec,
                                           const CSipStatusLine& rStatusLine, void* pOpaque,
                                           std::unique_ptr<CHeaderList> pExtraHeaders,
                                           CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    const JxResult res = CheckReport("ReportProgressStatusHelper");
    return JxFailed(res) ? res
                         : m_referee.SendReferralStatus(m_uReceivedReferId, eState, uExpirationSec, rStatusLine,
                                                        nullptr, pOpaque, std::move(pExtraHeaders), rTransaction);
}

JxResult CSipTransferSvc07::ReportEnd(ISipNotifierSvc::ETerminationReason eReason, uint32_t uRetryAfterSec,
                                      const CSipStatusLine& rStatusLine, void* pOpaque,
                                      std::unique_ptr<CHeaderList> pExtraHeaders,
                                      CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    if (const JxResult res = CheckReport("ReportFinalStatusHelper"); JxFailed(res))
    {
        return res;
    }
    const JxResult res = m_referee.SendFinalReferralStatus(m_uReceivedReferId, eReason, uRetryAfterSec, rStatusLine,
                                                           nullptr, pOpaque, std::move(pExtraHeaders), rTransaction);
    m_bTransfereeActive = JxFailed(res);
    return res;
}

JxResult CSipTransferSvc07::ReportTryingStatus(void* pOpaque, uint32_t uExpirationSec,
                                               std::unique_ptr<CHeaderList> pExtraHeaders,
                                               CEComPtr<ISipClientTransaction>& rTransaction)
{
    return ReportProgress(ISipNotifierSvc::ePENDING, uExpirationSec, MakeStatusLine(100), pOpaque,
                          std::move(pExtraHeaders), rTransaction);
}

JxResult CSipTransferSvc07::ReportProgressStatus(void* pOpaque, uint32_t uExpirationSec,
                                                 const CSipStatusLine& rStatusLine,
                                                 std::unique_ptr<CHeaderList> pExtraHeaders,
                                                 CEComPtr<ISipClientTransaction>& rTransaction)
{
    return ReportProgress(ISipNotifierSvc::eACTIVE, uExpirationSec, rStatusLine, pOpaque, std::move(pExtraHeaders),
                          rTransaction);
}

JxResult CSipTransferSvc07::ReportDeclinedStatus(void* pOpaque, ISipNotifierSvc::ETerminationReason eReason,
                                                 uint32_t uRetryAfterSec, std::unique_ptr<CHeaderList> pExtraHeaders,
                                                 CEComPtr<ISipClientTransaction>& rTransaction)
{
    return ReportEnd(eReason, uRetryAfterSec, MakeStatusLine(603), pOpaque, std::move(pExtraHeaders), rTransaction);
}

JxResult CSipTransferSvc07::ReportUnavailableStatus(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                                    CEComPtr<ISipClientTransaction>& rTransaction)
{
    return ReportFinalStatus(pOpaque, MakeStatusLine(503), std::move(pExtraHeaders), rTransaction);
}

JxResult CSipTransferSvc07::ReportFinalStatus(void* pOpaque, const CSipStatusLine& rStatusLine,
                                              std::unique_ptr<CHeaderList> pExtraHeaders,
                                              CEComPtr<ISipClientTransaction>& rTransaction)
{
    return ReportEnd(ISipNotifierSvc::eNORESOURCE, 0, rStatusLine, pOpaque, std::move(pExtraHeaders), rTransaction);
}

} // namespace JxTech
