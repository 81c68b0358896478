/*
 * Exchanges packets with the peers over one UDP socket, and drives the ipsync device by text
 * commands written to its handle. Datagrams and the device's timestamp events both reach the
 * listener through OnPacket. Outgoing packets wait in a queue until the socket is writable. Event
 * detection is asked for again after an event has been handled, so a path that leaves this out
 * silences its handle. Initialize has to come before the rest, and the destructor undoes whatever
 * part of it was reached.
 */
#include "ClkSync/CClkSyncIOCtrl.h"

#include "Basic/JxAssert.h"
#include "Cap/ByteCursor.h"
#include "Csb/CSynchronousCommand.h"
#include "ServicingThread/IServicingThread.h"
#include "platform/Device.h"

#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr char szMODULE[] = "ipsync";
constexpr char szDRIVER_FILE[] = "/dev/ipsync";
constexpr unsigned long uREQUEST_EVENT = 1;
constexpr uint32_t uEVENT_REMOTE = 1;
constexpr size_t uEVENT_SIZE = 16;
constexpr uint32_t uCOLUMNS = 128; // Of the device's table of slaves.

constexpr size_t uMAX_DATAGRAM_SIZE = 100;
constexpr size_t uMAX_QUEUED_ANSWERS = 256; // Beside one packet for each slave.

bool IsDriverLoaded()
{
    // The driver counts as loaded when its file can be opened; the handle is closed again at once.
    const int nFd = OpenDevice(szDRIVER_FILE, O_RDONLY);
    return nFd >= 0 && close(nFd) == 0;
}

JxResult Modprobe(bool bRemove)
{
    CSynchronousCommand command("modprobe", bRemove ? CVector<CString>{"-r", szMODULE} : CVector<CString>{szMODULE});
    // Both are needed: the command could be run, and modprobe itself ended with 0.
    if (JxSucceeded(command.Execute()) && command.GetWaitStatus() == 0)
    {
        return resS_OK;
    }
    ClkSyncTrace(eTRACE_ERROR, "Failed to execute \"modprobe %s%s\" as a shell command. Return code: %d",
                 bRemove ? "-r " : "", szMODULE, command.GetWaitStatus());
    return resFE_FAIL;
}

std::string ToArguments(const CSocketAddr& rPeer)
{
    return std::string(rPeer.GetAddress(true).View()) + ',' + std::to_string(rPeer.GetPort());
}

} // namespace

CClkSyncIOCtrl::CClkSyncIOCtrl(IClkSyncEngine& rEngine, uint32_t uMaxSlaves, const SSettings& rstSettings)
    : m_rEngine(rEngine), m_uMaxSlaves(uMaxSlaves), m_stSettings(rstSettings)
{
}

CClkSyncIOCtrl::~CClkSyncIOCtrl()
{
    // The module is removed last, because an open handle keeps it in use. It is left alone when
    // the driver was there before Initialize.
    CloseSocket();
    if (m_hDevice >= 0)
    {
        // Disable stops the watching only when the device accepts the command. Done here first,
        // the handle is unregistered in either case before it is closed.
        UnwatchDevice();
        Disable();
        close(m_hDevice);
    }
    if (m_bModuleLoaded)
    {
        Modprobe(true);
    }
}

JxResult CClkSyncIOCtrl::Initialize(IClkSyncPacketListener& rListener)
{
    // Set before the socket is opened, since events from then on go to the listener. The early
    // returns below clean up nothing; that is left to the destructor.
    m_pListener = &rListener;
    m_bModuleLoaded = !IsDriverLoaded();
    if (m_bModuleLoaded && JxFailed(Modprobe(false)))
    {
        return resFE_FAIL;
    }
    if (const JxResult res = OpenSocket(); JxFailed(res))
    {
        return res;
    }
    m_hDevice = OpenDevice(GetDeviceName(), O_RDWR);
    if (m_hDevice < 0)
    {
        ClkSyncTrace(eTRACE_ERROR, "Could not open the device named %s.", GetDeviceName());
        return resFE_FAIL;
    }
    return resS_OK;
}

