/*
 * Keeps the table of one gateway's calls and passes events between the call manager and the call
 * contexts. An initial INVITE and a setup from the call manager each put a context into
 * m_mapCallCx under its call id; later events look it up by that id, and it leaves through
 * RemoveCallCx(). Initialize() has to come first, then Start(): until then the limit is zero and
 * lookups do not see this table. After Terminate() no new call is taken, and the owner hears
 * EvTerminated() as soon as the table is empty.
 */
#include "SipCalls/CSipCalls.h"

#include <algorithm>
#include <ranges>

// It dereferences m_pStorage at each use, so it works only in members, and only after
// Initialize().
#define CallsTrace(eLevel, ...) SipGatewayTrace(*m_pStorage, (eLevel), __VA_ARGS__)

namespace JxTech
{

namespace
{

bool IsInitialInvite(const CSipPacket& rPacket)
{
    // A tag in the To header means that the INVITE belongs to a dialog that exists already (RFC
    // 3261), so it must not make a new call.
    return rPacket.IsRequest(eSIP_METHOD_INVITE) && !rPacket.GetTag(eHDR_TO);
}

} // namespace

JxResult InitializeCSipCalls()
{
    return RegisterECom(ISipCallsCtrl::ms_clsid, &CreateEComObject<CSipCalls>);
}

void FinalizeCSipCalls()
{
    UnregisterECom(ISipCallsCtrl::ms_clsid);
}

// The gateway

void CSipCalls::Initialize(ISipCallsMgr* pCallsMgr, IEComUnknown*, CStorage* pStorage)
{
    // The last condition catches a second Initialize().
    JX_ASSERT(pCallsMgr != nullptr && pStorage != nullptr && m_pStorage == nullptr);
    m_pCallsMgr = pCallsMgr;
    m_pStorage = pStorage;
}

CSipCalls::~CSipCalls()
{
    JX_ASSERT(m_mapCallCx.empty());
    // Cleared before the calls are abandoned: the last one to leave ends up in ReportWhenEmpty(),
    // which must not call the owner from within the destructor.
    m_pCallsMgr = nullptr;
    AbandonCalls();
    std::erase(ms_vecpTables, this);
}

void CSipCalls::Start()
{
    // With 2 channels the limit is 4 * 2 = 8 calls. Before this line it is 0, and CreateCallCx()
    // refuses every call.
    m_uMaxCalls = uCALLS_PER_CHANNEL * m_pStorage->GetNumberOfChannel();
    ms_vecpTables.push_back(this);
}

JxResult CSipCalls::HandleSipPacket(const CSipPacket& rPacket)
{
    // During termination even an initial INVITE is left unhandled, so that the table can only
    // shrink.
    if (m_bTerminating || !IsInitialInvite(rPacket))
    {
        return resFE_SIPENGINE_NOT_HANDLED;
    }
    const CString strSource = rPacket.GetPeerAddr().GetAddress(false);
    // The call manager has given no id yet, hence uINVALID_ID; from here on the id is the one that
    // the context answers.
    const CEComPtr<CCallCx> call = CreateCallCx(CCall::uINVALID_ID, strSource);
    if (!call)
    {
        CallsTrace(eTRACE_ERROR, "CSipCalls::HandleSipPacket - Cannot allocate ICallCxCtrl.");
        return resFE_SIPENGINE_NO_CALL_CONTEXT;
    }

    // Entered before the context sees the packet. If the call ended or progressed within
    // CreateServerContext(), an entry made afterwards would have missed its erase and would go on
    // counting as untaken.
    m_mapUntaken[call->GetCallId()] = strSource;
    const JxResult res = call->CreateServerContext(rPacket);
    if (JxFailed(res))
    {
        const bool bDuplicate = res == resFE_DUPLICATE;
        CallsTrace(bDuplicate ? eTRACE_DEBUG : eTRACE_WARNING,
                   "C%u CSipCalls::HandleSipPacket - %s. Release the context.", call->GetCallId(),
                   bDuplicate ? "Another context already handle the call" : "The context cannot handle the calls");
        // The context is of no use after any failure, a duplicate included; the caller still gets
        // the original result.
        call->Abandon();
    }
    return res;
}

void CSipCalls::Terminate()
{
    // Set before the calls are ended: from now on CreateCallCx() makes none and FindCallCx() by id
    // answers null for this gateway's calls, so late events of the call manager find nothing.
    m_bTerminating = true;
    // Iterating over the member itself would break when RemoveCallCx() erases the current entry.
    // The copy also holds a reference to each call while it is being ended.
    const auto mapCalls = m_mapCallCx; // They leave as they end.
    for (const auto& [uCallId, call] : mapCalls | std::views::reverse)
    {
        call->CmSendCallRelease(uCAUSE_NORMAL_CLEARING);
        call->Terminate(uCAUSE_NORMAL_CLEARING);
    }
    // Gives the dialogs a limited time to finish. Calls that are still in the table when it runs
    // out are abandoned, so a silent peer cannot hold up the end for ever.
    m_lastAnswers.Start(CSipCx::ms_uLAST_ANSWERS_MS);
    // Needed when the table is empty already, since no RemoveCallCx() would follow to report it.
    ReportWhenEmpty();
}

void CSipCalls::AbandonCalls()
{
    const auto mapCalls = m_mapCallCx; // They leave as they end.
    for (const auto& [uCallId, call] : mapCalls)
    {
        call->Abandon();
    }
}

void CSipCalls::ReportWhenEmpty()
{
    if (m_bTerminating && m_mapCallCx.empty() && m_pCallsMgr != nullptr)
    {
        // The pointer is cleared before the call goes out, so the owner hears of the end once,
        // even if EvTerminated() leads back here.
        std::exchange(m_pCallsMgr, nullptr)->EvTerminated();
    }
}

bool CSipCalls::CallDiscriminatorEvent(uint32_t uCallId, const CCallDiscriminatorEvent& rEvent)
{
    // The lookup covers all started gateways, so the event may reach a call that belongs to
    // another table than this one.
    const CEComPtr<CCallCx> call = FindCallCx(uCallId);
    if (!call)
    {
        CallsTrace(eTRACE_DEBUG, "C%u CallDiscriminatorEvent - Call not found.", uCallId);
        return false;
    }
    call->CallDiscriminatorEvent(rEvent);
    return true;
}

unsigned CSipCalls::TraceContexts()
{
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "|   - Calls:");
    unsigned uContexts = 0;
    for (const auto& [uCallId, call] : m_mapCallCx)
    {
        uContexts += call->TraceContexts();
    }
    // It is the contexts that count, not the calls: a table whose calls all report zero is traced
    // as empty too.
    if (uContexts == 0)
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "|     - Empty");
    }
    return uContexts;
}

