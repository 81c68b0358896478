/*
 * Keeps one key per peer in a plain list and hands it out until its time is over. Lookup and
 * insertion go through Find(), which first drops what has expired, so no timer has to clean up;
 * between such calls expired entries stay in the list. The entry points lock m_mutex, and Find()
 * relies on that.
 */
#include "Mikey/CMikeyPreSharedKeyCache.h"

#include "Kernel/CTimer.h"
#include "Mikey/CMikeyText.h"

#include <algorithm>
#include <cinttypes>
#include <limits>

namespace JxTech
{

JxResult CMikeyPreSharedKeyCache::GetPreSharedKey(const CMikeyIdentity& rPeer, CBlob& rblobKey)
{
    CMutexLock lock(m_mutex);
    const SCacheEntry* const pstEntry = Find(rPeer, CTimer::GetSystemUpTimeMs());
    if (pstEntry == nullptr)
    {
        return resS_NOT_FOUND;
    }
    rblobKey = pstEntry->m_blobKey;
    return resS_OK;
}

void CMikeyPreSharedKeyCache::InsertPreSharedKey(const CMikeyIdentity& rPeer, const CBlob& rblobKey,
                                                 uint64_t uValidityMs)
{
    CMutexLock lock(m_mutex);
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    // The sum stops at the highest uint64_t instead of wrapping round to a moment long past. At an
    // up-time of 5000 a validity of 1000 gives 6000: the key still serves at 6000 and is dropped
    // at 6001.
    const uint64_t uExpiryMs =
        uValidityMs == 0 ? 0 : uNowMs + std::min(uValidityMs, std::numeric_limits<uint64_t>::max() - uNowMs);
    if (SCacheEntry* const pstEntry = Find(rPeer, uNowMs); pstEntry != nullptr)
    {
        pstEntry->m_blobKey = rblobKey;
        pstEntry->m_uExpiryMs = uExpiryMs;
    }
    else
    {
        m_vecEntries.push_back({rPeer, rblobKey, uExpiryMs});
    }
}

void CMikeyPreSharedKeyCache::RemovePreSharedKey(const CMikeyIdentity& rPeer)
{
    CMutexLock lock(m_mutex);
    std::erase_if(m_vecEntries, [&](const SCacheEntry& rst) { return rst.m_peer == rPeer; });
}

void CMikeyPreSharedKeyCache::DumpToString(CString& rstrText, bool bIndent) const
{
    CMutexLock lock(m_mutex);
    CMikeyText text(rstrText, "IMikeyPreSharedKeyCache", this, bIndent);
    for (const SCacheEntry& rstEntry : m_vecEntries)
    {
        text.Add("Expiry = %" PRIu64 " ms\n", rstEntry.m_uExpiryMs);
        text.AddObject(rstEntry.m_peer);
        text.Add("Pre-shared key:Data size = %u\n", rstEntry.m_blobKey.GetSize());
    }
}

// The pointer leads into m_vecEntries, so it holds only until the list next changes and must not
// outlive the caller's lock.
CMikeyPreSharedKeyCache::SCacheEntry* CMikeyPreSharedKeyCache::Find(const CMikeyIdentity& rPeer, uint64_t uNowMs)
{
    std::erase_if(m_vecEntries,
                  [=](const SCacheEntry& rst) { return rst.m_uExpiryMs != 0 && rst.m_uExpiryMs < uNowMs; });
    const auto it = std::find_if(m_vecEntries.begin(), m_vecEntries.end(),
                                 [&](const SCacheEntry& rst) { return rst.m_peer == rPeer; });
    return it == m_vecEntries.end() ? nullptr : &*it;
}

} // namespace JxTech
