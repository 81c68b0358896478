#include "LineProvision/CCountryProperty.h"

namespace JxTech
{

namespace
{

using enum CCallerIdInfo::EModulationType;
using enum CCallerIdInfo::ETransmissionType;

// clang-format off
constexpr CCountryProperty::SCountry astCOUNTRY_MAP[] = {
    // Basic, tones, chip, impedance; gains of FXS, of FXO, adjustments of the chip; ring
    { 0,  0, 13,  0, {-3, -9},    {6, 0},       {0, 0},  25, 53, -10}, // Australia
    { 0,  0, 14,  2, {-3, -9},    {6, 0},       {0, 0},  25, 53, -10},
    { 0,  0, 13,  0, {0, -6},     {-99, -99},   {3, 0},  50, 53, -10},
    { 1,  1,  0,  3, {-3, -10},   {6, -1},      {0, 0},  50, 45, -15}, // Austria
    { 1,  2,  0,  3, {-3, -10},   {6, -1},      {0, 0},  50, 45, -15},
    { 2,  3, 20,  5, {0, -7},     {6, 0},       {0, 0},  25, 45, -15}, // Brazil
    { 3,  4, 23,  0, {0, -9},     {0, 0},       {3, -6}, 25, 45, -15}, // China
    { 4,  5,  4,  7, {0, -7},     {6, -1},      {0, 0},  25, 45, -15}, // Czech Republic
    { 5,  6, 21,  8, {0, -6},     {-99, -99},   {0, 0},  25, 45, -15}, // Denmark
    { 6,  7,  7,  0, {-3, -3},    {-99, -99},   {0, 0},  25, 45, -15}, // Emirates
    { 6,  8,  7,  0, {-3, -3},    {-99, -99},   {0, 0},  25, 45, -15},
    { 7,  9,  7,  0, {-3, -3},    {-99, -99},   {0, 0},  25, 45, -15},
    { 8, 10,  2, 10, {1.9, -8.9}, {6, -1},      {0, 0},  50, 45, -15}, // France
    { 9, 11,  3, 11, {-3, -10},   {6, -1},      {0, 0},  25, 45, -15}, // Germany
    { 9, 12,  4, 11, {0, -7},     {-99, -99},   {0, 0},  25, 57, -5},
    { 9, 13,  3, 11, {-3, -10},   {6, -1},      {0, 0},  25, 45, -15},
    {10, 14,  7,  0, {0, -6},     {0, 0},       {3, 0},  20, 45, -15}, // Hong Kong
    {11, 15, 16,  0, {-3, -3},    {-3.5, -3.5}, {0, 0},  25, 45, -15}, // Indonesia
    {12, 16,  5,  0, {0, -9},     {0, 0},       {0, 0},  25, 45, -15}, // Israel
    {12, 17,  5,  0, {0, -9},     {0, 0},       {0, 0},  25, 45, -15},
    {13, 18,  6, 13, {0, -7},     {6, -1},      {0, 0},  25, 45, -15}, // Italy
    {14, 19,  7, 14, {0, -9},     {0, 0},       {0, 0},  20, 45, -15}, // Japan
    {15, 20,  7,  0, {0, -9},     {0, 0},       {0, 0},  20, 45, -15}, // Malaysia
    {16, 21, 23,  0, {-3, -3},    {0, 0},       {0, 0},  25, 45, -15}, // Mexico
    {17, 22, 19, 15, {0, -7},     {6, -1},      {0, 0},  25, 45, -15}, // Netherlands
    {18, 23, 12, 16, {-3, -9},    {6, -1},      {0, 0},  25, 45, -15}, // New Zealand
    {19, 24,  7,  0, {-3, -3},    {0, 0},       {0, 0},  20, 45, -15}, // North America
    {19, 24,  8, 18, {0, -9},     {-99, -99},   {0, -9}, 20, 45, -15},
    {19, 24,  8, 18, {0, 0},      {-99, -99},   {0, 0},  20, 45, -15},
    {20, 25, 18, 18, {2, -2},     {0, 0},       {0, 0},  25, 45, -15}, // Russia
    {21, 26,  9, 20, {0, -7},     {6, -1},      {0, 0},  25, 45, -15}, // Spain
    {22, 27, 10, 21, {0, -5},     {2, -3},      {0, 0},  25, 45, -15}, // Sweden
    {23, 28, 11, 11, {0, -6.5},   {6, -1},      {0, 0},  25, 45, -15}, // Switzerland
    {24, 29, 17,  0, {-3, -3},    {-3.5, -3.5}, {0, 0},  25, 45, -15}, // Thailand
    {25, 30,  7,  0, {0, 0},      {0, 0},       {0, 0},  25, 45, -15}, // Turkey
    {26, 31, 12, 22, {-3, -9},    {6, -1},      {0, 0},  25, 45, -15}, // United Kingdom
};

constexpr CCountryProperty::SBasicCountry astBASIC_COUNTRIES[] = {
    {{400, 200, 400, 2000}, 4000, 2000},                                                      // Australia
    {{1000, 5000}, 4000},                                                                     // Austria
    {{1000, 4000}, 0, 0, 70, {}, {eMODULATION_DTMF_A1_C, eONHOOK_NO_RING_PULSE}},             // Brazil
    {{1000, 4000}},                                                                           // China
    {{1000, 4000}, 4000, 0, 100, {}, {eMODULATION_FSK_ETSI}},                                 // Czech Republic
    {{1000, 4000}, 0, 0, 70, {}, {eMODULATION_DTMF_A_HASH, eONHOOK_NO_RING_PULSE}},           // Denmark
    {{400, 200, 400, 2000}},                                                                  // Emirates
    {{400, 2000, 400, 200}},
    {{1500, 3500}, 4000},                                                                     // France
    {{1000, 4000}, 4000},                                                                     // Germany
    {{400, 200, 400, 3000}, 4000, 0, 100, {300, 700}},                                        // Hong Kong
    {{1000, 4000}},                                                                           // Indonesia
    {{1000, 3000}},                                                                           // Israel
    {{1000, 4000}, 4000},                                                                     // Italy
    {{1000, 2000}, 3000, 2000},                                                               // Japan
    {{400, 200, 400, 2000}},                                                                  // Malaysia
    {{1000, 4000}},                                                                           // Mexico
    {{1000, 4000}, 4000},                                                                     // Netherlands
    {{400, 200, 400, 2000}},                                                                  // New Zealand
    {{2000, 4000}, 700, 0, 100, {300, 1100}},                                                 // North America
    {{800, 3200}},                                                                            // Russia
    {{1500, 3000}, 4000},                                                                     // Spain
    {{1000, 5000}, 4000},                                                                     // Sweden
    {{1000, 4000}, 4000},                                                                     // Switzerland
    {{1000, 4000}},                                                                           // Thailand
    {{2000, 4000}},                                                                           // Turkey
    {{400, 200, 400, 2000}, 4000, 0, 100, {}, {eMODULATION_FSK_ETSI, eONHOOK_LINE_REVERSAL_DT_AS}}, // United Kingdom
};

constexpr const char* apszIMPEDANCES[] = {
    "600", "900", "Australia", "Austria", "Belgium", "Brazil", "China", "Czech Republic", "Denmark", "Finland",
    "France", "Germany", "Greece", "Italy", "Japan", "Netherlands", "New Zealand", "Norway", "Russia", "Slovakia",
    "Spain", "Sweden", "UK", "UNKNOWN",
};
// clang-format on

static_assert(std::size(astCOUNTRY_MAP) == CCountryProperty::COUNTRY_CODE_MAX);
static_assert(std::size(astBASIC_COUNTRIES) == astCOUNTRY_MAP[CCountryProperty::UK1].m_uBasicCountry + 1);

} // namespace

const CCountryProperty::SCountry& CCountryProperty::GetCountry(ECountry eCountry)
{
    return astCOUNTRY_MAP[eCountry];
}

const CCountryProperty::SBasicCountry& CCountryProperty::GetBasicCountry(ECountry eCountry)
{
    return astBASIC_COUNTRIES[GetCountry(eCountry).m_uBasicCountry];
}

const char* CCountryProperty::GetImpedanceName(ECountry eCountry)
{
    return apszIMPEDANCES[GetCountry(eCountry).m_uImpedance];
}

// An exchange plays the dial tone of its country's plan, and the busy tone when the far end has gone.
CCountryProperty::SCountryToneDetection CCountryProperty::GetToneDetection(ECountry eCountry,
                                                                           EToneDetectionTypeMsg eType)
{
    const bool bDial = eType == DIALTONE;
    const CToneProfile::SProfile stTone =
        CToneProfile::GetDefaultTone(GetCountry(eCountry).m_uToneCountry,
                                     bDial ? CToneProfile::eTONE_DIAL : CToneProfile::eTONE_BUSY)
            .profile;

    // A call waits for its dial tone, so one burst of it must do. Speech must never pass for the end of a call.
    SCountryToneDetection stDetection{.m_uFrequency1 = stTone.hsxFreq[0],
                                      .m_uRepetitions = static_cast<uint16_t>(bDial ? 0 : 3),
                                      .m_uContinuousMs = bDial ? uDIAL_TONE_MS : uDISCONNECT_TONE_MS};
    // The DSP measures two frequencies, so of a modulated tone only the carrier is sure to be among them.
    if (stTone.hsxFreq[1] != 0 && stTone.hsxFreq[2] == 0)
    {
        stDetection.m_uFrequency2 = stTone.hsxFreq[1];
    }
    for (size_t uStep = 0; uStep < stDetection.m_astSteps.size(); ++uStep)
    {
        const CToneProfile::SState& rstState = stTone.m_astStates[uStep];
        stDetection.m_astSteps[uStep] = {rstState.Has(CToneProfile::SState::uTONE_ON), rstState.m_uDurationMs};
    }
    return stDetection;
}

} // namespace JxTech
