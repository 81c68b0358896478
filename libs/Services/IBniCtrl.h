#pragma once

#include "Csb/CVornRegistry.h"

namespace JxTech
{

// Moves a network interface to another link than its configured one, and back. QueryCtrl<IBniCtrl>("Bni").
class IBniCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IBniCtrl";

    // Nothing happens when there is no such interface. The configuration stays as it is.
    virtual void SetNetworkInterfaceLinkA(const CString& rstrInterface, const CString& rstrLink) = 0;
    virtual void RestoreNetworkInterfaceLinkA(const CString& rstrInterface) = 0;
};

class CBniCtrlSerializer final : public CVornCtrlSerializer<IBniCtrl>
{
public:
    void SetNetworkInterfaceLinkA(const CString& rstrInterface, const CString& rstrLink) override
    {
        CallA(&IBniCtrl::SetNetworkInterfaceLinkA, rstrInterface, rstrLink);
    }
    void RestoreNetworkInterfaceLinkA(const CString& rstrInterface) override
    {
        CallA(&IBniCtrl::RestoreNetworkInterfaceLinkA, rstrInterface);
    }
};

} // namespace JxTech
