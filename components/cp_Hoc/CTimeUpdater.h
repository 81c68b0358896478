#pragma once

#include "Basic/CMutex.h"
#include "Cap/CSingleton.h"
#include "Kernel/CAliveObj.h"
#include "Time/IExternalTimeSource.h"

namespace JxTech
{

// Sets the process's clock from a time source, once in a period, and tells the host service. A clock that has never
// been set, or by a server that is not synchronised itself, is not left to the long periods: much waits for it, and
// after a power cut the time server may only be starting too.
//
// Asking takes seconds, so it has a thread of its own, for as long as the process runs. Any thread may call it.
class CTimeUpdater final : public CSingleton<CTimeUpdater>, private CAliveObj
{
public:
    // Waits for a query that runs: the former source is not used afterwards. Null: none.
    void SetExternalTimeSource(IExternalTimeSource* pSource);
    void SetSynchronizationPeriodMs(uint32_t uMs) { m_uPeriodMs = uMs; }
    void SetSynchronizationPeriodMsOnError(uint32_t uMs) { m_uPeriodOnErrorMs = uMs; }

    void StartUpdate(); // The first one is at once.
    void StopUpdate() { m_bEnabled = false; }

private:
    friend CSingleton<CTimeUpdater>;

    CTimeUpdater();

    void Behavior() override;
    JxResult Update();

    CMutex m_mutexSource;
    IExternalTimeSource* m_pSource = nullptr;
    std::atomic<uint32_t> m_uPeriodMs = 86'400'000;
    std::atomic<uint32_t> m_uPeriodOnErrorMs = 3'600'000;
    std::atomic<bool> m_bEnabled = false;
    const CBinarySemaphore m_semWakeUp{0};
};

} // namespace JxTech
