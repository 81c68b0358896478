/*
 * Drives one channel of a line chip over SPI, with single-byte commands for modes and addressed
 * reads and writes for registers and coefficients. InitFXS or InitFXO comes first, since it resets
 * the device, loads the default country and joins the time slot. After that the caller polls
 * GetHookState, which also changes modes as the handset moves and resumes a ring that was broken
 * off. Requested mode, actual mode, polarity and last hook state are remembered here, and SetMode,
 * SetPolarity and GetHookState each rely on what the others left there.
 */
#include "LineChips/CDuSlic.h"

#include "Kernel/CTimer.h"
#include "platform/Device.h"

#include <algorithm>
#include <utility>

namespace JxTech
{

namespace
{

// Equal to the write command, but sent as a lone byte. A write always has a space of 4 or 5 in its
// low bits and an offset after it.
constexpr uint8_t uCOMMAND_RESET = 0x40;
constexpr uint8_t uCOMMAND_WRITE = 0x40;
constexpr uint8_t uCOMMAND_READ = 0xC0;

constexpr uint8_t uREG_SETUP = 0x05;
constexpr uint8_t uREG_EXTRA = 0x06;
constexpr uint8_t uREG_STATUS = 0x07;
constexpr uint8_t uREG_METER_RESULT = 0x0D;
constexpr uint8_t uREG_STATUS_MASK = 0x11;
constexpr uint8_t uREG_LINE = 0x15;
constexpr uint8_t uREG_FEATURES = 0x16;
constexpr uint8_t uREG_CODEC = 0x17;
constexpr uint8_t uREG_METER_1 = 0x1C;
constexpr uint8_t uREG_METER_2 = 0x1D;
constexpr uint8_t uREG_METER_3 = 0x1E;
constexpr uint8_t uREG_SLOT_RECEIVE = 0x21;
constexpr uint8_t uREG_SLOT_TRANSMIT = 0x25;
constexpr uint8_t uREG_DAA = 0x2C;

constexpr uint8_t uSTATUS0_CHANGING = 0x80;
constexpr uint8_t uSTATUS0_OFF_HOOK = 0x40;
constexpr uint8_t uSTATUS1_RING_TRIP = 0x80;
constexpr uint8_t uSTATUS1_MEASURED = 0x10;
constexpr uint8_t uLINE_ACTIVE = 0x04;
constexpr uint8_t uLINE_REVERSED = 0x10;
constexpr uint8_t uFEATURE_COUNTRY_20 = 0x08;
constexpr uint8_t uFEATURE_TTX_FREQUENCY = 0x10;
constexpr uint8_t uCODEC_ULAW = 0x80;

// By EChipKind and ESlicMode.
constexpr uint8_t aauMODE_CODES[][8] = {{0, 7, 5, 2, 2, 6, 1, 0}, {0, 2, 2, 2, 2, 2, 2, 0}, {0, 2, 5, 2, 2, 6, 1, 0}};

// Always true, so that it can stand in a chain of steps.
bool Pause(uint64_t uMs)
{
    CTimer::ms_semWait.Wait(uMs);
    return true;
}

} // namespace

CDuSlic::CDuSlic(EChipKind eKind, SSpiInfo& rstSpi, const SFxxInfo& rstInfo,
                 std::unique_ptr<const CoefficientSet> pCoefficients)
    : m_eKind(eKind), m_rstSpi(rstSpi), m_uChannelBits((rstInfo.m_nChipChannel & 7) << 3),
      m_uSlot(static_cast<uint8_t>(rstInfo.m_nSlot)), m_nResetFd(rstInfo.m_nResetFd),
      m_pCoefficients(std::move(pCoefficients))
{
}

bool CDuSlic::Exchange(std::span<const uint8_t> transmit, uint8_t* puReceive) const
{
    return HWSDK_SpiRdWr(transmit.data(), puReceive, static_cast<unsigned>(transmit.size()), m_rstSpi) == HWSDK_SUCCESS;
}

// The command byte joins command, channel and space: a register write on channel 2 starts with
// 0x40 | 0x10 | 4 = 0x54. Data may have at most uSPI_MAX_BYTES - 2 bytes, because the copy into
// the buffer does not check its length.
bool CDuSlic::Write(ESpace eSpace, uint8_t uOffset, std::span<const uint8_t> data) const
{
    uint8_t auCommand[uSPI_MAX_BYTES] = {static_cast<uint8_t>(uCOMMAND_WRITE | m_uChannelBits | eSpace), uOffset};
    return Exchange({auCommand, std::ranges::copy(data, auCommand + 2).out});
}

bool CDuSlic::Read(uint8_t uRegister, std::span<uint8_t> data) const
{
    // The bus receives while it sends, so the answer holds three bytes of no use before the first
    // byte of data. Zeros are sent for as long as data is to come in.
    constexpr size_t uBEFORE_DATA = 3;

    const uint8_t auCommand[uSPI_MAX_BYTES] = {static_cast<uint8_t>(uCOMMAND_READ | m_uChannelBits | eREGISTERS),
                                               uRegister};
    uint8_t auAnswer[uSPI_MAX_BYTES] = {};
    const bool bDone = Exchange({auCommand, uBEFORE_DATA + data.size()}, auAnswer);
    // The copy is made even after a failed exchange, so callers must look at the result before
    // they use the data.
    std::copy_n(auAnswer + uBEFORE_DATA, data.size(), data.begin());
    return bDone;
}

// Reads, changes and writes back, so the other bits keep their values. It takes two exchanges, and
// another writer between them would lose its change. If the read fails, nothing is written.
bool CDuSlic::SetBits(uint8_t uRegister, uint8_t uBits, bool bSet) const
{
    uint8_t uValue = 0;
    return Read(uRegister, {&uValue, 1}) &&
           Write(uRegister, {static_cast<uint8_t>(bSet ? uValue | uBits : uValue & ~uBits)});
}

// All chips on a device at once, so only for the first of its ports.
void CDuSlic::Reset()
{
    constexpr std::string_view szSOFT_RESET = "softreset";

    // The lock is held until the reset is done. Another port of the same device waits here and
    // cannot configure its channel only to have it wiped.
    CMutexLock lock(g_mutexSpiInfo);
    if (!std::exchange(m_rstSpi.m_bWasReset, true))
    {
        Exchange({&uCOMMAND_RESET, 1});
        if (m_eKind != EChipKind::eDAA)
        {
            WriteDevice(m_nResetFd, szSOFT_RESET.data(), szSOFT_RESET.size());
        }
    }
}

bool CDuSlic::InitFXS()
{
    Reset();
    Status auStatus{};
    EHookState eHook{};
    // The chain stops at the first step that fails. GetHookState comes before the on-hook mode so
    // that the first hook state is known by then; as the former state is still unknown, this
    // reading moves no mode. The line is measured on hook and then left powered down.
    return SetMode(eSLIC_MODE_POWER_DOWN) && SetConfiguration(eSLIC_COUNTRY_DEFAULT) &&
           Write(uREG_LINE, {0x00, 0x40, 0x11, 0x00}) && Write(uREG_STATUS_MASK, {0xFF}) &&
           Read(uREG_STATUS, auStatus) && Write(uREG_STATUS_MASK, {0xBF}) && GetHookState(eHook) && JoinTimeSlot() &&
           SetMode(eSLIC_MODE_ON_HOOK) && Measure() && SetMode(eSLIC_MODE_POWER_DOWN);
}

bool CDuSlic::InitFXO()
{
    Reset();
    // Unlike InitFXS, this leaves the line active and does not read the hook.
    return SetConfiguration(eSLIC_COUNTRY_DEFAULT) && SetMode(eSLIC_MODE_ACTIVE) &&
           Write(uREG_LINE, {0x00, 0x20, 0x13, 0x00}) && Write(uREG_DAA, {0x80}) && Write(uREG_METER_1, {0xA2}) &&
           JoinTimeSlot();
}

bool CDuSlic::JoinTimeSlot()
{
    return Write(uREG_SETUP, {0x01}) && Write(uREG_SLOT_TRANSMIT, {m_uSlot}) && Write(uREG_SLOT_RECEIVE, {m_uSlot});
}

// The chip measures its line once, and keeps the result for itself.
bool CDuSlic::Measure()
{
    constexpr unsigned uMAX_READINGS = 9999;

    // 0x62 is 0x22 with bit 0x40 added. That bit is set only after 50 ms, and writing 0x22 again
    // at the end clears it.
    if (!(Write(uREG_METER_2, {0x05}) && Write(uREG_METER_1, {0x22}) && Pause(50) && Write(uREG_METER_1, {0x62}) &&
          Pause(2)))
    {
        return false;
    }
    Status auStatus{};
    // At most 9999 readings are made, with a pause of 1 ms after each, so a chip that never
    // finishes holds the caller for some ten seconds before this fails.
    for (unsigned u = 0; (auStatus[1] & uSTATUS1_MEASURED) == 0; ++u)
    {
        if (u == uMAX_READINGS || !Read(uREG_STATUS, auStatus))
        {
            return false;
        }
        Pause(1);
    }
    uint8_t auResult[2];
    return Pause(1) && Read(uREG_METER_RESULT, auResult) && Write(uREG_METER_1, {0x22}) && Write(uREG_EXTRA, {0x40}) &&
           Write(uREG_METER_2, {0x25});
}

bool CDuSlic::SetConfiguration(ESlicCountry eCountry)
{
    if (eCountry < 0 || eCountry >= eSLIC_COUNTRY_COUNT)
    {
        return false;
    }
    // Stored before anything is written, because SetGain and SetRingAmplitude choose their
    // coefficients by it. They follow the new country even if a group fails here.
    m_eCountry = eCountry;
    return std::ranges::all_of((*m_pCoefficients)[eCountry].m_astGroups,
                               [this](const auto& rstGroup) { return Write(rstGroup); }) &&
           (m_eKind == EChipKind::eDAA || SetBits(uREG_FEATURES, uFEATURE_COUNTRY_20, eCountry == 20));
}

bool CDuSlic::SetGain(ESlicGainDirection eDirection, int nDb)
{
    // The tables begin at the lowest gain, so -nMAX_GAIN_DB is index 0 and 0 dB is index
    // nMAX_GAIN_DB. The range is checked first, as the index would otherwise leave the array.
    return (eDirection == eSLIC_GAIN_INPUT || eDirection == eSLIC_GAIN_OUTPUT) && nDb >= -nMAX_GAIN_DB &&
           nDb <= nMAX_GAIN_DB && Write((*m_pCoefficients)[m_eCountry].m_aastGains[eDirection][nDb + nMAX_GAIN_DB]);
}

bool CDuSlic::SetRingAmplitude(ESlicRingAmplitude eAmplitude)
{
    return (eAmplitude == eSLIC_RING_AMPLITUDE_0 || eAmplitude == eSLIC_RING_AMPLITUDE_1) &&
           Write((*m_pCoefficients)[m_eCountry].m_astRingAmplitudes[eAmplitude]);
}

bool CDuSlic::SetCurrent(unsigned uMa)
{
    // A DAA counts as successful with nothing sent, whereas hook thresholds are refused by each
    // kind of chip but one.
    return m_eKind == EChipKind::eDAA ||
           (uMa >= uMIN_CHIP_CURRENT_MA && uMa <= uMAX_CHIP_CURRENT_MA && Write(GetLoopCurrent(m_eKind, uMa)));
}

bool CDuSlic::SetHookThresholdCurrents(const HookThresholds& ranMa)
{
    return m_eKind == EChipKind::eSLIC_WITH_THRESHOLDS && Write(GetHookThresholds(ranMa));
}

bool CDuSlic::SetCompanding(ESlicCompanding eCompanding)
{
    return SetBits(uREG_CODEC, uCODEC_ULAW, eCompanding != eSLIC_COMPANDING_ALAW);
}

bool CDuSlic::SendMode(ESlicMode eMode)
{
    const uint8_t uCommand = m_uChannelBits | aauMODE_CODES[static_cast<size_t>(m_eKind)][eMode];
    if (!Exchange({&uCommand, 1}))
    {
        return false;
    }
    // Changed only once the chip has the command, so after a failure it still names the last mode
    // that was sent.
    m_eActualMode = eMode;
    return true;
}

bool CDuSlic::SetMode(ESlicMode eMode)
{
    if (eMode < eSLIC_MODE_POWER_DOWN || eMode > eSLIC_MODE_OFF)
    {
        return false;
    }
    // Answers true and leaves the requested mode as it was.
    if (eMode == eSLIC_MODE_RINGING && m_eHookState == eHOOK_STATE_OFF_HOOK)
    {
        return true;
    }
    m_eRequestedMode = eMode;
    // Any new mode cancels a ring that waits to go on. GetHookState must therefore set its count
    // after calling SetMode, not before.
    m_uRingTripCount = 0;

    // Only the active mode can hold a reversed polarity.
    const ESlicMode eApplied =
        eMode == eSLIC_MODE_ON_HOOK && m_ePolarity == eSLIC_POLARITY_REVERSED ? eSLIC_MODE_ACTIVE : eMode;
    if (!SendMode(eApplied))
    {
        return false;
    }
    if (eApplied == eSLIC_MODE_RINGING)
    {
        Write(uREG_METER_1, {0x00});
    }
    const bool bSharesCode =
        eApplied == eSLIC_MODE_ON_HOOK || eApplied == eSLIC_MODE_ON_HOOK_TRANSMISSION || eApplied == eSLIC_MODE_ACTIVE;
    // On this kind of chip the on-hook modes and the active mode have one code, and this bit tells
    // them apart.
    return m_eKind != EChipKind::eSLIC_WITH_THRESHOLDS || !bSharesCode ||
           SetBits(uREG_LINE, uLINE_ACTIVE, eApplied == eSLIC_MODE_ACTIVE);
}

bool CDuSlic::SetPolarity(ESlicPolarity ePolarity)
{
    const bool bReversed = ePolarity == eSLIC_POLARITY_REVERSED;
    if (std::exchange(m_ePolarity, ePolarity) == ePolarity || (!bReversed && ePolarity != eSLIC_POLARITY_NORMAL))
    {
        return true;
    }
    if (!SetBits(uREG_LINE, uLINE_REVERSED, bReversed))
    {
        return false;
    }
    if (bReversed)
    {
        // SendMode is used instead of SetMode so that the requested mode stays on hook. The return
        // to normal polarity sees that and takes the line back from active to on hook.
        return m_eActualMode != eSLIC_MODE_ON_HOOK || SendMode(eSLIC_MODE_ACTIVE);
    }
    return m_eActualMode != eSLIC_MODE_ACTIVE || m_eRequestedMode != eSLIC_MODE_ON_HOOK || SendMode(eSLIC_MODE_ON_HOOK);
}

// A dead chip must not hold the tick of all calls.
bool CDuSlic::ReadSettledStatus(Status& rauStatus)
{
    constexpr unsigned uMAX_READINGS = 10;

    // Ends at the first failed reading or after ten that were still changing, and then answers
    // false.
    for (unsigned u = 0; u < uMAX_READINGS && Read(uREG_STATUS, rauStatus); ++u)
    {
        if ((rauStatus[0] & uSTATUS0_CHANGING) == 0)
        {
            return true;
        }
    }
    return false;
}

bool CDuSlic::GetHookState(EHookState& reState)
{
    Status auStatus{};
    if (!ReadSettledStatus(auStatus))
    {
        // The caller's state, the remembered one and the mode all stay as they were.
        return false;
    }
    reState = (auStatus[0] & uSTATUS0_OFF_HOOK) != 0 ? eHOOK_STATE_OFF_HOOK : eHOOK_STATE_ON_HOOK;

    // A ring trip is checked without the ring, which goes on if the handset has not moved.
    if (reState == eHOOK_STATE_OFF_HOOK)
    {
        m_uRingTripCount = 0;
    }
    else if ((auStatus[1] & uSTATUS1_RING_TRIP) != 0 && m_eActualMode == eSLIC_MODE_RINGING)
    {
        SetMode(eSLIC_MODE_ACTIVE);
        // The next reading makes this 2, the one after it 1, and the third 0, which starts the
        // ring again. If the handset is found lifted before that, the count is cleared and the
        // line stays active.
        m_uRingTripCount = 3;
    }
    else if (m_uRingTripCount != 0 && --m_uRingTripCount == 0)
    {
        SetMode(eSLIC_MODE_RINGING);
    }

    const EHookState eFormer = std::exchange(m_eHookState, reState);
    if (eFormer == eHOOK_STATE_ON_HOOK && reState == eHOOK_STATE_OFF_HOOK && m_eActualMode == eSLIC_MODE_ON_HOOK)
    {
        SetMode(eSLIC_MODE_ACTIVE);
    }
    else if (eFormer == eHOOK_STATE_OFF_HOOK && reState == eHOOK_STATE_ON_HOOK && m_eActualMode == eSLIC_MODE_ACTIVE)
    {
        // This goes through SetMode, so a line with reversed polarity stays active even after the
        // handset is put down.
        SetMode(eSLIC_MODE_ON_HOOK);
    }
    return true;
}

bool CDuSlic::SetVmwiNeon(ESlicVmwiNeonCmd eCommand)
{
    switch (eCommand)
    {
    case eVMWI_NEON_DISABLE:
        return (m_eActualMode != eSLIC_MODE_LAMP || SetMode(eSLIC_MODE_ON_HOOK)) && Write(uREG_METER_2, {0x25, 0x00});
    case eVMWI_NEON_ENABLE:
        // The lamp starts dark, as 0x02 is also what eVMWI_NEON_OFF writes. On and off do not set
        // the mode themselves, so enabling has to come first.
        return SetMode(eSLIC_MODE_LAMP) && Write(uREG_METER_3, {0x02}) && Write(uREG_METER_2, {0x35});
    case eVMWI_NEON_ON:
        return Write(uREG_METER_3, {0x03});
    case eVMWI_NEON_OFF:
        return Write(uREG_METER_3, {0x02});
    }
    return false;
}

bool CDuSlic::TtxEnable(ETtxState eState)
{
    // Switching off goes to active, whatever mode the line had before metering.
    return (eState == eTTX_ON || eState == eTTX_OFF) &&
           SetMode(eState == eTTX_ON ? eSLIC_MODE_METERING : eSLIC_MODE_ACTIVE);
}

bool CDuSlic::TtxConfig(ETtxFreq eFrequency)
{
    return SetBits(uREG_FEATURES, uFEATURE_TTX_FREQUENCY, eFrequency != eTTX_FREQ_0);
}

} // namespace JxTech
