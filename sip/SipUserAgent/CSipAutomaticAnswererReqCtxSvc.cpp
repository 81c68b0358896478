#include "SipUserAgent/CSipAutomaticAnswererReqCtxSvc.h"

#include "Basic/JxAssert.h"
#include "Crypto/CSecurePrng.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipCore/ISipClientTransaction.h"
#include "SipUserAgent/SipOwnedRequests.h"
#include "SipUserAgent/SipUserAgentResults.h"

namespace JxTech
{

CSipAutomaticAnswererReqCtxSvc::CSipAutomaticAnswererReqCtxSvc(IEComUnknown* pSvc, uint16_t uStatusCode,
                                                               const char* pszReason,
                                                               std::unique_ptr<CHeaderList> pExtraHeaders,
                                                               COnAnswered onAnswered)
    : m_context([pSvc] {
          CEComPtr<IPrivateSipContext> context;
          JX_ASSERT(JxSucceeded(context.QueryFrom(pSvc)));
          return context;
      }()),
      m_uStatusCode(uStatusCode), m_pszReason(pszReason == nullptr ? g_szEMPTY_STRING : pszReason),
      m_pExtraHeaders(std::move(pExtraHeaders)), m_onAnswered(std::move(onAnswered))
{
}

unsigned CSipAutomaticAnswererReqCtxSvc::ReleaseRcsRef()
{
    const unsigned uLeft = --m_uReferences;
    if (uLeft == 0)
    {
        delete this;
    }
    return uLeft;
}

JxResult CSipAutomaticAnswererReqCtxSvc::HandlePacket(const CSipPacket& rRequest)
{
    const CEComPtr<ISipRequestContext> reqCtx = MakeSipRequestContext(m_context.Get(), this, nullptr);
    const JxResult res = ReceiveSipRequest(*reqCtx, m_context.Get(), rRequest);
    if (JxFailed(res) && res != resFE_DUPLICATE)
    {
        JxTrace2(nullptr, g_stSipNode<CSipAutomaticAnswererReqCtxSvc>,
                 "CSipAutomaticAnswererReqCtxSvc(%p)::HandlePacket-Failed to create server transaction for packet %p",
                 this, &rRequest);
    }
    return res;
}

void CSipAutomaticAnswererReqCtxSvc::OnPacketReceived(ISipRequestContext&, const CSipPacket&,
                                                      CSipCoreEventList& rEvents)
{
    rEvents.AddEvent(nullptr, this, false);
}

void CSipAutomaticAnswererReqCtxSvc::CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rRequest)
{
    const auto control = GetSipEventControl<ISipServerEventControl>(rReqCtx);
    if (JxSucceeded(control->SendResponse(m_uStatusCode, m_pszReason, std::move(m_pExtraHeaders), nullptr)) &&
        m_onAnswered)
    {
        m_onAnswered(control->GetOpaque(), rRequest);
    }
}

JxResult CSipAutomaticAnswererReqCtxSvc::SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest,
                                                      uint16_t uStatusCode, const char* pszReason,
                                                      std::unique_ptr<CHeaderList> pExtraHeaders,
                                                      std::unique_ptr<CSipMessageBody> pBody)
{
    const CNewSipPacketPtr response =
        CNewSipPacketPtr::Make(rRequest, uStatusCode, pszReason, CSipPacket::eDONT_COPY_RECORD_ROUTE,
                               std::move(pExtraHeaders), std::move(pBody));
    return SendSipResponse(rReqCtx, rRequest, *response,
                           {g_stSipNode<CSipAutomaticAnswererReqCtxSvc>, "CSipAutomaticAnswererReqCtxSvc", this});
}

JxResult CSipAutomaticAnswererReqCtxSvc::OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rResponse)
{
    return SendUpdatedSipPacket(rReqCtx, rResponse,
                                {g_stSipNode<CSipAutomaticAnswererReqCtxSvc>, "CSipAutomaticAnswererReqCtxSvc", this});
}

SSipRefusal FindContactRefusal(const CSipPacket& rRequest)
{
    JxResult res = resS_OK;
    const CSipHeader* const pContact = rRequest.GetHeaderList().Get(eHDR_CONTACT, &res);
    const bool bOne = pContact != nullptr && JxSucceeded(res) && pContact->GetNbNextHeaders() == 0 &&
                      pContact->GetNameAddr().GetUri() != nullptr;
    return bOne ? SSipRefusal()
                : SSipRefusal{400, resFE_SIPUSERAGENT_INVALID_CONTACT, 0,
                              "Missing, Erroneous or Multiple Contact header field(s)"};
}

CReqCtxCoreSvcPtr MakeSipRefuser(
    IEComUnknown* pSvc, const SSipRefusal& rstRefusal,
    std::function<void(void* pOpaque, const CSipPacket& rRequest, JxResult resReason)> onRefused)
{
    std::unique_ptr<CHeaderList> pHeaders;
    if (rstRefusal.m_uMaxRetryAfterSec != 0)
    {
        auto pRetryAfter = std::make_unique<CSipHeader>(eHDR_RETRY_AFTER);
        pRetryAfter->GetValue() = DrawRandom() % rstRefusal.m_uMaxRetryAfterSec + 1;
        pHeaders = std::make_unique<CHeaderList>();
        pHeaders->Insert(std::move(pRetryAfter));
    }
    return CReqCtxCoreSvcPtr(new CSipAutomaticAnswererReqCtxSvc(
        pSvc, rstRefusal.m_uStatusCode, rstRefusal.m_pszReason, std::move(pHeaders),
        [onRefused = std::move(onRefused), res = rstRefusal.m_res](void* pOpaque, const CSipPacket& rRequest) {
            onRefused(pOpaque, rRequest, res);
        }));
}

void AnswerAutomatically(IEComUnknown* pSvc, const CSipPacket& rRequest, uint16_t uStatusCode, const char* pszReason)
{
    const CReqCtxCoreSvcPtr pAnswerer(
        new CSipAutomaticAnswererReqCtxSvc(pSvc, uStatusCode, pszReason, nullptr, nullptr));
    pAnswerer->HandlePacket(rRequest);
}

} // namespace JxTech
