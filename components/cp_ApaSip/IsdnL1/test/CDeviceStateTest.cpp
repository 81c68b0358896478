#include "IsdnL1/CDeviceState.h"
#include "IsdnBase/testing/CIsdnBench.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

namespace JxTech
{

namespace
{

constexpr char szASK[] = "54 4c 51 00 00 00 00 04";
constexpr char szUP[] = "54 4c 51 00 00 00 00 03";
constexpr char szDOWN[] = "54 4c 51 00 00 00 00 05";
constexpr char szWENT_DOWN[] = "MPH Deactivate Indication; PH Deactivate Indication";

class CDeviceStateTest : public testing::Test, public CIsdnBench, IIsdnPhMessage, IIsdnMPhMessage, IIsdnInterfaceEvent
{
protected:
    ~CDeviceStateTest() override { close(m_anPair[1]); }

    std::string Receive(const char* pszHex)
    {
        const std::vector<uint8_t> vecOctets = FromHex(pszHex);
        send(m_anPair[1], vecOctets.data(), vecOctets.size(), 0);
        m_layer.OnEventRecv(m_device);
        return TakeLog();
    }

    void Send(CLapdDlc dlc) { m_layer.DispatchPhMsg({&m_device, ePH_DATA_REQUEST, std::move(dlc)}); }

    std::string ReadLine()
    {
        uint8_t auFrame[16];
        return ToHex(
            {auFrame, static_cast<size_t>(std::max<ssize_t>(recv(m_anPair[1], auFrame, sizeof auFrame, 0), 0))});
    }

    int m_anPair[2];
    const int m_nOpened = socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_NONBLOCK, 0, m_anPair);
    CIsdnDevice m_device{m_anPair[0], MakeLine(false, false), this};
    CDeviceState m_layer{*this, *this, m_mux};

private:
    void SendPhMessage(CIsdnPhMessage message) override
    {
        const bool bData = message.m_ePrimitive == ePH_DATA_INDICATION;
        Log(bData ? ToHex(message.m_dlc.GetOctets()) : CIsdnPhMessage::ConvertPrimitiveToText(message.m_ePrimitive));
    }
    void SendMPhMessage(CIsdnMPhMessage message) override
    {
        Log(CIsdnMPhMessage::ConvertPrimitiveToText(message.m_ePrimitive));
    }
    void NotifyEvent(uint32_t uId, TArguments) override { Log(std::to_string(uId)); }
};

} // namespace

TEST_F(CDeviceStateTest, AsksForTheLineAfterItsDelayAndAgainWhenAFrameFindsItAsleep)
{
    m_layer.DispatchPhMsg({&m_device, ePH_ACTIVATE_REQUEST, {}, true});
    Wait(2999);
    EXPECT_EQ(ReadLine(), "");
    Wait(1);
    Send({1, 2, 3});
    EXPECT_EQ(ReadLine(), szASK);
    EXPECT_EQ(Wait(30000), szWENT_DOWN);

    Send({1, 2, 3});
    EXPECT_EQ(Receive(szUP), "MPH Activate Indication; PH Activate Indication");
    EXPECT_EQ(Wait(30000), "");
    Send({4, 5, 6});
    EXPECT_EQ(ReadLine(), szASK);
    EXPECT_EQ(ReadLine(), "04 05 06");
}

TEST_F(CDeviceStateTest, AsksAtOnceForALineThatRestsAndNowAndThenForADeadOne)
{
    Receive(szUP);
    EXPECT_EQ(Receive(szDOWN), szWENT_DOWN);
    EXPECT_EQ(ReadLine(), szASK);
    for (int nFailure = 0; nFailure < 3; ++nFailure)
    {
        EXPECT_EQ(Receive(szDOWN), szWENT_DOWN);
        Wait(2999);
        EXPECT_EQ(ReadLine(), "");
        Wait(1);
        EXPECT_EQ(ReadLine(), szASK);
    }
}

TEST_F(CDeviceStateTest, TellsFramesFromControlMessages)
{
    EXPECT_EQ(Receive("54 4c 51"), "54 4c 51");
    EXPECT_EQ(Receive("54 4c 51 00"), "");
    EXPECT_EQ(Receive("54 4c 51 00 00 00 00 07"), "185");
    EXPECT_EQ(Receive(szDOWN), szWENT_DOWN);
}

TEST_F(CDeviceStateTest, QueuesABoundedNumberOfFramesThatNoLaterOneOvertakes)
{
    Receive(szUP);
    while (!m_device.HasOutput())
    {
        Send({0});
    }
    while (!ReadLine().empty())
    {
    }
    for (uint8_t uFrame = 1; uFrame < 100; ++uFrame)
    {
        Send({uFrame});
    }
    m_layer.OnEventSent(m_device);
    for (uint8_t uFrame = 0; uFrame < CDeviceState::uMAX_WRITE_QUEUE; ++uFrame)
    {
        ASSERT_EQ(ReadLine(), ToHex({&uFrame, 1}));
    }
    EXPECT_EQ(ReadLine(), "");
}

TEST_F(CDeviceStateTest, ClosesADeviceThatHasEnded)
{
    Receive(szUP);
    m_layer.OnEventRecv(m_device);
    EXPECT_EQ(TakeLog(), "");

    shutdown(m_anPair[1], SHUT_RDWR);
    m_layer.OnEventRecv(m_device);
    EXPECT_EQ(TakeLog(), szWENT_DOWN);
    EXPECT_EQ(m_device.GetDescriptor(), -1);
}

} // namespace JxTech
