#pragma once

#include "Cap/CString.h"
#include "ECom/IEComUnknown.h"

namespace JxTech
{

class IMwiObserver;

inline constexpr SEComGuid CLSID_CMwiCtrl{"CMwiCtrl"};

// Where the SIP side, which hears of waiting messages by user name, meets the lines that show them.
//
// All who create the class share one object. Any thread may call it.
class IMwiCtrl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IMwiCtrl"};

    enum EState
    {
        eSTATE_UNKNOWN,
        eMESSAGES_WAITING,
        eNO_MESSAGE_WAITING
    };
    // How an endpoint shows them.
    enum EActivation
    {
        eNO_OBSERVER,
        eDISABLED,
        eTONE,
        eVISUAL,
        eTONE_AND_VISUAL
    };

    // Without bSet the endpoint has no user any more, and no state.
    virtual void SetMwiUser(const CString& rstrEndpoint, const CString& rstrUser, bool bSet) = 0;
    // False: no endpoint shows the messages of this user.
    virtual bool UpdateMwiState(const CString& rstrUser, EState eState) = 0;
    // The observer hears at once of a state that is known. Without bSet it is forgotten.
    virtual void SetMwiObserver(const CString& rstrEndpoint, EActivation eActivation, IMwiObserver* pObserver,
                                bool bSet) = 0;

protected:
    ~IMwiCtrl() = default;
};

// On the thread of who caused the change.
class IMwiObserver
{
public:
    virtual void EvMwiStateChanged(const CString& rstrEndpoint, IMwiCtrl::EState eState,
                                   IMwiCtrl::EActivation eActivation) = 0;

protected:
    ~IMwiObserver() = default;
};

} // namespace JxTech
