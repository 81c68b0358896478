/*
 * Places outgoing SIP calls and follows their INVITEs up to the answer. Invite turns call
 * properties into addresses, CreateClientContext builds the first dialog context from them, and
 * SendInvite sends the first INVITE as well as later ones for hold, session refresh and fax.
 * Provisional responses pass through HandleProvisionalResponse to ReportProgress, a 2xx through
 * EvSuccess to HandleInviteSuccess, which sends the ACK and connects the call. A response from
 * another branch gets a context of its own in m_vecpContext, where index 0 stands for the call
 * itself. The steps share m_mediaNegotiation for offer and answer, m_eState for the stage of the
 * call, and m_bConfirmed, which tells a first INVITE from a later one.
 */
#include "SipCalls/CCallCx.h"
#include "SipConversions/CSipEngineHelper.h"
#include "SipCore/ISipRequestContext.h"
#include "SipCoreSvc/CSipDestinationSelectionSvc.h"
#include "SipCoreSvc/CSipServerLocationSvc.h"
#include "SipCoreSvc/CSipTargetReuseSvc.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

namespace JxTech
{

namespace
{

// Runs from the first INVITE on. ReportSilence blames the server only when this second is over, so
// a caller who hangs up after 300 ms does the server no harm.
constexpr uint64_t uQUICK_ANSWER_MS = 1000;

// The table below is indexed by the enum value itself, so its rows must keep the order of
// CCallCx::EInviteReason, and a new reason needs a row at its place. The printed number is not the
// index: "Hold" prints 4 but stands at index 2.
struct SInviteReason
{
    int m_nNumber; // Traces use these two.
    const char* m_pszName;
    // The kind of offer SendInvite asks of m_mediaNegotiation. Several reasons may share one, as
    // both unhold rows do.
    CSipMediaNegotiation::ENegotiationType m_eOffer;
};

// By CCallCx::EInviteReason.
constexpr SInviteReason g_astINVITE_REASONS[] = {{1, "Voice", CSipMediaNegotiation::eNT_FULL},
                                                 {2, "Session Timer", CSipMediaNegotiation::eNT_NOREGEN},
                                                 {4, "Hold", CSipMediaNegotiation::eNT_HOLD},
                                                 {5, "Unhold", CSipMediaNegotiation::eNT_UNHOLD},
                                                 {6, "ConferenceUnhold", CSipMediaNegotiation::eNT_UNHOLD},
                                                 {7, "T38", CSipMediaNegotiation::eNT_T38},
                                                 {8, "Clear channel", CSipMediaNegotiation::eNT_CC}};

// An address without a SIP URI yields a default CHostPort, so traces and the call record need no
// check of their own.
CHostPort GetHostPort(const CNameAddr& rNameAddr)
{
    return rNameAddr.GetSipUri() == nullptr ? CHostPort() : rNameAddr.GetSipUri()->GetHostPort();
}

// What a transferor has put there is meant for the INVITE, not for the name of the called party.
CNameAddr WithoutTransferHeaders(CNameAddr to)
{
    // Works on a copy. The caller's address keeps the headers, and so does the request-URI that
    // ChooseRequestUri has copied from it.
    if (to.GetSipUri() != nullptr)
    {
        RemoveTransferHeaders(*to.GetSipUri());
    }
    return to;
}

} // namespace

// The first INVITE

bool CCallCx::Invite(unsigned uLineId, unsigned uChannelId, CCallProperties source, CCallProperties destination,
                     ECallKind eKind)
{
    // The line must be set before the macros are replaced, because those of the destination are
    // resolved with m_uLineId.
    SetLineId(uLineId);
    m_uChannelId = m_stream.m_uChannelId = uChannelId;
    SipCallTrace(eTRACE_DEBUG, "CCallCx::Invite.");

    CSipEngineHelper::ReplaceMacro(*m_pStorage, source, 0);
    CSipEngineHelper::ReplaceMacro(*m_pStorage, destination, m_uLineId);
    const bool bTransfer = eKind == eCALL_TO_TRANSFER_TARGET;
    // A 1 in uCP_SIP_INT2 means that the transferring line was not called. Its full source address
    // is then used, and its From still goes through the address translation below.
    const bool bWasCalled = bTransfer && destination.GetInt(uCP_SIP_INT2) != 1;

    // A line that was called bears the address at which it was reached. A proxy may serve only the home domain.
    CCallProperties caller = source;
    if (bWasCalled)
    {
        caller.ClearPropertyStr(uCP_URI);
        caller.ClearPropertyStr(uCP_HOST);
    }
    CNameAddr from;
    CNameAddr to;
    // The caller's stripped address is tried first, and the complete source is the fallback when
    // no URI can be made of it. For a call that is no transfer both are the same.
    if (!CSipEngineHelper::ConvertCallPropertiesToUri(destination, *m_pStorage, to) ||
        (!CSipEngineHelper::ConvertCallPropertiesToUri(caller, *m_pStorage, from) &&
         !CSipEngineHelper::ConvertCallPropertiesToUri(source, *m_pStorage, from)))
    {
        return false;
    }

    // The target of a transfer is called as the transferor has named it.
    if (!bWasCalled)
    {
        CSipEngineHelper::OverrideUriWithAddrTranslation(destination, bTransfer ? nullptr : &to, &from);
    }
    // Both addresses may come back changed: a conference server replaces the called party, and a
    // SIP domain replaces the hosts. Everything below works with the changed ones.
    if (!CreateClientContext(from, to, eKind, source, bTransfer ? nullptr : &destination))
    {
        return false;
    }
    NotifyCallObserver(ISipCallObserver::eNEW_OUTGOING_CALL);
    SipCallTrace(eTRACE_DEBUG, "Sending invite (%s).", GetRoleName());

    if (const CSipUri* const pFrom = from.GetSipUri())
    {
        m_strLocalUser = pFrom->GetUser();
        // The headers have to be gathered before SendInvite, which copies m_initialInviteHeaders
        // into the request.
        CSipEngineHelper::BuildPrivacyHeaders(source, destination, *pFrom, *m_pStorage, m_initialInviteHeaders);
    }
    CSipEngineHelper::AlertInfoFromProperties(source, m_initialInviteHeaders);
    CSipEngineHelper::BuildDiversionHeaders(source, *m_pStorage, m_initialInviteHeaders);
    if (!SendInvite(eINVITE_VOICE))
    {
        return false;
    }

    m_strSipCallId = GetSvc<ISipUserAgentSvc>()->GetCallId().GetValue();
    if (bTransfer)
    {
        m_ofPeer.emplace(m_strSipCallId);
    }
    // The called host and port go into the record of the source peer. They come from the To
    // address as ChooseRequestUri has left it, so with a SIP domain configured the record shows
    // the domain and not the host first dialled.
    WithCall([&](CCall& rCall) {
        CCallProperties& rRecord = rCall.GetSrcCallPeer()->GetProperties();
        rRecord.SetPropertyStr(uCP_SIP_REMOTE_IP, GetHostPort(to).GetHost());
        rRecord.SetPropertyInt(uCP_SIP_SRC_PORT, GetHostPort(to).GetPort());
        rRecord.SetPropertyStr(uCP_SIP_LOCAL_IP, m_pStorage->m_stContact.m_address.GetAddress(false));
        rRecord.SetPropertyStr(uCP_SIP_CALL_ID, m_strSipCallId);
    });
    return true;
}

// Whatever can refuse the call for its addresses or its media is checked before CreateContext, so
// such a refusal leaves no context behind. On false no INVITE may be sent. The context must exist
// before the target, the addresses and the contact are set, since the services that hold them are
// taken from it.
bool CCallCx::CreateClientContext(CNameAddr& rFrom, CNameAddr& rTo, ECallKind eKind, const CCallProperties& rSource,
                                  const CCallProperties* pDestination)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::CreateClientContext From(%s:%u) To(%s:%u).",
                 GetHostPort(rFrom).GetHost().CStr(), GetHostPort(rFrom).GetPort(), GetHostPort(rTo).GetHost().CStr(),
                 GetHostPort(rTo).GetPort());
    const std::optional<CSipUri> requestUri = ChooseRequestUri(rFrom, rTo, eKind, pDestination);
    if (!requestUri)
    {
        SipCallTrace(eTRACE_ERROR, "Could not initialize REQUEST URI, invalid configuration.");
        return false;
    }

    // Comes after ChooseRequestUri, so that the display strings name the party really called, for
    // instance the conference server.
    DescribeParties(rFrom.GetUri(), rTo.GetUri());
    if (!m_stream.IsMediaNetworkAvailable())
    {
        NotifyCallObserver(ISipCallObserver::eCALL_FAIL_NO_MEDIA_NETWORK_AVAILABLE);
        return false;
    }
    if (!m_stream.SetupLocalCaps(rSource))
    {
        SipCallTrace(eTRACE_ERROR, "Could not initialize stream, local capabilities are invalid.");
        return false;
    }

    // A priority call goes past the outbound proxy unless its routing method is eNORMAL. This only
    // permits the proxy; ChooseAttachment still asks whether one is enabled.
    const bool bOutboundProxy = eKind != ePRIORITY_CALL || m_pStorage->GetOutboundPriorityCallRoutingMethod() ==
                                                               EOutboundPriorityCallRoutingMethod::eNORMAL;
    unsigned uIndex = 0;
    if (JxFailed(CreateContext(uIndex, bOutboundProxy, ChooseAttachment(*requestUri, bOutboundProxy))))
    {
        return false;
    }
    SipCallTrace(eTRACE_DEBUG, "Context 0x%08X created.", GetTraceId(m_vecpContext[uIndex].Get()));
    if (eKind == eCALL_TO_TRANSFER_TARGET)
    {
        GetSvc<ISipDestinationSelectionSvc>()->SetTargetOfPeer();
    }

    const auto userAgent = GetSvc<ISipUserAgentSvc>();
    // A failure here is only traced and the call goes on, unlike a failure of SetContact below,
    // which ends the attempt.
    if (JxFailed(userAgent->SetCurrentTarget(&*requestUri, true)))
    {
        SipCallTrace(eTRACE_WARNING, "Could not set the request-URI!");
    }
    userAgent->SetRemoteAddr(WithoutTransferHeaders(rTo));
    userAgent->SetLocalAddr(rFrom);
    if (!SetContact(rFrom))
    {
        SipCallTrace(eTRACE_ERROR, "Can't create dialog, invalid provisioning.");
        return false;
    }
    NotifyTargetSet(uIndex, nullptr, true);
    return true;
}

