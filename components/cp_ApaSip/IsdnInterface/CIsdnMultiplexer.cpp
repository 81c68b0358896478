/*
 * Brings the events of the call manager, the line engine, the stack and the timer service onto one
 * thread, and there to the current state of the call that they concern. The entry points only post
 * a task; the task looks up the line or the call when it runs, and an event whose target has gone
 * by then is dropped. The lines and their calls are therefore served without a lock, and only the
 * queue of stack messages is shared between threads, under its mutex. Activate has to come first,
 * and after Terminate no line is left for a late event to find.
 */
#include "IsdnInterface/CIsdnMultiplexer.h"

#include "IsdnInterface/CIsdnInterfaceState.h"
#include "IsdnStack/CIsdnStackManager.h"

namespace JxTech
{

namespace
{

// Counted from the moment a due RESTART becomes possible to the call of SendRestartIfDue.
constexpr unsigned uRESTART_DELAY_MS = 500;
constexpr unsigned uACKNOWLEDGE_MS = 2000;

const char* GetText(const CIsdnCCbMessage& rMessage)
{
    return CIsdnCCbMessage::ConvertPrimitiveToText(rMessage.m_ePrimitive);
}

// Only an explicit 0 means compatible. m_nFirst is optional, and an empty one compares unequal to
// 0, so a STATUS that brings no value counts as incompatible too.
bool ReportsIncompatibleState(const CIsdnCCbMessage& rStatus)
{
    return rStatus.m_nFirst != 0;
}

// Any terminal may answer a call that was offered to all.
CIsdnCallContext* FindCall(const CIsdnIfDesc& rIf, const CIsdnCCbCall& rHandle)
{
    // A context without a stack handle never matches. The reference and the direction must agree;
    // the TEI counts only on the network side, where terminals choose their references
    // independently: inbound reference 5 from TEI 64 and inbound reference 5 from TEI 65 are two
    // calls. On the user side the TEI is not compared.
    const auto it = std::ranges::find_if(rIf.m_vecpCallContext, [&](const CIsdnCallContext* pCall) {
        const std::optional<CIsdnCCbCall>& rOwn = pCall->m_ccbCall;
        return rOwn && rOwn->m_nCallRef == rHandle.m_nCallRef && rOwn->m_eDirection == rHandle.m_eDirection &&
               (rOwn->m_bBroadcast || !rIf.m_config.IsNetworkSide() || rOwn->m_nTei == rHandle.m_nTei);
    });
    return it == rIf.m_vecpCallContext.end() ? nullptr : *it;
}

void Dispatch(const CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage)
{
    const bool bStatus = rMessage.m_ePrimitive == eISDN_STATUS_INDICATION;
    CIsdnCallContext* const pCall = FindCall(rIf, rMessage.m_call);
    // A message may still be queued when its call has been freed, so a missing call is traced and
    // nothing more.
    if (pCall == nullptr)
    {
        return bStatus ? IsdnLineTrace(rIf, eTRACE_WARNING,
                                       "Received STATUS message with invalid call reference (%d), ignoring.",
                                       rMessage.m_call.m_nCallRef)
                       : IsdnLineTrace(rIf, eTRACE_WARNING, "Received ISDN message %s but cannot find associated call.",
                                       GetText(rMessage));
    }
    if (bStatus)
    {
        // A STATUS does not pass through the state machine; it is judged alike in whatever state
        // the call is.
        return CIsdnProtocolCtrl::HandleStatusIndication(*pCall, rMessage.m_ies, ReportsIncompatibleState(rMessage));
    }
    IsdnTrace(eTRACE_DEBUG, "L%d B%d Call %d-%s: Received ISDN message \"%s\" (%d) for state %s.", pCall->GetLineId(),
              pCall->GetBChannel(), pCall->GetCallRef(), pCall->m_bInbound ? "Inbound" : "Outbound", GetText(rMessage),
              rMessage.m_ePrimitive, pCall->GetCurrentState().Name());
    // Serving the message may free the context, so the trace stands before this call and nothing
    // uses pCall after it.
    pCall->GetCurrentState().IsdnMessage(rMessage);
}

} // namespace

// m_resources is given references to the line list and to m_protocol, which the class declares
// before it and which therefore exist by now. m_env is a copy of its own, whose call manager
// pointers are filled in by Activate. The callback lets the resource manager have a RESTART that
// is still due tried again.
CIsdnMultiplexer::CIsdnMultiplexer(const SIsdnEnvironment& rEnv, IIsdnEventMultiplexer& rEventMux)
    : m_env(rEnv), m_rEventMux(rEventMux),
      m_resources(m_vecpIsdnIf, m_protocol, *this, [this](CIsdnIfDesc& rIf) { AwaitRestart(rIf); })
{
    IsdnTrace(eTRACE_DEBUG, "ISDN Channels Multiplexer Construction.");
}

// Defaulted here and not in the header, because destroying the unique_ptr needs the complete
// CIsdnStackManager, which the header only declares.
CIsdnMultiplexer::~CIsdnMultiplexer() = default;

JxResult CIsdnMultiplexer::Activate(IEComUnknown* pThread, const std::vector<CIsdnInterfaceConfig>& rvecConfigs,
                                    IIsdnCCbMessage* pOtherStack)
{
    m_spCallManager.CreateInstance(CLSID_CCallManager);
    m_spCallInterface.CreateInstance(CLSID_CCallManager);
    // Both pointers are set before the lines are built below, since each line is handed m_env.
    m_env.m_pCallInterface = m_spCallInterface.Get();
    m_env.m_pCallTable = m_spCallManager->GetCallTable();
    // On failure there are no lines yet and nothing has been registered with the neighbours.
    if (const JxResult res = CEventDriven::Activate(pThread); JxFailed(res))
    {
        return res;
    }

    // Everything stands before the first event can come.
    std::vector<CIsdnInterfaceInfo> vecInfos;
    for (const CIsdnInterfaceConfig& rConfig : rvecConfigs)
    {
        CIsdnIfDesc& rIf = *m_vecpIsdnIf.emplace_back(std::make_unique<CIsdnIfDesc>(rConfig, m_env));
        m_resources.InitCallContexts(rIf);
        vecInfos.push_back(rIf.m_config);
    }
    // A stack of its own is made only when no other takes the requests. It gets this object as the
    // receiver of its messages, and a description of each line.
    if (pOtherStack == nullptr)
    {
        m_pStackManager = std::make_unique<CIsdnStackManager>();
        m_pStackManager->Initialize(*this, &m_env.m_rEvents, vecInfos);
    }
    // This has to precede the activation of the stack: its first message may already call for an
    // answer, and m_protocol needs somewhere to send it.
    m_protocol.Initialize(pOtherStack == nullptr ? *m_pStackManager : *pOtherStack);

    m_rEventMux.RegisterIsdnMgr(this);
    const JxResult res = m_pStackManager ? m_pStackManager->Activate() : resS_OK;
    // The lines are made known to the call manager whatever the stack has returned; the caller
    // gets that result. The m_id given here is the one that FindDestination later compares with a
    // call's peer.
    for (const auto& rpIf : m_vecpIsdnIf)
    {
        m_spCallManager->RegisterCallInterface(rpIf->m_id, this);
    }
    return res;
}

void CIsdnMultiplexer::TerminateS()
{
    OnThread([this] { Terminate(); });
}

void CIsdnMultiplexer::Terminate()
{
    // Set first, as it changes how late events are met: a CallSetup that finds no line is then
    // released with uCAUSE_RESOURCE_UNAVAILABLE and not uCAUSE_NO_CIRCUIT, and an unknown line
    // number is no longer traced as an error.
    m_bTerminated = true;
    m_rEventMux.UnregisterIsdnMgr(this);
    for (const auto& rpIf : m_vecpIsdnIf)
    {
        // With nothing due, AwaitRestart starts no further timer while the calls are being
        // cleared.
        rpIf->m_bRestartDue = false;
        CIsdnResourceManager::ClearActiveCalls(*rpIf);
    }
    // The stack ends after the calls have been cleared, so that what the clearing sends still has
    // a receiver, and before the contexts are released. With another stack in use the pointer is
    // null and this does nothing.
    m_pStackManager.reset();
    for (const auto& rpIf : m_vecpIsdnIf)
    {
        m_spCallManager->UnregisterCallInterface(rpIf->m_id);
        CIsdnResourceManager::ReleaseCallContexts(*rpIf);

        // The next stack reports only what comes up.
        m_env.m_rProvision.SetSignalingState(rpIf->GetLineId(), false);
        m_env.m_rProvision.SetPhysicalLinkState(rpIf->GetLineId(), false);
    }
    // From here on FindLine returns null, which is how tasks and timers that are still under way
    // come to nothing.
    m_vecpIsdnIf.clear();
}

CIsdnIfDesc* CIsdnMultiplexer::FindLine(unsigned uLineId) const
{
    const auto it = std::ranges::find(m_vecpIsdnIf, uLineId, &CIsdnIfDesc::GetLineId);
    return it == m_vecpIsdnIf.end() ? nullptr : it->get();
}

// Locks

void CIsdnMultiplexer::SetIsdnIfLockStateA(unsigned uLineId, bool bLock, bool bAbrupt)
{
    PostToThread([=, this] {
        // An unknown number is an error only while the lines exist; after Terminate it is to be
        // expected.
        if (CIsdnIfDesc* const pIf = FindLine(uLineId))
        {
            HandleLock(*pIf, bLock, bAbrupt);
        }
        else if (!m_bTerminated)
        {
            IsdnTrace(eTRACE_ERROR, "Invalid ISDN interface ID %d!", uLineId);
        }
    });
}

void CIsdnMultiplexer::HandleLock(CIsdnIfDesc& rIf, bool bLock, bool bAbrupt)
{
    // The flag is set before any call is cancelled, so that whatever the cancelling sets off finds
    // the line locked already.
    rIf.m_bLocked = bLock;
    // Unlocking, or locking an idle line, is complete at once. With calls in progress only the
    // start of the lock is reported: an abrupt one cancels them, a graceful one lets them run to
    // their end.
    if (!bLock || !rIf.HasCalls())
    {
        rIf.Notify(bLock ? eISDN_NOTE_LOCKED : eISDN_NOTE_UNLOCKED);
        return IsdnLineTrace(rIf, eTRACE_INFO, "%s %s successfully.", rIf.GetName(), bLock ? "locked" : "unlocked");
    }
    if (bAbrupt)
    {
        CIsdnResourceManager::CancelActiveCalls(rIf);
    }
    rIf.Notify(bAbrupt ? eISDN_NOTE_ABRUPT_LOCK : eISDN_NOTE_GRACEFUL_LOCK);
    IsdnLineTrace(rIf, eTRACE_INFO, "%s %s lock initiated.", rIf.GetName(), bAbrupt ? "abrupt" : "graceful");
}

// From the call manager

void CIsdnMultiplexer::CallSetup(unsigned uCallId)
{
    PostToThread([=, this] { HandleCallSetup(uCallId); });
}

CIsdnIfDesc* CIsdnMultiplexer::FindDestination(unsigned uCallId) const
{
    // The lock is held to the end of the function, because pPeer belongs to the table and its
    // interface ID is compared below.
    const CCallTableLock table(m_env.m_pCallTable);
    const CCallPeer* const pPeer = table->GetCallPeer(uCallId);
    if (pPeer == nullptr)
    {
        return nullptr;
    }
    const CCallInterfaceId& rId = pPeer->GetInterfaceId();
    const auto it = std::ranges::find(m_vecpIsdnIf, rId, &CIsdnIfDesc::m_id);
    if (it == m_vecpIsdnIf.end())
    {
        IsdnTrace(eTRACE_ERROR, "No ISDN interface matching Interface %s (type %d)!", rId.GetName(), rId.GetType());
        return nullptr;
    }
    return it->get();
}

// Looks at the source leg, where the call came from, and not at the ISDN leg. A call that has left
// the table counts as not led by a peer; StartOutgoingCall drops it later.
bool CIsdnMultiplexer::IsLedByPeer(unsigned uCallId) const
{
    const CCallTableLock table(m_env.m_pCallTable);
    const CCall* const pCall = table->GetCall(uCallId);
    return pCall != nullptr && pCall->GetSrcCallPeer()->GetProperties().GetInt(uCP_LED_BY_PEER) != 0;
}

void CIsdnMultiplexer::HandleCallSetup(unsigned uCallId)
{
    // The ID is already bound to a context, so a second setup must not take another bearer.
    if (const CIsdnCallContext* const pCall = m_resources.GetCallContextFromCallId(uCallId))
    {
        return IsdnCallTrace(*pCall, eTRACE_WARNING,
                             "CallSetupA received for call ID %d, already present! Ignoring, current state is %s.",
                             uCallId, pCall->GetCurrentState().Name());
    }

    // This is the cause in case no line is found; the allocation below may put its own in its
    // place.
    unsigned uCause = m_bTerminated ? uCAUSE_RESOURCE_UNAVAILABLE : uCAUSE_NO_CIRCUIT;
    if (CIsdnIfDesc* const pIf = FindDestination(uCallId))
    {
        // Checked before the allocation, so that a refused call takes no bearer. On a network-side
        // line the same call is set up.
        if (!pIf->m_config.IsNetworkSide() && IsLedByPeer(uCallId))
        {
            IsdnLineTrace(*pIf, eTRACE_WARNING, "Call ID %d was wanted by a peer from outside. Dropping.", uCallId);
            return m_spCallInterface->CallRelease(uCallId, uCAUSE_CALL_REJECTED, nullptr);
        }
        if (CIsdnBearer* const pBearer = CIsdnResourceManager::AllocateNewCallFromIp(*pIf, uCallId, uCause))
        {
            return StartOutgoingCall(m_resources.AddBearerToCallContext(*pIf, *pBearer), uCallId);
        }
        IsdnLineTrace(*pIf, eTRACE_ERROR, "Failed to allocate ressources for call ID %d (cause %d). Dropping.", uCallId,
                      uCause);
    }
    else
    {
        IsdnTrace(eTRACE_ERROR, "Failed to allocate ISDN ressources for call ID %d (cause %d). Dropping.", uCallId,
                  uCause);
    }
    // Reached only without a line or without a bearer. The other paths have returned, so the call
    // manager does not get a second release.
    m_spCallInterface->CallRelease(uCallId, uCause, nullptr);
}

void CIsdnMultiplexer::StartOutgoingCall(CIsdnCallContext& rCall, unsigned uCallId)
{
    // Both the lock and pCall last only for this if statement. The state below is called without
    // the lock, as it may need the table itself.
    if (const CCallTableLock table = rCall.LockTable();
        CCall* const pCall = table->AddRefCall(rCall.m_rIf.m_id, uCallId))
    {
        rCall.m_uIpCallId = uCallId;
        pCall->GetCallPeer(uCallId)->GetProperties().SetPropertyInt(uCP_LINE_ID, rCall.GetLineId());
        rCall.PublishEndpoint(*pCall);
    }
    // The ID is still 0 when AddRefCall found no call, as when the caller gave up before this task
    // ran. The context and its bearer are given back, and no release is sent, since there is no
    // call left to release.
    if (rCall.m_uIpCallId == 0)
    {
        IsdnTrace(eTRACE_DEBUG, "CallSetupA received for call ID %d, inexistant on IP side. Dropping.", uCallId);
        return rCall.Free();
    }
    IsdnCallTrace(rCall, eTRACE_DEBUG, "CallSetupA received for call ID %d accepted.", uCallId);
    rCall.GetCurrentState().CallSetup(uCallId);
}

// The call is looked up when the task runs, not when it is posted. The event is moved all the way,
// since it may own a unique_ptr; the information thus lives as long as the task, and is freed with
// it even if the call has gone.
template <typename TEvent>
void CIsdnMultiplexer::PostToCall(unsigned uCallId, TEvent event)
{
    PostToThread([this, uCallId, event = std::move(event)] {
        if (CIsdnCallContext* const pCall = m_resources.GetCallContextFromCallId(uCallId))
        {
            event(*pCall, pCall->GetCurrentState());
        }
    });
}

void CIsdnMultiplexer::CallProgress(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo)
{
    PostToCall(uCallId, [uCallId, pInfo = std::move(pInfo)](auto& rCall, auto& rState) {
        IsdnCallTrace(rCall, eTRACE_DEBUG, "CallProgressA message for state %s.", rState.Name());
        rState.CallProgress(uCallId, pInfo.get());
    });
}

void CIsdnMultiplexer::CallConnect(unsigned uCallId, std::unique_ptr<ICallConnectInfo> pInfo)
{
    PostToCall(uCallId, [uCallId, pInfo = std::move(pInfo)](auto& rCall, auto& rState) {
        IsdnCallTrace(rCall, eTRACE_DEBUG, "CallConnectA message for state %s.", rState.Name());
        rState.CallConnect(uCallId, pInfo.get());
    });
}

void CIsdnMultiplexer::CallRelease(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo)
{
    PostToCall(uCallId, [uCallId, uCause, pInfo = std::move(pInfo)](auto& rCall, auto& rState) {
        IsdnCallTrace(rCall, eTRACE_DEBUG, "CallReleaseA message for state %s, release code = %d.", rState.Name(),
                      uCause);
        // The release may free the context, so the trace has to come first.
        rState.CallRelease(uCallId, uCause, pInfo.get());
    });
}

void CIsdnMultiplexer::CallMessage(unsigned uCallId, std::unique_ptr<ICallMessageInfo> pInfo)
{
    PostToCall(uCallId, [uCallId, pInfo = std::move(pInfo)](auto& rCall, auto& rState) {
        // A message without information is traced as type 0x100, and the state still gets the null
        // pointer.
        IsdnCallTrace(rCall, eTRACE_DEBUG, "CallMessageA message type 0x%x for state %s.",
                      pInfo ? pInfo->GetType() : 0x100, rState.Name());
        rState.CallMessage(uCallId, pInfo.get());
    });
}

// From the line engine

template <typename TEvent>
void CIsdnMultiplexer::PostToEndpoint(unsigned uEndpoint, TEvent event)
{
    // A context may be without a bearer, so that is tested before its endpoint is asked for.
    // Unlike in PostToCall the event is copied, which suffices for the plain values it holds.
    PostToThread([=, this] {
        if (auto* const pCall = m_resources.FindCallContext(
                [=](const auto* p) { return p->GetIsdnBearer() != nullptr && p->GetEndpoint() == uEndpoint; }))
        {
            event(*pCall, pCall->GetCurrentState());
        }
    });
}

void CIsdnMultiplexer::DtmfDetected(unsigned uEndpoint, char cDigit)
{
    PostToEndpoint(uEndpoint, [=](auto& rCall, auto& rState) {
        IsdnCallTrace(rCall, eTRACE_DEBUG, "DTMF %c received for state %s.", cDigit, rState.Name());
        rState.DtmfDetected(cDigit);
    });
}

void CIsdnMultiplexer::DialDtmfStringTerminated(unsigned uEndpoint)
{
    PostToEndpoint(uEndpoint, [](auto&, auto& rState) { rState.DialDtmfStringTerminated(); });
}

void CIsdnMultiplexer::RtpReceived(unsigned uEndpoint)
{
    PostToEndpoint(uEndpoint, [](auto& rCall, auto& rState) {
        IsdnCallTrace(rCall, eTRACE_DEBUG, "RtpReceivedA event for state %s.", rState.Name());
        rState.RtpReceived();
    });
}

// From the stack

void CIsdnMultiplexer::SendCCbMessage(CIsdnCCbMessage message)
{
    {
        // The message waits in the queue and not in the task, so that IsReleaseWaiting can look
        // ahead. It is queued before the task is posted, so each task finds one. As every task
        // takes the front, the order of the queue holds even if the posts of two threads overtake
        // each other.
        const std::lock_guard lock(m_mutexFromStack);
        m_dequeFromStack.push_back(std::move(message));
    }
    PostToThread([this] {
        const CIsdnCCbMessage message = TakeStackMessage();
        if (CIsdnIfDesc* const pIf = FindLine(message.m_call.m_nIfNum + 1))
        {
            HandleStackMessage(*pIf, message);
        }
        else if (!m_bTerminated)
        {
            IsdnTrace(eTRACE_ERROR, "Received ISDN message %d from unknown ISDN-side interface ID %d!",
                      message.m_ePrimitive, message.m_call.m_nIfNum + 1);
        }
    });
}

// To be called once for each posted task, or the queue could be empty here. The message is moved
// out so that it is served without the mutex: a state may make the stack send again on this same
// thread, and the mutex cannot be taken twice.
CIsdnCCbMessage CIsdnMultiplexer::TakeStackMessage()
{
    const std::lock_guard lock(m_mutexFromStack);
    CIsdnCCbMessage message = std::move(m_dequeFromStack.front());
    m_dequeFromStack.pop_front();
    return message;
}

// Sees only what has not been served yet, as the message in hand has already left the queue.
bool CIsdnMultiplexer::IsReleaseWaiting(const CIsdnCCbCall& rCall)
{
    const std::lock_guard lock(m_mutexFromStack);
    return std::ranges::any_of(m_dequeFromStack, [&](const CIsdnCCbMessage& rMessage) {
        return rMessage.m_ePrimitive == eISDN_RELEASE_INDICATION && rMessage.m_call == rCall;
    });
}

void CIsdnMultiplexer::HandleStackMessage(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage)
{
    // What concerns the line or its global call is served here; the rest belongs to a call and
    // goes to Dispatch.
    switch (rMessage.m_ePrimitive)
    {
    // The peer is told that the message is unknown, so that it does not wait for an answer.
    case eISDN_RESUME_INDICATION:
        m_protocol.SendRejectRequest(rIf, rMessage, eISDN_CAUSE_UNKNOWN_MESSAGE);
        rIf.Notify(eISDN_NOTE_UNHANDLED_MESSAGE, {CString(GetText(rMessage))});
        return IsdnTrace(eTRACE_ERROR, "Received unhandled ISDN message \"%s\" (%d).", GetText(rMessage),
                         rMessage.m_ePrimitive);
    case eISDN_SETUP_INDICATION:
        return HandleSetupIndication(rIf, rMessage);
    case eISDN_TIMEOUT_INDICATION:
        // T317 guards the restart procedure and belongs to no call; the other time-outs do.
        return rMessage.m_eTimer == eISDN_T317 ? CIsdnGlobalCallCtrl::HandleRestartTimeout(rIf, rMessage)
                                               : Dispatch(rIf, rMessage);
    case eISDN_STATUS_MANAGEMENT_INDICATION:
        return IsdnLineTrace(rIf, eTRACE_WARNING, "Received Global STATUS message reporting %s state, ignoring.",
                             ReportsIncompatibleState(rMessage) ? "incompatible" : "compatible");
    case eISDN_MANAGEMENT_RESTART_CONFIRM:
        return CIsdnGlobalCallCtrl::HandleManagementRestartConfirm(rIf, rMessage);
    case eISDN_MANAGEMENT_RESTART_REQUEST:
        if (rMessage.m_call.m_eDirection == eISDN_OUTBOUND) // This side's own.
        {
            // Bounds the wait for the peer's acknowledge to 2000 ms; after that
            // StopAwaitingAcknowledge ends it. A RESTART from the peer starts no timer.
            StartLineTimer(rIf, eACKNOWLEDGE_DUE, uACKNOWLEDGE_MS);
        }
        return m_globalCall.HandleManagementRestartRequest(rIf, rMessage);
    case eISDN_MANAGEMENT_SERVICE_REQUEST:
        return m_globalCall.HandleManagementServiceRequest(rIf, rMessage);
    case eISDN_DATA_LINK_UP:
    case eISDN_DATA_LINK_DOWN:
        return HandleDataLink(rIf, rMessage);
    case eISDN_PHYSICAL_LINK_UP:
    case eISDN_PHYSICAL_LINK_DOWN:
        return HandlePhysicalLink(rIf, rMessage.m_ePrimitive == eISDN_PHYSICAL_LINK_UP);
    default:
        return Dispatch(rIf, rMessage);
    }
}

// The exchange lets a line rest between two calls, and the stack asks for it again at once. Meanwhile it goes on taking
// calls: only a line that does not come back is a dead one.
void CIsdnMultiplexer::HandlePhysicalLink(CIsdnIfDesc& rIf, bool bUp)
{
    // Going from up to down starts the T3 wait, and the line is still reported as up. If it
    // returns in time, the timer later finds m_bLineUp set and does nothing. A second down while
    // it is already down means that it could not be woken, and it is given up at once.
    const bool bWasUp = std::exchange(rIf.m_bLineUp, bUp);
    if (bUp || !rIf.m_config.MayRest())
    {
        return m_env.m_rProvision.SetPhysicalLinkState(rIf.GetLineId(), bUp);
    }
    rIf.m_bRested = bWasUp;
    bWasUp ? StartLineTimer(rIf, eLINE_DUE, rIf.m_config.m_uT3Ms) : HandleLineLost(rIf);
}

void CIsdnMultiplexer::HandleLineLost(CIsdnIfDesc& rIf)
{
    // The timer is not stopped when the line comes back, so this has to be checked here.
    if (!rIf.m_bLineUp)
    {
        // The next data link then counts as a fresh start, not as the end of a rest, and may bring
        // a RESTART.
        rIf.m_bRested = false;
        m_env.m_rProvision.SetPhysicalLinkState(rIf.GetLineId(), false);
        CIsdnResourceManager::ClearUnheardCalls(rIf);
    }
}

void CIsdnMultiplexer::HandleDataLink(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage)
{
    const CIsdnInterfaceConfig& rConfig = rIf.m_config;
    const bool bUp = rMessage.m_ePrimitive == eISDN_DATA_LINK_UP;
    if (bUp && rConfig.IsTerminalOfBus())
    {
        rIf.m_nTei = rMessage.m_nFirst.value_or(0);
    }
    m_env.m_rProvision.SetSignalingState(rIf.GetLineId(), bUp);
    rIf.m_bLinkUp = bUp;
    // The mark is taken away only when the link comes up, because the exchange is not evaluated
    // otherwise. A link that goes down for a rest thus leaves it for the next one.
    if (bUp && !std::exchange(rIf.m_bRested, false)) // After a mere rest a RESTART would only hold up calls.
    {
        rIf.m_bRestartDue = rConfig.m_bRestartOnStartup;
    }
    AwaitRestart(rIf);
}

// An exchange that lets the line rest wakes it to call, and may have the next call ready when one ends: a RESTART that
// crossed its SETUP would clear the call.
void CIsdnMultiplexer::AwaitRestart(CIsdnIfDesc& rIf)
{
    if (rIf.m_bRestartDue)
    {
        StartLineTimer(rIf, eRESTART_DUE, uRESTART_DELAY_MS);
    }
}

void CIsdnMultiplexer::StartLineTimer(const CIsdnIfDesc& rIf, ELineTimer eTimer, unsigned uDurationMs)
{
    m_pITimerService->StartTimer(this, rIf.GetLineId() * eLINE_TIMERS + eTimer, uDurationMs, nullptr,
                                 ITimerService::eONCE);
}

void CIsdnMultiplexer::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    // A stopped timer, or one whose line has gone with Terminate, is ignored.
    CIsdnIfDesc* const pIf = bStopped ? nullptr : FindLine(uTimer / eLINE_TIMERS);
    if (pIf == nullptr)
    {
        return;
    }
    switch (uTimer % eLINE_TIMERS)
    {
    case eRESTART_DUE:
        return m_globalCall.SendRestartIfDue(*pIf);
    case eACKNOWLEDGE_DUE:
        return CIsdnGlobalCallCtrl::StopAwaitingAcknowledge(*pIf);
    // Only eLINE_DUE is left.
    default:
        return HandleLineLost(*pIf);
    }
}

