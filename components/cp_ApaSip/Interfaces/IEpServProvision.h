#pragma once

#include "CallManager/CCallInterfaceId.h"
#include "CallManager/CCallProperties.h"

namespace JxTech
{

// The settings of "EpServ" that other services read or change. Any thread may call it.
class IEpServProvision
{
public:
    // Not the order of ICallServicesProvision::EService.
    enum EForwardType : unsigned
    {
        eFORWARD_UNCONDITIONAL = 0,
        eFORWARD_ON_BUSY = 1,
        eFORWARD_NO_ANSWER = 2
    };

    virtual bool IsHookFlashRelayedViaRtp(unsigned uLineId) = 0; // No setting turns it on.
    virtual bool IsHookFlashTransmitted(unsigned uLineId) = 0;   // By the signalling protocol.

    // Saved like a change by the operator. A target that the setting cannot hold changes nothing.
    virtual void ActivateForwarding(const CCallInterfaceId& rId, EForwardType eType,
                                    const CCallProperties& rTarget) = 0;
    virtual void DeactivateForwarding(const CCallInterfaceId& rId, EForwardType eType) = 0;

    virtual unsigned GetCallCompletionExpirationTimeout() = 0;   // In minutes.
    virtual unsigned GetCallCompletionAutoReactivateDelay() = 0; // In seconds.
    virtual bool IsCallCompletionPollingEnabled() = 0;
    virtual unsigned GetCallCompletionPollingInterval() = 0; // In seconds.

protected:
    ~IEpServProvision() = default;
};

} // namespace JxTech
