#include "PcmCapture/CPcmCaptureMgr.h"
#include "MediaTransport/testing/MediaBench.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

std::vector<uint16_t> g_vecStreamsAsked;

constexpr DIM_DIAG2_REQ_IF stDIAG{nullptr, nullptr, [](uint16_t, uint16_t, const DIM_DIAG_TRACE_CONFIG* pstConfig) {
                                      g_vecStreamsAsked.push_back(pstConfig->stream_type);
                                      return 0;
                                  }};

} // namespace

TEST(CPcmCaptureMgr, PacksSixBlocksAndLeavesAGapWhereOneIsLost)
{
    CRtpPacketPool::Instance()->Initialize(uTEST_PACKETS);
    for (const bool bIn : {true, false})
    {
        // The index is the one that leads to the host's port.
        CUdpPeer host;
        CPcmCaptureMgr capture(host.GetPort() - (bIn ? 5001 : 6001), &stDIAG);
        const auto send = [&](unsigned uFirst, unsigned uLast) {
            for (unsigned u = uFirst; u <= uLast; ++u)
            {
                const Bytes block(40, static_cast<uint8_t>(u));
                bIn ? capture.SendPcmIn(block, u) : capture.SendPcmOut(block, u);
            }
        };
        g_vecStreamsAsked.clear();
        capture.Start();
        ASSERT_TRUE(capture.Initialize(Loopback(0), ePCM_ENCODING_ULAW));
        send(0, 5);
        capture.Start();
        send(6, 12);
        capture.SetPcmEncoding(ePCM_ENCODING_ALAW);
        send(14, 24);
        capture.Stop();
        send(25, 29);

        for (const auto& [uType, uSequence] : {std::pair(0, 1), {8, 3}})
        {
            const auto pPacket = ToPacket(host.Receive());
            ASSERT_EQ(252u, pPacket->GetSize());
            EXPECT_EQ(uType, pPacket->GetPayloadType());
            EXPECT_EQ(uSequence, pPacket->GetSequence());
            EXPECT_EQ(6 * uSequence, pPacket->GetPayload().front());
            EXPECT_EQ(6 * uSequence + 5, pPacket->GetPayload().back());
        }
        EXPECT_FALSE(host.HasDatagram());
        EXPECT_EQ((std::vector<uint16_t>{3, 0}), g_vecStreamsAsked);
    }
    EXPECT_EQ(uTEST_PACKETS, CRtpPacketPool::Instance()->GetFreeCount());
}

} // namespace JxTech
