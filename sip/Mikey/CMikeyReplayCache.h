#pragma once

#include "Basic/CMutex.h"
#include "Cap/CBlob.h"

#include <array>
#include <deque>

namespace JxTech
{

class CString;

using CMikeyDigest = std::array<uint8_t, 20>; // SHA-1.

// Remembers the messages that were accepted, so that none is accepted twice (RFC 3830, section 5.4).
//
// Any thread may call it. Once it had to forget a message, only messages younger than the oldest one that it
// remembers are let in.
class CMikeyReplayCache
{
public:
    CMikeyReplayCache(unsigned uSizeInBytes, uint64_t uMaximumClockSkewMs);

    // Also while it is in use. A smaller cache keeps the newest messages.
    void SetReplayCacheSize(unsigned uSizeInBytes);
    unsigned GetReplayCacheSize() const;
    void SetMaximumClockSkewMs(uint64_t uMs);
    uint64_t GetMaximumClockSkewMs() const;

    // How far the time of a message may lie from ours.
    uint64_t GetCurrentClockSkewMs() const;

    // resFE_DUPLICATE for a message that came before.
    JxResult IsAReplayedMessage(const CMikeyDigest& rDigest) const;
    JxResult AddMessage(const CMikeyDigest& rDigest);

    void DumpToString(CString& rstrText, bool bIndent) const;

private:
    struct SRecord
    {
        uint64_t m_uArrivalMs;
        CMikeyDigest m_digest;
    };
    static constexpr unsigned uRECORD_SIZE = 32;

    // The caller holds m_mutex.
    bool Holds(const CMikeyDigest& rDigest) const;
    void ForgetWhatHasNoRoom();

    CMutex m_mutex;
    unsigned m_uSizeInBytes = 0;
    uint64_t m_uMaximumClockSkewMs;
    std::deque<SRecord> m_records; // Oldest first.
    bool m_bFull = false;
};

} // namespace JxTech
