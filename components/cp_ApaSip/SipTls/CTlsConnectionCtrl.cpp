/*
 * Keeps the TLS connections to the SIP servers, from opening them to picking one for a context and
 * closing them all. A configured address gets a persistent connection, a name gets a switchback
 * that makes one connection per address; both live in m_mapTlsPersistentCx under the handle of the
 * stack. The stack's events go through CStackEvents, nearly all as posted messages, to the On...
 * methods, which change the state and tell the observer. A connection of a switchback is ready
 * only when ConnectivityVerifiedA() has confirmed it, and those of lesser priority are then wound
 * down. Once TerminateAllA() is called the controller waits until the map is empty, or until a
 * guard timer runs out.
 */
#include "SipTls/CTlsConnectionCtrl.h"

#include "Kernel/CTimer.h"
#include "SipBase/CSipModule.h"
#include "SipBase/SipText.h"
#include "SipCoreSvc/CSipPersistentConnectionSvc.h"
#include "SipTls/TlsResultNames.h"
#include "SipTransaction/CSipTransaction.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

#include <algorithm>
#include <ranges>

namespace JxTech
{

namespace
{

using CSwitchback = ISipSwitchbackPersistentConnection;

constexpr unsigned uRETRY_CEILING_MS = 90000;
// A timer may fire late, so a request can be a little older than its timeout when it is given up.
// Without this margin a fresh connection could be blamed for a loss on the one before it.
constexpr unsigned uLATE_TIMER_MS = 1000;

// Indexed with STlsConnection::EState; the order must be that of the enumeration.
constexpr const char* ms_apszSTATES[] = {"TLS_NOT_ESTABLISHED",   "TLS_ESTABLISHED_NOT_READY",
                                         "TLS_ESTABLISHED_READY", "TLS_GRACEFUL_TERMINATION",
                                         "TLS_TERMINATED",        "TLS_DOWN_ERROR"};

// Whether a request that was given up just now can have gone over this connection, and not over the one before it. When
// in doubt it has not: the next one that is lost tells.
bool HasCarried(const STlsConnection& rst, JxResult res)
{
    // Errors other than a timeout count at once. If the transaction timeout were 32000 ms, a
    // connection up for 32500 ms would be spared, as the request might be older than it, and one
    // up for 33000 ms would not.
    return res != resFE_TIMEOUT ||
           CTimer::GetSystemUpTimeMs() - rst.m_uUpSinceMs >= CSipTransaction::ms_uTimeoutTimerMs + uLATE_TIMER_MS;
}

// The first hop of a context's requests; none for a "sips" URI.
std::optional<CFqdn> GetNextHop(const ISipUserAgentSvc* pUserAgent)
{
    if (pUserAgent == nullptr)
    {
        return std::nullopt;
    }
    // A preloaded route goes before the target, since it is the route that decides where the
    // request is sent first.
    const CSipHeader* const pRoute = pUserAgent->GetPreloadedRoute();
    const IUri* const pUri = pRoute != nullptr ? pRoute->GetNameAddr().GetUri() : pUserAgent->GetCurrentTarget();
    // This check also makes the cast to CSipUri below valid.
    if (pUri == nullptr || pUri->GetUriType() != IUri::eSIP)
    {
        return std::nullopt;
    }
    const CHostPort& rHostPort = static_cast<const CSipUri*>(pUri)->GetHostPort();
    return CFqdn(rHostPort.GetHost(), rHostPort.GetPort());
}

} // namespace

// What the stack knows of the controller: its two kinds of connection, that to a configured address and those to the
// addresses of a name, become one here. It calls back from within the controller's own calls, so all is posted.
class CTlsConnectionCtrl::CStackEvents final : public ISipPersistentConnectionMgr,
                                               public ISipSwitchbackPersistentConnectionMgr
{
public:
    explicit CStackEvents(CTlsConnectionCtrl& rCtrl) : m_rCtrl(rCtrl), m_rStorage(rCtrl.m_rStorage) {}

    void Close() { m_poster.Close(); }

    // To a configured address.
    void EvConnectionEstablished(void* pHandle, const CSocketAddr&, const CSocketAddr& rPeer) override
    {
        Post(pHandle, [=, this](STlsConnection& rst) {
            SipGatewayTrace(m_rStorage, eTRACE_DEBUG,
                            "TLS event EvConnectionEstablished on persistent connection 0x%zx with %s:%d",
                            ToNumber(pHandle), rPeer.GetAddress(true).CStr(), rPeer.GetPort());
            rst.m_peerAddr.SetPort(rPeer.GetPort()); // None may have been configured.
            // Ready at once: there is no other address to choose from, so no verification is
            // awaited.
            m_rCtrl.OnEstablished(rst, STlsConnection::eESTABLISHED_READY);
        });
    }
    void EvConnectionTerminated(void* pHandle) override
    {
        Post(pHandle, [=, this](STlsConnection& rst) {
            SipGatewayTrace(m_rStorage, eTRACE_DEBUG,
                            "TLS event EvConnectionTerminated on persistent connection 0x%zx with %s:%d",
                            ToNumber(pHandle), rst.m_peerAddr.GetAddress(true).CStr(), rst.m_peerAddr.GetPort());
            m_rCtrl.OnTerminated(rst);
        });
    }
    void EvErrorOnConnection(void* pHandle, JxResult res) override
    {
        Post(pHandle, [=, this](STlsConnection& rst) {
            SipGatewayTrace(m_rStorage, eTRACE_ERROR,
                            "TLS event EvErrorOnConnection with error (0x%x : %s) on a persistent connection 0x%zx "
                            "with %s:%d",
                            res, GetResultName(res).CStr(), ToNumber(pHandle), rst.m_peerAddr.GetAddress(true).CStr(),
                            rst.m_peerAddr.GetPort());
            m_rCtrl.OnError(rst, res);
        });
    }
    void EvSipErrorOnConnection(void* pHandle, const CSipPacket&, JxResult res) override
    {
        // Posted without the lookup of Post(), because the connection may be gone when its request
        // is given up. That is no error in the program; OnSipError() does nothing for a handle it
        // cannot find.
        m_poster.Post([=, this] {
            // The result is printed in two parts, bits 14 to 23 and the lower 14 bits: 0x80004005
            // gives "1-5".
            VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_WARNING,
                                "ISipPersistentConnectionMgr::EvSipErrorOnConnection with error %d-%d-%s on persistent "
                                "connection 0x%zx",
                                (res >> 14) & 0x3FF, res & 0x3FFF, JxResultGetMsgStr(res), ToNumber(pHandle));
            if (m_rCtrl.Find(pHandle) == nullptr)
            {
                SipGatewayTrace(m_rStorage, eTRACE_ERROR,
                                "TLS event EvSipErrorOnConnection with error (0x%x : %s) on a unknown persistent "
                                "connection 0x%zx",
                                res, GetResultName(res).CStr(), ToNumber(pHandle));
            }
            m_rCtrl.OnSipError(pHandle, res);
        });
    }

