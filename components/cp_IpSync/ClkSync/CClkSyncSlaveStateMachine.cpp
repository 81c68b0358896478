/*
 * Runs the slave's side: it registers with a master, lets the device follow that master's clock,
 * and renews the registration before the lease ends. REGISTERING asks until a host accepts,
 * SYNTONIZED keeps the device enabled and feeds its timestamps to the analyzer, and DISABLED takes
 * leave of the master. While the redundant master is in use, SYNTONIZED also polls the primary one
 * and goes back as soon as that answers. The addresses, the choice of host and the registered flag
 * belong to the machine, because they must outlive a change of state.
 */
#include "ClkSync/CClkSyncSlaveStateMachine.h"

#include "Resolver/DnsLookups.h"

namespace JxTech
{

using enum CClkSyncPacket::EType;

namespace
{

// Leaves the any address when there is none.
bool Resolve(const CFqdn& rHost, CSocketAddr& rAddress)
{
    if (!GetHostByName(rHost.GetHost().CStr(), rAddress, CSocketAddr::eINET,
                       CClkSyncSlaveStateMachine::ms_uLOOKUP_TIMEOUT_MS))
    {
        // A stale address would still count as the master in Dispatch, or as a poll under way in
        // IsPolledPrimary.
        rAddress.Reset();
        return false;
    }
    rAddress.SetPort(rHost.GetPort());
    return true;
}

} // namespace

// The events that Dispatch can raise; the defaults hand them to Pass. Only acceptance and denial
// carry their source, since these two can come from the polled primary as well as from the current
// master.
class CClkSyncSlaveStateMachine::CSlaveState : public CClkSyncState
{
public:
    virtual void TimestampRcved(bool bRemote, uint64_t uTimestampUs, uint32_t uSequence)
    {
        Pass("TimestampRcved", &CSlaveState::TimestampRcved, bRemote, uTimestampUs, uSequence);
    }
    virtual void RegistrationAccepted(const CSocketAddr& rSource)
    {
        Pass("RegistrationAccepted", &CSlaveState::RegistrationAccepted, rSource);
    }
    virtual void RegistrationDenied(const CSocketAddr& rSource)
    {
        Pass("RegistrationDenied", &CSlaveState::RegistrationDenied, rSource);
    }
    virtual void RegistrationCancelled() { Pass("RegistrationCancelled", &CSlaveState::RegistrationCancelled); }
    virtual void UnregistrationAck() { Pass("UnregistrationAck", &CSlaveState::UnregistrationAck); }

protected:
    CSlaveState(const char* pszName, CClkSyncSlaveStateMachine& rSlave)
        : CClkSyncState(pszName, rSlave), m_rSlave(rSlave)
    {
    }

    const CString& GetMasterHost() const { return m_rSlave.GetCurrentMaster().GetHost(); }

    // Serves both the first registration and the renewals. Each request starts the attempt timer,
    // which is stopped by BeginLease or by leaving the state; otherwise it reports the request as
    // unanswered.
    void RequestRegistration()
    {
        Send(eREGISTRATION_REQUESTED, m_rSlave.m_master, m_rSlave.m_stSettings.m_mac.GetMac());
        StartTimer(eTIMERID_REGISTRATION_ATTEMPT, ms_uREGISTRATION_ATTEMPT_TIMEOUT_MS);
    }

    CClkSyncSlaveStateMachine& m_rSlave;
};

class CClkSyncSlaveStateMachine::CRootState final : public CSlaveState
{
public:
    explicit CRootState(CClkSyncSlaveStateMachine& rSlave) : CSlaveState("ROOT", rSlave) {}

    void DisableClockSync() override { ChangeState(eDISABLED); }
};

class CClkSyncSlaveStateMachine::CInitializingState final : public CSlaveState
{
public:
    explicit CInitializingState(CClkSyncSlaveStateMachine& rSlave) : CSlaveState("INITIALIZING", rSlave) {}

    void ActivatedAction() override
    {
        const SSettings& rstSettings = m_rSlave.m_stSettings;
        // The saved data goes by the name of the primary host, even when the redundant one is in
        // use.
        m_rSlave.m_analyzer.Initialize(rstSettings.m_strSavedDataPath, rstSettings.m_primary.GetHost());
        ChangeState(eREGISTERING);
    }
};

class CClkSyncSlaveStateMachine::CRegisteringState final : public CSlaveState
{
public:
    explicit CRegisteringState(CClkSyncSlaveStateMachine& rSlave) : CSlaveState("REGISTERING", rSlave) {}

    void ActivatedAction() override
    {
        m_nFailures = 0;
        GetMgr().OnSlaveRegistering();
        Register();
    }
    void ExitAction() override { StopTimer(eTIMERID_REGISTRATION_ATTEMPT); }

