// The layouts that the played DSP does not use.

#include "DimHostPort/CLayoutManager.h"

#include "DimOs/Spy.h"

#include <gtest/gtest.h>

namespace JxTech
{
namespace
{

using CWords = std::vector<uint16_t>;
using CBytes = std::vector<uint8_t>;

// Bytes keep the order of this machine, so the payloads of these tests repeat each byte.
const DIM_HW_IF stMEMORY{.hw_copy_dsp2mic = [](void* pMemory, void* pTo, uint32_t uOffset, uint32_t uCount,
                                               bool) { memcpy(pTo, static_cast<char*>(pMemory) + uOffset, uCount); },
                         .hw_copy_mic2dsp = [](void* pMemory, uint32_t uOffset, const void* pFrom, uint32_t uCount,
                                               bool) { memcpy(static_cast<char*>(pMemory) + uOffset, pFrom, uCount); }};

// Plays the DSP's memory and the receiver of a poll at once. The manager works on m_memory through
// stMEMORY, and what it delivers is collected in the vectors. Put and Get count in words, while
// the manager's offsets are in bytes.
class CLayouts : public testing::Test, public ILayoutResponse
{
protected:
    CLayouts() { XspySetLevel(SPY_ALL_KEYS, SPY_OFF); }

    bool lo_resp_recv_pkt_dsp(uint16_t, uint16_t, uint16_t uLength, IRecordReader& rPacket) override
    {
        // Refuses once m_uRoom packets are held, which lets a test stop a poll in the middle of a
        // record.
        if (m_vecPackets.size() == m_uRoom)
        {
            return false;
        }
        rPacket.ReadBytes(m_vecPackets.emplace_back(uLength));
        return true;
    }
    bool lo_resp_recv_msg_dsp(uint16_t, uint16_t, const SMessageHeader& rst, IRecordReader& rParameters) override
    {
        // The length counts five words ahead of the parameters, so a length of 7 leaves two to
        // read.
        rParameters.ReadWords(m_vecMessages.emplace_back(rst.m_uLength - uMESSAGE_HEADER_WORDS));
        return true;
    }
    void lo_resp_dpr_err(uint16_t, uint16_t, int nError) override { m_nError = nError; }

    bool Init(uint16_t uVersion) { return m_layout.dim_lo_mgr_init(*this, uVersion, 0, m_stLimits); }
    void Put(size_t uAt, const CWords& rWords) { std::ranges::copy(rWords, &m_memory[uAt]); }
    CWords Get(size_t uAt, size_t uWords) { return {&m_memory[uAt], &m_memory[uAt + uWords]}; }

    // One ring each way for everything, at 0x100 and 0x200.
    void Describe(uint16_t uAlignment)
    {
        // Seven words of header are followed by six for each of the two buffers, which makes the
        // 19 in the first word. Packets that are sent land in the second buffer, at 0x200.
        Put(0, {19, 0x100, 1, 1, 0, 0x40, uAlignment, 0, 0x8007, 0, 0x100, 0x80, 0, 0, 0x8007, 0, 0x200, 0x80, 0});
    }

