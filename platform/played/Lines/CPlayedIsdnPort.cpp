/*
 * Plays the driver of an ISDN port: its D channel device, its settings and its B channels. What
 * the gateway writes to the D channel goes to the wire, and the wire answers through the socket
 * pair that OpenDChannel has made. In each step Speak fills the port's time slots with what the
 * other ends said in the step before and with what programs sent, and Listen keeps what the
 * gateway says for the next step. Speak, Listen and Do do not lock and need the board's mutex held
 * by their caller, while Close, Write and the D channel's calls take it themselves.
 */
#include "platform/played/Lines/CPlayedIsdnPort.h"

#include "platform/Root.h"

#include <algorithm>
#include <fstream>
#include <poll.h>
#include <sys/socket.h>

namespace JxTech
{

namespace
{

// Places in m_vecListeners, which the constructor must fill in this order. The listener for ".b1"
// stands at 2, and 2 - eFIRST_CHANNEL gives channel 0.
enum EListener : size_t
{
    eEXCHANGE,
    eTERMINALS,
    eFIRST_CHANNEL
};

constexpr size_t uMAX_SPEAKERS = 64;
// Bounds how far a program's sound can lag behind when it sends faster than one frame per step.
constexpr size_t uWAITING_FRAMES = 3;

std::span<uint8_t> AsOctets(TFrame& rFrame)
{
    return {reinterpret_cast<uint8_t*>(rFrame.data()), sizeof rFrame};
}

} // namespace

class CPlayedIsdnPort::CDChannel final : public IPlayedDevice
{
public:
    // Sharing the port keeps it alive as long as a D channel device exists.
    explicit CDChannel(std::shared_ptr<CPlayedIsdnPort> spPort) : m_spPort(std::move(spPort)) {}

    std::optional<int> Open(int nFlags) override { return m_spPort->OpenDChannel(); }
    std::optional<ssize_t> Write(const void* pData, size_t uSize) override
    {
        m_spPort->WriteDChannel({static_cast<const uint8_t*>(pData), uSize});
        // The whole size is reported even if the wire has dropped the frame, as a sender on a real
        // line would not learn of it either.
        return uSize;
    }

private:
    const std::shared_ptr<CPlayedIsdnPort> m_spPort;
};

CPlayedIsdnPort::CPlayedIsdnPort(std::shared_ptr<SPlayedBus> spBus, std::string strName, std::string strPath,
                                 std::shared_ptr<CIsdnWire> spWire, uint32_t uFirstSlot, uint32_t uChannels)
    : CPlayedPort(std::move(spBus), std::move(strName)), m_strPath(std::move(strPath)), m_spWire(std::move(spWire)),
      m_rEnd(m_spWire->AddPort()), m_uFirstSlot(uFirstSlot)
{
    // From here on this size is the port's number of B channels. The wire keeps its ends in a
    // list, so m_rEnd stays valid when others come and go.
    m_rEnd.m_vecSpoken.resize(uChannels);
    m_vecListeners.push_back(CPacketSocket::Listen(m_strPath + ".nt"));
    m_vecListeners.push_back(CPacketSocket::Listen(m_strPath + ".te"));
    for (uint32_t uChannel = 1; uChannel <= uChannels; ++uChannel)
    {
        m_vecListeners.push_back(CPacketSocket::Listen(m_strPath + ".b" + std::to_string(uChannel)));
    }
}

std::shared_ptr<IPlayedDevice> CPlayedIsdnPort::MakeDChannel()
{
    // Needs a port that is already owned by a shared_ptr, so it cannot be called from the
    // constructor.
    return std::make_shared<CDChannel>(shared_from_this());
}

void CPlayedIsdnPort::Close()
{
    const std::lock_guard lock(m_spBus->m_mutex);
    m_vecListeners.clear();
    m_vecSpeakers.clear();
    // This closes the sockets of all ends on the wire, also those of other ports that share it.
    m_spWire->Close();
}

int CPlayedIsdnPort::OpenDChannel()
{
    int anPair[2];
    // SOCK_SEQPACKET keeps each message whole, so one read gives one frame. Neither side blocks,
    // since the wire sends with the board's mutex taken.
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, anPair) != 0)
    {
        return -errno;
    }
    const std::lock_guard lock(m_spBus->m_mutex);
    m_rEnd.m_socket = CPacketSocket(anPair[0]);
    // The new descriptor has been told nothing yet, so the end starts as inactive and without a
    // request; the driver has to ask. Update then lets the other ends know if the wire has gone
    // down by this.
    m_rEnd.m_bAsked = m_rEnd.m_bActive = false;
    m_spWire->Update();
    // The caller owns this descriptor and has to close it.
    return anPair[1];
}