    // To the addresses of a name.

    // At once: the names must be known when the first handshake ends. A switchback that is terminated tells none.
    void EvDnsResult(CSwitchback*, ESipTransport, void*, uint16_t, const CString& rstrHost, uint16_t,
                     const CVector<SResolvedTarget>& rvecTargets) override
    {
        std::vector<CString> vecstrNames;
        for (const SResolvedTarget& rstTarget : rvecTargets)
        {
            if (rstTarget.m_strTarget.IsEmpty())
            {
                continue;
            }
            vecstrNames.push_back(rstTarget.m_strTarget);
            if (!IsAnIpAddress(rstTarget.m_strTarget))
            {
                std::ranges::transform(rstTarget.m_vecSocketAddr, std::back_inserter(vecstrNames),
                                       [](const CSocketAddr& rAddress) { return rAddress.GetAddress(true); });
            }
        }
        SipGatewayTrace(m_rStorage, eTRACE_DEBUG, "TLS event EvDnsResult on switchback connection with %s.",
                        rstrHost.CStr());
        m_rCtrl.m_rObserver.EvTlsDnsResolved(rstrHost, std::move(vecstrNames));
    }
    void EvConnectionCreated(CSwitchback* pSwitchback, void* pHandle) override
    {
        // The peer is read now, while the stack is reporting the handle, and travels with the
        // message. When the message runs, the stack may no longer know the connection.
        m_poster.Post(
            [=, this, peer = GetPeer(*pSwitchback, pHandle)] { m_rCtrl.OnCreated(pSwitchback, pHandle, peer); });
    }
    void EvEstablished(CSwitchback*, void* pHandle) override
    {
        Post(pHandle, [=, this](STlsConnection& rst) {
            SipGatewayTrace(m_rStorage, eTRACE_DEBUG,
                            "TLS event EvEstablished on switchback connection 0x%zx with %s:%d", ToNumber(pHandle),
                            rst.m_peerAddr.GetAddress(true).CStr(), rst.m_peerAddr.GetPort());
            // Not ready yet: a handshake that succeeded does not show that the server behind it
            // answers SIP. OnVerified() takes the next step.
            m_rCtrl.OnEstablished(rst, STlsConnection::eESTABLISHED_NOT_READY);
        });
    }
    void EvTerminated(CSwitchback*, void* pHandle) override
    {
        Post(pHandle, [=, this](STlsConnection& rst) {
            SipGatewayTrace(m_rStorage, eTRACE_DEBUG,
                            "TLS event EvTerminated on switchback connection 0x%zx with %s:%d", ToNumber(pHandle),
                            rst.m_peerAddr.GetAddress(true).CStr(), rst.m_peerAddr.GetPort());
            m_rCtrl.OnTerminated(rst);
        });
    }
    void EvError(CSwitchback*, void* pHandle, JxResult res) override
    {
        Post(pHandle, [=, this](STlsConnection& rst) {
            SipGatewayTrace(m_rStorage, eTRACE_ERROR,
                            "TLS event EvError with error (0x%x : %s) on switchback connection 0x%zx with %s:%d", res,
                            GetResultName(res).CStr(), ToNumber(pHandle), rst.m_peerAddr.GetAddress(true).CStr(),
                            rst.m_peerAddr.GetPort());
            m_rCtrl.OnError(rst, res);
        });
    }
    void EvSipErrorOnConnection(CSwitchback* pSwitchback, void* pHandle, const CSipPacket&, JxResult res) override
    {
        m_poster.Post([=, this] {
            SipGatewayTrace(m_rStorage, eTRACE_ERROR,
                            "TLS event EvSipErrorOnConnection with error (0x%x : %s) on switchback 0x%zx connection "
                            "0x%zx",
                            res, GetResultName(res).CStr(), ToNumber(pSwitchback), ToNumber(pHandle));
            m_rCtrl.OnSipError(pHandle, res);
        });
    }

private:
    // The stack tells of no connection before it has made it known, nor after its end.
    template <typename TCall>
    void Post(void* pHandle, TCall call)
    {
        // The handle is looked up when the message runs, not when it is posted, since messages
        // before it may have changed the map. A pointer to the entry must therefore not be
        // captured instead.
        m_poster.Post([=, this] {
            if (STlsConnection* const pst = m_rCtrl.Find(pHandle); JX_ASSERT(pst != nullptr))
            {
                call(*pst);
            }
        });
    }

