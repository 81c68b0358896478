#include "FxsInterface/CFxsInterfaceState.h"

// The user dials: a first call, a second one while the first is held, or a service code.
namespace JxTech
{

namespace
{

using enum ICallServicesProvision::EConfigRuleType;

// The setting gives no answer, and a user must not hear the confirmation for an address that it drops.
bool FitsForwardingSetting(const CCallProperties& rTarget)
{
    constexpr size_t uLONGEST_ADDRESS = 127;
    const size_t uHostSize = rTarget.GetStr(uCP_HOST).GetSize();
    const size_t uAroundNumber = uHostSize == 0 ? 0 : std::string_view("<sip:@>").size() + uHostSize;
    return rTarget.GetStr(uCP_E164).GetSize() + uAroundNumber <= uLONGEST_ADDRESS;
}

// The code by which the user may ask, while he listens to a call that fails, to have it completed later.
class CCallCompletionOffer
{
public:
    explicit CCallCompletionOffer(const CFxsInterfaceContext& rContext) : m_rContext(rContext) {}

    void Make(ICallServicesProvision::EConfigRuleType eKind)
    {
        if (m_eKind == eKind)
        {
            return;
        }
        ICallServicesProvision& rProvision = *m_rContext.m_pCallServicesProvision;
        const bool bHasCode = rProvision.GetConfigRule(m_rContext.m_id, eKind, m_stRule) ||
                              rProvision.GetConfigRule(m_rContext.m_id, eCONFIG_CC_ACTIVATION, m_stRule);
        m_eKind = bHasCode ? eKind : eCONFIG_NONE;
    }
    void Withdraw() { m_eKind = eCONFIG_NONE; }
    ICallServicesProvision::EConfigRuleType GetKind() const { return m_eKind; }

    // Any other first key withdraws the offer.
    bool BeginsWith(char cDigit)
    {
        const char szDigit[] = {cDigit, '\0'};
        unsigned uPattern = 0;
        if (m_stRule.m_digitMap.Apply(szDigit, uPattern) == eDIGIT_MAP_OVER_QUALIFIED)
        {
            Withdraw();
        }
        return m_eKind != eCONFIG_NONE;
    }

private:
    const CFxsInterfaceContext& m_rContext;
    ICallServicesProvision::EConfigRuleType m_eKind = eCONFIG_NONE;
    ICallServicesProvision::SConfigRule m_stRule;
};

// A call that the user has dialled is on its way.
class CFxsCallingState : public CFxsInterfaceState
{
public:
    using CFxsInterfaceState::CFxsInterfaceState;

    void ExitAction() override { m_ringback.Stop(); }

protected:
    CLocalRingback m_ringback{*this};
};

// It was refused.
class CFxsRefusedState : public CFxsInterfaceState
{
public:
    using CFxsInterfaceState::CFxsInterfaceState;

    void ExitAction() override { StopToneA(); }

protected:
    void TellCause() const
    {
        PlayFailureTone();
        m_rContext.m_uLastCause = uCAUSE_NONE;
    }
};

// Service codes count.
class CFxsServiceCodeState : public CFxsCollectingState
{
public:
    using CFxsCollectingState::CFxsCollectingState;

protected:
    // Of the failed calls that were saved, the one that the code is for.
    std::optional<ECallCompletionKind> FindCallToComplete(EServiceCode eCode) const
    {
        const bool bEither = eCode == eCONFIG_CC_ACTIVATION;
        if (m_rContext.m_stCallCompletionBusySubscriber && (bEither || eCode == eCONFIG_CCBS_ACTIVATION))
        {
            return eCC_KIND_BUSY_SUBSCRIBER;
        }
        if (m_rContext.m_stCallCompletionNoReply && (bEither || eCode == eCONFIG_CCNR_ACTIVATION))
        {
            return eCC_KIND_NO_REPLY;
        }
        return std::nullopt;
    }

    void AddCallCompletion(ECallCompletionKind eKind) const
    {
        m_rContext.m_pFxsInterfaceMgr->AddCallCompletionA(eKind == eCC_KIND_BUSY_SUBSCRIBER
                                                              ? *m_rContext.m_stCallCompletionBusySubscriber
                                                              : *m_rContext.m_stCallCompletionNoReply,
                                                          eKind);
    }

    void RefuseCode() const
    {
        m_rContext.m_uLastCause = uCAUSE_CONGESTION;
        TransitionTo(eFXS_CONTROL_FAILED);
    }
};

class CFxsControlComplexState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    void OnHook() override
    {
        TerminateActiveCalls();
        TransitionTo(eFXS_ONHOOK_COMPLEX);
    }
};

class CFxsControlDialState final : public CFxsServiceCodeState
{
    using CFxsServiceCodeState::CFxsServiceCodeState;

