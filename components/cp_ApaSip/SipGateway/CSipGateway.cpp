/*
 * Runs one SIP gateway from its creation to its shutdown. It builds the listening socket, the TLS
 * and keep-alive controllers and the modules for calls, registrations and subscriptions, and
 * offers incoming requests to whoever may take them. Start opens the socket: without TLS its up
 * event brings up the network side at once, with TLS this waits for events of the connectivity
 * controller. Work is posted to the core thread, where m_bShuttingDown cancels what no longer
 * matters. Shutdown ends the modules in any order; the last one to report ends the TLS controller,
 * which in turn lets the socket stop.
 */
#include "SipGateway/CSipGateway.h"

#include "SipBase/SipText.h"
#include "SipCalls/CSipCallInterfaceRelay.h"

#include <cstdio>

namespace JxTech
{

namespace
{

// Shared by all gateways, and incremented before use, so the first gateway gets 1.
// TakeRequestBySocket compares the ID with the opener of a connection, so two gateways must not
// have the same one.
std::atomic<unsigned> g_uLastEntityId{0};

// The snapshot interface is optional: a module without it adds 0 to the sum.
unsigned TraceContextsOf(IEComUnknown* pModule)
{
    const auto snapshot = GetInterface<ISipContextSnapshot>(pModule);
    return snapshot ? snapshot->TraceContexts() : 0;
}

} // namespace

// The three control interfaces are answered by the module itself, not by the gateway. If that
// module could not be made or has ended, its pointer is null and the query goes to the base class
// like any other.
JxResult CSipGateway::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    IEComUnknown* pModule = nullptr;
    if (riid == IRegistrandCtrl::ms_iid)
    {
        pModule = m_pRegistrand.Get();
    }
    else if (riid == ISubscriptionListCtrl::ms_iid)
    {
        pModule = m_pSubscriptionListCtrl.Get();
    }
    else if (riid == IMwiSubscriptionListCtrl::ms_iid)
    {
        pModule = m_pMwiSubscriptionListCtrl.Get();
    }
    return pModule != nullptr ? pModule->QueryIf(riid, ppInterface)
                              : CSipModule::NonDelegatingQueryIf(riid, ppInterface);
}

// The flag is tested when the message runs, not when it is posted, so a call queued before
// Shutdown and reached after it does nothing. ShutdownA comes through here too, which makes a
// second one harmless. The call outlives the caller's frame: capture arguments by value.
template <typename TCall>
void CSipGateway::PostUnlessShuttingDown(TCall call)
{
    Post([this, call = std::move(call)] {
        if (!m_bShuttingDown)
        {
            call();
        }
    });
}

// The start

void CSipGateway::Initialize(const CCallInterfaceId& rId, CSipEngine& rEngine, ISipGatewayMgr& rMgr,
                             const SGatewayCollaborators& rstCollaborators)
{
    m_pSipEngine = &rEngine;
    m_pMgr = &rMgr;
    m_pCallManager.CreateInstance(CLSID_CCallManager);
    m_pMwiCtrl.CreateInstance(CLSID_CMwiCtrl);

    // The storage needs an interface of the relay, and the relay needs the storage. So the relay
    // is made first, but initialized only after the storage.
    m_pSipCallInterfaceRelay = new CSipCallInterfaceRelay;
    m_storage.InitializeStep1(rId, m_pSipCallInterfaceRelay->GetCallInterface(CCallInterfaceId::nINT_TYPE_SIP, true),
                              m_pCallManager->GetCallTable(), m_pMwiCtrl.Get(), rstCollaborators);
    m_pSipCallInterfaceRelay->Initialize(static_cast<ISipGatewayCtrl*>(this), rEngine.GetCoreThread(), &m_storage);
    m_storage.m_uEntityId = ++g_uLastEntityId;
    SipGatewayTrace(m_storage, eTRACE_DEBUG, "Create gateway with entity ID %d", m_storage.m_uEntityId);

    m_pListeningSocket.reset(new CSipListeningSocket(*this, m_storage));
    // Made before the TLS controller, which is given a plain pointer to it.
    // EvKeepAliveShutdownCompleted takes that pointer back before the object goes.
    m_pKeepAliveCtrl.reset(new CKeepAliveCtrl(*this, *this, m_storage));
    m_pTlsConnectivityCtrl.reset(
        new CTlsConnectivityCtrl(*this, m_pKeepAliveCtrl.get(), rEngine.GetTlsHandshakeValidator(), m_storage));
    // A plain pointer as well; EvTlsShutdownCompleted clears it before the controller is
    // destroyed.
    m_storage.m_pSipCxObserver = m_pTlsConnectivityCtrl.get();

    CreateModule<ISipCallsCtrl, ISipCallsMgr>(m_pSipCalls, ISipCallsCtrl::ms_clsid, this);
    CreateModule<IRegistrandCtrl, IRegistrandMgr>(m_pRegistrand, CLSID_CRegistrand, this);
    CreateModule<IMwiSubscriptionListCtrl, IMwiSubscriptionListMgr>(m_pMwiSubscriptionListCtrl,
                                                                    CLSID_CMwiSubscriptionList, this);
    CreateModule<ISubscriptionListCtrl, ISubscriptionListMgr>(m_pSubscriptionListCtrl, CLSID_CSubscriptionList, this);
}

