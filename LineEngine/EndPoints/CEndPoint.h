#pragma once

#include "EndPoints/CCallDiscriminator.h"
#include "EndPoints/CCallWaitingCadence.h"
#include "EndPoints/CToneToDspKit.h"
#include "EndPoints/EndPointTrace.h"
#include "EndPoints/SEndPointContext.h"
#include "Kernel/CSemaphore.h"
#include "MediaTransport/EPcmEncoding.h"

#include <set>

namespace JxTech
{

class CDsp;
class CPcmCaptureMgr;

// One channel of a DSP with the line that it serves. The kinds of line derive from it.
//
// The channel is open while the endpoint is reserved, and then in one of these modes:
//
//     pre-voice   tones and digits work; both directions are muted. After opening and after each call.
//     voice       packets flow. Also the clear channel of a modem, music on hold and a conference.
//     fax         T.38 packets flow.
//     idle        on the way from one of them to another.
//
// It lives on the thread "Line Engine". What other threads call says so; the fields that those read are atomic.
class CEndPoint : public ITimerServiceMgr
{
public:
    enum EDspState
    {
        eDSP_STATE_CLOSED,
        eDSP_STATE_IDLE,
        eDSP_STATE_PREVOICE,
        eDSP_STATE_VOICE,
        eDSP_STATE_FAX,
        eDSP_STATE_NONE // No packet has been seen.
    };

    // Of one direction of the channel.
    enum EMuting
    {
        eUNCHANGED,
        eMUTED,
        eOPEN
    };

    static constexpr uint32_t uMOH_CONNECTION_ID = 0xFFFFFFFF;

    // The index is also the channel's TCID. Without a DSP the line is watched, but can carry no call.
    CEndPoint(unsigned uIndex, EEndPointType eType, CDsp* pDsp, int nTimeSlot, const SEndPointContext& rContext);
    virtual ~CEndPoint();
    CEndPoint(const CEndPoint&) = delete;
    CEndPoint& operator=(const CEndPoint&) = delete;

    unsigned GetNumber() const { return m_uTcid + 1u; }
    uint16_t GetTcid() const { return m_uTcid; }
    EEndPointType GetType() const { return m_eEndPointType; }
    CDsp* GetDsp() const { return m_pDsp; }

    // Each kind of line takes the manager of its own kind.
    virtual void SetPotsMgr(IPotsMgr* pMgr) {}
    virtual void SetPstnMgr(IPstnMgr* pMgr) {}
    virtual void SetIsdnMgr(IIsdnMgr* pMgr) {}

    // The channel. It must have been given back before the endpoint goes.
    void CreateVhdAndAddService();
    void DeleteVhdAndService();
    bool IsChannelOpen() const { return m_eDspState != eDSP_STATE_CLOSED; } // While it is reserved.
    bool Reserve(bool bConference, bool bUseReserve);
    void Free();

    // Modes.
    virtual void StartVoiceCommunication(const CConnectionOptions& rOptions) = 0;
    virtual void StopVoiceCommunication();
    void ChangeConnectionProperties(const CConnectionOptions& rOptions);
    bool IsVoiceStarted() const { return m_bStartVoiceActive; }
    void EnterMohMode();
    void ExitMohMode();
    void EnterConferenceMode();
    void ExitConferenceMode();
    void SetLoopbackEndPointId(unsigned uEndPointNumber) { m_uLoopbackEndPoint = uEndPointNumber; } // 0: none.
    void StarBERT(uint16_t uPattern);

    // Fax.
    void ReceiveT38PacketSwitchToT38();
    void T38PathIsFunctionnal();
    void StartT38FirewallKeepAlive();
    void StopT38FirewallKeepAlive();
    void CallDiscriminatorAnalyser(CCallDiscriminator::EDisEventToAnalyse eEvent,
                                   CCallDiscriminator::EDisEventDetectionDirection eSide);

    // The channel's settings.
    virtual void MuteDsp(EMuting eToNetwork, EMuting eToLine);
    virtual void SetAutomaticDspMutingControl(bool bAutomatic) {}
    virtual void SetPcmEncoding(EPcmEncoding eEncoding);
    void SetEcanAndNlp(bool bEcan, bool bNlp, bool bRemember);
    void SetDigitType(EDigitType eDigitType);
    void EnablePcmCapture(bool bEnable);
    void EnableVoicePlayoutStatistic(bool bEnable);

    // Tones and digits.
    virtual void PlayTone(CToneProfile::EEndPointTone eTone, bool bTowardsTelephony, bool bTowardsPacket);
    virtual void PlayCallWaitingToneWithCid(const CCallerIdInfo& rCallId); // One that is not valid is none.
    virtual void StopTone();
    void DialDtmf(std::string_view digits, uint8_t uAttenuationDb, unsigned uOnMs, unsigned uOffMs);
    void StopDialDtmf();
    char DspDigitToReadable(uint8_t uCode) const; // '?' for a code that is no digit.

