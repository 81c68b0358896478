#include "Network/CAsyncTcpServerSocket.h"

#include "Network/CAsyncSocketFactory.h"
#include "Network/CAsyncTcpSocket.h"
#include "Network/CTcpSocket.h"

namespace JxTech
{

CAsyncTcpServerSocket::CAsyncTcpServerSocket(IEComUnknown* pOuterIEComUnknown)
    : CAsyncSocketBase(pOuterIEComUnknown, []() -> const SKind& {
          static constexpr SKind s_stKIND = {"CAsyncTcpServerSocket", g_stFrameworkNetworkCAsyncTcpServerSocket,
                                             "TCP, m=server", true};
          return s_stKIND;
      }())
{
}

JxResult CAsyncTcpServerSocket::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<IAsyncServerSocket, IAsyncSocket, IAsyncSocketQualityOfServiceOptions, IAsyncSocketTcpOptions>(
               this, riid, ppInterface)
               ? resS_OK
               : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
}

JxResult CAsyncTcpServerSocket::InitializeInstance()
{
    const JxResult res = CAsyncSocketBase::InitializeInstance();
    return JxSucceeded(res) ? m_pAcceptedOptions.CreateInstance(CLSID_CTcpSocketOptions) : res;
}

void CAsyncTcpServerSocket::OnBound(const CSocketAddr& rLocalAddress)
{
    Notify(m_pServerMgr, &IAsyncServerSocketMgr::EvAsyncServerSocketMgrBound, &rLocalAddress);
}

JxResult CAsyncTcpServerSocket::Listen(unsigned uBacklog)
{
    return OnThread([&] {
        if (m_pSocket == nullptr)
        {
            return Refuse("Listen", resFE_INVALID_STATE);
        }
        const JxResult res = ServerSocket().Listen(static_cast<int>(uBacklog));
        return JxSucceeded(res) ? EnableEvents(eSOCKET_READABLE) : res;
    });
}

JxResult CAsyncTcpServerSocket::QueryAcceptedOptionsIf(const SEComGuid& riid, void** ppInterface)
{
    return m_pAcceptedOptions->QueryIf(riid, ppInterface);
}

JxResult CAsyncTcpServerSocket::SetAsyncServerSocketMgr(IAsyncServerSocketMgr* pMgr)
{
    return OnThread([&] {
        m_pServerMgr = pMgr;
        return resS_OK;
    });
}

void CAsyncTcpServerSocket::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    if (!bStopped)
    {
        EnableEvents(eSOCKET_READABLE);
    }
}

void CAsyncTcpServerSocket::EvSocketServiceMgrAwaken(int, unsigned uEvents, void*)
{
    if ((uEvents & eSOCKET_READABLE) != 0)
    {
        Notify(m_pServerMgr, &IAsyncServerSocketMgr::EvAsyncServerSocketMgrConnectionRequested);
    }
}

JxResult CAsyncTcpServerSocket::AcceptA(IEComUnknown* pServicingThread)
{
    return PostToThread([this, pThread = CEComPtr<IEComUnknown>::Share(pServicingThread)] { Accept(pThread.Get()); });
}

void CAsyncTcpServerSocket::Accept(IEComUnknown* pServicingThread)
{
    if (m_pSocket == nullptr)
    {
        Refuse("InternalAcceptA", resFE_INVALID_STATE);
        return;
    }
    // No connection waits after all: nothing to tell, but to go on listening.
    JxResult res = AcceptConnection(pServicingThread);
    if (res == resFE_TAVIKFW_NET_SOCK_WOULDBLOCK)
    {
        res = resS_OK;
    }
    if (res == resFE_TAVIKFW_NET_SOCK_RESOURCES)
    {
        // The connection goes on waiting: without a pause it would be reported as fast as the processor can.
        m_pITimerService->StartTimer(this, uTIMER_LISTEN_AGAIN, uPAUSE_MS, nullptr, ITimerService::eONCE);
    }
    else
    {
        res = JxRGetWorstOf(res, EnableEvents(eSOCKET_READABLE));
    }
    if (JxFailed(res))
    {
        Notify(m_pServerMgr, &IAsyncServerSocketMgr::EvAsyncServerSocketMgrAcceptFailed, res);
    }
}

JxResult CAsyncTcpServerSocket::AcceptConnection(IEComUnknown* pServicingThread)
{
    CTcpSocket* pTcpSocket = nullptr;
    JxResult res = ServerSocket().Accept(&pTcpSocket);
    if (JxFailed(res))
    {
        return res;
    }
    std::unique_ptr<CTcpSocket> pConnection(pTcpSocket);

    CEComPtr<IAsyncSocket> pSocket;
    res = MakeAcceptedSocket(pServicingThread, pSocket.Receive());
    if (JxFailed(res))
    {
        return res;
    }
    CEComPtr<IPrivateAsyncTcpSocket> pPrivate;
    if (JxFailed(pPrivate.QueryFrom(pSocket.Get())))
    {
        return resFE_FAIL;
    }
    res = pPrivate->SetTcpSocket(pConnection.get());
    if (JxFailed(res))
    {
        return res;
    }
    pConnection.release();

    res = m_pAcceptedOptions->SetTcpSocket(pSocket.Get());
    if (JxSucceeded(res) && CAsyncSocketFactory::IsAsyncSocketInList(pSocket.Get()))
    {
        res = CAsyncSocketFactory::CallConfigurationMgr(pSocket.Get());
    }
    CEComPtr<IAsyncIoSocket> pIoSocket;
    if (JxSucceeded(res))
    {
        res = pIoSocket.QueryFrom(pSocket.Get());
    }
    if (JxSucceeded(res))
    {
        Notify(m_pServerMgr, &IAsyncServerSocketMgr::EvAsyncServerSocketMgrConnectionAccepted, pIoSocket.Get());
    }
    return res;
}

JxResult CAsyncTcpServerSocket::MakeAcceptedSocket(IEComUnknown* pServicingThread, IAsyncSocket** ppSocket)
{
    const auto pThread = pServicingThread != nullptr ? CEComPtr<IEComUnknown>::Share(pServicingThread)
                                                     : CEComPtr<IEComUnknown>::Attach(GetIEComUnknown());
    CVector<const char*> vecpszType;
    for (unsigned u = 0; u < m_description.GetSize(); ++u)
    {
        const char* const pszText = m_description.Get()[u];
        vecpszType.Append(std::strstr(pszText, gs_szTCP) != nullptr ? "TCP, m=accepted" : pszText);
    }

    if (CAsyncSocketFactory::IsAsyncSocketInList(this))
    {
        return CAsyncSocketFactory::CreateAsyncSocket(pThread.Get(), vecpszType.begin(), vecpszType.GetSize(),
                                                      ppSocket);
    }
    JxResult res = CreateEComInstance(CLSID_CAsyncTcpSocket, nullptr, ppSocket);
    if (JxSucceeded(res))
    {
        res = (*ppSocket)->Activate(pThread.Get());
    }
    return JxSucceeded(res) ? (*ppSocket)->SetSocketType(vecpszType.begin(), vecpszType.GetSize()) : res;
}

JxResult InitializeCAsyncTcpServerSocket()
{
    return RegisterECom(CLSID_CAsyncTcpServerSocket, &CreateEComObject<CAsyncTcpServerSocket>);
}

void FinalizeCAsyncTcpServerSocket()
{
    UnregisterECom(CLSID_CAsyncTcpServerSocket);
}

} // namespace JxTech
