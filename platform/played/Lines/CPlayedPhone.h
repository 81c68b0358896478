#pragma once

#include "platform/played/Lines/CPlayedLine.h"

namespace JxTech
{

// A phone with a display, a message lamp and a fax machine beside it.
class CPlayedPhone final : public CPlayedLine
{
public:
    using CPlayedLine::CPlayedLine;

    bool HasPower() const { return m_uPowerOffMs == 0; }

private:
    static constexpr uint32_t uUNTIL_TOLD = UINT32_MAX;

    void Speak(TTimeSlots& raSlots) override;
    void Listen(TTimeSlots& raSlots) override;
    void BeginAnew() override;
    void OnOrder(uint32_t uSignal, uint32_t uValue) override;
    void OnHook() override;
    void OnFlash() override;

    void ReportHook();
    void Ring();
    void StopRinging();
    void Show(const SLineData& rstData);
    void ListenForNumber(const TFrame& rFrame);

    CRingCadence m_cadence;
    bool m_bToldRinging = false;
    bool m_bReportedLifted = false;
    uint32_t m_uOneRingMs = 0;  // What is left of it,
    uint32_t m_uPowerOffMs = 0; // of the power cut,
    uint32_t m_uFlashMs = 0;    // and of the break.
    uint32_t m_uStillMs = 0;    // Since a lone ring has ended.

    CDigitDetector m_numberDetector; // For countries that send the caller's number as digits.
    std::string m_strNumber;
    uint32_t m_uSinceDigitMs = 0;
};

} // namespace JxTech