// The table

// Null when there is no room. INVITEs that no line has taken count only against their own address, up to twice the
// limit in all: else a stranger who keeps calling nobody would shut out the other peers and the unit's own phones.
CEComPtr<CCallCx> CSipCalls::CreateCallCx(unsigned uCallId, const CString& rstrSource)
{
    // Take a limit of 8, with 3 untaken INVITEs from address A and 5 from B. Another one from A
    // sees 5 of others and is refused once the table holds 8 + 5 = 13 calls. Had B 10 of them,
    // only 8 would count, and the bound would be 16.
    const size_t uOfOthers = m_mapUntaken.size() - std::ranges::count(m_mapUntaken | std::views::values, rstrSource);
    if (m_bTerminating || m_mapCallCx.size() >= m_uMaxCalls + std::min(uOfOthers, m_uMaxCalls))
    {
        return {};
    }
    const auto call = CEComPtr<CCallCx>::Attach(new CCallCx(*this, *m_pStorage, uCallId));
    // The key comes from the context and not from the argument, which is uINVALID_ID for a call
    // from the network.
    return m_mapCallCx[call->GetCallId()] = call;
}

void CSipCalls::RemoveCallCx(unsigned uCallId)
{
    // Both maps are cleared together, else the address of an ended call would go on raising the
    // limit for others. The report comes last, as it depends on the table being empty.
    m_mapCallCx.erase(uCallId);
    m_mapUntaken.erase(uCallId);
    ReportWhenEmpty();
}