// The gateway goes on without one that cannot be made.
template <typename TCtrl, typename TMgr>
void CSipGateway::CreateModule(CEComPtr<TCtrl>& rModule, const SEComGuid& rclsid, TMgr* pMgr)
{
    // After a failure the pointer stays null, which is why the start and the shutdown test each of
    // these modules before they use it.
    if (JxFailed(rModule.CreateInstance(rclsid)))
    {
        SipGatewayTrace(m_storage, eTRACE_ERROR, "Cannot create %s.", rclsid.m_pszName);
        return;
    }
    rModule->Initialize(pMgr, m_pSipEngine->GetCoreThread(), &m_storage);
}

JxResult CSipGateway::Start()
{
    // The result only tells whether the message was posted. The modules start before the socket is
    // activated, so that its up event finds them running. The manager is told once UpdateConfig
    // has returned, whether or not the network is up by then.
    return Post([this] {
        m_pSipEngine->AddSipGatewayA(this);
        StartModules();
        m_pListeningSocket->Activate();
        m_pListeningSocket->UpdateConfig(m_bTlsReady);
        m_pMgr->EvGatewayStarted(m_storage.GetCallInterfaceId());
    });
}

void CSipGateway::StartModules()
{
    m_pTlsConnectivityCtrl->Start();
    if (m_pSipCalls)
    {
        // The interface type names the side that speaks, not the one that is reached: what the
        // call manager sends into the CM interface arrives at the calls module, and what goes into
        // the SIP interface arrives at the call manager. Both destinations are set before the call
        // manager learns of the gateway, so that its first call finds a receiver.
        CSipCallInterfaceRelay& rRelay = *m_pSipCallInterfaceRelay;
        rRelay.SetDestinationCallInterface(CCallInterfaceId::nINT_TYPE_CM,
                                           GetInterface<ICallInterface>(m_pSipCalls.Get()).Get());
        rRelay.SetDestinationCallInterface(CCallInterfaceId::nINT_TYPE_SIP,
                                           GetInterface<ICallInterface>(m_pCallManager.Get()).Get());
        m_pCallManager->RegisterCallInterface(m_storage.GetCallInterfaceId(),
                                              rRelay.GetCallInterface(CCallInterfaceId::nINT_TYPE_CM, true));
        m_pSipCalls->Start();
    }
    if (m_pRegistrand)
    {
        m_pRegistrand->Activate();
    }
    if (m_pSubscriptionListCtrl)
    {
        m_pSubscriptionListCtrl->Activate();
    }
    if (m_pMwiSubscriptionListCtrl)
    {
        m_pMwiSubscriptionListCtrl->Activate();
    }
}

// The network

void CSipGateway::UpdateConfig()
{
    PostUnlessShuttingDown([this] { m_pListeningSocket->UpdateConfig(m_bTlsReady); });
}

