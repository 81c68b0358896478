/*
 * Checks the marshaler, a queue of bytes, and the pool that it comes from. Random insertions and
 * extractions are compared with plain strings, and copies must hold the same unread rest. Several
 * threads exchange marshalers through shared slots, and a small pool of its own shows the limit of
 * a locked pool. The marshaler tests run between InitializeCMarshaler and FinalizeCMarshaler.
 */
#include "Cap/CMarshaler.h"

#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <string>
#include <thread>
#include <vector>

using namespace JxTech;

namespace
{

class CMarshalerTest : public testing::Test
{
protected:
    // A fatal failure here keeps the test body from running without an initialized marshaler.
    void SetUp() override { ASSERT_EQ(InitializeCMarshaler(), resS_OK); }
    void TearDown() override { FinalizeCMarshaler(); }
};

TEST_F(CMarshalerTest, WhatGoesInFirstComesOutFirst)
{
    std::mt19937 random(5);
    for (unsigned uRound = 0; uRound < 200; ++uRound)
    {
        CMarshaler* pMarshaler = CPool<CMarshaler>::New();
        ASSERT_NE(pMarshaler, nullptr);
        std::string strIn;
        std::string strOut;
        for (unsigned u = 0; u < 50; ++u)
        {
            // Neighbouring parts differ in their letter, so bytes that come out in the wrong order
            // show.
            std::string strPart(random() % 100, static_cast<char>('a' + u % 26));
            pMarshaler->Insert(strPart.data(), strPart.size());
            strIn += strPart;
            // At most 59 bytes and never more than are unread: with 10 in and 4 out, the remainder
            // by 7 gives 0 to 6. The added 1 also avoids a remainder by zero.
            strPart.resize(random() % 60 % (strIn.size() - strOut.size() + 1));
            pMarshaler->Extract(strPart.data(), strPart.size());
            strOut += strPart;
            ASSERT_EQ(pMarshaler->GetUnreadSize(), strIn.size() - strOut.size());
        }

        CMarshaler copy(*pMarshaler);
        // The copy is already filled, so assigning must replace its content and not append to it.
        copy = *pMarshaler;
        // The original is emptied first, which must not take anything from the copy.
        for (CMarshaler* pRest : {pMarshaler, &copy})
        {
            std::string strRest(strIn.size() - strOut.size(), '\0');
            pRest->Extract(strRest.data(), strRest.size());
            EXPECT_EQ(strOut + strRest, strIn);
            EXPECT_TRUE(pRest->IsEmpty());
        }
        CPool<CMarshaler>::Delete(pMarshaler);
    }
}

TEST_F(CMarshalerTest, MissingBytesReadAsZero)
{
    CMarshaler marshaler;
    marshaler << 'a' << 'b';
    // Filled with 'x' so that zeros can only come from Extract.
    char ac[4] = {'x', 'x', 'x', 'x'};
    marshaler.Extract(ac, sizeof(ac));
    EXPECT_EQ(std::string_view(ac, 4), std::string_view("ab\0\0", 4));
    EXPECT_TRUE(marshaler.IsEmpty());
}

// Marshalers are made by one thread and given back by another.
TEST_F(CMarshalerTest, ThePoolServesManyThreads)
{
    constexpr unsigned uTHREADS = 4;
    constexpr unsigned uCOUNT = 20000;
    std::atomic<CMarshaler*> apSlots[16] = {};
    std::atomic<unsigned> uTaken{0};
    std::vector<std::thread> threads;
    for (unsigned u = 0; u < uTHREADS; ++u)
    {
        threads.emplace_back([&, u] {
            std::mt19937 random(u);
            for (unsigned v = 0; v < uCOUNT; ++v)
            {
                CMarshaler* pMarshaler = CPool<CMarshaler>::New();
                char ac[100] = {};
                pMarshaler->Insert(&v, sizeof(v));
                pMarshaler->Insert(ac, v % sizeof(ac));
                // The slot gives back what lay there, often from another thread, or null. Release
                // publishes the bytes just written, and acquire makes those of the received
                // marshaler visible.
                pMarshaler = apSlots[random() % 16].exchange(pMarshaler, std::memory_order_acq_rel);
                if (pMarshaler != nullptr)
                {
                    // Starts at a number that no thread sends, so a failed read is not counted.
                    unsigned uValue = uCOUNT;
                    *pMarshaler >> uValue;
                    // The number tells how many bytes follow it: 250 goes with 250 % 100 = 50.
                    uTaken += uValue < uCOUNT && pMarshaler->GetUnreadSize() == uValue % sizeof(ac);
                    // The filler was not read, so it is dropped before the marshaler goes back.
                    pMarshaler->Clear();
                    CPool<CMarshaler>::Delete(pMarshaler);
                }
            }
        });
    }
    for (std::thread& rThread : threads)
    {
        rThread.join();
    }
    // The threads have ended, so whatever still lies in the slots was taken by nobody and is given
    // back here.
    unsigned uLeft = 0;
    for (std::atomic<CMarshaler*>& rpSlot : apSlots)
    {
        if (CMarshaler* pMarshaler = rpSlot.load())
        {
            ++uLeft;
            pMarshaler->Clear();
            CPool<CMarshaler>::Delete(pMarshaler);
        }
    }
    // Every marshaler was either taken intact or left over, 80000 together; a lost or damaged one
    // lowers the sum.
    EXPECT_EQ(uTaken + uLeft, uTHREADS * uCOUNT);
}

TEST(CPool, ALockedPoolDoesNotGrow)
{
    using Pool = CPool<char[40]>;
    // Room for two blocks and no more, so the third request answers null.
    Pool::Initialize(2, 2);
    void* pFirst = Pool::Allocate();
    void* pSecond = Pool::Allocate();
    EXPECT_NE(pFirst, nullptr);
    EXPECT_NE(pSecond, nullptr);
    EXPECT_EQ(Pool::Allocate(), nullptr);
    Pool::Deallocate(pFirst);
    // What one thread gives back another may take.
    std::thread([&] { pFirst = Pool::Allocate(); }).join();
    // The one block that was returned is taken by the other thread, and the pool is exhausted
    // again.
    EXPECT_NE(pFirst, nullptr);
    EXPECT_EQ(Pool::Allocate(), nullptr);
    // Both blocks go back before the pool is taken down.
    Pool::Deallocate(pFirst);
    Pool::Deallocate(pSecond);
    Pool::Uninitialize();
}

} // namespace
