#include "SipCoreSvc/CSipPersistentConnectionList.h"

#include "Crypto/CSecurePrng.h"
#include "SipCore/CSipNetworkInterfaceList.h"
#include "SipCore/SipStackObjects.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint16_t uFIRST_SPARE_PORT = 61000; // The kernel gives out none from here on.
constexpr uint16_t uSPARE_PORTS = 4000;

} // namespace

// Beginning and end

CSipPersistentConnectionList::CSipPersistentConnectionList(ISipTransportMgr& rTransportMgr)
    : m_rTransportMgr(rTransportMgr)
{
    m_rTransportMgr.AddObserverA(this, ISipTransportMgr::eLAST);
}

void CSipPersistentConnectionList::Shutdown()
{
    m_bShutdown = true;
    for (const CConnectionPtr& rpst : m_vecpstConnections)
    {
        if (!std::exchange(rpst->m_bTerminating, true) && rpst->m_eState == EState::eCONNECTED)
        {
            PostDisconnect(*rpst);
        }
        rpst->m_retryTimer.Stop();
    }
}

void CSipPersistentConnectionList::Release()
{
    m_bReleased = true;
    m_vecpstConnections.clear();
    m_rTransportMgr.RemoveObserverA(this);
    if (m_uTransportCalls == 0)
    {
        delete this;
    }
}

void CSipPersistentConnectionList::EvObserverRemoved()
{
    PostToCore([this] { EndTransportCall(); });
}

void CSipPersistentConnectionList::EndTransportCall()
{
    if (--m_uTransportCalls == 0 && m_bReleased)
    {
        delete this;
    }
}

// What the application asks for

JxResult CSipPersistentConnectionList::Establish(ESipTransport eTransport, void* pLocalAddress, uint16_t uLocalPort,
                                                 const CSocketAddr& rPeerAddr, ISipPersistentConnectionMgr* pMgr,
                                                 void*& rpConnection, const CString* pstrPeerName,
                                                 ERetryMode eRetryMode, unsigned uConnectionId)
{
    if (pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionList>,
                 "CSipPersistentConnectionList(%p)::EstablishHelper-ERROR: Invalid parameter pMgr.", this);
        return resFE_INVALID_ARGUMENT;
    }
    if (m_bShutdown)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionList>,
                 "CSipPersistentConnectionList(%p)::EstablishHelper-ERROR: Cannot establish connection after "
                 "Shutdown() has been called.",
                 this);
        return resFE_FAIL;
    }
    const CSocketAddr* const pInterfaceAddr = pLocalAddress == nullptr || g_pSipNetworkInterfaceList == nullptr
                                                  ? nullptr
                                                  : g_pSipNetworkInterfaceList->FindNetworkInterface(pLocalAddress);
    if (pLocalAddress != nullptr && pInterfaceAddr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionList>,
                 "CSipPersistentConnectionList(%p)::EstablishHelper-ERROR: Invalid parameter opqLocalAddress.", this);
        return resFE_INVALID_ARGUMENT;
    }
    if (CSipTransportTools::ConvertTransportId(eTransport) == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionList>,
                 "CSipPersistentConnectionList(%p)::GetUriParamsFromTransport-Unsupported transport (%i)", this,
                 eTransport);
        return resFE_INVALID_ARGUMENT;
    }

    const CConnectionPtr pst(new SConnection{
        .m_rList = *this,
        .m_pMgr = pMgr,
        .m_pLocalAddress = pLocalAddress,
        .m_localAddr = pInterfaceAddr != nullptr ? *pInterfaceAddr : CSocketAddr(),
        .m_peerAddr = rPeerAddr,
        .m_eTransport = eTransport,
        .m_strPeerName = pstrPeerName != nullptr ? *pstrPeerName : rPeerAddr.GetAddress(true),
        .m_uLocalPort = uLocalPort,
        .m_uPeerPort = rPeerAddr.GetPort(),
        .m_eRetryMode = eRetryMode,
        .m_uConnectionId = uConnectionId,
    });
    if (rPeerAddr.GetPort() == 0)
    {
        pst->m_peerAddr.SetPort(GetDefaultSipPort(eTransport == eTLS));
    }
    const JxResult res = Initiate(pst);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionList>,
                 "CSipPersistentConnectionList(%p)::Establish-Failed to initiate connection (%x (\"%s\"))", this, res,
                 JxResultGetMsgStr(res));
        return res;
    }
    m_vecpstConnections.push_back(pst);
    rpConnection = pst.get();
    return resS_OK;
}

