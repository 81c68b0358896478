/*
 * Answers the socket factory's requests for TLS sockets. EvCreationRequested reads the type texts
 * from the end, picks the class by the mode in the TLS text, creates the socket and activates it
 * on the given thread. The one static manager is registered at initialization and must stay
 * registered until finalization for the factory to reach it.
 */
#include "Tls/CAsyncTlsSocketFactoryCreationMgr.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxTrace.h"
#include "Tls/CAsyncTlsServerSocket.h"
#include "Tls/CAsyncTlsSocket.h"

namespace JxTech
{

namespace
{

CAsyncTlsSocketFactoryCreationMgr s_mgr;

} // namespace

JxResult CAsyncTlsSocketFactoryCreationMgr::EvCreationRequested(IEComUnknown* pServicingThread,
                                                                const char* const* ppszType, unsigned uSize,
                                                                IAsyncSocket** ppSocket)
{
    // With two texts, index 1 must begin with the TCP name and index 0 with the TLS name. Anything
    // else gets resS_FALSE, which is no error: the request is just not for this manager.
    if (uSize < 2 || !std::string_view(ppszType[uSize - 1]).starts_with(gs_szTCP) ||
        !std::string_view(ppszType[uSize - 2]).starts_with(gs_szTLS))
    {
        return resS_FALSE;
    }

    const std::string_view type = ppszType[uSize - 2];
    const auto has = [&](const char* pszOption) { return type.find(pszOption) != type.npos; };
    // A client and an accepted connection are the same class; only a listening socket is another.
    const bool bConnection = has(gs_szOPTION_CLIENT) || has(gs_szOPTION_ACCEPTED);
    if (!bConnection && !has(gs_szOPTION_SERVER))
    {
        JxTrace2(
            nullptr, g_stFrameworkTlsCTlsSocketFactoryCreationMgr,
            "CAsyncTlsSocketFactoryCreationMgr(%p)::EvCreationRequested-Error: TLS specified with no \"m=\" option.",
            static_cast<void*>(this));
        return resFE_FAIL;
    }
    JxResult res =
        CreateEComInstance(bConnection ? CLSID_CAsyncTlsSocket : CLSID_CAsyncTlsServerSocket, nullptr, ppSocket);
    if (JxSucceeded(res))
    {
        res = (*ppSocket)->Activate(pServicingThread);
    }
    return JxSucceeded(res) ? resS_TRUE : res;
}

JxResult InitializeCAsyncTlsSocketFactoryCreationMgr()
{
    CAsyncSocketFactory::RegisterCreationMgr(&s_mgr);
    return resS_OK;
}

void FinalizeCAsyncTlsSocketFactoryCreationMgr()
{
    CAsyncSocketFactory::UnregisterCreationMgr(&s_mgr);
}

} // namespace JxTech
