#pragma once

#include "ECom/IEComUnknown.h"
#include "Network/ISocket.h"

// The asynchronous sockets. Each lives on one servicing thread, never blocks, and calls its managers there.
//
// Operations that end in A only post their request and answer resS_OK; the outcome is a call to a manager. All
// others act before they return, from whatever thread they are called.
//
// Managers are not referenced and may be null. They get the user's opaque value first, and no call once the
// socket's last reference is gone.
namespace JxTech
{

class IAsyncSocketMgr
{
public:
    virtual void EvAsyncSocketMgrClosed(void* pOpaque) = 0; // One for each CloseA.
    virtual void EvAsyncSocketMgrClosedByPeer(void* pOpaque) = 0;
    // A bind or connect failed, or the connection is lost. The socket waits for CloseA.
    virtual void EvAsyncSocketMgrErrorDetected(void* pOpaque, JxResult res) = 0;

protected:
    ~IAsyncSocketMgr() = default;
};

// A readiness event comes once. The next ready-to-receive follows after a receive that answered 0 bytes, the
// next ready-to-send after a send that took less than it was given.
class IAsyncIoSocketMgr
{
public:
    virtual void EvAsyncIoSocketMgrReadyToRecv(void* pOpaque) = 0;
    virtual void EvAsyncIoSocketMgrReadyToSend(void* pOpaque) = 0;

protected:
    ~IAsyncIoSocketMgr() = default;
};

class IAsyncUnconnectedIoSocketMgr
{
public:
    virtual void EvAsyncUnconnectedIoSocketMgrReadyToRecv(void* pOpaque) = 0;
    virtual void EvAsyncUnconnectedIoSocketMgrReadyToSend(void* pOpaque) = 0;

protected:
    ~IAsyncUnconnectedIoSocketMgr() = default;
};

class IAsyncClientSocketMgr
{
public:
    // The address actually bound.
    virtual void EvAsyncClientSocketMgrBound(void* pOpaque, const CSocketAddr* pLocalAddress) = 0;
    virtual void EvAsyncClientSocketMgrConnected(void* pOpaque) = 0;

protected:
    ~IAsyncClientSocketMgr() = default;
};

class IAsyncIoSocket;

class IAsyncServerSocketMgr
{
public:
    virtual void EvAsyncServerSocketMgrBound(void* pOpaque, const CSocketAddr* pLocalAddress) = 0;
    // Who keeps the socket adds a reference; else it is gone, and its connection reset, after the call.
    virtual void EvAsyncServerSocketMgrConnectionAccepted(void* pOpaque, IAsyncIoSocket* pAcceptedSocket) = 0;
    virtual void EvAsyncServerSocketMgrAcceptFailed(void* pOpaque, JxResult res) = 0;
    // A connection waits; the answer is AcceptA.
    virtual void EvAsyncServerSocketMgrConnectionRequested(void* pOpaque) = 0;

protected:
    ~IAsyncServerSocketMgr() = default;
};

// What every asynchronous socket offers.
class IAsyncSocket : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncSocket"};

    // Once, first: joins the servicing thread, or starts one of its own when it is null. The factory does it.
    virtual JxResult Activate(IEComUnknown* pServicingThread) = 0;
    // An ISocket::ECloseMode. The socket may be bound again afterwards.
    virtual JxResult CloseA(unsigned uCloseMode) = 0;
    virtual JxResult GetHandle(int* pnHandle) = 0;
    virtual JxResult GetLocalAddress(CSocketAddr* pLocalAddress) = 0;
    virtual JxResult GetLocalInterfaceAddress(CSocketAddr* pLocalAddress) = 0;
    virtual JxResult GetOpaque(void** ppOpaque) = 0;
    // The caller receives a reference.
    virtual JxResult GetServicingThreadIEcomUnknown(IEComUnknown** ppServicingThread) = 0;
    virtual JxResult GetSocketType(ISocket::ESocketType* peType) = 0;
    virtual JxResult SetAsyncSocketMgr(IAsyncSocketMgr* pMgr) = 0;
    virtual JxResult SetOpaque(void* pOpaque) = 0;

    // The description that the factory made the socket from. It stands until the next SetSocketType.
    virtual const char* const* GetSocketType(unsigned* puSize) = 0;
    virtual JxResult SetSocketType(const char* const* ppszType, unsigned uSize) = 0;

