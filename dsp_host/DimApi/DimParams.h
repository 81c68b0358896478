#pragma once

// What the channel requests take. A field counts only while the bit that is named beside it is set in valid_params.
// A request has copied all it needs when it returns. Words without a name mean something to the firmware alone.

#include "DimApi/DimCodes.h"
#include "DimApi/DimSecurity.h"

#include <array>
#include <span>

namespace JxTech
{

struct DIM_TONE_FREQ
{
    uint16_t freq = 0; // Hz.
    int16_t level = 0; // Tenths of a dBm, -800 to 30.
};

// Without frequencies it ends the tone.
struct DIM_TONE_GEN
{
    static constexpr uint32_t FN_ID = 0xA0001;

    uint16_t action = 0;
    uint16_t instance = 0;
    uint16_t direction = 0;                 // Bit 0 toward the line, bit 1 toward the network.
    std::span<const DIM_TONE_FREQ> freqs{}; // At most 4.
    std::span<const uint16_t> cadence{};    // At most 16.
};

struct DIM_DIGIT_REQ
{
    static constexpr uint32_t FN_ID = 0xA0002;
    static constexpr uint16_t STOP = 0xFFFF;

    uint16_t action = 0;
    uint16_t dig_type = 0;
    uint16_t dir = 0;
    int16_t level1 = 0; // Tenths of a dBm.
    int16_t level2 = 0;
    std::array<uint16_t, 3> timing{}; // On and off in ms, and a third.
    std::array<uint16_t, 7> extra_tone{};
    std::span<const uint8_t> digits{}; // At most 30 codes.
};

struct DIM_VOICE_NOTIFY
{
    static constexpr uint32_t FN_ID = 0xA0003;
};

// One packet that the DSP sends to the network on the host's behalf: a telephone event, say.
struct DIM_P2P_MSG
{
    static constexpr uint32_t FN_ID = 0xA0004;

    uint16_t layer = 0;   // The channel's encapsulation.
    uint16_t control = 0; // Bit 15: without the header words.
    uint16_t event_space = 0;
    uint16_t word_c = 0;
    std::array<uint16_t, 3> header{};
    uint16_t word_g = 0;
    std::span<const uint8_t> payload{};
};

struct DIM_PATTERN_GEN
{
    static constexpr uint32_t FN_ID = 0xA0005;

    uint16_t valid_params = 0;
    bool on = false;      // Bit 0.
    uint16_t pattern = 0; // Bit 1.
};

struct DIM_PCM_PATTERN_DETECT
{
    static constexpr uint32_t FN_ID = 0xA0006;

    uint16_t valid_params = 0;
    uint32_t value = 0;  // Bit 0.
    uint16_t value2 = 0; // Bit 1.
    uint16_t value3 = 0; // Bit 2.
};

struct DIM_CONNECTION
{
    uint16_t word = 0;
    uint16_t src_tcid = DIM_NO_TCID;
    uint16_t dest_tcid = DIM_NO_TCID;
};

struct DIM_CONN_REQ
{
    static constexpr uint32_t FN_ID = 0xA0007;

    std::span<const DIM_CONNECTION> connections{};
};

// Each value counts where its mask has bits.
struct DIM_CHANNEL_STATE
{
    static constexpr uint32_t FN_ID = 0xA0103;

    uint16_t to_net_mask = 0;
    uint16_t to_net = 0;
    uint16_t to_line_mask = 0;
    uint16_t to_line = 0;
};

struct DIM_CHANNEL_RESET
{
    static constexpr uint32_t FN_ID = 0xA0008;

    uint32_t word_a = 0;
    uint32_t word_b = 0;
    const DIM_CHANNEL_STATE* channel_state = nullptr;
};

// The automatic continuity test.
struct DIM_AUTO_COT
{
    static constexpr uint32_t FN_ID = 0xA0009;