JxResult CSipPersistentConnectionList::Terminate(void* pConnection)
{
    const CConnectionPtr pst = Find(pConnection);
    if (pst == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionList>,
                 "CSipPersistentConnectionList(%p)::Terminate- %p is unknown.", this, pConnection);
        return resFE_INVALID_ARGUMENT;
    }
    if (std::exchange(pst->m_bTerminating, true))
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionList>,
                 "CSipPersistentConnectionList(%p)::Terminate- %p is already terminating", this, pConnection);
        return resFE_FAIL;
    }
    if (pst->m_eState == EState::eIDLE)
    {
        Remove(pst);
        return resS_OK;
    }
    // An attempt too: a peer that keeps silent would hold it for minutes.
    if (pst->m_eState == EState::eCONNECTING || (pst->m_eState == EState::eCONNECTED && !pst->m_bDisconnected))
    {
        PostDisconnect(*pst);
    }
    return resSW_SIPCORE_WAIT_ASYNC_RESPONSE;
}

JxResult CSipPersistentConnectionList::Disconnect(void* pConnection)
{
    const CConnectionPtr pst = Find(pConnection);
    if (pst == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (pst->m_bDisconnected)
    {
        return resFE_FAIL;
    }
    if (pst->m_eState != EState::eCONNECTED)
    {
        return resFE_INVALID_STATE;
    }
    pst->m_bDisconnected = true;
    PostDisconnect(*pst);
    return resS_OK;
}

JxResult CSipPersistentConnectionList::ReEstablish(void* pConnection)
{
    const CConnectionPtr pst = Find(pConnection);
    if (pst == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (!pst->m_bDisconnected || pst->m_eState != EState::eIDLE || pst->m_bTerminating)
    {
        return resFE_INVALID_STATE;
    }
    return JxFailed(Initiate(pst)) ? resFE_FAIL : resS_OK;
}

JxResult CSipPersistentConnectionList::GetConnection(void* pConnection, ESipTransport& reTransport,
                                                     const CSocketAddr*& rpLocalAddr,
                                                     const CSocketAddr*& rpPeerAddr) const
{
    const CConnectionPtr pst = Find(pConnection);
    reTransport = pst != nullptr ? pst->m_eTransport : eINVALID_TRANSPORT;
    rpLocalAddr = pst != nullptr ? &pst->m_localAddr : nullptr;
    rpPeerAddr = pst != nullptr ? &pst->m_peerAddr : nullptr;
    return pst != nullptr ? resS_OK : resFE_INVALID_ARGUMENT;
}

JxResult CSipPersistentConnectionList::SetRetryConfig(ERetryMode eMode, unsigned uDelayMs, unsigned uMaxDelayMs,
                                                      unsigned uThirdMs)
{
    const bool bValid =
        uDelayMs != 0 && (eMode == eRETRY_CONSTANT || (eMode == eRETRY_EXPONENTIAL && uMaxDelayMs >= uDelayMs));
    if (!bValid)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionList>,
                 "CSipPersistentConnectionList(%p)::SetRetryConfig-invalid %s", this,
                 eMode == eRETRY_OUTBOUND ? "mode eRETRY_OUTBOUND" : "argument");
        const bool bOneAddress =
            eMode == eRETRY_OUTBOUND && uDelayMs != 0 && uDelayMs <= uThirdMs && uThirdMs <= uMaxDelayMs;
        m_bFailoverEnabled &= !bOneAddress;
        return bOneAddress ? resFE_FAIL : resFE_INVALID_ARGUMENT;
    }
    m_eDefaultRetryMode = eMode;
    m_uRetryDelayMs = uDelayMs;
    m_uMaxRetryDelayMs = uMaxDelayMs;
    for (const CConnectionPtr& rpst : m_vecpstConnections)
    {
        rpst->m_uRetryCount = 0;
    }
    return resS_OK;
}

