/*
 * Turns hook flashes and the digits after them into commands, by a state machine whose states
 * nest. Ask sends in an event and returns what the handlers left in m_stResult. After Enable, if
 * flash digits are in service, a flash mutes the user's channels and plays dial tone, and a digit
 * pressed and released then picks a command. Otherwise the machine stays idle, where a flash is a
 * command by itself. Disable leads back to idle from wherever it is.
 */
#include "FxsInterface/CFlashEventMgr.h"

#include "FxsInterface/CFxsInterfaceContext.h"

namespace JxTech
{

namespace
{

// A key held longer than this is given up, and the machine waits for a flash again.
constexpr unsigned uKEY_RELEASE_MS = 10'000;

// Both lists are indexed by number, so they must keep the order of the states and events.
constexpr const char* ms_apszSTATES[] = {"ROOT",         "IDLE",      "WAITING_FLASH",
                                         "DTMF COMPLEX", "WAIT DTMF", "WAIT DTMF TERMINATED"};
constexpr const char* ms_apszEVENTS[] = {"ENTRY",           "ACTIVITY", "EXIT",    "FLASH",  "DTMF",
                                         "DTMF TERMINATED", "ENABLE",   "DISABLE", "TIMEOUT"};

const char* GetName(std::span<const char* const> names, int nNumber)
{
    if (nNumber == IStateMachine::eSTATE_NONE)
    {
        return "NONE";
    }
    // The cast makes a negative number huge, so one comparison refuses both ends.
    return JX_ASSERT(static_cast<size_t>(nNumber) < names.size()) ? names[nNumber] : "UNKNOWN";
}

} // namespace

// Each pair is the parent and the state to enter first inside. Going to eSTATE_DTMF_COMPLEX
// therefore ends in eSTATE_WAIT_DTMF.
const IStateMachine::SState CFlashEventMgr::ms_astSTATES[] = {
    {eSTATE_NONE, eSTATE_IDLE},      {eSTATE_ROOT, eSTATE_NONE},         {eSTATE_ROOT, eSTATE_NONE},
    {eSTATE_ROOT, eSTATE_WAIT_DTMF}, {eSTATE_DTMF_COMPLEX, eSTATE_NONE}, {eSTATE_DTMF_COMPLEX, eSTATE_NONE}};

// Short names keep the table below readable: a row for each state, a column for each event. A
// nullptr hands the event to the parent, so a flash or a disable during either digit state is
// dealt with by OnDtmfComplex.
#define ROOT &Run<&CFlashEventMgr::OnRoot>
#define IDLE &Run<&CFlashEventMgr::OnIdle>
#define WAIT &Run<&CFlashEventMgr::OnWaitingFlash>
#define MUTE &Run<&CFlashEventMgr::OnDtmfComplex>
#define TONE &Run<&CFlashEventMgr::OnWaitDtmf>
#define DOWN &Run<&CFlashEventMgr::OnWaitDtmfTerminated>
// clang-format off
const IStateMachine::Action CFlashEventMgr::ms_apfnACTIONS[] = {
//  ENTRY    ACTIVITY EXIT     FLASH    DTMF     DTMF T.  ENABLE   DISABLE  TIMEOUT
    ROOT,    ROOT,    ROOT,    ROOT,    ROOT,    ROOT,    ROOT,    ROOT,    ROOT,
    nullptr, nullptr, nullptr, IDLE,    IDLE,    IDLE,    IDLE,    IDLE,    nullptr,
    nullptr, nullptr, nullptr, WAIT,    WAIT,    WAIT,    nullptr, WAIT,    nullptr,
    MUTE,    nullptr, MUTE,    MUTE,    nullptr, nullptr, nullptr, MUTE,    nullptr,
    TONE,    nullptr, TONE,    nullptr, TONE,    TONE,    nullptr, nullptr, TONE,
    DOWN,    nullptr, DOWN,    nullptr, DOWN,    DOWN,    nullptr, nullptr, DOWN};
// clang-format on

CFlashEventMgr::CFlashEventMgr(const CFxsInterfaceContext& rContext)
    : CStateMachine(eEVENT_NBR, eSTATE_NBR, ms_apfnACTIONS, ms_astSTATES, eSTATE_ROOT), m_rContext(rContext)
{
}

// Needs at least one command in the mask, and a Disable since the last Enable. The mask is kept
// even if the machine then stays idle.
void CFlashEventMgr::Enable(unsigned uAvailableFlashCommandMask)
{
    JX_ASSERT(uAvailableFlashCommandMask != 0);
    JX_ASSERT(m_uFlashCommandMask == 0);
    m_uFlashCommandMask = uAvailableFlashCommandMask;
    Event(eEVENT_ENABLE);
}

// In the midst of a digit, the exits that this causes stop the tone and the timer and end the
// muting. When already idle it only clears the mask.
void CFlashEventMgr::Disable()
{
    m_uFlashCommandMask = 0;
    Event(eEVENT_DISABLE);
}

CFlashEventMgr::SResult CFlashEventMgr::Ask(EEvent eEvent, char* pcDigit)
{
    // Cleared first, so that an event that decides nothing returns an empty result and not the
    // previous one. For a released key, pcDigit must point to the digit, as OnWaitDtmfTerminated
    // reads it.
    m_stResult = {};
    Event(eEvent, pcDigit);
    return m_stResult;
}

void CFlashEventMgr::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    // Timers above eTIMER_KEY_RELEASE belong to the base class, so a new timer of this machine
    // must be numbered below it. A stopped timer is not a timeout and is dropped.
    if (uTimer > eTIMER_KEY_RELEASE)
    {
        CEventDriven::EvTimerServiceMgrAwaken(bStopped, uTimer, pOpaque);
    }
    else if (!bStopped)
    {
        Event(eEVENT_TIMEOUT, &uTimer);
    }
}

