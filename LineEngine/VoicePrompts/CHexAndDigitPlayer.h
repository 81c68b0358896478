#pragma once

#include "LineControl/LineControls.h"
#include "MediaTransport/PacketSinks.h"
#include "ServicingThread/CallOnThread.h"

namespace JxTech
{

// Speaks digits, the letters A to F and points to one line at a time, as packets that seem to come from the network.
//
// Its owner activates it on a thread and releases it before the line engine. Any thread may call it.
class CHexAndDigitPlayer : public CCallOnThread
{
public:
    CHexAndDigitPlayer(ILineCtrl& rLineCtrl, IPacketCtrl& rPacketCtrl, IRtpIncomingPacket& rPacketSink)
        : m_rLineCtrl(rLineCtrl), m_rPacketCtrl(rPacketCtrl), m_rPacketSink(rPacketSink)
    {
    }
    template <typename TLineEngine>
    explicit CHexAndDigitPlayer(TLineEngine* pLineEngine) : CHexAndDigitPlayer(*pLineEngine, *pLineEngine, *pLineEngine)
    {
    }

    // Ends what is being spoken, to whatever line. Any other character is a pause.
    virtual void PlayA(unsigned uEndPointNumber, const char* pszText);
    virtual void StopA(unsigned uEndPointNumber);

private:
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;
    void ReleasionFirstStep() override;

    void Stop();
    void SendPacket();

    ILineCtrl& m_rLineCtrl;
    IPacketCtrl& m_rPacketCtrl;
    IRtpIncomingPacket& m_rPacketSink;

    unsigned m_uEndPointNumber = 0;    // 0 while nothing is spoken.
    CString m_strText;                 // What has not been begun.
    std::span<const uint8_t> m_prompt; // The rest of the present one.
    unsigned m_uSilenceTicks = 0;
    uint16_t m_uSequence = 0;
    uint32_t m_uTimestamp = 0;
};

} // namespace JxTech