    void OnTimer(ETimerId) override
    {
        if (++m_nFailures == ms_nMAX_FAILED_REGISTER)
        {
            // The other host gets the full number of attempts before the next switch. Without a
            // redundant host, the same one is tried again.
            m_nFailures = 0;
            m_rSlave.SwitchMasterHost();
        }
        ClkSyncTrace(eTRACE_WARNING, "Registration to master at address %s timed out, now retrying.",
                     GetMasterHost().CStr());
        GetMgr().OnMasterUnreachable(GetMasterHost());
        Register();
    }

    void RegistrationAccepted(const CSocketAddr&) override
    {
        ClkSyncTrace(eTRACE_DEBUG, "Registration accepted by the %s master host.", m_rSlave.GetMasterKind());
        ChangeState(eSYNTONIZED);
    }

    // The timer brings the next request: at once, it would be denied at once.
    void RegistrationDenied(const CSocketAddr&) override
    {
        // Since the timer keeps running, a denial counts as a failure just like silence, and
        // enough of them lead to the other host.
        ClkSyncTrace(eTRACE_DEBUG, "Registration denied by the %s master host.", m_rSlave.GetMasterKind());
    }

private:
    void Register()
    {
        // The name is looked up for every attempt, so a new address takes effect without a
        // restart. A failed look-up does not end the attempts, because the timer is started all
        // the same.
        m_rSlave.ResolveMasterHost();
        RequestRegistration();
    }

    int m_nFailures = 0;
};

class CClkSyncSlaveStateMachine::CSyntonizedState final : public CSlaveState
{
public:
    explicit CSyntonizedState(CClkSyncSlaveStateMachine& rSlave) : CSlaveState("SYNTONIZED", rSlave) {}

    void EntryAction() override
    {
        EnableDevice();
        m_rSlave.m_bRegistered = true;
        GetMgr().OnSlaveStarted();
        BeginLease();
        if (m_rSlave.m_bUsingRedundant)
        {
            // The first poll goes out at once rather than after one interval, as the primary may
            // already be back.
            PollPrimary();
            GetMgr().OnRedundantMasterUsed(true);
        }
    }

    void ExitAction() override
    {
        StopTimer(eTIMERID_REGISTRATION_LEASE);
        StopTimer(eTIMERID_REGISTRATION_ATTEMPT);
        StopTimer(eTIMERID_PRIMARY_MASTER_POLL);
        // Ends the exception that Dispatch makes for the primary, so a late answer to a poll
        // cannot reach the next state.
        m_rSlave.m_polledPrimary.Reset();
        DisableDevice();
    }

    void OnTimer(ETimerId eTimer) override
    {
        switch (eTimer)
        {
        case eTIMERID_REGISTRATION_LEASE:
            return Refresh();
        case eTIMERID_PRIMARY_MASTER_POLL:
            return PollPrimary();
        default:
            // Of the timers that this state runs, only the one for an unanswered renewal is left.
            return OnRefreshUnanswered();
        }
    }

    void RegistrationAccepted(const CSocketAddr& rSource) override
    {
        // An acceptance from the current master renews the lease; one from the polled primary
        // means that it is back.
        if (!m_rSlave.IsPolledPrimary(rSource))
        {
            BeginLease();
            return;
        }
        LeaveRedundantMaster();
        GetMgr().OnRedundantMasterUsed(false);
        // The answer to the poll does not count as the registration. REGISTERING asks the primary
        // again, this time with the MAC address.
        ChangeState(eREGISTERING);
    }

    void RegistrationDenied(const CSocketAddr& rSource) override
    {
        m_rSlave.m_bRegistered = false;
        // Even a denial shows that the primary is up, which is reason enough to leave the
        // redundant master for it.
        if (m_rSlave.IsPolledPrimary(rSource))
        {
            LeaveRedundantMaster();
        }
        ChangeState(eREGISTERING);
    }

    void RegistrationCancelled() override
    {
        // The acknowledgement lets the master strike the unit from its table. REGISTERING then
        // starts again with the same host.
        TakeLeave(eREGISTRATION_CANCELLED_ACK);
        ChangeState(eREGISTERING);
    }

    void TimestampRcved(bool bRemote, uint64_t uTimestampUs, uint32_t uSequence) override
    {
        m_rSlave.m_analyzer.UpdateData(bRemote, uTimestampUs, uSequence);
    }

private:
    // Called on entry and for each renewal. The attempt timer must stop here, or an answered
    // request would be counted as a failure later.
    void BeginLease()
    {
        m_nFailures = 0;
        StopTimer(eTIMERID_REGISTRATION_ATTEMPT);
        StartTimer(eTIMERID_REGISTRATION_LEASE, ms_uREGISTRATION_LEASE_TIMEOUT_MS);
    }

