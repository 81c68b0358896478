/*
 * Keeps a list of connections to the resolved addresses of one server, in order of preference, and
 * tries to hold the best reachable one open. Establish() starts a resolution. Its answer passes
 * through ChooseTargets() and MergeTargets() into m_vecpstConnections, and
 * ConnectToHighestPriorityAvailableTarget() then walks that list from the front. Events from the
 * persistent connection list move the entries between states; failed ones rest until the error
 * timer makes them idle and resolves again. Calls to the manager may end connections, so code that
 * goes on afterwards works with handles and looks them up anew.
 */
#include "SipCoreSvc/CSipPersistentConnectionManagement.h"

#include "SipCore/CSipNetworkInterfaceList.h"
#include "SipCore/SipStackObjects.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// Inclusive lower bound: 5000 is accepted, 4999 is refused. The trace in SetErrorTimeoutMs()
// spells the number out, so both have to change together.
constexpr unsigned uMIN_ERROR_TIMEOUT_MS = 5000;

} // namespace

// The output is nulled before the check, so a refused call leaves no stale pointer with the
// caller.
JxResult CSipPersistentConnectionManagement::CreateInstance(IEComUnknown* pOuterIEComUnknown,
                                                            CEComDelegatingUnknown** ppObject)
{
    *ppObject = nullptr;
    if (pOuterIEComUnknown != nullptr)
    {
        JxTrace2(nullptr, g_stSipFeatureEComNode<CSipPersistentConnectionManagement>,
                 "CSipPersistentConnectionManagement(static)::CreateInstance()-pOuterIEComUnknown is not NULL");
        return resFE_INVALID_ARGUMENT;
    }
    *ppObject = new CSipPersistentConnectionManagement;
    return resS_OK;
}

JxResult CSipPersistentConnectionManagement::InitializeInstance()
{
    if (g_pCoreThread == nullptr)
    {
        JxTrace2(nullptr, g_stSipFeatureEComNode<CSipPersistentConnectionManagement>,
                 "CSipPersistentConnectionManagement(%p)::InitializeInstance-g_pCoreThread not initialized.", this);
        return resFE_INVALID_STATE;
    }
    return resS_OK;
}

JxResult CSipPersistentConnectionManagement::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<ISipSwitchbackPersistentConnection>(this, riid, ppInterface)
               ? resS_OK
               : CCoreObject::NonDelegatingQueryIf(riid, ppInterface);
}

// What the application asks for

JxResult CSipPersistentConnectionManagement::SetErrorTimeoutMs(unsigned uTimeoutMs)
{
    if (uTimeoutMs < uMIN_ERROR_TIMEOUT_MS)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                 "CSipPersistentConnectionManagement(%p)::SetErrorTimeoutMs()-Error timeout is less than 5000 ms (%u).",
                 this, uTimeoutMs);
        return resFE_INVALID_ARGUMENT;
    }
    // Read only when the timer is started. A timer that is already running keeps its old duration.
    m_uErrorTimeoutMs = uTimeoutMs;
    return resS_OK;
}

// Success means only that the resolution has begun; addresses and connections are reported through
// pMgr. That pointer is kept as it is, so the manager has to outlive the connections, until
// termination has finished.
JxResult CSipPersistentConnectionManagement::Establish(ESipTransport eTransport, void* pLocalAddress,
                                                       uint16_t uLocalPort, const CString& rstrHost, uint16_t uPort,
                                                       ISipSwitchbackPersistentConnectionMgr* pMgr)
{
    if (pLocalAddress == nullptr || pMgr == nullptr || eTransport == eINVALID_TRANSPORT)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                 "CSipPersistentConnectionManagement(%p)::Establish()-Invalid param (%i, %i, %p).", this, eTransport,
                 pLocalAddress == nullptr, static_cast<void*>(pMgr));
        return resFE_INVALID_ARGUMENT;
    }
    // Also refuses while a termination is still under way. That includes a call made from within
    // the last EvTerminated(), because the state returns to eIDLE only after that event.
    if (m_eState != EState::eIDLE || g_pSipPersistentConnectionList == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                 "CSipPersistentConnectionManagement(%p)::Establish()-Establish already done (%i) or stack not started "
                 "(%p).",
                 this, m_eState != EState::eIDLE, static_cast<void*>(g_pSipPersistentConnectionList));
        return resFE_INVALID_STATE;
    }
    if (JxFailed(g_pSipPersistentConnectionList->CreateUriToResolve(eTransport, rstrHost, uPort, m_pUri)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                 "CSipPersistentConnectionManagement(%p)::Establish()-Could not create URI to resolve.", this);
        return resFE_INVALID_ARGUMENT;
    }
    m_eTransport = eTransport;
    m_pLocalAddress = pLocalAddress;
    m_uLocalPort = uLocalPort;
    m_pMgr = pMgr;
    // Set before resolving, since an answer that finds any other state is dropped.
    m_eState = EState::eACTIVE;
    Resolve();
    return resS_OK;
}

