/*
 * Plays a phone by means of countdowns, one each for a lone ring, the quiet after it, a power cut,
 * a flash and the end of a number sent as digits. OnOrder, OnHook and OnFlash start or cancel
 * them, and Speak and Listen run them down step by step and report or tell what follows. Without
 * power neither hook changes nor flashes are reported; ReportHook compares the handset with what
 * was last reported and makes up for it when the current returns.
 */
#include "platform/played/Lines/CPlayedPhone.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// True in the step in which the time runs out.
bool CountDown(uint32_t& ruLeftMs)
{
    // A time of 0 is one that is not running and gives false, so each countdown fires once.
    const bool bRan = ruLeftMs != 0;
    ruLeftMs -= std::min(ruLeftMs, uSTEP_MS);
    return bRan && ruLeftMs == 0;
}

// The parameters of a message in the multiple-data form, by their type.
std::map<uint8_t, std::string> GetParameters(const std::vector<uint8_t>& rvecBytes)
{
    std::map<uint8_t, std::string> mapParameters;
    // Each parameter is a type, a length and that many bytes. One that claims more than is left
    // ends the reading: in 02 03 31 32 33 07 05 41 the number is 123 and the cut-off name is
    // dropped. Of two with the same type the later one stays.
    for (auto it = rvecBytes.begin(); rvecBytes.end() - it >= 2 && rvecBytes.end() - it >= 2 + it[1]; it += 2 + it[1])
    {
        mapParameters[it[0]].assign(it + 2, it + 2 + it[1]);
    }
    return mapParameters;
}

// A caller's name must not begin an event of its own.
std::string ToPrintable(std::string strText)
{
    std::ranges::replace_if(
        strText, [](unsigned char c) { return c < ' '; }, '?');
    return strText;
}

// The number within its frame of letters. In Brazil's, from A to C, the caller's category comes first; D1# and D2#
// say why there is none.
std::string ReadDigitMessage(std::string strDigits)
{
    if (strDigits == "D1#" || strDigits == "D2#")
    {
        return strDigits[1] == '1' ? "private" : "unknown";
    }
    if (strDigits.starts_with('A') && strDigits.ends_with('C'))
    {
        // Removes the A and the category behind it: A155512C becomes 55512C, and the filter below
        // takes off the C.
        strDigits.erase(0, 2);
    }
    std::erase_if(strDigits, [](char c) { return c < '0' || c > '9'; });
    return strDigits.empty() ? "unknown" : strDigits;
}

} // namespace

void CPlayedPhone::BeginAnew()
{
    StopRinging();
    m_uPowerOffMs = m_uFlashMs = 0;
    // As if the handset had been reported down, so that one which is lifted is reported again. The
    // power is restored before, since ReportHook does nothing without it.
    m_bReportedLifted = false;
    ReportHook();
}

void CPlayedPhone::OnOrder(uint32_t uSignal, uint32_t uValue)
{
    switch (uSignal)
    {
    case eRING_ON:
        if (!m_handset.IsLifted())
        {
            m_cadence.Start(GetSetting("ring_tempo"));
            Ring();
        }
        break;
    case eONE_RING:
        // At least one step, as CountDown would not fire for 0 and the end of the ring would go
        // unreported.
        m_uOneRingMs = std::max(uValue, uSTEP_MS);
        Ring();
        break;
    case eRING_OFF:
        StopRinging();
        break;
    case ePOWER:
        // uUNTIL_TOLD lasts until another ePOWER order; 0 restores the current at once, and
        // ReportHook then catches up.
        m_uPowerOffMs = uValue;
        ReportHook();
        break;
    default:
        break;
    }
}

void CPlayedPhone::OnHook()
{
    // Lifting the handset or putting it down cancels a break that is still running, and no eFLASH
    // follows.
    m_uFlashMs = 0;
    if (m_handset.IsLifted())
    {
        StopRinging();
        m_strNumber.clear(); // The display has not heard the rest.
        m_uSinceDigitMs = 0;
        m_numberDetector.Reset();
    }
    ReportHook();
}

// The break is as long as the line wants it to be; keys that are pressed meanwhile wait.
void CPlayedPhone::OnFlash()
{
    constexpr uint32_t uUSUAL_BREAK_MS = 300;
    const std::string strTimes = GetSetting("flash_hook_time");
    std::string_view times = strTimes;
    m_uFlashMs = std::max(ToNumber(TakeWord(times)).value_or(uUSUAL_BREAK_MS), uSTEP_MS);
}

// Without current the line cannot know where the handset is.
void CPlayedPhone::ReportHook()
{
    if (HasPower() && m_bReportedLifted != m_handset.IsLifted())
    {
        m_bReportedLifted = m_handset.IsLifted();
        Report(m_bReportedLifted ? eOFF_HOOK : eON_HOOK);
    }
}

