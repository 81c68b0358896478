/*
 * Runs the engine with its thread against a played device and against peers on loopback UDP
 * sockets. What the engine orders from the device arrives as text on a packet socket, where
 * ReadCommands collects it, and the datagrams arrive at a CPeer. Waiting for one of these is also
 * how a test keeps step with the engine's thread. The fixture itself serves as the manager and
 * records what the operator would hear.
 */
#include "ClkSync/CClkSyncEngine.h"

#include "CRecordingWorld.h"
#include "Cap/ByteCursor.h"
#include "platform/Root.h"
#include "platform/played/CPacketSocket.h"
#include "platform/played/CPlayedSyncDevice.h"
#include "platform/testing/CBoardCopy.h"
#include "platform/testing/COwnNetwork.h"
#include "testing/CRunner.h"

#include <future>
#include <gtest/gtest.h>
#include <poll.h>
#include <random>

namespace JxTech
{

using enum CClkSyncPacket::EType;

namespace
{

constexpr char szDEVICE[] = "/dev/ipsync0";
constexpr uint16_t uPEER_PORT = 6000;

// Made before main, so it is in place before a fixture opens its sockets or creates an engine.
const COwnNetwork ms_network;

bool WaitReadable(int nFd)
{
    pollfd stWanted{nFd, POLLIN, 0};
    // A timeout gives 0 and an error -1, so both count as not readable.
    return poll(&stWanted, 1, uPATIENCE_MS) == 1;
}

// Another unit.
class CPeer
{
public:
    explicit CPeer(uint16_t uPort)
    {
        // The port is fixed, because the engine tells its peers apart by address and port.
        const CSocketAddr address(CSocketAddr::eINET_LOOPBACK, uPort);
        m_socket.Create(CSocketAddr::eINET);
        m_socket.Bind(&address);
    }

    void Send(std::span<const uint8_t> datagram)
    {
        const CSocketAddr engine(CSocketAddr::eINET_LOOPBACK, CClkSyncEngine::uDEFAULT_PORT);
        unsigned uSent = 0;
        m_socket.SendTo(datagram.data(), datagram.size(), &uSent, &engine);
    }
    void Send(CClkSyncPacket::EType eType) { Send(CClkSyncPacket{eType}.ToBlob().Span()); }

    // If nothing arrives in time, this answers with the type of an untouched packet instead of
    // blocking the test.
    CClkSyncPacket::EType Receive()
    {
        uint8_t auDatagram[100];
        unsigned uSize = 0;
        CClkSyncPacket packet;
        if (WaitReadable(m_socket.GetHandle()) && JxSucceeded(m_socket.Recv(auDatagram, sizeof auDatagram, &uSize)))
        {
            packet.FromBlob({auDatagram, uSize});
        }
        return packet.m_eType;
    }

    // Of every kind, and of none.
    void SendMutated(unsigned uCount)
    {
        while (uCount-- > 0)
        {
            // Starts from a well-formed shape: a fourth byte from 0 to 10, and six bytes behind
            // byte 19, which holds 6. Up to three bytes are then overwritten, and about half of
            // the datagrams get a random size from 1 to 150.
            std::vector<uint8_t> vec = {'T', 'L', 'Q', static_cast<uint8_t>(m_random() % 11)};
            vec.resize(26);
            vec[15] = 1;
            vec[19] = 6;
            for (unsigned u = m_random() % 4; u > 0; --u)
            {
                vec[m_random() % vec.size()] = m_random();
            }
            vec.resize(m_random() % 2 == 0 ? vec.size() : 1 + m_random() % 150);
            Send(vec);
        }
    }

private:
    CUdpSocket m_socket;
    // Has the default seed, so each run sends the same sequence.
    std::minstd_rand m_random;
};

class CClkSyncEngineTest : public testing::Test, protected CRecordingWorld
{
protected:
    void SetUp() override
    {
        if (!ms_network.IsEntered())
        {
            GTEST_SKIP() << "no network of its own";
        }
        // With this node present the engine does not load the driver.
        m_board.Write("/dev/ipsync", "");
        PlayDevice(szDEVICE, std::make_shared<CPlayedSyncDevice>(szDEVICE));
        m_oPeer.emplace(uPEER_PORT);
        m_pEngine->Initialize(nullptr, "/dev/clkSyncData");
    }
    void TearDown() override { m_pEngine.reset(); } // It calls the fixture.

