#pragma once

// What the DSPs report. A record, and all that it points to, lives only until the callback returns.

#include <array>
#include <cstdint>
#include <span>
#include <variant>

namespace JxTech
{

// An exception or a failure of a channel.
struct DIM_CHANNEL_ERROR
{
    int32_t err_code = 0;
    uint16_t trans_id = 0;
    uint16_t msg_id = 0;
};

// The dialling of digits has ended.
struct DIM_DIGIT_EVENT
{
    uint16_t valid_params = 0;
    uint16_t status = 0; // Bit 0.
    std::array<uint16_t, 2> words{};
};

struct DIM_TONE_IND
{
    static constexpr uint16_t SILENCE = 24; // This code comes alone.

    uint16_t valid_params = 0;
    uint16_t code = 0;
    bool on = false;
    uint16_t timestamp = 0; // In ms.
    int16_t power = 0;      // In dBm.
    uint16_t freq1 = 0;
    uint16_t freq2 = 0;
    uint16_t width1 = 0;
    uint16_t width2 = 0;
};

struct DIM_DIGIT_IND
{
    uint16_t valid_params = 0;
    uint8_t digit = 0;
    uint16_t type = 0;
    uint16_t event = 0;    // 1 the digit begins, 0 it ends.
    uint16_t duration = 0; // In ms.
    uint16_t word3 = 0;
};

// A packet that fits none of the channel's profiles, or the peer's wish for another codec mode.
struct DIM_PKT_VIOLATION
{
    static constexpr uint16_t ENCAP_NETWORK = 100;

    struct RTP
    {
        uint16_t payload_type;
        uint32_t ssrc;
        uint16_t event_code;
        uint16_t stream;
        uint16_t reason;
    };
    struct CODEC_MODE
    {
        uint16_t request;
        uint16_t reason;
    };
    struct NETWORK
    {
        uint16_t valid_params;
        uint16_t src_id;
        uint16_t layer_id;
        uint16_t layer_err_type;
        uint16_t proto;
        uint16_t local_port;
        uint32_t local_addr;
        uint16_t remote_port;
        uint32_t remote_addr;
    };

    uint16_t encap = 0;
    std::variant<RTP, CODEC_MODE, NETWORK> violation{};
    bool suggests_switch_over = false;
};

struct DIM_RX_P2P_PACKET
{
    uint16_t offset = 0; // Where in the bytes the payload begins. It is the DSP's word: check it.
    uint16_t word7 = 0;
    std::span<const uint8_t> bytes{};
};

// A packet from the network that the DSP hands to the host, or, with a time-out, the news that they have stopped.
struct DIM_RX_P2P_INFO
{
    uint16_t valid_params = 0;
    uint16_t type = 0; // The encapsulation.
    DIM_RX_P2P_PACKET packet{};
    uint16_t stream = 0;
    uint32_t timeout = 0;
};

struct DIM_FAX_CLEARDOWN
{
    uint16_t valid_params = 0;
    uint16_t reason = 0;
};

struct DIM_KEY_REQUEST
{
    uint16_t packet_kind = 0;  // 1 RTP, 2 RTCP.
    uint16_t request_kind = 0; // 1 a key's life ends, 2 an unknown MKI.
    uint16_t direction = 0;
    uint16_t remaining_lifetime = 0;
    uint16_t mki_index = 0;
};

struct DIM_VBD_RESP
{
    static constexpr uint16_t SENT = 1;
    static constexpr uint16_t HEARD = 2;