    static CSocketAddr GetPeer(CSwitchback& rSwitchback, void* pHandle)
    {
        ESipTransport eTransport = eTLS;
        const CSocketAddr* pLocal = nullptr;
        const CSocketAddr* pPeer = nullptr;
        // GetConnection() hands out a pointer, so the address is copied. If the call fails, an
        // empty address is returned.
        return JX_ASSERT(JxSucceeded(rSwitchback.GetConnection(pHandle, eTransport, pLocal, pPeer))) ? *pPeer
                                                                                                     : CSocketAddr();
    }

    CTlsConnectionCtrl& m_rCtrl;
    const CStorage& m_rStorage;
    CCorePoster m_poster;
};

// CStackEvents copies the reference m_rStorage out of the controller while it is being built, so
// that member must be initialized before m_pStackEvents.
CTlsConnectionCtrl::CTlsConnectionCtrl(ITlsConnectionObserver& rObserver, CStorage& rStorage)
    : m_rObserver(rObserver), m_rStorage(rStorage), m_pStackEvents(std::make_unique<CStackEvents>(*this))
{
    m_coreConfig.CreateInstance(CLSID_CSipCoreConfig);
}

// Must stay in this file: the unique_ptr can delete CStackEvents only where the class is complete.
CTlsConnectionCtrl::~CTlsConnectionCtrl() = default;

// Opening