// A conference server takes the place of the called party, and a SIP domain that of the hosts.
std::optional<CSipUri> CCallCx::ChooseRequestUri(CNameAddr& rFrom, CNameAddr& rTo, ECallKind eKind,
                                                 const CCallProperties* pDestination)
{
    // Invite hands over no destination for a transfer target. Such a call is therefore not treated
    // as a conference, and its request-URI is not translated.
    const bool bConference = pDestination != nullptr && pDestination->GetInt(uCP_EXT_CONF_FLAG) > 0;
    // Parse overwrites rTo with the conference server. The test of bConference stands before it so
    // that the called party of an ordinary call is left alone.
    if (const char* pc = m_pStorage->GetConferenceServerUri().CStr();
        bConference && (JxFailed(rTo.Parse(pc, CNameAddr::eANGLE_BRACKET_OPTIONAL)) || rTo.GetSipUri() == nullptr))
    {
        NotifyCallObserver(ISipCallObserver::eCONFERENCE_DISABLED_WRONG_CONFIGURATION);
        SipCallTrace(eTRACE_ERROR, "Cannot create conference context because of invalid conference URI configuration.");
        return std::nullopt;
    }
    if (rTo.GetSipUri() == nullptr)
    {
        return std::nullopt;
    }

    // Copied before the hosts of From and To are replaced, because the original host is still
    // needed for maddr.
    CSipUri requestUri = *rTo.GetSipUri();
    if (const CString& rstrDomain = m_pStorage->GetSipDomainName(); !bConference && !rstrDomain.IsEmpty())
    {
        if (eKind != eCALL_TO_TRANSFER_TARGET)
        {
            // The order matters: after SetHost the old host would be lost. With the called host
            // gw1 and the domain home, the request-URI gets the host home and maddr=gw1, so the
            // request can still find its way to gw1. The port stays as it was.
            requestUri.SetParam("maddr", requestUri.GetHostPort().GetHost());
            requestUri.GetHostPort().SetHost(rstrDomain);
        }
        // From and To get the domain for a transfer target too, although its request-URI keeps the
        // host named by the transferor.
        for (CSipUri* const pUri : {rFrom.GetSipUri(), rTo.GetSipUri()})
        {
            if (pUri != nullptr)
            {
                pUri->GetHostPort().SetHost(rstrDomain);
            }
        }
    }
    if (pDestination != nullptr)
    {
        // Comes last, so that the translation has the final say over the domain set above.
        CSipEngineHelper::OverrideReqUriWithAddrTranslation(*pDestination, requestUri);
    }
    return requestUri;
}

