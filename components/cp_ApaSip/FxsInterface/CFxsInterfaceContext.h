#pragma once

#include "AnalogLine/CAnalogLineContext.h"
#include "FxsInterface/CCallsStates.h"
#include "FxsInterface/CFlashEventMgr.h"
#include "FxsInterface/FxsStates.h"
#include "Interfaces/FxsBypass.h"
#include "Interfaces/IFxsInterface.h"

namespace JxTech
{

class CFxsInterfaceState;

// All that one telephone line knows.
class CFxsInterfaceContext final : public CAnalogLineContext
{
public:
    // What decides the line's power and polarity, and what the operator sees of it.
    enum ELineMode
    {
        eMODE_IDLE,
        eMODE_IN_USE, // Without a conversation.
        eMODE_CONVERSATION,
        eMODE_DISCONNECT_SIGNAL,
        eMODE_DISCONNECTED,
        eMODE_DISABLED,
        eMODE_POWERED_DOWN,
        eMODE_BYPASSED,
        eMODE_NONE // Before the first.
    };

    // The user's services as they were set when the line last left its rest: a call keeps them to its end.
    struct SServices
    {
        bool m_bHold = false;
        bool m_bCallWaiting = false;
        bool m_bSecondCall = false;
        bool m_bBlindTransfer = false;
        bool m_bAttendedTransfer = false;
        bool m_bLocalConference = false;
        bool m_bExternalConference = false;
        bool m_bFlashDigitActivation = false;
        bool m_bHookFlashRelay = false; // A flash is the far end's business.
        bool m_bNoneInMarkedCall = false;
        unsigned m_uCalleeHangupDelayMs = 0;
        unsigned m_uAutoCancelTimeoutMs = 0;
    };

    struct SCallCompletionExecution
    {
        unsigned m_uId;
        CCallProperties m_destination;
    };

    CFxsInterfaceContext();

    template <typename TState>
    void AddState(EFxsState eState, const char* pszName, unsigned uParent, EPlace ePlace = eSUB_STATE)
    {
        CAnalogLineContext::AddState(std::make_unique<TState>(*this, eState), pszName, uParent, ePlace);
    }

    void Initialize(const SAnalogLine& rstLine, const SOwner& rstOwner, IFxsInterface* pFxsInterface,
                    IPotsCtrl* pPotsCtrl, IFxsProvision* pFxsProv, IFxsInterfaceMgr* pFxsMgr);
    void StartStateMachine();
    void StopStateMachine();

    CFxsInterfaceState* GetCurrentState() const;
    void ChangeState(CAnalogLineState& rNextState) override;

    void ForgetCall(unsigned uCallId);
    void ResetConfig(); // Takes the services anew.
    void SetLineMode(ELineMode eMode);

    bool IsFeatureEnabled(IFxsProvision::EFeature eFeature) const
    {
        return m_pFxsProvision->IsFxsFeatureEnabled(m_id, eFeature);
    }
    unsigned GetTimeout(IFxsProvision::ETimeout eTimeout) const
    {
        return m_pFxsProvision->GetFxsTimeoutMs(m_id, eTimeout);
    }

    IFxsInterface* m_pFxsInterface = nullptr;
    IPotsCtrl* m_pPotsCtrl = nullptr;
    IFxsProvision* m_pFxsProvision = nullptr;
    IFxsInterfaceMgr* m_pFxsInterfaceMgr = nullptr;
    CEComPtr<IFxsBypassCtrl> m_spBypass; // Null: none, or stopped.
    CFlashEventMgr m_flashEventMgr{*this};

    // Read once, at the start.
    IFxsProvision::ELineSupervisionMode m_eLineSupervisionMode = IFxsProvision::eSUPERVISION_DROP_ON_DISCONNECT;
    bool m_bPowerDownWhenDisabled = false;

    SServices m_stServices;
    unsigned m_ePreviousState = uNO_STATE;
    bool m_bOffHook = false;
    bool m_bMessageIsWaiting = false;
    bool m_bVmwiSent = false;        // The lamp is on.
    bool m_bBypassRequested = false; // By a service code.

    CCallsStates m_calls;
    unsigned m_uResumingId = 0;          // The call that was asked to resume, and has not answered.
    bool m_bCallWaiting = false;         // The two calls came together because one was waiting.
    bool m_bMarkedCall = false;          // The last call that the user has placed is an emergency.
    unsigned m_uConferenceChannelId = 0; // 0: none.

    CCallProperties m_lastCallProperties; // As the user has dialled them.
    // The call that has just failed, should the user ask for its completion.
    std::optional<SCallToComplete> m_stCallCompletionBusySubscriber;
    std::optional<SCallToComplete> m_stCallCompletionNoReply;
    char m_cPendingDigit = 0; // The first of the code by which he does.
    std::optional<SCallCompletionExecution> m_stCallCompletionToExecute;
    std::optional<SCallCompletionExecution> m_stCallCompletionToPoll;

private:
    bool IsReversed(ELineMode eMode) const;
    bool IsPoweredDown(ELineMode eMode) const;

    ELineMode m_eLineMode = eMODE_NONE;
};

} // namespace JxTech
