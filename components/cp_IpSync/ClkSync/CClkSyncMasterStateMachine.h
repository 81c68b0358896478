#pragma once

#include "ClkSync/CClkSyncStateMachine.h"

namespace JxTech
{

// Keeps the table of the slaves to which the device sends the unit's clock.
//
//     ROOT
//       INITIALIZING     Enables the device, and goes on.
//       LISTENING        No slave.
//       SYNTONIZING      Some slaves. One that does not register again between two checks is dropped.
//       DISABLED         The device is off; the slaves are told until they acknowledge it.
class CClkSyncMasterStateMachine final : public CClkSyncStateMachine
{
public:
    static constexpr uint64_t ms_uREGISTRATION_CHECK_TIMEOUT_MS = 60000;
    static constexpr uint64_t ms_uREGISTRATION_CANCELLATION_ATTEMPT_TIMEOUT_MS = 5000;
    static constexpr int ms_nMAX_REG_CANCELLATION_ATTEMPTS = 5;

    CClkSyncMasterStateMachine(const SSurroundings& rstSurroundings, uint32_t uMaxSlaves);

private:
    class CMasterState;
    class CRootState;
    class CInitializingState;
    class CListeningState;
    class CSyntonizingState;
    class CDisabledState;

    struct SSlaveInfo
    {
        CMac m_mac;
        bool m_bRefreshed = true; // Since the last check.
    };

    bool Dispatch(const CClkSyncPacket& rPacket) override;

    const uint32_t m_uMaxSlaves;
    std::map<CSocketAddr, SSlaveInfo> m_mapSlaves;
};

} // namespace JxTech
