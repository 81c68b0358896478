/*
 * Runs the signalling of the phone lines in steps of 10 ms. Each casBlk call puts a CCasTick over
 * one line's memory, which tells the chip a pending state word, debounces the hook, judges how
 * long the hook has stood and moves the profile on. The outcome is an event through the callback,
 * a new state word that reaches the chip at the next tick, or both. casIO changes the same memory,
 * so both hold the one mutex of g_stService, which also guards the flash times. Configuring comes
 * before enabling, since the word at rest depends on the mode.
 */
#include "LineChips/Cas.h"

#include "Basic/CMutex.h"
#include "Basic/JxAssert.h"
#include "LineChips/HwSdk.h"

#include <iterator>

namespace JxTech
{

namespace
{

// Ticks are counted by calls of casBlk and not by a clock, so 16 ticks are 160 ms only if a
// running line is called once in 10 ms.
constexpr int nTICK_MS = 10;

// The states that the service goes to by itself.
constexpr uint16_t uWORD_ON_HOOK = 0x2010;
// State 3 (dialling) with event code 2 (off hook). The signalling bits are 0, which is no
// polarity, so ApplyToChip leaves the polarity of the chip alone.
constexpr uint16_t uWORD_DIALLING = 0x6020;
constexpr uint16_t uWORD_ANSWERED = 0x8020;
constexpr uint16_t uWORD_LOOP_CURRENT_OFF = 0x00AA;

// What Play keeps of the old word. The next state, the loop bit and the event code are cleared.
constexpr uint16_t uLINE_AND_SIGNALLING = 0xE00F;
constexpr uint16_t uEVENT_CODE = 0x00F0;

// What all lines share.
struct SService
{
    // With priority inheritance, a thread that holds the lock runs at the priority of the most
    // urgent one waiting for it, so a tick is not held up by threads in between.
    CMutex m_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE};
    // Both are 0 until eCAS_CMD_FLASH_TIME sets them. Until then TimeActive takes any debounced
    // break for putting down, and finds no flash.
    uint16_t m_uMinFlashTicks = 0;
    uint16_t m_uMaxFlashTicks = 0;
} g_stService;

bool IsPolarity(uint16_t uSignalling)
{
    return uSignalling == eCAS_SIGNAL_NORMAL || uSignalling == eCAS_SIGNAL_REVERSED;
}

// The times of one line state say nothing about the next.
void RestartTimingFor(HSZCASSTATUS& rstStatus, uint16_t uNextWord)
{
    if (GetCasLineState(uNextWord) != GetCasLineState(rstStatus.m_uStateWord))
    {
        rstStatus.m_uTicks = 0;
        rstStatus.m_uCounter = 0;
    }
}

// One tick of one line. All times are in ticks since the hook last changed.
class CCasTick
{
public:
    explicit CCasTick(HSZCASSRV& rstService)
        : m_pfnEvent(rstService.m_pfnEvent), m_rstLine(rstService.m_stLocalMem),
          m_ruWord(m_rstLine.m_stStatus.m_uStateWord), m_ruHook(m_rstLine.m_stStatus.m_uHook),
          m_ruTicks(m_rstLine.m_stStatus.m_uTicks), m_ruCounter(m_rstLine.m_stStatus.m_uCounter)
    {
    }

    void Run()
    {
        constexpr uint16_t uMAX_TICKS = 4000;
        constexpr uint16_t uTICKS_PER_TIMING = 8;

        // A network line needs a signalling driver: its chip cannot be read from here.
        const bool bPhone = m_rstLine.m_eMode == eCAS_MODE_POTS;
        if (std::exchange(m_rstLine.m_bApply, false) && JX_ASSERT(bPhone))
        {
            ApplyToChip();
        }
        // For a network line the stored hook stands in for a reading. Debounce then sees no
        // difference, and the hook stays as Configure set it.
        const uint16_t uReading = bPhone ? ReadHook() : m_ruHook;
        // The count stops at 4000 ticks, or 40 s, and so cannot overflow. As 4000 is a multiple of
        // 8, the last step still reaches Time.
        if (m_ruTicks < uMAX_TICKS && ++m_ruTicks % uTICKS_PER_TIMING == 0)
        {
            Time();
        }
        // The profile moves last. When a lifted handset has just made GoTo drop it, nothing of it
        // is played over the new state.
        Debounce(uReading);
        PlayProfile();
    }

private:
    bool IsOffHook() const { return m_ruHook == eCAS_SIGNAL_OFF_HOOK; }

