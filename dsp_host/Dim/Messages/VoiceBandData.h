#pragma once

// Caller identity and its like. A message of a DSP holds only a fragment, so the channel keeps what is being sent and
// collects what is being heard.

#include "Dim/Messages/Delivery.h"

namespace JxTech
{

inline constexpr size_t uCALLER_ID_CTRL_WORDS = 59;
inline constexpr size_t uCALLER_ID_FIRST_DATA_WORD = 5;
inline constexpr size_t uMAX_VBD_BYTES = 1022;

// What the DSP says it takes in one message, as far as a message holds it.
size_t GetLargestFragment(const SDsp& rDsp);

// Any thread, as the next two. The channel keeps a copy of the payload; answers DIM_OK or why not.
int BeginVbdGeneration(SChannel& rChannel, uint16_t uMessageType, std::optional<std::span<const uint8_t>> payload);
void BeginVbdDetection(SChannel& rChannel);
void dimp_reset_vbd_info(SChannel& rChannel);

void dimp_proc_caller_id_result(const SDelivery& rst);

} // namespace JxTech
