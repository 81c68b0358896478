/*
 * Runs posted messages and timers on the calling thread, with a plain counter of milliseconds for
 * a clock. Code that is given this thread reaches it through the interfaces QueryIf hands out, and
 * what it posts or starts is merely queued. The queues move when the test calls RunUntil, which
 * serves messages first and then goes from one timer expiry to the next, serving messages again
 * after each. StopTimer does not wait for that: it calls its manager back at once.
 */
#pragma once

#include "Cap/CMarshaler.h"
#include "ServicingThread/CTimerQueue.h"

#include <deque>

namespace JxTech
{

// A servicing thread whose clock the test moves: half a minute of timers takes no time.
class CVirtualThread : public IActivationService, public IMessageService, public ITimerService, public ISocketService
{
public:
    IEComUnknown* Get() { return static_cast<IActivationService*>(this); }
    uint64_t GetNowMs() const { return m_uNowMs; }

    // The next timer is looked up afresh on each pass, so one started by a callback still runs
    // here if it is due. With RunUntil(600) and a timer due at 500, the callback sees 500; a 100
    // ms timer it starts expires at 600 and runs too, while a 1000 ms one waits for 1500. The
    // clock is set to uMs at the end whatever it was, so uMs must not lie before GetNowMs().
    void RunUntil(uint64_t uMs)
    {
        ServeMessages();
        for (const STimer* pNext = m_timers.GetNext(); pNext != nullptr && pNext->m_uExpiryMs <= uMs;
             pNext = m_timers.GetNext())
        {
            // A copy, because the callback may start or stop timers and so change the queue that
            // pNext points into.
            const STimer timer = *pNext;
            m_uNowMs = timer.m_uExpiryMs;
            timer.m_pMgr->EvTimerServiceMgrAwaken(false, timer.m_uTimer, timer.m_pOpaque);
            m_timers.Rearm(timer, m_uNowMs);
            ServeMessages();
        }
        m_uNowMs = uMs;
    }

    // Each base has its own address within the object, so the cast to the interface must come
    // before the one to void*.
    JxResult QueryIf(const SEComGuid& riid, void** ppInterface) override
    {
        *ppInterface = riid == IActivationService::ms_iid ? static_cast<void*>(static_cast<IActivationService*>(this))
                       : riid == IMessageService::ms_iid  ? static_cast<void*>(static_cast<IMessageService*>(this))
                       : riid == ITimerService::ms_iid    ? static_cast<void*>(static_cast<ITimerService*>(this))
                                                          : static_cast<void*>(static_cast<ISocketService*>(this));
        return resS_OK;
    }
    // The count is a dummy: whoever declares the object owns it, and releasing an interface does
    // not destroy it.
    unsigned AddIfRef() override { return 1; }
    unsigned ReleaseIfRef() override { return 1; }

    JxResult Activate(const char*, unsigned, CThread::EPriority) override { return resS_OK; }
    JxResult Activate(uint64_t, bool*) override { return resS_OK; }
    bool IsCurrentServicingThread() override { return true; }

    // The message waits for RunUntil even when posted from this same thread. The queue holds
    // pParams, which may be null, and ServeMessages deletes it after delivery.
    JxResult PostMessage(IMessageServiceMgr* pMgr, bool, unsigned uMessage, CMarshaler* pParams) override
    {
        m_deqMessages.push_back({pMgr, pParams, uMessage});
        return resS_OK;
    }
    void DropAllMessages(IMessageServiceMgr* pMgr) override
    {
        std::erase_if(m_deqMessages, [&](const auto& rMessage) {
            const auto& [pTarget, pParams, uMessage] = rMessage;
            return pTarget == pMgr;
        });
    }

    JxResult StartTimer(ITimerServiceMgr* pMgr, unsigned uTimer, uint64_t uInitialTimeoutMs, uint64_t uFinalTimeoutMs,
                        unsigned uMultBy, unsigned uDivBy, bool bStopAtFinalTimeout, void* pOpaque,
                        unsigned uPeriodicity) override
    {
        // The expiry is absolute: 1000 ms asked for at 500 gives 1500. The factors are narrowed to
        // a byte, so they must stay below 256.
        m_timers.Insert({pMgr, uTimer, pOpaque, uPeriodicity, m_uNowMs + uInitialTimeoutMs, uInitialTimeoutMs, true,
                         bStopAtFinalTimeout, static_cast<uint8_t>(uMultBy), static_cast<uint8_t>(uDivBy),
                         uFinalTimeoutMs});
        return resS_OK;
    }
    JxResult StartTimer(ITimerServiceMgr* pMgr, unsigned uTimer, uint64_t uTimeoutMs, void* pOpaque,
                        unsigned uPeriodicity) override
    {
        m_timers.Insert({pMgr, uTimer, pOpaque, uPeriodicity, m_uNowMs + uTimeoutMs, uTimeoutMs});
        return resS_OK;
    }
    // The manager hears of the stop, with true as the first argument, before this returns; a timer
    // that is not found gives no call but still resS_OK.
    JxResult StopTimer(ITimerServiceMgr* pMgr, unsigned uTimer) override
    {
        STimer timer;
        if (m_timers.Remove(pMgr, uTimer, timer))
        {
            pMgr->EvTimerServiceMgrAwaken(true, uTimer, timer.m_pOpaque);
        }
        return resS_OK;
    }
    // Unlike StopTimer, neither this nor DropAllTimers calls the manager back.
    JxResult StopAllTimers(ITimerServiceMgr* pMgr) override { return DropAllTimers(pMgr); }
    JxResult DropAllTimers(ITimerServiceMgr* pMgr) override
    {
        STimer timer;
        while (m_timers.RemoveYoungest(pMgr, m_timers.GetNextSerial(), timer))
        {
        }
        return resS_OK;
    }

    JxResult RegisterSocket(int, ISocketServiceMgr*, void*) override { return resFE_FAIL; }
    JxResult EnableEventsDetection(int, unsigned) override { return resFE_FAIL; }
    JxResult DisableEventsDetection(int, unsigned) override { return resFE_FAIL; }
    JxResult UnregisterSocket(int, void**) override { return resFE_FAIL; }

private:
    // Goes on until the queue is empty, so messages that handlers post are served at the same
    // clock time. Handlers that keep posting to each other would hang the test.
    void ServeMessages()
    {
        while (!m_deqMessages.empty())
        {
            // Copied and taken off first, since the handler may post or drop messages.
            const SMessage message = m_deqMessages.front();
            m_deqMessages.pop_front();
            message.m_pMgr->EvMessageServiceMgrAwaken(false, message.m_uMessage, message.m_pParams);
            if (message.m_pParams != nullptr)
            {
                CPool<CMarshaler>::Delete(message.m_pParams);
            }
        }
    }

    struct SMessage
    {
        IMessageServiceMgr* m_pMgr;
        CMarshaler* m_pParams;
        unsigned m_uMessage;
    };

    std::deque<SMessage> m_deqMessages;
    CTimerQueue m_timers;
    uint64_t m_uNowMs = 0;
};

} // namespace JxTech
