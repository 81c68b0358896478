#include "SipCoreSvc/CSipCoreOutputControllingSvc.h"

#include "SipCore/ISipRequestContext.h"

#include <algorithm>

namespace JxTech
{

JxResult CSipCoreOutputControllingSvc::SetManager(ISipCoreOutputControllingMgr* pMgr)
{
    if (pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipCoreOutputControllingSvc>,
                 "CSipCoreOutputControllingSvc(%p)::SetManager-manager cannot be NULL", this);
        return resFE_INVALID_ARGUMENT;
    }
    m_pMgr = pMgr;
    return resS_OK;
}

JxResult CSipCoreOutputControllingSvc::UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket)
{
    if (m_pMgr == nullptr)
    {
        return resS_OK;
    }
    // The manager may give the context up meanwhile.
    const CEComPtr<ISipRequestContext> reqCtx = CEComPtr<ISipRequestContext>::Share(&rReqCtx);
    bool bAsynchronous = false;
    JxResult res = resFE_FAIL;
    m_pMgr->EvPacketToSend(this, rReqCtx.GetOpaque(), &rReqCtx, rPacket, bAsynchronous, res);
    if (bAsynchronous)
    {
        m_vecWaiting.push_back(reqCtx);
        return resSW_SIPCORE_WAIT_ASYNC_RESPONSE;
    }
    return JxSucceeded(res) ? resS_OK : resFE_SIPCORE_PACKET_UPDATE_FAILED;
}

JxResult CSipCoreOutputControllingSvc::PacketAsynchronouslyUpdated(ISipRequestContext* pReqCtx, CSipPacket* pPacket,
                                                                   JxResult res)
{
    if (m_vecWaiting.empty())
    {
        return resFE_INVALID_STATE;
    }
    const auto it = std::find_if(m_vecWaiting.begin(), m_vecWaiting.end(),
                                 [&](const auto& rWaiting) { return rWaiting.Get() == pReqCtx; });
    if (it == m_vecWaiting.end() || pPacket == nullptr)
    {
        JxTrace2(
            nullptr, g_stSipNode<CSipCoreOutputControllingSvc>,
            "CSipCoreOutputControllingSvc(%p)::PacketAsynchronouslyUpdated-this packet was not given by the service.",
            this);
        return resFE_INVALID_ARGUMENT;
    }
    const CEComPtr<ISipRequestContext> reqCtx = std::move(*it);
    m_vecWaiting.erase(it);
    reqCtx->ContinueUpdatePacket(res, *pPacket);
    return resS_OK;
}

} // namespace JxTech
