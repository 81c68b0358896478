#pragma once

#include "Cap/CString.h"

namespace JxTech
{

class CMp3Validator
{
public:
    // Whether the file is MPEG-2.5 Layer III, 8000 Hz, one channel, as far as its first frame headers tell.
    static bool Validate8KhzMono(const CString& rstrPath);
};

} // namespace JxTech
