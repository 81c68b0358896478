/*
 * Sends one server an OPTIONS request per probe and turns what comes back into reachable or
 * unreachable for the observers. Create builds the SIP context, kept at index 0. Start in the base
 * class then runs OnStarted, which sets the remote address, and Probe, which sends. A response or
 * a failed step leads to OnRequestEnded, where the base class reports and arms the pause before
 * the next probe. m_uRequest tells the current request from older ones, and m_bRequestOutstanding
 * makes a stop wait for the open one.
 */
#include "SipKeepAlive/CKeepAliveCx.h"

#include "SipBase/SipText.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

namespace JxTech
{

std::unique_ptr<CKeepAliveCx> CKeepAliveCx::Create(CStorage& rStorage, const CFqdn& rDestination)
{
    std::unique_ptr<CKeepAliveCx> pCx(new CKeepAliveCx(rStorage, rDestination));
    pCx->Initialize(&rStorage);
    if (const char* const pszFailure = pCx->CreateContext())
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_ERROR, "[%s][Server %s:%d] CKeepAliveCx::Initialize - %s",
                            rStorage.GetName().CStr(), rDestination.GetHost().CStr(), rDestination.GetPort(),
                            pszFailure);
        // A context that was only half set up goes with pCx: the destructor releases index 0 if it
        // exists.
        return nullptr;
    }
    return pCx;
}

CKeepAliveCx::~CKeepAliveCx()
{
    if (!m_vecpContext.empty())
    {
        ReleaseContext(0);
    }
}

const char* CKeepAliveCx::CreateContext()
{
    // Matters only for a destination that needs server location. With SRV locking on, that one
    // gets eATTACH_TARGET_REUSE, otherwise eATTACH_SERVER_LOCATION; a destination that needs none
    // gets eATTACH_NONE whatever the setting.
    const EExtraSvcAttachment eLocation =
        m_rStorage.IsLockDnsSrvRecordPerCallEnable() ? eATTACH_TARGET_REUSE : eATTACH_SERVER_LOCATION;
    unsigned uIndex = 0;
    if (JxFailed(
            CreateBasicContext(uIndex, TargetRequireServerLocatorSvc(m_destination, true) ? eLocation : eATTACH_NONE)))
    {
        return "Cannot create basic context.";
    }
    if (JxFailed(m_vecpContext[0]->AttachService(CLSID_CSipUserAgentSvc)))
    {
        return "Cannot attach useragent svc.";
    }
    if (m_rStorage.IsResolveRouteHeaderEnable() && m_rStorage.IsOutboundProxyEnable())
    {
        if (JxFailed(m_vecpContext[0]->AttachService(CLSID_CSipCoreOutputControllingSvc)))
        {
            return "Cannot attach output controlling service.";
        }
        // From here on EvPacketToSend is asked about outgoing packets, which is where the Route
        // header is resolved.
        GetSvc<ISipCoreOutputControllingSvc>()->SetManager(this);
    }
    return nullptr;
}

unsigned CKeepAliveCx::TraceContexts() const
{
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "|     - 0x%08zX: Server host name = %s, port = %d",
                        ToNumber(m_vecpContext[0].Get()), m_destination.GetHost().CStr(), m_destination.GetPort());
    return 1;
}

// Probe calls this again for each new TLS context, because the addresses were set on the one it
// has released.
void CKeepAliveCx::OnStarted()
{
    CNameAddr remote;
    remote.SetSipUri(m_destination.GetHost(), m_destination.GetPort(), {});

    const auto userAgent = GetSvc<ISipUserAgentSvc>();
    userAgent->SetRemoteAddr(remote);
    userAgent->SetCurrentTarget(remote.GetUri(), true);
    if (m_rStorage.GetKeepAliveDestination() == EKeepAliveDestination::eFIRST_SIP_DESTINATION)
    {
        ConfigureOutboundProxy(0);
    }
}

// With a request open, eSTOPPED is held back: OnRequestEnded calls this again once the outcome is
// known, with the bNotify kept here.
void CKeepAliveCx::OnStopped(bool bNotify)
{
    m_bNotifyOnStop = bNotify;
    if (bNotify && !m_bRequestOutstanding)
    {
        Report(IKeepAliveObserver::eSTOPPED);
    }
}

