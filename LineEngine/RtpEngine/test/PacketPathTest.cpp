/*
 * Tests the stages that RTP packets pass through: parsing, reordering, regrouping into other
 * lengths, payload type settings, statistics and the G.711 conversion. The table-driven tests make
 * a fresh object for each case, so no state leads from one case into the next. Both regroupers
 * share one driver, which feeds a packet, drains what is ready and compares the collected list
 * with the expected one. A further test chains parser, sequencer and unpacketizer over
 * pseudo-random packets and then checks that the packet pool is full again. The converter is
 * compared with Python, so that test needs python3 with audioop on the machine.
 */
#include "MediaTransport/testing/MediaBench.h"
#include "RtpEngine/CRtpPayloadConverter.h"
#include "RtpEngine/CRtpSession.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <numeric>
#include <random>

namespace JxTech
{

namespace
{

constexpr uint8_t uPCMU = 0;
constexpr uint8_t uG723 = 4;
constexpr uint8_t uNOISE = 13;
constexpr uint8_t uG729 = 18;
// Lies in the dynamic range, and no test here gives it an encoding.
constexpr uint8_t uUNKNOWN = 99;

// Its payload is the low bytes of its timestamps, counted up, unless the first byte is given.
struct SPiece
{
    uint8_t m_uType;
    uint32_t m_uTimestamp;
    unsigned m_uSize;
    bool m_bMarker = false;
    std::optional<uint8_t> m_uFirst{};

