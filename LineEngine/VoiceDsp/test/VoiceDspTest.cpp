/*
 * Tests the host port, the channel counters, the RAM test and the voice thread without a board.
 * CRegisters imitates the host port over a map of words, which the tests inspect or change
 * directly; the RAM test reaches it through a played device. The thread tests run the real thread
 * and wait on a semaphore that a callback signals. What their callbacks record is static, because
 * lambdas that serve as plain function pointers cannot capture.
 */
#include "VoiceDsp/CDimThread.h"
#include "VoiceDsp/CDsp.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>
#include <map>
#include <thread>

namespace JxTech
{

namespace
{

using Memory = std::map<uint32_t, uint16_t>;

// At the byte offset 0x10 of the window, and read 0x40 higher.
class CRegisters final : public IDspRegisters
{
public:
    // Holds only a reference, so the map must outlive the port that owns these registers.
    explicit CRegisters(Memory& rMemory) : m_rMemory(rMemory) {}

    uint16_t Read(size_t uOffset) override
    {
        // 0x50 is the control register and 0x52 the data register that advances; any other offset
        // reads the present word and stays. A word not yet in the map reads as zero.
        return uOffset == 0x50 ? m_uControl : m_rMemory[uOffset == 0x52 ? m_uAddress++ : m_uAddress];
    }

