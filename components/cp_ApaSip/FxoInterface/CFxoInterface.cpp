#include "FxoInterface/CFxoInterface.h"

namespace JxTech
{

namespace
{

bool EndsTheCall(IFxoProvision::ESilenceDetectionMode eMode, bool bLocalIsSilent, bool bNetworkIsSilent)
{
    switch (eMode)
    {
    case IFxoProvision::eSILENCE_LOCAL:
        return bLocalIsSilent;
    case IFxoProvision::eSILENCE_NETWORK:
        return bNetworkIsSilent;
    case IFxoProvision::eSILENCE_BOTH:
        return bLocalIsSilent && bNetworkIsSilent;
    case IFxoProvision::eSILENCE_EITHER:
        return bLocalIsSilent || bNetworkIsSilent;
    default:
        JX_ASSERT(eMode == IFxoProvision::eSILENCE_DISABLED);
        return false;
    }
}

} // namespace

JxResult CFxoInterface::InitializeCFxoInterface()
{
    return JX_ASSERT(JxSucceeded(RegisterECom(ms_clsid, CreateEComObject<CFxoInterface>))) ? resS_OK : resFE_FAIL;
}

void CFxoInterface::FinalizeCFxoInterface()
{
    JX_ASSERT(JxSucceeded(UnregisterECom(ms_clsid)));
}

void CFxoInterface::Initialize(const SAnalogLine& rstLine, IPstnCtrl* pPstnCtrl, IFxoProvision* pFxoProvision,
                               IFxoInterfaceMgr* pFxoMgr)
{
    m_context.Initialize(rstLine, {this, this}, this, pPstnCtrl, pFxoProvision, pFxoMgr);
}

void CFxoInterface::SetEnableA(bool bEnable, bool bForced)
{
    PostEvent("SetEnableA", [=, this] {
        m_context.m_bEnabled = bEnable;
        bEnable ? LineEventTrace("EnableLine()") : LineEventTrace("DisableLine(%d)", bForced);
        bEnable ? State().EnableLine() : State().DisableLine(bForced);
    });
}

void CFxoInterface::SetLockA(bool bLock, bool bForced)
{
    PostEvent("SetLockA", [=, this] {
        m_context.m_bLocked = bLock;
        bLock ? LineEventTrace("LockLine(%s)", bForced ? "forced" : "!forced") : LineEventTrace("UnlockLine()");
        bLock ? State().LockLine(bForced) : State().UnlockLine();
    });
}

void CFxoInterface::BypassActivatedA(bool bActivated)
{
    PostEvent("BypassActivatedA", [=, this] {
        LineEventTrace("BypassActivated(%d)", bActivated);
        State().BypassActivated(bActivated);
    });
}

void CFxoInterface::CommandFailedA()
{
    PostEvent("CommandFailedA", [this] {
        LineEventTrace("CommandFailed()");
        State().CommandFailed();
    });
}

void CFxoInterface::RingOnDetectA(unsigned, unsigned)
{
    PostEvent("RingOnDetectA", [this] {
        LineEventTrace("RingOnDetect");
        State().RingOnDetect();
    });
}

void CFxoInterface::CallerIdDetectedA(unsigned, const CCallerIdInfo& rCallerId)
{
    PostEvent("CallerIdDetectedA", [this, callerId = rCallerId.IsValid() ? rCallerId : CCallerIdInfo()] {
        LineTrace(eTRACE_DEBUG, "%s - Event CallerIdDetected on state \"%s\" Caller id %s, Caller number %s",
                  GetStateName(), callerId.GetName().CStr(), callerId.GetNumber().CStr());
        State().CallerIdDetected(callerId);
    });
}

void CFxoInterface::LineTakenA(unsigned)
{
    PostEvent("LineTakenA", [this] {
        m_context.m_bLineTaken = m_context.m_bLineSeized; // The report may have crossed the release.
        LineEventTrace("LineTaken");
        State().LineTaken();
    });
}

void CFxoInterface::ToneDetectedA(unsigned uEndPoint, EToneDetectionTypeMsg eType)
{
    if (eType == FAR_END_DISCONNECT)
    {
        RemotePartyHangupA(uEndPoint);
        return;
    }
    PostEvent("DialToneDetectedA", [this] {
        LineEventTrace("DialToneDetected");
        State().DialToneDetected();
    });
}

void CFxoInterface::DtmfDetectA(unsigned, char cDigit)
{
    PostEvent("DtmfDetectA", [=, this] {
        LineTrace(eTRACE_DEBUG, "%s - Event DtmfDetect on state \"%s\" with digit: %c", GetStateName(), cDigit);
        State().DtmfDetect(cDigit);
    });
}

void CFxoInterface::DtmfTerminatedA(unsigned, char cDigit)
{
    PostEvent("DtmfTerminatedA", [=, this] {
        LineTrace(eTRACE_DEBUG, "%s - Event DtmfTerminated on state \"%s\" with digit: %c", GetStateName(), cDigit);
        State().DtmfTerminated(cDigit);
    });
}

void CFxoInterface::DialDtmfStringTerminatedA(unsigned)
{
    PostEvent("DialDtmfStringTerminatedA", [this] {
        LineEventTrace("DialDtmfStringTerminated");
        State().DialDtmfStringTerminated();
    });
}

void CFxoInterface::SilencePeriodDetectedA(unsigned uEndPoint, unsigned uLocalMs, unsigned uNetworkMs)
{
    Post([=, this] {
        const IFxoProvision::ESilenceDetectionMode eMode = m_context.m_pFxoProvision->GetSilenceDetectionMode();
        const unsigned uLimitMs = m_context.GetTimeout(IFxoProvision::eTIMEOUT_END_ON_SILENCE);
        if (EndsTheCall(eMode, uLocalMs >= uLimitMs, uNetworkMs >= uLimitMs))
        {
            LineTrace(eTRACE_DEBUG, "%s - Event silence periode detection timeout in mode \"%i\"Local: %u, Network %u",
                      eMode, uLocalMs, uNetworkMs);
            RemotePartyHangupA(uEndPoint);
        }
    });
}

void CFxoInterface::RemotePartyHangupA(unsigned)
{
    PostEvent("RemotePartyHangUpA", [this] {
        LineEventTrace("RemotePartyHangUp");
        State().RemotePartyHangUp();
    });
}

void CFxoInterface::OnCallMessage(unsigned uCallId, const ICallMessageInfo& rMessage)
{
    if (rMessage.GetType() != ICallMessageInfo::eHOOK_FLASH)
    {
        CAnalogInterface::OnCallMessage(uCallId, rMessage);
        return;
    }
    LineEventTrace("ReceiveHookFlash(%d)", uCallId);
    State().ReceiveHookFlash(uCallId);
}

void CFxoInterface::TraceTimer(unsigned uTimer) const
{
    uTimer >= CFxoInterfaceState::eTIMER_FIRST ? LineEventTrace("OnTimer(%s)", CFxoInterfaceState::TimerToStr(uTimer))
                                               : CAnalogInterface::TraceTimer(uTimer);
}

} // namespace JxTech
