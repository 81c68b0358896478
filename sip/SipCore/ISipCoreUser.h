#pragma once

#include "SipTransport/CSipPacket.h"

namespace JxTech
{

// The application, as the running stack calls it on the core thread.
class ISipCoreUser
{
public:
    // A message that belongs to no transaction. Nobody else answers it.
    virtual void EvPacketReceived(const CSipPacket& rPacket) = 0;
    // The last call: everything may be set up anew from here on.
    virtual void EvShutdownCompleted() = 0;
    // How a ListenA or StopListeningA ended that named this user.
    virtual void EvCommandResult(JxResult res, void* pOpaque) = 0;

protected:
    ~ISipCoreUser() = default;
};

} // namespace JxTech
