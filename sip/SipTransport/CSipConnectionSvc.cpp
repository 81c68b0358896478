#include "SipTransport/CSipConnectionSvc.h"

#include "Basic/JxAssert.h"
#include "Kernel/CTimer.h"
#include "SipTransport/SipStackGlobals.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// Peers that will not let their connections close must not use up the descriptors.
constexpr unsigned uMAX_CONNECTIONS_PER_MAX_COUNT = 2;

template <typename TSockets, typename TSocket>
bool EraseSocket(TSockets& rSockets, const TSocket& rSocket)
{
    return std::erase_if(rSockets, [&](const auto& rpSocket) { return rpSocket.get() == &rSocket; }) != 0;
}

#define TRACE_ROUTE(format, localAddr, peerAddr, eTransport)                                                           \
    JxTrace2(nullptr, g_stSipStackSipTransportCSipConnectionSvc, format, this, (localAddr).GetAddress(true).CStr(),    \
             (localAddr).GetPort(), (peerAddr).GetAddress(true).CStr(), (peerAddr).GetPort(),                          \
             CSipTransportTools::ConvertTransportId(eTransport))

#define TRACE_LOCAL(format, localAddr, eTransport)                                                                     \
    JxTrace2(nullptr, g_stSipStackSipTransportCSipConnectionSvc, format, this, (localAddr).GetAddress(true).CStr(),    \
             (localAddr).GetPort(), CSipTransportTools::ConvertTransportId(eTransport))

#define TRACE_CONNECTIONS(format) JxTrace2(nullptr, g_stSipStackSipTransportCSipConnectionSvc, format, this)

} // namespace

JxResult CSipConnectionSvc::SetConnectionParameters(unsigned uTargetCount, unsigned uMaxCount,
                                                    unsigned uInactivityTimeoutS)
{
    if (uMaxCount < uTargetCount || uInactivityTimeoutS == 0)
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipConnectionSvc,
                 "CSipConnectionSvc(static)::SetConnectionParameters-Invalid connection parameters.");
        return resFE_SIPTRANSPORT_MISSING_PARAMETERS;
    }
    ms_stParameters = {uTargetCount, std::max(uMaxCount, 1u), uint64_t{uInactivityTimeoutS} * 1000};
    return resS_OK;
}

JxResult CSipConnectionSvc::Initialize(CSipTransportSvc* pLowerSvc, CSipTransportSvc* pUpperSvc,
                                       CSipTransportSvc& rNetworkSideSvc)
{
    if (!JX_ASSERT(g_pTransportThread != nullptr))
    {
        return resFE_INVALID_STATE;
    }
    JxResult res = Activate(g_pTransportThread);
    if (JxSucceeded(res))
    {
        res = CSipTransportSvc::Initialize(pLowerSvc, pUpperSvc);
    }
    if (JxSucceeded(res))
    {
        m_pNetworkSideSvc = &rNetworkSideSvc;
    }
    return res;
}

// Finding and opening connections

unsigned CSipConnectionSvc::SRoute::ComputeConnectionKey() const
{
    if (m_uConnectionId != 0)
    {
        return m_uConnectionId;
    }
    const std::span<const uint8_t> bytes = m_rPeerAddr.GetBytes();
    unsigned uKey = m_rPeerAddr.GetPort() + m_eTransport;
    for (size_t u = 0; u < bytes.size(); ++u)
    {
        uKey += unsigned{bytes[u]} << (24 - u % 4 * 8);
    }
    return uKey;
}