    uint16_t actions = 0;
    uint16_t direction = 0;
    std::array<uint16_t, 2> durations_ms{};
    std::array<uint16_t, 3> words{};
};

// Voice-band data: caller identity and message waiting.
struct DIM_VBD_REQ
{
    static constexpr uint32_t FN_ID = 0xA000A;
    static constexpr uint16_t GENERATE = 1;
    static constexpr uint16_t DETECT = 2;
    static constexpr uint16_t DEACTIVATE = 3;

    uint8_t std_type = 0; // 1 Bell, 2 NTT, 3 ETSI, 4, 5, 7.
    uint16_t action = 0;
    uint16_t valid_params = 0;
    uint16_t word_a = 0;  // Bit 0.
    int16_t level = 0;    // Bit 1. In dBm, -63 to 0, to generate; passed as it is to detect.
    bool on_hook = false; // Bit 2.
    uint16_t options = 0; // Bit 3. To generate, its bit 0 says that the message below is there; to detect, a word.
    uint16_t msg_type = 0;
    std::span<const uint8_t> payload{};
};

struct DIM_GAIN
{
    static constexpr uint32_t FN_ID = 0xA0101;

    uint16_t valid_params = 0;
    int16_t gain0 = 0;
    int16_t gain1 = 0;
    std::array<uint16_t, 5> words{};
};

struct DIM_LINE_EC
{
    uint16_t valid_params = 0;
    uint16_t tail_len = 0; // Bit 0. In ms.
    int16_t nlp_fix = 0;   // Bit 1.
    uint16_t control = 0;  // Bit 2.
    uint16_t control2 = 0; // Bit 2.
    uint16_t word6 = 0;    // Bit 3.
    int16_t cn_config = 0; // Bit 4.
    uint16_t word8 = 0;    // Bit 5.
};

using DIM_ACOUSTIC_EC = std::array<uint16_t, 21>; // Word 0 holds the valid bits.

struct DIM_EC_CONFIG
{
    static constexpr uint32_t FN_ID = 0xA0102;
    static constexpr uint16_t LINE = 1;
    static constexpr uint16_t ACOUSTIC = 2;

    uint16_t type = 0;
    uint16_t usage = 0; // Which of the two blocks counts; 0 none.
    DIM_LINE_EC line{};
    DIM_ACOUSTIC_EC acoustic{};
};

// One element of a generic request: any of the structures above that has an FN_ID.
struct DIM_GEN_ELEMENT
{
    template <class TParams>
    constexpr explicit DIM_GEN_ELEMENT(const TParams* pParams) : fn_id(TParams::FN_ID), params(pParams)
    {
    }
    constexpr DIM_GEN_ELEMENT(uint32_t uFnId, const void* pParams) : fn_id(uFnId), params(pParams) {}

    uint32_t fn_id;
    const void* params;
};

struct DIM_STAT_REQ
{
    uint32_t mask = 0; // Bit N asks for the statistics with the id N.
    bool reset = false;
};

struct DIM_TDM_CONFIG
{
    uint16_t valid_params = 0;
    uint16_t rx_timeslot = 0;    // Bit 0.
    uint16_t tx_timeslot = 0;    // Bit 1.
    uint16_t replicate_tcid = 0; // Bit 2.
    uint16_t word_h = 0;         // Bit 3.
    uint16_t companding = 0;     // Bit 4. 0 A-law, 1 mu-law, 2 linear.
};

struct DIM_ENCAP_CONFIG
{
    uint16_t valid_params = 0;
    uint16_t encap = 0; // Bit 0.

    // RTP
    uint32_t ssrc = 0;      // Bit 1.
    uint32_t timestamp = 0; // Bit 2.
    uint32_t value3 = 0;    // Bit 3.
    uint32_t value4 = 0;    // Bit 4.
    uint16_t value16 = 0;   // Bit 5.
    uint8_t options = 0;    // Bit 6.
    uint16_t seq_num = 0;   // Bit 7.

    // AAL2
    uint16_t aal2_value = 0; // Bit 1.

