/*
 * Turns tones and fax events into a verdict on the machine and the switch it needs, kept in
 * m_DisEvent for the length of a call. Analyse() has Classify() translate the event under the
 * connection's options, then merges action and direction into the verdict separately. The caller
 * gets an event only if one of the merges found news, and that event may differ from the stored
 * verdict. Since each answer depends on what was heard before, events must arrive in order, and
 * switches made elsewhere must be told through the setters.
 */
#include "EndPoints/CCallDiscriminator.h"

#include "Basic/JxAssert.h"
#include "EndPoints/EndPointTrace.h"

namespace JxTech
{

namespace
{

using enum CCallDiscriminatorEvent::EDeviceType;
using enum CCallDiscriminatorEvent::EActionType;
using enum CCallDiscriminatorEvent::EDeviceDirection;

CCallDiscriminatorEvent::EActionType GetFaxAction(const CConnectionOptions& rOptions)
{
    return rOptions.m_bT38 ? SWITCHING_TO_T38 : SWITCHING_TO_CLEAR_CHANNEL;
}

// For a tone that may switch nothing.
std::optional<CCallDiscriminatorEvent> OnlyReport(bool bIgnore, const CCallDiscriminatorEvent& rEvent)
{
    // The caller has already ruled out a switch; this second option decides whether the tone is
    // reported at all.
    return bIgnore ? std::nullopt : std::optional(rEvent);
}

} // namespace

void CCallDiscriminator::SetVoice()
{
    m_DisEvent = {VOICE};
    m_bLocalFaxSender = false;
}

// With T.38 allowed and a verdict of NO_ACTION and NOT_AVAILABLE, a CNG from the line becomes FAX,
// SWITCHING_TO_T38, SENDER and is returned. The same CNG again changes neither action nor
// direction, so the answer is empty.
std::optional<CCallDiscriminatorEvent> CCallDiscriminator::Analyse(EDisEventToAnalyse eEvent,
                                                                   EDisEventDetectionDirection eSide,
                                                                   const SCircumstances& rstNow)
{
    std::optional<Event> heard = Classify(eEvent, eSide == eFROM_TELEPHONY, rstNow);
    // A tone that was heard just before the switch to T.38 is reported after it, and must not take the channel back:
    // the peer stays with T.38.
    if (!heard || (rstNow.m_bInFaxMode && heard->m_eActionType == SWITCHING_TO_CLEAR_CHANNEL))
    {
        return std::nullopt;
    }
    const bool bActionChanged = MergeAction(*heard, rstNow.m_bSendMultipleCngEvent);
    // Kept out of the || below, which would skip this merge whenever the action had changed, and
    // the direction would be lost.
    const bool bDirectionChanged = MergeDirection(*heard);
    return bActionChanged || bDirectionChanged ? heard : std::nullopt;
}

std::optional<CCallDiscriminatorEvent> CCallDiscriminator::Classify(EDisEventToAnalyse eEvent, bool bFromLine,
                                                                    const SCircumstances& rstNow)
{
    const CConnectionOptions& rOptions = rstNow.m_rOptions;
    switch (eEvent)
    {
    case eV21_HDLC:
    {
        // V.21 counts as a sign of a receiver only while no direction is known. Otherwise
        // NOT_AVAILABLE lets MergeDirection() fill in the known one.
        const Event::EDeviceDirection eDirection =
            m_DisEvent.m_eDeviceDirection == NOT_AVAILABLE ? RECEIVER : NOT_AVAILABLE;
        return rOptions.m_bIgnoreV21Switchover
                   ? OnlyReport(rOptions.m_bLineEngineIgnoreV21, {FAX, NO_ACTION, eDirection})
                   : Event{FAX, GetFaxAction(rOptions), eDirection};
    }
    case eV21_TIMEOUT:
        return rOptions.m_bIgnoreV21Switchover ? OnlyReport(rOptions.m_bLineEngineIgnoreV21, {MODEM})
                                               : Event{MODEM, SWITCHING_TO_CLEAR_CHANNEL};
    case eCED:
    case eCED_PHASE_REVERSAL:
    case eCED_NO_PHASE_REVERSAL:
        return ClassifyAnswerTone(eEvent == eCED_PHASE_REVERSAL, bFromLine, rstNow);
    case eCNG:
        return ClassifyCallingTone(bFromLine, rstNow);
    case eFAX_END:
        m_bLocalFaxSender = false;
        return Event{VOICE, SWITCHING_TO_VOICE};
    // The peer already uses T.38, so the switch does not depend on m_bT38 here.
    case eT38_PACKET:
        return Event{FAX, SWITCHING_TO_T38};
    }
    return std::nullopt;
}

std::optional<CCallDiscriminatorEvent> CCallDiscriminator::ClassifyAnswerTone(bool bReversals, bool bFromLine,
                                                                              const SCircumstances& rstNow) const
{
    // The called machine sends the answer tone. Heard from the line, it makes the local machine
    // the receiver; heard from the network, the sender.
    Event heard{UNKNOWN, NO_ACTION, bFromLine ? RECEIVER : SENDER};
    if (rstNow.m_rOptions.m_bIgnoreCedSwitchover)
    {
        return OnlyReport(rstNow.m_rOptions.m_bLineEngineIgnoreCed, heard);
    }
    if (bReversals && rstNow.m_bInFaxMode)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d Phase reversal detected in a fax mode. Ignoring it.");
        return std::nullopt;
    }

