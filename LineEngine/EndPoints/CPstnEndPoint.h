#pragma once

#include "EndPoints/CAnalogEndPoint.h"
#include "EndPoints/CToneAnalyser.h"

namespace JxTech
{

// A line to an exchange: is rung, hears who calls, is taken and released, and listens for the exchange's tones and
// for a silence that tells that the far end has gone.
class CPstnEndPoint final : public CAnalogEndPoint
{
public:
    CPstnEndPoint(unsigned uIndex, CDsp* pDsp, const SLinePort& rPort, const SEndPointContext& rContext);

    void SetPstnMgr(IPstnMgr* pMgr) override;
    void ConfigureLine() override;

    void TakeLine() override;
    void ReleaseLine() override;
    void GenerateFlash(bool bFromRtp) override;
    void GSEvent(unsigned uEvent) override {}
    void PlayTone(CToneProfile::EEndPointTone eTone, bool bTowardsTelephony, bool bTowardsPacket) override;
    void StartVoiceCommunication(const CConnectionOptions& rOptions) override;
    void StopVoiceCommunication() override;

    void CasEvent(const HSZEVT& rstEvent) override;
    void DigitDetected(char cDigit, bool bOn) override;
    void DigitGenerationDone(uint16_t uStatus) override;
    void ToneDetected(const DIM_TONE_IND& rstTone) override;
    void SilencePeriodDetected() override;
    void VbdDetectionResult(uint16_t uResult, uint16_t uMessageType, std::span<const uint8_t> bytes) override;

private:
    void ReceiveSignalingMsg(const SFxxSignalingMsg& rstMessage) override;
    void RegisterToCas() override;
    void ConfigureCas() override;
    void SendCasFlashTiming() override;
    bool OpenChannel() override;
    void EnterPreVoiceMode() override;
    void OnVoiceStarted() override;
    void SendDtmfEventToManager(char cDigit, bool bOn) override;

    template <typename TEvent, typename... TArguments>
    void Tell(const char* pszEvent, TEvent pfnEvent, const TArguments&... arguments);
    bool IsInService() const; // As a network line; a dual port may be something else.

    void RingOn();
    void RingOff();
    unsigned GetAnswerGuardMs(uint64_t uNowMs) const;
    void FarEndGone();

    void ListenFor(EToneDetectionTypeMsg eType, bool bListen);
    void DoubtDialTone();
    void DetectTones();
    void DetectSilence();
    void StartCallerIdDetection();
    void CollectCallerIdDigit(char cDigit);

    IPstnMgr* m_pPstnMgr = nullptr;
    CToneAnalyserMgr m_toneAnalyserMgr;

    bool m_bOnHook = true;
    bool m_bRinging = false; // During a burst.
    std::optional<uint64_t> m_uLastRingEdgeMs;
    unsigned m_uAnswerGuardMs = 0; // What was left at that edge.
    uint64_t m_uLastFlashMs = 0;

    bool m_bDetectingCallerId = false;
    CString m_strCallerIdDigits;

    uint64_t m_uLastSilenceReportMs = 0;
    unsigned m_uSilenceMs = 0;
};

} // namespace JxTech
