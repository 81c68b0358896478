/*
 * Records option settings as a function and one 64-bit value, and replays them on a socket that is
 * handed over later. The option setters end in Record, which stores under the mutex. SetTcpSocket
 * replays a copy and leaves the recording in place, so the same settings can go to further
 * sockets.
 */
#include "Network/CTcpSocketOptions.h"

#include "Basic/FrameworkTraceNodes.h"

namespace JxTech
{

JxResult CTcpSocketOptions::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<IAsyncSocketBufferSizeOptions, IAsyncSocketQualityOfServiceOptions, IAsyncSocketTcpOptions,
                   ITcpSocketOptionsConfigure>(this, riid, ppInterface)
               ? resS_OK
               : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
}

JxResult CTcpSocketOptions::Record(CRecordedOptions<IEComUnknown>::Setter pfnSet, uint64_t uValue)
{
    CMutexLock lock(m_mutex);
    m_options.Record(pfnSet, uValue);
    return resS_OK;
}

JxResult CTcpSocketOptions::SetTcpSocket(IEComUnknown* pSocket)
{
    if (pSocket == nullptr)
    {
        JxTrace2(nullptr, g_stFramework, "CTcpSocketOptions(%p)::SetTcpSocket() ERROR: (%x) \"%s\"",
                 static_cast<void*>(this), resFE_INVALID_ARGUMENT, JxResultGetMsgStr(resFE_INVALID_ARGUMENT));
        return resFE_INVALID_ARGUMENT;
    }
    // The settings may have to wait for the socket's thread, which may want this object.
    m_mutex.Lock();
    // A setting that another thread records after this copy does not reach this socket unless
    // SetTcpSocket is called again.
    const CRecordedOptions<IEComUnknown> options = m_options;
    m_mutex.Unlock();
    options.Apply(*pSocket);
    return resS_OK;
}

JxResult CTcpSocketOptions::Set8021QUserPriority(bool bEnable, uint8_t uPriority)
{
    // The recorded function gets a single number, so the switch travels in bit 8 above the
    // priority byte: true with 5 becomes 0x105 and unpacks to enabled and 5, while false with 5
    // stays 0x005.
    constexpr uint64_t uENABLED = 0x100;
    return Record(
        [](IEComUnknown& rSocket, uint64_t u) {
            return With<IAsyncSocketQualityOfServiceOptions>(rSocket, [&](auto& rOptions) {
                rOptions.Set8021QUserPriority((u & uENABLED) != 0, static_cast<uint8_t>(u));
            });
        },
        (bEnable ? uENABLED : 0) | uPriority);
}

JxResult InitializeCTcpSocketOptions()
{
    return RegisterECom(CLSID_CTcpSocketOptions, &CreateEComObject<CTcpSocketOptions>);
}

void FinalizeCTcpSocketOptions()
{
    UnregisterECom(CLSID_CTcpSocketOptions);
}

} // namespace JxTech
