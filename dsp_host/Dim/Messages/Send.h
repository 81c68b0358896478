#pragma once

// Writes messages into a DSP's host port. For the poll.

#include "Dim/Core/Instance.h"

namespace JxTech
{

// Writes as much as the budget and the DSP's room allow; a compound goes in pieces. True when all is written, false
// when it must be offered again, or the DSP has had no room for so long that it was taken down.
bool dimp_ctl_msg_to_dsp(SDsp& rRoute, SHostMessage& rMessage, int& rnBudget);

// Past the queues, for a DSP that does not take requests just now.
bool WriteMessageAtOnce(SDsp& rDsp, uint16_t uId, std::span<const uint16_t> words);

} // namespace JxTech
