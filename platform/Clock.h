#pragma once

#include <cstdint>
#include <ctime>
#include <functional>

namespace JxTech
{

// The 10 ms beat of the voice path. One thread owns it.
class CTick
{
public:
    static constexpr uint32_t uPERIOD_MS = 10;

    CTick();

    // Sleeps to the next beat and answers how many periods have passed since the last call: more
    // than 1 when the caller was late. Beats do not drift. The played board has caught up by then, by at most 20
    // periods.
    uint32_t Wait();

private:
    uint64_t m_uLastBeat;
};

// What the played board does in each period, on the thread that waits; an empty function ends it.
void PlayBoard(std::function<void()> fnPeriod);

// Sets the machine's clock. Answers -1 with errno on failure. A clock cannot be had for oneself, so
// a played board notes the seconds since 1970 in its dev/clock and leaves the machine's alone.
int SetMachineClock(const timespec& rTime);

} // namespace JxTech
