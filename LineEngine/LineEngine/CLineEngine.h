#pragma once

#include "Cap/CBlob.h"
#include "LineControl/LineControls.h"
#include "LineProvision/CLineEngineProvision.h"
#include "MediaTransport/IRtpCtrl.h"
#include "MediaTransport/PacketSinks.h"
#include "ServicingThread/CallOnThread.h"
#include "VoiceDsp/CDimThread.h"

#include <list>

namespace JxTech
{

class CAnalogEndPoint;
class CDsp;
class CEndPoint;
class CFxxSignaling;
class CMohStream;
class CPotsEndPoint;
struct SEndPointContext;
struct SLinePort;

// Drives the unit's lines: owns the DSPs, their poll thread and an endpoint for each port, and passes what call
// control asks for on to that endpoint, on the thread "Line Engine". There is one at a time.
//
// One thread sets it up, in this order: SetupInit, AddDsp and SetupPort for each, SetupDone, the provision,
// Initialize, ActivateDSP. From SetupDone on any thread may call the rest. It ends by Release, after the media
// transport has left its poll thread; the provision may go as soon as that has returned.
class CLineEngine final : public CCallOnThread,
                          public IRtpIncomingPacket,
                          public IT38IncomingPacket,
                          public IPotsCtrl,
                          public IPstnCtrl,
                          public IIsdnCtrl,
                          public IPacketCtrl,
                          public IProvisionedLineEngine
{
public:
    enum ESpecialCommand : uint32_t
    {
        eECAN_ON_NLP_ON,
        eECAN_ON_NLP_OFF,
        eECAN_OFF_NLP_ON,
        eECAN_OFF_NLP_OFF,
        ePCM_CAPTURE, // One byte: on or off.
        eMUTE_DSP,    // Four 16-bit words: the flags of MuteDspA.
        eMAX_SPECIAL_COMMAND
    };

    enum EDimTraceLevel : uint32_t
    {
        eDIM_TRACE_ERRORS,
        eDIM_TRACE_DETAILS,
        eDIM_TRACE_NONE
    };

    CLineEngine();

    void SetupInit(uint16_t uPortCount);
    // A DSP whose device does not open keeps its index; the others of its group serve.
    JxResult AddDsp(uint16_t uDspGroup, const char* pszDevicePath, bool bRamTest);
    // A B channel.
    void SetupPort(unsigned uAlePort, EEndPointType eType, unsigned uDspGroup, int nTimeSlot);
    // An analog line; without a signalling device its chip is driven from here. The line engine closes the line's
    // descriptor, which comes from OpenDevice.
    void SetupPort(unsigned uAlePort, EEndPointType eType, unsigned uDspGroup, int nTimeSlot, const char* pszSpiDevice,
                   unsigned uSlicChannel, const char* pszChipset, int nLineDeviceFd, const char* pszSignallingDevice,
                   int nFxxId);
    void SetupDone();
    JxResult Initialize(IActivationService* pService, CLineEngineProvision* pProvision, IDspFailureMgr* pFailureMgr);
    // Returns when the DSPs have booted and the lines work.
    void ActivateDSP(CThread::EPriority ePollPriority);

    // Of the DSPs that were to be tested, the index of the first that has not passed.
    std::optional<unsigned> FindRamTestFailure() const;

    IMediaPollThread& GetPollThread() { return m_dimThread; }
    // Once it has returned, the former ones are not called any more. Null drops the packets.
    void SetPacketMgr(IRtpOutgoingPacket* pRtpSink, IT38OutgoingPacket* pT38Sink, IRtpCtrl* pRtpCtrl);
    void SetMachineDetectionMgr(IMachineDetectionMgr* pMgr);

    // What an endpoint may do decides how many channels its DSP can run: ComputeMaxChannelPerDsp follows.
    void SetDefaultPcmEncoding(unsigned uEndPointNumber, EPcmEncoding eEncoding);
    void SetCompressedCodecAllowed(unsigned uEndPointNumber, bool bAllowed);
    void SetSrtpAllowed(unsigned uEndPointNumber, bool bAllowed);
    void ComputeMaxChannelPerDsp();

    // These set the provision, and the lines at once.
    void RefreshLineSettingsS();
    void SetFxsFlashHookDetectionTimingA(bool bUseCountry, uint16_t uMinMs, uint16_t uMaxMs);
    void SetFxsDcLoopCurrentA(bool bUseCountry, uint16_t uCurrentMa);
    void SetFxsLoopCurrentA(unsigned uPort, uint16_t uCurrentMa);
    void SetFxsRingAmplitudeA(unsigned uPort, CLineEngineProvision::ERingAmplitude eAmplitude);
    bool SetFxsHookThresholdsA(unsigned uPort, int nActiveMa, int nRingMa); // Waits. False: the line cannot have them.
    void SetCallerIdGenerationTypeA(bool bUseCountry, CLineEngineProvision::ECallerIdStandard eStandard);
    void SetCallerIdOnHookRingingTransmissionTypeA(CCallerIdInfo::ETransmissionType eType);
    // The cadence is null or has six times.
    void SetFxoToneDetectionServiceA(EToneDetectionTypeMsg eType, bool bEnable, bool bUseCountry, uint16_t uFrequency,
                                     const uint16_t* auCadence, uint16_t uRepetitions);

    void SpecialCommandA(unsigned uEndPointNumber, ESpecialCommand command, const CBlob& rblobArguments = {});
    void StartBertA(unsigned uEndPointNumber, uint16_t uPattern);
    void GSEventA(unsigned uEndPointNumber, unsigned uEvent);
    void SetDimTraceLevelA(EDimTraceLevel eLevel);

    // IProvisionedLineEngine. The questions about ports wait for SetupDone.
    unsigned GetNumberOfPhysicalPort() const override;
    unsigned GetTotalUsableChannelCount() const override { return m_uUsableChannelCount; }
    EEndPointType GetPortType(unsigned uPort) const override;
    bool GetPortLongLoopSupport(unsigned uPort) const override;
    CRingManager& GetRingManager() override { return *m_pRingManager; }
    void EnablePcmCaptureA(unsigned uEndPointNumber, bool bEnable) override;

    // ILineCtrl
    bool ReserveChannel(unsigned uEndPointNumber, bool bUseReserve) override;
    void FreeChannel(unsigned uEndPointNumber) override;
    void StartToneA(unsigned uEndPointNumber, CToneProfile::EEndPointTone eTone, bool bTowardsTelephony,
                    bool bTowardsPacket) override;
    void StopToneA(unsigned uEndPointNumber) override;
    void DialDtmfStringA(unsigned uEndPointNumber, const char* pszDigits, unsigned uAttenuationDb, unsigned uOnMs,
                         unsigned uOffMs) override;
    void StopDialDtmfStringA(unsigned uEndPointNumber) override;
    void StartMusicOnHoldA(unsigned uEndPointNumber) override;
    void StopMusicOnHoldA(unsigned uEndPointNumber) override;

    // IPotsCtrl
    bool SetPotsMgr(IPotsMgr* pMgr, const unsigned* puEndPointNumber) override;
    void StartRingA(unsigned uEndPointNumber, ERingType eRingType, const CCallerIdInfo* pCallId) override;
    void StopRingA(unsigned uEndPointNumber) override;
    void StartCallWaitingToneA(unsigned uEndPointNumber, const CCallerIdInfo* pCallId) override;
    void StopToneS(unsigned uEndPointNumber) override;
    void DataTransmissionA(unsigned uEndPointNumber, const CCallerIdInfo& rCallId, ERingType eRingType) override;
    void SetVmwiA(unsigned uEndPointNumber, bool bOn, const CCallerIdInfo* pCallId) override;
    void PowerDenialA(unsigned uEndPointNumber, bool bPowerDown) override;
    void LineReversalA(unsigned uEndPointNumber, bool bReversed) override;
    void StartMeterPulseA(unsigned uEndPointNumber, unsigned uPulses, unsigned uOnMs, unsigned uOffMs) override;
    void StopMeterPulseA(unsigned uEndPointNumber) override;
    void MuteDspA(unsigned uEndPointNumber, bool bSetToNetwork, bool bMuteToNetwork, bool bSetToLine,
                  bool bMuteToLine) override;
    bool ReserveConferenceChannel(unsigned uEndPointNumber, unsigned* puExtraEndPointNumber) override;
    bool FreeConferenceChannel(unsigned uExtraEndPointNumber) override;
    void StartConferenceA(unsigned uEndPointNumber, unsigned uExtraEndPointNumber) override;
    void StopConferenceA(unsigned uEndPointNumber, unsigned uExtraEndPointNumber) override;

    // IPstnCtrl
    bool SetPstnMgr(IPstnMgr* pMgr, const unsigned* puEndPointNumber) override;
    void TakeLineA(unsigned uEndPointNumber) override;
    void ReleaseLineA(unsigned uEndPointNumber) override;
    void GenerateFlashA(unsigned uEndPointNumber) override;

    // IIsdnCtrl
    bool SetIsdnMgr(IIsdnMgr* pMgr, const unsigned* puEndPointNumber) override;
    void SetDigitTypeA(unsigned uEndPointNumber, EDigitType eDigitType) override;
    void SetPcmEncodingA(unsigned uEndPointNumber, EPcmEncoding eEncoding) override;
    void SetAutomaticDspMutingControlA(unsigned uEndPointNumber, bool bAutomatic) override;
    bool StartVoiceLoopbackA(unsigned uEndPointNumber, const CConnectionOptions& rOptions) override;
    void StopVoiceLoopbackA(unsigned uEndPointNumber, const CConnectionOptions& rOptions) override;

    // IPacketCtrl
    using IPacketCtrl::StartVoiceCommunicationA;
    void StartVoiceCommunicationA(unsigned uEndPointNumber, const CConnectionOptions& rOptions) override;
    void StopVoiceCommunicationA(unsigned uEndPointNumber, uint32_t uConnectionId) override;
    void ChangeConnectionPropertiesA(unsigned uEndPointNumber, const CConnectionOptions& rOptions) override;
    void IsVoiceStartedS(unsigned uEndPointNumber, bool* pbStarted) override;
    void StartT38FirewallKeepAliveA(unsigned uEndPointNumber) override;
    void StopT38FirewallKeepAliveA(unsigned uEndPointNumber) override;
    void T38PathIsFunctionnalA(unsigned uEndPointNumber) override;
    void EnableVoicePlayoutStatisticA(unsigned uEndPointNumber, bool bEnable) override;
    void GetAveragePlayoutDelayS(unsigned uEndPointNumber, int* pnDelayMs) override;

    // What comes from the network, on the caller's thread.
    void ProcessIncomingPacket(uint16_t uChannelId, uint32_t uConnectionId,
                               std::unique_ptr<CRtpPacket> pPacket) override;
    void ProcessIncomingPacket(uint16_t uChannelId, uint32_t uSessionId, std::span<const uint8_t> datagram,
                               bool bFromPeer) override;

private:
    friend class CDspCallbacks;

    ~CLineEngine() override;
    void ReleasionFirstStep() override;

    void WaitForSetup() const;
    bool IsPort(unsigned uAlePort) const;
    bool IsEndPointNumber(unsigned uEndPointNumber) const;

    void CreateDimInterface();
    void ApplyDimTraceLevel();
    void LoadDimToAllDsp(CThread::EPriority ePollPriority);
    void StartLines();
    void StopLines();
    void CloseDevices();
    std::unique_ptr<CEndPoint> CreateEndPoint(unsigned uIndex);
    CDsp* GetNextDspOfGroup(unsigned uGroup);
    void ConfigureLines();
    void DspFailure();

    // Null for a number that has none. On the own thread, inside a tick, or under m_mutexTable.
    CEndPoint* FindEndPoint(unsigned uEndPointNumber) const;
    // The same on the own thread, with a warning in the handler's name, if any, when it is not reserved.
    CEndPoint* FindReserved(unsigned uEndPointNumber, const char* pszHandler) const;
    CPotsEndPoint* FindPhone(unsigned uPort) const;
    std::vector<CEndPoint*> GetPortEndPoints() const;
    std::vector<CPotsEndPoint*> GetPhones() const;
    std::vector<CAnalogEndPoint*> GetChipLines() const;
    void InstallEndPoint(unsigned uIndex, std::unique_ptr<CEndPoint> pEndPoint);
    void RemoveEndPoint(unsigned uIndex);

    // The calls run only when their endpoints are there.
    template <typename TCall>
    void PostToEndPoint(unsigned uEndPointNumber, const char* pszHandler, TCall call);
    template <typename TCall>
    void PostToPair(unsigned uFirst, unsigned uSecond, const char* pszHandler, TCall call);
    template <typename TCall>
    void PostSetting(TCall call);
    template <typename TCall>
    void WithEndPoint(unsigned uEndPointNumber, TCall call);
    template <typename TMgr>
    bool InstallMgr(TMgr* pMgr, const unsigned* puEndPointNumber, TMgr*& rpDefault, void (CEndPoint::*pfnSet)(TMgr*));

    // With the provision's kinds in place of those that it leaves open.
    CCallerIdInfo WithDefaults(CCallerIdInfo callId, CCallerIdInfo::ETransmissionType eWhenUndefined) const;
    void CapturePcm(CEndPoint& rEndPoint, bool bEnable);
    void RunSpecialCommand(CEndPoint& rEndPoint, ESpecialCommand eCommand, std::span<const uint8_t> arguments);

    static inline CLineEngine* ms_pLineEngine = nullptr; // For the callbacks of the DSPs, which carry no context.

    std::atomic<bool> m_bSetupDone = false;
    bool m_bDevicesClosed = false;
    std::atomic<unsigned> m_uUsableChannelCount = 0;
    std::vector<SLinePort> m_vecPorts;
    std::vector<std::unique_ptr<CFxxSignaling>> m_vecSignaling;
    std::unique_ptr<CRingManager> m_pRingManager;

    std::vector<std::unique_ptr<CDsp>> m_vecDsp;
    std::vector<CDsp*> m_vecDspToTest;
    std::list<CDsp*> m_lstDspRotation; // Those that work, the least recently chosen first.
    CSemaphore m_semDownloads{0, 0x7FFFFFFF};
    CDimThread m_dimThread;
    bool m_bDimCreated = false;
    std::atomic<int> m_nDimTraceLevel = 3;

    // Changed on the own thread, between two ticks and under this mutex: so the own thread and a tick need no lock.
    CMutex m_mutexTable{CMutex::EProtocol::ePRIORITY_INHERITANCE};
    std::vector<std::unique_ptr<CEndPoint>> m_vecEndPoints;

    const std::unique_ptr<SEndPointContext> m_pContext;
    CLineEngineProvision* m_pProvision = nullptr; // Null again once the release has begun.
    IDspFailureMgr* m_pDspFailureMgr = nullptr;
    IPotsMgr* m_pPotsMgr = nullptr;
    IPstnMgr* m_pPstnMgr = nullptr;
    IIsdnMgr* m_pIsdnMgr = nullptr;

    const std::unique_ptr<CMohStream> m_pMohStream;
    unsigned m_uPcmCaptureEndPoint = 0;
};

} // namespace JxTech
