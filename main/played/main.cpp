#include "Time/CTime.h"
#include "main/RunGateway.h"
#include "main/played/CConsole.h"
#include "platform/Root.h"
#include "platform/played/PlayedPorts.h"

#include <cstdio>
#include <unistd.h>

namespace JxTech
{

struct SBench final : ICompanion
{
    SBench()
    {
        PlayEthernetPorts();
        if (access(RootedPath("/dev/rtc").c_str(), F_OK) == 0)
        {
            CTime::SetSystemTime();
        }
    }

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
