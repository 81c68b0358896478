#pragma once

#include "Basic/CMutex.h"
#include "Mikey/CMikeyIdentity.h"

#include <vector>

namespace JxTech
{

// The keys that this side shares with others. Any thread may call it.
class CMikeyPreSharedKeyCache
{
public:
    // resS_NOT_FOUND leaves the key as it is.
    JxResult GetPreSharedKey(const CMikeyIdentity& rPeer, CBlob& rblobKey);

    // Replaces the peer's former key. A validity of 0 never ends.
    void InsertPreSharedKey(const CMikeyIdentity& rPeer, const CBlob& rblobKey, uint64_t uValidityMs = 0);

    void RemovePreSharedKey(const CMikeyIdentity& rPeer);

    void DumpToString(CString& rstrText, bool bIndent) const; // Without the keys.

private:
    struct SCacheEntry
    {
        CMikeyIdentity m_peer;
        CBlob m_blobKey;
        uint64_t m_uExpiryMs; // Of the up-time; 0: never.
    };

    // Drops what has expired. Null when there is no key. The caller holds m_mutex.
    SCacheEntry* Find(const CMikeyIdentity& rPeer, uint64_t uNowMs);

    CMutex m_mutex;
    std::vector<SCacheEntry> m_vecEntries;
};

} // namespace JxTech
