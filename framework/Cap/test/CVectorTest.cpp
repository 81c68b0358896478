/*
 * Checks what is particular to the vector: how its area grows, insertion from its own elements,
 * limits, comparison, its allocator and transport through a CMarshaler. Expected capacities and
 * contents are exact, so a change of the growth rule or of the order of elements shows here.
 */
#include "Cap/CVector.h"
#include "CCounted.h"
#include "Cap/CMarshaler.h"

#include <gtest/gtest.h>

#include <memory>

using namespace JxTech;

TEST(CVector, GrowsByHalfAndReservesExactly)
{
    CVector<int> vec;
    vec.Insert(0, 5, nullptr);
    EXPECT_EQ(vec.GetCapacity(), 5u);
    vec.Append(1);
    // A full area of 5 grows by half to 5 + 2 = 7, while ReserveCapacity takes 9 as asked.
    EXPECT_EQ(vec.GetCapacity(), 7u);
    vec.ReserveCapacity(9);
    EXPECT_EQ(vec.GetCapacity(), 9u);
    EXPECT_EQ(vec.ReduceCapacity(0), resS_OK);
    EXPECT_EQ(vec.GetCapacity(), 6u);
    vec.EraseAll();
    EXPECT_EQ(vec.ReduceCapacity(0), resS_OK);
    EXPECT_EQ(vec.GetCapacity(), 0u);
    EXPECT_EQ(vec.begin(), nullptr);
}

TEST(CVector, BuildsElementsWithoutASourceAsZero)
{
    struct SPlain
    {
        int m_n;
        void* m_p;
    };
    CVector<SPlain> vec;
    vec.Insert(0, 1, nullptr);
    EXPECT_EQ(vec[0]->m_n, 0);
    EXPECT_EQ(vec[0]->m_p, nullptr);
}

TEST(CVector, TakesAPartOfItself)
{
    CVector<int> vec = {1, 2, 3, 4};
    // The span {3, 4} lies behind place 1 and is shifted by the insertion itself, yet its former
    // values must arrive.
    EXPECT_EQ(vec.Insert(1, std::span(vec).subspan(2)), resS_OK);
    EXPECT_EQ(vec, (CVector<int>{1, 3, 4, 2, 3, 4}));
}

TEST(CVector, RefusesMoreElementsThanItCanCount)
{
    CVector<uint64_t> vec = {1, 2, 3};
    // The new size wraps to 1 in 32 bits, so a check of the sum alone would accept it.
    EXPECT_EQ(vec.Insert(0, 0xFFFFFFFE, nullptr), resFE_OUT_OF_MEMORY);
    EXPECT_EQ(vec.GetSize(), 3u);
}

TEST(CVector, MovesTextsAboutWithoutLosingOne)
{
    CVector<CString> vec;
    for (unsigned u = 0; u < 100; ++u)
    {
        vec.Insert(u / 2, 1, nullptr);
        vec[u / 2]->Format(0, "%u", u);
    }
    // Inserting in the middle leaves 1, 3, ... 99, 98, ... 2, 0. Erasing keeps ten at either end,
    // and after "0" goes in at 3, the last three of 21 are "4", "2", "0".
    vec.Erase(10, 80);
    vec.Insert(3, 1, vec[19]);
    vec.ReduceCapacity(0);
    CVector<CString> vecTail;
    vec.Split(18, vecTail);
    EXPECT_EQ(vecTail, (CVector<CString>{"4", "2", "0"}));
    EXPECT_EQ(vec[3]->View(), "0");
}

TEST(CVector, HoldsElementsThatCanOnlyBeMoved)
{
    CVector<std::unique_ptr<int>> vec;
    vec.Append(std::make_unique<int>(2));
    vec.Append(std::make_unique<int>(1));
    vec.Sort([](const auto& rFirst, const auto& rSecond) { return *rFirst - *rSecond; });
    // The area has to grow while the source still lies in the old one; the move leaves null at 0.
    vec.Append(std::move(*vec[0]));
    EXPECT_EQ(*vec[0], nullptr);
    EXPECT_EQ(**vec[2], 1);
}

TEST(CVector, IsLessWhenAnyElementOfTheCommonPartIs)
{
    struct SCase
    {
        CVector<int> m_vecFirst;
        CVector<int> m_vecSecond;
        bool m_bLess;
    };
    // One smaller element at the same place is enough: {2, 1} is less than {1, 2} because of 1 <
    // 2. If there is none, the shorter vector is less, as {2} against {1, 0}.
    const SCase astCASES[] = {
        {{}, {}, false},     {{}, {1}, true},     {{1}, {}, false},       {{1}, {1, 0}, true},
        {{2}, {1, 0}, true}, {{1, 0}, {2}, true}, {{2, 1}, {1, 2}, true}, {{2, 2}, {1, 2}, false},
    };
    for (const SCase& rst : astCASES)
    {
        EXPECT_EQ(rst.m_vecFirst < rst.m_vecSecond, rst.m_bLess) << &rst - astCASES;
    }
}

TEST(CVector, DrawsItsAreaFromTheAllocatorThatItIsGiven)
{
    struct CCountingAllocator : CSubAllocator
    {
        void* Allocate(size_t uCount, size_t uBlockSize, void** ppLast) override
        {
            m_uBytes += uBlockSize;
            return m_bExhausted ? nullptr : CSubAllocator::Allocate(uCount, uBlockSize, ppLast);
        }
        void Free(void* pFirst, size_t uSize) override
        {
            m_uBytes -= uSize;
            CSubAllocator::Free(pFirst, uSize);
        }
        size_t m_uBytes = 0;
        bool m_bExhausted = false;
    } allocator;
    {
        CVector<CCounted> vec(&allocator);
        vec.Append(1);
        vec.Append(2);
        EXPECT_EQ(allocator.m_uBytes, 2 * sizeof(CCounted));

        allocator.m_bExhausted = true;
        EXPECT_EQ(vec.Append(3), resFE_OUT_OF_MEMORY);
        EXPECT_EQ(vec.Insert(0, 1, vec[1]), resFE_OUT_OF_MEMORY);
        EXPECT_EQ(vec, (CVector<CCounted>{1, 2}));
        // The allocator counts a request before it refuses it, so the two failures are taken out
        // again before the vector frees its area.
        allocator.m_uBytes = 2 * sizeof(CCounted);
    }
    EXPECT_EQ(allocator.m_uBytes, 0u);
}

TEST(CVector, TravelsThroughAMarshaler)
{
    CMarshaler marshaler;
    const CVector<CString> vecSent = {"one", "", "three"};
    marshaler << vecSent << CVector<uint16_t>{7, 8};

    CVector<CString> vecTexts = {"old"};
    CVector<uint16_t> vecNumbers;
    marshaler >> vecTexts >> vecNumbers;
    EXPECT_EQ(vecTexts, vecSent);
    EXPECT_EQ(vecNumbers, (CVector<uint16_t>{7, 8}));
    EXPECT_TRUE(marshaler.IsEmpty());
}
