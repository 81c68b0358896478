#pragma once

// Whether a DSP runs, and its end.

#include "Dim/Core/Power.h"

namespace JxTech
{

// What the host's dsp_failure and a channel's failure report are told.
inline constexpr int nFAILURE_TIMEOUT = -1;
inline constexpr int nFAILURE_DSP_WENT_DOWN = -2;
inline constexpr int nFAILURE_NO_BOOT_IMAGE = -3;
inline constexpr int nFAILURE_NO_IMAGE = -4;
inline constexpr int nFAILURE_BAD_BOOT_IMAGE = -5;
inline constexpr int nFAILURE_IMAGE_STILL_OPEN = -6;
inline constexpr int nFAILURE_BAD_HW_CONFIG = -7;
inline constexpr int nFAILURE_NOT_SERVED = -9;
inline constexpr int nFAILURE_NO_ACKNOWLEDGEMENT = -12;
inline constexpr int nFAILURE_BAD_PARENT = -13;
inline constexpr int nFAILURE_WRITE = -16;
inline constexpr int nFAILURE_STATUS_PATTERN = -19;
inline constexpr int nFAILURE_RESET_REQUEST = -20;
inline constexpr int nFAILURE_BAD_COMPANDING = -21;
inline constexpr int nFAILURE_DOWNLOAD = 1;
inline constexpr int nFAILURE_MEMORY_TEST = 2;
inline constexpr int nFAILURE_SOFTWARE = 3;
inline constexpr int nFAILURE_DETECTED = 7;

bool dimp_dsp_downloaded(const SDsp& rDsp);

// Takes the channel's TCID away, with all that waits for it. With a reason its user is told. Any thread, without the
// kit's lock.
void dimp_clean_channel(SChannel& rChannel, int nReason);

// The rest is for the poll.

bool dimp_dsp_ready(SDsp& rDsp, EWake eWake);

// Leaves it unconfigured and without TCIDs until its next download.
void dimp_bring_dsp_down(SDsp& rDsp, int nReason);

void ReportDspFailure(uint16_t uDsp, int nReason);
void dimp_display_dsp_alarm(uint16_t uDsp, std::string_view strReason);

} // namespace JxTech
