#pragma once

#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The settings of the host. QueryCtrl<IHocCtrl>("Hoc").
class IHocCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IHocCtrl";

    virtual void GetManagementInterfaceS(CString& rstrName) = 0; // "All" stands for every interface.
    // The network whose automatic configuration counts for an address family.
    virtual void GetAutomaticConfigurationInterfaceS(CString& rstrName, uint8_t uFamily) = 0;
    virtual void GetHostNameS(CString& rstrName) = 0;   // The configured one.
    virtual void GetDomainNameS(CString& rstrName) = 0; // The one in force.
    virtual void GetHttpUserAgentS(CString& rstrUserAgent) = 0;
};

class CHocCtrlSerializer final : public CVornCtrlSerializer<IHocCtrl>
{
public:
    void GetManagementInterfaceS(CString& rstrName) override { CallS(&IHocCtrl::GetManagementInterfaceS, rstrName); }
    void GetAutomaticConfigurationInterfaceS(CString& rstrName, uint8_t uFamily) override
    {
        CallS(&IHocCtrl::GetAutomaticConfigurationInterfaceS, rstrName, uFamily);
    }
    void GetHostNameS(CString& rstrName) override { CallS(&IHocCtrl::GetHostNameS, rstrName); }
    void GetDomainNameS(CString& rstrName) override { CallS(&IHocCtrl::GetDomainNameS, rstrName); }
    void GetHttpUserAgentS(CString& rstrUserAgent) override { CallS(&IHocCtrl::GetHttpUserAgentS, rstrUserAgent); }
};

} // namespace JxTech
