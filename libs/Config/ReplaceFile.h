#pragma once

#include "Cap/CString.h"

#include <string>

namespace JxTech
{

// Gives a file a new content in one step: whatever happens meanwhile, the file is the old one or the new one, whole.
// Nobody but the system's own user may read it.
JxResult ReplaceFile(const CString& rstrPath, std::string_view content);

// False when there is none, it cannot be read, or it is larger.
bool ReadWholeFile(const CString& rstrPath, std::string& rstrContent, size_t uMaxSize = 64 * 1024 * 1024);

} // namespace JxTech