void CClkSyncIOCtrl::SetIpTos(uint8_t uTos)
{
    // Kept even when neither the device nor the socket is open: Activate sends it to the device,
    // and OpenSocket gives it to a new socket.
    m_stSettings.m_uTos = uTos;
    if (m_hDevice >= 0 && !Command("qos_ip_tos=" + std::to_string(uTos)))
    {
        ClkSyncTrace(eTRACE_ERROR, "Could not set the TOS byte to %d on the device named %s through handle %d.", uTos,
                     GetDeviceName(), m_hDevice);
    }
    if (m_pSocket != nullptr)
    {
        m_pSocket->SetTos(uTos);
    }
}

void CClkSyncIOCtrl::SetVlanPriority(uint32_t uPriority)
{
    m_stSettings.m_uVlanPriority = uPriority;
    if (m_hDevice >= 0 && !Command("qos_vlan_prio=" + std::to_string(uPriority)))
    {
        ClkSyncTrace(eTRACE_ERROR, "Could not set the 802.1q tagging to %d on the device named %s through handle %d.",
                     uPriority, GetDeviceName(), m_hDevice);
    }
    if (m_pSocket != nullptr)
    {
        m_pSocket->Set8021QUserPriority(true, static_cast<uint8_t>(uPriority));
    }
}

void CClkSyncIOCtrl::OnSocketReadable(int nHandle)
{
    if (IsSocket(nHandle))
    {
        // Takes one datagram for each event; if more are waiting, the socket is reported readable
        // again.
        ReadDatagram();
        m_rEngine.EnableSocketEvents(nHandle, eSOCKET_READABLE);
    }
    else if (nHandle == m_hDevice)
    {
        // ReadEvent turns the events on again by itself, because it must not do so after an error.
        ReadEvent();
    }
}

// The socket

JxResult CClkSyncIOCtrl::OpenSocket()
{
    // Stays local until all steps have succeeded, so that m_pSocket is either null or a bound and
    // registered socket.
    auto pSocket = std::make_unique<CUdpSocket>();
    if (const JxResult res = pSocket->Create(CSocketAddr::eINET); JxFailed(res))
    {
        ClkSyncTrace(eTRACE_ERROR, "Could not create socket to send/receive clock sync messages.");
        return res;
    }
    pSocket->SetBlocking(false); // A datagram that made it readable may still fail its checksum.
    pSocket->SetTos(m_stSettings.m_uTos);
    pSocket->Set8021QUserPriority(true, static_cast<uint8_t>(m_stSettings.m_uVlanPriority));

    const CSocketAddr local(CSocketAddr::eINET_ANY, m_stSettings.m_uPort);
    if (const JxResult res = pSocket->Bind(&local); JxFailed(res))
    {
        ClkSyncTrace(eTRACE_ERROR, "Could not bind socket to port %d for clock sync messages.", m_stSettings.m_uPort);
        return res;
    }
    if (const JxResult res = m_rEngine.RegisterSocket(pSocket->GetHandle(), *this); !JX_ASSERT(JxSucceeded(res)))
    {
        return res;
    }
    m_rEngine.EnableSocketEvents(pSocket->GetHandle(), eSOCKET_READABLE);
    m_pSocket = std::move(pSocket);
    return resS_OK;
}

void CClkSyncIOCtrl::CloseSocket()
{
    if (m_pSocket != nullptr)
    {
        // Unregistered while the handle is still open; afterwards the system may give the same
        // number to another file.
        m_rEngine.UnregisterSocket(m_pSocket->GetHandle());
        m_pSocket.reset();
    }
}

void CClkSyncIOCtrl::OnSocketError(int nHandle)
{
    if (JX_ASSERT(IsSocket(nHandle)))
    {
        ClkSyncTrace(eTRACE_ERROR, "Socket with handle %d returned an error during a select().", nHandle);
        // The new socket takes its port, TOS and priority from the settings. If it cannot be
        // opened, m_pSocket stays null and SendPacket refuses packets.
        CloseSocket();
        OpenSocket();
    }
}

void CClkSyncIOCtrl::ReadDatagram()
{
    uint8_t auDatagram[uMAX_DATAGRAM_SIZE];
    unsigned uSize = 0;
    // Timestamps and datagrams share this packet type and the same listener, so a timestamp is
    // accepted from ReadEvent but dropped here, even when it is well formed.
    CClkSyncPacket packet;
    // Whoever could send timestamps could pull the unit's clock.
    if (JxFailed(m_pSocket->RecvFrom(auDatagram, sizeof auDatagram, &uSize, &packet.m_peer)) ||
        JxFailed(packet.FromBlob({auDatagram, uSize})) || packet.IsTimestamp() || !packet.IsValid())
    {
        ClkSyncTrace(eTRACE_WARNING, "Incoming packet with source address %s:%d is invalid.",
                     packet.m_peer.GetAddress(true).CStr(), packet.m_peer.GetPort());
        return;
    }
    m_pListener->OnPacket(packet);
}

