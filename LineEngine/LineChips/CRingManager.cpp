/*
 * Shifts the start of each new ring so that as few lines as possible ring at once. Ring cadences
 * are kept as patterns of 50 ms slots. A caller takes a copy with GetRingInfo, has
 * ComputeRingDelayOffset choose its start against the lines that ring already, and enters it with
 * InsertRingInfo so that later rings take account of it. RemoveRingInfo frees the port again. One
 * mutex guards both the ring types and the ringing lines.
 */
#include "LineChips/CRingManager.h"

#include "Basic/JxAssert.h"
#include "Kernel/CTimer.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using CRingInfo = CRingManager::CRingInfo;

constexpr int nSLOT_MS = 50;
constexpr size_t uMAX_SLOTS = 1500;
constexpr unsigned uMAX_DELAY_MS = 5000;
constexpr long g_uRING_MANAGER_MAX_FXS_PORTS = 30;
constexpr unsigned uRING_TYPE_SPLASH = 1;

int64_t ToSlots(int64_t nMs)
{
    // Rounds to the nearest slot, halves away from zero: 74 ms is 1 slot, 75 ms is 2 and -75 ms is
    // -2. Division cuts towards zero, so the half slot takes the sign of the time.
    return (nMs + (nMs < 0 ? -nSLOT_MS : nSLOT_MS) / 2) / nSLOT_MS;
}

// Times of ringing and of silence, in turn.
CRingManager::Pattern MakePattern(std::initializer_list<unsigned> timesMs)
{
    CRingManager::Pattern pattern;
    bool bRinging = true;
    for (const unsigned uMs : timesMs)
    {
        // Resizing fills only the new slots, so {1000, 4000} gives 20 ringing and 80 silent ones.
        // A time of 0 adds none but still passes the turn on. Growth stops at 1500 slots, or 75 s.
        pattern.resize(std::min<size_t>(pattern.size() + ToSlots(uMs), uMAX_SLOTS), bRinging);
        bRinging = !bRinging;
    }
    return pattern;
}

// The fixed part is played once and the repeating part then goes round for good. A negative slot
// lies before the start and is silent.
bool Rings(const CRingInfo& rInfo, int64_t nSlot)
{
    if (nSlot < std::ssize(rInfo.m_fixed))
    {
        return nSlot >= 0 && rInfo.m_fixed[nSlot];
    }
    return !rInfo.m_repeating.empty() && rInfo.m_repeating[(nSlot - rInfo.m_fixed.size()) % rInfo.m_repeating.size()];
}

// Each line that rings in a slot doubles what it costs to ring there too. Of equal costs the earliest wins.
unsigned FindBestDelayMs(const CRingInfo& rNew, const std::vector<const CRingInfo*>& rvecOthers)
{
    const size_t uSlots = rNew.m_fixed.size() + rNew.m_repeating.size();
    // One cost for each possible delay, including none: up to 4000 ms makes 81. The load reaches
    // past the pattern by that number, so the longest delay still reads inside it.
    std::vector<uint64_t> vecCosts(ToSlots(rNew.m_uMaxDelayMs) + 1);
    std::vector<uint64_t> vecLoad(uSlots + vecCosts.size(), 1);
    for (const CRingInfo* pOther : rvecOthers)
    {
        // How far the other line is into its pattern when the new one would start. It is negative
        // if the other was itself put off and has not begun.
        const int64_t nAhead = ToSlots(static_cast<int64_t>(rNew.m_uStartMs - pOther->m_uStartMs));
        for (int64_t nSlot = 0; nSlot < std::ssize(vecLoad); ++nSlot)
        {
            vecLoad[nSlot] *= Rings(*pOther, nAhead + nSlot) ? 2 : 1;
        }
    }
    for (size_t uSlot = 0; uSlot < uSlots; ++uSlot)
    {
        if (Rings(rNew, static_cast<int64_t>(uSlot)))
        {
            // Adds the load of slot uSlot + d to the cost of each delay d. If one line has just
            // begun to ring 1000 ms on and 4000 off, a new one alike costs 20 * 2 = 40 undelayed,
            // 21 after 19 slots and 20 after 20, so it waits 1000 ms.
            std::transform(vecCosts.begin(), vecCosts.end(), &vecLoad[uSlot], vecCosts.begin(), std::plus());
        }
    }
    return static_cast<unsigned>(std::ranges::min_element(vecCosts) - vecCosts.begin()) * nSLOT_MS;
}

} // namespace

CRingManager::CRingManager(unsigned uNbPorts) : m_vecRinging(uNbPorts)
{
    JX_ASSERT(uNbPorts != 0);
}

