#include "Tls/CAsyncTlsSocketBase.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Network/CAsyncSocketFactory.h"
#include "Network/IAsyncSocketOptions.h"

namespace JxTech
{

CAsyncTlsSocketBase::CAsyncTlsSocketBase(IEComUnknown* pOuterIEComUnknown, const SKind& rstKind)
    : CEComDelegatingUnknown(pOuterIEComUnknown), m_rstKind(rstKind), m_description(rstKind.m_apszType[0])
{
    m_description.Set(rstKind.m_apszType, 2);
}

JxResult CAsyncTlsSocketBase::Refuse(const char* pszOperation, JxResult res) const
{
    JxTrace2(nullptr, m_rstKind.m_rstNode, "%s(%p)::%s-ERROR: (%x) \"%s\"", m_rstKind.m_pszClass,
             static_cast<const void*>(this), pszOperation, res, JxResultGetMsgStr(res));
    return res;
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

unsigned CAsyncTlsSocketBase::NonDelegatingReleaseIfRef()
{
    const unsigned uReferences = CEComDelegatingUnknown::NonDelegatingReleaseIfRef();
    // The last one may be that of the factory's list. The socket may be gone here: its address is enough.
    if (uReferences == 1 && CAsyncSocketFactory::RemoveSocketFromFactoryList(this) == resS_TRUE)
    {
        return 0;
    }
    return uReferences;
}

JxResult CAsyncTlsSocketBase::InitializeInstance()
{
    const JxResult res = CEComDelegatingUnknown::InitializeInstance();
    return JxSucceeded(res) ? m_pTcpSocket.CreateInstance(m_rstKind.m_tcpClass) : res;
}

void CAsyncTlsSocketBase::UninitializeInstance(bool* pbDeleteThis)
{
    CEComDelegatingUnknown::UninitializeInstance(pbDeleteThis);
    *pbDeleteThis = false;
    Release();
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
    return CAsyncSocketFactory::IsAsyncSocketInList(this) ? CAsyncSocketFactory::CallConfigurationMgr(this) : resS_OK;
}

JxResult CAsyncTlsSocketBase::GetOpaque(void** ppOpaque)
{
    return OnThread([&] {
        if (ppOpaque == nullptr)
        {
            return Refuse("GetOpaque", resFE_INVALID_ARGUMENT);
        }
        *ppOpaque = m_pOpaque;
        return resS_OK;
    });
}

JxResult CAsyncTlsSocketBase::GetServicingThreadIEcomUnknown(IEComUnknown** ppServicingThread)
{
    return m_pTcpSocket->GetServicingThreadIEcomUnknown(ppServicingThread);
}

JxResult CAsyncTlsSocketBase::SetAsyncSocketMgr(IAsyncSocketMgr* pMgr)
{
    return OnThread([&] {
        m_pSocketMgr = pMgr;
        return resS_OK;
    });
}

JxResult CAsyncTlsSocketBase::SetOpaque(void* pOpaque)
{
    return OnThread([&] {
        m_pOpaque = pOpaque;
        return resS_OK;
    });
}

const char* const* CAsyncTlsSocketBase::GetSocketType(unsigned* puSize)
{
    return OnThread([&]() -> const char* const* {
        if (puSize == nullptr)
        {
            JxTrace2(nullptr, m_rstKind.m_rstNode, "%s(%p)::GetSocketType-ERROR: puSize is NULL.", m_rstKind.m_pszClass,
                     static_cast<void*>(this));
            return nullptr;
        }
        *puSize = m_description.GetSize();
        return m_description.Get();
    });
}

JxResult CAsyncTlsSocketBase::SetSocketType(const char* const* ppszType, unsigned uSize)
{
    return OnThread([&] {
        const JxResult res = m_description.Set(ppszType, uSize);
        return JxSucceeded(res) ? res : Refuse("SetSocketType", res);
    });
}

} // namespace JxTech