void CClkSyncIOCtrl::SendPacket(const CClkSyncPacket& rPacket)
{
    if (!JX_ASSERT(m_pSocket != nullptr))
    {
        return;
    }
    // With 100 slaves up to 356 packets can wait; one more pushes out the oldest, so the queue
    // stays bounded when the socket does not become writable.
    if (m_queueToSend.size() >= uMAX_QUEUED_ANSWERS + m_uMaxSlaves)
    {
        ClkSyncTrace(eTRACE_WARNING, "Too many packets wait to be sent; the oldest is dropped.");
        m_queueToSend.pop_front();
    }
    m_queueToSend.push_back(rPacket);
    m_rEngine.EnableSocketEvents(m_pSocket->GetHandle(), eSOCKET_READABLE | eSOCKET_WRITABLE);
}

void CClkSyncIOCtrl::OnSocketWritable(int nHandle)
{
    if (!IsSocket(nHandle) || m_queueToSend.empty())
    {
        return;
    }
    // Both are copied out before pop_front destroys the packet. It leaves the queue before it is
    // sent, so a failed packet is traced and not tried again.
    const CSocketAddr peer = m_queueToSend.front().m_peer;
    const CBlob blob = m_queueToSend.front().ToBlob();
    m_queueToSend.pop_front();

    unsigned uSent = 0;
    if (JxFailed(m_pSocket->SendTo(&blob, &uSent, &peer)) || uSent != blob.GetSize())
    {
        ClkSyncTrace(eTRACE_ERROR, "CUdpSocket::SendTo failed. Destination address is %s:%d, handle is %d.",
                     peer.GetAddress(true).CStr(), peer.GetPort(), nHandle);
    }
    // Asked for only while packets wait: an idle UDP socket is nearly always writable and would
    // wake the thread without end.
    if (!m_queueToSend.empty())
    {
        m_rEngine.EnableSocketEvents(nHandle, eSOCKET_WRITABLE);
    }
}

// The device

bool CClkSyncIOCtrl::Command(const std::string& rstrCommand) const
{
    // A command counts as accepted only when it was taken whole, so a partial write is a failure
    // too. No terminating zero is sent.
    return WriteDevice(m_hDevice, rstrCommand.data(), rstrCommand.size()) == std::ssize(rstrCommand);
}

void CClkSyncIOCtrl::MasterEnable()
{
    // Rounds up to whole rows: 128 slaves give 127 / 128 + 1 = 1 row, 129 give 2. Zero is handled
    // apart, because 0 - 1 would wrap round to a huge number.
    const uint32_t uRows = m_uMaxSlaves == 0 ? 1 : (m_uMaxSlaves - 1) / uCOLUMNS + 1;
    Activate("master_enable=" + std::to_string(m_stSettings.m_uPort) + ',' + std::to_string(uCOLUMNS) + ',' +
             std::to_string(uRows));
}

void CClkSyncIOCtrl::SlaveEnable(const CSocketAddr& rMaster)
{
    Activate("slave_enable=" + ToArguments(rMaster));
}

void CClkSyncIOCtrl::Activate(const std::string& rstrCommand)
{
    if (m_hDevice < 0)
    {
        return;
    }
    if (!Command(rstrCommand))
    {
        ClkSyncTrace(eTRACE_ERROR, "Activating the device named %s failed. Write() failed on handle %d.",
                     GetDeviceName(), m_hDevice);
        return;
    }
    // It is still watched when it has refused to be disabled.
    m_bDeviceWatched = m_bDeviceWatched || JxSucceeded(m_rEngine.RegisterSocket(m_hDevice, *this));
    // Enabling the events here also revives a device that ReadEvent has silenced after an error.
    if (JX_ASSERT(m_bDeviceWatched))
    {
        m_rEngine.EnableSocketEvents(m_hDevice, eSOCKET_READABLE);
    }
    // Initialize opens the device without sending it these two, so this is where the settings from
    // the constructor first reach it.
    SetIpTos(m_stSettings.m_uTos);
    SetVlanPriority(m_stSettings.m_uVlanPriority);
}

