#pragma once

#include "Services/IEthCtrl.h"

namespace JxTech
{

// The settings of "Eth" for its service, and the rows of its status table.
class IEthProvision
{
public:
    enum E8021XMode
    {
        e8021X_MODE_DISABLE,
        e8021X_MODE_ENABLE
    };

    virtual ~IEthProvision() = default;

    // Switches 802.1X off on every link until the service starts again; the settings stay.
    virtual void ExecutePartialReset() = 0;

    virtual void AddLinkStatusRow(const CString& rstrLink) = 0;
    virtual void DeleteLinkStatusRow(const CString& rstrLink) = 0;

    // Of physical links and of ports. Others have zeros and empty texts.
    virtual E8021XMode GetLink8021XMode(const CString& rstrLink) const = 0;
    virtual CString GetLinkEapUsername(const CString& rstrLink) const = 0;
    virtual uint32_t GetLinkMtu(const CString& rstrLink) const = 0;
    virtual IEthCtrl::ESpeed GetPortSpeed(const CString& rstrPort) const = 0;
};

} // namespace JxTech