// Repeated calls, and calls before Establish(), succeed and do nothing. Connections that the list
// knows end later, through EvConnectionTerminated(); the object becomes idle with the last of
// them.
JxResult CSipPersistentConnectionManagement::Terminate()
{
    if (m_eState != EState::eACTIVE)
    {
        return resS_OK;
    }
    // The list still reports to this object, so it must survive even if the application releases
    // its last reference now.
    m_untilTerminated = CEComPtr<ISipSwitchbackPersistentConnection>::Share(this);
    // Changed before any connection is ended: a pending resolution is then ignored, no new attempt
    // starts, and an EvConnectionTerminated() that arrives during the loop can already finish the
    // termination.
    m_eState = EState::eTERMINATING;
    // Otherwise its expiry would resolve again, with a URI that the end of the termination has
    // cleared.
    m_errorTimer.Stop();
    // An address that was never handed to the list gets no termination event and would keep the
    // vector from becoming empty. Without the list no event can come for any entry, so all of them
    // go.
    std::erase_if(m_vecpstConnections, [](const auto& rpst) {
        return rpst->m_pListed == nullptr || g_pSipPersistentConnectionList == nullptr;
    });
    // Walks a copy of the handles, because entries may leave the vector while their connections
    // are being terminated.
    for (void* const pConnection : GetHandles())
    {
        const SPersistentConnection* const pst = Find(pConnection);
        if (pst != nullptr && pst->m_eState != EConnectionState::eTERMINATING && JxFailed(Terminate(pConnection)))
        {
            JxTrace2(
                nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                "CSipPersistentConnectionManagement(%p)::Terminate()-Terminating the persistent connection has failed.",
                this);
        }
    }
    // Needed where nothing was left to wait for, for example when no address had been tried yet.
    FinishTerminationIfDone();
    return resS_OK;
}

// Releasing the reference to itself may destroy the object, so it comes last here, and callers
// touch no member after this call.
void CSipPersistentConnectionManagement::FinishTerminationIfDone()
{
    if (m_eState == EState::eTERMINATING && m_vecpstConnections.empty())
    {
        m_eState = EState::eIDLE;
        m_pMgr = nullptr;
        m_pUri = nullptr;
        m_untilTerminated.Reset();
    }
}

// A successful call only marks the entry; it stays in the vector until EvConnectionTerminated()
// removes it. Meanwhile it is neither reconnected nor reported as failed.
JxResult CSipPersistentConnectionManagement::Terminate(void* pConnection)
{
    const SPersistentConnection* const pst = Find(pConnection, "Terminate");
    if (pst == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res = g_pSipPersistentConnectionList->Terminate(pst->m_pListed);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                 "CSipPersistentConnectionManagement(%p)::Terminate()-Failed to terminate.", this);
    }
    else if (SPersistentConnection* const pstLeft = Find(pConnection); pstLeft != nullptr)
    {
        // Uses a fresh lookup, since EvConnectionTerminated() frees the entry and the earlier
        // pointer would dangle if that had happened during the list's call.
        pstLeft->m_eState = EConnectionState::eTERMINATING;
    }
    return res;
}

