#pragma once

#include "Kernel/CTimer.h"

#include <filesystem>
#include <thread>

namespace JxTech
{

// Counts the process's threads ("/proc/self/task") or open descriptors ("/proc/self/fd").
inline long CountEntries(const char* pszFolder)
{
    return std::distance(std::filesystem::directory_iterator(pszFolder), std::filesystem::directory_iterator());
}

// Whether the count comes to this; the kernel still lists a thread for a moment after its end.
inline bool ComeToCount(const char* pszFolder, long nCount)
{
    constexpr uint64_t uLIMIT_MS = 10'000;
    const uint64_t uEndMs = CTimer::GetSystemUpTimeMs() + uLIMIT_MS;
    while (CountEntries(pszFolder) != nCount && CTimer::GetSystemUpTimeMs() < uEndMs)
    {
        std::this_thread::yield();
    }
    return CountEntries(pszFolder) == nCount;
}

} // namespace JxTech
