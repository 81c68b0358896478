/*
 * Runs a loop on one thread that serves messages, timers and sockets for the objects that share
 * it. The thread is either one started for the purpose or that of the first caller of the timed
 * Activate, and m_eMode tells which. Serve handles one due timer or message per pass through
 * ServeNext and sleeps in the poll set when there is neither; the queue's descriptor, registered
 * there too, wakes it. Timer and socket operations go through RunOnThread, which keeps their
 * tables to the servicing thread. A stop request in the queue ends the loop.
 */
#include "ServicingThread/CServicingThread.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "Cap/CMarshaler.h"
#include "ECom/ECom.h"
#include "Kernel/CTimer.h"
#include "ServicingThread/CPostedCall.h"
#include "ServicingThread/CSynchronousPost.h"

#include <algorithm>
#include <utility>

namespace JxTech
{

namespace
{

constexpr uint64_t uFOREVER = CSemaphore::uFOREVER;
constexpr uint64_t uPAUSE_AFTER_FAILURE_MS = 10;

// Gives the parameters back to the pool once the manager has returned, so a manager must not keep
// the pointer. Whoever posts successfully has thereby given them away.
void Handle(const SMessage& rMessage, bool bWaitCompletion)
{
    rMessage.m_pMgr->EvMessageServiceMgrAwaken(bWaitCompletion, rMessage.m_uMessage, rMessage.m_pParams);
    CPool<CMarshaler>::Delete(rMessage.m_pParams);
}

// Ends a message that will not be handled. A waiting poster is woken with a failure and still owns
// its parameters; otherwise they are freed here. A posted call may hold an object on the heap,
// which is reachable only through its own function, so that one runs first, with bRun false.
void Drop(const SMessage& rMessage)
{
    if (rMessage.m_pWaiter != nullptr)
    {
        rMessage.m_pWaiter->Complete(resFE_INVALID_STATE); // The poster keeps its parameters.
    }
    else if (rMessage.m_pParams != nullptr)
    {
        if (rMessage.m_uMessage == CPostedCall::uMESSAGE)
        {
            CPostedCall::Drop(*rMessage.m_pParams);
        }
        rMessage.m_pParams->Clear();
        CPool<CMarshaler>::Delete(rMessage.m_pParams);
    }
}

} // namespace

// Life

CServicingThread::CLiveCount::~CLiveCount()
{
    // fetch_sub returns the value before the subtraction, so 1 means that the last one has gone,
    // which is what FinalizeCServicingThread waits for.
    if (ms_uLive.fetch_sub(1) == 1)
    {
        ms_uLive.notify_all();
    }
}

CServicingThread::CServicingThread(IEComUnknown* pOuterIEComUnknown) : CEComDelegatingUnknown(pOuterIEComUnknown) {}

// Messages that were still queued when the loop ended are dropped, not handled: their waiting
// posters would otherwise sleep on.
CServicingThread::~CServicingThread()
{
    // The first Take also waits for the thread that asked for the end to let go of the queue.
    SMessage message;
    while (m_queue.Take(message))
    {
        Drop(message);
    }
}

JxResult CServicingThread::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    if (ppInterface == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThread,
                 "CServicingThread(%p)::NonDelegatingQueryIf-Invalid argument.", this);
        return resFE_INVALID_ARGUMENT;
    }
    return OfferIf<IActivationService, IMessageService, ISocketService, ITimerService>(this, riid, ppInterface)
               ? resS_OK
               : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
}

JxResult CServicingThread::InitializeInstance()
{
    if (!m_queue.Open())
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThread,
                 "CServicingThread(%p)::InitializeInstance-No descriptor for the wake-up.", this);
        return resFE_FAIL;
    }
    // The wake-up takes part as an ordinary socket with no opaque value; EvPolledSocketMgrAwaken
    // knows it by its number. It stays registered, so a thread without other sockets counts one.
    const JxResult res = m_pollSocket.RegisterSocket(m_queue.GetWakeUpDescriptor(), this, nullptr);
    return JxFailed(res) ? res : m_pollSocket.EnableEventsDetection(m_queue.GetWakeUpDescriptor(), eSOCKET_READABLE);
}

