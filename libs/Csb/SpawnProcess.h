#pragma once

#include "Cap/CString.h"
#include "Cap/CVector.h"

namespace JxTech
{

// A program to start, without any shell.
struct SProcessStart
{
    CString m_strProgram;              // A path that can be opened, or a name to search along PATH.
    CVector<CString> m_vecArguments;   // The first is the program's name.
    CVector<CString> m_vecEnvironment; // "NAME=value"; empty: that of this process.
    CString m_strFolder;               // Where it runs; empty: where this process does.
    CString m_strOutput;               // The file that its standard output goes to; empty: that of this process.
    bool m_bNewSession = false;        // It leads a session and a process group of its own.
    bool m_bErrorsToOutput = false;    // Its standard error goes where its standard output does.
};

// Starts the program and answers its process id, or -1 with errno, also when it cannot be executed. It inherits no
// other descriptor than the three standard ones, and no blocked signal.
int SpawnProcess(const SProcessStart& rstStart);

// The last part of a path.
std::string_view BaseName(std::string_view path);

} // namespace JxTech
