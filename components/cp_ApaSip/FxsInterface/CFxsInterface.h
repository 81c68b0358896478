/*
 * Declares the object that stands between one analog telephone and its users: the unit drives it
 * through IFxsInterface and IFxsBypassMgr, the line's driver through IPotsMgr. What it knows is
 * kept in the context it inherits, and its behaviour lies in that context's states. It has to be
 * initialized before it is activated.
 */
#pragma once

#include "AnalogLine/CAnalogInterface.h"
#include "FxsInterface/CFxsInterfaceState.h"

namespace JxTech
{

// The call control of one telephone, as the rest of the unit reaches it.
class CFxsInterface : public CAnalogInterface<CFxsInterfaceContext, IFxsInterface, IFxsBypassMgr>, private IPotsMgr
{
public:
    // Registers the class with the component factory; FinalizeCFxsInterface takes it out again.
    static JxResult InitializeCFxsInterface();
    static void FinalizeCFxsInterface();

    explicit CFxsInterface(IEComUnknown* pOuterIEComUnknown) : CAnalogInterface(pOuterIEComUnknown) {}

    // The context keeps the pointers as they are, without owning them, so their objects must
    // outlive the line's use of them.
    void Initialize(const SAnalogLine& rstLine, IPotsCtrl* pPotsCtrl, IFxsProvision* pFxsProvision,
                    IFxsInterfaceMgr* pFxsMgr) override;
    void Activate(IEComUnknown* pServicingThread) override;
    // IPotsMgr is a private base, so outsiders can't convert to it; this is how the context gets
    // it to register with the driver.
    IPotsMgr* GetPotsMgr() override { return this; }
    // The context hands this number by address to SetPotsMgr when the line starts.
    unsigned GetChannelId() override { return m_context.m_uChannelId; }

    void SetEnableA(bool bEnable, bool bForced) override;
    void SetLockA(bool bLock, bool bForced) override;
    void SetMessageIsWaitingA(bool bWaiting) override;
    void ExecuteCallCompletionA(unsigned uId, const CCallProperties& rDestination) override;
    void PollCallCompletionA(unsigned uId, const CCallProperties& rDestination) override;
    void CancelCallCompletionA(unsigned uId) override;

    void BypassInUseA(bool bInUse) override;

private:
    void ConfigA(ICallServicesProvision::EConfigRuleType eType, std::optional<CCallProperties> target,
                 bool bLast) override;
    // A failed command changes nothing here; no state is told.
    void CommandFailedA() override {}

    void OnHookDetectA(unsigned uEndPoint) override;
    void OffHookDetectA(unsigned uEndPoint) override;
    void FlashDetectedA(unsigned uEndPoint) override;
    void DtmfDetectA(unsigned uEndPoint, char cDigit) override;
    void DtmfTerminatedA(unsigned uEndPoint, char cDigit) override;
    void DialDtmfStringTerminatedA(unsigned uEndPoint) override;
    void CallerIdTerminatedA(unsigned uEndPoint, bool bSuccess) override;
    void VmwiTerminatedA(unsigned uEndPoint, bool bSuccess) override;
    void PowerProtectionStartA(unsigned uEndPoint, unsigned uSeconds) override;
    void PowerProtectionEndDetectA(unsigned uEndPoint) override;
    void PowerProtectionLowerILoopDetectA(unsigned uEndPoint, unsigned uCurrentMa) override;

    void OnCallMessage(unsigned uCallId, const ICallMessageInfo& rMessage) override;
    // To be called from within a posted event, as it runs the states' handlers directly. The text
    // serves the trace alone.
    void ReleaseAllCalls(const char* pszWhy);
    // Gives the state the command, if there is one. True: it was a key like any other.
    bool Obey(const CFlashEventMgr::SResult& rstResult);
    // Posts the report without involving a state.
    void ReportPowerEvent(IFxsInterfaceMgr::ENotification eNotification, unsigned uValue);
};

} // namespace JxTech