// Checks and lowers the count in one step under the lock. Were two threads to read 2 at the same
// time, both would subtract and the base would not see the last release. As it is, one goes from 2
// to 1 and the other finds 1 and goes to the base. In the caller's-thread mode, reaching 1 also
// ends the loop, so that Activate can report the last reference to its caller.
unsigned CServicingThread::NonDelegatingReleaseIfRef()
{
    {
        // Another thread may give back the last reference as soon as the lock is free: nothing may follow it.
        CMutexLock lock(m_mutexReferences);
        if (GetReferenceCount() > 1)
        {
            const unsigned uReferences = m_uReferences.fetch_sub(1, std::memory_order_acq_rel) - 1;
            if (uReferences == 1 && m_eMode == EMode::eCALLERS_THREAD)
            {
                m_queue.RequestStop();
            }
            return uReferences;
        }
    }
    return CEComDelegatingUnknown::NonDelegatingReleaseIfRef();
}

// With a thread of its own the object must outlive the loop that runs in it, so the releasing
// caller is told not to delete it and the loop is asked to end instead. The base call and the flag
// have to come before that request.
void CServicingThread::UninitializeInstance(bool* pbDeleteThis)
{
    CEComDelegatingUnknown::UninitializeInstance(pbDeleteThis);
    if (m_eMode == EMode::eOWN_THREAD)
    {
        *pbDeleteThis = false;
        m_queue.RequestStop(); // From here on the thread may delete the object.
    }
}

// The loop

JxResult CServicingThread::Activate(const char* pszName, unsigned uStackSize, CThread::EPriority ePriority)
{
    EMode eMode = EMode::eNOT_ACTIVATED;
    // The exchange lets one activation win; a second one, of either kind, finds another mode and
    // is refused. The mode is set before the thread starts because Serve reads it there.
    if (!m_eMode.compare_exchange_strong(eMode, EMode::eOWN_THREAD))
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThreadActivate,
                 "CServicingThread(%p)::Activate-Invalid argument.", this);
        return resFE_INVALID_STATE;
    }
    const JxResult res = m_thread.Activate(pszName, uStackSize, ePriority);
    if (JxFailed(res) && res != resFE_TAVIKFW_THREAD_SCHEDULING) // With that one it runs all the same.
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThreadActivate,
                 "CServicingThread(%p)::Activate-Activation state changed.", this);
        // Nothing runs, so the activation may be tried again.
        m_eMode = EMode::eNOT_ACTIVATED;
        return res;
    }
    return resS_OK;
}

void CServicingThread::COwnThread::Behavior()
{
    // Set before the loop, so that the first handler is already recognised as running on the
    // servicing thread.
    m_rOwner.m_uRunner = GetCurrentId();
    m_rOwner.Serve(uFOREVER);
    // The one socket left is the wake-up. Objects must have unregistered their sockets and stopped
    // their timers before the last reference goes.
    JX_ASSERT(m_rOwner.m_pollSocket.GetRegisteredSocketCount() == 1);
    JX_ASSERT(m_rOwner.m_timers.GetNext() == nullptr);
}

JxResult CServicingThread::Activate(uint64_t uTimeoutMs, bool* pbLastReference)
{
    if (pbLastReference == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThreadActivate,
                 "CServicingThread(%p)::Activate-Invalid argument.", this);
        return resFE_INVALID_ARGUMENT;
    }

    // The first caller's thread becomes the servicing thread.
    const unsigned uCaller = CThread::GetCurrentId();
    EMode eMode = EMode::eNOT_ACTIVATED;
    if (m_eMode.compare_exchange_strong(eMode, EMode::eCALLERS_THREAD))
    {
        m_uRunner = uCaller;
    }
    // Later calls must come from the same thread. This also turns away outside callers when the
    // object has a thread of its own, since m_uRunner is then that thread.
    if (m_uRunner != uCaller)
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThreadActivate,
                 "CServicingThread(%p)::Activate-Calling Activate() from a different thread.", this);
        return resFE_INVALID_STATE;
    }

    const JxResult res = Serve(uTimeoutMs);
    *pbLastReference = GetReferenceCount() == 1;
    return res;
}

