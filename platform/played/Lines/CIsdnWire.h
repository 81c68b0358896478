#pragma once

#include "platform/played/CPacketSocket.h"
#include "platform/played/Sound.h"

#include <list>
#include <vector>

namespace JxTech
{

// One end of an ISDN wire: a port of the unit, or a program that is connected to a port's socket.
struct SIsdnEnd
{
    bool IsThere() const { return m_socket.IsOpen() && m_bAsked && m_bPlugged && m_bSwitchedOn; }

    CPacketSocket m_socket;
    bool m_bPort = false; // Only a port is told when the wire comes and goes.
    bool m_bNetwork = false;
    bool m_bAsked = false;
    bool m_bPlugged = true;
    bool m_bSwitchedOn = true;
    bool m_bActive = false;
    std::vector<TFrame> m_vecSpoken{}; // By a port in the last step, on each of its B channels.
};

// Joins one network end with up to eight terminals. It knows nothing of what the frames mean, and nothing ever waits.
// It is called with the board's mutex taken.
class CIsdnWire
{
public:
    static constexpr size_t uFRAMES_PER_STEP = 32; // That are read from a socket, so that none keeps the board busy.

    // The messages between a port's D channel and its driver that are no frames.
    enum EControl : uint8_t
    {
        eACTIVATED = 3,
        eACTIVATE = 4,
        eDEACTIVATED = 5,
        eFRAME_SLIP = 7,
        eSENDING_YELLOW_ALARM = 8,
        eRECEIVING_YELLOW_ALARM = 9
    };

    struct SFrame
    {
        bool m_bFromNetwork;
        std::vector<uint8_t> m_vecOctets;
    };

    static std::vector<uint8_t> MakeControl(EControl eControl);

    SIsdnEnd& AddPort() { return m_lstEnds.emplace_back(SIsdnEnd{.m_socket = CPacketSocket(), .m_bPort = true}); }
    void AddProgram(CPacketSocket connection, bool bNetwork);
    bool IsFirstEnd(const SIsdnEnd& rEnd) const { return &rEnd == &m_lstEnds.front(); } // Its port serves the wire.

    void Update(); // After a change of an end.
    void Serve();  // Passes on what the programs have sent, and sees who has left.
    void Close();

    void Pass(const SIsdnEnd& rFrom, std::span<const uint8_t> frame);
    TFrame Hear(const SIsdnEnd& rEnd, size_t uChannel) const;

    // For tests.
    void LoseFrames(bool bLose) { m_bLosing = bLose; }
    void KeepFrames(size_t uMax) { m_uMaxKept = uMax; } // So many of those that pass, until they are taken.
    std::vector<SFrame> TakeFrames() { return std::exchange(m_vecPassed, {}); }

private:
    size_t CountEnds(bool bNetwork) const;
    void LetRest();

    std::list<SIsdnEnd> m_lstEnds;
    std::vector<SFrame> m_vecPassed;
    size_t m_uMaxKept = 0;
    bool m_bLosing = false;
};

} // namespace JxTech
