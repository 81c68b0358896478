#pragma once

#include "Kernel/CTimer.h"

#include <algorithm>
#include <filesystem>
#include <set>
#include <string>
#include <thread>

namespace JxTech
{

// The process's threads ("/proc/self/task") or open descriptors ("/proc/self/fd").
inline std::set<std::string> ListEntries(const char* pszFolder)
{
    std::set<std::string> setEntries;
    for (const auto& rEntry : std::filesystem::directory_iterator(pszFolder))
    {
        setEntries.insert(rEntry.path().filename());
    }
    return setEntries;
}

// Whether all threads but these end; the kernel still lists one for a moment after it was joined.
inline bool DoOtherThreadsEnd(const std::set<std::string>& rsetThreads)
{
    constexpr uint64_t uLIMIT_MS = 10'000;
    const uint64_t uEndMs = CTimer::GetSystemUpTimeMs() + uLIMIT_MS;
    const auto HaveEnded = [&] { return std::ranges::includes(rsetThreads, ListEntries("/proc/self/task")); };
    while (!HaveEnded() && CTimer::GetSystemUpTimeMs() < uEndMs)
    {
        std::this_thread::yield();
    }
    return HaveEnded();
}

} // namespace JxTech