    // Data that users attach to the socket by name.
    virtual JxResult EraseAllUserInfo() = 0;
    virtual JxResult EraseUserInfo(const char* pszName) = 0;
    virtual JxResult GetUserInfo(const char* pszName, CBlob* pblobValue) = 0;          // resFE_FAIL: no such name.
    virtual JxResult InsertUserInfo(const char* pszName, const CBlob* pblobValue) = 0; // resS_REPLACED: the name stood.

    static constexpr JxResult resS_REPLACED{0x00008402};

protected:
    ~IAsyncSocket() = default;
};

class IAsyncClientSocket : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncClientSocket"};

    // Null: any IPv4 address, any port.
    virtual JxResult BindA(const CSocketAddr* pLocalAddress) = 0;
    virtual JxResult ConnectA(const CSocketAddr* pPeerAddress) = 0;
    virtual JxResult SetAsyncClientSocketMgr(IAsyncClientSocketMgr* pMgr) = 0;

protected:
    ~IAsyncClientSocket() = default;
};

// Data of a connected socket. What would block succeeds with 0 bytes. The blob forms receive into the blob's
// capacity and set its size.
class IAsyncIoSocket : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncIoSocket"};

    virtual JxResult GetPeerAddress(CSocketAddr* pPeerAddress) = 0;
    virtual JxResult Recv(uint8_t* puData, unsigned uSize, unsigned* puReceived) = 0;
    JxResult Recv(CBlob* pblobData)
    {
        return RecvBlob(pblobData, [this](uint8_t* puData, unsigned uSize, unsigned* puReceived) {
            return Recv(puData, uSize, puReceived);
        });
    }
    virtual JxResult Send(const uint8_t* puData, unsigned uSize, unsigned* puSent) = 0;
    JxResult Send(const CBlob* pblobData, unsigned* puSent)
    {
        return pblobData == nullptr ? Send(nullptr, 0, puSent)
                                    : Send(pblobData->GetFirstIndexPtr(), pblobData->GetSize(), puSent);
    }
    virtual JxResult SetAsyncIoSocketMgr(IAsyncIoSocketMgr* pMgr) = 0;

protected:
    ~IAsyncIoSocket() = default;
};

// Datagrams of a bound socket without a peer.
class IAsyncUnconnectedIoSocket : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncUnconnectedIoSocket"};

    virtual JxResult RecvFrom(uint8_t* puData, unsigned uSize, unsigned* puReceived, CSocketAddr* pPeerAddress) = 0;
    JxResult RecvFrom(CBlob* pblobData, CSocketAddr* pPeerAddress)
    {
        return RecvBlob(pblobData, [&](uint8_t* puData, unsigned uSize, unsigned* puReceived) {
            return RecvFrom(puData, uSize, puReceived, pPeerAddress);
        });
    }
    virtual JxResult SendTo(const uint8_t* puData, unsigned uSize, unsigned* puSent,
                            const CSocketAddr* pPeerAddress) = 0;
    JxResult SendTo(const CBlob* pblobData, unsigned* puSent, const CSocketAddr* pPeerAddress)
    {
        return pblobData == nullptr ? SendTo(nullptr, 0, puSent, pPeerAddress)
                                    : SendTo(pblobData->GetFirstIndexPtr(), pblobData->GetSize(), puSent, pPeerAddress);
    }
    virtual JxResult SetAsyncUnconnectedIoSocketMgr(IAsyncUnconnectedIoSocketMgr* pMgr) = 0;

protected:
    ~IAsyncUnconnectedIoSocket() = default;
};

class IAsyncServerSocket : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncServerSocket"};

    // Accepts one connection; its socket lives on the given thread (null: on this socket's own).
    virtual JxResult AcceptA(IEComUnknown* pServicingThread) = 0;
    virtual JxResult BindA(const CSocketAddr* pLocalAddress) = 0;
    virtual JxResult Listen(unsigned uBacklog) = 0;
    // An option interface whose settings every socket receives that is accepted later.
    virtual JxResult QueryAcceptedOptionsIf(const SEComGuid& riid, void** ppInterface) = 0;
    virtual JxResult SetAsyncServerSocketMgr(IAsyncServerSocketMgr* pMgr) = 0;

protected:
    ~IAsyncServerSocket() = default;
};

} // namespace JxTech
