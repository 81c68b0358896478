/*
 * Checks the ordered tree against a std::set, by counted comparisons and by small cases with known
 * results. The random test applies each change to tree and set alike and compares answers, sizes
 * and order, with CCounted elements revealing lost or misplaced ones. The remaining tests cover
 * stable addresses, elements built in memory that the tree hands out, a comparison chosen at run
 * time and a locked capacity.
 */
#include "Cap/CAATree.h"
#include "CCounted.h"
#include "Cap/CUncmp.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

using namespace JxTech;

TEST(CAATree, HoldsTheSameAsAStandardSetAfterAnyOperations)
{
    // Elements that already live elsewhere are counted too, so the end is compared with this
    // number and not with 0. The inner block destroys tree and copies before that comparison.
    const int nAlive = CCounted::ms_nAlive;
    {
        std::mt19937 random(7);
        CAATree<CCounted> tree;
        std::set<int> model;
        for (unsigned uStep = 0; uStep < 100000; ++uStep)
        {
            // The tree grows, shrinks to nothing and grows again.
            const bool bGrowing = uStep / 10000 % 2 == 0;
            const int nValue = static_cast<int>(random() % 1000);
            // Taken before the model changes. The 0 avoids a remainder by zero and is not used, as
            // the branch that needs the index asks for a filled model.
            const unsigned uIndex = model.empty() ? 0 : static_cast<unsigned>(random() % model.size());
            // Three steps in four follow the phase: steps 0 to 9999 mostly insert, 10000 to 19999
            // mostly erase. The fourth does the opposite, so both kinds mix in either phase.
            if (random() % 4 != 0 ? bGrowing : !bGrowing)
            {
                ASSERT_EQ(tree.Insert(nValue), model.insert(nValue).second ? resS_OK : resFE_DUPLICATE);
            }
            else if (random() % 2 == 0)
            {
                // The value is often absent, and then the tree has to answer false and stay as it
                // is.
                ASSERT_EQ(tree.EraseElement(nValue), model.erase(nValue) == 1);
            }
            else if (!model.empty())
            {
                ASSERT_EQ(tree.FindNodeByIndex(uIndex)->Value(), *std::next(model.begin(), uIndex));
                tree.Erase(uIndex);
                model.erase(std::next(model.begin(), uIndex));
            }
            ASSERT_EQ(tree.GetSize(), model.size());
            ASSERT_EQ(tree.FindNode(nValue) != nullptr, model.contains(nValue));
            if (uStep % 100 == 0)
            {
                // The copy is compared in order and then moved into the tree, so the following
                // steps work on a tree that came from a copy and a move.
                CAATree<CCounted> copy(tree);
                ASSERT_TRUE(std::equal(copy.begin(), copy.end(), model.begin(), model.end(),
                                       [](const CCounted& rElement, int n) { return rElement.Value() == n; }));
                tree = std::move(copy);
            }
        }
    }
    EXPECT_EQ(CCounted::ms_nAlive, nAlive);
    // Nothing resets this count, so strays from tests that ran earlier in the same program show
    // here as well.
    EXPECT_EQ(CCounted::ms_nStrays, 0);
}

TEST(CAATree, ComparesLittleInWhateverOrderItWasFilled)
{
    // The largest number and not the count: the loops include it, so 65536 numbers go in.
    static constexpr unsigned uELEMENTS = 65535;
    unsigned uComparisons = 0;
    // The context points to the counter, which therefore has to outlive the trees that use this
    // comparison.
    const SCompare<unsigned> compare = {[](const unsigned& ruFirst, const unsigned& ruSecond, void* pContext) {
                                            ++*static_cast<unsigned*>(pContext);
                                            return ruFirst < ruSecond ? -1 : ruFirst != ruSecond ? 1 : 0;
                                        },
                                        &uComparisons};
    // Odd factors visit every number once: upwards, downwards and criss-cross.
    for (unsigned uFactor : {1u, 65535u, 40503u})
    {
        CAATree<unsigned> tree(compare);
        for (unsigned u = 0; u <= uELEMENTS; ++u)
        {
            // With 65535 as the factor, u = 0, 1, 2 gives 0, 65535, 65534, and so on downwards.
            tree.Insert(u * uFactor % 65536);
        }
        // Half of them go, so that removal has to keep the balance too.
        for (unsigned u = 0; u < uELEMENTS; u += 2)
        {
            // The even numbers from 0 to 65534 go, which leaves the 32768 odd ones.
            tree.EraseElement(u);
        }
        unsigned uMost = 0;
        for (unsigned u = 0; u <= uELEMENTS; ++u)
        {
            // Set back before every search, so that uMost is the cost of the dearest single one,
            // found or not.
            uComparisons = 0;
            ASSERT_EQ(tree.FindNode(u) != nullptr, u % 2 == 1);
            uMost = std::max(uMost, uComparisons);
        }
        // 32768 is 2 to the power of 15, hence 30. A tree that had degenerated into a list could
        // take thousands.
        EXPECT_LE(uMost, 30u) << "2 * log2(32768)";
    }
}

