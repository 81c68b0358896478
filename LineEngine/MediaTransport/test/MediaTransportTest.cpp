#include "Basic/FrameworkTraceNodes.h"
#include "Basic/test/CTraceLines.h"
#include "MediaTransport/CPollMediaSocket.h"
#include "MediaTransport/MediaStatistics.h"
#include "MediaTransport/testing/MediaBench.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CRtpPacketPool, RunsDryAndTracesEveryTwentiethMiss)
{
    CRtpPacketPool pool;
    pool.Initialize(2);
    void* pFirst = pool.AllocatePacket();
    ASSERT_NE(nullptr, pFirst);
    ASSERT_NE(nullptr, pool.AllocatePacket());

    CTraceLines lines;
    g_stAllTracesNode.m_bEnabled = true;
    g_stAllTracesNode.m_uLevels = uJX_TRACE_ALL_LEVELS;
    for (unsigned u = 1; u <= 21; ++u)
    {
        EXPECT_EQ(nullptr, pool.AllocatePacket());
        EXPECT_EQ(u <= 20 ? 1u : 2u, lines.Get().size());
    }
    pool.ReleasePacket(pFirst);
    EXPECT_EQ(pFirst, pool.AllocatePacket());
}

TEST(CRtpPacketPool, GrowsWhilePacketsAreOutAndNeverShrinks)
{
    CRtpPacketPool pool;
    pool.Initialize(2);
    void* pOut = pool.AllocatePacket();
    pool.Initialize(5);
    EXPECT_EQ(4u, pool.GetFreeCount());
    pool.ReleasePacket(pOut);
    pool.Initialize(1);
    EXPECT_EQ(5u, pool.GetFreeCount());
}

TEST(CRtpPacket, HasItsHeaderInWireOrderAndTakesNothingThatDoesNotFit)
{
    auto pPacket = MakePacket(8, 0x0102, 0x03040506, Bytes{0xAA}, 0x0708090A);
    pPacket->SetMarker(true);
    EXPECT_EQ((Bytes{0x80, 0x88, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 0xAA}), ToBytes(pPacket->GetBytes()));

    EXPECT_FALSE(pPacket->Append(Bytes(RTP_RAW_PACKET_SIZE - 12)));
    EXPECT_FALSE(pPacket->Assign(Bytes(RTP_RAW_PACKET_SIZE + 1)));
    EXPECT_EQ(13u, pPacket->GetSize());
    EXPECT_TRUE(pPacket->Assign(Bytes(4)));
    EXPECT_EQ(0u, pPacket->GetPayloadSize());

    pPacket.reset();
    EXPECT_EQ(uTEST_PACKETS, CRtpPacketPool::Instance()->GetFreeCount());
}

TEST(CPollMediaSocket, JoinsOneThreadAtATime)
{
    CHandTick first;
    CHandTick second;
    CPollMediaSocket::Instance()->Initialize(first);
    CPollMediaSocket::Instance()->Initialize(second);
    EXPECT_TRUE(first.HasCallbacks());
    EXPECT_FALSE(second.HasCallbacks());
    CPollMediaSocket::Instance()->Terminate();
    CPollMediaSocket::Instance()->Terminate();
    EXPECT_FALSE(first.HasCallbacks());
}

TEST(CRtpMonitoredStatistics, AddsUpAndKeepsTheMinimumThatExists)
{
    CRtpMonitoredStatistics total;
    EXPECT_EQ(0u, total.GetJitterMin());
    CRtpMonitoredStatistics call;
    call.m_uOctetsSent = 0xFFFFFFFF;
    call.m_uJitterMin = 3;
    call.m_uLatencyMax = 9;
    total.Summarize(call);
    total.Summarize(call);
    EXPECT_EQ(0x1FFFFFFFEu, total.m_uOctetsSent);
    EXPECT_EQ(3u, total.GetJitterMin());
    EXPECT_EQ(9u, total.m_uLatencyMax);

    total.SetDifferential(total, call);
    EXPECT_EQ(0xFFFFFFFFu, total.m_uOctetsSent);
}

} // namespace JxTech
