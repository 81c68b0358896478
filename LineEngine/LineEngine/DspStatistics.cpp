/*
 * Turns a report of DSP statistics into debug trace lines for one end point. TraceDspStatistics
 * visits the variant inside the report, and overload resolution picks the Trace that fits the
 * record type it holds. Records that are lists of counters go through FIELD and TraceLines, which
 * write them as name=value pairs. A Trace returns true once its record is written; the catch-all
 * template returns false, and the caller then traces the numeric identifier instead.
 */
#include "LineEngine/DspStatistics.h"

#include "Cap/CString.h"
#include "NlmCore/VornDiagnosticTrace.h"

// A field of the record rst, under its own name.
#define FIELD(name)                                                                                                    \
    SField                                                                                                             \
    {                                                                                                                  \
#name, rst.name                                                                                                \
    }

namespace JxTech
{

namespace
{

// The name is a string literal made by FIELD, so the pointer stays valid for good. FIELD
// initialises with braces, which forbid narrowing: a record member of a wider type, such as a
// 64-bit counter, would not compile.
struct SField
{
    const char* m_pszName;
    uint32_t m_uValue;
};

// Each inner list becomes one trace line with the prefix repeated, so it is the caller who decides
// where a long record is split. The lists live only as long as the call that builds them.
void TraceLines(unsigned uEndPointNumber, const char* pszRecord,
                std::initializer_list<std::initializer_list<SField>> lines)
{
    for (const std::initializer_list<SField>& rLine : lines)
    {
        CString strLine;
        for (const SField& rstField : rLine)
        {
            // Writing starts at the current size, so a field lands behind those already there, and
            // the separator is left out for the first. Values 7 and 2 give "rx_pkts=7,
            // lost_pkts=2".
            strLine.Format(strLine.GetSize(), "%s%s=%u", strLine.IsEmpty() ? "" : ", ", rstField.m_pszName,
                           rstField.m_uValue);
        }
        VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_DEBUG, "EP%d DIM_STAT_ID_%s: %s", uEndPointNumber, pszRecord,
                            strLine.CStr());
    }
}

// clang-format off
bool Trace(unsigned uEndPointNumber, const DIM_ERROR_STAT& rst)
{
    TraceLines(uEndPointNumber, "ERROR", {
        {FIELD(invalid_header_count), FIELD(tx_sec_error_count), FIELD(rx_sec_error_count), FIELD(invalid_ssrc_count),
         FIELD(invalid_payload_count)}});
    return true;
}

bool Trace(unsigned uEndPointNumber, const DIM_RX_TX_STAT& rst)
{
    TraceLines(uEndPointNumber, "RX_TX", {
        {FIELD(rx_packet_count), FIELD(tx_packet_count), FIELD(rx_net_pkts), FIELD(tx_net_pkts),
         FIELD(silence_packet_count)},
        {FIELD(rx_octets), FIELD(tx_octets), FIELD(sid_rx_packet_count), FIELD(sid_tx_packet_count)},
        {FIELD(dtmf_rx_packets), FIELD(dtmf_tx_packets), FIELD(aal2_cod_prof_chgs), FIELD(rx_last_prof_idx)},
        {FIELD(tx_last_timestamp), FIELD(tx_ext_seq_num), FIELD(tx_last_seq_num), FIELD(tx_last_pkt_type)},
        {FIELD(rx_last_timestamp), FIELD(rx_ext_seq_num), FIELD(rx_last_seq_num), FIELD(rx_last_pkt_type),
         FIELD(rx_last_ssrc)},
        {FIELD(min_jitter), FIELD(max_jitter), FIELD(rtp_average_jitter), FIELD(tx_grant_sync_drop)},
        {FIELD(pkt_lost_by_network), FIELD(p2p_host_packets), FIELD(p2p_filtered_packets),
         FIELD(p2p_squelched_packets)}});
    return true;
}

bool Trace(unsigned uEndPointNumber, const DIM_VP_STAT& rst)
{
    TraceLines(uEndPointNumber, "VP", {
        {FIELD(avg_playout_delay), FIELD(lost_packet_count), FIELD(idle_packet_count), FIELD(dropped_packet_count)},
        {FIELD(rx_packet_count), FIELD(avg_frame_jitter), FIELD(adpt_po_buf_delay_inc), FIELD(adpt_po_buf_delay_dec)},
        {FIELD(po_buf_underflow_cnt), FIELD(po_buf_overflow_cnt), FIELD(cell_starve_evt_cnt),
         FIELD(cell_starve_evt_imp_term_cnt)}});
    return true;
}

bool Trace(unsigned uEndPointNumber, const DIM_FAX_RELAY_STAT& rst)
{
    TraceLines(uEndPointNumber, "FAX_RELAY", {
        {FIELD(tx_pkts), FIELD(rx_pkts), FIELD(lost_pkts), FIELD(dropped_pkts)},
        {FIELD(out_of_seq_cnt), FIELD(dropped_tx_pkts), FIELD(bytes_from_pkt), FIELD(bytes_to_pkt)},
        {FIELD(debug1), FIELD(debug2), FIELD(debug3), FIELD(debug4)}});
    return true;
}

bool Trace(unsigned uEndPointNumber, const DIM_VQMON_STAT& rst)
{
    TraceLines(uEndPointNumber, "VQMON", {{FIELD(num_lost_pkts), FIELD(num_rx_pkts), FIELD(num_lost_pkts_in_burst)}});
    return true;
}

bool Trace(unsigned uEndPointNumber, const DIM_SEC_RTP_STAT& rst)
{
    TraceLines(uEndPointNumber, "SEC_RTP", {
        {FIELD(pkt_dec), FIELD(pkt_enc), FIELD(replay), FIELD(auth_fail)},
        {FIELD(tx_roc), FIELD(rx_roc), FIELD(tx_key), FIELD(rx_key)}});
    return true;
}
// clang-format on

bool Trace(unsigned uEndPointNumber, const DIM_EC_DBG_STAT& rst)
{
    // Formats its record directly, since TraceLines can only write decimal values and these are
    // shown as hexadecimal of fixed width.
    VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_DEBUG,
                        "EP%d DIM_STAT_ID_EC_DBG: type=0x%08X, Px_lvl=0x%04X, Py_lvl=0x%04X, Pe_lvl=0x%04X, "
                        "erlest=0x%04X, acom_estimate=0x%04X",
                        uEndPointNumber, rst.type, rst.Px_lvl, rst.Py_lvl, rst.Pe_lvl, rst.erlest, rst.acom_estimate);
    return true;
}

// Chosen only for record types without an overload of their own, because a plain function wins
// over a template that matches equally well. A new record type compiles without further work but
// ends up here until it gets its own Trace.
bool Trace(unsigned uEndPointNumber, const auto& rstUnnamedValues)
{
    return false;
}

} // namespace

void TraceDspStatistics(unsigned uEndPointNumber, uint16_t uTransId, const DIM_STAT_REPORT& rstReport)
{
    // The level is tested first, so with debug traces off the record is neither visited nor
    // reported as ignored.
    if (IsVornDiagnosticTraceOn(ePACKAGE_LINE_ENGINE, eTRACE_DEBUG) &&
        !std::visit([=](const auto& rstRecord) { return Trace(uEndPointNumber, rstRecord); }, rstReport.data))
    {
        VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_DEBUG,
                            "EP%d LowLevel ignored report stat: trans id=%d, p_stat_id=%d", uEndPointNumber, uTransId,
                            rstReport.stat_id);
    }
}

} // namespace JxTech