    void ApplyToChip() const
    {
        // Indexed by ECasLineState, so the order must follow that enumeration. The three bits of a
        // word can hold 5 to 7 too, and for these the mode is left as it is.
        static constexpr ESlicMode s_aeMODES[] = {eSLIC_MODE_POWER_DOWN, eSLIC_MODE_ON_HOOK, eSLIC_MODE_RINGING,
                                                  eSLIC_MODE_ACTIVE, eSLIC_MODE_ACTIVE};
        const ECasLineState eState = GetCasLineState(m_ruWord);
        const ECasSignalling eSignalling = GetCasSignalling(m_ruWord);
        if (eState < std::size(s_aeMODES))
        {
            const bool bTransmission = eState == eCAS_LINE_RINGING && IsPolarity(eSignalling);
            const EHwSdkResult result = HWSDK_SlicSetMode(
                bTransmission ? eSLIC_MODE_ON_HOOK_TRANSMISSION : s_aeMODES[eState], m_rstLine.m_uCasIndex);
            JX_ASSERT(result == HWSDK_SUCCESS);
        }
        if (IsPolarity(eSignalling))
        {
            const EHwSdkResult result = HWSDK_SlicSetPolarity(
                eSignalling == eCAS_SIGNAL_NORMAL ? eSLIC_POLARITY_NORMAL : eSLIC_POLARITY_REVERSED,
                m_rstLine.m_uCasIndex);
            JX_ASSERT(result == HWSDK_SUCCESS);
        }
    }

    // A chip that does not answer changes nothing.
    uint16_t ReadHook() const
    {
        EHookState eState = eHOOK_STATE_UNKNOWN;
        const EHwSdkResult result = HWSDK_SlicReadHookState(&eState, m_rstLine.m_uCasIndex);
        if (!JX_ASSERT(result == HWSDK_SUCCESS))
        {
            return m_ruHook;
        }
        return eState == eHOOK_STATE_OFF_HOOK ? eCAS_SIGNAL_OFF_HOOK : eCAS_SIGNAL_NORMAL;
    }

    void Debounce(uint16_t uReading)
    {
        // The ringing current itself looks like a lifted handset for a while.
        const uint16_t uNeeded = GetCasLineState(m_ruWord) == eCAS_LINE_RINGING && !IsOffHook() ? 14 : 2;
        // A single reading that agrees with the stored hook starts the count again, so only an
        // unbroken run of different readings changes the hook.
        m_rstLine.m_uDebounce = uReading == m_ruHook ? 0 : m_rstLine.m_uDebounce + 1;
        if (m_rstLine.m_uDebounce < uNeeded)
        {
            return;
        }

        // The time that ends is judged by its whole length, and not by the last of the eighth ticks.
        if (m_ruTicks > uNeeded)
        {
            // The ticks already include the readings that proved the change. After 21 ticks on
            // hook and 2 off, the count is 23 and the break is judged at 21, where the last
            // regular timing saw 16. The condition above keeps the unsigned count from wrapping
            // when the timing was restarted a moment ago.
            m_ruTicks -= uNeeded;
            Time();
        }
        m_ruHook = uReading;
        // The new hook state has already lasted as long as its proof took, so its time does not
        // begin at 0.
        m_ruTicks = uNeeded;
        m_rstLine.m_uDebounce = 0;
        Time();
    }