    // The line, from the provision.
    virtual void ConfigureLine() {}
    virtual void ConfigureGains() = 0;
    virtual void SetFlashHookDetectionTiming() {}

    // Of a phone only.
    virtual void StartRing(ERingType eRingType) { Refuse(); }
    virtual void StopRing() { Refuse(); }
    virtual void DataTransmission(const CCallerIdInfo& rCallId, ERingType eRingType) { Refuse(); }
    virtual void PowerDenial(bool bPowerDown) { Refuse(); }
    virtual void LineReversal(bool bReversed) { Refuse(); }
    virtual void StartMeterPulse(unsigned uPulses, unsigned uOnMs, unsigned uOffMs) { Refuse(); }
    virtual void StopMeterPulse() { Refuse(); }

    // Of a network line only.
    virtual void TakeLine() { Refuse(); }
    virtual void ReleaseLine() { Refuse(); }
    virtual void GSEvent(unsigned uEvent) { Refuse(); }
    virtual void GenerateFlash(bool bFromRtp) {}

    // What the DSP and the CAS service have reported.
    virtual void DigitDetected(char cDigit, bool bOn) = 0;
    virtual void DigitGenerationDone(uint16_t uStatus) = 0;
    virtual void ToneDetected(const DIM_TONE_IND& rstTone);
    virtual void SilencePeriodDetected() {}
    virtual void ToneComplete() { Refuse(); }
    virtual void VbdGenerationEvent(uint16_t uResult) { Refuse(); }
    virtual void VbdDetectionResult(uint16_t uResult, uint16_t uMessageType, std::span<const uint8_t> bytes)
    {
        Refuse();
    }
    virtual void CasEvent(const HSZEVT& rstEvent) { Refuse(); }

    // Any thread: what comes from the network. True: the caller has ReceiveT38PacketSwitchToT38 called.
    void ReceivePacket(uint32_t uConnectionId, std::unique_ptr<CRtpPacket> pPacket);
    bool ReceiveT38Packet(uint32_t uConnectionId, std::span<const uint8_t> datagram, bool bFromPeer);

    // Inside a tick: what comes from the DSP.
    bool HasSink() const { return m_rContext.m_pRtpSink != nullptr || m_uLoopbackEndPoint != 0; }
    void HHEventPacket(std::unique_ptr<CRtpPacket> pPacket);
    void CapturePcm(bool bFromLine, std::span<const uint8_t> block, uint16_t uSequence);
    void ConfirmOpen() { m_semOpenConfirm.Signal(); }

    // Any thread.
    void SetDefaultPcmEncoding(EPcmEncoding eEncoding);
    std::atomic<bool> m_bCompressedCodecAllowed = true;
    std::atomic<bool> m_bSrtpAllowed = false;
    std::atomic<unsigned> m_uAveragePlayoutDelay = 0;

    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

protected:
    enum ETimerId : unsigned
    {
        eTIMER_ID_T38_KEEP_ALIVE,
        eTIMER_ID_INGRESS_MUTE,
        eTIMER_ID_EGRESS_MUTE,
        eTIMER_ID_DSP_STATS,
        eTIMER_ID_DTMF_OFF,
        eTIMER_ID_CALL_WAITING_TONE,
        eTIMER_ID_CALL_CHANGES,
        eTIMER_ID_FIRST_OF_LINE
    };

    // Of the requests whose outcome nobody waits for, beside 0.
    static constexpr uint16_t uTRANSACTION = 1;
    static constexpr int nMAX_GAIN_DB = 12;

    virtual bool OpenChannel(); // False when the DSP host interface refuses.
    virtual void CloseChannel();
    virtual void EnterPreVoiceMode();
    virtual void EnterClearChannelMode(bool bEchoCanceller);
    virtual CToneProfile::SCustomTone BuildCwtProfile(unsigned& ruDurationMs);
    // The gain of the line's own output, which the levels of dialled digits make up for.
    virtual double GetOutputGain() const;
    virtual void SendDtmfEventToManager(char cDigit, bool bOn) = 0;
    virtual void FirstRtpPacketReceived() {} // Any thread, under m_mtxChannel.

