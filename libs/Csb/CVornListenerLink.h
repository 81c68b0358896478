#pragma once

#include "Basic/CMutex.h"
#include "ECom/CEComPtr.h"
#include "ServicingThread/CEventDriven.h"

#include <atomic>
#include <memory>

namespace JxTech
{

// What a CVornListenerLink does without knowing the type of its listener. A file that sees an interface compiles the
// calls of all its operations, so little of each is left to the templates.
class CVornListenerLinkBase : public std::enable_shared_from_this<CVornListenerLinkBase>
{
public:
    // From the listener's own thread: no call reaches it any more.
    void Detach();

protected:
    using TCall = std::unique_ptr<void, void (*)(void* pCall)>;
    using TRun = void (*)(const void* pCall, void* pListener);

    CVornListenerLinkBase(void* pListener, const CEventDriven& rOnThread);

    void* GetAnyListener() const { return m_pListener.load(std::memory_order_acquire); }

    JxResult PostCall(TCall pCall, TRun pfnRun, bool bMayComeTooLate);
    JxResult WaitCall(const void* pCall, TRun pfnRun);

private:
    CEComPtr<IMessageService> GetService() const;

    std::atomic<void*> m_pListener;
    CMutex m_mutex;
    CEComPtr<IMessageService> m_service; // Null once detached.
};

// Carries calls from any thread to an object that may go away at any time. It is shared by all who use it.
//
// A call that finds the object gone is dropped. Its thread lives on until every posted call has been served.
template <class TListener>
class CVornListenerLink final : public CVornListenerLinkBase
{
public:
    // The listener is called on the thread that rOnThread lives on.
    CVornListenerLink(TListener* pListener, const CEventDriven& rOnThread) : CVornListenerLinkBase(pListener, rOnThread)
    {
    }

    TListener* GetListener() const { return static_cast<TListener*>(GetAnyListener()); }

    // Runs call(listener) there later. It holds copies of what it needs: no references. One that is dropped is traced,
    // unless it may well come too late.
    template <typename TCallable>
    JxResult Post(TCallable call, bool bMayComeTooLate = false)
    {
        return PostCall({new TCallable(std::move(call)), [](void* pCall) { delete static_cast<TCallable*>(pCall); }},
                        &Run<TCallable>, bMayComeTooLate);
    }

    // Runs call(listener) there and returns afterwards; in place when that thread waits for the caller.
    template <typename TCallable>
    JxResult Wait(const TCallable& call)
    {
        return WaitCall(&call, &Run<TCallable>);
    }

private:
    template <typename TCallable>
    static void Run(const void* pCall, void* pListener)
    {
        (*static_cast<const TCallable*>(pCall))(*static_cast<TListener*>(pListener));
    }
};

} // namespace JxTech
