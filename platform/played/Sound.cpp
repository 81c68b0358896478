/*
 * Makes and examines sound frame by frame: it mixes frames, sounds sines and the digits of a
 * telephone, and finds such digits with spandsp. CDialler keeps a queue and sounds its front digit
 * through two CSine; its clock advances by one step with each AddTo, so it wants one call a step.
 * CDigitDetector carries its state from frame to frame and reports only what changes.
 */
#include "platform/played/Sound.h"

#include <algorithm>
#include <spandsp.h>

namespace JxTech
{

void AddSound(TFrame& rSum, const TFrame& rMore)
{
    for (size_t u = 0; u < uFRAME_SAMPLES; ++u)
    {
        // The sum is an int, so it is clipped before it is narrowed: 30000 + 10000 gives 32767.
        rSum[u] = static_cast<int16_t>(std::clamp(rSum[u] + rMore[u], INT16_MIN, INT16_MAX));
    }
}

bool IsSilent(const TFrame& rFrame)
{
    constexpr int nFLOOR = 72;
    return std::ranges::all_of(rFrame, [](int16_t nSample) { return std::abs(nSample) <= nFLOOR; });
}

int16_t GetPeak(float fDbm)
{
    return dds_scaling_dbm0(fDbm);
}

void CSine::Set(float fHz, int16_t nPeak)
{
    constexpr float fHIGHEST_HZ = 3999;
    m_uPhase = 0;
    // Stays below half the sampling rate of 8 kHz. 0 Hz gives the rate 0, by which IsOn() knows
    // silence.
    m_nRate = dds_phase_rate(std::clamp(fHz, 0.f, fHIGHEST_HZ));
    m_nPeak = nPeak;
}

void CSine::AddTo(TFrame& rFrame, size_t uFirst, size_t uCount)
{
    for (size_t u = uFirst; IsOn() && u < uFirst + uCount; ++u)
    {
        rFrame[u] = saturate(rFrame[u] + dds_mod(&m_uPhase, m_nRate, m_nPeak, 0));
    }
}

void CDialler::Dial(std::string_view digits, uint32_t uOnMs, uint32_t uOffMs, int16_t nLowPeak, int16_t nHighPeak)
{
    m_strWaiting += digits;
    m_uOnMs = uOnMs;
    m_uOffMs = uOffMs;
    m_nLowPeak = nLowPeak;
    m_nHighPeak = nHighPeak;
}

void CDialler::Stop()
{
    m_strWaiting.clear();
    m_uElapsedMs = 0;
}

void CDialler::AddTo(TFrame& rFrame)
{
    if (!IsBusy())
    {
        return;
    }
    // The sines are set once for a digit; setting them in each frame would restart their phase.
    if (m_uElapsedMs == 0)
    {
        SetKey(m_aSines, m_strWaiting.front(), m_nLowPeak, m_nHighPeak);
    }
    if (m_uElapsedMs < m_uOnMs)
    {
        m_aSines[0].AddTo(rFrame);
        m_aSines[1].AddTo(rFrame);
    }
    m_uElapsedMs += uSTEP_MS;
    // With 45 ms on and 50 off, a digit sounds for 5 steps and gives way to the next one after 10.
    if (m_uElapsedMs >= m_uOnMs + m_uOffMs)
    {
        m_strWaiting.erase(0, 1);
        m_uElapsedMs = 0;
    }
}

void CDialler::SetKey(std::array<CSine, 2>& raSines, char cDigit, int16_t nLowPeak, int16_t nHighPeak)
{
    constexpr std::string_view keypad = "123A456B789C*0#D";
    constexpr float afROW_HZ[] = {697, 770, 852, 941};
    constexpr float afCOLUMN_HZ[] = {1209, 1336, 1477, 1633};
    // '6' is at 6: row 6 / 4 = 1 is 770 Hz, column 6 % 4 = 2 is 1477 Hz. An unknown character is
    // silent, but takes its time.
    const size_t uKey = keypad.find(cDigit);
    raSines[0].Set(uKey == keypad.npos ? 0 : afROW_HZ[uKey / 4], nLowPeak);
    raSines[1].Set(uKey == keypad.npos ? 0 : afCOLUMN_HZ[uKey % 4], nHighPeak);
}

CDigitDetector::CDigitDetector() : m_upState(dtmf_rx_init(nullptr, nullptr, nullptr), &dtmf_rx_free)
{
    Reset();
}

void CDigitDetector::Reset()
{
    constexpr int nKEEP = -1;
    constexpr int nKEEP_THRESHOLD = -99;
    // With a receiver for its digits it keeps none, and never runs full.
    dtmf_rx_init(
        m_upState.get(), [](void*, const char*, int) {}, nullptr);
    // Only the filter against dial tone is switched on; the other values leave spandsp's settings
    // alone.
    dtmf_rx_parms(m_upState.get(), true, nKEEP, nKEEP, nKEEP_THRESHOLD);
    m_cDigit = 0;
}

CDigitDetector::SEdges CDigitDetector::Listen(const TFrame& rFrame)
{
    // A line is silent most of the time, and after so much of it the detector has nothing left to forget.
    constexpr uint32_t uSETTLED_FRAMES = 8;
    m_uSilentFrames = IsSilent(rFrame) ? std::min(m_uSilentFrames + 1, uSETTLED_FRAMES) : 0;
    if (m_uSilentFrames == uSETTLED_FRAMES)
    {
        return {};
    }

    dtmf_rx(m_upState.get(), rFrame.data(), uFRAME_SAMPLES);
    const char cStatus = static_cast<char>(dtmf_rx_status(m_upState.get()));
    // A status that is no digit counts as none here, while MayBeDigit() accepts it.
    const char cNow = strDIGITS.find(cStatus) == strDIGITS.npos ? 0 : cStatus;
    // When '5' turns into '6' within a frame, both edges come together: '5' ended, '6' begun.
    const SEdges stEdges = cNow == m_cDigit ? SEdges{} : SEdges{m_cDigit, cNow};
    m_cDigit = cNow;
    return stEdges;
}

bool CDigitDetector::MayBeDigit() const
{
    return dtmf_rx_status(m_upState.get()) != 0;
}

} // namespace JxTech
