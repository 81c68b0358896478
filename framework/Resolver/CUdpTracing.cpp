/*
 * Copies trace lines to a remote collector over a connected, non-blocking UDP socket. Enable waits
 * for the collector's IPv4 address, opens the socket and registers OutputHandler, which passes
 * lines to Send. When the refresh period is over, Send asks the asynchronous resolver again, and
 * its answer reopens the socket only if the address has changed. An empty m_remote marks tracing
 * as disabled.
 */
#include "Resolver/CUdpTracing.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Kernel/CTimer.h"
#include "Resolver/CAsyncResolver.h"
#include "Resolver/DnsLookups.h"

namespace JxTech
{

JxResult CUdpTracing::Enable(const CFqdn& rRemote, const CSocketAddr* pLocalAddress, unsigned uRefreshMs)
{
    const JxResult res = Instance()->InitializeInstance(rRemote, pLocalAddress, uRefreshMs);
    if (JxFailed(res))
    {
        // A failed call also ends the tracing that an earlier one had set up.
        Disable();
    }
    return res;
}

JxResult CUdpTracing::Disable()
{
    CUdpTracing& rInstance = *Instance();
    // The handler goes first, as a line that came after the cancel could start another look-up.
    JxTraceRemoveOutputHandler(OutputHandler);
    // Never under the lock, which the resolver's answer wants too.
    if (CAsyncResolver* const pResolver = CAsyncResolver::GetInstance())
    {
        pResolver->Cancel(&rInstance, nullptr);
    }
    CMutexLock lock(rInstance.m_mutex);
    const bool bEnabled = !rInstance.m_remote.IsEmpty();
    rInstance.m_remote = CFqdn();
    rInstance.m_socket.Close();
    return bEnabled ? resS_OK : resFE_FAIL;
}

JxResult CUdpTracing::InitializeInstance(const CFqdn& rRemote, const CSocketAddr* pLocalAddress, unsigned uRefreshMs)
{
    CSocketAddr address;
    // Looked up before the lock is taken, since this may wait long and Send needs the lock for
    // each line.
    if (!GetHostByName(rRemote.GetHost().CStr(), address, CSocketAddr::eINET))
    {
        JxTrace2(nullptr, g_stFramework,
                 "CUdpTracing(%p)::InitializeInstance - Remote address can not be resolved. ERROR: (%x) \"%s\"", this,
                 resFE_INVALID_STATE, JxResultGetMsgStr(resFE_INVALID_STATE));
        return resFE_INVALID_STATE;
    }
    JxTraceSetHostNameField(address.GetAddress(false).CStr());
    address.SetPort(rRemote.GetPort());

    CMutexLock lock(m_mutex);
    m_remote = rRemote;
    m_localAddress = pLocalAddress == nullptr ? CSocketAddr() : *pLocalAddress;
    m_uResolvedMs = CTimer::GetSystemUpTimeMs();
    m_uRefreshMs = uRefreshMs;
    const JxResult res = Open(address);
    // A failed Open keeps its own code and skips the registration; a refused registration gives
    // resFE_FAIL.
    return JxFailed(res) || JxTraceAddOutputHandler(OutputHandler) ? res : resFE_FAIL;
}

JxResult CUdpTracing::Open(const CSocketAddr& rRemoteAddress)
{
    m_socket.Close();
    JxResult res = m_socket.Create(rRemoteAddress.GetAddressFamily());
    if (JxSucceeded(res) && JxSucceeded(res = m_socket.SetBlocking(false)) &&
        JxSucceeded(res = m_socket.Bind(&m_localAddress)))
    {
        res = m_socket.Connect(&rRemoteAddress);
    }
    // Left empty after a failure, so that the next answer differs from it and Open is tried again.
    m_remoteAddress = JxSucceeded(res) ? rRemoteAddress : CSocketAddr();
    return res;
}

void CUdpTracing::Send(const char* pszLine, size_t uLength)
{
    CString strOutdated;
    {
        CMutexLock lock(m_mutex);
        if (m_bBusy || m_remote.IsEmpty())
        {
            return;
        }
        // Set and cleared under the lock, so only a nested call on the same thread, from a line
        // traced while sending, can find it true.
        m_bBusy = true;
        unsigned uSent = 0;
        for (unsigned uAttempts = m_socket.IsConnected() ? uMAX_ATTEMPTS : 0; uAttempts > 0; --uAttempts)
        {
            if (JxSucceeded(
                    m_socket.Send(reinterpret_cast<const uint8_t*>(pszLine), static_cast<unsigned>(uLength), &uSent)))
            {
                break;
            }
        }
        m_bBusy = false;

        const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
        if (m_uResolvedMs + m_uRefreshMs < uNowMs)
        {
            // Moved on before the answer is there, so that the lines in between do not ask again.
            // A look-up that fails is thus repeated only after another full period.
            m_uResolvedMs = uNowMs;
            strOutdated = m_remote.GetHost();
        }
    }
    CAsyncResolver* const pResolver = strOutdated.IsEmpty() ? nullptr : CAsyncResolver::GetInstance();
    if (pResolver != nullptr)
    {
        pResolver->GetHostByNameA(strOutdated, this, nullptr, CSocketAddr::eINET);
    }
}

void CUdpTracing::EvAsyncResolverUserResponseReceived(CList<CSocketAddr>& rlstAddresses, void*)
{
    CMutexLock lock(m_mutex);
    if (m_remote.IsEmpty())
    {
        return;
    }
    if (rlstAddresses.IsEmpty())
    {
        JxTrace1(nullptr, g_stFramework,
                 "CUdpTracing(%p)::EvAsyncResolverUserResponseReceived - %s can not be resolved.", this,
                 m_remote.GetHost().CStr());
        return;
    }
    CSocketAddr address = *rlstAddresses[0];
    // Set before the comparison, as m_remoteAddress includes the port.
    address.SetPort(m_remote.GetPort());
    if (address != m_remoteAddress && JxFailed(Open(address)))
    {
        JxTrace1(nullptr, g_stFramework,
                 "CUdpTracing(%p)::EvAsyncResolverUserResponseReceived - Can not reconnect to new address %s.", this,
                 address.GetAddress(false).CStr());
    }
}

} // namespace JxTech