// Picks the service that finds the server for a new context. The next hop is the outbound proxy if
// it is permitted and enabled, otherwise the host of the request-URI. Over TLS a next hop given by
// name that is a persistent connection target needs no such service. In the other cases the DNS
// SRV lock setting decides between target reuse and server location.
CSipCx::EExtraSvcAttachment CCallCx::ChooseAttachment(const CSipUri& rRequestUri, bool bOutboundProxy) const
{
    const CFqdn nextHop = bOutboundProxy && m_pStorage->IsOutboundProxyEnable()
                              ? m_pStorage->GetOutboundProxyHost()
                              : CFqdn(rRequestUri.GetHostPort().GetHost(), rRequestUri.GetHostPort().GetPort());
    const ISipCxObserver* const pConnections = m_pStorage->m_pSipCxObserver;
    if (m_pStorage->IsTls() && !IsAnIpAddress(nextHop.GetHost()) && pConnections != nullptr &&
        pConnections->IsPersistentConnectionTarget(nextHop))
    {
        return eATTACH_NONE;
    }
    return m_pStorage->IsLockDnsSrvRecordPerCallEnable() ? eATTACH_TARGET_REUSE : eATTACH_SERVER_LOCATION;
}

void CCallCx::DescribeParties(const IUri* pFrom, const IUri* pCalled)
{
    m_strFromDisplay = CSipEngineHelper::ConvertUriToFriendlyDisplayString(pFrom);
    m_strRequestUriDisplay = CSipEngineHelper::ConvertUriToFriendlyDisplayString(pCalled);
}

