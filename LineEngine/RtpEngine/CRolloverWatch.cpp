#include "RtpEngine/CRolloverWatch.h"

#include <utility>

namespace JxTech
{

void CRolloverWatch::SNumbers::Follow(uint16_t uNumber)
{
    constexpr uint16_t uALMOST_ROUND = 0xFFC0; // The DSP is ahead of what is seen here.
    const bool bPassed0 = std::exchange(m_uLast, uNumber) - uNumber > INT16_MAX;
    m_bRolledOver |= bPassed0 || uNumber >= uALMOST_ROUND;
}

void CRolloverWatch::FollowSent(uint16_t uNumber, bool bReachesPeer)
{
    m_stSent.Follow(uNumber);
    m_uUnheard += !bReachesPeer;
}

// A receiver takes a number for the nearest one that ends so (RFC 3711, 3.3.1): half a round is too far.
bool CRolloverWatch::MustBeginAnew(bool bKeysDue) const
{
    constexpr unsigned uMOST_UNHEARD = 30000;
    return (bKeysDue && m_stSent.m_bRolledOver) || m_uUnheard > uMOST_UNHEARD;
}

void CRolloverWatch::FollowReceived(uint32_t uSsrc, uint16_t uNumber)
{
    if (std::exchange(m_uPeerSsrc, uSsrc) != uSsrc)
    {
        ForgetReceived();
    }
    m_stReceived.Follow(uNumber);
}

void CRolloverWatch::ForgetReceived()
{
    m_stReceived = {};
    m_bLostPeer = false;
}

} // namespace JxTech
