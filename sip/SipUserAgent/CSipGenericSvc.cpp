#include "SipUserAgent/CSipGenericSvc.h"

#include "SipUserAgent/CSipGenericReqCtxCoreSvc.h"

namespace JxTech
{

JxResult CSipGenericSvc::SendRequest(const CString& rstrMethod, void* pOpaque,
                                     std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                                     CEComPtr<ISipClientTransaction>& rTransaction)
{
    return SendRequest(pOpaque, CToken(CToken::eCS_SIP_HEADER, rstrMethod), std::move(pExtraHeaders), std::move(pBody),
                       nullptr, rTransaction, nullptr, nullptr, nullptr);
}

ESipOwnerConfidenceLevel CSipGenericSvc::GetOwnerConfidenceLevel(const CSipPacket& rPacket)
{
    return rPacket.IsRequest() && rPacket.GetMethod() != eSIP_METHOD_ACK ? ePOSSIBLE : eUNABLE;
}

CReqCtxCoreSvcPtr CSipGenericSvc::GetOwnerInstance(const CSipPacket&)
{
    return CReqCtxCoreSvcPtr(CSipGenericReqCtxCoreSvc::Create(*this, nullptr).Get());
}

CEComPtr<ISipRequestContext> CSipGenericSvc::CreateRequestContext(void* pOpaque, const CToken&)
{
    return CSipGenericReqCtxCoreSvc::Create(*this, pOpaque)->GetRequestContext();
}

} // namespace JxTech