void CSipPersistentConnectionList::RemoveLocalAddress(const CSocketAddr& rLocalAddr)
{
    for (const CConnectionPtr& rpst : std::vector(m_vecpstConnections)) // Managers are told, and may end others.
    {
        if (rpst->m_localAddr.IsEqualAddress(rLocalAddr))
        {
            Terminate(rpst.get());
        }
    }
}

// The life of a connection

JxResult CSipPersistentConnectionList::Initiate(const CConnectionPtr& rpst)
{
    SConnection& rst = *rpst;
    if (rst.m_pLocalAddress == nullptr && g_pSipNetworkInterfaceList != nullptr)
    {
        g_pSipNetworkInterfaceList->GetLocalInterface(rst.m_peerAddr, rst.m_localAddr);
    }
    rst.m_localAddr.SetPort(rst.m_uLocalPort);
    const CConnectionPtr pstOther = FindByAddresses(rst.m_localAddr, rst.m_peerAddr, rst.m_eTransport, true, &rst);
    if (pstOther != nullptr && pstOther->m_strPeerName != rst.m_strPeerName)
    {
        // The peer has to prove each of its names, and there is only one connection between two ports.
        rst.m_localAddr.SetPort(static_cast<uint16_t>(uFIRST_SPARE_PORT + DrawRandom() % uSPARE_PORTS));
    }
    else if (pstOther != nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionList>,
                 "CSipPersistentConnectionList(%p)::Initiate-Connection already exists at %u:\r\nrequested: %p (%s:%u "
                 "to %s:%u over %i)\r\n"
                 "existing:  %p (%s:%u to %s:%u over %i)\r\n",
                 this,
                 static_cast<unsigned>(std::ranges::find(m_vecpstConnections, pstOther) - m_vecpstConnections.begin()),
                 static_cast<void*>(&rst), rst.m_localAddr.GetAddress(true).CStr(), rst.m_localAddr.GetPort(),
                 rst.m_peerAddr.GetAddress(true).CStr(), rst.m_peerAddr.GetPort(), rst.m_eTransport,
                 static_cast<void*>(pstOther.get()), pstOther->m_localAddr.GetAddress(true).CStr(),
                 pstOther->m_localAddr.GetPort(), pstOther->m_peerAddr.GetAddress(true).CStr(),
                 pstOther->m_peerAddr.GetPort(), pstOther->m_eTransport);
        return resFE_DUPLICATE;
    }
    rst.m_retryTimer.Stop();
    rst.m_bDisconnected = false;
    rst.m_eState = EState::eCONNECTING;
    ++m_uTransportCalls;
    m_rTransportMgr.ConnectA(rst.m_localAddr, rst.m_peerAddr, rst.m_eTransport, rst.m_strPeerName, this,
                             new std::weak_ptr(rpst), rst.m_uConnectionId);
    return resS_OK;
}

void CSipPersistentConnectionList::EvCommandResult(JxResult res, void* pOpaque)
{
    const std::unique_ptr<std::weak_ptr<SConnection>> pConnection(static_cast<std::weak_ptr<SConnection>*>(pOpaque));
    PostToCore([this, res, connection = *pConnection] {
        if (const CConnectionPtr pst = connection.lock(); pst != nullptr && pst->m_eState == EState::eCONNECTING)
        {
            OnConnectResult(pst, res);
        }
        EndTransportCall();
    });
}

void CSipPersistentConnectionList::OnConnectResult(const CConnectionPtr& rpst, JxResult res)
{
    SConnection& rst = *rpst;
    if (res == resS_OK) // An open connection is kept from now on.
    {
        if (rst.m_localAddr.GetPort() == 0)
        {
            m_rTransportMgr.GetLocalPortS(rst.m_localAddr, rst.m_peerAddr, rst.m_eTransport, rst.m_uConnectionId);
        }
        OnUp(rpst);
    }
    else if (JxFailed(res) && !(res == resFE_UNEXPECTED && CloseUnknownConnection(rst)))
    {
        rst.m_resLastError = !m_bFailoverEnabled ? resFE_SIPCORESVC_NAPTR_FAILOVER_PROHIBITED
                             : res != resFE_FAIL ? res
                                                 : rst.m_resLastError;
        ConnectToNextTarget(rpst);
    }
}

