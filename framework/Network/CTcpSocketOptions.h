/*
 * Declares an object that takes the same option calls as an asynchronous TCP socket but only
 * stores them, until SetTcpSocket makes them on a real one. Each one-value option goes through the
 * Record template, which pairs the value with a function that asks the socket for the matching
 * interface and calls the same setter there. Recording and replaying share one list behind one
 * mutex.
 */
#pragma once

#include "Basic/CMutex.h"
#include "ECom/CEComPtr.h"
#include "ECom/CEComUnknown.h"
#include "Network/CRecordedOptions.h"
#include "Network/IAsyncSocketOptions.h"

namespace JxTech
{

inline constexpr SEComGuid CLSID_CTcpSocketOptions{"CTcpSocketOptions"};

class ITcpSocketOptionsConfigure : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ITcpSocketOptionsConfigure"};

    // Makes on the socket every setting that was recorded and that the socket has; whether it takes them is
    // not told.
    virtual JxResult SetTcpSocket(IEComUnknown* pSocket) = 0;

protected:
    // Protected, so nobody can delete the object through this interface; its life ends by its
    // references.
    ~ITcpSocketOptionsConfigure() = default;
};

// Records the options of TCP sockets that do not exist yet. Any thread may call it.
class CTcpSocketOptions final : public CEComDelegatingUnknown,
                                public IAsyncSocketBufferSizeOptions,
                                public IAsyncSocketQualityOfServiceOptions,
                                public IAsyncSocketTcpOptions,
                                public ITcpSocketOptionsConfigure
{
public:
    explicit CTcpSocketOptions(IEComUnknown* pOuterIEComUnknown) : CEComDelegatingUnknown(pOuterIEComUnknown) {}

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    JxResult SetReceiveBufferSize(unsigned uSize) override
    {
        return Record<&IAsyncSocketBufferSizeOptions::SetReceiveBufferSize>(uSize);
    }
    JxResult SetTransmitBufferSize(unsigned uSize) override
    {
        return Record<&IAsyncSocketBufferSizeOptions::SetTransmitBufferSize>(uSize);
    }
    JxResult Set8021QUserPriority(bool bEnable, uint8_t uPriority) override;
    JxResult SetTos(uint8_t uTos) override { return Record<&IAsyncSocketQualityOfServiceOptions::SetTos>(uTos); }
    JxResult SetTrafficClass(uint8_t uTrafficClass) override
    {
        return Record<&IAsyncSocketQualityOfServiceOptions::SetTrafficClass>(uTrafficClass);
    }
    JxResult SetKeepAlive(bool bEnable) override { return Record<&IAsyncSocketTcpOptions::SetKeepAlive>(bEnable); }
    JxResult SetNagle(bool bEnable) override { return Record<&IAsyncSocketTcpOptions::SetNagle>(bEnable); }
    // The interface returns nothing here, so the result of Record is dropped. Nothing is lost by
    // that, as recording answers resS_OK in every case.
    void SetConnectTimeoutMs(uint64_t uTimeoutMs) override
    {
        Record<&IAsyncSocketTcpOptions::SetConnectTimeoutMs>(uTimeoutMs);
    }
    JxResult SetBackgroundVoipSocket(bool bEnable) override
    {
        return Record<&IAsyncSocketTcpOptions::SetBackgroundVoipSocket>(bEnable);
    }

    JxResult SetTcpSocket(IEComUnknown* pSocket) override;

private:
    // A socket without the interface is left as it is.
    template <typename TOptions, typename TCall>
    static JxResult With(IEComUnknown& rSocket, const TCall& call)
    {
        // Holds the queried interface for the length of the call. The result tells only whether
        // the socket has the interface; what the setter itself answered is not passed on.
        CEComPtr<TOptions> pOptions;
        const JxResult res = pOptions.QueryFrom(&rSocket);
        if (JxSucceeded(res))
        {
            call(*pOptions);
        }
        return res;
    }
    // Deduces the interface to query from the type of the member pointer, so an option cannot be
    // paired with the wrong interface. TResult also covers setters that return void.
    template <typename TOptions, typename TResult, typename TValue>
    static JxResult CallOptionSetter(IEComUnknown& rSocket, TResult (TOptions::*pfnSet)(TValue), uint64_t uValue)
    {
        return With<TOptions>(rSocket, [&](TOptions& rOptions) { CallSetter(rOptions, pfnSet, uValue); });
    }
    // The setter is a template argument and not a parameter, so the lambda needs no capture and
    // the value is all that has to be stored beside it.
    template <auto pfnSET>
    JxResult Record(uint64_t uValue)
    {
        return Record([](IEComUnknown& rSocket, uint64_t u) { return CallOptionSetter(rSocket, pfnSET, u); }, uValue);
    }
    JxResult Record(CRecordedOptions<IEComUnknown>::Setter pfnSet, uint64_t uValue);

    // Guards m_options. It is not held while settings are made on a socket.
    CMutex m_mutex;
    CRecordedOptions<IEComUnknown> m_options;
};

JxResult InitializeCTcpSocketOptions();
void FinalizeCTcpSocketOptions();

} // namespace JxTech
