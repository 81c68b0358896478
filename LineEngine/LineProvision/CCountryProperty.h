#pragma once

#include "LineControl/CCallerIdInfo.h"
#include "LineControl/CToneProfile.h"

namespace JxTech
{

// What the analog lines of each country are like.
class CCountryProperty
{
public:
    enum ECountry : uint32_t
    {
        AUSTRALIA1,
        AUSTRALIA2,
        AUSTRALIA3,
        AUSTRIA1,
        AUSTRIA2,
        BRAZIL1,
        CHINA1,
        CZECH_REPUBLIC1,
        DENMARK1,
        UAE1,
        UAE2,
        UAE3,
        FRANCE1,
        GERMANY1,
        GERMANY2,
        GERMANY3,
        HONG_KONG1,
        INDONESIA1,
        ISRAEL1,
        ISRAEL2,
        ITALY1,
        JAPAN1,
        MALAYSIA1,
        MEXICO1,
        NETHERLANDS1,
        NEW_ZEALAND1,
        NORTH_AMERICA1,
        NORTH_AMERICA2,
        NORTH_AMERICA3,
        RUSSIA1,
        SPAIN1,
        SWEDEN1,
        SWITZERLAND1,
        THAILAND1,
        TURKEY1,
        UK1,
        COUNTRY_CODE_MAX
    };

    // In dB: from the line, and toward it.
    struct SGains
    {
        double m_dInput = 0;
        double m_dOutput = 0;
    };

    // Electrical.
    struct SCountry
    {
        uint8_t m_uBasicCountry;
        uint8_t m_uToneCountry;
        uint8_t m_uSlicCountry;
        uint8_t m_uImpedance;
        SGains m_stFxsGains;
        SGains m_stFxoGains;
        SGains m_stSlicAdjustments;
        uint8_t m_uRingHz;
        uint8_t m_uRingVolts;
        int8_t m_nRingOffsetVolts;
    };

    struct SCallerIdKinds
    {
        CCallerIdInfo::EModulationType m_eModulation = CCallerIdInfo::eMODULATION_FSK_BELL;
        CCallerIdInfo::ETransmissionType m_eWithRing = CCallerIdInfo::eONHOOK_FIRST_RING;
        CCallerIdInfo::ETransmissionType m_eWithoutRing = CCallerIdInfo::eONHOOK_NO_RING_QUIET;
        CCallerIdInfo::ETransmissionType m_eOffHook = CCallerIdInfo::eOFFHOOK_TYPE_2;
    };

    struct SFlashWindow
    {
        uint16_t m_uMinMs = 170;
        uint16_t m_uMaxMs = 900;
    };

    // The customs that several countries may share. Times are in ms.
    struct SBasicCountry
    {
        std::array<uint16_t, 4> m_auRing{}; // On, off, on, off.
        uint16_t m_uWaitBeforeDialing = 0;
        uint16_t m_uWaitBeforeAnswering = 0;
        uint16_t m_uDtmfTime = 100;
        SFlashWindow m_stFlash{};
        SCallerIdKinds m_stCallerId{};
    };

    // How a tone of the exchange is recognised.
    struct SCountryToneDetection
    {
        static constexpr uint16_t uNO_FREQUENCY = 0xFFFF;

        // The cadence ends before a step that is off for 0 ms. On for 0 ms is a steady tone.
        struct SStep
        {
            bool m_bOn = false;
            uint16_t m_uDurationMs = 0;

            bool operator==(const SStep&) const = default;
        };

        uint16_t m_uFrequency1 = 0; // 0: it is not listened for.
        uint16_t m_uFrequency2 = uNO_FREQUENCY;
        uint16_t m_uRepetitions = 0;  // Of a cadence.
        uint32_t m_uContinuousMs = 0; // Of a steady tone.
        std::array<SStep, 6> m_astSteps{};
    };

    static constexpr uint8_t uLOOP_CURRENT_MA = 30;
    static constexpr uint16_t uSPLASH_ON_MS = 280;
    static constexpr uint16_t uMF_R1_TIME_MS = 68;
    static constexpr uint32_t uDIAL_TONE_MS = 500;
    static constexpr uint32_t uDISCONNECT_TONE_MS = 8000;

    // What is to be measured on the line, in dBm.
    static constexpr double dDTMF_LEVEL = -9;
    static constexpr double dR2_LEVEL = -11.5;
    static constexpr double dMF_R1_LEVEL = -7;
    static constexpr double dCALLER_ID_LEVEL = -17;

    // The gains of a country in which network lines have not been approved.
    static constexpr double dNO_GAIN = -99;

    // The country is below COUNTRY_CODE_MAX.
    static const SCountry& GetCountry(ECountry eCountry);
    static const SBasicCountry& GetBasicCountry(ECountry eCountry);
    static const char* GetImpedanceName(ECountry eCountry);
    static SCountryToneDetection GetToneDetection(ECountry eCountry, EToneDetectionTypeMsg eType);
};

} // namespace JxTech