bool CSipCalls::SwapCallCx(unsigned uCallIdA, unsigned uCallIdB)
{
    // Checked first because operator[] would insert a null entry for a missing id. Both calls have
    // to be in this gateway's own table.
    if (!m_mapCallCx.contains(uCallIdA) || !m_mapCallCx.contains(uCallIdB))
    {
        return false;
    }
    std::swap(m_mapCallCx[uCallIdA], m_mapCallCx[uCallIdB]);
    // The keys stay and the contexts change places. With ids 5 and 9, the context that was under 9
    // now stands under 5 and has to answer 5, else its later RemoveCallCx() would erase the other
    // call.
    m_mapCallCx[uCallIdA]->SetCallId(uCallIdA);
    m_mapCallCx[uCallIdB]->SetCallId(uCallIdB);
    return true;
}

CEComPtr<CCallCx> CSipCalls::FindCallCx(unsigned uCallId) const
{
    // The first table that has the id decides, so this relies on ids being distinct across
    // gateways. A call whose gateway is terminating counts as not found.
    const auto it = std::ranges::find_if(
        ms_vecpTables, [=](const CSipCalls* pTable) { return pTable->m_mapCallCx.contains(uCallId); });
    return it == ms_vecpTables.end() || (*it)->m_bTerminating ? CEComPtr<CCallCx>() : (*it)->m_mapCallCx.at(uCallId);
}

CEComPtr<CCallCx> CSipCalls::FindCallCx(ISipContext& rDialog) const
{
    const auto it =
        std::ranges::find_if(m_mapCallCx, [&](const auto& rEntry) { return rEntry.second->HasDialog(rDialog); });
    // It goes through the lookup by id, so a dialog of a terminating gateway finds no call either.
    return it == m_mapCallCx.end() ? CEComPtr<CCallCx>() : FindCallCx(it->first);
}

CEComPtr<CCallCx> CSipCalls::FindOtherEnd(const CCallCx& rCall) const
{
    // Only this gateway's table is searched, and unlike the lookup by id it still answers during
    // termination.
    const auto it =
        std::ranges::find_if(m_mapCallCx, [&](const auto& rEntry) { return rEntry.second->IsOtherEndOf(rCall); });
    return it == m_mapCallCx.end() ? CEComPtr<CCallCx>() : it->second;
}

// The call manager's side

unsigned CSipCalls::SCall::GetEither(const CCallProperties& rFirst, const CCallProperties& rSecond, unsigned uType)
{
    // Zero counts as not set: a line id of 0 on the first side and 3 on the second gives 3.
    const int nValue = rFirst.GetInt(uType);
    return static_cast<unsigned>(nValue != 0 ? nValue : rSecond.GetInt(uType));
}

std::optional<CSipCalls::SCall> CSipCalls::ReadCall(unsigned uCallId) const
{
    // Held until the return. The result has its own copies of the properties, so callers can use
    // it without the lock.
    const CCallTableLock table(m_pStorage->GetCallTable());
    const CCall* const pCall = table->GetCall(uCallId);
    if (pCall == nullptr)
    {
        return std::nullopt;
    }

    // Only the first destination is copied. A call group id other than 0 there marks the whole
    // call as a ring group.
    SCall stCall{pCall->GetSrcCallPeer()->GetProperties(), pCall->GetDstCallPeer()->GetProperties(),
                 pCall->GetSrcCallPeer()->GetInterfaceId().GetType(), pCall->GetDstCallPeer()->m_uCallGroupId != 0};
    for (unsigned u = 1; stCall.m_bRingGroup && stCall.m_uLineOfGroup == 0 && u < pCall->GetDstCount(); ++u)
    {
        stCall.m_uLineOfGroup = static_cast<unsigned>(pCall->GetDstCallPeer(u)->GetProperties().GetInt(uCP_LINE_ID));
    }
    return stCall;
}

