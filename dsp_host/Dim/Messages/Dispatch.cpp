/*
 * Takes one control message of a DSP to the callbacks and state changes it causes. The entry point
 * first resolves channel and listeners into an SDelivery, which the handlers share, then picks a
 * path by the channel field: zero goes to the switch for the whole DSP, a channel with a TCID to
 * the channel's switch, and the rest is dropped, save for acknowledgements addressed to all
 * channels. Lasting effects go to the DSP, its counters and the channel's record, and the record
 * changes before the callbacks that announce it.
 */
#include "Dim/Messages/Dispatch.h"

#include "Dim/Boot/Download.h"
#include "Dim/Core/Failure.h"
#include "Dim/Core/Transactions.h"
#include "Dim/Messages/ChannelState.h"
#include "Dim/Messages/Receive.h"

namespace JxTech
{
namespace
{

void ProcessAlarm(const SDelivery& rst)
{
    struct SAlarm
    {
        uint16_t m_uBits;
        const char* m_pszText;
        int m_nReason;
    };
    constexpr SAlarm astALARMS[] = {{0x0010, "Memory test error", nFAILURE_MEMORY_TEST},
                                    {0x0080, "Download error", nFAILURE_DOWNLOAD},
                                    {0x2000, "SDIM Detected error", nFAILURE_DETECTED},
                                    {0, "Software exception", nFAILURE_SOFTWARE}}; // And all others.

    // The search leaves out the last entry, and a failed find returns the end of its range, which
    // is that entry. The bits are compared whole: 0x0080 is a download error, while 0x0090 matches
    // no row and becomes a software exception.
    const SAlarm* pstAlarm = std::ranges::find(astALARMS, std::end(astALARMS) - 1, rst[0], &SAlarm::m_uBits);
    DimSpy(5, "DSP: %d:*, ALARM= %s (bits=%X numeric=%d)", rst.GetDsp(), pstAlarm->m_pszText, rst[0], rst[1]);
    dimp_bring_dsp_down(rst.m_rDsp, pstAlarm->m_nReason);
}

// Serves the whole DSP, channels with a TCID and channels without one, so the channel may be null
// and is then logged as 0. The text is passed with its length, not as a zero-terminated string.
void ProcessDebugInfo(const SDelivery& rst)
{
    DimSpy(0, "DIM: %d:%d - MGB_DM_DEBUG_INFO", rst.GetDsp(), rst.m_pChannel != nullptr ? rst.GetChannel() : 0);
    const std::span<const uint8_t> text = rst.m_stMessage.GetByteTail();
    dimp_display_dsp_alarm(rst.m_rDsp.m_uNumber, {reinterpret_cast<const char*>(text.data()), text.size()});
}

void ProcessStatusResponse(const SDelivery& rst)
{
    // A response without words passes unchecked; otherwise its first four words must equal the
    // pattern.
    if (rst.m_stMessage.m_words.empty() || Words(rst[0], rst[1], rst[2], rst[3]) == auSTATUS_PATTERN)
    {
        return;
    }
    DimSpy(4, "DSP: %d:*, Status Response Pattern Check Failed. Rcvd:%04x-%04x-%04x-%04x", rst.GetDsp(), rst[0], rst[1],
           rst[2], rst[3]);
    if (!dim_mcb.HasOption(DIM_OPT_NO_STATUS))
    {
        dimp_bring_dsp_down(rst.m_rDsp, nFAILURE_STATUS_PATTERN);
    }
}

void ProcessDspError(const SDelivery& rst)
{
    DimSpy(4, "DIM: %d - MGB_DM_ERROR_INDICATION (Channel-Independent): Error: %d, Module:%d,  triggered_by_msg_id=%d",
           rst.GetDsp(), rst[1] & 0x1FF, rst[1] >> 10, rst[0]);
    // The whole word must be zero here, not just the error code: 0x0400 is error 0 of module 1 and
    // takes the other branch. Without the option a nonzero word is only logged.
    if (rst[1] == 0)
    {
        dimp_proc_error_ind(rst.m_rDsp);
    }
    else if (dim_mcb.HasOption(DIM_OPT_ERROR_IND_FATAL))
    {
        DimSpy(4, "DIM: %d - Treating MGB_DM_ERROR_INDICATION (Channel-Independent) as FATAL", rst.GetDsp());
        dimp_bring_dsp_down(rst.m_rDsp, nFAILURE_NOT_SERVED);
    }
}

void ProcessChannelError(const SDelivery& rst)
{
    // The word holds the code in its low nine bits, a flag in bit 9 and the module above: 0x0E05
    // is code 5, flag set, module 3.
    const int nCode = rst[1] & 0x1FF;
    DimSpy(4,
           "DIM: %d:%d - MGB_DM_ERROR_INDICATION (Channel-Dependent): Error Code: %d, Module:%d, "
           "triggered_by_msg_id=%d, TCID %d ",
           rst.GetDsp(), rst.GetChannel(), nCode, rst[1] >> 10, rst[0], rst.m_uTcid);
    if (dim_mcb.HasOption(DIM_OPT_ERROR_IND_FATAL))
    {
        DimSpy(4, "DIM: %d:%d - Treating MGB_DM_ERROR_INDICATION (Channel-Dependent) as FATAL", rst.GetDsp(),
               rst.GetChannel());
        dimp_bring_dsp_down(rst.m_rDsp, nFAILURE_NOT_SERVED);
        return;
    }
    // With the flag set the error names neither transaction nor message, so the ids at hand are
    // not passed on as its cause.
    const bool bWithoutCause = HasBit(rst[1], 9);
    dim_report_channel_exception2(rst, bWithoutCause ? DIM_CHANNEL_ERROR{nCode}
                                                     : DIM_CHANNEL_ERROR{nCode, rst.m_stMessage.m_uTransId, rst[0]});
}

// The second word names the message acknowledged, and the first is handed on as the result. The
// channel may be null, for a whole DSP or for all channels, so the branches that change its state
// test it first.
void dimp_proc_general_ack_report(const SDelivery& rst)
{
    const uint16_t uAcknowledged = rst[1];
    const uint16_t uTransId = PlainTransId(rst.m_stMessage.m_uTransId);
    const bool bClosed = rst.m_pChannel != nullptr && uAcknowledged == eMSG_CLOSE_CHANNEL2;
    if (rst.m_pChannel != nullptr && uAcknowledged == eMSG_OPEN_CHANNEL2)
    {
        // The state moves first, so a callback finds the channel already open. Both interfaces are
        // told, each if it is set.
        FollowOpened(*rst.m_pChannel);
        rst.Tell(&DIM_CHAN2_RESP_IF::report_channel_open2);
        rst.Tell(&DIM_CHN_RESP_IF::channel_opened);
    }
    else if (bClosed)
    {
        FollowClosed(*rst.m_pChannel);
        rst.Tell(&DIM_CHAN2_RESP_IF::report_channel_closed2);
        rst.Tell(&DIM_CHN_RESP_IF::channel_closed);
    }
    else if (uAcknowledged == eMSG_SEND_P2P_PACKET && rst.HasV2())
    {
        rst.Tell(&DIM_CHAN2_RESP_IF::report_transaction2, DIM_TRANS_DONE, nullptr);
    }
    else if (uAcknowledged == eMSG_SEND_P2P_PACKET)
    {
        rst.Tell(&DIM_CHN_RESP_IF::p2p_msg_ack, uTransId, rst[0]);
    }

    // The ids differ only where PlainTransId changed something, and only such a transaction is
    // reported here. A commit is reported as acknowledged and committed whatever the first word
    // says.
    if (uTransId != rst.m_stMessage.m_uTransId)
    {
        dim_report_transaction2(rst.m_uTcid, uTransId,
                                uAcknowledged == eMSG_COMMIT_TRANSACTION ? DIM_TRANS_ACK | DIM_TRANS_COMMIT : rst[0],
                                rst.m_stUser.chan2);
    }
    // This waits until the end so that the close's own transaction is reported as acknowledged
    // before the TCID's transactions are cleaned up with DIM_TRANS_CLOSE.
    if (bClosed)
    {
        dim_cleanup_tcid_transactions(rst.m_uTcid, DIM_TRANS_CLOSE);
    }
}

// The form in which a control processor reports it.
void ProcessOpenedOrClosed(const SDelivery& rst)
{
    const bool bOpened = rst.m_stMessage.m_uId == eMSG_CHANNEL_OPENED;
    // The record is set directly, before the callback, and a close also resets the network header
    // and protocol. Only DIM_CHN_RESP_IF hears of this form.
    rst.m_pChannel->m_eState = bOpened ? EChannelState::eIDLE : EChannelState::eCLOSED;
    if (!bOpened)
    {
        rst.m_pChannel->m_uNetworkHeader = 0;
        rst.m_pChannel->m_eProtocol = EProtocolManager::eIDLE;
    }
    rst.Tell(bOpened ? &DIM_CHN_RESP_IF::channel_opened : &DIM_CHN_RESP_IF::channel_closed);
}

void ProcessMemoryRead(const SDelivery& rst)
{
    constexpr size_t uECHOED_WORDS = 4;

    DimSpy(0, "DIM: %d - MGB_DM_MEM_READ", rst.GetDsp());
    // Four words precede the data. A message of exactly four is still reported, with no data; a
    // shorter one is only counted.
    if (rst.m_stMessage.m_words.size() < uECHOED_WORDS)
    {
        ++rst.m_rDsp.m_stCounters.from_dsp_msgs_dropped;
        return;
    }
    CallIfSet(rst.m_pHost, &DIM_HOST_CB_IF::mem_read_resp, rst.m_rDsp.m_uNumber, rst.m_stMessage.From(uECHOED_WORDS),
              rst.m_stMessage.m_uTransId);
}

void dimp_proc_global_pkt_stat(const SDelivery& rst)
{
    DimSpy(2, "DIM: %d:*, Called dimp_proc_global_pkt_stat()", rst.GetDsp());
    const SMessageView& r = rst.m_stMessage;
    const uint32_t auValues[] = {r.Long(0), r.Long(2), r.Long(4), r.Long(6), r.Long(8)};
    CallIfSet(rst.m_pHost, &DIM_HOST_CB_IF::global_pkt_stat_ind, rst.m_rDsp.m_uNumber, r.m_uTransId,
              DIM_STAT_REPORT{DIM_STAT_ID_GLOBAL_PKT, DIM_STAT_VALUES(auValues)});
}

void dimp_proc_stat_ndu(const SDelivery& rst)
{
    constexpr const char* apszCOUNTERS[] = {
        "RxPkts Drop, bad state:",       "RxPkts Drop, bad length:",      "RxPkts Drop, bad ch_num:",
        "RxPkts Drop, bad pkt_cnt:",     "RxPkts Drop, bad in_index:",    "RxPkts Drop, bad out_index:",
        "Rx     Drop, bad dsp_core_id:", "RxPkts Drop, bad chk_sum:",     "TxPkts Drop, bad pkt_cnt:",
        "TxPkts Drop, bad in_index:",    "TxPkts Drop, bad out_index:",   "TxPkts Drop, out of buf_space:",
        "Resyncs init by Host:",         "Resyncs init by DSP:",          "To-Host   Sig      Msg Drop:",
        "To-Host   Ctrl     Msg Drop:",  "To-Host   Low prio Msg Drop:",  "From-Host Sig      Msg Drop:",
        "From-Host Ctrl     Msg Drop:",  "From-Host Low prio Msg Drop:",  "To-Host   Sig      Msg Count:",
        "To-Host   Ctrl     Msg Count:", "To-Host   Low prio Msg Count:", "From-Host Sig      Msg Count:",
        "From-Host Ctrl     Msg Count:", "From-Host Low prio Msg Count:", "Rx AAL5 pkts dropped Bad CRC:"};

    DimSpy(3, "DIM: %d:*, Called dimp_proc_stat_ndu()", rst.GetDsp());
    // The table's order is that of the message's words, so moving or inserting a row mislabels
    // those after it. The counters are only logged.
    for (size_t uIndex = 0; uIndex < std::size(apszCOUNTERS); ++uIndex)
    {
        DimSpy(3, "    %-31s%d", apszCOUNTERS[uIndex], rst[uIndex]);
    }
}

// Of a modem that ends in the DSP; nobody is told.
bool IsModemReport(uint16_t uId)
{
    return uId == eMSG_MODEM_ERROR || uId == eMSG_V34_V90_PH2_STATUS || uId == eMSG_TRAIN_PROG ||
           uId == eMSG_MODEM_CONN_INFO || uId == eMSG_CAP_STATUS;
}

void ProcessDspMessage(const SDelivery& rst)
{
    SDsp& rDsp = rst.m_rDsp;
    switch (rst.m_stMessage.m_uId)
    {
    case eMSG_REQ_MEM_READ:
        return ProcessMemoryRead(rst);
    case eMSG_READY_INDICATION:
        return dimp_proc_ready_ind(rDsp);
    case eMSG_DEBUG_TRACE:
        CallIfSet(rst.m_pHost, &DIM_HOST_CB_IF::debug_trace_ind, rDsp.m_uNumber, rst.m_stMessage.m_words);
        return;
    case eMSG_ALARM_INDICATION:
        return ProcessAlarm(rst);
    case eMSG_DEBUG_INFO:
        return ProcessDebugInfo(rst);
    case eMSG_RESTART_INDICATION:
        return dimp_proc_restart_indication(rDsp, rst.m_stMessage);
    case eMSG_STATUS_RESPONSE:
        return ProcessStatusResponse(rst);
    case eMSG_ERROR_INDICATION:
        return ProcessDspError(rst);
    case eMSG_GENERAL_ACK:
        // While a download runs, acknowledgements are ignored and not counted as dropped.
        return rDsp.m_eState != EDspState::eDOWNLOADING ? dimp_proc_general_ack_report(rst) : void();
    case eMSG_DSP_GLOBAL_PKT_STAT:
        return dimp_proc_global_pkt_stat(rst);
    case eMSG_DOWNLOAD_RESULT:
        return dimp_proc_download_result(rDsp, rst.m_stMessage);
    case eMSG_NDU_STAT:
        return dimp_proc_stat_ndu(rst);
    }
    // Modem reports end here silently; other ids without a case are logged and counted.
    if (!IsModemReport(rst.m_stMessage.m_uId))
    {
        DimSpy(4, "DIM: %d:*, Rx unknown channel independent message (%d)", rst.GetDsp(), rst.m_stMessage.m_uId);
        ++rDsp.m_stCounters.from_dsp_msgs_dropped;
    }
}

void ProcessChannelMessage(const SDelivery& rst)
{
    const uint16_t uId = rst.m_stMessage.m_uId;
    switch (uId)
    {
    case eMSG_GENERAL_ACK:
        return dimp_proc_general_ack_report(rst);
    case eMSG_ALARM_INDICATION:
        return ProcessAlarm(rst);
    case eMSG_DEBUG_INFO:
        return ProcessDebugInfo(rst);
    case eMSG_ERROR_INDICATION:
        return ProcessChannelError(rst);
    case eMSG_CHANNEL_OPENED:
    case eMSG_CHANNEL_CLOSED:
        return ProcessOpenedOrClosed(rst);
    case eMSG_CLEAR_DATA_EVENT_REPORT:
    case eMSG_DATA_MODEM_LINK_STATUS:
        return;
    }
    if (!IsModemReport(uId) && !ReportEvent(rst) && !ReportStatistics(rst))
    {
        DimSpy(3, "DIM: %d:%d, Rx unknown message id=%d, length=%d. ", rst.GetDsp(), rst.GetChannel(), uId,
               rst.m_stMessage.GetLength());
        ++rst.m_rDsp.m_stCounters.from_dsp_msgs_dropped;
    }
}

// Reached when the channel field is neither zero nor all channels and no TCID is found. Each such
// message is counted, even a debug text that is still shown.
void DropChannelMessage(const SDelivery& rst)
{
    const SMessageView& r = rst.m_stMessage;
    ++rst.m_rDsp.m_stCounters.from_dsp_msgs_dropped;
    if (rst.m_pChannel == nullptr)
    {
        // The field counts channels from one, so a field of 5 is logged as channel 4.
        DimSpy(3, "DIM: %d:%d, Rx message type = %d for bad channel", rst.GetDsp(), r.GetChannelField() - 1, r.m_uId);
    }
    else if (r.m_uId == eMSG_DEBUG_INFO)
    {
        ProcessDebugInfo(rst);
    }
    else if (r.m_uId != eMSG_REQ_MEM_READ && r.m_uId != eMSG_STATUS_RESPONSE)
    {
        DimSpy(3, "DIM: %d:%d, Rx message id=%d, length=%d, trans_id=0x%x for unassigned channel", rst.GetDsp(),
               rst.GetChannel(), r.m_uId, r.GetLength(), r.m_uTransId);
    }
}

} // namespace

void dimp_process_ctrl_msg_from_dsp(SDsp& rDsp, const SMessageView& rstMessage)
{
    const SDelivery st = dimp_set_cb_if(rDsp, rstMessage);
    if (rstMessage.GetChannelField() == 0)
    {
        ProcessDspMessage(st);
    }
    else if (st.m_uTcid != DIM_NO_TCID)
    {
        ProcessChannelMessage(st);
    }
    else if (rstMessage.GetChannelField() != uFIELD_ALL_CHANNELS)
    {
        DropChannelMessage(st);
    }
    else if (rstMessage.m_uId == eMSG_GENERAL_ACK)
    {
        // Without a TCID, other messages to all channels are ignored and not counted.
        dimp_proc_general_ack_report(st);
    }
}

// Needs a channel. The interfaces are read from the channel itself, not from the delivery, so a
// transaction's own set does not divert the exception. If the error carries a managed transaction
// id, that transaction is reported as failed after the exception.
void dim_report_channel_exception2(const SDelivery& rst, const DIM_CHANNEL_ERROR& rstError)
{
    const DIM_CHAN2_RESP_IF* pResponses = rst.m_pChannel->GetInterfaces().chan2;
    CallIfSet(pResponses, &DIM_CHAN2_RESP_IF::ind_channel_exception2, rst.m_uTcid, rstError.trans_id, rstError);
    if ((rstError.trans_id & uTRANS_ID_MANAGED) != 0)
    {
        ReportFailedTransaction(rst.m_uTcid, rstError.trans_id, pResponses);
    }
}

} // namespace JxTech
