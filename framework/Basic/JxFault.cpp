#include "Basic/JxFault.h"

#include "Basic/FrameworkTraceNodes.h"

#include <cerrno>
#include <csignal>
#include <execinfo.h>
#include <pthread.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

struct SSignal
{
    int m_nSignal;
    struct sigaction m_stFormer;
};

SSignal ms_astSignals[] = {{SIGQUIT, {}}, {SIGILL, {}}, {SIGABRT, {}}, {SIGFPE, {}},
                           {SIGSEGV, {}}, {SIGBUS, {}}, {SIGSYS, {}},  {SIGTRAP, {}}};

bool Reattach(const SSignal& rstSignal)
{
    if (sigaction(rstSignal.m_nSignal, &rstSignal.m_stFormer, nullptr) == 0)
    {
        return true;
    }
    JxTrace1(nullptr, g_stFramework, "Signal handler for Signal 0x%X could not be re-attached\n", rstSignal.m_nSignal);
    return false;
}

void RestoreFormerDisposition(int nSignal)
{
    for (const SSignal& rstSignal : ms_astSignals)
    {
        if (rstSignal.m_nSignal == nSignal && Reattach(rstSignal))
        {
            return;
        }
    }
    signal(nSignal, SIG_DFL);
}

constexpr unsigned uMAX_REPORT_S = 5;

// The heap, or a lock, may be what broke: nothing here allocates or locks. Should an output handler do so, the
// process still ends.
void OnFault(int nSignal, siginfo_t*, void* pSignalContext)
{
    signal(SIGALRM, SIG_DFL);
    alarm(uMAX_REPORT_S);
    JxTrace(uJX_TRACE_ALL_LEVELS, nullptr, g_stFramework, "Signal %d received", nSignal);
    JxTraceCallStackCoreDump(uJX_TRACE_ALL_LEVELS, nullptr, g_stFramework, pSignalContext);
    alarm(0); // Who was started to ignore the signal lives on.
    RestoreFormerDisposition(nSignal);
    raise(nSignal);
}

} // namespace

JxResult InitializeJxFault()
{
    // The first walk of a stack loads what it needs, which a fault could not do any more.
    void* pFrame;
    backtrace(&pFrame, 1);

    for (SSignal& rstSignal : ms_astSignals)
    {
        struct sigaction stAction
        {
        };
        stAction.sa_sigaction = OnFault;
        stAction.sa_flags = SA_SIGINFO;
        if (sigaction(rstSignal.m_nSignal, &stAction, &rstSignal.m_stFormer) != 0)
        {
            JxTrace1(nullptr, g_stFramework, "Signal handler for Signal 0x%X could not be attached (errno=%d)",
                     rstSignal.m_nSignal, errno);
        }
    }

    sigset_t setSignals;
    sigemptyset(&setSignals);
    sigaddset(&setSignals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &setSignals, nullptr);
    return resS_OK;
}

void FinalizeJxFault()
{
    for (const SSignal& rstSignal : ms_astSignals)
    {
        Reattach(rstSignal);
    }
}

} // namespace JxTech
