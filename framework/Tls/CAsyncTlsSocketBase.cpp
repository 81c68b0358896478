/*
 * Puts a TCP socket under each TLS socket and keeps the two tied together. InitializeInstance
 * creates the TCP socket, and Activate activates this object, then the TCP socket, and only then
 * registers as its manager, so that closures and errors arrive at the OnTcp methods.
 * ManageTcpSocket can exchange the TCP socket later, and ReleasionFirstStep cuts the tie before
 * the rest of the release goes on.
 */
#include "Tls/CAsyncTlsSocketBase.h"

#include "Network/CAsyncSocketFactory.h"
#include "Network/IAsyncSocketOptions.h"

namespace JxTech
{

CAsyncTlsSocketBase::CAsyncTlsSocketBase(IEComUnknown* pOuterIEComUnknown, const SKind& rstKind)
    : CManagedAsyncSocket(pOuterIEComUnknown, rstKind.m_pszClass, rstKind.m_rstNode, rstKind.m_apszType),
      m_tcpClass(rstKind.m_tcpClass)
{
}

JxResult CAsyncTlsSocketBase::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    if (OfferIf<IAsyncSocket>(this, riid, ppInterface))
    {
        return resS_OK;
    }
    const bool bOption = riid == IAsyncSocketBufferSizeOptions::ms_iid ||
                         riid == IAsyncSocketQualityOfServiceOptions::ms_iid || riid == IAsyncSocketTcpOptions::ms_iid;
    return bOption ? m_pTcpSocket->QueryIf(riid, ppInterface)
                   : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
}

JxResult CAsyncTlsSocketBase::InitializeInstance()
{
    const JxResult res = CEComDelegatingUnknown::InitializeInstance();
    return JxSucceeded(res) ? m_pTcpSocket.CreateInstance(m_tcpClass) : res;
}

void CAsyncTlsSocketBase::ReleasionFirstStep()
{
    ManageTcpSocket(nullptr);
    CCallOnThread::ReleasionFirstStep();
}

JxResult CAsyncTlsSocketBase::Activate(IEComUnknown* pServicingThread)
{
    JxResult res = CEventDriven::Activate(pServicingThread);
    if (JxSucceeded(res))
    {
        res = m_pTcpSocket->Activate(m_pIActivationService);
    }
    if (JxSucceeded(res))
    {
        res = ManageTcpSocket(m_pTcpSocket.Get());
    }
    return JxSucceeded(res) ? res : Refuse("Activate", res);
}

JxResult CAsyncTlsSocketBase::ManageTcpSocket(IAsyncSocket* pTcpSocket)
{
    // The old socket is detached first, so that its events no longer arrive here once another has
    // taken its place. With null the pointer itself stays, and the calls that are passed on to the
    // TCP socket still have a target.
    m_pTcpSocket->SetAsyncSocketMgr(nullptr);
    if (pTcpSocket == nullptr)
    {
        return resS_OK;
    }
    m_pTcpSocket = CEComPtr<IAsyncSocket>::Share(pTcpSocket);
    return m_pTcpSocket->SetAsyncSocketMgr(this);
}

JxResult CAsyncTlsSocketBase::Configure()
{
    // A socket that is not in the factory's list has nothing to configure, which counts as
    // success.
    return CAsyncSocketFactory::IsAsyncSocketInList(this) ? CAsyncSocketFactory::CallConfigurationMgr(this) : resS_OK;
}

JxResult CAsyncTlsSocketBase::GetServicingThreadIEcomUnknown(IEComUnknown** ppServicingThread)
{
    return m_pTcpSocket->GetServicingThreadIEcomUnknown(ppServicingThread);
}

} // namespace JxTech
