#pragma once

// The tables that dim_get_interface hands out. Any thread may make a request; none waits for the DSP. It answers
// DIM_OK when its message is queued, and what comes of it arrives through the tables of DimResponses.h.

#include "DimApi/DimParams.h"
#include "DimApi/DimResponses.h"

#include <string>

namespace JxTech
{

using DIM_DOWNLOAD_DONE = void (*)(uint16_t uDsp, uint32_t uImageId, void* pUser);

// What concerns DSPs and TCIDs as such.
struct DIM_REQ_IF
{
    static constexpr int ID = 0;

    // Everything that passes between the host and the DSPs happens in here. One thread calls it, once in a period.
    void (*dim_poll)(unsigned uElapsedMs);
    // Fetches the packets of the DSPs whose bits are set, on the thread that polls.
    void (*dim_poll_packets)(std::span<const uint32_t> map);
    int (*dim_assoc_dsp_channel)(uint16_t uTcid, uint16_t uDsp, uint16_t uChannel, const DIM_CHN_RESP_IF* pResponses,
                                 const DIM_PKT_SEND_IF* pPackets);
    int (*dim_dis_assoc_dsp_channel)(uint16_t uTcid);
    std::string (*dim_get_dsp_version)(uint16_t uDsp);
    void (*dim_parse_tcid)(uint16_t uTcid, uint16_t* puDsp, uint16_t* puChannel); // 0xFFFF when not associated.
    // Ends in pfnDone or in the host's dsp_failure.
    void (*dim_download_dsp_image)(uint16_t uDsp, uint32_t uImageId, uint16_t uChannels, const DIM_HW_CONFIG& rConfig,
                                   void* pUser, DIM_DOWNLOAD_DONE pfnDone);
    void (*dim_reset_dsp)(uint16_t uDsp, uint16_t uKind); // 1 holds it in reset, any other kind lets it run.
    void (*dim_read_dsp_memory)(uint16_t uDsp, uint16_t uWordA, uint32_t uAddress, uint16_t uWordB, uint16_t uTransId);
    void (*dim_read_ecpath_coeff)(uint16_t uTcid, uint16_t uWord0, uint16_t uWord1, uint16_t uWord2);
    int (*dim_grant_sync)(uint16_t uTcid, uint16_t uValue);
    // A source that is shorter than uWords is a pattern.
    void (*dim_write_dsp_memory)(uint16_t uDsp, uint16_t uKind, uint32_t uAddress, uint16_t uWords,
                                 std::span<const uint16_t> source);
    int (*not_supported)();
    int (*ignored)();
    int (*dim_req_per_dsp_stat)(uint16_t uDsp, uint16_t uTransId, const DIM_STAT_REQ& rstRequest);
    int (*dim_get_loaded_image)(uint16_t uDsp); // -1: none.
};

struct DIM_PKT_RECV_IF
{
    static constexpr int ID = 2;

    // A packet for the DSP. True: the kit gives the buffer back through free_packet; false: the caller keeps it.
    bool (*recv_packet)(uint16_t uTcid, uint32_t uPacketWord, uint8_t* pData, uint16_t uLength, void* pHandle);
};

// A transaction id is 0, one of the user's own from 1 to 0x1FFF, or one from alloc_transaction2, which may also stand
// in place of the TCID.
template <class TParams>
using DIM_REQUEST = int (*)(uint16_t uTcid, uint16_t uTransId, const TParams* pParams);

struct DIM_CHAN2_REQ_IF
{
    static constexpr int ID = 10;

