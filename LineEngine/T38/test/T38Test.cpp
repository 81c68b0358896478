#include "Crypto/test/Hex.h"
#include "MediaTransport/CPollMediaSocket.h"
#include "MediaTransport/testing/MediaBench.h"
#include "T38/CASN1Handler.h"
#include "T38/CT38.h"
#include "T38/CT38Connection.h"

#include <gtest/gtest.h>
#include <thread>

namespace JxTech
{

namespace
{

class CT38ConnectionTest : public testing::Test, public IT38IncomingPacket
{
protected:
    CT38ConnectionTest()
    {
        CPollMediaSocket::Instance()->Initialize(m_tick);
        m_rFax.Initialize(this, 0, 0, 2);
    }

    ~CT38ConnectionTest() override
    {
        m_rFax.Terminate();
        CPollMediaSocket::Instance()->Terminate();
        EXPECT_EQ(0u, m_assertions.Take());
    }

    void ProcessIncomingPacket(uint16_t uChannelId, uint32_t uSessionId, std::span<const uint8_t> datagram,
                               bool bFromPeer) override
    {
        m_bFromPeer = bFromPeer;
        EXPECT_EQ(2, uChannelId);
        EXPECT_EQ(9u, uSessionId);
        m_vecHeard.push_back(ToBytes(datagram));
    }

    static CRtpLocalConnectionDescriptor In(EConnectionMode eMode)
    {
        CRtpLocalConnectionDescriptor descriptor;
        descriptor.m_eMode = eMode;
        return descriptor;
    }

    // The base port and the channel make port 0, for the kernel to choose one.
    JxResult Open(const CSocketAddr& rPeer, uint16_t uDepth = 0)
    {
        m_local.Reset();
        m_rFax.SetBasePort(0x10000 - 2);
        return m_rFax.OpenSession(2, 9, rPeer, In(MODE_SEND_RECV), m_local, uDepth);
    }

    void Send(uint8_t uIfp, IT38OutgoingPacket::ET38FrameType eType, unsigned uDuplicates = 0)
    {
        m_rFax.ProcessOutgoingPacket(2, 0, {&uIfp, 1}, uDuplicates, eType);
    }

    // Firewalls let in only who has been sent something, be it nothing.
    bool OpensTheWay() { return m_peer.HasDatagram(nPATIENCE_MS) && m_peer.Receive().empty(); }