bool CSipConnectionSvc::IsOnRoute(const CSipClientSocket& rSocket, const SRoute& rstRoute) const
{
    const CSocketAddr& rLocalAddr = rstRoute.m_rLocalAddr;
    const bool bOfAnother =
        rstRoute.m_uOpener != 0 && rSocket.m_uOpener != 0 && rSocket.m_uOpener != rstRoute.m_uOpener;
    const bool bSamePeer = rSocket.GetPeerAddr() == rstRoute.m_rPeerAddr &&
                           rSocket.GetTransport() == rstRoute.m_eTransport && !rSocket.IsClosing() && !bOfAnother;
    if (!rLocalAddr.IsValidAddress())
    {
        return bSamePeer;
    }
    // An identifier names the connection, whoever its peer is.
    if (rstRoute.m_uConnectionId != 0 ? rSocket.GetConnectionId() != rstRoute.m_uConnectionId
                                      : rSocket.GetConnectionId() != 0 || !bSamePeer)
    {
        return false;
    }
    return rSocket.GetLocalAddr() == rLocalAddr ||
           (rLocalAddr.GetPort() == 0 && rSocket.GetLocalAddr().GetAddress(true) == rLocalAddr.GetAddress(true));
}

JxResult CSipConnectionSvc::FindClientConnection(const SRoute& rstRoute, CSipClientSocket*& rpSocket) const
{
    rpSocket = nullptr;
    const CSocketAddr& rLocalAddr = rstRoute.m_rLocalAddr;
    if (!rstRoute.m_rPeerAddr.IsValidAddress() || rstRoute.m_rPeerAddr.GetPort() == 0)
    {
        TRACE_CONNECTIONS("CSipConnectionSvc(%p)::GetClientConnection-Invalid peer address, cannot send packet.");
        return resFE_INVALID_ARGUMENT;
    }
    if (!rLocalAddr.IsValidAddress() && rLocalAddr.GetPort() != 0)
    {
        TRACE_CONNECTIONS(
            "CSipConnectionSvc(%p)::GetClientConnection-Specified local address is invalid for this method.");
        return resFE_INVALID_ARGUMENT;
    }
    const auto [itFirst, itEnd] = m_mapConnections.equal_range(rstRoute.ComputeConnectionKey());
    const auto it = std::find_if(itFirst, itEnd, [&](const auto& rPair) { return IsOnRoute(*rPair.second, rstRoute); });
    if (it != itEnd)
    {
        rpSocket = it->second.get();
    }
    else if (rLocalAddr.IsValidAddress() && rLocalAddr.GetPort() != 0)
    {
        rpSocket = FindListeningSocket(rLocalAddr, rstRoute.m_eTransport, true);
    }
    return rpSocket != nullptr ? resS_OK : resFE_TIMEOUT;
}

JxResult CSipConnectionSvc::OpenClientConnection(const SRoute& rstRoute, const CString& rstrPeerHostName,
                                                 CSipClientSocket*& rpSocket)
{
    if (m_bShuttingDown || !JX_ASSERT(m_pNetworkSideSvc != nullptr))
    {
        return resFE_SIPTRANSPORT_SHUTTING_DOWN;
    }
    auto pSocket = std::make_unique<CSipClientSocket>(*m_pNetworkSideSvc, rstRoute.m_eTransport);
    const JxResult res =
        pSocket->Connect(rstRoute.m_rLocalAddr, rstRoute.m_rPeerAddr, rstrPeerHostName, rstRoute.m_uConnectionId);
    if (JxSucceeded(res))
    {
        pSocket->m_uOpener = rstRoute.m_uOpener;
        rpSocket = &InsertClientConnection(std::move(pSocket));
    }
    return res;
}

unsigned CSipConnectionSvc::ComputeConnectionKey(const CSipClientSocket& rSocket)
{
    return SRoute{rSocket.GetLocalAddr(), rSocket.GetPeerAddr(), rSocket.GetTransport(), rSocket.GetConnectionId()}
        .ComputeConnectionKey();
}

CSipClientSocket& CSipConnectionSvc::InsertClientConnection(std::unique_ptr<CSipClientSocket> pSocket)
{
    const unsigned uKey = ComputeConnectionKey(*pSocket);
    return *m_mapConnections.emplace(uKey, std::move(pSocket))->second;
}

bool CSipConnectionSvc::EraseClientConnection(const CSipClientSocket& rSocket)
{
    const auto [itFirst, itEnd] = m_mapConnections.equal_range(ComputeConnectionKey(rSocket));
    const auto it = std::find_if(itFirst, itEnd, [&](const auto& rPair) { return rPair.second.get() == &rSocket; });
    if (it == itEnd)
    {
        return false;
    }
    m_mapConnections.erase(it);
    return true;
}

