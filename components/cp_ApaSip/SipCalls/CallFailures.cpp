#include "SipCalls/CCallCx.h"
#include "SipConversions/CImsParser.h"
#include "SipConversions/CSipEngineHelper.h"
#include "SipConversions/SipCauses.h"
#include "SipCoreSvc/CSipDestinationSelectionSvc.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// A contact that cannot be called, as a telephone number after an address with headers, hides none behind it.
bool TryNextContact(ISipRedirectionSvc& rSvc)
{
    JxResult res = rSvc.TryNextContact();
    while (res == resFE_FAIL && JxSucceeded(rSvc.RemoveContact(0)))
    {
        res = rSvc.TryNextContact();
    }
    return JxSucceeded(res);
}

// Who rings has taken the place of the call that he is to replace. Whoever he names in his stead knows nothing of it.
void ForgetReplacedCall(ISipUserAgentSvc& rSvc)
{
    const CNameAddr target(*rSvc.GetCurrentTarget());
    if (target.GetSipUri() != nullptr)
    {
        RemoveTransferHeaders(*target.GetSipUri());
        rSvc.SetCurrentTarget(target.GetUri(), true);
    }
}

// Those of the Routes, and that of the target if it is wanted.
std::vector<CString> GetHostsOnWay(const CSipPacket& rRequest, bool bWithTarget)
{
    std::vector<CString> vecstrHosts;
    const auto add = [&](const CSipUri* pUri, bool bHost) {
        if (bHost)
        {
            vecstrHosts.push_back(pUri == nullptr ? CString() : pUri->GetHostPort().GetHost());
        }
        if (const CToken* const ptokMaddr = pUri == nullptr ? nullptr : pUri->GetParam("maddr"))
        {
            vecstrHosts.push_back(*ptokMaddr); // The request goes there in place of the host.
        }
    };
    for (const CSipHeader* pRoute = rRequest.GetHeaderList().Get(eHDR_ROUTE); pRoute != nullptr;
         pRoute = pRoute->InternalGetNextHeader())
    {
        add(pRoute->GetNameAddr().GetSipUri(), true);
    }
    add(rRequest.GetRequestLine()->InternalGetSipUri(), bWithTarget);
    return vecstrHosts;
}

} // namespace

// Of a request within a dialog, which leaves that as it was. With the others the request is sent again, or the peer is
// gone (RFC 5057, 5.1).
bool CCallCx::IsMereRefusal(const CSipPacket& rResponse)
{
    constexpr uint16_t auOTHERS[] = {401, 407, 420, 422, 491, 404, 408, 410, 416,
                                     480, 481, 482, 483, 484, 485, 502, 604};
    return !rResponse.IsLocallyGenerated() && std::ranges::count(auOTHERS, rResponse.GetStatusLine()->GetCode()) == 0;
}

// Refused INVITEs

void CCallCx::EvFailure(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    const unsigned uIndex = FindContext(rSvc);
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvFailure on call context 0x%08X (%u).",
                 GetTraceId(m_vecpContext[uIndex].Get()), uIndex);
    rControl.ClearClientEvents();

    if (uIndex != 0 || m_eState == eTERMINATED)
    {
        ReleaseContext(uIndex);
        return;
    }
    if (m_eState == eTERMINATING)
    {
        return; // The answer to the BYE ends the call.
    }

    RecordSipDisconnectReason(rResponse.GetStatusLine()->GetCode());
    if (!m_bConfirmed && !rResponse.IsLocallyGenerated())
    {
        m_pStorage->m_pServerChooser->OnCallRefused(*GetInterface<ISipRequestContext>(&rControl)->GetLastSentPacket(),
                                                    rResponse.GetStatusLine()->GetCode());
    }
    ClearSipClientTransaction();
    ReleaseForks();
    if (m_eState == eCANCELLING)
    {
        ReleaseEndedDialog(0);
    }
    else if (!RetryInvite(rControl, rResponse))
    {
        FailByResponse(rResponse);
    }
}

// The refusal of the first INVITE ends all of its early dialogs.
void CCallCx::ReleaseForks()
{
    while (!m_bConfirmed && m_vecpContext.size() > 1)
    {
        ReleaseContext(1);
    }
}

