#pragma once

#include "CommandDigitsInterface/CCommandDigitsInterface.h"
#include "IsdnIe/CIsdnIeBearerCapability.h"
#include "IsdnInterface/CIsdnIfDesc.h"
#include "IsdnInterface/CToneProvision.h"
#include "IsdnL3/CIsdnCCbMessage.h"
#include "ServicingThread/CallOnThread.h"

#include <array>

namespace JxTech
{

class CIsdnInterfaceState;
class CIsdnProtocolCtrl;
class CIsdnResourceManager;

// See IsdnCallStates.h.
enum EIsdnCallState
{
    eISDN_CALL_ROOT,
    eISDN_CALL_IDLE,
    eISDN_CALL_OVERLAP_DIALING,
    eISDN_CALL_AWAIT_FACILITY,
    eISDN_CALL_SETUP,
    eISDN_CALL_ALERTING,
    eISDN_CALL_CONNECTING,
    eISDN_CALL_ACTIVE,
    eISDN_CALL_HELD,
    eISDN_CALL_AWAIT_DISCONNECTING,
    eISDN_CALL_AWAIT_RELEASING,
    eISDN_CALL_STATES
};

// All that a context forgets at the end of its call. The IP side is the call manager's, whatever lies beyond it.
struct SIsdnCallData
{
    // How far the IP side is with the peer's HOLD or RETRIEVE.
    enum class EHoldRequest
    {
        eNONE,
        eASKED,   // The peer waits for the answer.
        eREFUSED, // It has waited too long, while the IP side is still at it.
        eUNDOING  // The IP side has done it after all, and takes it back.
    };

    // CALL PROCEEDING, which is sent once.
    enum class EProceeding
    {
        eUNSENT,
        eDELAYED, // By eTIMER_CALL_PROCEEDING_DELAY.
        eSENT
    };

    std::optional<CIsdnCCbCall> m_ccbCall;
    bool m_bInbound = false; // The call came from the line.
    unsigned m_uIpCallId = 0;
    bool m_bIpListens = false; // From the offer to its release: else nobody answers when the line disconnects.
    unsigned m_uReleaseCause = uCAUSE_NONE; // Of the disconnection that the IP side has been told of.
    CString m_strCalledNumber;
    CCallProperties m_callingProperties; // As they were when the call was offered.
    CCallProperties m_calledProperties;
    CCallProperties m_rerouteingProperties; // The network has been asked for it.

    unsigned m_uTransferTargetCallManSideCallId = 0;
    unsigned m_uTransferRequestId = 0; // A request that came before the call was active.
    CCallProperties m_transferTargetProperties;
    bool m_bRemoteHold = false;

    EHoldRequest m_eHoldRequest = EHoldRequest::eNONE;

    CCallProperties m_aocEProperties;
    bool m_bAocRequested = false;

    CIsdnIeBearerCapability m_bearerCap;
    std::vector<CIsdnIeBearerCapability> m_vecPeerBearerCaps; // What the SETUP has offered in place of the line's own.
    bool m_bBearerCapValidated = false;
    bool m_bBearerCapDue = false;  // The next response names the one that was chosen.
    bool m_bChannelIdSent = false; // The channel is agreed.
    bool m_bExclusiveChannel = false;
    EProceeding m_eProceeding = EProceeding::eUNSENT;

    bool m_bInbandTones = false;    // This side plays them.
    bool m_bIsdnInbandInfo = false; // The peer has announced some,
    bool m_bInbandPiSent = false;   // or this side has;
    bool m_bInbandNotified = false; // and the IP side knows.
    bool m_bIpRingingInband = false;
    bool m_bIpProgressInband = false;
    bool m_bTonePlaying = false; // The local ringback.
    bool m_bRtpReceived = false;
    std::optional<EIsdnIeSignalValue> m_eSignalReceived;
    std::optional<EIsdnIeSignalValue> m_eSignalPlaying;
};

// The place of one call on an ISDN line: what its states know, and their ways to the line engine and the call table.
//
// For the thread "IsdnMultiplexer". After Free it may still be touched until the present event has been served.
class CIsdnCallContext final : public CCallOnThread, public SIsdnCallData, private ICommandDigitsInterfaceMgr
{
public:
    enum ETimer : unsigned
    {
        eTIMER_ID_LAST_DIGIT_OVERLAP = 1,
        eTIMER_ID_OUTGOING_DIAL,
        eTIMER_ID_LATE_DISCONNECT,
        eTIMER_ID_LATE_PROGRESS_DISCONNECT,
        eTIMER_DTMF_PAUSE,
        eTIMER_END_KEYPAD_RECEPTION,
        eTIMER_FACILITY_WAITING_DELAY,
        eTIMER_CALL_PROCEEDING_DELAY,
        eTIMER_ID_AUTO_CANCEL_TIMEOUT,
        eTIMER_HOLD_ANSWER,
        eTIMER_INTER_DIGIT = CCommandDigitsInterface::eTIMER_INTER_DIGIT
    };

    CIsdnCallContext(CIsdnIfDesc& rIf, CIsdnProtocolCtrl& rProtocol, CIsdnResourceManager& rResources);

