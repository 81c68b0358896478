// What vectors, lists and pointer lists have in common, each held against std::vector.

#include "CCounted.h"
#include "Cap/CList.h"
#include "Cap/CVList.h"
#include "Cap/CVector.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

using namespace JxTech;

// Runs the same tests over three containers of CCounted. The fixture notes the number of live
// elements before the test body and compares it in TearDown, when the sequences local to the body
// are gone, so a leaked element shows up even where the values match.
template <typename TSequence>
class CSequenceTest : public testing::Test
{
protected:
    void TearDown() override
    {
        EXPECT_EQ(CCounted::ms_nAlive, m_nAliveBefore);
        EXPECT_EQ(CCounted::ms_nStrays, 0);
    }

    static std::vector<int> Values(const TSequence& rSequence)
    {
        std::vector<int> values;
        for (const CCounted& rElement : rSequence)
        {
            values.push_back(rElement.Value());
        }
        return values;
    }

    static TSequence Make(std::initializer_list<int> values)
    {
        TSequence sequence;
        for (int nValue : values)
        {
            sequence.Append(nValue);
        }
        return sequence;
    }

    const int m_nAliveBefore = CCounted::ms_nAlive;
};

using TSequences = testing::Types<CVector<CCounted>, CList<CCounted>, CVList<CCounted>>;
TYPED_TEST_SUITE(CSequenceTest, TSequences);

using TValues = std::vector<int>;

TYPED_TEST(CSequenceTest, HoldsTheSameAsAStandardVectorAfterAnyOperations)
{
    std::mt19937 random(20);
    // The limit must not be 0, as it divides; callers pass a constant, add 1 or test for an empty
    // model first.
    const auto below = [&](size_t uLimit) { return static_cast<unsigned>(random() % uLimit); };

    TypeParam sequence;
    TypeParam other;
    TValues model;
    TValues otherModel;
    for (unsigned uStep = 0; uStep < 20000; ++uStep)
    {
        const unsigned uIndex = below(model.size() + 1);
        const int nValue = static_cast<int>(below(50));
        // Cases 0 to 10 take one number each and the rest erase. Above 60 elements the draw is
        // from 14 instead of 12, which raises the share of erasures from 1 in 12 to 3 in 14 and
        // keeps the sequence short.
        switch (below(model.size() > 60 ? 14 : 12))
        {
        case 0:
        {
            const CCounted element(nValue);
            const unsigned uCount = below(5);
            ASSERT_EQ(sequence.Insert(uIndex, uCount, &element), resS_OK);
            model.insert(model.begin() + uIndex, uCount, nValue);
            break;
        }
        case 1:
            ASSERT_EQ(sequence.Append(nValue), resS_OK);
            model.push_back(nValue);
            break;
        case 2: // An element of its own.
            if (!model.empty())
            {
                const unsigned uFrom = below(model.size());
                // The source lies in the sequence that is being changed. From {5, 6, 7, 8}, place
                // 0 and element 3 give {8, 8, 8, 5, 6, 7, 8}; the append then takes what now
                // stands at 3, which is 5, and the model reads model[uFrom] just as late.
                ASSERT_EQ(sequence.Insert(uIndex, 3, sequence[uFrom]), resS_OK);
                ASSERT_EQ(sequence.Append(*sequence[uFrom]), resS_OK);
                const int nOwn = model[uFrom];
                model.insert(model.begin() + uIndex, 3, nOwn);
                model.push_back(model[uFrom]);
            }
            break;
        case 3:
            ASSERT_EQ(sequence.Insert(uIndex, other), resS_OK);
            model.insert(model.begin() + uIndex, otherModel.begin(), otherModel.end());
            break;
        case 4:
            // Merge moves the elements, so other ends empty, whereas Insert in the case before
            // leaves it as it was.
            ASSERT_EQ(sequence.Merge(uIndex, other), resS_OK);
            model.insert(model.begin() + uIndex, otherModel.begin(), otherModel.end());
            otherModel.clear();
            break;
        case 5:
            if (uIndex < model.size())
            {
                ASSERT_EQ(sequence.Split(uIndex, other), resS_OK);
                // A CList puts the split part before what other already holds; the CVector and the
                // CVList drop the former content of other.
                if (!std::is_same_v<TypeParam, CList<CCounted>>)
                {
                    otherModel.clear();
                }
                otherModel.insert(otherModel.begin(), model.begin() + uIndex, model.end());
                model.resize(uIndex);
                otherModel.resize(std::min<size_t>(otherModel.size(), 30));
                // A count far past the end erases just to the end, which cuts other to 30 elements
                // like its model.
                other.Erase(30, ~0u);
            }
            break;
        case 6:
            if (!model.empty())
            {
                const unsigned uFirst = below(model.size());
                const unsigned uSecond = below(model.size());
                sequence.Swap(uFirst, uSecond);
                std::swap(model[uFirst], model[uSecond]);
            }
            break;
        case 7:
        {
            // InsertSorted and FindSorted rely on ascending order, so the sort comes first.
            // lower_bound puts the new value before its equals, so FindSorted has to report the
            // first of them.
            sequence.Sort();
            std::sort(model.begin(), model.end());
            ASSERT_EQ(sequence.InsertSorted(nValue), resS_OK);
            const auto it = model.insert(std::lower_bound(model.begin(), model.end(), nValue), nValue);
            ASSERT_EQ(sequence.FindSorted(nValue), it - model.begin());
            ASSERT_EQ(sequence.FindMaximum(), std::max_element(model.begin(), model.end()) - model.begin());
            break;
        }
        case 8:
            // A value that is not found gives the size, as end() - begin() does; the minimum of an
            // empty sequence is reported as 0.
            ASSERT_EQ(sequence.Find(uIndex, nValue),
                      std::find(model.begin() + uIndex, model.end(), nValue) - model.begin());
            ASSERT_EQ(sequence.FindMinimum(), std::min_element(model.begin(), model.end()) - model.begin());
            break;
        case 9:
            ASSERT_EQ(sequence.ReserveCapacity(below(100)), resS_OK);
            ASSERT_EQ(sequence.ReduceCapacity(below(100)), resS_OK);
            ASSERT_GE(sequence.GetCapacity(), model.size());
            break;
        case 10:
        {
            // Passes the content through move construction, copy construction, copy assignment
            // into a sequence that was moved from, and move assignment over existing content. It
            // is back in sequence at the end.
            TypeParam moved(std::move(sequence));
            ASSERT_TRUE(sequence.IsEmpty());
            TypeParam copy(moved);
            sequence = copy;
            copy = std::move(moved);
            break;
        }
        default:
        {
            const unsigned uCount = below(40);
            sequence.Erase(uIndex, uCount);
            model.erase(model.begin() + uIndex, model.begin() + std::min<size_t>(uIndex + uCount, model.size()));
        }
        }
        ASSERT_EQ(this->Values(sequence), model) << "step " << uStep;
        ASSERT_EQ(this->Values(other), otherModel) << "step " << uStep;
        const unsigned uProbe = below(model.size() + 1);
        // Past the end the sequence gives null, shown as -1, which no element can equal as values
        // run from 0 to 49.
        ASSERT_EQ(sequence[uProbe] == nullptr ? -1 : sequence[uProbe]->Value(),
                  uProbe < model.size() ? model[uProbe] : -1);
    }
}

