#include "Network/CAsyncSocketFactory.h"

#include "Basic/CMutex.h"
#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "Network/CAsyncTcpServerSocket.h"
#include "Network/CAsyncTcpSocket.h"
#include "Network/CAsyncUdpSocket.h"

#include <cstring>
#include <mutex>
#include <shared_mutex>

namespace JxTech
{

namespace
{

struct SFactory
{
    // Held shared while managers are called, who may call the factory again. It is never held together with
    // the other one, so a socket's thread never waits here for a manager that waits for the socket.
    std::shared_mutex m_mutexMgrs;
    CVector<IAsyncSocketFactoryCreationMgr*> m_vecpCreationMgrs;
    CVector<IAsyncSocketFactoryConfigurationMgr*> m_vecpConfigurationMgrs;

    CMutex m_mutexSockets;
    CVector<CEComPtr<IAsyncSocket>> m_vecpSockets;

    // The caller holds the mutex. The size when the socket is not there.
    unsigned Find(IAsyncSocket* pSocket)
    {
        return m_vecpSockets.Find(0, pSocket,
                                  [](const CEComPtr<IAsyncSocket>& rp, IAsyncSocket* p) { return rp.Get() != p; });
    }
};

// Never destroyed: threads may still release sockets when the process ends.
SFactory& g_rFactory = *new SFactory;

template <typename TMgr>
void Register(CVector<TMgr*>& rvecpMgrs, TMgr* pMgr)
{
    std::unique_lock lock(g_rFactory.m_mutexMgrs);
    if (pMgr != nullptr && rvecpMgrs.Find(0, pMgr) == rvecpMgrs.GetSize())
    {
        rvecpMgrs.Append(pMgr);
    }
}

template <typename TMgr>
void Unregister(CVector<TMgr*>& rvecpMgrs, TMgr* pMgr)
{
    std::unique_lock lock(g_rFactory.m_mutexMgrs);
    rvecpMgrs.Erase(rvecpMgrs.Find(0, pMgr));
}

JxResult Refuse(const char* pszOperation, JxResult res)
{
    JxTrace2(nullptr, g_stFrameworkNetworkCAsyncSocketFactory, "CAsyncSocketFactory(static)::%s-ERROR: (%x) \"%s\"",
             pszOperation, res, JxResultGetMsgStr(res));
    return res;
}

JxResult RefuseMgr(const char* pszOperation, unsigned uIndex, JxResult res)
{
    JxTrace2(nullptr, g_stFrameworkNetworkCAsyncSocketFactory,
             "CAsyncSocketFactory(static)::%s-The manager at index %u returned a failure or unhandled result code %s.",
             pszOperation, uIndex, JxResultGetMsgStr(res));
    return resFE_FAIL;
}

// Null when the transport is unknown, or of a kind that only a creation manager makes.
const SEComGuid* FindClass(const char* pszTransport)
{
    const auto has = [&](const char* pszOption) { return std::strstr(pszTransport, pszOption) != nullptr; };
    if (std::strncmp(pszTransport, gs_szUDP, 3) == 0)
    {
        return &CLSID_CAsyncUdpSocket;
    }
    if (std::strncmp(pszTransport, gs_szTCP, 3) != 0)
    {
        return nullptr;
    }
    if (has(gs_szOPTION_CLIENT) || has(gs_szOPTION_ACCEPTED))
    {
        return &CLSID_CAsyncTcpSocket;
    }
    return has(gs_szOPTION_SERVER) ? &CLSID_CAsyncTcpServerSocket : nullptr;
}

JxResult CreateOwnSocket(IEComUnknown* pServicingThread, const char* pszTransport, IAsyncSocket** ppSocket)
{
    const SEComGuid* pclsid = FindClass(pszTransport);
    if (pclsid == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkNetworkCAsyncSocketFactory,
                 "CAsyncSocketFactory(static)::CreateAsyncSocket-Error: could not determine type of socket");
        return resFE_FAIL;
    }
    JxResult res = CreateEComInstance(*pclsid, nullptr, ppSocket);
    if (JxSucceeded(res))
    {
        res = (*ppSocket)->Activate(pServicingThread);
    }
    return res;
}

} // namespace

JxResult CAsyncSocketFactory::AskCreationMgrs(IEComUnknown* pServicingThread, const char* const* ppszType,
                                              unsigned uSize, IAsyncSocket** ppSocket)
{
    std::shared_lock lock(g_rFactory.m_mutexMgrs);
    for (unsigned u = g_rFactory.m_vecpCreationMgrs.GetSize(); u > 0; --u)
    {
        const JxResult res =
            (*g_rFactory.m_vecpCreationMgrs[u - 1])->EvCreationRequested(pServicingThread, ppszType, uSize, ppSocket);
        if (res == resS_TRUE)
        {
            return res;
        }
        if (res != resS_FALSE)
        {
            return RefuseMgr("CreateAsyncSocket", u, res);
        }
    }
    return resS_FALSE;
}