void CSipGateway::SetTlsReady(bool bReady)
{
    // The assignment inside the argument also keeps the state, so that a later UpdateConfig or
    // Start passes on the last one known.
    PostUnlessShuttingDown([this, bReady] { m_pListeningSocket->UpdateConfig(m_bTlsReady = bReady); });
}

void CSipGateway::EvListeningSocketUp(const CStorage::SContact& rstContact)
{
    // This event is handled directly and not through PostUnlessShuttingDown, so it has to test the
    // flag itself.
    if (m_bShuttingDown)
    {
        return;
    }
    m_storage.m_stContact = rstContact;
    // With TLS an open socket is not enough. EvTlsLayerReady and EvTlsRegistrarReady do the two
    // steps that follow below for the other transports.
    if (m_storage.IsTls())
    {
        m_pTlsConnectivityCtrl->NetworkUpA();
        return;
    }
    // There is only one port without TLS, so both port comparisons for incoming requests then test
    // the same number.
    m_storage.m_uSecondContactPort = rstContact.m_address.GetPort();
    OnNetworkUp();
    StartRegistrationsAndSubscriptions(true);
}

void CSipGateway::EvTlsLayerReady(uint16_t uLocalPort)
{
    // Now, because the keep-alive of the first connection may be quicker than the message.
    m_storage.m_uSecondContactPort = uLocalPort;
    // Registrations are not started here; they wait for EvTlsRegistrarReady.
    PostUnlessShuttingDown([this] { OnNetworkUp(); });
}

void CSipGateway::EvTlsRegistrarReady()
{
    PostUnlessShuttingDown([this] { StartRegistrationsAndSubscriptions(false); });
}

void CSipGateway::OnNetworkUp()
{
    if (m_pSipCalls)
    {
        m_pSipCalls->SetListeningOpen(true);
    }
    if (const std::optional<CFqdn> destination = ChooseKeepAliveDestination())
    {
        m_keepAliveDestination = *destination;
        // A status equal to the last one known for a server is normally not passed on. With TLS
        // the flag makes the next status of this destination count as news.
        m_bKeepAliveDestinationChanged = m_storage.IsTls();
        m_pKeepAliveCtrl->StartKeepAliveA(*this, *destination);
    }
    // Outside the condition on purpose: with TLS there is often no destination to choose here, yet
    // the keep-alive of the connections must run.
    m_pKeepAliveCtrl->SetEnableA(true);

    if (JxSucceeded(m_pBlindNotifyCtrl.CreateInstance(CLSID_CBlindNotifyCx)))
    {
        m_pBlindNotifyCtrl->Initialize(&m_storage);
    }
    m_pOodCtrl = std::make_unique<COodCx>(m_storage);
}

// Without TLS this follows the up event of the socket and asks to unregister first; with TLS it
// follows the registrar's readiness and does not.
void CSipGateway::StartRegistrationsAndSubscriptions(bool bUnregisterFirst)
{
    if (m_pRegistrand)
    {
        m_pRegistrand->SetNetworkReadyA(true);
        m_pRegistrand->RefreshAllA(bUnregisterFirst);
    }
    if (m_pSubscriptionListCtrl)
    {
        m_pSubscriptionListCtrl->SetNetworkReadyA(true);
    }
    if (m_pMwiSubscriptionListCtrl)
    {
        m_pMwiSubscriptionListCtrl->SetNetworkReadyA(true);
    }
}

// The sockets close last: nobody is left who would have to be told.
void CSipGateway::EvListeningSocketDown()
{
    m_storage.m_stContact = {};
}

// Requests

