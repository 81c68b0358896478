#pragma once

// What each message of a DSP means. For the poll.

#include "Dim/Messages/Delivery.h"

namespace JxTech
{

void dimp_process_ctrl_msg_from_dsp(SDsp& rDsp, const SMessageView& rstMessage);

// For the messages of a channel that has a TCID. False when the message is not theirs.
bool ReportEvent(const SDelivery& rst);
bool ReportStatistics(const SDelivery& rst);

void dim_report_channel_exception2(const SDelivery& rst, const DIM_CHANNEL_ERROR& rstError);

} // namespace JxTech
