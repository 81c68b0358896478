#pragma once

#include "CallManager/ICallManager.h"
#include "IsdnInterface/CIsdnGlobalCallCtrl.h"
#include "IsdnInterface/CIsdnResourceManager.h"
#include "TelIf/IIsdnEventMultiplexer.h"

#include <deque>
#include <mutex>

namespace JxTech
{

class CIsdnStackManager;

// The call interface of all ISDN lines, and the owner of their stack: brings each event of the call manager, the line
// engine and the stack to the state of its call, on the thread that it is given.
//
// Its owner calls Activate, TerminateS and Release, each once. Any thread may call the rest.
class CIsdnMultiplexer final : public CCallOnThread, public IIsdnMgr, public ICallInterface, public IIsdnCCbMessage
{
public:
    CIsdnMultiplexer(const SIsdnEnvironment& rEnv, IIsdnEventMultiplexer& rEventMux);

    // pOtherStack takes the requests in place of a stack of its own.
    JxResult Activate(IEComUnknown* pThread, const std::vector<CIsdnInterfaceConfig>& rvecConfigs,
                      IIsdnCCbMessage* pOtherStack = nullptr);

    // Afterwards the calls are released, the stack has ended, and the neighbours are not called any more.
    void TerminateS();

    void SetIsdnIfLockStateA(unsigned uLineId, bool bLock, bool bAbrupt);

    void CallSetup(unsigned uCallId) override;
    void CallProgress(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo) override;
    void CallConnect(unsigned uCallId, std::unique_ptr<ICallConnectInfo> pInfo) override;
    void CallRelease(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo) override;
    void CallMessage(unsigned uCallId, std::unique_ptr<ICallMessageInfo> pInfo) override;

    void DtmfDetected(unsigned uEndpoint, char cDigit) override;
    void DialDtmfStringTerminated(unsigned uEndpoint) override;
    void RtpReceived(unsigned uEndpoint) override;

    void SendCCbMessage(CIsdnCCbMessage message) override; // From the stack.

private:
    // Each line has these of its own.
    enum ELineTimer
    {
        eRESTART_DUE,
        eACKNOWLEDGE_DUE, // For that RESTART.
        eLINE_DUE,        // It rests, and has been asked for.
        eLINE_TIMERS
    };

    ~CIsdnMultiplexer() override;

    template <typename TEvent>
    void PostToCall(unsigned uCallId, TEvent event);
    template <typename TEvent>
    void PostToEndpoint(unsigned uEndpoint, TEvent event);
    CIsdnIfDesc* FindLine(unsigned uLineId) const;
    CIsdnIfDesc* FindDestination(unsigned uCallId) const;

    bool IsLedByPeer(unsigned uCallId) const;
    void HandleCallSetup(unsigned uCallId);
    void StartOutgoingCall(CIsdnCallContext& rCall, unsigned uCallId);
    CIsdnCCbMessage TakeStackMessage();
    bool IsReleaseWaiting(const CIsdnCCbCall& rCall);
    void HandleStackMessage(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage);
    void HandlePhysicalLink(CIsdnIfDesc& rIf, bool bUp);
    void HandleLineLost(CIsdnIfDesc& rIf);
    void HandleDataLink(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage);
    void AwaitRestart(CIsdnIfDesc& rIf);
    void StartLineTimer(const CIsdnIfDesc& rIf, ELineTimer eTimer, unsigned uDurationMs);
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;
    void HandleSetupIndication(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage);
    static void HandleLock(CIsdnIfDesc& rIf, bool bLock, bool bAbrupt);
    void Terminate();

    SIsdnEnvironment m_env;
    IIsdnEventMultiplexer& m_rEventMux;
    CEComPtr<ICallManager> m_spCallManager;
    CEComPtr<ICallInterface> m_spCallInterface;
    CIsdnResourceManager::TLines m_vecpIsdnIf; // None once it is terminated.
    CIsdnProtocolCtrl m_protocol;
    CIsdnGlobalCallCtrl m_globalCall{m_protocol};
    CIsdnResourceManager m_resources;
    std::unique_ptr<CIsdnStackManager> m_pStackManager;
    bool m_bTerminated = false;

    std::mutex m_mutexFromStack;
    std::deque<CIsdnCCbMessage> m_dequeFromStack; // That the thread has not served yet.
};

} // namespace JxTech
