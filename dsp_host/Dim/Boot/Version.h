#pragma once

#include "Dim/Core/Instance.h"

namespace JxTech
{

// Keeps what a started firmware says of itself, traces it, and makes the DSP's version text of it.
void SetFirmwareInfo(SDsp& rDsp, const SInfoPage& rstInfo);

void SetVersionText(SDsp& rDsp, std::string_view strText);

} // namespace JxTech
