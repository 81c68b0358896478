#include "SipTransport/CSipTlsContextFactory.h"

#include "Basic/CMutex.h"
#include "Basic/JxAssert.h"
#include "ECom/CEComPtr.h"
#include "Network/CAsyncSocketFactory.h"
#include "SipTransport/CSipClientSocket.h"
#include "SipTransport/SipStackGlobals.h"
#include "Tls/IAsyncTlsSocket.h"

namespace JxTech
{

namespace
{

CMutex s_mutexInstance;
CEComPtr<ISipTlsContextFactory> s_pInstance;

// The open TLS sockets of the SIP stack whose description names one of the modes.
template <typename TCall>
void ForEachTlsSocket(std::initializer_list<const char*> modes, TCall call)
{
    for (const CEComPtr<IAsyncSocket>& rpSocket : CAsyncSocketFactory::GetSocketList())
    {
        unsigned uSize = 0;
        const char* const* ppszType = rpSocket->GetSocketType(&uSize);
        if (uSize < 3 || !std::string_view(ppszType[uSize - 1]).starts_with(gs_szTCP) ||
            !std::string_view(ppszType[uSize - 2]).starts_with(gs_szTLS) ||
            !std::string_view(ppszType[uSize - 3]).starts_with("SIP"))
        {
            continue;
        }
        const std::string_view description = ppszType[uSize - 2];
        for (const char* pszMode : modes)
        {
            if (description.find(pszMode) != std::string_view::npos)
            {
                call(*rpSocket);
            }
        }
    }
}

void SetContext(IAsyncSocket& rSocket, const CTlsContext& rContext)
{
    CEComPtr<IAsyncTlsSocket> pTlsSocket;
    CEComPtr<IAsyncTlsServerSocket> pTlsServerSocket;
    if (JxSucceeded(pTlsSocket.QueryFrom(&rSocket)))
    {
        pTlsSocket->SetTlsContext(&rContext);
    }
    else if (JX_ASSERT(JxSucceeded(pTlsServerSocket.QueryFrom(&rSocket))))
    {
        pTlsServerSocket->SetAcceptedTlsContext(&rContext);
    }
}

} // namespace

JxResult CSipTlsContextFactory::GetInstance(ISipTlsContextFactory** ppFactory)
{
    CMutexLock lock(s_mutexInstance);
    const JxResult res = s_pInstance ? resS_OK : s_pInstance.CreateInstance(CLSID_CSipTlsContextFactory);
    *ppFactory = CEComPtr(s_pInstance).Detach();
    return res;
}

void CSipTlsContextFactory::ForgetInstance()
{
    CMutexLock lock(s_mutexInstance);
    s_pInstance.Reset();
}

JxResult CSipTlsContextFactory::FindClientTlsContext(const CString& rstrHostName, CTlsContext& rContext)
{
    CEComPtr<ISipTlsContextFactory> pFactory;
    const JxResult res = GetInstance(pFactory.Receive());
    if (JxFailed(res) || JxSucceeded(pFactory->GetClientTlsContext(rstrHostName, rContext)))
    {
        return res;
    }
    return pFactory->GetDefaultClientTlsContext(rContext);
}

JxResult CSipTlsContextFactory::FindServerTlsContext(const CSocketAddr& rLocalAddr, CTlsContext& rContext)
{
    CEComPtr<ISipTlsContextFactory> pFactory;
    const JxResult res = GetInstance(pFactory.Receive());
    if (JxFailed(res) || JxSucceeded(pFactory->GetServerTlsContext(rLocalAddr, rContext)))
    {
        return res;
    }
    return pFactory->GetDefaultServerTlsContext(rContext);
}

JxResult CSipTlsContextFactory::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<ISipTlsContextFactory>(this, riid, ppInterface)
               ? resS_OK
               : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
}

JxResult CSipTlsContextFactory::InitializeInstance()
{
    const JxResult res = CEComDelegatingUnknown::InitializeInstance();
    return JxFailed(res) || g_pTransportThread == nullptr ? JxRGetWorstOf(res, resFE_INVALID_STATE)
                                                          : Activate(g_pTransportThread);
}

void CSipTlsContextFactory::UninitializeInstance(bool* pbDeleteThis)
{
    CEComDelegatingUnknown::UninitializeInstance(pbDeleteThis);
    *pbDeleteThis = false;
    FinalizeAndReleaseA();
}

// The contexts of one side

JxResult CSipTlsContextFactory::Add(Contexts& rmapContexts, const CString& rstrKey, const CTlsContext& rContext)
{
    return rmapContexts.try_emplace(rstrKey, rContext).second ? resS_OK : resFE_INVALID_STATE;
}

JxResult CSipTlsContextFactory::Update(Contexts& rmapContexts, const CString& rstrKey, const CTlsContext& rContext)
{
    const auto it = rmapContexts.find(rstrKey);
    if (it == rmapContexts.end())
    {
        return resFE_INVALID_STATE;
    }
    it->second = rContext;
    return resS_OK;
}

JxResult CSipTlsContextFactory::Remove(Contexts& rmapContexts, const CString& rstrKey, const CTlsContext&)
{
    return rmapContexts.erase(rstrKey) != 0 ? resS_OK : resFE_INVALID_STATE;
}

JxResult CSipTlsContextFactory::Get(const Contexts& rmapContexts, const CString& rstrKey, CTlsContext& rContext)
{
    const auto it = rmapContexts.find(rstrKey);
    if (it == rmapContexts.end())
    {
        return resFE_INVALID_STATE;
    }
    rContext = it->second;
    return resS_OK;
}

