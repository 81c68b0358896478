#pragma once

#include "Cap/CVector.h"
#include "LineChips/CRingManager.h"
#include "LineChips/Cas.h"
#include "LineProvision/CCountryProperty.h"
#include "MediaTransport/Encodings.h"
#include "Network/CSocketAddr.h"

#include <map>
#include <optional>

namespace JxTech
{

// What the provision needs of the line engine that it is made for.
class IProvisionedLineEngine
{
public:
    virtual unsigned GetNumberOfPhysicalPort() const = 0;
    virtual unsigned GetTotalUsableChannelCount() const = 0;
    virtual EEndPointType GetPortType(unsigned uPort) const = 0;
    virtual bool GetPortLongLoopSupport(unsigned uPort) const = 0;
    virtual CRingManager& GetRingManager() = 0;
    // One endpoint at a time: it ends the capture of any other.
    virtual void EnablePcmCaptureA(unsigned uEndPointNumber, bool bEnable) = 0;

protected:
    ~IProvisionedLineEngine() = default;
};

// The settings of the lines and their DSP channels. Any thread may call it.
//
// The services write them; the line engine takes copies when it needs them. Endpoints and ports count from 1; only a
// port can be set. A value out of range is asserted and stored, a number out of range changes nothing.
class CLineEngineProvision
{
public:
    enum EDualPortMode : uint32_t
    {
        FXO_MODE,
        FXS_MODE,
        FIXED_MODE
    };

    enum ERingAmplitude : uint32_t
    {
        eRING_AMPLITUDE_NORMAL,
        eRING_AMPLITUDE_HIGH,
        eRING_AMPLITUDE_MAX
    };

    enum EMeterPulseFrequency : uint32_t
    {
        eMETER_PULSE_12_KHZ,
        eMETER_PULSE_16_KHZ,
        eMAX_METER_PULSE
    };

    enum ECallerIdStandard : uint32_t
    {
        eCALLER_ID_BELLCORE,
        eCALLER_ID_BRITISH_TELECOM,
        eCALLER_ID_ETSI_FSK,
        eCALLER_ID_ETSI_FSK_REVERSAL,
        eCALLER_ID_ETSI_DTMF,
        eCALLER_ID_BRAZIL_DTMF,
        eCALLER_ID_DENMARK_DTMF,
        eCALLER_ID_NONE
    };

    enum EVADLevel : uint32_t
    {
        eVAD_OFF,
        eVAD_TRANSPARENT,
        eVAD_CONSERVATIVE
    };

    enum EJitterBufferType : uint32_t
    {
        eJITTER_BUFFER_ADAPT_SILENCE,
        eJITTER_BUFFER_ADAPT_IMMEDIATELY,
        eJITTER_BUFFER_FIXED
    };

    enum ET38DetectionThreshold : uint32_t
    {
        eT38_THRESHOLD_DEFAULT,
        eT38_THRESHOLD_LOW,
        eT38_THRESHOLD_LOWEST
    };

    enum EDtmfDetectionRiseTimeCriteria : uint32_t
    {
        eRISE_TIME_CHECK_SR,
        eRISE_TIME_CONFIRM_SNR
    };

    enum EBehaviorOnCedDetection : uint32_t
    {
        eCED_PASSTHROUGH,
        eCED_FAX_MODE // Nothing but a fax answers on this port.
    };

    struct SCustomToneFrequency
    {
        uint16_t m_uFrequency = 0; // Hz.
        int32_t m_nAmplitude = 0;  // dBm.

        bool operator==(const SCustomToneFrequency&) const = default;
    };

    struct SCustomToneState
    {
        enum EMode : uint32_t
        {
            eON,
            eOFF,
            eCALLER_ID
        };

        EMode m_eMode = eON;
        std::array<bool, CToneProfile::uFREQUENCIES> m_abFrequencies{};
        bool m_bLoop = false;
        uint16_t m_uDurationMs = 0; // 0: the last state, for ever.
        uint16_t m_uNextState = 0;  // From 1; 0 is none.

        bool operator==(const SCustomToneState&) const = default;
    };

    struct SDynPloadTypeCodecsInfo
    {
        uint8_t m_uPayloadType = uRTP_NO_PAYLOAD_TYPE;
        bool m_bVoiceEnable = false;
        bool m_bDataEnable = false;
    };

