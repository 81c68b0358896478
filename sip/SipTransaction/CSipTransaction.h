#pragma once

#include "ECom/CEComPtr.h"
#include "ServicingThread/CallOnThread.h"
#include "SipTransaction/CPackedResponse.h"
#include "SipTransaction/ISipTransactionMgr.h"

#include <algorithm>
#include <string>

namespace JxTech
{

class CSipTransactionMgr;

// One request and the responses to it: the common base of the four state machines of RFC 3261, 17.
//
// It lives on the transaction thread. Only what tells whether a received packet belongs to it is asked by the
// transport thread, and does not change.
class CSipTransaction : private ISipTransportUser, public CCallOnThread
{
public:
    // For transactions that begin from now on, in milliseconds. The transaction thread sets them.
    static inline uint32_t ms_uGlobalT1Ms = 500;
    static inline uint32_t ms_uGlobalT2Ms = 4000;
    static inline uint32_t ms_uGlobalT4Ms = 5000;
    static inline uint32_t ms_uTimeoutTimerMs = 32000; // For every timer that has no value of its own.
    // That may be short, for another server to be tried soon. Within a dialog there is none, and a short break must not
    // end a call.
    static uint32_t GetTimeoutInDialogMs() { return std::max(ms_uTimeoutTimerMs, uint32_t{32000}); }

    // Whether the ACK of a 2xx goes to the core even when it repeats the branch of the INVITE. The transport
    // thread sets it.
    static inline bool ms_bEnableServerInviteSameBranchAck = true;

    static inline ISipTransportMgr* ms_pTransportMgr = nullptr;
    static inline CSipTransactionMgr* ms_pTransactionMgr = nullptr;

    struct SCreation
    {
        ISipTransactionMgr::ETransactionRole m_eRole;
        const CSipPacket& m_rRequest;
        ISipTransactionUser* m_pUser;
        ISipTransactionStatistics* m_pStatistics;
        const ISipTransactionMgr::STransactionsTimers* m_pstTimers;
    };

    // What all packets of a transaction have in common, as far as it can be told from one of them, the CANCEL and
    // the ACK of an INVITE included. Empty: nothing does.
    static std::string CreateKey(const CSipPacket& rPacket, ISipTransactionMgr::ETransactionRole eRole,
                                 ESipMethod eMethod);
    // What the copies of a request have in common that reached us by different ways. Empty: it cannot be told.
    static std::string CreateMergedRequestKey(const CSipPacket& rRequest);

    const std::string& GetKey() const { return m_strKey; }
    const std::string& GetMergedRequestKey() const { return m_strMergedRequestKey; }

    // Any thread, for packets with the key of this transaction.
    virtual bool Match(const CSipPacket& rPacket, ESipMethod eMethod) const { return eMethod == m_eMethod; }
    virtual bool MatchCancel(const CSipPacket&, ESipMethod) const { return false; }
    // Any thread, while the transaction is sure to be there.
    void EvProcessPacketA(const CSipPacket& rPacket);
    void EvRequestCancelledA(const CSipPacket& rCancel);

    // Once, right after the transaction is known to the manager.
    virtual void ProcessFirstRequest(const CSipPacket& rRequest) = 0;
    virtual JxResult Send(const CSipPacket& rResponse, bool bNotifyUser);
    virtual JxResult StopRetransmission();
    virtual void EvTransportError(JxResult res) = 0;

    // Of a received request. It holds its room until it is deleted.
    bool TakeRoom(CSipRoom& rRoom, const CSipPacket& rRequest);
    // After the final response: keeps only what a retransmission needs. False: not yet.
    bool Shrink();

    void SetTransactionStatistics(ISipTransactionStatistics* pStatistics);
    void ForgetUser() { m_pTransactionUser = nullptr; }
    // Whether its last packet went there. A peer may have several connections.
    bool IsTalkingTo(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport) const;
    // Whether it is a request that has gone over just this connection, and was not answered by anything yet.
    bool IsLostWith(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport) const;

protected:
    // Each machine uses those that it has.
    enum EState
    {
        eCALLING,
        eTRYING,
        ePROCEEDING,
        eSUCCEEDED,
        eCOMPLETED,
        eCONFIRMED,
        eTERMINATED
    };

    enum ESendReason : uintptr_t
    {
        eFOR_USER, // The user hears how it went.
        eON_ITS_OWN,
        eRETRANSMISSION
    };

    // The class's name and node are for traces.
    CSipTransaction(const SCreation& rstCreation, EState eState, const char* pszClass, SJxTraceNode& rstTraceNode);
    ~CSipTransaction() override;

    // Answers whether the packet was a retransmission.
    virtual bool InternalEvProcessPacketA(const CSipPacket& rPacket) = 0;
    virtual void InternalEvCommandResultA(JxResult res, bool bForUser) = 0;
    virtual void InternalEvRequestCancelledA(const CSipPacket&) {}
    virtual void OnTimer(unsigned uTimer, void* pOpaque) = 0;

    bool IsReliable() const { return CSipTransportTools::IsStreaming(m_eTransport); }
    bool IsRfc2543() const; // The peer made a request by the old rules.
    bool AreSendsPending() const { return m_uPendingResults != 0; }

    // Sends a packet that Retransmit() does not repeat.
    void StatelessSend(const CSipPacket& rPacket, ESendReason eReason);
    void SendAndKeep(const CSipPacket& rPacket, ESendReason eReason);
    void Retransmit(); // Nothing when nothing was sent yet.

    // Expires once.
    void StartTimer(unsigned uTimer, uint32_t uMs);
    // Expires again and again, after twice the former time each, up to the ceiling.
    void StartRetransmissionTimer(unsigned uTimer, uint64_t uFirstMs, uint64_t uCeilingMs, void* pOpaque = nullptr);
    void StopAllTimers() { m_pITimerService->DropAllTimers(this); }
    static uint32_t OrTimeout(uint32_t uMs) { return uMs != 0 ? uMs : ms_uTimeoutTimerMs; }

    // The end: the manager lets go of the transaction, which is deleted when all its sends are over.
    void TerminateTransaction();

    EState m_eState;
    ISipTransactionUser* m_pTransactionUser; // Null once it has heard the outcome.
    CSipPacketPtr m_pLastSentPacket;
    CEComPtr<ISipTransactionStatistics> m_statistics;
    const ESipMethod m_eMethod;
    const ESipTransport m_eTransport;
    const ISipTransactionMgr::STransactionsTimers m_stTimers;
    const char* const m_pszClass;
    SJxTraceNode& m_rstTraceNode;

private:
    void EvCommandResult(JxResult res, void* pOpaque) final;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) final;
    void DeleteThis() final;

    const std::string m_strKey;
    const std::string m_strMergedRequestKey;
    std::unique_ptr<CPackedResponse> m_pPackedResponse; // In place of the last packet.
    CSipRoom::CClaim m_room;
    unsigned m_uPendingResults = 0;
    bool m_bDeletionDeferred = false; // Until the last send is over.
};

JxResult InitializeCSipTransaction();

} // namespace JxTech