CEComPtr<CCallCx> CSipCalls::FindForEvent(unsigned uCallId, const char* pszEvent, SCall& rstCall) const
{
    const CEComPtr<CCallCx> call = FindCallCx(uCallId);
    // An event needs both the context and the call manager's entry. If either is missing, rstCall
    // is left untouched and the caller gets null.
    std::optional<SCall> stCall = call ? ReadCall(uCallId) : std::nullopt;
    if (!stCall)
    {
        CallsTrace(eTRACE_DEBUG, "C%u %s - Call not found. Probably already released.", uCallId, pszEvent);
        return {};
    }
    rstCall = std::move(*stCall);
    return call;
}

// When nobody else could take a call, a silent server is tried all the same: it may be back, or ignore the keep-alive
// only.
bool CSipCalls::HasOtherWay(unsigned uCallId) const
{
    const CCallTableLock table(m_pStorage->GetCallTable());
    const CCall* const pCall = table->GetCall(uCallId);
    // A call that the table no longer has counts as having no other way; CallSetup() then goes on
    // and finds it missing in ReadCall().
    return pCall != nullptr && pCall->IsOtherDst();
}

void CSipCalls::CallSetup(unsigned uCallId)
{
    CallsTrace(eTRACE_DEBUG, "C%u CallSetupA()", uCallId);
    // Without listening every call is refused, whereas an unreachable server matters only if
    // another destination can take over.
    if (!m_bListeningOpen || (!m_bServerReachable && HasOtherWay(uCallId)))
    {
        CallsTrace(eTRACE_DEBUG, "C%u CallSetupA - Call released because the SIP %s.", uCallId,
                   m_bListeningOpen ? "server is unreachable" : "listening is not open");
        RefuseCall(uCallId, uCAUSE_NETWORK_OUT_OF_ORDER);
        return;
    }

    // The temporary lock ends with this statement, before ReadCall() takes it again. The reference
    // is held in the name of this gateway's interface, and RefuseCall() gives it back under the
    // same id.
    CCallTableLock(m_pStorage->GetCallTable())->AddRefCall(m_pStorage->GetCallInterfaceId(), uCallId);
    const std::optional<SCall> stCall = ReadCall(uCallId);
    if (!stCall)
    {
        CallsTrace(eTRACE_DEBUG, "C%u CallSetupA - Call not found. Probably already released.", uCallId);
    }
    else if (stCall->m_nSourceType == CCallInterfaceId::nINT_TYPE_SIP)
    {
        CallsTrace(eTRACE_ERROR, "L%u C%u - SIP to SIP call is not supported.", stCall->GetOfCaller(uCP_LINE_ID),
                   uCallId);
        RefuseCall(uCallId, uCAUSE_NO_ROUTE);
    }
    else
    {
        PlaceCall(uCallId, *stCall);
    }
}

