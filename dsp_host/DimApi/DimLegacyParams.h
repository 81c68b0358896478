#pragma once

// What the older channel requests take. Valid bits count as in DimParams.h.

#include "DimApi/DimParams.h"

#include <optional>

namespace JxTech
{

// One path between two channels of a DSP. Each end is the channel's network side, or else its line.
struct DIM_TCID_PAIR
{
    uint16_t in_tcid = 0;
    bool in_network = false;
    uint16_t out_tcid = 0;
    bool out_network = false;
};

inline constexpr uint16_t DIM_NO_PAYLOAD_TYPE = 0xFFFF;

struct DIM_OPEN_PARAMS
{
    uint32_t tx_coding_type = 0; // 144: a clear channel.
    uint32_t rx_coding_type = 0;
    uint16_t tx_vif = 0;
    uint16_t rx_vif = 0;
    uint16_t companding = 0;
    uint16_t encap = 0;
    uint16_t rx_timeslot = 0;
    uint16_t tx_timeslot = 0;

    bool vad_enable = false;
    uint16_t vad_threshold = 0; // 0x7FFF: adaptive.
    int16_t sid_option = 0;
    uint16_t tx_noise1 = 0;
    uint16_t tx_noise2 = 0;

    DIM_VOICE_PLAYOUT playout{}; // Its valid bits do not count.
    bool resampler_enable = false;
    uint16_t ec_type = 0;
    uint16_t dc_offset_mode = 0;
    uint32_t vqm_word1 = 0;
    uint16_t vqm_word2 = 0;

    DIM_FAX_RELAY_PARAMS fax{};
    uint16_t fax_encap = 0;

    uint32_t ssrc = 0;
    uint32_t timestamp = 0;
    uint32_t rtp_value3 = 0;
    uint32_t rtp_value4 = 0;
    uint16_t rtp_value16 = 0;
    bool rtp_option5 = false;
    bool rtp_option4 = false;
    uint8_t rtp_option_nibble = 0;
    uint16_t tx_payload_type = 0;
    uint16_t rx_payload_type = 0;
    std::optional<DIM_VOICE_PROFILE> second_rx_profile{}; // Its coding type and payload type.
    uint16_t dtmf_tx_payload_type = DIM_NO_PAYLOAD_TYPE;
    uint8_t dtmf_rx_payload_type = 0;
    uint16_t dtmf_stream_word = DIM_NO_PAYLOAD_TYPE;
    uint8_t codec_start_rate = 255; // 255: the codec's own.
};

struct DIM_CODEC_SWITCH_OVER
{
    uint16_t word1 = 0;
    uint32_t word2 = 0;
    uint16_t word3 = 0;
    uint32_t word4 = 0;
    uint16_t word5 = 0;
};

struct DIM_RTP_OPTION_CHANGE
{
    uint16_t valid_params = 0;
    bool option5 = false; // Bit 0.
    bool option4 = false; // Bit 1.
    uint8_t nibble = 0;   // Bit 2.
};

struct DIM_PROTOCOL_MODIFY
{
    uint16_t valid_params = 0;
    bool on = false;                 // Bit 0.
    uint32_t ssrc = 0;               // Bit 1. On AAL2 its high half counts.
    uint16_t tx_payload_type = 0;    // Bit 2.
    uint32_t timestamp = 0;          // Bit 3.
    DIM_RTP_OPTION_CHANGE options{}; // Bit 4.
    uint32_t rtp_value3 = 0;         // Bit 5.
    uint16_t rx_payload_type = 0;    // Bit 6.
    uint32_t rtp_value4 = 0;         // Bit 7.
    uint16_t rtp_value16 = 0;        // Bit 8.
};

struct DIM_ENCODE_MODIFY
{
    uint16_t valid_params = 0;
    uint16_t coding_type = 0;        // Bit 0. On AAL2 the profile index.
    uint16_t vif = 0;                // Bit 1.
    uint32_t ssrc = 0;               // Bit 2.
    uint16_t tx_payload_type = 0;    // Bit 3.
    uint32_t timestamp = 0;          // Bit 4.
    DIM_RTP_OPTION_CHANGE options{}; // Bit 5.
    uint16_t rate_index = 0;         // Bit 7.
};

struct DIM_DETECTOR_SETTING
{
    DIM_DETECTOR_WORDS words{};
    uint16_t detection = 0;
};

struct DIM_DTMF_RELAY
{
    uint16_t relay_type = 0;
    uint16_t tx_payload_type = DIM_NO_PAYLOAD_TYPE;
    uint16_t rx_payload_type = DIM_NO_PAYLOAD_TYPE;
    uint16_t stream_word = DIM_NO_PAYLOAD_TYPE;
    const DIM_DETECTOR_SETTING* detector = nullptr;
};

struct DIM_TONE_ON
{
    std::span<const DIM_TONE_FREQ> freqs{}; // 1 to 4.
    uint16_t on_ms = 0;
    uint16_t off_ms = 0;
    uint16_t repeat_count = 0; // 0: for ever.
    uint16_t restart_status = 0;
    uint16_t trans_id = 0;
};

struct DIM_DIGITS_GEN
{
    uint16_t dig_type = 0; // 0 stops, 1 dials.
    int16_t level1 = 0;
    int16_t level2 = 0;
    uint16_t dir = 0;
    uint16_t num_cadenced = 0;
    uint16_t on_ms = 0;
    uint16_t off_ms = 0;
    std::span<const uint8_t> digits{};
};

struct DIM_DATA_FRAMING
{
    uint16_t mode = 0; // 0, 3 or 5.
    uint16_t frame_length = 0;
    std::array<uint16_t, 7> words{};
};

struct DIM_CLEAR_DATA
{
    std::array<uint16_t, 7> words{};
    uint16_t hdr_mode = 0; // 0 processed, 1 passed on, 2 none.
    DIM_DATA_FRAMING framing{};
};

// A header that the DSP puts before its packets.
struct DIM_HD_ENCAP
{
    std::array<uint16_t, 19> words{};
    uint16_t header_length = 0; // In bytes; at most 72 are sent.
    std::array<uint16_t, 36> header{};
};

struct DIM_ENCRYPTION_CONTROL
{
    static constexpr uint16_t SETUP = 0;
    static constexpr uint16_t MAC_OFF = 1;

    uint16_t control_type = SETUP;
    uint16_t value = 0; // The setup bits, or the mode.
};

// A text of the caller's identity, or the reason why it is absent.
template <size_t uROOM>
struct DIM_CID_FIELD
{
    bool present = false;
    char reason = 0;
    uint8_t length = 0;
    std::array<uint8_t, uROOM> bytes{};
};

struct DIM_CID_INFO
{
    std::array<uint8_t, 8> date_time{}; // MMDDhhmm.
    DIM_CID_FIELD<27> number{};
    DIM_CID_FIELD<51> name{};
    DIM_CID_FIELD<10> calling_type{};
};

struct DIM_VBD_DATA
{
    enum class EKind
    {
        eCALLER_ID,
        eSINGLE_MESSAGE_WAITING,
        eADSI,
        eRAW,
        eMULTIPLE_MESSAGE_WAITING
    };

    EKind kind = EKind::eCALLER_ID;
    DIM_CID_INFO caller{};
    uint8_t msg_type = 0; // With the bytes, for the other kinds.
    std::span<const uint8_t> bytes{};
};

} // namespace JxTech
