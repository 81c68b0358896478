#pragma once

#include "Dim/Core/Instance.h"

namespace JxTech
{

// The byte offset of the area through which the DSP is booted.
uint32_t GetBootBase(const SDsp& rDsp);

// Gives the DSP a layout manager: with the built-in layout before its firmware runs, then with the firmware's own.
bool dimp_find_and_init_lo_mgr(SDsp& rDsp);

// Reads where the started firmware has its layout, and binds anew.
bool dimp_hpi_startup(SDsp& rDsp);

// False when the DSP has no layout manager, or what is read back differs.
bool WriteDspWords(SDsp& rDsp, uint32_t uOffset, std::span<const uint16_t> words);
bool WriteDspBytes(SDsp& rDsp, uint32_t uOffset, std::span<const uint8_t> bytes);

} // namespace JxTech
