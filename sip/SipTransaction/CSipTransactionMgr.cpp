/*
 * Owns the table of running SIP transactions and steers to them what concerns them. A request from
 * the core becomes a transaction in CreateTransaction, and later packets find it by key in
 * EvPacketReceived. Transport errors and shutdown are posted to the transaction thread and reach
 * the transactions from there. The transport thread reads m_mapTransactions under the mutex; the
 * other containers belong to the transaction thread and have no lock. A pointer from a user is
 * looked up in m_setTransactions before it is followed. Initialize must run before requests come,
 * because transactions reach the transport and this manager through static pointers.
 */
#include "SipTransaction/CSipTransactionMgr.h"

#include "Basic/JxAssert.h"
#include "Network/ISocket.h"
#include "SipTransaction/CSipClientInviteTransaction.h"
#include "SipTransaction/CSipClientNonInviteTransaction.h"
#include "SipTransaction/CSipServerInviteTransaction.h"
#include "SipTransaction/CSipServerNonInviteTransaction.h"
#include "SipTransaction/SipTransactionTraceNodes.h"
#include "SipTransport/SipStackGlobals.h"

#include <algorithm>

namespace JxTech
{

// The global thread must be set before the manager is made. A failed Activate is only asserted,
// since a constructor has no result to hand back.
CSipTransactionMgr::CSipTransactionMgr()
{
    JX_ASSERT(g_pTransactionThread != nullptr);
    const JxResult res = Activate(g_pTransactionThread);
    JX_ASSERT(res == resS_OK);
}

JxResult CSipTransactionMgr::Initialize(ISipTransportMgr* pTransportMgr)
{
    // Both pointers are static and shared by all transactions, so a second manager that is
    // initialized takes them over from the first.
    CSipTransaction::ms_pTransportMgr = pTransportMgr;
    CSipTransaction::ms_pTransactionMgr = this;
    return resS_OK;
}

// The table

void CSipTransactionMgr::Insert(CSipTransaction* pTransaction)
{
    m_setTransactions.insert(pTransaction);
    // A transaction without a merge key stays out of this map. Otherwise two requests with empty
    // keys would look like one request that came by two ways.
    if (!pTransaction->GetMergedRequestKey().empty())
    {
        m_mapMergeable.emplace(pTransaction->GetMergedRequestKey(), pTransaction);
    }
    // The lock starts here because the transport thread looks into this map alone; the set and the
    // merge map are touched on the transaction thread.
    CMutexLock lock(m_mutex);
    m_mapTransactions.emplace(pTransaction->GetKey(), pTransaction);
}

// Takes the transaction out of the set and both maps, and returns false when it was not listed.
// The set is asked first, so a pointer to an ended transaction is refused without being followed.
// The maps hold views of keys that live inside the transaction, so callers must call Release()
// after this and not before. m_dqAnswered keeps its entry, which ShrinkAnswered later skips.
bool CSipTransactionMgr::Remove(CSipTransaction* pTransaction)
{
    if (m_setTransactions.erase(pTransaction) == 0)
    {
        return false;
    }
    // Several transactions can share a key, as a CANCEL is looked up under that of its INVITE.
    // Erasing by key alone would drop the others too, so the entry with this very pointer is
    // searched for.
    const auto erase = [pTransaction](Transactions& rmap, std::string_view key) {
        const auto [itBegin, itEnd] = rmap.equal_range(key);
        const auto it = std::find_if(itBegin, itEnd, [=](const auto& rEntry) { return rEntry.second == pTransaction; });
        if (it != itEnd)
        {
            rmap.erase(it);
        }
    };
    erase(m_mapMergeable, pTransaction->GetMergedRequestKey());
    // EvPacketReceived finds and posts under the same mutex, so once this entry is gone it can
    // post nothing more to the transaction.
    CMutexLock lock(m_mutex);
    erase(m_mapTransactions, pTransaction->GetKey());
    return true;
}

// Releases only what was still listed. If the user gave the transaction up first, the manager's
// reference is already gone and must not be dropped twice.
void CSipTransactionMgr::RemoveTransaction(CSipTransaction& rTransaction)
{
    if (Remove(&rTransaction))
    {
        rTransaction.Release();
    }
}

JxResult CSipTransactionMgr::DetachTransaction(CSipTransaction* pTransaction)
{
    if (!Remove(pTransaction))
    {
        return resFE_FAIL;
    }
    // The user is forgotten before the release, so that nothing the release sets off reaches it.
    // AbortTransaction leaves this step out, and its user still hears an outcome.
    pTransaction->ForgetUser();
    pTransaction->Release();
    return resS_OK;
}

JxResult CSipTransactionMgr::AbortTransaction(CSipTransaction* pTransaction)
{
    if (!Remove(pTransaction))
    {
        return resFE_FAIL;
    }
    pTransaction->Release();
    return resS_OK;
}

// Creation

JxResult CSipTransactionMgr::CreateTransaction(ETransactionRole eRole, const CSipPacket& rRequest,
                                               ISipTransactionUser* pUser, ISipTransactionStatistics* pStatistics,
                                               CSipTransaction** ppTransaction, const STransactionsTimers* pstTimers)
{
    // Cleared at the start and set only shortly before success, so the caller holds null after
    // each refusal, even when a transaction lives on here to repeat a 482.
    if (ppTransaction != nullptr)
    {
        *ppTransaction = nullptr;
    }
    if (m_bIsShuttingDown || !rRequest.IsRequest())
    {
        JxTrace2(nullptr, g_stSipStackSipTransactionCSipTransactionMgr,
                 "CSipTransactionMgr(%p)::CreateTransaction-Transaction Creation has failed.", this);
        return m_bIsShuttingDown ? resFE_SIPTRANSACTION_TERMINATED : resFE_FAIL;
    }

    const ESipMethod eMethod = rRequest.GetMethod();
    // The transaction is made before the checks because they need its keys. Until Insert it is in
    // no table, so each early return has to release it.
    CSipTransaction* pTransaction = MakeTransaction({eRole, rRequest, pUser, pStatistics, pstTimers}, eMethod);
    // Copies that arrive before the first one is listed all pass EvPacketReceived as unknown and
    // come here one after the other; the later ones end at this check.
    if (IsDuplicate(*pTransaction, rRequest, eMethod))
    {
        pTransaction->Release();
        return resFE_DUPLICATE;
    }
    // Requests of our own take no room. A received one must fit into ms_room; if it does not, and
    // it is marked as expected, the reserve is tried as well.
    if (eRole != eCLIENT && !pTransaction->TakeRoom(ms_room, rRequest) &&
        !(rRequest.IsExpected() && pTransaction->TakeRoom(ms_reserve, rRequest)))
    {
        pTransaction->Release();
        RejectForLackOfRoom(rRequest);
        return resFE_DUPLICATE;
    }
    // Asked before Insert, which adds this transaction's own merge key; afterwards the answer
    // would be true for each request that has one.
    const bool bMerged = m_mapMergeable.contains(pTransaction->GetMergedRequestKey());
    const JxResult res = pTransaction->Activate(g_pTransactionThread);
    if (!JX_ASSERT(res == resS_OK))
    {
        pTransaction->Release();
        return res;
    }
    Insert(pTransaction);
    // The merged request is listed all the same, so that further copies of it find their
    // transaction and get the 482 again. Its pointer is not handed out.
    if (bMerged)
    {
        RejectMergedRequest(rRequest, *pTransaction);
        return resFE_DUPLICATE;
    }
    if (ppTransaction != nullptr)
    {
        *ppTransaction = pTransaction;
    }
    // Comes last, so that whatever the first request sets off finds the table filled and the
    // caller's pointer in place.
    pTransaction->ProcessFirstRequest(rRequest);
    return resS_OK;
}

// Two questions choose the class: is it an INVITE, and is it ours. Both server roles give the same
// class, and CANCEL counts as a non-INVITE request.
CSipTransaction* CSipTransactionMgr::MakeTransaction(const CSipTransaction::SCreation& rstCreation, ESipMethod eMethod)
{
    const bool bInvite = eMethod == eSIP_METHOD_INVITE;
    const bool bClient = rstCreation.m_eRole == eCLIENT;
    if (bInvite && bClient)
    {
        return new CSipClientInviteTransaction(rstCreation);
    }
    if (bInvite)
    {
        return new CSipServerInviteTransaction(rstCreation);
    }
    if (bClient)
    {
        return new CSipClientNonInviteTransaction(rstCreation);
    }
    return new CSipServerNonInviteTransaction(rstCreation);
}

// An equal key is not enough, since different transactions may share one, so Match has the last
// word. A transaction with an empty key is never taken for a duplicate.
bool CSipTransactionMgr::IsDuplicate(const CSipTransaction& rTransaction, const CSipPacket& rRequest,
                                     ESipMethod eMethod) const
{
    const auto [itBegin, itEnd] = m_mapTransactions.equal_range(rTransaction.GetKey());
    return !rTransaction.GetKey().empty() &&
           std::any_of(itBegin, itEnd, [&](const auto& rEntry) { return rEntry.second->Match(rRequest, eMethod); });
}

// The same request has reached us by two ways: this one ends here (RFC 3261, 8.2.2.2).
void CSipTransactionMgr::RejectMergedRequest(const CSipPacket& rRequest, CSipTransaction& rTransaction)
{
    // Must precede ProcessFirstRequest, or the user would be tied to a request that it is told has
    // been refused.
    rTransaction.ForgetUser();
    rTransaction.ProcessFirstRequest(rRequest);
    const CNewSipPacketPtr pResponse =
        CNewSipPacketPtr::Make(rRequest, 482, "Loop Detected", CSipPacket::eDONT_COPY_RECORD_ROUTE);
    pResponse->GetHeaderList().Sort();
    rTransaction.Send(*pResponse, false);
    // This answer does not pass through SendResponse, which notes the others, so it is noted here;
    // otherwise the transaction would not be asked to shrink.
    NoteAnswered(&rTransaction);
}

// Answers without a transaction, so nothing is remembered: a copy of the request is judged afresh,
// and may be accepted if room has come free. The send has no user, so nobody hears how it went.
void CSipTransactionMgr::RejectForLackOfRoom(const CSipPacket& rRequest)
{
    JxTrace2(nullptr, g_stSipStackSipTransactionCSipTransactionMgr,
             "CSipTransactionMgr(static)::RejectForLackOfRoom-No room for the request %p.", &rRequest);
    const CNewSipPacketPtr pResponse =
        CNewSipPacketPtr::Make(rRequest, 503, "Service Unavailable", CSipPacket::eDONT_COPY_RECORD_ROUTE);
    pResponse->GetHeaderList().Sort();
    CSipTransaction::ms_pTransportMgr->SendA(*pResponse, nullptr, nullptr);
}

// The latest ones stay whole: when the network reports that a response was lost, its user may try another way. Not
// when room is scarce: a few heavy ones would fill it.
static size_t GetMostWhole(size_t uUsually)
{
    // 12 << 20 is 12,582,912, half of the 24 << 20 given to ms_room. Whoever changes the size of
    // the room must change this too. The reserve does not count here.
    constexpr size_t uHALF_THE_ROOM = 12 << 20;
    return CSipTransactionMgr::ms_room.GetUsed() < uHALF_THE_ROOM ? uUsually : 0;
}

void CSipTransactionMgr::NoteAnswered(CSipTransaction* pTransaction)
{
    m_dqAnswered.push_back(pTransaction);
    // While less than half the room is used, the 33rd waiting entry posts a pass; from half on,
    // the first one does. The flag is tested last and set in the same step, so at most one pass is
    // under way however many answers follow.
    if (m_dqAnswered.size() > GetMostWhole(uWHOLE_ANSWERED) && !std::exchange(m_bShrinkPosted, true))
    {
        PostToThread([this] { ShrinkAnswered(); });
    }
}

void CSipTransactionMgr::ShrinkAnswered()
{
    // Cleared before the work, so that an answer noted from now on can post the next pass.
    m_bShrinkPosted = false;
    const size_t uWhole = GetMostWhole(uWHOLE_ANSWERED);
    // Counts down from the size at the start, so an entry that is put back is not tried twice in
    // one pass. With 35 entries and 32 to stay whole, the three at the front are taken.
    for (size_t u = m_dqAnswered.size(); u > uWhole; --u)
    {
        CSipTransaction* const pTransaction = m_dqAnswered.front();
        m_dqAnswered.pop_front();
        // The transaction may have ended since it was noted, so the set is asked before the
        // pointer is followed. Ended ones just drop out; one that cannot shrink yet goes to the
        // back for a later pass.
        if (IsListed(pTransaction) && !pTransaction->Shrink())
        {
            m_dqAnswered.push_back(pTransaction);
        }
    }
}

// What users ask of their transactions

JxResult CSipTransactionMgr::SendResponse(const CSipPacket& rResponse, CSipTransaction* pTransaction)
{
    // Stays a failure both for an unknown transaction and for a packet that is not a response.
    JxResult res = resFE_FAIL;
    if (!IsListed(pTransaction))
    {
        JxTrace2(nullptr, g_stSipStackSipTransactionCSipTransactionMgr,
                 "CSipTransactionMgr(%p)::SendResponse-Invalid Transaction Handle.", this);
    }
    else if (rResponse.IsResponse())
    {
        res = pTransaction->Send(rResponse, true);
        // A provisional response leaves the transaction at work, so it is not offered for
        // shrinking.
        if (JxSucceeded(res) && rResponse.IsFinalResponse())
        {
            NoteAnswered(pTransaction);
        }
    }
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipStackSipTransactionCSipTransactionMgr,
                 "CSipTransactionMgr(%p)::SendResponse-Sending the response failed.", this);
    }
    return res;
}