TEST(CAATree, KeepsItsElementsWhereTheyAre)
{
    CAATree<int> tree;
    for (int n : {1, 2, 3})
    {
        tree.Insert(n);
    }
    int* const pOne = tree.FindNode(1);
    int* const pThree = tree.FindNode(3);
    // The erased element lies between the other two. Filling its node with a neighbour's value
    // would keep the order but break the pointers held here.
    tree.EraseElement(2);
    EXPECT_EQ(tree.FindNodeByIndex(0), pOne);
    EXPECT_EQ(tree.FindNodeByIndex(1), pThree);
    EXPECT_EQ(tree.FindNodeByIndex(2), nullptr);
}

TEST(CAATree, TakesElementsThatWereBuiltOutsideTheOrder)
{
    CAATree<CString> tree;
    tree.Insert("b");
    // Allocate hands out raw memory, which counts in the capacity but not in the size. The element
    // is built by the caller and stays outside the order until InsertAllocated accepts it.
    CString* const pElement = new (tree.Allocate()) CString("b");
    EXPECT_EQ(tree.GetSize(), 1u);
    EXPECT_EQ(tree.GetCapacity(), 2u);
    // A refused element still belongs to the caller, who may change it and offer it again.
    EXPECT_EQ(tree.InsertAllocated(pElement), resFE_DUPLICATE);
    *pElement = "a";
    EXPECT_EQ(tree.InsertAllocated(pElement), resS_OK);
    EXPECT_EQ(tree.FindNodeByIndex(0), pElement);

    // No element was built in this memory, so it goes back without a destructor call. The capacity
    // of 3 at the end shows that "c" reused it.
    tree.FreeAllocated(tree.Allocate());
    CString* pSlot = nullptr;
    EXPECT_EQ(tree.AllocateSorted("a", &pSlot), resFE_DUPLICATE);
    // The place in the order is settled by the key before the element exists, so an equal element
    // must be built there before the tree is used again.
    ASSERT_EQ(tree.AllocateSorted("c", &pSlot), resS_OK);
    new (pSlot) CString("c");
    EXPECT_EQ(tree.FindNodeByIndex(2), pSlot);
    EXPECT_EQ(tree.GetCapacity(), 3u);
}

TEST(CAATree, ChangesItsComparisonOnlyWhileEmpty)
{
    struct SRecord
    {
        int m_n;
    };
    using TRecord = CUncmp<SRecord>;
    // SRecord has no order of its own. The swapped subtraction gives 2 - 1 = 1 for the records 1
    // and 2, which puts 1 behind 2.
    const SCompare<TRecord> downwards = {
        [](const TRecord& rFirst, const TRecord& rSecond, void*) { return rSecond.Get().m_n - rFirst.Get().m_n; },
        nullptr};

    CAATree<TRecord> tree;
    ASSERT_EQ(tree.SetCompare(downwards), resS_OK);
    tree.Insert(SRecord{1});
    tree.Insert(SRecord{2});
    EXPECT_EQ(tree.FindNodeByIndex(0)->Get().m_n, 2);
    // The elements are already placed by the old comparison, so another one is refused.
    EXPECT_EQ(tree.SetCompare({}), resFE_INVALID_STATE);
}

TEST(CAATree, TakesOnlyWhatFitsWhileItsCapacityIsLocked)
{
    CAATree<int> tree;
    tree.ReserveCapacity(2);
    tree.LockCapacity();
    EXPECT_EQ(tree.Insert(1), resS_OK);
    // A duplicate is reported as such and takes no room: 2 still fits afterwards.
    EXPECT_EQ(tree.Insert(1), resFE_DUPLICATE);
    EXPECT_EQ(tree.Insert(2), resS_OK);
    EXPECT_EQ(tree.Insert(3), resFE_INVALID_STATE);
    EXPECT_EQ(tree.ReduceCapacity(0), resFE_INVALID_STATE);
    // Erasing frees room within the locked capacity, so 3 is accepted now.
    tree.Erase(0);
    EXPECT_EQ(tree.Insert(3), resS_OK);
}
