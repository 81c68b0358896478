#pragma once

#include "ConfBase/IConfProvision.h"
#include "ServicingThread/IServicingThread.h"

#include <optional>

namespace JxTech
{

class CConfService;

// Asks for the script jobs that nobody starts by hand: the one that a restart has interrupted, the one at the start,
// periodic ones, those that DHCP names, and further tries after a failed download.
class CAutomaticScripts final : private ITimerServiceMgr
{
public:
    static constexpr uint64_t uRETRY_DELAY_MS = 30000;

    explicit CAutomaticScripts(CConfService& rService) : m_rService(rService) {}

    // In whose name they run. Nothing without the service that knows him.
    static std::optional<CString> GetBatchUser();

    void Start();
    void Stop();

    void OnServicesStarted();
    void OnDhcpOptions(const CString& rstrNetwork);
    void OnDownloadFailed(const CConfScriptsConfiguration& rJob); // Of an automatic job, once.

    bool RequestUnlessManyWait(const CConfScriptsConfiguration& rJob);

    // Begins the period anew; not before the clock is set.
    void SchedulePeriodicExecution();
    static uint64_t GetPeriodicDelayMs(const IConfProvision::SSchedule& rstSchedule, uint32_t uLocalTimeOfDayMs,
                                       bool bRanToday);
    // What a daily run still waits for its hour when its timer has ended. Both times are by the local clock.
    static uint64_t GetEarlyMs(int64_t nDueMs, int64_t nNowMs);

private:
    enum ETimer : unsigned
    {
        eTIMER_PERIODIC,
        eTIMER_RETRY
    };

    bool IsPeriodicRunEarly();
    bool AutomaticScriptsTransfer();
    void RunDhcpOption(CConfScriptsConfiguration::ESource eOption, const CString& rstrValue);
    JxResult StartTimer(ETimer eTimer, uint64_t uTimeoutMs);
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    CConfService& m_rService;
    int64_t m_nPeriodicDueMs = 0;    // By the local clock.
    int64_t m_nLastPeriodicDay = -1; // The same.
    int32_t m_nRetriesLeft = 0;      // -1: without end.
    bool m_bInterrupted = false;     // The last restart has interrupted a job.
    bool m_bRanBefore = false;       // Before a script has restarted the unit. Counts until the period is over.
    std::optional<CConfScriptsConfiguration> m_resumedJobToRetry;
};

} // namespace JxTech
