/*
 * Runs the gateway on a played board and refuses with status 1 when no root folder is set.
 * RunGateway gets a function that makes the companion, which holds the board and its console,
 * plays the Ethernet ports and, if the board has /dev/rtc, takes the clock from the machine.
 */
#include "Time/CTime.h"
#include "main/RunGateway.h"
#include "main/played/CConsole.h"
#include "platform/Root.h"
#include "platform/played/PlayedPorts.h"

#include <chrono>
#include <cstdio>
#include <unistd.h>

namespace JxTech
{

// To the millisecond: by a clock that lags, a certificate that was made just now is not valid yet.
static void SetClockByMachine()
{
    using namespace std::chrono;
    const int64_t nMs = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
    CTime now(false);
    // Whole days move the date and the rest is the time of day: the day after 1970-01-01 at 01:00
    // is one day and 3,600,000 ms.
    now.SetJulianDateAndTime(CTime::GetJulianDate(1970, 1, 1) + nMs / CTime::uMS_PER_DAY, nMs % CTime::uMS_PER_DAY,
                             true);
    CTime::SetSystemTime(now);
}

struct SBench final : ICompanion
{
    SBench()
    {
        PlayEthernetPorts();
        if (access(RootedPath("/dev/rtc").c_str(), F_OK) == 0)
        {
            SetClockByMachine();
        }
    }

    // Both members stand before the constructor's body runs. The console refers to the board, so
    // it must be made after it and destroyed before it.
    CPlayedBoard m_board;
    CConsole m_console{m_board};
};

} // namespace JxTech

int main()
{
    using namespace JxTech;
    if (GetRoot().empty())
    {
        fputs("Not started: VORN_ROOT names no played board. ./run makes one.\n", stderr);
        return 1;
    }
    return RunGateway([]() -> std::unique_ptr<ICompanion> { return std::make_unique<SBench>(); });
}
