#pragma once

#include "EndPoints/CAnalogEndPoint.h"

namespace JxTech
{

// The line of a phone: its hook, ringing, power, polarity and metering, and the data that are sent to it.
//
// Data go out in three steps, whose order with the ringing the transmission type gives: the phone is alerted (by a
// ring, a tone, a power cut or not at all), SendCallerId waits the type's delay, and the DSP reports that it is done.
class CPotsEndPoint final : public CAnalogEndPoint
{
public:
    CPotsEndPoint(unsigned uIndex, CDsp* pDsp, const SLinePort& rPort, const SEndPointContext& rContext);

    void SetPotsMgr(IPotsMgr* pMgr) override;

    void ConfigureLine() override;
    void SetLoopCurrent(unsigned uMa); // 0: that of all lines.
    void SetRingAmplitude(CLineEngineProvision::ERingAmplitude eAmplitude);
    bool SetHookThresholds(int nActiveMa, int nRingMa); // False when the line cannot have them.

    void StartRing(ERingType eRingType) override;
    void StopRing() override;
    void PowerDenial(bool bPowerDown) override;
    void LineReversal(bool bReversed) override;
    void StartMeterPulse(unsigned uPulses, unsigned uOnMs, unsigned uOffMs) override;
    void StopMeterPulse() override;
    void CasEvent(const HSZEVT& rstEvent) override;

    void DataTransmission(const CCallerIdInfo& rCallId, ERingType eRingType) override;
    void PlayTone(CToneProfile::EEndPointTone eTone, bool bTowardsTelephony, bool bTowardsPacket) override;
    void StopTone() override;
    void PlayCallWaitingToneWithCid(const CCallerIdInfo& rCallId) override;
    void ToneComplete() override;
    void DigitDetected(char cDigit, bool bOn) override;
    void DigitGenerationDone(uint16_t uStatus) override;
    void VbdGenerationEvent(uint16_t uResult) override;

    static constexpr uint16_t uGENERATION_DONE = 9;

private:
    enum ELineTimerId : unsigned
    {
        eTIMER_ID_METER_PULSE = eTIMER_ID_FIRST_OF_LINE,
        eTIMER_ID_DATA_DELAY,
        eTIMER_ID_RING_AFTER_DATA,
        eTIMER_ID_ALERTING_TONE,
        eTIMER_ID_ALERTING_OVERDUE,
        eTIMER_ID_RECEIVE_CID_CONFIRMATION
    };

    enum ELastHookEvent
    {
        eLHE_ON_HOOK_EVENT,
        eLHE_OFF_HOOK_EVENT,
        eLHE_OFF_HOOK_EVENT_POWER_DENIAL // The line will tell of the lifted handset once more.
    };

    // What the DSP is sending.
    enum ECallerIdState
    {
        eSENDING_NOTHING,
        eSENDING_CALLER_ID,
        eSENDING_VMWI
    };

    struct SMeterPulses
    {
        unsigned m_uCount = 0;
        unsigned m_uOnMs = 0;
        unsigned m_uOffMs = 0;
    };

    // What a profile plays before the cadence: a silence, or a short ring with its pause.
    struct SRingLead
    {
        unsigned m_uDelayMs = 0;
        unsigned m_uPulseOnMs = 0;
        unsigned m_uPulseOffMs = 0;
    };

    struct SToneRequest
    {
        CToneProfile::EEndPointTone m_eTone;
        bool m_bTowardsTelephony;
        bool m_bTowardsPacket;
    };

    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;
    void ReceiveSignalingMsg(const SFxxSignalingMsg& rstMessage) override;
    void RegisterToCas() override;
    void ConfigureCas() override;
    void SendCasFlashTiming() override;
    void CloseChannel() override;
    double GetOutputGain() const override { return GetCountry().m_stFxsGains.m_dOutput; }
    void SendDtmfEventToManager(char cDigit, bool bOn) override;
    CToneProfile::SCustomTone BuildCwtProfile(unsigned& ruDurationMs) override;

    template <typename TEvent, typename... TArguments>
    void Tell(const char* pszEvent, TEvent pfnEvent, TArguments... arguments);

    bool IsOnHook() const { return m_eLastHookEventSent == eLHE_ON_HOOK_EVENT; }
    void HookStateDetected(bool bOnHook);
    void FlashDetected();
    void CasStateEntered(unsigned uCode);
    void OnDriverRingOff();
    void OnDriverSplashOver();
    void TogglePolarity();
    void NextMeterStep();

    ERingType GetDefinedRing(ERingType eRingType) const;
    void ForgetRingInGroup();
    unsigned PlaceRingInGroup(HSZCASPROFILE& rstProfile, std::unique_ptr<CRingManager::CRingInfo> pInfo,
                              const SRingLead& rstLead);
    void Prepend(HSZCASPROFILE& rstProfile, std::initializer_list<HSZCASPROFILE::SState> states) const;
    int SendWithPolarity(HSZCASPROFILE stProfile);

    // Caller identity.
    void TransmitWithDriver(ERingType eRingType);
    void TransmitWithCasRing(ERingType eRingType);
    SRingLead MakeRingLead(unsigned uFirstPauseMs);
    void TransmitWithoutCasRing(bool bWasPending);
    void TransmitPending();
    bool DataWaits() const { return m_CallerIdInfoBuffer.IsValid() && !m_CallerIdInfoBuffer.m_bDataSent; }
    unsigned GetDataLengthMs() const;
    unsigned GetDataTimeMs() const; // With the delay before them.
    void PlayAlertingTone();
    void EndAlerting();
    void SendCallerId();
    void SendRawData();
    int RequestGeneration();
    void SendOnHookTransmission();
    bool RingFollowsData() const;
    void ScheduleRingAfterData();
    void RingAfterData();
    void GiveUpData();
    void EndGeneration(bool bSuccess);
    void ReportData(bool bVmwi, bool bSuccess);
    void ForgetSentData();
    void DeactivateGeneration();
    void CancelVbdGeneration();
    bool IsDtmfProvisioned() const;

    IPotsMgr* m_pPotsMgr = nullptr;
    ELastHookEvent m_eLastHookEventSent = eLHE_ON_HOOK_EVENT;
    bool m_bLineReversalOn = false;
    bool m_bRinging = false;
    bool m_bInFirstRing = false;

    // Without a driver.
    std::optional<bool> m_bMeterToneOn; // None while no pulses run.
    SMeterPulses m_stMeterPulses;       // Those still to begin.
    SMeterPulses m_stNextMeterPulses;

    CCallerIdInfo m_CallerIdInfoBuffer;
    CCallerIdInfo m_pendingCallId; // Until the ringing is over.
    CCallerIdInfo m_callWaitingCallId;
    ECallerIdState m_eCallerIdState = eSENDING_NOTHING;
    bool m_bAlerting = false;                   // The tone before on-hook data is being played.
    std::optional<SToneRequest> m_stHeldUpTone; // The channel plays one tone at a time, so this one waits for that.
    bool m_bDataHeldUp = false;                 // The buffer was due while the DSP was still sending.
    std::optional<uint64_t> m_uAlertedAtMs;     // While the phone's answer to the alerting tone is awaited.
};

template <typename TEvent, typename... TArguments>
void CPotsEndPoint::Tell(const char* pszEvent, TEvent pfnEvent, TArguments... arguments)
{
    if (m_pPotsMgr == nullptr)
    {
        PotsTrace(eTRACE_DEBUG, "EP%d - No manager to send event %s.", pszEvent);
        return;
    }
    (m_pPotsMgr->*pfnEvent)(GetNumber(), arguments...);
}

} // namespace JxTech