bool CSipGateway::TakeRequestBySocket(const CSipPacket& rRequest)
{
    const CSocketAddr& rLocal = rRequest.GetLocalAddr();
    const CSocketAddr& rContact = m_storage.m_stContact.m_address;
    // The scope is compared too, because the same link-local IPv6 address can exist on several
    // interfaces. The TLS controller is tested for null because it ends before the socket does.
    const bool bAtItsPort = rLocal.IsEqualAddress(rContact) && rLocal.GetScopeId() == rContact.GetScopeId() &&
                            (rLocal.IsEqualPort(rContact) || rLocal.GetPort() == m_storage.m_uSecondContactPort ||
                             (m_pTlsConnectivityCtrl && m_pTlsConnectivityCtrl->IsLocalAddress(rLocal)));
    // Behind a router, a server may know no other way to the gateway than the connection that it has opened.
    const bool bOverItsConnection = rRequest.GetOpener() == m_storage.m_uEntityId;
    return (bAtItsPort || bOverItsConnection) && TakeRequest(rRequest, true);
}

bool CSipGateway::TakeRequestByRequestUri(const CSipPacket& rRequest)
{
    const CSipUri* const pUri = rRequest.GetRequestLine()->InternalGetSipUri();
    if (pUri == nullptr)
    {
        return false;
    }
    // In SIP, maddr overrides the host of the URI as the place where the request goes. If no
    // socket address comes out of it, the request is not taken.
    const CToken* const ptokMaddr = pUri->GetParam("maddr");
    const std::optional<CSocketAddr> target =
        ToSocketAddr(ptokMaddr != nullptr ? *ptokMaddr : pUri->GetHostPort().GetHost(),
                     OrDefaultSipPort(pUri->GetHostPort().GetPort(), false));
    const CSocketAddr& rContact = m_storage.m_stContact.m_address;
    return target && target->IsEqualAddress(rContact) &&
           (target->IsEqualPort(rContact) || target->GetPort() == m_storage.m_uSecondContactPort) &&
           TakeRequest(rRequest, false);
}

bool CSipGateway::TakeRequest(const CSipPacket& rRequest, bool bOnOwnSocket)
{
    // Who is in a call that has ended may still be told so.
    const bool bLetIn = m_storage.IsLetIn(rRequest);
    // A To tag marks a request inside a dialog. From a peer that is not let in, a BYE with a tag
    // goes on to the calls, while a new INVITE without one is dropped here.
    if (!bLetIn && !rRequest.GetTag(eHDR_TO))
    {
        SipGatewayTrace(m_storage, eTRACE_INFO, "The firewall does not let in requests from %s.",
                        rRequest.GetPeerAddr().GetAddress(true).CStr());
        return true; // As the kernel would: without an answer.
    }
    // Else a stranger would get at the lines of the unit's own calls: by transferring a phone to this address.
    const bool bAdmitted =
        !m_storage.IsInternal() || rRequest.GetPeerAddr().IsEqualAddress(m_storage.m_stContact.m_address);
    // A request that is not admitted only skips the calls. A new INVITE can then still get its 500
    // from COodCx.
    if (m_pSipCalls && bAdmitted)
    {
        const JxResult res = m_pSipCalls->HandleSipPacket(rRequest);
        // Just these two results pass the request on. Any other, even another failure, counts as
        // taken, so that it is not answered a second time further down.
        if (res != resFE_SIPENGINE_NOT_HANDLED && res != resFE_SIPENGINE_NO_CALL_CONTEXT)
        {
            return true;
        }
    }
    // The firewall result is needed again, because a request with a To tag gets this far without
    // being let in.
    if (bOnOwnSocket && bLetIn && m_pBlindNotifyCtrl &&
        m_pBlindNotifyCtrl->HandlePacket(rRequest) != resFE_SIPENGINE_NOTIFY_NOT_HANDLED)
    {
        return true;
    }
    if (m_pOodCtrl)
    {
        m_pOodCtrl->HandlePacket(rRequest);
    }
    // True means that nobody else should look at the request. COodCx exists from OnNetworkUp until
    // Shutdown; outside that time a request that the others left is reported as not taken.
    return m_pOodCtrl != nullptr;
}

bool CSipGateway::EvCallDiscriminatorEvent(uint32_t uCallId, const CCallDiscriminatorEvent& rEvent)
{
    return m_pSipCalls && m_pSipCalls->CallDiscriminatorEvent(uCallId, rEvent);
}