// Accepted only in eESTABLISHED, so a second call for the same connection returns
// resFE_INVALID_STATE. A connection that failed and came back has to be verified again.
JxResult CSipPersistentConnectionManagement::ConnectivityVerified(void* pConnection)
{
    SPersistentConnection* const pst = Find(pConnection, "ConnectivityVerified");
    if (pst == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (pst->m_eState != EConnectionState::eESTABLISHED)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                 "CSipPersistentConnectionManagement(%p)::ConnectivityVerified()-Persistent connection is not in "
                 "established state (%i).",
                 this, static_cast<int>(pst->m_eState));
        return resFE_INVALID_STATE;
    }
    pst->m_eState = EConnectionState::eVERIFIED;
    return resS_OK;
}

// Does not touch the entry's state. It becomes eERROR in EvErrorOnConnection(), once the list
// reports the loss.
JxResult CSipPersistentConnectionManagement::GenerateError(void* pConnection)
{
    const SPersistentConnection* const pst = Find(pConnection, "GenerateError");
    if (pst == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res = g_pSipPersistentConnectionList->Disconnect(pst->m_pListed);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                 "CSipPersistentConnectionManagement(%p)::GenerateError()-Disconnect has failed.", this);
    }
    return res;
}

bool CSipPersistentConnectionManagement::IsVerified(void* pConnection)
{
    const SPersistentConnection* const pst = Find(pConnection, "IsVerified");
    return pst != nullptr && pst->m_eState == EConnectionState::eVERIFIED;
}

// The priority is the position in the vector, with failed and untried entries counted: the third
// entry yields 2. A later resolution may reorder the vector, so the number should not be stored.
// On failure ruPriority is left unchanged.
JxResult CSipPersistentConnectionManagement::GetPriority(void* pConnection, unsigned& ruPriority)
{
    const SPersistentConnection* const pst = Find(pConnection, "GetPriority");
    if (pst == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    const auto it = std::ranges::find(m_vecpstConnections, pst, [](const auto& rpst) { return rpst.get(); });
    ruPriority = static_cast<unsigned>(it - m_vecpstConnections.begin());
    return resS_OK;
}

JxResult CSipPersistentConnectionManagement::GetConnection(void* pConnection, ESipTransport& reTransport,
                                                           const CSocketAddr*& rpLocalAddr,
                                                           const CSocketAddr*& rpPeerAddr)
{
    const SPersistentConnection* const pst = Find(pConnection, "GetConnection");
    if (pst == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res =
        g_pSipPersistentConnectionList->GetConnection(pst->m_pListed, reTransport, rpLocalAddr, rpPeerAddr);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                 "CSipPersistentConnectionManagement(%p)::GetConnection()-GetConnection has failed.", this);
    }
    return res;
}

// Includes addresses that were not tried yet, for which the manager has not had
// EvConnectionCreated(). The order is that of GetPriority().
void CSipPersistentConnectionManagement::GetPersistentConnections(CVector<void*>& rvecpConnections)
{
    rvecpConnections.EraseAll();
    for (void* const pConnection : GetHandles())
    {
        rvecpConnections.Append(pConnection);
    }
}