JxResult CTlsConnectionCtrl::EstablishAll(void* pLocalAddress, uint16_t uLocalPort, std::span<const STarget> targets)
{
    SipGatewayTrace(m_rStorage, eTRACE_INFO, "Establishing all TLS persistent connections.");
    const unsigned uRetryMs = m_rStorage.GetTlsPersistentRetryIntervalMs();
    // The same interval is given twice, in keeping with the constant retry.
    GetList().SetRetryConfig(CSipPersistentConnectionList::eRETRY_CONSTANT, uRetryMs, uRetryMs, uRETRY_CEILING_MS);
    GetList().ForceDnsNaptr(m_rStorage.IsForceDnsNaptrInTlsEnable());

    bool bAny = targets.empty();
    for (const STarget& rstTarget : targets)
    {
        const std::optional<CSocketAddr> peer = ToSocketAddr(rstTarget.m_peer);
        // The |= does not short-circuit, so the remaining targets are started even when one has
        // already succeeded.
        bAny |= JxSucceeded(peer ? EstablishToAddress(pLocalAddress, uLocalPort, rstTarget.m_uId, *peer)
                                 : EstablishToName(pLocalAddress, uLocalPort, rstTarget));
    }
    return bAny ? resS_OK : resFE_FAIL;
}

JxResult CTlsConnectionCtrl::EstablishToAddress(void* pLocalAddress, uint16_t uLocalPort, unsigned uId,
                                                const CSocketAddr& rPeer)
{
    void* pHandle = nullptr;
    const JxResult res = GetList().Establish(eTLS, pLocalAddress, uLocalPort, rPeer, m_pStackEvents.get(), pHandle,
                                             nullptr, CSipPersistentConnectionList::eRETRY_DEFAULT, 0);
    if (JxFailed(res))
    {
        SipGatewayTrace(m_rStorage, eTRACE_DEBUG, "Failed to establish TLS persistent connection with %s:%u.",
                        rPeer.GetAddress(true).CStr(), rPeer.GetPort());
        return res;
    }
    SipGatewayTrace(m_rStorage, eTRACE_DEBUG, "Establishing TLS persistent connection 0x%zx with %s:%u.",
                    ToNumber(pHandle), rPeer.GetAddress(true).CStr(), rPeer.GetPort());
    // The stack may call back before Establish() has returned. As its events are posted, they find
    // the entry that is made here. The name is left empty, which IsPersistentConnectionTarget()
    // has to allow for.
    m_mapTlsPersistentCx[pHandle] = {pHandle, uId, {}, rPeer};
    return resS_OK;
}

// Makes no entry in the map: the number of connections is not known until the name is resolved,
// and OnCreated() adds each when the stack reports it. Until then only the record in
// m_vecTlsSwitchbackCx exists.
JxResult CTlsConnectionCtrl::EstablishToName(void* pLocalAddress, uint16_t uLocalPort, const STarget& rstTarget)
{
    CEComPtr<CSwitchback> switchback;
    if (const JxResult res = m_coreConfig->AddSwitchbackPersistentConnection(switchback.Receive()); JxFailed(res))
    {
        return res;
    }
    const CFqdn& rServer = rstTarget.m_peer;
    switchback->SetErrorTimeoutMs(m_rStorage.GetTlsPersistentRetryIntervalMs());
    if (const JxResult res = switchback->Establish(eTLS, pLocalAddress, uLocalPort, rServer.GetHost(),
                                                   rServer.GetPort(), m_pStackEvents.get());
        JxFailed(res))
    {
        SipGatewayTrace(m_rStorage, eTRACE_DEBUG, "Failed to establish TLS switchback connection with %s:%u.",
                        rServer.GetHost().CStr(), rServer.GetPort());
        // The switchback was already added to the core configuration, so a failure must take it
        // out again.
        m_coreConfig->RemoveSwitchbackPersistentConnection(switchback.Get());
        return res;
    }
    SipGatewayTrace(m_rStorage, eTRACE_DEBUG, "Establishing TLS switchback connection with %s:%u.",
                    rServer.GetHost().CStr(), rServer.GetPort());
    m_vecTlsSwitchbackCx.push_back({rstTarget, std::move(switchback)});
    return resS_OK;
}

// The stack's events

