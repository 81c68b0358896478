#pragma once

#include "Basic/CMutex.h"

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

namespace JxTech
{

// Staggers the cadences of the phones that ring at the same time, so that few of them draw power at once.
//
// Any thread may call it. Ports count from 0; a ring type is an ERingType of the line engine.
class CRingManager
{
public:
    static constexpr unsigned uRING_TYPES = 13;

    // Whether a line rings, in slots of 50 ms.
    using Pattern = std::vector<bool>;

    // One ringing line. A new one has no ringing.
    class CRingInfo
    {
    public:
        uint64_t m_uStartMs = 0;
        int m_nGroup = -1;
        unsigned m_uMaxDelayMs = 2000;
        Pattern m_fixed; // Once, before the cadence.
        Pattern m_repeating;
    };

    explicit CRingManager(unsigned uNbPorts);

    void UpdateRingInfo(unsigned uRingType, uint16_t uOn1Ms, uint16_t uOff1Ms, uint16_t uOn2Ms, uint16_t uOff2Ms,
                        uint16_t uOn3Ms, uint16_t uOff3Ms, uint16_t uOn4Ms, uint16_t uOff4Ms);
    // Null for a type that is none.
    std::unique_ptr<CRingInfo> GetRingInfo(unsigned uRingType) const;

    // The delay in ms with which the line overlaps least with those of its group, or without any with all others.
    // A silence and a ring pulse with its pause may come before the cadence. The info learns when it starts.
    unsigned ComputeRingDelayOffset(unsigned uPort, int nGroup, CRingInfo* pInfo, unsigned uDelayMs,
                                    unsigned uPulseOnMs, unsigned uPulseOffMs);

    // The port rings from the one to the other.
    bool InsertRingInfo(unsigned uPort, std::unique_ptr<CRingInfo> pInfo);
    bool RemoveRingInfo(unsigned uPort, bool bAllowAbsent);

private:
    CMutex m_mutex;
    std::vector<std::unique_ptr<CRingInfo>> m_vecRinging; // By port.
    std::array<CRingInfo, uRING_TYPES> m_aRingTypes;
};

} // namespace JxTech