    uint16_t kind = 0;
    uint16_t valid_params = 0;
    uint16_t status = 0;              // Bit 0. The DSP's own word: 9 sent, 0 heard whole, 1 hearing has begun.
    uint16_t msg_type = 0;            // Bit 1.
    std::span<const uint8_t> bytes{}; // Bit 1. At most 1022.
};

struct DIM_VBD_IND
{
    uint16_t valid_params = 0;
    DIM_VBD_RESP response{}; // Bit 0.
};

using DIM_GAINS_IND = std::array<uint16_t, 10>;

inline constexpr uint32_t DIM_IND_TONE = 0x6E0001;          // DIM_TONE_IND
inline constexpr uint32_t DIM_IND_DIGIT = 0x6E0002;         // DIM_DIGIT_IND
inline constexpr uint32_t DIM_IND_PKT_VIOLATION = 0x6E0003; // DIM_PKT_VIOLATION
inline constexpr uint32_t DIM_IND_RX_P2P = 0x6E0004;        // DIM_RX_P2P_INFO
inline constexpr uint32_t DIM_IND_FAX_CLEARDOWN = 0x6E0005; // DIM_FAX_CLEARDOWN
inline constexpr uint32_t DIM_IND_PCM_PATTERN = 0x6E0006;
inline constexpr uint32_t DIM_IND_PLAYOUT_STARVATION = 0x6E0007;
inline constexpr uint32_t DIM_IND_KEY_REQUEST = 0x6E0008; // DIM_KEY_REQUEST
inline constexpr uint32_t DIM_IND_VOICE_NOTIFICATION = 0x6E0009;
inline constexpr uint32_t DIM_IND_VBD = 0x6E000A;   // DIM_VBD_IND
inline constexpr uint32_t DIM_IND_GAINS = 0x700001; // DIM_GAINS_IND

struct DIM_GEN_IND
{
    using DATA = std::variant<std::monostate, DIM_TONE_IND, DIM_DIGIT_IND, DIM_PKT_VIOLATION, DIM_RX_P2P_INFO,
                              DIM_FAX_CLEARDOWN, DIM_KEY_REQUEST, DIM_VBD_IND, DIM_GAINS_IND>;

