#include "CallManager/CCallManager.h"

#define TRACE_CALL(...) VornDiagnosticTrace(ePACKAGE_CALL_MANAGER, eTRACE_DEBUG, __VA_ARGS__)

namespace JxTech
{

namespace
{

using enum CCallInterfaceId::EType;

template <typename TInfo>
int KindOf(const std::unique_ptr<TInfo>& rpInfo)
{
    return rpInfo != nullptr ? rpInfo->GetType() : -1;
}

// Whether anybody behind the server or the exchange is within reach is open.
bool IsTrying(const std::unique_ptr<ICallProgressInfo>& rpInfo)
{
    const auto* const pProgressing = CallInfoAs<CCallProgressInfoProgressing>(rpInfo);
    return pProgressing != nullptr ? pProgressing->m_bTrying : CallInfoAs<CCallProgressInfoTrying>(rpInfo) != nullptr;
}

void TraceSearch(const CCall& rCall, const char* pszText, ESyslogTracesLevel eLevel = eTRACE_DEBUG)
{
    VornDiagnosticTrace(ePACKAGE_CALL_MANAGER, eLevel, "C%d-%d - FindDestination: %s", rCall.GetSrcCallId(),
                        rCall.GetDstCallId(), pszText);
}

// The members of a ring group stand together.
bool IsMember(const CCall& rCall, unsigned uDstIndex, unsigned uGroupId)
{
    const CCallPeer* pDst = rCall.GetDstCallPeer(uDstIndex);
    return uGroupId != 0 && pDst != nullptr && pDst->m_uCallGroupId == uGroupId;
}

// A destination that rings alone, or as the last of its group, decides what becomes of the call.
bool IsLastCalled(const CCall& rCall, unsigned uCallId)
{
    return uCallId == rCall.GetDstCallId() && !IsMember(rCall, 1, rCall.GetDstCallPeer()->m_uCallGroupId);
}

void RemoveDestination(CCall& rCall, unsigned uCallId)
{
    unsigned uIndex = 0;
    while (rCall.GetDstCallPeer(uIndex)->GetCallId() != uCallId)
    {
        ++uIndex;
    }
    rCall.ClearDestination(uIndex);
}

} // namespace

void CCallManager::CallSetup(unsigned uCallId)
{
    Post([=, this] { CallSetupA(uCallId); });
}

void CCallManager::CallProgress(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo)
{
    Post([=, this, pInfo = std::move(pInfo)]() mutable { CallProgressA(uCallId, std::move(pInfo)); });
}

void CCallManager::CallConnect(unsigned uCallId, std::unique_ptr<ICallConnectInfo> pInfo)
{
    Post([=, this, pInfo = std::move(pInfo)]() mutable { CallConnectA(uCallId, std::move(pInfo)); });
}

void CCallManager::CallRelease(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo)
{
    JX_ASSERT(uCause != uCAUSE_REDIRECT);
    Post([=, this, pInfo = std::move(pInfo)]() mutable {
        TRACE_CALL("C%d - CallReleaseA(%d, %d)", uCallId, uCause, KindOf(pInfo));
        ProcessRelease(uCallId, uCause, false, std::move(pInfo));
    });
}

void CCallManager::CallMessage(unsigned uCallId, std::unique_ptr<ICallMessageInfo> pInfo)
{
    Post([=, this, pInfo = std::move(pInfo)]() mutable { CallMessageA(uCallId, std::move(pInfo)); });
}

void CCallManager::CallSetupA(unsigned uCallId)
{
    TRACE_CALL("C%d - CallSetupA", uCallId);
    unsigned uCause = uCAUSE_NORMAL_UNSPECIFIED;
    CSides called;
    std::unique_ptr<ICallReleaseInfo> pRedirect;

    if (const CCallTableLock table(m_callTable); CCall* pCall = table->AddRefCall(m_ownId, uCallId))
    {
        StampCall(*pCall, uCP_SETUP_DATE, uCP_SETUP_TIME);
        uCause = FindDestination(*pCall);
        called = GetCalledSides(*pCall);
        if (uCause == uCAUSE_REDIRECT)
        {
            pRedirect = std::make_unique<CCallReleaseInfoForward>(pCall->GetDstCallPeer()->GetProperties());
        }
    }

    if (uCause != uCAUSE_NONE)
    {
        Refuse("CallSetupA", uCallId, uCause, std::move(pRedirect));
        return;
    }
    for (const SSide& rstSide : called)
    {
        SendCallSetup(rstSide);
    }
}

unsigned CCallManager::FindDestination(CCall& rCall)
{
    for (;;)
    {
        const CCallPeer& rCurrent = *rCall.GetDstCallPeer();
        const int nType = rCurrent.GetInterfaceId().GetType();
        const bool bForRouter = nType == nINT_TYPE_NONE || nType == nINT_TYPE_ROUTE || nType == nINT_TYPE_HUNT;
        if (bForRouter)
        {
            TraceSearch(rCall, "Forward call to the CallRouter");
        }
        if ((bForRouter || nType == nINT_TYPE_SIPREDIRECT) && m_pCallRouter == nullptr)
        {
            TraceSearch(rCall, "No call router", eTRACE_WARNING);
            return uCAUSE_CALL_REJECTED;
        }

        unsigned uCause = uCAUSE_NO_ROUTE; // What the caller learns when no destination follows.
        if (bForRouter)
        {
            if (!m_pCallRouter->IsThere(rCurrent.GetInterfaceId()))
            {
                TellMissing(rCall, 0);
            }
            if (!m_pCallRouter->HandleCall(&rCall))
            {
                return uCAUSE_CALL_REJECTED;
            }
        }
        else if (nType == nINT_TYPE_SIPREDIRECT)
        {
            if (m_pCallRouter->HandleCall(&rCall))
            {
                uCause = uCAUSE_REDIRECT;
            }
            else
            {
                TellMissing(rCall, 0);
            }
        }
        else
        {
            uCause = rCurrent.m_uCallGroupId == 0 ? Admit(rCall, 0) : AdmitRingGroup(rCall);
        }

        if (uCause == uCAUSE_NONE)
        {
            return uCause;
        }
        if (!m_callTable.UseNextDestination(&rCall, uCAUSE_NONE))
        {
            TraceSearch(rCall, "No more destination to try.");
            return uCause;
        }
    }
}

// Takes out the members that cannot be called. When none can, the last one stays as the destination that has failed.
unsigned CCallManager::AdmitRingGroup(CCall& rCall)
{
    const unsigned uGroupId = rCall.GetDstCallPeer()->m_uCallGroupId;
    for (unsigned uAdmitted = 0; IsMember(rCall, uAdmitted, uGroupId);)
    {
        const unsigned uCause = Admit(rCall, uAdmitted);
        if (uCause == uCAUSE_NONE)
        {
            ++uAdmitted;
        }
        else if (IsMember(rCall, 1, uGroupId))
        {
            rCall.ClearDestination(uAdmitted);
        }
        else
        {
            return uCause == uCAUSE_RESOURCE_UNAVAILABLE ? uCAUSE_CALL_REJECTED : uCause;
        }
    }
    return uCAUSE_NONE;
}

unsigned CCallManager::Admit(CCall& rCall, unsigned uDstIndex)
{
    if (!m_mapInterface.contains(rCall.GetDstCallPeer(uDstIndex)->GetInterfaceId()))
    {
        TraceSearch(rCall, "Destination interface don't exist.");
        TellMissing(rCall, uDstIndex);
        return uCAUSE_NO_ROUTE;
    }
    if (m_pPermission == nullptr)
    {
        TraceSearch(rCall, "No call permission", eTRACE_WARNING);
        return uCAUSE_NO_ROUTE;
    }
    const bool bAllowed = m_pPermission->IsCallAllowed(&rCall, uDstIndex);
    TraceSearch(rCall, bAllowed ? "Call is allowed" : "Call is not allowed");
    return bAllowed ? uCAUSE_NONE : uCAUSE_RESOURCE_UNAVAILABLE;
}

void CCallManager::TellMissing(const CCall& rCall, unsigned uDstIndex) const
{
    if (m_pPermission != nullptr)
    {
        m_pPermission->OnNoSuchDestination(rCall, uDstIndex);
    }
}

void CCallManager::CallProgressA(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo)
{
    TRACE_CALL("C%d - CallProgressA(%d)", uCallId, KindOf(pInfo));
    if (!IsTrying(pInfo))
    {
        StopHuntTimer(uCallId);
    }
    if (const CCallTableLock table(m_callTable); CCall* pCall = table->GetCall(uCallId))
    {
        StampCall(*pCall, uCP_PROGRESS_DATE, uCP_PROGRESS_TIME);
    }
    Observe(&ICallObserver::OnCallProgress, uCallId);

    const SSide stOther = FindOtherSide(uCallId);
    if (stOther.m_pInterface == nullptr)
    {
        Refuse("CallProgressA", uCallId, uCAUSE_NORMAL_UNSPECIFIED);
        return;
    }
    TRACE_CALL("C%d - Send CallProgressA(%d)", stOther.m_uCallId, KindOf(pInfo));
    stOther.m_pInterface->CallProgress(stOther.m_uCallId, std::move(pInfo));
}

void CCallManager::CallConnectA(unsigned uCallId, std::unique_ptr<ICallConnectInfo> pInfo)
{
    TRACE_CALL("C%d - CallConnectA(%d)", uCallId, KindOf(pInfo));
    StopHuntTimer(uCallId);
    CSides ringing;
    if (const CCallTableLock table(m_callTable); CCall* pCall = table->GetCall(uCallId))
    {
        StampCall(*pCall, uCP_CONNECT_DATE, uCP_CONNECT_TIME);
        // Once the caller has hung up, all members have been told already.
        if (pCall->GetDstCallPeer()->m_uCallGroupId != 0 && IsUp(*pCall))
        {
            ringing = GetCalledSides(*pCall);
        }
    }
    for (const SSide& rstMember : ringing)
    {
        if (rstMember.m_uCallId != uCallId)
        {
            SendCallRelease(rstMember, uCAUSE_NORMAL_CLEARING);
        }
    }
    Observe(&ICallObserver::OnCallConnect, uCallId);

    const SSide stOther = FindOtherSide(uCallId);
    if (stOther.m_pInterface == nullptr)
    {
        Refuse("CallConnectA", uCallId, uCAUSE_NORMAL_UNSPECIFIED);
        return;
    }
    if (const CCallTableLock table(m_callTable); CCall* pCall = table->GetCall(uCallId))
    {
        if (IsUp(*pCall))
        {
            pCall->ClearAllOtherDst(uCallId);
        }
    }
    TRACE_CALL("C%d - Send CallConnectA(%d)", stOther.m_uCallId, KindOf(pInfo));
    stOther.m_pInterface->CallConnect(stOther.m_uCallId, std::move(pInfo));
}

void CCallManager::CallMessageA(unsigned uCallId, std::unique_ptr<ICallMessageInfo> pInfo)
{
    TRACE_CALL("C%d - CallMessageA(%d)", uCallId, KindOf(pInfo));
    if (CallInfoAs<CCallMessageInfoDisconnect>(pInfo) != nullptr)
    {
        StopHuntTimer(uCallId); // The caller may be listening to why he is refused.
        const CCallTableLock table(m_callTable);
        if (CCall* const pCall = table->GetCall(uCallId); pCall != nullptr && uCallId == pCall->GetSrcCallId())
        {
            pCall->m_bHungUp = true;
        }
    }
    const SSide stOther = FindOtherSide(uCallId);
    if (stOther.m_pInterface == nullptr)
    {
        Refuse("CallMessageA", uCallId, uCAUSE_NORMAL_UNSPECIFIED);
        return;
    }
    TRACE_CALL("C%d - Send CallMessageA(%d)", stOther.m_uCallId, KindOf(pInfo));
    stOther.m_pInterface->CallMessage(stOther.m_uCallId, std::move(pInfo));
}

void CCallManager::OnHuntTimeout(unsigned uCallId)
{
    TRACE_CALL("C%d - Timeout", uCallId);
    if (const CCallTableLock table(m_callTable); CCall* pCall = table->GetCall(uCallId))
    {
        if (!pCall->PutOffDst(uCallId))
        {
            return;
        }
    }
    if (ICallInterface* pInterface = FindSide(uCallId).m_pInterface)
    {
        TRACE_CALL("C%d - Send CallReleaseA(%d) Timeout", uCallId, uCAUSE_NORMAL_CLEARING);
        pInterface->CallRelease(uCallId, uCAUSE_NORMAL_CLEARING, nullptr);
    }
    ProcessRelease(uCallId, uCAUSE_NO_USER_RESPONDING, true, nullptr);
}

void CCallManager::ProcessRelease(unsigned uCallId, unsigned uCause, bool bTimeout,
                                  std::unique_ptr<ICallReleaseInfo> pInfo)
{
    StopHuntTimer(uCallId);
    Observe(&ICallObserver::OnCallRelease, uCallId);

    CSides toCall;
    CSides toRelease;
    if (const CCallTableLock table(m_callTable); CCall* pCall = table->GetCall(uCallId))
    {
        StampCall(*pCall, uCP_DISCONNECT_DATE, uCP_DISCONNECT_TIME);
        pCall->GetSrcCallPeer()->GetProperties().SetPropertyInt(uCP_DISCONNECT_REASON, static_cast<int>(uCause));

        if (uCallId == pCall->GetSrcCallId())
        {
            toRelease = GetCalledSides(*pCall);
        }
        else if (!IsLastCalled(*pCall, uCallId))
        {
            if (IsUp(*pCall))
            {
                RemoveDestination(*pCall, uCallId); // The others ring on.
            }
        }
        else if (Hunt(*pCall, bTimeout ? uCAUSE_NONE : uCause) || ForwardToPhone(*pCall, pInfo))
        {
            toCall = GetCalledSides(*pCall);
        }
        else
        {
            toRelease = {GetSide(pCall->GetSrcCallPeer())};
        }

        if (!toRelease.empty())
        {
            table->ReleaseCall(m_ownId, pCall->GetSrcCallId());
        }
    }

    for (const SSide& rstSide : toCall)
    {
        SendCallSetup(rstSide);
    }
    if (toRelease.size() > 1 && !JX_ASSERT(pInfo == nullptr))
    {
        pInfo = nullptr;
    }
    for (const SSide& rstSide : toRelease)
    {
        SendCallRelease(rstSide, uCause, std::move(pInfo));
    }
}

bool CCallManager::Hunt(CCall& rCall, unsigned uCause)
{
    return IsCallerWaiting(rCall) && m_callTable.UseNextDestination(&rCall, uCause) &&
           FindDestination(rCall) == uCAUSE_NONE;
}

// A phone may be forwarded to a colleague, whose number means nothing to the server of a caller from outside. So he is
// led there as if he had called it himself, and is sent only to numbers that are none of the unit's phones.
bool CCallManager::ForwardToPhone(CCall& rCall, std::unique_ptr<ICallReleaseInfo>& rpInfo)
{
    const auto* const pForward = CallInfoAs<CCallReleaseInfoForward>(rpInfo);
    if (pForward == nullptr || m_pCallRouter == nullptr || !IsCallerWaiting(rCall))
    {
        return false;
    }
    const CCallProperties& rTarget = pForward->GetDstProperties();
    const CString strNumber = rTarget.GetStr(uCP_E164);
    if (!rTarget.GetStr(uCP_HOST).IsEmpty() || !m_pCallRouter->IsNumberOfPhone(rCall, strNumber))
    {
        return false;
    }
    if (rCall.NoteForwarder()) // If not, the next member of the hunt is called.
    {
        CCallPeer& rNext = *rCall.InsertDst(nullptr);
        rNext.GetProperties().SetPropertyStr(uCP_E164, strNumber);
        rNext.GetProperties().SetPropertyStr(uCP_USER, strNumber);
    }
    rpInfo = nullptr; // Nor is he sent there when the colleague cannot be called.
    return m_callTable.UseNextDestination(&rCall, uCAUSE_NONE) && FindDestination(rCall) == uCAUSE_NONE;
}

CCallManager::SSide CCallManager::GetSide(const CCallPeer* pPeer) const
{
    if (pPeer == nullptr)
    {
        return {};
    }
    const auto it = m_mapInterface.find(pPeer->GetInterfaceId());
    return {pPeer->GetCallId(), it != m_mapInterface.end() ? it->second : nullptr, pPeer->GetHuntTimeoutMs()};
}

CCallManager::CSides CCallManager::GetCalledSides(const CCall& rCall) const
{
    CSides sides{GetSide(rCall.GetDstCallPeer())};
    for (unsigned u = 1; IsMember(rCall, u, rCall.GetDstCallPeer()->m_uCallGroupId); ++u)
    {
        sides.push_back(GetSide(rCall.GetDstCallPeer(u)));
    }
    return sides;
}

CCallManager::SSide CCallManager::FindSide(unsigned uCallId)
{
    const CCallTableLock table(m_callTable);
    return GetSide(table->GetCallPeer(uCallId));
}

CCallManager::SSide CCallManager::FindOtherSide(unsigned uCallId)
{
    const CCallTableLock table(m_callTable);
    CCall* pCall = table->GetCall(uCallId);
    return GetSide(pCall != nullptr ? pCall->GetCallPeer(pCall->GetPeerCallId(uCallId)) : nullptr);
}

// FindDestination has just found the interface, and only this thread takes one out.
void CCallManager::SendCallSetup(const SSide& rstSide)
{
    if (rstSide.m_uHuntTimeoutMs != 0)
    {
        TRACE_CALL("C%d - Allow %d ms to handle the call", rstSide.m_uCallId, rstSide.m_uHuntTimeoutMs);
        m_pITimerService->StartTimer(this, rstSide.m_uCallId, rstSide.m_uHuntTimeoutMs, nullptr, ITimerService::eONCE);
    }
    TRACE_CALL("C%d - Send CallSetupA", rstSide.m_uCallId);
    Observe(&ICallObserver::OnCallSetup, rstSide.m_uCallId);
    rstSide.m_pInterface->CallSetup(rstSide.m_uCallId);
}

void CCallManager::SendCallRelease(const SSide& rstSide, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo)
{
    StopHuntTimer(rstSide.m_uCallId);
    if (rstSide.m_pInterface != nullptr)
    {
        TRACE_CALL("C%d - Send CallReleaseA(%d)", rstSide.m_uCallId, uCause);
        rstSide.m_pInterface->CallRelease(rstSide.m_uCallId, uCause, std::move(pInfo));
    }
}

// Answers an event that cannot go anywhere: the call is over for its sender.
void CCallManager::Refuse(const char* pszEvent, unsigned uCallId, unsigned uCause,
                          std::unique_ptr<ICallReleaseInfo> pInfo)
{
    TRACE_CALL("C%d - %s: Release call with code %d.", uCallId, pszEvent, uCause);
    SSide stSender;
    if (const CCallTableLock table(m_callTable); CCall* pCall = table->GetCall(uCallId))
    {
        stSender = GetSide(pCall->GetCallPeer(uCallId));
        table->ReleaseCall(m_ownId, pCall->GetSrcCallId());
    }
    SendCallRelease(stSender, uCause, std::move(pInfo));
}

void CCallManager::StopHuntTimer(unsigned uCallId)
{
    if (uCallId != uTIMER_WATCHDOG)
    {
        StopTimer(uCallId);
    }
}

void CCallManager::Observe(void (ICallObserver::*pfnEvent)(unsigned), unsigned uCallId)
{
    if (m_pObserver != nullptr)
    {
        (m_pObserver->*pfnEvent)(uCallId);
    }
}

} // namespace JxTech