// False: there is nothing more to try.
bool CCallCx::RetryInvite(ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    if (m_eLastInviteType == eINVITE_SESSION_TIMER && IsMereRefusal(rResponse))
    {
        m_mediaNegotiation.Cancel();
        GetSvc<ISipSessionTimerSvc>()->RestartTimers(); // He is there.
        return true;
    }

    const uint16_t uStatusCode = rResponse.GetStatusLine()->GetCode();
    switch (uStatusCode)
    {
    case 406:
    case 488:
    case 606:
        if (m_mediaNegotiation.IsT38Session())
        {
            return FallBackFromT38(uStatusCode);
        }
        break;

    case 420:
        if (m_stream.m_eAnatSupport == CStream::eANAT_REFUSED || !IsSdpAnatOptionPresent(rResponse, false, false, true))
        {
            break;
        }
        SipCallTrace(eTRACE_WARNING, "Peer does not support ANAT grouping, retry-ing without ANAT.");
        m_stream.m_eAnatSupport = CStream::eANAT_REFUSED;
        m_mediaNegotiation.Cancel();
        return SendInvite(m_eLastInviteType);

    case 422:
        if (!RaiseMinSE(rResponse))
        {
            SipCallTrace(eTRACE_ERROR, "Session timer MinSE value could not be negotiated.");
            break;
        }
        ReIssue(rControl, rResponse);
        return true;

    case 503:
        if (!rResponse.IsLocallyGenerated() || m_eLastInviteType != eINVITE_SESSION_TIMER)
        {
            break;
        }
        // The peer could not be reached just now: a session refresh is tried once more.
        m_mediaNegotiation.Cancel();
        return true;

    case 491:
        if (m_bT38Pending && StayWithT38())
        {
            return true;
        }
        StayAsBeforeInvite(); // Until the retry: that is what the peer's own INVITE has to find.
        SipCallTrace(eTRACE_DEBUG, "Request Pending received to our reinvite (%s), will retry soon.",
                     GetInviteReasonName(m_eLastInviteType));
        m_eRequestPendingMethod = eSIP_METHOD_INVITE;
        SipCallTrace(eTRACE_DEBUG, "EvFailure 491, method=INVITE.");
        return true;

    case 401:
    case 407:
        if (!m_bConfirmed || IsFaxInvite())
        {
            break;
        }
        StayAsBeforeInvite(); // RFC 3261, 14.1.
        m_bReInviteRefused = true;
        m_eLastInviteType == eINVITE_SESSION_TIMER ? RefreshByUpdate()
                                                   : ReportInviteResult(false, "missing credentials");
        return true;

    case 481:
        return false; // The peer is gone.

    default:
        break;
    }
    if (IsMereRefusal(rResponse) && StayWithT38())
    {
        return true;
    }
    // Whatever it has against the fax, even if it says nothing, the call is up.
    return IsFaxInvite() &&
           (m_eLastInviteType == eINVITE_T38 ? FallBackFromT38(rResponse.IsLocallyGenerated() ? 408 : uStatusCode)
                                             : ReturnToPreviousMedia());
}

void CCallCx::StayAsBeforeInvite()
{
    m_mediaNegotiation.Cancel();
    SetHoldState(m_bHeldBeforeInvite, IsHeldRemotely());
}

bool CCallCx::FallBackFromT38(uint16_t uStatusCode)
{
    using enum EBehaviorOnT38InviteNotAccepted;

    m_mediaNegotiation.Cancel();
    SipCallTrace(eTRACE_INFO, "T38 fax not supported by peer.");
    // The operator has a say for the codes that mean the media. Any other counts as the plainest of them, but who
    // refuses an INVITE whatever its media is sent no other.
    auto eOrdinary = m_pStorage->GetBehaviorOnT38InviteNotAccepted(488).value_or(eDROP_CALL);
    if (eOrdinary != eDROP_CALL &&
        (uStatusCode == 401 || uStatusCode == 407 || uStatusCode == 408 || uStatusCode == 422))
    {
        eOrdinary = eUSE_PREVIOUS_MEDIA_NEGOTIATION;
    }
    switch (m_pStorage->GetBehaviorOnT38InviteNotAccepted(uStatusCode).value_or(eOrdinary))
    {
    case eRE_INVITE_FOR_CLEAR_CHANNEL_ONLY:
        SipCallTrace(eTRACE_INFO, "Attempting PCM fax fallback.");
        m_mediaNegotiation.SetT38InviteNotAcceptedFallback();
        return SendInvite(eINVITE_CLEAR_CHANNEL);

    case eRE_ESTABLISH_AUDIO:
        m_stream.m_bDspEnableCdis = false;
        SipCallTrace(eTRACE_INFO, "Re-establising audio path.");
        m_mediaNegotiation.SetT38InviteNotAcceptedFallback();
        return SendInvite(eINVITE_VOICE);

    case eUSE_PREVIOUS_MEDIA_NEGOTIATION:
        return ReturnToPreviousMedia();

    default:
        SipCallTrace(eTRACE_INFO, "Dropping call.");
        return false;
    }
}

