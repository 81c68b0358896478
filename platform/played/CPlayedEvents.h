#pragma once

#include "platform/played/CPlayedBoard.h"

#include <algorithm>
#include <condition_variable>
#include <utility>

namespace JxTech
{

// Keeps the events of a played board, for a test to wait for.
class CPlayedEvents
{
public:
    explicit CPlayedEvents(CPlayedBoard& rBoard) : m_rBoard(rBoard)
    {
        rBoard.SetListener([this](std::string_view event) {
            const std::lock_guard lock(m_mutex);
            m_vecEvents.emplace_back(event);
            m_changed.notify_all();
        });
    }
    ~CPlayedEvents() { m_rBoard.SetListener({}); }

    // Takes the oldest event that begins so, and waits for one if need be.
    [[nodiscard]] bool WaitFor(std::string_view beginning, std::chrono::milliseconds limit = std::chrono::seconds(30))
    {
        std::unique_lock lock(m_mutex);
        const auto find = [&] {
            return std::ranges::find_if(m_vecEvents, [&](const std::string& r) { return r.starts_with(beginning); });
        };
        if (!m_changed.wait_for(lock, limit, [&] { return find() != m_vecEvents.end(); }))
        {
            return false;
        }
        m_vecEvents.erase(find());
        return true;
    }

    // All that nobody has taken yet.
    std::vector<std::string> Take()
    {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_vecEvents, {});
    }

private:
    CPlayedBoard& m_rBoard;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<std::string> m_vecEvents;
};

} // namespace JxTech
