// What the ISDN stack costs: whether calls get dearer with their number, and how often its thread wakes at rest.

#include "IsdnStack/CIsdnStackManager.h"
#include "IsdnStack/testing/CPlayedUnit.h"
#include "Startup/CFrameworkInitializer.h"

#include <ctime>
#include <sys/resource.h>
#include <unistd.h>

using namespace JxTech;

namespace
{

const std::vector<CIsdnInterfaceInfo> g_vecCable = {MakeLine(true, false, eSWITCH_DSS1_PRI),
                                                    MakeLine(false, false, eSWITCH_DSS1_PRI)};

// The processor time of the last thousand of 10,000 calls, by that of the first.
double MeasureCalls()
{
    CPlayedUnit unit(g_vecCable);
    std::vector<double> vecThousands;
    while (vecThousands.size() < 10)
    {
        const std::clock_t begin = std::clock();
        for (int nCall = 0; nCall < 1000; ++nCall)
        {
            if (!unit.Connect(nCall % 2, 1 - nCall % 2) || !unit.Clear(0, 1))
            {
                std::puts("A call has failed.");
                std::exit(1);
            }
        }
        vecThousands.push_back(static_cast<double>(std::clock() - begin));
    }
    return vecThousands.back() / vecThousands.front();
}

// The stack's thread tells its own count with each answer.
class CSwitchCounter final : public IIsdnCCbMessage
{
public:
    void SendCCbMessage(CIsdnCCbMessage) override
    {
        rusage stUsage;
        getrusage(RUSAGE_THREAD, &stUsage);
        m_nSwitches = stUsage.ru_nvcsw;
    }

    std::atomic<long> m_nSwitches = 0;
};

long MeasureRest()
{
    const CWiredPorts ports(g_vecCable);
    CSwitchCounter counter;
    CIsdnStackManager manager;
    manager.Initialize(counter, nullptr, ports.m_vecLines);
    manager.Activate();
    sleep(5);
    const long nBefore = counter.m_nSwitches;
    sleep(59);
    manager.SendCCbMessage({{9, 1}, eISDN_SETUP_REQUEST}); // On no line: it is refused at once.
    sleep(1);
    return counter.m_nSwitches - nBefore;
}

} // namespace

int main()
{
    CFrameworkInitializer::Initialize();
    const double dRatio = MeasureCalls();
    std::printf("The last 1000 of 10,000 calls take %.2f times as long as the first (at most 1.2).\n", dRatio);
    const long nSwitches = MeasureRest();
    std::printf("At rest the thread wakes %ld times a minute (fewer than 50).\n", nSwitches);
    return dRatio <= 1.2 && nSwitches < 50 ? 0 : 1;
}