    // Takes the options as the call's. False, with a trace, when voice has been started before.
    bool BeginVoiceCommunication(const CConnectionOptions& rOptions, EJxPackageId eTracePackage);
    // Without bIgnorePayloadChange new payload types take the channel through idle mode.
    void EnterVoiceMode(const CConnectionOptions& rOptions, bool bIgnorePayloadChange = false);
    // Gives the line the companding of a G.711 codec, so that nothing is converted.
    void MatchPcmEncoding(TSG_CODING_ID_tag eCoding);
    void ConfigureVoice(const DIM_VOICE_CONFIG& rstConfig);
    int SendGenerationRequest(DIM_GEN_ELEMENT element);
    void DtmfEventFilter(char cDigit, bool bOn);
    void ResetDtmfFilter();
    void MuteEgress(unsigned uMs);
    // The user's gains in whole dB with an adjustment, as far as a chip or the DSP can go.
    std::pair<int, int> GetLimitedGains(const CCountryProperty::SGains& rstAdjustments) const;

    void StartTimer(unsigned uTimer, uint64_t uMs, ITimerService::EPeriodicity ePeriodicity = ITimerService::eONCE);
    void StopTimer(unsigned uTimer) { m_rContext.m_pTimerService->StopTimer(this, uTimer); }
    CLineEngineProvision& Provision() const { return *m_rContext.m_pProvision; }
    CLineEngineProvision::SEndPointSettings GetSettings() const { return Provision().GetEndPointSettings(GetNumber()); }
    const CCountryProperty::SCountry& GetCountry() const;

    EDspState GetDspState() const { return m_eDspState; }
    bool IsInVoiceOrPreVoice() const { return m_eDspState == eDSP_STATE_PREVOICE || m_eDspState == eDSP_STATE_VOICE; }
    const CConnectionOptions& GetAppliedOptions() const { return m_applied; }
    CConnectionOptions::SDspKitCodec GetClearChannelCodec() const { return m_applied.GetDspKitClearChannelCodec(); }

    const SEndPointContext& m_rContext;
    const uint16_t m_uTcid;
    CToneToDspKit m_toneToDspKit;
    std::pair<int, int> m_dspGains; // Input and output, in dB.

    // Keeps packets from the network out of a channel that is being closed.
    CMutex m_mtxChannel{CMutex::EProtocol::ePRIORITY_INHERITANCE};

private:
    static constexpr char cNO_DIGIT = 'z';

    // What the DSP has for a secure call. The profile stays until the channel is closed.
    enum class ESecurity
    {
        eNO_PROFILE,
        eNO_KEYS,
        eKEYED
    };

    struct SRtpFields
    {
        uint16_t m_uSequence = 0;
        uint32_t m_uSsrc = 0;
        uint32_t m_uTimestamp = 0;
    };

    static void Refuse();
    const DIM_CHAN2_REQ_IF& Dsp() const { return *m_rContext.m_pDimChan2If; }

    void ResetConnectionState();
    void ChangeConnectionId(uint32_t uConnectionId);
    void EnterIdleMode(const char* pszReason);
    void EnterFaxMode();
    void SetDspGain(bool bZero);
    void StartPcmCapture();
    void StopPcmCapture();
    void StartProvisionedStats();
    void RequestStats(bool bReset);

    // Voice.
    bool MayChangeNow();
    void ServeWaitingChanges();
    void ApplyOptions(const CConnectionOptions& rOptions);
    bool ConfigureEncapsulation(const CConnectionOptions& rOptions);
    bool ActivateSrtp(const CConnectionOptions& rOptions);
    // Without pstSecurity the protection stays as it is.
    bool SendStreamConfig(bool bWithEncapsulation, const DIM_SECURITY_CONFIG* pstSecurity);
    void ClearSecurity();
    void LoseKeys()
    {
        if (HasKeys())
        {
            m_eSecurity = ESecurity::eNO_KEYS;
        }
    }
    bool HasKeys() const { return m_eSecurity == ESecurity::eKEYED; }
    bool HasSecurityProfile() const { return m_eSecurity != ESecurity::eNO_PROFILE; }
    void RequestVoiceMode(const CConnectionOptions& rOptions, bool bToneDetectionChanged);
    void StartVoiceMode(const DIM_VOICE_CONFIG& rstConfig);
    void SetDefaultVoiceProfile();
    void LeaveVoiceMode();
    void ReturnToVoice();
    static bool IsOfCall(uint32_t uConnectionId) { return uConnectionId != 0 && uConnectionId != uMOH_CONNECTION_ID; }
    bool IsPlayingMusic() const { return m_unCallId == uMOH_CONNECTION_ID; }
    bool HasRtpConnection() const { return m_rContext.m_pRtpCtrl != nullptr && IsOfCall(m_unCallId); }
    std::optional<SRtpFields> GetRtpFields() const;
    std::optional<uint8_t> GetPayloadType(EEncodingName eEncoding, EEncodingMode eMode) const;
    std::optional<uint8_t> FindPayloadType(TSG_CODING_ID_tag eCoding) const;
    std::optional<uint8_t> FindClearChannelPayloadType() const;
    DIM_ENCAP_CONFIG BuildEncapsulationConfig() const;
    DIM_ENCODE_CONFIG BuildEncodeConfig(const CConnectionOptions::SDspKitCodec& rstCodec) const;
    DIM_PROFILE BuildProfile(const std::set<uint8_t>& rsetEventPayloadTypes) const;
    DIM_DIGIT_DETECT BuildDigitDetectionConfig(bool bWithTransport, bool bWithDetector) const;
    DIM_VOICE_PLAYOUT BuildVoicePlayoutConfig(bool bVoice) const;

