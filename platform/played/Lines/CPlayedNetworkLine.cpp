/*
 * Plays the exchange and the subscriber behind it as a state machine. The gateway's messages come
 * to OnOrder, which seizes, answers or releases the line; commands come to Do, and a change of the
 * subscriber's handset to OnHook. They all change the state through Enter, which on a real change
 * clears the number, the timer, the cadence and the tone, so what a new state needs has to be set
 * after it. In each step Speak puts rings, the caller's identity or a tone on the line, and Listen
 * advances the timer and gathers the dialled digits.
 */
#include "platform/played/Lines/CPlayedNetworkLine.h"

#include <numeric>

namespace JxTech
{

namespace
{

using SCallProgressTone = CPlayedNetworkLine::SCallProgressTone;

// The exchange stands in the country that the gateway sets the line up for. Nothing names it, but the impedance, and
// among those of 600 ohms the ring, give it away.
constexpr struct
{
    std::string_view m_impedance;
    std::string_view m_ring; // Its beginning.
    SCallProgressTone m_stTone;
} astDIAL_TONES[] = {
    {"Austria", "", {{.m_auHz = {450}}}},
    {"Brazil", "", {{.m_auHz = {425}}}},
    {"Czech Republic", "", {{.m_auHz = {425}}, {330, 330, 660, 660}}},
    {"France", "", {{.m_auHz = {440}}}},
    {"Germany", "", {{.m_auHz = {425}}}}, // And Switzerland.
    {"Italy", "", {{.m_auHz = {425}}, {200, 200, 600, 1000}}},
    {"Spain", "", {{.m_auHz = {425}}}},
    {"600", "400-200-", {{.m_auHz = {350, 450}}}},  // The Emirates.
    {"600", "1000-3000", {{.m_auHz = {400}}}},      // Israel.
    {"600", "1000-4000", {{.m_auHz = {425, 450}}}}, // Mexico's and China's together: their lines are alike.
};
constexpr SCallProgressTone stUSUAL_DIAL_TONE{{.m_auHz = {350, 440}}};

// What a phone shows of callers without a number.
constexpr std::string_view strPRIVATE = "private";
constexpr std::string_view strUNKNOWN = "unknown";

// Tells whether the tone is on at this time. With {330, 330, 660, 660} the period is 1980 ms: at
// 700 ms two lengths are passed, which turns it off and on again, and 40 ms into the third it
// sounds. Four zeros make it steady; a first frequency of 0 makes it silent, whatever the second
// is.
bool Sounds(const SCallProgressTone& rstTone, uint32_t uAtMs)
{
    const std::array<uint32_t, 4>& rauMs = rstTone.m_auMs;
    const uint32_t uPeriodMs = std::accumulate(rauMs.begin(), rauMs.end(), 0u);
    bool bOn = rstTone.m_stSound.m_auHz[0] != 0;
    if (bOn && uPeriodMs != 0)
    {
        // Below the period, the time is used up before the loop can run past the fourth length.
        uAtMs %= uPeriodMs;
        for (auto it = rauMs.begin(); uAtMs >= *it; uAtMs -= *it++)
        {
            bOn = !bOn;
        }
    }
    return bOn;
}

} // namespace

std::string CPlayedNetworkLine::Do(std::string_view verb, std::string_view argument)
{
    if (verb == "call")
    {
        return Call(argument);
    }
    if (verb == "dialtone")
    {
        return SetDialTone(argument);
    }
    if (verb == "busytone")
    {
        return HangUpByTone(argument);
    }
    if (verb != "plug" && verb != "unplug")
    {
        return CPlayedLine::Do(verb, argument);
    }
    m_bPlugged = verb == "plug";
    if (!m_bPlugged)
    {
        Drop();
    }
    else if (m_bAwaitsCurrent)
    {
        // The gateway seized the line while it was unplugged and got no answer; its order is now
        // carried out as if it had just come.
        OnOrder(eOFF_HOOK, 0);
    }
    return {};
}

std::string CPlayedNetworkLine::Call(std::string_view number)
{
    constexpr size_t uLONGEST_NUMBER = 20;
    const bool bHasNone = number == strPRIVATE || number == strUNKNOWN;
    if (number.empty() || number.size() > uLONGEST_NUMBER ||
        (!bHasNone && number.find_first_not_of("0123456789") != number.npos))
    {
        return "call takes the caller's number, of at most 20 digits, or private or unknown";
    }
    if (!m_bPlugged || m_eState != eIDLE)
    {
        return GetName() + (m_bPlugged ? " is busy" : " is unplugged");
    }
    // Lifted directly and not by Do, so OnHook does not run; the state is changed here instead.
    m_handset.SetLifted(true);
    Enter(eRINGING);
    // Has to follow Enter, which empties the number and stops the cadence.
    m_strNumber = number;
    m_cadence.Start();
    return {};
}

std::string CPlayedNetworkLine::SetDialTone(std::string_view hz)
{
    const std::optional<uint32_t> uHz = ToNumber(hz);
    if (!hz.empty() && (!uHz || *uHz >= 4000))
    {
        return "dialtone takes a frequency below 4000 Hz, or nothing for the country's";
    }
    m_uDialToneHz = uHz;
    // A gateway that is already listening for dial tone hears the new one at once. After its first
    // digit Speak keeps silent all the same.
    if (m_eState == eDIALLING)
    {
        Begin(GetDialTone());
    }
    return {};
}

std::string CPlayedNetworkLine::HangUpByTone(std::string_view tone)
{
    const std::string_view hz = TakeWord(tone);
    // Without a plus sign the whole word is the first frequency and the second becomes 0: "425
    // 500" is a single tone in bursts of 500 ms.
    const size_t uPlus = std::min(hz.find('+'), hz.size());
    const std::optional<uint32_t> uFirstHz = ToNumber(hz.substr(0, uPlus));
    const std::optional<uint32_t> uSecondHz = uPlus == hz.size() ? 0 : ToNumber(hz.substr(uPlus + 1));
    const std::optional<uint32_t> uBurstMs = ToNumber(tone);
    if (!uFirstHz || !uSecondHz || !uBurstMs || std::max(*uFirstHz, *uSecondHz) >= 4000 || *uBurstMs == 0)
    {
        return "busytone takes its frequencies and the length of a burst: 480+620 500";
    }
    if (!IsSeized())
    {
        return GetName() + " is not in a call";
    }
    // OnHook is passed over here on purpose: it would call Drop, which reports eON_HOOK, and then
    // the tone would not be the only sign that the call is over.
    m_handset.SetLifted(false);
    PlayBusyTone(*uFirstHz, *uSecondHz, *uBurstMs, *uBurstMs);
    return {};
}

SCallProgressTone CPlayedNetworkLine::GetDialTone() const
{
    if (m_uDialToneHz)
    {
        return {{.m_auHz = {*m_uDialToneHz}}};
    }
    // The first match counts. An empty ring fits every tempo, so only the rows for 600 ohms depend
    // on it; settings that fit no row get the usual tone.
    for (const auto& rstCountry : astDIAL_TONES)
    {
        if (GetSetting("impedance") == rstCountry.m_impedance &&
            GetSetting("ring_tempo").starts_with(rstCountry.m_ring))
        {
            return rstCountry.m_stTone;
        }
    }
    return stUSUAL_DIAL_TONE;
}

void CPlayedNetworkLine::PlayBusyTone(uint16_t uFirstHz, uint16_t uSecondHz, uint32_t uOnMs, uint32_t uOffMs)
{
    Enter(eBUSY_TONE);
    Begin({{.m_auHz = {uFirstHz, uSecondHz}}, {uOnMs, uOffMs}});
}

void CPlayedNetworkLine::OnOrder(uint32_t uSignal, uint32_t)
{
    if (uSignal == eOFF_HOOK || uSignal == eON_HOOK)
    {
        // A seizure without the cable is kept for the next "plug"; a release in the meantime
        // cancels it.
        m_bAwaitsCurrent = uSignal == eOFF_HOOK && !m_bPlugged;
    }
    if (uSignal == eOFF_HOOK && m_bPlugged)
    {
        Report(eOFF_HOOK);
        // Off hook answers a ringing line and starts dialling on an idle one. On a line that is
        // already seized it is merely confirmed again.
        if (!IsSeized())
        {
            Enter(m_eState == eRINGING ? eCONNECTED : eDIALLING);
        }
    }
    else if (uSignal == eON_HOOK && IsSeized())
    {
        Enter(eIDLE);
    }
}

void CPlayedNetworkLine::OnHook()
{
    if (m_handset.IsLifted())
    {
        // The state stays as it is; the call is for its first lines, which end the ringing of the
        // subscriber's phone.
        Enter(m_eState);
    }
    else if (m_eState != eDIALLING)
    {
        Drop();
    }
}

void CPlayedNetworkLine::Drop()
{
    // Only a seized line reports the end, and only once: eCONNECTED reports and becomes eDROPPED
    // until the gateway releases it, while eRINGING falls back to eIDLE without a report.
    if (IsSeized() && m_eState != eDROPPED)
    {
        Report(eON_HOOK);
    }
    Enter(IsSeized() ? eDROPPED : eIDLE);
}

void CPlayedNetworkLine::Enter(EState eState)
{
    // Comes before the comparison of states, because OnHook enters the current state just to get
    // this done.
    if (std::exchange(m_bToldRinging, false))
    {
        Tell("stops ringing");
    }
    if (std::exchange(m_eState, eState) == eState)
    {
        return;
    }
    m_uInStateMs = 0;
    m_strNumber.clear();
    m_cadence.Stop();
    m_detector.Reset();
    // Every state but eDIALLING starts silent; PlayBusyTone begins its own tone afterwards.
    Begin(eState == eDIALLING ? GetDialTone() : SCallProgressTone{});
}

void CPlayedNetworkLine::Begin(const SCallProgressTone& rstTone)
{
    m_stTone = rstTone;
    for (size_t u = 0; u < m_aSines.size(); ++u)
    {
        m_aSines[u].Set(rstTone.m_stSound.m_auHz[u], GetPeak(rstTone.m_stSound.m_nDbm));
    }
}

void CPlayedNetworkLine::Speak(TTimeSlots& raSlots)
{
    STimeSlot& rSlot = raSlots[m_uSlot];
    m_handset.Speak(rSlot, m_eState == eCONNECTED);
    if (m_eState == eRINGING)
    {
        Ring(rSlot);
        return;
    }
    // Ring is left out of this, as it keeps the identity in the slot until the next edge of the
    // cadence.
    rSlot.m_dataFromLine.reset();
    // The first digit fills m_strNumber and thereby silences the dial tone.
    if (m_strNumber.empty() && Sounds(m_stTone, m_uInStateMs))
    {
        rSlot.m_tone = m_stTone.m_stSound;
        m_aSines[0].AddTo(rSlot.m_fromLine);
        m_aSines[1].AddTo(rSlot.m_fromLine);
    }
}

void CPlayedNetworkLine::Ring(STimeSlot& rSlot)
{
    constexpr uint32_t uIDENTITY_AT_MS = 2500; // In the first pause.
    constexpr uint8_t uCALL_SETUP = 0x80;
    constexpr char cNUMBER = 0x02;
    constexpr char cWHY_NO_NUMBER = 0x04;

    if (const std::optional<ESignal> eEdge = m_cadence.Step())
    {
        Report(*eEdge);
        rSlot.m_dataFromLine.reset();
    }
    // Compared for equality so that it happens once in a call; this needs 2500 to be a multiple of
    // uSTEP_MS. The cadence's first pause runs from 2000 to 6000 ms.
    if (m_uInStateMs == uIDENTITY_AT_MS)
    {
        const char* const pszWhyNone = m_strNumber == strPRIVATE ? "P" : m_strNumber == strUNKNOWN ? "O" : nullptr;
        const std::string strValue = pszWhyNone != nullptr ? pszWhyNone : m_strNumber;
        const char cType = pszWhyNone != nullptr ? cWHY_NO_NUMBER : cNUMBER;
        // One parameter: type, length, value. The number 123 becomes 02 03 31 32 33, and "private"
        // becomes 04 01 50.
        const std::string strBytes = std::string{cType, static_cast<char>(strValue.size())} + strValue;
        rSlot.m_dataFromLine = {uCALL_SETUP, {strBytes.begin(), strBytes.end()}};
    }
}

void CPlayedNetworkLine::Listen(TTimeSlots& raSlots)
{
    STimeSlot& rSlot = raSlots[m_uSlot];
    m_uInStateMs += uSTEP_MS;
    m_handset.Listen(rSlot, m_eState == eCONNECTED);
    if (m_eState == eDIALLING)
    {
        CollectDigits(rSlot.m_toLine);
    }
    Clear(rSlot);
}

void CPlayedNetworkLine::CollectDigits(const TFrame& rFrame)
{
    constexpr uint32_t uEND_OF_NUMBER_MS = 1800; // Longer than a pause in the dialling.
    constexpr size_t uLONGEST_NUMBER = 64;

    if (const char cDigit = m_detector.Listen(rFrame).m_cBegun)
    {
        m_strNumber += cDigit;
        m_uInStateMs = 0;
    }
    // With no digit yet the time does not count, so a silent gateway keeps its dial tone. The 64th
    // digit ends the number without a wait.
    if ((!m_strNumber.empty() && m_uInStateMs >= uEND_OF_NUMBER_MS) || m_strNumber.size() == uLONGEST_NUMBER)
    {
        // Told before Enter, which clears the number.
        Tell("is dialled " + m_strNumber);
        Enter(eCONNECTED);
        // Set after Enter, which would otherwise take it for a ringing that is over and tell so. A
        // subscriber with the handset already lifted is connected without a ring.
        m_bToldRinging = !m_handset.IsLifted();
        if (m_bToldRinging)
        {
            Tell("rings");
        }
    }
}

} // namespace JxTech