void CFlashEventMgr::OnRoot(int nEvent, const void*)
{
    // Only entry, activity and exit may come this far; another event here means that no state
    // expected it.
    JX_ASSERT(nEvent < eEVENT_FIRST);
}

void CFlashEventMgr::OnIdle(int nEvent, const void*)
{
    if (nEvent == eEVENT_FLASH)
    {
        m_stResult = {SResult::eCOMMAND, eFLASH_COMMAND_GENERIC};
    }
    else if (nEvent == eEVENT_DTMF || nEvent == eEVENT_DTMF_TERMINATED)
    {
        m_stResult = {SResult::eKEY};
    }
    else if (nEvent == eEVENT_ENABLE && m_rContext.m_stServices.m_bFlashDigitActivation)
    {
        SetNextState(eSTATE_WAITING_FLASH);
    }
}

void CFlashEventMgr::OnWaitingFlash(int nEvent, const void*)
{
    if (nEvent == eEVENT_DTMF || nEvent == eEVENT_DTMF_TERMINATED)
    {
        m_stResult = {SResult::eKEY};
    }
    else
    {
        // The flash itself gives no result yet; the command comes with the digit.
        SetNextState(nEvent == eEVENT_FLASH ? eSTATE_DTMF_COMPLEX : eSTATE_IDLE);
    }
}

void CFlashEventMgr::OnDtmfComplex(int nEvent, const void*)
{
    // Muting belongs to the parent, so it lasts while the machine moves between waiting for the
    // key and waiting for its release.
    if (nEvent == eEVENT_ENTRY || nEvent == eEVENT_EXIT)
    {
        Mute(nEvent == eEVENT_ENTRY);
    }
    else
    {
        SetNextState(nEvent == eEVENT_FLASH ? eSTATE_WAITING_FLASH : eSTATE_IDLE); // A second flash takes it back.
    }
}

void CFlashEventMgr::OnWaitDtmf(int nEvent, const void* pParameter)
{
    switch (nEvent)
    {
    case eEVENT_ENTRY:
        m_rContext.m_pPotsCtrl->StartToneA(m_rContext.m_uChannelId, CToneProfile::eTONE_DIAL, true, false);
        StartTimer(eTIMER_DIGIT, m_rContext.m_pCallServicesProvision->GetTimeout(
                                     m_rContext.m_id, ICallServicesProvision::eTIMEOUT_FIRST_DTMF));
        break;
    // Runs on each way out, so the dial tone ends as soon as a key goes down.
    case eEVENT_EXIT:
        m_rContext.m_pPotsCtrl->StopToneA(m_rContext.m_uChannelId);
        StopTimer(eTIMER_DIGIT);
        break;
    case eEVENT_DTMF:
        SetNextState(eSTATE_WAIT_DTMF_TERMINATED);
        break;
    case eEVENT_DTMF_TERMINATED:
        LineTrace(eTRACE_WARNING, "%s - CFlashEventMgr - Received Dtmf terminated while expecting Dtmf.");
        SetNextState(eSTATE_WAITING_FLASH);
        break;
    case eEVENT_TIMEOUT:
        GiveUpOn(eTIMER_DIGIT, pParameter);
    }
}

