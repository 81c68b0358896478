#pragma once

#include "IsdnBase/CIsdnTimerMux.h"
#include "IsdnBase/IIsdnInterfaceEvent.h"
#include "IsdnL3/CIsdnCCbMessage.h"
#include "Kernel/CAliveObj.h"

#include <mutex>

namespace JxTech
{

class CIsdnStack;

// Runs the ISDN stack of all lines on a thread of its own, "CIsdnStackManager".
class CIsdnStackManager final : private CAliveObj, public IIsdnCCbMessage
{
public:
    CIsdnStackManager();

    // What has been sent until now still leaves. Afterwards the thread has ended and the devices are closed.
    ~CIsdnStackManager() override;

    // Once, before anything else. Opens the lines' devices; calls on one that does not open are released with cause 38.
    // The two receivers are called on the stack's thread, and outlive it. pEvents may be null.
    void Initialize(IIsdnCCbMessage& rUpward, IIsdnInterfaceEvent* pEvents,
                    const std::vector<CIsdnInterfaceInfo>& rvecInfos);

    // Starts the thread, unless it runs. The lines are activated three seconds later.
    JxResult Activate();

    void SendCCbMessage(CIsdnCCbMessage message) override;

private:
    void Behavior() override;
    bool ServeRequests(); // False once the thread is to end.
    void WakeUp();

    CIsdnTimerMux m_timerMux;
    std::unique_ptr<CIsdnStack> m_pStack;
    const int m_nWakeUp;

    std::mutex m_mutex;
    std::vector<CIsdnCCbMessage> m_vecRequests;
    bool m_bStopping = false;
};

} // namespace JxTech
