#pragma once

#include "ECom/IEComUnknown.h"

// A relay that joins a telephone (FXS) straight to a network line (FXO), around the gateway. One object drives it and
// answers the three controls; their operations wait for its thread, which is that of the two lines.
//
// A line sets its manager when it starts, and sets null before it lets go of the relay.
namespace JxTech
{

class IFxsBypassMgr : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IFxsBypassMgr"};

    virtual void BypassInUseA(bool bInUse) = 0;

protected:
    ~IFxsBypassMgr() = default;
};

class IFxoBypassMgr : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IFxoBypassMgr"};

    virtual void BypassActivatedA(bool bActivated) = 0;

protected:
    ~IFxoBypassMgr() = default;
};

class IFxsBypassConfig : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IFxsBypassConfig"};
    static constexpr SEComGuid ms_clsid{"CFxsBypass"};

    virtual JxResult Initialize(const char* pszDevice) = 0;
    virtual JxResult Activate(IEComUnknown* pServicingThread) = 0;
    virtual bool IsActivationDelayed() = 0; // By a call; but no longer than until the release of this object.

protected:
    ~IFxsBypassConfig() = default;
};

class IFxsBypassCtrl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IFxsBypassCtrl"};

    virtual JxResult SetFxsBypassMgr(IEComUnknown* pMgr) = 0; // It hears at once whether the line is in use.
    virtual void ActivateBypass(bool bActivate) = 0;          // Switching on waits until the FXO port is available.
    virtual bool IsBypassActivated() = 0;
    virtual bool IsBypassInUse() = 0;

protected:
    ~IFxsBypassCtrl() = default;
};

class IFxoBypassCtrl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IFxoBypassCtrl"};

    virtual JxResult SetFxoBypassMgr(IEComUnknown* pMgr) = 0; // It hears at once whether the relay is on.
    virtual void SetPortAvailable(bool bAvailable) = 0;
    virtual bool IsBypassActivated() = 0;

protected:
    ~IFxoBypassCtrl() = default;
};

} // namespace JxTech