// A response is only checked: its peer address must belong to a connection that is up, and neither
// the packet nor rpConnection is changed. A request gets its addresses from the chosen connection.
JxResult CSipPersistentConnectionManagement::UpdatePacket(CSipPacket& rPacket, void*& rpConnection)
{
    if (rPacket.IsResponse())
    {
        const auto it = std::ranges::find(m_vecpstConnections, rPacket.GetPeerAddr(),
                                          [](const auto& rpst) { return rpst->m_addr; });
        if (it == m_vecpstConnections.end())
        {
            JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                     "CSipPersistentConnectionManagement(%p)::UpdatePacket()-No connection could be found to send the "
                     "response.",
                     this);
            return resFE_SIPCORE_PACKET_UPDATE_FAILED;
        }
        if (!(*it)->IsUp())
        {
            JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                     "CSipPersistentConnectionManagement(%p)::UpdatePacket()-The connection state (%i) is not "
                     "establish or verified.",
                     this, static_cast<int>((*it)->m_eState));
            return resFE_SIPCORE_PACKET_UPDATE_FAILED;
        }
        return resS_OK;
    }

    // Without a handle only a verified connection will do, and the first in order wins: with
    // eESTABLISHED, eVERIFIED, eVERIFIED it is the second entry. The choice is handed back through
    // rpConnection.
    if (rpConnection == nullptr)
    {
        const auto it = std::ranges::find(m_vecpstConnections, EConnectionState::eVERIFIED,
                                          [](const auto& rpst) { return rpst->m_eState; });
        if (it == m_vecpstConnections.end())
        {
            JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                     "CSipPersistentConnectionManagement(%p)::UpdatePacket()-No connection established and verified "
                     "could be found to send the "
                     "request.",
                     this);
            return resFE_SIPCORE_PACKET_UPDATE_FAILED;
        }
        rpConnection = it->get();
    }
    const SPersistentConnection* const pst = Find(rpConnection, "UpdatePacket");
    if (pst == nullptr)
    {
        return resFE_SIPCORE_PACKET_UPDATE_FAILED;
    }
    // With an explicit handle eESTABLISHED is enough. This lets the application send the very
    // request by which it checks the server before it calls ConnectivityVerified().
    if (!pst->IsUp())
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                 "CSipPersistentConnectionManagement(%p)::UpdatePacket()-Connection is not established (%i).", this,
                 static_cast<int>(pst->m_eState));
        return resFE_SIPCORE_PACKET_UPDATE_FAILED;
    }
    if (!g_pSipPersistentConnectionList->UpdatePacket(rPacket, pst->m_pListed))
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                 "CSipPersistentConnectionManagement(%p)::UpdatePacket()-Could not get the addresses of the persistent "
                 "connection.",
                 this);
        return resFE_SIPCORE_PACKET_UPDATE_FAILED;
    }
    return resS_OK;
}

// The addresses of the server

void CSipPersistentConnectionManagement::Resolve()
{
    // The answer always comes later: the application has to know what it asked for first.
    const auto onResolved = [self = CEComPtr<ISipSwitchbackPersistentConnection>::Share(this), this,
                             uResolution = ++m_uResolutions](const CServerLocator::CTargets& rlststTargets) {
        // Drops outdated answers. If resolution 2 starts while 1 is pending, the answer to 1 finds
        // the counter at 2 and is ignored. The counter is not reset by a termination, so an answer
        // meant for an earlier server does not match either. The captured reference keeps the
        // object alive until then.
        if (m_eState == EState::eACTIVE && uResolution == m_uResolutions)
        {
            OnResolved(rlststTargets);
        }
    };
    CServerLocator::CTargets lststTargets;
    // Any other result, failures included, takes the same path with whatever targets were filled
    // in. A failure without targets thus becomes an empty answer, which starts the error timer.
    if (CServerLocator::ResolveUri(*m_pUri, lststTargets, onResolved) != resSW_SIPCORE_WAIT_ASYNC_RESPONSE)
    {
        PostToCore([onResolved, lststTargets] { onResolved(lststTargets); });
    }
}

void CSipPersistentConnectionManagement::OnResolved(const CServerLocator::CTargets& rlststTargets)
{
    const CVector<SResolvedTarget> vecTargets = ChooseTargets(rlststTargets);
    MergeTargets(vecTargets);
    // Checked again because MergeTargets() may call the manager, which may terminate everything;
    // m_pMgr and m_pUri can then be null.
    if (m_eState == EState::eACTIVE)
    {
        // With no address there is no connection whose failure would start the timer, so it is
        // started here to get another resolution.
        if (vecTargets.IsEmpty() && !m_errorTimer.IsRunning())
        {
            m_errorTimer.Start(m_uErrorTimeoutMs);
        }
        // A copy, because the manager may terminate during the event and so destroy m_pUri while
        // its host is still being read.
        const CHostPort server = m_pUri->GetHostPort();
        m_pMgr->EvDnsResult(this, m_eTransport, m_pLocalAddress, m_uLocalPort, server.GetHost(), server.GetPort(),
                            vecTargets);
    }
    ConnectToHighestPriorityAvailableTarget();
}

