#pragma once

#include "LineProvision/CCountryProperty.h"

namespace JxTech
{

class CIsdnEventMultiplexer;
class CLineEngine;
class CLineEngineProvision;
class CRtpEngine;
class IMachineDetectionMgr;
class IPacketCtrl;
class IRtpCtrl;

// The settings of "TelIf" that other services read. Any thread may call it.
class ITelIfProvision
{
public:
    enum EMachineDetection : unsigned
    {
        eDETECT_CNG,
        eDETECT_CED,
        eDETECT_V21
    };

    virtual bool IsMachineDetectionEnabled(unsigned uLineId, EMachineDetection eKind) = 0;
    virtual bool IsMusicOnHoldStreamingEnabled() = 0;
    virtual CCountryProperty::ECountry GetCountry() = 0; // The one applied last.

protected:
    ~ITelIfProvision() = default;
};

// "TelIf" as the other services of the component see it, on the component's thread: it owns the engines.
//
// They last from its start to its stop. Asking for one at another time fails an assertion and answers null.
class ITelIfService
{
public:
    static constexpr uint16_t uSERVICE_KEY = 1775; // For those who depend on it.

    virtual ITelIfProvision* GetTelIfProvision() = 0;
    virtual CLineEngine* GetLineEngine() = 0;
    virtual CLineEngineProvision* GetLineEngineProvision() = 0;
    virtual CRtpEngine* GetRtpEngine() = 0;
    virtual CIsdnEventMultiplexer* GetIsdnEventMux() = 0;
    virtual CString GetMohStreamingFifoPath() const = 0;

    // As much of the two engines as the SIP side needs.
    virtual IRtpCtrl* GetRtpCtrl() = 0;
    virtual IPacketCtrl* GetPacketCtrl() = 0;
    virtual void SetMachineDetectionMgr(IMachineDetectionMgr* pMgr) = 0; // Null: none.

protected:
    ~ITelIfService() = default;
};

} // namespace JxTech
