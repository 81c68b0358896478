#pragma once

#include "Csb/SpawnProcess.h"

#include <source_location>

namespace JxTech
{

inline constexpr JxResult resFE_PROCESS_NO_INFORMATION{0x8000840C}; // "/proc" cannot be read.
inline constexpr JxResult resFE_PROCESS_NOT_CREATED{0x8000840D};
inline constexpr JxResult resFE_PROCESS_NOT_EXECUTED{0x8000840E};
inline constexpr JxResult resFE_DAEMON_NO_PID_FILE{0x8000840F}; // In time.
inline constexpr JxResult resFE_DAEMON_OTHER_PID{0x80008410};   // Its PID file names another process.
inline constexpr JxResult resFE_DAEMON_PID_FILE_STAYS{0x80008411};
inline constexpr JxResult resFE_DAEMON_NO_REAL_PATH{0x80008412};
inline constexpr JxResult resFE_MODULE_NOT_LOADED{0x80008413};
inline constexpr JxResult resFE_MODULE_NOT_UNLOADED{0x80008414};
inline constexpr JxResult resFE_DAEMON_UNKNOWN{0x80008415}; // There is none to stop.
inline constexpr JxResult resFE_PROCESS_WAIT{0x80008416};
inline constexpr JxResult resFE_PROCESS_NO_PROGRAM{0x80008417};
inline constexpr JxResult resFE_PROCESS_PROGRAM_NOT_FOUND{0x80008418};

// An outside program with its arguments, each handed over as it is: no shell is involved. One thread uses it.
//
// The first failure is kept: every later operation answers it and does nothing.
class CSubProcess
{
public:
    CSubProcess(const CSubProcess&) = delete;
    CSubProcess& operator=(const CSubProcess&) = delete;

    void AppendArguments(const CVector<CString>& rvecArguments);
    void AppendOneArgument(const CString& rstrArgument) { m_stStart.m_vecArguments.Append(rstrArgument); }

    int GetProcessId() const { return m_nPid; } // -1 when there is none.

protected:
    explicit CSubProcess(std::string_view program);
    ~CSubProcess() = default;

    // An absolute path is taken as it is. A name is looked for beside this program, then in the folder when there is
    // one; it stays a mere name when it is not found.
    void FindProgram(const char* pszProgram, const CString& rstrFolder);
    JxResult StartChild();
    JxResult Fail(JxResult res) { return m_res = res; }

    // One line on standard error about a failed system call.
    static void Report(const char* pszSubject, std::source_location place = std::source_location::current());

    SProcessStart m_stStart;
    int m_nPid = -1;
    JxResult m_res = resS_OK;
};

} // namespace JxTech