void CSipTlsContextFactory::ApplyToClientSockets(const CTlsContext& rContext, const CString* pstrHostName) const
{
    ForEachTlsSocket({gs_szOPTION_CLIENT}, [&](IAsyncSocket& rSocket) {
        CBlob blobHostName;
        rSocket.GetUserInfo(ms_szPEER_HOST_NAME, &blobHostName);
        const CString strHostName(blobHostName.View());
        if (pstrHostName != nullptr ? strHostName == *pstrHostName : !m_mapClientContexts.contains(strHostName))
        {
            SetContext(rSocket, rContext);
        }
    });
    // A resumed session would go round the new parameters.
    CSipClientSocket::ClearSessionCache();
}

void CSipTlsContextFactory::ApplyToServerSockets(const CTlsContext& rContext, const CSocketAddr* pLocalAddr) const
{
    ForEachTlsSocket({gs_szOPTION_ACCEPTED, gs_szOPTION_SERVER}, [&](IAsyncSocket& rSocket) {
        CSocketAddr localAddr;
        if (JxSucceeded(rSocket.GetLocalAddress(&localAddr)) &&
            (pLocalAddr != nullptr ? localAddr == *pLocalAddr
                                   : !m_mapServerContexts.contains(localAddr.GetAddress(true))))
        {
            SetContext(rSocket, rContext);
        }
    });
}

// The operations

JxResult CSipTlsContextFactory::SetDefaultClientTlsContext(const CTlsContext& rContext)
{
    return OnThread([&] {
        m_defaultClientContext = rContext;
        ApplyToClientSockets(rContext, nullptr);
        return resS_OK;
    });
}

JxResult CSipTlsContextFactory::SetDefaultServerTlsContext(const CTlsContext& rContext)
{
    return OnThread([&] {
        m_defaultServerContext = rContext;
        ApplyToServerSockets(rContext, nullptr);
        return resS_OK;
    });
}

JxResult CSipTlsContextFactory::ChangeClient(FChange* pfnChange, const CString& rstrHostName,
                                             const CTlsContext& rContext)
{
    return OnThread([&] {
        const JxResult res = pfnChange(m_mapClientContexts, rstrHostName, rContext);
        if (JxSucceeded(res))
        {
            ApplyToClientSockets(rContext, &rstrHostName);
        }
        return res;
    });
}

JxResult CSipTlsContextFactory::ChangeServer(FChange* pfnChange, const CSocketAddr& rLocalAddr,
                                             const CTlsContext& rContext)
{
    return OnThread([&] {
        const JxResult res = pfnChange(m_mapServerContexts, rLocalAddr.GetAddress(true), rContext);
        if (JxSucceeded(res))
        {
            ApplyToServerSockets(rContext, &rLocalAddr);
        }
        return res;
    });
}

JxResult CSipTlsContextFactory::AddClientTlsContext(const CString& rstrHostName, const CTlsContext& rContext)
{
    return ChangeClient(&Add, rstrHostName, rContext);
}

JxResult CSipTlsContextFactory::AddServerTlsContext(const CSocketAddr& rLocalAddr, const CTlsContext& rContext)
{
    return ChangeServer(&Add, rLocalAddr, rContext);
}

JxResult CSipTlsContextFactory::UpdateClientTlsContext(const CString& rstrHostName, const CTlsContext& rContext)
{
    return ChangeClient(&Update, rstrHostName, rContext);
}

JxResult CSipTlsContextFactory::UpdateServerTlsContext(const CSocketAddr& rLocalAddr, const CTlsContext& rContext)
{
    return ChangeServer(&Update, rLocalAddr, rContext);
}

JxResult CSipTlsContextFactory::RemoveClientTlsContext(const CString& rstrHostName)
{
    return ChangeClient(&Remove, rstrHostName, m_defaultClientContext);
}

JxResult CSipTlsContextFactory::RemoveServerTlsContext(const CSocketAddr& rLocalAddr)
{
    return ChangeServer(&Remove, rLocalAddr, m_defaultServerContext);
}

JxResult CSipTlsContextFactory::GetDefaultClientTlsContext(CTlsContext& rContext)
{
    return OnThread([&] {
        rContext = m_defaultClientContext;
        return resS_OK;
    });
}

JxResult CSipTlsContextFactory::GetDefaultServerTlsContext(CTlsContext& rContext)
{
    return OnThread([&] {
        rContext = m_defaultServerContext;
        return resS_OK;
    });
}

JxResult CSipTlsContextFactory::GetClientTlsContext(const CString& rstrHostName, CTlsContext& rContext)
{
    return OnThread([&] { return Get(m_mapClientContexts, rstrHostName, rContext); });
}

JxResult CSipTlsContextFactory::GetServerTlsContext(const CSocketAddr& rLocalAddr, CTlsContext& rContext)
{
    return OnThread([&] { return Get(m_mapServerContexts, rLocalAddr.GetAddress(true), rContext); });
}

JxResult InitializeCSipTlsContextFactory()
{
    return JxSucceeded(RegisterECom(CLSID_CSipTlsContextFactory, &CreateEComObject<CSipTlsContextFactory>))
               ? resS_OK
               : resFE_FAIL;
}

void FinalizeCSipTlsContextFactory()
{
    CSipTlsContextFactory::ForgetInstance();
    UnregisterECom(CLSID_CSipTlsContextFactory);
}

} // namespace JxTech
