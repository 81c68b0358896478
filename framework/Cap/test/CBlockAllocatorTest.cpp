/*
 * Checks an allocator of equal blocks that hands out only what was reserved before. The tests
 * follow the number of free blocks through reserving, allocating, returning and reducing, and the
 * case of a parent that cannot supply memory.
 */
#include "Cap/CBlockAllocator.h"

#include <gtest/gtest.h>

using namespace JxTech;

TEST(CBlockAllocator, UsesReturnedBlocksFirst)
{
    CBlockAllocator allocator(1, nullptr);
    // A block of 1 byte is asked for and raised to the size of a pointer.
    EXPECT_EQ(allocator.GetBlockSize(), sizeof(void*));
    EXPECT_EQ(allocator.Allocate(), nullptr);

    ASSERT_TRUE(allocator.Reserve(2));
    void* const pFirst = allocator.Allocate();
    void* const pSecond = allocator.Allocate();
    EXPECT_EQ(allocator.Allocate(), nullptr);
    allocator.Free(pFirst);
    allocator.Free(nullptr);
    // Reserve tops up to the number given: 1 free block becomes 3, and pSecond makes 4. Adding 3
    // would lead to 5.
    ASSERT_TRUE(allocator.Reserve(3));
    allocator.Free(pSecond);
    EXPECT_EQ(allocator.GetFreeCount(), 4u);
    EXPECT_EQ(CBlockAllocator(allocator).GetFreeCount(), 0u);
    // The block returned last comes out first.
    EXPECT_EQ(allocator.Allocate(), pSecond);
    EXPECT_EQ(allocator.Allocate(), pFirst);
    allocator.Free(pFirst);
    allocator.Free(pSecond);
}

TEST(CBlockAllocator, GivesBackAllButWhatIsAskedFor)
{
    CBlockAllocator allocator(32, nullptr);
    ASSERT_TRUE(allocator.Reserve(10));
    // 12 is more than the 10 free blocks and changes nothing; the second 0 meets an allocator that
    // is already empty.
    for (size_t uRemaining : {10, 12, 9, 2, 0, 0})
    {
        allocator.Reduce(uRemaining);
        EXPECT_EQ(allocator.GetFreeCount(), std::min<size_t>(uRemaining, 10));
    }
    EXPECT_EQ(allocator.Allocate(), nullptr);
    EXPECT_TRUE(allocator.Reserve(1));
}

TEST(CBlockAllocator, StaysAsItIsWhenItsParentHasNoChains)
{
    CSubAllocator parent;
    CBlockAllocator allocator(32, &parent);
    EXPECT_FALSE(allocator.Reserve(1));
    EXPECT_EQ(allocator.GetFreeCount(), 0u);
}
