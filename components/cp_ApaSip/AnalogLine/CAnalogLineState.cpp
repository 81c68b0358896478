#include "AnalogLine/CAnalogLineState.h"

#include "Architecture/CTransition.h"
#include "CallManager/CCallManagerHelper.h"

namespace JxTech
{

void CAnalogLineState::CLocalRingback::Play(bool bPlay)
{
    if (std::exchange(m_bPlaying, bPlay) != bPlay)
    {
        bPlay ? m_rState.PlayToneA(eSCENARIO_RINGBACK) : m_rState.StopToneA();
    }
}

void CAnalogLineState::CDtmfDialer::Dial(const CString& rstrDigits)
{
    // A far end can send them far faster than they sound.
    constexpr size_t uMOST_WAITING = 4096;
    if (m_strDigits.GetSize() + rstrDigits.GetSize() > uMOST_WAITING)
    {
        VornDiagnosticTrace(m_rLine.GetPackage(), eTRACE_WARNING, "%s - Too many digits are waiting, %u are dropped.",
                            m_rLine.GetDisplayId(), rstrDigits.GetSize());
        return;
    }
    m_strDigits += rstrDigits;
    if (m_ePhase == eIDLE)
    {
        Continue();
    }
}

bool CAnalogLineState::CDtmfDialer::Continue()
{
    if (m_strDigits.IsEmpty())
    {
        m_ePhase = eIDLE;
        return false;
    }

    const std::string_view digits = m_strDigits.View();
    const std::string_view run = digits.substr(0, digits.find_first_of(m_rLine.m_rstKind.m_pszPauseCharacters));
    if (run.empty())
    {
        m_strDigits.Erase(0, 1);
        m_rLine.StartTimer(m_rLine.m_rstKind.m_uPauseTimer, uPAUSE_MS);
        m_ePhase = ePAUSING;
        return true;
    }

    const CString strPiece(run.substr(0, uMAX_PIECE));
    const bool bIsCut = run.size() > uMAX_PIECE;
    m_strDigits.Erase(0, strPiece.GetSize());
    if (bIsCut)
    {
        m_strDigits.Insert(0, 1, ",");
    }
    m_rLine.m_pLineCtrl->DialDtmfStringA(m_rLine.m_uChannelId, strPiece.CStr(), 0, 0, 0);
    m_ePhase = eSOUNDING;
    return true;
}

void CAnalogLineState::CDtmfDialer::Stop()
{
    if (std::exchange(m_ePhase, eIDLE) == eSOUNDING)
    {
        m_rLine.m_pLineCtrl->StopDialDtmfStringA(m_rLine.m_uChannelId);
    }
    m_rLine.m_stOwner.m_pDigitsMgr->StopTimer(m_rLine.m_rstKind.m_uPauseTimer);
    m_strDigits.EraseAll();
}

void CAnalogLineState::ActivatedAction()
{
    const unsigned uChild = ActivatedChildState();
    uChild == CAnalogLineContext::uNO_STATE ? ActivatedActivity() : TransitionTo(uChild);
}

void CAnalogLineState::SetCurrentState(CState* pState)
{
    CAnalogLineState& rNext = *static_cast<CAnalogLineState*>(pState);
    if (const CAnalogLineState* const pCurrent = m_rLine.GetCurrentState())
    {
        LineTrace(eTRACE_DEBUG, "%s - Change state from \"%s\" to \"%s\"", pCurrent->GetDisplayName(),
                  rNext.GetDisplayName());
    }
    else
    {
        LineTrace(eTRACE_DEBUG, "%s - Go to initial state \"%s\"", rNext.GetDisplayName());
    }
    m_rLine.ChangeState(rNext);
}

void CAnalogLineState::TransitionTo(unsigned uState) const
{
    CAnalogLineState* const pTarget = m_rLine.GetState(uState);
    if (pTarget != nullptr && JX_ASSERT(m_rLine.GetCurrentState() != nullptr))
    {
        CTransition transition(m_rLine.GetCurrentState(), pTarget);
        transition.ExitState();
        transition.EnterState();
    }
}

void CAnalogLineState::TraceNotHandled(const char* pszEvent) const
{
    if (GetParent() == nullptr)
    {
        LineTrace(eTRACE_DEBUG, "%s - Event %s was not handled", pszEvent);
        return;
    }
    LineTrace(eTRACE_DEBUG, "%s - Event %s was not handled by state \"%s\", send the event to his parent \"%s\"",
              pszEvent, GetDisplayName(), GetParent()->GetName().CStr());
}

void CAnalogLineState::TraceUnexpectedCall(unsigned uCallId, const char* pszEvent,
                                           std::span<const unsigned> expected) const
{
    CString strExpected;
    switch (expected.size())
    {
    case 0:
        break;
    case 1:
        strExpected.Format(0, " Expected call is %d.", expected[0]);
        break;
    case 2:
        strExpected.Format(0, " Expected calls are %d and %d.", expected[0], expected[1]);
        break;
    case 3:
        strExpected.Format(0, " Expected calls are %d, %d and %d.", expected[0], expected[1], expected[2]);
        break;
    default:
        JX_ASSERT(false);
        strExpected = " The number of expected call is erroneous.";
    }
    LineTrace(eTRACE_ERROR, "%s - State %s - Receive %s for unexpected call %d.%s", GetDisplayName(), pszEvent, uCallId,
              strExpected.CStr());
}

bool CAnalogLineState::ReserveChannel(bool bUseReserve) const
{
    if (!m_rLine.m_bChannelReserved)
    {
        m_rLine.m_bChannelReserved = m_rLine.m_pLineCtrl->ReserveChannel(m_rLine.m_uChannelId, bUseReserve);
    }
    return m_rLine.m_bChannelReserved;
}

void CAnalogLineState::FreeChannel() const
{
    if (std::exchange(m_rLine.m_bChannelReserved, false))
    {
        m_rLine.m_pLineCtrl->FreeChannel(m_rLine.m_uChannelId);
    }
}

void CAnalogLineState::PlayToneA(CLineToneProvision::EToneScenario eScenario) const
{
    const bool bForCaller = eScenario == eSCENARIO_RINGBACK_FOR_CALLER;
    m_rLine.m_pLineCtrl->StartToneA(m_rLine.m_uChannelId, CLineToneProvision::GetTone(eScenario), !bForCaller,
                                    bForCaller);
}

bool CAnalogLineState::IsHeldByFarEnd(unsigned uCallId) const
{
    const CCallTableLock table = m_rLine.LockCallTable();
    // A member of a ring group loses its side when another one answers, before it hears of the release.
    const CCallPeer* const pPeer = table->GetCallPeer(uCallId);
    return pPeer != nullptr && pPeer->GetProperties().GetInt(m_rLine.m_rstKind.m_eRemoteHoldProperty) != 0;
}

void CAnalogLineState::UpdateHoldTone(unsigned uCallId) const
{
    const bool bHeld = IsHeldByFarEnd(uCallId);
    if (bHeld != m_rLine.m_bHoldTonePlaying)
    {
        LineTrace(eTRACE_DEBUG, "%s - State %s - %s %s for call %d.", GetDisplayName(), bHeld ? "Play" : "Stop",
                  GetHoldToneName(), uCallId);
        PlayHoldTone(bHeld);
    }
}

void CAnalogLineState::StopHoldTone() const
{
    if (m_rLine.m_bHoldTonePlaying)
    {
        LineTrace(eTRACE_DEBUG, "%s - State %s - Stop %s.", GetDisplayName(), GetHoldToneName());
        PlayHoldTone(false);
    }
}

void CAnalogLineState::PlayHoldTone(bool bPlay) const
{
    m_rLine.m_bHoldTonePlaying = bPlay;
    if (!m_rLine.m_bMusicOnHold)
    {
        bPlay ? PlayToneA(eSCENARIO_HOLD) : StopToneA();
        return;
    }
    ILineCtrl& rCtrl = *m_rLine.m_pLineCtrl;
    bPlay ? rCtrl.StartMusicOnHoldA(m_rLine.m_uChannelId) : rCtrl.StopMusicOnHoldA(m_rLine.m_uChannelId);
}

bool CAnalogLineState::HasVoiceInformation() const
{
    std::vector<ICallServicesProvision::SVoiceInfoRule> vecRules;
    m_rLine.m_pCallServicesProvision->GetVoiceInfoRules(m_rLine.m_id, vecRules);
    return !vecRules.empty();
}

void CAnalogLineState::StartVoiceInformation() const
{
    m_rLine.m_commandDigits.Reset(CCommandDigitsInterface::eNONE, true);
    m_rLine.m_commandDigits.Dtmf('*');
}

void CAnalogLineState::StampWithLine(CCallProperties& rProperties) const
{
    rProperties.SetPropertyInt(uCP_LINE_ID, static_cast<int>(m_rLine.m_uLineId));
    rProperties.SetPropertyInt(uCP_CHANNEL_ID, static_cast<int>(m_rLine.m_uChannelId));
}

unsigned CAnalogLineState::PlaceCall(CCallProperties calling, const CCallProperties& rCalled,
                                     const CCallInterfaceId* pDestination) const
{
    StampWithLine(calling);
    unsigned uCallId = uNO_CALL;
    {
        const CCallTableLock table = m_rLine.LockCallTable();
        const CCall& rCall = *table->CreateCall(m_rLine.m_id, calling, rCalled);
        if (pDestination != nullptr)
        {
            rCall.GetDstCallPeer()->SetInterfaceId(*pDestination);
        }
        uCallId = rCall.GetSrcCallId();
    }
    m_rLine.m_spCallInterface->CallSetup(uCallId);
    return uCallId;
}

unsigned CAnalogLineState::CallTransferTarget(unsigned uCallId, std::initializer_list<ECallPropertyType> marks) const
{
    JX_ASSERT(uCallId != uNO_CALL);
    unsigned uTargetId = uNO_CALL;
    if (!CCallManagerHelper::CreateTransfereeTargetCall(m_rLine.m_id, uCallId, m_rLine.m_transferTarget, uTargetId))
    {
        LineTrace(eTRACE_WARNING,
                  "%s - The tranfer cannot be accepted because the call %d don't exist or we unable to create the new "
                  "call.",
                  uCallId);
        TransferRejectA(uCallId);
        return uNO_CALL;
    }

    {
        const CCallTableLock table = m_rLine.LockCallTable();
        CCallProperties& rOwn = table->GetCallPeer(uTargetId)->GetProperties(); // The line's reference keeps it.
        for (const ECallPropertyType eMark : marks)
        {
            rOwn.ClearPropertyInt(eMark);
        }
    }
    m_rLine.m_spCallInterface->CallSetup(uTargetId);
    return uTargetId;
}

bool CAnalogLineState::AddRefCall(unsigned uCallId) const
{
    const CCallTableLock table = m_rLine.LockCallTable();
    CCall* const pCall = table->AddRefCall(m_rLine.m_id, uCallId);
    if (pCall != nullptr)
    {
        StampWithLine(pCall->GetCallPeer(uCallId)->GetProperties());
    }
    return pCall != nullptr;
}

void CAnalogLineState::SendCallProgressA(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo) const
{
    if (JX_ASSERT(uCallId != uNO_CALL))
    {
        m_rLine.m_spCallInterface->CallProgress(uCallId, std::move(pInfo));
    }
}

void CAnalogLineState::SendCallConnectA(unsigned uCallId) const
{
    if (JX_ASSERT(uCallId != uNO_CALL))
    {
        m_rLine.m_spCallInterface->CallConnect(uCallId, nullptr);
    }
}

void CAnalogLineState::ReleaseCall(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo) const
{
    if (JX_ASSERT(uCallId != uNO_CALL))
    {
        m_rLine.DropCallReference(uCallId);
        m_rLine.m_spCallInterface->CallRelease(uCallId, uCause, std::move(pInfo));
    }
}

} // namespace JxTech
