#pragma once

#include "Services/IEthCtrl.h"

#include <optional>

namespace JxTech
{

// One Ethernet socket of the unit, as its driver shows it.
class CEthPort
{
public:
    // The link is empty when the port has none.
    CEthPort(const CString& rstrName, const CString& rstrDevice, const CString& rstrLink)
        : m_strName(rstrName), m_strDevice(rstrDevice), m_strLink(rstrLink)
    {
    }

    const CString& GetName() const { return m_strName; }
    const CString& GetLink() const { return m_strLink; }

    // These ask the driver.
    std::optional<bool> HasCarrier() const; // Nothing while the driver cannot be asked.
    IEthCtrl::ESpeed GetState() const;
    bool SetSpeed(IEthCtrl::ESpeed eSpeed) const; // 1000 Mb/s cannot be forced, and becomes 100.

private:
    CString m_strName;
    CString m_strDevice;
    CString m_strLink;
};

} // namespace JxTech