    // Compares m_uFirst too, so an expected piece has to leave it unset, as the collected ones do.
    bool operator==(const SPiece&) const = default;
};

std::ostream& operator<<(std::ostream& rStream, const SPiece& r)
{
    // Shows a failed piece as 0@160+80M, for example. Without int{} the type would be printed as a
    // character.
    return rStream << int{r.m_uType} << '@' << r.m_uTimestamp << '+' << r.m_uSize << (r.m_bMarker ? "M" : "");
}

struct SRegroupCase
{
    const char* m_pszName;
    uint16_t m_uPtimeMs;
    std::vector<SPiece> m_vecIn;
    std::vector<SPiece> m_vecOut;
};

Bytes Samples(const SPiece& rstPiece)
{
    Bytes payload(rstPiece.m_uSize);
    // The bytes wrap at 256. For PCMU, with one byte per timestamp unit, the pieces 0+80 and 80+80
    // hold 0..79 and 80..159, so joined they equal the piece 0+160.
    std::iota(payload.begin(), payload.end(), static_cast<uint8_t>(rstPiece.m_uTimestamp));
    if (rstPiece.m_uFirst)
    {
        // Needs a piece of at least one byte. For G.723.1 the low two bits of this byte give the
        // frame type: 0 is a frame of 24 bytes, 1 one of 20.
        payload[0] = *rstPiece.m_uFirst;
    }
    return payload;
}

template <typename TFeed>
void Check(const SRegroupCase& rstCase, CRtpRegrouper& rRegrouper, TFeed feed)
{
    SCOPED_TRACE(rstCase.m_pszName);
    std::vector<SPiece> vecOut;
    std::optional<uint16_t> uLast;
    for (const SPiece& rstIn : rstCase.m_vecIn)
    {
        // Each input has sequence number 7, so the consecutive numbers expected below must come
        // from the regrouper.
        auto pPacket = MakePacket(rstIn.m_uType, 7, rstIn.m_uTimestamp, Samples(rstIn));
        pPacket->SetMarker(rstIn.m_bMarker);
        feed(std::move(pPacket));
        // Drained after each input and not flushed at the end: what the regrouper still holds then
        // does not show up in the list.
        while (const auto pOut = rRegrouper.GetNextPacket())
        {
            vecOut.push_back({pOut->GetPayloadType(), pOut->GetTimestamp(), pOut->GetPayloadSize(), pOut->GetMarker()});
            // Only PCMU advances by one timestamp unit per byte; for the other types the pattern
            // would not continue across joined or split pieces.
            EXPECT_TRUE(pOut->GetPayloadType() != uPCMU || ToBytes(pOut->GetPayload()) == Samples(vecOut.back()));
            // The first number is free. The cast lets 0 follow 65535.
            EXPECT_TRUE(!uLast || pOut->GetSequence() == static_cast<uint16_t>(*uLast + 1));
            EXPECT_EQ(0x55AA55AAu, pOut->GetSsrc());
            uLast = pOut->GetSequence();
        }
    }
    EXPECT_EQ(rstCase.m_vecOut, vecOut);
}

} // namespace

TEST(CRtpPacketizer, MakesPacketsOfTheNegotiatedLength)
{
    // At 8 kHz, 20 ms are 160 bytes of PCMU or two G.729 frames of 10 bytes, each worth 80
    // timestamp units. In "silence frame", 30 bytes give 20 at once; the 10 left at 160 go out
    // with the 2 bytes of silence as 12. In "marker" and "new rate" the piece held back is
    // dropped, as it can't be joined with what follows. Of a split packet only the first part
    // keeps the marker.
    const SRegroupCase astCases[] = {
        {"joins", 20, {{uPCMU, 0, 80}, {uPCMU, 80, 80}}, {{uPCMU, 0, 160}}},
        {"splits", 10, {{uPCMU, 0, 240, true}}, {{uPCMU, 0, 80, true}, {uPCMU, 80, 80}, {uPCMU, 160, 80}}},
        {"both", 20, {{uPCMU, 0, 240}, {uPCMU, 240, 240}}, {{uPCMU, 0, 160}, {uPCMU, 160, 160}, {uPCMU, 320, 160}}},
        {"too long a time", 120, {{uPCMU, 0, 80}}, {{uPCMU, 0, 80}}},
        {"no whole frames", 25, {{uG729, 0, 20}}, {{uG729, 0, 10}, {uG729, 80, 10}}},
        {"silence frame", 20, {{uG729, 0, 30}, {uG729, 240, 2}}, {{uG729, 0, 20}, {uG729, 160, 12}}},
        {"no voice", 20, {{uPCMU, 0, 80}, {uNOISE, 80, 1}}, {{uPCMU, 0, 80}, {uNOISE, 80, 1}}},
        {"unknown type",
         20,
         {{uUNKNOWN, 0, 9}, {uPCMU, 0, 80}, {uUNKNOWN, 5, 9}},
         {{uUNKNOWN, 0, 9}, {uPCMU, 0, 80}, {uUNKNOWN, 5, 9}}},
        {"marker", 20, {{uPCMU, 0, 80}, {uPCMU, 800, 160, true}}, {{uPCMU, 800, 160, true}}},
        {"new rate",
         60,
         {{uG723, 0, 24, false, 0}, {uG723, 240, 20, false, 1}, {uG723, 480, 20, false, 1}},
         {{uG723, 240, 40}}}};
    const CRtpEncodingConfig config;
    for (const SRegroupCase& rstCase : astCases)
    {
        CRtpPacketizer packetizer(config);
        packetizer.ChangeSettings(eENCODING_NAME_MAX, rstCase.m_uPtimeMs);
        Check(rstCase, packetizer, [&](auto pPacket) { packetizer.Packetize(std::move(pPacket)); });
    }
}

TEST(CRtpUnpacketizer, MakesPacketsThatTheDspTakes)
{
    // The packet time is 0 as nothing reads it here. PCMU is cut at 240 bytes: 40, 40 and 240 come
    // out as 240 and 80, and each part of a split packet keeps the marker. A single G.729 frame
    // waits for its neighbour: in "gap" the one at 0 is dropped because 160 follows instead of 80,
    // and in "no voice" the noise packet displaces it. The last G.729 frame there is still waiting
    // at the end.
    const SRegroupCase astCases[] = {
        {"passes", 0, {{uPCMU, 0, 80}, {uPCMU, 80, 160}}, {{uPCMU, 0, 80}, {uPCMU, 80, 160}}},
        {"splits", 0, {{uPCMU, 0, 320, true}}, {{uPCMU, 0, 240, true}, {uPCMU, 240, 80, true}}},
        {"gathers", 0, {{uPCMU, 0, 40}, {uPCMU, 40, 40}, {uPCMU, 80, 240}}, {{uPCMU, 0, 240}, {uPCMU, 240, 80}}},
        {"pairs", 0, {{uG729, 0, 10}, {uG729, 80, 10}}, {{uG729, 0, 20}}},
        {"gap", 0, {{uG729, 0, 10}, {uG729, 160, 10}, {uG729, 240, 10}}, {{uG729, 160, 20}}},
        {"silence behind frames", 0, {{uG729, 0, 22}}, {{uG729, 0, 20}, {uG729, 160, 2}}},
        {"no voice", 0, {{uG729, 0, 10}, {uNOISE, 80, 1}, {uG729, 80, 10}}, {{uNOISE, 80, 1}}},
        {"frame by frame", 0, {{uG723, 0, 40, false, 1}}, {{uG723, 0, 20}, {uG723, 240, 20}}},
        {"reserved frame type", 0, {{uG723, 0, 24, false, 3}}, {}}};
    const CRtpEncodingConfig config;
    CAssertionCount assertions;
    for (const SRegroupCase& rstCase : astCases)
    {
        CRtpUnpacketizer unpacketizer(config);
        Check(rstCase, unpacketizer, [&](auto pPacket) { unpacketizer.Unpacketize(std::move(pPacket)); });
    }
    // Odd input has to be dropped quietly: the reserved frame type gives no packet, and no
    // assertion either.
    EXPECT_EQ(0u, assertions.Take());
}

TEST(CRtpSequencer, RestoresTheOrderWithinItsWindow)
{
    // A packet still waiting at the end is not in the expected list, such as 110 in "three up". In
    // "jump", 101 waits for 100 and is given up when 115 comes. In "new numbers", 10 to 13 are
    // dropped and 14, the fifth in a row, is taken as a new start. In "late ones between good
    // ones", 101 breaks the row, so 5 does not count as the fifth.
    const struct
    {
        const char* m_pszName;
        std::vector<uint16_t> m_vecIn;
        std::vector<uint16_t> m_vecOut;
    } astCases[] = {
        {"swapped", {100, 102, 101}, {100, 101, 102}},
        {"duplicate", {100, 102, 102, 101}, {100, 101, 102}},
        {"one lost", {99, 101, 102, 103, 104, 105, 106, 107, 108}, {99, 101, 102, 103, 104, 105, 106, 107, 108}},
        {"three up", {99, 101, 102, 103, 104, 110}, {99, 103, 104}},
        {"jump", {99, 101, 115, 116}, {99, 115, 116}},
        {"new numbers", {100, 10, 11, 12, 13, 14, 15}, {100, 14, 15}},
        {"late ones between good ones", {100, 1, 2, 3, 4, 101, 5, 102}, {100, 101, 102}},
        {"wrap", {30000, 60000, 65535, 1, 0}, {30000, 60000, 65535, 0, 1}}};
    for (const auto& [pszName, vecIn, vecExpected] : astCases)
    {
        CRtpSequencer sequencer;
        std::vector<uint16_t> vecOut;
        for (const uint16_t uSequence : vecIn)
        {
            sequencer.Resequence(MakePacket(uPCMU, uSequence, 0, {}));
            while (const auto pOut = sequencer.GetNextPacket())
            {
                vecOut.push_back(pOut->GetSequence());
            }
        }
        EXPECT_EQ(vecExpected, vecOut) << pszName;
    }
}

TEST(CRtpParser, FindsThePayload)
{
    const struct
    {
        uint8_t m_uFirst;
        uint8_t m_uType;
        unsigned m_uAfterFixedHeader;
        uint8_t m_uLast;
        bool m_bEncrypted;
        // The CSRC list and the padding come off what follows the fixed header: 0x82 has two
        // CSRCs, 28 - 8 = 20, and 0xA0 with a last byte of 4 leaves 20 - 4 = 16. If nothing is
        // left, as with 15 CSRCs in 60 bytes, the packet is refused.
        unsigned m_uPayloadSize; // 0: refused.
    } astCases[] = {{0x80, 0, 1, 0, false, 1},    {0x40, 0, 20, 0, false, 0},  {0x90, 0, 20, 0, false, 0},
                    {0x80, 127, 20, 0, false, 0}, {0x82, 0, 28, 0, false, 20}, {0x8F, 0, 60, 0, false, 0},
                    {0xA0, 0, 20, 4, false, 16},  {0xA0, 0, 20, 0, false, 0},  {0xA0, 0, 20, 20, false, 0},
                    {0xA0, 0, 20, 200, true, 20}};
    const CRtpEncodingConfig config;
    for (const auto& r : astCases)
    {
        const auto pPacket = MakePacket(r.m_uType, 1, 1, Bytes(r.m_uAfterFixedHeader, r.m_uLast));
        *pPacket->BeginHeader() = r.m_uFirst;
        const bool bParsed = CRtpParser(config).Parse(*pPacket, r.m_bEncrypted);
        EXPECT_EQ(r.m_uPayloadSize, bParsed ? pPacket->GetPayloadSize() : 0) << &r - astCases;
        // Padding is removed and its bit cleared in a plain packet. In an encrypted one the last
        // byte is not readable yet, so 200 is no error and the bit stays for later.
        EXPECT_TRUE(!bParsed || ((*pPacket->BeginHeader() & CRtpPacket::uPADDING) != 0) == r.m_bEncrypted);
    }
}

TEST(CRtpParser, WhateverPassesItIsSafeBehindIt)
{
    const CRtpEncodingConfig config;
    CAssertionCount assertions;
    {
        // These two live in an inner block, so that packets they still hold are back in the pool
        // before it is counted.
        CRtpSequencer sequencer;
        CRtpUnpacketizer unpacketizer(config);
        // The fixed seed gives the same series of numbers on each run.
        std::mt19937 random(1);
        for (uint16_t u = 0; u < 20000; ++u)
        {
            constexpr uint8_t auTYPES[] = {uPCMU, uG723, uG723, uG729, uG729, uNOISE};
            const auto uFill = static_cast<uint8_t>(random());
            // The type changes every 16 packets, long enough for frames to be gathered. The added
            // 0 to 2 makes duplicates, gaps and swapped numbers.
            auto pPacket = MakePacket(auTYPES[u / 16 % 6], u + random() % 3, random() % 4 * 80,
                                      Bytes(random() % (u % 2 ? 30 : 1013), uFill));
            *pPacket->BeginHeader() |= random() % 4 == 0 ? random() & 0x2F : 0;
            if (CRtpParser(config).Parse(*pPacket, false))
            {
                sequencer.Resequence(std::move(pPacket));
            }
            while (auto pInOrder = sequencer.GetNextPacket())
            {
                unpacketizer.Unpacketize(std::move(pInOrder));
                while (const auto pOut = unpacketizer.GetNextPacket())
                {
                    // The fixed header has 12 bytes and each CSRC 4, so a count of 3 means 24.
                    ASSERT_EQ(12u + 4 * (pOut->GetBytes()[0] & 0xF), pOut->GetHeaderSize());
                    ASSERT_TRUE(pOut->GetPayloadType() == uNOISE || pOut->GetPayloadSize() <= 240);
                }
            }
        }
    }
    EXPECT_EQ(0u, assertions.Take());
    EXPECT_EQ(uTEST_PACKETS, CRtpPacketPool::Instance()->GetFreeCount());
}

TEST(CRtpEncodingConfig, GivesEachDynamicTypeToOneEncoding)
{
    CRtpEncodingConfig config;
    // Dynamic types run from 96 to 127; the neighbours on both sides are refused.
    EXPECT_EQ(resFE_FAIL, config.SetDynamicPayloadType(eENCODING_NAME_G726_32, 95, eENCODING_MODE_SEND));
    EXPECT_EQ(resFE_FAIL, config.SetDynamicPayloadType(eENCODING_NAME_G726_32, 128, eENCODING_MODE_SEND));
    EXPECT_EQ(resS_OK, config.SetDynamicPayloadType(eENCODING_NAME_TELEPHONE_EVENT, 101, eENCODING_MODE_RECV));
    EXPECT_TRUE(config.GetPayloadTypesChanged(false));
    EXPECT_EQ(resS_OK, config.SetDynamicPayloadType(eENCODING_NAME_TELEPHONE_EVENT, 101, eENCODING_MODE_RECV));
    // The first query cleared the flag, and setting the same value again is no change.
    EXPECT_FALSE(config.GetPayloadTypesChanged(false));

    EXPECT_EQ(resFE_FAIL, config.SetDynamicPayloadType(eENCODING_NAME_G726_32, 101, eENCODING_MODE_SENDRECV));
    // The refusal came from the receiving direction, where 101 is taken. Sending must not have
    // been set halfway.
    EXPECT_EQ(eENCODING_NAME_MAX, config.GetEncodingName(101, eENCODING_MODE_SEND));
    EXPECT_EQ(resS_OK, config.SetDynamicPayloadType(eENCODING_NAME_G726_32, 101, eENCODING_MODE_SEND));
    EXPECT_TRUE(config.GetPayloadTypesChanged(true));
    EXPECT_FALSE(config.GetPayloadTypesChanged(true));

    config.EnableComfortNoiseTransport(false);
    EXPECT_EQ(eENCODING_NAME_MAX, config.GetEncodingName(uNOISE, eENCODING_MODE_RECV));
    EXPECT_EQ(eENCODING_NAME_MAX, config.GetEncodingName(uRTP_NO_PAYLOAD_TYPE, eENCODING_MODE_RECV));
}

TEST(CRtpStatistics, TellsLossFromJumpsAndDuplicates)
{
    const struct
    {
        std::vector<uint16_t> m_vecIn;
        uint32_t m_uReceived;
        int32_t m_nLost;
        uint32_t m_uHighest;
        uint8_t m_uFraction;
        uint64_t m_uMonitoredReceived;
        // The first packet only sets the base and is not counted. For 10, 11, 62 the numbers 11 to
        // 62 make 52 expected and 50 lost, a fraction of 50 * 256 / 52 = 246. A duplicate makes
        // the loss negative, and a wrap adds 0x10000 to the highest number. The monitored values
        // go their own way: a late packet does not take a loss back, a gap of 199 adds none, and
        // the restart at 5013 keeps the earlier counts.
        uint32_t m_uMonitoredLost;
    } astCases[] = {{{10}, 0, 0, 10, 0, 0, 0},
                    {{10, 20, 21}, 1, 0, 21, 0, 1, 0},
                    {{65534, 65535, 0, 1}, 3, 0, 0x10001, 0, 3, 0},
                    {{10, 11, 62}, 2, 50, 62, 246, 2, 50},
                    {{10, 11, 211}, 2, 199, 211, 253, 2, 0},
                    {{10, 11, 14, 12}, 3, 1, 14, 64, 3, 2},
                    {{10, 11, 11}, 2, -1, 11, 0, 2, 0},
                    {{10, 11, 13, 5013, 5014}, 1, 0, 5014, 0, 3, 1}};
    for (const auto& r : astCases)
    {
        SCOPED_TRACE(&r - astCases);
        CRtpStatistics statistics;
        for (const uint16_t uSequence : r.m_vecIn)
        {
            statistics.ProcessIncomingRtpPacket(*MakePacket(uPCMU, uSequence, 0, Bytes(10)), 0);
        }
        const IRtcpIntervalMgr::SRtcpInfo stInfo = statistics.TakeRtcpInfo(0);
        EXPECT_EQ(r.m_uReceived, stInfo.m_uPacketsReceived);
        EXPECT_EQ(r.m_nLost, stInfo.m_nPacketsLost);
        EXPECT_EQ(r.m_uHighest, stInfo.m_uExtendedHighestSeq);
        EXPECT_EQ(r.m_uFraction, stInfo.m_uFractionLost);
        // The call before began a new interval, and nothing has arrived since.
        EXPECT_EQ(0, statistics.TakeRtcpInfo(0).m_uFractionLost);
        CRtpMonitoredStatistics monitored;
        statistics.GetMonitoredStatistics(monitored);
        EXPECT_EQ(r.m_uMonitoredReceived, monitored.m_uPacketsReceived);
        EXPECT_EQ(10 * r.m_uMonitoredReceived, monitored.m_uOctetsReceived);
        EXPECT_EQ(r.m_uMonitoredLost, monitored.m_uPacketsLost);
    }
}

TEST(CRtpStatistics, MeasuresJitterAndKeepsTheSendersClock)
{
    CRtpStatistics statistics;
    for (uint16_t u = 0; u < 400; ++u)
    {
        // Each odd packet comes 10 ms late, so the transit time changes by 10 ms from packet to
        // packet and the smoothed jitter settles at 10.
        statistics.ProcessIncomingRtpPacket(*MakePacket(uPCMU, u, 160 * u, Bytes(160)), 20 * u + (u % 2) * 10);
    }
    EXPECT_NEAR(10, statistics.GetStatistics(0).m_uJitter, 1);

    statistics.ProcessOutgoingRtpPacket(*MakePacket(uPCMU, 77, 5000, Bytes(160)), 1000);
    EXPECT_EQ(77, statistics.GetSentPosition(3000)->m_uSequence);
    // The clock runs on from the last packet sent: 5000 + 2000 ms * 8 = 21000.
    EXPECT_EQ(21000u, statistics.GetSentPosition(3000)->m_uTimestamp);
}

TEST(CRtpPayloadConverter, AgreesWithPython)
{
    // Writes, for u-law and then A-law, the codes of all 65536 samples and the samples of all 256
    // codes, just as the struct below lays them out. Sample patterns count up from 0, so those
    // from 0x8000 on are the negative ones.
    FILE* pPython = popen(
        "python3 -W ignore -c 'import audioop as a, array, sys\n"
        "s, c = array.array(\"H\", range(65536)).tobytes(), bytes(range(256))\n"
        "n = lambda s: s if sys.byteorder == \"big\" else a.byteswap(s, 2)\n"
        "sys.stdout.buffer.write(a.lin2ulaw(s, 2) + n(a.ulaw2lin(c, 2)) + a.lin2alaw(s, 2) + n(a.alaw2lin(c, 2)))'",
        "r");
    struct
    {
        uint8_t m_auCodes[0x10000];
        uint16_t m_auSamples[0x100]; // In network byte order: Python may run on another processor.
    } astLaws[2];
    // Also fails if Python or its module is absent, since the output is then too short.
    ASSERT_EQ(1u, fread(astLaws, sizeof astLaws, 1, pPython));
    pclose(pPython);

    // Bit 16 picks the law and the low 16 bits are the sample: 0x18000 is A-law with -32768.
    for (unsigned u = 0; u < 0x20000; ++u)
    {
        const CRtpPayloadConverter& rLaw = u >> 16 == 0 ? CRtpPayloadConverter::Ulaw() : CRtpPayloadConverter::Alaw();
        ASSERT_EQ(astLaws[u >> 16].m_auCodes[u & 0xFFFF], rLaw.Encode(static_cast<int16_t>(u))) << u;
        ASSERT_EQ(static_cast<int16_t>(ntohs(astLaws[u >> 16].m_auSamples[u & 0xFF])),
                  rLaw.Decode(static_cast<uint8_t>(u)))
            << u;
    }
}

TEST(CRtpPayloadConverter, TranscodesToWithinOneStep)
{
    for (unsigned u = 0; u < 0x100; ++u)
    {
        const int nUlaw = ulaw2linear(u);
        const int nAlaw = alaw2linear(u);
        // The two laws have different levels, so the results are compared as linear samples. Steps
        // grow with the amplitude, and so does the tolerance: 16 near zero, 16 + 1338 = 1354 at
        // 32124.
        EXPECT_NEAR(nUlaw, alaw2linear(ulaw2alaw(u)), 16 + std::abs(nUlaw) / 24) << u;
        EXPECT_NEAR(nAlaw, ulaw2linear(alaw2ulaw(u)), 16 + std::abs(nAlaw) / 24) << u;
    }
}

} // namespace JxTech
