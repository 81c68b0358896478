#pragma once

#include "platform/played/STimeSlot.h"

struct t38_terminal_state_s;

namespace JxTech
{

// A fax machine for one call. It gives the tones by which a gateway knows it, and once its channel relays fax it sends
// or receives the pages of a TIFF file as IFP packets.
class CFaxMachine
{
public:
    // What is wrong with the file, or null.
    static const char* CheckFile(const std::string& rstrPath, bool bSend);

    CFaxMachine(const std::string& rstrPath, bool bSend);

    void Speak(STimeSlot& rSlot);
    bool Listen(const STimeSlot& rSlot); // False when it has finished.
    std::string Finish();                // "ok 2" or "failed WHY"; it breaks off what still runs.

private:
    void Beep(STimeSlot& rSlot);
    void Send(const std::vector<uint8_t>& rvecIfp, int nTimes);
    void OnEnd(int nCode);

    const std::unique_ptr<t38_terminal_state_s, int (*)(t38_terminal_state_s*)> m_upTerminal;
    const bool m_bSend;
    bool m_bRelayed = false;
    uint32_t m_uBeepingMs = 0;
    uint32_t m_uSinceEndMs = 0;
    std::string m_strOutcome;
    CSine m_sine;
    uint16_t m_uSineHz = 0;
    std::vector<SFaxPacket> m_vecToSend;
};

} // namespace JxTech