    void ActivatedActivity() override
    {
        m_bKeyPressed = false;
        if (auto& rstToExecute = m_rContext.m_stCallCompletionToExecute)
        {
            if (m_rContext.m_stCallCompletionToPoll) // It has come while the telephone was ringing for a poll.
            {
                TerminateActiveCalls();
                CallCompletionPollingResult(eCC_POLL_ABANDONED);
            }
            CreateCall(rstToExecute->m_destination, eCC_ACTION_EXECUTE);
            EndCallCompletion(rstToExecute, eCC_END_COMPLETED);
            WaitForResponse();
        }
        else if (auto& rstPolled = m_rContext.m_stCallCompletionToPoll) // Its call is on its way.
        {
            EndCallCompletion(rstPolled, eCC_END_COMPLETED);
            WaitForResponse();
        }
        else
        {
            Settle(ms_stNO_CALL, eMODE_IN_USE);
            const bool bTellMessage =
                m_rContext.m_bMessageIsWaiting && m_rContext.IsFeatureEnabled(IFxsProvision::eFEATURE_MWI_TONE);
            m_rContext.m_commandDigits.Reset(bTellMessage ? CCommandDigitsInterface::eMESSAGE_WAITING
                                                          : CCommandDigitsInterface::eNORMAL);
        }
    }

    void Dtmf(char cDigit) override
    {
        m_bKeyPressed = true;
        CFxsCollectingState::Dtmf(cDigit);
    }

    void DtmfTerminated(char cDigit) override
    {
        m_bKeyPressed = false;
        CFxsCollectingState::DtmfTerminated(cDigit);
    }

    void MakeCall(const CCallProperties& rCalled) override
    {
        CreateCall(rCalled);
        WaitForResponse();
    }

    void Config(EServiceCode eCode, const std::optional<CCallProperties>& rTarget, bool bLast) override
    {
        const bool bDone = Apply(eCode, rTarget);
        ResetCallCompletionActivation();
        if (!bDone)
        {
            RefuseCode();
        }
        else if (eCode == eCONFIG_ACTIVATE_BYPASS)
        {
            // The network line is not to hear the end of the last key.
            m_rContext.m_bBypassRequested = !m_bKeyPressed;
            TransitionTo(m_bKeyPressed ? eFXS_CONTROL_WAITDTMFTERMINATED : eFXS_DISABLED_COMPLEX);
        }
        else if (bLast)
        {
            TransitionTo(eFXS_CONTROL_CFGTERM);
        }
    }

    bool Apply(EServiceCode eCode, const std::optional<CCallProperties>& rTarget) const
    {
        switch (eCode)
        {
        case eCONFIG_FU_ACTIVATION:
        case eCONFIG_FU_DEACTIVATION:
            return SwitchForwarding(IEpServProvision::eFORWARD_UNCONDITIONAL, eCode == eCONFIG_FU_ACTIVATION, rTarget);
        case eCONFIG_FNA_ACTIVATION:
        case eCONFIG_FNA_DEACTIVATION:
            return SwitchForwarding(IEpServProvision::eFORWARD_NO_ANSWER, eCode == eCONFIG_FNA_ACTIVATION, rTarget);
        case eCONFIG_FOB_ACTIVATION:
        case eCONFIG_FOB_DEACTIVATION:
            return SwitchForwarding(IEpServProvision::eFORWARD_ON_BUSY, eCode == eCONFIG_FOB_ACTIVATION, rTarget);
        case eCONFIG_CW_CANCEL:
            m_rContext.m_stServices.m_bCallWaiting = false;
            break;
        case eCONFIG_CC_ACTIVATION:
        case eCONFIG_CCBS_ACTIVATION:
        case eCONFIG_CCNR_ACTIVATION:
            return ActivateCallCompletion(eCode);
        case eCONFIG_CC_DEACTIVATION:
            LineTrace(eTRACE_DEBUG, "%s - Deactivate all call completion.");
            m_rContext.m_pFxsInterfaceMgr->RemoveCallCompletionsA(m_rContext.m_id, eCC_END_DEACTIVATED);
            break;
        default:
            JX_ASSERT(eCode == eCONFIG_ACTIVATE_BYPASS);
        }
        return true;
    }