    struct SJitterBuffer
    {
        uint16_t m_uMinMs;
        uint16_t m_uNominalMs;
        uint16_t m_uMaxMs;
        EJitterBufferType m_eType;
    };

    // In dB.
    struct SDtmfDetectConfig
    {
        int16_t m_nHighestPower = 1;
        int16_t m_nLowestPower = -30;
        int16_t m_nBreakPower = -32;
        int16_t m_nPositiveTwist = 6;
        int16_t m_nNegativeTwist = 9;
    };

    struct SDigitTimes
    {
        uint16_t m_uOnMs = 0;
        uint16_t m_uOffMs = 0;
    };

    struct SEndPointSettings
    {
        // Of a port only.
        bool m_bFxsSupport = false;
        bool m_bLongLoopSupport = false;
        uint16_t m_uLoopCurrentMa = 0; // 0: that of all lines.
        ERingAmplitude m_eRingAmplitude = eRING_AMPLITUDE_NORMAL;
        EDualPortMode m_teDualPortMode = FIXED_MODE;
        unsigned m_uDualPortRole = 0; // With any other, a network line is neither taken nor heeded.

        CCountryProperty::SGains m_stUserGains;
        bool m_bEchoCanceller = true;
        bool m_bNonLinearProcessor = true;
        EVADLevel m_eVadLevel = eVAD_OFF;
        SJitterBuffer m_stVoiceJitterBuffer{50, 92, 135, eJITTER_BUFFER_ADAPT_SILENCE};
        SJitterBuffer m_stDataJitterBuffer{0, 67, 135, eJITTER_BUFFER_FIXED};
        uint32_t m_uSilenceMs = 5000;
        int16_t m_nSilenceThresholdDb = -60;

        bool m_bStartCallInVbd = false;
        ET38DetectionThreshold m_eT38DetectionThreshold = eT38_THRESHOLD_DEFAULT;
        EBehaviorOnCedDetection m_eBehaviorOnCed = eCED_PASSTHROUGH;

        SDigitTimes m_stDtmfTimes;
        SDigitTimes m_stMfR1Times;
        SDtmfDetectConfig m_stDtmfDetection;
        uint16_t m_uDtmfDetectionWidthMs = 30;
        EDtmfDetectionRiseTimeCriteria m_eRiseTimeCriteria = eRISE_TIME_CONFIRM_SNR;
    };

    // Of all analog lines.
    struct SLineSettings
    {
        CCountryProperty::ECountry m_eCountry = CCountryProperty::NORTH_AMERICA1;
        bool m_bAnyLongLoop = false;
        uint8_t m_uLoopCurrentMa = 0;
        CCountryProperty::SFlashWindow m_stFlash;
        EMeterPulseFrequency m_eMeterPulse = eMETER_PULSE_16_KHZ;
        bool m_bStaggerRings = true;

        CCountryProperty::SCallerIdKinds m_stCallerId;
        double m_dCallerIdLevelDbm = 0;
        bool m_bHideAcknowledgeDigit = true; // That of a phone which is ready for a waiting call's identity.

        uint16_t m_uFxoWaitBeforeAnsweringMs = 0;
        uint16_t m_uFxoWaitBeforeDialingMs = 0;
        bool m_bFxoTakenByLoopCurrent = true;
        CCountryProperty::SCountryToneDetection m_stDialTone;
        CCountryProperty::SCountryToneDetection m_stDisconnectTone;
    };

    // Of all DSP channels.
    struct SMediaSettings
    {
        int16_t m_nDtmfRtpInitialPackets = 0;
        int m_nVadOffsetOutgoingDb = -2;
        int m_nVadOffsetIncomingDb = -8;

        unsigned m_uT38FinalFrameDuplicates = 3;
        unsigned m_uT38KeepAliveS = 0;
        bool m_bTraceSentT38 = false;
        bool m_bTraceReceivedT38 = false;
        uint16_t m_uFirstIngressReversalMuteMs = 3500;
        uint16_t m_uFirstEgressReversalMuteMs = 3500;
        bool m_bSendMultipleCngEvent = false;

        bool m_bDspStats = false;
        unsigned m_uDspStatsPeriodS = 0;
        uint32_t m_uDspStatsMask = 0; // In the DSP's bits.
    };

    struct SRing
    {
        const char* m_pszName = "";
        std::array<uint16_t, 8> m_auMs{}; // On and off, four times. Not defined when the first is 0.
    };

