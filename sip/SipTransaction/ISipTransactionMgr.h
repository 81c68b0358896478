#pragma once

#include "SipTransaction/ISipTransactionStatistics.h"
#include "SipTransaction/ISipTransactionUser.h"
#include "SipTransport/ISipTransportMgr.h"

namespace JxTech
{

// The request went over a stream, which repeats nothing.
inline constexpr JxResult resSW_NO_RETRANSMISSION{0x40000002};

// The transactions as the core uses them, on the transaction thread.
//
// A transaction belongs to the manager. It ends on its own after its last event to the user, or when the user
// gives it up; the pointer is then good for nothing, and refused with resFE_FAIL.
class ISipTransactionMgr
{
public:
    enum ETransactionRole
    {
        eCLIENT = 0,
        eSERVER_WITH_MERGED_REQUEST_DETECTION = 1,
        eSERVER_WITHOUT_MERGED_REQUEST_DETECTION = 2
    };

    // Of one transaction, in place of those of the stack. Timers B and D are those of a sent INVITE; 0: the default.
    struct STransactionsTimers
    {
        uint32_t m_uT1Ms;
        uint32_t m_uT2Ms;
        uint32_t m_uT4Ms;
        uint32_t m_uTimerDMs;
        uint32_t m_uTimerBMs;
    };

    virtual JxResult Initialize(ISipTransportMgr* pTransportMgr) = 0;
    // Ends all transactions. The user is required, and hears resS_OK, or resFE_SIPTRANSACTION_TERMINATED when
    // this was asked before.
    virtual void ShutdownA(ISipTransportUser* pUser, void* pOpaque) = 0;

    // The user hears nothing more.
    virtual JxResult DetachTransaction(CSipTransaction* pTransaction) = 0;
    // The user still hears one outcome: a 408 with resFE_SIPTRANSACTION_TERMINATED, or EvTransactionTerminated.
    virtual JxResult AbortTransaction(CSipTransaction* pTransaction) = 0;

    // Sends a request, or takes a received one. Everything but the request may be null, and only the transaction's
    // pointer is used after the call.
    //
    // resFE_DUPLICATE: the request has a transaction already, or was answered here: with 482 when it came by another
    // way too, with 503 when there is no room for it.
    virtual JxResult CreateTransaction(ETransactionRole eRole, const CSipPacket& rRequest, ISipTransactionUser* pUser,
                                       ISipTransactionStatistics* pStatistics, CSipTransaction** ppTransaction,
                                       const STransactionsTimers* pstTimers) = 0;
    virtual JxResult SendResponse(const CSipPacket& rResponse, CSipTransaction* pTransaction) = 0;

    virtual void SetTransactionStatistics(CSipTransaction* pTransaction, ISipTransactionStatistics* pStatistics) = 0;
    // Of a sent INVITE that waits for its first response.
    virtual JxResult StopRetransmission(CSipTransaction* pTransaction) = 0;

protected:
    ~ISipTransactionMgr() = default;
};

} // namespace JxTech