    void Refresh()
    {
        // The device was enabled with the former address, so a new one requires a restart, which
        // also clears the sequence numbers. With an unchanged address it runs on undisturbed.
        if (m_rSlave.ResolveMasterHost())
        {
            DisableDevice();
            EnableDevice();
        }
        RequestRegistration();
    }

    void OnRefreshUnanswered()
    {
        ClkSyncTrace(eTRACE_WARNING, "Registration to master at address %s timed out, retrying.",
                     GetMasterHost().CStr());
        GetMgr().OnMasterNotResponding(GetMasterHost());
        // The device stays enabled during the retries, so a few lost answers do not interrupt the
        // clock. With a limit of 3, two timeouts lead to another request and the third to the
        // other host.
        if (++m_nFailures < ms_nMAX_FAILED_REGISTER)
        {
            Refresh();
            return;
        }
        m_rSlave.SwitchMasterHost();
        ChangeState(eREGISTERING);
    }

    void PollPrimary()
    {
        // Started before the look-up, so that a failure to resolve the name does not end the
        // polling.
        StartTimer(eTIMERID_PRIMARY_MASTER_POLL, ms_uPRIMARY_MASTER_POLL_TIMEOUT_MS);
        const char* const pszHost = m_rSlave.m_stSettings.m_primary.GetHost().CStr();
        if (!m_rSlave.ResolvePrimaryMasterHost())
        {
            ClkSyncTrace(eTRACE_ERROR, "Cannot poll the primary master, could not resolve hostname %s.", pszHost);
            return;
        }
        const CSocketAddr& rPrimary = m_rSlave.m_polledPrimary;
        // Without a MAC address this is only a poll. No attempt timer is started, so silence has
        // no consequence but the next poll.
        Send(eREGISTRATION_REQUESTED, rPrimary);
        ClkSyncTrace(eTRACE_DEBUG, "Polling primary master host %s at %s:%d.", pszHost,
                     rPrimary.GetAddress(true).CStr(), rPrimary.GetPort());
    }

    void LeaveRedundantMaster()
    {
        // Must come before the switch: TakeLeave writes to the current host, which would otherwise
        // already be the primary.
        TakeLeave(eUNREGISTRATION_REQUESTED);
        m_rSlave.SwitchMasterHost();
        ClkSyncTrace(eTRACE_DEBUG, "Primary master host is back online, switching back to it.");
    }

    // Does not wait for an answer. With the flag cleared at once, a disable that follows finds
    // nothing to unregister and stops immediately.
    void TakeLeave(CClkSyncPacket::EType eLastWord)
    {
        m_rSlave.ResolveMasterHost();
        Send(eLastWord, m_rSlave.m_master);
        m_rSlave.m_bRegistered = false;
    }

    void EnableDevice()
    {
        // Kept apart from m_master, which a failed look-up resets. DISABLED falls back on it to
        // reach the master that still lists the unit.
        m_rSlave.m_followed = m_rSlave.m_master;
        GetIOCtrl().SlaveEnable(m_rSlave.m_master);
    }

    void DisableDevice()
    {
        // The two steps belong together: the analyzer must not carry sequence numbers over from
        // one run of the device to the next.
        GetIOCtrl().Disable();
        m_rSlave.m_analyzer.ClearSequenceNumbers();
    }

    int m_nFailures = 0;
};

class CClkSyncSlaveStateMachine::CDisabledState final : public CSlaveState
{
public:
    explicit CDisabledState(CClkSyncSlaveStateMachine& rSlave) : CSlaveState("DISABLED", rSlave) {}

    void ActivatedAction() override
    {
        if (!m_rSlave.m_master.IsValidAddress())
        {
            m_rSlave.m_master = m_rSlave.m_followed; // It lists the unit, whatever has become of its name.
        }
        m_nAttempts = 0;
        Unregister();
    }
    void ExitAction() override { StopTimer(eTIMERID_UNREGISTER_ATTEMPT); }

    void EnableClockSync() override { ChangeState(eINITIALIZING); }
    void OnTimer(ETimerId) override { Unregister(); }

