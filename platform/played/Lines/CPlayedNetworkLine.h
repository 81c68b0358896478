#pragma once

#include "platform/played/Lines/CPlayedLine.h"

namespace JxTech
{

// A line to the telephone network: an exchange, and behind it the one subscriber whom every number reaches.
class CPlayedNetworkLine final : public CPlayedLine
{
public:
    using CPlayedLine::CPlayedLine;

    std::string Do(std::string_view verb, std::string_view argument) override;

    bool IsSeized() const { return m_eState != eIDLE && m_eState != eRINGING; }

    // Until the gateway releases the line: as an exchange does that has no other way to say that the call is over.
    void PlayBusyTone(uint16_t uFirstHz, uint16_t uSecondHz, uint32_t uOnMs, uint32_t uOffMs);

    struct SCallProgressTone
    {
        SSignalTone m_stSound;
        std::array<uint32_t, 4> m_auMs{}; // On and off in turn. None: steady.
    };

private:
    enum EState
    {
        eIDLE,
        eRINGING,   // The subscriber calls the gateway.
        eDIALLING,  // The gateway has seized the line; dial tone until its first digit.
        eCONNECTED, // The subscriber's phone rings, or he talks.
        eBUSY_TONE,
        eDROPPED, // The call is over, and the gateway still holds the line.
    };

    void Speak(TTimeSlots& raSlots) override;
    void Listen(TTimeSlots& raSlots) override;
    void BeginAnew() override { Enter(eIDLE); }
    void OnOrder(uint32_t uSignal, uint32_t uValue) override;
    void OnHook() override;

    std::string Call(std::string_view number);
    std::string SetDialTone(std::string_view hz);
    std::string HangUpByTone(std::string_view tone);
    SCallProgressTone GetDialTone() const;
    void Drop();
    void Enter(EState eState);
    void Ring(STimeSlot& rSlot);
    void Begin(const SCallProgressTone& rstTone);
    void CollectDigits(const TFrame& rFrame);

    EState m_eState = eIDLE;
    uint32_t m_uInStateMs = 0; // While dialling: since the last digit.
    bool m_bPlugged = true;
    bool m_bAwaitsCurrent = false; // The gateway has taken the line while the cable was out.
    bool m_bToldRinging = false;
    std::string m_strNumber; // Who calls, or what is dialled.

    CRingCadence m_cadence;
    CDigitDetector m_detector;
    std::array<CSine, 2> m_aSines;
    SCallProgressTone m_stTone;
    std::optional<uint16_t> m_uDialToneHz; // In place of the country's; 0 is an exchange that gives none.
};

} // namespace JxTech
