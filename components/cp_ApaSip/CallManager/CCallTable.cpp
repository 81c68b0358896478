/*
 * Keeps the calls in a vector of owning pointers and finds them by a linear search for the id of a
 * peer. A call begins in CreateCall with a single reference, that of its source interface;
 * AddRefCall adds more, and ReleaseCall takes them away until the call can be published and
 * erased. Moments of a call are stamped as up-time into the properties of its source, and become
 * dates only when MakeRecord builds the record. These methods do not take the lock themselves: the
 * caller holds it across the lookup and the use of what was found.
 */
#include "CallManager/CCallTable.h"

#include "CallManager/ReleaseCauses.h"
#include "Events/ICallManagementEvents.h"
#include "Kernel/CTimer.h"
#include "Time/CTime.h"

#include <cstdio>

#define TRACE_TABLE(...) VornDiagnosticTrace(ePACKAGE_CALL_TABLE, eTRACE_DEBUG, __VA_ARGS__)

namespace JxTech
{

namespace
{

// Splits the milliseconds over two properties because one holds only an int, which would overflow
// after about 24 days. 90,061,000 ms become day 1 and 3,661,000 ms.
void SetMoment(CCallProperties& rProperties, unsigned uDateType, unsigned uTimeType, uint64_t uMs)
{
    rProperties.SetPropertyInt(uDateType, static_cast<int>(uMs / CTime::uMS_PER_DAY));
    rProperties.SetPropertyInt(uTimeType, static_cast<int>(uMs % CTime::uMS_PER_DAY));
}

// Reads nearly everything from the source peer, where StampCall has written the moments; the
// destination gives only its number and the name of its interface. An absent text comes out empty,
// an absent number as 0.
ICallManagementEvents::SCallReleaseInfo MakeRecord(const CCallPeer& rSrc, const CCallPeer& rDst)
{
    const auto text = [&](unsigned uType) { return rSrc.GetProperties().GetStr(uType); };
    const auto number = [&](unsigned uType) { return static_cast<uint32_t>(rSrc.GetProperties().GetInt(uType)); };
    // The clock may have been set during the call: the one that holds at its end dates all of it.
    const uint64_t uBootMs = CTime(true).GetMoment(true) - CTimer::GetSystemUpTimeMs();
    // Adds a stamp to the moment of the start-up. If the unit started on day 20000 at 10:00, a
    // stamp of day 1 and 50,400,000 ms (14 hours) gives day 20002 at 0 ms.
    const auto moment = [&](unsigned uDateType, unsigned uTimeType) {
        int nDay = 0;
        // The date alone decides whether the moment was stamped. Without it the result is an empty
        // SMoment, not the moment of the start-up that a default of 0 would give.
        if (!rSrc.GetProperties().GetPropertyInt(uDateType, nDay))
        {
            return ICallManagementEvents::SMoment{};
        }
        const uint64_t uMs = uBootMs + uint64_t(nDay) * CTime::uMS_PER_DAY + number(uTimeType);
        return ICallManagementEvents::SMoment{uint32_t(uMs % CTime::uMS_PER_DAY), uint32_t(uMs / CTime::uMS_PER_DAY)};
    };
    return {.m_strSipCallId = text(uCP_SIP_CALL_ID),
            .m_strInitialCallingNumber = text(uCP_ORIG_CALLING_E164),
            .m_strCallingNumber = text(uCP_E164),
            .m_strInitialCalledNumber = text(uCP_ORIG_CALLED_E164),
            .m_strCalledNumber = rDst.GetProperties().GetStr(uCP_E164),
            .m_strOriginatingInterface = rSrc.GetInterfaceId().GetName(),
            .m_strDestinationInterface = rDst.GetInterfaceId().GetName(),
            .m_uChannel = number(uCP_CHANNEL_ID),
            .m_strSipLocalAddress = text(uCP_SIP_LOCAL_IP),
            .m_strSipRemoteAddress = text(uCP_SIP_REMOTE_IP),
            .m_uSipRemotePort = number(uCP_SIP_SRC_PORT),
            .m_strMediaRemoteAddress = text(uCP_MEDIA_REMOTE_IP),
            .m_uMediaRemoteSourcePort = number(uCP_MEDIA_SRC_PORT),
            .m_uMediaRemotePort = number(uCP_MEDIA_DST_PORT),
            .m_strTimeZone = CTime::GetSystemTimeZone(),
            .m_stSetup = moment(uCP_SETUP_DATE, uCP_SETUP_TIME),
            .m_stProgress = moment(uCP_PROGRESS_DATE, uCP_PROGRESS_TIME),
            .m_stConnect = moment(uCP_CONNECT_DATE, uCP_CONNECT_TIME),
            .m_stDisconnect = moment(uCP_DISCONNECT_DATE, uCP_DISCONNECT_TIME),
            .m_strCodec = text(uCP_USED_CODEC),
            .m_uPacketTimeMs = number(uCP_USED_PTIME),
            .m_uDisconnectReason = number(uCP_DISCONNECT_REASON),
            .m_uRtpPacketsReceived = number(uCP_RECEIVED_RTPS),
            .m_uRtpPacketsTransmitted = number(uCP_TRANSMITTED_RTPS),
            .m_uRtpPacketsLost = number(uCP_LOST_RTPS),
            .m_uMeanReceptionDelay = number(uCP_PLAYOUT_DELAY),
            .m_uAverageJitter = number(uCP_AVG_JITTER),
            .m_uSipDisconnectReason = number(uCP_SIP_DISCONNECT_REASON)};
}

// A call that was never routed is worth a record only when it came from SIP, and one that was never set up is none: an
// INVITE that takes the place of another call leaves such a one behind.
void PublishRecord(const CCallPeer& rSrc, const CCallPeer& rDst)
{
    using enum CCallInterfaceId::EType;
    // Only the presence of the date counts here; its value is read again by MakeRecord.
    int nSetupDay = 0;
    if (rSrc.GetProperties().GetPropertyInt(uCP_SETUP_DATE, nSetupDay) &&
        (rSrc.GetInterfaceId().GetType() == nINT_TYPE_SIP || rDst.GetInterfaceId().GetType() != nINT_TYPE_NONE))
    {
        GetEventDispatcher<CCallManagementEventDispatcher>().EvCallReleasedA(MakeRecord(rSrc, rDst));
    }
}

} // namespace

// Stamps the source whichever peer the event came from, since MakeRecord looks nowhere else.
// Up-time keeps the distances between the stamps right even if the clock is set in between.
void StampCall(CCall& rCall, unsigned uDateType, unsigned uTimeType)
{
    SetMoment(rCall.GetSrcCallPeer()->GetProperties(), uDateType, uTimeType, CTimer::GetSystemUpTimeMs());
}

// The destination gets properties but neither an interface nor a reference, so until one is added
// the release by the source alone ends the call. The returned pointer stays good while other calls
// come and go, because the vector moves only the owning pointers.
CCall* CCallTable::CreateCall(const CCallInterfaceId& rSrcId, const CCallProperties& rSrcProperties,
                              const CCallProperties& rDstProperties)
{
    JX_ASSERT(m_lock.IsLocked());
    CCall& rCall = AppendCall();

    CCallPeer& rSrc = *rCall.GetSrcCallPeer();
    rSrc.SetInterfaceId(rSrcId);
    rSrc.AddReference(rSrcId);
    rSrc.SetProperties(rSrcProperties);
    // The first numbers are kept under types of their own, so that the record can show them beside
    // whatever uCP_E164 holds at the end. They are written after SetProperties, on top of the
    // copied set.
    rSrc.GetProperties().SetPropertyStr(uCP_ORIG_CALLING_E164, rSrcProperties.GetStr(uCP_E164));
    rSrc.GetProperties().SetPropertyStr(uCP_ORIG_CALLED_E164, rDstProperties.GetStr(uCP_E164));
    // This pair is wall-clock time, unlike the up-time that StampCall writes; the two must not be
    // mixed in a calculation.
    SetMoment(rSrc.GetProperties(), uCP_DATE, uCP_TIME, CTime(true).GetMoment(true));
    rCall.GetDstCallPeer()->SetProperties(rDstProperties);

    TRACE_TABLE("CreateCall - Interface %s create call %d-%d.", rSrcId.ToString().CStr(), rCall.GetSrcCallId(),
                rCall.GetDstCallId());
    return &rCall;
}

CCall* CCallTable::GetCall(unsigned uCallId) const
{
    // Proves only that some thread has the lock, not that it is this one.
    JX_ASSERT(m_lock.IsLocked());
    const auto it =
        std::ranges::find_if(m_vecpCalls, [&](const auto& rpCall) { return rpCall->GetCallPeer(uCallId) != nullptr; });
    return it != m_vecpCalls.end() ? it->get() : nullptr;
}

CCallPeer* CCallTable::GetCallPeer(unsigned uCallId) const
{
    CCall* pCall = GetCall(uCallId);
    return pCall != nullptr ? pCall->GetCallPeer(uCallId) : nullptr;
}

CCall* CCallTable::AddRefCall(const CCallInterfaceId& rId, unsigned uCallId)
{
    TRACE_TABLE("AddRefCall - Interface %s try to add reference to call %d.", rId.ToString().CStr(), uCallId);
    CCall* pCall = GetCall(uCallId);
    if (pCall != nullptr)
    {
        TRACE_TABLE("AddRefCall - Interface %s add reference to call %d.", rId.ToString().CStr(), uCallId);
        // Needs no test for null: GetCall has chosen the call by this very lookup.
        pCall->GetCallPeer(uCallId)->AddReference(rId);
    }
    return pCall;
}

// False also means that no call has this id. The test for remaining references runs even if the
// interface held nothing. With call 7-8 held on both sides, releasing 7 leaves it in the table,
// and releasing 8 then removes it.
bool CCallTable::ReleaseCall(const CCallInterfaceId& rId, unsigned uCallId)
{
    TRACE_TABLE("ReleaseCall - Interface %s try to release call %d.", rId.ToString().CStr(), uCallId);
    CCall* pCall = GetCall(uCallId);
    if (pCall == nullptr)
    {
        return false;
    }
    TRACE_TABLE("ReleaseCall - Interface %s release call %d.", rId.ToString().CStr(), uCallId);
    const bool bWasHeld = pCall->GetCallPeer(uCallId)->RemoveReference(rId);

    if (!pCall->GetSrcCallPeer()->IsReferenced() && !pCall->GetDstCallPeer()->IsReferenced())
    {
        TRACE_TABLE("ReleaseCall - Call %d-%d released.", pCall->GetSrcCallId(), pCall->GetDstCallId());
        // Has to come before the erasure, which destroys both peers; after that pCall must not be
        // used, and bWasHeld is therefore saved earlier.
        PublishRecord(*pCall->GetSrcCallPeer(), *pCall->GetDstCallPeer());
        std::erase_if(m_vecpCalls, [&](const auto& rpCall) { return rpCall.get() == pCall; });
    }
    return bWasHeld;
}

// With calls 1-2 and 3-4, the ids 1 and 3 lead to the peers 2 and 4, and these two exchange their
// interfaces. Both are looked up before anything changes, so a failure leaves both calls as they
// were. The table itself stays the same, hence const.
bool CCallTable::SwapPartners(unsigned uCallIdA, unsigned uCallIdB) const
{
    const auto findPartner = [this](unsigned uCallId) -> CCallPeer* {
        CCall* const pCall = GetCall(uCallId);
        return pCall != nullptr && pCall->IsUp() ? pCall->GetCallPeer(pCall->GetPeerCallId(uCallId)) : nullptr;
    };
    CCallPeer* const pA = findPartner(uCallIdA);
    CCallPeer* const pB = findPartner(uCallIdB);
    if (pA == nullptr || pB == nullptr)
    {
        return false;
    }
    TRACE_TABLE("SwapPartners - Calls %d and %d change places.", pA->GetCallId(), pB->GetCallId());
    pA->SwapInterface(*pB);
    return true;
}

// uCAUSE_NONE skips the question whether the current destination hunts for the cause, but not the
// need for another one. pCall survives the AppendCall below, as the calls themselves do not move
// when the vector grows.
bool CCallTable::UseNextDestination(CCall* pCall, unsigned uCause)
{
    const CCallPeer& rCurrent = *pCall->GetDstCallPeer();
    if (!pCall->IsOtherDst() || (uCause != uCAUSE_NONE && !rCurrent.IsHuntCause(uCause)))
    {
        return false;
    }

    // Its interface has yet to let go of it, and finds it in a call of its own until then.
    if (rCurrent.IsReferenced())
    {
        *AppendCall().GetDstCallPeer() = rCurrent;
        // The source of the added call has no reference and no setup date. The last release of the
        // old destination therefore erases it, and PublishRecord stays silent.
        TRACE_TABLE("UseNextDestination - Create call to release %d", rCurrent.GetCallId());
    }
    // Must follow the copy, because rCurrent refers to the destination that the call is about to
    // leave.
    pCall->UseNextDst();
    TRACE_TABLE("UseNextDestination - Call %d-%d use new destination %s.", pCall->GetSrcCallId(), pCall->GetDstCallId(),
                pCall->GetDstCallPeer()->GetInterfaceId().ToString().CStr());
    return true;
}

void CCallTable::TraceCalls() const
{
    static constexpr char szFRAME[] = "+-------------------------------------+";
    TRACE_TABLE("%s", szFRAME);
    for (const auto& rpCall : m_vecpCalls)
    {
        TRACE_TABLE("%d-%d:", rpCall->GetSrcCallId(), rpCall->GetDstCallId());
        rpCall->SyslogCall(ePACKAGE_CALL_TABLE);
    }
    if (IsEmpty())
    {
        TRACE_TABLE("Empty");
    }
    TRACE_TABLE("%s", szFRAME);
}

// Writes to the standard output, not to the trace. The number before a call is its position from 1
// on, not an id.
void CCallTable::Print() const
{
    static constexpr char szRULE[] = "-----------------------------------";
    std::printf("%s\n-- CallTable                     --\n%s\n", szRULE, szRULE);
    std::printf("- Number of call = %zu\n", m_vecpCalls.size());
    int nPosition = 0;
    for (const auto& rpCall : m_vecpCalls)
    {
        std::printf("- Call %d:\n", ++nPosition);
        rpCall->Print("  ");
    }
    std::puts(szRULE);
}

} // namespace JxTech
