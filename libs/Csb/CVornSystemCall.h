#pragma once

#include "Csb/SpawnProcess.h"
#include "ECom/CEComPtr.h"
#include "ServicingThread/CEventDriven.h"

#include <functional>

namespace JxTech
{

// Runs one shell command at a time, without making its owner wait. Only the owner's thread uses it.
class CVornSystemCall : private ISocketServiceMgr, private ITimerServiceMgr
{
public:
    // The command's exit code; -1 when it could not be started, took too long or ended by a signal.
    using CDone = std::function<void(int nExitCode)>;

    CVornSystemCall() = default;
    ~CVornSystemCall() { Cancel(); }
    CVornSystemCall(const CVornSystemCall&) = delete;
    CVornSystemCall& operator=(const CVornSystemCall&) = delete;

    // Tells the outcome later, on the owner's thread. After the time-out the command is killed with everything that it
    // has started. Its environment is just PATH unless one is given. A command that still runs is cancelled.
    void Execute(const CEventDriven& rOwner, const CString& rstrCommand, uint32_t uTimeoutSec, CDone done,
                 const CString& rstrFolder = {}, const CVector<CString>& rvecEnvironment = {});

    // Kills the command. Nothing is told any more.
    void Cancel();

private:
    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;
    void Kill();
    int Reap(); // Waits for the command's end and forgets it; answers its exit code.

    CEComPtr<ISocketService> m_sockets; // Both null while no command runs.
    CEComPtr<ITimerService> m_timers;
    CDone m_done;
    int m_nPid = -1;
    int m_nPidFd = -1; // Readable once the command has ended.
    bool m_bKilled = false;
};

} // namespace JxTech
