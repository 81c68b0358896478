#include "RtpEngine/CRtpSequencer.h"

namespace JxTech
{

void CRtpSequencer::Resequence(std::unique_ptr<CRtpPacket> pPacket)
{
    constexpr uint16_t uFARTHEST_AHEAD = 0x8000;
    constexpr unsigned uMAX_LATE = 4; // One more, and the sender has begun anew.

    const uint16_t uSequence = pPacket->GetSequence();
    const uint16_t uAhead = uSequence - m_uBase;
    if (uAhead < uWINDOW_SIZE)
    {
        m_uLate = 0;
    }
    else if (uAhead < 2 * uWINDOW_SIZE - 1)
    {
        // The window moves up until the packet stands at its top.
        for (unsigned u = uWINDOW_SIZE - 1; u < uAhead; ++u)
        {
            Slot(m_uBase++).reset();
        }
    }
    else if (uAhead <= uFARTHEST_AHEAD)
    {
        m_apPackets = {};
        m_uBase = uSequence;
    }
    else if (m_uLate++ < uMAX_LATE)
    {
        return;
    }
    else
    {
        Reset();
        m_uBase = uSequence;
    }
    Slot(uSequence) = std::move(pPacket);
}

std::unique_ptr<CRtpPacket> CRtpSequencer::GetNextPacket()
{
    return Slot(m_uBase) != nullptr ? std::move(Slot(m_uBase++)) : nullptr;
}

} // namespace JxTech