TYPED_TEST(CSequenceTest, RefusesPlacesPastTheEndAndSumsThatWrap)
{
    TypeParam sequence = this->Make({1, 2, 3});
    TypeParam other = this->Make({4});
    const CCounted element(5);

    EXPECT_EQ(sequence.Insert(4, 1, &element), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(sequence.Insert(4, other), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(sequence.Merge(4, other), resFE_INVALID_ARGUMENT);
    // Unlike an insertion, a split is refused at the end itself, place 3 of three elements.
    EXPECT_EQ(sequence.Split(3, other), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(sequence.Allocate(4), nullptr);
    EXPECT_EQ(sequence.Find(4, 1), 3u);
    sequence.Erase(3, 1);
    sequence.Swap(0, 3);

    // 3 + 0xFFFFFFFE is 1 in 32 bits.
    sequence.LockCapacity();
    // Compared with the locked capacity, a wrapped sum of 1 would seem to fit.
    EXPECT_EQ(sequence.Insert(0, 0xFFFFFFFE, &element), resFE_INVALID_STATE);
    sequence.UnlockCapacity();

    EXPECT_EQ(this->Values(sequence), TValues({1, 2, 3}));
    EXPECT_EQ(this->Values(other), TValues({4}));
}

TYPED_TEST(CSequenceTest, KeepsItsContentWhenItIsItsOwnSource)
{
    TypeParam sequence = this->Make({1, 2, 3});
    const TypeParam& rSame = sequence;

    sequence = rSame;
    EXPECT_EQ(sequence.Merge(0, sequence), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(sequence.Split(0, sequence), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(this->Values(sequence), TValues({1, 2, 3}));

    EXPECT_EQ(sequence.Insert(1, rSame), resS_OK);
    EXPECT_EQ(this->Values(sequence), TValues({1, 1, 2, 3, 2, 3}));
}

TYPED_TEST(CSequenceTest, TakesOnlyWhatFitsWhileItsCapacityIsLocked)
{
    TypeParam sequence = this->Make({1, 2});
    ASSERT_EQ(sequence.ReserveCapacity(4), resS_OK);
    sequence.LockCapacity();

    EXPECT_EQ(sequence.ReserveCapacity(5), resFE_INVALID_STATE);
    EXPECT_EQ(sequence.ReduceCapacity(0), resFE_INVALID_STATE);
    // 2 + 3 exceeds the capacity of 4, while 2 + 2 just fills it.
    EXPECT_EQ(sequence.Insert(0, 3, nullptr), resFE_INVALID_STATE);
    EXPECT_EQ(sequence.Insert(0, 2, nullptr), resS_OK);
    EXPECT_EQ(sequence.Append(9), resFE_INVALID_STATE);
    sequence = this->Make({1, 2, 3, 4, 5});
    EXPECT_EQ(sequence.GetSize(), 5u) << "a moved sequence brings its own area";

    sequence.ReduceCapacity(0);
    sequence.LockCapacity();
    const TypeParam tooMany = this->Make({1, 2, 3, 4, 5, 6});
    // Copying under a lock keeps the first five of six elements instead of growing.
    sequence = tooMany;
    EXPECT_EQ(this->Values(sequence), TValues({1, 2, 3, 4, 5}));
    sequence.UnlockCapacity();
    EXPECT_EQ(sequence.Append(6), resS_OK);
}

TYPED_TEST(CSequenceTest, OpensSortedPlacesOnlyForNewKeys)
{
    TypeParam sequence = this->Make({10, 20, 30});
    CCounted* pElement = nullptr;

    EXPECT_EQ(sequence.AllocateSorted(CCounted(20), &pElement), resFE_DUPLICATE);
    EXPECT_EQ(sequence.AllocateSorted(CCounted(20), nullptr), resFE_INVALID_ARGUMENT);
    ASSERT_EQ(sequence.AllocateSorted(CCounted(25), &pElement), resS_OK);
    // AllocateSorted opens the place but leaves it unbuilt, so the caller must construct the
    // element before it is read or destroyed.
    new (pElement) CCounted(25);
    EXPECT_EQ(this->Values(sequence), TValues({10, 20, 25, 30}));
}

TYPED_TEST(CSequenceTest, SearchesAndSortsByTheComparisonThatItIsGiven)
{
    const auto byLastDigit = [](const CCounted& rFirst, const CCounted& rSecond) {
        return rFirst.Value() % 10 - rSecond.Value() % 10;
    };
    TypeParam sequence = this->Make({13, 42, 51, 22, 60});

    // The last digits are 3, 2, 1, 2, 0: the first 2 is at 1, the smallest at 4. Sorted they are
    // 0, 1, 2, 2, 3, so 2 is found at 2, and 4, which is missing, gives the size 5.
    EXPECT_EQ(sequence.Find(0, CCounted(2), byLastDigit), 1u);
    EXPECT_EQ(sequence.FindMinimum(byLastDigit), 4u);
    sequence.Sort(byLastDigit);
    EXPECT_EQ(sequence.FindSorted(CCounted(2), byLastDigit), 2u) << "the first of the equal ones";
    EXPECT_EQ(sequence.FindSorted(CCounted(4), byLastDigit), 5u);
}

TYPED_TEST(CSequenceTest, SortsWithoutHarmByAComparisonThatContradictsItself)
{
    TypeParam sequence;
    for (int n = 0; n < 1000; ++n)
    {
        sequence.Append(n);
    }
    // Each element claims to be greater than the other, and in the next call less. The resulting
    // order is open, but the sort must end and keep the 1000 values, which sorting a copy shows.
    sequence.Sort([](const CCounted&, const CCounted&) { return 1; });
    sequence.Sort([](const CCounted&, const CCounted&) { return -1; });

    TValues values = this->Values(sequence);
    std::sort(values.begin(), values.end());
    for (int n = 0; n < 1000; ++n)
    {
        ASSERT_EQ(values[n], n);
    }
}
