#pragma once

#include "Architecture/CState.h"
#include "ClkSync/ClkSyncInterfaces.h"

#include <map>
#include <memory>

namespace JxTech
{

class CClkAnalyzer;
class CClkSyncStateMachine;

// A state of a master or of a slave: a root with four states below it. What one does not handle goes to the root.
class CClkSyncState : public CState
{
public:
    enum EState : unsigned
    {
        eROOT,
        eINITIALIZING,
        eLISTENING,
        eREGISTERING = eLISTENING,
        eSYNTONIZING,
        eSYNTONIZED = eSYNTONIZING,
        eDISABLED,
        eSTATE_COUNT
    };

    enum ETimerId : uint32_t
    {
        eTIMERID_REGISTRATION_ATTEMPT,
        eTIMERID_CANCELLATION_ATTEMPT,
        eTIMERID_UNREGISTER_ATTEMPT,
        eTIMERID_REGISTRATION_LEASE,
        eTIMERID_REGISTRATION_CHECK,
        eTIMERID_PRIMARY_MASTER_POLL,
        eTIMERID_COUNT
    };

    virtual void EnableClockSync() { Pass("EnableClockSync", &CClkSyncState::EnableClockSync); }
    virtual void DisableClockSync() { Pass("DisableClockSync", &CClkSyncState::DisableClockSync); }
    virtual void OnTimer(ETimerId eTimer) { Pass("OnTimer", &CClkSyncState::OnTimer, eTimer); }

protected:
    CClkSyncState(const char* pszName, CClkSyncStateMachine& rMachine) : CState(pszName), m_rMachine(rMachine) {}

    template <class STATE, class... PARAMETERS>
    void Pass(const char* pszEvent, void (STATE::*pfnEvent)(PARAMETERS...),
              std::type_identity_t<PARAMETERS>... arguments)
    {
        TraceUnhandled(pszEvent);
        if (GetParent() != nullptr)
        {
            (static_cast<STATE*>(GetParent())->*pfnEvent)(arguments...);
        }
    }

    void ChangeState(EState eState);
    void StartTimer(ETimerId eTimer, uint64_t uTimeoutMs);
    void StopTimer(ETimerId eTimer);
    void Send(CClkSyncPacket::EType eType, const CSocketAddr& rPeer, std::span<const uint8_t> payload = {});
    void OnStopped(); // The peers know, or cannot be told. Ends the machine if it is stopping.

    IClkSyncIOCtrl& GetIOCtrl() const;
    IClkSyncMgr& GetMgr() const;

private:
    void SetCurrentState(CState* pState) final;
    void TraceUnhandled(const char* pszEvent) const;

    CClkSyncStateMachine& m_rMachine;
};

// What the machines of master and slave share. Stop takes leave of the peers first; the engine hears when that is over.
class CClkSyncStateMachine : public IClkSyncPacketListener, private IClkSyncTimerListener
{
public:
    struct SSurroundings
    {
        IClkSyncEngine& m_rEngine;
        IClkSyncIOCtrl& m_rIOCtrl;
        IClkSyncMgr& m_rMgr;
    };

    virtual ~CClkSyncStateMachine() = default;

    void Start();
    void Stop();
    void OnPacket(const CClkSyncPacket& rPacket) final;

    CClkSyncState& GetCurrentState() const { return *m_pCurrentState; } // From Start on.
    virtual CClkAnalyzer* GetAnalyzer() { return nullptr; }

protected:
    CClkSyncStateMachine(const char* pszRole, const SSurroundings& rstSurroundings);

    // In the order of EState.
    template <class... STATES, class MACHINE>
    void MakeStates(MACHINE& rMachine)
    {
        m_apStates = {std::make_unique<STATES>(rMachine)...};
        LinkStates();
    }

    // False: not for this role, or not from whom it may come.
    virtual bool Dispatch(const CClkSyncPacket& rPacket) = 0;

private:
    friend class CClkSyncState;

    void LinkStates();
    void OnTimer(uint32_t uId) final;

    const char* const m_pszRole;
    const SSurroundings m_stSurroundings;
    const uint32_t m_uTimerIdOffset;
    std::array<std::unique_ptr<CClkSyncState>, CClkSyncState::eSTATE_COUNT> m_apStates;
    CClkSyncState* m_pCurrentState = nullptr;
    std::map<CClkSyncPacket::EType, uint32_t> m_mapNextSequence;

    enum class EPhase
    {
        eRUNNING,
        eSTOPPING,
        eSTOPPED
    } m_ePhase = EPhase::eSTOPPED;
};

} // namespace JxTech
