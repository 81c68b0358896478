#pragma once

#include "Basic/FrameworkTraceNodes.h"
#include "ECom/CEComPtr.h"
#include "ServicingThread/CEventDriven.h"
#include "ServicingThread/CPostedCall.h"

#include <atomic>
#include <memory>

namespace JxTech
{

// Runs the calls that arrive as messages of their own.
struct CPostedCallRunner final : IMessageServiceMgr
{
    void EvMessageServiceMgrAwaken(bool, unsigned, CMarshaler* pParams) override { CPostedCall::Run(*pParams); }

    static CPostedCallRunner ms_instance;
};

// Carries calls from any thread to an object that may go away at any time. It is shared by all who use it.
//
// A call that finds the object gone is dropped. Its thread lives on until every posted call has been served.
template <class TListener>
class CVornListenerLink : public std::enable_shared_from_this<CVornListenerLink<TListener>>
{
public:
    // The listener is called on the thread that rOnThread lives on.
    CVornListenerLink(TListener* pListener, const CEventDriven& rOnThread) : m_pListener(pListener)
    {
        const auto thread = CEComPtr<IEComUnknown>::Attach(rOnThread.GetIEComUnknown());
        if (JX_ASSERT(thread))
        {
            m_service.QueryFrom(thread.Get());
        }
    }

    // From the listener's own thread: no call reaches it any more.
    void Detach()
    {
        m_pListener.store(nullptr, std::memory_order_release);
        CEComPtr<IMessageService> service; // Given back without the lock.
        CMutexLock lock(m_mutex);
        std::swap(service, m_service);
    }

    TListener* GetListener() const { return m_pListener.load(std::memory_order_acquire); }

    // Runs call(listener) there later. It holds copies of what it needs: no references.
    template <typename TCall>
    JxResult Post(TCall call)
    {
        const CEComPtr<IMessageService> service = GetService();
        if (!service)
        {
            return resFE_INVALID_STATE;
        }
        return CPostedCall::Post(PosterOf(service),
                                 [spThis = this->shared_from_this(), service, call = std::move(call)] {
                                     if (TListener* pListener = spThis->GetListener())
                                     {
                                         call(*pListener);
                                     }
                                     else
                                     {
                                         TraceDropped(false);
                                     }
                                 });
    }

    // Runs call(listener) there and returns afterwards; in place when that thread waits for the caller.
    template <typename TCall>
    JxResult Wait(const TCall& call)
    {
        const CEComPtr<IMessageService> service = GetService();
        JxResult res = resFE_INVALID_STATE;
        if (!service)
        {
            return res;
        }
        auto run = [&] {
            if (TListener* pListener = GetListener())
            {
                call(*pListener);
                res = resS_OK;
            }
            else
            {
                TraceDropped(true);
            }
        };
        const JxResult resPost = CPostedCall::Wait(PosterOf(service), run);
        return JxFailed(resPost) ? resPost : res;
    }

private:
    static auto PosterOf(const CEComPtr<IMessageService>& rService)
    {
        return [&rService](bool bWaitCompletion, CMarshaler* pParams) {
            return rService->PostMessage(&CPostedCallRunner::ms_instance, bWaitCompletion, 0, pParams);
        };
    }
    static void TraceDropped(bool bWaitCompletion)
    {
        JxTrace1(nullptr, g_stAllTracesNode,
                 "CVornListenerLink::Call dropped, its object has gone. WaitingCompletion=%d", bWaitCompletion);
    }

    CEComPtr<IMessageService> GetService() const
    {
        CMutexLock lock(m_mutex);
        return m_service;
    }

    std::atomic<TListener*> m_pListener;
    CMutex m_mutex;
    CEComPtr<IMessageService> m_service; // Null once detached.
};

} // namespace JxTech