    int (*dim_register_if2)(uint16_t uTcid, int nInterfaceId, const void* pInterface);
    int (*alloc_transaction2)(uint16_t uTcid, uint16_t* puTransId, const DIM_TRANS2_PARAMS* pParams);
    int (*free_transaction2)(uint16_t uTcid, uint16_t uTransId);
    int (*commit_transaction2)(uint16_t uTcid, uint16_t uTransId);
    DIM_REQUEST<DIM_CHANNEL_CONFIG> dim_api_open_channel2; // Needs tdm and encap.
    DIM_REQUEST<DIM_CHANNEL_CONFIG> dim_api_channel_config2;
    DIM_REQUEST<DIM_STAT_REQ> dim_api_close_channel2;  // Takes null.
    DIM_REQUEST<DIM_VOICE_CONFIG> dim_api_voice_mode2; // Needs playout.
    DIM_REQUEST<DIM_VOICE_CONFIG> voice_config2;
    DIM_REQUEST<DIM_FAX_RELAY_MODE> dim_api_fax_relay_mode2;
    DIM_REQUEST<DIM_STAT_REQ> stat_req2;
    DIM_REQUEST<DIM_ALARM> alarm_proc2;
    DIM_REQUEST<DIM_CHANNEL_RESET> channel_reset2;
    DIM_REQUEST<DIM_AUTO_COT> auto_cot_req2;
    DIM_REQUEST<DIM_TONE_GEN> dim_api_tone_gen2;
    DIM_REQUEST<DIM_CONN_REQ> conn_req2;
    DIM_REQUEST<DIM_DIGIT_REQ> digit_req2;
    DIM_REQUEST<DIM_STAT_REQ> idle_mode2; // Takes null.
    int (*dim_api_gen_req2)(uint16_t uTcid, uint16_t uTransId, std::span<const DIM_GEN_ELEMENT> elements);
    DIM_REQUEST<DIM_CALL_PROG_MODE> call_prog_mode2;
};

struct DIM_DIAG2_REQ_IF
{
    static constexpr int ID = 11;

    DIM_REQUEST<DIM_BERT_PARAMS> bert_mode2;
    DIM_REQUEST<DIM_LOOPBACK_CONFIG> loopback_config2;
    DIM_REQUEST<DIM_DIAG_TRACE_CONFIG> dim_api_diag_trace_config2;
};

// The older, flat channel requests. Their modes use what dim_open_channel has stored.
struct DIM_CHN_REQ_IF
{
    static constexpr int ID = 1;

    using PLAIN = int (*)(uint16_t uTcid);
    using SWITCH = int (*)(uint16_t uTcid, bool bOn);
    using WORD = int (*)(uint16_t uTcid, uint16_t uWord);
    using STAT = int (*)(uint16_t uTcid, bool bReset);
    using HEADER = int (*)(uint16_t uTcid, uint16_t uKind, const DIM_HD_ENCAP& rstDescription);

