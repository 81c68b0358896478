/*
 * Plays one fax call with spandsp's T.38 terminal. Until a slot says that the channel relays fax,
 * Speak only beeps; from then on Listen feeds the received packets to the terminal, while Speak
 * moves the terminal's clock and takes away what its callback has queued. The end of the session
 * sets the outcome, which starts a last countdown in Speak; when that has run out, Listen returns
 * false and the owner calls Finish. The terminal keeps a plain pointer to this object, which
 * therefore must stay at its address.
 */
#include "platform/played/Lines/CFaxMachine.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <spandsp.h>
#include <utility>

namespace JxTech
{

namespace
{

constexpr uint32_t uPATIENCE_MS = 60'000;
constexpr uint32_t uLAST_WORDS_MS = 1000; // Its last packets get through before the relay is ended.

} // namespace

const char* CFaxMachine::CheckFile(const std::string& rstrPath, bool bSend)
{
    // With an error code these calls do not throw. A path at which nothing exists passes here and
    // is judged by the opening below.
    std::error_code error;
    if (std::filesystem::exists(rstrPath, error) && !std::filesystem::is_regular_file(rstrPath, error))
    {
        return "it is no plain file";
    }
    if (!bSend)
    {
        // Opening creates the file or empties the one that is there, so even a mere check costs
        // the old contents.
        return std::ofstream(rstrPath) ? nullptr : "it cannot be written";
    }
    std::string strMark(2, ' ');
    if (!std::ifstream(rstrPath).read(strMark.data(), 2))
    {
        return "it cannot be read";
    }
    // A TIFF file begins with its byte order, "II" for little endian or "MM" for big endian.
    return strMark == "II" || strMark == "MM" ? nullptr : "it is no TIFF file";
}

CFaxMachine::CFaxMachine(const std::string& rstrPath, bool bSend)
    : m_upTerminal(t38_terminal_init(
                       nullptr, bSend,
                       [](t38_core_state_t*, void* pThis, const uint8_t* puPacket, int nSize, int nTimes) {
                           static_cast<CFaxMachine*>(pThis)->Send({puPacket, puPacket + nSize}, nTimes);
                           return 0;
                       },
                       this),
                   &t38_terminal_free),
      m_bSend(bSend)
{
    t30_state_t* const pT30 = t38_terminal_get_t30_state(m_upTerminal.get());
    t30_set_ecm_capability(pT30, true);
    // T.6 is only allowed with error correction, which is why ECM is switched on as well.
    t30_set_supported_compressions(pT30, T30_SUPPORT_T4_1D_COMPRESSION | T30_SUPPORT_T4_2D_COMPRESSION |
                                             T30_SUPPORT_T6_COMPRESSION);
    t30_set_phase_e_handler(
        pT30, [](t30_state_t*, void* pThis, int nCode) { static_cast<CFaxMachine*>(pThis)->OnEnd(nCode); }, this);
    if (bSend)
    {
        t30_set_tx_file(pT30, rstrPath.c_str(), -1, -1);
    }
    else
    {
        t30_set_rx_file(pT30, rstrPath.c_str(), -1);
    }
}

// What ends a signal is asked for several times: no later datagram would make up for its loss. Each copy would get a
// number of its own and so count as new data; "no signal" follows instead, and carries the end as redundancy.
void CFaxMachine::Send(const std::vector<uint8_t>& rvecIfp, int nTimes)
{
    constexpr uint8_t uIS_DATA = 0x40;
    const std::vector<uint8_t> vecNoSignal{0};
    m_vecToSend.push_back({0, rvecIfp});
    // With nTimes 3 a data packet is followed by two "no signal", an indicator by two more of
    // itself. The max keeps a count of 0 from turning into a huge number of copies. The packet
    // must not be empty, as its first octet decides.
    m_vecToSend.insert(m_vecToSend.end(), std::max(nTimes - 1, 0), {0, rvecIfp[0] & uIS_DATA ? vecNoSignal : rvecIfp});
}

void CFaxMachine::Speak(STimeSlot& rSlot)
{
    if (!m_bRelayed)
    {
        Beep(rSlot);
        return;
    }
    // This may call Send, so the queue is emptied only afterwards: the packets of this step leave
    // in this slot, together with those that Listen has caused since the last one.
    t38_terminal_send_timeout(m_upTerminal.get(), uFRAME_SAMPLES);
    rSlot.m_vecFaxFromLine = std::exchange(m_vecToSend, {});
    m_uSinceEndMs += m_strOutcome.empty() ? 0 : uSTEP_MS;
    rSlot.m_bFaxOver = m_uSinceEndMs >= uLAST_WORDS_MS;
}

void CFaxMachine::Beep(STimeSlot& rSlot)
{
    constexpr uint32_t uANSWER_TONE_MS = 2600;
    constexpr uint32_t uPERIOD_MS = 3500;

    m_uBeepingMs += uSTEP_MS;
    if (m_bSend && m_uBeepingMs % uPERIOD_MS < 500)
    {
        rSlot.m_tone = {SSignalTone::eCALLING, {1100}};
    }
    else if (!m_bSend && m_uBeepingMs < uANSWER_TONE_MS)
    {
        rSlot.m_tone = {SSignalTone::eANSWER, {2100}};
    }
    else if (!m_bSend && (m_uBeepingMs - uANSWER_TONE_MS) % uPERIOD_MS < 1500)
    {
        // A receiver gives 2100 Hz once, up to 2600 ms, then 1650 Hz for 1500 ms of every 3500:
        // silent from 4100 ms, it begins again at 6100. The subtraction cannot wrap, because the
        // branch before takes all smaller times.
        rSlot.m_tone = {SSignalTone::eV21, {1650}};
    }

    if (rSlot.m_tone)
    {
        // The sine is set anew only for another frequency, otherwise it runs on from step to step.
        if (m_uSineHz != rSlot.m_tone->m_auHz[0])
        {
            m_uSineHz = rSlot.m_tone->m_auHz[0];
            m_sine.Set(m_uSineHz, GetPeak(rSlot.m_tone->m_nDbm));
        }
        m_sine.AddTo(rSlot.m_fromLine);
    }
}

bool CFaxMachine::Listen(const STimeSlot& rSlot)
{
    // Once relayed, it stays so: a later slot without the mark does not bring the beeps back.
    m_bRelayed = m_bRelayed || rSlot.m_bFaxRelay;
    for (const SFaxPacket& rstPacket : rSlot.m_vecFaxToLine)
    {
        t38_core_rx_ifp_packet(t38_terminal_get_t38_core_state(m_upTerminal.get()), rstPacket.m_vecIfp.data(),
                               static_cast<int>(rstPacket.m_vecIfp.size()), rstPacket.m_uNumber);
    }
    // Both clocks advance only in Speak, so time in which the line is not connected does not count
    // against the patience.
    return m_bRelayed ? m_uSinceEndMs < uLAST_WORDS_MS : m_uBeepingMs < uPATIENCE_MS;
}

std::string CFaxMachine::Finish()
{
    if (m_bRelayed && m_strOutcome.empty())
    {
        // Breaking off makes spandsp call OnEnd, which fills the outcome before it is read below.
        t30_terminate(t38_terminal_get_t30_state(m_upTerminal.get()));
    }
    return m_strOutcome.empty() ? "failed The call did not change to T.38" : m_strOutcome;
}

void CFaxMachine::OnEnd(int nCode)
{
    t30_stats_t stStatistics;
    t30_get_transfer_statistics(t38_terminal_get_t30_state(m_upTerminal.get()), &stStatistics);
    m_strOutcome = nCode == T30_ERR_OK ? "ok " + std::to_string(m_bSend ? stStatistics.pages_tx : stStatistics.pages_rx)
                                       : std::string("failed ") + t30_completion_code_to_str(nCode);
}

} // namespace JxTech