void CPlayedIsdnPort::WriteDChannel(std::span<const uint8_t> message)
{
    static const std::vector<uint8_t> s_vecActivate = CIsdnWire::MakeControl(CIsdnWire::eACTIVATE);
    const std::lock_guard lock(m_spBus->m_mutex);
    if (std::ranges::equal(message, s_vecActivate))
    {
        // Asking again while active brings no second report, because Update tells changes only.
        m_rEnd.m_bAsked = true;
        m_spWire->Update();
    }
    else
    {
        m_spWire->Pass(m_rEnd, message);
    }
}

void CPlayedIsdnPort::Report(CIsdnWire::EControl eControl, bool bAlarmOn) const
{
    std::vector<uint8_t> vecMessage = CIsdnWire::MakeControl(eControl);
    // The alarms carry a ninth octet, 1 for on and 0 for off; for the lower controls bAlarmOn is
    // ignored.
    if (eControl >= CIsdnWire::eSENDING_YELLOW_ALARM)
    {
        vecMessage.push_back(bAlarmOn);
    }
    m_rEnd.m_socket.Send(vecMessage);
}

std::optional<ssize_t> CPlayedIsdnPort::Write(const void* pData, size_t uSize)
{
    TDriverText mapSettings;
    ParseDriverText({static_cast<const char*>(pData), uSize}, mapSettings);

    const std::lock_guard lock(m_spBus->m_mutex);
    KeepSettings(mapSettings);
    if (const auto it = mapSettings.find("port_mode"); it != mapSettings.end())
    {
        // Every value but "NT" makes it a terminal, while a text without the key leaves the mode
        // alone.
        m_rEnd.m_bNetwork = it->second == "NT";
    }
    if (const auto it = mapSettings.find("activation"); it != mapSettings.end())
    {
        m_rEnd.m_bSwitchedOn = it->second != "off";
    }
    // Once, after both settings, so that the wire does not go through a state in between.
    m_spWire->Update();
    return uSize;
}

// In place and in one write, filled up with empty lines: somebody may be reading the file.
void CPlayedIsdnPort::KeepSettings(const TDriverText& rmapSettings) const
{
    TDriverText mapFile = ReadDriverFile(m_strPath);
    for (const auto& [rstrKey, rstrValue] : rmapSettings)
    {
        // What is written as "power_feeding" is found in the file under "power_feeding_state".
        // Keys that were not written keep their old values.
        mapFile[rstrKey == "power_feeding" ? "power_feeding_state" : rstrKey] = rstrValue;
    }
    std::string strText;
    for (const auto& [rstrKey, rstrValue] : mapFile)
    {
        strText += rstrKey + '=' + rstrValue + '\n';
    }

    // This mode neither empties the file nor creates one. If it is missing, tellp gives -1, the
    // text keeps its own length and the write comes to nothing.
    std::fstream file(RootedPath(m_strPath), std::ios::in | std::ios::out | std::ios::ate);
    // If the file has 40 bytes and the new text 36, four line ends follow, so nothing of the old
    // text is left behind it. A longer text makes the file grow.
    strText.resize(std::max<std::streamoff>(file.tellp(), std::ssize(strText)), '\n');
    file.seekp(0) << strText;
}

std::string CPlayedIsdnPort::Do(std::string_view verb, std::string_view argument)
{
    if (verb != "plug" && verb != "unplug")
    {
        return GetName() + " is an ISDN port: it knows plug and unplug";
    }
    if (!argument.empty())
    {
        return std::string(verb) + " takes nothing more";
    }
    // The request outlives unplugging: plugged in again, the port becomes active without asking
    // anew, unless the network has let the wire rest meanwhile.
    m_rEnd.m_bPlugged = verb == "plug";
    m_spWire->Update();
    return {};
}