// The transport has kept a connection to the peer already. When nobody here knows it any more it is closed; its end is
// that of this attempt.
bool CSipPersistentConnectionList::CloseUnknownConnection(SConnection& rst)
{
    CSocketAddr localAddr = rst.m_localAddr;
    if (JxFailed(m_rTransportMgr.GetLocalPortS(localAddr, rst.m_peerAddr, rst.m_eTransport, rst.m_uConnectionId)) ||
        FindByAddresses(localAddr, rst.m_peerAddr, rst.m_eTransport, true, &rst) != nullptr)
    {
        return false;
    }
    rst.m_localAddr = localAddr;
    PostDisconnect(rst);
    return true;
}

void CSipPersistentConnectionList::EvConnectionEstablished(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                                           ESipTransport eTransport)
{
    PostToCore([=, this, localAddr = rLocalAddr, peerAddr = rPeerAddr] {
        const CConnectionPtr pst = FindByAddresses(localAddr, peerAddr, eTransport, true);
        if (pst != nullptr && pst->m_eState == EState::eCONNECTING)
        {
            pst->m_localAddr = localAddr;
            OnUp(pst);
        }
    });
}

void CSipPersistentConnectionList::OnUp(const CConnectionPtr& rpst)
{
    SConnection& rst = *rpst;
    if (rst.m_bTerminating)
    {
        PostDisconnect(rst);
        return;
    }
    rst.m_eState = EState::eCONNECTED;
    rst.m_resLastError = resS_OK;
    rst.m_vecTargets.clear();
    // The peer may send requests over it, and their answers back.
    m_rTransportMgr.AddListenAddressA(rst.m_localAddr.GetAddress(false), rst.m_localAddr.GetPort(), nullptr);
    rst.m_pMgr->EvConnectionEstablished(&rst, rst.m_localAddr, rst.m_peerAddr);
}

void CSipPersistentConnectionList::EvTransportError(JxResult res, const CSocketAddr& rLocalAddr,
                                                    const CSocketAddr& rPeerAddr, ESipTransport eTransport)
{
    PostToCore([=, this, localAddr = rLocalAddr, peerAddr = rPeerAddr] {
        if (const CConnectionPtr pst = FindByAddresses(localAddr, peerAddr, eTransport, false); pst != nullptr)
        {
            pst->m_resLastError = res;
        }
    });
}

void CSipPersistentConnectionList::EvConnectionClosed(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                                      ESipTransport eTransport, EClosureType)
{
    PostToCore([=, this, localAddr = rLocalAddr, peerAddr = rPeerAddr] {
        if (const CConnectionPtr pst = FindByAddresses(localAddr, peerAddr, eTransport, true); pst != nullptr)
        {
            OnClosed(pst);
        }
    });
}

void CSipPersistentConnectionList::OnClosed(const CConnectionPtr& rpst)
{
    SConnection& rst = *rpst;
    if (rst.m_eState == EState::eCONNECTING)
    {
        ConnectToNextTarget(rpst);
        return;
    }
    m_rTransportMgr.RemoveListenAddressA(rst.m_localAddr.GetAddress(false), rst.m_localAddr.GetPort(), nullptr);
    const ERetryMode eRetryMode = GetRetryMode(rst);
    const bool bLost = !rst.m_bDisconnected;
    if (!bLost)
    {
        rst.m_resLastError = resFE_SIPCORESVC_CONNECTION_CLOSED;
    }
    else if (eRetryMode == eRETRY_NEVER || JxSucceeded(rst.m_resLastError))
    {
        rst.m_resLastError = resFE_FAIL;
    }
    OnFailed(rpst);

    // What was up until now is probably there again, unless the peer closes whatever is opened.
    const bool bAtOnce = bLost && eRetryMode != eRETRY_NEVER && eRetryMode != eRETRY_OUTBOUND;
    if (bAtOnce && Find(&rst) != nullptr && rst.m_eState == EState::eIDLE && !rst.m_reopenedTimer.IsRunning())
    {
        rst.m_reopenedTimer.Start(ms_uREOPENED_MS);
        Resolve(rpst);
    }
}

