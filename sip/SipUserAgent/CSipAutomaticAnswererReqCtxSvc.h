#pragma once

#include "ECom/CEComPtr.h"
#include "SipCore/CSipReqCtxCoreSvc.h"
#include "SipCore/ISipContext.h"

#include <functional>

namespace JxTech
{

// Owns one received request that a service refuses, and answers it. It lives as long as the request.
class CSipAutomaticAnswererReqCtxSvc final : public CSipReqCtxCoreSvc
{
public:
    // Called when the answer was given, with the opaque value of the request.
    using COnAnswered = std::function<void(void* pOpaque, const CSipPacket& rRequest)>;

    // The service is given by any of its interfaces. Without a reason the usual one is sent; it must outlive the
    // answer.
    CSipAutomaticAnswererReqCtxSvc(IEComUnknown* pSvc, uint16_t uStatusCode, const char* pszReason,
                                   std::unique_ptr<CHeaderList> pExtraHeaders, COnAnswered onAnswered);

    JxResult HandlePacket(const CSipPacket& rRequest) override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rRequest) override;
    void ClearEvent(ISipRequestContext&, void*) override {}
    JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest, uint16_t uStatusCode,
                          const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;
    JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rResponse) override;
    void OnRequestCancelled(ISipRequestContext&, const CSipPacket&) override {}

    unsigned AddRcsRef() override { return ++m_uReferences; }
    unsigned ReleaseRcsRef() override;

private:
    ~CSipAutomaticAnswererReqCtxSvc() = default;

    const CEComPtr<IPrivateSipContext> m_context;
    const uint16_t m_uStatusCode;
    const char* const m_pszReason;
    std::unique_ptr<CHeaderList> m_pExtraHeaders;
    const COnAnswered m_onAnswered;
    unsigned m_uReferences = 0;
};

// Why a service refuses a received request, and what it answers.
struct SSipRefusal
{
    uint16_t m_uStatusCode = 0; // 0: it does not.
    JxResult m_res = resS_OK;
    unsigned m_uMaxRetryAfterSec = 0;  // The peer may try again in so many seconds, or less. 0: it is not told.
    const char* m_pszReason = nullptr; // Null: the usual one.
};
// Of a request whose sender does not tell the one address where it is reached.
SSipRefusal FindContactRefusal(const CSipPacket& rRequest);

// The owner of a refused request. The function is called when it was answered.
CReqCtxCoreSvcPtr MakeSipRefuser(
    IEComUnknown* pSvc, const SSipRefusal& rstRefusal,
    std::function<void(void* pOpaque, const CSipPacket& rRequest, JxResult resReason)> onRefused);

// Answers a request that no service is to see.
void AnswerAutomatically(IEComUnknown* pSvc, const CSipPacket& rRequest, uint16_t uStatusCode, const char* pszReason);

} // namespace JxTech