    void StartMaster(uint32_t uMaxSlaves) { m_pEngine->StartMaster(*this, m_stSettings, uMaxSlaves); }
    void StartSlave(const char* pszPrimary = "127.0.0.1:6000", const char* pszRedundant = "")
    {
        m_pEngine->StartSlave(*this, m_stSettings, pszPrimary, pszRedundant, {});
    }
    void FollowPeer()
    {
        StartSlave();
        ASSERT_EQ(m_oPeer->Receive(), eREGISTRATION_REQUESTED);
        m_oPeer->Send(eREGISTRATION_ACCEPTED);
        // Reading the commands here leaves the device's socket empty for the test that follows.
        ASSERT_EQ(ReadCommands(3), "slave_enable=127.0.0.1,6000 qos_ip_tos=184 qos_vlan_prio=6 ");
    }
    CClkSyncEngine::EMode GetSettledMode()
    {
        // Called for its waiting rather than its reset: it lets the start before it finish on the
        // engine's thread, so that the mode is final.
        m_pEngine->ResetSyncData();
        return m_pEngine->GetMode();
    }

    std::string ReadCommands(unsigned uCount)
    {
        // The engine connects when it opens the device, so the connection is accepted with the
        // first read.
        if (!m_device.IsOpen() && WaitReadable(m_listener.GetDescriptor()))
        {
            m_device = m_listener.Accept();
        }
        std::string str;
        // One Receive takes one command, as a packet socket keeps their bounds. A closed
        // connection adds an empty command, visible as a space alone; a timeout ends the loop with
        // fewer commands.
        for (uint8_t auCommand[100]; uCount-- > 0 && WaitReadable(m_device.GetDescriptor());)
        {
            str.append(auCommand, auCommand + m_device.Receive(auCommand).value_or(0)) += ' ';
        }
        return str;
    }
    void SendEvent(uint32_t uKind, uint32_t uSequence, uint64_t uTimestampUs)
    {
        uint8_t auEvent[16];
        CSpanWriter writer(auEvent);
        writer.Write(uKind);
        writer.Write(uSequence);
        writer.Write(uTimestampUs);
        // Waits for room, as a test may send thousands of events faster than the engine reads
        // them.
        pollfd stRoom{m_device.GetDescriptor(), POLLOUT, 0};
        ASSERT_TRUE(poll(&stRoom, 1, uPATIENCE_MS) == 1 && m_device.Send(auEvent));
    }