    bool m_bFromPeer = false; // What was heard last.
    CAssertionCount m_assertions;
    CHandTick m_tick;
    CT38Connection& m_rFax = *CT38Connection::Instance();
    CUdpPeer m_peer;
    CSocketAddr m_local;
    CRtpConnectionStatistics m_statistics;
    std::vector<Bytes> m_vecHeard;
};

} // namespace

TEST(CASN1Handler, TakesTheFewestBitsThatTheRangeAllows)
{
    constexpr int32_t nNO_LOWER = CASN1Handler::nNO_LOWER_BOUND;
    constexpr int32_t nNO_UPPER = CASN1Handler::nNO_UPPER_BOUND;
    const struct
    {
        int32_t m_nValue;
        int32_t m_nLower;
        int32_t m_nUpper;
        const char* m_pszAfterOneBit;
    } astCases[] = {{5, 5, 5, "80"},
                    {1, 0, 1, "c0"},
                    {7, 2, 9, "d0"},
                    {254, 0, 254, "ff00"},
                    {1, 0, 255, "8001"},
                    {1, 0, 256, "800001"},
                    {256, 0, 65536, "a00100"},
                    {300, 44, nNO_UPPER, "80020100"},
                    {127, nNO_LOWER, 0, "80017f"},
                    {128, nNO_LOWER, 0, "80020080"},
                    {-129, nNO_LOWER, 0, "8002ff7f"}};
    for (const auto& [nValue, nLower, nUpper, pszExpected] : astCases)
    {
        CBlob blob;
        CASN1Handler::EncodeInteger(blob, 1, 0, 1);
        CASN1Handler::EncodeInteger(blob, nValue, nLower, nUpper);
        EXPECT_EQ(pszExpected, ToHex(blob));
    }

    CBlob blob;
    CASN1Handler::EncodeOctetString(blob, Bytes{0xFF}, 0, 3);
    CASN1Handler::EncodeInteger(blob, 0, 0, 1);
    CASN1Handler::EncodeOctetString(blob, Bytes{0xFF, 0xEE}, 1, 1);
    CASN1Handler::EncodeOctetString(blob, Bytes{1, 2, 3}, 3, 3);
    EXPECT_EQ("40ff7f80010203", ToHex(blob));
}

TEST(CT38, RepeatsTheLastPacketsNewestFirst)
{
    CT38 t38;
    ASSERT_EQ(resS_OK, t38.StartRedundancySession(3));
    EXPECT_EQ(resFE_T38_ALREADY_STARTED, t38.StartRedundancySession(1));
    EXPECT_EQ("0000030102030000", ToHex(t38.CreateOutgoingPacket(Bytes{1, 2, 3})));
    EXPECT_EQ("00010104000103010203", ToHex(t38.CreateOutgoingPacket(Bytes{4})));
    t38.CreateOutgoingPacket(Bytes{5});
    t38.CreateOutgoingPacket(Bytes{6, 6});
    EXPECT_EQ("000401070003020606"
              "01050104",
              ToHex(t38.CreateOutgoingPacket(Bytes{7})));

    ASSERT_EQ(resS_OK, t38.StopSession());
    EXPECT_EQ(resFE_T38_NOT_STARTED, t38.StopSession());
    ASSERT_EQ(resS_OK, t38.StartRedundancySession(0));
    for (unsigned u = 0; u < 0x10100; ++u)
    {
        const uint8_t uSize = u % 131;
        Bytes expected{static_cast<uint8_t>(u >> 8), static_cast<uint8_t>(u), 0x80};
        expected.resize(uSize < 128 ? 2 : 3);
        expected.push_back(uSize);
        expected.resize(expected.size() + uSize, 0xFF);
        expected.insert(expected.end(), {0, 0});
        ASSERT_EQ(expected, ToBytes(t38.CreateOutgoingPacket(Bytes(uSize, 0xFF)).Span())) << u;
    }
}

TEST_F(CT38ConnectionTest, SendsAndRepeatsByTheTypeOfTheFrame)
{
    Send(1, CT38Connection::eFRAME_ORDINARY);
    ASSERT_EQ(resS_OK, Open(m_peer.GetAddress()));
    ASSERT_TRUE(OpensTheWay());
    m_rFax.RepeatOutgoingPacket(2);
    Send(2, CT38Connection::eFRAME_INITIAL);
    Send(3, CT38Connection::eFRAME_INITIAL);
    m_rFax.RepeatOutgoingPacket(2);
    Send(4, CT38Connection::eFRAME_NOT_REPEATED);
    m_rFax.RepeatOutgoingPacket(2);
    Send(5, CT38Connection::eFRAME_FINAL, 2);
    for (const auto& [uSequence, uIfp] : {std::pair<uint8_t, uint8_t>(0, 2), {0, 2}, {1, 4}, {2, 5}, {2, 5}, {2, 5}})
    {
        EXPECT_EQ((Bytes{0, uSequence, 1, uIfp, 0, 0}), m_peer.Receive());
    }

    m_peer.Send(m_local.GetPort(), Bytes(5000, 1));
    m_peer.Send(m_local.GetPort(), Bytes(1, 1));
    ASSERT_TRUE(m_tick.TickUntil([&] { return m_vecHeard.size() == 2; }));
    EXPECT_EQ(Bytes(4096, 1), m_vecHeard[0]);

    ASSERT_EQ(resS_OK, m_rFax.CloseSession(2, 9, m_statistics));
    EXPECT_EQ(6u, m_statistics.m_uPacketsSent);
    EXPECT_EQ(4097u, m_statistics.m_uOctetsReceived);
    m_rFax.RepeatOutgoingPacket(2);
    EXPECT_FALSE(m_peer.HasDatagram());
}

TEST_F(CT38ConnectionTest, SendsOnlyOnceItHasAPeer)
{
    ASSERT_EQ(resS_OK, Open(Loopback(0)));
    Send(1, CT38Connection::eFRAME_ORDINARY);
    EXPECT_EQ(resFE_FAIL, m_rFax.ModifySession(2, 8, m_peer.GetAddress(), In(MODE_SEND_ONLY)));
    ASSERT_EQ(resS_OK, m_rFax.ModifySession(2, 9, m_peer.GetAddress(), In(MODE_SEND_ONLY)));
    ASSERT_TRUE(OpensTheWay());
    Send(2, CT38Connection::eFRAME_ORDINARY);
    EXPECT_EQ((Bytes{0, 0, 1, 2, 0, 0}), m_peer.Receive());

    ASSERT_EQ(resS_OK, m_rFax.ModifySession(2, 9, m_peer.GetAddress(), In(MODE_NETWORK_LOOPBACK)));
    m_peer.Send(m_local.GetPort(), Bytes{7, 7});
    ASSERT_TRUE(m_tick.TickUntil([&] { return m_peer.HasDatagram(); }));
    EXPECT_EQ((Bytes{7, 7}), m_peer.Receive());
    EXPECT_TRUE(m_vecHeard.empty());
}

TEST_F(CT38ConnectionTest, HearsAnotherAddressOnlyWhenItCanBeThePeer)
{
    CUdpPeer other;
    const struct
    {
        CUdpPeer& m_rSender;
        Bytes m_datagram;
        bool m_bHeard;
    } astCases[] = {{other, {0, 0, 1, 6, 0}, false},
                    {other, {0, 0, 1, 6, 0, 2, 1, 5}, false},
                    {other, {0, 0, 1, 6, 7, 0}, false},
                    {other, {9, 0, 1, 6, 0, 1, 1, 5}, true},
                    {other, {9, 1, 1, 6, 0x80, 1, 3, 1, 2, 5, 5}, true},
                    {m_peer, {0xFF, 0xFF, 1, 6, 0, 0}, true},
                    {other, {9, 2, 1, 6, 0, 0}, false},
                    {other, {0, 1, 1, 6, 0, 0}, true}};
    ASSERT_EQ(resS_OK, Open(m_peer.GetAddress()));
    std::vector<Bytes> vecExpected;
    for (const auto& [rSender, datagram, bHeard] : astCases)
    {
        rSender.Send(m_local.GetPort(), datagram);
        if (bHeard)
        {
            vecExpected.push_back(datagram);
            ASSERT_TRUE(m_tick.TickUntil([&] { return m_vecHeard.size() >= vecExpected.size(); }));
            EXPECT_EQ(&rSender == &m_peer, m_bFromPeer);
        }
    }
    EXPECT_EQ(vecExpected, m_vecHeard);
}

TEST_F(CT38ConnectionTest, RefusesWhatCannotBeOpened)
{
    m_rFax.SetBasePort(m_peer.GetPort() - 2);
    EXPECT_TRUE(JxFailed(m_rFax.OpenSession(2, 9, m_peer.GetAddress(), In(MODE_SEND_RECV), m_local, 3)));
    ASSERT_EQ(resS_OK, Open(m_peer.GetAddress()));
    EXPECT_EQ(resFE_FAIL, Open(m_peer.GetAddress()));
    EXPECT_EQ(0u, m_assertions.Take());

    EXPECT_EQ(resFE_FAIL, m_rFax.OpenSession(3, 9, m_peer.GetAddress(), In(MODE_SEND_RECV), m_local, 3));
    EXPECT_EQ(resFE_FAIL, m_rFax.CloseSession(2, 8, m_statistics));
    m_rFax.RepeatOutgoingPacket(0);
    EXPECT_EQ(3u, m_assertions.Take());
    EXPECT_EQ(resS_OK, m_rFax.CloseSession(2, 9, m_statistics));
}

TEST_F(CT38ConnectionTest, AKeepAliveMayMeetTheHangUp)
{
    const std::jthread lineEngine([&](std::stop_token stop) {
        while (!stop.stop_requested())
        {
            m_rFax.RepeatOutgoingPacket(2);
            std::this_thread::yield();
        }
    });
    for (unsigned u = 0; u < 300; ++u)
    {
        ASSERT_EQ(resS_OK, Open(m_peer.GetAddress(), 3));
        Send(1, CT38Connection::eFRAME_ORDINARY);
        ASSERT_EQ(resS_OK, m_rFax.CloseSession(2, 9, m_statistics));
    }
}

} // namespace JxTech
