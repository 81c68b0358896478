#include "platform/played/Lines/CEar.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace JxTech
{

namespace
{

constexpr uint32_t uSHORT_BEAT_MS = 500;
constexpr float fLEAST_SHARE = 0.09f; // Of one sine: above the side lobes of the others.
constexpr float fEXPLAINED = 0.75f;   // Of all together: two that lie close take from each other.

} // namespace

void CEar::Reset()
{
    m_detector.Reset();
    m_eHeard = EHeard::eSILENCE;
    m_vecBeats.clear();
    m_uFilled = m_uUnexplained = 0;
    m_uPauseMs = uSTEP_MS;
}

std::string CEar::Listen(const TFrame& rFrame)
{
    if (const char cDigit = m_detector.Listen(rFrame).m_cBegun)
    {
        m_eHeard = EHeard::eDIGIT;
        m_vecBeats.clear();
        return std::string("digit ") + cDigit;
    }
    if (IsSilent(rFrame))
    {
        return OnSilence();
    }

    // The first frame may hold only the beginning.
    if (std::exchange(m_uPauseMs, 0) != 0 || m_detector.GetDigit() != 0)
    {
        m_uBurstMs = uSTEP_MS;
        m_uFilled = 0;
        return {};
    }
    m_uBurstMs += uSTEP_MS;
    if (m_uBurstMs > uSHORT_BEAT_MS && m_vecBeats.size() > 1)
    {
        m_vecBeats = {m_vecBeats.back()}; // What came before so long a tone is news again, also after a pause.
    }
    std::ranges::copy(rFrame, m_anWindow.begin() + m_uFilled);
    m_uFilled = (m_uFilled + uFRAME_SAMPLES) % uWINDOW;
    return m_uFilled == 0 ? OnWindow() : std::string();
}

std::string CEar::OnSilence()
{
    constexpr uint32_t uLONG_MS = 60'000;
    m_uPauseMs = std::min(m_uPauseMs + uSTEP_MS, uLONG_MS);
    if (m_eHeard == EHeard::eSILENCE || m_uPauseMs <= GetLongestPauseMs())
    {
        return {};
    }
    m_eHeard = EHeard::eSILENCE;
    m_vecBeats.clear();
    m_uUnexplained = 0;
    return "silence";
}

uint32_t CEar::GetLongestPauseMs() const
{
    constexpr uint32_t uGAP_MS = 100;            // A few lost packets.
    constexpr uint32_t uBREATH_MS = 1200;        // Between words, digits and beeps.
    constexpr uint32_t uRINGBACK_MS = 5500;      // No country's is longer,
    constexpr uint32_t uLONGEST_BEAT_MS = 3200;  // nor its burst,
    constexpr uint16_t uHIGHEST_SIGNAL_HZ = 700; // nor higher.

    if (m_eHeard != EHeard::eTONE)
    {
        return uBREATH_MS;
    }
    if (m_bChangeExpected || m_uBurstMs > uLONGEST_BEAT_MS)
    {
        return uGAP_MS;
    }
    return std::ranges::max(m_auTone) <= uHIGHEST_SIGNAL_HZ ? uRINGBACK_MS : uBREATH_MS;
}

std::string CEar::OnWindow()
{
    constexpr uint32_t uWINDOWS_OF_SOUND = 3; // One or two may be the passage from a tone to the next.

    m_fEnergy = 0;
    for (const int16_t nSample : m_anWindow)
    {
        m_fEnergy += static_cast<float>(nSample * nSample);
    }
    // Checking is far cheaper than searching.
    if (m_eHeard == EHeard::eTONE && Explains(m_auTone))
    {
        m_uUnexplained = 0;
        return {};
    }
    if (const TSines auHz = FindSines(); Explains(auHz))
    {
        m_uUnexplained = 0;
        return OnTone(auHz);
    }
    if (++m_uUnexplained < uWINDOWS_OF_SOUND || m_eHeard == EHeard::eSOUND)
    {
        return {};
    }
    m_eHeard = EHeard::eSOUND;
    m_vecBeats.clear();
    return "sound";
}

std::string CEar::OnTone(const TSines& rauHz)
{
    constexpr size_t uMOST_BEATS = 4;

    TSines auName = rauHz;
    for (uint16_t& ruHz : auName)
    {
        ruHz = static_cast<uint16_t>((ruHz + 5) / 10 * 10);
    }
    const bool bSame = m_eHeard == EHeard::eTONE && m_vecBeats.back() == auName;
    if (m_uBurstMs > uSHORT_BEAT_MS || m_bChangeExpected || m_vecBeats.size() == uMOST_BEATS)
    {
        m_vecBeats.clear();
    }
    const bool bKnown = std::erase(m_vecBeats, auName) != 0 || bSame;
    m_vecBeats.push_back(auName);
    m_eHeard = EHeard::eTONE;
    m_auTone = rauHz;
    m_uBurstMs = bSame ? m_uBurstMs : 0;
    m_bChangeExpected = false;

    std::string strName;
    for (const uint16_t uHz : auName)
    {
        if (!bKnown && uHz != 0)
        {
            strName += (strName.empty() ? "" : "+") + std::to_string(uHz);
        }
    }
    return strName;
}

float CEar::GetShare(float fHz, size_t uSamples) const
{
    // Goertzel's filter. That of the DSP library is too coarse on processors for which it does without floating point.
    const float fFactor = 2 * std::cos(2 * std::numbers::pi_v<float> * fHz / (1000 * uSAMPLES_PER_MS));
    float fLast = 0;
    float fBefore = 0;
    for (size_t u = 0; u < uSamples; ++u)
    {
        fBefore = std::exchange(fLast, fFactor * fLast - fBefore + m_anWindow[u]);
    }
    const float fPower = 2 * (fLast * fLast + fBefore * fBefore - fFactor * fLast * fBefore);
    return fPower * uWINDOW / (m_fEnergy * static_cast<float>(uSamples * uSamples));
}

bool CEar::Explains(const TSines& rauHz) const
{
    float fSum = 0;
    for (const uint16_t uHz : rauHz)
    {
        const float fShare = uHz == 0 ? 0 : GetShare(uHz);
        if (uHz != 0 && fShare < fLEAST_SHARE)
        {
            return false;
        }
        fSum += fShare;
    }
    // A lone sine that leaves a tenth over has got company.
    return fSum >= (rauHz[uMOST_SINES - 2] == 0 ? 1 - fLEAST_SHARE : fEXPLAINED);
}

CEar::TSines CEar::FindSines() const
{
    constexpr int nCOARSE_HZ = 50;
    constexpr size_t uCOARSE_SAMPLES = 80;
    constexpr int nFINE_HZ = 5;
    constexpr int nAPART_HZ = 22;

    // A short look tells where anything is, and only there the whole window is asked.
    std::array<std::pair<float, int>, 4000 / nFINE_HZ> aCandidates{};
    for (int nHz = 100; nHz < 3900; nHz += nCOARSE_HZ)
    {
        if (GetShare(static_cast<float>(nHz), uCOARSE_SAMPLES) < fLEAST_SHARE / 8)
        {
            continue;
        }
        for (int nFine = nHz - nCOARSE_HZ / 2; nFine < nHz + nCOARSE_HZ / 2; nFine += nFINE_HZ)
        {
            aCandidates[nFine / nFINE_HZ] = {GetShare(static_cast<float>(nFine)), nFine};
        }
    }

    TSines auHz{};
    for (uint16_t& ruHz : auHz)
    {
        std::pair<float, int> best = std::ranges::max(aCandidates);
        if (best.first < fLEAST_SHARE)
        {
            break;
        }
        const int nRough = best.second;
        for (int nHz = nRough - nFINE_HZ / 2; nHz <= nRough + nFINE_HZ / 2; ++nHz)
        {
            best = std::max(best, {GetShare(static_cast<float>(nHz)), nHz});
        }
        ruHz = static_cast<uint16_t>(best.second);
        std::ranges::replace_if(
            aCandidates, [&](const auto& rCandidate) { return std::abs(rCandidate.second - nRough) < nAPART_HZ; },
            std::pair<float, int>{});
    }
    std::ranges::sort(auHz);
    return auHz;
}

} // namespace JxTech
