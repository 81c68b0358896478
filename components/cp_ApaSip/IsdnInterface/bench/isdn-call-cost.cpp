// isdn-call-cost [CHANNELS]: what a call from SETUP to RELEASE costs the thread "IsdnMultiplexer". The 1000th must
// allocate as often as the 10th. Under
//
//     valgrind --tool=callgrind --separate-threads=yes
//
// that thread should take less than twice as many instructions with 30 channels as with 2.

#include "Basic/testing/CountAllocations.h"
#include "IsdnInterface/testing/CIsdnBed.h"
#include "Startup/CFrameworkInitializer.h"

#include <numeric>

int main(int nArguments, char** ppszArguments)
{
    using namespace JxTech;
    CFrameworkInitializer::Initialize();

    CIsdnBed bed;
    bed.m_config.m_eIfType = eISDN_IF_TYPE_PRI_E1;
    bed.m_config.m_eSwitchType = eSWITCH_DSS1_PRI;
    bed.m_config.m_vecLineChannels.resize(std::clamp(nArguments > 1 ? std::atoi(ppszArguments[1]) : 2, 1, 30));
    std::iota(bed.m_config.m_vecLineChannels.begin(), bed.m_config.m_vecLineChannels.end(), 1);
    bed.Start();

    std::vector<unsigned> vecAllocations(1000);
    for (unsigned& ruAllocations : vecAllocations)
    {
        bed.Dial();
        bed.Up(eISDN_ALERTING_INDICATION, CIsdnBed::Channel(1));
        bed.Up(eISDN_SETUP_CONFIRM);
        bed.m_rPhone.HangUp();
        bed.Sent();
        bed.Up(eISDN_RELEASE_INDICATION);
        ruAllocations = bed.m_thread.OnThread([] { return std::exchange(g_uAllocations, 0); });
    }
    bed.Stop();

    printf("allocations: %u in the 10th call, %u in the 1000th\n", vecAllocations[9], vecAllocations.back());
    return vecAllocations[9] == vecAllocations.back() ? 0 : 1;
}