    // The line engine has been set up, and outlives every call but the destructor's.
    explicit CLineEngineProvision(IProvisionedLineEngine* pLineEngine);

    SLineSettings GetLineSettings() const;
    SMediaSettings GetMediaSettings() const;
    SEndPointSettings GetEndPointSettings(unsigned uEndpointNumber) const;

    // Replaces what a country decides: tones, rings, digit times, caller identity, loop current, flash, detection.
    void SetDefaultCountry(CCountryProperty::ECountry eCountry);

    // Rings.
    void SetRingTempo(ERingType eRingType, uint16_t uOn1Ms, uint16_t uOff1Ms, uint16_t uOn2Ms, uint16_t uOff2Ms,
                      uint16_t uOn3Ms, uint16_t uOff3Ms, uint16_t uOn4Ms, uint16_t uOff4Ms);
    SRing GetRing(ERingType eRingType) const;
    HSZCASPROFILE GetRingProfile(ERingType eRingType) const;
    // Both are null while rings are not staggered.
    std::unique_ptr<CRingManager::CRingInfo> GetRingInfo(ERingType eRingType) const;
    std::unique_ptr<CRingManager::CRingInfo> GetEmptyRingInfo() const;
    CRingManager& GetRingManager() const { return m_rLineEngine.GetRingManager(); }
    void SetStaggerRings(bool bStagger);

    // Tones: always four frequencies and eight states, as the states name both by their places.
    void SetTone(CToneProfile::EEndPointTone eTone, const CVector<SCustomToneFrequency>& vecstCustomToneFrequencies,
                 uint16_t uLoopCount, const CVector<SCustomToneState>& vecstCustomToneState);
    void GetTone(CToneProfile::EEndPointTone eTone, CVector<SCustomToneFrequency>& rvecFrequencies,
                 uint16_t& ruLoopCount, CVector<SCustomToneState>& rvecStates) const;
    CToneProfile::SCustomTone GetToneProfile(CToneProfile::EEndPointTone eTone) const;

    // Caller identity.
    void SetCallerIdGenerationType(bool bUseCountry, ECallerIdStandard eStandard);
    void SetCallerIdTransmissionType(CCallerIdInfo::ETransmissionType eWithRing);
    void SetCallerIdTxGain(double dCallerIdTxGain_dBm);
    void SetHideAcknowledgeDigit(bool bHide);
    void EnableVoltageVmwi(bool bEnable) {} // No line of the unit has a lamp that is lit by voltage.

    // Phones.
    void SetFXSFlashHookDetectionTiming(bool bUseCountry, uint16_t uMinTime_ms, uint16_t uMaxTime_ms);
    void SetFXSDcLoopCurrent(bool bUseCountry, uint16_t uLoopCurrent_mA);
    void SetFxsLoopCurrent(unsigned uPort, uint16_t uLoopCurrent_mA);
    void SetFxsRingAmplitude(unsigned uPort, ERingAmplitude eRingAmplitude);
    void SetMeterPulseFrequency(EMeterPulseFrequency eFreq);

    // Network lines. The cadence has six times, on and off; one time alone is a steady tone of that length.
    void SetFxoToneDetectionService(EToneDetectionTypeMsg eType, bool bEnable, bool bUseCountry, uint16_t uFreq,
                                    const uint16_t* auCadence, uint16_t uRepetitions);
    unsigned GetFXOTimeToWaitBeforeAnswering(unsigned uEndPointNumber) const;
    unsigned GetFXOTimeToWaitBeforeDialing(unsigned uEndPointNumber) const;
    void SetFXOTimeToWaitBeforeAnswering(uint16_t uMs);
    void SetFXOTimeToWaitBeforeDialing(uint16_t uMs);
    void SetFxoTakenByLoopCurrent(bool bByLoopCurrent);
    void SetDualPortRole(unsigned uPort, unsigned uRole);
    void SetSilenceDetectionTime(unsigned uEndPointNumber, unsigned uSilenceDetectionTime_s);
    void SetSilenceDetectionThreshold(unsigned uEndPointNumber, int16_t nSilenceDetectionThreshold_db);