void CRingManager::UpdateRingInfo(unsigned uRingType, uint16_t uOn1Ms, uint16_t uOff1Ms, uint16_t uOn2Ms,
                                  uint16_t uOff2Ms, uint16_t uOn3Ms, uint16_t uOff3Ms, uint16_t uOn4Ms,
                                  uint16_t uOff4Ms)
{
    if (!JX_ASSERT(uRingType < uRING_TYPES))
    {
        return;
    }
    // A splash rings once. Any other ring may be put off by as much as its longest pause.
    CRingInfo info;
    if (uRingType == uRING_TYPE_SPLASH)
    {
        // The pause becomes 1311 slots, so over 65 s pass before the pattern could come round to a
        // second ring.
        uOff1Ms = UINT16_MAX;
    }
    else
    {
        info.m_uMaxDelayMs = std::min<unsigned>(std::max({uOff1Ms, uOff2Ms, uOff3Ms, uOff4Ms}), uMAX_DELAY_MS);
    }
    info.m_repeating = MakePattern({uOn1Ms, uOff1Ms, uOn2Ms, uOff2Ms, uOn3Ms, uOff3Ms, uOn4Ms, uOff4Ms});

    CMutexLock lock(m_mutex);
    m_aRingTypes[uRingType] = std::move(info);
}

std::unique_ptr<CRingInfo> CRingManager::GetRingInfo(unsigned uRingType) const
{
    CMutexLock lock(m_mutex);
    // Hands out a copy, so a later UpdateRingInfo does not touch rings that already have theirs.
    return JX_ASSERT(uRingType < uRING_TYPES) ? std::make_unique<CRingInfo>(m_aRingTypes[uRingType]) : nullptr;
}

unsigned CRingManager::ComputeRingDelayOffset(unsigned uPort, int nGroup, CRingInfo* pInfo, unsigned uDelayMs,
                                              unsigned uPulseOnMs, unsigned uPulseOffMs)
{
    if (pInfo == nullptr || !JX_ASSERT(uPort < m_vecRinging.size()))
    {
        return 0;
    }
    pInfo->m_nGroup = nGroup;
    if (uDelayMs != 0 || uPulseOnMs != 0 || uPulseOffMs != 0)
    {
        // The leading 0 passes the ringing turn, so the delay is silent and the pulse after it
        // rings.
        pInfo->m_fixed = MakePattern({0, uDelayMs, uPulseOnMs, uPulseOffMs});
    }

    CMutexLock lock(m_mutex);
    std::vector<const CRingInfo*> vecGroup;
    std::vector<const CRingInfo*> vecOthers;
    for (const auto& pRinging : m_vecRinging)
    {
        if (pRinging != nullptr)
        {
            (nGroup >= 0 && pRinging->m_nGroup == nGroup ? vecGroup : vecOthers).push_back(pRinging.get());
        }
    }
    pInfo->m_uStartMs = CTimer::GetSystemUpTimeMs();
    const unsigned uOffsetMs = FindBestDelayMs(*pInfo, vecGroup.empty() ? vecOthers : vecGroup);
    // The start includes the delay, so later rings are compared with the slots really used. The
    // caller has to hold the ring back by the time returned.
    pInfo->m_uStartMs += uOffsetMs;
    return uOffsetMs;
}

bool CRingManager::InsertRingInfo(unsigned uPort, std::unique_ptr<CRingInfo> pInfo)
{
    CMutexLock lock(m_mutex);
    // The port must be free. On refusal the info passed in is destroyed with the parameter.
    if (!JX_ASSERT(uPort < m_vecRinging.size() && m_vecRinging[uPort] == nullptr))
    {
        return false;
    }
    m_vecRinging[uPort] = std::move(pInfo);
    const auto nRinging = std::ranges::count_if(m_vecRinging, [](const auto& pRinging) { return pRinging != nullptr; });
    JX_ASSERT(nRinging <= g_uRING_MANAGER_MAX_FXS_PORTS);
    return true;
}

bool CRingManager::RemoveRingInfo(unsigned uPort, bool bAllowAbsent)
{
    CMutexLock lock(m_mutex);
    // With bAllowAbsent a port that is not ringing may be cleared too, and this still answers
    // true.
    if (!JX_ASSERT(uPort < m_vecRinging.size() && (bAllowAbsent || m_vecRinging[uPort] != nullptr)))
    {
        return false;
    }
    m_vecRinging[uPort].reset();
    return true;
}

} // namespace JxTech