void CSipCalls::PlaceCall(unsigned uCallId, const SCall& rstCall)
{
    const unsigned uLineId = rstCall.GetOfCaller(uCP_LINE_ID);
    const unsigned uChannelId = rstCall.GetOfCaller(uCP_CHANNEL_ID);
    // For the target of a transfer, this property holds the id of the call that is being
    // transferred. An id that no table has makes it an ordinary call.
    const CEComPtr<CCallCx> withTransferor =
        FindCallCx(static_cast<unsigned>(rstCall.m_destination.GetInt(uCP_SIP_INT1)));
    if (withTransferor)
    {
        CallsTrace(eTRACE_DEBUG, "L%u C%u has accepted to be transferred to target C%u.", uLineId,
                   withTransferor->GetCallId(), uCallId);
    }

    // Only Invite() is given the kind; a transfer target is called without it.
    const CCallCx::ECallKind eKind =
        rstCall.m_destination.GetInt(uCP_EF) > 0 ? CCallCx::ePRIORITY_CALL : CCallCx::eORDINARY_CALL;
    const CEComPtr<CCallCx> call = CreateCallCx(uCallId);
    if (!call)
    {
        CallsTrace(eTRACE_DEBUG, "L%u C%u CallSetupA - Cannot create %scall context.", uLineId, uCallId,
                   withTransferor ? "refer target " : "");
        // There is no context that could report the failure, so the call manager is told directly.
        // Below, where one exists, FinishCall() does it.
        RefuseCall(uCallId, uCAUSE_NORMAL_UNSPECIFIED);
    }
    else if (withTransferor ? call->InviteTransferTarget(*withTransferor, uLineId, uChannelId, rstCall.m_source,
                                                         rstCall.m_destination)
                            : call->Invite(uLineId, uChannelId, rstCall.m_source, rstCall.m_destination, eKind))
    {
        call->ListenForEarlyRtp();
        return;
    }
    else
    {
        CallsTrace(eTRACE_INFO, "L%u N%u C%u CallSetupA - Internal error - could not send INVITE.", uLineId, uChannelId,
                   uCallId);
        call->FinishCall(uCAUSE_NORMAL_UNSPECIFIED);
    }
    // Success has returned above, so both failures end here, and the call that asked for the
    // transfer learns that it came to nothing.
    if (withTransferor)
    {
        withTransferor->RejectTransfer();
    }
}

// A call that has got no context.
void CSipCalls::RefuseCall(unsigned uCallId, unsigned uCause) const
{
    // The lock is gone at the end of this statement, before the call manager is called on the next
    // line.
    CCallTableLock(m_pStorage->GetCallTable())->ReleaseCall(m_pStorage->GetCallInterfaceId(), uCallId);
    m_pStorage->GetCallInterface()->CallRelease(uCallId, uCause, nullptr);
}

void CSipCalls::CallProgress(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo)
{
    // Done whatever the event turns out to hold: the call has been taken, so it no longer raises
    // the limit for other addresses in CreateCallCx().
    m_mapUntaken.erase(uCallId);
    const int nType = pInfo == nullptr ? -1 : pInfo->GetType();
    CallsTrace(eTRACE_DEBUG, "C%u CallProgressA(%d).", uCallId, nType);
    SCall stCall;
    const CEComPtr<CCallCx> call = FindForEvent(uCallId, "CallProgressA", stCall);
    const auto* const pRinging = CallInfoAs<CCallProgressInfoRinging>(pInfo);
    const auto* const pProgressing = CallInfoAs<CCallProgressInfoProgressing>(pInfo);
    if (!call || (pRinging == nullptr && pProgressing == nullptr))
    {
        return;
    }

    // After the return above exactly one of the two pointers is set, so the other arm is never
    // dereferenced.
    const bool bStream = pRinging != nullptr ? pRinging->m_bStreamOn : pProgressing->m_bStreamOn;
    const bool bEarlyConnect = stCall.m_destination.GetInt(uCP_EARLY_CONNECT) == 1;
    // In a group the first destination may have no line; the first other member that has one then
    // stands in for it.
    const unsigned uLineId =
        stCall.GetOfCalled(uCP_LINE_ID) != 0 ? stCall.GetOfCalled(uCP_LINE_ID) : stCall.m_uLineOfGroup;
    // Of a group, only the line that answers gives the call its channel.
    if (stCall.m_bRingGroup)
    {
        call->SetLineId(uLineId);
        if (bEarlyConnect)
        {
            CallsTrace(eTRACE_DEBUG, "C%u CallProgressA(%d) - Early connect disabled for ring groups.", uCallId, nType);
        }
    }
    // The line that spoke may have refused meanwhile, and the next one has yet to take the call.
    else if (uLineId == 0 || !call->Proceed(uLineId, stCall.GetOfCalled(uCP_CHANNEL_ID)))
    {
        return;
    }

    if (bEarlyConnect && bStream && !stCall.m_bRingGroup)
    {
        CallsTrace(eTRACE_DEBUG, "L%u C%u - CallProgressA(): EarlyConnect ActivateMedia", uLineId, uCallId);
        // The INVITE is accepted although the line is only ringing or progressing, so neither
        // Ring() nor Progress() follows for this event.
        call->Accept();
    }
    else if (pRinging != nullptr)
    {
        // The default of 1 means that a caller without the property is allowed SDP in the 180;
        // only an explicit 0 forbids it.
        call->Ring(bStream, stCall.m_source.GetInt(uCP_ALLOW_180_SDP, 1) != 0, pRinging->m_bCallWaiting);
    }
    else
    {
        call->Progress(bStream, stCall.m_source.GetInt(uCP_ALLOW_183_NO_SDP, 1) != 0);
    }
}

