/*
 * Holds the data of one telephone line, brings its state machine up and down, and translates its
 * mode into electrical signals and reports. Construction registers the states, Initialize stores
 * the collaborators, and StartStateMachine joins the call manager and driver before it enters the
 * root state. ResetConfig takes a snapshot of the user's services that the states then consult.
 * SetLineMode compares the old and new modes, so that the driver and the managers hear only of
 * differences.
 */
#include "FxsInterface/CFxsInterfaceContext.h"

#include "FxsInterface/CFxsInterfaceState.h"
#include "Interfaces/EndpointAdministration.h"

namespace JxTech
{

namespace
{

using enum IAnalogInterfaceMgr::ELineState;

constexpr CAnalogLineContext::SKind ms_stTELEPHONE{ePACKAGE_FXS_INTERFACE, CFxsInterfaceState::uCP_REMOTE_HOLD, ",;p",
                                                   CFxsInterfaceState::eTIMER_DTMF_PAUSE};

// For each line mode.
constexpr IAnalogInterfaceMgr::ELineState ms_aeLINE_STATES[] = {eLINE_IDLE,   eLINE_IN_USE, eLINE_IN_USE,
                                                                eLINE_IN_USE, eLINE_IN_USE, eLINE_DISABLED,
                                                                eLINE_DOWN,   eLINE_BYPASS, eLINE_DOWN};

// The settings are to have seen to that.
template <typename... TFlags>
void RuleOut(TFlags&... rbServices)
{
    // The single | is deliberate: it evaluates every operand, so all the flags are cleared. With
    // || the first one found set would end the expression and leave the rest on.
    const bool bServiceLacksItsBasis = (... | std::exchange(rbServices, false));
    JX_ASSERT(!bServiceLacksItsBasis);
}

} // namespace

// The states receive a reference to this context while it is still being built; its members are
// already constructed when the body runs.
CFxsInterfaceContext::CFxsInterfaceContext() : CAnalogLineContext(ms_stTELEPHONE, eFXS_STATE_NBR)
{
    AddFxsRootStates(*this);
    AddFxsDisabledStates(*this);
    AddFxsOnHookStates(*this);
    AddFxsCallCompletionStates(*this);
    AddFxsConnectedStates(*this);
    AddFxsControlStates(*this);
    AddFxsConferenceStates(*this);
    AddFxsExternalConferenceStates(*this);
}

void CFxsInterfaceContext::Initialize(const SAnalogLine& rstLine, const SOwner& rstOwner, IFxsInterface* pFxsInterface,
                                      IPotsCtrl* pPotsCtrl, IFxsProvision* pFxsProv, IFxsInterfaceMgr* pFxsMgr)
{
    JX_ASSERT(pFxsProv != nullptr);
    JX_ASSERT(pFxsMgr != nullptr);

    CString strDisplayId;
    strDisplayId.Format(0, "[%s] L%d N%d", rstLine.m_id.GetName(), rstLine.m_uLineId, rstLine.m_uChannelId);
    CAnalogLineContext::Initialize(rstLine, rstOwner, pPotsCtrl, strDisplayId);
    m_pFxsInterface = pFxsInterface;
    m_pPotsCtrl = pPotsCtrl;
    m_pFxsProvision = pFxsProv;
    m_pFxsInterfaceMgr = pFxsMgr;
    // A bypass is optional, but one that is given must offer the control interface.
    JX_ASSERT(m_pBypass == nullptr || JxSucceeded(m_spBypass.QueryFrom(m_pBypass)));
}

void CFxsInterfaceContext::StartStateMachine()
{
    // Without the call manager nothing else is started, and the driver is never given a manager.
    if (!JoinCallManager())
    {
        return;
    }
    // A refusal is traced as critical, yet the start goes on.
    if (!JX_ASSERT(m_pPotsCtrl->SetPotsMgr(m_pFxsInterface->GetPotsMgr(), &m_uChannelId)))
    {
        LineTrace(eTRACE_CRITICAL, "%s - Cannot set the manager of the IPotsCtrl");
    }
    if (m_spBypass)
    {
        m_spBypass->SetFxsBypassMgr(m_pFxsInterface);
    }
    m_commandDigits.Initialize(m_id, m_uLineId, m_uChannelId, nullptr, m_pPotsCtrl, m_stOwner.m_pDigitsMgr, m_pPlayer,
                               m_pCallServicesProvision);
    // The flash manager's machine and the two settings below must be ready before the root state
    // starts, since states may set the line mode, which reads both settings.
    m_flashEventMgr.Initialize();
    m_eLineSupervisionMode = m_pFxsProvision->GetLineSupervisionMode();
    m_bPowerDownWhenDisabled = IsFeatureEnabled(IFxsProvision::eFEATURE_POWER_DROP_AT_SHUTDOWN);
    GetState(eFXS_ROOT)->StartStateMachine();
}

void CFxsInterfaceContext::StopStateMachine()
{
    // The driver and the bypass are detached only if the line had really joined. The bypass must
    // lose its pointer to this line before the reference to it is dropped.
    if (LeaveCallManager())
    {
        m_pPotsCtrl->SetPotsMgr(nullptr, &m_uChannelId);
        if (m_spBypass)
        {
            m_spBypass->SetFxsBypassMgr(nullptr);
        }
    }
    m_spBypass.Reset();
}

CFxsInterfaceState* CFxsInterfaceContext::GetCurrentState() const
{
    // The cast holds only as long as every state added to this context is a CFxsInterfaceState.
    return static_cast<CFxsInterfaceState*>(CAnalogLineContext::GetCurrentState());
}

void CFxsInterfaceContext::ChangeState(CAnalogLineState& rNextState)
{
    // The first change has no state to leave, so m_ePreviousState stays uNO_STATE. It is noted
    // before the base class makes the change.
    if (GetCurrentState() != nullptr)
    {
        m_ePreviousState = GetCurrentState()->GetNumber();
    }
    CAnalogLineContext::ChangeState(rNextState);
}

void CFxsInterfaceContext::ForgetCall(unsigned uCallId)
{
    m_calls.RemoveCall(uCallId);
    // The emergency mark belongs to the line and not to one call: with two calls, it outlasts the
    // first to go.
    if (m_calls.GetNbrOfCall() == 0)
    {
        m_bMarkedCall = false;
    }
}

void CFxsInterfaceContext::ResetConfig()
{
    using enum ICallServicesProvision::EService;
    SServices& rst = m_stServices;
    // The whole structure is replaced, so nothing of the former settings survives.
    rst = {.m_bHold = IsServiceEnabled(eSERVICE_HOLD),
           .m_bCallWaiting = IsServiceEnabled(eSERVICE_CALL_WAITING),
           .m_bSecondCall = IsServiceEnabled(eSERVICE_SECOND_CALL),
           .m_bBlindTransfer = IsServiceEnabled(eSERVICE_TRANSFER_BLIND),
           .m_bAttendedTransfer = IsServiceEnabled(eSERVICE_TRANSFER_ATTENDED),
           .m_bLocalConference = IsServiceEnabled(eSERVICE_CONFERENCE_LOCAL),
           .m_bExternalConference = IsServiceEnabled(eSERVICE_CONFERENCE_SERVER),
           .m_bFlashDigitActivation = IsFeatureEnabled(IFxsProvision::eFEATURE_FLASH_AND_DIGIT),
           .m_bHookFlashRelay = IsServiceEnabled(eSERVICE_HOOK_FLASH_TRANSMIT),
           .m_bNoneInMarkedCall = m_pCallServicesProvision->IsEmergencyCallWithoutServices(),
           .m_uCalleeHangupDelayMs = GetTimeout(IFxsProvision::eTIMEOUT_DISCONNECT_DELAY),
           .m_uAutoCancelTimeoutMs = GetTimeout(IFxsProvision::eTIMEOUT_AUTO_CANCEL)};
    m_bMusicOnHold = IsServiceEnabled(eSERVICE_MUSIC_ON_HOLD_STREAMING);

    // Each stands on the one before: the flash, holding a call, a second call.
    if (rst.m_bHookFlashRelay)
    {
        // Clearing one service pulls down those that rest on it, so the order of these tests
        // matters. With relay, hold and second call all on, hold is cleared here, second call
        // next, and then the transfers and conferences.
        RuleOut(rst.m_bHold);
        rst.m_bFlashDigitActivation = false;
    }
    if (!rst.m_bHold)
    {
        RuleOut(rst.m_bCallWaiting, rst.m_bSecondCall);
    }
    if (!rst.m_bSecondCall)
    {
        RuleOut(rst.m_bBlindTransfer, rst.m_bAttendedTransfer, rst.m_bLocalConference, rst.m_bExternalConference);
    }
}

void CFxsInterfaceContext::SetLineMode(ELineMode eMode)
{
    const ELineMode eOld = std::exchange(m_eLineMode, eMode);
    const bool bIsFirst = eOld == eMODE_NONE;
    // The first mode is always sent, as the line's actual condition isn't known yet. Later, under
    // eSUPERVISION_REVERSAL_ON_IDLE, going from idle to in use sends false, and going on to
    // conversation sends nothing.
    if (bIsFirst || IsReversed(eOld) != IsReversed(eMode))
    {
        m_pPotsCtrl->LineReversalA(m_uChannelId, IsReversed(eMode));
    }
    if (bIsFirst || IsPoweredDown(eOld) != IsPoweredDown(eMode))
    {
        m_pPotsCtrl->PowerDenialA(m_uChannelId, IsPoweredDown(eMode));
    }

    const IAnalogInterfaceMgr::ELineState eOldState = ms_aeLINE_STATES[eOld];
    const IAnalogInterfaceMgr::ELineState eState = ms_aeLINE_STATES[eMode];
    // Several modes look alike from outside: in use and conversation both map to eLINE_IN_USE, so
    // moving between them ends here. Without a line status manager neither manager is told.
    if (m_pLineStatusMgr == nullptr || (!bIsFirst && eOldState == eState))
    {
        return;
    }
    // From idle to disabled the line is in use neither before nor after, so only the second report
    // goes out.
    if (bIsFirst || eOldState == eLINE_IN_USE || eState == eLINE_IN_USE)
    {
        m_pLineStatusMgr->SetLineInUseA(m_id, eState == eLINE_IN_USE);
    }
    m_pFxsInterfaceMgr->SetLineStateA(m_id, eState);
}

bool CFxsInterfaceContext::IsReversed(ELineMode eMode) const
{
    if (m_eLineSupervisionMode == IFxsProvision::eSUPERVISION_REVERSAL_ON_IDLE)
    {
        // All modes but these two count as rest here, the disconnect signal and a disabled line
        // included.
        return eMode != eMODE_IN_USE && eMode != eMODE_CONVERSATION;
    }
    return m_eLineSupervisionMode == IFxsProvision::eSUPERVISION_REVERSAL_ON_ESTABLISHED && eMode == eMODE_CONVERSATION;
}

bool CFxsInterfaceContext::IsPoweredDown(ELineMode eMode) const
{
    if (eMode == eMODE_DISCONNECT_SIGNAL)
    {
        // The power drop is itself the signal that the far end has gone, so it depends on the
        // supervision mode and not on the shutdown setting.
        return m_eLineSupervisionMode == IFxsProvision::eSUPERVISION_DROP_ON_DISCONNECT;
    }
    // Without the feature the line keeps its power in this mode, though it is still reported as
    // eLINE_DOWN.
    return eMode == eMODE_POWERED_DOWN && m_bPowerDownWhenDisabled;
}

} // namespace JxTech