    // Faxes and modems.
    void MuteAtPhaseReversal(CCallDiscriminator::EDisEventDetectionDirection eSide);
    void CallDiscriminatorAction(const CCallDiscriminatorEvent& rVerdict, bool bEchoCanceller);
    void SendCallDiscriminatorEvent(const CCallDiscriminatorEvent& rVerdict);

    // Packets.
    bool IsOwnConnection(uint32_t uConnectionId) const;
    void PassToDsp(std::unique_ptr<CRtpPacket> pPacket);
    void SendVoicePacket(uint32_t uConnectionId, std::unique_ptr<CRtpPacket> pPacket);
    void SendT38Packet(std::span<const uint8_t> fromDsp);
    void SendIfp(std::span<const uint8_t> ifp);

    void OnDtmfOffMissing();
    void OnCallWaitingPieceOver();

    const EEndPointType m_eEndPointType;
    CDsp* const m_pDsp;
    const int m_nTimeSlot;
    std::optional<unsigned> m_uDspChannel;
    bool m_bReservedForConference = false;
    CBinarySemaphore m_semOpenConfirm{0};

    std::atomic<EDspState> m_eDspState = eDSP_STATE_CLOSED;
    std::atomic<EDspState> m_eRealTimeState = eDSP_STATE_NONE; // What the DSP's packets show, which lags behind.
    std::atomic<uint32_t> m_unCallId = 0; // Whose packets it takes: a call's, the music's, or for 0 nobody's.
    std::atomic<bool> m_bVoiceFlowEnabled = false;
    std::atomic<bool> m_bIngressMute = false;
    std::atomic<bool> m_bEgressMute = false;
    std::atomic<bool> m_bFirstPacketSeen = false;
    std::atomic<unsigned> m_uLoopbackEndPoint = 0;
    std::atomic<uint16_t> m_usT38SequenceNumber = 0;
    std::atomic<uint64_t> m_ullVoiceReturnTimeMs = 0;
    uint64_t m_uVoiceHeardMs = 0; // The last time. Under the channel's lock.

    bool m_bStartVoiceActive = false;
    bool m_bConferenceActive = false;
    CConnectionOptions m_connectionOptions; // As the call gave them last.
    CConnectionOptions m_applied;           // Of each group, the last that was valid.
    std::atomic<ESecurity> m_eSecurity = ESecurity::eNO_PROFILE;
    // The connection and the peer's key for which the DSP counts rollovers. Nothing can tell it the count again.
    std::optional<std::pair<uint32_t, CConnectionOptions::MasterKey>> m_countedStream;

    // What the peer changes in the call too fast for the DSP waits for the timer, and only the last of each kind.
    struct SWaitingChanges
    {
        std::optional<CConnectionOptions> m_options;
        std::optional<bool> m_music; // On or off.
    };
    SWaitingChanges m_stWaiting;
    unsigned m_uChanges = 0; // Since the timer was started.

    bool m_bEcanEnabled = true;
    bool m_bNlpEnabled = true;
    EPcmEncoding m_ePcmEncoding = ePCM_ENCODING_ALAW;
    std::atomic<EPcmEncoding> m_eDefaultPcmEncoding = ePCM_ENCODING_ALAW;

    CCallDiscriminator m_discriminator;
    unsigned m_uPhaseReversalCount = 0;

    CCallWaitingCadence m_callWaiting;
    EDigitType m_eDigitType = eDIGIT_TYPE_DTMF;
    bool m_bDtmfOnPending = false;
    char m_cLastDtmf = cNO_DIGIT;

    uint32_t m_uDspStatsMask = 0;
    bool m_bDspStatsEnabled = false;

    bool m_bPcmCaptureEnabled = false;
    CMutex m_mtxPcmCapture{CMutex::EProtocol::ePRIORITY_INHERITANCE};
    std::unique_ptr<CPcmCaptureMgr> m_pPcmCaptureMgr;
};

} // namespace JxTech
