#pragma once

// How often the host must poll, which follows from what the channels carry. Any thread, without the kit's lock: the
// host is told from here.

#include "Dim/Core/Instance.h"

namespace JxTech
{

uint16_t GetRestingPollPeriod();

// Forgets what the DSP and its channels have asked for, without telling the host.
void dimp_dsp_reset_poll_period(SDsp& rDsp);

void dimp_dsp_set_poll_period(SDsp& rDsp, uint16_t uMs);
void dimp_set_poll_period(uint16_t uMs);

void dimp_update_poll_info_assoc_state(SChannel& rChannel);

// For a message that sets the channel's mode; nothing for any other.
void dimp_update_poll_info(SChannel& rChannel, uint16_t uMessageId);

} // namespace JxTech
