#pragma once

#include "ECom/IEComUnknown.h"

namespace JxTech
{

class CSipPacket;

// Counts what transactions do on their own; what their user asks for it counts itself.
class ISipTransactionStatistics : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipTransactionStatistics"};

    virtual void EvPacketSent(const CSipPacket& rPacket, bool bRetransmission) = 0;
    virtual void EvPacketReceived(const CSipPacket& rPacket, bool bRetransmission) = 0;
    virtual void EvTransactionCreated() = 0;
    virtual void EvTransactionDestroyed() = 0;
    virtual void UpdateDnsQueryStats(bool bSuccess) = 0;

protected:
    ~ISipTransactionStatistics() = default;
};

} // namespace JxTech