JxResult CSipConnectionSvc::SendToNetwork(const CSipPacket& rPacket, CSipClientSocket* pSocket,
                                          ISipTransportUser* pUser, void* pOpaque)
{
    JX_ASSERT(pSocket == nullptr);

    const SRoute stRoute{rPacket.GetLocalAddr(), rPacket.GetPeerAddr(), rPacket.GetTransport(),
                         rPacket.GetPersistentConnectionId(), rPacket.GetOpener()};
    JxResult res = FindClientConnection(stRoute, pSocket);
    if (res == resFE_TIMEOUT)
    {
        if (!rPacket.AreNewConnectionsAllowed())
        {
            TRACE_CONNECTIONS("CSipConnectionSvc(%p)::GetClientConnection-New connections are not allowed.");
            return res;
        }
        res = OpenClientConnection(stRoute, rPacket.GetNextHopUri().GetHostPort().GetHost(), pSocket);
        if (JxFailed(res))
        {
            TRACE_ROUTE("CSipConnectionSvc(%p)::GetClientConnection-Could not create a new client connection: %s:%u to "
                        "%s:%u over %s.",
                        stRoute.m_rLocalAddr, stRoute.m_rPeerAddr, stRoute.m_eTransport);
            return res;
        }
        InsertIntoLru(*pSocket);
    }
    if (JxFailed(res))
    {
        return res;
    }
    TouchConnection(*pSocket);
    return CSipTransportSvc::SendToNetwork(rPacket, pSocket, pUser, pOpaque);
}

void CSipConnectionSvc::ReceivedFromNetwork(const CSipPacket* pPacket, CSipClientSocket* pSource)
{
    if (JX_ASSERT(pSource != nullptr))
    {
        TouchConnection(*pSource);
        CSipTransportSvc::ReceivedFromNetwork(pPacket, pSource);
    }
}

// Connections that are kept

JxResult CSipConnectionSvc::Connect(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                    ESipTransport eTransport, const CString& rstrPeerHostName, unsigned uConnectionId)
{
    const SRoute stRoute{rLocalAddr, rPeerAddr, eTransport, uConnectionId};
    CSipClientSocket* pSocket = nullptr;
    JxResult res = FindClientConnection(stRoute, pSocket);
    if (JxSucceeded(res))
    {
        if (!pSocket->m_lruEntry)
        {
            TRACE_CONNECTIONS("CSipConnectionSvc(%p)::Connect-persistent connection already existing");
            return resFE_UNEXPECTED;
        }
        RemoveFromLru(*pSocket);
        ManageLruConnections();
        return pSocket->IsOpen() ? resS_OK : resS_SIPTRANSPORT_CONNECTION_PENDING;
    }
    if (res != resFE_TIMEOUT)
    {
        TRACE_CONNECTIONS("CSipConnectionSvc(%p)::Connect-Error when seeking connection.");
        return resFE_FAIL;
    }
    res = OpenClientConnection(stRoute, rstrPeerHostName, pSocket);
    if (JxFailed(res))
    {
        TRACE_LOCAL("CSipConnectionSvc(%p)::Connect-Could not add persistent connection for %s:%u over %s.", rLocalAddr,
                    eTransport);
        return res;
    }
    return resS_SIPTRANSPORT_CONNECTION_PENDING;
}

JxResult CSipConnectionSvc::Disconnect(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                       ESipTransport eTransport, unsigned uConnectionId)
{
    CSipClientSocket* pSocket = nullptr;
    if (rLocalAddr.GetPort() == 0)
    {
        TRACE_CONNECTIONS("CSipConnectionSvc(%p)::Disconnect-Invalid local address, port is 0");
    }
    else
    {
        FindClientConnection({rLocalAddr, rPeerAddr, eTransport, uConnectionId}, pSocket);
    }
    if (pSocket == nullptr)
    {
        TRACE_CONNECTIONS("CSipConnectionSvc(%p)::Disconnect-No socket to disconnect.");
        return resFE_FAIL;
    }
    if (!pSocket->IsClosing())
    {
        pSocket->Close();
    }
    return resS_OK;
}

