#pragma once

#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The DHCP clients of the network interfaces. QueryCtrl<IDhcpClientCtrl>("Bni").
class IDhcpClientCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IDhcpClientCtrl";

    // The client asks its server anew. Nothing happens for an interface that has none.
    virtual void RestartDhcpClientA(const CString& rstrInterface) = 0;
};

class CDhcpClientCtrlSerializer final : public CVornCtrlSerializer<IDhcpClientCtrl>
{
public:
    void RestartDhcpClientA(const CString& rstrInterface) override
    {
        CallA(&IDhcpClientCtrl::RestartDhcpClientA, rstrInterface);
    }
};

} // namespace JxTech