    heard.m_eActionType = SWITCHING_TO_CLEAR_CHANNEL;
    // Elsewhere the tone alone does not tell a modem from a fax, so the type stays UNKNOWN and the
    // clear channel, which suits both, is chosen.
    if (rstNow.m_bFaxOnlyPort)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d Fax only port, force device type to fax.");
        heard.m_eDeviceType = FAX;
        heard.m_eActionType = GetFaxAction(rstNow.m_rOptions);
    }
    if (bReversals)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d CED w/Phase reversal detected on a %sV34 fax device",
                      heard.m_eDeviceType == UNKNOWN ? "modem or " : "");
    }
    return heard;
}

std::optional<CCallDiscriminatorEvent> CCallDiscriminator::ClassifyCallingTone(bool bFromLine,
                                                                               const SCircumstances& rstNow)
{
    // The calling fax sends CNG, so the directions are the reverse of those for the answer tone.
    const Event::EDeviceDirection eDirection = bFromLine ? SENDER : RECEIVER;
    if (rstNow.m_rOptions.m_bIgnoreCngSwitchover)
    {
        return OnlyReport(rstNow.m_rOptions.m_bLineEngineIgnoreCng, {FAX, NO_ACTION, eDirection});
    }
    if (m_DisEvent.m_eActionType == SWITCHING_TO_CLEAR_CHANNEL && !rstNow.m_bSendMultipleCngEvent)
    {
        return std::nullopt;
    }
    // Once set, this survives a CNG from the network side. Only the end of the fax or SetVoice()
    // clears it.
    m_bLocalFaxSender |= bFromLine;
    return Event{FAX, GetFaxAction(rstNow.m_rOptions), eDirection};
}

// Leaves the direction to MergeDirection(). The constant true lets callers write condition and
// adoption as one expression.
bool CCallDiscriminator::Adopt(const Event& rHeard)
{
    m_DisEvent.m_eDeviceType = rHeard.m_eDeviceType;
    m_DisEvent.m_eActionType = rHeard.m_eActionType;
    return true;
}

bool CCallDiscriminator::MergeAction(Event& rHeard, bool bRepeatCng)
{
    switch (m_DisEvent.m_eActionType)
    {
    // An event without a switch leaves the verdict in this state, so a tone that is only reported
    // counts as news each time.
    case NO_ACTION:
        return rHeard.m_eActionType != SWITCHING_TO_VOICE && Adopt(rHeard);
    case SWITCHING_TO_VOICE:
        if (rHeard.m_eActionType == SWITCHING_TO_VOICE)
        {
            // The second request for voice settles the verdict, and no action is reported for it.
            Adopt({VOICE, NO_ACTION});
            return false;
        }
        return Adopt(rHeard);
    case SWITCHING_TO_T38:
        return rHeard.m_eActionType != SWITCHING_TO_T38 && Adopt(rHeard);
    case SWITCHING_TO_CLEAR_CHANNEL:
        return MergeInClearChannel(rHeard, bRepeatCng);
    }
    return false;
}

bool CCallDiscriminator::MergeInClearChannel(Event& rHeard, bool bRepeatCng)
{
    const bool bSameAction = rHeard.m_eActionType == SWITCHING_TO_CLEAR_CHANNEL;
    if (rHeard.m_eDeviceType == UNKNOWN)
    {
        return false;
    }
    // The channel is already clear, so only the device is news. After an UNKNOWN answer tone, V.21
    // without T.38 stores FAX with SWITCHING_TO_CLEAR_CHANNEL but returns FAX with NO_ACTION.
    // Adopt() must come first, or the verdict would lose its action.
    if (m_DisEvent.m_eDeviceType == UNKNOWN || rHeard.m_eDeviceType == VOICE)
    {
        Adopt(rHeard);
        rHeard.m_eActionType = bSameAction ? NO_ACTION : rHeard.m_eActionType;
        return true;
    }
    if (m_DisEvent.m_eDeviceType == MODEM && rHeard.m_eDeviceType == FAX)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d False CNG detect on modem signal. Ignoring it");
        return false;
    }
    if (!JX_ASSERT(bSameAction))
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d Strange CDIS state. Ignoring it");
        return false;
    }
    if (bRepeatCng)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d m_bSendMultipleCngEvent enable");
        // Repeats the known verdict instead of the new event, with NO_ACTION because no further
        // switch is due.
        rHeard = {m_DisEvent.m_eDeviceType, NO_ACTION, m_DisEvent.m_eDeviceDirection};
    }
    return bRepeatCng;
}

// The first known direction holds until a switch to voice replaces it. Any other differing event
// has its direction overwritten with the known one, so the report agrees with the verdict.
bool CCallDiscriminator::MergeDirection(Event& rHeard)
{
    Event::EDeviceDirection& reKnown = m_DisEvent.m_eDeviceDirection;
    if (rHeard.m_eDeviceDirection == reKnown)
    {
        return false;
    }
    if (reKnown == NOT_AVAILABLE || rHeard.m_eActionType == SWITCHING_TO_VOICE)
    {
        reKnown = rHeard.m_eDeviceDirection;
        return true;
    }
    if (rHeard.m_eDeviceDirection != NOT_AVAILABLE)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d Ignoring Machine Direction change");
    }
    rHeard.m_eDeviceDirection = reKnown;
    return false;
}

} // namespace JxTech