void CSipCalls::CallConnect(unsigned uCallId, std::unique_ptr<ICallConnectInfo> pInfo)
{
    m_mapUntaken.erase(uCallId);
    CallsTrace(eTRACE_DEBUG, "C%u CallConnectA(%d).", uCallId, pInfo == nullptr ? -1 : pInfo->GetType());
    SCall stCall;
    const CEComPtr<CCallCx> call = FindForEvent(uCallId, "CallConnectA", stCall);
    if (!call)
    {
        return;
    }

    // Unlike in CallProgress(), the line of a group member is no substitute here: the line has to
    // be the one that answered, and without it the call is ended on both sides.
    const unsigned uLineId = stCall.GetOfCalled(uCP_LINE_ID);
    if (uLineId == 0)
    {
        CallsTrace(eTRACE_ERROR, "C%u CallConnectA - Invalid line ID.", uCallId);
        call->CmSendCallRelease(uCAUSE_NORMAL_UNSPECIFIED);
        call->Terminate(uCAUSE_NORMAL_UNSPECIFIED);
    }
    else if (call->Proceed(uLineId, stCall.GetOfCalled(uCP_CHANNEL_ID)))
    {
        // Reached only when Proceed() agrees; otherwise the event has no further effect.
        call->Accept();
    }
}

void CSipCalls::CallRelease(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo)
{
    CallsTrace(eTRACE_DEBUG, "C%u CallReleaseA(%u)", uCallId, uCause);
    // Whatever has become of the call in the call manager's table, its dialog has to end.
    const CEComPtr<CCallCx> call = FindCallCx(uCallId);
    if (!call)
    {
        CallsTrace(eTRACE_DEBUG, "C%u CallReleaseA - Call not found. Probably already released.", uCallId);
        return;
    }
    // Comes before each way of ending, so that the context knows the call manager's side is gone
    // already.
    call->OnReleasedByManager();
    // The kind of info decides how the dialog ends. The cause is used only in the last branch, for
    // a plain release.
    if (const auto* const pForward = CallInfoAs<CCallReleaseInfoForward>(pInfo))
    {
        call->Forward(pForward->GetDstProperties());
    }
    else if (CallInfoAs<CCallReleaseTransfereeTransferor>(pInfo) != nullptr)
    {
        call->TransfereeTransferrorCallNoLongerNeeded();
    }
    else if (CallInfoAs<CCallReleaseTransferorTarget>(pInfo) != nullptr)
    {
        call->TransferrorTargetCallNoLongerNeeded();
    }
    else
    {
        call->Terminate(uCause);
    }
}

