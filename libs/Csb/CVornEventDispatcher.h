#pragma once

#include "Cap/CString.h"
#include "Cap/CVector.h"
#include "Csb/CVornListenerLink.h"

#include <memory>
#include <type_traits>
#include <utility>

namespace JxTech
{

// Base of every family of events: an interface whose operations are the events. A listener overrides those it follows.
class IVornEvents
{
protected:
    ~IVornEvents() = default;
};

// Tells the events of one family to everybody who listens, each on a thread of their own. Whoever raises an event
// calls it on the dispatcher, from any thread, and never waits. One line for each event:
//
//     void EvLinkUpA(uint32_t uIndex, const CString& rstrName) override { Raise(&IIfTableEvents::EvLinkUpA, uIndex,
//     rstrName); }
//
// GetEventDispatcher hands out the process's own dispatcher of a family.
template <class TEvents>
class CVornEventDispatcher : public TEvents
{
public:
    CVornEventDispatcher() = default;
    CVornEventDispatcher(const CVornEventDispatcher&) = delete;
    CVornEventDispatcher& operator=(const CVornEventDispatcher&) = delete;

    // The listener is called on the thread that pOnThread lives on. Who registers twice hears everything twice.
    void RegisterListener(TEvents* pListener, const CEventDriven* pOnThread)
    {
        auto spLink = std::make_shared<TLink>(pListener, *pOnThread);
        CMutexLock lock(m_mutex);
        m_vecListeners.Append(std::move(spLink));
    }

    // From the listener's own thread: events that are still on their way are dropped.
    void UnregisterListener(TEvents* pListener)
    {
        CMutexLock lock(m_mutex);
        for (unsigned u = m_vecListeners.GetSize(); u-- > 0;)
        {
            const std::shared_ptr<TLink> spLink = *m_vecListeners[u];
            if (spLink->GetListener() == pListener)
            {
                spLink->Detach();
                m_vecListeners.Erase(u);
            }
        }
    }

protected:
    template <typename... TArguments>
    void Raise(void (TEvents::*pfnEvent)(TArguments...), std::type_identity_t<TArguments>... arguments)
    {
        const auto tell = [pfnEvent, ... copies = std::decay_t<TArguments>(arguments)](TEvents& rListener) {
            (rListener.*pfnEvent)(copies...);
        };
        CMutexLock lock(m_mutex);
        for (const std::shared_ptr<TLink>& rspLink : m_vecListeners)
        {
            rspLink->Post(tell, true); // Listeners leave at any time.
        }
    }

private:
    using TLink = CVornListenerLink<TEvents>;

    CMutex m_mutex; // Held while an event is posted, never while a listener runs.
    CVector<std::shared_ptr<TLink>> m_vecListeners;
};

// The last value that an event has told, for those who come later. Any thread may use it.
template <typename T>
class CVornLastValue
{
public:
    void Set(const T& rValue)
    {
        CMutexLock lock(m_mutex);
        m_value = rValue;
        m_bKnown = true;
    }
    // False, and rValue stays, while there has been none.
    bool Get(T& rValue) const
    {
        CMutexLock lock(m_mutex);
        if (m_bKnown)
        {
            rValue = m_value;
        }
        return m_bKnown;
    }

private:
    CMutex m_mutex;
    T m_value{};
    bool m_bKnown = false;
};

// The only dispatcher of a family, made on first use: GetEventDispatcher<CButtonEventDispatcher>().EvButton...(...).
template <class TDispatcher>
TDispatcher& GetEventDispatcher()
{
    static TDispatcher& s_rDispatcher = *new TDispatcher; // Threads still use it while the process ends.
    return s_rDispatcher;
}

} // namespace JxTech
