#pragma once

// The tables through which a channel's user hears of it. They are called on the thread that polls, with no lock of the
// kit held, and must outlive the association. What is null is not called.

#include "DimApi/DimHost.h"
#include "DimApi/DimLegacyParams.h"

namespace JxTech
{

// Answers true when the transaction is over and its id may be used again.
using DIM_TRANS_FUNC = bool (*)(uint16_t uTcid, uint16_t uTransId, uint16_t uState, void* pUserData);

struct DIM_CHAN2_RESP_IF
{
    static constexpr int ID = 110;

    DIM_TRANS_FUNC report_transaction2 = nullptr;
    void (*report_channel_open2)(uint16_t uTcid, uint16_t uTransId) = nullptr;
    void (*report_channel_closed2)(uint16_t uTcid, uint16_t uTransId) = nullptr;
    void (*report_stat2)(uint16_t uTcid, uint16_t uTransId, const DIM_STAT_REPORT& rstReport) = nullptr;
    void (*ind_channel_exception2)(uint16_t uTcid, uint16_t uTransId, const DIM_CHANNEL_ERROR& rstError) = nullptr;
    void (*ind_channel_failure2)(uint16_t uTcid, uint16_t uTransId, const DIM_CHANNEL_ERROR& rstError) = nullptr;
    void (*report_auto_cot2)(uint16_t uTcid, uint16_t uTransId, uint16_t uEvent) = nullptr;
    void (*report_digit_req2)(uint16_t uTcid, uint16_t uTransId, const DIM_DIGIT_EVENT& rstEvent) = nullptr;
    void (*report_gen_ind2)(uint16_t uTcid, uint16_t uTransId, const DIM_GEN_IND& rstIndication) = nullptr;
};

struct DIM_DIAG2_RESP_IF
{
    static constexpr int ID = 111;

    // The trace of the channel's messages, stream 4, comes here too.
    void (*ind_diag_trace2)(uint16_t uTcid, uint16_t uTransId, const DIM_DIAG_TRACE& rstTrace) = nullptr;
};

struct DIM_CODEC2_RESP_IF
{
    static constexpr int ID = 112;

    void (*report_codec_register2)(uint16_t uTcid, uint16_t uTransId, const DIM_CODEC_REGISTER& rstRegister) = nullptr;
};

// The buffers of a channel's packets, both ways. All three must be there. free_packet is also called on a thread that
// gives the kit a packet or ends the association.
struct DIM_PKT_SEND_IF
{
    static constexpr int ID = 102;

    bool (*get_packet_buffer)(uint16_t uTcid, uint8_t** ppData, uint16_t uLength, void** ppHandle) = nullptr;
    void (*free_packet)(uint16_t uTcid, uint8_t* pData, void* pHandle) = nullptr;
    // True: the buffer is the network side's now.
    bool (*send_packet)(uint16_t uTcid, uint32_t uPacketType, uint8_t* pData, uint16_t uLength,
                        void* pHandle) = nullptr;
};

// The older way to hear of a channel. It gets most reports only while no DIM_CHAN2_RESP_IF is registered.
struct DIM_CHN_RESP_IF
{
    static constexpr int ID = 101;

    using EVENT = void (*)(uint16_t uTcid);
    using RESULT = void (*)(uint16_t uTcid, int nResult);
    using STAT = void (*)(uint16_t uTcid, const DIM_STAT_REPORT& rstReport);
    using HEARD = void (*)(uint16_t uTcid, int nResult, const DIM_VBD_DATA& rstData);

    EVENT channel_opened = nullptr;
    EVENT channel_closed = nullptr;
    RESULT channel_failure = nullptr;
    void (*tone_detected)(uint16_t uTcid, const DIM_TONE_IND& rstTone) = nullptr;
    void (*fax_cleardown)(uint16_t uTcid, uint16_t uReason) = nullptr;
    EVENT silence_detected = nullptr;
    EVENT pcm_pattern_detected = nullptr;
    void (*trace)(uint16_t uTcid, std::span<const uint8_t> data, uint16_t uStream, uint16_t uSequence) = nullptr;
    void (*digit_detected)(uint16_t uTcid, uint8_t uDigit, uint16_t uEvent, uint16_t uDuration) = nullptr;
    STAT error_stat = nullptr;
    STAT fax_modem_stat = nullptr;
    STAT fax_relay_stat = nullptr;
    STAT fax_call_stat = nullptr;
    STAT rx_tx_stat = nullptr;
    STAT tele_levels = nullptr;
    STAT vp_stat = nullptr;
    STAT ec_dbg_stat = nullptr;
    EVENT cid_detect_started = nullptr;
    HEARD cid_detect_result = nullptr;
    RESULT cid_gen_result = nullptr;
    EVENT vbd_detect_started = nullptr;
    HEARD vbd_detect_result = nullptr;
    RESULT vbd_gen_result = nullptr;
    void (*rx_pkt_violation)(uint16_t uTcid, const DIM_PKT_VIOLATION& rstViolation) = nullptr;
    EVENT playout_starvation = nullptr;
    void (*codec_register)(uint16_t uTcid, const DIM_CODEC_REGISTER& rstRegister) = nullptr;
    EVENT modem_relay_cleardown = nullptr;
    STAT modem_relay_stat = nullptr;
    EVENT gains_report = nullptr;
    STAT mag_dbg_stat = nullptr;
    void (*recv_rtp_msg)(uint16_t uTcid, const DIM_RX_P2P_PACKET& rstPacket) = nullptr;
    void (*voice_notification)(uint16_t uTcid, uint16_t uTransId, std::span<const uint16_t> words) = nullptr;
    void (*tone_done)(uint16_t uTcid, uint16_t uTransId) = nullptr;
    void (*digits_done)(uint16_t uTcid, uint16_t uTransId, int nResult, uint16_t uReason) = nullptr;
    STAT clear_data_stat = nullptr;
    void (*recv_p2p_msg)(uint16_t uTcid, const DIM_RX_P2P_INFO& rstInfo) = nullptr;
    void (*p2p_msg_ack)(uint16_t uTcid, uint16_t uTransId, uint16_t uStatus) = nullptr;
    const void* interface_109 = nullptr;
    const void* interface_108 = nullptr;
    STAT vqm_stat = nullptr;
    STAT agc_dbg_stat = nullptr;
};

// All that is registered for one channel.
struct DIM_IF_SET
{
    const DIM_CHN_RESP_IF* legacy = nullptr;
    const DIM_CHAN2_RESP_IF* chan2 = nullptr;
    const DIM_DIAG2_RESP_IF* diag2 = nullptr;
    const DIM_CODEC2_RESP_IF* codec2 = nullptr;
    const void* interface_109 = nullptr; // These three are kept, and no report goes there.
    const void* interface_108 = nullptr;
    const void* interface_107 = nullptr;
    const DIM_PKT_SEND_IF* pkt_send = nullptr;
};

struct DIM_ALT_INTERFACES
{
    const DIM_IF_SET* set = nullptr;
    const DIM_HOST_CB_IF* host = nullptr;
};

struct DIM_TRANS2_PARAMS
{
    static constexpr uint16_t MAGIC = 0x5421;
    static constexpr uint16_t USE_ALTERNATIVE = 2;

    DIM_TRANS_FUNC callback = nullptr; // In place of report_transaction2.
    void* user_data = nullptr;
    uint16_t timeout = 0; // In ticks of 100 ms; 0: none.
    uint16_t magic = MAGIC;
    uint16_t flags = 0;
    const DIM_ALT_INTERFACES* alternative = nullptr; // Gets the reports that carry this transaction's id.
};

} // namespace JxTech
