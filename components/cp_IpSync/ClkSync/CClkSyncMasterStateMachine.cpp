/*
 * Runs the master's side of the registration protocol. Dispatch turns each valid request into a
 * call on the current state, and the states work on one table of slaves that belongs to the
 * machine. INITIALIZING empties the table and enables the device, LISTENING and SYNTONIZING take
 * turns as the table empties and fills, and DISABLED tells the remaining slaves until they
 * acknowledge or the attempts run out. AddSlave and RemoveSlave keep the table, the device and the
 * manager in step, so a running master should change the table through them.
 */
#include "ClkSync/CClkSyncMasterStateMachine.h"

#include <ranges>
#include <vector>

namespace JxTech
{

using enum CClkSyncPacket::EType;

// The requests that Dispatch can make of a state. The defaults hand them to Pass, so a state
// overrides only those it answers itself.
class CClkSyncMasterStateMachine::CMasterState : public CClkSyncState
{
public:
    virtual void RegistrationRequested(const CSocketAddr& rSlave, const CMac& rMac)
    {
        Pass("RegistrationRequested", &CMasterState::RegistrationRequested, rSlave, rMac);
    }
    virtual void UnregistrationRequested(const CSocketAddr& rSlave)
    {
        Pass("UnregistrationRequested", &CMasterState::UnregistrationRequested, rSlave);
    }
    virtual void RegistrationCancelledAck(const CSocketAddr& rSlave)
    {
        Pass("RegistrationCancelledAck", &CMasterState::RegistrationCancelledAck, rSlave);
    }

protected:
    CMasterState(const char* pszName, CClkSyncMasterStateMachine& rMaster)
        : CClkSyncState(pszName, rMaster), m_rmapSlaves(rMaster.m_mapSlaves), m_uMaxSlaves(rMaster.m_uMaxSlaves)
    {
    }

    // Does not look at the limit; that is up to the caller. The new entry starts with m_bRefreshed
    // set, so a slave that registers just before a check is not dropped by it.
    void AddSlave(const CSocketAddr& rSlave, const CMac& rMac)
    {
        Send(eREGISTRATION_ACCEPTED, rSlave);
        m_rmapSlaves[rSlave] = {rMac};
        GetIOCtrl().AddClient(rSlave);
        GetMgr().OnSlaveRegistered(rSlave, rMac);
    }

    // False when it is not listed.
    bool RemoveSlave(const CSocketAddr& rSlave)
    {
        // The extracted node keeps the MAC address after the entry has left the table, so the
        // manager can still be told which slave is gone.
        const auto slave = m_rmapSlaves.extract(rSlave);
        if (!slave.empty())
        {
            GetIOCtrl().RemoveClient(rSlave);
            GetMgr().OnSlaveUnregistered(rSlave, slave.mapped().m_mac);
        }
        return !slave.empty();
    }

    std::map<CSocketAddr, SSlaveInfo>& m_rmapSlaves;
    const uint32_t m_uMaxSlaves;
};

class CClkSyncMasterStateMachine::CRootState final : public CMasterState
{
public:
    explicit CRootState(CClkSyncMasterStateMachine& rMaster) : CMasterState("ROOT", rMaster) {}

    void DisableClockSync() override { ChangeState(eDISABLED); }
};

class CClkSyncMasterStateMachine::CInitializingState final : public CMasterState
{
public:
    explicit CInitializingState(CClkSyncMasterStateMachine& rMaster) : CMasterState("INITIALIZING", rMaster) {}

    void ActivatedAction() override
    {
        // Slaves that never acknowledged their cancellation can still be listed from before. The
        // device is enabled without clients, so they have to register anew.
        m_rmapSlaves.clear();
        GetIOCtrl().MasterEnable();
        ChangeState(eLISTENING);
    }
};

class CClkSyncMasterStateMachine::CListeningState final : public CMasterState
{
public:
    explicit CListeningState(CClkSyncMasterStateMachine& rMaster) : CMasterState("LISTENING", rMaster) {}

    void RegistrationRequested(const CSocketAddr& rSlave, const CMac& rMac) override
    {
        // The entry must exist before the change, as SYNTONIZING counts on a table that is not
        // empty.
        AddSlave(rSlave, rMac);
        ChangeState(eSYNTONIZING);
    }
};

class CClkSyncMasterStateMachine::CSyntonizingState final : public CMasterState
{
public:
    explicit CSyntonizingState(CClkSyncMasterStateMachine& rMaster) : CMasterState("SYNTONIZING", rMaster) {}

    void ActivatedAction() override { StartTimer(eTIMERID_REGISTRATION_CHECK, ms_uREGISTRATION_CHECK_TIMEOUT_MS); }
    void ExitAction() override { StopTimer(eTIMERID_REGISTRATION_CHECK); }

    void RegistrationRequested(const CSocketAddr& rSlave, const CMac& rMac) override
    {
        // Known slaves are looked up before the limit is checked, so that they can renew when the
        // table is full. With a limit of 2 and two entries, both are still accepted and only a
        // third slave is turned away.
        if (const auto it = m_rmapSlaves.find(rSlave); it != m_rmapSlaves.end())
        {
            // The device and the manager already know this slave, so only the answer and the mark
            // are needed. The MAC address of the first request stays in the table.
            Send(eREGISTRATION_ACCEPTED, rSlave);
            it->second.m_bRefreshed = true;
        }
        else if (m_rmapSlaves.size() < m_uMaxSlaves)
        {
            AddSlave(rSlave, rMac);
        }
        else
        {
            // No denial: there are slaves that answer one with their next request at once.
            GetMgr().OnMaxSlavesReached(rSlave, rMac, m_uMaxSlaves);
        }
    }