// Serves until the deadline, a stop request or, on a caller's thread, a failed wait. With a
// timeout of 0 the deadline has passed at the first check, so one pass is made: at most one timer
// or message, then a look at the sockets. With 200 at an up time of 5000 the loop goes on until
// 5200.
JxResult CServicingThread::Serve(uint64_t uTimeoutMs)
{
    // The loop may run inside a handler of the same thread, so the former length is kept and put
    // back at the end.
    const unsigned uFormerChainLength = std::exchange(CSynchronousPost::ms_uChainLength, 1u);
    const bool bOwnThread = m_eMode == EMode::eOWN_THREAD;
    const uint64_t uDeadlineMs = uTimeoutMs == uFOREVER ? uFOREVER : AddMs(CTimer::GetSystemUpTimeMs(), uTimeoutMs);

    JxResult res = resS_OK;
    do
    {
        const bool bServed = ServeNext();
        // Checked before the wait as well: after a handler has caused the stop there is no reason
        // to sleep, and what is still queued is left to the destructor.
        if (m_queue.IsStopRequested())
        {
            break;
        }

        // After serving something it goes straight to the next pass. With a timeout other than 0
        // the sockets are therefore looked at when no message is left and no timer is due.
        const JxResult resWait = uTimeoutMs == 0 ? m_pollSocket.Poll(0) : bServed ? resS_OK : WaitUntil(uDeadlineMs);
        if (JxFailed(resWait))
        {
            JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThreadActivate,
                     "CServicingThread(%p)::Activate-Waiting failed (%x).", this, resWait);
            if (!bOwnThread)
            {
                res = resWait;
                break;
            }
            // The objects of the thread live on. Should somebody have closed the wake-up by mistake, their
            // messages are served at this pace.
            CTimer::ms_semWait.Wait(uPAUSE_AFTER_FAILURE_MS);
            // A failed Poll switches off the descriptors that it finds closed, and the wake-up may
            // be among them.
            m_pollSocket.EnableEventsDetection(m_queue.GetWakeUpDescriptor(), eSOCKET_READABLE);
        }
    }
    while (!m_queue.IsStopRequested() && (uDeadlineMs == uFOREVER || CTimer::GetSystemUpTimeMs() < uDeadlineMs));

    if (!bOwnThread)
    {
        m_queue.ClearStop(); // The caller may run the loop again.
    }
    CSynchronousPost::ms_uChainLength = uFormerChainLength;
    return res;
}

// Serves one timer or one message. After a timer the turn passes to the messages, and after that
// back to the timers, so neither can hold up the other: with two timers due and two messages
// queued the order is timer, message, timer, message. False means that no message was there,
// though a timer may be due whose turn it was not.
bool CServicingThread::ServeNext()
{
    const STimer* pTimer = m_bTimersTurn ? m_timers.GetNext() : nullptr;
    if (pTimer != nullptr && pTimer->m_uExpiryMs <= CTimer::GetSystemUpTimeMs())
    {
        m_bTimersTurn = false;
        ServeTimer(*pTimer);
        return true;
    }

    m_bTimersTurn = true;
    SMessage message;
    if (!m_queue.Take(message))
    {
        return false;
    }
    ServeMessage(message);
    return true;
}

// Sleeps until the deadline or the next timer, whichever is first, unless a socket or the wake-up
// ends it sooner. At 1000, with a deadline of 1500 and a timer at 1200, it polls for 200 ms.
JxResult CServicingThread::WaitUntil(uint64_t uDeadlineMs)
{
    const STimer* pTimer = m_timers.GetNext();
    const uint64_t uUntilMs = pTimer == nullptr ? uDeadlineMs : std::min(uDeadlineMs, pTimer->m_uExpiryMs);
    if (uUntilMs == uFOREVER)
    {
        return m_pollSocket.Poll(uFOREVER);
    }
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    // A timer that ServeNext passed over may be due already; returning at once gives it the next
    // pass. The subtraction would wrap around in that case.
    return uUntilMs <= uNowMs ? resS_OK : m_pollSocket.Poll(uUntilMs - uNowMs);
}

// Messages

void CServicingThread::ServeMessage(const SMessage& rMessage)
{
    if (rMessage.m_pWaiter == nullptr)
    {
        Handle(rMessage, false);
        return;
    }
    // While the handler runs, this thread counts as one link more than the poster: with a waiter
    // of length 3 it is 4, and a synchronous post from the handler starts from there.
    const unsigned uChainLength =
        std::exchange(CSynchronousPost::ms_uChainLength, rMessage.m_pWaiter->GetChainLength() + 1);
    Handle(rMessage, true);
    CSynchronousPost::ms_uChainLength = uChainLength;
    // This must come last: the waiter lives on the stack of the posting thread, which goes on as
    // soon as it is completed.
    rMessage.m_pWaiter->Complete(resS_OK);
}

