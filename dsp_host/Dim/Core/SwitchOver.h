#pragma once

// When a packet of another codec may be taken as the peer's wish to switch over: not in the first moments of a call,
// while stray packets of an earlier one may come, and not again at once. Any thread.

#include "Dim/Core/Instance.h"

namespace JxTech
{

void dimp_swo_init_state(SChannel& rChannel);
void dimp_swo_clean_state(SChannel& rChannel);
void dimp_swo_count_packet(SChannel& rChannel);

// A packet fitted no profile. Answers whether to suggest a switch-over, or nothing when it is not to be reported.
std::optional<bool> dimp_swo_on_violation(SChannel& rChannel, bool bOtherCodec);

// Once in 200 ms.
void dimp_swo_poll_timer_state();

} // namespace JxTech
