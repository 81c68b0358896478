/*
 * Recognises exchange tones by comparing the edges reported by the DSP with stored cadences.
 * ProcessToneDetectEvent tidies an edge and passes it to Analyse, which lets each CToneAnalyser
 * advance through its CToneState steps. A cadenced tone matches by the lengths between edges; a
 * steady one has no further edge, so a timer calls Analyse again without one. Both ways share
 * m_uStepsMatched and m_uStartMs, and matches go to the tone manager after the analysers have been
 * gone through.
 */
#include "EndPoints/CToneAnalyser.h"

#include "Basic/JxAssert.h"
#include "EndPoints/EndPointTrace.h"
#include "Kernel/CTimer.h"

namespace JxTech
{

namespace
{

constexpr unsigned uTIMER_CONTINUOUS = 0;
constexpr int nTOLERANCE_MS = 20;
constexpr uint16_t uNO_FREQUENCY = CCountryProperty::SCountryToneDetection::uNO_FREQUENCY;

constexpr const char* apszRESULTS[] = {"eTONEDETECT_FAIL", "eTONEDETECT_PARTIAL", "eTONEDETECT_CONTINUOUS",
                                       "eTONEDETECT_MATCH"};

// Either measured frequency may be the expected one, within half its bandwidth: 350 Hz with a
// width of 50 accepts 325 to 375.
bool Holds(const DIM_TONE_IND& rstEdge, uint16_t uFrequency)
{
    return abs(rstEdge.freq1 - uFrequency) <= rstEdge.width1 / 2 ||
           abs(rstEdge.freq2 - uFrequency) <= rstEdge.width2 / 2;
}

} // namespace

CToneState::CToneState(bool bOn, uint16_t uFrequency1, uint16_t uFrequency2, uint16_t uDurationMs)
    : m_bOn(bOn), m_frequencies(std::minmax(uFrequency1, uFrequency2)), m_uDurationMs(uDurationMs)
{
}

EToneDetectResult CToneState::AnalyseFrequencies(const DIM_TONE_IND& rstEdge) const
{
    if (rstEdge.on != m_bOn)
    {
        return eTONEDETECT_FAIL;
    }
    // Silence has no frequency to compare, so an OFF edge is enough; its length is judged at the
    // next edge.
    if (!m_bOn)
    {
        return eTONEDETECT_PARTIAL;
    }
    const auto [uFirst, uSecond] = m_frequencies;
    if ((rstEdge.freq1 == 0 && rstEdge.freq2 == 0) || uFirst == uNO_FREQUENCY || !Holds(rstEdge, uFirst) ||
        (uSecond != uNO_FREQUENCY && !Holds(rstEdge, uSecond)))
    {
        return eTONEDETECT_FAIL;
    }
    return IsContinuous() ? eTONEDETECT_CONTINUOUS : eTONEDETECT_PARTIAL;
}

bool CToneState::AnalyseDuration(uint16_t uElapsedMs) const
{
    // Steps of 500 ms accept 480 to 520. A continuous step has no length to compare and gives
    // false.
    return !IsContinuous() && abs(uElapsedMs - m_uDurationMs) <= nTOLERANCE_MS;
}

CToneAnalyser::CToneAnalyser(EToneDetectionTypeMsg eType, const CCountryProperty::SCountryToneDetection& rstTone)
    : m_eType(eType), m_uRepetitions(rstTone.m_uRepetitions), m_uContinuousMs(rstTone.m_uContinuousMs)
{
    JX_ASSERT(eType != NO_DETECTION);
    for (const auto& rstStep : rstTone.m_astSteps)
    {
        // An OFF step of length 0 marks the end of the used steps, not a pause of the cadence.
        if (!rstStep.m_bOn && rstStep.m_uDurationMs == 0 && JX_ASSERT(!m_vecStates.empty()))
        {
            break;
        }
        m_vecStates.emplace_back(rstStep.m_bOn, rstTone.m_uFrequency1, rstTone.m_uFrequency2, rstStep.m_uDurationMs);
    }
}

// Raises the limits but does not lower them: a steady tone set to 700 ms now needs 3000, and a
// cadence needs at least two cycles. Progress is kept, and a timer already running finds time left
// and is started again.
void CToneAnalyser::MakeSure()
{
    constexpr uint32_t uLONGER_THAN_ANY_RING_MS = 3000;
    constexpr unsigned uCYCLES = 2;
    m_uContinuousMs = std::max(m_uContinuousMs, uLONGER_THAN_ANY_RING_MS);
    m_uRepetitions = std::max(m_uRepetitions, uCYCLES);
}

EToneDetectResult CToneAnalyser::End(EToneDetectResult eResult)
{
    m_uStepsMatched = 0;
    return eResult;
}

// An edge starts one step and ends the one before, so the length checked belongs to the previous
// step. With 500 on, 500 off and two repetitions, the edges at 0, 500, 1000 and 1500 are partial
// and the fifth, at 2000, matches, since 4 / 2 reaches 2. An edge that does not fit resets the
// progress and is not tried again as a first step.
EToneDetectResult CToneAnalyser::ToneDetect(const DIM_TONE_IND& rstEdge, uint64_t uNowMs)
{
    // The cast keeps the difference right when the DSP's clock wraps: from 65500 to 464 gives 500.
    // The last edge is updated even when this one fails.
    const uint16_t uElapsedMs =
        static_cast<uint16_t>(rstEdge.timestamp - std::exchange(m_uLastEdgeMs, rstEdge.timestamp));
    // Set only at the first step, so a further ON report that still fits a steady tone does not
    // restart its time.
    if (m_uStepsMatched == 0)
    {
        m_uStartMs = uNowMs;
    }

    const EToneDetectResult eResult = GetState(m_uStepsMatched).AnalyseFrequencies(rstEdge);
    if (eResult == eTONEDETECT_FAIL)
    {
        return End(eResult);
    }
    if (eResult == eTONEDETECT_CONTINUOUS)
    {
        ++m_uStepsMatched;
        return CheckContinuousTone(uNowMs);
    }
    if (m_uStepsMatched > 0 && !GetState(m_uStepsMatched - 1).AnalyseDuration(uElapsedMs))
    {
        return End(eTONEDETECT_FAIL);
    }
    if (m_uStepsMatched > 0 && m_uStepsMatched / m_vecStates.size() >= m_uRepetitions)
    {
        return End(eTONEDETECT_MATCH);
    }
    ++m_uStepsMatched;
    return eTONEDETECT_PARTIAL;
}

EToneDetectResult CToneAnalyser::CheckContinuousTone(uint64_t uNowMs)
{
    // The timer also calls this for analysers in the middle of a cadence. They return without End,
    // so their progress survives.
    if (m_uStepsMatched < m_vecStates.size() || !GetState(m_uStepsMatched - 1).IsContinuous())
    {
        return eTONEDETECT_FAIL;
    }
    return uNowMs - m_uStartMs < m_uContinuousMs ? eTONEDETECT_CONTINUOUS : End(eTONEDETECT_MATCH);
}

JxResult CToneAnalyserMgr::AddTone(EToneDetectionTypeMsg eType, const CCountryProperty::SCountryToneDetection& rstTone)
{
    const CToneAnalyser analyser(eType, rstTone);
    // Type and steps are compared, but not repetitions or the continuous time, so a tone differing
    // only in those is refused.
    if (std::ranges::any_of(m_vecAnalysers, [&](const CToneAnalyser& rOther) { return rOther.IsSameTone(analyser); }))
    {
        PstnTrace(eTRACE_WARNING, "EP%d CToneAnalyserMgr - Cannot add tone. Identical tone already added.");
        return resFE_FAIL;
    }
    m_vecAnalysers.push_back(analyser);
    return resS_OK;
}

void CToneAnalyserMgr::RemoveTone(EToneDetectionTypeMsg eType)
{
    std::erase_if(m_vecAnalysers, [=](const CToneAnalyser& r) { return r.GetType() == eType; });
}

// The pointer leads into m_vecAnalysers, so it must not be kept across AddTone or RemoveTone.
CToneAnalyser* CToneAnalyserMgr::FindTone(EToneDetectionTypeMsg eType)
{
    const auto it = std::ranges::find(m_vecAnalysers, eType, &CToneAnalyser::GetType);
    return it == m_vecAnalysers.end() ? nullptr : &*it;
}

void CToneAnalyserMgr::LimitBandwidth(uint16_t uFrequency, uint16_t& ruWidth) const
{
    // Widths are held between 10 and 50 Hz, so that Holds allows 5 to 25 Hz either way. A
    // frequency of 0 means that component is absent, and its width is left alone.
    if (const uint16_t uLimited = std::clamp<uint16_t>(ruWidth, 10, 50); uFrequency != 0 && uLimited != ruWidth)
    {
        PstnTrace(eTRACE_DEBUG, "EP%d ProcessToneDetectEvent for %dHz - Invalid bandwidth (%u), using %dHz.",
                  uFrequency, ruWidth, uLimited);
        ruWidth = uLimited;
    }
}

void CToneAnalyserMgr::ProcessToneDetectEvent(DIM_TONE_IND stEdge)
{
    PstnTrace(
        eTRACE_DEBUG,
        "EP%d ProcessToneDetectEvent: Tone=%s, Time=%dms, Power=%hddBm, Freq1=%dHz (Bw=%dHz), Freq2=%dHz (Bw=%dHz)",
        stEdge.on ? "ON" : "OFF", stEdge.timestamp, stEdge.power, stEdge.freq1, stEdge.width1, stEdge.freq2,
        stEdge.width2);
    if (stEdge.on && (stEdge.power < -99 || stEdge.power > 3))
    {
        PstnTrace(eTRACE_DEBUG,
                  "EP%d ProcessToneDetectEvent for %dHz/%dHz - Invalid power (%hd) for state ON. Processing anyway.",
                  stEdge.freq1, stEdge.freq2, stEdge.power);
    }
    LimitBandwidth(stEdge.freq1, stEdge.width1);
    LimitBandwidth(stEdge.freq2, stEdge.width2);

    // The new edge may end the steady tone being timed. Analyse starts the timer again if some
    // analyser still needs it.
    m_pTimerService->StopTimer(this, uTIMER_CONTINUOUS);
    Analyse(&stEdge);
}

void CToneAnalyserMgr::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    // A stopped timer does not mean that the time has passed.
    if (!bStopped)
    {
        Analyse(nullptr);
    }
}