JxResult CAsyncSocketFactory::CreateAsyncSocket(IEComUnknown* pServicingThread, const char* const* ppszType,
                                                unsigned uSize, IAsyncSocket** ppSocket)
{
    if (ppszType == nullptr || ppSocket == nullptr || uSize == 0 ||
        std::find(ppszType, ppszType + uSize, nullptr) != ppszType + uSize)
    {
        return Refuse("CreateAsyncSocket", resFE_INVALID_ARGUMENT);
    }

    *ppSocket = nullptr;
    JxResult res = AskCreationMgrs(pServicingThread, ppszType, uSize, ppSocket);
    if (res == resS_FALSE)
    {
        res = CreateOwnSocket(pServicingThread, ppszType[uSize - 1], ppSocket);
    }
    if (JxSucceeded(res))
    {
        res = (*ppSocket)->SetSocketType(ppszType, uSize);
        if (JxFailed(res))
        {
            JxTrace2(nullptr, g_stFrameworkNetworkCAsyncSocketFactory,
                     "CAsyncSocketFactory(static)::CreateAsyncSocket-Error: Set the socket's type. [%x \"%s\"]", res,
                     JxResultGetMsgStr(res));
        }
    }
    if (JxFailed(res))
    {
        ReleaseIf(*ppSocket);
        return res;
    }

    CMutexLock lock(g_rFactory.m_mutexSockets);
    g_rFactory.m_vecpSockets.Append(CEComPtr<IAsyncSocket>::Share(*ppSocket));
    return resS_OK;
}

void CAsyncSocketFactory::RegisterCreationMgr(IAsyncSocketFactoryCreationMgr* pMgr)
{
    Register(g_rFactory.m_vecpCreationMgrs, pMgr);
}

void CAsyncSocketFactory::UnregisterCreationMgr(IAsyncSocketFactoryCreationMgr* pMgr)
{
    Unregister(g_rFactory.m_vecpCreationMgrs, pMgr);
}

void CAsyncSocketFactory::RegisterConfigurationMgr(IAsyncSocketFactoryConfigurationMgr* pMgr)
{
    Register(g_rFactory.m_vecpConfigurationMgrs, pMgr);
}

void CAsyncSocketFactory::UnregisterConfigurationMgr(IAsyncSocketFactoryConfigurationMgr* pMgr)
{
    Unregister(g_rFactory.m_vecpConfigurationMgrs, pMgr);
}

JxResult CAsyncSocketFactory::CallConfigurationMgr(IAsyncSocket* pSocket)
{
    unsigned uSize = 0;
    const char* const* ppszType = pSocket != nullptr ? pSocket->GetSocketType(&uSize) : nullptr;
    if (ppszType == nullptr)
    {
        return Refuse("CallConfigurationMgr", pSocket == nullptr ? resFE_INVALID_ARGUMENT : resFE_FAIL);
    }

    std::shared_lock lock(g_rFactory.m_mutexMgrs);
    for (unsigned u = 0; u < g_rFactory.m_vecpConfigurationMgrs.GetSize(); ++u)
    {
        const JxResult res =
            (*g_rFactory.m_vecpConfigurationMgrs[u])->EvConfigurationRequested(ppszType, uSize, pSocket);
        if (res != resS_TRUE && res != resS_FALSE)
        {
            return RefuseMgr("CallConfigurationMgr", u, res);
        }
    }
    return resS_OK;
}

CVector<CEComPtr<IAsyncSocket>> CAsyncSocketFactory::GetSocketList()
{
    CMutexLock lock(g_rFactory.m_mutexSockets);
    return g_rFactory.m_vecpSockets;
}

bool CAsyncSocketFactory::IsAsyncSocketInList(IAsyncSocket* pSocket)
{
    CMutexLock lock(g_rFactory.m_mutexSockets);
    return g_rFactory.Find(pSocket) < g_rFactory.m_vecpSockets.GetSize();
}

JxResult CAsyncSocketFactory::RemoveSocketFromFactoryList(IAsyncSocket* pSocket)
{
    // Released only when the lock is free again: the socket may end with it.
    CEComPtr<IAsyncSocket> pListed;
    CMutexLock lock(g_rFactory.m_mutexSockets);
    const unsigned uIndex = g_rFactory.Find(pSocket);
    if (uIndex == g_rFactory.m_vecpSockets.GetSize())
    {
        return resS_FALSE;
    }
    pListed = std::move(*g_rFactory.m_vecpSockets[uIndex]);
    g_rFactory.m_vecpSockets.Erase(uIndex);
    return resS_TRUE;
}

JxResult InitializeAsyncSocketFactory()
{
    return resS_OK;
}

void FinalizeAsyncSocketFactory()
{
    CMutexLock lock(g_rFactory.m_mutexSockets);
    JX_ASSERT(g_rFactory.m_vecpSockets.IsEmpty());
}

} // namespace JxTech
