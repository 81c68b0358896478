#include "Csb/CVornSystemCall.h"

#include "Basic/JxAssert.h"
#include "Kernel/CTimer.h"
#include "platform/Root.h"

#include <csignal>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr char szSHELL[] = "/bin/ash";
constexpr unsigned uTIMER_ID = 0;

} // namespace

void CVornSystemCall::Execute(const CEventDriven& rOwner, const CString& rstrCommand, uint32_t uTimeoutSec, CDone done,
                              const CString& rstrFolder, const CVector<CString>& rvecEnvironment)
{
    Cancel();
    const auto thread = CEComPtr<IEComUnknown>::Attach(rOwner.GetIEComUnknown());
    if (!JX_ASSERT(thread))
    {
        return;
    }
    m_sockets.QueryFrom(thread.Get());
    m_timers.QueryFrom(thread.Get());
    m_done = std::move(done);
    m_bKilled = false;

    SProcessStart stStart;
    stStart.m_strProgram = RootedPath(szSHELL).c_str();
    stStart.m_vecArguments = {szSHELL, "-c", rstrCommand};
    stStart.m_vecEnvironment = rvecEnvironment;
    if (rvecEnvironment.IsEmpty())
    {
        stStart.m_vecEnvironment.Append(CString("PATH=") + (getenv("PATH") ?: ""));
    }
    stStart.m_strFolder = rstrFolder;
    stStart.m_bNewSession = true;
    m_nPid = SpawnProcess(stStart);
    if (m_nPid >= 0)
    {
        m_nPidFd = static_cast<int>(syscall(SYS_pidfd_open, m_nPid, 0));
        if (!JX_ASSERT(m_nPidFd >= 0) || JxFailed(m_sockets->RegisterSocket(m_nPidFd, this, nullptr)) ||
            JxFailed(m_sockets->EnableEventsDetection(m_nPidFd, eSOCKET_READABLE)) || uTimeoutSec == 0)
        {
            Kill();
        }
    }
    // A command that nobody can wait for has ended by now, or has never begun.
    const uint64_t uTimeoutMs = m_nPidFd < 0 ? 0 : uTimeoutSec * uMS_PER_SECOND;
    m_timers->StartTimer(this, uTIMER_ID, uTimeoutMs, nullptr, ITimerService::eONCE);
}

void CVornSystemCall::Cancel()
{
    if (m_sockets)
    {
        Kill();
        Reap();
        m_done = nullptr;
    }
}

void CVornSystemCall::Kill()
{
    if (m_nPid >= 0)
    {
        m_bKilled = true;
        const int nError = kill(-m_nPid, SIGKILL) == 0 ? 0 : errno;
        JX_ASSERT_ERRNO(nError == 0, nError);
    }
}

int CVornSystemCall::Reap()
{
    int nStatus = -1;
    if (m_nPid >= 0)
    {
        waitpid(std::exchange(m_nPid, -1), &nStatus, 0);
    }
    if (m_nPidFd >= 0)
    {
        void* pIgnored = nullptr;
        m_sockets->UnregisterSocket(m_nPidFd, &pIgnored);
        close(std::exchange(m_nPidFd, -1));
    }
    m_timers->StopTimer(this, uTIMER_ID);
    m_timers.Reset();
    m_sockets.Reset();
    return !m_bKilled && WIFEXITED(nStatus) ? WEXITSTATUS(nStatus) : -1;
}

void CVornSystemCall::EvSocketServiceMgrAwaken(int, unsigned, void*)
{
    const int nExitCode = Reap();
    const CDone done = std::exchange(m_done, nullptr); // It may start the next command, or delete this object.
    done(nExitCode);
}

void CVornSystemCall::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    if (bStopped)
    {
        return;
    }
    Kill();
    if (m_nPidFd < 0)
    {
        EvSocketServiceMgrAwaken(-1, 0, nullptr);
    }
}

} // namespace JxTech