    CBoardCopy m_board;
    CPacketSocket m_listener = CPacketSocket::Listen(szDEVICE);
    CPacketSocket m_device;
    // Optional, so that the port is not bound when SetUp skips the test.
    std::optional<CPeer> m_oPeer;
    // Port 0 selects the default one, to which CPeer sends.
    CClkSyncEngine::SSettings m_stSettings{szDEVICE, 0, 184, 6};
    CClkSyncEngine::TOwner m_pEngine{new CClkSyncEngine};
};

} // namespace

TEST_F(CClkSyncEngineTest, LoadsAMissingDriverForTheTimeOfARun)
{
    // Takes away the node that SetUp has made, so the driver seems missing. The played modprobe
    // logs its arguments beside itself.
    unlink(RootedPath("/dev/ipsync").c_str());
    m_board.PlayProgram("/sbin/modprobe", "echo \"$@\" >>\"$(dirname \"$0\")/log\"\n");
    StartMaster(129);
    // The last number fits 129 slaves divided by 128 and rounded up; a single slave gives 1 in a
    // test below.
    EXPECT_EQ(ReadCommands(1), "master_enable=5003,128,2 ");

    // Shared with the callback, because set_value may still be finishing on the engine's thread
    // when the wait here is over.
    const auto spStopped = std::make_shared<std::promise<void>>();
    const std::future<void> stopped = spStopped->get_future();
    m_pEngine->Stop([spStopped] { spStopped->set_value(); });
    stopped.wait();
    EXPECT_EQ(m_pEngine->GetMode(), CClkSyncEngine::eMODE_NONE);
    EXPECT_EQ(m_board.Read("/sbin/log"), "ipsync\n-r ipsync\n");
}

TEST_F(CClkSyncEngineTest, IsInactiveAfterAStartThatFails)
{
    // A port beyond 16 bits, a port that is no number, no host at all, and a bad redundant master
    // beside a good primary one.
    for (const auto& [pszPrimary, pszRedundant] : {std::pair("a:70000", ""), {"a:5x", ""}, {"", ""}, {"a", "b:x"}})
    {
        StartSlave(pszPrimary, pszRedundant);
        EXPECT_EQ(GetSettledMode(), CClkSyncEngine::eMODE_NONE) << pszPrimary;
    }
    // A port that m_oPeer already holds, a device that does not exist, and a device without a
    // name.
    for (const CClkSyncEngine::SSettings& rst : {CClkSyncEngine::SSettings{szDEVICE, uPEER_PORT}, {"/dev/none"}, {""}})
    {
        m_pEngine->StartMaster(*this, rst, 1);
        EXPECT_EQ(GetSettledMode(), CClkSyncEngine::eMODE_NONE) << rst.m_strDevice.CStr();
    }
    EXPECT_EQ(Take(), "");

    // The same engine starts properly now, so the failures have left nothing behind that blocks
    // it.
    StartMaster(1);
    EXPECT_EQ(GetSettledMode(), CClkSyncEngine::eMODE_MASTER);
    EXPECT_EQ(Take(), "Master");
}

TEST_F(CClkSyncEngineTest, CanBeEndedWhileItWaitsForItsMaster)
{
    FollowPeer();
    // The peer never acknowledges, so the machine is still stopping when the engine is destroyed,
    // and the callback must not run.
    m_pEngine->Stop([] { ADD_FAILURE() << "It has not stopped."; });
    EXPECT_EQ(m_oPeer->Receive(), eUNREGISTRATION_REQUESTED);
    m_pEngine.reset();
    // The third read finds the connection closed, which gives the second space at the end.
    EXPECT_EQ(ReadCommands(3), "slave_disable slave_disable  ");
    // The host is at offset 56 of the file and is stored without its port.
    EXPECT_EQ(m_board.Read("/dev/clkSyncData").substr(56, 9), "127.0.0.1");
}

TEST_F(CClkSyncEngineTest, AMasterServesItsSlaveAmongStrangeDatagrams)
{
    StartMaster(1);
    ASSERT_EQ(ReadCommands(3), "master_enable=5003,128,1 qos_ip_tos=184 qos_vlan_prio=6 ");
    CPeer stranger(uPEER_PORT + 1);
    for (int n = 0; n <= 2000; ++n)
    {
        // The peer takes the single place before the stranger sends anything. Each further request
        // is a refresh and shows that the master still answers after the last 50 datagrams.
        m_oPeer->Send(eREGISTRATION_REQUESTED);
        ASSERT_EQ(m_oPeer->Receive(), eREGISTRATION_ACCEPTED);
        stranger.SendMutated(50); // So few always fit into the socket.
    }
    m_oPeer->Send(eUNREGISTRATION_REQUESTED);
    // Just one add came out of 2001 requests, and none for the stranger.
    EXPECT_EQ(ReadCommands(2), "master_add_client=127.0.0.1,6000 master_remove_client=127.0.0.1,6000 ");
}

TEST_F(CClkSyncEngineTest, ASlaveServesItsMasterAmongStrangeDatagrams)
{
    FollowPeer();
    CPeer stranger(uPEER_PORT + 1);
    for (int n = 0; n < 2000; ++n)
    {
        stranger.SendMutated(50);
        // Each round drives the slave through a full cycle: acknowledge, turn the device off,
        // register again, turn it on.
        m_oPeer->Send(eREGISTRATION_CANCELLED);
        ASSERT_EQ(m_oPeer->Receive(), eREGISTRATION_CANCELLED_ACK);
        ASSERT_EQ(m_oPeer->Receive(), eREGISTRATION_REQUESTED);
        m_oPeer->Send(eREGISTRATION_ACCEPTED);
        ASSERT_EQ(ReadCommands(4), "slave_disable slave_enable=127.0.0.1,6000 qos_ip_tos=184 qos_vlan_prio=6 ");
    }
}

TEST_F(CClkSyncEngineTest, TakesTimestampsFromTheDeviceAlone)
{
    FollowPeer();
    // A sample with the last number would make all others late.
    const uint8_t auForged[20] = {'T', 'L', 'Q', 9, 255, 255, 255, 255, 1};
    // Samples are not accepted from the network, even from the master that is being followed.
    m_oPeer->Send(auForged);
    m_device.Send(auForged); // Not an event: the device answers "try again".
    for (uint32_t u = 1; u <= 1501; ++u)
    {
        SendEvent(1, u, u * 2048000ull);
        // The kind alternates between 2 and 0, and both count as local timestamps. The local clock
        // gains 16 us per interval, which gives -977 as in the analyzer's test.
        SendEvent(u % 2 * 2, u, u * 2048016ull);
    }
    EXPECT_EQ(ReadCommands(1), "clock_adjustement_ps=-977 ");
    EXPECT_EQ(m_pEngine->GetPrecision(), 20000u);
}

} // namespace JxTech