// This can run before the network is up or during the shutdown, so objects that do not exist count
// as 0.
unsigned CSipGateway::TraceContexts()
{
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "| SIP Gateway %s:", m_storage.GetName().CStr());
    unsigned uContexts = TraceContextsOf(m_pSipCalls.Get());
    uContexts += TraceContextsOf(m_pRegistrand.Get());
    uContexts += m_pOodCtrl ? m_pOodCtrl->TraceContexts() : 0;
    uContexts += m_pKeepAliveCtrl ? m_pKeepAliveCtrl->TraceContexts() : 0;
    uContexts += TraceContextsOf(m_pSubscriptionListCtrl.Get());
    uContexts += TraceContextsOf(m_pBlindNotifyCtrl.Get());
    uContexts += TraceContextsOf(m_pMwiSubscriptionListCtrl.Get());
    return uContexts;
}

// Keep-alive

// With TLS the connections tell where they lead; only a ping goes elsewhere.
std::optional<CFqdn> CSipGateway::ChooseKeepAliveDestination() const
{
    const bool bAlternate = m_storage.GetKeepAliveDestination() == EKeepAliveDestination::eALTERNATE_DESTINATION &&
                            !m_storage.IsInternal(); // It reaches only itself.
    // With TLS a destination comes out only if the alternate one is set, the gateway is not
    // internal and the method is ping. Otherwise EvTlsKeepAliveDestination supplies it later.
    if (m_storage.IsTls() && !(bAlternate && m_storage.GetKeepAliveMethod() == EKeepAliveMethod::ePING))
    {
        return std::nullopt;
    }
    if (bAlternate)
    {
        return m_storage.GetKeepAliveAlternateDestination();
    }
    if (m_storage.IsOutboundProxyEnable())
    {
        return m_storage.GetOutboundProxyHost();
    }
    const CFqdn& rProxy = m_storage.GetHomeDomainProxyHost();
    // The domain name replaces only the host. With a home proxy on port 5070, the domain is asked
    // on port 5070 too.
    return m_storage.GetSipDomainName().IsEmpty() ? rProxy : CFqdn(m_storage.GetSipDomainName(), rProxy.GetPort());
}

void CSipGateway::EvTlsKeepAliveDestination(const CSocketAddr& rPeer)
{
    // The address is converted while posting, so rPeer need not outlive this call. The same server
    // named again changes nothing, and its next status is not forced through.
    PostUnlessShuttingDown([this, destination = ToFqdn(rPeer)] {
        if (!IsSameServer(destination, m_keepAliveDestination))
        {
            m_keepAliveDestination = destination;
            m_bKeepAliveDestinationChanged = true;
        }
    });
}

void CSipGateway::EvKeepAliveStatus(const CFqdn& rDestination, EStatus eStatus)
{
    // Capturing by value copies the destination itself, not the reference. Unlike the TLS events,
    // a status is still handled during the shutdown, when the calls may already be gone.
    Post([=, this] { OnKeepAliveStatus(rDestination, eStatus); });
}

void CSipGateway::OnKeepAliveStatus(const CFqdn& rDestination, EStatus eStatus)
{
    const bool bReachable = eStatus != eUNREACHABLE;
    const bool bOwn = IsSameServer(rDestination, m_keepAliveDestination);
    // try_emplace leaves an existing entry alone, and the exchange then stores the new state. If a
    // server is first unreachable, bFirst is true and it is told; unreachable again, neither flag
    // is set and nothing is told; once reachable, bChanged is true.
    const auto [it, bFirst] = m_mapReachable.try_emplace({rDestination.GetHost(), rDestination.GetPort()}, bReachable);
    const bool bChanged = std::exchange(it->second, bReachable) != bReachable;
    // The flag waits for the destination that it speaks of: another server's status must not use it up.
    const bool bNewDestination = bOwn && std::exchange(m_bKeepAliveDestinationChanged, false);
    if (bFirst || bChanged || bNewDestination)
    {
        m_storage.GetSipGatewayObserver()->EvKeepAliveStatus(m_storage.GetCallInterfaceId(), rDestination, bOwn,
                                                             !bReachable);
    }
    // One that has never answered may only ignore what it is asked here, and take calls all the same.
    m_bServerAnswers = m_bServerAnswers || (bOwn && eStatus == eREACHABLE);
    if (bOwn && m_pSipCalls)
    {
        // If the own server is unreachable and has never answered, this gives false || true, and
        // the calls go on as if it were reachable. After a single eREACHABLE the same status gives
        // false || false, and they learn of the loss.
        m_pSipCalls->SetServerReachable(bReachable || !m_bServerAnswers);
    }
}