    void Write(size_t uOffset, uint16_t uWord) override
    {
        if (uOffset == 0x10)
        {
            m_uControl = uWord;
        }
        else if (uOffset == 0x14)
        {
            // Control bit 0x20 sends the word to the upper half of the address, and the other half
            // is kept.
            m_uAddress = m_uControl & 0x20 ? (m_uAddress & 0xFFFF) | uWord << 16 : (m_uAddress & ~0xFFFF) | uWord;
        }
        else if (uOffset == 0x12)
        {
            m_rMemory[m_uAddress++] = uWord;
        }
    }

private:
    Memory& m_rMemory;
    uint16_t m_uControl = 0;
    uint32_t m_uAddress = 0;
};

} // namespace

TEST(CDspHostPort, BytesAtOddPlacesLeaveTheirNeighboursAlone)
{
    Memory memory{{0x10000, 0xAAAA}, {0x10001, 0xBBBB}, {0x10002, 0xCCCC}};
    CDspHostPort port;
    port.Attach(std::make_unique<CRegisters>(memory), 0x10, 0x40);

    const std::array<uint8_t, 4> auBytes{1, 2, 3, 4};
    // Byte 0x20001 is the low half of word 0x10000, so the address needs its upper half too. The 1
    // lands there, 2 and 3 fill the next word, and 4 takes the high half of the third.
    port.Write(0x20001, auBytes, false);
    EXPECT_EQ(memory, (Memory{{0x10000, 0xAA01}, {0x10001, 0x0203}, {0x10002, 0x04CC}}));

    std::array<uint8_t, 4> auRead{};
    port.Read(0x20001, auRead, false);
    EXPECT_EQ(auRead, auBytes);

    port.WriteWord(5, 0x1234);
    EXPECT_EQ(memory[5], 0x1234);
    // The port last stood near address 5, so this also shows that the upper half is set anew.
    EXPECT_EQ(port.ReadWord(0x10001), 0x0203);
}

TEST(CDsp, KeepsThreeChannelsInReserveAndRunsTwoConferences)
{
    // Each call has a DSP of its own, so the counts start from zero.
    const auto countReservations = [](bool bConference, bool bUseReserve) {
        CDsp dsp(0, 0);
        dsp.SetMaxEndPointCount(10);
        unsigned uCount = 0;
        for (; dsp.ReserveChannel(bConference, bUseReserve); ++uCount)
        {
        }
        // After the refusal, one freed channel must make room for one more.
        EXPECT_TRUE(dsp.FreeChannel(bConference) && dsp.ReserveChannel(bConference, bUseReserve));
        return uCount;
    };
    // With a limit of 10 the eighth ordinary call fails, as 7 + 3 reaches 10. The reserve opens
    // all ten, and conferences end at two however much is free.
    EXPECT_EQ(countReservations(false, false), 7u);
    EXPECT_EQ(countReservations(false, true), 10u);
    EXPECT_EQ(countReservations(true, true), 2u);
}

TEST(CDsp, TellsHowItsRamTestEnded)
{
    struct SDevice : IPlayedDevice
    {
        std::optional<ssize_t> Write(const void*, size_t uSize) override { return uSize; }
        // The base and the read offset for which CRegisters is laid out.
        std::optional<int> Control(unsigned long uRequest, void*) override { return uRequest == 7 ? 0x10 : 0x40; }
        std::unique_ptr<IDspRegisters> MapDspRegisters() override { return std::make_unique<CRegisters>(m_memory); }
        Memory m_memory;
    };
    const CBoardCopy board;
    const auto spDevice = std::make_shared<SDevice>();
    PlayDevice("/dev/dsp/dsp0", spDevice);

    CDsp dsp(0, 0);
    // Failing first on the same object also shows that it can be opened afterwards.
    EXPECT_TRUE(JxFailed(dsp.OpenDevice("/dev/dsp/dsp1"))); // A file that nobody plays has no registers.
    ASSERT_EQ(dsp.OpenDevice("/dev/dsp/dsp0"), resS_OK);
    for (const auto& [uWord, eResult] : {std::pair(0xC0C0, CDsp::eRAM_TEST_PASSED), {0x0BAD, CDsp::eRAM_TEST_FAILED}})
    {
        dsp.StartRamTest();
        // Plays the DSP's part: it checks the running mark and puts the verdict in its place, so
        // GetRamTestResult finds it at the first look.
        EXPECT_EQ(std::exchange(spDevice->m_memory[0xEEE0], uWord), 0x1234);
        EXPECT_EQ(dsp.GetRamTestResult(), eResult);
    }
    PlayDevice("/dev/dsp/dsp0", nullptr);
}

TEST(CDimThread, PollsTheDspsInsideTheMediaLockAndTheLinesAfterIt)
{
    static std::string strOrder;
    static CBinarySemaphore semTick(0);
    // Statics outlive the test, so a repeated run has to begin with an empty record.
    strOrder.clear();

    CDimThread thread;
    thread.RegisterCallBack([](void*) { strOrder += "line ", semTick.Signal(); }, nullptr);
    thread.SetDimPollFunction([](unsigned uMs) { strOrder += "dsp" + std::to_string(uMs) + " "; });
    // Several socket turns in a row count as one entry, since their number depends on how late the
    // thread is.
    const auto sockets = [](void*) { strOrder += strOrder.ends_with("sockets ") ? "" : "sockets "; };
    thread.SetOptimizationCallbacks(
        sockets, [](void*) { strOrder += "enter "; }, [](void*) { strOrder += "leave "; }, nullptr);
    thread.SetDimPollPeriod(5);
    thread.Activate("DimThread", 0, CThread::eNORMAL);
    ASSERT_TRUE(semTick.Wait(20000));
    // Once the thread has stopped, nothing else writes strOrder and it can be read.
    thread.Stop();
    // More ticks may have followed before the stop, so only the beginning is compared.
    EXPECT_TRUE(strOrder.starts_with("enter sockets dsp5 leave line ")) << strOrder;
}

TEST(CDimThread, GivesTheSocketsTheTurnsThatTheyHaveMissed)
{
    static std::atomic<unsigned> uTurns;
    static std::atomic<unsigned> uTicks;
    static CBinarySemaphore semSecondTick(0);
    uTurns = uTicks = 0;

    CDimThread thread;
    thread.SetOptimizationCallbacks([](void*) { ++uTurns; }, nullptr, nullptr, nullptr);
    const auto dawdle = [](void*) {
        // The first tick clears the count and then oversleeps; the second signals after the
        // sockets have had their turns.
        if (++uTicks == 1)
        {
            uTurns = 0;
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
        else if (uTicks == 2)
        {
            semSecondTick.Signal();
        }
    };
    thread.RegisterCallBack(dawdle, nullptr);
    thread.Activate("DimThread", 0, CThread::eNORMAL);
    ASSERT_TRUE(semSecondTick.Wait(20000));
    // 50 ms are five periods of 10 ms; a slower machine may only add to them.
    EXPECT_GE(uTurns, 5u);
}

} // namespace JxTech
