#pragma once

#include <cstdint>

namespace JxTech
{

// What a request answers.
inline constexpr int DIM_OK = 0;
inline constexpr int DIM_ERR_REFUSED = -1; // A bad or missing parameter, or the wrong state.
inline constexpr int DIM_ERR_NO_DSP_INSTANCE = -2;
inline constexpr int DIM_ERR_NO_DSP = -4; // The TCID is not associated, or its DSP does not run.
inline constexpr int DIM_ERR_NOT_ASSOCIATED = -5;
inline constexpr int DIM_ERR_BAD_TCID = -6;
inline constexpr int DIM_ERR_BAD_CODEC = -7;
inline constexpr int DIM_ERR_BAD_ENCAP = -8;
inline constexpr int DIM_ERR_BAD_TRANS_ID = -9;
inline constexpr int DIM_ERR_QUEUE_FULL = -10;
inline constexpr int DIM_ERR_NO_BUFFER = -11;
inline constexpr int DIM_ERR_NOT_SUPPORTED = -13;

// A TCID names one channel of one DSP to its user.
inline constexpr uint16_t DIM_NO_TCID = 0xFFFF;
inline constexpr uint16_t DIM_ALL_TCIDS = 0x7FF0; // For channel_reset2 only.

inline constexpr uint16_t DIM_NO_PROC = 0xFFFF;

// How a channel's packets are wrapped.
inline constexpr uint16_t DIM_ENCAP_RTP = 3;
inline constexpr uint16_t DIM_ENCAP_UDP = 4; // T.38.
inline constexpr uint16_t DIM_ENCAP_AAL2 = 5;
inline constexpr uint16_t DIM_ENCAP_AAL1 = 7;
inline constexpr uint16_t DIM_FAX_ENCAP_RTP = 8;

// The bits of a transaction's state.
inline constexpr uint16_t DIM_TRANS_ACK = 0x01;
inline constexpr uint16_t DIM_TRANS_DONE = 0x02;
inline constexpr uint16_t DIM_TRANS_COMMIT = 0x04;
inline constexpr uint16_t DIM_TRANS_CLOSE = 0x08;
inline constexpr uint16_t DIM_TRANS_TIMEOUT = 0x10;
inline constexpr uint16_t DIM_TRANS_ERROR = 0x20;

// The options of the debug command "dim opt".
inline constexpr uint32_t DIM_OPT_NO_RESET = 0x1;
inline constexpr uint32_t DIM_OPT_DNLD_TIMEOUT_DISABLE = 0x8;
inline constexpr uint32_t DIM_OPT_DNLD_EMULATOR = 0x10;
inline constexpr uint32_t DIM_OPT_NO_STATUS = 0x20;
inline constexpr uint32_t DIM_OPT_DNLD_VERIFY = 0x40;
inline constexpr uint32_t DIM_OPT_INIT_DSP_MEM = 0x80;
inline constexpr uint32_t DIM_OPT_DUMMY_BLK_ACCESS = 0x100;
inline constexpr uint32_t DIM_OPT_DIAG_MODE = 0x200;
inline constexpr uint32_t DIM_OPT_SEND_SIMPLE_MSGS = 0x400;
inline constexpr uint32_t DIM_OPT_NO_DNLD_CHKSUM = 0x800;
inline constexpr uint32_t DIM_OPT_SPY_FULL_MSG = 0x1000;
inline constexpr uint32_t DIM_OPT_ERROR_IND_FATAL = 0x2000;
inline constexpr uint32_t DIM_OPT_CLEAR_HW_WORD_25 = 0x10000;
inline constexpr uint32_t DIM_OPT_SURVIVE_HPI_ERROR_15 = 0x20000;

} // namespace JxTech
