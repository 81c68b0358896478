/*
 * Builds and breaks up a three-party call as a chain of small states, which mostly send a request
 * on entry and wait for its answer. The way in is the active call, then the held call, then the
 * mix; the way out takes the second call to hold and then gives the first one back its plain
 * conversation. The states share the call lists and m_uConferenceChannelId, which the first step
 * reserves and the enclosing state frees. Where a step can end in several ways, the next state is
 * picked by counting calls, so the lists must be up to date before the choice is made.
 */
#include "FxsInterface/CFxsInterfaceState.h"

// A conference of three on the unit's own DSP. Each call is asked in turn to move its voice to a channel, into the mix
// and out of it again. A party that hangs up while the other one is being asked is missed by the next step.
namespace JxTech
{

namespace
{

class CFxsConferenceState : public CFxsInterfaceState
{
public:
    using CFxsInterfaceState::CFxsInterfaceState;

protected:
    using CRequest = CCallMessageInfoConferenceCommandRequest;

    // The active call is given the line's own channel and the held one the reserved conference
    // channel, so that the two voices arrive apart and can be mixed.
    void PrepareConference(unsigned uCallId, unsigned uChannelId) const
    {
        SendCallMessageA<CRequest>(uCallId, uChannelId, CRequest::eCONFERENCE);
    }
    // Puts a call back on the line's own channel, whichever one it had in the conference. eAs says
    // what it becomes: eBASICCALL for the party who goes on talking, eQUIETHOLD for one who is to
    // be held.
    void QuitConference(unsigned uCallId, CRequest::ECommand eAs) const
    {
        SendCallMessageA<CRequest>(uCallId, GetChannelId(), eAs);
    }

    // Decides by count alone: an active call that is left must first be taken out of the
    // conference, while with 0 there is nobody to ask and the held call is next.
    void Restore() const { GetNbrOfActive() > 0 ? TransitionTo(eFXS_CONFERENCE_RESTORE) : GoToHeldCall(); }
    // A mix needs two active calls. If one party has left or refused, the count is 1 and Restore
    // takes the remaining call back to plain conversation.
    void Mix() const { GetNbrOfActive() == 2 ? TransitionTo(eFXS_CONFERENCE_STARTED) : Restore(); }
};

// A step that waits for the answer of the first active call.
class CFxsAskingActiveState : public CFxsConferenceState
{
public:
    using CFxsConferenceState::CFxsConferenceState;

    // Without the active call there is no answer left to wait for, so the held one gets its turn.
    // A release for which TakeRelease gives false leaves the state waiting.
    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {GetFirstActiveId()}))
        {
            GoToHeldCall();
        }
    }
};

// One that waits for that of the held call.
class CFxsAskingHeldState : public CFxsConferenceState
{
public:
    using CFxsConferenceState::CFxsConferenceState;

    // The active call may already have agreed to the conference, so it has to be taken back
    // through Restore and not straight to conversation.
    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {GetFirstHoldId()}))
        {
            Restore();
        }
    }
};

// Encloses the conference states and looks after the reserved channel for them, so the steps
// inside never free it themselves.
class CFxsConnectedConferenceComplexState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    void ExitAction() override
    {
        // Zero means that no channel is reserved, as after a failed reservation. Clearing the id
        // keeps it from being freed twice and lets the assertion in ReserveConferenceChannel hold
        // at the next attempt. The started state passes the same id to StopConferenceA, so it has
        // to exit before this one.
        if (m_rContext.m_uConferenceChannelId != 0)
        {
            Pots().FreeConferenceChannel(std::exchange(m_rContext.m_uConferenceChannelId, 0));
        }
    }

    void Flash(EFlashCommand) override {}

    void OnHook() override
    {
        // Held calls are ended along with the active ones, while hanging up in a plain
        // conversation ends just the active ones.
        for (const unsigned uCallId : Calls().GetAllCalls())
        {
            TerminateCallA(uCallId);
        }
        TransitionTo(eFXS_ONHOOK_COMPLEX);
    }
};

class CFxsConnectedConferencePrepareActiveState final : public CFxsAskingActiveState
{
    using CFxsAskingActiveState::CFxsAskingActiveState;

