/*
 * Carries a registration through the user agent's registration service: it adds the contact,
 * removes it on release and turns the answers into results of the lease. Initialize opens the
 * services and has to succeed before Request begins a round over the servers. A refusal can be met
 * inside EvFailure with a longer expiration or another server, and goes to the lease's base class
 * only if neither helps. The phone entry, shared with the server chooser, links this context to
 * what the chooser learns of grants and refusals.
 */
#include "SipRegistration/CBasicRegCx.h"

#include "SipBase/SipText.h"
#include "SipCore/SipCoreResults.h"
#include "SipUserAgent/ISipUserAgentSvc.h"
#include "SipUserAgent/Subscriptions/SipSubscriptions.h"

namespace JxTech
{

namespace
{

constexpr unsigned uMAX_RAISES = 3; // Proxies may have minimums of their own.

constexpr const char* apszCX_STATES[] = {"ROOT", "IDLE", "REGISTERING", "REGISTERED", "UNREGISTERING", "TERMINATED"};
constexpr const char* apszCX_EVENTS[] = {"REGISTER", "TERMINATE", "SUCCESS", "FAILURE", "EXPIRING", "EXPIRED"};
constexpr CTracedStateMachine::SNames stNAMES{"CBasicRegCx", apszCX_STATES, apszCX_EVENTS};

} // namespace

// Only a reference to the phone is kept, so the entry has to outlive this context.
CBasicRegCx::CBasicRegCx(ILeaseCxMgr& rMgr, CStorage& rStorage, const CString& rstrTracePrefix, const CString& rstrId,
                         CServerChooser::SPhone& rstPhone)
    : CLeaseCx(rMgr, rStorage, stNAMES, {rstrTracePrefix, "reg-ID=" + rstrId, rstrId, rstPhone.m_strUser}),
      m_rstPhone(rstPhone)
{
}

JxResult CBasicRegCx::Initialize(const SAddresses& rstAddresses)
{
    m_contact = rstAddresses.m_contact;
    m_strRegistrar = rstAddresses.m_requestUri.GetHostPort().GetHost();
    if (const JxResult res = Open(
            rstAddresses,
            {{CLSID_CSipRegistrationSvc, "registration service"}, {CLSID_CSipUserAgentSvc, "useragent service"}}, true);
        JxFailed(res))
    {
        return res;
    }

    // The service can be fetched only now that Open has succeeded.
    const auto registration = GetSvc<ISipRegistrationSvc>();
    registration->SetManager(this);
    registration->SetExpiringThreshold(m_pStorage->GetReRegistrationTimeS(), ISipRegistrationSvc::eFIXED_THRESHOLD);
    registration->SetDefaultExpiration(m_pStorage->GetDefaultRegistrationExpiresS());
    // Every setting but the strict one matches contacts loosely.
    registration->SetLooseContactMatching(m_pStorage->GetRegistrationContactMatching() !=
                                          ERegistrationContactMatching::eSTRICT);
    return resS_OK;
}

void CBasicRegCx::Request()
{
    // Each request starts a new round, in which earlier refusers count no longer.
    m_rstPhone.m_vecstRefusers.clear();
    // The location service is optional; without it there is no round to begin, and
    // GoToNextRegistrar finds no other server.
    if (const auto location = GetSvc<ISipServerLocationSvc>())
    {
        location->BeginAttempt();
    }
    CLeaseCx::Request();
}

std::optional<SLeaseFailure::EReason> CBasicRegCx::Send(int nState)
{
    // Only the releasing state removes the contact; every other state adds it.
    const auto pfnSend = nState == eSTATE_RELEASING ? &ISipRegistrationSvc::Remove : &ISipRegistrationSvc::Add;
    CEComPtr<ISipClientTransaction> transaction;
    // The service gets a copy of the contact, as m_contact is needed again for later requests.
    const JxResult res = std::invoke(pfnSend, *GetSvc<ISipRegistrationSvc>(), std::make_unique<CSipHeader>(m_contact),
                                     nullptr, CreateExtraHeaders(true, false, false, true), nullptr, transaction);
    if (JxSucceeded(res))
    {
        return std::nullopt;
    }
    return res == resFE_SIPCORE_PACKET_UPDATE_FAILED ? SLeaseFailure::eUNREACHABLE : SLeaseFailure::eSEND_FAILED;
}

void CBasicRegCx::EvSuccess(ISipRegistrationSvc&, ISipClientEventControl& rControl, const CSipPacket&)
{
    // The limit holds for raises in a row, so a success gives the next request its full number
    // again.
    m_uRaises = 0;
    if (GetCurrentState() == eSTATE_REQUESTING)
    {
        m_pStorage->m_pServerChooser->OnGranted(m_rstPhone,
                                                *GetInterface<ISipRequestContext>(&rControl)->GetLastSentPacket());
    }
    OnSuccess(rControl);
}

// The request that removes the bindings is not repeated: with the registrar's minimum it would prolong them.
void CBasicRegCx::EvFailure(ISipRegistrationSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    // The order matters: a refusal that a longer expiration can answer stays with the same server
    // and is not recorded as a refusal.
    if (GetCurrentState() == eSTATE_REQUESTING && !IsTerminating() &&
        (RaiseExpiration(rResponse) || GoToNextRegistrar(rControl, rResponse)))
    {
        // This failure ends here, so its events are cleared before the new request goes out.
        rControl.ClearClientEvents();
        SendRequest();
        return;
    }
    // Integer division picks out the 5xx class: 503 / 100 is 5. Such an answer or a timeout is
    // retried soon, but only if no registrar is on record as a refuser; a 404 is retried later.
    const bool bTrouble = IsTransmissionTimeout(rResponse) || rResponse.GetStatusLine()->GetCode() / 100 == 5;
    OnFailure(rControl, rResponse,
              bTrouble && m_rstPhone.m_vecstRefusers.empty() ? SLeaseFailure::eRETRY_SOON
                                                             : SLeaseFailure::eRETRY_LATER);
}

// Another one of the name may take the phone. Not after a 401: the password is as wrong there, and each counts it.
bool CBasicRegCx::GoToNextRegistrar(ISipClientEventControl& rControl, const CSipPacket& rRefusal)
{
    const uint16_t uStatus = rRefusal.GetStatusLine()->GetCode();
    // A response made locally, such as a timeout, and one below 400 are no refusal by a registrar.
    if (rRefusal.IsLocallyGenerated() || uStatus < 400)
    {
        return false;
    }
    // Recorded before the status is weighed, so a 401 or 407 counts as a refusal too, although no
    // other server is tried after it.
    m_pStorage->m_pServerChooser->OnRefused(m_rstPhone,
                                            *GetInterface<ISipRequestContext>(&rControl)->GetLastSentPacket(), uStatus);
    const auto location = GetSvc<ISipServerLocationSvc>();
    return uStatus != 401 && uStatus != 407 && location && location->GoToNextServer();
}

// Takes up the minimum of a 423 if it is above what was asked. With expires at 60 and a minimum of
// 300, the contact changes to 300; a second 423 with 300 returns false, as 300 is not more than
// 300.
bool CBasicRegCx::RaiseExpiration(const CSipPacket& rResponse)
{
    constexpr uint16_t uINTERVAL_TOO_BRIEF = 423;
    uint32_t uAskedSec = 0;
    if (const CToken* const ptokAsked = m_contact.GetParam("expires"))
    {
        ptokAsked->GetUint32(uAskedSec);
    }
    uint32_t uMinimumSec = 0;
    // The counter stands last, so only a usable minimum uses up a raise; the fourth in a row is
    // turned down.
    if (rResponse.GetStatusLine()->GetCode() != uINTERVAL_TOO_BRIEF ||
        !GetSipSeconds(rResponse.GetHeaderList(), eHDR_MIN_EXPIRES, uMinimumSec) || uMinimumSec <= uAskedSec ||
        ++m_uRaises > uMAX_RAISES)
    {
        return false;
    }
    // The contact may hold several chained values, and each needs the new time. It stays in
    // m_contact for later refreshes.
    for (CSipHeader* p = &m_contact; p != nullptr; p = p->InternalGetNextHeader())
    {
        p->SetParam("expires", CString(std::to_string(uMinimumSec)));
    }
    return true;
}

void CBasicRegCx::EvPacketToSend(ISipCoreOutputControllingSvc* pSvc, void* pOpaque, ISipRequestContext* pReqCtx,
                                 CSipPacket& rPacket, bool& rbAsynchronous, JxResult& rres)
{
    // A registrar given as an address needs no resolving, so there is nothing to trace.
    if (!IsAnIpAddress(m_strRegistrar))
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "%s Domain %s is resolved to %s:%d",
                            m_strTracePrefix.CStr(), m_strRegistrar.CStr(),
                            rPacket.GetPeerAddr().GetAddress(true).CStr(), rPacket.GetPeerAddr().GetPort());
    }
    CLeaseCx::EvPacketToSend(pSvc, pOpaque, pReqCtx, rPacket, rbAsynchronous, rres);
}

} // namespace JxTech
