#pragma once

#include <cstdint>

namespace JxTech
{

// Knows which of the last 64 packet indexes have been accepted (RFC 3711, 3.3.2).
//
// Check comes before a packet is authenticated and Add after it, so that a forged one moves nothing.
class CReplayList
{
public:
    // After the highest index comes 0.
    explicit CReplayList(uint64_t uHighestIndex) : m_uIndexRange(uHighestIndex + 1) {}

    // While it is off every index passes and none is recorded.
    void SetEnabled(bool bEnabled) { m_bEnabled = bEnabled; }

    // False for an index that was there before or is too old.
    bool Check(uint64_t uIndex);
    // Records the index that passed last.
    void Add();

private:
    static constexpr uint64_t uWINDOW_SIZE = 64;

    struct SWindow
    {
        uint64_t m_uSeen = 0; // Bit k: the index k below the highest. 0 before the first one.
        uint64_t m_uHighest = 0;
    };

    const uint64_t m_uIndexRange;
    bool m_bEnabled = true;
    SWindow m_stCommitted;
    SWindow m_stCandidate;
};

} // namespace JxTech