void CSipPersistentConnectionList::Retry(const CConnectionPtr& rpst)
{
    m_bFailoverEnabled ? Resolve(rpst) : OnResolved(rpst, {});
}

void CSipPersistentConnectionList::Resolve(const CConnectionPtr& rpst)
{
    SConnection& rst = *rpst;
    rst.m_retryTimer.Stop();
    rst.m_bDisconnected = false;
    rst.m_eState = EState::eRESOLVING;

    std::unique_ptr<CSipUri> pUri;
    CServerLocator::CTargets lststTargets;
    JxResult res = CreateUriToResolve(rst.m_eTransport, rst.m_strPeerName, rst.m_uPeerPort, pUri);
    if (JxSucceeded(res))
    {
        res = CServerLocator::ResolveUri(
            *pUri, lststTargets, [connection = std::weak_ptr(rpst)](const CServerLocator::CTargets& rlststFound) {
                if (const CConnectionPtr pst = connection.lock(); pst != nullptr)
                {
                    pst->m_rList.OnResolved(pst, rlststFound);
                }
            });
    }
    if (res != resSW_SIPCORE_WAIT_ASYNC_RESPONSE)
    {
        OnResolved(rpst, lststTargets);
    }
}

void CSipPersistentConnectionList::OnResolved(const CConnectionPtr& rpst, const CServerLocator::CTargets& rlststTargets)
{
    SConnection& rst = *rpst;
    for (const CServerLocator::STarget& rstTarget : CServerLocator::Flatten(rlststTargets))
    {
        if (rstTarget.m_eTransport == rst.m_eTransport)
        {
            rst.m_vecTargets.push_back(rstTarget.m_address);
        }
    }
    if (rst.m_vecTargets.empty()) // A name server that is away does not keep us from a peer that is there.
    {
        rst.m_vecTargets.push_back(rst.m_peerAddr);
    }
    rst.m_vecTargets.resize(m_bFailoverEnabled ? rst.m_vecTargets.size() : 1);
    ConnectToNextTarget(rpst);
}

void CSipPersistentConnectionList::ConnectToNextTarget(const CConnectionPtr& rpst)
{
    SConnection& rst = *rpst;
    if (rst.m_bTerminating)
    {
        Remove(rpst);
        return;
    }
    if (rst.m_vecTargets.empty())
    {
        rst.m_resLastError = JxFailed(rst.m_resLastError) ? rst.m_resLastError : resFE_SIPCORESVC_NO_NAPTR_RECORD;
        OnFailed(rpst);
        return;
    }
    rst.m_peerAddr = rst.m_vecTargets.front();
    rst.m_vecTargets.erase(rst.m_vecTargets.begin());
    const JxResult res = Initiate(rpst);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionList>,
                 "CSipPersistentConnectionList(%p)::Connect-Failed %x (\"%s\")", this, res, JxResultGetMsgStr(res));
        rst.m_resLastError = res;
        OnFailed(rpst);
    }
}

void CSipPersistentConnectionList::OnFailed(const CConnectionPtr& rpst)
{
    SConnection& rst = *rpst;
    if (rst.m_bTerminating)
    {
        Remove(rpst);
        return;
    }
    rst.m_vecTargets.clear();
    rst.m_eState = EState::eIDLE;
    if (const ERetryMode eRetryMode = GetRetryMode(rst); eRetryMode == eRETRY_NEVER)
    {
        rst.m_bDisconnected = true;
    }
    else
    {
        uint64_t uDelayMs = m_uRetryDelayMs;
        if (eRetryMode == eRETRY_EXPONENTIAL)
        {
            uDelayMs <<= rst.m_uRetryCount++;
            if (uDelayMs > m_uMaxRetryDelayMs)
            {
                uDelayMs = m_uRetryDelayMs;
                rst.m_uRetryCount = 0;
            }
        }
        if (JxFailed(rst.m_retryTimer.Start(uDelayMs)))
        {
            JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionList>,
                     "CSipPersistentConnectionList(%p)::ConnectionFailedHelper- Failed to start retry timer for %p; "
                     "ignoring error.",
                     this, static_cast<void*>(&rst));
        }
    }
    rst.m_pMgr->EvErrorOnConnection(&rst, rst.m_resLastError);
}

