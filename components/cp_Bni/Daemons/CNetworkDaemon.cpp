#include "Daemons/CNetworkDaemon.h"

#include "Daemons/DaemonFiles.h"

#include <csignal>
#include <sys/wait.h>
#include <utility>

namespace JxTech
{

void EndLeftoverDaemon(const char* pszProgram, const CVector<CString>& rvecArguments)
{
    CDaemon daemon(pszProgram, DaemonFiles::GetProgramPath());
    daemon.AppendArguments(rvecArguments);
    bool bAttached = false;
    daemon.TryToAttach(bAttached, true);
    if (bAttached)
    {
        daemon.Stop();
    }
}

bool CNetworkDaemon::HasDiedSilently()
{
    const bool bDead = m_daemon && !m_daemon->IsAlive();
    return std::exchange(m_bSeenDead, bDead) && bDead;
}

void CNetworkDaemon::Prepare(const char* pszProgram, const CString& rstrFifo)
{
    JX_ASSERT(!IsStarted());
    m_fifo.RegisterDaemonFifo(rstrFifo);
    m_daemon.emplace(pszProgram, DaemonFiles::GetProgramPath());
    m_bSeenDead = false;
}

bool CNetworkDaemon::Start(const CVector<CString>& rvecArguments)
{
    if (JxSucceeded(m_daemon->Start(rvecArguments)))
    {
        return true;
    }
    // It may run without having written its PID file, and the controller now refuses to stop it.
    if (const int nPid = m_daemon->GetProcessId(); nPid > 0)
    {
        kill(nPid, SIGKILL);
        waitpid(nPid, nullptr, 0);
    }
    m_daemon.reset();
    m_fifo.UnregisterDaemonFifo();
    return false;
}

void CNetworkDaemon::Stop()
{
    if (m_daemon && m_daemon->IsAlive())
    {
        JX_ASSERT(JxSucceeded(m_daemon->Stop()));
    }
    m_daemon.reset();
    m_fifo.UnregisterDaemonFifo();
}

void CNetworkDaemon::Signal(int nSignal)
{
    if (m_daemon && m_daemon->IsAlive()) // Which it is not without a process id.
    {
        JX_ASSERT(kill(m_daemon->GetProcessId(), nSignal) == 0);
    }
}

} // namespace JxTech