JxResult CSipConnectionSvc::GetLocalPort(CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                         ESipTransport eTransport, unsigned uConnectionId)
{
    CSipClientSocket* pSocket = nullptr;
    if (JxFailed(FindClientConnection({rLocalAddr, rPeerAddr, eTransport, uConnectionId}, pSocket)))
    {
        TRACE_CONNECTIONS("CSipConnectionSvc(%p)::GetLocalPort-No such connection.");
        return resFE_FAIL;
    }
    rLocalAddr = pSocket->GetLocalAddr();
    return resS_OK;
}

// Listening

CSipServerSocket* CSipConnectionSvc::FindServerSocket(const CSocketAddr& rLocalAddr) const
{
    const auto it = std::ranges::find_if(m_vecServerSockets,
                                         [&](const auto& rpSocket) { return rpSocket->GetLocalAddr() == rLocalAddr; });
    return it == m_vecServerSockets.end() ? nullptr : it->get();
}

CSipClientSocket* CSipConnectionSvc::FindListeningSocket(const CSocketAddr& rLocalAddr, ESipTransport eTransport,
                                                         bool bSkipClosing) const
{
    const auto it = std::ranges::find_if(m_vecListeningSockets, [&](const auto& rpSocket) {
        return rpSocket->GetLocalAddr() == rLocalAddr && rpSocket->GetTransport() == eTransport &&
               !(bSkipClosing && rpSocket->IsClosing());
    });
    return it == m_vecListeningSockets.end() ? nullptr : it->get();
}

JxResult CSipConnectionSvc::ListenOnNetwork(ESipTransport eTransport, const CSocketAddr& rLocalAddr,
                                            ISipTransportUser* pUser, void* pOpaque)
{
    const bool bStreaming = CSipTransportTools::IsStreaming(eTransport);
    // Port 0 is another one each time.
    const bool bExists =
        rLocalAddr.GetPort() != 0 && (bStreaming ? FindServerSocket(rLocalAddr) != nullptr
                                                 : FindListeningSocket(rLocalAddr, eTransport, false) != nullptr);
    JxResult res;
    if (m_bShuttingDown || m_pNetworkSideSvc == nullptr)
    {
        res = resFE_SIPTRANSPORT_SHUTTING_DOWN;
    }
    else if (bExists)
    {
        TRACE_CONNECTIONS("CSipConnectionSvc(%p)::ListenOnNetwork-Error: connection already existing.");
        res = resFE_TIMEOUT;
    }
    else if (bStreaming)
    {
        auto pSocket = std::make_unique<CSipServerSocket>(*m_pNetworkSideSvc, eTransport);
        res = pSocket->Listen(rLocalAddr, pUser, pOpaque);
        if (JxSucceeded(res))
        {
            m_vecServerSockets.push_back(std::move(pSocket));
        }
    }
    else
    {
        auto pSocket = std::make_unique<CSipClientSocket>(*m_pNetworkSideSvc, eTransport);
        res = pSocket->ListenForDatagrams(rLocalAddr, pUser, pOpaque);
        if (JxSucceeded(res))
        {
            m_vecListeningSockets.push_back(std::move(pSocket));
        }
    }
    if (JxFailed(res))
    {
        TRACE_LOCAL(
            "CSipConnectionSvc(%p)::ListenOnNetwork-Could not create a new listening connection on %s:%u over %s.",
            rLocalAddr, eTransport);
        return res;
    }
    return resS_OK;
}

JxResult CSipConnectionSvc::StopListeningOnNetwork(ESipTransport eTransport, const CSocketAddr& rLocalAddr)
{
    JxResult res = resFE_FAIL;
    if (CSipTransportTools::IsStreaming(eTransport))
    {
        CSipServerSocket* pSocket = FindServerSocket(rLocalAddr);
        res = pSocket != nullptr ? pSocket->Close() : resFE_FAIL;
    }
    else if (CSipClientSocket* pSocket = FindListeningSocket(rLocalAddr, eTransport, true); pSocket != nullptr)
    {
        res = pSocket->Close();
    }
    if (JxFailed(res))
    {
        TRACE_LOCAL(
            "CSipConnectionSvc(%p)::StopListeningOnNetwork-StopListening called on absent socket: %s:%u over %s.",
            rLocalAddr, eTransport);
        return resFE_INVALID_STATE;
    }
    return resS_OK;
}

