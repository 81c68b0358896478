/*
 * Hands out the bearers and call contexts of an ISDN line and takes them back. Calls from IP and
 * from ISDN enter by separate functions that work out which channel is wanted; both then go
 * through ReserveBearer, which applies the lock, the call limit and the channel choice. A reserved
 * bearer is tied to a free context whose state machine is then started, and FreeCallContext undoes
 * this. The bearer and context lists, the round-robin position and the in-use flag live in the
 * line's descriptor, through which these functions share their state.
 */
#include "IsdnInterface/CIsdnResourceManager.h"

#include "Cap/Text.h"
#include "ECom/CEComPtr.h"
#include "IsdnIe/CIsdnIeChannelIdentification.h"
#include "IsdnInterface/CIsdnInterfaceState.h"

namespace JxTech
{

namespace
{

using enum CIsdnResourceManager::EAsker;

constexpr int nANY_CHANNEL = -1;

// Must run after the number of reserved bearers may have changed. The exchange stores the new
// state and compares it with the old, so the line status is set only on a change between idle and
// in use, not for every call.
void UpdateUsage(CIsdnIfDesc& rIf)
{
    const bool bInUse = rIf.GetNumberReservedBearer() > 0;
    if (std::exchange(rIf.m_bInUse, bInUse) == bInUse)
    {
        return;
    }
    rIf.m_rEnv.m_rLineStatus.SetLineInUseA(rIf.m_id, bInUse);
    // A lock refuses new calls but leaves running ones alone, so it is complete only when the last
    // bearer has been given back.
    if (rIf.m_bLocked && !bInUse)
    {
        IsdnLineTrace(rIf, eTRACE_INFO, "%s locked successfully.", rIf.GetName());
    }
}

// Returns a bearer that is already reserved, or null with the reason in ruCause. Callers own the
// reservation and must see that it is freed.
CIsdnBearer* ReserveBearer(CIsdnIfDesc& rIf, CIsdnResourceManager::EAsker eAsker, int nChannel, bool bInbound,
                           unsigned& ruCause)
{
    if (eAsker == eNEW_CALL && rIf.m_bLocked)
    {
        ruCause = uCAUSE_RESOURCE_UNAVAILABLE;
        rIf.Notify(eISDN_NOTE_LINE_IS_LOCKED);
        return nullptr;
    }
    // A call that changes its channel is exempt, since it is already counted: with a limit of 2
    // and 2 bearers reserved, a new call is refused but a swap still goes through.
    if (eAsker != eCALL_ON_CHANNEL && rIf.GetNumberReservedBearer() >= rIf.m_config.m_uMaxActiveCalls)
    {
        ruCause = uCAUSE_NO_CIRCUIT;
        rIf.Notify(eISDN_NOTE_MAX_CALLS, {static_cast<int>(rIf.m_config.m_uMaxActiveCalls)});
        return nullptr;
    }

    const bool bAny = nChannel == nANY_CHANNEL;
    const bool bRoundRobin = bAny && rIf.m_eAllocation >= IIsdnInterfaceProvision::eROUND_ROBIN_ASCENDING;
    const size_t uCount = rIf.m_vecpBearer.size();
    // Set before the search, as the loop may end without any bearer reaching Reserve, which is
    // given the same variable for a reason of its own.
    ruCause = bAny ? uCAUSE_NO_CIRCUIT : uCAUSE_CHANNEL_UNAVAILABLE;
    for (size_t uTry = 0; uTry < uCount; ++uTry)
    {
        // With 4 bearers and the position at 3, the order is 3, 0, 1, 2. Without round robin the
        // search starts at 0, so the order of the list sets the preference.
        const size_t uIndex = ((bRoundRobin ? rIf.m_uRoundRobin : 0) + uTry) % uCount;
        CIsdnBearer& rBearer = *rIf.m_vecpBearer[uIndex];
        // Reserve has an effect and so stands last: it is tried only on a bearer that matches the
        // channel, is free and unblocked, and permits this direction. If it fails, the search goes
        // on.
        if ((bAny || static_cast<int>(rBearer.m_uStackBearerId) == nChannel) && !rBearer.m_bReserved &&
            !rBearer.IsBlocked() &&
            rBearer.m_eDirection != (bInbound ? CIsdnBearer::eOUTGOING : CIsdnBearer::eINCOMING) &&
            rBearer.Reserve(ruCause))
        {
            if (bRoundRobin)
            {
                rIf.m_uRoundRobin = (uIndex + 1) % uCount;
            }
            UpdateUsage(rIf);
            return &rBearer;
        }
    }
    return nullptr;
}

// The one of that name, or any.
CIsdnBearer* ReserveOutgoingBearer(CIsdnIfDesc& rIf, const CString& rstrName, unsigned& ruCause)
{
    if (rstrName.IsEmpty())
    {
        return ReserveBearer(rIf, eNEW_CALL, nANY_CHANNEL, false, ruCause);
    }
    // The first bearer of that name decides. When it is taken, the call fails and no other channel
    // is tried.
    for (const auto& rpBearer : rIf.m_vecpBearer)
    {
        if (IsEqualNoCase(rpBearer->m_strName, rstrName))
        {
            return ReserveBearer(rIf, eNEW_CALL, rpBearer->m_uStackBearerId, false, ruCause);
        }
    }
    ruCause = uCAUSE_NO_CIRCUIT;
    rIf.Notify(eISDN_NOTE_INVALID_CHANNEL, {rstrName});
    return nullptr;
}

} // namespace

CIsdnCallContext& CIsdnResourceManager::CreateCallContext(CIsdnIfDesc& rIf)
{
    // The list holds a plain pointer that must be given up with Release, as ReleaseCallContexts
    // and FreeCallContext do.
    CIsdnCallContext& rCall = *rIf.m_vecpCallContext.emplace_back(new CIsdnCallContext(rIf, m_rProtocol, *this));
    rCall.Activate(CEComPtr<IEComUnknown>::Attach(m_rThreadOwner.GetIEComUnknown()).Get());
    return rCall;
}

void CIsdnResourceManager::InitCallContexts(CIsdnIfDesc& rIf)
{
    while (rIf.m_vecpCallContext.size() < rIf.m_vecpBearer.size())
    {
        CreateCallContext(rIf);
    }
}

void CIsdnResourceManager::ReleaseCallContexts(CIsdnIfDesc& rIf)
{
    // The line's list is emptied before the first Release, so nothing finds a context there that
    // is going away.
    for (CIsdnCallContext* const pCall : std::exchange(rIf.m_vecpCallContext, {}))
    {
        JX_ASSERT(pCall->GetIsdnBearer() == nullptr);
        pCall->Release();
    }
}

CIsdnCallContext& CIsdnResourceManager::AddBearerToCallContext(CIsdnIfDesc& rIf, CIsdnBearer& rBearer)
{
    // When no context is free the list grows beyond the number of bearers; FreeCallContext shrinks
    // it again.
    const auto it = std::ranges::find_if(rIf.m_vecpCallContext, &CIsdnCallContext::IsFree);
    CIsdnCallContext& rCall = it == rIf.m_vecpCallContext.end() ? CreateCallContext(rIf) : **it;
    rCall.SetIsdnBearer(&rBearer);
    rCall.StartStateMachine();
    return rCall;
}

void CIsdnResourceManager::FreeCallContext(CIsdnCallContext& rCall)
{
    // Fetched first because rCall may be gone after Release, while the line is still needed below.
    // Callers must not use rCall afterwards either.
    CIsdnIfDesc& rIf = rCall.m_rIf;
    rCall.FreeBearer();
    // With 2 bearers and 3 contexts the freed one is dropped; with 2 contexts it stays for reuse.
    if (rIf.m_vecpCallContext.size() > rIf.m_vecpBearer.size() && std::erase(rIf.m_vecpCallContext, &rCall) != 0)
    {
        rCall.Release();
    }
    UpdateUsage(rIf);
    m_fnCallEnded(rIf);
}

CIsdnCallContext* CIsdnResourceManager::GetCallContextFromCallId(unsigned uCallId) const
{
    return FindCallContext([=](const CIsdnCallContext* pCall) { return pCall->CanHandleCall(uCallId); });
}

CIsdnBearer* CIsdnResourceManager::AllocateNewCallFromIp(CIsdnIfDesc& rIf, unsigned uCallId, unsigned& ruCause)
{
    int nCapability = eTRANSFER_AUDIO_3_1_KHZ;
    CString strChannel;
    // The table is locked only for this block, not during the reservation. The capability is
    // written back so that the default, too, becomes visible in the source peer's properties.
    if (const CCallTableLock table(rIf.m_rEnv.m_pCallTable); CCall* const pCall = table->GetCall(uCallId))
    {
        CCallProperties& rCalling = pCall->GetSrcCallPeer()->GetProperties();
        nCapability = rCalling.GetInt(uCP_ITC, nCapability);
        rCalling.SetPropertyInt(uCP_ITC, nCapability);
        strChannel = pCall->GetCallPeer(uCallId)->GetProperties().GetStr(uCP_B_CHANNEL);
    }

    const bool bRestarting = rIf.IsRestartInProgress();
    if (bRestarting || (nCapability != eTRANSFER_SPEECH && nCapability != eTRANSFER_UNRESTRICTED_DIGITAL &&
                        nCapability != eTRANSFER_AUDIO_3_1_KHZ))
    {
        IsdnLineTrace(rIf, eTRACE_ERROR, "Cannot allocate ressources on interface %s, %s!", rIf.GetName(),
                      bRestarting ? "restart procedure in progress" : "incompatible bearer capabilities");
        ruCause = bRestarting ? eISDN_CAUSE_NETWORK_OUT_OF_ORDER : eISDN_CAUSE_BEARER_NOT_IMPLEMENTED;
        return nullptr;
    }

    CIsdnBearer* const pBearer = ReserveOutgoingBearer(rIf, strChannel, ruCause);
    if (pBearer == nullptr)
    {
        // Must come before the cause is overwritten, since the caller gets the same cause for
        // every failed reservation.
        if (ruCause == uCAUSE_CONGESTION)
        {
            rIf.Notify(eISDN_NOTE_LIMIT_REACHED);
        }
        IsdnLineTrace(rIf, eTRACE_INFO, "Cannot reserve a bearer. Reason %d.", ruCause);
        ruCause = uCAUSE_NO_CIRCUIT;
    }
    return pBearer;
}

CIsdnBearer* CIsdnResourceManager::AllocateNewCallFromIsdn(CIsdnIfDesc& rIf, EAsker eAsker, const CIsdnIes& rIes,
                                                           unsigned& ruCause)
{
    const auto vecpIds = rIes.GetIes<CIsdnIeChannelIdentification>();
    // One exclusive element rules out all the preferred ones: with 3 preferred and 5 exclusive,
    // only 5 is tried and there is no fallback. If none is exclusive, each is tried in turn and
    // then any channel.
    const bool bExclusive = std::ranges::any_of(vecpIds, &CIsdnIeChannelIdentification::m_bExclusive);
    for (const CIsdnIeChannelIdentification* const pId : vecpIds)
    {
        if (pId->m_bExclusive != bExclusive)
        {
            continue;
        }
        const std::vector<int>& rvecChannels = pId->GetChannelSet();
        if (rvecChannels.size() > 1)
        {
            IsdnLineTrace(rIf, eTRACE_WARNING, "Multiple channels indicated, using only the first!");
        }
        const int nChannel = rvecChannels.empty() ? nANY_CHANNEL : rvecChannels.front();
        if (bExclusive)
        {
            // Has to precede the reservation, which would otherwise find the channel still held by
            // our own outgoing call.
            YieldChannel(rIf, nChannel);
        }
        if (CIsdnBearer* const pBearer = ReserveBearer(rIf, eAsker, nChannel, true, ruCause))
        {
            return pBearer;
        }
    }
    if (bExclusive)
    {
        return nullptr;
    }
    IsdnLineTrace(rIf, eTRACE_DEBUG, "ISDN UNI-side %s trying to allocate channel according to allocation strategy.",
                  rIf.m_config.IsNetworkSide() ? "NT" : "TE");
    return ReserveBearer(rIf, eAsker, nANY_CHANNEL, true, ruCause);
}

// When both sides choose the same channel at once, the network's call gets it. The user's is given another; when there
// is none it is cleared, as the network would do.
void CIsdnResourceManager::YieldChannel(CIsdnIfDesc& rIf, int nChannel)
{
    const auto isProposed = [=](const CIsdnCallContext* pCall) {
        return pCall->IsIn(eISDN_CALL_SETUP) && !pCall->m_bInbound && !pCall->m_bChannelIdSent &&
               static_cast<int>(pCall->GetIsdnBearer()->m_uStackBearerId) == nChannel;
    };
    const auto it = std::ranges::find_if(rIf.m_vecpCallContext, isProposed);
    if (!rIf.m_config.ActsAsUser() || it == rIf.m_vecpCallContext.end())
    {
        return;
    }
    CIsdnCallContext& rCall = **it;
    if (rCall.m_bExclusiveChannel || !SwapBChannels(rCall, nANY_CHANNEL))
    {
        Clear(rCall, uCAUSE_NO_CIRCUIT);
    }
}

bool CIsdnResourceManager::SwapBChannels(CIsdnCallContext& rCall, int nChannel)
{
    CIsdnIfDesc& rIf = rCall.m_rIf;
    unsigned uCause = uCAUSE_NONE;
    CIsdnBearer* const pOld = rCall.GetIsdnBearer();
    // The new bearer is reserved before the old one is freed. A failure thus leaves the call as it
    // was, a search for any channel cannot return the old one, and the line never appears idle in
    // between.
    CIsdnBearer* const pNew = ReserveBearer(rIf, eCALL_ON_CHANNEL, nChannel, rCall.m_bInbound, uCause);
    if (pNew == nullptr)
    {
        IsdnTrace(eTRACE_WARNING, "Cannot swap B-Channel for requested channel %d on ISDN interface %d. Reason %d.",
                  nChannel, rIf.m_config.m_nIfNum, uCause);
        return false;
    }

    IsdnLineTrace(rIf, eTRACE_DEBUG, "Swapping B-Channel %d with B-Channel %d.", pOld->m_uBChannel, pNew->m_uBChannel);
    rCall.FreeBearer();
    rCall.SetIsdnBearer(pNew);
    rCall.SetBearerState(IIsdnInterfaceProvision::eB_SETTING_UP);
    if (const CCallTableLock table = rCall.LockTable(); CCall* const pCall = table->GetCall(rCall.m_uIpCallId))
    {
        rCall.PublishEndpoint(*pCall);
    }
    return true;
}

bool CIsdnResourceManager::IsHoldServiceEnabled(const CIsdnIfDesc& rIf)
{
    if (rIf.m_rEnv.m_rCallServices.IsServiceEnabled(rIf.m_id, ICallServicesProvision::eSERVICE_HOLD))
    {
        return true;
    }
    // Held calls keep the service alive after it is switched off, so that they can still be
    // retrieved.
    if (!rIf.IsCurrentlyHeldContext())
    {
        return false;
    }
    IsdnLineTrace(rIf, eTRACE_DEBUG, "Hold service temporarily kept activated until no more call held.");
    return true;
}

// These three walk a copy: a context that is freed may leave the line.
void CIsdnResourceManager::CancelActiveCalls(CIsdnIfDesc& rIf)
{
    for (CIsdnCallContext* const pCall : std::vector(rIf.m_vecpCallContext))
    {
        if (!pCall->IsFree())
        {
            pCall->GetCurrentState().CancelCall(uCAUSE_RESOURCE_UNAVAILABLE);
        }
    }
}

// Goes further than CancelActiveCalls: the state first gets the chance to end the call in its own
// way, and a call that is not free after that is released.
void CIsdnResourceManager::Clear(CIsdnCallContext& rCall, unsigned uCause)
{
    if (!rCall.IsFree())
    {
        rCall.GetCurrentState().CancelCall(uCause); // The line's peer would keep the call.
    }
    if (!rCall.IsFree())
    {
        rCall.ReleaseCall(uCause);
    }
}

void CIsdnResourceManager::ClearActiveCalls(CIsdnIfDesc& rIf)
{
    for (CIsdnCallContext* const pCall : std::vector(rIf.m_vecpCallContext))
    {
        Clear(*pCall, uCAUSE_NORMAL_CLEARING);
    }
}

void CIsdnResourceManager::ClearUnheardCalls(CIsdnIfDesc& rIf)
{
    for (CIsdnCallContext* const pCall : std::vector(rIf.m_vecpCallContext))
    {
        // Spares inbound calls, those past setup and those whose channel flag is set; it is the
        // test of YieldChannel without the channel number.
        if (pCall->IsIn(eISDN_CALL_SETUP) && !pCall->m_bInbound && !pCall->m_bChannelIdSent)
        {
            Clear(*pCall, eISDN_CAUSE_NETWORK_OUT_OF_ORDER);
        }
    }
}

} // namespace JxTech
