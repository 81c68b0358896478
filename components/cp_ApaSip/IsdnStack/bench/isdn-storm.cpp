// isdn-storm [MESSAGES]: a million damaged messages, half on a link and half on a bus. Best under the address
// sanitizer.

#include "IsdnStack/testing/Vandal.h"

#include <malloc.h>

using namespace JxTech;

int main(int nArguments, char** ppszArguments)
{
    constexpr unsigned uROUNDS = 10;
    const size_t uMessages = nArguments > 1 ? std::strtoul(ppszArguments[1], nullptr, 10) : 1000000;
    for (const bool bBus : {false, true})
    {
        std::vector<CIsdnInterfaceInfo> vecLines = {MakeLine(true, bBus), MakeLine(false, bBus)};
        for (CIsdnInterfaceInfo& rLine : vecLines)
        {
            rLine.m_bFacilityServices = true;
            rLine.m_eAocESupport = CIsdnInterfaceInfo::eAOC_EXPLICIT;
            rLine.m_eCallRerouting = CIsdnInterfaceInfo::eREROUTING_RELAY;
        }
        CPlayedUnit unit(vecLines);
        for (unsigned uRound = 0; uRound < uROUNDS; ++uRound)
        {
            // What the traces make of the messages is tried too.
            for (uint32_t uPackage = ePACKAGE_ISDN_STACK_L1_STATE; uPackage <= ePACKAGE_ISDN_STACK_L3_STATE; ++uPackage)
            {
                g_auVornDiagnosticLevels[uPackage] = uRound == 0 ? UINT32_MAX : 0;
            }
            Vandalize(unit, uMessages / 2 / uROUNDS, uRound);
            const bool bSound = unit.IsIdle(0) && unit.IsIdle(1) && unit.Connect(1, 0) && unit.Clear(1, 0);
            unit.TakeFrames();
            std::printf("%s, round %u: the next call %s; %zu kB in use\n", bBus ? "Bus" : "Link", uRound,
                        bSound ? "works" : "FAILS", mallinfo2().uordblks / 1024);
            if (!bSound)
            {
                return 1;
            }
        }
    }
}