void CTlsConnectionCtrl::OnCreated(CSwitchback* pSwitchback, void* pHandle, const CSocketAddr& rPeer)
{
    const auto itRecord = std::ranges::find(m_vecTlsSwitchbackCx, pSwitchback,
                                            [](const SSwitchback& rst) { return rst.m_connection.Get(); });
    if (!JX_ASSERT(itRecord != m_vecTlsSwitchbackCx.end() && Find(pHandle) == nullptr))
    {
        SipGatewayTrace(m_rStorage, eTRACE_ERROR,
                        "TLS event EvConnectionCreated on a switchback connection 0x%zx already existing.",
                        ToNumber(pHandle));
        return;
    }

    // The first address of a name has the row that was planned; each further one gets its own.
    STarget stTarget = itRecord->m_stTarget;
    // Counted before the new entry is inserted, or the first connection would count itself. For a
    // name with three addresses the first keeps the planned target, and the second and third each
    // add one. While everything is being closed no more are added, but the connection still enters
    // the map, as its end must be awaited.
    if (!m_bTerminating &&
        std::ranges::count(m_mapTlsPersistentCx | std::views::values, pSwitchback, &STlsConnection::m_pSwitchback) != 0)
    {
        m_rStorage.GetGwProv().AddTlsPersistentConnection(m_rStorage.GetName(), stTarget);
    }
    m_mapTlsPersistentCx[pHandle] = {pHandle, stTarget.m_uId, stTarget.m_peer, rPeer, pSwitchback};
    SipGatewayTrace(m_rStorage, eTRACE_DEBUG,
                    "TLS event EvConnectionCreated on a switchback connection 0x%zx with %s:%d", ToNumber(pHandle),
                    rPeer.GetAddress(true).CStr(), rPeer.GetPort());
    SipGatewayTrace(m_rStorage, eTRACE_DEBUG, "TLS switchback connection 0x%zx created.", ToNumber(pHandle));
}

void CTlsConnectionCtrl::OnEstablished(STlsConnection& rst, STlsConnection::EState eState)
{
    // Set at each establishment, because an entry outlives errors and reconnects. HasCarried()
    // measures from here.
    rst.m_uUpSinceMs = CTimer::GetSystemUpTimeMs();
    SetState(rst, eState);
    // A connection that comes up during the shutdown is closed right away, and the observer does
    // not hear of it.
    m_bTerminating ? Terminate(rst) : m_rObserver.EvTlsConnectionEstablished(rst);
}

// The entry stays in the map, since the stack goes on trying with the same handle. During the
// shutdown this must not go on, so the connection is terminated instead.
void CTlsConnectionCtrl::OnError(STlsConnection& rst, JxResult res)
{
    SetState(rst, STlsConnection::eDOWN_ERROR);
    m_bTerminating ? Terminate(rst) : m_rObserver.EvTlsConnectionError(rst, res);
}

void CTlsConnectionCtrl::OnSipError(void* pHandle, JxResult res)
{
    if (STlsConnection* const pst = Find(pHandle); pst != nullptr && HasCarried(*pst, res))
    {
        // Must come before the change of state: Disconnect() does nothing for a connection in
        // eNOT_ESTABLISHED. The error it provokes arrives as a message, so the state read below is
        // still the old one.
        Disconnect(*pst);
        if (pst->m_eState == STlsConnection::eESTABLISHED_NOT_READY)
        {
            SetState(*pst, STlsConnection::eNOT_ESTABLISHED); // The keep-alive takes the same answer for a good one.
        }
    }
}

void CTlsConnectionCtrl::OnTerminated(STlsConnection& rst)
{
    SetState(rst, STlsConnection::eTERMINATED);
    // A copy, because the erase destroys what rst refers to. The entry goes before the observer is
    // told, so that a lookup made from the callback no longer finds the connection.
    const STlsConnection stEnded = rst;
    m_mapTlsPersistentCx.erase(rst.m_pHandle);
    m_rObserver.EvTlsConnectionTerminated(stEnded);
    // This may have been the last connection that the shutdown was waiting for.
    CompleteIfTerminated();
}

void CTlsConnectionCtrl::SetState(STlsConnection& rst, STlsConnection::EState eState) const
{
    SipGatewayTrace(m_rStorage, eTRACE_DEBUG,
                    "TLS persistent connection 0x%zx (id %d) with %s:%d state changed from %s to %s.",
                    ToNumber(rst.m_pHandle), rst.m_uId, rst.m_peerAddr.GetAddress(true).CStr(),
                    rst.m_peerAddr.GetPort(), ms_apszSTATES[rst.m_eState], ms_apszSTATES[eState]);
    rst.m_eState = eState;
}

// Failing over and switching back

