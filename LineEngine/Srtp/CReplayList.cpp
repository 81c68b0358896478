/*
 * Places an index on a circle relative to the highest accepted one; Check works out the new window
 * and Add makes it the valid one.
 */
#include "Srtp/CReplayList.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

bool CReplayList::Check(uint64_t uIndex)
{
    if (!m_bEnabled)
    {
        return true;
    }
    if (!JX_ASSERT(uIndex < m_uIndexRange))
    {
        return false;
    }
    const auto [uSeen, uHighest] = m_stCommitted;
    if (uSeen == 0)
    {
        m_stCandidate = {1, uIndex};
        return true;
    }

    const uint64_t uHalf = (m_uIndexRange - 1) / 2;
    const uint64_t uAhead = (uIndex + m_uIndexRange - uHighest) % m_uIndexRange;
    const uint64_t uBehind = (m_uIndexRange - uAhead) % m_uIndexRange;
    // An index past the wrap still counts as newer: with 2^31-1 as the highest of the range, 0 is
    // 2^31-1 behind it, more than half.
    if (uIndex > uHighest ? uAhead < uHalf : uBehind > uHalf)
    {
        // Shifting by 64 or more is undefined, so a far jump starts a new window.
        m_stCandidate = {uAhead < uWINDOW_SIZE ? uSeen << uAhead | 1 : 1, uIndex};
        return true;
    }
    if (uBehind >= uWINDOW_SIZE || (uSeen >> uBehind & 1) != 0)
    {
        return false;
    }
    m_stCandidate = {uSeen | uint64_t{1} << uBehind, uHighest};
    return true;
}

void CReplayList::Add()
{
    if (m_bEnabled)
    {
        m_stCommitted = m_stCandidate;
    }
}

} // namespace JxTech
