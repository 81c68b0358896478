/*
 * Plays ISDN ports from both sides: through the device files of a port, and through sockets that
 * stand for programs on its bus. Each test gets a fresh board, sets its ports by writing to their
 * files, lets the board work through Step or through Speak and Listen, and compares what has
 * arrived at each end. Ports 0 and 1 behave as the two ends of one cable, while port 2 meets only
 * programs.
 */
#include "platform/played/CPlayedBoard.h"
#include "platform/testing/CBoardCopy.h"

#include <fcntl.h>
#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

using TOctets = std::vector<uint8_t>;
using TMessages = std::vector<TOctets>;

// UP, ASK and DOWN differ in their last octet alone. The tests write ASK and expect UP or DOWN as
// the wire comes and goes.
const TOctets UP = {0x54, 0x4C, 0x51, 0, 0, 0, 0, 3};
const TOctets ASK = {0x54, 0x4C, 0x51, 0, 0, 0, 0, 4};
const TOctets DOWN = {0x54, 0x4C, 0x51, 0, 0, 0, 0, 5};
const TOctets SABME = {0x00, 0x01, 0x7F};
const TOctets UA = {0x00, 0x01, 0x73};

// Takes all that is waiting. The loop ends at an empty optional, not at a size of 0, so an empty
// message would still show up as an entry.
TMessages Read(CPacketSocket& rSocket)
{
    TMessages messages;
    uint8_t auBuffer[2000];
    while (const std::optional<size_t> uSize = rSocket.Receive(auBuffer))
    {
        messages.emplace_back(auBuffer, auBuffer + *uSize);
    }
    return messages;
}

// A failed ASSERT leaves only this helper, and the test goes on. A short write counts as a failure
// too.
void Write(const CPacketSocket& rDevice, const TOctets& rMessage)
{
    ASSERT_EQ(WriteDevice(rDevice.GetDescriptor(), rMessage.data(), rMessage.size()), std::ssize(rMessage));
}

void Set(int nPort, std::string_view text)
{
    const CPacketSocket file(OpenDevice(("/dev/isdn/bri-" + std::to_string(nPort)).c_str(), O_WRONLY));
    Write(file, {text.begin(), text.end()});
}

CPacketSocket Ask(int nPort)
{
    CPacketSocket device(OpenDevice(("/dev/isdn/d-" + std::to_string(nPort)).c_str(), O_RDWR | O_NONBLOCK));
    Write(device, ASK);
    return device;
}

class CPlayedIsdnPortTest : public testing::Test
{
protected:
    CPlayedIsdnPortTest()
    {
        // The board is built only after this file is in place, which is why it is an optional
        // filled in here.
        m_copy.Write("/dev/userport/userport0",
                     "bri[0].device=/dev/isdn/bri-0\nbri[1].device=/dev/isdn/bri-1\nbri[2].device=/dev/isdn/bri-2\n");
        m_board.emplace();
    }

    // Declared before the board, so that the board is destroyed while its files are still there.
    CBoardCopy m_copy;
    std::optional<CPlayedBoard> m_board;
};

} // namespace

TEST_F(CPlayedIsdnPortTest, KeepsEachSettingAsALineOfItsFile)
{
    for (const char* pszText : {"activation=off", "power_feeding=on", "activation=on"})
    {
        Set(0, pszText);
    }
    TDriverText mapFile = ReadDriverFile("/dev/isdn/bri-0");
    EXPECT_EQ(mapFile["type"], "bri");
    EXPECT_EQ(mapFile["activation"], "on");
    // Written as "power_feeding", but read back under another name.
    EXPECT_EQ(mapFile["power_feeding_state"], "on");
    EXPECT_EQ(mapFile.size(), 7u);
}

