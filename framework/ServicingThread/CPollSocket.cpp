/*
 * Watches a set of descriptors with select and reports what happened to the manager of each.
 * Registration puts a descriptor into a vector with no events; enabling events sets its bits in
 * three lasting fd_sets and keeps the highest watched number up to date. Poll copies those sets
 * for select, notes what was detected, and then dispatches from the notes, which allows the
 * callbacks to change the registrations while the round is running. There is no lock, so one
 * thread at a time must use it.
 */
#include "ServicingThread/CPollSocket.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Kernel/CTimer.h"
#include "ServicingThread/IServicingThread.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>

namespace JxTech
{

namespace
{

constexpr unsigned uALL_EVENTS = eSOCKET_EXCEPTION | eSOCKET_READABLE | eSOCKET_WRITABLE;

void SetMember(fd_set& rSet, int nSocket, bool bMember)
{
    if (bMember)
    {
        FD_SET(nSocket, &rSet);
    }
    else
    {
        FD_CLR(nSocket, &rSet);
    }
}

} // namespace

CPollSocket::CPollSocket()
{
    FD_ZERO(&m_exceptional);
    FD_ZERO(&m_readable);
    FD_ZERO(&m_writable);
}

JxResult CPollSocket::RegisterSocket(int nSocket, IPolledSocketMgr* pMgr, void* pOpaque)
{
    // FD_SET with a number of FD_SETSIZE or more would write past the end of an fd_set, so such a
    // descriptor is refused before it can reach SetEnabled.
    if (nSocket < 0 || nSocket >= FD_SETSIZE || pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkNetworkCPollSocket, "CPollSocket(%p)::RegisterSocket-Invalid parameter.", this);
        return resFE_INVALID_ARGUMENT;
    }
    if (Find(nSocket) != nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkNetworkCPollSocket,
                 "CPollSocket(%p)::RegisterSocket-Socket %d is registered already.", this, nSocket);
        return resFE_INVALID_ARGUMENT;
    }
    m_vecSockets.push_back({nSocket, 0, 0, pMgr, pOpaque});
    return resS_OK;
}

JxResult CPollSocket::UnregisterSocket(int nSocket, void** ppOpaque)
{
    SPolledSocket* pSocket = Find(nSocket);
    if (pSocket == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkNetworkCPollSocket, "CPollSocket(%p)::UnregisterSocket-%s", this,
                 nSocket < 0 ? "Invalid socket." : "Cannot find the socket.");
        return resFE_INVALID_ARGUMENT;
    }
    // Its bits must leave the sets before the entry goes; otherwise select would go on watching a
    // descriptor that nobody is registered for.
    SetEnabled(*pSocket, 0);
    if (ppOpaque != nullptr)
    {
        *ppOpaque = pSocket->m_pOpaque;
    }
    m_vecSockets.erase(m_vecSockets.begin() + (pSocket - m_vecSockets.data()));
    // Erasing moves the later entries down by one. If entry 1 of 3 goes during its own callback,
    // the former entry 2 becomes 1 and the loop in Dispatch would step over it; the flag makes it
    // start over.
    m_bUnregistered = true;
    return resS_OK;
}

JxResult CPollSocket::EnableEventsDetection(int nSocket, unsigned uEvents)
{
    return ChangeEventsDetection("EnableEventsDetection", nSocket, uEvents, true);
}

JxResult CPollSocket::DisableEventsDetection(int nSocket, unsigned uEvents)
{
    return ChangeEventsDetection("DisableEventsDetection", nSocket, uEvents, false);
}

JxResult CPollSocket::ChangeEventsDetection(const char* pszOperation, int nSocket, unsigned uEvents, bool bEnable)
{
    SPolledSocket* pSocket = Find(nSocket);
    if (pSocket == nullptr || uEvents > uALL_EVENTS)
    {
        JxTrace2(nullptr, g_stFrameworkNetworkCPollSocket, "CPollSocket(%p)::%s-%s", this, pszOperation,
                 nSocket < 0 || uEvents > uALL_EVENTS ? "Invalid socket." : "Cannot find the socket.");
        return resFE_INVALID_ARGUMENT;
    }
    // Events not named in uEvents keep their state, and 0 changes nothing.
    SetEnabled(*pSocket, bEnable ? pSocket->m_uEnabled | uEvents : pSocket->m_uEnabled & ~uEvents);
    return resS_OK;
}

JxResult CPollSocket::GetEventsDetectionState(int nSocket, unsigned* puEvents) const
{
    const SPolledSocket* pSocket = const_cast<CPollSocket*>(this)->Find(nSocket);
    if (pSocket == nullptr || puEvents == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkNetworkCPollSocket, "CPollSocket(%p)::GetEventsDetectionState-%s", this,
                 nSocket < 0 || puEvents == nullptr ? "Invalid parameter." : "Cannot find the socket.");
        return resFE_INVALID_ARGUMENT;
    }
    *puEvents = pSocket->m_uEnabled;
    return resS_OK;
}