void CClkSyncIOCtrl::Disable()
{
    if (m_hDevice < 0)
    {
        return;
    }
    // The role follows from the number of slaves: 0 is a slave, anything else a master. After a
    // refusal the device stays watched, which Activate allows for.
    if (!Command(m_uMaxSlaves != 0 ? "master_disable" : "slave_disable"))
    {
        ClkSyncTrace(eTRACE_ERROR, "Deactivating the device named %s failed. Write() failed on handle %d.",
                     GetDeviceName(), m_hDevice);
        return;
    }
    UnwatchDevice();
}

void CClkSyncIOCtrl::UnwatchDevice()
{
    // The flag is cleared as it is read, so the second call, when the destructor goes on to
    // Disable, does not unregister the handle again.
    if (std::exchange(m_bDeviceWatched, false))
    {
        m_rEngine.UnregisterSocket(m_hDevice);
    }
}

void CClkSyncIOCtrl::AddClient(const CSocketAddr& rSlave)
{
    // The test of the handle stands first, so nothing is written to a closed device. A refusal is
    // traced, and the caller is not told.
    if (JX_ASSERT(m_hDevice >= 0) && !Command("master_add_client=" + ToArguments(rSlave)))
    {
        ClkSyncTrace(eTRACE_ERROR, "Could not add slave %s:%d to ipsync device %s. Write() failed on handle %d.",
                     rSlave.GetAddress(true).CStr(), rSlave.GetPort(), GetDeviceName(), m_hDevice);
    }
}

void CClkSyncIOCtrl::RemoveClient(const CSocketAddr& rSlave)
{
    if (JX_ASSERT(m_hDevice >= 0) && !Command("master_remove_client=" + ToArguments(rSlave)))
    {
        ClkSyncTrace(eTRACE_ERROR, "Could not delete slave %s:%d from ipsync device %s. Write() failed on handle %d.",
                     rSlave.GetAddress(true).CStr(), rSlave.GetPort(), GetDeviceName(), m_hDevice);
    }
}

// The sign is written along, as in "clock_adjustement_ps=-1250".
void CClkSyncIOCtrl::AdjustClock(int32_t nTotalPs)
{
    // The driver spells it so.
    if (JX_ASSERT(m_hDevice >= 0) && !Command("clock_adjustement_ps=" + std::to_string(nTotalPs)))
    {
        ClkSyncTrace(eTRACE_ERROR,
                     "Could not adjust the clock by %d picoseconds (10^-12). Write() failed on handle %d.", nTotalPs,
                     m_hDevice);
    }
}

void CClkSyncIOCtrl::ReadEvent()
{
    alignas(uint32_t) uint8_t auEvent[uEVENT_SIZE] = {};
    // A result of 1 means that an event was read. An interrupted call or one that would block is
    // harmless and merely waits for the next event; any other result, 0 included, counts as an
    // error.
    const int nResult = ControlDevice(m_hDevice, uREQUEST_EVENT, auEvent);
    if (nResult != 1 && !(nResult < 0 && (errno == EINTR || errno == EAGAIN)))
    {
        // Its events stay off until it is enabled anew: a broken device would be readable for ever.
        ClkSyncTrace(eTRACE_ERROR, "Could not read an event on the ipsync device through handle %d.", m_hDevice);
        return;
    }
    // Done before the listener is called: if OnPacket leads to Disable, the device is then
    // unwatched and nothing here turns its events on again.
    m_rEngine.EnableSocketEvents(m_hDevice, eSOCKET_READABLE);
    if (nResult == 1)
    {
        CClkSyncPacket event;
        uint32_t uKind = 0;
        CByteReader(auEvent).ReadInto(uKind, event.m_uSequence, event.m_uTimestampUs);
        // Any kind other than 1 is taken as a local timestamp.
        event.m_eType = uKind == uEVENT_REMOTE ? CClkSyncPacket::eREMOTE_TIMESTAMP : CClkSyncPacket::eLOCAL_TIMESTAMP;
        m_pListener->OnPacket(event);
    }
}

} // namespace JxTech