void CSipCalls::CallMessage(unsigned uCallId, std::unique_ptr<ICallMessageInfo> pInfo)
{
    using CConference = CCallMessageInfoConferenceCommandRequest;

    // The type selects the case below, and the cases dereference CallInfoAs() unchecked: they rely
    // on GetType() matching the class of the info.
    const int nType = pInfo == nullptr ? -1 : pInfo->GetType();
    CallsTrace(eTRACE_DEBUG, "C%u CallMessageA(%d).", uCallId, nType);
    SCall stCall;
    const CEComPtr<CCallCx> call = FindForEvent(uCallId, "CallMessageA", stCall);
    if (!call)
    {
        return;
    }

    switch (nType)
    {
    case ICallMessageInfo::eDTMF:
        return call->SendDtmf(CallInfoAs<CCallMessageInfoDtmf>(pInfo)->GetDtmf());

    case ICallMessageInfo::eDISCONNECT:
        return Disconnect(*call, *CallInfoAs<CCallMessageInfoDisconnect>(pInfo),
                          stCall.GetOfCalled(uCP_EARLY_DISCONNECT) == 1);

    case ICallMessageInfo::eHOLD:
        return call->Hold();

    case ICallMessageInfo::eRESUME:
        return call->Unhold(stCall.GetOfCalled(uCP_CHANNEL_ID));

    case ICallMessageInfo::eHOOK_FLASH:
        // void() gives both arms the same type and does nothing: the flash is dropped when the
        // line is not set to relay it.
        return m_pStorage->IsHookFlashRelayedViaProtocol(stCall.GetOfCalled(uCP_LINE_ID)) ? call->SendHookFlash()
                                                                                          : void();

    case ICallMessageInfo::eTRANSFEREE_TRANSFER_REJECT:
        return call->RejectTransfer();

    case ICallMessageInfo::eTRANSFEROR_TRANSFER_REQUEST:
    {
        const auto& rRequest = *CallInfoAs<CCallMessageInfoTransferorTransferRequest>(pInfo);
        // A blind transfer names its target by URL, the other kind by the id of a call that exists
        // already.
        return rRequest.IsBlindTransfer() ? call->BlindTransfer(rRequest.GetTargetUrl())
                                          : call->TransferToCall(rRequest.GetTargetCallId());
    }

    case ICallMessageInfo::eCONFERENCE_COMMAND_REQUEST:
    {
        const CConference& rRequest = *CallInfoAs<CConference>(pInfo);
        // The two flags are exclusive: eCONFERENCE gives true and false, eQUIETHOLD false and
        // true, any other command false twice.
        return call->ConferenceCommand(rRequest.GetChannelId(), rRequest.GetCommand() == CConference::eCONFERENCE,
                                       rRequest.GetCommand() == CConference::eQUIETHOLD);
    }

    case ICallMessageInfo::eAOC:
        return call->SendAoc(CallInfoAs<CCallMessageInfoAoc>(pInfo)->GetAoc());

    default:
        CallsTrace(eTRACE_DEBUG, "C%u CallMessageA - The message %d is ignored.", uCallId, nType);
    }
}

// While the line plays an announcement the call stays up, so that the peer hears it.
void CSipCalls::Disconnect(CCallCx& rCall, const CCallMessageInfoDisconnect& rDisconnect, bool bEarlyDisconnect) const
{
    const unsigned uCallId = rCall.GetCallId();
    if (rDisconnect.GetAocProperties() != nullptr)
    {
        CallsTrace(eTRACE_DEBUG, "C%u - Ignoring the received AOC properties for now.", uCallId);
    }

    // Tested first, so it wins over early disconnect. Only the SIP side ends here; the call
    // manager gets no release yet, as the AOC response is still to come.
    if (rDisconnect.IsAocRequested())
    {
        CallsTrace(eTRACE_DEBUG,
                   "C%u - Received a disconnect message with AOC requested. Terminate the call but wait for AOC "
                   "response before releasing.",
                   uCallId);
        rCall.Terminate(rDisconnect.GetCause());
    }
    else if (bEarlyDisconnect || !rDisconnect.IsInbandInfoAvail())
    {
        CallsTrace(eTRACE_DEBUG,
                   "C%u - EarlyDisconnect enabled or no inband info available/generated, terminate the call.", uCallId);
        // The call manager hears of normal clearing, while the SIP side ends with the cause that
        // the line gave.
        rCall.CmSendCallRelease(uCAUSE_NORMAL_CLEARING);
        rCall.Terminate(rDisconnect.GetCause());
    }
}

} // namespace JxTech