JxResult CPollSocket::Poll(uint64_t uTimeoutMs)
{
    // With no events enabled select would have nothing to watch, so the time is spent on a
    // semaphore.
    if (m_nHighest < 0)
    {
        CTimer::ms_semWait.Wait(uTimeoutMs);
        return resS_FALSE;
    }
    const JxResult res = Look(uTimeoutMs);
    // The second look lets a media socket deliver two datagrams in one tick, and catch up after a missed one.
    return uTimeoutMs == 0 && res == resS_TRUE ? Look(0) : res;
}

CPollSocket::SPolledSocket* CPollSocket::Find(int nSocket)
{
    const auto it = std::find_if(m_vecSockets.begin(), m_vecSockets.end(),
                                 [nSocket](const SPolledSocket& rSocket) { return rSocket.m_nSocket == nSocket; });
    return it == m_vecSockets.end() ? nullptr : &*it;
}

// Replaces the enabled events and brings the sets and m_nHighest into line. The vector is scanned
// only when the highest descriptor loses its last event: with 5 and 9 enabled, switching 9 off
// finds 5, and select is then called with 6.
void CPollSocket::SetEnabled(SPolledSocket& rSocket, unsigned uEvents)
{
    rSocket.m_uEnabled = uEvents;
    SetMember(m_exceptional, rSocket.m_nSocket, (uEvents & eSOCKET_EXCEPTION) != 0);
    SetMember(m_readable, rSocket.m_nSocket, (uEvents & eSOCKET_READABLE) != 0);
    SetMember(m_writable, rSocket.m_nSocket, (uEvents & eSOCKET_WRITABLE) != 0);

    if (uEvents != 0)
    {
        m_nHighest = std::max(m_nHighest, rSocket.m_nSocket);
    }
    else if (rSocket.m_nSocket == m_nHighest)
    {
        m_nHighest = -1;
        for (const SPolledSocket& rOther : m_vecSockets)
        {
            m_nHighest = rOther.m_uEnabled != 0 ? std::max(m_nHighest, rOther.m_nSocket) : m_nHighest;
        }
    }
}

JxResult CPollSocket::Look(uint64_t uTimeoutMs)
{
    // poll() would report every hang-up, wanted or not, and so never let a thread sleep that has only the
    // exceptions of a closed connection enabled.
    timeval left{static_cast<time_t>(uTimeoutMs / 1000), static_cast<suseconds_t>(uTimeoutMs % 1000 * 1000)};
    fd_set exceptional;
    fd_set readable;
    fd_set writable;
    int nReady;
    do
    {
        // select overwrites the sets it is given, so each try needs a fresh copy, also after a
        // signal has interrupted it.
        exceptional = m_exceptional;
        readable = m_readable;
        writable = m_writable;
        nReady = select(m_nHighest + 1, &readable, &writable, &exceptional,
                        uTimeoutMs == CSemaphore::uFOREVER ? nullptr : &left); // Linux leaves the rest of the time.
    }
    while (nReady < 0 && errno == EINTR);

    if (nReady < 0)
    {
        JxTrace2(nullptr, g_stFrameworkNetworkCPollSocketPoll, "CPollSocket(%p)::Poll-select failed (%d).", this,
                 errno);
        DisableClosedSockets();
        return resFE_FAIL;
    }
    if (nReady == 0)
    {
        return resS_FALSE;
    }

    // Noted for the whole vector before the first callback runs, because callbacks may change it.
    // This also overwrites what an earlier round left.
    for (SPolledSocket& rSocket : m_vecSockets)
    {
        rSocket.m_uDetected = (FD_ISSET(rSocket.m_nSocket, &exceptional) ? eSOCKET_EXCEPTION : 0u) |
                              (FD_ISSET(rSocket.m_nSocket, &readable) ? eSOCKET_READABLE : 0u) |
                              (FD_ISSET(rSocket.m_nSocket, &writable) ? eSOCKET_WRITABLE : 0u);
    }
    Dispatch();
    return resS_TRUE;
}

void CPollSocket::Dispatch()
{
    do
    {
        m_bUnregistered = false;
        for (size_t u = 0; u < m_vecSockets.size(); ++u)
        {
            SPolledSocket& rSocket = m_vecSockets[u];
            // An earlier callback of this round may have disabled the event, and then it is not
            // reported.
            const unsigned uEvents = rSocket.m_uDetected & rSocket.m_uEnabled;
            if (uEvents != 0)
            {
                // Cleared before the call: a restart must not report it twice, and rSocket may not
                // be used afterwards, since the callback may have changed the vector.
                rSocket.m_uDetected = 0;
                rSocket.m_pMgr->EvPolledSocketMgrAwaken(rSocket.m_nSocket, uEvents, rSocket.m_pOpaque);
            }
        }
    }
    while (m_bUnregistered);
}

void CPollSocket::DisableClosedSockets()
{
    for (SPolledSocket& rSocket : m_vecSockets)
    {
        // fcntl fails for a number that is no longer open. The entry stays registered without
        // events, so its owner can still unregister it.
        if (rSocket.m_uEnabled != 0 && fcntl(rSocket.m_nSocket, F_GETFD) < 0)
        {
            JxTrace2(nullptr, g_stFrameworkNetworkCPollSocketPoll,
                     "CPollSocket(%p)::Poll-Socket %d was closed while it was watched.", this, rSocket.m_nSocket);
            SetEnabled(rSocket, 0);
        }
    }
}

} // namespace JxTech
