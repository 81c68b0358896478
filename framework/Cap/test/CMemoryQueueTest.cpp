/*
 * Checks that the queue hands records back in order, refuses what does not fit and forgets
 * cancelled steps. The two helpers wrap its protocol: Push reserves and PushFinalize publishes,
 * Pop shows the oldest record and PopFinalize releases it. The last test compares long random runs
 * with a std::deque.
 */
#include "Cap/CMemoryQueue.h"

#include <gtest/gtest.h>

#include <cstring>
#include <deque>
#include <random>
#include <string>

using namespace JxTech;

namespace
{

// Reserves uSpare bytes more than the text needs and finalizes with the real size, so a record may
// end up shorter than its reservation. Returns false, with nothing left open, when the queue has
// no room.
bool PushText(CMemoryQueue& rQueue, const std::string& rstrText, unsigned uSpare = 0)
{
    void* pRecord = rQueue.Push(static_cast<unsigned>(rstrText.size()) + uSpare);
    if (pRecord != nullptr)
    {
        std::memcpy(pRecord, rstrText.data(), rstrText.size());
        rQueue.PushFinalize(static_cast<unsigned>(rstrText.size()));
    }
    return pRecord != nullptr;
}

std::string PopText(CMemoryQueue& rQueue)
{
    unsigned uSize = 0;
    const void* pRecord = rQueue.Pop(&uSize);
    // The text is copied out before PopFinalize, after which the queue may reuse the memory.
    const std::string strText(static_cast<const char*>(pRecord), uSize);
    rQueue.PopFinalize();
    return strText;
}

TEST(CMemoryQueue, FillsUpToOneRecordBehindTheReader)
{
    CMemoryQueue queue;
    ASSERT_TRUE(queue.Initialize(64, 4));
    unsigned uSize = 0;
    EXPECT_EQ(queue.Pop(&uSize), nullptr);
    EXPECT_FALSE(PushText(queue, std::string(60, 'a')));
    EXPECT_TRUE(PushText(queue, std::string(56, 'a')));
    EXPECT_FALSE(PushText(queue, ""));
    EXPECT_EQ(PopText(queue).size(), 56u);

    // Empty with its positions in the middle, it still takes the largest record.
    EXPECT_TRUE(PushText(queue, std::string(56, 'b')));
    EXPECT_EQ(PopText(queue), std::string(56, 'b'));
    EXPECT_EQ(queue.Push(0xFFFFFFFF), nullptr);
    EXPECT_TRUE(queue.IsEmpty());
}

TEST(CMemoryQueue, CancelledStepsLeaveTheRecords)
{
    CMemoryQueue queue;
    ASSERT_TRUE(queue.Initialize(64, 4));
    PushText(queue, "one");
    ASSERT_NE(queue.Push(8), nullptr);
    queue.PushCancel();
    unsigned uSize = 0;
    ASSERT_NE(queue.Pop(&uSize), nullptr);
    queue.PopCancel();
    EXPECT_EQ(PopText(queue), "one");
    EXPECT_TRUE(queue.IsEmpty());
}

TEST(CMemoryQueue, KeepsRandomRecordsInOrder)
{
    for (unsigned uAlignment : {0u, 1u, 4u, 16u})
    {
        std::mt19937 random(uAlignment);
        CMemoryQueue queue;
        ASSERT_TRUE(queue.Initialize(1000, uAlignment));
        std::deque<std::string> model;
        for (unsigned u = 0; u < 50000; ++u)
        {
            const std::string strText(random() % 150, static_cast<char>('a' + u % 26));
            if (random() % 8 == 0 && queue.Push(random() % 150) != nullptr)
            {
                queue.PushCancel();
            }
            // A refusal means full: the oldest record goes, then the push is tried again. At most
            // 149 + 19 bytes are asked of 1000, so an empty queue has to accept.
            while (!PushText(queue, strText, random() % 20))
            {
                ASSERT_FALSE(model.empty());
                ASSERT_EQ(PopText(queue), model.front());
                model.pop_front();
            }
            model.push_back(strText);
            // About one pop for three pushes keeps the queue filling, so refusals recur.
            if (random() % 3 == 0)
            {
                ASSERT_EQ(PopText(queue), model.front());
                model.pop_front();
            }
        }
        while (!queue.IsEmpty())
        {
            ASSERT_EQ(PopText(queue), model.front());
            model.pop_front();
        }
        EXPECT_TRUE(model.empty());
    }
}

} // namespace
