#include "SipTransport/CSipTransportSvc.h"

#include "Basic/JxAssert.h"
#include "SipTransport/CSipClientSocket.h"

namespace JxTech
{

void CSipTransportSvc::ReceivedFromNetwork(const CSipPacket* pPacket, CSipClientSocket* pSource)
{
    if (m_pUpperSvc != nullptr)
    {
        m_pUpperSvc->ReceivedFromNetwork(pPacket, pSource);
    }
}

JxResult CSipTransportSvc::SendToNetwork(const CSipPacket& rPacket, CSipClientSocket* pSocket, ISipTransportUser* pUser,
                                         void* pOpaque)
{
    if (m_pLowerSvc != nullptr)
    {
        return m_pLowerSvc->SendToNetwork(rPacket, pSocket, pUser, pOpaque);
    }
    if (!JX_ASSERT(pSocket != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    CBlob blob;
    rPacket.Serialize(blob);
    pSocket->Send(rPacket, blob, pUser, pOpaque);
    return resS_OK;
}

void CSipTransportSvc::SocketConnected(CSipClientSocket& rSocket)
{
    if (m_pUpperSvc != nullptr)
    {
        m_pUpperSvc->SocketConnected(rSocket);
    }
}

void CSipTransportSvc::SocketAccepted(std::unique_ptr<CSipClientSocket> pSocket)
{
    if (m_pUpperSvc != nullptr)
    {
        m_pUpperSvc->SocketAccepted(std::move(pSocket));
    }
}

void CSipTransportSvc::SocketError(CSipClientSocket& rSocket, JxResult res)
{
    if (m_pUpperSvc != nullptr)
    {
        m_pUpperSvc->SocketError(rSocket, res);
    }
}

void CSipTransportSvc::SocketClosed(CSipClientSocket& rSocket, ISipTransportObserver::EClosureType eClosureType)
{
    if (m_pUpperSvc != nullptr)
    {
        m_pUpperSvc->SocketClosed(rSocket, eClosureType);
    }
}

void CSipTransportSvc::ServerSocketError(CSipServerSocket& rSocket, JxResult res)
{
    if (m_pUpperSvc != nullptr)
    {
        m_pUpperSvc->ServerSocketError(rSocket, res);
    }
}

void CSipTransportSvc::ServerSocketClosed(CSipServerSocket& rSocket)
{
    if (m_pUpperSvc != nullptr)
    {
        m_pUpperSvc->ServerSocketClosed(rSocket);
    }
}

JxResult CSipTransportSvc::Initialize(CSipTransportSvc* pLowerSvc, CSipTransportSvc* pUpperSvc)
{
    if (pLowerSvc == nullptr && pUpperSvc == nullptr)
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipTransportSvc,
                 "CSipTransportSvc(%p)::Initialize-Missing parameters for proper service initialization", this);
        return resFE_SIPTRANSPORT_MISSING_PARAMETERS;
    }
    m_pLowerSvc = pLowerSvc;
    m_pUpperSvc = pUpperSvc;
    return resS_OK;
}

JxResult CSipTransportSvc::Shutdown(ISipTransportUser* pUser, void* pOpaque)
{
    const JxResult res = SpecificShutdown(pUser, pOpaque);
    return m_pLowerSvc != nullptr ? JxRGetWorstOf(m_pLowerSvc->Shutdown(pUser, pOpaque), res) : res;
}

} // namespace JxTech
