#pragma once

#include "AnalogLine/CAnalogInterface.h"
#include "FxoInterface/CFxoInterfaceState.h"

namespace JxTech
{

// The call control of one line to the telephone network, as the rest of the unit reaches it.
class CFxoInterface : public CAnalogInterface<CFxoInterfaceContext, IFxoInterface, IFxoBypassMgr>, private IPstnMgr
{
public:
    static JxResult InitializeCFxoInterface();
    static void FinalizeCFxoInterface();

    explicit CFxoInterface(IEComUnknown* pOuterIEComUnknown) : CAnalogInterface(pOuterIEComUnknown) {}

    void Initialize(const SAnalogLine& rstLine, IPstnCtrl* pPstnCtrl, IFxoProvision* pFxoProvision,
                    IFxoInterfaceMgr* pFxoMgr) override;
    IPstnMgr* GetPstnMgr() override { return this; }

    void SetEnableA(bool bEnable, bool bForced) override;
    void SetLockA(bool bLock, bool bForced) override;

    void BypassActivatedA(bool bActivated) override;

private:
    void ConfigA(ICallServicesProvision::EConfigRuleType, std::optional<CCallProperties>, bool) override {}
    void CommandFailedA() override;

    void RingOnDetectA(unsigned uEndPoint, unsigned uAnswerGuardMs) override;
    void RingOffDetectA(unsigned) override {}
    void CallerIdDetectedA(unsigned uEndPoint, const CCallerIdInfo& rCallerId) override;
    void LineTakenA(unsigned uEndPoint) override;
    void ToneDetectedA(unsigned uEndPoint, EToneDetectionTypeMsg eType) override;
    void DtmfDetectA(unsigned uEndPoint, char cDigit) override;
    void DtmfTerminatedA(unsigned uEndPoint, char cDigit) override;
    void DialDtmfStringTerminatedA(unsigned uEndPoint) override;
    void FlashTerminatedA(unsigned) override {}
    void SilencePeriodDetectedA(unsigned uEndPoint, unsigned uLocalMs, unsigned uNetworkMs) override;
    void RemotePartyHangupA(unsigned uEndPoint) override;

    void OnCallMessage(unsigned uCallId, const ICallMessageInfo& rMessage) override;
    void TraceTimer(unsigned uTimer) const override;
};

} // namespace JxTech
