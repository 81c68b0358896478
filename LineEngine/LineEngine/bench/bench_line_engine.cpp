// What the poll thread costs with G.711 calls of 20 ms packets up: the sockets, the DSP host interface and the
// endpoints together. The played DSPs, which run on the same thread, are left out.
//
// Fails when a tick takes from the heap.

#include "Basic/testing/CountAllocations.h"
#include "Kernel/CTimer.h"
#include "LineEngine/testing/CPlayedLines.h"
#include "MediaTransport/CPollMediaSocket.h"
#include "Startup/CFrameworkInitializer.h"
#include "platform/played/CPlayedBoard.h"
#include "platform/testing/CBoardCopy.h"

#include <cstdio>

using namespace JxTech;

namespace
{

// Lets the calls settle first, so that what is allocated while they are set up does not count
// against the ticks.
constexpr uint64_t uWARM_UP_MS = 1000;
constexpr uint64_t uMEASURED_MS = 10000;

// Stands between the media transport and the poll thread, where it sees each tick begin and end.
class CMeter final : public IMediaPollThread
{
public:
    explicit CMeter(IMediaPollThread& rThread) : m_rThread(rThread) {}

    // Both totals are added to in the poll callbacks and read and cleared by main, hence atomic.
    std::atomic<uint64_t> m_uNanoseconds = 0;
    std::atomic<unsigned> m_uAllocations = 0;

private:
    void SetOptimizationCallbacks(Callback pfnPoll, Callback pfnEnter, Callback pfnLeave, void* pContext) override
    {
        // Stored before the meter registers itself, because the thread may call Poll, Enter or
        // Leave as soon as it knows them.
        m_stMedia = {pfnPoll, pfnEnter, pfnLeave, pContext};
        m_rThread.SetOptimizationCallbacks(Poll, Enter, Leave, this);
    }
    void ResetOptimizationCallbacks() override { m_rThread.ResetOptimizationCallbacks(); }

    static uint64_t Now()
    {
        timespec stNow{};
        // Processor time of the calling thread, so waiting and being preempted cost nothing. Two
        // readings can only be compared when they come from the same thread.
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &stNow);
        return stNow.tv_sec * uint64_t{1000000000} + stNow.tv_nsec;
    }

    static void Poll(void* pThis)
    {
        const SMedia& rstMedia = static_cast<CMeter*>(pThis)->m_stMedia;
        rstMedia.m_pfnPoll(rstMedia.m_pContext);
    }

    static void Enter(void* pThis)
    {
        CMeter& rThis = *static_cast<CMeter*>(pThis);
        // Clearing the counter here leaves out allocations made between ticks.
        g_uAllocations = 0;
        rThis.m_uBegin = Now();
        rThis.m_stMedia.m_pfnEnter(rThis.m_stMedia.m_pContext);
    }

    static void Leave(void* pThis)
    {
        CMeter& rThis = *static_cast<CMeter*>(pThis);
        // The media transport leaves before the clock is read, so its own enter and leave work is
        // part of the measured tick.
        rThis.m_stMedia.m_pfnLeave(rThis.m_stMedia.m_pContext);
        rThis.m_uNanoseconds += Now() - rThis.m_uBegin;
        rThis.m_uAllocations += g_uAllocations;
    }

    struct SMedia
    {
        Callback m_pfnPoll;
        Callback m_pfnEnter;
        Callback m_pfnLeave;
        void* m_pContext;
    };

    IMediaPollThread& m_rThread;
    SMedia m_stMedia{};
    uint64_t m_uBegin = 0;
};

} // namespace

int main()
{
    CFrameworkInitializer::Initialize();
    const CBoardCopy copy;
    const CPlayedBoard board;
    CPlayedLines lines(std::vector(10, eEND_POINT_ISDN));

    CMeter meter(lines.m_pEngine->GetPollThread());
    // Starting the transport again with the meter in place of the real thread puts the meter
    // between the two.
    CPollMediaSocket::Instance()->Terminate();
    CPollMediaSocket::Instance()->Initialize(meter);

    unsigned uAllocations = 0;
    double dTwoChannels = 0;
    uint16_t uUp = 0;
    std::printf("channels  allocations  us a second  against two channels\n");
    for (const uint16_t uChannels : {2, 10})
    {
        // uUp carries over between rounds: the first connects 1 with 2, the second adds 3 with 4
        // up to 9 with 10.
        for (; uUp < uChannels; uUp += 2)
        {
            if (!lines.m_pEngine->ReserveChannel(uUp + 1, true) || !lines.m_pEngine->ReserveChannel(uUp + 2, true) ||
                !lines.Connect(uUp + 1, uUp + 2))
            {
                return 2;
            }
        }
        CTimer::ms_semWait.Wait(uWARM_UP_MS);
        meter.m_uNanoseconds = meter.m_uAllocations = 0;
        CTimer::ms_semWait.Wait(uMEASURED_MS);

        // Nanoseconds divided by milliseconds give microseconds a second: 50,000,000 ns over
        // 10,000 ms is 5000 us a second, or 0.5% of a processor.
        const double dMicroseconds = double(meter.m_uNanoseconds) / uMEASURED_MS;
        dTwoChannels = uChannels == 2 ? dMicroseconds : dTwoChannels;
        uAllocations += meter.m_uAllocations;
        std::printf("%8u  %11u  %11.0f  %20.1f\n", uChannels, meter.m_uAllocations.load(), dMicroseconds,
                    dMicroseconds / dTwoChannels);
    }
    // The transport has to let go of the meter before the meter is destroyed at the end of main.
    CPollMediaSocket::Instance()->Terminate();
    return uAllocations == 0 ? 0 : 1;
}
