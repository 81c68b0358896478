/*
 * Sorts what reaches an analog line from its two ends. Do turns commands into handset changes and
 * then calls OnHook or OnFlash; Obey records the gateway's messages and passes them to OnOrder,
 * while Write gathers the settings that GetSetting looks up. The derived lines answer with Report
 * and end their step with Clear. CRingCadence, advanced once a step, gives them the edges of the
 * ring bursts.
 */
#include "platform/played/Lines/CPlayedLine.h"

#include <algorithm>
#include <sstream>

namespace JxTech
{

CPlayedLine::CPlayedLine(std::shared_ptr<SPlayedBus> spBus, std::string strName, uint32_t uSlot)
    : CPlayedPort(std::move(spBus), std::move(strName)), m_uSlot(uSlot)
{
}

std::string CPlayedLine::Do(std::string_view verb, std::string_view argument)
{
    if (verb != "lift" && verb != "hangup" && verb != "flash")
    {
        return m_handset.Do(verb, argument);
    }
    if (!argument.empty())
    {
        return std::string(verb) + " takes nothing more";
    }

    if (verb == "flash")
    {
        if (!m_handset.IsLifted())
        {
            return GetName() + " is not lifted";
        }
        m_handset.ExpectChange();
        OnFlash();
    }
    else if (m_handset.IsLifted() != (verb == "lift"))
    {
        // The handset must change first: the OnHook of both lines asks it where it is now. Lifting
        // a lifted handset does nothing.
        m_handset.SetLifted(verb == "lift");
        OnHook();
    }
    return {};
}

std::string CPlayedLine::GetSetting(std::string_view key) const
{
    const auto it = m_mapSettings.find(key);
    return it == m_mapSettings.end() ? std::string() : it->second;
}

void CPlayedLine::Obey(uint32_t uSignal, uint32_t uValue)
{
    constexpr size_t uKEPT_ORDERS = 1000;
    // TakeOrders leaves an empty vector behind, so the room is reserved anew. Orders past the
    // limit are still obeyed, just not recorded.
    m_vecOrders.reserve(uKEPT_ORDERS);
    if (m_vecOrders.size() < uKEPT_ORDERS)
    {
        m_vecOrders.push_back(uSignal);
    }
    OnOrder(uSignal, uValue);
}

// m_dataFromLine stays: a caller's identity has to outlast the step that sets it.
void CPlayedLine::Clear(STimeSlot& rSlot)
{
    rSlot.m_fromLine = rSlot.m_toLine = {};
    rSlot.m_tone.reset();
    rSlot.m_dataToLine.reset();
    rSlot.m_bFaxRelay = rSlot.m_bFaxOver = false;
    rSlot.m_vecFaxFromLine.clear();
    rSlot.m_vecFaxToLine.clear();
}

// Nothing reaches the file: a board that is kept would grow with every call, or lose its keys.
std::optional<ssize_t> CPlayedLine::Write(const void* pData, size_t uSize)
{
    const std::lock_guard lock(m_spBus->m_mutex);
    ParseDriverText({static_cast<const char*>(pData), uSize}, m_mapSettings);
    return uSize;
}

void CRingCadence::Start(std::string_view tempo)
{
    std::string strTimes(tempo);
    std::ranges::replace(strTimes, '-', ' ');
    std::istringstream times(strTimes);
    m_vecTimesMs.clear();
    // Reads pairs until an on time of 0 or the end: "2000-4000-0-0" leaves {2000, 4000}.
    for (uint32_t uOnMs = 0, uOffMs = 0; times >> uOnMs >> uOffMs && uOnMs != 0;)
    {
        m_vecTimesMs.insert(m_vecTimesMs.end(), {uOnMs, uOffMs});
    }
    if (m_vecTimesMs.empty())
    {
        m_vecTimesMs = {2000, 4000};
    }
    m_uNext = 0;
    m_uLeftMs = 0;
}

std::optional<CPlayedLine::ESignal> CRingCadence::Step()
{
    // Taking at most what is left keeps the unsigned time from wrapping. As Start sets it to 0,
    // the first step already gives eRING_ON.
    m_uLeftMs -= std::min(m_uLeftMs, uSTEP_MS);
    if (!IsRinging() || m_uLeftMs != 0)
    {
        return std::nullopt;
    }
    const bool bBurst = m_uNext % 2 == 0;
    m_uLeftMs = m_vecTimesMs[m_uNext];
    m_uNext = (m_uNext + 1) % m_vecTimesMs.size();
    return bBurst ? CPlayedLine::eRING_ON : CPlayedLine::eRING_OFF;
}

} // namespace JxTech