// A thread for which the runner is waiting counts as well. The runner stands still meanwhile, so
// the operation can run here in its place, whereas posting it would leave both waiting for each
// other.
bool CServicingThread::IsCurrentServicingThread()
{
    const unsigned uCaller = CThread::GetCurrentId();
    return m_uRunner == uCaller || CSynchronousPost::IsRunnerWaitingFor(m_uRunner, uCaller);
}

// Without waiting, success means that the message is queued, not that it has been handled. On
// failure the parameters stay with the caller, and on success they are no longer the caller's.
JxResult CServicingThread::PostMessage(IMessageServiceMgr* pMgr, bool bWaitCompletion, unsigned uMessage,
                                       CMarshaler* pParams)
{
    if (pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThreadMessageService,
                 "CServicingThread(%p)::PostMessage-Invalid parameter.", this);
        return resFE_INVALID_ARGUMENT;
    }
    const SMessage message{pMgr, pParams, nullptr, uMessage};
    if (bWaitCompletion)
    {
        return PostAndWait(message);
    }
    m_queue.Post(message);
    return resS_OK;
}

// Must run on the servicing thread, because TakeAllFor also searches the buffer that the server
// reads without a lock.
void CServicingThread::DropAllMessages(IMessageServiceMgr* pMgr)
{
    std::ranges::for_each(m_queue.TakeAllFor(pMgr), Drop);
}

// Returns when the message has been handled or dropped. A post from the servicing thread itself is
// handled on the spot, ahead of what is queued, since a thread that waits for its own loop would
// not wake again.
JxResult CServicingThread::PostAndWait(const SMessage& rMessage)
{
    const unsigned uCaller = CThread::GetCurrentId();
    if (m_uRunner == uCaller)
    {
        Handle(rMessage, true);
        return resS_OK;
    }

    CSynchronousPost post(m_uRunner, uCaller);
    switch (post.Begin())
    {
    // Thread A waits for B, and B's handler now posts to A and would wait too. A cannot serve
    // anything until B is done, so the message is handled here on B.
    case CSynchronousPost::EOutcome::eCLOSES_CIRCLE:
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThreadMessageService,
                 "CServicingThread(%p)::PostMessage-Dead lock found and fixed.", this);
        Handle(rMessage, true);
        return resS_OK;

    case CSynchronousPost::EOutcome::eTOO_LONG:
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThreadMessageService,
                 "CServicingThread(%p)::PostMessage-Out of memory while waiting for completion.", this);
        // Nothing was queued, and the parameters remain the caller's.
        return resFE_OUT_OF_MEMORY;

    case CSynchronousPost::EOutcome::eWAITS:
        break;
    }
    m_queue.Post({rMessage.m_pMgr, rMessage.m_pParams, &post, rMessage.m_uMessage});
    return post.Wait(); // The handler may have ended this object.
}

// Runs the operation at once on the servicing thread, or carries it there in a synchronous
// message. Because the caller waits, the operation may capture locals by reference, and the
// manager for the message can live on the stack. The result is that of the operation, or that of
// the post if it failed.
template <typename TOperation>
JxResult CServicingThread::RunOnThread(TOperation operation)
{
    if (IsCurrentServicingThread())
    {
        return operation();
    }

    struct SCall final : IMessageServiceMgr
    {
        explicit SCall(TOperation& rOperation) : m_rOperation(rOperation) {}
        void EvMessageServiceMgrAwaken(bool, unsigned, CMarshaler*) override { m_res = m_rOperation(); }

        TOperation& m_rOperation;
        JxResult m_res = resS_OK;
    };
    SCall call(operation);
    const JxResult res = PostMessage(&call, true, 0, nullptr);
    return JxFailed(res) ? res : call.m_res;
}

// Timers

void CServicingThread::ServeTimer(const STimer& rDue)
{
    const STimer timer = rDue; // The callback may stop it.
    timer.m_pMgr->EvTimerServiceMgrAwaken(false, timer.m_uTimer, timer.m_pOpaque);
    // The time is read again because the callback may have taken long. An exponential timer that
    // is not armed again gets a closing call with bStopped true; a plain one ends without it.
    if (!m_timers.Rearm(timer, CTimer::GetSystemUpTimeMs()) && timer.m_bExponential)
    {
        timer.m_pMgr->EvTimerServiceMgrAwaken(true, timer.m_uTimer, timer.m_pOpaque);
    }
}