// Every INVITE

const char* CCallCx::GetInviteReasonName(EInviteReason eReason) const
{
    return g_astINVITE_REASONS[eReason].m_pszName;
}

// Sends the first INVITE or a re-INVITE. It refuses while the call is ending or another offer is
// still open. Once the offer has been asked for, both ways to fail cancel the negotiation, which
// would otherwise wait for an answer that cannot come and block the next INVITE. True means only
// that the request is out; the outcome arrives in the event handlers.
bool CCallCx::SendInvite(EInviteReason eReason)
{
    if (IsTerminating() || !m_mediaNegotiation.IsReadyToInitiateNewNegotiation())
    {
        SipCallTrace(eTRACE_ERROR, "Cannot send INVITE '%s' because of invalid negotiation state '%s'.",
                     GetInviteReasonName(eReason), m_mediaNegotiation.GetCurrentStateName());
        return false;
    }
    // HandleInviteSuccess needs this later, to fall back from a T38 that was not accepted and to
    // repeat the INVITE when another fork has answered.
    m_eLastInviteType = eReason;

    CBodyPtr pBody;
    if (JxFailed(m_mediaNegotiation.Send(true, g_astINVITE_REASONS[eReason].m_eOffer, true, pBody)))
    {
        SipCallTrace(eTRACE_DEBUG, "Send INVITE (%d) failed because the content cannot be created.",
                     g_astINVITE_REASONS[eReason].m_nNumber);
        m_mediaNegotiation.Cancel();
        return false;
    }
    CHeadersPtr pHeaders = CreateHeaders(true, true);
    // Privacy, diversion and alert headers belong to the setup of the call, so a re-INVITE goes
    // without them. They are copied and not moved, which keeps them for another INVITE before the
    // answer.
    if (!m_bConfirmed)
    {
        pHeaders->Append(std::make_unique<CHeaderList>(m_initialInviteHeaders));
    }
    // The state is still eIDLE only for the first INVITE. The offer has to be read here, since the
    // body is moved into the request below.
    if (m_eState == eIDLE)
    {
        KeepOfferForEarlyRtp(pBody->GetBlobBody()->View());
    }

    CTransactionPtr transaction;
    const JxResult res = GetSvc<ISipSessionSvc>()->Invite(nullptr, std::move(pHeaders), std::move(pBody), transaction);
    // A session refresh has a second try, and the connection may be back by then.
    if (eReason == eINVITE_SESSION_TIMER ? JxFailed(res) : !CheckSent(res))
    {
        m_mediaNegotiation.Cancel();
        SipCallTrace(eTRACE_DEBUG, "Send INVITE (%d) failed because the request cannot be sent.",
                     g_astINVITE_REASONS[eReason].m_nNumber);
        return false;
    }
    // EndDialog cancels the INVITE through this transaction, and EvSuccess lets go of it once the
    // answer is there.
    SaveSipClientTransaction(std::move(transaction));
    if (IsFaxInvite() || IsFaxEndInvite())
    {
        m_faxInviteTimer.Start(IsFaxInvite() ? uFAX_INVITE_PATIENCE_MS : m_uVoicePatienceMs);
    }

    // Must be read before SetHoldState below, which records the new local hold state as soon as
    // the INVITE is out, without waiting for the answer.
    m_bHeldBeforeInvite = IsHeldLocally();
    if (m_eState == eIDLE)
    {
        m_answerMayTake.Start(uQUICK_ANSWER_MS);
        SetState(eTRYING);
    }
    else if (eReason == eINVITE_HOLD || eReason == eINVITE_UNHOLD || eReason == eINVITE_CONFERENCE_UNHOLD)
    {
        SetHoldState(eReason == eINVITE_HOLD, IsHeldRemotely());
    }
    return true;
}

// Some networks play their tones before they say anything in SIP. Our own offer, as from a peer that only sends, opens
// the stream for them.
void CCallCx::KeepOfferForEarlyRtp(std::string_view offer)
{
    // With the setting off the type becomes eNINT_TYPE_NONE, so that the one test below covers
    // both that case and callers that are neither FXS nor FXO.
    const int nCaller = m_pStorage->IsListenForEarlyRtpEnable() ? GetOtherSideType() : CCallInterfaceId::nINT_TYPE_NONE;
    if (nCaller != CCallInterfaceId::nINT_TYPE_FXS && nCaller != CCallInterfaceId::nINT_TYPE_FXO)
    {
        return;
    }
    if (m_stream.IsSrtpOpen())
    {
        SipCallTrace(eTRACE_WARNING, "Cannot enable early RTP, secure audio stream found.");
        return;
    }

    CSessionDescription description;
    if (const JxResult res = description.Parse(offer, true); JxFailed(res))
    {
        SipCallTrace(eTRACE_WARNING, "Cannot enable early RTP, parsing error " SIP_RESULT_FORMAT ".", SIP_RESULT(res));
        return;
    }
    // The description will be read as the peer's, and a peer that only sends makes this side
    // receive without sending.
    description.GetSession().SetDirection(CSdpParser::eSENDONLY);
    description.Output(true, m_blobEarlyRtpSdp);
}

