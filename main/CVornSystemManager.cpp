#include "main/CVornSystemManager.h"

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
#ifdef VORN_HAS_DCM_CORE
    const JxResult resDcm = m_dcmCore.StartS();
    JX_ASSERT(JxSucceeded(resDcm));
#endif
#ifdef VORN_HAS_NLM_CORE
    const JxResult resNlm = m_nlmCore.StartS();
    JX_ASSERT(JxSucceeded(resNlm));
#endif

#ifdef VORN_HAS_DCM_CORE
    if (m_dcmCore.IsFactorySettingsRequested())
    {
        pServiceControl->FinalizeAndReleaseA();
        VornFactorySettings();
    }
    else
#endif
    {
        m_pcmCore.Start(pServiceControl);
        if (m_bEndWanted)
        {
            Shutdown();
        }
        m_pcmCore.Run();
    }

#ifdef VORN_HAS_NLM_CORE
    m_nlmCore.StopS();
#endif
#ifdef VORN_HAS_DCM_CORE
    m_dcmCore.StopS();
#endif
    CVornWatchdog::Instance()->StopMonitor();
    m_hwWatchdog.Stop();
}

void CVornSystemManager::OnThreadHung(const char* pszName, int nThreadId)
{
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
