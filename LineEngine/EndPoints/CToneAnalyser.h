#pragma once

#include "DimApi/DimReports.h"
#include "LineControl/LineManagers.h"
#include "LineProvision/CCountryProperty.h"
#include "ServicingThread/IServicingThread.h"

#include <optional>
#include <vector>

namespace JxTech
{

enum EToneDetectResult
{
    eTONEDETECT_FAIL,
    eTONEDETECT_PARTIAL,
    eTONEDETECT_CONTINUOUS, // A steady tone that has not lasted long enough yet.
    eTONEDETECT_MATCH
};

// One step of a cadence.
class CToneState
{
public:
    CToneState(bool bOn, uint16_t uFrequency1, uint16_t uFrequency2, uint16_t uDurationMs);

    EToneDetectResult AnalyseFrequencies(const DIM_TONE_IND& rstEdge) const;
    bool AnalyseDuration(uint16_t uElapsedMs) const;
    bool IsContinuous() const { return m_uDurationMs == 0; }

    bool operator==(const CToneState&) const = default;

private:
    bool m_bOn;
    std::pair<uint16_t, uint16_t> m_frequencies; // The lower first.
    uint16_t m_uDurationMs;
};

// Follows the edges that the DSP reports along the cadence of one tone. After a match or a misfit it begins anew.
class CToneAnalyser
{
public:
    CToneAnalyser(EToneDetectionTypeMsg eType, const CCountryProperty::SCountryToneDetection& rstTone);

    EToneDetectionTypeMsg GetType() const { return m_eType; }
    // One exchange may tell two things by the same tone.
    bool IsSameTone(const CToneAnalyser& rOther) const
    {
        return m_eType == rOther.m_eType && m_vecStates == rOther.m_vecStates;
    }

    EToneDetectResult ToneDetect(const DIM_TONE_IND& rstEdge, uint64_t uNowMs);
    EToneDetectResult CheckContinuousTone(uint64_t uNowMs);
    // From now on the tone must last for seconds.
    void MakeSure();
    uint64_t GetRemainingTimeMs(uint64_t uNowMs) const { return m_uStartMs + m_uContinuousMs - uNowMs; }

private:
    const CToneState& GetState(size_t uStep) const { return m_vecStates[uStep % m_vecStates.size()]; }
    EToneDetectResult End(EToneDetectResult eResult);

    EToneDetectionTypeMsg m_eType;
    std::vector<CToneState> m_vecStates;
    unsigned m_uRepetitions;
    uint32_t m_uContinuousMs;

    size_t m_uStepsMatched = 0; // Through all cycles.
    uint16_t m_uLastEdgeMs = 0; // By the DSP's clock, which wraps.
    uint64_t m_uStartMs = 0;
};

// Listens on one network line for the tones that have been added. It lives on the timer service's thread.
class CToneAnalyserMgr final : private ITimerServiceMgr
{
public:
    CToneAnalyserMgr(ITimerService* pTimerService, unsigned uEndPointNumber)
        : m_pTimerService(pTimerService), m_uEndPointNumber(uEndPointNumber)
    {
    }
    ~CToneAnalyserMgr() { m_pTimerService->DropAllTimers(this); }

    void SetToneMgr(IToneDetectionMgr* pMgr) { m_pToneMgr = pMgr; }

    // Fails for a tone that is there already.
    JxResult AddTone(EToneDetectionTypeMsg eType, const CCountryProperty::SCountryToneDetection& rstTone);
    void RemoveTone(EToneDetectionTypeMsg eType);
    CToneAnalyser* FindTone(EToneDetectionTypeMsg eType); // Null: nobody listens for it.

    void ProcessToneDetectEvent(DIM_TONE_IND stEdge);

private:
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    unsigned GetNumber() const { return m_uEndPointNumber; }
    void LimitBandwidth(uint16_t uFrequency, uint16_t& ruWidth) const;
    // Without an edge only the time has passed.
    void Analyse(const DIM_TONE_IND* pstEdge);

    ITimerService* const m_pTimerService;
    const unsigned m_uEndPointNumber;
    IToneDetectionMgr* m_pToneMgr = nullptr;
    std::vector<CToneAnalyser> m_vecAnalysers;
};

} // namespace JxTech
