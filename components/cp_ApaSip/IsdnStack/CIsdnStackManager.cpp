/*
 * Runs the stack on one thread and passes requests to it from others. SendCCbMessage stores a
 * request under the mutex and wakes the thread through an eventfd; the thread takes the whole
 * batch, dispatches it unlocked and then waits in Serve. Initialize must come before Activate,
 * which otherwise fails with resFE_INVALID_STATE. The destructor sets the stop flag, wakes the
 * thread and joins it.
 */
#include "IsdnStack/CIsdnStackManager.h"

#include "Csb/CVornWatchdog.h"
#include "IsdnBase/IsdnTrace.h"
#include "IsdnStack/CIsdnStack.h"

#include <sys/eventfd.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr uint32_t uWATCHDOG_TIMEOUT_MS = 30000;

// Has the calling thread watched, and shows from its timers that it goes on.
class CWatchdogKick final : private IIsdnTimerMux
{
public:
    explicit CWatchdogKick(CIsdnTimerMux& rMux) : m_rMux(rMux) { Arm(); }
    ~CWatchdogKick()
    {
        m_rMux.DeleteTimerEvent(m_uTimer);
        CVornWatchdog::Instance()->Unregister(m_pHandle);
    }

private:
    // Half the timeout, 15,000 of 30,000 ms, leaves room for a timer that is served late.
    void Arm() { m_uTimer = m_rMux.AddTimerEvent(*this, uWATCHDOG_TIMEOUT_MS / 2, nullptr); }
    void OnTimerEvent(void*) override
    {
        CVornWatchdog::Instance()->IAmAlive(m_pHandle);
        Arm();
    }

    CIsdnTimerMux& m_rMux;
    CVornWatchdog::STimerInfo* const m_pHandle =
        CVornWatchdog::Instance()->Register("IsdnStackManager", uWATCHDOG_TIMEOUT_MS);
    uint64_t m_uTimer = 0;
};

} // namespace

CIsdnStackManager::CIsdnStackManager() : m_nWakeUp(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

CIsdnStackManager::~CIsdnStackManager()
{
    if (!IsInactive())
    {
        {
            const std::lock_guard lock(m_mutex);
            m_bStopping = true;
        }
        WakeUp();
        Join(nullptr);
    }
    if (m_nWakeUp >= 0)
    {
        close(m_nWakeUp);
    }
}

void CIsdnStackManager::Initialize(IIsdnCCbMessage& rUpward, IIsdnInterfaceEvent* pEvents,
                                   const std::vector<CIsdnInterfaceInfo>& rvecInfos)
{
    m_pStack = std::make_unique<CIsdnStack>(rUpward, pEvents, rvecInfos, m_timerMux);
}

JxResult CIsdnStackManager::Activate()
{
    if (!IsInactive())
    {
        return resS_OK;
    }
    if (m_nWakeUp < 0)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "Error Creating pipe in ISDN stack manager!");
        return resFE_FAIL;
    }
    return m_pStack ? CAliveObj::Activate("CIsdnStackManager", 0, eREAL_TIME_NORMAL) : resFE_INVALID_STATE;
}

void CIsdnStackManager::SendCCbMessage(CIsdnCCbMessage message)
{
    const std::lock_guard lock(m_mutex);
    m_vecRequests.push_back(std::move(message));
    // Only the first request of a batch writes to the eventfd. ServeRequests takes the batch and
    // reads the counter under this same lock, so a list that is not empty has its wake-up pending.
    if (m_vecRequests.size() == 1)
    {
        WakeUp();
    }
}

void CIsdnStackManager::WakeUp()
{
    eventfd_write(m_nWakeUp, 1);
}

void CIsdnStackManager::Behavior()
{
    const CWatchdogKick kick(m_timerMux);
    m_pStack->Start();
    while (ServeRequests())
    {
        m_pStack->Serve(m_nWakeUp, true);
    }
}

bool CIsdnStackManager::ServeRequests()
{
    std::unique_lock lock(m_mutex);
    std::vector<CIsdnCCbMessage> vecRequests = std::exchange(m_vecRequests, {});
    // Read under the same lock as the batch: requests sent before the stop are in this batch or an
    // earlier one, and are dispatched before the loop ends.
    const bool bStopping = m_bStopping;
    if (!vecRequests.empty())
    {
        eventfd_t uCount;
        eventfd_read(m_nWakeUp, &uCount);
    }
    lock.unlock();

    // Unlocked, because a receiver called from here may send a request itself, and the mutex is
    // not recursive.
    for (CIsdnCCbMessage& rRequest : vecRequests)
    {
        m_pStack->DispatchCCbMsg(std::move(rRequest));
    }
    return !bStopping;
}

} // namespace JxTech
