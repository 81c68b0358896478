/*
 * Carries the process from the start of the cores to their orderly stop. Run starts them one after
 * the other, stays in the last one until a shutdown ends it, and then stops the others in reverse
 * order. Meanwhile the signal handler and the software watchdog call back into the same object: a
 * signal asks for the shutdown, and a hung thread is aborted.
 */
#include "main/CVornSystemManager.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Csb/VornStorage.h"
#include "Mix/CMixManager.h"

#include <csignal>

namespace JxTech
{

namespace
{

constexpr uint32_t uWATCHDOG_PERIOD_MS = 5000;
constexpr unsigned uMAX_ABORTS = 3; // Then the board's own watchdog has the word.

} // namespace

void CVornSystemManager::Run(CVornComponent* pServiceControl)
{
    CVornSignalHandler::Instance()->RegisterHandler(SIGINT, this);
    m_hwWatchdog.Start();
    CVornWatchdog::Instance()->StartMonitor(uWATCHDOG_PERIOD_MS, this);

    const JxResult resMix = CMixManager::Instance()->Initialize(nullptr);
    JX_ASSERT(JxSucceeded(resMix));
    const JxResult resDcm = m_dcmCore.StartS();
    JX_ASSERT(JxSucceeded(resDcm));
    const JxResult resNlm = m_nlmCore.StartS();
    JX_ASSERT(JxSucceeded(resNlm));

    if (m_dcmCore.IsFactorySettingsRequested())
    {
        // On this branch m_pcmCore.Start never takes the component over, so it is released here.
        pServiceControl->FinalizeAndReleaseA();
        VornFactorySettings();
    }
    else
    {
        m_pcmCore.Start(pServiceControl);
        // OnSignal sets the flag before it calls Shutdown. A signal during Start is thus seen
        // here, and a later one reaches the core by itself; in the other order one could slip
        // between.
        if (m_bEndWanted)
        {
            Shutdown();
        }
        m_pcmCore.Run();
    }

    m_nlmCore.StopS();
    m_dcmCore.StopS();
    CVornWatchdog::Instance()->StopMonitor();
    m_hwWatchdog.Stop();
}

void CVornSystemManager::OnThreadHung(const char* pszName, int nThreadId)
{
    // The count is never reset: after three aborts in the life of the process a hung thread gets
    // no kick from here.
    if (nThreadId <= 0 || m_uAborts == uMAX_ABORTS)
    {
        return;
    }
    KickWatchdog(); // So that the thread's stack is traced before the board goes.
    JxTrace2(nullptr, g_stAllTracesNode, "Watchdog sending abort signal to module <%s (%d)>", pszName, nThreadId);
    AbortThread(nThreadId);
    ++m_uAborts;
}

void CVornSystemManager::OnSignal(int)
{
    m_bEndWanted = true; // While the cores start, there is nobody yet to tell it to.
    Shutdown();
}

void CVornSystemManager::Shutdown()
{
    if (const auto spPcm = QueryCtrl<IPcmCtrl>("Pcm"))
    {
        spPcm->ShutdownA();
    }
}

} // namespace JxTech