    void ActivatedActivity() override
    {
        Settle(ms_stACTIVE_AND_HELD, eMODE_CONVERSATION);
        if (!Require(GetNbrOfActive() > 0))
        {
            return;
        }
        if (ReserveConferenceChannel())
        {
            PrepareConference(GetFirstActiveId(), GetChannelId());
            return;
        }

        // A plain flash is the user's only way to his held party, too.
        const bool bStay = Services().m_bFlashDigitActivation;
        ServiceNotification(eNOTIFY_CONFERENCE_NO_RESOURCE);
        LineTrace(eTRACE_WARNING, "%s - Cannot reserve conference channel. %s.",
                  bStay ? "Stay in second call" : "Switch active and hold call instead");
        // With flash and digit the user can give another command in the second-call state.
        // Otherwise the two calls are swapped: the holding state puts the active one on hold, and
        // with two held the unholding state resumes the other.
        TransitionTo(bStay ? eFXS_CONNECTED_SECONDCALL : eFXS_CONNECTED_HOLDING);
    }

    void ConferenceCommandResult(unsigned uCallId, bool bOk) override
    {
        if (IsFor(uCallId, {GetFirstActiveId()}, __func__))
        {
            // The held party may have hung up in the meantime. With 1 held the chain goes on to
            // ask it; with 0 the active call, which has just agreed, is taken out again. A refusal
            // needs no such step, as the call never joined.
            const EFxsState eNext = GetNbrOfHold() > 0 ? eFXS_CONFERENCE_PREPAREHOLD : eFXS_CONFERENCE_RESTORE;
            bOk ? TransitionTo(eNext) : GoToConversation();
        }
    }

    bool ReserveConferenceChannel() const
    {
        JX_ASSERT(m_rContext.m_uConferenceChannelId == 0);
        unsigned uChannelId = 0;
        const bool bReserved = Pots().ReserveConferenceChannel(GetChannelId(), &uChannelId);
        // Stored as 0 on failure, which the exit action of the enclosing state takes as nothing to
        // free.
        m_rContext.m_uConferenceChannelId = bReserved ? uChannelId : 0;
        return bReserved;
    }
};

class CFxsConnectedConferencePrepareHoldState final : public CFxsAskingHeldState
{
    using CFxsAskingHeldState::CFxsAskingHeldState;

    void ActivatedActivity() override
    {
        Settle(ms_stACTIVE_AND_HELD, eMODE_CONVERSATION);
        // Either party may have gone since the step before, so both counts are checked again.
        if (Require(GetNbrOfHold() > 0 && GetNbrOfActive() > 0))
        {
            PrepareConference(GetFirstHoldId(), m_rContext.m_uConferenceChannelId);
        }
    }

    void ConferenceCommandResult(unsigned uCallId, bool bOk) override
    {
        if (!IsFor(uCallId, {GetFirstHoldId()}, __func__))
        {
            return;
        }
        if (bOk)
        {
            // Must come before Mix, which counts the active calls: 1 becomes 2 and the mix starts.
            // After a refusal the count stays at 1 and Mix leads to the restore state.
            Calls().SetActive(uCallId);
        }
        Mix();
    }
};

class CFxsConnectedConferenceStartedState final : public CFxsConferenceState
{
    using CFxsConferenceState::CFxsConferenceState;

    void ActivatedActivity() override
    {
        Settle(ms_stTWO_ACTIVE, eMODE_CONVERSATION);
        // Kept because a party may be released, ended or put on hold before ExitAction runs, and
        // the end notification has to name the same pair as the start.
        m_uFirstId = GetFirstActiveId();
        m_uSecondId = GetSecondActiveId();
        if (Require(GetNbrOfActive() == 2))
        {
            Pots().StartConferenceA(GetChannelId(), m_rContext.m_uConferenceChannelId);
            ServiceNotification(eNOTIFY_CONFERENCE_START, m_uFirstId, m_uSecondId);
            m_rContext.m_flashEventMgr.Enable(eFLASH_COMMAND_SECOND_CALL |
                                              (MayUse(&SServices::m_bAttendedTransfer) ? eFLASH_COMMAND_TRANSFER : 0U));
        }
    }

    void ExitAction() override
    {
        // Also runs on the way to the holding state. If the hold is then refused, entering this
        // state again starts the mix and sends the start notification anew.
        Pots().StopConferenceA(GetChannelId(), m_rContext.m_uConferenceChannelId);
        ServiceNotification(eNOTIFY_CONFERENCE_END, m_uFirstId, m_uSecondId);
        m_rContext.m_flashEventMgr.Disable();
    }