// Hands the kept offer to the negotiation as an unreliable answer, in the way
// HandleProvisionalResponse does for a response without PRACK. The blob is emptied first, so this
// works once for each kept offer. When KeepOfferForEarlyRtp has kept nothing, nothing happens
// here.
void CCallCx::ListenForEarlyRtp()
{
    const CBlob blobSdp = std::exchange(m_blobEarlyRtpSdp, {});
    if (blobSdp.IsEmpty())
    {
        return;
    }
    if (const JxResult res = m_mediaNegotiation.Receive(false, blobSdp.View()); JxFailed(res))
    {
        SipCallTrace(eTRACE_WARNING, "Cannot enable early RTP, media negotiation error " SIP_RESULT_FORMAT ".",
                     SIP_RESULT(res));
        return;
    }
    SipCallTrace(eTRACE_DEBUG, "Listen for RTP before receiving any response, skipping local ring generation.");
}

// Forks

void CCallCx::EvNewSessionNeeded(ISipSessionSvc& rSvc, const CSipPacket& rResponse)
{
    // The fork gets the same kind of server service as the first context already has.
    const EExtraSvcAttachment eAttachment = GetSvc<ISipServerLocationSvc>() ? eATTACH_SERVER_LOCATION
                                            : GetSvc<ISipTargetReuseSvc>()  ? eATTACH_TARGET_REUSE
                                                                            : eATTACH_NONE;
    unsigned uIndex = 0;
    if (JxFailed(CreateContext(uIndex, true, eAttachment)))
    {
        SipCallTrace(eTRACE_ERROR, "Could not create a new forked context.");
        return;
    }
    // Contexts can change places, as EvSuccess swaps them. The release below therefore looks the
    // context up again and does not rely on uIndex.
    const CEComPtr<ISipContext> context = m_vecpContext[uIndex];
    SipCallTrace(eTRACE_DEBUG, "Received another response to our invite. New forked context 0x%08X created.",
                 GetTraceId(context.Get()));

    // The fork answers the same INVITE, so it starts with the target and the addresses of the
    // dialog that sent it.
    const auto first = GetInterface<ISipUserAgentSvc>(&rSvc);
    const auto fork = GetSvc<ISipUserAgentSvc>(uIndex);
    fork->SetCurrentTarget(first->GetCurrentTarget(), true);
    fork->SetLocalAddr(first->GetLocalAddr());
    fork->SetRemoteAddr(first->GetRemoteAddr());
    // AddLocalContact takes ownership, so each header is copied and the first dialog keeps its
    // own.
    for (const std::unique_ptr<CSipHeader>& rpContact : first->GetLocalContacts())
    {
        fork->AddLocalContact(std::make_unique<CSipHeader>(*rpContact));
    }
    NotifyTargetSet(uIndex, &rResponse.GetPeerAddr(), true);

    // Only now is the response itself handled, by the session of the new context. Its events then
    // reach the handlers below with an index other than 0.
    if (JxFailed(rSvc.HandleOriginalInviteResponseNewSession(nullptr, GetSvc<ISipSessionSvc>(uIndex).Get(), rResponse)))
    {
        SipCallTrace(eTRACE_ERROR, "Could not handle responses for the new forked context.");
        ReleaseContext(FindContext(*context));
    }
}

// Provisional responses

void CCallCx::EvProgress(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    // Comes before the first return, as in the other handlers of client events, so that it is done
    // even when the call is already ending.
    rControl.ClearClientEvents();
    if (IsTerminating())
    {
        return;
    }
    const unsigned uIndex = FindContext(rSvc);
    // Forks are heard only before the call is confirmed, with PRACK unsupported and the setting at
    // eINTERPRET_ALL. Otherwise a provisional response of a fork is ignored and does the call no
    // harm.
    const bool bHearAll =
        !m_bConfirmed && m_pStorage->GetUacPrackSupport() == EPrackSupport::eUNSUPPORTED &&
        m_pStorage->GetForkedProvisionalResponsesBehavior() == EForkedProvisionalResponsesBehavior::eINTERPRET_ALL;
    if (uIndex != 0 && !bHearAll)
    {
        SipCallTrace(eTRACE_WARNING, "Ignoring forked provisionnal response.");
    }
    else if (!HandleProvisionalResponse(uIndex, rResponse, false))
    {
        SessionFailed();
    }
}

