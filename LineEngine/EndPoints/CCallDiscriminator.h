#pragma once

#include "LineControl/CCallDiscriminatorEvent.h"
#include "MediaTransport/CConnectionOptions.h"

#include <optional>

namespace JxTech
{

// Makes up its mind, from what is heard in a call, about the machine on the line and the switch that it needs.
class CCallDiscriminator
{
public:
    enum EDisEventToAnalyse
    {
        eV21_HDLC,
        eV21_TIMEOUT,
        eCED,
        eCED_PHASE_REVERSAL,
        eCED_NO_PHASE_REVERSAL,
        eCNG,
        eFAX_END,
        eT38_PACKET
    };

    enum EDisEventDetectionDirection
    {
        eFROM_TELEPHONY = 1,
        eFROM_PACKET = 2
    };

    struct SCircumstances
    {
        const CConnectionOptions& m_rOptions;
        bool m_bFaxOnlyPort = false;
        bool m_bInFaxMode = false;
        bool m_bSendMultipleCngEvent = false;
    };

    explicit CCallDiscriminator(unsigned uEndPointNumber) : m_uEndPointNumber(uEndPointNumber) {}

    // What is to be done and reported, when the verdict has changed. A switch that has been made is not asked again.
    std::optional<CCallDiscriminatorEvent> Analyse(EDisEventToAnalyse eEvent, EDisEventDetectionDirection eSide,
                                                   const SCircumstances& rstNow);

    // The call has been switched by somebody else.
    void SetVoice();
    void SetFaxRelay() { m_DisEvent.m_eActionType = CCallDiscriminatorEvent::SWITCHING_TO_T38; }
    void SetFaxDevice() { m_DisEvent.m_eDeviceType = CCallDiscriminatorEvent::FAX; }

    bool IsLocalFaxSender() const { return m_bLocalFaxSender; }

private:
    using Event = CCallDiscriminatorEvent;

    unsigned GetNumber() const { return m_uEndPointNumber; }

    std::optional<Event> Classify(EDisEventToAnalyse eEvent, bool bFromLine, const SCircumstances& rstNow);
    std::optional<Event> ClassifyAnswerTone(bool bReversals, bool bFromLine, const SCircumstances& rstNow) const;
    std::optional<Event> ClassifyCallingTone(bool bFromLine, const SCircumstances& rstNow);

    // They answer whether the verdict has changed, and may take from the event what is no news.
    bool MergeAction(Event& rHeard, bool bRepeatCng);
    bool MergeInClearChannel(Event& rHeard, bool bRepeatCng);
    bool MergeDirection(Event& rHeard);
    bool Adopt(const Event& rHeard);

    const unsigned m_uEndPointNumber;
    Event m_DisEvent{Event::VOICE};
    bool m_bLocalFaxSender = false;
};

} // namespace JxTech
