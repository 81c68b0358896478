#pragma once

#include "IsdnL3/CIsdnCesState.h"
#include "IsdnQ931/CIsdnSignaling.h"

namespace JxTech
{

// One input of a call, and the words in which the transitions say what they do with it.
//
// No step deletes its call. A call ends by entering the null state, and CIsdnState clears it away afterwards.
class CIsdnStep
{
public:
    const CIsdnInterfaceInfo& GetInfo() const { return m_rCall.m_rIf.m_info; }
    int GetIfNum() const { return m_rCall.m_rIf.GetIfNum(); }
    bool IsNull() const { return m_rCall.m_eState == eU0_NULL_STATE || m_rCall.m_eState == eN0_NULL_STATE; }

    CIsdnIes Cause(EIsdnIeCauseValue eCause, std::span<const uint8_t> diagnostics = {}) const
    {
        return m_rCall.m_rIf.MakeCause(eCause, diagnostics);
    }
    CIsdnIes Cause(EIsdnIeCauseValue eCause, uint8_t uDiagnostic) const { return Cause(eCause, {&uDiagnostic, 1}); }
    CIsdnIes ExpiryCause(EIsdnL3TimerId eTimer) const { return m_rCall.m_rIf.MakeExpiryCause(eTimer); }

    void Send(EIsdnMsgType eType, const CIsdnIes& rIes = {}) { m_rSignaling.SendMessage(m_rCall, m_nTei, eType, rIes); }
    void Up(EIsdnPrimitive ePrimitive, CIsdnIes ies = {}, std::optional<int> nParameter = {})
    {
        m_rSignaling.CallPrimitive(m_rCall, ePrimitive, std::move(ies), nParameter);
    }

    void Start(EIsdnL3TimerId eTimer) { m_rSignaling.StartTimer(m_rCall, eTimer); }
    void Stop(EIsdnL3TimerId eTimer) { m_rSignaling.StopTimer(m_rCall, eTimer); }
    bool IsRunning(EIsdnL3TimerId eTimer) const { return m_rSignaling.IsTimerRunning(m_rCall, eTimer); }

    void ChangeState(EIsdnState eState);
    void End(); // To the null state of its side.
    void End(EIsdnPrimitive ePrimitive, CIsdnIes ies, std::optional<int> nParameter = {});

    // Each keeps the causes for a repetition, starts the timer, and enters the state that waits for the answer.
    void SendDisconnect(const CIsdnIes& rIes, EIsdnL3TimerId eTimer = eISDN_T305);
    void SendRelease(const CIsdnIes& rIes);

    void SendStatus(CIsdnIes ies); // With the call's state, unless the list has one.
    void ReportMessageNotImplemented();

    void DeleteTerminal(const CIsdnCes& rCes);

    // What follows when there is no transition for the input.
    void UnexpectedPrimitive(EIsdnPrimitive ePrimitive) const;
    void MessageIncompatible(const char* pszHandler);

    CIsdnSignaling& m_rSignaling;
    CIsdnCesState& m_rTerminals;
    CIsdnCall& m_rCall;
    const CIsdnIes& m_rIes;                   // Those that came with the input.
    int m_nTei;                               // Who is answered: the sender of the message, else the call's peer.
    const CIsdnMessage* m_pMessage = nullptr; // When the input is a message.
    CIsdnCes* m_pCes = nullptr;               // When it is the report of a terminal's machine.

private:
    void ChangeState(EIsdnState eUser, EIsdnState eNetwork)
    {
        ChangeState(GetInfo().IsNetworkSide() ? eNetwork : eUser);
    }
};

// As some traces spell it.
inline const char* GetBoundText(EIsdnCallDirection eDirection)
{
    return eDirection == eISDN_INBOUND ? "InBound" : "OutBound";
}

} // namespace JxTech
