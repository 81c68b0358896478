#pragma once

#include "platform/played/Sound.h"

#include <optional>
#include <vector>

namespace JxTech
{

// Caller identity or message waiting, as a modem would carry it.
struct SLineData
{
    uint8_t m_uType = 0;
    std::vector<uint8_t> m_vecBytes;
};

// A tone that the far side of a line is playing.
struct SSignalTone
{
    enum ENumber : uint16_t
    {
        eV21 = 0,
        eANSWER = 1,
        eCALL_PROGRESS = 3,
        eCALLING = 7,
    };

    ENumber m_eNumber = eCALL_PROGRESS;
    uint16_t m_auHz[2] = {};
    int16_t m_nDbm = -13;

    bool operator==(const SSignalTone&) const = default;
};

struct SFaxPacket
{
    uint16_t m_uNumber = 0;
    std::vector<uint8_t> m_vecIfp;
};

// Where a line and a DSP channel meet. No modem is played, so what one would carry passes beside the sound.
//
// The line writes what comes from it before the DSPs run, and takes away what is for it after them.
struct STimeSlot
{
    TFrame m_fromLine{};
    TFrame m_toLine{};

    std::optional<SSignalTone> m_tone;
    std::optional<SLineData> m_dataFromLine;
    std::optional<SLineData> m_dataToLine;

    bool m_bFaxRelay = false; // A channel relays fax here, in this step.
    bool m_bFaxOver = false;  // The machine says so, in this step.
    std::vector<SFaxPacket> m_vecFaxFromLine;
    std::vector<SFaxPacket> m_vecFaxToLine;
};

// By the numbers in the lines' files; a DSP counts them from 1.
using TTimeSlots = std::array<STimeSlot, 64>;

} // namespace JxTech
