#pragma once

// A DSP without calls is powered down, and one with a single call runs at half its clock, where the configuration asks
// for it. For the poll.

#include "Dim/Core/Instance.h"

namespace JxTech
{

enum class EWake
{
    eLET_SLEEP,
    eWAKE
};

void dimp_reset_power_manage_params(SDsp& rDsp);

// Any thread: a channel is about to open.
void dimp_force_power_manage_check(SDsp& rDsp);

// False when the DSP had to be woken or changed first.
bool dimp_dsp_ready_power_check(SDsp& rDsp, EWake eWake);

void dimp_check_power_down(uint16_t uElapsedMs);

} // namespace JxTech