void CTlsConnectionCtrl::ConnectivityVerifiedA(const CSocketAddr& rPeer, bool bReachable)
{
    // The capture copies the address, so the caller's object need not outlive the call. The end of
    // a connection brought about here is reported by message, and thus cannot erase an entry
    // during the loop.
    m_poster.Post([=, this] {
        // The registrar and the proxy may be two names of one address.
        for (STlsConnection& rst : m_mapTlsPersistentCx | std::views::values)
        {
            if (!rst.m_peerAddr.IsEqualAddress(rPeer) || !rst.m_peerAddr.IsEqualPort(rPeer))
            {
                continue;
            }
            // Applies to both kinds of connection. A good result matters only to those still
            // waiting for it, so a repeated one changes nothing.
            if (!bReachable)
            {
                Disconnect(rst);
            }
            else if (rst.m_eState == STlsConnection::eESTABLISHED_NOT_READY)
            {
                OnVerified(rst);
            }
        }
    });
}

// Makes a verified connection ready and winds down the less preferred ones of the same switchback.
// It may be called only in eESTABLISHED_NOT_READY, a state that is set for connections of a
// switchback alone, so m_pSwitchback is not null.
void CTlsConnectionCtrl::OnVerified(STlsConnection& rst)
{
    CSwitchback& rSwitchback = *rst.m_pSwitchback;
    rSwitchback.ConnectivityVerified(rst.m_pHandle);
    SetState(rst, STlsConnection::eESTABLISHED_READY);
    m_rObserver.EvTlsConnectionEstablished(rst);

    unsigned uPriority = 0;
    // Without a priority there is nothing to compare with, and the other connections are left as
    // they are.
    if (JxFailed(rSwitchback.GetPriority(rst.m_pHandle, uPriority)))
    {
        return;
    }
    for (STlsConnection& rstOther : m_mapTlsPersistentCx | std::views::values)
    {
        unsigned uOtherPriority = 0;
        // A higher number is less preferred. If the verified connection has 1, those with 0 and 1
        // stay and the one with 2 is wound down.
        if (rstOther.m_pSwitchback != &rSwitchback ||
            JxFailed(rSwitchback.GetPriority(rstOther.m_pHandle, uOtherPriority)) || uOtherPriority <= uPriority)
        {
            continue;
        }
        // A connection that is up may still be in use. It stays open until
        // TerminateGracefulConnectionA() is called for it.
        if (rstOther.m_eState == STlsConnection::eESTABLISHED_NOT_READY ||
            rstOther.m_eState == STlsConnection::eESTABLISHED_READY)
        {
            SetState(rstOther, STlsConnection::eGRACEFUL_TERMINATION);
            m_rObserver.EvTlsConnectionGracefulTermination(rstOther);
        }
        else if (rstOther.m_eState != STlsConnection::eGRACEFUL_TERMINATION)
        {
            Terminate(rstOther);
        }
    }
}

// The stack then reports an error, and tries again.
void CTlsConnectionCtrl::Disconnect(const STlsConnection& rst)
{
    // In these two states there is no established connection to bring down.
    if (rst.m_eState != STlsConnection::eNOT_ESTABLISHED && rst.m_eState != STlsConnection::eDOWN_ERROR)
    {
        rst.m_pSwitchback != nullptr ? rst.m_pSwitchback->GenerateError(rst.m_pHandle)
                                     : GetList().Disconnect(rst.m_pHandle);
    }
}

// Closing

void CTlsConnectionCtrl::TerminateGracefulConnectionA(void* pHandle)
{
    m_poster.Post([=, this] {
        // Checked when the message runs: by then the connection may have ended, or have fallen
        // into an error and changed its state. In those cases the request is ignored.
        if (const STlsConnection* const pst = Find(pHandle);
            pst != nullptr && pst->m_eState == STlsConnection::eGRACEFUL_TERMINATION)
        {
            Terminate(*pst);
        }
    });
}

// Only asks the stack for the end. The entry stays in the map until the stack reports it and
// OnTerminated() erases it, so callers may go on using rst and iterating.
void CTlsConnectionCtrl::Terminate(const STlsConnection& rst)
{
    if (rst.m_pSwitchback != nullptr)
    {
        SipGatewayTrace(m_rStorage, eTRACE_DEBUG, "Terminate TLS switchback connection 0x%zx.",
                        ToNumber(rst.m_pHandle));
        rst.m_pSwitchback->Terminate(rst.m_pHandle);
        return;
    }
    SipGatewayTrace(m_rStorage, eTRACE_DEBUG, "Terminate TLS persistent connection 0x%zx.", ToNumber(rst.m_pHandle));
    GetList().Terminate(rst.m_pHandle);
}

