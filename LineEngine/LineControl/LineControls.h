#pragma once

#include "LineControl/CCallerIdInfo.h"
#include "LineControl/CToneProfile.h"
#include "LineControl/LineManagers.h"
#include "MediaTransport/CConnectionOptions.h"
#include "MediaTransport/EPcmEncoding.h"

// How call control drives the lines. Any thread may call; all calls are served in their order on the thread
// "Line Engine". Those that end in A return at once, with copies of their arguments; the others wait.
//
// Endpoints count from 1: first the ports, then the extra channels of conferences.
namespace JxTech
{

// What every kind of line can do.
class ILineCtrl
{
public:
    // An endpoint needs its DSP channel for tones, digits, caller identity and voice. Without bUseReserve the DSP
    // keeps its last channels for others.
    virtual bool ReserveChannel(unsigned uEndPointNumber, bool bUseReserve) = 0;
    virtual void FreeChannel(unsigned uEndPointNumber) = 0;

    virtual void StartToneA(unsigned uEndPointNumber, CToneProfile::EEndPointTone eTone, bool bTowardsTelephony,
                            bool bTowardsPacket) = 0;
    virtual void StopToneA(unsigned uEndPointNumber) = 0;

    // Fewer than 30 digits; a time of 0 is the provisioned one. The manager hears of the end.
    virtual void DialDtmfStringA(unsigned uEndPointNumber, const char* pszDigits, unsigned uAttenuationDb,
                                 unsigned uOnMs, unsigned uOffMs) = 0;
    virtual void StopDialDtmfStringA(unsigned uEndPointNumber) = 0;

    // The line hears the music, and nothing of it reaches the network.
    virtual void StartMusicOnHoldA(unsigned uEndPointNumber) = 0;
    virtual void StopMusicOnHoldA(unsigned uEndPointNumber) = 0;

protected:
    ~ILineCtrl() = default;
};

// Phones. In this and the next two, a manager is set for one endpoint, or with null for all, also those to come.
class IPotsCtrl : public virtual ILineCtrl
{
public:
    // A manager is told at once of a handset that is lifted.
    virtual bool SetPotsMgr(IPotsMgr* pMgr, const unsigned* puEndPointNumber) = 0;

    // With the caller identity, when there is a valid one.
    virtual void StartRingA(unsigned uEndPointNumber, ERingType eRingType, const CCallerIdInfo* pCallId) = 0;
    virtual void StopRingA(unsigned uEndPointNumber) = 0;
    virtual void StartCallWaitingToneA(unsigned uEndPointNumber, const CCallerIdInfo* pCallId) = 0;
    virtual void StopToneS(unsigned uEndPointNumber) = 0;

    virtual void DataTransmissionA(unsigned uEndPointNumber, const CCallerIdInfo& rCallId, ERingType eRingType) = 0;
    // The phone's message lamp. Ends in VmwiTerminatedA.
    virtual void SetVmwiA(unsigned uEndPointNumber, bool bOn, const CCallerIdInfo* pCallId) = 0;

    virtual void PowerDenialA(unsigned uEndPointNumber, bool bPowerDown) = 0;
    virtual void LineReversalA(unsigned uEndPointNumber, bool bReversed) = 0;
    virtual void StartMeterPulseA(unsigned uEndPointNumber, unsigned uPulses, unsigned uOnMs, unsigned uOffMs) = 0;
    virtual void StopMeterPulseA(unsigned uEndPointNumber) = 0;

    // A direction changes only where its bSet... is true.
    virtual void MuteDspA(unsigned uEndPointNumber, bool bSetToNetwork, bool bMuteToNetwork, bool bSetToLine,
                          bool bMuteToLine) = 0;

    // An extra endpoint on the same DSP, which carries the second call of a conference.
    virtual bool ReserveConferenceChannel(unsigned uEndPointNumber, unsigned* puExtraEndPointNumber) = 0;
    virtual bool FreeConferenceChannel(unsigned uExtraEndPointNumber) = 0;
    // Voice must have been started on both.
    virtual void StartConferenceA(unsigned uEndPointNumber, unsigned uExtraEndPointNumber) = 0;
    virtual void StopConferenceA(unsigned uEndPointNumber, unsigned uExtraEndPointNumber) = 0;

protected:
    ~IPotsCtrl() = default;
};

// Lines to an exchange.
class IPstnCtrl : public virtual ILineCtrl
{
public:
    virtual bool SetPstnMgr(IPstnMgr* pMgr, const unsigned* puEndPointNumber) = 0;

