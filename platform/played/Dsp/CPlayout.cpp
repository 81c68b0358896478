/*
 * Orders sound by time stamp in a ring and plays it after a delay. Put writes samples ahead of
 * m_uNow, Get reads one frame there and moves it on, and every fifty steps CatchUp checks whether
 * packets have come too early. Time stamps may wrap, as only differences count.
 */
#include "platform/played/Dsp/CPlayout.h"

#include <algorithm>
#include <utility>

namespace JxTech::PlayedDsp
{

void CPlayout::SetDelayMs(uint32_t uDelayMs)
{
    m_uDelay = std::clamp(uDelayMs * uSAMPLES_PER_MS, uFRAME_SAMPLES, uSIZE / 2);
}

bool CPlayout::Put(uint32_t uSsrc, uint32_t uTimeStamp, std::span<const int16_t> samples)
{
    // Late for so long, the stream has a new pace.
    constexpr uint32_t uPATIENCE_STEPS = 15;

    const int64_t nLead = static_cast<int32_t>(uTimeStamp - m_uNow);
    // A late packet is normally dropped. After 15 steps without an accepted one, or when the stamp
    // lies beyond the ring in either direction, playing starts anew from it.
    const bool bLost =
        nLead < 0 ? m_uStarvedSteps >= uPATIENCE_STEPS || nLead < -int64_t{uSIZE} : nLead + samples.size() > uSIZE;
    if (!m_bRunning || uSsrc != m_uSsrc || bLost)
    {
        m_anSamples = {};
        m_bRunning = true;
        m_uSsrc = uSsrc;
        m_uNow = uTimeStamp - m_uDelay;
    }
    else if (nLead < 0)
    {
        return false;
    }

    for (uint32_t u = 0; u < samples.size(); ++u)
    {
        m_anSamples[(uTimeStamp + u) % uSIZE] = samples[u];
    }
    m_uStarvedSteps = 0;
    m_uLeastLead = std::min(m_uLeastLead, uTimeStamp - m_uNow);
    return true;
}

TFrame CPlayout::Get()
{
    TFrame frame{};
    if (m_bRunning)
    {
        for (int16_t& rnSample : frame)
        {
            // Emptied as it is read, or a gap would replay sound from uSIZE samples ago.
            rnSample = std::exchange(m_anSamples[m_uNow++ % uSIZE], 0);
        }
        ++m_uStarvedSteps;
        CatchUp();
    }
    return frame;
}

// When all packets of a while were far too early, a stall has left its delay behind.
void CPlayout::CatchUp()
{
    constexpr uint32_t uWATCH_STEPS = 50;
    constexpr uint32_t uSLACK = 3 * uFRAME_SAMPLES;
    if (++m_uWatchedSteps < uWATCH_STEPS)
    {
        return;
    }
    // Still uSIZE when no packet came.
    if (m_uLeastLead != uSIZE && m_uLeastLead > m_uDelay + uSLACK)
    {
        for (; m_uLeastLead > m_uDelay; --m_uLeastLead)
        {
            m_anSamples[m_uNow++ % uSIZE] = 0;
        }
    }
    m_uWatchedSteps = 0;
    m_uLeastLead = uSIZE;
}

} // namespace JxTech::PlayedDsp
