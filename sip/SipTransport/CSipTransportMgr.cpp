#include "SipTransport/CSipTransportMgr.h"

#include "Basic/JxAssert.h"
#include "SipTransport/CSipConnectionSvc.h"
#include "SipTransport/CSipParserSvc.h"
#include "SipTransport/SipStackGlobals.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr unsigned uSERVICE_COUNT = 2;

std::optional<CVector<CString>> CopyAliases(const CVector<CString>* pvecstrAliases)
{
    return pvecstrAliases != nullptr ? std::optional(*pvecstrAliases) : std::nullopt;
}

const CVector<CString>* GetAliases(const std::optional<CVector<CString>>& rvecstrAliases)
{
    return rvecstrAliases ? &*rvecstrAliases : nullptr;
}

} // namespace

JxResult CSipTransportMgr::Initialize()
{
    if (m_pConnectionSvc != nullptr || g_pTransportThread == nullptr)
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipTransportMgr,
                 "CSipTransportMgr(%p)::Initialize-Missing initialization parameters.", this);
        return resFE_SIPTRANSPORT_MISSING_PARAMETERS;
    }
    m_pConnectionSvc = new CSipConnectionSvc;
    m_pParserSvc = new CSipParserSvc;
    m_uPendingServices = uSERVICE_COUNT;
    CSipTransportSvc::Initialize(m_pConnectionSvc, nullptr);
    JxResult res = Activate(g_pTransportThread);
    if (JxSucceeded(res))
    {
        res = m_pConnectionSvc->Initialize(m_pParserSvc, this, *m_pParserSvc);
    }
    return JxSucceeded(res) ? m_pParserSvc->Initialize(nullptr, m_pConnectionSvc) : res;
}

// Runs a command on the transport thread. The user hears what it answers, unless that is nothing.
template <typename TCommand>
void CSipTransportMgr::Execute(ISipTransportUser* pUser, void* pOpaque, TCommand command)
{
    JxResult res = resFE_SIPTRANSPORT_SHUTTING_DOWN;
    if (!m_bShuttingDown)
    {
        res = PostToThread([this, pUser, pOpaque, command = std::move(command)] {
            const std::optional<JxResult> resCommand = m_bShuttingDown ? resFE_SIPTRANSPORT_SHUTTING_DOWN : command();
            if (resCommand)
            {
                TellUser(pUser, *resCommand, pOpaque);
            }
        });
    }
    if (JxFailed(res))
    {
        TellUser(pUser, res, pOpaque);
    }
}

void CSipTransportMgr::ConnectA(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport,
                                const CString& rstrPeerHostName, ISipTransportUser* pUser, void* pOpaque,
                                unsigned uConnectionId)
{
    Execute(pUser, pOpaque,
            [=, this, localAddr = rLocalAddr, peerAddr = rPeerAddr, strPeerHostName = rstrPeerHostName] {
                return std::optional(
                    m_pConnectionSvc->Connect(localAddr, peerAddr, eTransport, strPeerHostName, uConnectionId));
            });
}

void CSipTransportMgr::DisconnectA(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                   ESipTransport eTransport, ISipTransportUser* pUser, void* pOpaque,
                                   unsigned uConnectionId)
{
    Execute(pUser, pOpaque, [=, this, localAddr = rLocalAddr, peerAddr = rPeerAddr] {
        return std::optional(m_pConnectionSvc->Disconnect(localAddr, peerAddr, eTransport, uConnectionId));
    });
}

JxResult CSipTransportMgr::GetLocalPortS(CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                         ESipTransport eTransport, unsigned uConnectionId)
{
    if (m_bShuttingDown || m_pConnectionSvc == nullptr)
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipTransportMgr,
                 "CSipTransportMgr(%p)::GetLocalPortS-Already shutting down.", this);
        return resFE_SIPTRANSPORT_SHUTTING_DOWN;
    }
    return OnThread([&] {
        return m_bShuttingDown ? resFE_SIPTRANSPORT_SHUTTING_DOWN
                               : m_pConnectionSvc->GetLocalPort(rLocalAddr, rPeerAddr, eTransport, uConnectionId);
    });
}

