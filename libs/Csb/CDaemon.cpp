#include "Csb/CDaemon.h"

#include "Kernel/CTimer.h"
#include "platform/Root.h"

#include <cerrno>
#include <charconv>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sys/wait.h>

namespace JxTech
{

namespace
{

constexpr uint64_t uPID_FILE_WAIT_MS = 5000; // For it to come, and to go.
constexpr uint64_t uPID_FILE_POLL_MS = 250;
constexpr uint64_t uPATIENCE_NOTE_MS = 2000; // Then a line tells what the start waits for.
// For it to end when it is asked to. Its owner's thread serves nobody meanwhile, and watchdogs give that 10 s.
constexpr uint64_t uTERMINATION_MS = 5000;
constexpr uint64_t uKILL_MS = 1000;
constexpr uint64_t uEND_POLL_MS = 10;

struct SProcess
{
    std::string m_strName; // The kernel keeps 15 characters.
    char m_cState;
    int m_nParent;
};

bool ReadProcess(int nPid, SProcess& rstProcess)
{
    std::ifstream file("/proc/" + std::to_string(nPid) + "/stat");
    std::string strLine;
    std::getline(file, strLine);
    const size_t uName = strLine.find('(');
    const size_t uEnd = strLine.rfind(')'); // The name may hold one.
    if (uName == std::string::npos || uEnd == std::string::npos)
    {
        return false;
    }
    rstProcess.m_strName = strLine.substr(uName + 1, uEnd - uName - 1);
    return sscanf(strLine.c_str() + uEnd + 1, " %c %d", &rstProcess.m_cState, &rstProcess.m_nParent) == 2;
}

bool HasName(const SProcess& rstProcess, const CString& rstrName)
{
    constexpr size_t uKERNEL_NAME = 15;
    return rstProcess.m_strName == rstrName.View().substr(0, uKERNEL_NAME);
}

// The first process of this name in the line of parents; -1 when the process itself has another one.
int FindOldest(int nPid, const CString& rstrName)
{
    int nOldest = -1;
    SProcess stProcess;
    while (nPid > 1 && ReadProcess(nPid, stProcess) && HasName(stProcess, rstrName))
    {
        nOldest = nPid;
        nPid = stProcess.m_nParent;
    }
    return nOldest;
}

// Compared until either list ends.
bool HasArguments(int nPid, const CVector<CString>& rvecArguments)
{
    std::ifstream file("/proc/" + std::to_string(nPid) + "/cmdline", std::ios::binary);
    std::string strArgument;
    for (const CString& rstrWanted : rvecArguments)
    {
        if (!std::getline(file, strArgument, '\0'))
        {
            return file.eof();
        }
        if (strArgument != rstrWanted.View())
        {
            return false;
        }
    }
    return file.is_open();
}

} // namespace

CDaemon::CDaemon(const char* pszProgram, const CString& rstrFolder)
    : CSubProcess(pszProgram), m_strName(BaseName(pszProgram))
{
    m_stStart.m_bNewSession = true;
    FindProgram(pszProgram, rstrFolder);
}

void CDaemon::SetPidFile(const char* pszPath)
{
    if (pszPath != nullptr)
    {
        m_strPidFile = BaseName(pszPath) == pszPath ? CString("/var/run/") + pszPath : CString(pszPath);
    }
}

JxResult CDaemon::Start(const CVector<CString>& rvecArguments)
{
    if (JxFailed(m_res))
    {
        return m_res;
    }
    AppendArguments(rvecArguments);
    if (JxFailed(StartChild()))
    {
        return m_res;
    }
    m_bStarted = true;
    printf("CDaemon: Starting daemon [%s] from [%s] PID %d.\n", m_strName.CStr(), m_stStart.m_strProgram.CStr(),
           m_nPid);
    return m_strPidFile.IsEmpty() ? resS_OK : WaitForPidFile();
}

JxResult CDaemon::WaitForPidFile()
{
    const int nExpected = m_nPid;
    int nPid = -1;
    for (uint64_t uWaitedMs = 0; uWaitedMs < uPID_FILE_WAIT_MS; uWaitedMs += uPID_FILE_POLL_MS)
    {
        std::ifstream file(RootedPath(m_strPidFile));
        if (file >> nPid && nPid == nExpected)
        {
            return resS_OK;
        }
        if (uWaitedMs == uPATIENCE_NOTE_MS)
        {
            printf("CDaemon: Waiting for daemon [%s] to produce PID file [%s]...\n", m_strName.CStr(),
                   m_strPidFile.CStr());
        }
        if (ReapChild())
        {
            break; // Nobody is left who could write it.
        }
        CTimer::ms_semWait.Wait(uPID_FILE_POLL_MS);
    }
    printf("CDaemon: Failed to get PID from file [%s] for daemon [%s]\n", m_strPidFile.CStr(), m_strName.CStr());
    if (nPid <= 0)
    {
        return Fail(resFE_DAEMON_NO_PID_FILE);
    }
    printf("CDaemon: The PID file [%s] contains PID %d, expected PID was %d\n", m_strPidFile.CStr(), nPid, nExpected);
    return Fail(resFE_DAEMON_OTHER_PID);
}

JxResult CDaemon::TryToAttach(bool& rbAttached, bool bCheckArguments)
{
    rbAttached = false;
    if (JxFailed(m_res))
    {
        return m_res;
    }
    std::error_code error;
    std::filesystem::directory_iterator it("/proc", error);
    if (error)
    {
        errno = error.value();
        Report("/proc");
        return Fail(resFE_PROCESS_NO_INFORMATION);
    }
    for (; !rbAttached && JxSucceeded(m_res) && it != std::filesystem::directory_iterator(); it.increment(error))
    {
        const std::string strEntry = it->path().filename().string();
        int nPid = -1;
        std::from_chars(strEntry.data(), strEntry.data() + strEntry.size(), nPid);
        nPid = FindOldest(nPid, m_strName);
        if (nPid > 0 && IsWanted(nPid, bCheckArguments))
        {
            printf("CDaemon: Attached to daemon [%s] from [%s] (PID %d).\n", m_strName.CStr(),
                   m_stStart.m_strProgram.CStr(), nPid);
            m_nPid = nPid;
            rbAttached = m_bStarted = true;
        }
    }
    return m_res;
}

bool CDaemon::IsWanted(int nPid, bool bCheckArguments)
{
    std::error_code error;
    const std::filesystem::path running =
        std::filesystem::read_symlink("/proc/" + std::to_string(nPid) + "/exe", error);
    if (error)
    {
        return false;
    }
    const std::filesystem::path expected = std::filesystem::canonical(m_stStart.m_strProgram.CStr(), error);
    if (error)
    {
        errno = error.value();
        Report(m_stStart.m_strProgram.CStr());
        Fail(resFE_DAEMON_NO_REAL_PATH);
        return false;
    }
    const bool bSameProgram = running == expected;
    if (bSameProgram && (!bCheckArguments || HasArguments(nPid, m_stStart.m_vecArguments)))
    {
        return true;
    }
    printf("CDaemon: WARNING! Could not attach to daemon [%s] (PID %d). It looks like the wrong one.\n",
           m_strName.CStr(), nPid);
    if (bSameProgram)
    {
        printf("CDaemon: Argument mismatch\n");
    }
    else
    {
        printf("CDaemon: Running  path: [%s]\nCDaemon: Expected path: [%s]\n", running.c_str(), expected.c_str());
    }
    return false;
}

bool CDaemon::IsAlive()
{
    SProcess stProcess;
    bool bRuns = m_nPid > 0 && kill(m_nPid, 0) == 0;
    if (bRuns && ReadProcess(m_nPid, stProcess)) // What cannot be read, for want of descriptors, has not ended.
    {
        bRuns = HasName(stProcess, m_strName) &&
                std::string_view("RSDTtW").find(stProcess.m_cState) != std::string_view::npos;
    }
    // In this order: a child that ended between the two looks would otherwise stay a zombie.
    return !ReapChild() && bRuns;
}

bool CDaemon::ReapChild()
{
    // Its number is free for another process from now on.
    if (m_nPid > 0 && waitpid(m_nPid, nullptr, WNOHANG) == m_nPid)
    {
        m_nPid = -1;
        return true;
    }
    return false;
}

bool CDaemon::WaitForEnd(uint64_t uTimeoutMs)
{
    const uint64_t uEndMs = CTimer::GetSystemUpTimeMs() + uTimeoutMs;
    while (IsAlive())
    {
        if (CTimer::GetSystemUpTimeMs() >= uEndMs)
        {
            return false;
        }
        CTimer::ms_semWait.Wait(uEND_POLL_MS);
    }
    return true;
}

JxResult CDaemon::Stop()
{
    if (JxFailed(m_res))
    {
        return m_res;
    }
    if (!m_bStarted)
    {
        return Fail(resFE_DAEMON_UNKNOWN);
    }
    const std::string strPidFile = m_strPidFile.IsEmpty() ? std::string() : RootedPath(m_strPidFile);
    std::error_code error;
    const int nPid = m_nPid;
    if (IsAlive())
    {
        if (kill(nPid, SIGTERM) != 0)
        {
            Report("Failed to kill daemon");
        }
        else if (!WaitForEnd(uTERMINATION_MS))
        {
            kill(nPid, SIGKILL);
            WaitForEnd(uKILL_MS);
            std::filesystem::remove(strPidFile, error); // It cannot do so any more.
        }
    }
    m_nPid = -1;
    m_bStarted = false;

    for (uint64_t uWaitedMs = 0; !strPidFile.empty() && std::filesystem::exists(strPidFile, error);
         uWaitedMs += uPID_FILE_POLL_MS)
    {
        if (uWaitedMs >= uPID_FILE_WAIT_MS)
        {
            printf("CDaemon: Failed to stop the daemon [%s]. The PID file [%s] is still present.\n", m_strName.CStr(),
                   m_strPidFile.CStr());
            return Fail(resFE_DAEMON_PID_FILE_STAYS);
        }
        CTimer::ms_semWait.Wait(uPID_FILE_POLL_MS);
    }
    printf("CDaemon: Stopped daemon [%s] PID %d\n", m_strName.CStr(), nPid);
    return resS_OK;
}

} // namespace JxTech
