#pragma once

// Boots one DSP, a step in each poll. The DSP says in a status word what it is ready for; the host clears the word when
// it has done that.
//
//   INIT_DNLD           the boot loader is copied and started
//   BOOTLOAD_COMPLETE   waits until it runs
//   DNLD_CORE_PKT       feeds it the image, block by block
//   WAIT_CORE_COMPLETE  waits until it has the last
//   WAIT_CONFIG         waits until the firmware has laid out its buffers
//   WAIT_RESTART_IND    waits for its first message, which is answered with the hardware configuration
//   WAIT_READY_IND      waits for its second

#include "Dim/Core/Instance.h"

namespace JxTech
{

bool HasBootLoader(const SDsp& rDsp);

void dimp_c549_download_dsp_image(SDsp& rDsp);
void dimp_c549_downloader(SDsp& rDsp);

void dimp_download_goto(SDsp& rDsp, EDownloadState eState);
void dimp_set_boot_status(SDsp& rDsp, uint16_t uStatus);

// Takes the DSP down.
void dimp_process_dnld_failure(SDsp& rDsp, int nReason);

} // namespace JxTech