    bool SwitchForwarding(IEpServProvision::EForwardType eType, bool bOn,
                          const std::optional<CCallProperties>& rTarget) const
    {
        if (!bOn)
        {
            m_rContext.m_pFxsInterfaceMgr->DeactivateForwardA(m_rContext.m_id, eType);
            return true;
        }
        if (!JX_ASSERT(rTarget) || !FitsForwardingSetting(*rTarget))
        {
            return false;
        }
        m_rContext.m_pFxsInterfaceMgr->ActivateForwardA(m_rContext.m_id, eType, *rTarget);
        return true;
    }

    bool ActivateCallCompletion(EServiceCode eCode) const
    {
        const std::optional<ECallCompletionKind> eKind = FindCallToComplete(eCode);
        if (!eKind)
        {
            LineTrace(eTRACE_DEBUG, "%s - Cannot activate call completion.");
            return false;
        }
        LineTrace(eTRACE_DEBUG, "%s - Activate call completion %s.",
                  eKind == eCC_KIND_BUSY_SUBSCRIBER ? "to busy subscriber" : "on no reply");
        m_rContext.m_pFxsInterfaceMgr->RemoveCallCompletionsA(m_rContext.m_id, eCC_END_DEACTIVATED);
        AddCallCompletion(*eKind);
        return true;
    }

    void WaitForResponse() const
    {
        ResetCallCompletionActivation();
        TransitionTo(eFXS_CONTROL_WAITRES);
    }

    bool m_bKeyPressed = false;
};

class CFxsControlWaitingResponseState final : public CFxsCallingState
{
    using CFxsCallingState::CFxsCallingState;

    void ActivatedActivity() override
    {
        Settle(ms_stONE_ACTIVE, eMODE_IN_USE);
        m_offer.Withdraw();
        const unsigned uCallId = GetFirstActiveId();
        if (!JX_ASSERT(uCallId != uNO_CALL))
        {
            LineTrace(eTRACE_ERROR, "%s - No call is present when waiting for response.");
            TransitionTo(eFXS_CONTROL_FAILED);
            return;
        }

        // The call of a poll has come some way before the user has lifted the handset.
        const ECallProgression eProgression = GetCallProgressionFlag(uCallId);
        if (eProgression == ePROGRESSION_CONNECTED)
        {
            CallConnect(uCallId);
        }
        else if (eProgression != ePROGRESSION_NONE && JX_ASSERT(eProgression <= ePROGRESSION_PROGRESSING))
        {
            CallRinging(uCallId, eProgression != ePROGRESSION_RINGING, eProgression == ePROGRESSION_PROGRESSING);
        }
    }

    void OnHook() override
    {
        if (GetNbrOfActive() > 0)
        {
            SaveCallFor(m_offer.GetKind());
            TerminateCallA(GetFirstActiveId());
        }
        TransitionTo(eFXS_ONHOOK_COMPLEX);
    }

    void Dtmf(char cDigit) override
    {
        if (m_offer.BeginsWith(cDigit))
        {
            SaveCallFor(m_offer.GetKind());
            m_rContext.m_cPendingDigit = cDigit;
            TransitionTo(eFXS_CONTROL_CONFIG);
        }
    }

    // Whether mere sound from the far end is its busy tone or its ring-back, only a setting can tell.
    void CallRinging(unsigned uCallId, bool bStreamOn, bool bProgress) override
    {
        if (!IsFor(uCallId, {GetFirstActiveId()}, __func__))
        {
            return;
        }
        JX_ASSERT((bProgress && bStreamOn) || !bProgress);
        if (bProgress && m_rContext.IsServiceEnabled(eSERVICE_CC_EARLY_MEDIA_CCBS))
        {
            m_offer.Make(eCONFIG_CCBS_ACTIVATION);
        }
        else if (!bProgress || m_rContext.IsServiceEnabled(eSERVICE_CC_EARLY_MEDIA_CCNR))
        {
            m_offer.Make(eCONFIG_CCNR_ACTIVATION);
        }
        m_ringback.Follow(bStreamOn);
    }

    void CallConnect(unsigned uCallId) override
    {
        if (IsFor(uCallId, {GetFirstActiveId()}, __func__))
        {
            TransitionTo(eFXS_CONNECTED_COMPLEX);
        }
    }

    void CallRelease(unsigned uCallId, unsigned uCause) override
    {
        if (!IsFor(uCallId, {GetFirstActiveId()}, __func__))
        {
            return;
        }
        m_rContext.m_uLastCause = uCause;
        if (uCause == uCAUSE_USER_BUSY)
        {
            SaveCallFor(eCONFIG_CCBS_ACTIVATION);
            ReactivateCallCompletion(uCallId);
        }
        Calls().RemoveCall(uCallId);
        TransitionTo(eFXS_CONTROL_FAILED);
    }

