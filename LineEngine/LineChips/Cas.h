#pragma once

#include <cstdint>
#include <optional>

// The signalling of a phone line that has no driver for it: plays profiles (ring cadences, power cuts, polarity) on
// the line's chip, reads its hook every 10 ms, and tells of lifting, putting down, flashes and dial pulses.
namespace JxTech
{

// A state word: bits 15-13 ECasLineState, 12-9 the next state, 8 the loop bit, 7-4 ECasEventCode, 3-0 ECasSignalling.
enum ECasLineState : uint16_t
{
    eCAS_LINE_POWER_OFF = 0,
    eCAS_LINE_IDLE = 1,
    eCAS_LINE_RINGING = 2, // With a polarity in the signalling bits: on-hook transmission.
    eCAS_LINE_DIALLING = 3,
    eCAS_LINE_ACTIVE = 4,

    eCAS_PSTN_ON_HOOK = 0,
    eCAS_PSTN_SEIZED = 1
};

enum ECasEventCode : uint16_t
{
    eCAS_CODE_NONE = 0,
    eCAS_CODE_ON_HOOK = 1,
    eCAS_CODE_OFF_HOOK = 2,
    eCAS_CODE_SHORT_OFF_HOOK = 3,
    eCAS_CODE_FLASH = 4,
    eCAS_CODE_RING_ON = 5,
    eCAS_CODE_RING_OFF = 6,
    eCAS_CODE_LOOP_CURRENT = 8,
    eCAS_CODE_LOOP_CURRENT_REVERSED = 9,
    eCAS_CODE_LOOP_CURRENT_OFF = 10,
    eCAS_CODE_RINGING_ENDED = 14
};

enum ECasSignalling : uint16_t
{
    eCAS_SIGNAL_RING = 0x0,
    eCAS_SIGNAL_REVERSED = 0x2,
    eCAS_SIGNAL_NORMAL = 0xA, // As a hook reading: on hook.
    eCAS_SIGNAL_OFF_HOOK = 0xF
};

inline constexpr unsigned uCAS_PROFILE_STATES = 13;
inline constexpr uint16_t uCAS_END_OF_PROFILE = 15; // As the next state.
inline constexpr uint16_t uCAS_LOOP_BIT = 0x0100;

constexpr ECasLineState GetCasLineState(uint16_t uWord)
{
    return ECasLineState(uWord >> 13);
}
constexpr uint16_t GetCasNextState(uint16_t uWord)
{
    return uWord >> 9 & 0xF;
}
constexpr ECasEventCode GetCasEventCode(uint16_t uWord)
{
    return ECasEventCode(uWord >> 4 & 0xF);
}
constexpr ECasSignalling GetCasSignalling(uint16_t uWord)
{
    return ECasSignalling(uWord & 0xF);
}

struct HSZCASPROFILE
{
    struct SState
    {
        uint16_t m_uWord = 0; // 0: an empty state.
        uint16_t m_uDurationMs = 0;
    };

    uint16_t m_uLoopCounter = 0; // Counts down each time that a state with the loop bit is left.
    uint16_t m_uLoopExitState = 0;
    SState m_astStates[uCAS_PROFILE_STATES];
};

enum ECasEventType : uint16_t
{
    eCAS_EVENT_DETECT = 0xE940,
    eCAS_EVENT_STATE_CONTROL = 0xE941,
    eCAS_EVENT_PULSE_DIGIT = 0xE942
};

struct HSZEVT
{
    ECasEventType m_eType;
    uint16_t m_uData; // A state word with its event code; of a pulse digit, the number of pulses.
    uint16_t m_uCasIndex;
};

enum ECasMode : uint16_t
{
    eCAS_MODE_POTS = 1,
    eCAS_MODE_PSTN = 2
};

enum ECasCommand : uint16_t
{
    eCAS_CMD_ENABLE = 0xE901,    // Value 1 starts the line's service, any other stops it.
    eCAS_CMD_CONFIGURE = 0xE903, // ECasMode, and the CAS index, which is also the chip's port.
    eCAS_CMD_PROFILE = 0xE904,
    eCAS_CMD_STATUS = 0xE905,
    eCAS_CMD_FLASH_TIME = 0x8001 // Of all lines: minimum and maximum, in units of 10 ms.
};

struct HSZCASSTATUS
{
    uint16_t m_uStateWord = 0;
    uint16_t m_uHook = eCAS_SIGNAL_NORMAL; // The last stable reading.
    uint16_t m_uTicks = 0;                 // Since that changed.
    uint16_t m_uCounter = 0;               // Breaks and makes, or the mark of a flash.
};

struct HSZCMD
{
    ECasCommand m_eCommand;
    uint16_t m_uValue = 0;
    uint16_t m_uValue2 = 0;
    const HSZCASPROFILE* m_pstProfile = nullptr; // The service takes a copy.
    HSZCASSTATUS* m_pstStatus = nullptr;
};

// The memory of one line. Its owner sets the descriptor; the rest is the service's.
struct HSZCASLOCLMEM
{
    int m_nFxxFd = -1;

    bool m_bRunning = false;
    ECasMode m_eMode = eCAS_MODE_POTS;
    uint16_t m_uCasIndex = 0;
    HSZCASSTATUS m_stStatus;
    bool m_bApply = false;          // The chip has not been told the state word yet.
    uint16_t m_uLastSignalling = 0; // The last state word with signalling bits.
    std::optional<HSZCASPROFILE> m_stProfile;
    int m_nRemainingMs = 0;
    uint16_t m_uDebounce = 0;
};

struct HSZCASSRV
{
    void (*m_pfnEvent)(const HSZEVT& rstEvent) = nullptr; // Runs under the service's lock: it only posts.
    HSZCASLOCLMEM m_stLocalMem;
};

// Any thread may call both. Answers 0, or -1 for an unknown command and for a profile while the service is stopped.
int casIO(HSZCASLOCLMEM* pstLine, const HSZCMD* pstCommand);
// 10 ms of one line.
void casBlk(HSZCASSRV* pstService);

} // namespace JxTech
