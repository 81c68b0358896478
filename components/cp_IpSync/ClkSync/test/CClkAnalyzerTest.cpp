/*
 * Feeds the analyzer with pairs of master and local timestamps and checks the corrections it
 * orders, its precision and jitter, and the file it saves. Load puts a file on the played board
 * and initializes the analyzer from it; Feed continues the two clocks from where they stood. Both
 * return what the recording world has noted meanwhile, so an empty string means that nothing was
 * corrected.
 */
#include "ClkSync/CClkAnalyzer.h"

#include "CRecordingWorld.h"
#include "Cap/ByteCursor.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

constexpr char szFILE[] = "/dev/clkSyncData";
constexpr uint64_t uSTEP_US = 2048000;

// The type of each argument decides how many bytes it takes, hence the explicit uint64_t and the u
// suffixes at the callers.
std::string Bytes(std::unsigned_integral auto... numbers)
{
    CBlob blob;
    (CByteWriter(blob).Write(numbers), ...);
    return std::string(blob.Span().begin(), blob.Span().end());
}

// Both streams have been exact for so many intervals.
std::string SavedFile(int32_t nAdjustmentPs, uint32_t uIntervals = 0, const std::string& rstrHost = "master")
{
    // The tests below rely on the offsets: 12 bytes of head, two tracks of 20 bytes each, the
    // length of the host at 52, the host at 56 and, with "master", the last two numbers at 62.
    const std::string strTrack = Bytes(uint64_t{125000000}, uIntervals * uSTEP_US, uIntervals);
    return Bytes(3u, 1u, uint32_t(nAdjustmentPs)) + strTrack + strTrack + Bytes(uint32_t(rstrHost.size())) + rstrHost +
           Bytes(40000u, 7u);
}

class CClkAnalyzerTest : public testing::Test, protected CRecordingWorld
{
protected:
    std::string Load(const std::string& rstrFile)
    {
        m_board.Write(szFILE, rstrFile);
        m_analyzer.Initialize(szFILE, "master");
        return Take();
    }
    std::string Feed(uint32_t uPairs, uint64_t uLocalStepUs)
    {
        while (uPairs-- > 0)
        {
            ++m_uSequence;
            // Master time follows from the sequence number, while local time adds up. A step above
            // uSTEP_US thus plays a local clock that is too fast and needs a negative correction.
            m_analyzer.UpdateData(true, m_uSequence * uSTEP_US, m_uSequence);
            m_analyzer.UpdateData(false, m_uLocalUs += uLocalStepUs, m_uSequence);
        }
        return Take();
    }

    CBoardCopy m_board;
    CClkAnalyzer m_analyzer{*this, *this};
    uint32_t m_uSequence = 0;
    uint64_t m_uLocalUs = 0;
};

} // namespace

TEST_F(CClkAnalyzerTest, CorrectsWithThe1501stPairAndRemembersIt)
{
    Load("");
    // 1500 pairs enclose 1499 intervals; the next pair completes the 1500 that a correction takes.
    EXPECT_EQ(Feed(1500, uSTEP_US + 16), "");
    EXPECT_EQ(m_analyzer.GetPrecision(), 40000u);
    EXPECT_EQ(m_analyzer.GetJitter(), 1u);
    // 16 us in 2048000 us, applied to 125000000, is 976.56.
    EXPECT_EQ(Feed(1, uSTEP_US + 16), "adjust -977, Drift");
    EXPECT_EQ(m_analyzer.GetPrecision(), 20000u);

    // Now as much too fast, after 93 intervals that count as right: 976.6 * 1500 / 1593 is 919.6.
    EXPECT_EQ(Feed(1500, uSTEP_US - 16), "");
    // The device is given the total and not the step: -977 and 919 back make -58.
    EXPECT_EQ(Feed(1, uSTEP_US - 16), "adjust -58, Drift");
    EXPECT_EQ(m_analyzer.GetPrecision(), 10000u);

    EXPECT_EQ(Load(m_board.Read(szFILE)), "adjust -58, Drift");
    EXPECT_TRUE(m_analyzer.ResetAllSyncData());
    EXPECT_EQ(m_board.Read(szFILE), "");
    EXPECT_EQ(m_analyzer.GetJitter(), 1000u);
}