    void SaveCallFor(EServiceCode eKind) const
    {
        if (eKind == eCONFIG_CCBS_ACTIVATION)
        {
            m_rContext.m_stCallCompletionBusySubscriber = DescribeForCompletion(
                GetFirstActiveId(), "SaveCallCompletionBusySubscriber - Unable to get call completion information");
        }
        else if (eKind == eCONFIG_CCNR_ACTIVATION)
        {
            m_rContext.m_stCallCompletionNoReply = DescribeForCompletion(
                GetFirstActiveId(), "SaveCallCompletionNoReply - Unable to get call completion information");
        }
    }

    // When the party is busy again by the time that the user has been rung.
    void ReactivateCallCompletion(unsigned uCallId) const
    {
        const std::optional<SCallToComplete>& rstCall = m_rContext.m_stCallCompletionBusySubscriber;
        if (rstCall && m_rContext.IsServiceEnabled(eSERVICE_CC_AUTO_REACTIVATE) &&
            GetCallCompletionAction(uCallId) == eCC_ACTION_EXECUTE)
        {
            LineTrace(eTRACE_DEBUG, "%s - Call Completion is reactivated.");
            m_rContext.m_pFxsInterfaceMgr->RemoveCallCompletionsA(m_rContext.m_id, eCC_END_DEACTIVATED);
            m_rContext.m_pFxsInterfaceMgr->AddCallCompletionA(*rstCall, eCC_KIND_REACTIVATION);
        }
    }

    CCallCompletionOffer m_offer{m_rContext};
};

class CFxsControlFailedState final : public CFxsRefusedState
{
    using CFxsRefusedState::CFxsRefusedState;

    void ActivatedActivity() override
    {
        Settle(ms_stNO_CALL, eMODE_IN_USE);
        m_offer.Withdraw();
        if (m_rContext.m_uLastCause == uCAUSE_USER_BUSY && m_rContext.m_stCallCompletionBusySubscriber)
        {
            m_offer.Make(eCONFIG_CCBS_ACTIVATION);
        }
        TellCause();
    }

    void Dtmf(char cDigit) override
    {
        if (m_offer.BeginsWith(cDigit))
        {
            m_rContext.m_cPendingDigit = cDigit;
            TransitionTo(eFXS_CONTROL_CONFIG);
        }
    }

    CCallCompletionOffer m_offer{m_rContext};
};

class CFxsControlConfigState final : public CFxsServiceCodeState
{
    using CFxsServiceCodeState::CFxsServiceCodeState;

    void ActivatedActivity() override
    {
        const bool bBusySubscriber = m_rContext.m_stCallCompletionBusySubscriber.has_value();
        const bool bNoReply = m_rContext.m_stCallCompletionNoReply.has_value();
        JX_ASSERT(bBusySubscriber || bNoReply);
        Settle(ms_stNO_CALL, eMODE_IN_USE);
        m_rContext.m_commandDigits.Reset(CCommandDigitsInterface::eNONE, false, bBusySubscriber, bNoReply);
        Dtmf(std::exchange(m_rContext.m_cPendingDigit, 0));
    }

    void Config(EServiceCode eCode, const std::optional<CCallProperties>&, bool bLast) override
    {
        JX_ASSERT(bLast);
        const std::optional<ECallCompletionKind> eKind = FindCallToComplete(eCode);
        if (!JX_ASSERT(eKind))
        {
            LineTrace(eTRACE_ERROR, "%s - Cannot activate call completion to %s.",
                      m_rContext.m_stCallCompletionBusySubscriber ? "busy subscriber" : "no reply");
            RefuseCode();
            return;
        }
        LineTrace(eTRACE_DEBUG, "%s - Activate call completion %s.",
                  eKind == eCC_KIND_BUSY_SUBSCRIBER ? "to busy subscriber" : "no reply");
        AddCallCompletion(*eKind);
        ResetCallCompletionActivation();
        TransitionTo(eFXS_CONTROL_CFGTERM);
    }
};

class CFxsControlConfigTerminatedState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    void ActivatedActivity() override
    {
        JX_ASSERT(GetNbrOfHold() == 0);
        Settle(ms_stNO_CALL, eMODE_IN_USE);
        PlayToneA(eSCENARIO_CONFIRMATION);
    }
    void ExitAction() override { StopToneA(); }
};

class CFxsControlWaitDtmfTerminatedState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    void EntryAction() override { Settle(ms_stNO_CALL, eMODE_IN_USE); }

    void DtmfTerminated(char) override
    {
        m_rContext.m_bBypassRequested = true;
        TransitionTo(eFXS_DISABLED_COMPLEX);
    }
};