    void PlayProfile()
    {
        std::optional<HSZCASPROFILE>& rstProfile = m_rstLine.m_stProfile;
        // A state lasts its duration rounded down to whole ticks, but at least one: 100 ms and 105
        // ms both take ten ticks, and 0 ms takes one.
        if (!rstProfile || (m_rstLine.m_nRemainingMs -= nTICK_MS) >= nTICK_MS)
        {
            return;
        }
        uint16_t uNext = GetCasNextState(m_ruWord);
        // With a loop counter of 3, the state is left twice to its next state and the third time
        // to the exit state. A counter of 0 wraps, so the exit comes only at the 65536th time. The
        // end of the profile is tested first and uses up no count.
        if (uNext != uCAS_END_OF_PROFILE && (m_ruWord & uCAS_LOOP_BIT) != 0 && rstProfile->m_uLoopCounter-- == 1)
        {
            uNext = rstProfile->m_uLoopExitState;
        }
        // Also catches an exit state beyond the table, so the index below stays within its 13
        // states. The line keeps its last word when the profile ends.
        if (uNext >= uCAS_PROFILE_STATES)
        {
            rstProfile.reset();
            return;
        }

        const auto [uWord, uDurationMs] = rstProfile->m_astStates[uNext];
        m_rstLine.m_bApply = true;
        m_rstLine.m_nRemainingMs = uDurationMs;
        // Ringing has signalling bits of 0 and is not remembered. A power cut with a polarity is,
        // and TimeIdle looks for it later.
        if (GetCasSignalling(m_ruWord) != 0)
        {
            m_rstLine.m_uLastSignalling = m_ruWord;
        }
        // Reported before the word changes, so the event carries the line state that ends. Time
        // judges nothing while the power is off.
        if (GetCasLineState(uWord) == eCAS_LINE_POWER_OFF && !IsOffHook())
        {
            Detect(eCAS_CODE_ON_HOOK);
        }
        m_ruWord = uWord;
        if (GetCasEventCode(uWord) != eCAS_CODE_NONE)
        {
            Report(eCAS_EVENT_STATE_CONTROL, uWord);
        }
    }

    void Time()
    {
        const ECasLineState eState = GetCasLineState(m_ruWord);
        // The mode must be asked first, because the line states of the two modes share their
        // numbers: 1 is idle for a phone and seized for a network line.
        if (m_rstLine.m_eMode == eCAS_MODE_PSTN)
        {
            eState == eCAS_PSTN_SEIZED ? TimeSeizedLine() : TimeReleasedLine();
        }
        else if (eState == eCAS_LINE_IDLE)
        {
            TimeIdle();
        }
        else if (eState == eCAS_LINE_DIALLING)
        {
            TimeDialling();
        }
        else if (eState == eCAS_LINE_ACTIVE)
        {
            TimeActive();
        }
        else if (eState == eCAS_LINE_RINGING && IsOffHook() && m_ruTicks >= 4)
        {
            // A handset lifted during ringing arrives here with 14 ticks from Debounce and is
            // answered at once. The limit of 4 delays only one that was already off the hook when
            // the timing restarted for ringing.
            GoTo(uWORD_ANSWERED);
        }
    }

    // The counter marks a lifting that was too short to be one.
    void TimeIdle()
    {
        constexpr uint16_t uLIFTED = 16;
        constexpr uint16_t uTOUCHED = 9;
        constexpr uint16_t uPUT_BACK = 3;

        if (IsOffHook() && m_ruTicks >= uLIFTED)
        {
            GoTo(uWORD_DIALLING);
        }
        else if (IsOffHook())
        {
            // Lifted for 9 to 15 ticks, the line is only marked, and the event follows once the
            // handset is back for 3. From 16 ticks on it counts as lifted, and the branch above
            // takes it.
            m_ruCounter |= m_ruTicks >= uTOUCHED;
        }
        else if (m_ruCounter != 0 && m_ruTicks >= uPUT_BACK)
        {
            m_ruCounter = 0;
            Detect(eCAS_CODE_SHORT_OFF_HOOK);
        }
        else if (GetCasLineState(m_rstLine.m_uLastSignalling) == eCAS_LINE_POWER_OFF)
        {
            // The power has come back with the handset down. Storing the present word makes this
            // event come once for each cut.
            m_rstLine.m_uLastSignalling = m_ruWord;
            Detect(eCAS_CODE_ON_HOOK);
        }
    }

