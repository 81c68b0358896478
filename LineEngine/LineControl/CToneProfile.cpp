#include "LineControl/CToneProfile.h"

#include <algorithm>
#include <span>

namespace JxTech
{

namespace
{

using SProfile = CToneProfile::SProfile;
using SState = CToneProfile::SState;
using Frequencies = std::array<uint16_t, CToneProfile::uFREQUENCIES>;

// All frequencies together, on and off in turn for these times in ms, and from the start again. No times: steady.
struct SSignal
{
    Frequencies m_auHz;
    std::array<uint16_t, 6> m_auMs{};
};

// What differs from country to country; the rest of a plan is made of it.
struct SPlan
{
    const char* m_pszName;
    double m_dDialDbm;
    double m_dDbm;
    SSignal m_stDial;
    SSignal m_stBusy;
    SSignal m_stRingback;
    SSignal m_stCongestion;
};

constexpr uint32_t uNORTH_AMERICA = 24;
constexpr uint32_t uUNITED_KINGDOM = 31;

// clang-format off
constexpr SPlan astPLANS[CToneProfile::uTONE_COUNTRIES] = {
    {"Australia1 Tone",     -18, -18, {{425, 400, 450}}, {{425}, {375, 375}}, {{425, 400, 450}, {400, 200, 400, 2000}}, {{425}, {375, 375}}},
    {"Austria1 Tone",       -20, -20, {{450}}, {{450}, {300, 300}}, {{450}, {1000, 5000}}, {{450}, {200, 200}}},
    {"Austria2 Tone",       -20, -20, {{420}}, {{420}, {400, 400}}, {{420}, {1000, 5000}}, {{420}, {200, 200}}},
    {"Brazil1 Tone",        -15, -15, {{425}}, {{425}, {250, 250}}, {{425}, {1000, 4000}}, {{425}, {250, 250, 750, 250}}},
    {"China1 Tone",         -10, -10, {{450}}, {{450}, {350, 350}}, {{450}, {1000, 4000}}, {{450}, {700, 700}}},
    {"CzechRepublic1 Tone", -12, -12, {{425}, {330, 330, 660, 660}}, {{425}, {330, 330}}, {{425}, {1000, 4000}}, {{425}, {165, 165}}},
    {"Denmark1 Tone",       -15, -15, {{425}}, {{425}, {500, 500}}, {{425}, {1000, 4000}}, {{425}, {200, 200}}},
    {"Emirates1 Tone",      -17, -17, {{350, 440}}, {{425}, {375, 375}}, {{425}, {400, 200, 400, 2000}}, {{425}, {400, 350, 225, 525}}},
    {"Emirates2 Tone",      -17, -17, {{350, 450}}, {{400}, {375, 375}}, {{400, 450}, {400, 200, 400, 2000}}, {{400}, {400, 350, 225, 525}}},
    {"Emirates3 Tone",      -17, -17, {{350, 440}}, {{400}, {375, 375}}, {{400, 450}, {400, 200, 400, 2000}}, {{400}, {400, 350, 225, 525}}},
    {"France1 Tone",        -17, -20, {{440}}, {{440}, {500, 500}}, {{440}, {1500, 3500}}, {{440}, {250, 250}}},
    {"Germany1 Tone",       -16, -16, {{425}}, {{425}, {480, 480}}, {{425}, {1000, 4000}}, {{425}, {240, 240}}},
    {"Germany2 Tone",       -13, -13, {{425}}, {{425}, {480, 480}}, {{425}, {1000, 4000}}, {{425}, {240, 240}}},
    {"Germany3 Tone",       -16, -16, {{425}, {200, 200, 200, 200, 200, 800}}, {{425}, {480, 480}}, {{425}, {1000, 4000}}, {{425}, {240, 240}}},
    {"HongKong1 Tone",      -13, -13, {{350, 440}}, {{480, 620}, {500, 500}}, {{440, 480}, {400, 200, 400, 3000}}, {{480, 620}, {250, 250}}},
    {"Indonesia1 Tone",     -12, -12, {{425}}, {{425}, {500, 500}}, {{425}, {1000, 4000}}, {{425}, {250, 250}}},
    {"Israel1 Tone",        -14, -14, {{400}}, {{400}, {500, 500}}, {{400}, {1000, 3000}}, {{400}, {250, 250}}},
    {"Israel2 Tone",        -14, -14, {{400}}, {{400}, {500, 500}}, {{400}, {1000, 3000}}, {{400}, {250, 250}}},
    {"Italy1 Tone",         -13, -13, {{425}, {200, 200, 600, 1000}}, {{425}, {500, 500}}, {{425}, {1000, 4000}}, {{425}, {200, 200}}},
    {"Japan1 Tone",         -15, -15, {{400}}, {{400}, {500, 500}}, {{400, 415}, {1000, 2000}}, {{400}, {500, 500}}},
    {"Malaysia1 Tone",      -14, -14, {{425}}, {{425}, {500, 500}}, {{425}, {400, 200, 400, 2000}}, {{425}, {250, 250}}},
    {"Mexico1 Tone",        -14, -14, {{425}}, {{425}, {250, 250}}, {{425}, {1000, 4000}}, {{425}, {250, 250}}},
    {"Netherlands1 Tone",   -17, -17, {{425}}, {{425}, {500, 500}}, {{425}, {1000, 4000}}, {{425}, {250, 250}}},
    {"NewZeland1 Tone",     -17, -17, {{400}}, {{400}, {500, 500}}, {{400, 450}, {400, 200, 400, 2000}}, {{400}, {250, 250}}},
    {"NorthAmerica1 Tone",  -17, -21, {{350, 440}}, {{480, 620}, {500, 500}}, {{440, 480}, {2000, 4000}}, {{480, 620}, {250, 250}}},
    {"Russia1 Tone",        -10, -10, {{425}}, {{425}, {400, 400}}, {{425}, {800, 3200}}, {{425}, {200, 200}}},
    {"Spain1 Tone",         -10, -13, {{425}}, {{425}, {200, 200}}, {{425}, {1500, 3000}}, {{425}, {200, 200, 200, 200, 200, 600}}},
    {"Sweden1 Tone",        -12, -12, {{425}}, {{425}, {250, 250}}, {{425}, {1000, 5000}}, {{425}, {250, 750}}},
    {"Switzerland1 Tone",   -10, -13, {{425}}, {{425}, {500, 500}}, {{425}, {1000, 4000}}, {{425}, {200, 200}}},
    {"Thailand1 Tone",      -16, -12, {{400, 350, 450}}, {{400}, {500, 500}}, {{400}, {1000, 4000}}, {{400}, {300, 300}}},
    {"Turkey1 Tone",        -12, -12, {{450}}, {{450}, {500, 500}}, {{450}, {2000, 4000}}, {{450}, {200, 200, 200, 200, 600, 200}}},
    {"UK1 Tone",            -22, -19, {{350, 440}}, {{400}, {375, 375}}, {{400, 450}, {400, 200, 400, 2000}}, {{400}, {400, 350, 225, 525}}},
};

constexpr const char* apszTONE_NAMES[CToneProfile::eTONE_COUNT] = {
    "Dial", "Stutter Dial", "Message Waiting Indicator", "Confirmation", "Ringback", "Busy", "Reorder",
    "Special Information", "Receiver Off Hook (ROH)", "Intercept", "Network Congestion", "Preemption", "Hold",
    "Call Waiting", "", "Ringback",
    "SPECIALTONE1", "SPECIALTONE2", "SPECIALTONE3", "SPECIALTONE4", "SPECIALTONE5", "SPECIALTONE6", "SPECIALTONE7",
    "SPECIALTONE8", "SPECIALTONE9", "SPECIALTONE10", "SPECIALTONE11", "SPECIALTONE12", "SPECIALTONE13",
    "SPECIALTONE14", "SPECIALTONE15", "SPECIALTONE16",
    "CID_SAS_CAS", "CID_DT_AS", "CID_DELAYED_DT_AS", "BRITISH_TEL_ALERT", "V.25_CED",
};
// clang-format on

constexpr uint16_t uINFO_NATIONAL = 0x2;
constexpr uint16_t uINFO_BORROWED = 0x20; // From another plan.
constexpr uint16_t uINFO_INTERNAL = 0x100;

SProfile MakeProfile(uint16_t uInfo, const Frequencies& rauHz, double dDbm, std::initializer_list<SState> states)
{
    SProfile stProfile{.m_uInfo = uInfo, .hsxFreq = rauHz};
    std::fill_n(stProfile.hsxAmp.begin(), rauHz.size() - std::ranges::count(rauHz, 0), dDbm);
    std::ranges::copy(states, stProfile.m_astStates.begin());
    return stProfile;
}

uint16_t AllOn(const Frequencies& rauHz)
{
    uint16_t uWord = SState::uTONE_ON;
    for (size_t uIndex = 0; uIndex < rauHz.size() && rauHz[uIndex] != 0; ++uIndex)
    {
        uWord |= SState::uFREQUENCY_1 >> uIndex;
    }
    return uWord;
}

SProfile MakeProfile(const SSignal& rstSignal, double dDbm)
{
    const uint16_t uOn = AllOn(rstSignal.m_auHz);
    SProfile stProfile = MakeProfile(uINFO_NATIONAL, rstSignal.m_auHz, dDbm, {{uint16_t(uOn | SState::uCONTINUOUS)}});
    const size_t uSteps = rstSignal.m_auMs.size() - std::ranges::count(rstSignal.m_auMs, 0);
    for (size_t uStep = 0; uStep < uSteps; ++uStep)
    {
        const size_t uWord = (uStep + 1) % uSteps << SState::uNEXT_SHIFT | (uStep % 2 == 0 ? uOn : 0);
        stProfile.m_astStates[uStep] = {static_cast<uint16_t>(uWord), rstSignal.m_auMs[uStep]};
    }
    return stProfile;
}

// Short bursts of the dial tone, then that tone for good or silence.
SProfile MakeBursts(const SPlan& rstPlan, uint16_t uBursts, bool bThenSteady)
{
    const uint16_t uOn = AllOn(rstPlan.m_stDial.m_auHz);
    const uint16_t uLast = bThenSteady ? uOn | SState::uCONTINUOUS : SState::uSTOP;
    SProfile stProfile =
        MakeProfile(&rstPlan == &astPLANS[uNORTH_AMERICA] ? uINFO_NATIONAL : uINFO_BORROWED, rstPlan.m_stDial.m_auHz,
                    rstPlan.m_dDialDbm, {{uint16_t(uOn | 0x2000), 100}, {SState::uLOOP, 100}, {uLast, 0}});
    stProfile.m_uLoopCount = uBursts;
    return stProfile;
}

SProfile GetPlanTone(uint32_t eToneCountry, CToneProfile::EEndPointTone eTone)
{
    const SPlan& rstPlan = astPLANS[eToneCountry];
    const bool bAmerica = eToneCountry == uNORTH_AMERICA;
    const bool bBritain = eToneCountry == uUNITED_KINGDOM;
    switch (eTone)
    {
    case CToneProfile::eTONE_DIAL:
        return MakeProfile(rstPlan.m_stDial, rstPlan.m_dDialDbm);
    case CToneProfile::eTONE_STUTTER_DIAL:
        return MakeBursts(rstPlan, 3, true);
    case CToneProfile::eTONE_MESSAGE_WAITING:
        return MakeBursts(rstPlan, 10, true);
    case CToneProfile::eTONE_CONFIRMATION:
        return MakeBursts(rstPlan, 3, false);
    case CToneProfile::eTONE_RINGBACK:
        return MakeProfile(rstPlan.m_stRingback, bAmerica ? -19 : bBritain ? -22 : rstPlan.m_dDbm);
    case CToneProfile::eTONE_BUSY:
        return MakeProfile(rstPlan.m_stBusy, rstPlan.m_dDbm);
    case CToneProfile::eTONE_REORDER:
        return MakeProfile(bAmerica   ? SSignal{{480, 620}, {300, 200}}
                           : bBritain ? SSignal{{400}}
                                      : rstPlan.m_stCongestion,
                           rstPlan.m_dDbm);
    case CToneProfile::eTONE_SPECIAL_INFORMATION:
        return MakeProfile(uINFO_NATIONAL, {950, 1400, 1800}, bAmerica ? -14 : rstPlan.m_dDbm,
                           {{0x3001, 330}, {0x4801, 330}, {0x6401, 330}, {0x0000, 1000}});
    case CToneProfile::eTONE_RECEIVER_OFF_HOOK:
        return MakeProfile({{1400, 2060, 2450, 2600}, {100, 100}}, -19);
    case CToneProfile::eTONE_INTERCEPT:
        return bAmerica ? MakeProfile({{440, 620}, {500, 500}}, -14) : SProfile{};
    case CToneProfile::eTONE_CONGESTION:
        return MakeProfile(rstPlan.m_stCongestion, rstPlan.m_dDbm);
    case CToneProfile::eTONE_CALL_WAITING:
        return MakeProfile(uINFO_NATIONAL, {bAmerica || bBritain ? uint16_t(440) : rstPlan.m_stRingback.m_auHz[0]}, -17,
                           {{0x2000, 2000}, {0x5001, 300}, {0x6002, 10000}, {0x9001, 300}, {0x6000, 10000}});
    default:
        return {};
    }
}

SProfile GetInternalTone(CToneProfile::EEndPointTone eTone)
{
    constexpr Frequencies auALERT{2130, 2750};
    switch (eTone)
    {
    case CToneProfile::eTONE_CID_SAS_CAS:
        return MakeProfile(uINFO_INTERNAL, auALERT, -20, {{0x2000, 60}, {0x1941, 80}});
    case CToneProfile::eTONE_CID_DT_AS:
        return MakeProfile(uINFO_INTERNAL, auALERT, -19, {{0x1941, 100}});
    case CToneProfile::eTONE_CID_DELAYED_DT_AS:
        return MakeProfile(uINFO_INTERNAL, auALERT, -19, {{0x2000, 100}, {0x1941, 100}});
    case CToneProfile::eTONE_BRITISH_TEL_ALERT:
        return MakeProfile(uINFO_INTERNAL, auALERT, -17, {{0x2000, 100}, {0x5801, 100}, {0x6000, 45}, {0x0140, 0}});
    case CToneProfile::eTONE_V25_CED:
        return MakeProfile(uINFO_INTERNAL, {2100}, -17, {{0x3001, 3300}, {0x0040, 0}});
    case CToneProfile::eTONE_SPECIAL_1:
        return MakeProfile(0x108, {425}, -16, {{0x3001, 5000}, {0x0000, 5000}});
    default:
        return {};
    }
}

} // namespace

CToneProfile::SCustomTone CToneProfile::GetDefaultTone(uint32_t eToneCountry, EEndPointTone eTone)
{
    if (eTone < MAX_NUMBER_STANDARD_TONE && eToneCountry < uTONE_COUNTRIES)
    {
        return {eToneCountry, eTone, GetPlanTone(eToneCountry, eTone)};
    }
    return {uTONE_COUNTRIES, eTone, GetInternalTone(eTone)};
}

const char* CToneProfile::GetToneName(EEndPointTone eTone)
{
    return eTone < eTONE_COUNT ? apszTONE_NAMES[eTone] : "";
}

const char* CToneProfile::GetToneCountryName(uint32_t eToneCountry)
{
    return eToneCountry < uTONE_COUNTRIES ? astPLANS[eToneCountry].m_pszName : "Generic Tone (no country)";
}

} // namespace JxTech