void CTlsConnectionCtrl::TerminateAllA()
{
    // The switchbacks open no more from here on, and what they have told until now comes before the message.
    for (const SSwitchback& rst : m_vecTlsSwitchbackCx)
    {
        // The records stay in m_vecTlsSwitchbackCx, because OnCreated() looks there for
        // connections whose message is still waiting.
        m_coreConfig->RemoveSwitchbackPersistentConnection(rst.m_connection.Get());
    }
    m_poster.Post([this] { TerminateAll(); });
}

void CTlsConnectionCtrl::TerminateAll()
{
    m_bTerminating = true;
    SipGatewayTrace(m_rStorage, eTRACE_DEBUG, "Allow %d seconds to terminate all TLS connections.",
                    ms_uTIMER_TLS_TERMINATION_GUARD_S);
    // Started before anything is closed. It bounds the wait for a stack that never reports some
    // end.
    m_guard.Start(ms_uTIMER_TLS_TERMINATION_GUARD_S * 1000);
    for (const STlsConnection& rst : m_mapTlsPersistentCx | std::views::values)
    {
        // Those with a switchback were dealt with when TerminateAllA() removed it; only the
        // connections to configured addresses are left to close.
        if (rst.m_pSwitchback == nullptr)
        {
            Terminate(rst);
        }
    }
    // With no connection in the map no event will come, so the end must be told from here.
    CompleteIfTerminated();
}

// Tells the observer of the end once the shutdown has begun and the map is empty. The controller
// must outlive that callback, as OnGuardExpired() still uses its members afterwards.
void CTlsConnectionCtrl::CompleteIfTerminated()
{
    if (m_bTerminating && m_mapTlsPersistentCx.empty())
    {
        SipGatewayTrace(m_rStorage, eTRACE_DEBUG, "All TLS connections are now terminated.");
        m_guard.Stop();
        m_pStackEvents->Close();
        m_rObserver.EvAllTlsConnectionsTerminated();
    }
}

void CTlsConnectionCtrl::OnGuardExpired()
{
    SipGatewayTrace(m_rStorage, eTRACE_ERROR,
                    "Some TLS connections were not terminated in the allowed time. Force termination of all pending "
                    "TLS connections.");
    JX_ASSERT(false);
    // Emptied by hand so that the check in CompleteIfTerminated() passes. The observer gets no
    // EvTlsConnectionTerminated for these connections, just the final report.
    m_mapTlsPersistentCx.clear();
    CompleteIfTerminated();

    // The stack cannot be made to forget it, and may call at any time.
    static std::vector<std::unique_ptr<CStackEvents>> ms_vecpAbandoned;
    // Moved out only now, since CompleteIfTerminated() above still has to close it. The static
    // list keeps the object alive after the controller has gone.
    ms_vecpAbandoned.push_back(std::move(m_pStackEvents));
}

// Contexts

bool CTlsConnectionCtrl::IsLocalAddress(const CSocketAddr& rLocal) const
{
    // The stack is asked each time, for both kinds of connection. The pointers are followed only
    // after a success, so a connection it cannot describe does not match.
    return std::ranges::any_of(m_mapTlsPersistentCx | std::views::values, [&](const STlsConnection& rst) {
        ESipTransport eTransport = eTLS;
        const CSocketAddr* pLocal = nullptr;
        const CSocketAddr* pPeer = nullptr;
        const JxResult res = rst.m_pSwitchback != nullptr
                                 ? rst.m_pSwitchback->GetConnection(rst.m_pHandle, eTransport, pLocal, pPeer)
                                 : GetList().GetConnection(rst.m_pHandle, eTransport, pLocal, pPeer);
        return JxSucceeded(res) && *pLocal == rLocal;
    });
}

bool CTlsConnectionCtrl::IsPersistentConnectionTarget(const CFqdn& rTarget) const
{
    if (const std::optional<CSocketAddr> address = ToSocketAddr(rTarget))
    {
        return FindByPeer(*address) != nullptr;
    }
    // Connections to configured addresses have an empty m_fqdn, so an empty target would match
    // them all without the first check. A name matches only once a connection for it has been
    // created.
    return !rTarget.IsEmpty() &&
           std::ranges::count(m_mapTlsPersistentCx | std::views::values, rTarget, &STlsConnection::m_fqdn) != 0;
}