    // The counter is odd during a break.
    void TimeDialling()
    {
        constexpr uint16_t uPUT_DOWN = 30;
        constexpr uint16_t uEND_OF_DIGIT = 20;

        if (!IsOffHook() && m_ruTicks >= uPUT_DOWN)
        {
            GoTo(uWORD_ON_HOOK);
        }
        else if (IsOffHook() == (m_ruCounter % 2 != 0))
        {
            // Steps only when the hook and the parity disagree, so repeated timings within one
            // break count once. Three pulses take the counter from 0 to 6, and half of that is
            // reported after 20 ticks off the hook.
            ++m_ruCounter;
        }
        else if (IsOffHook() && m_ruCounter != 0 && m_ruTicks >= uEND_OF_DIGIT)
        {
            Report(eCAS_EVENT_PULSE_DIGIT, std::exchange(m_ruCounter, 0) / 2);
        }
    }

    // The counter marks a break that was long enough for a flash.
    void TimeActive()
    {
        constexpr uint16_t uLIFTED_AGAIN = 5;

        if (!IsOffHook() && m_ruTicks >= g_stService.m_uMaxFlashTicks)
        {
            GoTo(uWORD_ON_HOOK);
        }
        else if (!IsOffHook())
        {
            // With limits of 10 and 30 ticks, a break of 15 gives 0 at the timing of tick 8. The
            // extra timing in Debounce sees all 15 and sets the mark, and the flash is told once
            // the handset has been back for 5.
            m_ruCounter = m_ruTicks >= g_stService.m_uMinFlashTicks;
        }
        else if (m_ruCounter != 0 && m_ruTicks >= uLIFTED_AGAIN)
        {
            m_ruCounter = 0;
            Detect(eCAS_CODE_FLASH);
        }
    }

    // The counter says that loop current has been reported.
    void TimeSeizedLine()
    {
        constexpr uint16_t uSTEADY = 50;
        constexpr uint16_t uGONE = 156;

        if (IsPolarity(m_ruHook))
        {
            if (m_ruCounter == 0 && m_ruTicks >= uSTEADY)
            {
                m_ruCounter = 1;
                Detect(m_ruHook == eCAS_SIGNAL_NORMAL ? eCAS_CODE_LOOP_CURRENT : eCAS_CODE_LOOP_CURRENT_REVERSED);
            }
        }
        else if (m_ruCounter == 1 &&
                 (m_ruTicks >= uGONE || (m_ruTicks > uSTEADY && GetCasSignalling(m_ruWord) == eCAS_SIGNAL_OFF_HOOK)))
        {
            GoTo(uWORD_LOOP_CURRENT_OFF);
        }
    }

    // The counter grows while the line rings, and stands at 1 in a pause.
    void TimeReleasedLine()
    {
        constexpr uint16_t uBURST = 4;
        constexpr uint16_t uPAUSE = 50;
        constexpr uint16_t uGIVEN_UP = 600;

        if (m_ruHook == eCAS_SIGNAL_RING)
        {
            if (++m_ruCounter == uBURST)
            {
                Detect(eCAS_CODE_RING_ON);
            }
        }
        else if (m_ruCounter >= uBURST && m_ruTicks >= uPAUSE)
        {
            m_ruCounter = 1;
            Detect(eCAS_CODE_RING_OFF);
        }
        else if (m_ruCounter != 0 && m_ruTicks >= uGIVEN_UP)
        {
            m_ruCounter = 0;
            Detect(eCAS_CODE_RINGING_ENDED);
        }
    }

    void GoTo(uint16_t uWord)
    {
        // A change that comes from the hook outranks whatever the profile had still to play.
        m_rstLine.m_stProfile.reset();
        m_rstLine.m_bApply = true;
        RestartTimingFor(m_rstLine.m_stStatus, uWord);
        m_ruWord = uWord;
        Report(eCAS_EVENT_DETECT, uWord);
    }

    // Only the event carries the new code, and the word of the line stays as it is. A flash on
    // 0x8020 is told as 0x8040.
    void Detect(ECasEventCode eCode) const { Report(eCAS_EVENT_DETECT, (m_ruWord & ~uEVENT_CODE) | eCode << 4); }

    void Report(ECasEventType eType, unsigned uData) const
    {
        if (m_pfnEvent != nullptr)
        {
            // casBlk still holds the service mutex here, so a slow callback holds up all lines and
            // each casIO.
            m_pfnEvent({eType, static_cast<uint16_t>(uData), m_rstLine.m_uCasIndex});
        }
    }

