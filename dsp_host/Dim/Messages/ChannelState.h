#pragma once

// How a channel's record follows the messages that go to it.

#include "Dim/Core/Instance.h"

namespace JxTech
{

// Before it is queued, on the requester's thread and without the kit's lock: what later requests and packets rely on.
void dimp_pre_process_ctl_msg_to_dsp(SChannel& rChannel, const SMessageView& rstMessage);

// The rest is for the poll.

void FollowWrittenMessage(SChannel& rChannel, uint16_t uMessageId);
void FollowOpened(SChannel& rChannel);
void FollowClosed(SChannel& rChannel);

// Its opening was asked for, and the DSP has not acknowledged it yet.
bool AwaitsOpening(const SChannel& rChannel);

// A channel whose opening or closing is not acknowledged in time has failed.
void dim_general_ack_timer(uint16_t uElapsedMs);

} // namespace JxTech
