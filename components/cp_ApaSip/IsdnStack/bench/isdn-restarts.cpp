// Starts and ends the ISDN stack a hundred times, every second time during a call, and tells what is left of it.

#include "IsdnStack/CIsdnStackManager.h"
#include "IsdnStack/testing/CPlayedUnit.h"
#include "Startup/CFrameworkInitializer.h"

#include <filesystem>
#include <malloc.h>
#include <semaphore>

using namespace JxTech;
using namespace std::chrono;

namespace
{

// Calls from line 1 as soon as its link is up, and answers on line 0.
class CService final : public IIsdnCCbMessage
{
public:
    explicit CService(const CWiredPorts& rPorts) : m_rPorts(rPorts) {}

    void SendCCbMessage(CIsdnCCbMessage message) override
    {
        if (message.m_ePrimitive == eISDN_DATA_LINK_UP && message.m_call.m_nIfNum == 1)
        {
            m_pStack->SendCCbMessage(m_rPorts.MakeRequest({1, 1}, eISDN_SETUP_REQUEST));
        }
        else if (message.m_ePrimitive == eISDN_SETUP_INDICATION)
        {
            m_pStack->SendCCbMessage(m_rPorts.MakeRequest(message.m_call, eISDN_PROCEEDING_REQUEST));
            m_pStack->SendCCbMessage(m_rPorts.MakeRequest(message.m_call, eISDN_SETUP_RESPONSE));
        }
        else if (message.m_ePrimitive == eISDN_SETUP_CONFIRM)
        {
            m_answered.release();
        }
    }

    const CWiredPorts& m_rPorts;
    IIsdnCCbMessage* m_pStack = nullptr;
    std::counting_semaphore<> m_answered{0};
};

long Count(const char* pszFolder)
{
    // For /proc/self/fd the result includes the descriptor that the iterator itself holds open,
    // one in each report.
    return std::distance(std::filesystem::directory_iterator(pszFolder), {});
}

} // namespace

int main()
{
    CFrameworkInitializer::Initialize();
    CWiredPorts ports({MakeLine(true, false), MakeLine(false, false)});
    steady_clock::duration longest{};
    for (int nRound = 1; nRound <= 100; ++nRound)
    {
        // Declared before the manager, so that it outlives the thread that calls it, also on the
        // early return.
        CService service(ports);
        auto pManager = std::make_unique<CIsdnStackManager>();
        service.m_pStack = pManager.get();
        pManager->Initialize(service, nullptr, ports.m_vecLines);
        pManager->Activate();
        // Odd rounds stop the stack right after its start, even ones with the call still up. An
        // even round without an answer in 30 seconds ends the run with 1.
        if (nRound % 2 == 0 && !service.m_answered.try_acquire_for(30s))
        {
            std::puts("A call has failed.");
            return 1;
        }
        const steady_clock::time_point begin = steady_clock::now();
        pManager.reset();
        longest = std::max(longest, steady_clock::now() - begin);

        // The ports outlive the rounds, so the frames of each are taken out here; kept, they would
        // add to the bytes reported below.
        ports.m_board->Step();
        ports.TakeFrames();
        if (nRound % 20 == 0)
        {
            std::printf("After %d: %ld descriptors, %ld threads, %zu bytes; the longest stop took %ld ms\n", nRound,
                        Count("/proc/self/fd"), Count("/proc/self/task"), mallinfo2().uordblks,
                        duration_cast<milliseconds>(longest).count());
        }
    }
}
