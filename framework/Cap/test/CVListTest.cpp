/*
 * Checks that the elements of a CVList keep their addresses through insertions, erasures, sorting
 * and splitting, and that merging lists with different allocators happens completely or not at
 * all. A small allocator with a budget of blocks makes memory run out at a known point.
 */
#include "Cap/CVList.h"
#include "CCounted.h"

#include <gtest/gtest.h>

using namespace JxTech;

namespace
{

// Serves single blocks to reserve one by one, as far as its budget goes.
class CBudgetAllocator : public IAllocator
{
public:
    explicit CBudgetAllocator(size_t uBlocks) : m_uBlocks(uBlocks) {}

    void* Allocate(size_t uCount, size_t uBlockSize, void** ppLast) override
    {
        if (uCount > m_uBlocks)
        {
            return nullptr;
        }
        m_uBlocks -= uCount;
        // Each new block is put before the former ones, linked by its first word, so the block
        // made first is the last of the chain.
        void* pFirst = nullptr;
        for (size_t u = 0; u < uCount; ++u)
        {
            void** const ppBlock = static_cast<void**>(std::malloc(uBlockSize));
            *ppBlock = pFirst;
            pFirst = ppBlock;
            if (u == 0 && ppLast != nullptr)
            {
                *ppLast = ppBlock;
            }
        }
        return pFirst;
    }
    void Free(void* pFirst, size_t uSize) override
    {
        m_uBlocks += uSize;
        while (pFirst != nullptr)
        {
            void* const pNext = *static_cast<void**>(pFirst);
            std::free(pFirst);
            pFirst = pNext;
        }
    }

    size_t m_uBlocks;
};

} // namespace

TEST(CVList, KeepsItsElementsWhereTheyAre)
{
    CVList<int> vlst;
    vlst.Append(3);
    vlst.Append(1);
    int* const pOne = vlst[1];
    vlst.Insert(0, 10, nullptr);
    vlst.Erase(3, 5);
    // 1 stood at 1, moved to 11 by the ten zeros and to 6 when five went. Sorted behind the five
    // zeros left it is at 5, and at 1 once four stay behind.
    EXPECT_EQ(vlst[6], pOne);
    vlst.Sort();
    EXPECT_EQ(vlst[5], pOne);
    CVList<int> vlstOther;
    vlst.Split(4, vlstOther);
    EXPECT_EQ(vlstOther[1], pOne);
}

TEST(CVList, MovesElementsBetweenAllocatorsOnlyWhenAllFit)
{
    const int nAlive = CCounted::ms_nAlive;
    CBudgetAllocator allocator(4);
    {
        CVList<CCounted> vlst(&allocator);
        CVList<CCounted> vlstOther;
        for (int n = 0; n < 3; ++n)
        {
            vlst.Append(n);
            vlstOther.Append(n + 10);
        }
        // One block of four is left, so three elements cannot move and both lists stay as they
        // were.
        EXPECT_EQ(vlst.Merge(1, vlstOther), resFE_OUT_OF_MEMORY);
        EXPECT_EQ(vlst.GetSize(), 3u);
        EXPECT_EQ(vlstOther.GetSize(), 3u);

        vlstOther.Erase(0, 2);
        EXPECT_EQ(vlst.Merge(1, vlstOther), resS_OK);
        EXPECT_TRUE(vlstOther.IsEmpty());
        EXPECT_EQ(vlst[1]->Value(), 12);
        EXPECT_EQ(vlst[3]->Value(), 2);
        EXPECT_EQ(vlst.Append(5), resFE_OUT_OF_MEMORY);
    }
    EXPECT_EQ(allocator.m_uBlocks, 4u);
    EXPECT_EQ(CCounted::ms_nAlive, nAlive);
}
