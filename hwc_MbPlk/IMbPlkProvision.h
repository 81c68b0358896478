#pragma once

#include "Cap/CString.h"
#include "Cap/CVector.h"

namespace JxTech
{

// The main board's settings, for the component that drives it.
class IMbPlkProvision
{
public:
    virtual bool IsButtonEnabled() = 0;
    virtual bool IsPartialResetAllowed() = 0;
    virtual bool IsPortsBridged() = 0;                               // The two Ethernet ports.
    virtual CString GetProductNames() = 0;                           // "11 Name;12 Name ..." by flavour.
    virtual CString GetClockReference() = 0;                         // A BRI port, or "none".
    virtual void SetBriPorts(const CVector<CString>& rvecPorts) = 0; // Those that the board has.
    virtual bool IsPowerFeedingEnabled(const CString& rstrPort) = 0;
    virtual ~IMbPlkProvision() = default;
};

} // namespace JxTech
