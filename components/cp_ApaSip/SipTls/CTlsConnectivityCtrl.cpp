/*
 * Ties the persistent TLS connections to the gateway, the keep-alive and the operator. NetworkUpA
 * opens the configured connections; their events come back through the EvTls methods, which report
 * each state, start the keep-alive and tell the gateway what has come up. What the keep-alive
 * finds goes down again to the connection controller, which lets an address of a name become
 * ready. The list of tracked contexts decides how long a replaced connection stays: it is searched
 * when the replacement happens and again when a tracked context is released. Once ShutdownA has
 * been called, states are still reported but no keep-alive is started.
 */
#include "SipTls/CTlsConnectivityCtrl.h"

#include "Network/ISocket.h"
#include "SipBase/SipText.h"
#include "SipCore/SipCoreResults.h"
#include "SipCoreSvc/CSipPersistentConnectionSvc.h"
#include "Tls/TlsResults.h"

#include <algorithm>

namespace JxTech
{

namespace
{

ISipGatewayObserver::ETlsReason ToReason(JxResult res)
{
    using enum ISipGatewayObserver::ETlsReason;
    switch (res)
    {
    case resS_OK:
        return eNO_ERROR;
    case resFE_TAVIKFW_NET_SOCK_CONNREFUSED:
    case resFE_TAVIKFW_NET_SOCK_HOST_UNREACHABLE:
    case resFE_TAVIKFW_NET_SOCK_ADDRESSNOTACCESSIBLE:
    case resFE_TAVIKFW_TLS_SOCK_UNABLETOCONNECTINTLS:
    case resFE_SIPCORESVC_NO_NAPTR_RECORD:
        return eREFUSED;
    case resFE_TAVIKFW_TLS_SOCK_OUTGOINGUNKNOWNCA:
        return eNOT_TRUSTED;
    case resFE_TAVIKFW_TLS_SOCK_OUTGOINGCERTIFICATEEXPIRED:
        return eEXPIRED;
    case resFE_TAVIKFW_TLS_SOCK_CERTIFICATENOTYETVALID:
        return eNOT_YET_VALID;
    case resFE_TAVIKFW_TLS_SOCK_OUTGOINGACCESSDENIED: // Only CTlsHandshakeValidator says so.
        return eFOR_ANOTHER_NAME;
    // These seven come from the other side and concern the certificate that we have presented, so
    // they share one reason, apart from our own verdicts on the server's certificate above.
    case resFE_TAVIKFW_TLS_SOCK_INCOMINGBADCERTIFICATE:
    case resFE_TAVIKFW_TLS_SOCK_INCOMINGUNSUPPORTEDCERTIFICATE:
    case resFE_TAVIKFW_TLS_SOCK_INCOMINGCERTIFICATEREVOKED:
    case resFE_TAVIKFW_TLS_SOCK_INCOMINGCERTIFICATEEXPIRED:
    case resFE_TAVIKFW_TLS_SOCK_INCOMINGCERTIFICATEUNKNOWN:
    case resFE_TAVIKFW_TLS_SOCK_INCOMINGUNKNOWNCA:
    case resFE_TAVIKFW_TLS_SOCK_INCOMINGACCESSDENIED:
        return eHOST_CERTIFICATE_REFUSED;
    case resFE_INVALID_ARGUMENT:
        return eSOCKET_ERROR;
    default:
        // Relies on the OCSP results being numbered in one run between these two. One that is
        // numbered outside it would show as eUNSPECIFIED.
        return res >= resFE_TAVIKFW_OCSP_INVALIDURL && res <= resFE_TAVIKFW_OCSP_UNREACHABLE ? eNOT_TRUSTED
                                                                                             : eUNSPECIFIED;
    }
}

// Null while it has none.
void* GetConnection(const CEComPtr<ISipContext>& rContext)
{
    // A context without this service counts as one without a connection, so the callers need not
    // tell the two apart.
    const auto persistent = GetInterface<ISipPersistentConnectionSvc>(rContext.Get());
    return persistent ? persistent->GetPersistentConnection() : nullptr;
}

} // namespace

CTlsConnectivityCtrl::CTlsConnectivityCtrl(ITlsConnectivityMgr& rMgr, CKeepAliveCtrl* pKeepAliveCtrl,
                                           CTlsHandshakeValidator& rValidator, CStorage& rStorage)
    : m_rMgr(rMgr), m_pKeepAliveCtrl(pKeepAliveCtrl), m_rValidator(rValidator), m_rStorage(rStorage)
{
    if (rStorage.IsTls())
    {
        // The cast has to be made here: the base is private, so make_unique could not convert the
        // pointer itself.
        m_pTlsConnectionCtrl =
            std::make_unique<CTlsConnectionCtrl>(static_cast<ITlsConnectionObserver&>(*this), rStorage);
    }
    rValidator.SetGatewayObserver(rStorage.GetSipGatewayObserver());
}

// Opens nothing, with or without TLS; that waits for NetworkUpA.
void CTlsConnectivityCtrl::Start() const
{
    if (!m_pTlsConnectionCtrl)
    {
        SipGatewayTrace(m_rStorage, eTRACE_DEBUG,
                        "TlsConnectivityCtrl Start - The TLS connectivity controller is not started because the TLS "
                        "transport is not configured.");
    }
}

void CTlsConnectivityCtrl::NetworkUpA()
{
    // The flag is tested when the message runs, not when it is posted: a ShutdownA that comes in
    // between keeps the connections from being opened.
    m_poster.Post([this] {
        if (m_pTlsConnectionCtrl && !m_bTerminate)
        {
            OpenConnections();
        }
    });
}

void CTlsConnectivityCtrl::OpenConnections()
{
    const auto vecstTargets = m_rStorage.GetGwProv().GetTlsPersistentConnections(m_rStorage.GetName());
    if (vecstTargets.empty())
    {
        SipGatewayTrace(m_rStorage, eTRACE_CRITICAL,
                        "TlsConnectivityCtrl NetworkUpA - Cannot establish the TLS persistent connections. No TLS "
                        "persistent connections configured.");
        // With no target to take a port from, the gateway gets that of its own contact and can go
        // on.
        m_rMgr.EvTlsLayerReady(m_rStorage.m_stContact.m_address.GetPort());
        return;
    }

    // The port of the first target serves for all: with targets at 5061 and 5071, each is opened
    // from 5061, and the gateway hears of 5061.
    const uint16_t uPort = vecstTargets[0].m_uLocalPort;
    // One target that can be opened is enough to go on.
    if (JxFailed(m_pTlsConnectionCtrl->EstablishAll(m_rStorage.m_stContact.m_pLocalAddress, uPort, vecstTargets)))
    {
        SipGatewayTrace(m_rStorage, eTRACE_CRITICAL, "Fails to establish the TLS persistent connections.");
        return;
    }
    SipGatewayTrace(m_rStorage, eTRACE_DEBUG,
                    "TlsConnectivityCtrl NetworkUpA - TLS layer is now ready. Local port used to establish TLS "
                    "persistent connections %d.",
                    uPort);
    m_rMgr.EvTlsLayerReady(uPort);
}

void CTlsConnectivityCtrl::ShutdownA()
{
    // Set before anything is terminated and not reset, so that neither a queued NetworkUpA nor a
    // late established event starts something new. Without TLS the gateway hears of the completion
    // within this call; otherwise it comes through EvAllTlsConnectionsTerminated.
    m_bTerminate = true;
    m_pTlsConnectionCtrl ? m_pTlsConnectionCtrl->TerminateAllA() : m_rMgr.EvTlsShutdownCompleted();
}

// Connections

void CTlsConnectivityCtrl::EvTlsConnectionEstablished(const STlsConnection& rstConnection)
{
    const bool bReady = rstConnection.m_eState == STlsConnection::eESTABLISHED_READY;
    Report(rstConnection, bReady ? EState::eUP : EState::eWAITING_UP);
    if (m_bTerminate)
    {
        return;
    }

    // Without roles the two calls to the gateway are left out, but the connection is still watched
    // below.
    const auto roles = m_rStorage.GetGwProv().GetTlsPersistentConnection(rstConnection.m_uId);
    if (roles && roles->m_bKeepAlive)
    {
        // Does not wait for bReady, unlike the registrar: an address of a name needs the answer to
        // a keep-alive before it can be ready.
        m_rMgr.EvTlsKeepAliveDestination(rstConnection.m_peerAddr);
    }
    if (roles && roles->m_bRegistrar && bReady)
    {
        m_rMgr.EvTlsRegistrarReady();
    }
    if (m_pKeepAliveCtrl != nullptr)
    {
        const CFqdn server = ToFqdn(rstConnection.m_peerAddr);
        // The ready event of a name's address follows from the keep-alive's own success, so that
        // watch is left running. A name thus gives a stop and a start when established, then only
        // a start when ready; a configured address, ready at once, gives a stop and a start.
        if (const bool bOnlyVerified = bReady && rstConnection.m_pSwitchback != nullptr; !bOnlyVerified)
        {
            m_pKeepAliveCtrl->StopKeepAliveA(server, false); // A new connection is tried at once.
        }
        m_pKeepAliveCtrl->StartKeepAliveA(*this, server);
    }
}

// The keep-alive goes on: unless the connection is soon there again, it finds that the server is not.
void CTlsConnectivityCtrl::EvTlsConnectionError(const STlsConnection& rstConnection, JxResult res)
{
    Report(rstConnection, EState::eDOWN, ToReason(res));
    LetContextsMove(rstConnection);
}

void CTlsConnectivityCtrl::EvTlsConnectionTerminated(const STlsConnection& rstConnection)
{
    Report(rstConnection, EState::eDOWN);
    const CFqdn server = ToFqdn(rstConnection.m_peerAddr);
    if (m_pKeepAliveCtrl != nullptr && !IsPersistentConnectionTarget(server)) // It may have another name.
    {
        m_pKeepAliveCtrl->ForgetA(server);
    }
}

void CTlsConnectivityCtrl::EvTlsConnectionGracefulTermination(const STlsConnection& rstConnection)
{
    Report(rstConnection, EState::eWAITING_SHUTDOWN);
    // Ends it now if no tracked context is on it. Otherwise the release of the last one does so,
    // in EvContextReleased.
    TerminateIfUnused(rstConnection.m_pHandle);
}

void CTlsConnectivityCtrl::EvTlsDnsResolved(const CString& rstrHost, std::vector<CString> vecstrNames)
{
    m_rValidator.TlsDnsResolvedS(rstrHost, std::move(vecstrNames));
}

void CTlsConnectivityCtrl::EvKeepAliveStatus(const CFqdn& rDestination, EStatus eStatus)
{
    // The gateway may have asked first, for the same address without a port.
    if (const auto peer = ToSocketAddr(rDestination.GetHost(), OrDefaultSipPort(rDestination.GetPort(), true));
        JX_ASSERT(peer))
    {
        // Only eUNREACHABLE counts against the server; whatever else the keep-alive reports is
        // passed on as reachable.
        m_pTlsConnectionCtrl->ConnectivityVerifiedA(*peer, eStatus != eUNREACHABLE);
    }
}

void CTlsConnectivityCtrl::Report(const STlsConnection& rstConnection, EState eState, EReason eReason) const
{
    m_rStorage.GetSipGatewayObserver()->EvTlsPersistentConnectionStatus(
        m_rStorage.GetCallInterfaceId(), rstConnection.m_uId, eState, rstConnection.m_fqdn, rstConnection.m_peerAddr,
        eReason);
}

// Contexts

bool CTlsConnectivityCtrl::IsLocalAddress(const CSocketAddr& rLocal) const
{
    return m_pTlsConnectionCtrl && m_pTlsConnectionCtrl->IsLocalAddress(rLocal);
}

bool CTlsConnectivityCtrl::IsPersistentConnectionTarget(const CFqdn& rTarget) const
{
    return m_pTlsConnectionCtrl && m_pTlsConnectionCtrl->IsPersistentConnectionTarget(rTarget);
}

void CTlsConnectivityCtrl::EvContextTargetSet(IEComUnknown* pContext, const CSocketAddr* pTarget, bool bTrack)
{
    if (!m_pTlsConnectionCtrl)
    {
        return;
    }
    // Done for every context, whereas only those with bTrack can hold a replaced connection open.
    m_pTlsConnectionCtrl->UpdateContextPersistentConnection(*pContext, pTarget);
    auto context = GetInterface<ISipContext>(pContext);
    // A context may have its target set many times but is listed once. Both here and at its
    // release the ISipContext pointers are compared, not the pointer that was passed in.
    if (bTrack && std::ranges::count(m_vecTrackedContexts, context.Get(), &CEComPtr<ISipContext>::Get) == 0)
    {
        m_vecTrackedContexts.push_back(std::move(context));
    }
}

void CTlsConnectivityCtrl::EvContextReleased(IEComUnknown* pContext)
{
    const auto context = GetInterface<ISipContext>(pContext);
    // Taken out first, or TerminateIfUnused would still count this context as a user. The release
    // of an untracked one cannot free a connection, so nothing is checked for it.
    if (std::erase_if(m_vecTrackedContexts, [&](const auto& rTracked) { return rTracked.Get() == context.Get(); }) != 0)
    {
        TerminateIfUnused(GetConnection(context));
    }
}

// A call outlives its connection: its next request goes to the address of the server that has taken over. One that was
// configured by its address has no other.
void CTlsConnectivityCtrl::LetContextsMove(const STlsConnection& rstConnection) const
{
    for (const CEComPtr<ISipContext>& rContext : m_vecTrackedContexts)
    {
        if (rstConnection.m_pSwitchback != nullptr && GetConnection(rContext) == rstConnection.m_pHandle)
        {
            // This also ends the context's claim on the handle: TerminateIfUnused no longer finds
            // it there.
            GetInterface<ISipPersistentConnectionSvc>(rContext.Get())->SetPersistentConnection(nullptr);
        }
    }
}

void CTlsConnectivityCtrl::TerminateIfUnused(void* pHandle) const
{
    // Each tracked context is asked for its present connection, so there is no counter to keep in
    // step when one moves. A null handle comes from a released context that had no connection. The
    // controller is asked even for a connection in normal service, and ends only one that has
    // stayed for its contexts.
    if (pHandle != nullptr && std::ranges::count(m_vecTrackedContexts, pHandle, &GetConnection) == 0)
    {
        m_pTlsConnectionCtrl->TerminateGracefulConnectionA(pHandle);
    }
}

} // namespace JxTech