    void Flash(EFlashCommand eFlashCommand) override
    {
        if (eFlashCommand == eFLASH_COMMAND_SECOND_CALL)
        {
            TransitionTo(eFXS_CONFERENCE_HOLDING);
        }
        else if (eFlashCommand == eFLASH_COMMAND_TRANSFER)
        {
            Transfer();
        }
        else
        {
            JX_ASSERT(eFlashCommand == eFLASH_COMMAND_GENERIC);
            // A plain flash drops the party who was active before the conference and keeps the one
            // brought in from hold.
            TerminateCallA(m_uFirstId);
            Restore();
        }
    }

    void OnHook() override { TransfersOnHook() ? Transfer() : CFxsInterfaceState::OnHook(); }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {m_uFirstId, m_uSecondId}))
        {
            Restore();
        }
    }

    void Transfer() const
    {
        RequestTransfer(eNOTIFY_ATTENDED_TRANSFER, m_uFirstId, m_uSecondId, eFXS_CONFERENCE_TRANSFERING);
    }

    unsigned m_uFirstId = uNO_CALL; // The one that was active when the user asked for the conference.
    unsigned m_uSecondId = uNO_CALL;
};

class CFxsConnectedConferenceRestoreState final : public CFxsAskingActiveState
{
    using CFxsAskingActiveState::CFxsAskingActiveState;

    void ActivatedActivity() override
    {
        Settle(ms_stACTIVE_AND_HELD, eMODE_CONVERSATION);
        if (Require(GetNbrOfActive() > 0))
        {
            QuitConference(GetFirstActiveId(), CRequest::eBASICCALL);
        }
    }

    void ConferenceCommandResult(unsigned uCallId, bool bOk) override
    {
        if (!IsFor(uCallId, {GetFirstActiveId()}, __func__))
        {
            return;
        }
        if (bOk)
        {
            GoToConversation();
            return;
        }
        // A call that cannot be taken out of the conference is ended rather than left half in it,
        // and the held one gets its turn.
        TerminateCallA(uCallId);
        GoToHeldCall();
    }
};

class CFxsConnectedConferenceHoldingState final : public CFxsConferenceState
{
    using CFxsConferenceState::CFxsConferenceState;

    void ActivatedActivity() override
    {
        Settle(ms_stTWO_ACTIVE, eMODE_CONVERSATION);
        if (Require(GetNbrOfActive() == 2))
        {
            // Kept by id because positions shift: with calls 5 and 8, if 5 hangs up while 8 is
            // being asked, 8 becomes the first active call and there is no second.
            m_uHoldingId = GetSecondActiveId();
            HoldCallA(m_uHoldingId);
            // Without a limit, a far end that does not answer would leave the user with neither
            // the conference nor a single call.
            StartTimer(eTIMER_HOLD_ANSWER, uHOLD_ANSWER_MS);
        }
    }
    void ExitAction() override { StopTimer(eTIMER_HOLD_ANSWER); }

    void CallHoldResult(unsigned uCallId, bool bOk) override
    {
        if (!IsFor(uCallId, {m_uHoldingId}, __func__))
        {
            return;
        }
        if (!bOk)
        {
            // With both calls still active the conference starts again; if the other party has
            // left, the remaining call is taken back alone.
            Mix();
            return;
        }
        // Must come before the transition, as the next state finds its call through
        // GetFirstHoldId.
        Calls().SetHold(uCallId);
        TransitionTo(eFXS_CONFERENCE_HOLDRESTORE);
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {m_uHoldingId}))
        {
            Restore();
        }
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_HOLD_ANSWER)
        {
            CFxsInterfaceState::OnTimer(uTimer);
            return;
        }
        GiveUpHolding(m_uHoldingId);
        Restore();
    }

    unsigned m_uHoldingId = uNO_CALL;
};

// The held call leaves the conference first, then the active one. With 5 active and 8 held, 8 is
// asked here to become a quiet hold, the restore state asks 5 to become a basic call, and the user
// talks to 5 with 8 still on hold.
class CFxsConnectedConferenceHoldRestoreState final : public CFxsAskingHeldState
{
    using CFxsAskingHeldState::CFxsAskingHeldState;

    void ActivatedActivity() override
    {
        Settle(ms_stACTIVE_AND_HELD, eMODE_CONVERSATION);
        if (Require(GetNbrOfHold() > 0))
        {
            QuitConference(GetFirstHoldId(), CRequest::eQUIETHOLD);
        }
    }