void CPlayedPhone::Ring()
{
    // Told once for all the bursts of a call, until StopRinging.
    if (!m_handset.IsLifted() && !std::exchange(m_bToldRinging, true))
    {
        Tell("rings");
    }
}

void CPlayedPhone::StopRinging()
{
    m_cadence.Stop();
    m_uOneRingMs = m_uStillMs = 0;
    if (std::exchange(m_bToldRinging, false))
    {
        Tell("stops ringing");
    }
}

void CPlayedPhone::Speak(TTimeSlots& raSlots)
{
    // Long enough for the caller's identity, after which the ringing proper begins.
    constexpr uint32_t uAFTER_ONE_RING_MS = 4000;

    if (const std::optional<ESignal> eEdge = m_cadence.Step())
    {
        Report(*eEdge);
    }
    if (CountDown(m_uOneRingMs))
    {
        Report(eONE_RING);
        m_uStillMs = uAFTER_ONE_RING_MS;
    }
    // If no ordinary ringing has begun since the lone ring, the call is given up. If it has, the
    // phone goes on ringing without being told of twice.
    if (CountDown(m_uStillMs) && !m_cadence.IsRinging())
    {
        StopRinging();
    }
    // An open-ended cut is not counted down at all.
    if (m_uPowerOffMs != uUNTIL_TOLD && CountDown(m_uPowerOffMs))
    {
        Report(ePOWER);
        ReportHook();
    }

    if (m_uFlashMs == 0)
    {
        m_handset.Speak(raSlots[m_uSlot], HasPower());
    }
    else if (CountDown(m_uFlashMs) && HasPower())
    {
        Report(eFLASH);
        m_handset.Hesitate();
    }
}

void CPlayedPhone::Listen(TTimeSlots& raSlots)
{
    STimeSlot& rSlot = raSlots[m_uSlot];
    m_handset.Listen(rSlot, HasPower());
    if (HasPower() && rSlot.m_dataToLine)
    {
        Show(*rSlot.m_dataToLine);
    }
    // Digits that carry the caller's number come before the answer; with the handset lifted they
    // would be the talk's own.
    if (!m_handset.IsLifted())
    {
        ListenForNumber(rSlot.m_toLine);
    }
    // Last, because it wipes the data and the sound that are read above.
    Clear(rSlot);
}

void CPlayedPhone::Show(const SLineData& rstData)
{
    enum EType : uint8_t
    {
        eSINGLE_CALLER = 0x04,
        eSINGLE_LAMP = 0x06,
        eLAMP = 0x82,
    };
    enum EParameter : uint8_t
    {
        eNUMBER = 0x02,
        eDIALLABLE_NUMBER = 0x03,
        eWHY_NO_NUMBER = 0x04,
        eNAME = 0x07,
        eINDICATOR = 0x0B,
    };
    constexpr size_t uDATE_SIZE = 8;

    const std::vector<uint8_t>& rvecBytes = rstData.m_vecBytes;
    std::map<uint8_t, std::string> mapText = GetParameters(rvecBytes);
    if (rstData.m_uType == eLAMP)
    {
        Tell(mapText[eINDICATOR] == "\xFF" ? "lamp on" : "lamp off");
    }
    else if (rstData.m_uType == eSINGLE_LAMP)
    {
        Tell(!rvecBytes.empty() && rvecBytes[0] == 'B' ? "lamp on" : "lamp off");
    }
    else if (rstData.m_uType == eSINGLE_CALLER)
    {
        // The first eight bytes are skipped; a message shorter than that shows an empty text
        // instead of reading past its end.
        Tell("shows " + ToPrintable({rvecBytes.begin() + std::min(uDATE_SIZE, rvecBytes.size()), rvecBytes.end()}));
    }
    else
    {
        // A parameter that did not come reads as empty. With neither number, "P" shows as private
        // and anything else as unknown.
        const std::string strNumber = mapText[eNUMBER] + mapText[eDIALLABLE_NUMBER];
        const char* const pszAbsent = mapText[eWHY_NO_NUMBER] == "P" ? "private" : "unknown";
        const std::string strName = mapText[eNAME].empty() ? "" : ' ' + mapText[eNAME];
        Tell("shows " + ToPrintable((strNumber.empty() ? pszAbsent : strNumber) + strName));
    }
}

void CPlayedPhone::ListenForNumber(const TFrame& rFrame)
{
    constexpr uint32_t uEND_OF_NUMBER_MS = 400;
    if (const char cDigit = m_numberDetector.Listen(rFrame).m_cBegun)
    {
        m_strNumber += cDigit;
        m_uSinceDigitMs = uEND_OF_NUMBER_MS;
    }
    // Each digit starts the 400 ms again, so the number is shown once they pass without another.
    // It is emptied as it is read, ready for the next call.
    if (CountDown(m_uSinceDigitMs))
    {
        Tell("shows " + ReadDigitMessage(std::exchange(m_strNumber, {})));
    }
}

} // namespace JxTech
