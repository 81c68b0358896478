#include "DimOs/Memory.h"
#include "DimOs/Mxp.h"

#include <gtest/gtest.h>

namespace JxTech
{
namespace
{

class CKitMemory : public testing::Test
{
    void SetUp() override { gg_mem_init(4096); }
    void TearDown() override { gg_mem_release(); }
};

TEST_F(CKitMemory, LargerBlocksStandInWhenTheSmallOnesAreGone)
{
    size_t uSmall = 0;
    while (gg_malloc(1, uSMALLEST_BLOCK) != nullptr)
    {
        ++uSmall;
    }
    EXPECT_EQ(uSmall, 1625u);
    EXPECT_NE(gg_malloc(1), nullptr);
    EXPECT_NE(gg_malloc(2036), nullptr);
    EXPECT_EQ(gg_malloc(2037), nullptr);
}

TEST_F(CKitMemory, ABlockThatIsFreedTwiceIsHandedOutOnceAndZeroed)
{
    const auto Take = [] { return static_cast<uint64_t*>(gg_malloc(2000)); };
    uint64_t* puFreed = Take();
    *puFreed = 7;
    gg_free(puFreed);
    gg_free(puFreed);

    size_t uBlocks = 0;
    for (const uint64_t* pu; (pu = Take()) != nullptr; ++uBlocks)
    {
        EXPECT_EQ(*pu, 0u);
    }
    EXPECT_EQ(uBlocks, 11u);
}

TEST_F(CKitMemory, AQueueKeepsItsOrderAndItsLimit)
{
    int anItems[3];
    CMxpQueue<int> queue;
    EXPECT_EQ(queue.Post(&anItems[0]), EMxp::eBAD_QUEUE);
    queue.Create(utl_gen_unique_name("QQ", 1), 2);
    for (int nRound = 0; nRound < 3; ++nRound)
    {
        EXPECT_EQ(queue.Post(&anItems[0]), EMxp::eOK);
        EXPECT_EQ(queue.Post(&anItems[1]), EMxp::eOK);
        EXPECT_EQ(queue.Post(&anItems[2]), EMxp::eQUEUE_FULL);
        EXPECT_EQ(queue.Take(), &anItems[0]);
        EXPECT_EQ(queue.Take(), &anItems[1]);
        EXPECT_EQ(queue.Take(), nullptr);
    }
}

TEST_F(CKitMemory, TooLittlePermanentMemoryEndsTheProcess)
{
    EXPECT_EXIT(GgPermanent<char>(5000, 514, "no room"), testing::ExitedWithCode(1), "");
}

} // namespace
} // namespace JxTech
