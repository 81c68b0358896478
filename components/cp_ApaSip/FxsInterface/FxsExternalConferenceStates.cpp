#include "FxsInterface/CFxsInterfaceState.h"

// A conference on a server: the line holds both its parties, calls the server, and transfers them there.
namespace JxTech
{

namespace
{

class CFxsEcState : public CFxsInterfaceState
{
public:
    using CFxsInterfaceState::CFxsInterfaceState;

protected:
    // The far side writes the address of the conference into a call that it has led to the server.
    std::optional<CString> GetServerAddress(unsigned uCallId) const
    {
        return WithCall(uCallId, "Unable to get calling information", [](const CCall& rCall) {
            CString strAddress;
            const bool bIsServer =
                rCall.GetDstCallPeer()->GetProperties().GetPropertyStr(uCP_EXT_CONF_SERVER_URI, strAddress);
            return bIsServer ? std::optional(strAddress) : std::nullopt;
        });
    }

    void SendToServer(unsigned uCallId) const
    {
        SendCallMessageA<CCallMessageInfoTransferorTransferRequest>(uCallId, m_strServer);
    }

    // For the outcome of the last transfer nobody waits.
    void JoinServer() const
    {
        if (const unsigned uLastId = GetFirstHoldId())
        {
            SendToServer(uLastId);
            TerminateCallA(uLastId);
        }
        TransitionTo(eFXS_CONNECTED_CALL);
    }

    CString m_strServer;
};

using CFxsConnectedEcComplexState = CFxsInterfaceState;

class CFxsConnectedEcHoldState final : public CFxsEcState
{
    using CFxsEcState::CFxsEcState;

    void ActivatedActivity() override
    {
        Settle(ms_stACTIVE_AND_HELD, eMODE_CONVERSATION);
        if (Require(GetNbrOfActive() > 0))
        {
            HoldCallA(GetFirstActiveId());
        }
    }

    void CallHoldResult(unsigned uCallId, bool bOk) override
    {
        if (!IsFor(uCallId, {GetFirstActiveId()}, __func__))
        {
            return;
        }
        if (!bOk)
        {
            GoToConversation();
            return;
        }
        Calls().SetHold(uCallId);
        if (GetNbrOfHold() < 2) // The other party has left meanwhile.
        {
            TransitionTo(eFXS_CONNECTED_UNHOLDING);
            return;
        }
        TransitionTo(GetServerAddress(GetFirstHoldId()) ? eFXS_EC_UNHOLD_SERVER : eFXS_EC_CALL_SERVER);
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {GetFirstActiveId()}))
        {
            GoToHeldCall();
        }
    }
};

class CFxsConnectedEcCallServerState final : public CFxsEcState
{
    using CFxsEcState::CFxsEcState;

    void ActivatedActivity() override
    {
        Settle(ms_stTWO_HELD, eMODE_CONVERSATION);
        CCallProperties server;
        server.SetPropertyInt(uCP_EXT_CONF_FLAG, 1);
        const CCallInterfaceId gateway = GetFarEndInterface(GetSecondHoldId());
        CreateCall(server, eCC_ACTION_NONE, &gateway);
    }
    void ExitAction() override { m_ringback.Stop(); }

    void CallRinging(unsigned uCallId, bool bStreamOn, bool) override
    {
        if (IsFor(uCallId, {GetFirstActiveId()}, __func__))
        {
            m_ringback.Follow(bStreamOn);
        }
    }

    void CallConnect(unsigned uCallId) override
    {
        if (IsFor(uCallId, {GetFirstActiveId()}, __func__))
        {
            TransitionTo(eFXS_EC_TRANSFER_H2);
        }
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {GetFirstActiveId(), GetFirstHoldId(), GetSecondHoldId()}))
        {
            TerminateActiveCalls();
            GoToHeldCall();
        }
    }

    CCallInterfaceId GetFarEndInterface(unsigned uCallId) const
    {
        const CCallTableLock table = m_rContext.LockCallTable();
        CCall* const pCall = table->GetCall(uCallId);
        if (pCall == nullptr)
        {
            return {};
        }
        const CCallPeer* const pCallPeer = pCall->GetCallPeer(pCall->GetPeerCallId(uCallId));
        return JX_ASSERT(pCallPeer != nullptr) ? pCallPeer->GetInterfaceId() : CCallInterfaceId();
    }

    CLocalRingback m_ringback{*this};
};

class CFxsConnectedEcTransferH2State final : public CFxsEcState
{
    using CFxsEcState::CFxsEcState;

    void ActivatedActivity() override
    {
        if (Require(GetNbrOfActive() > 0))
        {
            Settle({.m_uActive = 1, .m_uHold = 2}, eMODE_CONVERSATION);
            m_strServer = GetServerAddress(GetFirstActiveId()).value_or("");
            m_uSentId = GetSecondHoldId();
            SendToServer(m_uSentId);
        }
    }

    void CallTransferResult(unsigned uCallId, bool bOk) override
    {
        if (uCallId == m_uSentId)
        {
            bOk ? TerminateCallA(uCallId) : TerminateActiveCalls();
            Continue();
        }
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {m_uSentId}))
        {
            Continue();
        }
    }

    void Continue() const { GetNbrOfActive() > 0 ? JoinServer() : GoToHeldCall(); }

    unsigned m_uSentId = uNO_CALL; // No longer the second held call, once the first has hung up.
};

class CFxsConnectedEcUnholdServerState final : public CFxsEcState
{
    using CFxsEcState::CFxsEcState;

    void ActivatedActivity() override
    {
        if (Require(GetNbrOfHold() > 0))
        {
            Settle(ms_stTWO_HELD, eMODE_CONVERSATION);
            m_strServer = GetServerAddress(GetFirstHoldId()).value_or("");
            UnholdCallA(GetFirstHoldId());
        }
    }

    void CallUnholdResult(unsigned uCallId, bool bOk) override
    {
        if (!IsFor(uCallId, {GetFirstHoldId()}, __func__))
        {
            return;
        }
        if (!bOk)
        {
            TransitionTo(eFXS_CONNECTED_UNHOLDING);
            return;
        }
        Calls().SetActive(uCallId);
        JoinServer();
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {GetFirstHoldId()}))
        {
            GoToHeldCall();
        }
    }
};

} // namespace

void AddFxsExternalConferenceStates(CFxsInterfaceContext& r)
{
    constexpr EFxsState eFAMILY = eFXS_EC_COMPLEX;
    r.AddState<CFxsConnectedEcComplexState>(eFAMILY, "CONNECTED EC COMPLEX", eFXS_CONNECTED_COMPLEX);
    r.AddState<CFxsConnectedEcHoldState>(eFXS_EC_HOLD, "CONNECTED EC HOLD", eFAMILY, r.eDEFAULT_SUB_STATE);
    r.AddState<CFxsConnectedEcCallServerState>(eFXS_EC_CALL_SERVER, "CONNECTED EC CALL SERVER", eFAMILY);
    r.AddState<CFxsConnectedEcTransferH2State>(eFXS_EC_TRANSFER_H2, "CONNECTED EC TRANSFER H2", eFAMILY);
    r.AddState<CFxsConnectedEcUnholdServerState>(eFXS_EC_UNHOLD_SERVER, "CONNECTED EC UNHOLD SERVER", eFAMILY);
}

} // namespace JxTech
