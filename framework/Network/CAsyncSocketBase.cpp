#include "Network/CAsyncSocketBase.h"

#include "Basic/JxAssert.h"
#include "Network/CAsyncSocketFactory.h"

namespace JxTech
{

CAsyncSocketBase::CAsyncSocketBase(IEComUnknown* pOuterIEComUnknown, const SKind& rstKind)
    : CManagedAsyncSocket(pOuterIEComUnknown, rstKind.m_pszClass, rstKind.m_rstNode, {&rstKind.m_pszType, 1}),
      m_rstKind(rstKind)
{
}

CAsyncSocketBase::~CAsyncSocketBase()
{
    CloseSystemSocket(ISocket::eABORTIVE);
}

JxResult CAsyncSocketBase::Activate(IEComUnknown* pServicingThread)
{
    return CEventDriven::Activate(pServicingThread);
}

JxResult CAsyncSocketBase::PostBind(const CSocketAddr* pLocalAddress)
{
    const CSocketAddr& rLocalAddress = pLocalAddress != nullptr ? *pLocalAddress : CSocketAddr::InetAnyAddress();
    return PostToThread([this, localAddress = rLocalAddress] { Bind(localAddress); });
}

void CAsyncSocketBase::Bind(const CSocketAddr& rLocalAddress)
{
    if (m_pSocket != nullptr || JxFailed(OpenSystemSocket(rLocalAddress.GetAddressFamily())))
    {
        NotifyError(Refuse("InternalBindA", resFE_INVALID_STATE));
        return;
    }

    JxResult res = resS_OK;
    if (CAsyncSocketFactory::IsAsyncSocketInList(this))
    {
        res = CAsyncSocketFactory::CallConfigurationMgr(this);
    }
    CSocketAddr effectiveAddress;
    if (JxSucceeded(res))
    {
        res = m_pSocket->Bind(&rLocalAddress, &effectiveAddress);
    }
    if (JxFailed(res))
    {
        NotifyError(res);
        return;
    }
    OnBound(effectiveAddress);
}

JxResult CAsyncSocketBase::OpenSystemSocket(CSocketAddr::EAddressFamily eFamily)
{
    SystemSocket pSocket = MakeSystemSocket();
    JxResult res = pSocket->Create(eFamily);
    if (JxSucceeded(res))
    {
        res = pSocket->SetBlocking(false);
    }
    if (JxSucceeded(res) && m_rstKind.m_bReuseAddress)
    {
        res = pSocket->SetReuseAddress(true);
    }
    if (JxSucceeded(res))
    {
        res = RegisterSocket(*pSocket);
    }
    if (JxSucceeded(res))
    {
        m_pSocket = std::move(pSocket);
        m_pendingOptions.Apply(*m_pSocket);
        m_pendingOptions.Clear();
    }
    return res;
}

JxResult CAsyncSocketBase::RegisterSocket(CSocket& rSocket)
{
    return m_pISocketService != nullptr ? m_pISocketService->RegisterSocket(rSocket.GetHandle(), this, nullptr)
                                        : resFE_INVALID_STATE;
}

JxResult CAsyncSocketBase::EnableEvents(unsigned uEvents)
{
    return m_pSocket != nullptr ? m_pISocketService->EnableEventsDetection(m_pSocket->GetHandle(), uEvents) : resS_OK;
}

JxResult CAsyncSocketBase::DisableEvents(unsigned uEvents)
{
    return m_pSocket != nullptr ? m_pISocketService->DisableEventsDetection(m_pSocket->GetHandle(), uEvents) : resS_OK;
}

JxResult CAsyncSocketBase::CloseA(unsigned uCloseMode)
{
    return PostToThread([this, uCloseMode] {
        const JxResult res = CloseSystemSocket(uCloseMode);
        OnClosed();
        if (JxFailed(res))
        {
            NotifyError(res);
        }
        NotifyClosed();
    });
}

JxResult CAsyncSocketBase::CloseSystemSocket(unsigned uCloseMode)
{
    if (m_pSocket == nullptr)
    {
        return resS_OK;
    }
    // A timer that outlives its connection would trouble the next one.
    m_pITimerService->DropAllTimers(this);
    const JxResult resUnregister = m_pISocketService->UnregisterSocket(m_pSocket->GetHandle(), nullptr);
    const JxResult resClose = m_pSocket->Close(uCloseMode);
    m_pSocket.reset();
    JX_ASSERT(JxSucceeded(resUnregister) && JxSucceeded(resClose));
    return JxFailed(resUnregister) ? resUnregister : resClose;
}

JxResult CAsyncSocketBase::GetHandle(int* pnHandle)
{
    return OnThread([&] {
        if (pnHandle == nullptr || m_pSocket == nullptr)
        {
            return Refuse("GetHandle", pnHandle == nullptr ? resFE_INVALID_ARGUMENT : resFE_INVALID_STATE);
        }
        *pnHandle = m_pSocket->GetHandle();
        return resS_OK;
    });
}

JxResult CAsyncSocketBase::GetLocalAddress(CSocketAddr* pLocalAddress)
{
    return OnThread([&] {
        if (pLocalAddress == nullptr)
        {
            return Refuse("GetLocalAddress", resFE_INVALID_ARGUMENT);
        }
        if (m_pSocket == nullptr || !m_pSocket->IsBound())
        {
            return Refuse("GetLocalAddress", resFE_INVALID_STATE);
        }
        return m_pSocket->GetLocalAddress(pLocalAddress);
    });
}

JxResult CAsyncSocketBase::GetServicingThreadIEcomUnknown(IEComUnknown** ppServicingThread)
{
    if (ppServicingThread == nullptr)
    {
        return Refuse("GetServicingThreadIEcomUnknownExit", resFE_INVALID_ARGUMENT);
    }
    *ppServicingThread = GetIEComUnknown();
    return *ppServicingThread != nullptr ? resS_OK : Refuse("GetServicingThreadIEcomUnknownExit", resFE_FAIL);
}

JxResult CAsyncSocketBase::GetSocketType(ISocket::ESocketType* peType)
{
    return OnThread([&] {
        if (peType == nullptr || m_pSocket == nullptr)
        {
            return Refuse("GetSocketType", peType == nullptr ? resFE_INVALID_ARGUMENT : resFE_INVALID_STATE);
        }
        return m_pSocket->GetSocketType(peType);
    });
}

JxResult CAsyncSocketBase::EraseAllUserInfo()
{
    return OnThread([&] {
        m_mapUserInfo.EraseAll();
        return resS_OK;
    });
}

JxResult CAsyncSocketBase::EraseUserInfo(const char* pszName)
{
    return OnThread([&] {
        if (pszName == nullptr)
        {
            return Refuse("EraseUserInfo", resFE_INVALID_ARGUMENT);
        }
        m_mapUserInfo.EraseElement(CString(pszName));
        return resS_OK;
    });
}

JxResult CAsyncSocketBase::GetUserInfo(const char* pszName, CBlob* pblobValue)
{
    return OnThread([&] {
        if (pszName == nullptr || pblobValue == nullptr)
        {
            return Refuse("GetUserInfo", resFE_INVALID_ARGUMENT);
        }
        const CBlob* pblobStored = m_mapUserInfo.FindPtr(CString(pszName));
        if (pblobStored == nullptr)
        {
            return Refuse("GetUserInfo", resFE_FAIL);
        }
        *pblobValue = *pblobStored;
        return resS_OK;
    });
}

JxResult CAsyncSocketBase::InsertUserInfo(const char* pszName, const CBlob* pblobValue)
{
    return OnThread([&]() -> JxResult {
        if (pszName == nullptr || pblobValue == nullptr)
        {
            return Refuse("InsertUserInfo", resFE_INVALID_ARGUMENT);
        }
        CBlob* pblobStored = m_mapUserInfo.FindPtr(CString(pszName));
        if (pblobStored != nullptr)
        {
            *pblobStored = *pblobValue;
            return resS_REPLACED;
        }
        return JxSucceeded(m_mapUserInfo.Insert(CString(pszName), *pblobValue)) ? resS_OK
                                                                                : Refuse("InsertUserInfo", resFE_FAIL);
    });
}

JxResult CAsyncSocketBase::SetOption(CRecordedOptions<CSocket>::Setter pfnSet, uint64_t uValue)
{
    return OnThread([&] {
        if (m_pSocket != nullptr)
        {
            return pfnSet(*m_pSocket, uValue);
        }
        m_pendingOptions.Record(pfnSet, uValue);
        return resS_OK;
    });
}

JxResult CAsyncSocketBase::Set8021QUserPriority(bool bEnable, uint8_t uPriority)
{
    constexpr unsigned uENABLED = 0x100;
    return SetOption(
        [](CSocket& rSocket, uint64_t u) {
            return rSocket.Set8021QUserPriority((u & uENABLED) != 0, static_cast<uint8_t>(u));
        },
        (bEnable ? uENABLED : 0) | uPriority);
}

} // namespace JxTech
