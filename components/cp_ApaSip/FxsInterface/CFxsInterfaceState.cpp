#include "FxsInterface/CFxsInterfaceState.h"

#include "Time/CTime.h"

namespace JxTech
{

namespace
{

// What a telephone's display can take.
constexpr size_t uMAX_NUMBER_SIZE = 20;
constexpr size_t uMAX_NAME_SIZE = 50;
constexpr char szPRIVATE_NUMBER[] = "P";

// Sets the mark, and tells whether it was there.
bool ExchangeMark(CCallPeer& rPeer, ECallPropertyType eMark)
{
    const bool bWasSet = rPeer.GetProperties().GetInt(eMark) != 0;
    rPeer.GetProperties().SetPropertyInt(eMark, 1);
    return bWasSet;
}

} // namespace

const CFxsInterfaceState::SCallLimits CFxsInterfaceState::ms_stNO_CALL{};
const CFxsInterfaceState::SCallLimits CFxsInterfaceState::ms_stONE_ACTIVE{.m_uActive = 1};
const CFxsInterfaceState::SCallLimits CFxsInterfaceState::ms_stTWO_ACTIVE{.m_uActive = 2};
const CFxsInterfaceState::SCallLimits CFxsInterfaceState::ms_stONE_HELD{.m_uHold = 1};
const CFxsInterfaceState::SCallLimits CFxsInterfaceState::ms_stTWO_HELD{.m_uHold = 2};
const CFxsInterfaceState::SCallLimits CFxsInterfaceState::ms_stACTIVE_AND_HELD{.m_uActive = 1, .m_uHold = 1};

void CFxsInterfaceState::Settle(const SCallLimits& rstLimits, CFxsInterfaceContext::ELineMode eMode) const
{
    ValidateCalls(rstLimits);
    m_rContext.SetLineMode(eMode);
}

void CFxsInterfaceState::ValidateCalls(const SCallLimits& rstLimits) const
{
    const unsigned uActive = std::min({GetNbrOfActive(), rstLimits.m_uActive, rstLimits.m_uTotal});
    const unsigned uHold = std::min({GetNbrOfHold(), rstLimits.m_uHold, rstLimits.m_uTotal - uActive});
    const unsigned uUnanswered = std::min(rstLimits.m_uUnanswered, rstLimits.m_uTotal - uActive - uHold);

    const auto keep = [this](CCallsStates::EState eList, unsigned uKept, unsigned uCause) {
        while (const unsigned uCallId = Calls().GetCall(eList, uKept))
        {
            TerminateCallA(uCallId, uCause);
        }
    };
    keep(CCallsStates::eUNANSWERED, uUnanswered, uCAUSE_USER_BUSY);
    keep(CCallsStates::eACTIVE, uActive, uCAUSE_NORMAL_CLEARING);
    keep(CCallsStates::eHOLD, uHold, uCAUSE_NORMAL_CLEARING);

    if (m_rContext.m_bCallWaiting && Calls().GetNbrOfCall() < 2)
    {
        m_rContext.m_bCallWaiting = false;
        LineTrace(eTRACE_DEBUG, "%s - Reset the call waiting flag.");
    }
}

void CFxsInterfaceState::UserInterfaceFault(const char* pszReason) const
{
    LineTrace(eTRACE_ERROR, "%s - User interface fault. The reason is:%s.", pszReason);
    JX_ASSERT(false);
    ValidateCalls(ms_stNO_CALL);
    TransitionTo(eFXS_ROOT);
}

void CFxsInterfaceState::GoToConversation() const
{
    TransitionTo(GetNbrOfHold() > 0 ? eFXS_CONNECTED_SECONDCALL : eFXS_CONNECTED_CALL);
}

void CFxsInterfaceState::GoToHeldCall() const
{
    TransitionTo(GetNbrOfHold() > 0 ? eFXS_CONNECTED_UNHOLDING : eFXS_TERM_COMPLEX);
}

bool CFxsInterfaceState::Require(bool bCallsAreThere, EFxsState eOtherwise) const
{
    if (!JX_ASSERT_MSG(bCallsAreThere, GetDisplayName()))
    {
        TransitionTo(eOtherwise);
    }
    return bCallsAreThere;
}

bool CFxsInterfaceState::IsFor(unsigned uCallId, std::initializer_list<unsigned> expected, const char* pszEvent) const
{
    if (uCallId != uNO_CALL && std::ranges::count(expected, uCallId) != 0)
    {
        return true;
    }
    SyslogUnexpectedCalls(uCallId, pszEvent);
    return false;
}

void CFxsInterfaceState::SyslogUnexpectedCalls(unsigned uCallId, const char* pszEvent) const
{
    if (!Calls().IsCallExist(uCallId))
    {
        TraceUnexpectedCall(uCallId, pszEvent, Calls().GetAllCalls());
    }
}

bool CFxsInterfaceState::TakeRelease(unsigned uCallId, std::initializer_list<unsigned> expected) const
{
    return IsFor(uCallId, expected, "CallRelease") && Calls().RemoveCall(uCallId);
}

unsigned CFxsInterfaceState::CreateCall(const CCallProperties& rCalled, ECallCompletionAction eAction,
                                        const CCallInterfaceId* pDestination) const
{
    CCallProperties calling;
    m_rContext.m_pFxsProvision->GetCallerIdentityProperties(m_rContext.m_id, calling);
    if (eAction != eCC_ACTION_NONE)
    {
        calling.SetPropertyInt(uCP_CC_ACTION, eAction);
    }
    const unsigned uCallId = PlaceCall(std::move(calling), rCalled, pDestination);
    Calls().AddCall(uCallId, CCallsStates::eACTIVE);
    m_rContext.m_bMarkedCall = rCalled.GetInt(uCP_EF) == 1;
    m_rContext.m_lastCallProperties = rCalled;
    return uCallId;
}

bool CFxsInterfaceState::NewIncommingCall(unsigned uCallId) const
{
    if (!AddRefCall(uCallId))
    {
        LineTrace(eTRACE_DEBUG, "%s - State %s - Cannot create the new call %d. It doesn't exist.", GetDisplayName(),
                  uCallId);
        return false;
    }
    return Calls().AddCall(uCallId, CCallsStates::eUNANSWERED);
}

void CFxsInterfaceState::RingNewUnansweredCall(bool bProgressing) const
{
    const auto wasReported = [this](unsigned uCallId) {
        const CCallTableLock table = m_rContext.LockCallTable();
        CCallPeer* const pPeer = table->GetCallPeer(uCallId);
        if (pPeer == nullptr) // Another member of the ring group may have answered.
        {
            LineTrace(eTRACE_ERROR, "%s  - Cannot ring the call %d because is not present.", uCallId);
            return false;
        }
        return ExchangeMark(*pPeer, uCP_RINGING_REPORTED);
    };

    for (unsigned uIndex = 0; const unsigned uCallId = Calls().GetCall(CCallsStates::eUNANSWERED, uIndex); ++uIndex)
    {
        if (wasReported(uCallId))
        {
            continue;
        }
        bProgressing
            ? SendCallProgressA(uCallId, std::make_unique<CCallProgressInfoProgressing>(true))
            : SendCallProgressA(uCallId, std::make_unique<CCallProgressInfoRinging>(false, GetNbrOfActive() > 0));
    }
}

void CFxsInterfaceState::AcceptCallA(unsigned uCallId) const
{
    SendCallConnectA(uCallId);
    Calls().SetActive(uCallId);
}

void CFxsInterfaceState::TerminateCallA(unsigned uCallId, unsigned uCause,
                                        std::unique_ptr<ICallReleaseInfo> pInfo) const
{
    ReleaseCall(uCallId, uCause, std::move(pInfo));
    m_rContext.ForgetCall(uCallId);
}

void CFxsInterfaceState::TerminateActiveCalls() const
{
    while (GetNbrOfActive() > 0)
    {
        TerminateCallA(GetFirstActiveId());
    }
}

void CFxsInterfaceState::HoldCallA(unsigned uCallId) const
{
    ServiceNotification(eNOTIFY_CALL_HOLD, uCallId);
    SendCallMessageA<CCallMessageInfoHold>(uCallId);
}

void CFxsInterfaceState::UnholdCallA(unsigned uCallId) const
{
    if (std::exchange(m_rContext.m_uResumingId, uCallId) != uCallId)
    {
        ServiceNotification(eNOTIFY_CALL_UNHOLD, uCallId);
        SendCallMessageA<CCallMessageInfoResume>(uCallId);
    }
}

void CFxsInterfaceState::GiveUpHolding(unsigned uCallId) const
{
    LineTrace(eTRACE_ERROR, "%s - Don't receive hold result in allowed time. Release call %d.", uCallId);
    TerminateCallA(uCallId);
}

void CFxsInterfaceState::RequestTransfer(IFxsInterfaceMgr::ENotification eKind, unsigned uFirstId, unsigned uSecondId,
                                         EFxsState eState) const
{
    ServiceNotification(eKind, uFirstId, uSecondId);
    TransitionTo(eState);
}

bool CFxsInterfaceState::ForwardUnconditional(unsigned uCallId) const
{
    return Forward(uCallId, uCAUSE_CALL_REJECTED, eSERVICE_FORWARD_UNCONDITIONAL, CCallProperties::eREASON_CFU,
                   eNOTIFY_FORWARD_UNCONDITIONAL);
}

bool CFxsInterfaceState::ForwardOnBusy(unsigned uCallId, unsigned uCause) const
{
    return Forward(uCallId, uCause, eSERVICE_FORWARD_ON_BUSY, CCallProperties::eREASON_CFB, eNOTIFY_FORWARD_ON_BUSY);
}

bool CFxsInterfaceState::ForwardOnNoAnswer(unsigned uCallId, unsigned uCause) const
{
    return Forward(uCallId, uCause, eSERVICE_FORWARD_NO_ANSWER, CCallProperties::eREASON_CFNR,
                   eNOTIFY_FORWARD_NO_ANSWER);
}

bool CFxsInterfaceState::Forward(unsigned uCallId, unsigned uCause, ICallServicesProvision::EService eService,
                                 CCallProperties::EReason eReason, IFxsInterfaceMgr::ENotification eNotification) const
{
    if (!JX_ASSERT(uCallId != uNO_CALL) || !m_rContext.IsServiceEnabled(eService))
    {
        return false;
    }
    CCallProperties target;
    m_rContext.m_pCallServicesProvision->GetServiceTarget(m_rContext.m_id, eService, target);
    target.SetPropertyInt(uCP_LAST_DIV_REASON, eReason);
    ServiceNotification(eNotification, uCallId, 0, &target);
    TerminateCallA(uCallId, uCause, std::make_unique<CCallReleaseInfoForward>(target));
    return true;
}

void CFxsInterfaceState::RefuseAsBusy(unsigned uCallId) const
{
    if (!ForwardOnBusy(uCallId, uCAUSE_USER_BUSY))
    {
        TerminateCallA(uCallId, uCAUSE_USER_BUSY);
    }
}

void CFxsInterfaceState::StartAnswerTimer() const
{
    const unsigned uForwardMs = m_rContext.m_pCallServicesProvision->GetTimeout(
        m_rContext.m_id, ICallServicesProvision::eTIMEOUT_FORWARD_NO_ANSWER);
    const unsigned uCancelMs = Services().m_uAutoCancelTimeoutMs;

    // With nothing else to wait for, the forwarding may yet be switched on while the telephone rings.
    if (uForwardMs != 0 &&
        (uCancelMs == 0 || (uForwardMs <= uCancelMs && m_rContext.IsServiceEnabled(eSERVICE_FORWARD_NO_ANSWER))))
    {
        StartTimer(eTIMER_NO_ANSWER, uForwardMs);
    }
    else if (uCancelMs != 0)
    {
        StartTimer(eTIMER_AUTO_CANCEL, uCancelMs);
    }
}

void CFxsInterfaceState::StopAnswerTimer() const
{
    StopTimer(eTIMER_NO_ANSWER);
    StopTimer(eTIMER_AUTO_CANCEL);
}

bool CFxsInterfaceState::OnAnswerTimer(unsigned uTimer) const
{
    const unsigned uCallId = GetFirstUnansweredId();
    if (uTimer == eTIMER_NO_ANSWER)
    {
        return ForwardOnNoAnswer(uCallId, uCAUSE_NO_USER_RESPONDING);
    }
    ServiceNotification(eNOTIFY_AUTO_CANCEL_TIMEOUT, uCallId);
    TerminateCallA(uCallId, uCAUSE_NO_ANSWER);
    return true;
}

CCallerIdInfo CFxsInterfaceState::GetCallerId(unsigned uCallId) const
{
    bool bWasShown = false;
    const CCallProperties caller = WithCall(uCallId, "Unable to get calling information", [&](CCall& rCall) {
        bWasShown = ExchangeMark(*rCall.GetCallPeer(uCallId), uCP_CALLER_ID_SHOWN);
        return rCall.GetSrcCallPeer()->GetProperties();
    });
    if (bWasShown)
    {
        return {};
    }
    const bool bIsPrivate = caller.GetInt(uCP_PI) != CCallProperties::ePI_ALLOWED;
    return MakeCallerId(bIsPrivate ? szPRIVATE_NUMBER : caller.GetStr(uCP_E164), caller.GetStr(uCP_NAME));
}

CCallerIdInfo CFxsInterfaceState::MakeCallerId(const CString& rstrNumber, const CString& rstrName) const
{
    const CString strName = rstrNumber == szPRIVATE_NUMBER
                                ? m_rContext.m_pFxsProvision->GetPrivateCallingPartyName(m_rContext.m_id)
                                : rstrName;

    CCallerIdInfo callerId;
    callerId.SetName(CString(strName.View().substr(0, uMAX_NAME_SIZE)));
    callerId.SetNumber(CString(rstrNumber.View().substr(0, uMAX_NUMBER_SIZE)));
    // Phones set their own clock by it: none is better than a wrong one.
    if (uint16_t uYear, uMonth, uDay, uHour, uMinute, uSecond, uMillisecond;
        CTime(true).GetDateAndTime(uYear, uMonth, uDay, uHour, uMinute, uSecond, uMillisecond, false))
    {
        callerId.SetTime(uMonth, uDay, uHour, uMinute);
    }
    return callerId;
}

std::optional<SCallToComplete> CFxsInterfaceState::DescribeForCompletion(unsigned uCallId, const char* pszUnable) const
{
    return WithCall(uCallId, pszUnable, [this](const CCall& rCall) {
        return std::optional(SCallToComplete{.m_source = m_rContext.m_id,
                                             .m_sourceFinal = rCall.GetSrcCallPeer()->GetProperties(),
                                             .m_destination = rCall.GetDstCallPeer()->GetInterfaceId(),
                                             .m_destinationRequested = m_rContext.m_lastCallProperties,
                                             .m_destinationFinal = rCall.GetDstCallPeer()->GetProperties()});
    });
}

CFxsInterfaceState::ECallCompletionAction CFxsInterfaceState::GetCallCompletionAction(unsigned uCallId) const
{
    return WithCall(uCallId, "GetCallCompletionAction - Unable to get call completion type", [=](CCall& rCall) {
        return static_cast<ECallCompletionAction>(rCall.GetCallPeer(uCallId)->GetProperties().GetInt(uCP_CC_ACTION));
    });
}

CFxsInterfaceState::ECallProgression CFxsInterfaceState::GetCallProgressionFlag(unsigned uCallId) const
{
    return WithCall(uCallId, "GetCallProgressionFlag - Unable to get call progression information", [=](CCall& rCall) {
        return static_cast<ECallProgression>(rCall.GetCallPeer(uCallId)->GetProperties().GetInt(uCP_CC_PROGRESSION));
    });
}

void CFxsInterfaceState::ResetCallCompletionActivation() const
{
    m_rContext.m_stCallCompletionBusySubscriber.reset();
    m_rContext.m_stCallCompletionNoReply.reset();
}

void CFxsInterfaceState::CallCompletionPollingResult(EPollCallCompletionResult eResult) const
{
    const auto stPolled = std::exchange(m_rContext.m_stCallCompletionToPoll, std::nullopt);
    if (!JX_ASSERT(stPolled))
    {
        LineTrace(eTRACE_ERROR, "%s - No call completion to poll.");
        return;
    }
    m_rContext.m_pFxsInterfaceMgr->PollCallCompletionResultA(m_rContext.m_id, stPolled->m_uId, eResult);
}

void CFxsInterfaceState::EndCallCompletion(std::optional<CFxsInterfaceContext::SCallCompletionExecution>& rstCompletion,
                                           ECallCompletionEnd eEnd) const
{
    if (rstCompletion)
    {
        m_rContext.m_pFxsInterfaceMgr->CallCompletionResultA(m_rContext.m_id, rstCompletion->m_uId, eEnd);
        rstCompletion.reset();
    }
}

bool CFxsInterfaceState::MayUse(bool SServices::*pbService) const
{
    return Services().*pbService && !(m_rContext.m_bMarkedCall && Services().m_bNoneInMarkedCall);
}

void CFxsInterfaceState::ServiceNotification(IFxsInterfaceMgr::ENotification eNotification, unsigned uFirst,
                                             unsigned uSecond, const CCallProperties* pDestination) const
{
    m_rContext.m_pFxsInterfaceMgr->ServiceNotificationA(m_rContext.m_id, eNotification, uFirst, uSecond, pDestination);
}

void CFxsInterfaceState::ActivateBypass(bool bActivate) const
{
    if (m_rContext.m_spBypass)
    {
        LineTrace(eTRACE_INFO, "%s  - %s bypass.", bActivate ? "Activate" : "Deactivate");
        m_rContext.m_spBypass->ActivateBypass(bActivate);
    }
}

} // namespace JxTech