    void (*const m_pfnEvent)(const HSZEVT&);
    HSZCASLOCLMEM& m_rstLine;
    uint16_t& m_ruWord;
    uint16_t& m_ruHook;
    uint16_t& m_ruTicks;
    uint16_t& m_ruCounter;
};

void Configure(HSZCASLOCLMEM& rstLine, ECasMode eMode, uint16_t uCasIndex)
{
    JX_ASSERT(rstLine.m_nFxxFd > 0);
    rstLine.m_eMode = eMode;
    rstLine.m_uCasIndex = uCasIndex;
    // Word 0 is the state without power. A phone line stays there, with its chip powered down at
    // the next running tick, until a profile brings another state.
    rstLine.m_stStatus.m_uStateWord = 0;
    rstLine.m_stStatus.m_uCounter = 0;
    rstLine.m_bApply = true;
    if (eMode == eCAS_MODE_PSTN)
    {
        rstLine.m_stStatus.m_uHook = eCAS_SIGNAL_OFF_HOOK; // Neither loop current nor ringing.
    }
}

void Enable(HSZCASLOCLMEM& rstLine, bool bEnable)
{
    // Repeating the present setting changes nothing, so a profile that plays goes on.
    if (std::exchange(rstLine.m_bRunning, bEnable) != bEnable)
    {
        const uint16_t uAtRest = rstLine.m_eMode == eCAS_MODE_POTS ? eCAS_LINE_IDLE : eCAS_PSTN_ON_HOOK;
        // For a phone this is 0x200A, idle with normal polarity. A line that has just been started
        // therefore reports no on-hook event as if its power had been cut.
        rstLine.m_uLastSignalling = uAtRest << 13 | eCAS_SIGNAL_NORMAL;
        rstLine.m_stProfile.reset();
    }
}

// The state that runs ends with the next tick, and leads to the first one.
void Play(HSZCASLOCLMEM& rstLine, const HSZCASPROFILE& rstProfile)
{
    // The line needs its own copy, since PlayProfile counts the loop counter down in it.
    rstLine.m_stProfile = rstProfile;
    rstLine.m_nRemainingMs = nTICK_MS;
    RestartTimingFor(rstLine.m_stStatus, rstProfile.m_astStates[0].m_uWord);
    rstLine.m_stStatus.m_uStateWord &= uLINE_AND_SIGNALLING;
}

} // namespace

int casIO(HSZCASLOCLMEM* pstLine, const HSZCMD* pstCommand)
{
    CMutexLock lock(g_stService.m_mutex);
    switch (pstCommand->m_eCommand)
    {
    case eCAS_CMD_CONFIGURE:
        Configure(*pstLine, ECasMode{pstCommand->m_uValue}, pstCommand->m_uValue2);
        return 0;
    case eCAS_CMD_ENABLE:
        Enable(*pstLine, pstCommand->m_uValue == 1);
        return 0;
    case eCAS_CMD_PROFILE:
        // Stopping a line drops its profile, so a stopped line takes no new one either.
        if (!pstLine->m_bRunning || pstCommand->m_pstProfile == nullptr)
        {
            return -1;
        }
        Play(*pstLine, *pstCommand->m_pstProfile);
        return 0;
    case eCAS_CMD_STATUS:
        if (pstCommand->m_pstStatus == nullptr)
        {
            return -1;
        }
        *pstCommand->m_pstStatus = pstLine->m_stStatus;
        return 0;
    case eCAS_CMD_FLASH_TIME:
        // These hold for all lines, and pstLine is not used. A break that is running is judged by
        // the new values at its next timing.
        g_stService.m_uMinFlashTicks = pstCommand->m_uValue;
        g_stService.m_uMaxFlashTicks = pstCommand->m_uValue2;
        return 0;
    }
    return -1;
}

void casBlk(HSZCASSRV* pstService)
{
    CMutexLock lock(g_stService.m_mutex);
    // A stopped line keeps its state word and its mark for the chip, and both take effect when it
    // runs again.
    if (pstService->m_stLocalMem.m_bRunning)
    {
        CCasTick(*pstService).Run();
    }
}

} // namespace JxTech
