#pragma once

#include "Csb/CSubProcess.h"

namespace JxTech
{

// A program that runs to its end while the caller waits: CSynchronousCommand("/sbin/ip", {"link", "show"}).Execute()
class CSynchronousCommand : public CSubProcess
{
public:
    // An absolute path, or a name that is looked for beside this program and then along PATH.
    explicit CSynchronousCommand(const char* pszProgram, const CVector<CString>& rvecArguments = {});

    // The file that takes the program's standard output, from its beginning.
    void SetOutput(const CString& rstrPath) { m_stStart.m_strOutput = rstrPath; }
    void DiscardOutput(); // Its standard error too.

    // Tells whether the program has run; GetWaitStatus how it has ended, for WIFEXITED and WEXITSTATUS.
    JxResult Execute();
    int GetWaitStatus() const { return m_nWaitStatus; }

    // Executes it: true when it has ended with the exit code 0, and not by a signal.
    bool Succeeds() { return JxSucceeded(Execute()) && m_nWaitStatus == 0; }
    CString GetCommandLine() const; // For traces.

private:
    int m_nWaitStatus = 0;
};

} // namespace JxTech
