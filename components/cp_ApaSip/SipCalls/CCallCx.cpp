/*
 * Sets up the SIP side of a call and keeps its state, its role and its links to other calls.
 * Construction enters the call in the call manager's table; CreateContext then makes a stack
 * context for each dialog, attaches the services whose events this object handles, and drops the
 * context again if a mandatory step fails. SetState and SetRole trace their changes, and SetState
 * also records that the call was once established, which decides the forks that have lost. The
 * lookups of other calls go through the manager pointer, which is null once the call has left its
 * table.
 */
#include "SipCalls/CCallCx.h"

#include "SipBase/SipText.h"
#include "SipUserAgent/ISipDiversionSvc.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

namespace JxTech
{

namespace
{

// Takes the gateway's place in the call manager's table, and answers its call id.
unsigned JoinCall(const CStorage& rStorage, unsigned uCallId)
{
    // Held until the function returns, so the new call cannot change or vanish before its id has
    // been read.
    const CCallTableLock table(*rStorage.GetCallTable());
    if (uCallId == CCall::uINVALID_ID)
    {
        return table->CreateCall(rStorage.GetCallInterfaceId(), {}, {})->GetSrcCallId();
    }
    table->AddRefCall(rStorage.GetCallInterfaceId(), uCallId);
    return uCallId;
}

} // namespace

// The role is taken from the parameter and not from m_uCallId, which is a valid id in both cases
// once JoinCall is done. A given id makes this the destination, so the SIP side is the caller.
// m_stream is built from m_uCallId and must stay declared after it.
CCallCx::CCallCx(ICallCxMgr& rMgr, CStorage& rStorage, unsigned uCallId)
    : CSipModule(nullptr), m_pCallCxMgr(&rMgr), m_uCallId(JoinCall(rStorage, uCallId)),
      m_bCaller(uCallId != CCall::uINVALID_ID), m_stream(rStorage, m_uCallId)
{
    CSipCx::Initialize(&rStorage);
    AddSupportedRequireOptionsTag(ms_szSDP_ANAT);
}

void CCallCx::SetCallId(unsigned uCallId)
{
    // The stream keeps its own copy of the id, and the two must change together.
    m_uCallId = m_stream.m_uCallId = uCallId;
}

bool CCallCx::HasDialog(ISipContext& rDialog) const
{
    const unsigned uIndex = FindContext(rDialog);
    // An unknown dialog yields an index past the end. A fork that has lost still has its context
    // but no longer counts as the call's.
    return uIndex < m_vecpContext.size() && !IsLostFork(uIndex);
}

bool CCallCx::IsOtherEndOf(const CCallCx& rCall) const
{
    // Both ends of a call that the gateway makes to itself carry the same SIP call id, so the
    // object itself has to be excluded.
    return &rCall != this && !IsTerminating() && m_strSipCallId == rCall.m_strSipCallId;
}

unsigned CCallCx::TraceContexts()
{
    for (const CEComPtr<ISipContext>& rContext : m_vecpContext)
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "|     - 0x%08X: L%u N%u C%u call-ID=%s",
                            GetTraceId(rContext.Get()), m_uLineId, m_uChannelId, m_uCallId,
                            GetInterface<ISipUserAgentSvc>(rContext.Get())->GetCallId().GetValue().CStr());
    }
    return static_cast<unsigned>(m_vecpContext.size());
}

// Contexts

JxResult CCallCx::CreateContext(unsigned& ruIndex, bool bOutboundProxy, EExtraSvcAttachment eAttachment)
{
    if (const JxResult res = CreateBasicContext(ruIndex, eAttachment); JxFailed(res))
    {
        return res;
    }
    // The services come first; the proxy is configured only if all of them were attached and it
    // was asked for.
    if (!ConfigureContext(*m_vecpContext[ruIndex]) || (bOutboundProxy && JxFailed(ConfigureOutboundProxy(ruIndex))))
    {
        // The qualified name bypasses this class's override of ReleaseContext, so only the
        // half-built context goes.
        CSipCx::ReleaseContext(ruIndex);
        return resFE_FAIL;
    }
    return resS_OK;
}

bool CCallCx::AttachService(ISipContext& rContext, const SEComGuid& rclsid, const char* pszName)
{
    const bool bAttached = JxSucceeded(rContext.AttachService(rclsid));
    if (!bAttached)
    {
        SipCallTrace(eTRACE_ERROR, "CCallCx::ConfigureContext - Cannot attach %s service.", pszName);
    }
    return bAttached;
}

