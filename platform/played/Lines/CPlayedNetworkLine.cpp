#include "platform/played/Lines/CPlayedNetworkLine.h"

namespace JxTech
{

std::string CPlayedNetworkLine::Do(std::string_view verb, std::string_view argument)
{
    if (verb == "call")
    {
        return Call(argument);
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
        OnOrder(eOFF_HOOK, 0);
    }
    return {};
}

std::string CPlayedNetworkLine::Call(std::string_view number)
{
    constexpr size_t uLONGEST_NUMBER = 20;
    if (number.empty() || number.size() > uLONGEST_NUMBER || number.find_first_not_of("0123456789") != number.npos)
    {
        return "call takes the caller's number, of at most 20 digits";
    }
    if (!m_bPlugged || m_eState != eIDLE)
    {
        return GetName() + (m_bPlugged ? " is busy" : " is unplugged");
    }
    m_handset.SetLifted(true);
    Enter(eRINGING);
    m_strNumber = number;
    m_cadence.Start();
    return {};
}

void CPlayedNetworkLine::PlayBusyTone(uint16_t uFirstHz, uint16_t uSecondHz, uint32_t uOnMs, uint32_t uOffMs)
{
    m_stBusyTone = {.m_auHz = {uFirstHz, uSecondHz}};
    m_uBusyOnMs = uOnMs;
    m_uBusyPeriodMs = std::max(uOnMs + uOffMs, uSTEP_MS);
    Enter(eBUSY_TONE);
}

void CPlayedNetworkLine::OnOrder(uint32_t uSignal, uint32_t)
{
    if (uSignal == eOFF_HOOK || uSignal == eON_HOOK)
    {
        m_bAwaitsCurrent = uSignal == eOFF_HOOK && !m_bPlugged;
    }
    if (uSignal == eOFF_HOOK && m_bPlugged)
    {
        Report(eOFF_HOOK);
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
        Enter(m_eState);
    }
    else if (m_eState != eDIALLING)
    {
        Drop();
    }
}

void CPlayedNetworkLine::Drop()
{
    if (IsSeized() && m_eState != eDROPPED)
    {
        Report(eON_HOOK);
    }
    Enter(IsSeized() ? eDROPPED : eIDLE);
}

void CPlayedNetworkLine::Enter(EState eState)
{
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
    const SSignalTone& rstTone = eState == eBUSY_TONE ? m_stBusyTone : m_stDialTone;
    for (size_t u = 0; u < m_aSines.size(); ++u)
    {
        m_aSines[u].Set(rstTone.m_auHz[u], GetPeak(rstTone.m_nDbm));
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
    rSlot.m_dataFromLine.reset();
    if (m_eState == eDIALLING && m_strNumber.empty())
    {
        Play(m_stDialTone, rSlot);
    }
    else if (m_eState == eBUSY_TONE && m_uInStateMs % m_uBusyPeriodMs < m_uBusyOnMs)
    {
        Play(m_stBusyTone, rSlot);
    }
}

void CPlayedNetworkLine::Ring(STimeSlot& rSlot)
{
    constexpr uint32_t uIDENTITY_AT_MS = 2500; // In the first pause.
    constexpr uint8_t uCALL_SETUP = 0x80;
    constexpr uint8_t uNUMBER = 0x02;

    if (const std::optional<ESignal> eEdge = m_cadence.Step())
    {
        Report(*eEdge);
        rSlot.m_dataFromLine.reset();
    }
    if (m_uInStateMs == uIDENTITY_AT_MS)
    {
        const std::string strBytes = std::string{uNUMBER, static_cast<char>(m_strNumber.size())} + m_strNumber;
        rSlot.m_dataFromLine = {uCALL_SETUP, {strBytes.begin(), strBytes.end()}};
    }
}

void CPlayedNetworkLine::Play(const SSignalTone& rstTone, STimeSlot& rSlot)
{
    if (rstTone.m_auHz[0] != 0)
    {
        rSlot.m_tone = rstTone;
        m_aSines[0].AddTo(rSlot.m_fromLine);
        m_aSines[1].AddTo(rSlot.m_fromLine);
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
    if ((!m_strNumber.empty() && m_uInStateMs >= uEND_OF_NUMBER_MS) || m_strNumber.size() == uLONGEST_NUMBER)
    {
        Tell("is dialled " + m_strNumber);
        Enter(eCONNECTED);
        m_bToldRinging = !m_handset.IsLifted();
        if (m_bToldRinging)
        {
            Tell("rings");
        }
    }
}

} // namespace JxTech
