#pragma once

#include "AnalogLine/CAnalogLineContext.h"
#include "AnalogLine/CLineToneProvision.h"
#include "Architecture/CState.h"

#include <span>

namespace JxTech
{

// A state of a telephone or of a network line: the events that both know, and what both do to their line and their
// calls. An event that a state does not override goes to its parent, and ends at the root with a trace.
//
// A transition has run to its end when TransitionTo returns, so it is the last thing that a handler does.
class CAnalogLineState : public CState
{
    using Self = CAnalogLineState;

public:
    using enum CLineToneProvision::EToneScenario;

    static constexpr unsigned uNO_CALL = CCall::uINVALID_ID;

    unsigned GetNumber() const { return m_uState; }

    // bForced: the calls end now.
    virtual void DisableLine(bool bForced) { PassUp(__func__, &Self::DisableLine, bForced); }
    virtual void EnableLine() { PassUp(__func__, &Self::EnableLine); }
    virtual void LockLine(bool bForced) { PassUp(__func__, &Self::LockLine, bForced); }
    virtual void UnlockLine() { PassUp(__func__, &Self::UnlockLine); }

    virtual void DtmfTerminated(char cDigit) { PassUp(__func__, &Self::DtmfTerminated, cDigit); }
    virtual void DialDtmfStringTerminated() { PassUp(__func__, &Self::DialDtmfStringTerminated); }
    virtual void MakeCall(const CCallProperties& rCalled) { PassUp(__func__, &Self::MakeCall, rCalled); }
    virtual void OnTimer(unsigned uTimer) { PassUp(__func__, &Self::OnTimer, uTimer); }

    virtual void CallSetup(unsigned uCallId) { PassUp(__func__, &Self::CallSetup, uCallId); }
    // bProgress: the far end has sound for the caller, and does not say that it rings.
    virtual void CallRinging(unsigned uCallId, bool bStreamOn, bool bProgress)
    {
        PassUp(__func__, &Self::CallRinging, uCallId, bStreamOn, bProgress);
    }
    virtual void CallConnect(unsigned uCallId) { PassUp(__func__, &Self::CallConnect, uCallId); }
    virtual void CallRelease(unsigned uCallId, unsigned uCause)
    {
        PassUp(__func__, &Self::CallRelease, uCallId, uCause);
    }
    virtual void ReceiveDtmfString(unsigned uCallId, const CString& rstrDigits)
    {
        PassUp(__func__, &Self::ReceiveDtmfString, uCallId, rstrDigits);
    }
    virtual void RemoteHold(unsigned uCallId, bool bHeld) { PassUp(__func__, &Self::RemoteHold, uCallId, bHeld); }
    virtual void TransferRequest(unsigned uCallId) { PassUp(__func__, &Self::TransferRequest, uCallId); }

protected:
    // The ring-back that the line plays itself for as long as the far end alerts without sound.
    class CLocalRingback
    {
    public:
        explicit CLocalRingback(const CAnalogLineState& rState) : m_rState(rState) {}

        void Follow(bool bStreamOn) { Play(!bStreamOn); }
        void Stop() { Play(false); }

    private:
        void Play(bool bPlay);

        const CAnalogLineState& m_rState;
        bool m_bPlaying = false;
    };

    // Sounds digits on the line, in pieces that the line engine can take, with a second for each pause character.
    class CDtmfDialer
    {
    public:
        explicit CDtmfDialer(CAnalogLineContext& rLine) : m_rLine(rLine) {}

        void Dial(const CString& rstrDigits); // Behind those that still wait.
        // When a piece has sounded, or the pause timer has run. False: nothing is left.
        bool Continue();
        void Stop();

    private:
        static constexpr size_t uMAX_PIECE = 19;
        static constexpr unsigned uPAUSE_MS = 1000;

        enum EPhase
        {
            eIDLE,
            eSOUNDING,
            ePAUSING
        };

        CAnalogLineContext& m_rLine;
        CString m_strDigits;
        EPhase m_ePhase = eIDLE;
    };