// A reliable response is repeated by its sender until a PRACK arrives. The PRACK therefore goes
// out for a fork and for a response that was not accepted as well, and SessionFailed comes after
// it.
void CCallCx::EvReliableResponseReceived(CPrackSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvReliableResponseReceived");
    rControl.ClearClientEvents();
    if (IsTerminating())
    {
        return;
    }

    CBodyPtr pBody;
    bool bAccepted = true;
    const unsigned uIndex = FindContext(rSvc);
    const bool bFork = uIndex != 0;
    if (bFork)
    {
        const std::optional<std::string_view> answer = GetSdp(rResponse);
        SipCallTrace(eTRACE_WARNING, "Ignoring forked provisional response%s.",
                     answer ? " with early-media.No early-media is possible with this destination" : "");
        if (answer)
        {
            // Put aside in case this fork wins with a 2xx that has no SDP; HandleInviteSuccess
            // then takes the answer from here. The key is the context and not its index, because
            // the index changes with the swap in EvSuccess.
            m_mapForkAnswers[m_vecpContext[uIndex].Get()] = CString(*answer);
        }
    }
    else
    {
        // When the response is not accepted, Send is not reached and the PRACK goes out without a
        // body.
        bAccepted = HandleProvisionalResponse(0, rResponse, true) &&
                    JxSucceeded(m_mediaNegotiation.Send(true, CSipMediaNegotiation::eNT_NONE, true, pBody));
    }

    CTransactionPtr transaction;
    const JxResult res = rSvc.Prack(nullptr, CreateExtraHeaders(true), std::move(pBody), transaction);
    // A PRACK that cannot be sent to a fork must not count against the call, so CheckSent is given
    // a success for it.
    CheckSent(bFork ? resS_OK : res);
    if (!bAccepted)
    {
        SessionFailed();
    }
}

// False means that the caller has to end the call. A 100 comes from the next hop and says nothing
// about the called party, so it skips the media part and goes straight to ReportProgress.
bool CCallCx::HandleProvisionalResponse(unsigned uIndex, const CSipPacket& rResponse, bool bReliable)
{
    const CSipStatusLine& rStatus = *rResponse.GetStatusLine();
    if (rStatus.GetCode() != 100)
    {
        // What is not reliable cannot begin a new exchange: it only repeats the answer.
        const std::optional<std::string_view> sdp =
            bReliable || !m_mediaNegotiation.IsNegotiationCompleted() ? GetSdp(rResponse) : std::nullopt;
        if (!AreContentTypesSupported(m_pStorage, rResponse) || JxFailed(m_mediaNegotiation.Receive(bReliable, sdp)))
        {
            return false;
        }
        // Remembers whose SDP the media follows. HandleInviteSuccess compares it with the dialog
        // that answers. A response without usable SDP leaves the earlier dialog in place.
        m_pEarlyMediaDialog = sdp ? m_vecpContext[uIndex].Get() : m_pEarlyMediaDialog;
        RelayTargetProgress(rStatus);
    }
    // Later responses belong to a re-INVITE, and the caller has no use for the progress of that.
    if (!m_bConfirmed)
    {
        ReportProgress(rResponse);
    }
    return true;
}

// Turns a response into at most one progress message. A 180 gives ringing. A 183 without media
// gives ringing too, unless local ringing is at eDISABLE, when it gives progressing. A 183 with
// media gives progressing. A 182 without media and with eDISABLE gives neither, and becomes a
// proceeding if none of these was reported before.
void CCallCx::ReportProgress(const CSipPacket& rResponse)
{
    const uint16_t uStatusCode = rResponse.GetStatusLine()->GetCode();
    const ELocalRingOnProvisionalResponse eLocalRing = m_pStorage->GetLocalRingOnProvisionalResponse();
    const bool bTrying = uStatusCode == 100;
    // What counts is the state of the stream and not the body of this response: a bare 180 after a
    // 183 with SDP still finds early media.
    const bool bEarlyMedia = !bTrying && m_mediaNegotiation.IsMediaStreamEstablished();
    const bool bInband = bEarlyMedia && eLocalRing != ELocalRingOnProvisionalResponse::eALWAYS;

    std::unique_ptr<ICallProgressInfo> pInfo;
    if (uStatusCode == 180 || (!bTrying && !bEarlyMedia && eLocalRing != ELocalRingOnProvisionalResponse::eDISABLE))
    {
        pInfo = std::make_unique<CCallProgressInfoRinging>(bInband, false);
    }
    else if (bEarlyMedia || uStatusCode == 183)
    {
        pInfo = std::make_unique<CCallProgressInfoProgressing>(bInband);
    }

    if (pInfo != nullptr)
    {
        // The state follows the media and not the message. With eALWAYS, a 180 with early media is
        // reported as not in-band, yet the state becomes one of the two remote ringback states.
        SetState(!bEarlyMedia                  ? eLOCAL_RINGBACK
                 : m_stream.IsRemotelyPaused() ? eREMOTE_RINGBACK_HOLD
                                               : eREMOTE_RINGBACK);
    }
    else if (m_bProceeded)
    {
        return;
    }
    else if (bTrying && !rResponse.GetPeerAddr().IsEqualAddress(rResponse.GetLocalAddr()))
    {
        // Leaves m_bProceeded unset, so that a later response may still report a proceeding.
        m_pStorage->GetCallInterface()->CallProgress(m_uCallId, std::make_unique<CCallProgressInfoTrying>());
        return;
    }
    else // After a 100 of the unit itself one of its lines may be dialling.
    {
        pInfo = std::make_unique<CCallProgressInfoProceed>();
    }
    m_bProceeded = true;
    m_pStorage->GetCallInterface()->CallProgress(m_uCallId, std::move(pInfo));
}