// The end

void CSipGateway::ShutdownA()
{
    PostUnlessShuttingDown([this] { Shutdown(); });
}

void CSipGateway::Shutdown()
{
    // Set before anything else, so that messages already queued for the network or the
    // configuration do nothing from now on.
    m_bShuttingDown = true;
    SipGatewayTrace(m_storage, eTRACE_DEBUG,
                    "Start SipEngine shutdown. Start WAITING_SHUTDOWN_COMPLETED timer of %d seconds.",
                    CSipEngine::ms_uSIPEP_STOP_DELAY_MS / 1000);
    // It runs until EvListeningSocketStopped, so it covers the whole chain of the shutdown and not
    // just the modules.
    m_shutdownWatchdog.Start(CSipEngine::ms_uSIPEP_STOP_DELAY_MS);

    // Takes back what StartModules registered, before the calls and the relay end, so that the
    // call manager no longer reaches them.
    if (m_pSipCalls)
    {
        m_pCallManager->UnregisterCallInterface(m_storage.GetCallInterfaceId());
    }
    // These two report no end of their own, so they are destroyed at once and nobody waits for
    // them.
    m_pOodCtrl.reset();
    m_pBlindNotifyCtrl.Reset();

    if (m_pRegistrand)
    {
        m_pRegistrand->TerminateA();
    }
    // Without a calls module nobody would report its end, and the relay, on which OnModuleEnded
    // waits, would never be released. EvTerminated only posts that release, so the relay is still
    // there for the next line.
    m_pSipCalls ? m_pSipCalls->Terminate() : EvTerminated();
    m_pSipCallInterfaceRelay->Terminate();
    m_pKeepAliveCtrl->ShutdownA();
    if (m_pSubscriptionListCtrl)
    {
        m_pSubscriptionListCtrl->TerminateA();
    }
    if (m_pMwiSubscriptionListCtrl)
    {
        m_pMwiSubscriptionListCtrl->TerminateA();
    }
}

// Posted, because a module reports its end from its own code and must not be destroyed beneath it.
// The modules may end in any order: whichever leaves the last pointer null starts the end of the
// TLS controller. One that was never made is null already and holds nothing up. Only the pointer
// to the name is kept, so pass a literal.
template <typename TCall>
void CSipGateway::OnModuleEnded(const char* pszName, TCall release)
{
    Post([=, this] {
        SipGatewayTrace(m_storage, eTRACE_DEBUG, "The shutdown of the %s is completed.", pszName);
        release();
        // m_pSipCalls needs no test of its own, because it is released in the same step as the
        // relay.
        if (m_pSipCallInterfaceRelay == nullptr && !m_pRegistrand && !m_pKeepAliveCtrl && !m_pSubscriptionListCtrl &&
            !m_pMwiSubscriptionListCtrl)
        {
            SipGatewayTrace(m_storage, eTRACE_DEBUG,
                            "All dialog module are shutted down. Terminate the TLS connectivity controller.");
            m_pTlsConnectivityCtrl->ShutdownA();
        }
    });
}

void CSipGateway::EvTerminated()
{
    OnModuleEnded("ISipCallsCtrl", [this] {
        // The relay goes together with the calls that speak through it. The exchange leaves the
        // member null, which is what OnModuleEnded looks for.
        std::exchange(m_pSipCallInterfaceRelay, nullptr)->Release();
        m_pSipCalls.Reset();
    });
}

void CSipGateway::EvRegistrandTerminated()
{
    OnModuleEnded("IRegistrandCtrl", [this] { m_pRegistrand.Reset(); });
}

