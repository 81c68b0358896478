#include "main/RunGateway.h"
#include "main/played/CConsole.h"
#include "platform/Root.h"
#include "platform/played/PlayedPorts.h"

#include <cstdio>

namespace JxTech
{

struct SBench final : ICompanion
{
    SBench() { PlayEthernetPorts(); }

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
