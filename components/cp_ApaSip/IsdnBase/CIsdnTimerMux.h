#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

namespace JxTech
{

class IIsdnTimerMux
{
public:
    // The event has left the multiplexer already.
    virtual void OnTimerEvent(void* pOpaque) = 0;

protected:
    ~IIsdnTimerMux() = default;
};

// All running timers of a stack, in the order of their deadlines. It has no thread: the stack's thread asks how long
// it may sleep, and has it serve what is due. The layers use it through CIsdnTimers.
class CIsdnTimerMux
{
public:
    using TClock = std::function<uint64_t()>; // In milliseconds.

    CIsdnTimerMux(); // On the system's up time.
    explicit CIsdnTimerMux(TClock fnClock) : m_fnClock(std::move(fnClock)) {}

    // Timers with one deadline expire in the order in which they were added.
    uint64_t AddTimerEvent(IIsdnTimerMux& rClient, int nDurationMs, void* pOpaque);
    void DeleteTimerEvent(uint64_t uId);
    void DeleteAllTimerEvents() { m_vecTimers.clear(); }

    // The milliseconds until the first timer is due, 0 when it is overdue; nothing when none runs.
    std::optional<int> GetNextTimerEvent() const;

    // Takes the first timer out and calls its client. False when none is due.
    bool ServeTimerEvent();

private:
    struct STimer
    {
        uint64_t m_uId;
        IIsdnTimerMux* m_pClient;
        uint64_t m_uDeadlineMs;
        void* m_pOpaque;
    };

    const TClock m_fnClock;
    std::vector<STimer> m_vecTimers;
    uint64_t m_uNextId = 0;
};

} // namespace JxTech