void CFlashEventMgr::OnWaitDtmfTerminated(int nEvent, const void* pParameter)
{
    switch (nEvent)
    {
    case eEVENT_ENTRY:
        StartTimer(eTIMER_KEY_RELEASE, uKEY_RELEASE_MS);
        break;
    case eEVENT_EXIT:
        StopTimer(eTIMER_KEY_RELEASE);
        break;
    case eEVENT_DTMF:
        LineTrace(eTRACE_WARNING, "%s - CFlashEventMgr - Received Dtmf while expecting Dtmf Terminated.");
        SetNextState(eSTATE_WAITING_FLASH);
        break;
    case eEVENT_DTMF_TERMINATED:
        // The command is given on release, not on press, so neither half of the digit is left over
        // to be taken for an ordinary key.
        TakeDigit(*static_cast<const char*>(pParameter));
        SetNextState(eSTATE_WAITING_FLASH);
        break;
    case eEVENT_TIMEOUT:
        GiveUpOn(eTIMER_KEY_RELEASE, pParameter);
    }
}

void CFlashEventMgr::TakeDigit(char cDigit)
{
    // '1' to '4' become bits 1, 2, 4 and 8. With a mask of 5, '3' gives 4 and is accepted, while
    // '2' gives 2 and leaves the result empty. Other keys give 0, which matches no mask.
    const unsigned uCommand = cDigit >= '1' && cDigit <= '4' ? 1U << (cDigit - '1') : 0;
    if ((uCommand & m_uFlashCommandMask) != 0)
    {
        m_stResult = {SResult::eCOMMAND, static_cast<EFlashCommand>(uCommand)};
    }
}

void CFlashEventMgr::GiveUpOn(ETimer eTimer, const void* pExpired)
{
    const unsigned uExpired = *static_cast<const unsigned*>(pExpired);
    // A timeout of the other timer must not end this state, so it is traced and ignored.
    if (uExpired != eTimer)
    {
        LineTrace(eTRACE_WARNING, "%s - CFlashEventMgr - Unexpected timeout %d.", uExpired);
        return;
    }
    SetNextState(eSTATE_WAITING_FLASH);
}

void CFlashEventMgr::Mute(bool bMute) const
{
    for (const unsigned uChannelId : {m_rContext.m_uChannelId, m_rContext.m_uConferenceChannelId})
    {
        // An id of 0 means that there is no such channel.
        if (uChannelId != 0)
        {
            m_rContext.m_pPotsCtrl->MuteDspA(uChannelId, true, bMute, false, false);
        }
    }
}

void CFlashEventMgr::StartTimer(ETimer eTimer, unsigned uMs)
{
    // Without a timer service the states still work, but only a key, a flash or Disable ends them.
    if (m_pITimerService != nullptr)
    {
        m_pITimerService->StartTimer(this, eTimer, uMs, nullptr, 0);
    }
}

void CFlashEventMgr::StateChanged(void*, int nFromState, int nToState)
{
    LineTrace(eTRACE_DEBUG, "%s - CFlashEventMgr - State changed from %s to %s.", GetName(ms_apszSTATES, nFromState),
              GetName(ms_apszSTATES, nToState));
}

void CFlashEventMgr::EventOnState(void*, int nEvent, int nState)
{
    LineTrace(eTRACE_DEBUG, "%s - CFlashEventMgr - Event %s on state %s.", GetName(ms_apszEVENTS, nEvent),
              GetName(ms_apszSTATES, nState));
}

void CFlashEventMgr::EventSentToParent(void*, int nEvent, int nParentState)
{
    LineTrace(eTRACE_DEBUG, "%s - CFlashEventMgr - Event %s was not handled. Sent to his parent %s.",
              GetName(ms_apszEVENTS, nEvent), GetName(ms_apszSTATES, nParentState));
}

const char* CFlashEventMgr::GetDisplayId() const
{
    return m_rContext.GetDisplayId();
}

} // namespace JxTech