    void UnregistrationAck() override
    {
        // A further tick would find the flag cleared and call OnStopped a second time.
        StopTimer(eTIMERID_UNREGISTER_ATTEMPT);
        m_rSlave.m_bRegistered = false;
        OnStopped();
    }

private:
    // To the address that is known: with silent name servers, five look-ups would outlast the service's patience.
    void Unregister()
    {
        // A unit that is not registered stops at once without sending anything. Otherwise the last
        // request also gets its full timeout: with a limit of 5, the sixth call gives up.
        if (!m_rSlave.m_bRegistered || m_nAttempts == ms_nMAX_UNREGISTER_ATTEMPTS)
        {
            OnStopped();
            return;
        }
        ++m_nAttempts;
        Send(eUNREGISTRATION_REQUESTED, m_rSlave.m_master);
        StartTimer(eTIMERID_UNREGISTER_ATTEMPT, ms_uUNREGISTER_ATTEMPT_TIMEOUT_MS);
    }

    int m_nAttempts = 0;
};

CClkSyncSlaveStateMachine::CClkSyncSlaveStateMachine(const SSurroundings& rstSurroundings, const SSettings& rstSettings)
    : CClkSyncStateMachine("slave", rstSurroundings), m_stSettings(rstSettings),
      m_analyzer(rstSurroundings.m_rIOCtrl, rstSurroundings.m_rMgr)
{
    MakeStates<CRootState, CInitializingState, CRegisteringState, CSyntonizedState, CDisabledState>(*this);
}

bool CClkSyncSlaveStateMachine::Dispatch(const CClkSyncPacket& rPacket)
{
    auto& rState = static_cast<CSlaveState&>(GetCurrentState());
    // Timestamps come from the device, so they are handed on before the check of the peer, which
    // is meant for network packets.
    if (rPacket.IsTimestamp())
    {
        rState.TimestampRcved(rPacket.m_eType == eREMOTE_TIMESTAMP, rPacket.m_uTimestampUs, rPacket.m_uSequence);
        return true;
    }

    // Neither a stranger nor the former master has a say, and a polled one can only answer the poll.
    const bool bAnswer = rPacket.m_eType == eREGISTRATION_ACCEPTED || rPacket.m_eType == eREGISTRATION_DENIED;
    if (rPacket.m_peer != m_master && !(bAnswer && IsPolledPrimary(rPacket.m_peer)))
    {
        return false;
    }
    switch (rPacket.m_eType)
    {
    case eREGISTRATION_ACCEPTED:
        rState.RegistrationAccepted(rPacket.m_peer);
        return true;
    case eREGISTRATION_DENIED:
        rState.RegistrationDenied(rPacket.m_peer);
        return true;
    case eREGISTRATION_CANCELLED:
        rState.RegistrationCancelled();
        return true;
    case eUNREGISTRATION_ACK:
        rState.UnregistrationAck();
        return true;
    default:
        return false;
    }
}

const CFqdn& CClkSyncSlaveStateMachine::GetCurrentMaster() const
{
    return m_bUsingRedundant ? m_stSettings.m_redundant : m_stSettings.m_primary;
}

void CClkSyncSlaveStateMachine::SwitchMasterHost()
{
    // Without a redundant host this does nothing, so callers can ask for a switch without checking
    // the settings.
    if (!m_stSettings.m_redundant.IsEmpty())
    {
        m_bUsingRedundant = !m_bUsingRedundant;
        ClkSyncTrace(eTRACE_DEBUG, "Switched to the %s master host.", GetMasterKind());
    }
}

bool CClkSyncSlaveStateMachine::ResolveMasterHost()
{
    // True only for a successful look-up with a different result. A failure resets m_master, so
    // the next success counts as a change even if the address is the same as before the failure.
    const CSocketAddr former = m_master;
    if (!Resolve(GetCurrentMaster(), m_master))
    {
        ClkSyncTrace(eTRACE_ERROR, "Could not resolve the master host %s.", GetCurrentMaster().GetHost().CStr());
        return false;
    }
    return m_master != former;
}

bool CClkSyncSlaveStateMachine::ResolvePrimaryMasterHost()
{
    // The result goes to m_polledPrimary and not to m_master, so the redundant master stays the
    // current one during the poll.
    if (!Resolve(m_stSettings.m_primary, m_polledPrimary))
    {
        ClkSyncTrace(eTRACE_ERROR, "Could not resolve the primary master host %s.",
                     m_stSettings.m_primary.GetHost().CStr());
        return false;
    }
    return true;
}

// From any port, but for that of the redundant master when both stand behind one address.
bool CClkSyncSlaveStateMachine::IsPolledPrimary(const CSocketAddr& rSource) const
{
    // An invalid address means that no poll is under way. If both masters share an address with
    // the primary on port 5000 and the redundant one on 5001, a packet from 5001 is an answer of
    // the current master, and one from another port answers the poll.
    return m_polledPrimary.IsValidAddress() && rSource.IsEqualAddress(m_polledPrimary) && rSource != m_master;
}

} // namespace JxTech
