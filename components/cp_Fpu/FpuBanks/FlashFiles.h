#pragma once

#include "Basic/Result.h"

#include <string>

namespace JxTech
{

// Paths are as the system names them.

bool IsOnFlash(const std::string& rstrPath);
bool MakeFolderTree(const std::string& rstrFolder);
void RemoveTree(const std::string& rstrPath);

// In one step, and for the system's own user alone: these files are run with its rights, or hold a server's password.
JxResult WritePrivateFile(const std::string& rstrPath, std::string_view content);

} // namespace JxTech