bool CCallCx::ReturnToPreviousMedia()
{
    m_mediaNegotiation.Cancel();
    SipCallTrace(eTRACE_INFO, "Restoring previous negotiation results.");
    if (!m_mediaNegotiation.RestorePreviousNegotiation())
    {
        SipCallTrace(eTRACE_ERROR, "Failed restoring previous negotiation results. Dropping call.");
        return false;
    }
    m_mediaNegotiation.SetAudioSession();
    return true;
}

// Each proxy on the way may ask once. A peer that asks for no more than before, or ever more, would go on for ever.
bool CCallCx::RaiseMinSE(const CSipPacket& rResponse)
{
    constexpr unsigned uMAX_RAISES = 16;

    const CSipHeader* const pMinSE = rResponse.GetHeaderList().Get(eHDR_MIN_SE);
    uint32_t uMinSE = 0;
    if (pMinSE == nullptr || JxFailed(pMinSE->GetValue().GetUint32(uMinSE)) || uMinSE <= m_uLastMinSE ||
        ++m_uMinSERaises > uMAX_RAISES)
    {
        return false;
    }
    m_uLastMinSE = uMinSE;
    return true;
}

// The end of the call, by a final response to a request of ours.
void CCallCx::FailByResponse(const CSipPacket& rResponse)
{
    const CSipStatusLine& rStatus = *rResponse.GetStatusLine();
    const bool bRedirection = rStatus.GetClass() == eSIP_STATUS_CLASS_REDIRECTION;
    const bool bTimeout = IsTransmissionTimeout(rResponse);
    if (bRedirection || bTimeout)
    {
        NotifyCallObserver(ISipCallObserver::eCALL_FAIL_DESTINATION_UNREACHABLE);
    }
    if (bTimeout)
    {
        SipCallTrace(eTRACE_ERROR, "The destination is unreachable because %s.",
                     rStatus.GetCode() == 408 ? "of transmission timeout" : "the host cannot be resolved");
    }

    if (rResponse.GetMethod() == eSIP_METHOD_INVITE)
    {
        ClearSipClientTransaction(); // It has had its outcome: there is nothing to cancel.
        ReleaseForks();
    }
    RelayTargetFailure(rStatus);
    const unsigned uCause = ParseReasonCause(
        rResponse, bRedirection ? uCAUSE_PROTOCOL_ERROR : MapSipStatusToCause(*m_pStorage, rStatus.GetCode()));
    if (rStatus.GetCode() == 404 && m_forwarder.IsCaller())
    {
        FollowForwarder(uCause);
    }
    SessionFailed(uCause, AsksForInitialRegistration(rResponse) ? std::make_unique<CCallReleaseInitialRegistration>()
                                                                : nullptr);
}

// A phone of the unit that is forwarded names a number that may be outside. That is called next, as if the phone had
// dialled it.
void CCallCx::FollowForwarder(unsigned uCause) const
{
    const CNameAddr target(*GetSvc<ISipUserAgentSvc>()->GetCurrentTarget());
    CCallProperties called;
    if (m_bConfirmed || !CSipEngineHelper::ConvertUriToCallProperties(target, *m_pStorage, called))
    {
        return;
    }
    called.ClearPropertyStr(uCP_HOST); // These two name the unit.
    called.ClearPropertyStr(uCP_URI);
    WithCall([&](CCall& rCall) {
        CCallPeer& rOwn = *rCall.GetDstCallPeer();
        if (rOwn.GetCallId() == m_uCallId)
        {
            CCallPeer& rNext = *rCall.InsertDst(&rOwn);
            rNext.RemoveReference(m_pStorage->GetCallInterfaceId());
            rNext.SetInterfaceId({});
            rNext.SetProperties(called);
            rNext.m_forwarder = m_forwarder;
            rOwn.SetHuntCause({uCause});
        }
    });
}

