#pragma once

#include "platform/played/Dsp/CPlayout.h"
#include "platform/played/Dsp/CSrtpPath.h"
#include "platform/played/Dsp/DspMessages.h"

#include <optional>

namespace JxTech::PlayedDsp
{

// The network side of a channel in voice mode: G.711 and telephone events in RTP or SRTP.
class CDspVoice
{
public:
    struct SCounters
    {
        uint32_t m_uSent = 0;
        uint32_t m_uSentOctets = 0;
        uint32_t m_uReceived = 0;
        uint32_t m_uReceivedOctets = 0;
        uint32_t m_uLate = 0;
        uint32_t m_uUnreadable = 0;
        uint32_t m_uNotAuthentic = 0;
    };

    CDspVoice(IHost& rHost, uint16_t uChannel);

    void Obey(const SMessage& rstMessage); // It ignores what is not its own.
    void Stop();

    // True for a hook flash.
    bool Receive(std::span<uint8_t> packet);
    TFrame Play();

    // Each step in voice mode; null while the way to the network is muted.
    void Send(const TFrame* pFrame);
    void Unsay(); // What has not left yet becomes silence.
    void BeginEvent(char cDigit);
    void EndEvent();

    uint32_t GetDelayMs() const { return m_playout.GetDelayMs(); }
    SCounters& GetCounters() { return m_stCounters; }

private:
    static constexpr size_t uLONGEST_FRAMES = 15;

    struct SEvent
    {
        uint8_t m_uCode = 0;
        uint32_t m_uTimeStamp = 0;
        uint32_t m_uMs = 0;
    };

    void DefineProfiles(const SMessage& rstMessage);
    void ConfigureSecurity(const SMessage& rstMessage);
    void SetKey(const SMessage& rstMessage);
    void SendHostEvent(const SMessage& rstMessage);
    void SendVoice();
    void SendEvent(bool bFirst, bool bEnd);
    void SendRtp(uint8_t uPayloadType, bool bMarker, uint32_t uTimeStamp, std::span<const uint8_t> payload);
    bool ReceiveEvent(uint32_t uTimeStamp, std::span<const uint8_t> payload);

    IHost& m_rHost;
    const uint16_t m_uChannel;
    std::array<uint8_t, 128> m_auCodecs{}; // By payload type.
    SCounters m_stCounters;

    CSrtpPath m_sending{true};
    uint8_t m_uCodec;
    uint8_t m_uPayloadType = 0;
    size_t m_uPacketFrames = 2;
    uint32_t m_uSsrc = 0;
    uint32_t m_uTimeStamp = 0; // Of the next frame.
    uint16_t m_uSequence = 0;
    bool m_bMarker = true;
    std::array<int16_t, uLONGEST_FRAMES * uFRAME_SAMPLES> m_anUnsent;
    size_t m_uUnsent = 0;
    uint8_t m_uEventType = 96;
    uint32_t m_uEventEveryMs = 20;
    std::optional<SEvent> m_sentEvent;

    CSrtpPath m_receiving{false};
    CPlayout m_playout;
    std::optional<uint32_t> m_uHeardEventAt;
    CDialler m_heardDigits;
};

} // namespace JxTech::PlayedDsp