// Attaches a service and makes this call its manager. The conversion of this to the manager's
// interface works only inside the class, because those bases are private. An empty result stops
// the chain in ConfigureContext.
template <typename TSvc>
CEComPtr<TSvc> CCallCx::AttachManagedService(ISipContext& rContext, const SEComGuid& rclsid, const char* pszName)
{
    const auto svc = GetInterface<TSvc>(AttachService(rContext, rclsid, pszName) ? &rContext : nullptr);
    if (svc)
    {
        svc->SetManager(this);
    }
    return svc;
}

// The order decides whose events come first.
bool CCallCx::ConfigureContext(ISipContext& rContext)
{
    AddSupportedRequireOptionsTag("replaces");
    const bool bResolveRoute = m_pStorage->IsResolveRouteHeaderEnable() && m_pStorage->IsOutboundProxyEnable();

    // The chain stops at the first failure, and CreateContext then releases the context. An
    // optional service is written as "not wanted, or attached", so leaving it out counts as
    // success.
    return AttachService(rContext, CLSID_CSipUserAgentSvc, "user agent") &&
           AttachManagedService<ISipSessionSvc>(rContext, CLSID_CSipSessionSvc, "session") &&
           AttachManagedService<ISipUpdateSvc>(rContext, CLSID_CSipUpdateSvc, "update") &&
           AttachManagedService<ISipRedirectionSvc>(rContext, CLSID_CSipRedirectionSvc, "redirection") &&
           (!m_pStorage->GetSesTimerEnable() || ConfigureSessionTimer(rContext)) &&
           AttachManagedService<ISipTransferSvc07>(rContext, CLSID_CSipTransferSvc07, "transfer07") &&
           AttachManagedService<ISipReplacesSvc>(rContext, CLSID_CSipReplacesSvc, "replace") &&
           AttachManagedService<ISipGlareSvc>(rContext, CLSID_CSipGlareSvc, "glare") && ConfigurePrack(rContext) &&
           (!m_pStorage->IsRfc5806Supported() || AttachService(rContext, CLSID_CSipDiversionSvc, "diversion")) &&
           (!bResolveRoute || AttachManagedService<ISipCoreOutputControllingSvc>(
                                  rContext, CLSID_CSipCoreOutputControllingSvc, "output controlling"));
}

bool CCallCx::ConfigureSessionTimer(ISipContext& rContext)
{
    const auto timer = AttachManagedService<ISipSessionTimerSvc>(rContext, CLSID_CSipSessionTimerSvc, "session timer");
    if (!timer)
    {
        return false;
    }
    AddSupportedRequireOptionsTag("timer");

    const unsigned uMaxS = m_pStorage->GetMaxSesTimer();
    const unsigned uMinS = m_pStorage->GetMinSesTimer();
    timer->EnableSessionTimer(true, true);
    // The minimum first, or the one that the service begins with would raise the interval.
    timer->SetMinSE(uMinS);
    timer->SetSessionExpires(uMaxS);
    // Reads the values back, since the service need not have taken them as given: a maximum of 60
    // cannot stand beside a minimum of 90. A mismatch is only reported; the call goes on with what
    // the service holds.
    if (timer->GetSessionExpires() != uMaxS || timer->GetMinSE() != uMinS)
    {
        SipCallTrace(eTRACE_ERROR,
                     "CCallCx::ConfigureContext - Session timer configuration is incoherent. Use max=%u and min=%u.",
                     timer->GetSessionExpires(), timer->GetMinSE());
        NotifyCallObserver(ISipCallObserver::eINVALID_SESSION_TIMER_CONFIG);
    }
    return true;
}

bool CCallCx::ConfigurePrack(ISipContext& rContext)
{
    // Only a caller can require it.
    const EPrackSupport eSupport = m_bCaller ? m_pStorage->GetUacPrackSupport() : m_pStorage->GetUasPrackSupport();
    const bool bRequired = m_bCaller && eSupport == EPrackSupport::eREQUIRED;
    // Going without the service is a success here, and the 100rel tag is then not added on its
    // behalf.
    if (eSupport != EPrackSupport::eSUPPORTED && !bRequired)
    {
        return true;
    }
    AddSupportedRequireOptionsTag("100rel");
    const auto prack = AttachManagedService<CPrackSvc>(rContext, CLSID_CSipReliableProvisionalResponseSvc,
                                                       "reliable provisional response");
    return prack && JxSucceeded(prack->SetLocalReliabilityLevel(bRequired));
}

