#pragma once

#include "ConfService/CConfServiceState.h"
#include "Csb/CVornWatchdog.h"
#include "Kernel/CThread.h"

#include <functional>
#include <memory>
#include <vector>

// The states that all jobs are made of. A job quiets the unit in two steps, works on a thread of its own, and lets go
// in the reverse order: ScmLocking, Locking, its thread, Unlocking, ScmUnlocking. It also unlocks after a failed lock.

namespace JxTech
{

class IVornConfigCtrl;

// Of all services and boards. They would wait for some seconds after a change, and a power cut could come before.
void SaveSettings();

// Tells its job once how it has ended; the job then chooses the next state.
class CConfStep : public CConfServiceState
{
public:
    using COnDone = std::function<void(bool bSuccess)>;

    CConfStep(const char* pszName, CConfServiceState& rJob, COnDone onDone)
        : CConfServiceState(pszName, rJob), m_onDone(std::move(onDone))
    {
    }

protected:
    void FailAndStop(); // The service stops when the job has ended.

    const COnDone m_onDone;
};

// No service starts or stops any more. While some still do, it asks again for a few seconds.
class CConfScmLockingState final : public CConfStep
{
public:
    using CConfStep::CConfStep;

private:
    void ActivatedAction() override;
    void EvTimeout() override;
    void EvScmLocked(bool bSuccess) override;
    void EvServiceStop() override { FailAndStop(); }

    uint64_t m_uRetryDelayMs = 0;
};

class CConfScmUnlockingState final : public CConfStep
{
public:
    using CConfStep::CConfStep;

private:
    void ActivatedAction() override;
    void EvScmUnlocked(bool bSuccess) override { m_onDone(bSuccess); }
};

// Asks the configuration of every service and board at once, and ends when all have answered or their time is up.
class CConfBatchState : public CConfStep
{
public:
    // The credentials are a member of the job's request.
    CConfBatchState(const char* pszName, CConfServiceState& rJob, const CString& rstrCredentials, COnDone onDone)
        : CConfStep(pszName, rJob, std::move(onDone)), m_rstrCredentials(rstrCredentials)
    {
    }

protected:
    void DoActions(void (IVornConfigCtrl::*pfnAction)(const CString&, const CString&));
    void ProcessAck(uint16_t uService, bool bSuccess);

private:
    void EvTimeout() override { m_onDone(false); }

    const CString& m_rstrCredentials;
    std::vector<uint16_t> m_vecAwaited;
    bool m_bSuccess = true;
};

// Nobody but the job's user changes a setting any more.
class CConfServiceLockingState : public CConfBatchState
{
public:
    using CConfBatchState::CConfBatchState;

private:
    void ActivatedAction() override;
    void EvServiceConfigLocked(uint16_t uService, bool bSuccess) override { ProcessAck(uService, bSuccess); }
    void EvServiceStop() override { FailAndStop(); }
};

class CConfServiceUnlockingState final : public CConfBatchState
{
public:
    using CConfBatchState::CConfBatchState;

private:
    void ActivatedAction() override;
    void EvServiceConfigUnlocked(uint16_t uService, bool bSuccess) override { ProcessAck(uService, bSuccess); }
};

// Does the job's work on a watched thread, from which it may call every service, "Conf" too. The state is left only
// when the work has returned: a stop of the service waits, and the work may ask for it.
class CConfThreadState final : public CConfStep
{
public:
    struct SThread
    {
        const char* m_pszName;
        uint32_t m_uWatchdogMs;
    };

    CConfThreadState(const char* pszName, CConfServiceState& rJob, SThread stThread, std::function<bool()> work,
                     COnDone onDone)
        : CConfStep(pszName, rJob, std::move(onDone)), m_stThread(stThread), m_work(std::move(work))
    {
    }

    // For the work.
    bool IsStopWanted() const { return m_bStopThread; }
    void IAmAlive() const { CVornWatchdog::Instance()->IAmAlive(m_pWatchdogHandle); }

private:
    static void* ThreadEntry(void* pThis);

    void ActivatedAction() override;
    void ExitAction() override { m_pThread.reset(); }
    void EvServiceStop() override;

    const SThread m_stThread;
    const std::function<bool()> m_work;
    std::unique_ptr<CThread> m_pThread;
    CVornWatchdog::STimerInfo* m_pWatchdogHandle = nullptr;
    std::atomic<bool> m_bStopThread{false};
};

} // namespace JxTech
