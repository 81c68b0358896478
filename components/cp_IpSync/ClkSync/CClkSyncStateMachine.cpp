/*
 * Carries events to the current state and gives the states their way out to engine, device and
 * manager. Packets pass through the derived machine's Dispatch, while timers and Stop go straight
 * to the current state; what a state does not override climbs to the root. LinkStates has to run
 * before Start. The phase goes from running to stopping to stopped, and OnStopped makes the last
 * step.
 */
#include "ClkSync/CClkSyncStateMachine.h"

#include "Architecture/CTransition.h"
#include "Basic/JxAssert.h"

namespace JxTech
{

// A state

void CClkSyncState::ChangeState(EState eState)
{
    CTransition transition(m_rMachine.m_pCurrentState, m_rMachine.m_apStates[eState].get());
    transition.ExitState();
    transition.EnterState();
}

void CClkSyncState::SetCurrentState(CState* pState)
{
    // Null before the first entry, which therefore gets the other trace below.
    if (const CState* const pFormer = std::exchange(m_rMachine.m_pCurrentState, static_cast<CClkSyncState*>(pState)))
    {
        ClkSyncTrace(eTRACE_DEBUG, "Change state from \"%s\" to \"%s\"", pFormer->GetName().CStr(),
                     pState->GetName().CStr());
        return;
    }
    ClkSyncTrace(eTRACE_DEBUG, "Go to initial state \"%s\"", pState->GetName().CStr());
}

void CClkSyncState::TraceUnhandled(const char* pszEvent) const
{
    if (GetParent() == nullptr)
    {
        ClkSyncTrace(eTRACE_DEBUG, "Event %s was not handled in %s state machine", pszEvent, m_rMachine.m_pszRole);
        return;
    }
    ClkSyncTrace(eTRACE_DEBUG, "Event %s was not handled by state \"%s\", send the event to his parent \"%s\"",
                 pszEvent, GetName().CStr(), GetParent()->GetName().CStr());
}

void CClkSyncState::StartTimer(ETimerId eTimer, uint64_t uTimeoutMs)
{
    // The engine's ids are shared, so a machine adds the start of its reserved block: with an
    // offset of 12, the poll of the primary master, 5, is timer 17.
    m_rMachine.m_stSurroundings.m_rEngine.StartTimer(m_rMachine.m_uTimerIdOffset + eTimer, uTimeoutMs, m_rMachine);
}

void CClkSyncState::StopTimer(ETimerId eTimer)
{
    m_rMachine.m_stSurroundings.m_rEngine.StopTimer(m_rMachine.m_uTimerIdOffset + eTimer);
}

void CClkSyncState::Send(CClkSyncPacket::EType eType, const CSocketAddr& rPeer, std::span<const uint8_t> payload)
{
    // Each packet type has its own counter, common to all peers. The map creates it as 0, so the
    // first packet of a type has sequence 0.
    GetIOCtrl().SendPacket({.m_eType = eType,
                            .m_uSequence = m_rMachine.m_mapNextSequence[eType]++,
                            .m_peer = rPeer,
                            .m_blobPayload = CBlob(payload.data(), static_cast<unsigned>(payload.size()))});
}

void CClkSyncState::OnStopped()
{
    // Has no effect while the machine runs. The phase changes first, so that a second call does
    // nothing, and the engine hears of it last, after the exit.
    if (m_rMachine.m_ePhase == CClkSyncStateMachine::EPhase::eSTOPPING)
    {
        m_rMachine.m_ePhase = CClkSyncStateMachine::EPhase::eSTOPPED;
        ExitToRoot();
        m_rMachine.m_stSurroundings.m_rEngine.OnStateMachineStopped();
    }
}

IClkSyncIOCtrl& CClkSyncState::GetIOCtrl() const
{
    return m_rMachine.m_stSurroundings.m_rIOCtrl;
}

IClkSyncMgr& CClkSyncState::GetMgr() const
{
    return m_rMachine.m_stSurroundings.m_rMgr;
}

// The machine

CClkSyncStateMachine::CClkSyncStateMachine(const char* pszRole, const SSurroundings& rstSurroundings)
    : m_pszRole(pszRole), m_stSurroundings(rstSurroundings),
      m_uTimerIdOffset(rstSurroundings.m_rEngine.ReserveTimerIds(CClkSyncState::eTIMERID_COUNT))
{
}

void CClkSyncStateMachine::LinkStates()
{
    CClkSyncState* const pRoot = m_apStates[CClkSyncState::eROOT].get();
    for (const std::unique_ptr<CClkSyncState>& rpState : m_apStates)
    {
        // This makes the root its own parent until the call after the loop corrects it. The root's
        // null parent is what ends Pass.
        rpState->SetHierarchy(pRoot, nullptr);
    }
    pRoot->SetHierarchy(nullptr, m_apStates[CClkSyncState::eINITIALIZING].get());
}

void CClkSyncStateMachine::Start()
{
    m_ePhase = EPhase::eRUNNING;
    m_apStates[CClkSyncState::eROOT]->StartStateMachine();
}

void CClkSyncStateMachine::Stop()
{
    if (m_ePhase == EPhase::eRUNNING)
    {
        m_ePhase = EPhase::eSTOPPING;
        // With no peer to tell, the machine may have stopped before this returns.
        m_pCurrentState->DisableClockSync();
    }
}

void CClkSyncStateMachine::OnPacket(const CClkSyncPacket& rPacket)
{
    // While stopping, packets still count, since an acknowledgement may end the machine. Once
    // stopped, they are dropped without the warning.
    if (m_ePhase != EPhase::eSTOPPED && !Dispatch(rPacket))
    {
        ClkSyncTrace(eTRACE_WARNING, "Incoming packet with source address %s:%d is invalid.",
                     rPacket.m_peer.GetAddress(true).CStr(), rPacket.m_peer.GetPort());
    }
}

void CClkSyncStateMachine::OnTimer(uint32_t uId)
{
    if (JX_ASSERT(uId < m_uTimerIdOffset + CClkSyncState::eTIMERID_COUNT && uId >= m_uTimerIdOffset))
    {
        m_pCurrentState->OnTimer(static_cast<CClkSyncState::ETimerId>(uId - m_uTimerIdOffset));
    }
}

} // namespace JxTech