JxResult CServicingThread::StartTimer(ITimerServiceMgr* pMgr, unsigned uTimer, uint64_t uInitialTimeoutMs,
                                      uint64_t uFinalTimeoutMs, unsigned uMultBy, unsigned uDivBy,
                                      bool bStopAtFinalTimeout, void* pOpaque, unsigned uPeriodicity)
{
    // The first fault found is the one reported. The factors are stored in a byte each, hence the
    // limit of 255, and the divisor must not be 0. This kind of timer has to be periodic, so eONCE
    // is refused.
    const char* pszFault = pMgr == nullptr                                ? "Invalid parameter."
                           : uFinalTimeoutMs < uInitialTimeoutMs          ? "Invalid timeout value."
                           : uMultBy > 255 || uDivBy > 255 || uDivBy == 0 ? "Invalid uMultBy or uDivBy value."
                           : uPeriodicity == eONCE || uPeriodicity > eAFTER_DEADLINE ? "Invalid periodicity."
                                                                                     : nullptr;
    if (pszFault != nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThreadTimerService,
                 "CServicingThread(%p)::StartTimer-%s", this, pszFault);
        return resFE_INVALID_ARGUMENT;
    }

    STimer timer{pMgr, uTimer, pOpaque, uPeriodicity, 0, uInitialTimeoutMs};
    timer.m_bExponential = true;
    timer.m_bStopAtFinal = bStopAtFinalTimeout;
    timer.m_uMultBy = static_cast<uint8_t>(uMultBy);
    timer.m_uDivBy = static_cast<uint8_t>(uDivBy);
    timer.m_uFinalMs = uFinalTimeoutMs;
    return RunOnThread([&] { return StartTimerOnThread(timer); });
}

JxResult CServicingThread::StartTimer(ITimerServiceMgr* pMgr, unsigned uTimer, uint64_t uTimeoutMs, void* pOpaque,
                                      unsigned uPeriodicity)
{
    if (pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThreadTimerService,
                 "CServicingThread(%p)::StartTimer-Invalid argument.", this);
        return resFE_INVALID_ARGUMENT;
    }
    JX_ASSERT(uPeriodicity <= eAFTER_DEADLINE); // A timer of any other kind fires once.

    STimer timer{pMgr, uTimer, pOpaque, uPeriodicity, 0, uTimeoutMs};
    return RunOnThread([&] { return StartTimerOnThread(timer); });
}

// A manager has at most one timer of a number: starting it again first stops the old one, and the
// manager is told so. The expiry is worked out after that callback, so its duration does not
// shorten the new period: 250 ms started at 10000 expires at 10250.
JxResult CServicingThread::StartTimerOnThread(STimer& rTimer)
{
    StopTimer(rTimer.m_pMgr, rTimer.m_uTimer);
    rTimer.m_uExpiryMs = AddMs(CTimer::GetSystemUpTimeMs(), rTimer.m_uPeriodMs);
    m_timers.Insert(rTimer);
    return resS_OK;
}

JxResult CServicingThread::StopTimer(ITimerServiceMgr* pMgr, unsigned uTimer)
{
    if (pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThreadTimerService,
                 "CServicingThread(%p)::StopTimer-Invalid argument.", this);
        return resFE_INVALID_ARGUMENT;
    }
    return RunOnThread([&] {
        STimer timer;
        // The timer is out of the list before the manager is told, so the callback may start the
        // same number again. When there is no such timer, no callback comes and the result is
        // still resS_OK.
        if (m_timers.Remove(pMgr, uTimer, timer))
        {
            pMgr->EvTimerServiceMgrAwaken(true, uTimer, timer.m_pOpaque);
        }
        return resS_OK;
    });
}

JxResult CServicingThread::StopAllTimers(ITimerServiceMgr* pMgr)
{
    if (pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThreadTimerService,
                 "CServicingThread(%p)::StopAllTimers-Invalid argument.", this);
        return resFE_INVALID_ARGUMENT;
    }
    return RunOnThread([&] {
        // Those that the manager starts when it is told stay.
        const uint64_t uBeforeSerial = m_timers.GetNextSerial();
        STimer timer;
        // The limit is read once, before the first callback. A timer started from a callback gets
        // a later serial and is left alone, without which a manager that restarts its timers would
        // keep this loop going.
        while (m_timers.RemoveYoungest(pMgr, uBeforeSerial, timer))
        {
            pMgr->EvTimerServiceMgrAwaken(true, timer.m_uTimer, timer.m_pOpaque);
        }
        return resS_OK;
    });
}