void CCallCx::EvPrackProgress(CPrackSvc&, ISipClientEventControl& rControl, const CSipPacket&)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvPrackProgress");
    rControl.ClearClientEvents();
}

void CCallCx::EvPrackSuccess(CPrackSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvPrackSuccess");
    rControl.ClearClientEvents();
    // The PRACK to a fork carried no SDP, so its success has nothing for the negotiation, which
    // belongs to context 0.
    if (IsTerminating() || FindContext(rSvc) != 0)
    {
        return;
    }
    const bool bSupported = AreContentTypesSupported(m_pStorage, rResponse);
    if (!bSupported || JxFailed(m_mediaNegotiation.Receive(true, GetSdp(rResponse))))
    {
        SipCallTrace(eTRACE_DEBUG, "CCallCx::EvPrackSuccess -Receive unsupported %s.",
                     bSupported ? "media" : "content");
        SessionFailed();
    }
}

void CCallCx::EvPrackFailure(CPrackSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvPrackFailure");
    rControl.ClearClientEvents();
    // Once the call is answered, some peers know nothing of the response any more.
    if (FindContext(rSvc) == 0 && !m_bConfirmed)
    {
        SessionFailed(ParseReasonCause(rResponse, uCAUSE_NORMAL_UNSPECIFIED));
    }
}

// The answer

void CCallCx::EvSuccess(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    rControl.ClearClientEvents();
    const unsigned uIndex = FindContext(rSvc);
    const unsigned uDialog = GetTraceId(m_vecpContext[uIndex].Get());
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvSuccess on call context 0x%08X (%u).", uDialog, uIndex);

    // The sender of a second 2xx holds its dialog for established. It needs an ACK first and then
    // a BYE; the context goes when that BYE is done.
    if (IsLostFork(uIndex))
    {
        SendAck(uIndex);
        SipCallTrace(eTRACE_WARNING, "Received another forked 200-OK. Sending a BYE to context 0x%08X (%u).", uDialog,
                     uIndex);
        SendBye(uIndex, uCAUSE_NORMAL_CLEARING);
        return;
    }

    // KeepFirstHop reads the INVITE from the client transaction, so it must run before
    // ClearSipClientTransaction.
    if (!m_bConfirmed)
    {
        KeepFirstHop();
    }
    // Whoever answers first is the call's peer.
    std::swap(m_vecpContext[0], m_vecpContext[uIndex]);
    // With the INVITE answered, EndDialog must find nothing to cancel. From here on the winner is
    // at index 0, and uIndex names the context that was there before.
    ClearSipClientTransaction();
    if (m_eState == eTERMINATING)
    {
        SendAck(0); // The BYE is on its way already.
    }
    else if (IsTerminating())
    {
        SipCallTrace(eTRACE_WARNING, "Received 200-OK instead of 487 after sending a CANCEL. Sending a BYE.");
        // The CANCEL came too late and the peer has a dialog. Back in eCONNECTED, EndDialog takes
        // its branch for an established call and sends the BYE.
        SetState(eCONNECTED);
        SendAck(0);
        EndDialog(uCAUSE_NORMAL_CLEARING);
    }
    else if (HandleInviteSuccess(rResponse))
    {
        SendBufferedReInvite();
    }
    else
    {
        SessionFailed();
    }
}

// Stores the host of the next hop and then the address the INVITE was sent to. Without a sent
// packet, or when the next hop was the peer's own, m_vecstrFirstHop stays as it is.
void CCallCx::KeepFirstHop()
{
    const auto invite = GetInterface<ISipRequestContext>(GetSipClientTransaction());
    const CNewSipPacketPtr sent = invite ? invite->GetLastSentPacket() : CNewSipPacketPtr();
    if (sent && !sent->IsNextHopOfPeer())
    {
        m_vecstrFirstHop = {sent->GetNextHopUri().GetHostPort().GetHost(), sent->GetPeerAddr().GetAddress(false)};
    }
}

