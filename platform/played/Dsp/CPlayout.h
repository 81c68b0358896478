#pragma once

#include "platform/played/Sound.h"

#include <span>

namespace JxTech::PlayedDsp
{

// The jitter buffer: sound goes in by its time stamp, and comes out evenly after the usual delay. Gaps are silence.
class CPlayout
{
public:
    void SetDelayMs(uint32_t uDelayMs);
    uint32_t GetDelayMs() const { return m_uDelay / uSAMPLES_PER_MS; }

    void Reset() { m_bRunning = false; }
    bool Put(uint32_t uSsrc, uint32_t uTimeStamp, std::span<const int16_t> samples); // False when it comes too late.
    TFrame Get();

private:
    static constexpr uint32_t uSIZE = 8192;

    void CatchUp();

    std::array<int16_t, uSIZE> m_anSamples{};
    uint32_t m_uDelay = 40 * uSAMPLES_PER_MS;
    bool m_bRunning = false;
    uint32_t m_uSsrc = 0;
    uint32_t m_uNow = 0; // The time stamp that is played next.
    uint32_t m_uStarvedSteps = 0;
    uint32_t m_uWatchedSteps = 0;
    uint32_t m_uLeastLead = uSIZE; // By which a packet was early, in the steps watched.
};

} // namespace JxTech::PlayedDsp
