/*
 * Funnels what reaches one telephone line into the handlers of its current state. Requests from
 * the unit and detections from the line are wrapped in closures and posted; when one runs, it
 * first updates the shared context, then traces the event, then calls State(), so a handler finds
 * the flags already new. Flashes and digits go through the flash event manager first, which may
 * swallow them or turn them into a command. Call messages are sorted by type and handed to the
 * state directly, without posting. Power protection events go past the states, straight to the
 * interface manager.
 */
#include "FxsInterface/CFxsInterface.h"

namespace JxTech
{

JxResult CFxsInterface::InitializeCFxsInterface()
{
    // The assertion yields its condition, so it serves as the test too; whatever the
    // registration's own error was, the caller sees resFE_FAIL.
    return JX_ASSERT(JxSucceeded(RegisterECom(ms_clsid, CreateEComObject<CFxsInterface>))) ? resS_OK : resFE_FAIL;
}

void CFxsInterface::FinalizeCFxsInterface()
{
    JX_ASSERT(JxSucceeded(UnregisterECom(ms_clsid)));
}

void CFxsInterface::Initialize(const SAnalogLine& rstLine, IPotsCtrl* pPotsCtrl, IFxsProvision* pFxsProvision,
                               IFxsInterfaceMgr* pFxsMgr)
{
    m_context.Initialize(rstLine, {this, this}, this, pPotsCtrl, pFxsProvision, pFxsMgr);
}

void CFxsInterface::Activate(IEComUnknown* pServicingThread)
{
    // The flash event manager gets the thread first, because the line's start also starts that
    // manager's state machine. If the object is being released, or this activation fails, the base
    // activation is skipped.
    if (!IsReleasing() && JX_ASSERT(JxSucceeded(m_context.m_flashEventMgr.Activate(pServicingThread))))
    {
        CAnalogInterface::Activate(pServicingThread);
    }
}

void CFxsInterface::SetEnableA(bool bEnable, bool bForced)
{
    PostEvent("SetEnableA", [=, this] {
        // Once the line is stopping, both requests are dropped and m_bEnabled keeps its value;
        // only the attempt to enable leaves a trace.
        if (m_context.m_bStopping)
        {
            if (bEnable)
            {
                LineTrace(eTRACE_DEBUG, "%s - Cannot enable the line since the interface behavior is terminating.");
            }
            return;
        }
        m_context.m_bEnabled = bEnable;
        if (bEnable)
        {
            LineEventTrace("EnableLine()");
            State().EnableLine();
            return;
        }
        // The calls are released before the state hears DisableLine. Without force this code
        // leaves them alone, and the state decides with bForced false.
        if (bForced)
        {
            ReleaseAllCalls("disabled");
        }
        LineEventTrace("DisableLine(%d)", bForced);
        State().DisableLine(bForced);
    });
}

void CFxsInterface::SetLockA(bool bLock, bool bForced)
{
    PostEvent("SetLockA", [=, this] {
        // Set before the state is told, and whether or not the lock is forced; force only adds the
        // release of the calls.
        m_context.m_bLocked = bLock;
        if (!bLock)
        {
            LineEventTrace("UnlockLine()");
            State().UnlockLine();
            return;
        }
        if (bForced)
        {
            ReleaseAllCalls("lock");
        }
        LineEventTrace("LockLine(%d)", bForced);
        State().LockLine(bForced);
    });
}

// To the states it looks as if the far ends had hung up.
void CFxsInterface::ReleaseAllCalls(const char* pszWhy)
{
    for (const unsigned uCallId : m_context.m_calls.GetAllCalls())
    {
        LineTrace(eTRACE_DEBUG, "%s - Release call %d because the line is %s forced.", uCallId, pszWhy);
        // This object's own handler runs first, then the call interface is asked to release the
        // same call with the same cause. Both sides are needed: the first clears the line's view
        // of the call, the second ends the call itself.
        CallRelease(uCallId, uCAUSE_NORMAL_CLEARING, nullptr);
        m_context.m_spCallInterface->CallRelease(uCallId, uCAUSE_NORMAL_CLEARING, nullptr);
    }
}

void CFxsInterface::SetMessageIsWaitingA(bool bWaiting)
{
    PostEvent("SetMessageIsWaitingA", [=, this] {
        // The manager hears only of a change: true after true notifies nobody. The state is called
        // every time, and since UpdateMwi takes no argument the flag has to be stored before it.
        if (std::exchange(m_context.m_bMessageIsWaiting, bWaiting) != bWaiting)
        {
            m_context.m_pFxsInterfaceMgr->ServiceNotificationA(m_context.m_id,
                                                               bWaiting ? IFxsInterfaceMgr::eNOTIFY_MESSAGE_WAITING
                                                                        : IFxsInterfaceMgr::eNOTIFY_NO_MESSAGE_WAITING);
        }
        LineEventTrace("UpdateMwi(MessageIsWaiting: %s)", bWaiting ? "true" : "false");
        State().UpdateMwi();
    });
}

void CFxsInterface::ExecuteCallCompletionA(unsigned uId, const CCallProperties& rDestination)
{
    // The destination is copied into the closure, as the caller's reference may be gone by the
    // time it runs.
    PostEvent("ExecuteCallCompletionA", [=, this, destination = rDestination] {
        auto& rstHeld = m_context.m_stCallCompletionToExecute;
        // The newcomer wins here: if 7 is held and 8 arrives, the clash is traced, 8 takes the
        // place of 7 and the state is told to execute. A poll is treated the other way round.
        if (rstHeld)
        {
            LineTrace(eTRACE_ERROR,
                      "%s - ExecuteCallCompletionA - Trying to execute the call completion %d while the call "
                      "completion %d is still active.",
                      uId, rstHeld->m_uId);
            LineTrace(eTRACE_ERROR, "%s - A call completion to execute is replaced by another call completion.");
        }
        LineEventTrace("ExecuteCallCompletion(%d)", uId);
        rstHeld = {uId, destination};
        State().ExecuteCallCompletion();
    });
}

void CFxsInterface::PollCallCompletionA(unsigned uId, const CCallProperties& rDestination)
{
    PostEvent("PollCallCompletionA", [=, this, destination = rDestination] {
        auto& rstHeld = m_context.m_stCallCompletionToPoll;
        // The one already held wins: if 7 is held and 8 arrives, 8 is answered at once with
        // eCC_POLL_ABANDONED and the state hears nothing. The answer matters, since the manager
        // would otherwise get no result for 8 from here.
        if (rstHeld)
        {
            LineTrace(eTRACE_ERROR,
                      "%s - PollCallCompletionA - Trying to poll a call completion %d while the call completion %d is "
                      "still active.",
                      uId, rstHeld->m_uId);
            m_context.m_pFxsInterfaceMgr->PollCallCompletionResultA(m_context.m_id, uId, eCC_POLL_ABANDONED);
            return;
        }
        LineEventTrace("PollCallCompletionA(%d)", uId);
        rstHeld = {uId, destination};
        State().PollCallCompletion();
    });
}

void CFxsInterface::CancelCallCompletionA(unsigned uId)
{
    PostEvent("CancelCallCompletionA", [=, this] {
        // Whatever is held is taken out, even under another id; a mismatch is traced and the
        // cancellation still goes on. With nothing held, the state is told all the same. A held
        // poll is not touched.
        const auto stHeld = std::exchange(m_context.m_stCallCompletionToExecute, std::nullopt);
        if (stHeld && stHeld->m_uId != uId)
        {
            LineTrace(eTRACE_ERROR,
                      "%s - CancelCallCompletionA - Call completion ID missmatch. Receive %d and expect %d.", uId,
                      stHeld->m_uId);
        }
        LineEventTrace("CancelCallCompletion(%d)", uId);
        State().CancelCallCompletion();
    });
}

void CFxsInterface::BypassInUseA(bool bInUse)
{
    PostEvent("BypassInUseA", [=, this] {
        LineEventTrace("BypassInUse(%d)", bInUse);
        State().BypassInUse(bInUse);
    });
}

void CFxsInterface::OnCallMessage(unsigned uCallId, const ICallMessageInfo& rMessage)
{
    // The kinds are tried in turn and the first match takes the message; what matches none goes to
    // the base class.
    if (const auto* pHold = CallInfoAs<CCallMessageInfoHoldResult>(&rMessage))
    {
        LineEventTrace("CallHoldResult(%d, %d)", uCallId, pHold->IsSuccess());
        State().CallHoldResult(uCallId, pHold->IsSuccess());
    }
    else if (const auto* pResume = CallInfoAs<CCallMessageInfoResumeResult>(&rMessage))
    {
        LineEventTrace("CallUnholdResult(%d, %d)", uCallId, pResume->IsSuccess());
        // The resume has been answered, well or badly, so no call is waiting for one any more.
        // This comes before the state's handler, which may ask for another resume that must not be
        // wiped out.
        m_context.m_uResumingId = 0;
        State().CallUnholdResult(uCallId, pResume->IsSuccess());
    }
    else if (const auto* pTransfer = CallInfoAs<CCallMessageInfoTransferorTransferResult>(&rMessage))
    {
        LineEventTrace("CallTransferResult(%d, %d)", uCallId, pTransfer->IsSuccess());
        State().CallTransferResult(uCallId, pTransfer->IsSuccess());
    }
    else if (const auto* pConference = CallInfoAs<CCallMessageInfoConferenceCommandResult>(&rMessage))
    {
        LineEventTrace("ConferenceCommandResult(%d, %d)", uCallId, pConference->IsSuccess());
        State().ConferenceCommandResult(uCallId, pConference->IsSuccess());
    }
    else if (const auto* pTone = CallInfoAs<CCallMessageInfoCallWaitingTonePlay>(&rMessage))
    {
        LineEventTrace("CallWaitingToneRelay(%d, 1, %s, %s)", uCallId, pTone->GetNumber().CStr(),
                       pTone->GetName().CStr());
        State().CallWaitingToneRelay(uCallId, true, pTone->GetNumber(), pTone->GetName());
    }
    else if (rMessage.GetType() == ICallMessageInfo::eCALL_WAITING_TONE_STOP)
    {
        LineEventTrace("CallWaitingToneRelay(%d, 0)", uCallId);
        State().CallWaitingToneRelay(uCallId, false, {}, {});
    }
    else
    {
        CAnalogInterface::OnCallMessage(uCallId, rMessage);
    }
}

void CFxsInterface::ConfigA(ICallServicesProvision::EConfigRuleType eType, std::optional<CCallProperties> target,
                            bool bLast)
{
    // The target arrives by value and is moved into the closure, which then owns it until it has
    // run.
    PostEvent("ConfigA", [=, this, target = std::move(target)] {
        LineEventTrace("Config(%d)", eType);
        State().Config(eType, target, bLast);
    });
}

void CFxsInterface::OnHookDetectA(unsigned)
{
    PostEvent("OnHookDetectA", [this] {
        // The flag follows the hook itself, whatever the state makes of the event.
        m_context.m_bOffHook = false;
        LineEventTrace("OnHook()");
        State().OnHook();
    });
}

void CFxsInterface::OffHookDetectA(unsigned)
{
    PostEvent("OffHookDetectA", [this] {
        m_context.m_bOffHook = true;
        LineEventTrace("OffHook()");
        State().OffHook();
    });
}

void CFxsInterface::FlashDetectedA(unsigned)
{
    // The answer of Obey is ignored: a flash is never a key, so there is nothing left to pass on.
    PostEvent("FlashDetectedA", [this] { Obey(m_context.m_flashEventMgr.Flash()); });
}

void CFxsInterface::DtmfDetectA(unsigned, char cDigit)
{
    PostEvent("DtmfDetectA", [=, this] {
        // A digit reaches the state only if the flash event manager calls it a plain key. While a
        // command is being dialled the digit stops here.
        if (Obey(m_context.m_flashEventMgr.Dtmf(cDigit)))
        {
            LineEventTrace("Dtmf(%c)", cDigit);
            State().Dtmf(cDigit);
        }
    });
}

void CFxsInterface::DtmfTerminatedA(unsigned, char cDigit)
{
    PostEvent("DtmfTerminatedA", [=, this] {
        // The release is judged on its own, as this is where the digit of a command counts.
        if (Obey(m_context.m_flashEventMgr.DtmfTerminated(cDigit)))
        {
            LineEventTrace("DtmfTerminated(%c)", cDigit);
            State().DtmfTerminated(cDigit);
        }
    });
}

bool CFxsInterface::Obey(const CFlashEventMgr::SResult& rstResult)
{
    // A command for a conference, for example, has the value 4: the state gets Flash(4) and the
    // result is false, so the digit that chose it is not dialled as well. eNOTHING calls no
    // handler and is false too.
    if (rstResult.m_eKind == CFlashEventMgr::SResult::eCOMMAND)
    {
        LineEventTrace("Falsh(%d)", rstResult.m_eCommand);
        State().Flash(rstResult.m_eCommand);
    }
    return rstResult.m_eKind == CFlashEventMgr::SResult::eKEY;
}

void CFxsInterface::DialDtmfStringTerminatedA(unsigned)
{
    PostEvent("DialDtmfStringTerminatedA", [this] {
        LineEventTrace("DialDtmfStringTerminated()");
        State().DialDtmfStringTerminated();
    });
}

void CFxsInterface::CallerIdTerminatedA(unsigned, bool bSuccess)
{
    PostEvent("CallerIdTerminatedA", [=, this] {
        LineEventTrace("CallerIdTerminated(%d)", bSuccess);
        // Success is only traced; the state goes on in the same way when the caller's identity
        // could not be sent.
        State().CallerIdTerminated();
    });
}

void CFxsInterface::VmwiTerminatedA(unsigned, bool bSuccess)
{
    PostEvent("VmwiTerminatedA", [=, this] {
        LineEventTrace("VmwiTerminated(%d)", bSuccess);
        State().VmwiTerminated(bSuccess);
    });
}

void CFxsInterface::PowerProtectionStartA(unsigned, unsigned uSeconds)
{
    ReportPowerEvent(IFxsInterfaceMgr::eNOTIFY_POWER_PROTECTION_START, uSeconds);
}

void CFxsInterface::PowerProtectionEndDetectA(unsigned)
{
    ReportPowerEvent(IFxsInterfaceMgr::eNOTIFY_POWER_PROTECTION_END, 0);
}

void CFxsInterface::PowerProtectionLowerILoopDetectA(unsigned, unsigned uCurrentMa)
{
    ReportPowerEvent(IFxsInterfaceMgr::eNOTIFY_POWER_PROTECTION_LOWER_LOOP_CURRENT, uCurrentMa);
}

void CFxsInterface::ReportPowerEvent(IFxsInterfaceMgr::ENotification eNotification, unsigned uValue)
{
    // The meaning of uValue depends on the notification: seconds for the start, milliamperes for a
    // lower loop current, 0 for the end.
    Post([=, this] {
        m_context.m_pFxsInterfaceMgr->PowerProtectionEventA(m_context.m_id, eNotification, static_cast<int>(uValue));
    });
}

} // namespace JxTech