void CSipPersistentConnectionList::Remove(const CConnectionPtr& rpst)
{
    const CConnectionPtr pst = rpst;
    std::erase(m_vecpstConnections, pst);
    pst->m_pMgr->EvConnectionTerminated(pst.get());
}

void CSipPersistentConnectionList::PostDisconnect(const SConnection& rst)
{
    // Its end is told to the observers.
    m_rTransportMgr.DisconnectA(rst.m_localAddr, rst.m_peerAddr, rst.m_eTransport, nullptr, nullptr,
                                rst.m_uConnectionId);
}

CSipPersistentConnectionList::ERetryMode CSipPersistentConnectionList::GetRetryMode(const SConnection& rst) const
{
    return rst.m_eRetryMode == eRETRY_DEFAULT ? m_eDefaultRetryMode : rst.m_eRetryMode;
}

CSipPersistentConnectionList::CConnectionPtr CSipPersistentConnectionList::Find(const void* pConnection) const
{
    const auto it =
        std::ranges::find(m_vecpstConnections, pConnection, [](const CConnectionPtr& rpst) { return rpst.get(); });
    return it != m_vecpstConnections.end() ? *it : nullptr;
}

CSipPersistentConnectionList::CConnectionPtr CSipPersistentConnectionList::FindByAddresses(
    const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport, bool bLiveOnly,
    const SConnection* pstExcept) const
{
    CConnectionPtr pstFound;
    for (const CConnectionPtr& rpst : m_vecpstConnections)
    {
        const bool bLive = rpst->m_eState == EState::eCONNECTED || rpst->m_eState == EState::eCONNECTING;
        if (rpst.get() == pstExcept || (bLiveOnly && !bLive) || rpst->m_eTransport != eTransport ||
            rpst->m_peerAddr != rPeerAddr || !rpst->m_localAddr.IsEqualAddress(rLocalAddr))
        {
            continue;
        }
        if (rpst->m_localAddr.GetPort() == rLocalAddr.GetPort())
        {
            return rpst;
        }
        if (rpst->m_localAddr.GetPort() == 0)
        {
            pstFound = rpst;
        }
    }
    return pstFound;
}

// Services

const CSipPersistentConnectionList::SConnection* CSipPersistentConnectionList::FindForPacket(const CSipPacket& rPacket,
                                                                                             bool bAnyLocalAddr) const
{
    const unsigned uPacketId = rPacket.GetPersistentConnectionId();
    const CSocketAddr& rPeerAddr = rPacket.GetPeerAddr();
    const CSocketAddr& rLocalAddr = rPacket.GetLocalAddr();
    const auto carries = [&](const CConnectionPtr& rpst) {
        if (uPacketId != 0 || rpst->m_uConnectionId != 0)
        {
            return uPacketId == rpst->m_uConnectionId;
        }
        return rpst->m_eTransport == rPacket.GetTransport() && rpst->m_peerAddr.IsEqualPort(rPeerAddr) &&
               (rpst->m_peerAddr.IsEqualAddress(rPeerAddr) ||
                rpst->m_strPeerName == rPacket.GetNextHopUri().GetHostPort().GetHost()) &&
               (bAnyLocalAddr || !rLocalAddr.IsValidAddress() || rpst->m_localAddr == rLocalAddr);
    };
    const auto it = std::ranges::find_if(m_vecpstConnections, carries);
    return it != m_vecpstConnections.end() ? it->get() : nullptr;
}