JxResult CSipTransportMgr::ListenA(ESipTransport eTransport, const CSocketAddr& rLocalAddr, ISipTransportUser* pUser,
                                   void* pOpaque)
{
    const JxResult res = m_bShuttingDown ? resFE_INVALID_STATE : resS_OK;
    Execute(pUser, pOpaque, [=, this, localAddr = rLocalAddr] {
        // The socket reports a success when its port is bound.
        const JxResult resListen = m_pConnectionSvc->ListenOnNetwork(eTransport, localAddr, pUser, pOpaque);
        return JxFailed(resListen) ? std::optional(resListen) : std::nullopt;
    });
    return res;
}

void CSipTransportMgr::StopListeningA(ESipTransport eTransport, const CSocketAddr& rLocalAddr, ISipTransportUser* pUser,
                                      void* pOpaque)
{
    Execute(pUser, pOpaque, [=, this, localAddr = rLocalAddr] {
        return std::optional(m_pConnectionSvc->StopListeningOnNetwork(eTransport, localAddr));
    });
}

void CSipTransportMgr::SendA(const CSipPacket& rPacket, ISipTransportUser* pUser, void* pOpaque)
{
    Execute(pUser, pOpaque, [=, this, pPacket = CSipPacketPtr::Share(&rPacket)] {
        // The socket tells the user about everything that has reached it.
        const JxResult res = m_pLowerSvc->SendToNetwork(*pPacket, nullptr, pUser, pOpaque);
        return res != resS_OK ? std::optional(res) : std::nullopt;
    });
}

void CSipTransportMgr::ReinjectPacketA(const CSipPacket& rPacket)
{
    Execute(nullptr, nullptr, [this, pPacket = CSipPacketPtr::Share(&rPacket)] {
        OfferToObservers(*pPacket);
        return std::optional(resS_OK);
    });
}

void CSipTransportMgr::AddListenAddressA(const CString& rstrAddress, uint16_t uPort,
                                         const CVector<CString>* pvecstrAliases)
{
    Execute(nullptr, nullptr, [this, strAddress = rstrAddress, uPort, vecstrAliases = CopyAliases(pvecstrAliases)] {
        m_pParserSvc->AddListenAddress(strAddress, uPort, GetAliases(vecstrAliases));
        return std::optional(resS_OK);
    });
}

void CSipTransportMgr::RemoveListenAddressA(const CString& rstrAddress, uint16_t uPort,
                                            const CVector<CString>* pvecstrAliases)
{
    Execute(nullptr, nullptr, [this, strAddress = rstrAddress, uPort, vecstrAliases = CopyAliases(pvecstrAliases)] {
        m_pParserSvc->RemoveListenAddress(strAddress, uPort, GetAliases(vecstrAliases));
        return std::optional(resS_OK);
    });
}

// Observers

void CSipTransportMgr::AddObserverA(ISipTransportObserver* pObserver, unsigned uPosition)
{
    if (pObserver != nullptr &&
        (m_bShuttingDown || JxFailed(PostToThread([=, this] { AddObserver(pObserver, uPosition); }))))
    {
        pObserver->EvObserverRemoved();
    }
}

void CSipTransportMgr::AddObserver(ISipTransportObserver* pObserver, unsigned uPosition)
{
    if (m_bShuttingDown)
    {
        pObserver->EvObserverRemoved();
        return;
    }
    m_vecObservers.insert(uPosition == eFIRST ? m_vecObservers.begin() : m_vecObservers.end(), pObserver);
}

void CSipTransportMgr::RemoveObserverA(ISipTransportObserver* pObserver)
{
    if (!m_bShuttingDown)
    {
        PostToThread([=, this] { RemoveObserver(pObserver); });
    }
}

void CSipTransportMgr::RemoveObserver(ISipTransportObserver* pObserver)
{
    const auto it = std::ranges::find(m_vecObservers, pObserver);
    if (!m_bShuttingDown && it != m_vecObservers.end())
    {
        m_vecObservers.erase(it);
        pObserver->EvObserverRemoved();
    }
}

