#pragma once

#include "ECom/CEComPtr.h"
#include "ServicingThread/CPostedCall.h"
#include "ServicingThread/IServicingThread.h"
#include "SipTransport/SipStackGlobals.h"

#include <functional>

namespace JxTech
{

// Contexts, requests and services live on the thread of the transactions, and take no locks.
inline IEComUnknown*& g_pCoreThread = g_pTransactionThread;

// Runs the call later on a servicing thread, always through its queue. The call holds what it needs: references, no
// bare pointers to what may go meanwhile.
JxResult PostSipMessage(IEComUnknown* pThread, bool bWaitCompletion, CMarshaler* pParams);

template <typename TCall>
JxResult PostTo(IEComUnknown* pThread, TCall call)
{
    return CPostedCall::Post(
        [pThread](bool bWait, CMarshaler* pParams) { return PostSipMessage(pThread, bWait, pParams); },
        std::move(call));
}

// From any thread.
template <typename TCall>
JxResult PostToCore(TCall call)
{
    return PostTo(g_pCoreThread, std::move(call));
}

// Runs the call on a servicing thread before it returns; in place when the caller is that thread.
bool IsOn(IEComUnknown* pThread);
template <typename TCall>
JxResult CallOn(IEComUnknown* pThread, TCall&& call)
{
    if (IsOn(pThread))
    {
        call();
        return resS_OK;
    }
    return CPostedCall::Wait(
        [pThread](bool bWait, CMarshaler* pParams) { return PostSipMessage(pThread, bWait, pParams); }, call);
}

template <typename TCall>
JxResult CallOnCore(TCall&& call)
{
    return CallOn(g_pCoreThread, call);
}

// A timer of an object on the core thread: a plain member, that ends with its owner.
//
// Only expiries are told. The owner may restart, stop or destroy the timer from within.
class CCoreTimer final : private ITimerServiceMgr
{
public:
    explicit CCoreTimer(std::function<void()> onExpiry) : m_onExpiry(std::move(onExpiry)) {}
    ~CCoreTimer() { Stop(); }
    CCoreTimer(const CCoreTimer&) = delete;
    CCoreTimer& operator=(const CCoreTimer&) = delete;

    // Each starts the timer anew when it runs.
    JxResult Start(uint64_t uTimeoutMs);
    JxResult StartPeriodic(uint64_t uPeriodMs);
    // Expires again and again, after twice the former time each, up to the ceiling.
    JxResult StartDoubling(uint64_t uFirstMs, uint64_t uCeilingMs);
    void Stop();
    bool IsRunning() const { return m_bRunning; }

private:
    ITimerService* GetService();
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    const std::function<void()> m_onExpiry;
    CEComPtr<ITimerService> m_service;
    bool m_bRunning = false;
    bool m_bPeriodic = false;
};

} // namespace JxTech
