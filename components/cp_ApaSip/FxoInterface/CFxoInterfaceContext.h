#pragma once

#include "AnalogLine/CAnalogLineContext.h"
#include "FxoInterface/FxoStates.h"
#include "Interfaces/FxsBypass.h"
#include "Interfaces/IFxoInterface.h"

namespace JxTech
{

class CFxoInterfaceState;

// All that one line to the telephone network knows.
class CFxoInterfaceContext final : public CAnalogLineContext
{
public:
    struct SCallerId
    {
        CString m_strNumber; // Empty like the name, when the exchange has none to show.
        CString m_strName;
        bool m_bHidden = false;

        bool operator==(const SCallerId&) const = default;
    };

    CFxoInterfaceContext();

    template <typename TState>
    void AddState(EFxoState eState, const char* pszName, unsigned uParent, EPlace ePlace = eSUB_STATE)
    {
        CAnalogLineContext::AddState(std::make_unique<TState>(*this, eState), pszName, uParent, ePlace);
    }

    void Initialize(const SAnalogLine& rstLine, const SOwner& rstOwner, IFxoInterface* pFxoInterface,
                    IPstnCtrl* pPstnCtrl, IFxoProvision* pFxoProv, IFxoInterfaceMgr* pFxoInterfaceMgr);
    void StartStateMachine();
    void StopStateMachine();

    CFxoInterfaceState* GetCurrentState() const;
    void ChangeState(CAnalogLineState& rNextState) override;
    void StartTimer(unsigned uTimer, unsigned uMs) override;

    void ForgetCall(unsigned uCallId);
    void UpdateCurrentFeature(); // When a call begins: it keeps them to its end.

    bool IsInUse() const { return m_eLineState == IAnalogInterfaceMgr::eLINE_IN_USE; }
    bool IsBypassActivated() const { return m_spBypass && m_spBypass->IsBypassActivated(); }
    bool IsPortUsable() const { return !m_bLocked && m_bEnabled && !m_bStopping && !IsBypassActivated(); }

    bool IsFeatureEnabled(IFxoProvision::EFeature eFeature) const
    {
        return m_pFxoProvision->IsFxoFeatureEnabled(m_id, eFeature);
    }
    unsigned GetTimeout(IFxoProvision::ETimeout eTimeout) const
    {
        return m_pFxoProvision->GetFxoTimeoutMs(m_id, eTimeout);
    }

    IFxoInterface* m_pFxoInterface = nullptr;
    IPstnCtrl* m_pPstnCtrl = nullptr;
    IFxoProvision* m_pFxoProvision = nullptr;
    IFxoInterfaceMgr* m_pFxoInterfaceMgr = nullptr;
    CEComPtr<IFxoBypassCtrl> m_spBypass; // Null: none, or stopped.

    bool m_bFeatureLineVerification = false; // Read once, at the start.
    bool m_bFeatureDialToneDetection = false;
    bool m_bFeatureForceEndOnFailure = false;
    bool m_bFeatureRespondAfterCallerId = false;

    bool m_bLineSeized = false; // The line engine was asked to take it.
    bool m_bLineTaken = false;  // Current flows, or nobody looks.

    unsigned m_uCallId = CCall::uINVALID_ID;
    bool m_bCallFromPstn = false; // Known once the conversation has begun.
    CString m_strCalledNumber;    // Of a call to the PSTN.
    std::optional<SCallerId> m_stCallerId;

private:
    std::optional<IAnalogInterfaceMgr::ELineState> m_eLineState; // As it was last reported.
};

} // namespace JxTech
