#include "FxoInterface/CFxoInterfaceContext.h"

#include "FxoInterface/CFxoInterfaceState.h"
#include "Interfaces/EndpointAdministration.h"

namespace JxTech
{

namespace
{

constexpr CAnalogLineContext::SKind ms_stNETWORK_LINE{ePACKAGE_FXO_INTERFACE, CFxoInterfaceState::uCP_REMOTE_HOLD,
                                                      ",;pP", CFxoInterfaceState::eTIMER_DIAL_DTMF_PAUSE};

// The exchange is to see the line released before the relay hands it to a telephone.
constexpr unsigned uBYPASS_AVAILABLE_MS = 2000;

IAnalogInterfaceMgr::ELineState GetLineState(unsigned uState)
{
    switch (uState)
    {
    case eFXO_LINE_DEACTIVATED:
        return IAnalogInterfaceMgr::eLINE_DISABLED;
    case eFXO_VERIFYING_LINE:
        return IAnalogInterfaceMgr::eLINE_DOWN;
    case eFXO_ON_HOOK_IDLE:
    case eFXO_DO_NOT_ANSWER:
        return IAnalogInterfaceMgr::eLINE_IDLE;
    default:
        return IAnalogInterfaceMgr::eLINE_IN_USE;
    }
}

} // namespace

CFxoInterfaceContext::CFxoInterfaceContext() : CAnalogLineContext(ms_stNETWORK_LINE, eFXO_STATE_NBR)
{
    AddFxoIdleStates(*this);
    AddFxoIncomingStates(*this);
    AddFxoCallStates(*this);
}

void CFxoInterfaceContext::Initialize(const SAnalogLine& rstLine, const SOwner& rstOwner, IFxoInterface* pFxoInterface,
                                      IPstnCtrl* pPstnCtrl, IFxoProvision* pFxoProv, IFxoInterfaceMgr* pFxoInterfaceMgr)
{
    JX_ASSERT(pFxoProv != nullptr);
    JX_ASSERT(pFxoInterfaceMgr != nullptr);

    CString strDisplayId;
    strDisplayId.Format(0, "L%d N%d", rstLine.m_uLineId, rstLine.m_uChannelId);
    CAnalogLineContext::Initialize(rstLine, rstOwner, pPstnCtrl, strDisplayId);
    m_pFxoInterface = pFxoInterface;
    m_pPstnCtrl = pPstnCtrl;
    m_pFxoProvision = pFxoProv;
    m_pFxoInterfaceMgr = pFxoInterfaceMgr;
    JX_ASSERT(m_pBypass == nullptr || JxSucceeded(m_spBypass.QueryFrom(m_pBypass)));
}

void CFxoInterfaceContext::StartStateMachine()
{
    if (!JoinCallManager())
    {
        return;
    }
    if (!JX_ASSERT(m_pPstnCtrl->SetPstnMgr(m_pFxoInterface->GetPstnMgr(), &m_uChannelId)))
    {
        LineTrace(eTRACE_CRITICAL, "%s - Cannot set the manager of the IPstnCtrl");
    }
    if (m_spBypass)
    {
        m_spBypass->SetFxoBypassMgr(m_pFxoInterface);
    }
    m_commandDigits.Initialize(m_id, m_uLineId, m_uChannelId, m_pPstnCtrl, nullptr, m_stOwner.m_pDigitsMgr, m_pPlayer,
                               m_pCallServicesProvision);
    m_bFeatureLineVerification = IsFeatureEnabled(IFxoProvision::eFEATURE_LINE_VERIFICATION);
    GetState(eFXO_ROOT)->StartStateMachine();
}

void CFxoInterfaceContext::StopStateMachine()
{
    if (LeaveCallManager())
    {
        m_pPstnCtrl->SetPstnMgr(nullptr, &m_uChannelId);
        if (m_spBypass)
        {
            m_spBypass->SetFxoBypassMgr(nullptr);
        }
    }
    m_spBypass.Reset();
}

CFxoInterfaceState* CFxoInterfaceContext::GetCurrentState() const
{
    return static_cast<CFxoInterfaceState*>(CAnalogLineContext::GetCurrentState());
}

void CFxoInterfaceContext::ChangeState(CAnalogLineState& rNextState)
{
    CAnalogLineContext::ChangeState(rNextState);
    const bool bWasInUse = IsInUse();
    const auto eOldState = std::exchange(m_eLineState, GetLineState(rNextState.GetNumber()));

    if (!eOldState || bWasInUse != IsInUse())
    {
        if (m_pLineStatusMgr != nullptr)
        {
            m_pLineStatusMgr->SetLineInUseA(m_id, IsInUse());
        }
        if (m_spBypass)
        {
            IsInUse() ? m_spBypass->SetPortAvailable(false)
                      : StartTimer(CFxoInterfaceState::eTIMER_BYPASS_AVAILABLE, uBYPASS_AVAILABLE_MS);
        }
    }
    if (eOldState != m_eLineState)
    {
        m_pFxoInterfaceMgr->SetLineStateA(m_id, *m_eLineState);
    }
}

void CFxoInterfaceContext::StartTimer(unsigned uTimer, unsigned uMs)
{
    CAnalogLineContext::StartTimer(uTimer, uMs);
    LineTrace(eTRACE_DEBUG, "%s - Start timer(%i - %s) with timeout of %u Ms.", uTimer,
              CFxoInterfaceState::TimerToStr(uTimer), uMs);
}

void CFxoInterfaceContext::ForgetCall(unsigned uCallId)
{
    if (uCallId == m_uCallId)
    {
        m_uCallId = CCall::uINVALID_ID;
    }
}

void CFxoInterfaceContext::UpdateCurrentFeature()
{
    m_bFeatureDialToneDetection = IsFeatureEnabled(IFxoProvision::eFEATURE_DIAL_TONE_DETECTION);
    m_bFeatureForceEndOnFailure = IsFeatureEnabled(IFxoProvision::eFEATURE_END_ON_CALL_FAILURE);
    m_bMusicOnHold = IsServiceEnabled(ICallServicesProvision::eSERVICE_MUSIC_ON_HOLD_STREAMING);
    m_bFeatureRespondAfterCallerId = IsFeatureEnabled(IFxoProvision::eFEATURE_ANSWER_ON_CALLER_ID);
}

} // namespace JxTech
