#pragma once

#include "SipTransport/CSipPacket.h"
#include "SipTransport/SipTransportResults.h"

namespace JxTech
{

class CSipTransaction;

// Hears how a transaction goes, on the transaction thread. It may give up the transaction from within.
class ISipTransactionUser
{
public:
    // Client transactions: any number of provisional responses, then one success or one failure.
    virtual void EvProvisionalResponse(const CSipPacket& rResponse, CSipTransaction* pTransaction) = 0;
    virtual void EvSuccessResponse(const CSipPacket& rResponse, CSipTransaction* pTransaction) = 0;
    // resS_SIPTRANSACTION_RESPONSE_RECEIVED, or the cause of a response that was made here: a 408 or a 503.
    virtual void EvFailureResponse(const CSipPacket& rResponse, CSipTransaction* pTransaction, JxResult res) = 0;

    // Server transactions. The user answers the CANCEL itself.
    virtual void EvRequestCancelled(const CSipPacket& rCancel, CSipTransaction* pTransaction) = 0;
    virtual void EvResponseSent(CSipTransaction* pTransaction) = 0;
    virtual void EvSendFailed(CSipTransaction* pTransaction, JxResult res) = 0;
    virtual void EvTransactionTerminated(CSipTransaction* pTransaction) = 0; // The last event.
    // Asked a while after the final response has left. True: it has let go of the transaction, and hears no more.
    virtual bool EvLeaveAnswered(CSipTransaction*) { return false; }

protected:
    ~ISipTransactionUser() = default;
};

} // namespace JxTech