    unsigned GetLineId() const { return m_rIf.GetLineId(); }
    unsigned GetBChannel() const { return m_pIsdnBearer == nullptr ? 0 : m_pIsdnBearer->m_uBChannel; }
    int GetCallRef() const { return m_ccbCall ? m_ccbCall->m_nCallRef : -1; }
    bool CanHandleCall(unsigned uCallId) const
    {
        return uCallId != 0 && (uCallId == m_uIpCallId || uCallId == m_uTransferTargetCallManSideCallId);
    }
    void Notify(EIsdnNotification eId, const char* pszMore = nullptr) const; // With the line and the B channel.

    void StartStateMachine();
    CIsdnInterfaceState& GetCurrentState() const { return *m_pCurrentState; }
    CIsdnInterfaceState& GetState(EIsdnCallState eState) const { return *m_apStates[eState]; }
    bool IsIn(EIsdnCallState eState) const { return m_pCurrentState == m_apStates[eState].get(); }
    bool IsIdle() const { return m_pCurrentState == nullptr || IsIn(eISDN_CALL_IDLE); }
    bool IsFree() const { return m_pIsdnBearer == nullptr && IsIdle(); }
    void ChangeState(CIsdnInterfaceState& rState);

    void StartTimer(unsigned uTimer, unsigned uDurationMs = 0) override; // 0: its usual time.
    void StopTimer(unsigned uTimer) override;
    void StopAllTimers(); // But that of the digits.

    // A held call has no bearer: what would go to its channel is then left out.
    CIsdnBearer* GetIsdnBearer() const { return m_pIsdnBearer; }
    bool HasReservedBearer() const { return m_pIsdnBearer != nullptr && m_pIsdnBearer->m_bReserved; }
    unsigned GetEndpoint() const { return m_pIsdnBearer == nullptr ? 0 : m_pIsdnBearer->m_uEndpoint; }
    void SetIsdnBearer(CIsdnBearer* pBearer);
    void FreeBearer();
    void SetBearerState(IIsdnInterfaceProvision::EBChanState eState) const;
    void SetBChannelConnected(bool bConnected);
    bool ValidateBearerCaps(const CIsdnIes& rIes, unsigned& ruCause); // Those of a SETUP.
    bool IsUnrestrictedDigital() const { return m_bearerCap.m_eTransferCapability == eTRANSFER_UNRESTRICTED_DIGITAL; }

    void PlayTone(CToneProvision::EToneScenario eScenario, bool bTowardsLine, bool bTowardsIp);
    void PlaySignal(std::optional<EIsdnIeSignalValue> eSignal);
    void StopTone() const;
    void StopAnyTone() const; // If this line or a signal can have started one.
    bool NotifCmInbandInfo(); // True once, when there is something to hear.

    // The verdict comes as an event of its own.
    void ResetDigits();
    bool IsVerdictDue() const { return m_bVerdictPosted || m_bInterDigitTimer; }

    CCallTableLock LockTable() const { return CCallTableLock(m_rEnv.m_pCallTable); }
    void CreateIncomingCall(const CCallProperties& rCalling, const CCallProperties& rCalled);
    CCallProperties GetDstProperties() const; // Empty when the call is gone.
    void PublishEndpoint(CCall& rCall) const;
    void UpdateCallPropIEConnectedNumber(const CIsdnIes& rIes) const;
    bool IsAocEValid() const { return IsAocE(m_aocEProperties); }
    bool IsStatusValidCause(unsigned uCause) const
    {
        return std::ranges::count(m_rConfig.m_vecAcceptedStatusCauses, uCause) != 0;
    }
    static bool IsAocE(const CCallProperties& rProperties) { return rProperties.GetInt(uCP_AOC_TYPE) == 1; }

    // The two B channels of a call between ISDN lines are joined in the DSP.
    static bool IsBetweenIsdnLines(const CCall* pCall);
    bool IsIsdnIsdnHairpinnedCall(const CCall* pCall) const; // And this is not its source.
    bool StartLoopback(unsigned uDstEndpoint, unsigned uSrcEndpoint) const;
    void HairpinChannels() const; // Anew, after the call has moved to another channel.
    bool DeHairpinChannels();

    bool MayHuntOn(unsigned uCause) const; // Whether the caller has another destination when this line refuses him.
    void ReleaseIpCall(unsigned uCause,
                       std::unique_ptr<ICallReleaseInfo> pInfo = nullptr) const;          // A stored cause wins.
    void ReleaseCall(unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo = nullptr); // That, and Free.
    void Free();

    CIsdnIfDesc& m_rIf;
    const CIsdnInterfaceConfig& m_rConfig;
    const SIsdnEnvironment& m_rEnv;
    CIsdnProtocolCtrl& m_rProtocol;
    CIsdnResourceManager& m_rResources;
    std::vector<CIsdnIeBearerCapability> m_vecBearerCaps; // The line's own, the preferred one first.
    CCommandDigitsInterface m_commandDigits;

private:
    ~CIsdnCallContext() override;

    void MakeCallA(CCallProperties called) override;
    void ConfigA(ICallServicesProvision::EConfigRuleType, std::optional<CCallProperties>, bool) override {}
    void CommandFailedA() override;
    void PostVerdict(std::optional<CCallProperties> called);
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;
    void ForgetCall();

    const std::array<std::unique_ptr<CIsdnInterfaceState>, eISDN_CALL_STATES> m_apStates;
    CIsdnInterfaceState* m_pCurrentState = nullptr;
    CIsdnBearer* m_pIsdnBearer = nullptr;
    bool m_bBChannelConnected = false;
    bool m_bVerdictPosted = false;
    bool m_bInterDigitTimer = false;
};

} // namespace JxTech
