// What the RTP engine costs in a tick: G.711 calls with 20 ms packets, both ways over the loopback.
//
// Fails when a packet takes from the heap.

#include "Basic/testing/CountAllocations.h"
#include "MediaTransport/testing/MediaBench.h"
#include "RtpEngine/CRtpEngine.h"
#include "Startup/CFrameworkInitializer.h"

#include <cstdio>
#include <deque>

using namespace JxTech;

namespace
{

// At 100 ticks a second this is 200 seconds of each call.
constexpr unsigned uTICKS = 20000;
constexpr unsigned uTICKS_PER_SECOND = 100;

struct SLine final : IRtpIncomingPacket
{
    void ProcessIncomingPacket(uint16_t, uint32_t, std::unique_ptr<CRtpPacket>) override { ++m_uHeard; }

    unsigned m_uHeard = 0;
};

struct SCost
{
    double m_dMicroseconds = 0;
    unsigned m_uAllocations = 0;
};

// CPU time of the calling thread only, so waiting and other threads do not count.
double GetThreadMicroseconds()
{
    timespec stNow{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &stNow);
    return stNow.tv_sec * 1e6 + stNow.tv_nsec / 1e3;
}

// Of the ticks alone; what the far ends do between them is left out.
SCost Run(CRtpEngine& rEngine, const CHandTick& rTick, uint16_t uCalls)
{
    std::deque<CUdpPeer> peers(uCalls);
    std::vector<CSocketAddr> vecLocal(uCalls, CSocketAddr::Inet6AnyAddress());
    for (uint16_t u = 0; u < uCalls; ++u)
    {
        CRtpLocalConnectionDescriptor local;
        local.m_eMode = MODE_SEND_RECV;
        // Leaves the bound port in vecLocal[u], which the peer sends to below.
        rEngine.OpenConnection(u + 1, u, peers[u].GetAddress(), local, vecLocal[u], false);
    }

    const Bytes voice(160, 0xFF);
    SCost stCost;
    for (unsigned uTick = 0; uTick < uTICKS; ++uTick)
    {
        // Number and timestamp move on every second tick: ticks 6 and 7 both give number 103 and
        // timestamp 480, as 160 samples are 20 ms.
        const auto make = [&] { return MakePacket(0, 100 + uTick / 2, 160 * (uTick / 2), voice); };
        // Even calls have their packets in even ticks and odd ones in odd ticks, so 10 calls put 5
        // packets in a tick and a single call leaves every odd tick empty.
        for (uint16_t u = uTick % 2; u < uCalls; u += 2)
        {
            peers[u].Send(vecLocal[u].GetPort(), make()->GetBytes());
        }

        // Taken after the peers have sent; the packets that make() builds inside the tick do
        // count.
        const unsigned uAllocations = g_uAllocations;
        const double dStart = GetThreadMicroseconds();
        rTick.Tick([&] {
            for (uint16_t u = uTick % 2; u < uCalls; u += 2)
            {
                rEngine.ProcessOutgoingPacket(u + 1, u, make());
            }
        });
        stCost.m_dMicroseconds += GetThreadMicroseconds() - dStart;
        stCost.m_uAllocations += g_uAllocations - uAllocations;

        for (uint16_t u = uTick % 2; u < uCalls; u += 2)
        {
            // Keeps the peers' sockets from filling up over the run.
            peers[u].Receive();
        }
    }
    rEngine.CloseAllConnections();
    return stCost;
}

} // namespace

int main()
{
    CFrameworkInitializer::Initialize();
    SLine stLine;
    CHandTick tick;
    CRtpEngine* pEngine = new CRtpEngine(uTEST_CHANNELS, uTEST_CHANNELS);
    pEngine->Initialize(nullptr, &stLine, tick);
    pEngine->SetRtpBasePort(0);

    double dOneCall = 0;
    unsigned uAllocations = 0;
    std::printf("calls  packets heard  allocations  us for a second of a call  against one call\n");
    // One call must come first, as its cost is the divisor for the rest.
    for (const uint16_t uCalls : {1, 4, 10})
    {
        stLine.m_uHeard = 0;
        const SCost stCost = Run(*pEngine, tick, uCalls);
        dOneCall = uCalls == 1 ? stCost.m_dMicroseconds : dOneCall;
        uAllocations += stCost.m_uAllocations;
        // With 400000 us for 4 calls the fourth figure is 400000 / 4 / 20000 * 100 = 500.
        std::printf("%5u  %13u  %11u  %25.0f  %16.1f\n", uCalls, stLine.m_uHeard, stCost.m_uAllocations,
                    stCost.m_dMicroseconds / uCalls / uTICKS * uTICKS_PER_SECOND, stCost.m_dMicroseconds / dOneCall);
    }
    pEngine->Release();
    CFrameworkInitializer::Finalize();
    return uAllocations == 0 ? 0 : 1;
}
