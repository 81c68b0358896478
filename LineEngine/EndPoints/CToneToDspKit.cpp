/*
 * Turns a tone profile into one DSP request and sends it. PlayTone() collects the frequencies with
 * their levels and has ConvertCadence() translate the profile's states into a list of 16-bit
 * elements; without a frequency, or with too long a list, it traces and sends nothing.
 * ConvertCadence() leaves the sounds to AppendSound() and adds the jumps and the report itself.
 * StopTone() sends a request without frequencies and cadence. An error from the DSP is traced, but
 * the caller does not learn of it.
 */
#include "EndPoints/CToneToDspKit.h"

#include "Basic/JxAssert.h"
#include "EndPoints/EndPointTrace.h"

#include <vector>

namespace JxTech
{

namespace
{

using SState = CToneProfile::SState;

constexpr uint16_t uACTION_TONE = 0x1000;
constexpr uint16_t uTOWARDS_TELEPHONY = 1;
constexpr uint16_t uTOWARDS_PACKET = 2;

// The elements of the DSP's cadence.
constexpr uint16_t uPLAY = 0x1000; // With the frequencies in bits 8-11 and the duration in bits 0-7; 0 is for ever.
constexpr uint16_t uJUMP = 0x3000; // With the target from bit 7 on and how often in bits 0-6; 0 is always.
constexpr uint16_t uREPORT = 0x5000;
constexpr unsigned uMAX_JUMPS = 0x7F;
constexpr unsigned uSTEP_MS = 5;
constexpr unsigned uMAX_STEPS = 199; // The durations above it count seconds.
// 0xFF - 199 = 56, so one state lasts at most 56 s and 995 ms, however long the profile wants it.
constexpr unsigned uMAX_SECONDS = 0xFF - uMAX_STEPS;
constexpr size_t uMAX_NUMBER_CADENCE_ELEMENT = 16;

void AppendSound(std::vector<uint16_t>& rvecElements, const SState& rstState)
{
    // A state without a tone still plays, but with no frequency bits, which makes a pause. Only a
    // stop state without a tone gets 0. A tone of the frequencies 0 and 1 gives 0x1300.
    unsigned uElement = rstState.Has(SState::uTONE_ON) || !rstState.Has(SState::uSTOP) ? uPLAY : 0;
    for (unsigned uIndex = 0; rstState.Has(SState::uTONE_ON) && uIndex < CToneProfile::uFREQUENCIES; ++uIndex)
    {
        uElement |= rstState.HasFrequency(uIndex) ? 0x100 << uIndex : 0;
    }
    // Without a frequency this would be a pause that lasts for ever.
    JX_ASSERT(!rstState.Has(SState::uCONTINUOUS) || uElement != uPLAY);

    // Whole seconds and the rest need an element each: 1250 ms become 199 + 1 = 200 for the second
    // and 50 steps of 5 ms. The rest is rounded up, and capped because 996 ms would give 200
    // steps, which the DSP reads as one second.
    const unsigned uMs = rstState.Has(SState::uCONTINUOUS) ? 0 : rstState.m_uDurationMs;
    const unsigned uSeconds = std::min(uMs / 1000, uMAX_SECONDS);
    const unsigned uSteps = std::min((uMs % 1000 + uSTEP_MS - 1) / uSTEP_MS, uMAX_STEPS);
    if (uSeconds != 0)
    {
        rvecElements.push_back(static_cast<uint16_t>(uElement | (uMAX_STEPS + uSeconds)));
    }
    if (uSteps != 0 || uSeconds == 0)
    {
        rvecElements.push_back(static_cast<uint16_t>(uElement | uSteps));
    }
}

std::vector<uint16_t> ConvertCadence(const CToneProfile::SProfile& rstTone, bool& rbReported)
{
    std::vector<uint16_t> vecElements;
    std::array<size_t, CToneProfile::uSTATES> auFirstElements{};
    for (unsigned uState = 0; uState < CToneProfile::uSTATES; ++uState)
    {
        const SState& rstState = rstTone.m_astStates[uState];
        // A state may take two elements, so a jump needs the index of the state's first element
        // and not the state's number.
        auFirstElements[uState] = vecElements.size();
        AppendSound(vecElements, rstState);

        if (rstState.Has(SState::uCONTINUOUS | SState::uSTOP))
        {
            rbReported = rstState.Has(SState::uREPORT);
            // A last state with a duration keeps its own elements, and the report follows in one
            // of its own. Without a duration the report goes into the state's element.
            // AppendSound() adds at least one, so back() is valid.
            if (rbReported && rstState.m_uDurationMs != 0)
            {
                vecElements.push_back(0);
            }
            vecElements.back() |= rbReported ? uREPORT : 0;
            break;
        }
        if (rstState.GetNext() >= uState)
        {
            continue;
        }

        const uint16_t uJump = static_cast<uint16_t>(uJUMP | auFirstElements[rstState.GetNext()] << 7);
        // The low bits stay 0, so the DSP jumps back for ever and no later state can be reached.
        if (!rstState.Has(SState::uLOOP) || rstTone.m_uLoopCount == 0)
        {
            vecElements.push_back(uJump);
            break;
        }
        // The states have already played once when the DSP gets here, so a count of 3 needs 2
        // jumps; back to element 2 that is 0x3102. A count of 1 needs none, and writing 0 would
        // loop for ever.
        if (rstTone.m_uLoopCount > 1)
        {
            vecElements.push_back(static_cast<uint16_t>(uJump | std::min(rstTone.m_uLoopCount - 1u, uMAX_JUMPS)));
        }
    }
    return vecElements;
}

} // namespace

void CToneToDspKit::PlayTone(const CToneProfile::SProfile& rstTone, bool bTowardsTelephony, bool bTowardsPacket) const
{
    std::array<DIM_TONE_FREQ, CToneProfile::uFREQUENCIES> astFrequencies{};
    size_t uFrequencies = 0;
    for (size_t uIndex = 0; uIndex < astFrequencies.size(); ++uIndex)
    {
        if (rstTone.hsxFreq[uIndex] != 0)
        {
            // The DSP takes tenths of a dB: -10 with a loss plan of -3 becomes -7 and is sent as
            // -70.
            const double dDbm = rstTone.hsxAmp[uIndex] - (bTowardsTelephony ? m_dOutputLossPlanDb : 0);
            astFrequencies[uIndex] = {rstTone.hsxFreq[uIndex], static_cast<int16_t>(std::clamp(dDbm, -80.0, 3.0) * 10)};
            // Unused entries between two frequencies stay in the list, since the cadence's bits
            // refer to positions in it.
            uFrequencies = uIndex + 1;
        }
    }
    if (uFrequencies == 0)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d Tone not defined. Nothing to play");
        return;
    }