    int (*dim_open_channel)(uint16_t uTcid, const DIM_OPEN_PARAMS& rstParams);
    PLAIN close_channel;
    int (*codec_so_begin)(uint16_t uTcid, const DIM_CODEC_SWITCH_OVER& rstParams);
    PLAIN codec_so_end;
    WORD dimp_loopback_pcm;
    SWITCH loopback_receive;
    SWITCH loopback_send;
    int (*dim_set_pcm_pattern_detect)(uint16_t uTcid, uint16_t uWord0, uint16_t uWord1, uint16_t uWord2,
                                      uint16_t uWord3);
    WORD dim_get_pcm_samples;
    int (*digit_mode)(uint16_t uTcid, uint16_t uDetector, const DIM_DETECTOR_WORDS* pWords);
    PLAIN voice_mode;
    PLAIN fax_mode;
    PLAIN idle_mode;
    PLAIN clear_channel_mode;
    int (*tone_detection)(uint16_t uTcid, uint16_t uTone, uint16_t uMode, const DIM_DETECTOR_WORDS* pWords);
    int (*dtmf_relay_config)(uint16_t uTcid, const DIM_DTMF_RELAY& rstRelay);
    WORD dim_set_coding_rate;
    // 0xFFFF leaves a value as it is.
    int (*set_voice_playout_delay)(uint16_t uTcid, uint16_t uPlcType, uint16_t uNominal, uint16_t uMax, uint16_t uMin,
                                   uint16_t uPlayoutType);
    int (*tone_on)(uint16_t uTcid, const DIM_TONE_ON& rstTone, uint16_t uDirection);
    PLAIN tone_off;
    SWITCH set_vad;
    int (*dim_set_bidir_silence_detection)(uint16_t uTcid, uint16_t uWord0, uint16_t uWord1, uint16_t uWord2);
    STAT req_error_stat;
    STAT req_fax_modem_stat;
    STAT req_fax_relay_stat;
    STAT req_fax_call_stat;
    STAT req_rx_tx_stat;
    STAT req_tele_levels;
    STAT req_vp_stat;
    STAT req_ec_dbg_stat;
    int (*line_echo_canceller)(uint16_t uTcid, const DIM_LINE_EC& rstCanceller);
    int (*dim_cid_generate)(uint16_t uTcid, const DIM_CID_INFO& rstCaller, bool bOffHook, uint32_t uMsgCode,
                            uint16_t uLevelWord);
    int (*dim_cid_detect)(uint16_t uTcid, uint16_t uLevelWord, bool bOffHook, uint16_t uOptions, uint16_t uWordA,
                          uint32_t uModulation);
    PLAIN dim_cid_deactivate;
    int (*dim_vbd_generate)(uint16_t uTcid, const DIM_VBD_DATA& rstData, bool bOnHook, uint32_t uMsgCode,
                            uint16_t uLevelWord);
    int (*dim_vbd_detect)(uint16_t uTcid, uint16_t uLevelWord, bool bOnHook, uint16_t uOptions, uint16_t uWordA,
                          uint32_t uMsgCode);
    PLAIN dim_vbd_deactivate;
    int (*dim_connect_tcids)(std::span<const DIM_TCID_PAIR> pairs);
    int (*dim_disconnect_tcids)(std::span<const DIM_TCID_PAIR> pairs);
    // -2 leaves a value as it is.
    int (*channel_reconfig)(uint16_t uTcid, int nRxTimeslot, int nTxTimeslot, int nReplicateTcid, int nWordH);
    PLAIN aal2_p2p_event;
    int (*aer_control)(uint16_t uTcid, const DIM_ACOUSTIC_EC& rCanceller);
    SWITCH dim_mute_channel;
    SWITCH resample;
    int (*voice_prof_define)(uint16_t uTcid, const DIM_AAL2_PROFILE& rstProfile);
    int (*dim_encode_modify)(uint16_t uTcid, const DIM_ENCODE_MODIFY& rstChange);
    int (*dim_pattern_gen_control)(uint16_t uTcid, bool bOn, uint16_t uPattern);
    int (*dim_encryption_control)(uint16_t uTcid, const DIM_ENCRYPTION_CONTROL* pControl);
    int (*dim_encryption_key_define)(uint16_t uTcid, uint16_t uKeyType, uint16_t uDirection,
                                     std::span<const uint8_t> key);
    int (*protocol_modify)(uint16_t uTcid, const DIM_PROTOCOL_MODIFY& rstChange);
    int (*gain_ctrl)(uint16_t uTcid, const DIM_GAIN& rstGain);
    int (*dim_analog_codec_register_ctrl)(uint16_t uTcid, uint16_t uAddress, uint16_t uValue, uint16_t uMask);
    int (*dim_analog_codec_register_read)(uint16_t uTcid, uint16_t uAddress, uint16_t uMask);
    int (*dim_req_gains)(uint16_t uTcid, uint16_t uWord0, uint16_t uWord1);
    STAT req_mag_dbg_stat;
    int (*rtp_p2p_msg)(uint16_t uTcid, const DIM_P2P_MSG& rstMessage); // Its layer does not count.
    int (*rtp_p2p_ctrl)(uint16_t uTcid, uint16_t uControlCode, uint16_t uPayloadType);
    int (*req_voice_notify)(uint16_t uTcid, uint16_t uTransId);
    int (*tone_digits_gen)(uint16_t uTcid, uint16_t uTransId, const DIM_DIGITS_GEN& rstDigits);
    int (*digital_data_mode)(uint16_t uTcid, const DIM_CLEAR_DATA& rstClearData);
    int (*digital_data_cfg)(uint16_t uTcid, const DIM_DATA_FRAMING& rstFraming);
    STAT req_clear_data_stat;
    HEADER config_hd_chan_encap;
    HEADER config_hd_net_encap;
    int (*profile_define)(uint16_t uTcid, const DIM_PROFILE* pProfile);
    DIM_REQUEST<DIM_P2P_MSG> send_p2p_msg;
    int (*p2p_stm_cfg)(uint16_t uTcid, const DIM_P2P_RX_CONFIG* pConfig);
    STAT req_vqm_stat;
    PLAIN not_supported;
};

} // namespace JxTech