    void ConferenceCommandResult(unsigned uCallId, bool bOk) override
    {
        if (!IsFor(uCallId, {GetFirstHoldId()}, __func__))
        {
            return;
        }
        if (!bOk)
        {
            TerminateCallA(uCallId);
        }
        Restore();
    }
};

// The transfer proper starts from one active and one held call, so the second party is taken out
// of the mix and set on hold before eFXS_TRANSFERING takes over.
class CFxsConnectedConferenceTransferingState final : public CFxsConferenceState
{
    using CFxsConferenceState::CFxsConferenceState;

    void ActivatedActivity() override
    {
        Settle(ms_stTWO_ACTIVE, eMODE_CONVERSATION);
        if (Require(GetNbrOfActive() == 2, eFXS_ONHOOK_COMPLEX))
        {
            QuitConference(GetSecondActiveId(), CRequest::eQUIETHOLD);
        }
    }

    void OnHook() override {} // Who has asked for the transfer need not wait for it.

    void OffHook() override
    {
        LineTrace(eTRACE_ERROR, "%s  - Cannot transfer the call %d to %d because the user off hook to quickly.",
                  GetSecondActiveId(), GetFirstActiveId());
        // The handset is up, so the line goes to eFXS_CONTROL_COMPLEX; a refusal or a release ends
        // on hook instead.
        Abandon(eFXS_CONTROL_COMPLEX);
    }

    void ConferenceCommandResult(unsigned uCallId, bool bOk) override
    {
        if (!IsFor(uCallId, {GetSecondActiveId()}, __func__))
        {
            return;
        }
        if (!bOk)
        {
            Abandon(eFXS_ONHOOK_COMPLEX);
            return;
        }
        Calls().SetHold(uCallId);
        TransitionTo(eFXS_TRANSFERING);
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        // A transfer needs both parties, so the loss of either one ends it.
        if (TakeRelease(uCallId, {GetFirstActiveId(), GetSecondActiveId()}))
        {
            Abandon(eFXS_ONHOOK_COMPLEX);
        }
    }

    void Abandon(EFxsState eState) const
    {
        ValidateCalls(ms_stONE_ACTIVE); // The second goes first.
        TerminateActiveCalls();
        TransitionTo(eState);
    }
};

} // namespace

void AddFxsConferenceStates(CFxsInterfaceContext& r)
{
    constexpr EFxsState eFAMILY = eFXS_CONFERENCE_COMPLEX;
    r.AddState<CFxsConnectedConferenceComplexState>(eFAMILY, "CONNECTED CONFERENCE COMPLEX", eFXS_CONNECTED_COMPLEX);
    // Being the default child, this is where a transition to eFXS_CONFERENCE_COMPLEX arrives, so a
    // new conference begins by reserving its channel.
    r.AddState<CFxsConnectedConferencePrepareActiveState>(
        eFXS_CONFERENCE_PREPAREACTIVE, "CONNECTED CONFERENCE PREPAREACTIVE", eFAMILY, r.eDEFAULT_SUB_STATE);
    r.AddState<CFxsConnectedConferencePrepareHoldState>(eFXS_CONFERENCE_PREPAREHOLD, "CONNECTED CONFERENCE PREPAREHOLD",
                                                        eFAMILY);
    r.AddState<CFxsConnectedConferenceStartedState>(eFXS_CONFERENCE_STARTED, "CONNECTED CONFERENCE STARTED", eFAMILY);
    r.AddState<CFxsConnectedConferenceHoldingState>(eFXS_CONFERENCE_HOLDING, "CONNECTED CONFERENCE HOLDING", eFAMILY);
    r.AddState<CFxsConnectedConferenceHoldRestoreState>(eFXS_CONFERENCE_HOLDRESTORE, "CONNECTED CONFERENCE HOLDRESTORE",
                                                        eFAMILY);
    r.AddState<CFxsConnectedConferenceRestoreState>(eFXS_CONFERENCE_RESTORE, "CONNECTED CONFERENCE RESTORE", eFAMILY);
    r.AddState<CFxsConnectedConferenceTransferingState>(eFXS_CONFERENCE_TRANSFERING, "CONNECTED CONFERENCE TRANSFERING",
                                                        eFAMILY);
}

} // namespace JxTech
