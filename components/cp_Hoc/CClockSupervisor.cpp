#include "cp_Hoc/CClockSupervisor.h"

#include "Config/CVornConfigurable.h"
#include "Events/IHostEvents.h"
#include "Kernel/CTimer.h"
#include "Time/FormatLocalTime.h"

#include <utility>

namespace JxTech
{

namespace
{

constexpr SVornMsgInfo ms_stCLOCK_SYNCHRONIZED{"ClockSynchronized", 75, eSEV_INFO};
constexpr SVornMsgInfo ms_stCLOCK_RESYNCHRONIZED{"ClockResynchronized", 77, eSEV_WARNING};
constexpr SVornMsgInfo ms_stCLOCK_DESYNCHRONIZED{"ClockDesynchronized", 78, eSEV_ERROR};

constexpr int64_t nMS_PER_DAY = CTime::uMS_PER_DAY;
constexpr uint32_t uMAX_DRIFT_MS = 1000; // More is a jump.

CString FormatClockTime(int64_t nMoment)
{
    CTime time(false);
    time.SetMoment(nMoment, true);
    CString strTime = FormatLocalTime(time, "%d/%m/%Y %H:%M:%S");
    strTime.Format(strTime.GetSize(), "::%04d", static_cast<int>(nMoment % 1000));
    return strTime;
}

} // namespace

bool CClockSupervisor::HasClockBeenSet()
{
    // Without a battery it begins earlier.
    return CTime(true).GetMoment(true) / nMS_PER_DAY >= CTime::GetJulianDate(2005, 1, 1);
}

void CClockSupervisor::Start()
{
    const int64_t nNowMs = CTime(true).GetMoment(true);
    m_nAheadMs = nNowMs - CTimer::GetSystemUpTimeMs();
    m_bSynchronized = HasClockBeenSet();
    if (m_bSynchronized)
    {
        m_rService.Notify(ms_stCLOCK_SYNCHRONIZED, {FormatClockTime(nNowMs)});
    }
    GetEventDispatcher<CHostEventDispatcher>().EvTimeSynchronizationChangedA(0, 0, m_bSynchronized);
}

void CClockSupervisor::OnTimeUpdated()
{
    const int64_t nNowMs = CTime(true).GetMoment(true);
    const int64_t nUpMs = CTimer::GetSystemUpTimeMs();
    const int64_t nExpectedMs = nUpMs + std::exchange(m_nAheadMs, nNowMs - nUpMs);
    const uint32_t uDays = std::abs(nNowMs / nMS_PER_DAY - nExpectedMs / nMS_PER_DAY);
    const uint32_t uMs = std::abs(nNowMs % nMS_PER_DAY - nExpectedMs % nMS_PER_DAY);
    const bool bWasSynchronized = std::exchange(m_bSynchronized, HasClockBeenSet());

    if (m_bSynchronized && (uDays != 0 || uMs > uMAX_DRIFT_MS))
    {
        m_rService.Notify(ms_stCLOCK_RESYNCHRONIZED, {FormatClockTime(nExpectedMs), FormatClockTime(nNowMs)});
    }
    else if (m_bSynchronized && !bWasSynchronized)
    {
        m_rService.Notify(ms_stCLOCK_SYNCHRONIZED, {FormatClockTime(nNowMs)});
    }
    else if (!m_bSynchronized && bWasSynchronized)
    {
        m_rService.Notify(ms_stCLOCK_DESYNCHRONIZED);
    }
    if (m_bSynchronized != bWasSynchronized)
    {
        GetEventDispatcher<CHostEventDispatcher>().EvTimeSynchronizationChangedA(uDays, uMs, m_bSynchronized);
    }
}

} // namespace JxTech
