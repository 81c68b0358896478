#pragma once

#include "Csb/CVornSignalHandler.h"
#include "Csb/CVornWatchdog.h"
#include "DcmCore/CDcmCore.h"
#include "NlmCore/CNlmCore.h"
#include "PcmCore/CPcmCore.h"
#include "main/CHwWatchdog.h"

namespace JxTech
{

// Runs the process: the three cores, the watchdogs, and SIGINT as the way to end in order.
class CVornSystemManager : private IVornWatchdogMgr, private IVornSignalMgr
{
public:
    // Boards and components join them before Run.
    CDcmCore& GetDcmCore() { return m_dcmCore; }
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
    CDcmCore m_dcmCore;
    CNlmCore m_nlmCore;

    CHwWatchdog m_hwWatchdog;
    unsigned m_uAborts = 0;
    std::atomic<bool> m_bEndWanted{false};
};

} // namespace JxTech
