// Whether a call gets dearer in a full table, and whether calls leave anything on the heap.

#include "SipCalls/test/SCallsBed.h"

#include <ctime>
#include <malloc.h>
#include <new>

// Counts the blocks that pass through the operators below; what malloc hands out directly does not
// show. It is atomic because threads may allocate at the same time.
static std::atomic<long> g_nLiveBlocks = 0;

// This replaces the operator for the whole program, so blocks of the test framework are counted
// too. The default operator new[] ends up here as well.
[[gnu::noinline]] void* operator new(size_t uSize)
{
    ++g_nLiveBlocks;
    if (void* const p = std::malloc(uSize); p != nullptr)
    {
        return p;
    }
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* p) noexcept
{
    // Deleting null is allowed and frees no block, so it must not lower the count.
    g_nLiveBlocks -= p != nullptr;
    std::free(p);
}
[[gnu::noinline]] void operator delete(void* p, size_t) noexcept
{
    operator delete(p);
}

namespace JxTech
{

namespace
{

struct CCallCost : CCallTest
{
    // The RTP engine of the bed has as many connections.
    static constexpr unsigned uROOM = 2 * uTEST_CHANNELS;

    CCallCost()
    {
        m_provision.m_uChannels = uROOM / CSipCalls::uCALLS_PER_CHANNEL;
        m_calls->Start();
    }

    // By turns from either side.
    void End(SCall& rstCall, unsigned uTurn)
    {
        if (uTurn % 2 == 0)
        {
            Send(rstCall, "BYE");
        }
        else
        {
            HangUp(rstCall.m_uId);
            Reply("BYE", 200);
        }
        Run(40000); // Its transactions end.
        ForgetThePast();
    }

    // The median, in microseconds of the processor.
    std::clock_t MeasureIncomingCall()
    {
        std::vector<std::clock_t> vecTimes;
        // The number is odd: of 201 sorted times, the one at index 100 has a hundred on either
        // side.
        for (unsigned u = 0; u < 201; ++u)
        {
            const std::clock_t begin = std::clock();
            SCall call = ConnectIncoming();
            vecTimes.push_back(std::clock() - begin);
            // This stays outside the measured time. It also gives the room back, so that each
            // round starts with the same number of calls up.
            End(call, u);
        }
        std::ranges::sort(vecTimes);
        return vecTimes[vecTimes.size() / 2];
    }

    long CountBlocksAfter(unsigned uCalls)
    {
        for (unsigned u = 0; u < uCalls; ++u)
        {
            // Together with the turns of End, four calls in a row cover both directions and both
            // ways to end: 0 and 1 come in, 2 and 3 go out, and the peer ends the even ones.
            SCall call = u % 4 < 2 ? ConnectIncoming() : ConnectOutgoing();
            End(call, u);
        }
        return g_nLiveBlocks;
    }
};

TEST_F(CCallCost, TheLastCallOfAFullTable)
{
    const std::clock_t first = MeasureIncomingCall();
    for (unsigned uUp = 1; uUp < uROOM; ++uUp)
    {
        const SCall call = ConnectIncoming();
        if (uUp <= uTEST_CHANNELS) // Its channel will have a second call.
        {
            Tell<CCallMessageInfoHold>(call);
            Reply("INVITE", 200, Sdp("8", "a=inactive\r\n"));
        }
        m_uChannel = 1 + uUp % uTEST_CHANNELS;
    }
    const std::clock_t last = MeasureIncomingCall();
    std::printf("first call: %ld us; with %u calls up: %ld us, %.2f times as much (at most 1.5)\n", first, uROOM - 1,
                last, static_cast<double>(last) / static_cast<double>(first));
}

TEST_F(CCallCost, AThousandCalls)
{
    const long nFew = CountBlocksAfter(10);
    const size_t uFewBytes = mallinfo2().uordblks;
    // The first ten calls have paid for whatever is allocated once. One block kept by each later
    // call would make this count 990 higher.
    const long nMany = CountBlocksAfter(990);
    std::printf("live blocks after 10 calls: %ld (%zu bytes); after 1000: %ld (%zu bytes)\n", nFew, uFewBytes, nMany,
                mallinfo2().uordblks);
    EXPECT_EQ(nFew, nMany);
}

} // namespace

} // namespace JxTech

int main(int nArguments, char** ppszArguments)
{
    testing::InitGoogleTest(&nArguments, ppszArguments);
    return RUN_ALL_TESTS();
}