    CAnalogLineState(CAnalogLineContext& rLine, unsigned uState) : m_rLine(rLine), m_uState(uState) {}

    // When the state has become the current one: a sub-state to go on to at once, or else its own work.
    virtual unsigned ActivatedChildState() const { return CAnalogLineContext::uNO_STATE; }
    virtual void ActivatedActivity() {}

    void TransitionTo(unsigned uState) const;

    template <typename TState, typename... TParams>
    void PassUp(const char* pszEvent, void (TState::*pfnEvent)(TParams...), std::type_identity_t<TParams>... params)
    {
        TraceNotHandled(pszEvent);
        if (GetParent() != nullptr)
        {
            (static_cast<TState*>(GetParent())->*pfnEvent)(params...);
        }
    }
    void TraceNotHandled(const char* pszEvent) const;
    void TraceUnexpectedCall(unsigned uCallId, const char* pszEvent, std::span<const unsigned> expected) const;

    EJxPackageId GetPackage() const { return m_rLine.GetPackage(); }
    const char* GetDisplayId() const { return m_rLine.GetDisplayId(); }
    const char* GetDisplayName() const { return GetName().CStr(); }

    // One-shot. The expiry goes to whichever state is current then.
    void StartTimer(unsigned uTimer, unsigned uMs) const { m_rLine.StartTimer(uTimer, uMs); }
    void StopTimer(unsigned uTimer) const { m_rLine.m_stOwner.m_pDigitsMgr->StopTimer(uTimer); }

    // The line has its DSP channel once, however often it asks. Without bUseReserve the last ones are left to calls.
    bool ReserveChannel(bool bUseReserve = true) const;
    void FreeChannel() const;

    void PlayToneA(CLineToneProvision::EToneScenario eScenario) const;
    void PlayFailureTone() const { PlayToneA(CLineToneProvision::GetToneFromCauseCallSetup(m_rLine.m_uLastCause)); }
    void StopToneA() const { m_rLine.m_pLineCtrl->StopToneA(m_rLine.m_uChannelId); }
    bool IsHeldByFarEnd(unsigned uCallId) const;
    // The tone, or the music, that the line hears while the far end holds this call.
    void UpdateHoldTone(unsigned uCallId) const;
    void StopHoldTone() const;

    bool HasVoiceInformation() const;
    void StartVoiceInformation() const; // After the '*' that asks for it.

    // Makes the call, offers it to the call manager and answers its id. Without a destination it is routed.
    unsigned PlaceCall(CCallProperties calling, const CCallProperties& rCalled,
                       const CCallInterfaceId* pDestination = nullptr) const;
    // Calls the transfer target in place of this call's far end, without the marks that the line has left on that
    // call. When it cannot, it rejects the transfer and answers uNO_CALL.
    unsigned CallTransferTarget(unsigned uCallId, std::initializer_list<ECallPropertyType> marks) const;
    bool AddRefCall(unsigned uCallId) const; // Takes part in a call that is offered. False: it is gone.

    // These refuse uNO_CALL.
    void SendCallProgressA(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo) const;
    void SendCallConnectA(unsigned uCallId) const;
    void ReleaseCall(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo) const;
    template <typename TInfo, typename... TArguments>
    void SendCallMessageA(unsigned uCallId, const TArguments&... arguments) const
    {
        if (JX_ASSERT(uCallId != uNO_CALL))
        {
            m_rLine.m_spCallInterface->CallMessage(uCallId, std::make_unique<TInfo>(arguments...));
        }
    }
    // The transferor may know already, from the target's own answer.
    void TransferRejectA(unsigned uCallId) const
    {
        SendCallMessageA<CCallMessageInfoTransfereeTransferReject>(uCallId);
    }

private:
    void ActivatedAction() final;
    void SetCurrentState(CState* pState) final;

    void StampWithLine(CCallProperties& rProperties) const;
    void PlayHoldTone(bool bPlay) const;
    const char* GetHoldToneName() const { return m_rLine.m_bMusicOnHold ? "music on hold." : "hold tone"; }

    CAnalogLineContext& m_rLine;
    const unsigned m_uState;
};

} // namespace JxTech
