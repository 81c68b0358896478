#pragma once

#include "platform/played/Lines/CIsdnWire.h"
#include "platform/played/PlayedParts.h"

#include <deque>

namespace JxTech
{

// An ISDN port, "Bri1". As a device it plays the port's file; MakeDChannel gives the one that plays its D channel.
//
// At the far end of its wire are the other ports of its cable, and the programs that connect to the sockets beside its
// file, all of type SOCK_SEQPACKET:
//
//     bri-2.nt, bri-2.te    an exchange, a terminal: one LAPD frame a message. To close is to pull the plug. An
//                           exchange may send the report eDEACTIVATED: it lets the line rest until a port asks for it
//     bri-2.b1, bri-2.b2    who hears and speaks on that B channel: 80 linear samples a message, one in each step
class CPlayedIsdnPort final : public CPlayedPort, public std::enable_shared_from_this<CPlayedIsdnPort>
{
public:
    // Its B channels have the time slots from uFirstSlot on.
    CPlayedIsdnPort(std::shared_ptr<SPlayedBus> spBus, std::string strName, std::string strPath,
                    std::shared_ptr<CIsdnWire> spWire, uint32_t uFirstSlot, uint32_t uChannels);

    std::shared_ptr<IPlayedDevice> MakeDChannel();
    void Close(); // The board ends; the port may outlast it.

    void Speak(TTimeSlots& raSlots) override;
    void Listen(TTimeSlots& raSlots) override;
    std::string Do(std::string_view verb, std::string_view argument) override; // "plug", "unplug"

    std::optional<ssize_t> Write(const void* pData, size_t uSize) override;

    // For tests.
    CIsdnWire& GetWire() const { return *m_spWire; }
    bool IsActive() const { return m_rEnd.m_bActive; }
    void Report(CIsdnWire::EControl eControl, bool bAlarmOn = false) const; // A frame slip, a yellow alarm.

private:
    class CDChannel;

    struct SSpeaker
    {
        CPacketSocket m_socket;
        size_t m_uChannel;
        std::deque<TFrame> m_dequeWaiting{};
    };

    int OpenDChannel();
    void WriteDChannel(std::span<const uint8_t> message);
    void KeepSettings(const TDriverText& rmapSettings) const;
    void AcceptPrograms();

    const std::string m_strPath;
    const std::shared_ptr<CIsdnWire> m_spWire;
    SIsdnEnd& m_rEnd;
    const uint32_t m_uFirstSlot;
    std::vector<CPacketSocket> m_vecListeners; // For the exchange, for terminals, and for each B channel.
    std::vector<SSpeaker> m_vecSpeakers;
};

} // namespace JxTech
