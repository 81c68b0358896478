#include "Dim/Core/Power.h"

#include "Dim/Core/Failure.h"
#include "Dim/Messages/Send.h"

namespace JxTech
{
namespace
{

enum class EClock
{
    eAS_IT_IS,
    eLOW,
    eHIGH
};

bool IsConfigured(uint32_t uControl)
{
    return (dim_mcb.m_stConfig.power_ctrl & uControl) != 0;
}

void Request(SDsp& rDsp, bool bPowerDown, EClock eClock)
{
    SPower& rst = rDsp.m_stPower;
    rst.m_bPowerDown = bPowerDown;
    rst.m_bSetClock = eClock != EClock::eAS_IT_IS;
    rst.m_bChangePending = true;
    if (rst.m_bSetClock)
    {
        const uint16_t uFull = rDsp.GetHardwareConfig().value_or(DIM_HW_CONFIG())[0];
        rst.m_uMultiplier = eClock == EClock::eLOW ? std::max<uint16_t>(uFull / 2, 1) : uFull;
        rst.m_uSlowDownMs = SPower::uSLOW_DOWN_AFTER_MS;
        rDsp.m_bClockLow = eClock == EClock::eLOW;
    }
}

// What the DSP cannot take now stays pending.
void Apply(SDsp& rDsp)
{
    SPower& rst = rDsp.m_stPower;
    if (!rst.m_bChangePending)
    {
        return;
    }
    if (!rst.m_bPowerDown && rDsp.m_eState == EDspState::ePOWERDOWN)
    {
        CallIfSet(rDsp.m_pHardware, &DIM_HW_IF::hw_power, rDsp.m_pHandle, false);
        rst.m_uPowerDownMs = SPower::uPOWER_DOWN_AFTER_MS;
        rst.m_bChangePending = rst.m_bSetClock;
        rDsp.m_eState = EDspState::eNORMAL;
        DimSpy(4, "DIM: DSP %d POWERED UP!", rDsp.m_uNumber);
        return;
    }
    if ((rst.m_bPowerDown || rst.m_bSetClock) &&
        !WriteMessageAtOnce(rDsp, eMSG_DSP_LOW_POWER,
                            Words(rst.m_bPowerDown | rst.m_bSetClock << 1, rst.m_uMultiplier)))
    {
        return;
    }
    rst.m_bChangePending = false;
    if (rst.m_bSetClock)
    {
        DimSpy(4, "DIM: DSP %d CLOCK set to %s!", rDsp.m_uNumber, rDsp.m_bClockLow ? "LOW" : "HIGH");
    }
    if (rst.m_bPowerDown)
    {
        CallIfSet(rDsp.m_pHardware, &DIM_HW_IF::hw_power, rDsp.m_pHandle, true);
        rDsp.m_eState = EDspState::ePOWERDOWN;
        DimSpy(4, "DIM: DSP %d put in POWERDOWN mode!", rDsp.m_uNumber);
    }
}

// True when the time is over.
bool CountDown(uint16_t& ruLeftMs, uint16_t uElapsedMs)
{
    if (ruLeftMs < uElapsedMs)
    {
        return true;
    }
    ruLeftMs -= uElapsedMs;
    return false;
}

void CheckClock(SDsp& rDsp, size_t uCalls, uint16_t uElapsedMs)
{
    if (uCalls > 1)
    {
        rDsp.m_stPower.m_uSlowDownMs = SPower::uSLOW_DOWN_AFTER_MS;
        if (rDsp.m_bClockLow)
        {
            Request(rDsp, false, EClock::eHIGH);
        }
    }
    else if (!rDsp.m_bClockLow && CountDown(rDsp.m_stPower.m_uSlowDownMs, uElapsedMs))
    {
        Request(rDsp, false, EClock::eLOW);
    }
}

void Check(SDsp& rDsp, bool bOneMoreCall, uint16_t uElapsedMs)
{
    rDsp.m_bPowerCheckForced = false;
    if (!rDsp.IsOwnRoute() || !dimp_dsp_downloaded(rDsp))
    {
        return;
    }
    SPower& rst = rDsp.m_stPower;
    const size_t uCalls = std::ranges::count_if(rDsp.GetChannels(), &SChannel::IsOpen) + bOneMoreCall;
    if (uCalls != 0 || !IsConfigured(DIM_CONFIG::POWER_IDLE2))
    {
        rst.m_uPowerDownMs = SPower::uPOWER_DOWN_AFTER_MS;
        if (IsConfigured(DIM_CONFIG::POWER_CLK_CTRL))
        {
            CheckClock(rDsp, uCalls, uElapsedMs);
        }
    }
    else if (rDsp.m_eState != EDspState::ePOWERDOWN)
    {
        if (!CountDown(rst.m_uPowerDownMs, uElapsedMs))
        {
            return;
        }
        rst.m_uPowerDownMs = SPower::uPOWER_DOWN_AFTER_MS;
        Request(rDsp, true, rDsp.m_bClockLow ? EClock::eHIGH : EClock::eAS_IT_IS);
    }
    Apply(rDsp);
}

} // namespace

void dimp_reset_power_manage_params(SDsp& rDsp)
{
    rDsp.m_stPower = {};
    rDsp.m_bClockLow = false;
    rDsp.m_bPowerCheckForced = false;
}

void dimp_force_power_manage_check(SDsp& rDsp)
{
    rDsp.m_bPowerCheckForced = dim_mcb.m_stConfig.power_ctrl != 0;
}

bool dimp_dsp_ready_power_check(SDsp& rDsp, EWake eWake)
{
    if (rDsp.m_eState == EDspState::ePOWERDOWN)
    {
        if (eWake == EWake::eWAKE)
        {
            Request(rDsp, false, EClock::eAS_IT_IS);
            Apply(rDsp);
        }
        return false;
    }
    if (rDsp.m_eState == EDspState::eNORMAL && rDsp.m_stPower.m_bChangePending)
    {
        Apply(rDsp);
        return false;
    }
    if (rDsp.m_bPowerCheckForced)
    {
        Check(rDsp, true, 0);
        return false;
    }
    return true;
}

void dimp_check_power_down(uint16_t uElapsedMs)
{
    for (SDsp& rDsp : dim_mcb.m_dsps)
    {
        Check(rDsp, false, uElapsedMs);
    }
}

} // namespace JxTech
