/*
 * Lets eight threads ask for a singleton at once and checks that its constructor ran once and that
 * they got the same object, which in turn holds the one instance of another singleton.
 */
#include "Cap/CSingleton.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

using namespace JxTech;

namespace
{

class CInner : public CSingleton<CInner>
{
};

class COuter : public CSingleton<COuter>
{
public:
    // A singleton may need another one while it is made.
    COuter() : m_pInner(CInner::Instance()) { ++ms_uBuilt; }

    CInner* m_pInner;
    static inline std::atomic<unsigned> ms_uBuilt{0};
};

TEST(CSingleton, IsBuiltOnceForAllThreads)
{
    std::vector<COuter*> pointers(8);
    std::vector<std::thread> threads;
    for (COuter*& rpOuter : pointers)
    {
        // A thread writes only its own slot, which is read after the join.
        threads.emplace_back([&rpOuter] { rpOuter = COuter::Instance(); });
    }
    for (std::thread& rThread : threads)
    {
        rThread.join();
    }
    EXPECT_EQ(COuter::ms_uBuilt, 1u);
    for (const COuter* pOuter : pointers)
    {
        EXPECT_EQ(pOuter, COuter::Instance());
        EXPECT_EQ(pOuter->m_pInner, CInner::Instance());
    }
}

} // namespace