// Events of the sockets

void CSipConnectionSvc::SocketAccepted(std::unique_ptr<CSipClientSocket> pSocket)
{
    if (m_bShuttingDown ||
        m_mapConnections.size() >= uint64_t{uMAX_CONNECTIONS_PER_MAX_COUNT} * ms_stParameters.m_uMaxCount)
    {
        TRACE_ROUTE("CSipConnectionSvc(%p)::SocketAccepted-Too many connections: %s:%u to %s:%u over %s is reset.",
                    pSocket->GetLocalAddr(), pSocket->GetPeerAddr(), pSocket->GetTransport());
        return;
    }
    CSipClientSocket& rSocket = InsertClientConnection(std::move(pSocket));
    InsertIntoLru(rSocket);
    SocketConnected(rSocket);
}

void CSipConnectionSvc::SocketError(CSipClientSocket& rSocket, JxResult res)
{
    // A port that has been bound goes on receiving.
    if (!rSocket.IsClosing() && (rSocket.IsBindPending() || !rSocket.IsListening()))
    {
        rSocket.Close();
    }
    CSipTransportSvc::SocketError(rSocket, res);
}

void CSipConnectionSvc::SocketClosed(CSipClientSocket& rSocket, ISipTransportObserver::EClosureType eClosureType)
{
    CSipTransportSvc::SocketClosed(rSocket, eClosureType);

    if (rSocket.m_lruEntry)
    {
        RemoveFromLru(rSocket);
        ManageLruConnections();
    }
    if (!(rSocket.IsListening() ? EraseSocket(m_vecListeningSockets, rSocket) : EraseClientConnection(rSocket)))
    {
        TRACE_CONNECTIONS("CSipConnectionSvc(%p)::SocketClosed-Trying to remove an absent connection.");
    }
    CheckShutdownCompleted();
}

void CSipConnectionSvc::ServerSocketError(CSipServerSocket& rSocket, JxResult)
{
    if (!rSocket.IsClosing())
    {
        rSocket.Close();
    }
}

void CSipConnectionSvc::ServerSocketClosed(CSipServerSocket& rSocket)
{
    JX_ASSERT(EraseSocket(m_vecServerSockets, rSocket));
    CheckShutdownCompleted();
}

// Idle connections

void CSipConnectionSvc::InsertIntoLru(CSipClientSocket& rSocket)
{
    // Room is made first: the newest connection is not the one to go.
    while (m_lstLru.size() >= ms_stParameters.m_uMaxCount)
    {
        CloseLruConnection(ChooseSurplusConnection(rSocket));
    }
    // In front of those that have proved their use.
    const size_t uPosition = m_lstLru.size() - std::min<size_t>(m_lstLru.size(), ms_stParameters.m_uTargetCount);
    const auto it = m_lstLru.insert(std::next(m_lstLru.begin(), static_cast<ptrdiff_t>(uPosition)), &rSocket);
    rSocket.m_lruEntry = {CTimer::GetSystemUpTimeMs(), it};
    ManageLruConnections();
}

void CSipConnectionSvc::RemoveFromLru(CSipClientSocket& rSocket)
{
    m_lstLru.erase(rSocket.m_lruEntry->m_itPosition);
    rSocket.m_lruEntry.reset();
    if (m_pLruConnection == &rSocket)
    {
        m_pLruConnection = nullptr;
    }
}

void CSipConnectionSvc::TouchConnection(CSipClientSocket& rSocket)
{
    if (rSocket.m_lruEntry)
    {
        rSocket.m_lruEntry->m_uLastUseMs = CTimer::GetSystemUpTimeMs();
        m_lstLru.splice(m_lstLru.end(), m_lstLru, rSocket.m_lruEntry->m_itPosition);
        ManageLruConnections();
    }
}