    // AAL1
    uint16_t cell_fill = 0;       // Bit 1.
    uint32_t net_coding_type = 0; // Bit 2.
};

struct DIM_VOICE_PROFILE
{
    uint32_t coding_type = 0;
    uint16_t payload_type = 0; // 128: none.
    uint16_t vif = 0;          // The bits of voice in one packet.
    uint8_t codec_profile = 0;

    bool operator==(const DIM_VOICE_PROFILE&) const = default;
};

struct DIM_PAYLOAD_PROFILE
{
    bool filter = false;
    uint8_t first_payload_type = 0;
    uint8_t filter_num_types = 0;
    uint8_t first_nse_subtype = 0;
    uint8_t num_types = 0;
    uint8_t route = 0;

    bool operator==(const DIM_PAYLOAD_PROFILE&) const = default;
};

using DIM_CODEC_PROFILE = std::array<uint16_t, 3>;

struct DIM_AAL2_ENTRY
{
    uint32_t coding_type = 0;
    uint8_t length = 0;
    uint16_t period = 0;
};

struct DIM_AAL2_PROFILE
{
    uint8_t num_entries = 0;
    uint8_t tx_index = 0;
    uint8_t rx_index = 0;
    std::array<DIM_AAL2_ENTRY, 17> entries{};
};

// Which payload type is which codec.
struct DIM_PROFILE
{
    uint16_t encap = 0;
    uint16_t pktViolFilter = 0;
    uint32_t pktViolThrottle = 0; // In bits.
    uint32_t hostPktThrottle = 0; // In bits.
    uint8_t num_vp = 0;
    uint8_t initTxCodec = 0;
    uint8_t initRxCodec = 0;
    std::array<DIM_VOICE_PROFILE, 17> vp{};
    uint8_t num_pp = 0;
    std::array<DIM_PAYLOAD_PROFILE, 16> pp{};
    uint8_t num_cp = 0;
    std::array<DIM_CODEC_PROFILE, 5> cp{};
    DIM_AAL2_PROFILE aal2{};
};

struct DIM_P2P_RX_STREAM
{
    uint8_t flags = 0;
    uint32_t size_bits = 0;
    uint8_t option = 0;
    uint32_t value = 0;
};

struct DIM_P2P_RX_CONFIG
{
    uint16_t encap = 0;
    uint16_t valid_params = 0; // Bit N: stream N.
    std::array<DIM_P2P_RX_STREAM, 4> streams{};
};

struct DIM_P2P_TX_GROUP
{
    uint16_t initial_packets = 0;
    uint16_t word2 = 0;
    uint16_t interval_ms = 0;
    uint32_t ssrc = 0;
    uint8_t payload_type = 0;
};

struct DIM_P2P_TX_CONFIG
{
    uint16_t valid_params = 0; // Bit N: group N. Group 2 sends the digits.
    std::array<DIM_P2P_TX_GROUP, 4> groups{};
};

// In this and the other collections of parts, null leaves the part out.
struct DIM_CHANNEL_CONFIG
{
    const DIM_CHANNEL_STATE* channel_state = nullptr;
    const DIM_TDM_CONFIG* tdm = nullptr;
    const DIM_ENCAP_CONFIG* encap = nullptr;
    const DIM_PROFILE* profile = nullptr;
    const DIM_P2P_RX_CONFIG* p2p_rx = nullptr;
    const DIM_P2P_TX_CONFIG* p2p_tx = nullptr;
    const DIM_GAIN* gain = nullptr;
    const DIM_SECURITY_CONFIG* security = nullptr;
};

struct DIM_ENCODE_CONFIG
{
    static constexpr uint16_t PROFILE_INDEX = 0;
    static constexpr uint16_t VOICE_CODER = 1;
    static constexpr uint16_t BAUD_RATE = 2;
    static constexpr uint16_t RATE_INDEX = 3;
    static constexpr uint16_t CODEC_OPTIONS = 4;

