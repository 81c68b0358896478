#pragma once

#include "CallManager/CCallInterfaceId.h"
#include "CallManager/CCallProperties.h"
#include "ECom/IEComUnknown.h"

// What the call control of a telephone (FXS) and of a network line (FXO) have in common.
namespace JxTech
{

class CHexAndDigitPlayer;
class ICallServicesProvision;
class ITelephonyLineStatusManager;

// One line and what it works with, all of which lasts until its Terminate has returned.
struct SAnalogLine
{
    CCallInterfaceId m_id;
    unsigned m_uLineId = 0;
    unsigned m_uChannelId = 0; // Its endpoint in the line engine.
    ITelephonyLineStatusManager* m_pLineStatusMgr = nullptr;
    ICallServicesProvision* m_pCallServicesProvision = nullptr;
    CHexAndDigitPlayer* m_pPlayer = nullptr;
    IEComUnknown* m_pBypass = nullptr; // Answers IFxsBypassCtrl and IFxoBypassCtrl. Null: it has none to use.
};

// "Pots" initializes a line, activates it, and in the end terminates it. Any thread may call the rest.
class IAnalogInterface : public IEComUnknown
{
public:
    virtual void Activate(IEComUnknown* pServicingThread) = 0;
    virtual void Terminate() = 0; // Waits until the line has let go of everything.

    // bForced: its calls end now.
    virtual void SetEnableA(bool bEnable, bool bForced) = 0;
    virtual void SetLockA(bool bLock, bool bForced) = 0;

protected:
    ~IAnalogInterface() = default;
};

// "Pots" as a line sees it. Nothing waits.
class IAnalogInterfaceMgr
{
public:
    enum ELineState : unsigned
    {
        eLINE_IDLE = 0,
        eLINE_IN_USE = 1,
        eLINE_DISABLED = 2,
        eLINE_BYPASS = 3,
        eLINE_DOWN = 4
    };

    virtual void SetLineStateA(const CCallInterfaceId& rId, ELineState eState) = 0;

protected:
    ~IAnalogInterfaceMgr() = default;
};

// The settings of a line. Any thread may ask.
class IAnalogProvision
{
public:
    // The number, user name and name that the line calls with; nothing else stays in the properties.
    virtual void GetCallerIdentityProperties(const CCallInterfaceId& rId, CCallProperties& rProperties) = 0;

protected:
    ~IAnalogProvision() = default;
};

} // namespace JxTech