// Ties a context to the connection its requests should use. The next hop finds the switchback,
// pTarget or the next hop finds the peer, and the two searches complete each other. If nothing
// matches, the context is left as it was.
void CTlsConnectionCtrl::UpdateContextPersistentConnection(IEComUnknown& rContext, const CSocketAddr* pTarget)
{
    const auto persistent = GetInterface<ISipPersistentConnectionSvc>(&rContext);
    const auto userAgent = GetInterface<ISipUserAgentSvc>(&rContext);
    if (!persistent)
    {
        return;
    }

    const std::optional<CFqdn> nextHop = GetNextHop(userAgent.Get());
    CSwitchback* pSwitchback = nextHop ? FindSwitchback(*nextHop) : nullptr;
    // An explicit target wins over the next hop. A next hop without a port gets the default one.
    // If it is a name, there is no peer: the context is then given the switchback but no
    // particular connection.
    const std::optional<CSocketAddr> peer =
        pTarget != nullptr ? *pTarget
        : nextHop          ? ToSocketAddr(nextHop->GetHost(), OrDefaultSipPort(nextHop->GetPort(), true))
                           : std::nullopt;
    const STlsConnection* const pst = peer ? FindByPeer(*peer, pSwitchback) : nullptr;
    if (pSwitchback == nullptr && pst != nullptr)
    {
        pSwitchback = pst->m_pSwitchback; // A proxy calls on behalf of others: the next hop is not always the peer.
    }
    if (pSwitchback != nullptr)
    {
        persistent->SetSwitchbackPersistentConnection(pSwitchback);
    }
    if (pst != nullptr)
    {
        SipGatewayTrace(m_rStorage, eTRACE_DEBUG, "Update TLS context opaque (%p to %p) for %s:%d",
                        persistent->GetPersistentConnection(), pst->m_pHandle, peer->GetAddress(true).CStr(),
                        peer->GetPort());
        persistent->SetPersistentConnection(pst->m_pHandle);
    }

    // The server then sends its requests over the same connection.
    if ((pSwitchback != nullptr || pst != nullptr) && userAgent && !userAgent->GetLocalContacts().empty())
    {
        CSipHeader& rContact = *userAgent->GetLocalContacts()[0];
        CSipUri* const pUri = rContact.GetNameAddr().GetSipUri();
        if (!JX_ASSERT(pUri != nullptr))
        {
            SipGatewayTrace(m_rStorage, eTRACE_ERROR, "Contact doesn't contains SIP URI.");
            return;
        }
        pUri->GetHostPort().SetPort(m_rStorage.m_uSecondContactPort);
        rContact.RemoveRawHeader();
    }
}

// Null for an unknown handle. The pointer is good only until the entry is erased, so it must not
// be kept beyond the current message.
STlsConnection* CTlsConnectionCtrl::Find(void* pHandle)
{
    const auto it = m_mapTlsPersistentCx.find(pHandle);
    return it != m_mapTlsPersistentCx.end() ? &it->second : nullptr;
}

// Finds a connection by address and port; a null pSwitchback allows those of any kind. Several
// entries can share one peer, and one that is up is preferred.
const STlsConnection* CTlsConnectionCtrl::FindByPeer(const CSocketAddr& rPeer, const CSwitchback* pSwitchback) const
{
    const STlsConnection* pstFound = nullptr;
    for (const STlsConnection& rst : m_mapTlsPersistentCx | std::views::values)
    {
        // A first match is taken in any state, a later one only if it is up. With one down and
        // then one up the second is returned; in the opposite order the first is kept.
        if (rst.m_peerAddr.IsEqualAddress(rPeer) && rst.m_peerAddr.IsEqualPort(rPeer) &&
            (pSwitchback == nullptr || rst.m_pSwitchback == pSwitchback) && (pstFound == nullptr || rst.IsUp()))
        {
            pstFound = &rst;
        }
    }
    return pstFound;
}

// An address is traced through its connection, so the result is null for a configured address that
// has no switchback. A name is compared with the targets given to EstablishToName(), which works
// even before any connection exists.
CSwitchback* CTlsConnectionCtrl::FindSwitchback(const CFqdn& rTarget) const
{
    if (const std::optional<CSocketAddr> address = ToSocketAddr(rTarget))
    {
        const STlsConnection* const pst = FindByPeer(*address);
        return pst != nullptr ? pst->m_pSwitchback : nullptr;
    }
    const auto it =
        std::ranges::find(m_vecTlsSwitchbackCx, rTarget, [](const SSwitchback& rst) { return rst.m_stTarget.m_peer; });
    return it != m_vecTlsSwitchbackCx.end() ? it->m_connection.Get() : nullptr;
}

} // namespace JxTech
