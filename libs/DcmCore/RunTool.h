#pragma once

#include "Cap/CString.h"
#include "Cap/CVector.h"

namespace JxTech
{

// Runs one of the system's programs, found along PATH, to its end. A failure is traced.
void RunTool(const char* pszProgram, const CVector<CString>& rvecArguments);

} // namespace JxTech