void CSipTransactionMgr::SetTransactionStatistics(CSipTransaction* pTransaction, ISipTransactionStatistics* pStatistics)
{
    if (!IsListed(pTransaction))
    {
        JxTrace2(nullptr, g_stSipStackSipTransactionCSipTransactionMgr,
                 "CSipTransactionMgr(%p)::SetTransactionStatistics-Invalid Transaction Handle.", this);
        return;
    }
    pTransaction->SetTransactionStatistics(pStatistics);
}

JxResult CSipTransactionMgr::StopRetransmission(CSipTransaction* pTransaction)
{
    if (!IsListed(pTransaction))
    {
        JxTrace2(nullptr, g_stSipStackSipTransactionCSipTransactionMgr,
                 "CSipTransactionMgr(%p)::StopRetransmission-Invalid Transaction Handle.", this);
        return resFE_FAIL;
    }
    return pTransaction->StopRetransmission();
}

// What comes from the transport

JxResult CSipTransactionMgr::EvPacketReceived(const CSipPacket& rPacket, bool bHandled)
{
    JxResult res = resS_OK;
    const CSipHeader* pCSeq = rPacket.GetHeaderList().Get(eHDR_CSEQ, &res, 1);
    // A packet that was taken already, or whose CSeq is missing or malformed, is passed on
    // untouched.
    if (bHandled || pCSeq == nullptr || JxFailed(res))
    {
        return resSW_SIPTRANSPORT_NOT_HANDLED;
    }
    // The method comes from CSeq because a response has none in its first line.
    const ESipMethod eMethod = JxConvertSipMethod(pCSeq->GetSecondValue().View());
    const ETransactionRole eRole = rPacket.IsResponse() ? eCLIENT : eSERVER_WITHOUT_MERGED_REQUEST_DETECTION;
    const std::string key = CSipTransaction::CreateKey(rPacket, eRole, eMethod);
    if (key.empty())
    {
        return resSW_SIPTRANSPORT_NOT_HANDLED;
    }

    // A transaction in the table is not deleted before it has served what is posted under the mutex.
    CMutexLock lock(m_mutex);
    // Only remembered, because the CANCEL may have a transaction of its own further on in the
    // range, and that one takes precedence. So the first CANCEL goes to the INVITE, and a copy
    // goes to the transaction that answered it.
    CSipTransaction* pCancelled = nullptr;
    const auto [itBegin, itEnd] = m_mapTransactions.equal_range(key);
    for (auto it = itBegin; it != itEnd; ++it)
    {
        if (it->second->Match(rPacket, eMethod))
        {
            it->second->EvProcessPacketA(rPacket);
            return resS_OK;
        }
        if (it->second->MatchCancel(rPacket, eMethod))
        {
            pCancelled = it->second;
        }
    }
    if (pCancelled == nullptr)
    {
        return resSW_SIPTRANSPORT_NOT_HANDLED;
    }
    pCancelled->EvRequestCancelledA(rPacket);
    return resS_OK;
}

