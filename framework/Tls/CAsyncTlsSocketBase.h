#pragma once

#include "Basic/JxTrace.h"
#include "ECom/CEComPtr.h"
#include "ECom/CEComUnknown.h"
#include "Network/CSocketDescription.h"
#include "Network/IAsyncSocket.h"
#include "ServicingThread/CallOnThread.h"

namespace JxTech
{

// What the TLS sockets share: each stands on a TCP socket, which it manages on the same thread and to which all
// goes that is not about TLS.
class CAsyncTlsSocketBase : public CEComDelegatingUnknown,
                            public CCallOnThread,
                            public IAsyncSocket,
                            private IAsyncSocketMgr
{
public:
    // The options are those of the TCP socket.
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;
    unsigned NonDelegatingReleaseIfRef() override;
    JxResult InitializeInstance() override;
    void UninitializeInstance(bool* pbDeleteThis) override;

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
    JxResult GetOpaque(void** ppOpaque) override;
    JxResult GetServicingThreadIEcomUnknown(IEComUnknown** ppServicingThread) override;
    JxResult GetSocketType(ISocket::ESocketType* peType) override { return m_pTcpSocket->GetSocketType(peType); }
    JxResult SetAsyncSocketMgr(IAsyncSocketMgr* pMgr) override;
    JxResult SetOpaque(void* pOpaque) override;
    const char* const* GetSocketType(unsigned* puSize) override;
    JxResult SetSocketType(const char* const* ppszType, unsigned uSize) override;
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

    template <typename TMgr, typename... TArguments>
    void Notify(TMgr* pMgr, void (TMgr::*pfnEvent)(void*, TArguments...), std::type_identity_t<TArguments>... arguments)
    {
        if (pMgr != nullptr && !IsReleasing())
        {
            (pMgr->*pfnEvent)(m_pOpaque, arguments...);
        }
    }
    void NotifyClosed() { Notify(m_pSocketMgr, &IAsyncSocketMgr::EvAsyncSocketMgrClosed); }
    void NotifyClosedByPeer() { Notify(m_pSocketMgr, &IAsyncSocketMgr::EvAsyncSocketMgrClosedByPeer); }
    void NotifyError(JxResult res) { Notify(m_pSocketMgr, &IAsyncSocketMgr::EvAsyncSocketMgrErrorDetected, res); }

    // Answers res after tracing that the operation failed.
    JxResult Refuse(const char* pszOperation, JxResult res) const;

    CEComPtr<IAsyncSocket> m_pTcpSocket;

private:
    void EvAsyncSocketMgrClosed(void*) override { OnTcpClosed(); }
    void EvAsyncSocketMgrClosedByPeer(void*) override { OnTcpClosedByPeer(); }
    void EvAsyncSocketMgrErrorDetected(void*, JxResult res) override { OnTcpError(res); }

    const SKind& m_rstKind;
    CSocketDescription m_description;
    void* m_pOpaque = nullptr;
    IAsyncSocketMgr* m_pSocketMgr = nullptr;
};

} // namespace JxTech
