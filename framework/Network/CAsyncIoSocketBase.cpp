#include "Network/CAsyncIoSocketBase.h"

namespace JxTech
{

JxResult CAsyncIoSocketBase::SetAsyncClientSocketMgr(IAsyncClientSocketMgr* pMgr)
{
    return OnThread([&] {
        m_pClientMgr = pMgr;
        return resS_OK;
    });
}

JxResult CAsyncIoSocketBase::SetAsyncIoSocketMgr(IAsyncIoSocketMgr* pMgr)
{
    return OnThread([&] {
        // What has arrived before there was a manager is reported to it.
        const JxResult res = EnableEvents(eSOCKET_READABLE);
        if (JxSucceeded(res))
        {
            m_pIoMgr = pMgr;
        }
        return res;
    });
}

JxResult CAsyncIoSocketBase::GetPeerAddress(CSocketAddr* pPeerAddress)
{
    return OnThread([&] {
        if (pPeerAddress == nullptr || m_pSocket == nullptr)
        {
            return Refuse("GetPeerAddress", pPeerAddress == nullptr ? resFE_INVALID_ARGUMENT : resFE_INVALID_STATE);
        }
        return IoSocket().GetPeerAddress(pPeerAddress);
    });
}

JxResult CAsyncIoSocketBase::Recv(uint8_t* puData, unsigned uSize, unsigned* puReceived)
{
    return OnThread([&] {
        if (puData == nullptr || puReceived == nullptr)
        {
            return Refuse("Recv", resFE_INVALID_ARGUMENT);
        }
        if (!IsConnected())
        {
            return Refuse("Recv", resFE_INVALID_STATE);
        }
        *puReceived = 0;
        return FinishRecv(IoSocket().Recv(puData, uSize, puReceived), uSize, puReceived);
    });
}

JxResult CAsyncIoSocketBase::Send(const uint8_t* puData, unsigned uSize, unsigned* puSent)
{
    return OnThread([&] {
        if (puData == nullptr || puSent == nullptr)
        {
            return Refuse("Send", resFE_INVALID_ARGUMENT);
        }
        if (!IsConnected())
        {
            return Refuse("Send", resFE_INVALID_STATE);
        }
        return FinishSend(IoSocket().Send(puData, uSize, puSent), uSize, puSent);
    });
}

JxResult CAsyncIoSocketBase::FinishSend(JxResult res, unsigned uSize, unsigned* puSent)
{
    if (res == resFE_TAVIKFW_NET_SOCK_WOULDBLOCK)
    {
        *puSent = 0;
        res = resS_OK;
    }
    return JxSucceeded(res) && *puSent < uSize ? EnableEvents(eSOCKET_WRITABLE) : res;
}

} // namespace JxTech
