#pragma once

#include "SipTransaction/CSipTransaction.h"

#include <deque>
#include <functional>
#include <unordered_map>
#include <unordered_set>

namespace JxTech
{

// Makes the transactions, and hands them the received packets that belong to them.
//
// It is made by new, with the transaction thread set; its owner calls Release().
class CSipTransactionMgr final : public ISipTransactionMgr, public ISipTransportObserver, public CCallOnThread
{
public:
    // Everybody can start server transactions here, and each lasts for half a minute. The room suffices for a hundred
    // calls a second from one address; the reserve is for the requests that are expected.
    static inline CSipRoom ms_room{24 << 20};
    static inline CSipRoom ms_reserve{4 << 20};

    CSipTransactionMgr();

    JxResult Initialize(ISipTransportMgr* pTransportMgr) override;
    void ShutdownA(ISipTransportUser* pUser, void* pOpaque) override;
    JxResult DetachTransaction(CSipTransaction* pTransaction) override;
    JxResult AbortTransaction(CSipTransaction* pTransaction) override;
    JxResult CreateTransaction(ETransactionRole eRole, const CSipPacket& rRequest, ISipTransactionUser* pUser,
                               ISipTransactionStatistics* pStatistics, CSipTransaction** ppTransaction,
                               const STransactionsTimers* pstTimers) override;
    JxResult SendResponse(const CSipPacket& rResponse, CSipTransaction* pTransaction) override;
    void SetTransactionStatistics(CSipTransaction* pTransaction, ISipTransactionStatistics* pStatistics) override;
    JxResult StopRetransmission(CSipTransaction* pTransaction) override;

    // On the transport thread.
    JxResult EvPacketReceived(const CSipPacket& rPacket, bool bHandled) override;
    void EvTransportError(JxResult res, const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                          ESipTransport eTransport) override;
    void EvConnectionClosed(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport,
                            EClosureType) override;
    void EvConnectionEstablished(const CSocketAddr&, const CSocketAddr&, ESipTransport) override {}
    void EvObserverRemoved() override {}

    // For a transaction that has come to its end.
    void RemoveTransaction(CSipTransaction& rTransaction);

private:
    static constexpr size_t uWHOLE_ANSWERED = 32;

    // By a key that the transaction holds.
    using Transactions = std::unordered_multimap<std::string_view, CSipTransaction*>;

    bool IsListed(CSipTransaction* pTransaction) const { return m_setTransactions.contains(pTransaction); }
    void Insert(CSipTransaction* pTransaction);
    bool Remove(CSipTransaction* pTransaction);
    static CSipTransaction* MakeTransaction(const CSipTransaction::SCreation& rstCreation, ESipMethod eMethod);
    bool IsDuplicate(const CSipTransaction& rTransaction, const CSipPacket& rRequest, ESipMethod eMethod) const;
    void RejectMergedRequest(const CSipPacket& rRequest, CSipTransaction& rTransaction);
    static void RejectForLackOfRoom(const CSipPacket& rRequest);
    void NoteAnswered(CSipTransaction* pTransaction);
    void ShrinkAnswered();
    void TellOfTransportError(JxResult res, const std::function<bool(const CSipTransaction&)>& isConcerned);
    void InternalShutdownA(ISipTransportUser* pUser, void* pOpaque);

    Transactions m_mapTransactions;
    CMutex m_mutex; // Held to change m_mapTransactions, and by the transport thread to read it.

    std::unordered_set<CSipTransaction*> m_setTransactions; // The same ones: tells whether a pointer is still good.
    Transactions m_mapMergeable;                            // Of requests that may come by another way too.
    std::deque<CSipTransaction*> m_dqAnswered; // That have not shrunk yet, the oldest first. Some have ended.
    bool m_bShrinkPosted = false;
    bool m_bIsShuttingDown = false;
};

} // namespace JxTech