void CSipTransactionMgr::EvTransportError(JxResult res, const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                          ESipTransport eTransport)
{
    // These are the errors that mean the peer cannot be reached. Others change nothing here, and
    // the transaction goes on until an answer or its timer.
    switch (res)
    {
    case resFE_TAVIKFW_NET_SOCK_CONNREFUSED:
    case resFE_TAVIKFW_NET_SOCK_HOST_UNREACHABLE:
    case resFE_TAVIKFW_NET_SOCK_ADDRESSNOTACCESSIBLE:
    case resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST:
        // Posted because m_setTransactions is not guarded by the mutex. The addresses are captured
        // by value, as the references need not outlive this call.
        PostToThread([=, this, localAddr = rLocalAddr, peerAddr = rPeerAddr] {
            TellOfTransportError(res, [&](const CSipTransaction& rTransaction) {
                return rTransaction.IsTalkingTo(localAddr, peerAddr, eTransport);
            });
        });
        break;
    default:
        break;
    }
}

// A request that meets the end of its connection on its way is lost without an error.
void CSipTransactionMgr::EvConnectionClosed(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                            ESipTransport eTransport, EClosureType)
{
    // Asks IsLostWith instead of IsTalkingTo, and reports a lost connection whatever the kind of
    // closure.
    PostToThread([=, this, localAddr = rLocalAddr, peerAddr = rPeerAddr] {
        TellOfTransportError(resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST, [&](const CSipTransaction& rTransaction) {
            return rTransaction.IsLostWith(localAddr, peerAddr, eTransport);
        });
    });
}

