#pragma once

#include "Csb/CSubProcess.h"

namespace JxTech
{

// A program that runs in the background until it is stopped. Start and Stop make the caller wait, for seconds at worst.
//
// It outlives the object: a later one finds it by TryToAttach.
class CDaemon : public CSubProcess
{
public:
    // Looked for beside this program, then in the folder.
    CDaemon(const char* pszProgram, const CString& rstrFolder);
    ~CDaemon() { ReapChild(); }

    // Where the daemon writes its process id; a mere file name lies in "/var/run". Start then waits for the right id
    // there, and Stop for the file to go.
    void SetPidFile(const char* pszPath);

    // The arguments are added to those of before, and stay.
    JxResult Start(const CVector<CString>& rvecArguments = {});

    // Takes over a daemon of the same program that runs already, on request only one with these arguments.
    JxResult TryToAttach(bool& rbAttached, bool bCheckArguments);

    bool IsAlive();

    // Asks it to end, and kills it when it does not.
    JxResult Stop();

private:
    bool ReapChild(); // Whether the process is a child that has ended, just now.
    bool WaitForEnd(uint64_t uTimeoutMs);
    JxResult WaitForPidFile();
    bool IsWanted(int nPid, bool bCheckArguments); // Fails for good when the program itself cannot be resolved.

    const CString m_strName;
    CString m_strPidFile;    // Empty: none.
    bool m_bStarted = false; // Or attached, and not stopped since. It may have ended by itself.
};

} // namespace JxTech