bool CCallCx::AsksForInitialRegistration(const CSipPacket& rResponse) const
{
    const uint16_t uStatusCode = rResponse.GetStatusLine()->GetCode();
    const std::optional<std::string_view> xml = GetApplicationBody(rResponse, "3gpp-ims+xml");
    CImsParser ims;
    if ((uStatusCode != 380 && uStatusCode != 504) || !xml || JxFailed(ims.Parse(*xml)) || !ims.GetAlternativeService())
    {
        return false;
    }
    const CImsParser::SAlternativeService& rstService = *ims.GetAlternativeService();
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvFailure with alternative service: Type(%s) Reason(%s) Action(%s).",
                 rstService.m_strType.CStr(), rstService.m_strReason.CStr(), rstService.m_strAction.CStr());
    return rstService.m_strType == CImsParser::ms_szTYPE_RESTORATION &&
           rstService.m_strAction == CImsParser::ms_szACTION_INITIAL_REGISTRATION;
}

// Requests that are sent again

void CCallCx::ReIssue(ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    CTransactionPtr transaction;
    if (JxSucceeded(rControl.ReIssueRequest(rControl.GetOpaque(), transaction)))
    {
        OnRequestReIssued(std::move(transaction), rResponse);
        return;
    }
    SipCallTrace(eTRACE_WARNING, "Failed to re-issue last request.");
    rControl.ClearClientEvents();
    FailByResponse(rResponse);
}

void CCallCx::OnRequestReIssued(CTransactionPtr transaction, const CSipPacket& rResponse)
{
    if (rResponse.GetMethod() == eSIP_METHOD_INVITE)
    {
        SaveSipClientTransaction(std::move(transaction));
        ReleaseForks();
    }
}

void CCallCx::EvRedirected(ISipRedirectionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    const bool bWanted = !IsTerminating() && !m_bConfirmed && FindContext(rSvc) == 0;
    if (bWanted && m_eState >= eLOCAL_RINGBACK)
    {
        ForgetReplacedCall(*GetSvc<ISipUserAgentSvc>());
    }
    if (!bWanted || !TryNextContact(rSvc))
    {
        rControl.CallNextClientEvent();
        return;
    }
    if (m_pStorage->IsRfc5806Supported())
    {
        ReportDiversion(rResponse);
    }
    GetSvc<ISipDestinationSelectionSvc>()->SetTargetOfPeer();
    if (!rResponse.GetPeerAddr().IsEqualAddress(rResponse.GetLocalAddr())) // Else a phone of the unit is forwarded.
    {
        m_ofPeer.emplace(rResponse.GetHeaderList().Get(eHDR_CALL_ID)->GetValue().View());
    }
    ReIssue(rControl, rResponse);
}

void CCallCx::ReportDiversion(const CSipPacket& rResponse) const
{
    const CSipHeader* const pContact = rResponse.GetHeaderList().Get(eHDR_CONTACT);
    CCallProperties destination;
    if (!CSipEngineHelper::ConvertUriToCallProperties(
            pContact == nullptr ? nullptr : pContact->GetNameAddr().GetSipUri(), {}, *m_pStorage, destination))
    {
        SipCallTrace(eTRACE_WARNING, "Fail to convert 302 contact to call properties.");
    }
    CSipEngineHelper::ExtractDivesionProperties(rResponse, destination);
    CmSendMessage<CCallMessageInfoCallDiversion>(destination);
}

void CCallCx::EvIntervalTooSmall(ISipSessionTimerSvc& rSvc, ISipClientEventControl& rControl,
                                 const CSipPacket& rResponse)
{
    if (IsTerminating() || FindContext(rSvc) != 0 || !RaiseMinSE(rResponse))
    {
        rControl.CallNextClientEvent();
        return;
    }
    ReIssue(rControl, rResponse);
}

// The wait after a 491 is over.
void CCallCx::EvReadyToRetry(ISipGlareSvc&, bool bInterrupted)
{
    const ESipMethod eMethod = std::exchange(m_eRequestPendingMethod, eSIP_METHOD_UNKNOWN);
    const char* const pszReason = GetInviteReasonName(m_eLastInviteType);
    if (eMethod != eSIP_METHOD_INVITE || IsTerminating())
    {
        SipCallTrace(eTRACE_DEBUG,
                     "Pending timer expired, with no matching INVITE. The 491 response was received for method %d.",
                     eMethod);
    }
    else if (bInterrupted && m_bConfirmed)
    {
        SipCallTrace(
            eTRACE_WARNING,
            "Request Pending (491) timer expired (%s) while other requests have been received, will NOT reinvite.",
            pszReason);
        // An INVITE that has been sent since has a result of its own.
        if (!HasSipClientTransaction())
        {
            ReportInviteResult(false, "glare condition");
            if (m_eLastInviteType == eINVITE_VOICE)
            {
                AskForVoiceAfterT38(); // What the peer has sent may have left the fax as it was.
            }
        }
    }
    else if (m_eLastInviteType == eINVITE_T38)
    {
        m_mediaNegotiation.SetAudioSession();
        SipCallTrace(eTRACE_DEBUG, "Pending timer expired, checking T38 state, will reinvite if required.");
        HandleT38Detection();
    }
    else
    {
        SipCallTrace(eTRACE_DEBUG, "Pending timer expired, retrying to send Invite (%s)", pszReason);
        if (!SendInvite(m_eLastInviteType))
        {
            SipCallTrace(eTRACE_ERROR, "Failed sending reinvite, terminating call.");
            FinishCall();
        }
    }
}