template <typename TCall>
void CSipTransportMgr::ForEachObserver(TCall call)
{
    // An observer may cause another one to go.
    for (size_t u = 0; u < m_vecObservers.size(); ++u)
    {
        call(*m_vecObservers[u]);
    }
}

void CSipTransportMgr::OfferToObservers(const CSipPacket& rPacket)
{
    bool bHandled = false;
    ForEachObserver([&](ISipTransportObserver& rObserver) {
        bHandled = rObserver.EvPacketReceived(rPacket, bHandled) == resS_OK || bHandled;
    });
}

void CSipTransportMgr::ReceivedFromNetwork(const CSipPacket* pPacket, CSipClientSocket*)
{
    if (JX_ASSERT(pPacket != nullptr))
    {
        OfferToObservers(*pPacket);
    }
}

void CSipTransportMgr::SocketConnected(CSipClientSocket& rSocket)
{
    ForEachObserver([&](ISipTransportObserver& rObserver) {
        rObserver.EvConnectionEstablished(rSocket.GetLocalAddr(), rSocket.GetPeerAddr(), rSocket.GetTransport());
    });
}

void CSipTransportMgr::SocketError(CSipClientSocket& rSocket, JxResult res)
{
    ForEachObserver([&](ISipTransportObserver& rObserver) {
        rObserver.EvTransportError(res, rSocket.GetLocalAddr(), rSocket.GetPeerAddr(), rSocket.GetTransport());
    });
}

void CSipTransportMgr::SocketClosed(CSipClientSocket& rSocket, ISipTransportObserver::EClosureType eClosureType)
{
    ForEachObserver([&](ISipTransportObserver& rObserver) {
        rObserver.EvConnectionClosed(rSocket.GetLocalAddr(), rSocket.GetPeerAddr(), rSocket.GetTransport(),
                                     eClosureType);
    });
}

// Shutdown

void CSipTransportMgr::ShutdownA(ISipTransportUser* pUser, void* pOpaque)
{
    if (m_bShuttingDown)
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipTransportMgr,
                 "CSipTransportMgr(%p)::ShutdownA-Already shutting down.", this);
        TellUser(pUser, resFE_SIPTRANSPORT_SHUTTING_DOWN, pOpaque);
        return;
    }
    if (const JxResult res = PostToThread([=, this] { InternalShutdown(pUser, pOpaque); }); JxFailed(res))
    {
        TellUser(pUser, res, pOpaque);
    }
}

void CSipTransportMgr::InternalShutdown(ISipTransportUser* pUser, void* pOpaque)
{
    if (m_bShuttingDown.exchange(true))
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipTransportMgr,
                 "CSipTransportMgr(%p)::InternalShutdownA-Already shutting down.", this);
        TellUser(pUser, resFE_SIPTRANSPORT_SHUTTING_DOWN, pOpaque);
        return;
    }
    m_pShutdownUser = pUser;
    m_pShutdownOpaque = pOpaque;
    JX_ASSERT(Shutdown(this, nullptr) == resS_OK);
}

void CSipTransportMgr::EvCommandResult(JxResult, void*)
{
    if (m_uPendingServices == 0)
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipTransportMgr,
                 "CSipTransportMgr(%p)::EvCommandResult-received extra EvCommandResult.", this);
        return;
    }
    if (--m_uPendingServices == 0)
    {
        RemoveAllObservers();
        // The service that tells this is still at work.
        PostToThread([this] { EndShutdown(); });
    }
}

void CSipTransportMgr::RemoveAllObservers()
{
    while (!m_vecObservers.empty())
    {
        ISipTransportObserver* pLast = m_vecObservers.back();
        m_vecObservers.pop_back();
        pLast->EvObserverRemoved();
    }
}

void CSipTransportMgr::EndShutdown()
{
    m_pLowerSvc = nullptr;
    std::exchange(m_pConnectionSvc, nullptr)->Release();
    std::exchange(m_pParserSvc, nullptr)->Release();
    TellUser(m_pShutdownUser, resS_OK, m_pShutdownOpaque);
}

} // namespace JxTech
