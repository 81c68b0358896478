#pragma once

#include "platform/played/Dsp/CDspChannel.h"
#include "platform/played/Dsp/CDspRing.h"
#include "platform/played/PlayedParts.h"

namespace JxTech
{

// A voice DSP behind its host port: it boots, keeps four rings in its memory and runs sixteen channels.
//
// But for the entries of its device and its registers, it is called with the board's mutex taken.
class CPlayedDsp final : public IPlayedDevice, public std::enable_shared_from_this<CPlayedDsp>, private PlayedDsp::IHost
{
public:
    explicit CPlayedDsp(std::shared_ptr<SPlayedBus> spBus) : m_spBus(std::move(spBus)) {}

    void Step(TTimeSlots& raSlots);

    bool IsReady() const { return m_eState == eREADY; }
    size_t CountOpenChannels() const;

    // The ways in which a DSP fails. A reset makes it well again.
    void FallSilent() { m_eState = eHALTED; }
    void SendAlarm();
    void WriteBadIndex();
    std::string Do(std::string_view verb); // The same for the console. Answers why not, or nothing.

private:
    class CRegisters;

    static constexpr size_t uCHANNELS = 16;

    enum EState
    {
        eHALTED,
        eSTARTED, // Each of these four waits for the host to clear the status word.
        eWANTS_IMAGE,
        eWANTS_MORE,
        eANNOUNCED,
        eRESTARTED, // It waits for its configuration.
        eREADY,
    };

    std::optional<ssize_t> Write(const void* pData, size_t uSize) override;
    std::optional<int> Control(unsigned long uRequest, void* pArgument) override;
    std::unique_ptr<IDspRegisters> MapDspRegisters() override;
    uint16_t ReadRegister(size_t uOffset);
    void WriteRegister(size_t uOffset, uint16_t uWord);

    void Start();
    void Boot();
    void TakeMessages();
    void TakePackets();
    void Obey(uint16_t uChannelField, const PlayedDsp::SMessage& rstMessage);
    void Open(uint16_t uChannel, bool bOpen);
    void Connect(const PlayedDsp::SMessage& rstMessage);
    void ExchangeSound(TTimeSlots& raSlots);

    void SendMessage(uint16_t uChannel, PlayedDsp::EReport eId, uint16_t uTransaction,
                     std::span<const uint16_t> words) override;
    void SendPacket(uint16_t uChannel, std::span<const uint8_t> packet) override;
    void FlushMessages();

    const std::shared_ptr<SPlayedBus> m_spBus;
    EState m_eState = eHALTED;
    uint16_t m_uControl = 0;
    uint16_t m_uAddress = 0;

    PlayedDsp::TMemory m_memory{};
    PlayedDsp::CDspRing m_messagesOut{m_memory, 0x9021, 0x9040, 0x200};
    PlayedDsp::CDspRing m_packetsOut{m_memory, 0x9023, 0x9240, 0x2000};
    PlayedDsp::CDspRing m_messagesIn{m_memory, 0x9025, 0xB240, 0x200};
    PlayedDsp::CDspRing m_packetsIn{m_memory, 0x9027, 0xB440, 0x2000};
    std::vector<uint16_t> m_vecWaiting; // Messages that have found no room yet, as records.

    std::array<std::unique_ptr<PlayedDsp::CDspChannel>, uCHANNELS> m_aupChannels; // Null while closed.
    // A side is twice the channel, plus one for that of the network. For each one, as bits, those that it hears.
    std::array<uint32_t, 2 * uCHANNELS> m_auSources{};
};

} // namespace JxTech