    uint16_t valid_params = 0;
    uint16_t type = 0;
    uint8_t profile_index = 0;        // PROFILE_INDEX, bit 0.
    uint16_t coding_type = 0;         // VOICE_CODER, bit 0.
    uint8_t payload_type = 0;         // VOICE_CODER, bit 1.
    uint16_t vif = 0;                 // VOICE_CODER, bit 2. The bits of voice in one packet.
    uint16_t rate = 0;                // BAUD_RATE and RATE_INDEX, bit 0.
    std::array<uint8_t, 3> options{}; // CODEC_OPTIONS, bits 0 to 2.
};

using DIM_DETECTOR_WORDS = std::array<int16_t, 5>;

struct DIM_DIGIT_DETECT
{
    uint16_t valid_params = 0;
    uint16_t detection = 0;        // Bit 0. 0 DTMF, 1 MF R1, 2 and 3 R2.
    uint16_t actions = 0;          // Bit 1. 1 tell the host, 2 send as events, 4 keep out of the voice.
    uint16_t direction = 0;        // Bit 2.
    DIM_DETECTOR_WORDS detector{}; // Bit 3.
    uint16_t word_x = 0;           // Bit 4.
    uint16_t word_y = 0;           // Bit 5.
    uint16_t word_z = 0;           // Bit 6.
    uint16_t profile_index = 0;    // Bit 7.
    uint16_t word_u = 0;           // Bit 8.
    uint16_t word_v = 0;           // Bit 9. The rise-time criterion.
};

// Three forms: silence detection while `enable` has the bit SILENCE; else with valid bit 1 the single tone that is the
// lowest bit of `tones`, off when `enable` is 0; else all of `tones`, each on or off by its bit in `enable`.
struct DIM_TONE_DETECT
{
    static constexpr uint32_t SILENCE = 1u << 24;

