#pragma once

#include "platform/played/Lines/CEar.h"
#include "platform/played/Lines/CFaxMachine.h"
#include "platform/played/Lines/WaveFile.h"
#include "platform/played/PlayedParts.h"

namespace JxTech
{

// The person at a line: keys, mouth and ear, or the fax machine that has taken the call over.
class CHandset
{
public:
    explicit CHandset(const CPlayedPort& rPort) : m_rPort(rPort) {}

    // dial, tone, play, record and fax. Answers why it cannot be done, or nothing.
    std::string Do(std::string_view verb, std::string_view argument);

    bool IsLifted() const { return m_bLifted; }
    void SetLifted(bool bLifted); // Putting it down ends the keys, the speaking and the fax.
    void ExpectChange() { m_ear.ExpectChange(); }
    void Hesitate(); // Nobody dials in the instant in which the line comes back.

    // While it is not connected nothing gets through, and the keys wait.
    void Speak(STimeSlot& rSlot, bool bConnected);
    void Listen(STimeSlot& rSlot, bool bConnected);

private:
    std::string Dial(std::string_view digits);
    std::string SetTone(std::string_view hz);
    std::string Play(std::string_view file);
    std::string Record(std::string_view file);
    std::string Fax(std::string_view argument);
    void EndFax();

    const CPlayedPort& m_rPort;
    bool m_bLifted = false;
    uint32_t m_uHesitationMs = 0;

    CDialler m_keys;
    CSine m_tone;
    std::vector<int16_t> m_vecSpeech;
    size_t m_uSpoken = 0;
    CEar m_ear;
    CWaveWriter m_recording;
    std::unique_ptr<CFaxMachine> m_upFax;
};

} // namespace JxTech