const CSipPersistentConnectionList::SConnection* CSipPersistentConnectionList::FindForPacket(
    const CSipPacket& rPacket) const
{
    const SConnection* const pst = FindForPacket(rPacket, false);
    return pst != nullptr ? pst : FindForPacket(rPacket, true);
}

std::optional<bool> CSipPersistentConnectionList::IsUp(const CSipPacket& rPacket) const
{
    // A name may lead to several servers, of which another one is down.
    const CConnectionPtr pstOpen =
        FindByAddresses(rPacket.GetLocalAddr(), rPacket.GetPeerAddr(), rPacket.GetTransport(), true);
    const SConnection* const pst = pstOpen != nullptr ? pstOpen.get() : FindForPacket(rPacket);
    return pst != nullptr ? std::optional(pst->m_eState == EState::eCONNECTED && !pst->m_bDisconnected) : std::nullopt;
}

bool CSipPersistentConnectionList::UpdatePacket(CSipPacket& rPacket, void* pConnection) const
{
    // A response goes back over the connection that its request has come by.
    const SConnection* const pst = pConnection != nullptr ? Find(pConnection).get() : FindForPacket(rPacket);
    if (pst == nullptr)
    {
        if (pConnection != nullptr)
        {
            JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionList>,
                     "CSipPersistentConnectionList(%p)::UpdatePacket-Could not find connection, skipping packet update",
                     static_cast<const void*>(this));
        }
        return false;
    }
    rPacket.AllowNewConnections(false);
    rPacket.SetLocalAddr(pst->m_localAddr);
    rPacket.SetPeerAddr(pst->m_peerAddr);
    rPacket.SetTransport(pst->m_eTransport);
    return true;
}

JxResult CSipPersistentConnectionList::UpdateVia(CSipPacket& rPacket, bool bUpdateSentBy)
{
    const SConnection* const pst = FindForPacket(rPacket, false);
    CSipHeader* const pVia = rPacket.GetHeaderList().Get(eHDR_VIA, nullptr, 1);
    if (pst == nullptr || pVia == nullptr)
    {
        return resFE_FAIL;
    }
    if (bUpdateSentBy)
    {
        pVia->GetSentBy() = CHostPort(pst->m_localAddr.GetAddress(false), pst->m_localAddr.GetPort());
    }
    pVia->GetThirdValue() = CSipTransportTools::ConvertTransportId(pst->m_eTransport);
    pVia->RemoveRawHeader();
    return resS_OK;
}

void CSipPersistentConnectionList::SipErrorOnConnection(void* pConnection, const CSipPacket& rPacket, JxResult res)
{
    if (m_vecpstConnections.empty())
    {
        return;
    }
    const SConnection* const pst = FindForPacket(rPacket, false);
    if (pst == nullptr)
    {
        JxTrace2(
            nullptr, g_stSipNode<CSipPersistentConnectionList>,
            "CSipPersistentConnectionList(%p)::OnSendFailure() - No persistent connection found for the SIP packet %p.",
            this, static_cast<const void*>(&rPacket));
        return;
    }
    pst->m_pMgr->EvSipErrorOnConnection(pConnection, rPacket, res);
}

JxResult CSipPersistentConnectionList::CreateUriToResolve(ESipTransport eTransport, const CString& rstrHost,
                                                          uint16_t uPort, std::unique_ptr<CSipUri>& rpUri) const
{
    if (CSipTransportTools::ConvertTransportId(eTransport) == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionList>,
                 "CSipPersistentConnectionList(%p)::GetUriParamsFromTransport-Unsupported transport (%i)",
                 static_cast<const void*>(this), eTransport);
        rpUri = nullptr;
        return resFE_INVALID_ARGUMENT;
    }
    rpUri = std::make_unique<CSipUri>();
    rpUri->Set(rstrHost, uPort, CString(), eTransport == eTLS ? CSipUri::eSECURE : CSipUri::eNOT_SECURE);
    if (!m_bForceDnsNaptr)
    {
        rpUri->SetParam("transport", eTransport == eUDP ? "udp" : "tcp");
    }
    return resS_OK;
}

} // namespace JxTech