class CFxsConnectedControlComplexState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    void Flash(EFlashCommand) override
    {
        TerminateActiveCalls();
        GoToHeldCall();
    }
};

class CFxsConnectedControlDialState final : public CFxsCollectingState
{
    using CFxsCollectingState::CFxsCollectingState;

    void ActivatedActivity() override
    {
        Settle(ms_stONE_HELD, eMODE_CONVERSATION);
        m_rContext.m_commandDigits.Reset(CCommandDigitsInterface::eSTUTTER);
    }

    void MakeCall(const CCallProperties& rCalled) override
    {
        ServiceNotification(eNOTIFY_SECOND_CALL, CreateCall(rCalled));
        TransitionTo(eFXS_CONNECTED_CONTROL_WAITRES);
    }

    void Config(EServiceCode, const std::optional<CCallProperties>&, bool) override { JX_ASSERT(false); }
};

class CFxsConnectedControlWaitRespState final : public CFxsCallingState
{
    using CFxsCallingState::CFxsCallingState;

    void ActivatedActivity() override { Settle(ms_stACTIVE_AND_HELD, eMODE_CONVERSATION); }

    void OnHook() override
    {
        if (MayUse(&SServices::m_bBlindTransfer) && GetNbrOfHold() > 0)
        {
            RequestTransfer(eNOTIFY_BLIND_TRANSFER, GetFirstActiveId(), GetFirstHoldId());
            return;
        }
        CFxsInterfaceState::OnHook();
    }

    void CallRinging(unsigned uCallId, bool bStreamOn, bool) override
    {
        if (IsFor(uCallId, {GetFirstActiveId()}, __func__))
        {
            m_ringback.Follow(bStreamOn);
        }
    }

    void CallConnect(unsigned uCallId) override
    {
        if (IsFor(uCallId, {GetFirstActiveId()}, __func__))
        {
            GoToConversation();
        }
    }

    void CallRelease(unsigned uCallId, unsigned uCause) override
    {
        if (TakeRelease(uCallId, {GetFirstActiveId()}))
        {
            m_rContext.m_uLastCause = uCause;
            TransitionTo(eFXS_CONNECTED_CONTROL_FAILED);
        }
    }
};

class CFxsConnectedControlFailedState final : public CFxsRefusedState
{
    using CFxsRefusedState::CFxsRefusedState;

    void ActivatedActivity() override
    {
        Settle(ms_stONE_HELD, eMODE_CONVERSATION);
        TellCause();
    }
};

} // namespace

void AddFxsControlStates(CFxsInterfaceContext& r)
{
    constexpr EFxsState eFIRST = eFXS_CONTROL_COMPLEX;
    r.AddState<CFxsControlComplexState>(eFIRST, "CONTROL COMPLEX", eFXS_ROOT);
    r.AddState<CFxsControlDialState>(eFXS_CONTROL_DIAL, "CONTROL DIAL", eFIRST, r.eDEFAULT_SUB_STATE);
    r.AddState<CFxsControlWaitingResponseState>(eFXS_CONTROL_WAITRES, "CONTROL WAITRES", eFIRST);
    r.AddState<CFxsControlFailedState>(eFXS_CONTROL_FAILED, "CONTROL FAILED", eFIRST);
    r.AddState<CFxsControlConfigState>(eFXS_CONTROL_CONFIG, "CONTROL CONFIG", eFIRST);
    r.AddState<CFxsControlConfigTerminatedState>(eFXS_CONTROL_CFGTERM, "CONTROL CFGTERM", eFIRST);
    r.AddState<CFxsControlWaitDtmfTerminatedState>(eFXS_CONTROL_WAITDTMFTERMINATED, "CONTROL WAITDTMFTERMINATED",
                                                   eFIRST);

    constexpr EFxsState eSECOND = eFXS_CONNECTED_CONTROL_COMPLEX;
    r.AddState<CFxsConnectedControlComplexState>(eSECOND, "CONNECTED CONTROL COMPLEX", eFXS_CONNECTED_COMPLEX);
    r.AddState<CFxsConnectedControlDialState>(eFXS_CONNECTED_CONTROL_DIAL, "CONNECTED CONTROL DIAL", eSECOND,
                                              r.eDEFAULT_SUB_STATE);
    r.AddState<CFxsConnectedControlWaitRespState>(eFXS_CONNECTED_CONTROL_WAITRES, "CONNECTED CONTROL WAITRES", eSECOND);
    r.AddState<CFxsConnectedControlFailedState>(eFXS_CONNECTED_CONTROL_FAILED, "CONNECTED CONTROL FAILED", eSECOND);
}

} // namespace JxTech
