#pragma once

#include "LineChips/ChipCoefficients.h"
#include "LineChips/Spi.h"

#include <span>

namespace JxTech
{

// One channel of a line chip. A SLIC and a DAA take the same commands.
//
// Each operation answers whether it succeeded, and leaves the chip as far as it got. The caller holds a lock.
class CDuSlic
{
public:
    CDuSlic(EChipKind eKind, SSpiInfo& rstSpi, const SFxxInfo& rstInfo,
            std::unique_ptr<const CoefficientSet> pCoefficients);

    EChipKind GetKind() const { return m_eKind; }

    bool InitFXS();
    bool InitFXO();

    bool SetConfiguration(ESlicCountry eCountry);
    bool SetGain(ESlicGainDirection eDirection, int nDb);
    bool SetCurrent(unsigned uMa);
    bool SetRingAmplitude(ESlicRingAmplitude eAmplitude);
    bool SetHookThresholdCurrents(const HookThresholds& ranMa);
    bool SetCompanding(ESlicCompanding eCompanding);

    // A lifted phone is not rung.
    bool SetMode(ESlicMode eMode);
    bool SetPolarity(ESlicPolarity ePolarity);
    // Also moves the line between its modes as the handset moves.
    bool GetHookState(EHookState& reState);
    bool SetVmwiNeon(ESlicVmwiNeonCmd eCommand);
    bool TtxEnable(ETtxState eState);
    bool TtxConfig(ETtxFreq eFrequency);

private:
    using Status = std::array<uint8_t, 4>;

    enum ESpace : uint8_t
    {
        eREGISTERS = 4,
        eCOEFFICIENTS = 5
    };

    void Reset();
    bool JoinTimeSlot();
    bool Measure();
    bool ReadSettledStatus(Status& rauStatus);
    bool SendMode(ESlicMode eMode);

    bool Exchange(std::span<const uint8_t> transmit, uint8_t* puReceive = nullptr) const;
    bool Write(ESpace eSpace, uint8_t uOffset, std::span<const uint8_t> data) const;
    bool Write(uint8_t uRegister, std::initializer_list<uint8_t> data) const
    {
        return Write(eREGISTERS, uRegister, data);
    }
    template <size_t uSIZE>
    bool Write(const SCoefficients<uSIZE>& rstCoefficients) const
    {
        return Write(eCOEFFICIENTS, rstCoefficients.m_uOffset, rstCoefficients.m_auData);
    }
    bool Read(uint8_t uRegister, std::span<uint8_t> data) const;
    bool SetBits(uint8_t uRegister, uint8_t uBits, bool bSet) const;

    const EChipKind m_eKind;
    SSpiInfo& m_rstSpi;
    const uint8_t m_uChannelBits; // As they stand in each command.
    const uint8_t m_uSlot;
    const int m_nResetFd;
    const std::unique_ptr<const CoefficientSet> m_pCoefficients;

    ESlicCountry m_eCountry = eSLIC_COUNTRY_DEFAULT;
    ESlicMode m_eRequestedMode = eSLIC_MODE_POWER_DOWN;
    ESlicMode m_eActualMode = eSLIC_MODE_POWER_DOWN;
    ESlicPolarity m_ePolarity = eSLIC_POLARITY_NORMAL;
    EHookState m_eHookState = eHOOK_STATE_UNKNOWN;
    unsigned m_uRingTripCount = 0; // Readings of the hook until a ring that was broken off goes on.
};

} // namespace JxTech