    // Voice.
    void SetUserGain(unsigned uEndPointNumber, double dUserInputGain_dBm, double dUserOutputGain_dBm);
    void SetEchoCanceller(unsigned uEndPointNumber, bool bOn);
    void SetVAD(unsigned uEndPointNumber, EVADLevel eLevel);
    void SetVadOffsets(int nVadOffsetToOutgoingPacket_db, int nVadOffsetToIncomingPacket_db);
    void SetJitterBuffer(unsigned uEndPointNumber, uint16_t uMinMs, uint16_t uNominalMs, uint16_t uMaxMs,
                         uint16_t uDataMinMs, uint16_t uDataNominalMs, uint16_t uDataMaxMs,
                         EJitterBufferType eDataType);
    void SetDynamicPayloadCodecsInfo(unsigned uEndPointNumber, ECompressionAlgorithm eCodec,
                                     const SDynPloadTypeCodecsInfo& rstInfo);
    // These two count from 0. The extra channel of a conference has the payload types of its port; -1 is none.
    SDynPloadTypeCodecsInfo GetDynamicPayloadCodecsInfo(unsigned uIndex, ECompressionAlgorithm eCodec) const;
    void SetConferencePair(int nPortIndex, unsigned uChannelIndex);
    void SetMohStreamingFifoPath(const CString& rstrPath);
    CString GetMohStreamingFifoPath() const;

    // Digits.
    void SetDtmfGeneration(unsigned uEndPointNumber, uint16_t uOnMs, uint16_t uOffMs);
    void SetMfR1Generation(unsigned uEndPointNumber, uint16_t uOnMs, uint16_t uOffMs);
    void SetDtmfDetectionConfig(unsigned uEndPointNumber, const SDtmfDetectConfig& rstConfig);
    void SetDtmfDetectionPositiveTwist(unsigned uEndPointNumber, uint16_t uTwistDb);
    void SetDtmfDetectionWidth(unsigned uEndPointNumber, uint16_t unDtmfDetectionWidth_ms);
    void SetDtmfDetectionRiseTimeCriteria(unsigned uEndPointNumber, EDtmfDetectionRiseTimeCriteria eCriteria);
    void SetDtmfRtpInitialPacketQty(int16_t nPackets);

    // Faxes and modems.
    void SetStartCallInVbd(unsigned uEndPointNumber, bool bStart);
    void SetBehaviorOnCedDetection(unsigned uEndPointNumber, EBehaviorOnCedDetection eBehavior);
    void SetT38DetectionThreshold(unsigned uEndPointNumber, ET38DetectionThreshold eThreshold);
    void SetNbDuplicatesForT38FinalFrames(unsigned uDuplicates);
    // The time between the packets that keep a firewall open until the fax begins; 0 sends only the first.
    void SetT38NoSignalTimeout(unsigned uSeconds);

    // Diagnosis.
    void SetT38Tracing(bool bSent, bool bReceived);
    void SetDspStats(bool bEnable, unsigned uPeriodS, uint32_t uFilter);
    // A capture starts only when this call names a valid destination.
    void SetPcmCapture(unsigned uEndPointNumber, bool bEnable, const CSocketAddr* pDestination);
    CSocketAddr GetPcmCaptureAddress() const;

private:
    template <typename T, typename TOwner>
    void Set(TOwner& rstOwner, T TOwner::*pField, const std::type_identity_t<T>& rValue);
    template <typename T>
    void SetOfPort(unsigned uEndPointNumber, T SEndPointSettings::*pField, const std::type_identity_t<T>& rValue);
    bool IsPort(unsigned uEndPointNumber) const;

    // The caller holds m_mutex.
    void StoreRing(ERingType eRingType, const SRing& rstRing);
    uint8_t GetCountryLoopCurrent() const;

    IProvisionedLineEngine& m_rLineEngine;
    const unsigned m_uNumberOfPhysicalPort;

    CMutex m_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE};
    SLineSettings m_stLines;
    SMediaSettings m_stMedia;
    std::vector<SEndPointSettings> m_vecEndPoints;
    std::array<SRing, RING_MAX> m_astRings;
    std::array<CToneProfile::SCustomTone, CToneProfile::eTONE_COUNT> m_tstToneProfile;
    std::map<std::pair<unsigned, ECompressionAlgorithm>, SDynPloadTypeCodecsInfo> m_mapPayloadTypes;
    std::map<unsigned, int> m_mapConferencePairs;
    CSocketAddr m_pcmCaptureAddress;
    CString m_strMohFifoPath;
};

} // namespace JxTech
