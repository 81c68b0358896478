#pragma once

#include "DcmCore/CDriverParser.h"
#include "ECom/CEComPtr.h"
#include "Interfaces/FxsBypass.h"
#include "ServicingThread/CallOnThread.h"

namespace JxTech
{

// Drives one bypass relay through its driver file, with the keys "state" and "inuse". When to use it is the telephone's
// decision; this object only sees to it that the relay never takes a network line out of a call.
class CFxsBypass final : public CCallOnThread,
                         public IFxsBypassConfig,
                         public IFxsBypassCtrl,
                         public IFxoBypassCtrl,
                         public CEComDelegatingUnknown
{
public:
    static JxResult InitializeCFxsBypass();
    static void FinalizeCFxsBypass();

    explicit CFxsBypass(IEComUnknown* pOuterIEComUnknown) : CEComDelegatingUnknown(pOuterIEComUnknown) {}

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;
    void UninitializeInstance(bool* pbDeleteThis) override;

    JxResult Initialize(const char* pszDevice) override;
    JxResult Activate(IEComUnknown* pServicingThread) override { return CEventDriven::Activate(pServicingThread); }
    bool IsActivationDelayed() override;

    JxResult SetFxsBypassMgr(IEComUnknown* pMgr) override;
    void ActivateBypass(bool bActivate) override;
    bool IsBypassActivated() override;
    bool IsBypassInUse() override;

    JxResult SetFxoBypassMgr(IEComUnknown* pMgr) override;
    void SetPortAvailable(bool bAvailable) override;

private:
    static constexpr unsigned uTIMER_POLL = 0;
    static constexpr unsigned uPOLL_MS = 200;

    ~CFxsBypass() override;
    void ReleasionFirstStep() override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    bool ReadActivated();
    bool ReadInUse();
    void Switch(bool bOn);
    void PollWhile(bool bOn);
    void ReportInUse(bool bInUse, bool bAlways);

    CEComPtr<IFxsBypassMgr> m_spFxsBypassMgr;
    CEComPtr<IFxoBypassMgr> m_spFxoBypassMgr;
    CDriverParser m_driver;
    bool m_bInUse = false; // As last reported.
    bool m_bActivationRequested = false;
    bool m_bPortAvailable = true;
};

} // namespace JxTech
