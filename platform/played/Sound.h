#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

struct dtmf_rx_state_s;

namespace JxTech
{

// What passes a time slot in one step of the played board: 10 ms at 8 kHz, linear.
inline constexpr uint32_t uSTEP_MS = 10;
inline constexpr uint32_t uSAMPLES_PER_MS = 8;
inline constexpr uint32_t uFRAME_SAMPLES = uSTEP_MS * uSAMPLES_PER_MS;
using TFrame = std::array<int16_t, uFRAME_SAMPLES>;

// The keys of a telephone, in the order of their RTP event codes.
inline constexpr std::string_view strDIGITS = "0123456789*#ABCD";

void AddSound(TFrame& rSum, const TFrame& rMore); // Clips.
bool IsSilent(const TFrame& rFrame);              // Below some -50 dBm.
int16_t GetPeak(float fDbm);                      // Of a sine.

class CSine
{
public:
    void Set(float fHz, int16_t nPeak); // 0 Hz is silence.
    bool IsOn() const { return m_nRate != 0; }
    void AddTo(TFrame& rFrame, size_t uFirst = 0, size_t uCount = uFRAME_SAMPLES);

private:
    uint32_t m_uPhase = 0;
    int32_t m_nRate = 0;
    int16_t m_nPeak = 0;
};

// Sounds digits one after the other.
class CDialler
{
public:
    // Behind those that still wait. The times are rounded up to whole steps.
    void Dial(std::string_view digits, uint32_t uOnMs, uint32_t uOffMs, int16_t nLowPeak, int16_t nHighPeak);
    void Stop();
    bool IsBusy() const { return !m_strWaiting.empty(); } // Until the pause after the last digit is over.
    size_t CountWaiting() const { return m_strWaiting.size(); }
    void AddTo(TFrame& rFrame);

    // The two sines of a key, for who times it himself.
    static void SetKey(std::array<CSine, 2>& raSines, char cDigit, int16_t nLowPeak, int16_t nHighPeak);

private:
    std::string m_strWaiting;
    std::array<CSine, 2> m_aSines;
    uint32_t m_uOnMs = 0;
    uint32_t m_uOffMs = 0;
    uint32_t m_uElapsedMs = 0;
    int16_t m_nLowPeak = 0;
    int16_t m_nHighPeak = 0;
};

// Finds digits in the sound, also over a dial tone.
class CDigitDetector
{
public:
    // What one frame has changed; 0 is no digit.
    struct SEdges
    {
        char m_cEnded = 0;
        char m_cBegun = 0;
    };

    CDigitDetector();
    void Reset();
    SEdges Listen(const TFrame& rFrame);

    char GetDigit() const { return m_cDigit; }
    bool MayBeDigit() const; // Earlier than it is sure.

private:
    std::unique_ptr<dtmf_rx_state_s, int (*)(dtmf_rx_state_s*)> m_upState;
    uint32_t m_uSilentFrames = 0;
    char m_cDigit = 0;
};

} // namespace JxTech
