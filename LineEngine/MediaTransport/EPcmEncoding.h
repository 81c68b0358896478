#pragma once

#include <cstdint>

namespace JxTech
{

// The companding of the samples between a line and its DSP channel.
enum EPcmEncoding : uint32_t
{
    ePCM_ENCODING_LINEAR = 0,
    ePCM_ENCODING_ULAW = 1,
    ePCM_ENCODING_ALAW = 2
};

} // namespace JxTech
