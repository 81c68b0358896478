/*
 * Carries D channel frames and B channel sound between the ends of an ISDN wire. The wire is up
 * while exactly one network end and at least one terminal are there; Update derives each end's
 * m_bActive from this, and Pass and Hear join only active ends of opposite kinds. Serve reads the
 * sockets, drops programs that have left and updates. Whoever changes an end must call Update, or
 * m_bActive lags behind.
 */
#include "platform/played/Lines/CIsdnWire.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint8_t auCONTROL_TAG[] = {'T', 'L', 'Q', 0};
constexpr size_t uMAX_FRAME = 1024;
constexpr size_t uMAX_TERMINALS = 8;

bool IsFrame(std::span<const uint8_t> message)
{
    const bool bControl = message.size() >= sizeof auCONTROL_TAG &&
                          std::ranges::equal(message.first(sizeof auCONTROL_TAG), auCONTROL_TAG);
    // Control messages concern one end and its driver only, so they must not travel on as frames.
    return !bControl && !message.empty() && message.size() <= uMAX_FRAME;
}

bool AreJoined(const SIsdnEnd& rOne, const SIsdnEnd& rOther)
{
    // Terminals are not joined with each other: each hears the network only.
    return rOne.m_bActive && rOther.m_bActive && rOne.m_bNetwork != rOther.m_bNetwork;
}

} // namespace

std::vector<uint8_t> CIsdnWire::MakeControl(EControl eControl)
{
    return {auCONTROL_TAG[0], auCONTROL_TAG[1], auCONTROL_TAG[2], auCONTROL_TAG[3], 0, 0, 0, eControl};
}

void CIsdnWire::AddProgram(CPacketSocket connection, bool bNetwork)
{
    // Only ends that are there count. A second network end is let in, but then the wire is no
    // longer whole and Update switches everybody off.
    if (CountEnds(bNetwork) < uMAX_TERMINALS)
    {
        m_lstEnds.push_back({.m_socket = std::move(connection), .m_bNetwork = bNetwork, .m_bAsked = true});
        Update();
    }
}

size_t CIsdnWire::CountEnds(bool bNetwork) const
{
    return std::ranges::count_if(m_lstEnds,
                                 [=](const SIsdnEnd& rEnd) { return rEnd.IsThere() && rEnd.m_bNetwork == bNetwork; });
}

void CIsdnWire::Update()
{
    const bool bWhole = CountEnds(true) == 1 && CountEnds(false) > 0;

    // The network end first: it drops what a terminal sends before it has been told.
    for (const bool bNetwork : {true, false})
    {
        for (SIsdnEnd& rEnd : m_lstEnds)
        {
            const bool bActive = bWhole && rEnd.IsThere();
            if (rEnd.m_bNetwork != bNetwork || rEnd.m_bActive == bActive)
            {
                continue;
            }
            // A report that a port does not take is tried again in the next step.
            if (!rEnd.m_bPort || !rEnd.m_socket.IsOpen() ||
                rEnd.m_socket.Send(MakeControl(bActive ? eACTIVATED : eDEACTIVATED)))
            {
                rEnd.m_bActive = bActive;
            }
        }
    }
}

void CIsdnWire::Serve()
{
    // A port's frames come by Pass: its socket only shows when the gateway has closed it.
    for (SIsdnEnd& rEnd : m_lstEnds)
    {
        // One octet more than the longest frame, so that a message too long shows: one of 1500
        // octets arrives as 1025 and IsFrame refuses it, instead of its first 1024 passing as
        // whole.
        uint8_t auMessage[uMAX_FRAME + 1];
        std::optional<size_t> uSize;
        for (size_t uCount = 0; uCount < uFRAMES_PER_STEP && (uSize = rEnd.m_socket.Receive(auMessage)); ++uCount)
        {
            Pass(rEnd, {auMessage, std::min(*uSize, sizeof auMessage)});
        }
    }
    // Ports stay even when closed, because their owners keep references to their ends.
    m_lstEnds.remove_if([](const SIsdnEnd& rEnd) { return !rEnd.m_bPort && !rEnd.m_socket.IsOpen(); });
    Update();
}

void CIsdnWire::Close()
{
    for (SIsdnEnd& rEnd : m_lstEnds)
    {
        rEnd.m_socket = CPacketSocket();
    }
}

// Until a port asks for it again.
void CIsdnWire::LetRest()
{
    for (SIsdnEnd& rEnd : m_lstEnds)
    {
        // Only a terminal's port loses its request. The network stays ready, so the wire returns
        // when the port asks again; a program that is there as a terminal keeps it up meanwhile.
        rEnd.m_bAsked &= !rEnd.m_bPort || rEnd.m_bNetwork;
    }
    Update();
}

void CIsdnWire::Pass(const SIsdnEnd& rFrom, std::span<const uint8_t> frame)
{
    if (rFrom.m_bNetwork && std::ranges::equal(frame, MakeControl(eDEACTIVATED)))
    {
        return LetRest();
    }
    if (m_bLosing || !rFrom.m_bActive || !IsFrame(frame))
    {
        return;
    }
    for (const SIsdnEnd& rEnd : m_lstEnds)
    {
        if (AreJoined(rFrom, rEnd))
        {
            rEnd.m_socket.Send(frame);
        }
    }
    // When the store is full, the newest frames are left out, not the oldest. At 0 none is kept.
    if (m_vecPassed.size() < m_uMaxKept)
    {
        m_vecPassed.push_back({rFrom.m_bNetwork, {frame.begin(), frame.end()}});
    }
}

TFrame CIsdnWire::Hear(const SIsdnEnd& rEnd, size_t uChannel) const
{
    TFrame sum{};
    for (const SIsdnEnd& rOther : m_lstEnds)
    {
        // A program has no spoken channels, and ports may differ in their number, hence the check
        // of the range.
        if (AreJoined(rEnd, rOther) && uChannel < rOther.m_vecSpoken.size())
        {
            AddSound(sum, rOther.m_vecSpoken[uChannel]);
        }
    }
    return sum;
}

} // namespace JxTech