TEST_F(CClkAnalyzerTest, IsNotMisledByLostLateAndRestartedSamples)
{
    m_analyzer.Initialize("", "master");
    Feed(700, uSTEP_US + 16);
    // A late sample: its sequence number has been used already, and its timestamp of 1 would spoil
    // the average if it counted.
    m_analyzer.UpdateData(true, 1, m_uSequence);
    // A hundred pairs are lost, but both clocks have gone on evenly, so the jitter must stay at 1.
    m_uSequence += 100;
    m_uLocalUs += 100 * (uSTEP_US + 16);
    EXPECT_EQ(Feed(60, uSTEP_US + 16), "");
    EXPECT_EQ(m_analyzer.GetJitter(), 1u);

    // The local clock starts again from 0. The intervals are counted anew from here, or the 760
    // pairs before would bring the correction sooner.
    m_uLocalUs = 0;
    EXPECT_EQ(Feed(1500, uSTEP_US + 16), "");
    EXPECT_EQ(Feed(1, uSTEP_US + 16), "adjust -976, Drift");
}

TEST_F(CClkAnalyzerTest, NeverGoesBeyondWhatTheChipCanDo)
{
    EXPECT_EQ(Load(SavedFile(-81000)), "adjust -81000, Drift");
    // The drift asks for 977 more, but -81977 would be out of range; a file with 81381 is refused
    // too.
    EXPECT_EQ(Feed(1600, uSTEP_US + 16), "");
}

TEST_F(CClkAnalyzerTest, SparesTheFlashWhileTheClockStaysRight)
{
    const std::string strFile = SavedFile(0);
    Load(strFile);
    // 2001 pairs enclose 2000 intervals, and only then is the file written without a correction.
    EXPECT_EQ(Feed(2000, uSTEP_US), "");
    EXPECT_EQ(m_board.Read(szFILE), strFile);
    EXPECT_EQ(Feed(1, uSTEP_US), "");
    EXPECT_NE(m_board.Read(szFILE), strFile);
}

TEST_F(CClkAnalyzerTest, StaysExactAfterYears)
{
    // 16 us * 1500 on 20 million intervals is a tenth of a picosecond.
    Load(SavedFile(0, 20'000'000));
    EXPECT_EQ(Feed(1501, uSTEP_US + 16), "");
    Feed(500, uSTEP_US + 16); // It is saved by now.
    // The average of the first track, right behind the head.
    const CBlob blobAverage(m_board.Read(szFILE).substr(12, 8).data(), 8);
    EXPECT_NEAR(CByteReader(blobAverage.Span()).Read<uint64_t>(), 125000000, 1);
    EXPECT_EQ(m_board.Read(szFILE).substr(62), Bytes(100u, 1u));
}

TEST_F(CClkAnalyzerTest, ReadsOlderFiles)
{
    // The second number as 0 goes with a file that ends after the host. Such files bring no
    // jitter, which then reads 999, against 1000 when there is no data at all.
    const std::string strPlain = SavedFile(5).replace(4, 4, Bytes(0u)).substr(0, 62);
    for (const std::string& rstrFile :
         {Bytes(1u, 5u) + std::string(88, 'x') + "master", Bytes(2u, 5u) + std::string(80, 'x') + "master", strPlain})
    {
        EXPECT_EQ(Load(rstrFile), "adjust 5, Drift");
        EXPECT_EQ(m_analyzer.GetJitter(), 999u);
    }
}

TEST_F(CClkAnalyzerTest, DropsAFileThatItCannotTrust)
{
    const std::string strGood = SavedFile(5);
    // INT32_MIN has no positive counterpart in 32 bits. The last host length plus the 56 bytes
    // before it is 2^32 + 5, which would wrap to 5 and seem to fit.
    std::vector<std::string> vecFiles = {SavedFile(5, 0, "other"),
                                         SavedFile(5, 0, ""),
                                         SavedFile(81381),
                                         SavedFile(INT32_MIN),
                                         SavedFile(5).replace(0, 4, Bytes(4u)),
                                         SavedFile(5).replace(52, 4, Bytes(UINT32_MAX - 50))};
    // Every cut from 5 to 69 of the 70 bytes. The one at 62 is refused as well, because the second
    // number still promises what follows the host.
    for (size_t uSize = 5; uSize < strGood.size(); ++uSize)
    {
        vecFiles.push_back(strGood.substr(0, uSize));
    }
    for (const std::string& rstrFile : vecFiles)
    {
        EXPECT_EQ(Load(rstrFile), "");
        EXPECT_EQ(m_analyzer.GetJitter(), 1000u);
        EXPECT_EQ(m_board.Read(szFILE), "");
    }
    // The whole file loads, so the cuts were what made the others fail, and a refused file does
    // not hinder a later one.
    EXPECT_EQ(Load(strGood), "adjust 5, Drift");
    EXPECT_EQ(m_analyzer.GetJitter(), 7u);
}

} // namespace JxTech
