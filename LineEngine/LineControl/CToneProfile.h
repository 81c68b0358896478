#pragma once

#include <array>
#include <cstdint>

namespace JxTech
{

// What a tone is made of, and the tones that the unit knows by itself.
class CToneProfile
{
public:
    enum EEndPointTone : uint32_t
    {
        // The plan of a country.
        eTONE_DIAL,
        eTONE_STUTTER_DIAL,
        eTONE_MESSAGE_WAITING,
        eTONE_CONFIRMATION,
        eTONE_RINGBACK,
        eTONE_BUSY,
        eTONE_REORDER,
        eTONE_SPECIAL_INFORMATION,
        eTONE_RECEIVER_OFF_HOOK,
        eTONE_INTERCEPT,
        eTONE_CONGESTION,
        eTONE_PREEMPTION,
        eTONE_HOLD,
        eTONE_CALL_WAITING,
        MAX_NUMBER_STANDARD_TONE, // No tone.

        eTONE_REMOTE_RINGBACK, // An analog line plays it toward the network only.
        eTONE_SPECIAL_1,       // And the fifteen after it.
        eTONE_SPECIAL_16 = 31,

        eTONE_CID_SAS_CAS,
        eTONE_CID_DT_AS,
        eTONE_CID_DELAYED_DT_AS,
        eTONE_BRITISH_TEL_ALERT,
        eTONE_V25_CED,
        eTONE_COUNT
    };

    // One step of a cadence.
    struct SState
    {
        static constexpr uint16_t uTONE_ON = 0x0001;
        static constexpr uint16_t uCALLER_ID_POINT = 0x0002; // A pause of the call-waiting tone.
        static constexpr uint16_t uMODE_BITS = 0x0003;
        static constexpr uint16_t uCONTINUOUS = 0x0020;
        static constexpr uint16_t uSTOP = 0x0040;
        static constexpr uint16_t uLOOP = 0x0080;        // The jump back is taken the loop count less one times.
        static constexpr uint16_t uREPORT = 0x0100;      // With uSTOP: the DSP tells of the end.
        static constexpr uint16_t uFREQUENCY_1 = 0x1000; // The other three are the bits below.
        static constexpr uint16_t uFREQUENCY_BITS = 0x1E00;
        static constexpr unsigned uNEXT_SHIFT = 13;

        constexpr bool Has(uint16_t uFlags) const { return (m_uWord & uFlags) != 0; }
        constexpr bool HasFrequency(unsigned uIndex) const { return Has(uFREQUENCY_1 >> uIndex); }
        // An index below the state's own is a jump back; with any other the following state comes next.
        constexpr unsigned GetNext() const { return m_uWord >> uNEXT_SHIFT; }
        bool operator==(const SState&) const = default;

        uint16_t m_uWord = 0;
        uint16_t m_uDurationMs = 0;
    };

    static constexpr unsigned uFREQUENCIES = 4;
    static constexpr unsigned uSTATES = 8;
    using Cadence = std::array<SState, uSTATES>;

    struct SProfile
    {
        uint16_t m_uInfo = 1;                                        // For the traces. 1: not defined.
        std::array<uint16_t, uFREQUENCIES> hsxFreq{};                // Hz; 0 is none.
        std::array<double, uFREQUENCIES> hsxAmp{-99, -99, -99, -99}; // dBm.
        uint16_t m_uLoopCount = 0;
        Cadence m_astStates{};
    };

    static constexpr unsigned uTONE_COUNTRIES = 32;

    struct SCustomTone
    {
        uint32_t eToneCountry = uTONE_COUNTRIES; // That is none.
        EEndPointTone Tone = MAX_NUMBER_STANDARD_TONE;
        SProfile profile;
    };

    // For every tone below eTONE_COUNT; only those of a plan depend on the country.
    static SCustomTone GetDefaultTone(uint32_t eToneCountry, EEndPointTone eTone);
    static const char* GetToneName(EEndPointTone eTone);
    static const char* GetToneCountryName(uint32_t eToneCountry);
};

} // namespace JxTech
