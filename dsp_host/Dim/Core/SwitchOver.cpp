#include "Dim/Core/SwitchOver.h"

namespace JxTech
{
namespace
{

using enum SSwitchOver::EState;

constexpr uint16_t uINITIAL_TICKS = 151;

// The first moments end early with a window in which enough good packets have been counted.
constexpr uint16_t uWINDOW_TICKS = 6;
constexpr uint32_t uENOUGH_PACKETS = 2;

bool HasWindow(const SChannel& rChannel)
{
    return rChannel.m_stSwitchOver.m_eState == eINITIAL &&
           (rChannel.m_uEncap == DIM_ENCAP_RTP || rChannel.m_uEncap == DIM_ENCAP_AAL2);
}

void dimp_swo_change_state(SChannel& rChannel, SSwitchOver::EState eState, uint16_t uTicks = 0)
{
    constexpr const char* dimp_swo_state_table[] = {"Swo Idle", "Swo Initial", "Swo Ready", "Swo Indicated"};

    CKitLock lock;
    SSwitchOver& rst = rChannel.m_stSwitchOver;
    DimSpy(1, "DIM: %d:%d:%d, SWO state %s => %s", static_cast<int16_t>(rChannel.m_uTcid), rChannel.m_pDsp->m_uNumber,
           rChannel.m_uNumber, dimp_swo_state_table[static_cast<int>(rst.m_eState)],
           dimp_swo_state_table[static_cast<int>(eState)]);
    rst = {eState, uTicks};
    rst.m_uWindowTicks = HasWindow(rChannel) ? uWINDOW_TICKS : 0;
    if (uTicks != 0)
    {
        dim_mcb.m_bSwitchOverTimers = true;
    }
}

void Tick(SChannel& rChannel)
{
    SSwitchOver& rst = rChannel.m_stSwitchOver;
    const bool bWindowEnds = HasWindow(rChannel) && rst.m_uWindowTicks != 0 && --rst.m_uWindowTicks == 0;
    if (--rst.m_uTicks == 0 || (bWindowEnds && rst.m_uPackets >= uENOUGH_PACKETS))
    {
        dimp_swo_change_state(rChannel, eREADY);
        return;
    }
    rst.m_uWindowTicks = bWindowEnds ? uWINDOW_TICKS : rst.m_uWindowTicks;
    dim_mcb.m_bSwitchOverTimers = true;
}

} // namespace

void dimp_swo_init_state(SChannel& rChannel)
{
    dimp_swo_change_state(rChannel, eINITIAL, uINITIAL_TICKS);
}

void dimp_swo_clean_state(SChannel& rChannel)
{
    dimp_swo_change_state(rChannel, eIDLE);
}

void dimp_swo_count_packet(SChannel& rChannel)
{
    CKitLock lock;
    rChannel.m_stSwitchOver.m_uPackets += rChannel.m_stSwitchOver.m_eState == eINITIAL ? 1 : 0;
}

std::optional<bool> dimp_swo_on_violation(SChannel& rChannel, bool bOtherCodec)
{
    CKitLock lock;
    SSwitchOver& rst = rChannel.m_stSwitchOver;
    if (rst.m_eState == eIDLE)
    {
        DimSpy(3, "DIM: dimp_proc_rx_pkt_violation: Unknown SWO state %d", static_cast<int>(rst.m_eState));
        return std::nullopt;
    }
    if (rst.m_eState == eINITIAL)
    {
        rst.m_uWindowTicks = uWINDOW_TICKS;
        rst.m_uPackets = 0;
    }
    if (rst.m_eState != eREADY || !bOtherCodec)
    {
        return false;
    }
    dimp_swo_change_state(rChannel, eINDICATED, uWINDOW_TICKS);
    return true;
}

void dimp_swo_poll_timer_state()
{
    if (!dim_mcb.m_bSwitchOverTimers.exchange(false))
    {
        return;
    }
    CKitLock lock;
    for (const SDsp& rDsp : dim_mcb.m_dsps)
    {
        for (SChannel& rChannel : rDsp.GetChannels())
        {
            if (rChannel.m_stSwitchOver.m_uTicks != 0)
            {
                Tick(rChannel);
            }
        }
    }
}

} // namespace JxTech