// Challenges

void CCallCx::EvCredentialsRequired(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                                    const CSipPacket& rChallenge)
{
    if (m_eState == eTERMINATING && rChallenge.GetMethod() != eSIP_METHOD_BYE)
    {
        rControl.ClearClientEvents();
        return;
    }
    CClientAuthCx::EvCredentialsRequired(rSvc, rControl, rChallenge);
}

bool CCallCx::CanRespondToAuthChallenges(const CSipPacket& rChallenge)
{
    if (IsTerminating() && rChallenge.GetMethod() != eSIP_METHOD_BYE)
    {
        SipCallTrace(eTRACE_DEBUG, "CCallCx::CanRespondToAuthChallenges- Terminating; Do not reissue.");
        return false;
    }
    return true;
}

// Who reads the signature of an INVITE can make that very call, at the unit's cost: he need only have asked for it with
// a challenge that he was given by the unit's provider. So it depends on who has chosen the target:
//
//   the unit   It is signed. The number is the one that was dialled, whoever reads it.
//   a peer     As his contact, by a transfer or by a redirection: it is signed when all whom it meets are let in.
//
// The ACK repeats the signature. No other request makes a call.
bool CCallCx::MaySign(const CSipPacket& rRequest, bool bAsked)
{
    const ESipMethod eMethod = rRequest.GetMethod();
    const bool bTargetOfPeer = m_bConfirmed || rRequest.GetTag(eHDR_TO) || m_ofPeer; // Some peers have no tag.
    if ((eMethod != eSIP_METHOD_INVITE && eMethod != eSIP_METHOD_ACK) || !bTargetOfPeer)
    {
        return true;
    }
    // Where somebody who is let in leads to the target, that one can ask only for calls to his own address. Even such a
    // signature he gets when he asks, and not before.
    const bool bLed = rRequest.GetHeaderList().Has(eHDR_ROUTE) ||
                      (m_pStorage->IsOutboundProxyEnable() && m_pStorage->IsOutboundProxyNoRouteHeader());
    const std::vector<CString> vecstrHosts = GetHostsOnWay(rRequest, !bLed || !bAsked);
    const auto stranger = std::ranges::find_if_not(vecstrHosts, [this](const CString& r) { return IsLetIn(r); });
    if (bAsked && stranger != vecstrHosts.end())
    {
        m_stream.ReportCallEvent(ISipCallObserver::eCREDENTIALS_WITHHELD, *stranger);
    }
    return stranger == vecstrHosts.end();
}

// The server to which the unit has sent this call by itself, or whoever may send it calls.
bool CCallCx::IsLetIn(const CString& rstrHost) const
{
    const CHostPort host(rstrHost, 0);
    const auto isHost = [&](const CString& rstrHop) { return CHostPort(rstrHop, 0) == host; };
    return std::ranges::any_of(m_vecstrFirstHop, isHost) || m_pStorage->IsLetIn(rstrHost);
}

// The request's own failure follows. It ends a dialog that is ending anyway, and is all that comes of a refused REFER
// or of a re-INVITE.
void CCallCx::OnAuthenticationFailed(const CSipPacket& rChallenge)
{
    const ESipMethod eMethod = rChallenge.GetMethod();
    const bool bEndsCall = eMethod == eSIP_METHOD_INVITE && !IsTerminating() && !m_bConfirmed;
    if (bEndsCall || eMethod == eSIP_METHOD_BYE)
    {
        NotifyCallObserver(ISipCallObserver::eCALL_FAIL_AUTHENTICATION);
    }
    if (bEndsCall)
    {
        RecordSipDisconnectReason(rChallenge.GetStatusLine()->GetCode());
        FailByResponse(rChallenge);
    }
}

} // namespace JxTech