    CWords m_memory = CWords(0x1000);
    CLayoutManager m_layout{0, 4, stMEMORY, m_memory.data(), false};
    SLayoutLimits m_stLimits;
    std::vector<CBytes> m_vecPackets;
    std::vector<CWords> m_vecMessages;
    size_t m_uRoom = SIZE_MAX;
    int m_nError = 0;
};

// The built-in layout has the mailbox to the DSP at word 0 and the one from it at word 0x40. The
// message taken leaves its id 99 as the status, so the second poll delivers nothing. The status
// 0x1234 is neither 0 nor 99, and after repeated reads it is reported as an error.
TEST_F(CLayouts, AMailboxHoldsOneMessageEachWay)
{
    ASSERT_TRUE(Init(uHPI_VERSION_LEGACY));
    ASSERT_TRUE(m_layout.dim_lo_mgr_check_space(uALL_CHANNELS, uCLASS_CONTROL, 14));
    m_layout.dim_lo_mgr_send_msg_dsp(uCLASS_CONTROL, {7, 1, 10, 3}, CWords{8, 9}, {});
    EXPECT_EQ(Get(0, 7), (CWords{0, 7, 1, 10, 3, 8, 9}));
    EXPECT_FALSE(m_layout.dim_lo_mgr_check_space(uALL_CHANNELS, uCLASS_CONTROL, 14));

    Put(0x40, {0, 7, 1, 99, 0, 5, 1});
    m_layout.dim_lo_mgr_poll(uCLASS_MESSAGES);
    m_layout.dim_lo_mgr_poll(uCLASS_MESSAGES);
    EXPECT_EQ(m_vecMessages, (std::vector<CWords>{{5, 1}}));
    EXPECT_EQ(m_memory[0x40], 99);
    EXPECT_EQ(m_nError, 0);

    m_memory[0x40] = 0x1234;
    m_layout.dim_lo_mgr_poll(uCLASS_MESSAGES);
    EXPECT_EQ(m_nError, nHPI_INCONSISTENT);
}

TEST_F(CLayouts, ARecordOfSeveralPacketsGoesOnWhereItWasRefused)
{
    ASSERT_TRUE(Init(uHPI_VERSION_LEGACY));
    // Word 0x480 is the DSP's write index and 0x481 the host's read index. The eight words behind
    // them are one record, with packets of 2 and 4 bytes.
    Put(0x480, {8, 0, 8, 1, 2, 2, 0x0101, 4, 0x0202, 0x0303});
    // The first poll takes one packet and is refused the second, the next poll takes only that
    // second one, and the third finds the ring empty. A packet delivered twice would show in
    // m_vecPackets.
    for (m_uRoom = 1; m_uRoom <= 3; ++m_uRoom)
    {
        m_layout.dim_lo_mgr_poll(uCLASS_PACKETS);
    }
    EXPECT_EQ(m_vecPackets, (std::vector{CBytes{1, 1}, CBytes{2, 2, 3, 3}}));
    EXPECT_EQ(m_memory[0x481], 8);
    EXPECT_EQ(m_nError, 0);
}

TEST_F(CLayouts, PaddingBeginsEachRecordOnAPairOfWords)
{
    // The first record is three words long. Without padding the second follows at 0x203, and with
    // it at 0x204.
    for (const auto& [uAlignment, uSecondRecord] : {std::pair{2, 0x203}, std::pair{0x104, 0x204}})
    {
        // Describe sets only the first 19 words, so records of the round before would otherwise
        // remain.
        std::ranges::fill(m_memory, 0);
        Describe(uAlignment);
        ASSERT_TRUE(Init(uHPI_VERSION_DESCRIBED));
        m_layout.dim_lo_mgr_send_pkt_dsp(0, CBytes{1, 1});
        m_layout.dim_lo_mgr_send_pkt_dsp(2, CBytes{2, 2});
        EXPECT_EQ(Get(uSecondRecord, 3), (CWords{6, 0x7803, 0x0202})) << uAlignment;
    }
}

TEST_F(CLayouts, ADescriptionThatCannotWorkIsRefused)
{
    // The word and its wrong value: size, version, buffers, alignment, kind and size of a buffer, classes.
    constexpr std::pair<size_t, uint16_t> astCASES[] = {{0, 65}, {1, 0x200}, {2, 7},  {3, 7},      {6, 3},
                                                        {7, 1},  {7, 9},     {11, 0}, {14, 0x8003}};
    for (const auto& [uWord, uValue] : astCASES)
    {
        // Writing the whole description again removes the wrong value of the case before, so each
        // case has just one.
        Describe(2);
        m_memory[uWord] = uValue;
        EXPECT_FALSE(Init(uHPI_VERSION_DESCRIBED)) << uWord;
    }
}

} // namespace
} // namespace JxTech
