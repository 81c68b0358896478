/*
 * Speaks a text to a line by feeding recordings into its incoming RTP path. PlayA and StopA post
 * their work to the player's thread; the timer then drives the rest. Each tick takes up the next
 * symbol when the former is over, sends a packet or counts down a pause, and ends the connection
 * when nothing is left.
 */
#include "VoicePrompts/CHexAndDigitPlayer.h"

#include "MediaTransport/Encodings.h"
#include "VoicePrompts/Prompts.h"

namespace JxTech
{

namespace
{

constexpr unsigned uTIMER_PACKET = 0;
constexpr uint32_t uCONNECTION_ID = 1000;
constexpr unsigned uPACKET_MS = 30;
// 30 ms at 8000 samples a second, so it has to change together with uPACKET_MS.
constexpr size_t uPACKET_SAMPLES = 240;
// 17 ticks of 30 ms make a pause of 510 ms.
constexpr unsigned uPAUSE_TICKS = 17;

} // namespace

void CHexAndDigitPlayer::PlayA(unsigned uEndPointNumber, const char* pszText)
{
    PostToThread([this, uEndPointNumber, strText = CString(pszText)] {
        Stop();
        // A call posted earlier may run after the release has begun, and must not start the timer
        // again.
        if (IsReleasing())
        {
            return;
        }
        m_uEndPointNumber = uEndPointNumber;
        m_strText = strText;
        m_prompt = {};
        m_uSilenceTicks = 0;

        m_rLineCtrl.StopToneA(uEndPointNumber);
        m_rPacketCtrl.StartVoiceCommunicationA(uEndPointNumber, uCONNECTION_ID, uVOICE_CODE_PCMU);
        m_pITimerService->StartTimer(this, uTIMER_PACKET, uPACKET_MS, nullptr, ITimerService::eAFTER_DEADLINE);
    });
}

void CHexAndDigitPlayer::StopA(unsigned uEndPointNumber)
{
    PostToThread([this, uEndPointNumber] {
        if (uEndPointNumber == m_uEndPointNumber)
        {
            Stop();
        }
    });
}

void CHexAndDigitPlayer::Stop()
{
    // Zero means idle, so a repeated Stop does nothing.
    if (m_uEndPointNumber != 0)
    {
        StopTimer(uTIMER_PACKET);
        m_rPacketCtrl.StopVoiceCommunicationA(std::exchange(m_uEndPointNumber, 0), uCONNECTION_ID);
    }
}

void CHexAndDigitPlayer::ReleasionFirstStep()
{
    Stop();
    CCallOnThread::ReleasionFirstStep();
}

void CHexAndDigitPlayer::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (bStopped)
    {
        return;
    }
    if (m_prompt.empty() && m_uSilenceTicks == 0 && !m_strText.IsEmpty())
    {
        m_prompt = GetPrompt(m_strText[0]);
        // The present tick is the first of the 17, as the count goes down just below.
        m_uSilenceTicks = m_prompt.empty() ? uPAUSE_TICKS : 0;
        m_strText.Erase(0, 1);
    }

    if (m_uSilenceTicks > 0)
    {
        --m_uSilenceTicks;
    }
    else if (!m_prompt.empty())
    {
        SendPacket();
    }
    // Through a pause too: the DSP plays by the time stamps, and would take what follows as late.
    m_uTimestamp += uPACKET_SAMPLES;

    // Looked at after sending, so the last packet's own tick ends the speech; an empty text ends
    // at the first tick.
    if (m_prompt.empty() && m_uSilenceTicks == 0 && m_strText.IsEmpty())
    {
        Stop();
    }
}

void CHexAndDigitPlayer::SendPacket()
{
    // The last packet may be short: the 4305 samples of "0" make 17 full packets and one of 225.
    const std::span<const uint8_t> samples = m_prompt.first(std::min(m_prompt.size(), uPACKET_SAMPLES));
    // Moves on even when no packet can be allocated, which costs a gap but no delay.
    m_prompt = m_prompt.subspan(samples.size());
    if (std::unique_ptr<CRtpPacket> pPacket = CRtpPacket::Allocate())
    {
        pPacket->WriteHeader(uRTP_PAYLOAD_TYPE_PCMU, m_uSequence++, m_uTimestamp, 0);
        pPacket->Append(samples);
        m_rPacketSink.ProcessIncomingPacket(static_cast<uint16_t>(m_uEndPointNumber), uCONNECTION_ID,
                                            std::move(pPacket));
    }
}

} // namespace JxTech
