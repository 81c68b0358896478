#pragma once

#include "ECom/CEComPtr.h"
#include "Network/CManagedAsyncSocket.h"

namespace JxTech
{

// What the TLS sockets share: each stands on a TCP socket, which it manages on the same thread and to which all
// goes that is not about TLS.
class CAsyncTlsSocketBase : public CManagedAsyncSocket, private IAsyncSocketMgr
{
public:
    using CManagedAsyncSocket::GetSocketType;

    // The options are those of the TCP socket.
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;
    JxResult InitializeInstance() override;

    JxResult Activate(IEComUnknown* pServicingThread) override;
    JxResult GetHandle(int* pnHandle) override { return m_pTcpSocket->GetHandle(pnHandle); }
    JxResult GetLocalAddress(CSocketAddr* pLocalAddress) override
    {
        return m_pTcpSocket->GetLocalAddress(pLocalAddress);
    }
    JxResult GetLocalInterfaceAddress(CSocketAddr* pLocalAddress) override
    {
        return m_pTcpSocket->GetLocalInterfaceAddress(pLocalAddress);
    }
    JxResult GetServicingThreadIEcomUnknown(IEComUnknown** ppServicingThread) override;
    JxResult GetSocketType(ISocket::ESocketType* peType) override { return m_pTcpSocket->GetSocketType(peType); }
    JxResult EraseAllUserInfo() override { return m_pTcpSocket->EraseAllUserInfo(); }
    JxResult EraseUserInfo(const char* pszName) override { return m_pTcpSocket->EraseUserInfo(pszName); }
    JxResult GetUserInfo(const char* pszName, CBlob* pblobValue) override
    {
        return m_pTcpSocket->GetUserInfo(pszName, pblobValue);
    }
    JxResult InsertUserInfo(const char* pszName, const CBlob* pblobValue) override
    {
        return m_pTcpSocket->InsertUserInfo(pszName, pblobValue);
    }

protected:
    struct SKind
    {
        const char* m_pszClass;
        const SJxTraceNode& m_rstNode;
        SEComGuid m_tcpClass;
        const char* m_apszType[2]; // The description until another is set.
    };

    CAsyncTlsSocketBase(IEComUnknown* pOuterIEComUnknown, const SKind& rstKind);
    ~CAsyncTlsSocketBase() = default;

    void ReleasionFirstStep() override;

    // Manages the TCP socket, and no longer the one before. Null: manages none.
    virtual JxResult ManageTcpSocket(IAsyncSocket* pTcpSocket);
    virtual void OnTcpClosed() = 0;
    virtual void OnTcpClosedByPeer() = 0;
    virtual void OnTcpError(JxResult res) = 0;

    // Lets the configuration managers see the socket, when the factory made it.
    JxResult Configure();

    CEComPtr<IAsyncSocket> m_pTcpSocket;

private:
    void EvAsyncSocketMgrClosed(void*) override { OnTcpClosed(); }
    void EvAsyncSocketMgrClosedByPeer(void*) override { OnTcpClosedByPeer(); }
    void EvAsyncSocketMgrErrorDetected(void*, JxResult res) override { OnTcpError(res); }

    const SEComGuid& m_tcpClass;
};

} // namespace JxTech