void CSipGateway::EvSubscriptionListTerminated()
{
    OnModuleEnded("ISubscriptionListCtrl", [this] { m_pSubscriptionListCtrl.Reset(); });
}

void CSipGateway::EvMwiSubscriptionListTerminated()
{
    OnModuleEnded("IMwiSupscriptionCtrl", [this] { m_pMwiSubscriptionListCtrl.Reset(); });
}

void CSipGateway::EvKeepAliveShutdownCompleted()
{
    OnModuleEnded("IKeepAliveCtrl", [this] {
        // The TLS controller outlives the keep-alive controller, so it must forget the pointer
        // first.
        m_pTlsConnectivityCtrl->SetKeepAliveCtrl(nullptr);
        m_pKeepAliveCtrl.reset();
    });
}

void CSipGateway::EvTlsShutdownCompleted()
{
    Post([this] {
        SipGatewayTrace(m_storage, eTRACE_DEBUG,
                        "The shutdown of the ITlsConnectivityCtrl is completed. Shutdown the socket.");
        // The storage must lose its pointer before the controller goes. The socket is stopped
        // last, since the TLS connections had to end while it was still there.
        m_storage.m_pSipCxObserver = nullptr;
        m_pTlsConnectivityCtrl.reset();
        m_pListeningSocket->Stop();
    });
}

void CSipGateway::EvListeningSocketStopped()
{
    m_shutdownWatchdog.Stop();
    SipGatewayTrace(m_storage, eTRACE_DEBUG,
                    "Listening socket is shutted down. The SipEngine is ready to be released.");
    // The manager is told last: the gateway is then ready to be released, and no member is used
    // after that call.
    m_pSipEngine->RemoveSipGatewayA(this);
    m_pMgr->EvGatewayStopped(m_storage.GetCallInterfaceId());
}

// Nothing is forced: it only tells who keeps it waiting.
void CSipGateway::OnShutdownOverdue()
{
    // A 1 marks an object that still exists. The TLS controller waits for the modules, so it shows
    // 1 along with them and is itself the one to look at only when it stands alone. If all are 0,
    // only the end of the listening socket is outstanding.
    const bool bOod = m_pOodCtrl != nullptr;
    const bool bRegistrand = static_cast<bool>(m_pRegistrand);
    const bool bCalls = static_cast<bool>(m_pSipCalls);
    const bool bKeepAlive = m_pKeepAliveCtrl != nullptr;
    const bool bSubscriptions = static_cast<bool>(m_pSubscriptionListCtrl);
    const bool bBlindNotify = static_cast<bool>(m_pBlindNotifyCtrl);
    const bool bTls = m_pTlsConnectivityCtrl != nullptr;
    const bool bMwi = static_cast<bool>(m_pMwiSubscriptionListCtrl);
    printf("\nERROR: SipGateway [%s] shutdown is not completed ! m_pOodCtrl(%d), m_pRegistrand(%d), m_pSipCalls(%d), "
           "m_pKeepAliveCtrl(%d), m_pSubscriptionListCtrl(%d), m_pBlindNotifyCtrl(%d), m_pTlsConnectivityCtrl(%d), "
           "m_pMwiSubscriptionListCtrl(%d). \n",
           m_storage.GetName().CStr(), bOod, bRegistrand, bCalls, bKeepAlive, bSubscriptions, bBlindNotify, bTls, bMwi);
    SipGatewayTrace(m_storage, eTRACE_ERROR,
                    "One of the following module has not completed it's shutdown. OOD(%d), Registrand(%d), "
                    "SipCalls(%d), KeepAliveCtrl(%d), SubscriptionListCtrl(%d), BlindNotifyCtrl(%d), "
                    "TlsConnectivityCtrl(%d), MwiSubscriptionListCtrl(%d)",
                    bOod, bRegistrand, bCalls, bKeepAlive, bSubscriptions, bBlindNotify, bTls, bMwi);
    if (bCalls)
    {
        m_pSipEngine->TraceContextSnapshot();
    }
    JX_ASSERT(false);
}

} // namespace JxTech