// Unlike StopAllTimers it tells the manager nothing, so it suits one that can no longer be called.
// No callback can add a timer meanwhile, and reading the limit anew makes no difference.
JxResult CServicingThread::DropAllTimers(ITimerServiceMgr* pMgr)
{
    return RunOnThread([&] {
        STimer timer;
        while (m_timers.RemoveYoungest(pMgr, m_timers.GetNextSerial(), timer))
        {
        }
        return resS_OK;
    });
}

// Sockets

void CServicingThread::EvPolledSocketMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque)
{
    if (nSocket == m_queue.GetWakeUpDescriptor())
    {
        // Reading resets the count, without which the descriptor would stay readable and Poll
        // would not sleep again. The messages themselves are taken by ServeNext in the next pass.
        m_queue.ClearWakeUp();
        return;
    }
    const SRegisteredSocket socket = *static_cast<SRegisteredSocket*>(pOpaque); // The callback may unregister it.
    // An event is reported once and then stays off until the manager enables it again. It is
    // switched off before the callback, so that the callback can do this itself; with a timeout of
    // 0, Poll's second look then sees the socket again.
    m_pollSocket.DisableEventsDetection(nSocket, uEvents);
    socket.m_pMgr->EvSocketServiceMgrAwaken(nSocket, uEvents, socket.m_pOpaque);
}

JxResult CServicingThread::RegisterSocket(int nSocket, ISocketServiceMgr* pMgr, void* pOpaque)
{
    if (pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCServicingThreadSocketService,
                 "CServicingThread(%p)::RegisterSocket-Invalid argument.", this);
        return resFE_INVALID_ARGUMENT;
    }
    return RunOnThread([&] {
        // For a number that is registered already, try_emplace leaves the entry as it is and the
        // poll set refuses the socket. The entry is then kept, since it belongs to the earlier
        // registration.
        const auto [it, bNew] = m_mapSockets.try_emplace(nSocket, SRegisteredSocket{pMgr, pOpaque});
        // The poll set keeps the address of the map entry, which must therefore stay in place
        // until the socket is unregistered.
        const JxResult res = m_pollSocket.RegisterSocket(nSocket, this, &it->second);
        if (JxFailed(res) && bNew)
        {
            m_mapSockets.erase(it);
        }
        return res;
    });
}

JxResult CServicingThread::EnableEventsDetection(int nSocket, unsigned uEvents)
{
    return RunOnThread([&] { return m_pollSocket.EnableEventsDetection(nSocket, uEvents); });
}

JxResult CServicingThread::DisableEventsDetection(int nSocket, unsigned uEvents)
{
    return RunOnThread([&] { return m_pollSocket.DisableEventsDetection(nSocket, uEvents); });
}

JxResult CServicingThread::UnregisterSocket(int nSocket, void** ppOpaque)
{
    return RunOnThread([&] {
        const auto it = m_mapSockets.find(nSocket);
        // The manager's value is taken from the map, because the opaque value in the poll set is
        // the address of the entry. The entry is erased after the poll set has let go of that
        // address.
        if (it != m_mapSockets.end() && ppOpaque != nullptr)
        {
            *ppOpaque = it->second.m_pOpaque;
        }
        const JxResult res = m_pollSocket.UnregisterSocket(nSocket, nullptr);
        if (it != m_mapSockets.end())
        {
            m_mapSockets.erase(it);
        }
        return res;
    });
}

// The module

JxResult InitializeCServicingThread()
{
    return RegisterECom(CLSID_CServicingThread, CreateEComObject<CServicingThread>);
}

void FinalizeCServicingThread()
{
    // Blocks until the last servicing thread object is gone, so their references must be given
    // back first. The count is read again after each wait, as a change need not mean 0.
    while (const unsigned uLive = CServicingThread::ms_uLive)
    {
        CServicingThread::ms_uLive.wait(uLive);
    }
    UnregisterECom(CLSID_CServicingThread);
}

} // namespace JxTech
