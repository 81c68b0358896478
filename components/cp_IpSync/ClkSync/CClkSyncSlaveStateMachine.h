#pragma once

#include "ClkSync/CClkAnalyzer.h"
#include "ClkSync/CClkSyncStateMachine.h"
#include "Network/CFqdn.h"

namespace JxTech
{

// Stays registered with a master, the primary one whenever that answers, and gives the timestamps to the analyzer.
//
//     ROOT
//       INITIALIZING     Takes up what the analyzer has saved, and goes on.
//       REGISTERING      Asks a master, and the other one after five times.
//       SYNTONIZED       The device follows the master. With the redundant one, the primary is polled.
//       DISABLED         The master is told until it acknowledges it.
class CClkSyncSlaveStateMachine final : public CClkSyncStateMachine
{
public:
    static constexpr uint64_t ms_uREGISTRATION_ATTEMPT_TIMEOUT_MS = 5000;
    static constexpr uint64_t ms_uUNREGISTER_ATTEMPT_TIMEOUT_MS = 5000;
    static constexpr uint64_t ms_uREGISTRATION_LEASE_TIMEOUT_MS = 15000;
    static constexpr uint64_t ms_uPRIMARY_MASTER_POLL_TIMEOUT_MS = 60000;
    static constexpr uint64_t ms_uLOOKUP_TIMEOUT_MS = 5000;
    static constexpr int ms_nMAX_FAILED_REGISTER = 5;
    static constexpr int ms_nMAX_UNREGISTER_ATTEMPTS = 5;

    struct SSettings
    {
        CString m_strSavedDataPath;
        CFqdn m_primary;
        CFqdn m_redundant; // May be empty.
        CMac m_mac;        // The unit's own.
    };

    CClkSyncSlaveStateMachine(const SSurroundings& rstSurroundings, const SSettings& rstSettings);

    CClkAnalyzer* GetAnalyzer() override { return &m_analyzer; }

private:
    class CSlaveState;
    class CRootState;
    class CInitializingState;
    class CRegisteringState;
    class CSyntonizedState;
    class CDisabledState;

    bool Dispatch(const CClkSyncPacket& rPacket) override;

    const CFqdn& GetCurrentMaster() const;
    const char* GetMasterKind() const { return m_bUsingRedundant ? "redundant" : "primary"; }
    void SwitchMasterHost();
    bool ResolveMasterHost(); // Whether that has given another address.
    bool ResolvePrimaryMasterHost();
    bool IsPolledPrimary(const CSocketAddr& rSource) const;

    const SSettings m_stSettings;
    CClkAnalyzer m_analyzer;
    CSocketAddr m_master;        // The any address while its name does not resolve.
    CSocketAddr m_followed;      // The last one that the device was turned to.
    CSocketAddr m_polledPrimary; // The any address while none is polled.
    bool m_bUsingRedundant = false;
    bool m_bRegistered = false;
};

} // namespace JxTech
