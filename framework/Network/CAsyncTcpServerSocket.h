#pragma once

#include "Network/CAsyncSocketBase.h"
#include "Network/CTcpServerSocket.h"
#include "Network/CTcpSocketOptions.h"

namespace JxTech
{

inline constexpr SEComGuid CLSID_CAsyncTcpServerSocket{"CAsyncTcpServerSocket"};

// The asynchronous listening TCP socket. Its manager is told of a waiting connection and answers with AcceptA;
// only then is it told of the next.
//
// Its quality of service and its background mark hold for the accepted connections too; their other options are
// set through QueryAcceptedOptionsIf.
class CAsyncTcpServerSocket final : public CAsyncSocketBase, public IAsyncServerSocket, public IAsyncSocketTcpOptions
{
public:
    explicit CAsyncTcpServerSocket(IEComUnknown* pOuterIEComUnknown);

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;
    JxResult InitializeInstance() override;

    JxResult AcceptA(IEComUnknown* pServicingThread) override;
    JxResult BindA(const CSocketAddr* pLocalAddress) override { return PostBind(pLocalAddress); }
    JxResult Listen(unsigned uBacklog) override;
    JxResult QueryAcceptedOptionsIf(const SEComGuid& riid, void** ppInterface) override;
    JxResult SetAsyncServerSocketMgr(IAsyncServerSocketMgr* pMgr) override;

    JxResult SetKeepAlive(bool) override { return resFE_NOT_IMPLEMENTED; }
    JxResult SetNagle(bool) override { return resFE_NOT_IMPLEMENTED; }
    void SetConnectTimeoutMs(uint64_t) override {}
    JxResult SetBackgroundVoipSocket(bool bEnable) override
    {
        return SetOption<&CSocket::SetBackgroundVoipSocket>(bEnable);
    }

    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

private:
    static constexpr unsigned uTIMER_LISTEN_AGAIN = 0;
    static constexpr uint64_t uPAUSE_MS = 100;

    SystemSocket MakeSystemSocket() override { return SystemSocket(new CTcpServerSocket); }
    void OnBound(const CSocketAddr& rLocalAddress) override;

    CTcpServerSocket& ServerSocket() const { return static_cast<CTcpServerSocket&>(*m_pSocket); }

    void Accept(IEComUnknown* pServicingThread);
    JxResult AcceptConnection(IEComUnknown* pServicingThread);
    JxResult MakeAcceptedSocket(IEComUnknown* pServicingThread, IAsyncSocket** ppSocket);

    IAsyncServerSocketMgr* m_pServerMgr = nullptr;
    CEComPtr<ITcpSocketOptionsConfigure> m_pAcceptedOptions;
};

JxResult InitializeCAsyncTcpServerSocket();
void FinalizeCAsyncTcpServerSocket();

} // namespace JxTech