void CIsdnMultiplexer::HandleSetupIndication(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage)
{
    // The SETUP of a call that is already being served is a repetition, and must not take a second
    // bearer.
    if (FindCall(rIf, rMessage.m_call) != nullptr)
    {
        return;
    }
    // A DSP channel costs far more time than the peer's two messages: one that gives up at once, again and again, would
    // stop the calls of all lines.
    if (IsReleaseWaiting(rMessage.m_call))
    {
        // The waiting release will find no call in Dispatch, and is traced there.
        return;
    }
    if (rIf.IsRestartInProgress())
    {
        // Without a word to the peer; else the stack would keep the call, and ignore the SETUP when it is repeated.
        m_protocol.Send({rMessage.m_call, eISDN_Q931_RESTART_REQUEST});
        return IsdnLineTrace(rIf, eTRACE_WARNING, "Received ISDN SETUP while restart procedure is in progress.");
    }

    unsigned uCause = uCAUSE_NONE;
    CIsdnBearer* const pBearer =
        CIsdnResourceManager::AllocateNewCallFromIsdn(rIf, CIsdnResourceManager::eNEW_CALL, rMessage.m_ies, uCause);
    CIsdnCallContext* const pCall = pBearer == nullptr ? nullptr : &m_resources.AddBearerToCallContext(rIf, *pBearer);
    if (pCall != nullptr)
    {
        pCall->m_bInbound = true;
        if (pCall->ValidateBearerCaps(rMessage.m_ies, uCause))
        {
            // Only now can FindCall find the context, which the Dispatch below depends on.
            pCall->m_ccbCall = rMessage.m_call;
            IsdnCallTrace(*pCall, eTRACE_DEBUG, "Call %d-Inbound allocated.", pCall->GetCallRef());
            return Dispatch(rIf, rMessage);
        }
        // The context never got the handle of the call, so the refusal below goes out with the
        // handle from the message.
        pCall->Free();
    }

    if (uCause == uCAUSE_CONGESTION)
    {
        rIf.Notify(eISDN_NOTE_LIMIT_REACHED);
    }
    // With two bearers and both reserved, the cause becomes uCAUSE_USER_BUSY. If only one is
    // reserved, as when the peer insists on that very channel, it stays uCAUSE_NO_CIRCUIT.
    if (uCause == uCAUSE_NO_CIRCUIT && rIf.m_config.ActsAsUser() &&
        rIf.GetNumberReservedBearer() == rIf.m_vecpBearer.size())
    {
        uCause = uCAUSE_USER_BUSY; // Only this makes the exchange forward a waiting call.
    }
    IsdnLineTrace(rIf, eTRACE_WARNING, "Call %d-Inbound: Could not allocate bearer, cause 0x%02X.",
                  rMessage.m_call.m_nCallRef, uCause);
    m_protocol.SendRejectRequest(rIf, rMessage, uCause);
}

} // namespace JxTech