    virtual void TakeLineA(unsigned uEndPointNumber) = 0;
    virtual void ReleaseLineA(unsigned uEndPointNumber) = 0;
    virtual void GenerateFlashA(unsigned uEndPointNumber) = 0;

protected:
    ~IPstnCtrl() = default;
};

// B channels.
class IIsdnCtrl : public virtual ILineCtrl
{
public:
    virtual bool SetIsdnMgr(IIsdnMgr* pMgr, const unsigned* puEndPointNumber) = 0;

    virtual void SetDigitTypeA(unsigned uEndPointNumber, EDigitType eDigitType) = 0;
    virtual void StartCallWaitingToneA(unsigned uEndPointNumber, const CCallerIdInfo* pCallId) = 0;
    virtual void StopToneS(unsigned uEndPointNumber) = 0;

    virtual void SetPcmEncodingA(unsigned uEndPointNumber, EPcmEncoding eEncoding) {}
    virtual void MuteDspA(unsigned uEndPointNumber, bool bSetToNetwork, bool bMuteToNetwork, bool bSetToLine,
                          bool bMuteToLine)
    {
    }
    // True: the start of voice opens both directions. False: it waits until MuteDspA opens one.
    virtual void SetAutomaticDspMutingControlA(unsigned uEndPointNumber, bool bAutomatic) {}

    // Joins two endpoints without the network. The other one's number is the options' connection id.
    virtual bool StartVoiceLoopbackA(unsigned uEndPointNumber, const CConnectionOptions& rOptions) { return false; }
    virtual void StopVoiceLoopbackA(unsigned uEndPointNumber, const CConnectionOptions& rOptions) {}

protected:
    ~IIsdnCtrl() = default;
};

// The voice and fax path of any endpoint.
class IPacketCtrl
{
public:
    virtual void StartVoiceCommunicationA(unsigned uEndPointNumber, const CConnectionOptions& rOptions) = 0;
    void StartVoiceCommunicationA(unsigned uEndPointNumber, uint32_t uConnectionId, HSEVOICECODE uCodec,
                                  bool bT38Allowed = false, uint8_t uPTimeMs = 30)
    {
        StartVoiceCommunicationA(uEndPointNumber, MakePlainOptions(uConnectionId, uCodec, bT38Allowed, uPTimeMs));
    }
    virtual void StopVoiceCommunicationA(unsigned uEndPointNumber, uint32_t uConnectionId) = 0;
    virtual void ChangeConnectionPropertiesA(unsigned uEndPointNumber, const CConnectionOptions& rOptions) = 0;
    virtual void IsVoiceStartedS(unsigned uEndPointNumber, bool* pbStarted) = 0;

    virtual void StartT38FirewallKeepAliveA(unsigned uEndPointNumber) = 0;
    virtual void StopT38FirewallKeepAliveA(unsigned uEndPointNumber) = 0;
    virtual void T38PathIsFunctionnalA(unsigned uEndPointNumber) = 0;

    virtual void EnableVoicePlayoutStatisticA(unsigned uEndPointNumber, bool bEnable) = 0;
    virtual void GetAveragePlayoutDelayS(unsigned uEndPointNumber, int* pnDelayMs) = 0;

    // Every fax and modem tone is heeded; the clear channel is mu-law.
    static CConnectionOptions MakePlainOptions(uint32_t uConnectionId, HSEVOICECODE uCodec, bool bT38Allowed,
                                               uint8_t uPTimeMs)
    {
        CConnectionOptions options;
        options.SetBasicOptions(uConnectionId, uCodec, uPTimeMs);
        options.SetMachineOptions({.m_bT38 = bT38Allowed}, uVOICE_CODE_PCMU, 30);
        return options;
    }

protected:
    ~IPacketCtrl() = default;
};

} // namespace JxTech