bool CCallCx::SetContact(const CNameAddr& rNameAddr)
{
    auto vecpContacts = CreateContacts(*m_pStorage, rNameAddr, m_uLineId, m_pStorage->IsContactTransportEnable());
    for (std::unique_ptr<CSipHeader>& rpContact : vecpContacts)
    {
        GetSvc<ISipUserAgentSvc>()->AddLocalContact(std::move(rpContact));
    }
    // The loop has moved the headers out but left the emptied pointers in the vector, so its size
    // still tells whether there was a contact.
    return !vecpContacts.empty();
}

void CCallCx::EvPacketToSend(ISipCoreOutputControllingSvc*, void*, ISipRequestContext*, CSipPacket& rPacket, bool&,
                             JxResult& rres)
{
    // Reached only in contexts to which ConfigureContext attached the output controlling service,
    // that is, with an outbound proxy and route resolving both enabled.
    ResolveRouteHeader(*m_pStorage, rPacket);
    rres = resS_OK;
}

// State and role

const char* CCallCx::GetStateName() const
{
    // Indexed by ECallState, so the order must match the enumeration: eCONNECTED is 9 and finds
    // the tenth name. A new state needs its name at the same place.
    static constexpr const char* ms_apszNAMES[] = {"IDLE",           "TRYING",          "PROGRESSING",
                                                   "PROG_RINGING",   "PROG_STREAM",     "PROG_RINGING_STREAM",
                                                   "LOCAL_RINGBACK", "REMOTE_RINGBACK", "REMOTE_RINGBACK_HOLD",
                                                   "CONNECTED",      "REMOTE_HOLD",     "LOCAL_HOLD",
                                                   "ALL_HOLD",       "CANCELLING",      "TERMINATING",
                                                   "TERMINATED"};
    return ms_apszNAMES[m_eState];
}

void CCallCx::SetState(ECallState eState)
{
    // Taken before the exchange, because GetStateName reads m_eState.
    const char* const pszFormer = GetStateName();
    if (std::exchange(m_eState, eState) != eState)
    {
        SipCallTrace(eTRACE_INFO, "Call state change from %s to %s.", pszFormer, GetStateName());
    }
    // Once set, this stays set through holding and termination. From then on IsLostFork counts
    // each context but the first as lost.
    m_bConfirmed |= IsEstablished();
}

const char* CCallCx::GetRoleName() const
{
    // Indexed by ERole, in the same order.
    static constexpr const char* ms_apszNAMES[] = {"BASIC_CALL", "TRANSFEREE_TARGET", "TRANSFEREE_TRANSFEROR",
                                                   "TRANSFEROR_TARGET", "TRANSFEROR_TRANSFEREE"};
    return ms_apszNAMES[m_eRole];
}

void CCallCx::SetRole(ERole eRole, unsigned uRelatedCallId)
{
    const char* const pszFormer = GetRoleName();
    // Stored even when the role stays the same, so a role can pass to another call. Without an
    // argument the id goes back to 0.
    m_uRelatedCallId = uRelatedCallId;
    if (std::exchange(m_eRole, eRole) != eRole)
    {
        SipCallTrace(eTRACE_INFO, "Call role change from %s to %s.", pszFormer, GetRoleName());
    }
}

// The world around

CEComPtr<CCallCx> CCallCx::FindCall(unsigned uCallId) const
{
    return m_pCallCxMgr == nullptr ? CEComPtr<CCallCx>() : m_pCallCxMgr->FindCallCx(uCallId);
}

CEComPtr<CCallCx> CCallCx::FindOtherEnd() const
{
    // The manager is tested first because the storage may be gone once it is null.
    return m_pCallCxMgr != nullptr && m_pStorage->IsInternal() ? m_pCallCxMgr->FindOtherEnd(*this)
                                                               : CEComPtr<CCallCx>();
}

void CCallCx::NotifyCallObserver(ISipCallObserver::ECallEvent eEvent) const
{
    m_stream.ReportCallEvent(eEvent, m_strFromDisplay, m_strRequestUriDisplay);
}

int CCallCx::GetOtherSideType() const
{
    // Remains the answer when the call manager has no such call or the call has no peer yet.
    int nType = CCallInterfaceId::nINT_TYPE_NONE;
    // The peer is used only inside the visit, under the table's lock; just its type is carried
    // out.
    WithCall([&](CCall& rCall) {
        if (const CCallPeer* const pOther = rCall.GetCallPeer(rCall.GetPeerCallId(m_uCallId)))
        {
            nType = pOther->GetInterfaceId().GetType();
        }
    });
    return nType;
}

} // namespace JxTech