void CKeepAliveCx::Probe()
{
    // Set before the first step that can fail, as those failures also end in OnRequestEnded.
    m_bRequestOutstanding = true;
    if (m_rStorage.IsTls())
    {
        // Each address is watched for itself, over whichever of its connections is up. A context that has used the
        // connection of a name cannot go back to that of an address.
        if (!m_vecpContext.empty())
        {
            ReleaseContext(0);
        }
        if (const char* const pszFailure = CreateContext())
        {
            OnRequestEnded(false, pszFailure);
            return;
        }
        OnStarted();
    }
    CNameAddr local;
    local.SetSipUri(m_rStorage.GetContactHost(),
                    m_rStorage.IsTls() ? m_rStorage.m_uSecondContactPort : m_rStorage.GetContactPort(), GetUser());
    GetSvc<ISipUserAgentSvc>()->SetLocalAddr(local);
    // Without TLS, or when the destination yields no socket address, a null peer is passed.
    const std::optional<CSocketAddr> peer = m_rStorage.IsTls() ? ToSocketAddr(m_destination) : std::nullopt;
    NotifyTargetSet(0, peer ? &*peer : nullptr);

    CEComPtr<ISipClientTransaction> transaction;
    // The number travels as the opaque value and is never dereferenced. It is raised before
    // sending, so the first request carries 1.
    if (JxFailed(GetSvc<ISipGenericSvc>()->SendRequest("OPTIONS", reinterpret_cast<void*>(++m_uRequest),
                                                       CreateExtraHeaders(true), nullptr, transaction)))
    {
        OnRequestEnded(false, "The keep alive mechanism has failed because the OPTION cannot be sent.");
    }
}

// Somebody whom the server knows, if there is one: many shut out an address from which strangers keep calling. So
// whoever is registered, and before the first registration whoever will be.
CString CKeepAliveCx::GetUser() const
{
    if (const CString strUser = m_rStorage.m_pServerChooser->GetUser(); !strUser.IsEmpty())
    {
        return strUser;
    }
    for (const CString& rstrId : m_rStorage.GetRegistrationUsers())
    {
        if (const CString strUser = m_rStorage.GetRegistrationUser(rstrId).m_strUserName; !strUser.IsEmpty())
        {
            return strUser;
        }
    }
    // Nobody is known: the local address then has an empty user.
    return {};
}

void CKeepAliveCx::OnRequestEnded(bool bReachable, const char* pszTrace)
{
    // Cleared first, since OnStopped reports eSTOPPED only when no request is open.
    m_bRequestOutstanding = false;
    KeepAliveTrace(eTRACE_DEBUG, pszTrace);
    OnOutcome(bReachable);
    // Stopped while the request was open: OnOutcome has reported the result but armed no pause,
    // and the delayed eSTOPPED follows now.
    if (!IsStarted())
    {
        KeepAliveTrace(eTRACE_DEBUG, "The keep alive mechanism has been stopped.");
        OnStopped(m_bNotifyOnStop);
    }
}

// A provisional response settles nothing. The request stays open until EvSuccess or EvFailure.
void CKeepAliveCx::EvProgress(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket&)
{
    rControl.ClearClientEvents();
}

void CKeepAliveCx::EvSuccess(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    OnResponse(rControl, rResponse);
}

void CKeepAliveCx::EvFailure(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    OnResponse(rControl, rResponse);
}

void CKeepAliveCx::OnResponse(ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    // Only a transmission timeout counts against the server. A 403 is a refusal, yet it proves
    // that somebody is there.
    const bool bReachable = !IsTransmissionTimeout(rResponse);
    // Responses made by the local stack say nothing about how the server treats us, so the chooser
    // is not told of them. It does hear of late answers, as this comes before that test.
    if (!rResponse.IsLocallyGenerated())
    {
        m_rStorage.m_pServerChooser->OnKeptAlive(*GetInterface<ISipRequestContext>(&rControl)->GetLastSentPacket(),
                                                 rResponse.GetStatusLine()->GetCode() == 403);
    }
    // If request 4 is open at a restart, Probe sends 5. The answer to 4 then differs from
    // m_uRequest and must not end request 5.
    const bool bLate = rControl.GetOpaque() != reinterpret_cast<void*>(m_uRequest);
    rControl.ClearClientEvents();
    if (!bLate)
    {
        OnRequestEnded(bReachable, bReachable ? "The keep alive mechanism success."
                                              : "The keep alive mechanism has failed because of a unreachable "
                                                "destination.");
    }
}

void CKeepAliveCx::EvPacketToSend(ISipCoreOutputControllingSvc*, void*, ISipRequestContext*, CSipPacket& rPacket,
                                  bool& rbAsynchronous, JxResult& rres)
{
    // Answered on the spot, so sending need not wait for a later result.
    rbAsynchronous = false;
    rres = resS_OK;
    if (m_rStorage.IsResolveRouteHeaderEnable())
    {
        ResolveRouteHeader(m_rStorage, rPacket);
    }
}

} // namespace JxTech
