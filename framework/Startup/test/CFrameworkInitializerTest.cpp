/*
 * Checks the order in which modules come up and go down, then the counting of the real
 * initializer, and finally that a full cycle leaves no threads or descriptors. The order is tested
 * with four small modules that write letters into ms_strCalls. For the last test CAdder sends real
 * messages to an event-driven object, so that the framework has worked before it is taken down.
 */
#include "Startup/CFrameworkInitializer.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "Cap/CMarshaler.h"
#include "Kernel/test/ProcessEntries.h"
#include "ServicingThread/CEventDriven.h"
#include "Startup/SFrameworkModule.h"

#include <gtest/gtest.h>
#include <string>

using namespace JxTech;

namespace
{

// Modules that write down their calls: capitals for the initialisation.
std::string ms_strCalls;
// What C answers; a test sets it to make the start-up fail in the middle.
JxResult ms_resOfC = resS_OK;

// B and D end first. B answers a warning, which must not stop the start-up.
constexpr SFrameworkModule ms_astMODULES[] = {
    {[] {
         ms_strCalls += 'A';
         return resS_OK;
     },
     [] { ms_strCalls += 'a'; }},
    {[] {
         ms_strCalls += 'B';
         return resSW_WARNING;
     },
     [] { ms_strCalls += 'b'; }, true},
    {[] {
         ms_strCalls += 'C';
         return ms_resOfC;
     },
     [] { ms_strCalls += 'c'; }},
    {[] {
         ms_strCalls += 'D';
         return resS_OK;
     },
     [] { ms_strCalls += 'd'; }, true},
};

TEST(FrameworkModules, ThreadsEndFirstThenTheOthersInReverse)
{
    ms_strCalls.clear();
    EXPECT_EQ(InitializeModules(ms_astMODULES), resS_OK);
    FinalizeModules(ms_astMODULES);
    // D and B end in the first pass, C and A in the second, each pass backwards.
    EXPECT_EQ(ms_strCalls, "ABCDdbca");
}

TEST(FrameworkModules, FailureTakesTheFormerOnesDown)
{
    ms_strCalls.clear();
    ms_resOfC = resFE_OUT_OF_MEMORY;
    EXPECT_EQ(InitializeModules(ms_astMODULES), resFE_OUT_OF_MEMORY);
    // C gets no 'c' because it never came up, and D is not reached.
    EXPECT_EQ(ms_strCalls, "ABCba");
    // The modules share this variable, so the other tests need it back.
    ms_resOfC = resS_OK;
}

TEST(CFrameworkInitializer, StaysUpUntilTheLastFinalize)
{
    for (int nCycle = 0; nCycle < 2; ++nCycle)
    {
        for (int nCall = 0; nCall < 3; ++nCall)
        {
            ASSERT_EQ(CFrameworkInitializer::Initialize(), resS_OK);
        }
        CFrameworkInitializer::Finalize();
        CFrameworkInitializer::Finalize();
        EXPECT_EQ(JxTraceGetNodeLevels("/Framework/Network/CUdpSocket"), uJX_TRACE_ALL_LEVELS);
        EXPECT_TRUE(g_stAssert.IsOn(1));
        CFrameworkInitializer::Finalize();
        EXPECT_EQ(JxTraceGetNodeLevels("/Framework"), 0u);
        EXPECT_FALSE(g_stFrameworkNetworkCUdpSocket.IsOn(1));
        // One call too many: the count must stay at 0, or the second cycle would not bring
        // anything up.
        CFrameworkInitializer::Finalize();
    }
}

class CAdder : public CEventDriven
{
public:
    unsigned Add(unsigned uA, unsigned uB)
    {
        unsigned uSum = 0;
        CMarshaler* pParams = CPool<CMarshaler>::New();
        *pParams << uA << uB << &uSum;
        // The message carries the address of uSum, a local variable, so the call has to wait until
        // the sum is written.
        EXPECT_EQ(PostMessage(true, 0, pParams), resS_OK);
        return uSum;
    }

private:
    void EvMessageServiceMgrAwaken(bool bWaitCompletion, unsigned uMessage, CMarshaler* pParams) override
    {
        if (uMessage != 0)
        {
            // Only message 0 belongs to this class; the base class gets the others.
            CEventDriven::EvMessageServiceMgrAwaken(bWaitCompletion, uMessage, pParams);
            return;
        }
        unsigned uA;
        unsigned uB;
        unsigned* puSum;
        *pParams >> uA >> uB >> puSum;
        *puSum = uA + uB;
    }
};

TEST(CFrameworkInitializer, LeavesNothingBehind)
{
    std::thread([] {}).join(); // A sanitizer adds a thread of its own to the first one.
    for (int nCycle = 0; nCycle < 2; ++nCycle)
    {
        // Taken anew in each cycle and before Initialize, so whatever the framework opens and
        // keeps would show up as a difference.
        const auto setThreads = ListEntries("/proc/self/task");
        const auto setDescriptors = ListEntries("/proc/self/fd");
        ASSERT_EQ(CFrameworkInitializer::Initialize(), resS_OK);
        for (unsigned uObject = 0; uObject < 10; ++uObject)
        {
            CAdder* pAdder = new CAdder;
            ASSERT_EQ(pAdder->Activate(nullptr, "CAdder"), resS_OK);
            EXPECT_EQ(pAdder->Add(uObject, 2), uObject + 2);
            pAdder->Release();
        }
        CFrameworkInitializer::Finalize();
        EXPECT_TRUE(DoOtherThreadsEnd(setThreads));
        EXPECT_EQ(ListEntries("/proc/self/fd"), setDescriptors);
    }
}

} // namespace