    bool bReported = false;
    const std::vector<uint16_t> vecElements = ConvertCadence(rstTone, bReported);
    if (vecElements.size() > uMAX_NUMBER_CADENCE_ELEMENT)
    {
        EndPointTrace(eTRACE_ERROR, "EP%d Tone needs %zu cadence elements, the DSP has %zu. Nothing to play",
                      vecElements.size(), uMAX_NUMBER_CADENCE_ELEMENT);
        return;
    }

    const DIM_TONE_GEN stRequest{.action = uACTION_TONE,
                                 .direction = static_cast<uint16_t>((bTowardsTelephony ? uTOWARDS_TELEPHONY : 0) |
                                                                    (bTowardsPacket ? uTOWARDS_PACKET : 0)),
                                 .freqs = std::span(astFrequencies).first(uFrequencies),
                                 .cadence = vecElements};
    if (const int nError = m_pRequests->dim_api_tone_gen2(m_uTcid, bReported ? uTRANSACTION_REPORTED : 0, &stRequest))
    {
        EndPointTrace(eTRACE_ERROR, "EP%d PlayTone Error =%d", nError);
    }
}

void CToneToDspKit::StopTone() const
{
    const DIM_TONE_GEN stRequest{.action = uACTION_TONE, .direction = uTOWARDS_TELEPHONY | uTOWARDS_PACKET};
    if (const int nError = m_pRequests->dim_api_tone_gen2(m_uTcid, 0, &stRequest))
    {
        EndPointTrace(eTRACE_ERROR, "EP%d StopTone Error =%d", nError);
    }
}

} // namespace JxTech