    uint16_t valid_params = 0;
    uint32_t tones = 0;
    uint32_t enable = 0;
    uint32_t word_d = 0;
    uint16_t direction = 0;           // Bit 0.
    DIM_DETECTOR_WORDS single_tone{}; // Bit 1. For silence: the threshold and the time in ms.
    uint32_t word_e = 0;              // Bit 2.
    uint16_t word_f = 0;              // Bit 3.
};

struct DIM_VOICE_PLAYOUT
{
    uint16_t valid_params = 0;
    uint16_t vp_min_delay = 0;    // Bit 0. In ms.
    uint16_t vp_nom_delay = 0;    // Bit 1.
    uint16_t vp_max_delay = 0;    // Bit 2.
    uint16_t playout_type = 0;    // Bit 3. 0 fixed, 1 adapts in silence, 2 adapts at once.
    uint16_t plc_type = 0;        // Bit 4.
    int16_t idle_noise_level = 0; // Bit 5. In hundredths of a dB.
    uint16_t word_p5 = 0;         // Bit 6.
    uint16_t vp_noise_type = 0;   // Bit 7. 0 adaptive, 1 fixed.
    uint16_t word_p6 = 0;         // Bit 8.
};

struct DIM_VAD
{
    uint16_t valid_params = 0;
    uint16_t mode = 0;      // Bit 0.
    uint16_t threshold = 0; // Bit 1.
    uint16_t word3 = 0;     // Bit 2.
    uint16_t noise1 = 0;    // Bit 3.
    uint16_t sid1 = 0;      // Bit 4.
    uint16_t sid2 = 0;      // Bit 5.
    uint16_t noise2 = 0;    // Bit 6.
};

struct DIM_RESAMPLER
{
    uint16_t valid_params = 0;
    bool on = false; // Bit 0.
};

// For the DC offset removal and for the signal limiter.
struct DIM_MODE_CONFIG
{
    uint16_t valid_params = 0;
    uint16_t mode = 0; // Bit 0.
};

struct DIM_VQM_CONTROL
{
    uint16_t valid_params = 0;
    uint32_t word1 = 0;
    uint16_t word2 = 0;
};

struct DIM_VOICE_CONFIG
{
    const DIM_ENCAP_CONFIG* encap = nullptr;
    const DIM_ENCODE_CONFIG* encode = nullptr;
    const DIM_EC_CONFIG* echo_canceller = nullptr;
    const DIM_DIGIT_DETECT* digit_detect = nullptr;
    const DIM_TONE_DETECT* tone_detect = nullptr;
    const DIM_VOICE_PLAYOUT* playout = nullptr;
    const DIM_VAD* vad = nullptr;
    const DIM_RESAMPLER* resampler = nullptr;
    const DIM_CHANNEL_STATE* channel_state = nullptr;
    const DIM_MODE_CONFIG* dc_offset = nullptr;
    const DIM_VQM_CONTROL* vqm = nullptr;
    const DIM_MODE_CONFIG* signal_limiter = nullptr;
};

struct DIM_FAX_RELAY_PARAMS
{
    uint8_t max_rate = 0; // In hundreds of bit/s.
    uint16_t r1 = 0;
    uint8_t r2 = 0;
    int16_t m1 = 0;
    uint16_t m2 = 0;
    uint16_t r3 = 0;
    uint16_t r4 = 0;
    std::array<uint16_t, 8> r5_to_r12{};
    uint16_t options = 0;
    bool k1 = false;
    bool k2 = false;
    uint16_t r13 = 0;
    uint16_t r14 = 0;
    uint16_t r15 = 0;
};

struct DIM_FAX_RELAY_MODE
{
    const DIM_ENCAP_CONFIG* encap = nullptr;
    const DIM_FAX_RELAY_PARAMS* params = nullptr;
    const DIM_CHANNEL_STATE* channel_state = nullptr;
};

struct DIM_ALARM
{
    const DIM_CHANNEL_STATE* channel_state = nullptr;
    const DIM_PATTERN_GEN* pattern_gen = nullptr;
    const DIM_VOICE_NOTIFY* voice_notify = nullptr;
    const DIM_P2P_MSG* p2p_msg = nullptr;
};

struct DIM_CALL_PROG_MODE
{
    const DIM_STAT_REQ* stat_req = nullptr;
    const DIM_DIGIT_DETECT* digit_detect = nullptr;
};

struct DIM_DIAG_TRACE_CONFIG
{
    uint16_t valid_params = 0;
    uint16_t mask = 0;        // Bit 0. The streams to change.
    uint16_t stream_type = 0; // Bit 0. 1 samples from the line, 2 toward it, 0x10 the channel's messages.
};

struct DIM_LOOPBACK_CONFIG
{
    uint16_t valid_params = 0; // Bit 0 must be set.
    uint16_t selection = 0;    // Bits 0 and 1 the two PCM loops, 2 the receive loop, 3 the send loop.
    uint16_t enable = 0;
    uint16_t flags = 0;
};

// One side of a bit-error-rate test. Its five valid bits follow each other in this order.
struct DIM_BERT_SIDE
{
    uint16_t upper_thresh = 0;
    uint16_t lower_thresh = 0;
    uint16_t bits_per_sample = 0;
    uint16_t test_pattern = 0;
    uint16_t value = 0;
};

struct DIM_BERT_MODE
{
    uint16_t valid_params = 0;
    uint16_t word1 = 0;     // Bit 0.
    uint16_t word2 = 0;     // Bit 2.
    uint16_t word3 = 0;     // Bit 3.
    uint16_t direction = 0; // Bit 1.
    DIM_BERT_SIDE tdm{};    // Bits 4 to 8.
    DIM_BERT_SIDE net{};    // Bits 9 to 13.
};

struct DIM_BERT_PARAMS
{
    const DIM_BERT_MODE* mode = nullptr;
    const DIM_VOICE_PLAYOUT* playout = nullptr;
};

} // namespace JxTech
