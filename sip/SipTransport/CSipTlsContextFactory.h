#pragma once

#include "ECom/CEComUnknown.h"
#include "Network/IAsyncSocket.h"
#include "ServicingThread/CallOnThread.h"
#include "SipTransport/ISipTlsContextFactory.h"
#include "Tls/CTlsContext.h"

#include <map>

namespace JxTech
{

// See ISipTlsContextFactory. It lives on the transport thread.
class CSipTlsContextFactory : public CEComDelegatingUnknown, public CCallOnThread, public ISipTlsContextFactory
{
public:
    // Where a TLS socket keeps the name of the host that it connects to.
    static constexpr char ms_szPEER_HOST_NAME[] = "Peer Host Name";

    // The only one, made on first use. The caller receives a reference.
    static JxResult GetInstance(ISipTlsContextFactory** ppFactory);
    static void ForgetInstance(); // At the end of the stack, whose transport thread it lives on.

    // The context for a host or a local address, else the default one.
    static JxResult FindClientTlsContext(const CString& rstrHostName, CTlsContext& rContext);
    static JxResult FindServerTlsContext(const CSocketAddr& rLocalAddr, CTlsContext& rContext);

    explicit CSipTlsContextFactory(IEComUnknown* pOuterIEComUnknown) : CEComDelegatingUnknown(pOuterIEComUnknown) {}

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;
    JxResult InitializeInstance() override;
    void UninitializeInstance(bool* pbDeleteThis) override;

    JxResult SetDefaultClientTlsContext(const CTlsContext& rContext) override;
    JxResult SetDefaultServerTlsContext(const CTlsContext& rContext) override;
    JxResult AddClientTlsContext(const CString& rstrHostName, const CTlsContext& rContext) override;
    JxResult AddServerTlsContext(const CSocketAddr& rLocalAddr, const CTlsContext& rContext) override;
    JxResult UpdateClientTlsContext(const CString& rstrHostName, const CTlsContext& rContext) override;
    JxResult UpdateServerTlsContext(const CSocketAddr& rLocalAddr, const CTlsContext& rContext) override;
    JxResult RemoveClientTlsContext(const CString& rstrHostName) override;
    JxResult RemoveServerTlsContext(const CSocketAddr& rLocalAddr) override;
    JxResult GetDefaultClientTlsContext(CTlsContext& rContext) override;
    JxResult GetDefaultServerTlsContext(CTlsContext& rContext) override;
    JxResult GetClientTlsContext(const CString& rstrHostName, CTlsContext& rContext) override;
    JxResult GetServerTlsContext(const CSocketAddr& rLocalAddr, CTlsContext& rContext) override;

private:
    using Contexts = std::map<CString, CTlsContext>;

    using FChange = JxResult(Contexts& rmapContexts, const CString& rstrKey, const CTlsContext& rContext);
    static FChange Add;
    static FChange Update;
    static FChange Remove;
    static JxResult Get(const Contexts& rmapContexts, const CString& rstrKey, CTlsContext& rContext);

    // Changes the contexts of one side, then the open sockets that go by the changed one.
    JxResult ChangeClient(FChange* pfnChange, const CString& rstrHostName, const CTlsContext& rContext);
    JxResult ChangeServer(FChange* pfnChange, const CSocketAddr& rLocalAddr, const CTlsContext& rContext);

    // To the open sockets of a host or an address; null: of all that have no context of their own.
    void ApplyToClientSockets(const CTlsContext& rContext, const CString* pstrHostName) const;
    void ApplyToServerSockets(const CTlsContext& rContext, const CSocketAddr* pLocalAddr) const;

    CTlsContext m_defaultClientContext;
    CTlsContext m_defaultServerContext;
    Contexts m_mapClientContexts; // By host name.
    Contexts m_mapServerContexts; // By local address, whatever its port.
};

JxResult InitializeCSipTlsContextFactory();
void FinalizeCSipTlsContextFactory();

} // namespace JxTech
