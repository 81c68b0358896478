#include "Dim/Core/PollPeriod.h"

#include "Dim/Core/Codecs.h"

namespace JxTech
{
namespace
{

constexpr uint16_t uSHORTEST_MS = 2;
constexpr uint16_t uIDLE_MS = 20;

// The period must let a packet ring of the built-in layout be emptied twice before it is full.
constexpr uint32_t uRING_BYTES = 1786;

// Answers whether the host must be told.
bool Choose(uint16_t uWantedMs, uint16_t uFloorMs)
{
    CKitLock lock;
    if (uWantedMs > dim_mcb.m_uPollPeriodMs)
    {
        for (const SDsp& rDsp : dim_mcb.m_dsps)
        {
            uWantedMs = std::min(uWantedMs, rDsp.m_stDemand.m_uPeriodMs);
        }
    }
    if (uWantedMs == dim_mcb.m_uPollPeriodMs)
    {
        return false;
    }
    const DIM_CONFIG& rstConfig = dim_mcb.m_stConfig;
    if (rstConfig.poll_period_max != 0)
    {
        uWantedMs = std::clamp(uWantedMs, rstConfig.poll_period_min, rstConfig.poll_period_max);
    }
    dim_mcb.m_uPollPeriodMs = std::max(uWantedMs, uFloorMs);
    DimSpy(0, "DIM: *:*, Setting DIM poll period to %d msecs", dim_mcb.m_uPollPeriodMs.load());
    return true;
}

// Two threads may be here at once; the newest period must be the last that the host hears.
void TellHost()
{
    uint16_t uTold;
    do
    {
        uTold = dim_mcb.m_uPollPeriodMs;
        CallIfSet(dim_mcb.m_pHost, &DIM_HOST_CB_IF::set_poll_period, uTold);
    }
    while (uTold != dim_mcb.m_uPollPeriodMs);
}

bool ChooseForDsp(SDsp& rDsp, uint16_t uMs)
{
    CKitLock lock;
    rDsp.m_stDemand.m_uPeriodMs = uMs;
    DimSpy(0, "DIM: %d:*, Req poll period set to %d msecs", rDsp.m_uNumber, uMs);
    return Choose(uMs, uSHORTEST_MS);
}

bool ChooseForChannel(SChannel& rChannel, SPollDemand stDemand)
{
    CKitLock lock;
    SDsp& rDsp = *rChannel.m_pDsp;
    uint32_t& ruTotal = rDsp.m_stDemand.m_uBytesPerMs;

    // A mailbox holds one packet of each channel, however large.
    stDemand.m_uBytesPerMs = rDsp.m_stLimits.m_bPacketMailbox ? 0 : stDemand.m_uBytesPerMs;
    ruTotal += stDemand.m_uBytesPerMs - rChannel.m_stDemand.m_uBytesPerMs;
    rChannel.m_stDemand = stDemand;
    DimSpy(0, "DIM: %d:%d, Request channel poll period %d msecs ", rDsp.m_uNumber, rChannel.m_uNumber,
           stDemand.m_uPeriodMs);
    DimSpy(0, "DIM: %d:%d, DSP bpm %d, Channel bpm %d ", rDsp.m_uNumber, rChannel.m_uNumber, ruTotal,
           stDemand.m_uBytesPerMs);

    uint32_t uMs = std::min(stDemand.m_uPeriodMs, uIDLE_MS);
    if (rDsp.m_stDemand.m_uPeriodMs < stDemand.m_uPeriodMs)
    {
        for (const SChannel& rOther : rDsp.GetChannels())
        {
            uMs = std::min<uint32_t>(uMs, rOther.m_stDemand.m_uPeriodMs);
        }
    }
    if (ruTotal != 0)
    {
        uMs = std::min(uMs, uRING_BYTES / ruTotal / 2);
    }
    return ChooseForDsp(rDsp, std::max(Low(uMs), uSHORTEST_MS));
}

void Demand(SChannel& rChannel, SPollDemand stDemand)
{
    if (!dim_mcb.IsInterruptDriven() && ChooseForChannel(rChannel, stDemand))
    {
        TellHost();
    }
}

// Twice for each packet.
void DemandForVoice(SChannel& rChannel)
{
    constexpr uint32_t uRECORD_HEADER = 8;

    const DIM_VOICE_PROFILE stRx = rChannel.GetSetUp().m_stRx;
    const uint32_t uPacketMs = dimp_calc_pkt_time(stRx.coding_type, stRx.vif) / 10;
    if (uPacketMs == 0)
    {
        DimSpy(4, "DIM: %d:%d, Coding type %d with vif_period or vif_size or pkt_period 0 ", rChannel.m_pDsp->m_uNumber,
               rChannel.m_uNumber, stRx.coding_type);
        return;
    }
    const bool bAal2 = rChannel.m_uEncap == DIM_ENCAP_AAL2;
    const uint32_t uBytes = ((rChannel.m_uNetworkHeader + (stRx.vif + 7) / 8 + 1) & ~1) + uRECORD_HEADER;
    Demand(rChannel,
           {Low(std::min(uPacketMs, bAal2 ? 5u : 20u) / 2), (uBytes + uPacketMs - 1) / uPacketMs + 2 * bAal2});
}

} // namespace

uint16_t GetRestingPollPeriod()
{
    return dim_mcb.IsInterruptDriven() ? 100 : uIDLE_MS;
}

void dimp_dsp_reset_poll_period(SDsp& rDsp)
{
    CKitLock lock;
    rDsp.m_stDemand = {GetRestingPollPeriod(), 0};
    for (SChannel& rChannel : rDsp.m_allChannels)
    {
        rChannel.m_stDemand = rDsp.m_stDemand;
    }
}

void dimp_dsp_set_poll_period(SDsp& rDsp, uint16_t uMs)
{
    if (ChooseForDsp(rDsp, uMs))
    {
        TellHost();
    }
}

void dimp_set_poll_period(uint16_t uMs)
{
    if (uMs == dim_mcb.m_uPollPeriodMs)
    {
        return;
    }
    DimSpy(0, "DIM: *:*, Req poll period %d msecs", uMs);
    if (Choose(uMs, 0))
    {
        TellHost();
    }
}

void dimp_update_poll_info_assoc_state(SChannel& rChannel)
{
    Demand(rChannel, {10, 0});
}

void dimp_update_poll_info(SChannel& rChannel, uint16_t uMessageId)
{
    if (dim_mcb.IsInterruptDriven())
    {
        return;
    }
    switch (uMessageId)
    {
    case eMSG_IDLE_MODE:
        return Demand(rChannel, {uIDLE_MS, 0});
    case eMSG_DTMF_MODE2:
    case eMSG_MODEM_RELAY_MODE:
    case eMSG_CLEAR_DATA_MODE2:
        return Demand(rChannel, {10, 0});
    case eMSG_AUDIO_MODE2:
        return Demand(rChannel, {2, 0});
    case eMSG_FAX_RELAY_MODE2:
        return Demand(rChannel, {Low(rChannel.m_uEncap == DIM_ENCAP_AAL2 ? 2 : 5), 10});
    case eMSG_VOICE_MODE2:
        return DemandForVoice(rChannel);
    }
}

} // namespace JxTech
