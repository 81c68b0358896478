/*
 * Collects the keys of one line and turns them into a call, a service command, a voice
 * announcement or a failure tone. It is a state machine: each state is a row of handlers, and GoTo
 * runs the exit handler of the old state and the enter handler of the new one. Digits go to the
 * parser, and Proceed turns its verdict into the next state. Results and timers go through the
 * manager in m_stLine. Initialize has to come first and Reset starts each collection; between them
 * and after Terminate, keys are not collected.
 */
#include "CommandDigitsInterface/CCommandDigitsInterface.h"

#include "VoicePrompts/CHexAndDigitPlayer.h"

#define TRACE_DIGITS(pszFormat, ...)                                                                                   \
    VornDiagnosticTrace(ePACKAGE_COMMAND_DIGIT_INT, eTRACE_DEBUG, "L%d N%d - " pszFormat, m_stLine.m_uLine,            \
                        m_stLine.m_uEndPoint, __VA_ARGS__)

namespace JxTech
{

namespace
{

using CMachine = CCommandDigitsInterface;
using IProvision = ICallServicesProvision;
using CParser = CCommandDigitsParser;
using CTones = CCommandDigitsToneProvision;

// An event as the traces write it. It costs nothing while they are off.
template <typename... TArguments>
CString Describe(const char* pszFormat, TArguments... arguments)
{
    // Stays empty while the traces are off, so the text may serve for tracing but never for a
    // decision.
    CString strEvent;
    if (IsVornDiagnosticTraceOn(ePACKAGE_COMMAND_DIGIT_INT, eTRACE_DEBUG))
    {
        strEvent.Format(0, pszFormat, arguments...);
    }
    return strEvent;
}

const char* GetName(CCommandDigitsInterface::EDialToneType eDialTone)
{
    constexpr const char* apszNAMES[] = {"eNORMAL", "eSTUTTER", "eMESSAGE_WAITING", "eNONE"};
    // A value below eNORMAL wraps round to a huge unsigned number, so the one comparison catches
    // both ends. The names must keep the order of the enumeration.
    const unsigned uPlace = eDialTone - CCommandDigitsInterface::eNORMAL;
    return JX_ASSERT(uPlace < std::size(apszNAMES)) ? apszNAMES[uPlace] : "";
}

// The restricted modes go before the stutter tone, which matters only when none of the three flags
// is set. Both activation flags together give a mode of their own.
CParser::ECommandMode ChooseMode(bool bStutter, bool bVoiceInformationOnly, bool bCcsbActivationOnly,
                                 bool bCcnrActivationOnly)
{
    if (bVoiceInformationOnly)
    {
        JX_ASSERT(!bCcsbActivationOnly && !bCcnrActivationOnly);
        return CParser::eMODE_VOICE_INFORMATION_ONLY;
    }
    if (bCcnrActivationOnly)
    {
        return bCcsbActivationOnly ? CParser::eMODE_CC_ACTIVATION_ONLY : CParser::eMODE_CCNR_ACTIVATION_ONLY;
    }
    if (bCcsbActivationOnly)
    {
        return CParser::eMODE_CCBS_ACTIVATION_ONLY;
    }
    return bStutter ? CParser::eMODE_NUMBER_ONLY : CParser::eMODE_NORMAL;
}

} // namespace

// Each row holds the name, then the enter, exit and timer handlers; a handler left out is null and
// skipped. States are compared by address, so there must be one object for each.
const CMachine::SState CMachine::ms_stFINAL{"FINAL", &CMachine::EnterFinal};
// Has no handlers: Reset passes through it to leave the old state before anything is changed.
const CMachine::SState CMachine::ms_stINITIAL{"INITIAL"};
const CMachine::SState CMachine::ms_stIDLE{"IDLE", &CMachine::EnterIdle, &CMachine::ExitIdle, &CMachine::OnIdleTimer};
const CMachine::SState CMachine::ms_stDTMF{"DTMF", &CMachine::EnterDtmf, &CMachine::ExitDtmf, &CMachine::OnDtmfTimer};
const CMachine::SState CMachine::ms_stFAILURE{"FAILURE", &CMachine::EnterFailure, &CMachine::Silence};
const CMachine::SState CMachine::ms_stNO_DIGIT{"NO DIGIT", &CMachine::EnterNoDigit, &CMachine::ExitNoDigit,
                                               &CMachine::OnNoDigitTimer};
const CMachine::SState CMachine::ms_stWAIT_BEFORE_VOICE_INFORMATION{
    "WAIT BEFORE VOICE INFORMATION", &CMachine::EnterWait, &CMachine::ExitWait, &CMachine::OnWaitTimer};
const CMachine::SState CMachine::ms_stVOICE_INFORMATION{"VOICE INFORMATION", &CMachine::EnterVoiceInformation,
                                                        &CMachine::ExitVoiceInformation};

void CCommandDigitsInterface::Initialize(const CCallInterfaceId& rId, unsigned uLine, unsigned uEndPoint,
                                         IPstnCtrl* pPstnCtrl, IPotsCtrl* pPotsCtrl, ICommandDigitsInterfaceMgr* pMgr,
                                         CHexAndDigitPlayer* pPlayer, IProvision* pCallServiceProvision)
{
    // The POTS side wins if both are given. The cast gives the two branches a common type. With
    // neither, the line works without tones.
    ILineCtrl* const pTones = pPotsCtrl != nullptr ? static_cast<ILineCtrl*>(pPotsCtrl) : pPstnCtrl;
    m_stLine = {rId, uLine, uEndPoint, pTones, pPlayer, pMgr, pCallServiceProvision};
    if (JX_ASSERT(pCallServiceProvision != nullptr))
    {
        // Enter and not GoTo, as there is no earlier state whose exit handler should run.
        Enter(ms_stFINAL);
    }
    else
    {
        // A null state makes Receive turn away all later events.
        m_pstState = nullptr;
    }
}

void CCommandDigitsInterface::Reset(EDialToneType eDialTone, bool bVoiceInformationOnly, bool bCcsbActivationOnly,
                                    bool bCcnrActivationOnly)
{
    if (!Receive(Describe("Reset(%s, %d, %d, %d)", GetName(eDialTone), bVoiceInformationOnly, bCcsbActivationOnly,
                          bCcnrActivationOnly)))
    {
        return;
    }
    PassToRoot("Reset");
    GoTo(ms_stINITIAL); // First: IDLE stops the tone that it has started, not the new one.

    const CParser::ECommandMode eMode =
        ChooseMode(eDialTone == eSTUTTER, bVoiceInformationOnly, bCcsbActivationOnly, bCcnrActivationOnly);
    m_parser.Reset(m_stLine.m_id, eMode, m_stLine.m_pProvision);
    // Chooses whether the press or the release of a key counts in OnKey.
    m_bDigitOnKeyDown = !m_stLine.m_pProvision->IsServiceEnabled(m_stLine.m_id, IProvision::eSERVICE_NONE);
    // Must be set before IDLE is entered, because EnterIdle plays this tone, and after the old
    // state was left, because ExitIdle looks at the former value.
    m_eDialToneType = eDialTone;
    if (eMode == CParser::eMODE_NORMAL || eMode == CParser::eMODE_NUMBER_ONLY)
    {
        // The automatic call may skip IDLE altogether and end in FINAL. The restricted modes never
        // try it.
        CallOr(IProvision::eSERVICE_AUTO_CALL, ms_stIDLE);
    }
    else
    {
        GoTo(ms_stIDLE);
    }
}

void CCommandDigitsInterface::Terminate()
{
    if (Receive(Describe("%s", "Terminate()")))
    {
        PassToRoot("Terminate");
        GoTo(ms_stFINAL);
    }
}

// A key is reported on press and on release. The edge that Reset didn't choose is passed over,
// otherwise each key would count twice.
void CCommandDigitsInterface::OnKey(char cDigit, bool bDown)
{
    const CString strEvent = Describe("%s(%c)", bDown ? "Dtmf" : "DtmfOff", cDigit);
    if (!Receive(strEvent))
    {
        return;
    }
    if (!IsCollecting())
    {
        Drop(strEvent.CStr());
    }
    else if (bDown == m_bDigitOnKeyDown)
    {
        Proceed(m_parser.AddDigit(cDigit));
    }
}

void CCommandDigitsInterface::DtmfString(const CString& rstrDigits, bool bComplete)
{
    const CString strEvent = Describe("DtmfString(%s)", rstrDigits.CStr());
    if (!Receive(strEvent))
    {
        return;
    }
    if (!IsCollecting())
    {
        Drop(strEvent.CStr());
        return;
    }

    // This start value lets an empty but complete string still reach the timeout below.
    EDigitMapResult eResult = eDIGIT_MAP_UNDER_QUALIFIED;
    for (const char cDigit : rstrDigits.View())
    {
        // The state changes only once, after the whole string, so the verdict on the last digit
        // decides.
        eResult = m_parser.AddDigit(cDigit);
    }
    if (bComplete && eResult == eDIGIT_MAP_UNDER_QUALIFIED)
    {
        eResult = m_parser.AddDigit(CParser::cTIMEOUT);
    }
    // An empty string acts only if the timeout completes the number. Otherwise it would take IDLE
    // to DTMF or FAILURE without a key.
    if (!rstrDigits.IsEmpty() || eResult == eDIGIT_MAP_QUALIFIED)
    {
        Proceed(eResult);
    }
}

void CCommandDigitsInterface::FlashDetected()
{
    if (Receive(Describe("%s", "FlashDetected")))
    {
        Drop("FlashDetected()");
    }
}

void CCommandDigitsInterface::Timer(unsigned uTimer)
{
    const CString strEvent = Describe("Timer(%d)", uTimer);
    if (!Receive(strEvent))
    {
        return;
    }
    // States with a handler ignore timers they don't know, so one that arrives late from a former
    // state does no harm there.
    if (m_pstState->m_pfnTimer == nullptr)
    {
        Drop(strEvent.CStr());
        return;
    }
    (this->*m_pstState->m_pfnTimer)(uTimer);
}

// Gate for the public events: without a successful Initialize they end here.
bool CCommandDigitsInterface::Receive(const CString& rstrEvent) const
{
    if (!JX_ASSERT(m_pstState != nullptr))
    {
        return false;
    }
    TRACE_DIGITS("Event %s on state \"%s\"", rstrEvent.CStr(), m_pstState->m_pszName);
    return true;
}

// Writes a trace and nothing else; there is no handler behind "ROOT".
void CCommandDigitsInterface::PassToRoot(const char* pszEvent) const
{
    TRACE_DIGITS("Event %s was not handled by state \"%s\", send the event to his parent \"ROOT\"", pszEvent,
                 m_pstState->m_pszName);
}

void CCommandDigitsInterface::Drop(const char* pszEvent) const
{
    PassToRoot(pszEvent);
    TRACE_DIGITS("Event %s was not handled", pszEvent);
}

// Also works with the current state as its target: IDLE to IDLE starts tone and timers anew.
void CCommandDigitsInterface::GoTo(const SState& rstTarget)
{
    if (m_pstState->m_pfnExit != nullptr)
    {
        (this->*m_pstState->m_pfnExit)();
    }
    Enter(rstTarget);
}

void CCommandDigitsInterface::Enter(const SState& rstTarget)
{
    if (rstTarget.m_pfnEnter != nullptr)
    {
        (this->*rstTarget.m_pfnEnter)();
    }
    if (m_pstState != nullptr)
    {
        TRACE_DIGITS("Change state from \"%s\" to \"%s\"", m_pstState->m_pszName, rstTarget.m_pszName);
    }
    // Set after the enter handler has run. An enter handler must therefore not call GoTo itself,
    // as its choice would be overwritten here.
    m_pstState = &rstTarget;
}

void CCommandDigitsInterface::Proceed(EDigitMapResult eResult)
{
    if (eResult == eDIGIT_MAP_QUALIFIED)
    {
        Complete();
    }
    else if (eResult == eDIGIT_MAP_OVER_QUALIFIED)
    {
        GoTo(ms_stFAILURE);
    }
    else if (m_pstState == &ms_stIDLE)
    {
        // Leaving IDLE with the first key stops the dial tone. The completion timer runs on and
        // limits the whole entry.
        GoTo(ms_stDTMF);
    }
    else
    {
        ExitDtmf(); // The time for the next key begins anew.
        EnterDtmf();
    }
}

void CCommandDigitsInterface::Complete()
{
    std::optional<CCallProperties> number = m_parser.GetCallProperties();
    // A service code goes before a plain number, since the parser may hold both.
    if (const auto eCode = m_parser.GetConfigRule())
    {
        CompleteServiceCode(*eCode, std::move(number));
    }
    else if (number)
    {
        m_stLine.m_pMgr->MakeCallA(std::move(*number));
        Finish();
    }
    else
    {
        // EnterVoiceInformation reads the voice information without checking it, so this is the
        // place that ensures there is some.
        GoTo(m_parser.GetVoiceInfo() ? ms_stWAIT_BEFORE_VOICE_INFORMATION : ms_stFAILURE);
    }
}

void CCommandDigitsInterface::CompleteServiceCode(IProvision::EConfigRuleType eType,
                                                  std::optional<CCallProperties> number)
{
    const CParser::EConfigRuleKind eKind = CParser::GetKind(eType);
    const bool bTakesNumber = eKind != CParser::eRULE_KIND_CODE_ONLY;
    if (bTakesNumber && !number)
    {
        // The parser remembers the code.
        m_eDialToneType = eSTUTTER;
        // Asks for the missing number with a new dial tone and new timers. The parser must not be
        // reset here, or the code would be lost.
        GoTo(ms_stIDLE);
    }
    else if (!bTakesNumber && number)
    {
        // A code that stands alone was followed by a number.
        GoTo(ms_stFAILURE);
    }
    else if (eKind == CParser::eRULE_KIND_CODE_THEN_CALL)
    {
        // The setting goes to the manager before the call, and without the number, which belongs
        // to the call.
        m_stLine.m_pMgr->ConfigA(eType, std::nullopt, false);
        m_stLine.m_pMgr->MakeCallA(std::move(*number));
        Finish();
    }
    else
    {
        m_stLine.m_pMgr->ConfigA(eType, std::move(number), true);
        Finish();
    }
}

// Calls the target of the automatic call or a hotline, if the line has it.
void CCommandDigitsInterface::CallOr(IProvision::EService eService, const SState& rstOtherwise)
{
    if (!m_stLine.m_pProvision->IsServiceEnabled(m_stLine.m_id, eService))
    {
        GoTo(rstOtherwise);
        return;
    }
    CCallProperties target;
    m_stLine.m_pProvision->GetServiceTarget(m_stLine.m_id, eService, target);
    m_stLine.m_pMgr->MakeCallA(std::move(target));
    Finish();
}

// Clears the parser, so whatever is needed from it has to be fetched before.
void CCommandDigitsInterface::Finish()
{
    m_parser.Reset();
    GoTo(ms_stFINAL);
}

void CCommandDigitsInterface::EnterFinal()
{
    // ExitIdle leaves the completion timer running for DTMF, so the states that end the
    // collection, FINAL, FAILURE and NO DIGIT, stop it themselves.
    StopTimer(eTIMER_COMPLETION);
}

void CCommandDigitsInterface::EnterIdle()
{
    if (m_eDialToneType != eNONE)
    {
        // The cast needs both enumerations to give the same values to the same tones.
        PlayTone(static_cast<CTones::EToneScenario>(m_eDialToneType));
    }
    StartTimer(eTIMER_FIRST_DIGIT, IProvision::eTIMEOUT_FIRST_DTMF);
    StartTimer(eTIMER_COMPLETION, IProvision::eTIMEOUT_COMPLETION);
}

void CCommandDigitsInterface::ExitIdle()
{
    StopTimer(eTIMER_FIRST_DIGIT);
    // With eNONE no tone was started, so there is none to stop.
    if (m_eDialToneType != eNONE)
    {
        Silence();
    }
}

void CCommandDigitsInterface::OnIdleTimer(unsigned uTimer)
{
    if (uTimer == eTIMER_FIRST_DIGIT)
    {
        CallOr(IProvision::eSERVICE_DELAYED_HOTLINE_FIRST_DTMF, ms_stNO_DIGIT);
    }
    else if (uTimer == eTIMER_COMPLETION)
    {
        // Both timers may call a hotline, but each asks for a different service; without it both
        // lead to NO DIGIT.
        CallOr(IProvision::eSERVICE_DELAYED_HOTLINE_INTER_DTMF, ms_stNO_DIGIT);
    }
}

void CCommandDigitsInterface::EnterDtmf()
{
    StartTimer(eTIMER_INTER_DIGIT, IProvision::eTIMEOUT_INTER_DTMF);
}

void CCommandDigitsInterface::ExitDtmf()
{
    StopTimer(eTIMER_INTER_DIGIT);
}

void CCommandDigitsInterface::OnDtmfTimer(unsigned uTimer)
{
    // Needed because the choice below takes every timer other than the inter-digit one for the
    // completion timer.
    if (uTimer != eTIMER_INTER_DIGIT && uTimer != eTIMER_COMPLETION)
    {
        return;
    }
    // A pause is passed to the parser like a key and may complete the number. When the time for
    // the whole entry is up, the parser isn't asked and the entry counts as failed.
    const EDigitMapResult eResult =
        uTimer == eTIMER_INTER_DIGIT ? m_parser.AddDigit(CParser::cTIMEOUT) : eDIGIT_MAP_OVER_QUALIFIED;
    if (eResult == eDIGIT_MAP_OVER_QUALIFIED)
    {
        CallOr(IProvision::eSERVICE_DELAYED_HOTLINE_INTER_DTMF, ms_stFAILURE);
    }
    else
    {
        // If the parser still waits for more, this starts the inter-digit timer again.
        Proceed(eResult);
    }
}

void CCommandDigitsInterface::EnterFailure()
{
    StopTimer(eTIMER_COMPLETION);
    PlayTone(CTones::eSCENARIO_FAILURE);
    m_stLine.m_pMgr->CommandFailedA();
}

void CCommandDigitsInterface::EnterNoDigit()
{
    StopTimer(eTIMER_COMPLETION);
    const unsigned uFirstPeriodMs = GetTimeout(IProvision::eTIMEOUT_COUNTRY_SHORT);
    // Without a first period the final tone starts at once and no timer runs, so it lasts until
    // the state is left.
    PlayTone(uFirstPeriodMs == 0 ? CTones::eSCENARIO_NO_DIGIT : CTones::eSCENARIO_NO_DIGIT_FIRST_PERIOD);
    if (uFirstPeriodMs != 0)
    {
        m_stLine.m_pMgr->StartTimer(eTIMER_NO_DIGIT_FIRST_PERIOD, uFirstPeriodMs);
    }
    // The manager hears of the failure at once, not after the tones.
    m_stLine.m_pMgr->CommandFailedA();
}

void CCommandDigitsInterface::ExitNoDigit()
{
    Silence();
    StopTimer(eTIMER_NO_DIGIT_FIRST_PERIOD);
    StopTimer(eTIMER_NO_DIGIT_SECOND_PERIOD);
}

void CCommandDigitsInterface::OnNoDigitTimer(unsigned uTimer)
{
    if (uTimer == eTIMER_NO_DIGIT_FIRST_PERIOD)
    {
        Silence();
        PlayTone(CTones::eSCENARIO_NO_DIGIT);
        // A second period of zero lets the tone go on until the state is left.
        if (const unsigned uSecondPeriodMs = GetTimeout(IProvision::eTIMEOUT_COUNTRY_LONG); uSecondPeriodMs != 0)
        {
            m_stLine.m_pMgr->StartTimer(eTIMER_NO_DIGIT_SECOND_PERIOD, uSecondPeriodMs);
        }
    }
    else if (uTimer == eTIMER_NO_DIGIT_SECOND_PERIOD)
    {
        // The state stays NO DIGIT, now silent, until Reset or Terminate.
        Silence();
    }
}

void CCommandDigitsInterface::EnterWait()
{
    StartTimer(eTIMER_BEFORE_VOICE_INFORMATION, IProvision::eTIMEOUT_FIXED_1500);
}

void CCommandDigitsInterface::ExitWait()
{
    StopTimer(eTIMER_BEFORE_VOICE_INFORMATION);
}

void CCommandDigitsInterface::OnWaitTimer(unsigned uTimer)
{
    if (uTimer == eTIMER_BEFORE_VOICE_INFORMATION)
    {
        GoTo(ms_stVOICE_INFORMATION);
    }
}

void CCommandDigitsInterface::EnterVoiceInformation()
{
    if (JX_ASSERT(m_stLine.m_pPlayer != nullptr))
    {
        // The parser still has the text, as the way here doesn't go through Finish.
        m_stLine.m_pPlayer->PlayA(m_stLine.m_uEndPoint, m_parser.GetVoiceInfo()->CStr());
    }
}

void CCommandDigitsInterface::ExitVoiceInformation()
{
    if (JX_ASSERT(m_stLine.m_pPlayer != nullptr))
    {
        m_stLine.m_pPlayer->StopA(m_stLine.m_uEndPoint);
    }
}

void CCommandDigitsInterface::StartTimer(ETimer eTimer, IProvision::ETimeout eTimeout) const
{
    m_stLine.m_pMgr->StartTimer(eTimer, GetTimeout(eTimeout));
}

void CCommandDigitsInterface::PlayTone(CTones::EToneScenario eScenario) const
{
    if (m_stLine.m_pTones != nullptr)
    {
        m_stLine.m_pTones->StartToneA(m_stLine.m_uEndPoint, CTones::GetTone(eScenario), true, false);
    }
}

// Not const, because it also serves as the exit handler of FAILURE and the table takes non-const
// members.
void CCommandDigitsInterface::Silence()
{
    if (m_stLine.m_pTones != nullptr)
    {
        m_stLine.m_pTones->StopToneA(m_stLine.m_uEndPoint);
    }
}

} // namespace JxTech
