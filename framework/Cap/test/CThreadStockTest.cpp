/*
 * Allocates blocks on one thread while another frees those of the round before, and checks that no
 * block is handed out twice.
 */
#include "Cap/CThreadStock.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <set>
#include <thread>
#include <vector>

namespace JxTech
{

TEST(CThreadStock, GivesEachBlockToOneOwnerWhileOthersFreeThem)
{
    constexpr size_t uSIZE = 1001;   // Nobody else has blocks of it.
    constexpr size_t uBLOCKS = 1000; // More than the shelves hold.
    using Stock = CThreadStock<uSIZE>;

    std::vector<void*> vecFormer;
    for (unsigned uRound = 0; uRound < 20; ++uRound)
    {
        std::vector<void*> vecBlocks(uBLOCKS);
        {
            const std::jthread freeing([&] { std::ranges::for_each(vecFormer, Stock::Free); });
            // Overwriting the whole block destroys anything the stock may have kept in it. The
            // jthread joins at the end of this scope, before the check.
            std::ranges::generate(vecBlocks, [] { return std::memset(Stock::Allocate(), 0xFF, uSIZE); });
        }
        ASSERT_EQ(std::set(vecBlocks.begin(), vecBlocks.end()).size(), uBLOCKS);
        vecFormer = vecBlocks;
    }
    std::ranges::for_each(vecFormer, Stock::Free);
}

} // namespace JxTech
