#pragma once

#include "Cap/CString.h"

#include <string>

namespace JxTech
{

// Gives a file a new content in one step: whatever happens meanwhile, the file is the old one or the new one, whole.
// Nobody but the system's own user may read it.
//
// Until it is whole, the new one is the file rstrArrival of the same file system, or lies beside the old one.
JxResult ReplaceFile(const CString& rstrPath, std::string_view content, const CString& rstrArrival = {});

// False when there is none, it cannot be read, or it is larger.
bool ReadWholeFile(const CString& rstrPath, std::string& rstrContent, size_t uMaxSize = 64 * 1024 * 1024);

} // namespace JxTech