void CToneAnalyserMgr::Analyse(const DIM_TONE_IND* pstEdge)
{
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    std::vector<EToneDetectionTypeMsg> vecMatches;
    uint64_t uWaitMs = UINT64_MAX;
    for (CToneAnalyser& rAnalyser : m_vecAnalysers)
    {
        const EToneDetectResult eResult =
            pstEdge != nullptr ? rAnalyser.ToneDetect(*pstEdge, uNowMs) : rAnalyser.CheckContinuousTone(uNowMs);
        PstnTrace(eTRACE_DEBUG, "EP%d %s analysis returned %s.",
                  pstEdge != nullptr ? "ProcessToneDetectEvent" : "CheckContinuousTone", apszRESULTS[eResult]);
        if (eResult == eTONEDETECT_MATCH)
        {
            vecMatches.push_back(rAnalyser.GetType());
        }
        else if (eResult == eTONEDETECT_CONTINUOUS)
        {
            // Only the shortest wait is kept, as one timer serves all analysers. The remaining
            // time cannot go below zero here, because this result means the limit has not been
            // reached.
            uWaitMs = std::min(uWaitMs, rAnalyser.GetRemainingTimeMs(uNowMs));
        }
    }

    if (uWaitMs != UINT64_MAX)
    {
        PstnTrace(eTRACE_DEBUG, "EP%d ProcessToneDetectEvent waiting %d ms.", static_cast<int>(uWaitMs));
        // If a timer pass still finds time left, the next wait is 20 ms longer, which avoids a
        // string of very short ones.
        m_pTimerService->StartTimer(this, uTIMER_CONTINUOUS, uWaitMs + (pstEdge != nullptr ? 0 : nTOLERANCE_MS),
                                    nullptr, ITimerService::eONCE);
    }
    // Sent after the loop over m_vecAnalysers, so that a manager adding or removing tones during
    // the call cannot upset that loop.
    for (const EToneDetectionTypeMsg eType : vecMatches)
    {
        PstnTrace(eTRACE_DEBUG, "EP%d CToneAnalyserMgr::%s sending ToneDetectedA event.",
                  pstEdge != nullptr ? "ProcessToneDetectEvent" : "EvTimerServiceMgrAwaken");
        if (JX_ASSERT(m_pToneMgr != nullptr))
        {
            m_pToneMgr->ToneDetectedA(m_uEndPointNumber, eType);
        }
    }
}

} // namespace JxTech
