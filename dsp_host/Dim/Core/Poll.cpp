#include "Dim/Core/Poll.h"

#include "Dim/Boot/Download.h"
#include "Dim/Core/Failure.h"
#include "Dim/Core/Packets.h"
#include "Dim/Core/PollPeriod.h"
#include "Dim/Core/Queues.h"
#include "Dim/Core/SwitchOver.h"
#include "Dim/Core/Transactions.h"
#include "Dim/Core/UnitMessages.h"
#include "Dim/Messages/ChannelState.h"
#include "Dim/Messages/Receive.h"

namespace JxTech
{
namespace
{

constexpr uint32_t uSTATUS_AFTER_MS = 10000;
constexpr uint32_t uSTATUS_TIMEOUT_MS = 1000;

// Answers whether a request went out.
bool CheckStatus(SDsp& rDsp, uint16_t uElapsedMs, bool bMayAsk)
{
    SStatusPoll& rst = rDsp.m_stStatus;
    rst.m_uSilentMs += uElapsedMs;
    rst.m_uSinceRequestMs += uElapsedMs;
    if (rst.m_uAskedAtMs != 0 && rst.m_uSilentMs - rst.m_uAskedAtMs > uSTATUS_TIMEOUT_MS)
    {
        DimSpy(5, "DIM: %d:*, DSP BUSY -- No status response Message", rDsp.m_uNumber);
        ++rDsp.m_stCounters.dsp_not_responding;
        rst = {};
        dimp_bring_dsp_down(rDsp, nFAILURE_DETECTED);
        return false;
    }
    if (!bMayAsk || rst.m_uSinceRequestMs < uSTATUS_AFTER_MS)
    {
        return false;
    }
    if (dimp_ctlmsg_to_dim(dimp_build_dsp_ctl_msg(rDsp.GetAddress(), eMSG_STATUS_REQUEST, auSTATUS_PATTERN)) ==
        DIM_ERR_QUEUE_FULL)
    {
        DimSpy(4, "DIM: %d:*, dimp_status_request: Queue Full", rDsp.m_uNumber);
    }
    rst.m_uSinceRequestMs = 0;
    rst.m_uAskedAtMs = rst.m_uSilentMs;
    return true;
}

// A DSP that talks is never asked. Many that are silent are asked a few at a time.
void PollStatus(uint16_t uElapsedMs)
{
    int nRequests = std::max(4, (dim_mcb.m_stConfig.no_of_dsps + 99) / 100);
    for (SDsp& rDsp : dim_mcb.m_dsps)
    {
        if (!dim_mcb.HasOption(DIM_OPT_NO_STATUS) && !rDsp.IsThisProcessor() && dimp_dsp_ready(rDsp, EWake::eLET_SLEEP))
        {
            nRequests -= CheckStatus(rDsp, uElapsedMs, nRequests > 0) ? 1 : 0;
        }
    }
}

void PollMessageQueues(EWork eQueue)
{
    SMessageService& rst = dim_mcb.m_astServices[eQueue];
    rst.m_uDueInMs -= std::min(rst.m_uDueInMs, dim_mcb.m_uStepMs);
    if (rst.m_uDueInMs == 0)
    {
        dimp_poll_msgs(eQueue);
        rst.m_uDueInMs = rst.m_uIntervalMs;
    }
}

void PollHostPorts()
{
    const uint16_t uClasses = uCLASS_MESSAGES | (dim_mcb.m_uOpmode == DIM_OPMODE_POLLED ? uCLASS_PACKETS : 0);
    for (SDsp& rDsp : dim_mcb.m_dsps)
    {
        ILayoutManager* pLayout = rDsp.m_pLayout;
        if (pLayout == nullptr || !rDsp.IsOwnRoute())
        {
            continue;
        }
        if (dimp_dsp_ready(rDsp, EWake::eLET_SLEEP))
        {
            pLayout->dim_lo_mgr_poll(uClasses);
        }
        else if (dimp_check_dnld_state(rDsp))
        {
            pLayout->dim_lo_mgr_poll(uCLASS_CONTROL);
        }
    }
}

// Their time is the sum of the polls' steps, not the clock's.
void RunPeriodicTasks()
{
    struct STask
    {
        uint16_t m_uPeriodMs;
        uint16_t m_uFirstMs;
        void (*m_pfnRun)(uint16_t uElapsedMs);
    };
    static constexpr STask astTASKS[] = {{100, 100, [](uint16_t uMs) { PollStatus(uMs), dim_check_trans_timeout(); }},
                                         {200, 201, [](uint16_t) { dimp_swo_poll_timer_state(); }},
                                         {500, 500, dim_general_ack_timer},
                                         {1000, 1000, dimp_check_power_down}};

    for (size_t uTask = 0; uTask < std::size(astTASKS); ++uTask)
    {
        uint32_t& ruElapsedMs = dim_mcb.m_auElapsedMs[uTask];
        ruElapsedMs += dim_mcb.m_uStepMs;
        if (ruElapsedMs >= astTASKS[uTask].m_uFirstMs)
        {
            ruElapsedMs -= astTASKS[uTask].m_uPeriodMs;
            astTASKS[uTask].m_pfnRun(astTASKS[uTask].m_uPeriodMs);
        }
    }
}

} // namespace

void dim_poll(unsigned uElapsedMs)
{
    constexpr uint16_t uBUSY_PERIOD_MS = 6;

    const bool bInterruptDriven = dim_mcb.IsInterruptDriven();
    dim_mcb.m_pollThread = std::this_thread::get_id();
    dim_mcb.m_uStepMs = bInterruptDriven ? Low(uElapsedMs) : dim_mcb.m_uPollPeriodMs.load();

    PollMessageQueues(eWORK_SIGNALLING);
    PollMessageQueues(eWORK_CONTROL);
    dimp_check_inter_unit_msgs();
    dimp_poll_pkt_queues();
    if (!bInterruptDriven)
    {
        PollHostPorts();
    }
    dim_mcb.m_bDownloading = dim_mcb.m_bDownloading && dimp_check_download();
    dimp_process_dnld_list();
    RunPeriodicTasks();

    if (bInterruptDriven && !dim_mcb.m_bDownloading)
    {
        const bool bBusy =
            std::ranges::any_of(dim_mcb.m_auPendingGroups, [](uint32_t uGroups) { return uGroups != 0; });
        dimp_set_poll_period(bBusy ? uBUSY_PERIOD_MS : GetRestingPollPeriod());
    }
}

void dim_poll_packets(std::span<const uint32_t> map)
{
    for (const SDsp& rDsp : dim_mcb.m_dsps)
    {
        ILayoutManager* pLayout = rDsp.m_pLayout;
        if (rDsp.m_uNumber / 32u < map.size() && HasBit(map[rDsp.m_uNumber / 32], rDsp.m_uNumber % 32) &&
            rDsp.m_eState == EDspState::eNORMAL && pLayout != nullptr)
        {
            pLayout->dim_lo_mgr_poll(uCLASS_PACKETS);
        }
    }
}

} // namespace JxTech