void CPlayedIsdnPort::AcceptPrograms()
{
    // One call for all, since there is hardly ever anybody.
    std::array<pollfd, eFIRST_CHANNEL + std::tuple_size_v<TTimeSlots>> astListeners;
    std::ranges::transform(m_vecListeners, astListeners.begin(), [](const CPacketSocket& rListener) {
        return pollfd{rListener.GetDescriptor(), POLLIN, 0};
    });
    // An error is treated like nobody waiting; the next step looks again.
    if (poll(astListeners.data(), m_vecListeners.size(), 0) <= 0)
    {
        return;
    }
    for (size_t uListener = 0; uListener < m_vecListeners.size(); ++uListener)
    {
        // Takes everybody who waits. A speaker beyond the limit is accepted too, but then dropped,
        // so that it does not stay in the queue.
        for (CPacketSocket connection; (connection = m_vecListeners[uListener].Accept()).IsOpen();)
        {
            if (uListener < eFIRST_CHANNEL)
            {
                m_spWire->AddProgram(std::move(connection), uListener == eEXCHANGE);
            }
            else if (m_vecSpeakers.size() < uMAX_SPEAKERS)
            {
                m_vecSpeakers.push_back({std::move(connection), uListener - eFIRST_CHANNEL});
            }
        }
    }
}

void CPlayedIsdnPort::Speak(TTimeSlots& raSlots)
{
    // In this order, so that a program which has come back is first seen to have left.
    if (m_spWire->IsFirstEnd(m_rEnd))
    {
        m_spWire->Serve();
    }
    AcceptPrograms();

    for (size_t uChannel = 0; uChannel < m_rEnd.m_vecSpoken.size(); ++uChannel)
    {
        STimeSlot& rSlot = raSlots[m_uFirstSlot + uChannel];
        rSlot = {};
        rSlot.m_fromLine = m_spWire->Hear(m_rEnd, uChannel);
    }
    for (SSpeaker& rSpeaker : m_vecSpeakers)
    {
        std::deque<TFrame>& rWaiting = rSpeaker.m_dequeWaiting;
        TFrame frame{};
        for (size_t uCount = 0; uCount < CIsdnWire::uFRAMES_PER_STEP && rSpeaker.m_socket.Receive(AsOctets(frame));
             ++uCount)
        {
            // If five frames arrive at once, the first two are dropped and the last three wait,
            // one being used in each step.
            if (rWaiting.size() == uWAITING_FRAMES)
            {
                rWaiting.pop_front();
            }
            // The frame goes back to silence, so that a shorter message after it is not filled up
            // with old samples.
            rWaiting.push_back(std::exchange(frame, {}));
        }
        if (!rWaiting.empty())
        {
            // While the wire is down, frames are used up unheard; otherwise they would sound late
            // once it is up.
            AddSound(raSlots[m_uFirstSlot + rSpeaker.m_uChannel].m_fromLine, IsActive() ? rWaiting.front() : TFrame{});
            rWaiting.pop_front();
        }
    }
    // Frames that still wait are lost with their speaker.
    std::erase_if(m_vecSpeakers, [](const SSpeaker& rSpeaker) { return !rSpeaker.m_socket.IsOpen(); });
}

void CPlayedIsdnPort::Listen(TTimeSlots& raSlots)
{
    for (size_t uChannel = 0; uChannel < m_rEnd.m_vecSpoken.size(); ++uChannel)
    {
        // Silence replaces the old frame when the port is inactive, or the last sound would be
        // repeated in each step.
        m_rEnd.m_vecSpoken[uChannel] = IsActive() ? raSlots[m_uFirstSlot + uChannel].m_toLine : TFrame{};
    }
    for (const SSpeaker& rSpeaker : m_vecSpeakers)
    {
        // Goes out in every step, also with silence, so a program can take its pace from it. It
        // gets the gateway's side only, not the other speakers.
        rSpeaker.m_socket.Send(AsOctets(m_rEnd.m_vecSpoken[rSpeaker.m_uChannel]));
    }
}

} // namespace JxTech
