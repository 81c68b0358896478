#pragma once

#include "Lldp/LldpRecords.h"

namespace JxTech
{

// The settings of the group "Lldp", what the unit says of itself, and the status.
class ILldpProvision
{
public:
    virtual ~ILldpProvision() = default;

    virtual CString GetNetworkInterface() const = 0; // Empty: LLDP is off.
    virtual bool IsOverrideNetworkPolicyEnabled() const = 0;

    virtual CLldpPortProvision GetPortConfig() const = 0; // Not valid while the interface is not there.
    virtual SLldpMedNetPolicy GetMedNetPolicy(int nIfIndex, uint8_t uAppType) const = 0;

    // The policies that the interface has adopted.
    virtual void SetMedNetPolicyStatus(const CString& rstrInterface, const CLldpPort& rRemotePort) = 0;
    virtual void ClearMedNetPolicyStatus() = 0;
};

} // namespace JxTech
