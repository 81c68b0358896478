#pragma once

#include <atomic>
#include <cstdint>

namespace JxTech
{

// Any thread may count, read and clear.
class CCounter
{
public:
    void operator++() { m_uCount.fetch_add(1, std::memory_order_relaxed); }
    void Clear() { m_uCount.store(0, std::memory_order_relaxed); }
    uint32_t Get() const { return m_uCount.load(std::memory_order_relaxed); }

private:
    std::atomic<uint32_t> m_uCount{0};
};

// By the names that "dim stats" shows.
struct SDspCounters
{
    CCounter to_dsp_ctl_msgs, to_dsp_sig_msgs, to_dsp_lo_prio_msgs;
    CCounter from_dsp_ctl_msgs, from_dsp_sig_msgs, from_dsp_lo_prio_msgs;
    CCounter to_dsp_msgs_dropped, from_dsp_msgs_dropped, dsp_not_responding, dsp_congestions;
};

struct SChannelCounters
{
    CCounter from_dsp, from_dsp_bad_chn, from_dsp_err;
    CCounter to_net, to_net_err, to_net_no_buff;
    CCounter from_net, from_net_bad_len, from_net_bad_state;
    CCounter from_net_hw_xfer; // Refused, as packets move by hardware. Not shown: for a debugger.
    CCounter to_dsp, to_dsp_no_tcid, to_dsp_not_ready, to_dsp_err;
    CCounter to_dsp_queued, to_dsp_de_queued, to_dsp_queue_flush, to_dsp_queue_drop, to_dsp_queue_error;
    CCounter layout_mgr_err_m2d, layout_mgr_err_d2m;
    CCounter vbd_from_dsp, vbd_to_dsp, vbd_from_client, vbd_to_client;
    CCounter vbd_errs_from_dsp, vbd_errs_from_client, vbd_msgs_reassembled;
};

} // namespace JxTech
