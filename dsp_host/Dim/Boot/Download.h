#pragma once

// Requests for an image wait their turn, start a boot, and are answered when the firmware is ready. For the poll.

#include "Dim/Core/Instance.h"

namespace JxTech
{

void dimp_proc_download_request(const SDownloadRequest& rstRequest);

// Starts as many as may run at once.
void dimp_process_dnld_list();

// Takes one step of each that runs; false when none does.
bool dimp_check_download();

// Whether the DSP is being loaded and has come far enough to send messages, and to send this one.
bool dimp_check_dnld_state(const SDsp& rDsp);
bool dimp_check_msg_dnld_state(const SDsp& rDsp, uint16_t uMessageId);

void dimp_proc_restart_indication(SDsp& rDsp, const SMessageView& rstMessage);
void dimp_proc_ready_ind(SDsp& rDsp);
void dimp_proc_error_ind(SDsp& rDsp);
void dimp_proc_download_result(SDsp& rDsp, const SMessageView& rstMessage);

// The DSP goes down: it has no image, and nobody is answered.
void ForgetDownload(SDsp& rDsp);

} // namespace JxTech
