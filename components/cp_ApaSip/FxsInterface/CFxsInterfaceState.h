#pragma once

#include "AnalogLine/CAnalogLineState.h"
#include "FxsInterface/CFxsInterfaceContext.h"

namespace JxTech
{

// A state of a telephone (their tree is in FxsStates.h): the events that only a telephone has, and what its states
// have in common.
class CFxsInterfaceState : public CAnalogLineState
{
    using Self = CFxsInterfaceState;

public:
    using EFlashCommand = CFlashEventMgr::EFlashCommand;
    using EServiceCode = ICallServicesProvision::EConfigRuleType;

    enum ETimer : unsigned
    {
        eTIMER_STARTING,
        eTIMER_DISCONNECT_SIGNAL,
        eTIMER_DISCONNECT_TONE,
        eTIMER_DTMF_PAUSE,
        eTIMER_CALLEE_HANGUP,
        eTIMER_TRANSFER,
        eTIMER_NO_ANSWER,
        eTIMER_CHANNEL_RETRY,
        eTIMER_HOLD_ANSWER,
        eTIMER_VMWI_UPDATE,
        eTIMER_VMWI_END,
        eTIMER_DISABLED_SETTLE,
        eTIMER_BYPASS_UNUSED,
        eTIMER_CC_RINGING,
        eTIMER_CC_POLLING,
        eTIMER_CC_RETRY,
        eTIMER_AUTO_CANCEL,
        eTIMER_RESUME_AGAIN,
        eTIMER_OF_COMMAND_DIGITS = 18 // And all above.
    };

    // What the line notes on its own peer of a call.
    static constexpr ECallPropertyType uCP_CALLER_ID_SHOWN = uCP_FXS_INT1;
    static constexpr ECallPropertyType uCP_RINGING_REPORTED = uCP_FXS_INT2;
    static constexpr ECallPropertyType uCP_REMOTE_HOLD = uCP_FXS_INT3;
    static constexpr ECallPropertyType uCP_CC_ACTION = uCP_FXS_INT4;
    static constexpr ECallPropertyType uCP_CC_PROGRESSION = uCP_FXS_INT5;

    CFxsInterfaceState(CFxsInterfaceContext& rContext, EFxsState eState)
        : CAnalogLineState(rContext, eState), m_rContext(rContext)
    {
    }

    // From the telephone.
    virtual void OnHook() { PassUp(__func__, &Self::OnHook); }
    virtual void OffHook() { PassUp(__func__, &Self::OffHook); }
    virtual void Flash(EFlashCommand eFlashCommand) { PassUp(__func__, &Self::Flash, eFlashCommand); }
    virtual void Dtmf(char cDigit) { PassUp(__func__, &Self::Dtmf, cDigit); }
    virtual void CallerIdTerminated() { PassUp(__func__, &Self::CallerIdTerminated); }
    virtual void VmwiTerminated(bool bSuccess) { PassUp(__func__, &Self::VmwiTerminated, bSuccess); }
    // A service code. Unless it is the last, a number to call follows.
    virtual void Config(EServiceCode eCode, const std::optional<CCallProperties>& rTarget, bool bLast)
    {
        PassUp(__func__, &Self::Config, eCode, rTarget, bLast);
    }

    // From the unit. What they are about is in the context.
    virtual void UpdateMwi() { PassUp(__func__, &Self::UpdateMwi); }
    virtual void ExecuteCallCompletion() { PassUp(__func__, &Self::ExecuteCallCompletion); }
    virtual void PollCallCompletion() { PassUp(__func__, &Self::PollCallCompletion); }
    virtual void CancelCallCompletion() { PassUp(__func__, &Self::CancelCallCompletion); }
    virtual void BypassInUse(bool bInUse) { PassUp(__func__, &Self::BypassInUse, bInUse); }

    // From the far end of a call.
    virtual void CallHoldResult(unsigned uCallId, bool bOk) { PassUp(__func__, &Self::CallHoldResult, uCallId, bOk); }
    virtual void CallUnholdResult(unsigned uCallId, bool bOk)
    {
        PassUp(__func__, &Self::CallUnholdResult, uCallId, bOk);
    }
    virtual void CallTransferResult(unsigned uCallId, bool bOk)
    {
        PassUp(__func__, &Self::CallTransferResult, uCallId, bOk);
    }
    virtual void ConferenceCommandResult(unsigned uCallId, bool bOk)
    {
        PassUp(__func__, &Self::ConferenceCommandResult, uCallId, bOk);
    }
    virtual void CallWaitingToneRelay(unsigned uCallId, bool bPlay, const CString& rstrNumber, const CString& rstrName)
    {
        PassUp(__func__, &Self::CallWaitingToneRelay, uCallId, bPlay, rstrNumber, rstrName);
    }

protected:
    using enum CFxsInterfaceContext::ELineMode;
    using enum CFlashEventMgr::EFlashCommand;
    using enum IFxsInterfaceMgr::ENotification;
    using enum ICallServicesProvision::EService;
    using SServices = CFxsInterfaceContext::SServices;

