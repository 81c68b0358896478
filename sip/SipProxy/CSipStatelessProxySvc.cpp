#include "SipProxy/CSipStatelessProxySvc.h"

namespace JxTech
{

JxResult CSipStatelessProxySvc::HandlePacket(const CSipPacket& rPacket)
{
    if (!HasConfig("HandlePacket"))
    {
        return resFE_INVALID_STATE;
    }
    if (m_pMgr != nullptr)
    {
        rPacket.IsRequest() ? HandleRequest(rPacket) : HandleResponse(rPacket);
    }
    return resS_OK;
}

void CSipStatelessProxySvc::HandleRequest(const CSipPacket& rRequest)
{
    CNewSipPacketPtr updated;
    switch (CSipProxyHelper::ProcessReceivedRequest(*m_pConfig, rRequest, updated))
    {
    case CSipProxyHelper::eREQUEST_TO_FORWARD:
        m_pMgr->EvRequestToForward(this, rRequest, *updated);
        break;
    case CSipProxyHelper::eREQUEST_FOR_PROXY:
        m_pMgr->EvRequestForProxy(this, rRequest, *updated);
        break;
    case CSipProxyHelper::eTOO_MANY_HOPS:
        m_pMgr->EvTooManyHops(this, rRequest);
        break;
    }
}

void CSipStatelessProxySvc::HandleResponse(const CSipPacket& rResponse)
{
    CNewSipPacketPtr updated;
    if (CSipProxyHelper::ProcessReceivedResponse(*m_pConfig, rResponse, updated) != CSipProxyHelper::eINVALID_RESPONSE)
    {
        m_pMgr->EvResponseToForward(this, rResponse, *updated);
    }
}

JxResult CSipStatelessProxySvc::Forward(CSipPacket& rPacket, const char* pszOperation)
{
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipStatelessProxySvc>, "CSipStatelessProxySvc(%p)::%s-uninitialized manager",
                 this, pszOperation);
        return resFE_INVALID_STATE;
    }
    const CEComPtr<ISipRequestContext> reqCtx = MakeRequestContext(rPacket, ESipDirection::eSENT);
    if (!reqCtx)
    {
        JxTrace2(nullptr, g_stSipNode<CSipStatelessProxySvc>,
                 "CSipStatelessProxySvc(%p)::%s-unable to create request context", this, pszOperation);
        return resFE_FAIL;
    }
    const JxResult res = reqCtx->UpdatePacket(rPacket);
    return res == resS_OK ? reqCtx->SendPacketThroughTransport(rPacket) : res;
}

} // namespace JxTech