    uint32_t fn_id = 0;
    uint16_t group_status = 3;
    DATA data{};
};

struct DIM_ERROR_STAT
{
    uint32_t invalid_header_count;
    std::array<uint32_t, 4> counts;
    uint32_t tx_sec_error_count, rx_sec_error_count, invalid_ssrc_count, invalid_payload_count;
    std::array<uint32_t, 4> further_counts;
};

struct DIM_RX_TX_STAT
{
    uint32_t rx_packet_count, tx_packet_count, silence_packet_count;
    uint32_t min_jitter, max_jitter, rtp_average_jitter, tx_grant_sync_drop;
    uint32_t tx_octets, rx_octets, aal2_cod_prof_chgs;
    uint32_t dtmf_tx_packets, dtmf_rx_packets, sid_rx_packet_count, sid_tx_packet_count;
    uint32_t tx_last_timestamp, tx_ext_seq_num, tx_last_seq_num, tx_last_pkt_type;
    uint32_t rx_last_pkt_type, rx_last_timestamp, rx_last_ssrc, rx_ext_seq_num, rx_last_seq_num;
    uint32_t pkt_lost_by_network, p2p_host_packets, p2p_filtered_packets, p2p_squelched_packets;
    uint32_t rx_net_pkts, tx_net_pkts, rx_last_prof_idx;
};

struct DIM_VP_STAT
{
    uint32_t avg_playout_delay; // In ms.
    uint32_t lost_packet_count, idle_packet_count, dropped_packet_count, rx_packet_count;
    uint32_t avg_frame_jitter, adpt_po_buf_delay_inc, adpt_po_buf_delay_dec;
    uint32_t cell_starve_evt_cnt, cell_starve_evt_imp_term_cnt, po_buf_underflow_cnt, po_buf_overflow_cnt;
};

struct DIM_EC_DBG_STAT
{
    uint32_t type; // 0 line echo, 1 acoustic echo.
    uint16_t Px_lvl, Py_lvl, Pe_lvl, erlest, acom_estimate;
    std::span<const uint16_t> words;
};

struct DIM_FAX_RELAY_STAT
{
    uint32_t tx_pkts, rx_pkts, lost_pkts, dropped_pkts, out_of_seq_cnt;
    uint32_t debug1, debug2, debug3, debug4;
    uint32_t dropped_tx_pkts, bytes_from_pkt, bytes_to_pkt;
};

struct DIM_VQMON_STAT
{
    std::array<uint32_t, 8> counts;
    uint32_t num_lost_pkts, num_rx_pkts, num_lost_pkts_in_burst;
    std::array<uint32_t, 2> words;
};

struct DIM_SEC_RTP_STAT
{
    uint32_t packet_kind; // 1 RTP, 2 RTCP, else 0.
    uint32_t replay, auth_fail, pkt_dec, pkt_enc, tx_key, rx_key, tx_roc, rx_roc;
};

using DIM_STAT_VALUES = std::span<const uint32_t>; // Of statistics whose fields only the firmware names.
using DIM_STAT_WORDS = std::span<const uint16_t>;  // The message's words as they came.

inline constexpr uint16_t DIM_STAT_ID_ERROR = 0; // DIM_ERROR_STAT
inline constexpr uint16_t DIM_STAT_ID_RX_TX = 1; // DIM_RX_TX_STAT
inline constexpr uint16_t DIM_STAT_ID_VP = 2;    // DIM_VP_STAT
inline constexpr uint16_t DIM_STAT_ID_TELE_LEVELS = 3;
inline constexpr uint16_t DIM_STAT_ID_EC_DBG = 4;    // DIM_EC_DBG_STAT
inline constexpr uint16_t DIM_STAT_ID_FAX_RELAY = 5; // DIM_FAX_RELAY_STAT
inline constexpr uint16_t DIM_STAT_ID_FAX_MODEM = 6;
inline constexpr uint16_t DIM_STAT_ID_FAX_CALL = 7;
inline constexpr uint16_t DIM_STAT_ID_CLEAR_DATA = 8;
inline constexpr uint16_t DIM_STAT_ID_VQMON = 12; // DIM_VQMON_STAT
inline constexpr uint16_t DIM_STAT_ID_AGC_DBG = 13;
inline constexpr uint16_t DIM_STAT_ID_SEC_RTP = 14; // DIM_SEC_RTP_STAT
inline constexpr uint16_t DIM_STAT_ID_SEC_PACKET_CABLE = 15;
inline constexpr uint16_t DIM_STAT_ID_MAG_DBG = 17; // DIM_STAT_WORDS
inline constexpr uint16_t DIM_STAT_ID_NET_ENCAP = 19;
inline constexpr uint16_t DIM_STAT_ID_AUDIO = 21;
inline constexpr uint16_t DIM_STAT_ID_BERT = 28;
inline constexpr uint16_t DIM_STAT_ID_GLOBAL_PKT = 0x8013;
inline constexpr uint16_t DIM_STAT_ID_NONE = 0xFFFF;

// The record is the one named beside the id, else DIM_STAT_VALUES.
struct DIM_STAT_REPORT
{
    using DATA = std::variant<DIM_STAT_VALUES, DIM_STAT_WORDS, DIM_ERROR_STAT, DIM_RX_TX_STAT, DIM_VP_STAT,
                              DIM_EC_DBG_STAT, DIM_FAX_RELAY_STAT, DIM_VQMON_STAT, DIM_SEC_RTP_STAT>;

    uint16_t stat_id = 0;
    DATA data{};
};

struct DIM_DIAG_TRACE
{
    uint16_t valid_params = 0; // Bit 2: the stream id counts.
    std::span<const uint8_t> data{};
    uint16_t stream_id = 0; // 1 samples from the line, 2 toward it, 4 a message of the channel.
    uint16_t sequence = 0;
};

struct DIM_CODEC_REGISTER
{
    uint16_t valid_params = 0;
    uint16_t address = 0;
    uint16_t value = 0;
    uint16_t mask = 0;
};

} // namespace JxTech
