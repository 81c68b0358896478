/*
 * Runs a small program that switches up to four sines on and off. Start loads it from the request;
 * AddTo renders one frame in units of 5 ms and calls Advance when the current element has run out.
 * A new Start clears all counters, so a tone begins at element 0.
 */
#include "platform/played/Dsp/CToneProgram.h"

namespace JxTech::PlayedDsp
{

namespace
{

constexpr uint32_t uUNIT_MS = 5;

enum EElement
{
    ePLAY = 1,
    eREPEAT = 3,
    eEND_AND_TELL = 5,
};

} // namespace

void CToneProgram::Start(const SMessage& rstRequest)
{
    *this = {};
    // Words 0 to 3 and 4 to 7 set the sines in pairs, word 8 the directions, and the program
    // follows from word 9.
    for (size_t u = 0; u < m_aSines.size(); ++u)
    {
        m_aSines[u].Set(rstRequest[u], static_cast<int16_t>(rstRequest[4 + u]));
    }
    m_uDirections = rstRequest[8];
    for (size_t u = 0; u < uMOST_ELEMENTS; ++u)
    {
        m_auElements[u] = rstRequest[9 + u];
    }
    m_bPlaying = true;
}

bool CToneProgram::AddTo(TFrame& rToLine, TFrame& rToNetwork)
{
    if (!m_bPlaying)
    {
        return false;
    }
    constexpr size_t uUNIT_SAMPLES = uUNIT_MS * uSAMPLES_PER_MS;
    TFrame tone{};
    bool bTell = false;
    for (size_t uFirst = 0; uFirst < uFRAME_SAMPLES && m_bPlaying; uFirst += uUNIT_SAMPLES)
    {
        bTell = m_uLeft == 0 && Advance();
        for (size_t u = 0; u < m_aSines.size() && m_bPlaying; ++u)
        {
            m_aSines[u].AddTo(tone, uFirst, m_uSounding >> u & 1 ? uUNIT_SAMPLES : 0);
        }
        m_uLeft -= m_uLeft != uFOR_EVER;
    }
    if (m_uDirections & 1)
    {
        AddSound(rToLine, tone);
    }
    if (m_uDirections & 2)
    {
        AddSound(rToNetwork, tone);
    }
    return bTell;
}

// To the next element that takes time. A program that only jumps has ended.
bool CToneProgram::Advance()
{
    constexpr uint32_t uLONGEST_IN_UNITS = 0xC7; // Above it a duration counts seconds.
    for (size_t uTries = 0; uTries < uMOST_ELEMENTS && m_uNext < uMOST_ELEMENTS; ++uTries)
    {
        const size_t uAt = m_uNext++;
        const uint16_t uElement = m_auElements[uAt];
        if (uElement >> 12 == ePLAY)
        {
            const uint32_t uDuration = uElement & 0xFF;
            m_uSounding = uElement >> 8 & 0xF;
            // 0 lasts until the tone is stopped or replaced. 0xC7 is 199 units, or 995 ms; 0xC8 is
            // (200 - 199) * 1000 / 5 = 200 units, or one second.
            m_uLeft = uDuration == 0                   ? uFOR_EVER
                      : uDuration <= uLONGEST_IN_UNITS ? uDuration
                                                       : (uDuration - uLONGEST_IN_UNITS) * 1000 / uUNIT_MS;
            return false;
        }
        if (uElement >> 12 != eREPEAT)
        {
            m_bPlaying = false;
            return uElement >> 12 == eEND_AND_TELL;
        }
        const uint8_t uTimes = uElement & 0x7F;
        // 0x3083 goes back to element 1 three times, so that it is heard four times, then clears
        // its count for an outer loop. Zero times repeats for ever.
        if (uTimes == 0 || m_auRepeated[uAt]++ < uTimes)
        {
            m_uNext = uElement >> 7 & 0x1F;
        }
        else
        {
            m_auRepeated[uAt] = 0;
        }
    }
    m_bPlaying = false;
    return false;
}

} // namespace JxTech::PlayedDsp
