#pragma once

#include "MediaTransport/CRtpPacket.h"

#include <array>

namespace JxTech
{

// Puts received packets back in order, within a window of eight. After each one that goes in, GetNextPacket is called
// until it is null.
class CRtpSequencer
{
public:
    void Reset() { *this = {}; }
    void Resequence(std::unique_ptr<CRtpPacket> pPacket);
    std::unique_ptr<CRtpPacket> GetNextPacket();

private:
    static constexpr uint16_t uWINDOW_SIZE = 8;

    std::unique_ptr<CRtpPacket>& Slot(uint16_t uSequence) { return m_apPackets[uSequence % uWINDOW_SIZE]; }

    std::array<std::unique_ptr<CRtpPacket>, uWINDOW_SIZE> m_apPackets;
    uint16_t m_uBase = 0; // The number that is due.
    unsigned m_uLate = 0; // Packets behind the window since the last one inside it.
};

} // namespace JxTech
