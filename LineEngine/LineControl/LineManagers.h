#pragma once

#include "LineControl/CCallDiscriminatorEvent.h"
#include "LineControl/LineTypes.h"

// How call control hears of the lines. Unless a comment says otherwise these run on the thread "Line Engine": they
// post what they have to do, and wait for nobody.
namespace JxTech
{

class CCallerIdInfo;

// What phones and network lines both tell.
class IAnalogLineMgr
{
public:
    virtual void DtmfDetectA(unsigned uEndPointNumber, char cDigit) = 0;
    virtual void DtmfTerminatedA(unsigned uEndPointNumber, char cDigit) = 0;
    virtual void DialDtmfStringTerminatedA(unsigned uEndPointNumber) = 0;

protected:
    ~IAnalogLineMgr() = default;
};

class IPotsMgr : public IAnalogLineMgr
{
public:
    virtual void CallerIdTerminatedA(unsigned uEndPointNumber, bool bSuccess) = 0;
    virtual void VmwiTerminatedA(unsigned uEndPointNumber, bool bSuccess) = 0;
    virtual void RingOnDetectA(unsigned uEndPointNumber) {}
    virtual void RingOffDetectA(unsigned uEndPointNumber) {}
    virtual void OnHookDetectA(unsigned uEndPointNumber) = 0;
    virtual void OffHookDetectA(unsigned uEndPointNumber) = 0;
    virtual void FlashDetectedA(unsigned uEndPointNumber) {}
    virtual void PowerProtectionStartA(unsigned uEndPointNumber, unsigned uSeconds) = 0;
    virtual void PowerProtectionEndDetectA(unsigned uEndPointNumber) = 0;
    virtual void PowerProtectionLowerILoopDetectA(unsigned uEndPointNumber, unsigned uCurrentMa) = 0;

protected:
    ~IPotsMgr() = default;
};

class IToneDetectionMgr
{
public:
    virtual void ToneDetectedA(unsigned uEndPointNumber, EToneDetectionTypeMsg eType) = 0;

protected:
    ~IToneDetectionMgr() = default;
};

class IPstnMgr : public IToneDetectionMgr, public IAnalogLineMgr
{
public:
    // The line should not be taken for so long.
    virtual void RingOnDetectA(unsigned uEndPointNumber, unsigned uAnswerGuardMs) = 0;
    virtual void RingOffDetectA(unsigned uEndPointNumber) = 0;
    virtual void CallerIdDetectedA(unsigned uEndPointNumber, const CCallerIdInfo& rCallId) = 0;
    virtual void LineTakenA(unsigned uEndPointNumber) = 0;
    virtual void RemotePartyHangupA(unsigned uEndPointNumber) = 0;
    virtual void FlashTerminatedA(unsigned uEndPointNumber) = 0;
    virtual void SilencePeriodDetectedA(unsigned uEndPointNumber, unsigned uLocalMs, unsigned uNetworkMs) = 0;

protected:
    ~IPstnMgr() = default;
};

class IIsdnMgr
{
public:
    virtual void DtmfDetected(unsigned uEndPointNumber, char cDigit) {}
    virtual void DtmfTerminated(unsigned uEndPointNumber, char cDigit) {}
    virtual void DialDtmfStringTerminated(unsigned uEndPointNumber) {}
    // The first packet of a connection. Runs inside a tick of the DSP poll thread.
    virtual void RtpReceived(unsigned uEndPointNumber) {}

protected:
    ~IIsdnMgr() = default;
};

class IMachineDetectionMgr
{
public:
    // A switch to the clear channel or back to voice has been made; one to T.38 is the manager's to make.
    virtual void EvCallDiscriminatorEvent(unsigned uEndPointNumber, uint32_t uConnectionId,
                                          const CCallDiscriminatorEvent& rEvent) = 0;

protected:
    ~IMachineDetectionMgr() = default;
};

class IDspFailureMgr
{
public:
    // Runs on the DSP poll thread, or inside ActivateDSP.
    virtual void DspFailure() = 0;

protected:
    ~IDspFailureMgr() = default;
};

} // namespace JxTech
