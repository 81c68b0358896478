/*
 * Checks the calls that stand between the code and its device files. Without a played device they
 * act on the plain file in the board copy; once PlayDevice has put an object in its place, that
 * object is asked first, and an empty optional from it passes the call on to the file. The tests
 * also cover duplicated and reused descriptors, a device that supplies its own descriptor, and
 * threads that put devices in place and take them away at the same time.
 */
#include "platform/Device.h"

#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <atomic>
#include <thread>
#include <vector>

using namespace JxTech;

namespace
{

constexpr const char* pszLED = "/dev/led/power";

// Refuses request 1, answers 2 and leaves the rest to the file. Swallows writes that start with '!'.
struct CPlayed : IPlayedDevice
{
    std::optional<ssize_t> Write(const void* pData, size_t uSize) override
    {
        ++m_uWrites;
        return *static_cast<const char*>(pData) == '!' ? std::optional<ssize_t>(uSize) : std::nullopt;
    }
    std::optional<int> Control(unsigned long uRequest, void* pArgument) override
    {
        switch (uRequest)
        {
        case 1:
            // A negative result reaches the caller of ControlDevice as -1, with the positive
            // number in errno.
            return -EBUSY;
        case 2:
            return static_cast<int>(reinterpret_cast<intptr_t>(pArgument)) + 1;
        default:
            return std::nullopt;
        }
    }
    std::unique_ptr<IDspRegisters> MapDspRegisters() override
    {
        // Ignores the index and counts up from the word last written, so after a 7 the reads give
        // 7 and then 8. That shows that the calls reach this object.
        struct CCounting : IDspRegisters
        {
            uint16_t Read(size_t) override { return m_uNext++; }
            void Write(size_t, uint16_t uWord) override { m_uNext = uWord; }
            uint16_t m_uNext = 0;
        };
        return std::make_unique<CCounting>();
    }

    // Atomic, because the test with many threads writes from four of them at once.
    std::atomic<uint32_t> m_uWrites = 0;
};

struct CDevice : testing::Test
{
    // Runs before m_board is destroyed, so no played device is left over for the next test.
    ~CDevice() override { PlayDevice(pszLED, nullptr); }

    CBoardCopy m_board;
};

} // namespace

TEST_F(CDevice, IsAPlainFileWhenNobodyPlaysIt)
{
    const int nFd = OpenDevice(pszLED, O_RDWR);
    ASSERT_GE(nFd, 0);
    EXPECT_EQ(WriteDevice(nFd, "state=on\n", 9), 9);
    EXPECT_EQ(ControlDevice(nFd, 0x10001), -1);
    EXPECT_EQ(errno, ENOTTY);
    EXPECT_EQ(MapDspRegisters(nFd), nullptr);
    close(nFd);
    EXPECT_EQ(m_board.Read(pszLED), "state=on\n");

    EXPECT_EQ(OpenDevice("/dev/none", O_RDWR), -1);
    EXPECT_EQ(errno, ENOENT);
}

TEST_F(CDevice, AsksThePlayedDeviceFirst)
{
    auto spPlayed = std::make_shared<CPlayed>();
    PlayDevice(pszLED, spPlayed);
    const int nFirst = OpenDevice(pszLED, O_RDWR);
    // The played device must still be found through the copy after the descriptor that OpenDevice
    // returned has been closed.
    const int nFd = dup(nFirst);
    close(nFirst);

    EXPECT_EQ(WriteDevice(nFd, "!", 1), 1);
    EXPECT_EQ(WriteDevice(nFd, "state=on\n", 9), 9);
    // Both writes were offered to the device, but only the one without '!' went on to the file.
    EXPECT_EQ(spPlayed->m_uWrites, 2u);
    EXPECT_EQ(m_board.Read(pszLED), "state=on\n");

    EXPECT_EQ(ControlDevice(nFd, 1), -1);
    EXPECT_EQ(errno, EBUSY);
    EXPECT_EQ(ControlDevice(nFd, 2, 41), 42);
    EXPECT_EQ(ControlDevice(nFd, 3), -1);
    EXPECT_EQ(errno, ENOTTY);

    const std::unique_ptr<IDspRegisters> upRegisters = MapDspRegisters(nFd);
    ASSERT_NE(upRegisters, nullptr);
    upRegisters->Write(4, 7);
    EXPECT_EQ(upRegisters->Read(2), 7);
    EXPECT_EQ(upRegisters->Read(2), 8);
    close(nFd);

    // The number is given out again: the next file under it has nothing to do with the device.
    const int nOther = open("/dev/null", O_WRONLY);
    // /dev/null takes the octet as well, so the result alone proves nothing; the count that stays
    // at 2 does.
    EXPECT_EQ(WriteDevice(nOther, "!", 1), 1);
    EXPECT_EQ(spPlayed->m_uWrites, 2u);
    close(nOther);
}

TEST_F(CDevice, CanDecideWhenItIsReadable)
{
    struct CPiped : IPlayedDevice
    {
        // The caller then polls the pipe in place of the file, so the device is readable just when
        // an octet lies in the pipe.
        std::optional<int> Open(int) override { return m_anPipe[0]; }
        int m_anPipe[2];
    };
    auto spPiped = std::make_shared<CPiped>();
    ASSERT_EQ(pipe(spPiped->m_anPipe), 0);
    PlayDevice("/dev/reset_button", spPiped);

    pollfd button = {OpenDevice("/dev/reset_button", O_RDONLY), POLLIN, 0};
    // With a timeout of 0 poll only looks and does not wait.
    EXPECT_EQ(poll(&button, 1, 0), 0);
    EXPECT_EQ(write(spPiped->m_anPipe[1], "x", 1), 1);
    EXPECT_EQ(poll(&button, 1, 0), 1);

    PlayDevice("/dev/reset_button", nullptr);
    close(button.fd);
    close(spPiped->m_anPipe[1]);
}

TEST_F(CDevice, ServesManyThreadsWhileDevicesComeAndGo)
{
    auto spPlayed = std::make_shared<CPlayed>();
    std::vector<std::thread> vecThreads;
    for (int i = 0; i < 4; ++i)
    {
        vecThreads.emplace_back([&] {
            for (int nRound = 0; nRound < 200; ++nRound)
            {
                const int nFd = OpenDevice(pszLED, O_RDWR);
                // Gives 1 whether the device swallows the octet or the plain file takes it, so it
                // holds however the threads interleave.
                EXPECT_EQ(WriteDevice(nFd, "!", 1), 1);
                close(nFd);
                // Even rounds put the device in place and odd ones take it away, mostly while
                // other threads are still using it.
                PlayDevice(pszLED, nRound % 2 == 0 ? spPlayed : nullptr);
            }
        });
    }
    for (std::thread& rThread : vecThreads)
    {
        rThread.join();
    }
}