// Works in two steps. Telling a transaction may make its user give up some, which changes the set
// and would spoil a walk over it, so the concerned ones are collected first and checked again one
// by one.
void CSipTransactionMgr::TellOfTransportError(JxResult res,
                                              const std::function<bool(const CSipTransaction&)>& isConcerned)
{
    std::vector<CSipTransaction*> vecConcerned;
    std::ranges::copy_if(m_setTransactions, std::back_inserter(vecConcerned),
                         [&](const CSipTransaction* pTransaction) { return isConcerned(*pTransaction); });
    for (CSipTransaction* pTransaction : vecConcerned)
    {
        // The user of one may have given up others.
        if (IsListed(pTransaction))
        {
            pTransaction->EvTransportError(res);
        }
    }
}

// Shutdown

void CSipTransactionMgr::ShutdownA(ISipTransportUser* pUser, void* pOpaque)
{
    // Posted, so that the flag and the set are touched on the transaction thread alone.
    PostToThread([=, this] { InternalShutdownA(pUser, pOpaque); });
}

void CSipTransactionMgr::InternalShutdownA(ISipTransportUser* pUser, void* pOpaque)
{
    // The answer is given at once, and may therefore overtake that of the first shutdown, which is
    // posted behind the aborts.
    if (m_bIsShuttingDown)
    {
        JxTrace2(nullptr, g_stSipStackSipTransactionCSipTransactionMgr,
                 "CSipTransactionMgr(%p)::InternalShutdownA-already shutting down.", this);
        pUser->EvCommandResult(resFE_SIPTRANSACTION_TERMINATED, pOpaque);
        return;
    }
    // Set before the aborts: a user that hears of one may ask for a new transaction, and that must
    // be refused or the loop might not come to an end.
    m_bIsShuttingDown = true;
    // Begins anew each time, because AbortTransaction erases the element and its iterator with it.
    while (!m_setTransactions.empty())
    {
        AbortTransaction(*m_setTransactions.begin());
    }
    // By then every user has heard how its transaction ended.
    PostToThread([=] { pUser->EvCommandResult(resS_OK, pOpaque); });
}

} // namespace JxTech
