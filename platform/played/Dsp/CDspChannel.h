#pragma once

#include "platform/played/Dsp/CDspVoice.h"
#include "platform/played/Dsp/CToneProgram.h"
#include "platform/played/STimeSlot.h"

namespace JxTech::PlayedDsp
{

// An open channel of the played DSP: between a time slot and the network, with its generators and detectors.
class CDspChannel
{
public:
    CDspChannel(IHost& rHost, uint16_t uChannel) : m_rHost(rHost), m_uChannel(uChannel), m_voice(rHost, uChannel) {}

    void Obey(const SMessage& rstMessage);
    void Receive(std::span<uint8_t> packet);

    // The two halves of a step. Between them the DSP mixes what each side is to hear.
    void Listen(TTimeSlots& raSlots, TFrame& rFromLine, TFrame& rFromNetwork);
    void Speak(TTimeSlots& raSlots, TFrame toLine, TFrame toNetwork);

private:
    enum EMode
    {
        eIDLE,
        eVOICE,
        eFAX_RELAY,
    };

    enum EDigitAction : uint16_t
    {
        eTELL_HOST = 1,
        eSEND_EVENTS = 2,
        eKEEP_OUT_OF_VOICE = 4,
    };

    // Something that the host has asked for and that ends with a report.
    struct SJob
    {
        uint16_t m_uTransaction = 0;
        uint32_t m_uLeftMs = 0; // 0: it is not timed.
    };

    STimeSlot* GetSlot(TTimeSlots& raSlots) const;
    void Report(EReport eId, uint16_t uTransaction, std::initializer_list<uint16_t> words);

    void SetMode(EMode eMode);
    void Dial(const SMessage& rstMessage);
    void ControlLineData(const SMessage& rstMessage);
    void ReportStatistics(const SMessage& rstMessage);

    void DetectDigits(TFrame& rFromLine);
    void DetectTone(const std::optional<SSignalTone>& rTone);
    void DetectSilence(bool bSilent);
    void ExchangeLineData(STimeSlot& rSlot);
    void ReportLineData(const SLineData& rstData);
    void ReceiveFax(std::span<const uint8_t> datagram);
    void RelayFax(STimeSlot& rSlot);
    void TracePcm(uint16_t uDirection, const TFrame& rFrame);

    IHost& m_rHost;
    const uint16_t m_uChannel;
    uint16_t m_uSlot = 0; // From 1; 0 has no line.
    uint16_t m_uNowMs = 0;
    EMode m_eMode = eIDLE;
    bool m_bOpenToNetwork = false;
    bool m_bOpenToLine = false;
    CDspVoice m_voice;

    CToneProgram m_tone;
    uint16_t m_uToneTransaction = 0;
    CDialler m_dialler;
    uint16_t m_uDialTransaction = 0;

    CDigitDetector m_detector;
    bool m_bDetectDigits = false;
    uint16_t m_uDigitActions = 0;
    uint16_t m_uDigitBeganMs = 0;
    bool m_bDigitTold = false;
    uint32_t m_uWatchedTones = 0; // A bit for each number.
    std::optional<SSignalTone> m_toldTone;
    std::optional<SJob> m_silenceWatch;
    uint32_t m_uSilentMs = 0;

    std::optional<SJob> m_dataJob;
    std::optional<SLineData> m_dataToSend; // Without it the job is to listen.

    uint16_t m_uNextFaxSent = 0;
    uint16_t m_uLastDatagram = 0; // Its number, also if it was refused. The next fax may go on from there.
    std::optional<uint16_t> m_uLastFaxReceived;
    std::vector<SFaxPacket> m_vecFaxReceived;
    uint16_t m_uFaxCount = 0;
    uint32_t m_uFaxPauseMs = 0;

    bool m_bMuLawSlot = false;
    uint16_t m_uTracedDirections = 0;
    uint16_t m_auTraceNumbers[2] = {};
};

} // namespace JxTech::PlayedDsp