    void UnregistrationRequested(const CSocketAddr& rSlave) override
    {
        // An unlisted slave gets no answer here, unlike in DISABLED.
        if (!RemoveSlave(rSlave))
        {
            return;
        }
        Send(eUNREGISTRATION_ACK, rSlave);
        if (m_rmapSlaves.empty())
        {
            ChangeState(eLISTENING);
        }
    }

    void OnTimer(ETimerId) override
    {
        // RemoveSlave erases from the table, which would invalidate the iterator of the loop
        // below. The addresses are therefore copied first and the entries removed afterwards.
        std::vector<CSocketAddr> vecSilent;
        for (auto& [rSlave, rstInfo] : m_rmapSlaves | std::views::reverse)
        {
            // Reads the mark and clears it for the next period. A slave that registers at 0 s and
            // then falls silent passes the check at 60 s with its initial mark, and is dropped by
            // the one at 120 s.
            if (!std::exchange(rstInfo.m_bRefreshed, false))
            {
                vecSilent.push_back(rSlave);
            }
        }
        for (const CSocketAddr& rSlave : vecSilent)
        {
            RemoveSlave(rSlave);
        }

        if (m_rmapSlaves.empty())
        {
            ChangeState(eLISTENING);
            return;
        }
        StartTimer(eTIMERID_REGISTRATION_CHECK, ms_uREGISTRATION_CHECK_TIMEOUT_MS);
    }
};

class CClkSyncMasterStateMachine::CDisabledState final : public CMasterState
{
public:
    explicit CDisabledState(CClkSyncMasterStateMachine& rMaster) : CMasterState("DISABLED", rMaster) {}

    void EntryAction() override { GetIOCtrl().Disable(); }
    void ActivatedAction() override
    {
        m_nAttempts = 0;
        CancelRegistrations();
    }
    void ExitAction() override { StopTimer(eTIMERID_CANCELLATION_ATTEMPT); }

    void EnableClockSync() override { ChangeState(eINITIALIZING); }
    void OnTimer(ETimerId) override { CancelRegistrations(); }

    void RegistrationCancelledAck(const CSocketAddr& rSlave) override
    {
        // No report to the manager here: CancelRegistrations has made it along with the message
        // that is now acknowledged.
        m_rmapSlaves.erase(rSlave);
        if (m_rmapSlaves.empty())
        {
            OnStopped();
        }
    }

    void UnregistrationRequested(const CSocketAddr& rSlave) override
    {
        // Acknowledged even when the slave is not listed, so that it can stop asking. If this
        // empties the table, the next timer tick notices it and stops the master.
        RemoveSlave(rSlave);
        Send(eUNREGISTRATION_ACK, rSlave);
    }

private:
    void CancelRegistrations()
    {
        // The last message gets its full time for an answer, too: five rounds go out at 0, 5, 10,
        // 15 and 20 s, and the call at 25 s gives up. Slaves still silent by then stay in the
        // table until INITIALIZING clears it.
        if (m_rmapSlaves.empty() || m_nAttempts == ms_nMAX_REG_CANCELLATION_ATTEMPTS)
        {
            OnStopped();
            return;
        }
        ++m_nAttempts;
        for (const auto& [rSlave, rstInfo] : m_rmapSlaves)
        {
            Send(eREGISTRATION_CANCELLED, rSlave);
            GetMgr().OnSlaveUnregistered(rSlave, rstInfo.m_mac);
        }
        StartTimer(eTIMERID_CANCELLATION_ATTEMPT, ms_uREGISTRATION_CANCELLATION_ATTEMPT_TIMEOUT_MS);
    }

    int m_nAttempts = 0;
};

CClkSyncMasterStateMachine::CClkSyncMasterStateMachine(const SSurroundings& rstSurroundings, uint32_t uMaxSlaves)
    : CClkSyncStateMachine("master", rstSurroundings), m_uMaxSlaves(uMaxSlaves)
{
    MakeStates<CRootState, CInitializingState, CListeningState, CSyntonizingState, CDisabledState>(*this);
}

bool CClkSyncMasterStateMachine::Dispatch(const CClkSyncPacket& rPacket)
{
    if (!rPacket.IsValid())
    {
        return false;
    }
    // The cast holds because the constructor makes only states derived from CMasterState.
    auto& rState = static_cast<CMasterState&>(GetCurrentState());
    switch (rPacket.m_eType)
    {
    case eREGISTRATION_REQUESTED:
    {
        CMac mac;
        // A shorter payload leaves the default address. This is normal for a slave that only
        // polls, as its request carries no MAC address.
        if (rPacket.m_blobPayload.GetSize() >= sizeof(CMac::Bytes))
        {
            mac.SetMac(rPacket.m_blobPayload.Span().data());
        }
        rState.RegistrationRequested(rPacket.m_peer, mac);
        return true;
    }
    case eUNREGISTRATION_REQUESTED:
        rState.UnregistrationRequested(rPacket.m_peer);
        return true;
    case eREGISTRATION_CANCELLED_ACK:
        rState.RegistrationCancelledAck(rPacket.m_peer);
        return true;
    default:
        return false;
    }
}

} // namespace JxTech
