#pragma once

#include "CallManager/CCallInterfaceId.h"

// Between "EpAdm" and those who run the lines. An endpoint has the name of its line. "EpAdm" calls on its own thread.
namespace JxTech
{

// For any thread.
class ITelephonyLineStatusManager
{
public:
    virtual void SetLineInUseA(const CCallInterfaceId& rLine, bool bInUse) = 0;
    virtual void SetLineReadyA(const CCallInterfaceId& rLine, bool bReady) = 0;

protected:
    ~ITelephonyLineStatusManager() = default;
};

class IEpAdmObserver
{
public:
    // bForce: the calls of a locked endpoint end now.
    virtual void EvEndpointLockChanged(const CString& rstrEndpoint, bool bLocked, bool bForce) = 0;

protected:
    ~IEpAdmObserver() = default;
};

class IUnitAdmObserver
{
public:
    virtual void EvUnitUsableChanged(bool bUsable) = 0;

protected:
    ~IUnitAdmObserver() = default;
};

class IEpAdmController
{
public:
    // Also when nothing has changed.
    virtual void ActivateEndpoint(const CString& rstrEndpoint, bool bActivate) = 0;

protected:
    ~IEpAdmController() = default;
};

} // namespace JxTech