// Those that the local interface may reach, each once.
CVector<CSipPersistentConnectionManagement::SResolvedTarget> CSipPersistentConnectionManagement::ChooseTargets(
    const CServerLocator::CTargets& rlststTargets) const
{
    CVector<SResolvedTarget> vecTargets;
    const CSocketAddr* const pLocalAddr = g_pSipNetworkInterfaceList != nullptr
                                              ? g_pSipNetworkInterfaceList->FindNetworkInterface(m_pLocalAddress)
                                              : nullptr;
    // Without a local interface the answer counts as empty: idle and failed entries are dropped,
    // and the error timer leads to a later attempt.
    if (pLocalAddr == nullptr)
    {
        return vecTargets;
    }
    // Shared by all records, so an address belongs to the first host that names it. Host X with a,
    // b followed by host Y with b, c gives X with a, b and Y with c. A host left without addresses
    // is omitted.
    std::vector<CSocketAddr> vecKnown;
    for (const SNaptrRecord& rstRecord : rlststTargets)
    {
        if (CServerLocator::GetTransport(rstRecord) != m_eTransport)
        {
            continue;
        }
        for (const SSrvRecord& rstServer : rstRecord.lstSrvRecord)
        {
            SResolvedTarget stTarget{rstServer.strTarget, {}};
            for (const CSocketAddr& rAddress : rstServer.lstSocketAddr)
            {
                if (rAddress.GetAddressFamily() == pLocalAddr->GetAddressFamily() &&
                    std::ranges::find(vecKnown, rAddress) == vecKnown.end())
                {
                    vecKnown.push_back(rAddress);
                    stTarget.m_vecSocketAddr.Append(rAddress);
                }
            }
            if (!stTarget.m_vecSocketAddr.IsEmpty())
            {
                vecTargets.Append(std::move(stTarget));
            }
        }
    }
    return vecTargets;
}

void CSipPersistentConnectionManagement::MergeTargets(const CVector<SResolvedTarget>& rvecTargets)
{
    // Entries before itNext are already in their new order. With a, b, c in the vector and targets
    // c, d, moving c gives c, a, b and inserting d gives c, d, a, b; itNext then points to a,
    // where the outdated ones begin.
    auto itNext = m_vecpstConnections.begin();
    for (const SResolvedTarget& rstTarget : rvecTargets)
    {
        for (const CSocketAddr& rAddress : rstTarget.m_vecSocketAddr)
        {
            const auto it = std::find_if(itNext, m_vecpstConnections.end(),
                                         [&](const auto& rpst) { return rpst->m_addr == rAddress; });
            if (it == m_vecpstConnections.end())
            {
                // Inserting invalidates iterators, so itNext is taken from the result.
                itNext = m_vecpstConnections.insert(
                    itNext, std::make_unique<SPersistentConnection>(SPersistentConnection{rAddress}));
            }
            else
            {
                // Moves the entry forward and keeps the order of those it passes. Only the owning
                // pointers move, so the application's handle and the connection's state survive.
                std::rotate(itNext, it, it + 1);
            }
            ++itNext;
        }
    }

    // The others are no longer the server's: those that work stay until they fail.
    std::vector<void*> vecpOld;
    std::for_each(itNext, m_vecpstConnections.end(), [&](const auto& rpst) { vecpOld.push_back(rpst.get()); });
    for (void* const pConnection : vecpOld)
    {
        // Looked up in every round: the manager may have ended this entry during EvError() for an
        // earlier one.
        const SPersistentConnection* const pst = Find(pConnection);
        if (pst == nullptr || (pst->m_eState != EConnectionState::eIDLE && pst->m_eState != EConnectionState::eERROR))
        {
            continue;
        }
        // The list has no connection for this address, so there is nothing to terminate and no
        // event to send.
        if (pst->m_pListed == nullptr)
        {
            std::erase_if(m_vecpstConnections, [pst](const auto& rpst) { return rpst.get() == pst; });
            continue;
        }
        m_pMgr->EvError(this, pConnection, resFE_SIPCORESVC_NO_NAPTR_RECORD);
        if (Find(pConnection) != nullptr)
        {
            Terminate(pConnection);
        }
    }
}

// Connections

