/*
 * Helpers that the states of a network line share, above all for seizing and giving back the line
 * and for ending a call. They work on the context: m_bLineSeized notes what was asked of the line
 * engine, m_bLineTaken whether the line may be used. A state that takes the line goes on at once,
 * or waits for LineTaken with eTIMER_TAKE_LINE as the limit.
 */
#include "FxoInterface/CFxoInterfaceState.h"

namespace JxTech
{

const char* CFxoInterfaceState::TimerToStr(unsigned uTimer)
{
    static constexpr const char* apszNAMES[] = {"TAKE LINE",
                                                "WAIT BEFORE DIALING",
                                                "DIAL DTMF PAUSE",
                                                "RELEASE BLOCKING",
                                                "LINE TO PROTOCOL CONNECTION GUARD",
                                                "WAIT RING ON DETECT",
                                                "WAIT BEFORE ANSWERING COUNTRY",
                                                "WAIT BEFORE ANSWERING USER",
                                                "DIAL TONE DETECTION",
                                                "CALL FAILURE",
                                                "LINE UNAVAILABLE",
                                                "BYPASS AVAILABLE"};

    // The names must keep the order of ETimer. eTIMER_TAKE_LINE is 2001 and gives 0,
    // eTIMER_BYPASS_AVAILABLE is 2012 and gives 11, the last. A smaller number wraps round to a
    // huge one and fails the same check.
    const unsigned uIndex = uTimer - eTIMER_TAKE_LINE;
    return JX_ASSERT(uIndex < std::size(apszNAMES)) ? apszNAMES[uIndex] : "ERROR";
}

void CFxoInterfaceState::HangUp(unsigned uCause) const
{
    if (GetCallId() != uNO_CALL)
    {
        SendCallReleaseA(GetCallId(), uCause);
    }
    GoOnHook();
}

void CFxoInterfaceState::SendTakeLineA() const
{
    if (!std::exchange(m_rContext.m_bLineSeized, true))
    {
        m_rContext.m_pPstnCtrl->TakeLineA(m_rContext.m_uChannelId);
        // Without line verification nobody reports the current, so the line counts as taken as
        // soon as it is asked for.
        m_rContext.m_bLineTaken = !m_rContext.m_bFeatureLineVerification;
    }
}

void CFxoInterfaceState::SendReleaseLineA() const
{
    if (std::exchange(m_rContext.m_bLineSeized, false))
    {
        m_rContext.m_pPstnCtrl->ReleaseLineA(m_rContext.m_uChannelId);
        m_rContext.m_bLineTaken = false;
    }
}

bool CFxoInterfaceState::TakeLine() const
{
    // A line seized earlier is not asked for again, but the timer is started anew as long as it
    // does not count as taken.
    SendTakeLineA();
    if (!m_rContext.m_bLineTaken)
    {
        StartTimer(eTIMER_TAKE_LINE, eTIMEOUT_LINE_VERIFICATION);
    }
    return m_rContext.m_bLineTaken;
}

void CFxoInterfaceState::SendCallReleaseA(unsigned uCallId, unsigned uCause,
                                          std::unique_ptr<ICallReleaseInfo> pInfo) const
{
    ReleaseCall(uCallId, uCause, std::move(pInfo));
    m_rContext.ForgetCall(uCallId);
}

void CFxoInterfaceState::ClearCall() const
{
    if (GetCallId() != uNO_CALL)
    {
        LineTrace(eTRACE_WARNING, "%s - State %s - Clear call %d because call are no more allowed.", GetDisplayName(),
                  GetCallId());
        SendCallReleaseA(GetCallId(), uCAUSE_NORMAL_CLEARING);
    }
}

void CFxoInterfaceState::SyslogUnexpectedCalls(unsigned uCallId, const char* pszEvent) const
{
    TraceUnexpectedCall(uCallId, pszEvent, {&m_rContext.m_uCallId, GetCallId() == uNO_CALL ? 0U : 1U});
}

void CFxoInterfaceState::NoteCallerId(const CCallerIdInfo& rCallerId) const
{
    // The hidden mark is read from the number as received, not from the text that is kept, which
    // may have been emptied.
    const auto toText = [](const CString& rstr) { return CCallerIdInfo::IsAbsenceCode(rstr) ? CString() : rstr; };
    m_rContext.m_stCallerId = {toText(rCallerId.GetNumber()), toText(rCallerId.GetName()),
                               rCallerId.GetNumber() == "P"};
}

bool CFxoInterfaceState::AnswersToRefuse() const
{
    return m_rContext.m_pFxoProvision->GetIncomingCallNotAllowedBehavior(m_rContext.m_id) ==
           IFxoProvision::eNOT_ALLOWED_PLAY_CONGESTION_TONE;
}

} // namespace JxTech