TEST_F(CPlayedIsdnPortTest, ReportsEachComingAndGoingOfTheCableOnce)
{
    CPacketSocket one = Ask(0), other = Ask(1);
    const auto expect = [&](const TMessages& rMessages) {
        m_board->Step();
        EXPECT_EQ(Read(one), rMessages);
        EXPECT_EQ(Read(other), rMessages);
    };
    Write(one, SABME);
    expect({}); // Two terminals.

    Set(0, "port_mode=NT");
    Write(other, ASK);
    // The port is asked for a second time, yet each side hears of the one change once.
    expect({UP});
    EXPECT_EQ(m_board->Do("Bri2 unplug"), "");
    Write(one, SABME);
    // The SABME sent into the unplugged cable does not reach the other side.
    expect({DOWN});
    m_board->Do("Bri2 plug");
    Set(0, "activation=off");
    Set(0, "activation=on");
    expect({UP, DOWN, UP});

    other = CPacketSocket();
    m_board->Step();
    other = Ask(1);
    // No Step follows the second Ask, so the news of the reopened device must be there without
    // one.
    EXPECT_EQ(Read(one), (TMessages{DOWN, UP}));
    EXPECT_EQ(Read(other), TMessages{UP});
}

TEST_F(CPlayedIsdnPortTest, CarriesFramesBetweenTheNetworkAndEachProgramOnItsBus)
{
    Set(2, "port_mode=NT");
    CPacketSocket network = Ask(2);
    CPacketSocket one = CPacketSocket::Connect("/dev/isdn/bri-2.te"),
                  other = CPacketSocket::Connect("/dev/isdn/bri-2.te");
    // Of these four only SABME gets through: a program cannot pass off a DOWN of its own, nor send
    // 1025 octets or none.
    for (const TOctets& rMessage : {DOWN, TOctets(1025), TOctets(), SABME})
    {
        one.Send(rMessage);
    }
    m_board->Step();
    m_board->Step();
    Write(network, UA);
    EXPECT_EQ(Read(network), (TMessages{UP, SABME}));
    // The other program hears the network, but not what its neighbour on the bus has sent.
    EXPECT_EQ(Read(other), TMessages{UA});

    // With a frame unread, and a last one under way.
    one.Send(SABME);
    one = CPacketSocket();
    other = CPacketSocket();
    m_board->Step();
    // The frame sent just before the socket closed still arrives, and ahead of the DOWN.
    EXPECT_EQ(Read(network), (TMessages{SABME, DOWN}));
}

TEST_F(CPlayedIsdnPortTest, JoinsTheBChannelsWhileTheWireIsActive)
{
    Set(0, "port_mode=NT");
    const CPacketSocket one = Ask(0), other = Ask(1);
    CPacketSocket speaker = CPacketSocket::Connect("/dev/isdn/bri-0.b2");

    // The first port sends on B2, and the program speaks to it there.
    TTimeSlots aSlots;
    const auto step = [&] {
        speaker.Send(TOctets(160, 1));
        m_board->GetPort("Bri1")->Speak(aSlots);
        m_board->GetPort("Bri2")->Speak(aSlots);
        aSlots[1].m_toLine.fill(0x0202);
        m_board->GetPort("Bri1")->Listen(aSlots);
        m_board->GetPort("Bri2")->Listen(aSlots);
        // 160 octets fill 80 words of 16 bits, so index 79 is the last word of a block, and two
        // octets of 1 read as 0x0101.
        return std::vector<int>{aSlots[0].m_fromLine[79], aSlots[1].m_fromLine[79], aSlots[2].m_fromLine[79],
                                aSlots[3].m_fromLine[79]};
    };
    step();
    // Slot 1 hears the program and slot 3 hears what the first port sends in slot 1. The first
    // step only sets things going, and its result is not looked at.
    EXPECT_EQ(step(), (std::vector{0, 0x0101, 0, 0x0202}));
    m_board->Do("Bri1 unplug");
    EXPECT_EQ(step(), (std::vector{0, 0, 0, 0}));
    EXPECT_EQ(Read(speaker), (TMessages{TOctets(160, 2), TOctets(160, 2), TOctets(160, 0)}));
}

} // namespace JxTech
