/*
 * Holds the digests of accepted messages in order of arrival and, when their room is used up,
 * forgets the oldest first. From then on GetCurrentClockSkewMs() may answer with a narrower
 * window, which the caller has to apply to the time of a message; nothing here checks it.
 */
#include "Mikey/CMikeyReplayCache.h"

#include "Kernel/CTimer.h"
#include "Mikey/CMikeyText.h"

#include <algorithm>
#include <cinttypes>

namespace JxTech
{

CMikeyReplayCache::CMikeyReplayCache(unsigned uSizeInBytes, uint64_t uMaximumClockSkewMs)
    : m_uMaximumClockSkewMs(uMaximumClockSkewMs)
{
    SetReplayCacheSize(uSizeInBytes);
}

void CMikeyReplayCache::SetReplayCacheSize(unsigned uSizeInBytes)
{
    CMutexLock lock(m_mutex);
    m_uSizeInBytes = uSizeInBytes;
    ForgetWhatHasNoRoom();
}

unsigned CMikeyReplayCache::GetReplayCacheSize() const
{
    CMutexLock lock(m_mutex);
    return m_uSizeInBytes;
}

void CMikeyReplayCache::SetMaximumClockSkewMs(uint64_t uMs)
{
    CMutexLock lock(m_mutex);
    m_uMaximumClockSkewMs = uMs;
}

uint64_t CMikeyReplayCache::GetMaximumClockSkewMs() const
{
    CMutexLock lock(m_mutex);
    return m_uMaximumClockSkewMs;
}

// A message from before the oldest record might be one that was forgotten, so that record's age
// limits the skew: with a maximum of 300000 and an oldest record from 120000 ms ago the answer is
// 120000. m_bFull is never reset, so a larger cache does not lift this limit.
uint64_t CMikeyReplayCache::GetCurrentClockSkewMs() const
{
    CMutexLock lock(m_mutex);
    if (!m_bFull || m_records.empty())
    {
        return m_uMaximumClockSkewMs;
    }
    return std::min(m_uMaximumClockSkewMs, CTimer::GetSystemUpTimeMs() - m_records.front().m_uArrivalMs);
}

JxResult CMikeyReplayCache::IsAReplayedMessage(const CMikeyDigest& rDigest) const
{
    CMutexLock lock(m_mutex);
    return Holds(rDigest) ? resFE_DUPLICATE : resS_OK;
}

// Looks again under the lock that also guards the insertion, so two threads that both passed
// IsAReplayedMessage() with one digest do not both add it.
JxResult CMikeyReplayCache::AddMessage(const CMikeyDigest& rDigest)
{
    CMutexLock lock(m_mutex);
    if (Holds(rDigest))
    {
        return resFE_DUPLICATE;
    }
    m_records.push_back({CTimer::GetSystemUpTimeMs(), rDigest});
    ForgetWhatHasNoRoom();
    return resS_OK;
}

// A size of 320 holds 9 records, as a tenth would make 10 * 32 = 320.
void CMikeyReplayCache::ForgetWhatHasNoRoom()
{
    // The last byte stays free.
    while (!m_records.empty() && m_records.size() * uRECORD_SIZE >= m_uSizeInBytes)
    {
        m_records.pop_front();
        m_bFull = true;
    }
}

bool CMikeyReplayCache::Holds(const CMikeyDigest& rDigest) const
{
    const bool bFound =
        std::any_of(m_records.begin(), m_records.end(), [&](const SRecord& rst) { return rst.m_digest == rDigest; });
    if (bFound)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyReplayCache (%p) - ::IsAReplayedMessage() found a duplicate item", this);
    }
    return bFound;
}

void CMikeyReplayCache::DumpToString(CString& rstrText, bool bIndent) const
{
    CMikeyText text(rstrText, "CMikeyReplayCache", this, bIndent);
    text.Add("Current ClockSkew = 0x%016" PRIX64 "\n", GetCurrentClockSkewMs());
    text.Add("Maximum ClockSkew = 0x%016" PRIX64 "\n", GetMaximumClockSkewMs());
    text.Add("Replay Cache Size = %u\n", GetReplayCacheSize());
}

} // namespace JxTech