// Sends the ACK, whatever comes of the rest.
bool CCallCx::HandleInviteSuccess(const CSipPacket& rResponse)
{
    // Taken before the state changes, because the steps below must still tell the first answer
    // from that to a re-INVITE.
    const bool bFirst = !m_bConfirmed;
    // The answer may become a view into this map, so the map has to live until the end of the
    // method.
    const auto mapForkAnswers = std::exchange(m_mapForkAnswers, {});
    std::optional<std::string_view> answer = GetSdp(rResponse);
    // Example: a fork sends SDP in a reliable 183, which is put aside, and then a 200 without a
    // body. It now stands at index 0, and as the negotiation still lacks an answer, the SDP of the
    // 183 is used.
    if (const auto it = mapForkAnswers.find(m_vecpContext[0].Get());
        !answer && it != mapForkAnswers.end() && m_mediaNegotiation.IsAnswerNotReceived())
    {
        answer = it->second.View();
    }
    // Media was set up with the SDP of one dialog, but another has answered and brought no SDP at
    // all. The stream then points to the wrong peer until a new INVITE sets it right.
    const bool bRenegotiate =
        bFirst && !answer && m_pEarlyMediaDialog != nullptr && m_pEarlyMediaDialog != m_vecpContext[0].Get();
    if (bFirst)
    {
        SetState(eCONNECTED);
    }

    CBodyPtr pBody;
    bool bAccepted = ReceiveAnswer(rResponse, answer);
    // Read before Send below, which may answer that offer in the ACK.
    const bool bOfferReceived = m_mediaNegotiation.IsOfferReceived();
    if (bAccepted && JxFailed(m_mediaNegotiation.Send(true, CSipMediaNegotiation::eNT_NONE, true, pBody)))
    {
        SipCallTrace(eTRACE_ERROR, "Cannot generate SDP response in the ACK.");
        bAccepted = false;
    }
    // The ACK is the last message of this exchange. An offer still open now would stay open.
    if (bAccepted && !m_mediaNegotiation.IsNegotiationCompleted())
    {
        SipCallTrace(eTRACE_ERROR, "The media negotiation is not completed in the ACK.");
        bAccepted = false;
    }
    SendAck(0, std::move(pBody));
    // After a first answer this returns false and EvSuccess ends the call. After a re-INVITE the
    // call may live on, either by staying with T38 or by treating the answer as a 488 to the fax.
    if (!bAccepted)
    {
        // An answer without the image is one more way to refuse the fax. FreeSWITCH keeps it when asked for voice.
        return !bFirst && (StayWithT38() || (m_eLastInviteType == eINVITE_T38 && FallBackFromT38(488)));
    }

    bFirst ? Connect(rResponse) : ReportInviteResult(true);
    SipCallTrace(eTRACE_DEBUG, "Session establish.");
    UpdateHoldState(bOfferReceived);
    if (bRenegotiate)
    {
        SipCallTrace(eTRACE_DEBUG,
                     "Need to re-negotiate media because media started to a forked destination not chosen.");
        // Only possible now that the ACK has closed the previous exchange. If it cannot be sent,
        // EvSuccess ends the call.
        return SendInvite(m_eLastInviteType);
    }
    return true;
}

// Of a 2xx, or of the ACK to an offer of ours.
bool CCallCx::ReceiveAnswer(const CSipPacket& rPacket, std::optional<std::string_view> answer)
{
    if (!AreContentTypesSupported(m_pStorage, rPacket))
    {
        SipCallTrace(eTRACE_ERROR, "Cannot accept the 200 OK. The type of body is not supported.");
        return false;
    }
    const JxResult res = m_mediaNegotiation.Receive(true, answer);
    if (JxFailed(res))
    {
        SipCallTrace(eTRACE_ERROR, "Cannot accept the 200 OK. The intepretation of the answer return error %u-%u.",
                     GetResultPackage(res), GetResultCode(res));
    }
    return JxSucceeded(res);
}

void CCallCx::Connect(const CSipPacket& rResponse)
{
    // A conference server tells in its Contact where the other parties are to be sent.
    const CSipHeader* const pContact = rResponse.GetHeaderList().Get(eHDR_CONTACT);
    if (const CSipUri* const pUri = pContact == nullptr ? nullptr : pContact->GetNameAddr().GetSipUri())
    {
        WithCall([&](CCall& rCall) {
            CCallProperties& rDestination = rCall.GetDstCallPeer()->GetProperties();
            // Either a conference server was called on purpose, or the answering side marks itself
            // as one with the isfocus parameter.
            if (rDestination.GetInt(uCP_EXT_CONF_FLAG) > 0 || pContact->GetParam("isfocus") != nullptr)
            {
                rDestination.SetPropertyStr(uCP_EXT_CONF_SERVER_URI, ToSipText(*pUri));
            }
        });
    }
    m_pStorage->GetCallInterface()->CallConnect(m_uCallId, nullptr);
    SipCallTrace(eTRACE_DEBUG, "Session established.");
    NotifyCallObserver(ISipCallObserver::eOUTGOING_CALL_ESTABLISHED);

    RelayTargetProgress(*rResponse.GetStatusLine());
    m_joiningTimer.Start(uTARGET_JOINING_MS);
    // Stands last, so that a transfer that waited for this call finds it connected and reported.
    ExecutePendingTransfer();
}

} // namespace JxTech
