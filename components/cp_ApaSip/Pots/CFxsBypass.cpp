#include "Pots/CFxsBypass.h"

#include "NlmCore/VornDiagnosticTrace.h"

namespace JxTech
{

namespace
{

template <typename TMgr>
JxResult Replace(CEComPtr<TMgr>& rspMgr, IEComUnknown* pMgr)
{
    rspMgr.Reset();
    return pMgr == nullptr ? resS_OK : rspMgr.QueryFrom(pMgr);
}

} // namespace

JxResult CFxsBypass::InitializeCFxsBypass()
{
    return RegisterECom(ms_clsid, CreateEComObject<CFxsBypass>);
}

void CFxsBypass::FinalizeCFxsBypass()
{
    UnregisterECom(ms_clsid);
}

CFxsBypass::~CFxsBypass()
{
    JX_ASSERT(!m_spFxsBypassMgr && !m_spFxoBypassMgr);
}

JxResult CFxsBypass::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<IFxsBypassConfig, IFxsBypassCtrl, IFxoBypassCtrl>(this, riid, ppInterface)
               ? resS_OK
               : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
}

void CFxsBypass::UninitializeInstance(bool* pbDeleteThis)
{
    CEComDelegatingUnknown::UninitializeInstance(pbDeleteThis);
    *pbDeleteThis = false;
    Release();
}

JxResult CFxsBypass::Initialize(const char* pszDevice)
{
    m_driver.Initialize(pszDevice);
    return resS_OK;
}

bool CFxsBypass::IsActivationDelayed()
{
    return OnThread([&] { return m_bActivationRequested && !m_bPortAvailable; });
}

void CFxsBypass::ReleasionFirstStep()
{
    if (IsActivationDelayed())
    {
        Switch(true);
    }
    CCallOnThread::ReleasionFirstStep();
}

JxResult CFxsBypass::SetFxsBypassMgr(IEComUnknown* pMgr)
{
    return OnThread([&] {
        const JxResult res = Replace(m_spFxsBypassMgr, pMgr);
        PollWhile(ReadActivated());
        ReportInUse(ReadInUse(), true);
        return res;
    });
}

JxResult CFxsBypass::SetFxoBypassMgr(IEComUnknown* pMgr)
{
    return OnThread([&] {
        const JxResult res = Replace(m_spFxoBypassMgr, pMgr);
        if (m_spFxoBypassMgr)
        {
            m_spFxoBypassMgr->BypassActivatedA(ReadActivated());
        }
        return res;
    });
}

void CFxsBypass::ActivateBypass(bool bActivate)
{
    OnThread([&] {
        m_bActivationRequested = bActivate;
        if (bActivate && !m_bPortAvailable)
        {
            VornDiagnosticTrace(ePACKAGE_FXS_INTERFACE, eTRACE_DEBUG,
                                "CFxsBypass - The bypass activation is delayed because the FXO port is in use.");
            return;
        }
        Switch(bActivate);
    });
}

void CFxsBypass::SetPortAvailable(bool bAvailable)
{
    OnThread([&] {
        const bool bFreed = !std::exchange(m_bPortAvailable, bAvailable) && bAvailable;
        if (bFreed && m_bActivationRequested)
        {
            Switch(true);
        }
    });
}

bool CFxsBypass::IsBypassActivated()
{
    return OnThread([&] { return ReadActivated(); });
}

bool CFxsBypass::IsBypassInUse()
{
    return OnThread([&] {
        if (!ReadActivated())
        {
            return false;
        }
        ReportInUse(ReadInUse(), false);
        return m_bInUse;
    });
}

void CFxsBypass::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    if (!bStopped)
    {
        ReportInUse(ReadInUse(), false);
    }
}

bool CFxsBypass::ReadActivated()
{
    CString strState;
    const bool bHasState = m_driver.GetScalarValue("state", strState, false);
    return JX_ASSERT(bHasState) && strState == "on";
}

bool CFxsBypass::ReadInUse()
{
    CString strInUse;
    return m_driver.GetScalarValue("inuse", strInUse, false) && strInUse == "yes";
}

void CFxsBypass::Switch(bool bOn)
{
    const bool bWritten = m_driver.SetScalarValue("state", bOn ? "on" : "off");
    JX_ASSERT(bWritten);
    if (m_spFxoBypassMgr)
    {
        m_spFxoBypassMgr->BypassActivatedA(ReadActivated());
    }
    PollWhile(bOn);
    if (!bOn)
    {
        ReportInUse(false, true);
    }
}

void CFxsBypass::PollWhile(bool bOn)
{
    if (bOn && m_spFxsBypassMgr)
    {
        m_pITimerService->StartTimer(this, uTIMER_POLL, uPOLL_MS, nullptr, ITimerService::eAFTER_SERVICE);
    }
    else
    {
        StopTimer(uTIMER_POLL);
    }
}

void CFxsBypass::ReportInUse(bool bInUse, bool bAlways)
{
    if ((std::exchange(m_bInUse, bInUse) != bInUse || bAlways) && m_spFxsBypassMgr)
    {
        m_spFxsBypassMgr->BypassInUseA(bInUse);
    }
}

} // namespace JxTech