void CSipPersistentConnectionManagement::ConnectToHighestPriorityAvailableTarget()
{
    // Failed and terminating entries are passed over, and the walk stops at the first that is
    // connecting or up. With eERROR, eESTABLISHED, eIDLE nothing happens; once the error is
    // forgotten, the first is tried while the second stays up. This is how traffic returns to a
    // preferred address.
    for (void* const pConnection : GetHandles())
    {
        SPersistentConnection* const pst = Find(pConnection);
        if (pst == nullptr || pst->m_eState == EConnectionState::eERROR ||
            pst->m_eState == EConnectionState::eTERMINATING)
        {
            continue;
        }
        if (pst->m_eState != EConnectionState::eIDLE || m_eState != EState::eACTIVE)
        {
            return;
        }
        // Has to be read before the call, since Establish() fills in m_pListed. A connection the
        // list already knows is reopened under its old handle. The list itself is told not to
        // retry, as the timers here decide that.
        const bool bNew = pst->m_pListed == nullptr;
        const JxResult res = bNew ? g_pSipPersistentConnectionList->Establish(
                                        m_eTransport, m_pLocalAddress, m_uLocalPort, pst->m_addr, this, pst->m_pListed,
                                        &m_pUri->GetHostPort().GetHost(), CSipPersistentConnectionList::eRETRY_NEVER, 0)
                                  : g_pSipPersistentConnectionList->ReEstablish(pst->m_pListed);
        if (JxSucceeded(res))
        {
            // Set before the manager is told, so that it sees the current state if it calls back.
            // The entry is not used after that event.
            pst->m_eState = EConnectionState::eCONNECTING;
            if (bNew)
            {
                m_pMgr->EvConnectionCreated(this, pConnection);
            }
            return;
        }
        JxTrace2(
            nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
            bNew ? "CSipPersistentConnectionManagement(%p)::ConnectToHighestPriorityAvailableTarget()-Establish failed."
                 : "CSipPersistentConnectionManagement(%p)::ConnectToHighestPriorityAvailableTarget()-ReEstablish "
                   "failed.",
            this);
        // The walk then goes on to the next address.
        ReportError(*pst, res);
    }

    // Where nobody else takes over, who was there until now is probably there again.
    if (std::exchange(m_bLost, false) && !m_reopenedTimer.IsRunning())
    {
        m_reopenedTimer.Start(CSipPersistentConnectionList::ms_uREOPENED_MS);
        ForgetErrors();
        ConnectToHighestPriorityAvailableTarget();
    }
}

void CSipPersistentConnectionManagement::ReportError(SPersistentConnection& rst, JxResult res)
{
    // Later failures do not extend the wait. With the default of 300000 ms, an address that fails
    // 200000 ms after the first one rests for only 100000 ms.
    if (!m_errorTimer.IsRunning())
    {
        m_errorTimer.Start(m_uErrorTimeoutMs);
    }
    // Without a list handle the manager was never told of the connection, so it hears no error,
    // and the entry stays idle for the next walk. The event comes last because rst may be gone
    // afterwards.
    if (rst.m_pListed != nullptr)
    {
        rst.m_eState = EConnectionState::eERROR;
        m_pMgr->EvError(this, &rst, res);
    }
}

// Starts no connection itself; the callers follow it with a walk or a new resolution.
void CSipPersistentConnectionManagement::ForgetErrors()
{
    for (const auto& rpst : m_vecpstConnections)
    {
        if (rpst->m_eState == EConnectionState::eERROR)
        {
            rpst->m_eState = EConnectionState::eIDLE;
        }
    }
}

void CSipPersistentConnectionManagement::OnErrorTimeout()
{
    ForgetErrors();
    Resolve();
}

void CSipPersistentConnectionManagement::EvConnectionEstablished(void* pListed, const CSocketAddr&, const CSocketAddr&)
{
    SPersistentConnection* const pst = FindListed(pListed);
    // A late event for an entry that is already terminating must not bring it back to life.
    if (pst != nullptr && pst->m_eState == EConnectionState::eCONNECTING)
    {
        pst->m_eState = EConnectionState::eESTABLISHED;
        m_pMgr->EvEstablished(this, pst);
    }
}

