#pragma once

#include "ECom/IEComUnknown.h"

// Options of the asynchronous sockets. One that is set before the socket is bound takes effect at the bind.
namespace JxTech
{

class IAsyncSocketBufferSizeOptions : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncSocketBufferSizeOptions"};

    virtual JxResult SetReceiveBufferSize(unsigned uSize) = 0;
    virtual JxResult SetTransmitBufferSize(unsigned uSize) = 0;

protected:
    ~IAsyncSocketBufferSizeOptions() = default;
};

class IAsyncSocketQualityOfServiceOptions : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncSocketQualityOfServiceOptions"};

    virtual JxResult Set8021QUserPriority(bool bEnable, uint8_t uPriority) = 0;
    virtual JxResult SetTos(uint8_t uTos) = 0;                   // IPv4
    virtual JxResult SetTrafficClass(uint8_t uTrafficClass) = 0; // IPv6

protected:
    ~IAsyncSocketQualityOfServiceOptions() = default;
};

class IAsyncSocketUdpOptions : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncSocketUdpOptions"};

    virtual JxResult SetBroadcast(bool bEnable) = 0;

protected:
    ~IAsyncSocketUdpOptions() = default;
};

// A listening socket takes only the last of these for itself; the others reach the connections that it
// accepts through IAsyncServerSocket::QueryAcceptedOptionsIf.
class IAsyncSocketTcpOptions : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncSocketTcpOptions"};

    static constexpr uint64_t uNO_TIMEOUT = UINT64_MAX;

    virtual JxResult SetKeepAlive(bool bEnable) = 0;
    virtual JxResult SetNagle(bool bEnable) = 0;
    virtual void SetConnectTimeoutMs(uint64_t uTimeoutMs) = 0;
    virtual JxResult SetBackgroundVoipSocket(bool bEnable) = 0;

protected:
    ~IAsyncSocketTcpOptions() = default;
};

} // namespace JxTech