    // Why the line has placed a call.
    enum ECallCompletionAction
    {
        eCC_ACTION_NONE,
        eCC_ACTION_EXECUTE,
        eCC_ACTION_POLL
    };

    // How far a call for a completion has come while nobody was listening.
    enum ECallProgression
    {
        ePROGRESSION_NONE,
        ePROGRESSION_CONNECTED,
        ePROGRESSION_RINGING,
        ePROGRESSION_RINGING_WITH_STREAM,
        ePROGRESSION_PROGRESSING
    };

    // How many calls a state has room for. The active ones come first, then the held, and of each the oldest.
    struct SCallLimits
    {
        unsigned m_uUnanswered = 0;
        unsigned m_uActive = 0;
        unsigned m_uHold = 0;
        unsigned m_uTotal = m_uUnanswered + m_uActive + m_uHold;
    };
    static const SCallLimits ms_stNO_CALL, ms_stONE_ACTIVE, ms_stTWO_ACTIVE, ms_stONE_HELD, ms_stTWO_HELD,
        ms_stACTIVE_AND_HELD;

    static constexpr unsigned uHOLD_ANSWER_MS = 60'000;

    // What most states begin with: they release the calls that they have no room for, and set the line.
    void Settle(const SCallLimits& rstLimits, CFxsInterfaceContext::ELineMode eMode) const;
    void ValidateCalls(const SCallLimits& rstLimits) const;
    void UserInterfaceFault(const char* pszReason) const; // Starts the line anew.

    // Where the line goes on with the calls that are left.
    void GoToConversation() const; // For a line with an active call.
    void GoToHeldCall() const;     // For one without.
    bool Require(bool bCallsAreThere, EFxsState eOtherwise = eFXS_TERM_COMPLEX) const;

    // uNO_CALL when there is no such call.
    unsigned GetFirstUnansweredId() const { return Calls().GetCall(CCallsStates::eUNANSWERED, 0); }
    unsigned GetFirstActiveId() const { return Calls().GetCall(CCallsStates::eACTIVE, 0); }
    unsigned GetSecondActiveId() const { return Calls().GetCall(CCallsStates::eACTIVE, 1); }
    unsigned GetFirstHoldId() const { return Calls().GetCall(CCallsStates::eHOLD, 0); }
    unsigned GetSecondHoldId() const { return Calls().GetCall(CCallsStates::eHOLD, 1); }
    unsigned GetNbrOfUnanswered() const { return Calls().GetNbrOfCall(CCallsStates::eUNANSWERED); }
    unsigned GetNbrOfActive() const { return Calls().GetNbrOfCall(CCallsStates::eACTIVE); }
    unsigned GetNbrOfHold() const { return Calls().GetNbrOfCall(CCallsStates::eHOLD); }
    CCallsStates& Calls() const { return m_rContext.m_calls; }

    // Whether an event is for one of these calls. One for a call that the line does not know is traced.
    bool IsFor(unsigned uCallId, std::initializer_list<unsigned> expected, const char* pszEvent) const;
    void SyslogUnexpectedCalls(unsigned uCallId, const char* pszEvent) const;
    // The same for a release; the call then leaves the lists, so that the next state does not count it.
    bool TakeRelease(unsigned uCallId, std::initializer_list<unsigned> expected) const;

    unsigned CreateCall(const CCallProperties& rCalled, ECallCompletionAction eAction = eCC_ACTION_NONE,
                        const CCallInterfaceId* pDestination = nullptr) const;
    bool NewIncommingCall(unsigned uCallId) const;
    void RingNewUnansweredCall(bool bProgressing) const; // Tells each caller once.
    void AcceptCallA(unsigned uCallId) const;
    void TerminateCallA(unsigned uCallId, unsigned uCause = uCAUSE_NORMAL_CLEARING,
                        std::unique_ptr<ICallReleaseInfo> pInfo = nullptr) const;
    void TerminateActiveCalls() const;
    void HoldCallA(unsigned uCallId) const;
    void UnholdCallA(unsigned uCallId) const;   // Not again before it has answered: that would be refused.
    void GiveUpHolding(unsigned uCallId) const; // When no answer has come.
    void RequestTransfer(IFxsInterfaceMgr::ENotification eKind, unsigned uFirstId, unsigned uSecondId,
                         EFxsState eState = eFXS_TRANSFERING) const;