void CSipPersistentConnectionManagement::EvConnectionTerminated(void* pListed)
{
    const auto it = std::ranges::find(m_vecpstConnections, pListed, [](const auto& rpst) { return rpst->m_pListed; });
    if (it != m_vecpstConnections.end())
    {
        // Taken out of the vector first, so the manager no longer finds it, but kept allocated
        // until the event is over. An address ended on its own returns only if a later resolution
        // names it again.
        const std::unique_ptr<SPersistentConnection> pst = std::move(*it);
        m_vecpstConnections.erase(it);
        m_pMgr->EvTerminated(this, pst.get());
        // After the event, because finishing clears m_pMgr.
        FinishTerminationIfDone();
    }
}

void CSipPersistentConnectionManagement::EvErrorOnConnection(void* pListed, JxResult res)
{
    SPersistentConnection* const pst = FindListed(pListed);
    // One failure is reported once, and the closing of a terminating connection is not an error.
    if (pst == nullptr || pst->m_eState == EConnectionState::eERROR || pst->m_eState == EConnectionState::eTERMINATING)
    {
        return;
    }
    // Has to be determined before ReportError(), which sets eERROR and so makes IsUp() false. Only
    // the loss of the first connection that is up calls for a new resolution; a failed attempt at
    // a better address leaves the one in use alone.
    const auto itBest = std::ranges::find_if(m_vecpstConnections, [](const auto& rpst) { return rpst->IsUp(); });
    if (itBest != m_vecpstConnections.end() && itBest->get() == pst)
    {
        m_bLost = true;
        // Comes before ReportError(), whose event may terminate everything and clear the URI
        // needed here. The walk to a substitute follows when the answer arrives.
        Resolve(); // Perhaps the server has moved.
        ReportError(*pst, res);
    }
    else
    {
        ReportError(*pst, res);
        ConnectToHighestPriorityAvailableTarget();
    }
}

void CSipPersistentConnectionManagement::EvSipErrorOnConnection(void* pConnection, const CSipPacket& rPacket,
                                                                JxResult res)
{
    // Unlike the other events this one looks up no entry, so it may arrive when no manager is set,
    // before Establish() or after the termination has finished.
    if (m_pMgr != nullptr)
    {
        m_pMgr->EvSipErrorOnConnection(this, pConnection, rPacket, res);
    }
}

// Handles

std::vector<void*> CSipPersistentConnectionManagement::GetHandles() const
{
    std::vector<void*> vecpConnections;
    std::ranges::transform(m_vecpstConnections, std::back_inserter(vecpConnections),
                           [](const auto& rpst) { return rpst.get(); });
    return vecpConnections;
}

CSipPersistentConnectionManagement::SPersistentConnection* CSipPersistentConnectionManagement::Find(
    const void* pConnection) const
{
    // The handle is only compared, not dereferenced, so one that has been freed simply is not
    // found. Null is also returned when the persistent connection list is gone, which lets callers
    // use that global without checking it.
    const auto it = std::ranges::find(m_vecpstConnections, pConnection, [](const auto& rpst) { return rpst.get(); });
    return it != m_vecpstConnections.end() && g_pSipPersistentConnectionList != nullptr ? it->get() : nullptr;
}

CSipPersistentConnectionManagement::SPersistentConnection* CSipPersistentConnectionManagement::Find(
    const void* pConnection, const char* pszOperation) const
{
    SPersistentConnection* const pst = Find(pConnection);
    if (pst == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionManagement>,
                 "CSipPersistentConnectionManagement(%p)::%s()-Connection not found.", static_cast<const void*>(this),
                 pszOperation);
    }
    return pst;
}

CSipPersistentConnectionManagement::SPersistentConnection* CSipPersistentConnectionManagement::FindListed(
    const void* pListed) const
{
    // Expects a handle that is not null, because entries not yet tried have null in m_pListed and
    // would match.
    const auto it = std::ranges::find(m_vecpstConnections, pListed, [](const auto& rpst) { return rpst->m_pListed; });
    return it != m_vecpstConnections.end() ? it->get() : nullptr;
}

} // namespace JxTech
