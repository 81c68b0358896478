#pragma once

#include "Csb/CVornSignalHandler.h"
#include "Csb/CVornWatchdog.h"
#if __has_include("DcmCore/CDcmCore.cpp")
#include "DcmCore/CDcmCore.h"
#define VORN_HAS_DCM_CORE
#endif
#if __has_include("NlmCore/CNlmCore.cpp")
#include "NlmCore/CNlmCore.h"
#define VORN_HAS_NLM_CORE
#endif
#include "PcmCore/CPcmCore.h"
#include "main/CHwWatchdog.h"

namespace JxTech
{

// Runs the process: the three cores, the watchdogs, and SIGINT as the way to end in order.
class CVornSystemManager : private IVornWatchdogMgr, private IVornSignalMgr
{
public:
    // Boards and components join them before Run.
#ifdef VORN_HAS_DCM_CORE
    CDcmCore& GetDcmCore() { return m_dcmCore; }
#endif
    CPcmCore& GetPcmCore() { return m_pcmCore; }

    // Returns when everything has stopped. With factory settings requested at boot it restores them instead of
    // starting any component.
    void Run(CVornComponent* pServiceControl);

private:
    void KickWatchdog() override { m_hwWatchdog.Kick(); }
    void OnThreadHung(const char* pszName, int nThreadId) override;
    void OnSignal(int nSignal) override;
    void Shutdown();

    CPcmCore m_pcmCore;
#ifdef VORN_HAS_DCM_CORE
    CDcmCore m_dcmCore;
#endif
#ifdef VORN_HAS_NLM_CORE
    CNlmCore m_nlmCore;
#endif

    CHwWatchdog m_hwWatchdog;
    unsigned m_uAborts = 0;
    std::atomic<bool> m_bEndWanted{false};
};

} // namespace JxTech