    // True: the service is on, and the call has been sent there.
    bool ForwardUnconditional(unsigned uCallId) const;
    bool ForwardOnBusy(unsigned uCallId, unsigned uCause) const;
    bool ForwardOnNoAnswer(unsigned uCallId, unsigned uCause) const;
    void RefuseAsBusy(unsigned uCallId) const;
    // For the unanswered call: whichever comes first of forwarding it and cancelling it.
    void StartAnswerTimer() const;
    void StopAnswerTimer() const;
    bool OnAnswerTimer(unsigned uTimer) const; // True: the call is gone.

    // Each call shows its caller once; after that the record is empty.
    CCallerIdInfo GetCallerId(unsigned uCallId) const;
    CCallerIdInfo MakeCallerId(const CString& rstrNumber, const CString& rstrName) const;

    // read(call) with the table locked. A call that is not in there is traced, and answers a default value.
    template <typename TRead>
    auto WithCall(unsigned uCallId, const char* pszUnable, const TRead& read) const
    {
        const CCallTableLock table = m_rContext.LockCallTable();
        CCall* const pCall = table->GetCall(uCallId);
        if (pCall == nullptr)
        {
            LineTrace(eTRACE_ERROR, "%s - %s because the call %d is not in call table.", pszUnable, uCallId);
            return std::invoke_result_t<TRead, CCall&>();
        }
        return read(*pCall);
    }

    std::optional<SCallToComplete> DescribeForCompletion(unsigned uCallId, const char* pszUnable) const;
    ECallCompletionAction GetCallCompletionAction(unsigned uCallId) const;
    ECallProgression GetCallProgressionFlag(unsigned uCallId) const;
    void ResetCallCompletionActivation() const;
    void CallCompletionPollingResult(EPollCallCompletionResult eResult) const;
    void EndCallCompletion(std::optional<CFxsInterfaceContext::SCallCompletionExecution>& rstCompletion,
                           ECallCompletionEnd eEnd) const;

    // One of the seven that an emergency call may be set to do without.
    bool MayUse(bool SServices::*pbService) const;
    const SServices& Services() const { return m_rContext.m_stServices; }
    bool TransfersOnHook() const
    {
        return MayUse(&SServices::m_bAttendedTransfer) && !Services().m_bFlashDigitActivation;
    }
    void ServiceNotification(IFxsInterfaceMgr::ENotification eNotification, unsigned uFirst = 0, unsigned uSecond = 0,
                             const CCallProperties* pDestination = nullptr) const;

    // On a line without a relay they do nothing, and answer false.
    bool IsBypassInUse() const { return m_rContext.m_spBypass && m_rContext.m_spBypass->IsBypassInUse(); }
    bool IsBypassActivated() const { return m_rContext.m_spBypass && m_rContext.m_spBypass->IsBypassActivated(); }
    void ActivateBypass(bool bActivate) const;

    IPotsCtrl& Pots() const { return *m_rContext.m_pPotsCtrl; }
    unsigned GetChannelId() const { return m_rContext.m_uChannelId; }

    CFxsInterfaceContext& m_rContext;

private:
    bool Forward(unsigned uCallId, unsigned uCause, ICallServicesProvision::EService eService,
                 CCallProperties::EReason eReason, IFxsInterfaceMgr::ENotification eNotification) const;
};

// A state in which the keys, and their timers, belong to the command digits.
class CFxsCollectingState : public CFxsInterfaceState
{
public:
    using CFxsInterfaceState::CFxsInterfaceState;

    void ExitAction() override { m_rContext.m_commandDigits.Terminate(); }
    void Dtmf(char cDigit) override { m_rContext.m_commandDigits.Dtmf(cDigit); }
    void DtmfTerminated(char cDigit) override { m_rContext.m_commandDigits.DtmfOff(cDigit); }
    void OnTimer(unsigned uTimer) override
    {
        uTimer >= eTIMER_OF_COMMAND_DIGITS ? m_rContext.m_commandDigits.Timer(uTimer)
                                           : CFxsInterfaceState::OnTimer(uTimer);
    }
};

} // namespace JxTech