// Of whoever has the most: a stranger who opens many loses his own, and not those of others.
CSipClientSocket& CSipConnectionSvc::ChooseSurplusConnection(const CSipClientSocket& rNewcomer) const
{
    const auto getAddress = [](const CSipClientSocket* pSocket) {
        const std::span<const uint8_t> bytes = pSocket->GetPeerAddr().GetBytes();
        return std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    };
    std::map<std::string_view, unsigned> mapCounts{{getAddress(&rNewcomer), 1}};
    for (const CSipClientSocket* pSocket : m_lstLru)
    {
        ++mapCounts[getAddress(pSocket)];
    }
    return **std::ranges::max_element(m_lstLru, {},
                                      [&](const CSipClientSocket* pSocket) { return mapCounts[getAddress(pSocket)]; });
}

void CSipConnectionSvc::CloseLruConnection(CSipClientSocket& rSocket)
{
    RemoveFromLru(rSocket);
    rSocket.Close();
}

void CSipConnectionSvc::ManageLruConnections()
{
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    while (m_lstLru.size() > ms_stParameters.m_uTargetCount)
    {
        CSipClientSocket* const pFirst = m_lstLru.front();
        const uint64_t uEndMs = pFirst->m_lruEntry->m_uLastUseMs + ms_stParameters.m_uInactivityTimeoutMs;
        if (m_lstLru.size() <= ms_stParameters.m_uMaxCount && uNowMs < uEndMs)
        {
            if (m_pLruConnection != pFirst)
            {
                m_pLruConnection = pFirst;
                m_pITimerService->StartTimer(this, uTIMER_IDLE, uEndMs - uNowMs, nullptr, ITimerService::eONCE);
            }
            return;
        }
        CloseLruConnection(*pFirst);
    }
    if (m_pLruConnection != nullptr)
    {
        m_pLruConnection = nullptr;
        m_pITimerService->StopTimer(this, uTIMER_IDLE);
    }
}

void CSipConnectionSvc::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (uTimer != uTIMER_IDLE)
    {
        CEventDriven::EvTimerServiceMgrAwaken(bStopped, uTimer, pOpaque);
    }
    else if (!bStopped)
    {
        m_pLruConnection = nullptr;
        ManageLruConnections();
    }
}

// Shutdown

JxResult CSipConnectionSvc::SpecificShutdown(ISipTransportUser* pUser, void* pOpaque)
{
    if (m_bShuttingDown)
    {
        TRACE_CONNECTIONS("CSipConnectionSvc(%p)::SpecificShutdown-Already shutting down.");
        TellUser(pUser, resFE_SIPTRANSPORT_SHUTTING_DOWN, pOpaque);
        return resFE_SIPTRANSPORT_SHUTTING_DOWN;
    }
    m_bShuttingDown = true;
    m_pShutdownUser = pUser;
    m_pShutdownOpaque = pOpaque;

    const auto closeSocket = [](auto& rSocket) {
        if (!rSocket.IsClosing())
        {
            rSocket.Close();
        }
    };
    std::ranges::for_each(m_mapConnections, [&](const auto& rPair) { closeSocket(*rPair.second); });
    std::ranges::for_each(m_vecServerSockets, [&](const auto& rpSocket) { closeSocket(*rpSocket); });
    std::ranges::for_each(m_vecListeningSockets, [&](const auto& rpSocket) { closeSocket(*rpSocket); });
    CheckShutdownCompleted();
    return resS_OK;
}

void CSipConnectionSvc::CheckShutdownCompleted()
{
    if (!m_bShuttingDown || !m_mapConnections.empty() || !m_vecServerSockets.empty() || !m_vecListeningSockets.empty())
    {
        return;
    }
    CSipClientSocket::ClearSessionCache();
    TellUser(std::exchange(m_pShutdownUser, nullptr), resS_OK, m_pShutdownOpaque);
}

JxResult InitializeCSipConnectionSvc()
{
    CSipConnectionSvc::ms_stParameters = CSipConnectionSvc::ms_stDEFAULT_PARAMETERS;
    return resS_OK;
}

} // namespace JxTech
