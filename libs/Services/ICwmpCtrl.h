#pragma once

#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The TR-069 bridge. QueryCtrl<ICwmpCtrl>("Cwmp").
class ICwmpCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "ICwmpCtrl";

    // What it wants sent with the DHCP vendor class; false when there is nothing.
    virtual bool GetDhcpOption(CString& rstrOption) = 0;
};

// The text never changes, so it is answered on the caller's thread, which need not wait for the bridge.
class CCwmpCtrlSerializer final : public CVornCtrlSerializer<ICwmpCtrl>
{
public:
    void SetDhcpOption(const CString& rstrOption) { m_strDhcpOption = rstrOption; } // Before it is registered.

    bool GetDhcpOption(CString& rstrOption) override
    {
        if (m_strDhcpOption.IsEmpty())
        {
            return false;
        }
        rstrOption = m_strDhcpOption;
        return true;
    }

private:
    CString m_strDhcpOption;
};

} // namespace JxTech
