#pragma once

#include "Cap/CBlob.h"
#include "Network/CSocketAddr.h"

namespace JxTech
{

inline constexpr JxResult resFE_TAVIKFW_NET_SOCK_WOULDBLOCK{0x80008400};
inline constexpr JxResult resFE_TAVIKFW_NET_SOCK_CONNREFUSED{0x80008401};
inline constexpr JxResult resFE_TAVIKFW_NET_SOCK_HOST_UNREACHABLE{0x80008402};
inline constexpr JxResult resFE_TAVIKFW_NET_SOCK_RESOURCES{0x80008403};
inline constexpr JxResult resFE_TAVIKFW_NET_SOCK_INITIALIZE{0x80008404};
inline constexpr JxResult resFE_TAVIKFW_NET_SOCK_ADDRESSNOTACCESSIBLE{0x80008405};
inline constexpr JxResult resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST{0x80008406};
inline constexpr JxResult resFE_TAVIKFW_NET_SOCK_MSGSIZE{0x80008407};
inline constexpr JxResult resFE_TAVIKFW_NET_SOCK_UNHANDLED{0x80008408};
inline constexpr JxResult resFE_TAVIKFW_NET_SOCK_NOPROTOOPT{0x80008409};
inline constexpr JxResult resFE_TAVIKFW_NET_SOCK_CLOSED{0x8000840A};

// What every synchronous socket offers. One thread at a time uses a socket.
class ISocket
{
public:
    enum ESocketType : uint32_t
    {
        eSTREAM = 0,
        eDATAGRAM = 1
    };

    // How a connection ends: in order, or by a reset. Other sockets ignore it.
    enum ECloseMode : uint32_t
    {
        eGRACEFUL = 0,
        eABORTIVE = 1
    };

    // Null: any address, any port. pEffective (may be null) receives the address actually bound.
    virtual JxResult Bind(const CSocketAddr* pLocalAddress, CSocketAddr* pEffective = nullptr) = 0;
    // Back to the state after construction; the socket may be created again.
    virtual JxResult Close(unsigned uCloseMode = eGRACEFUL) = 0;
    virtual JxResult GetLocalAddress(CSocketAddr* pLocalAddress) = 0;
    // Fails, with eINET, before the socket is created.
    virtual JxResult GetAddressFamily(CSocketAddr::EAddressFamily* peFamily) = 0;
    virtual JxResult GetSocketType(ESocketType* peType) = 0;
    // Closes and deletes the socket, which was made by new.
    virtual void Release() = 0;
    virtual JxResult Set8021QUserPriority(bool bEnable, uint8_t uPriority) = 0;
    virtual JxResult SetTos(uint8_t uTos) = 0;

protected:
    ~ISocket() = default;
};

// Lets a socket's Recv write into the blob's capacity, and sets the size. A null blob is refused like a null buffer.
template <typename TRecv>
JxResult RecvBlob(CBlob* pblobData, const TRecv& recv)
{
    unsigned uReceived = 0;
    if (pblobData == nullptr)
    {
        return recv(nullptr, 0, &uReceived);
    }
    const JxResult res = recv(pblobData->GetFirstIndexPtr(), pblobData->GetCapacity(), &uReceived);
    return JxSucceeded(res) ? pblobData->Resize(uReceived) : res;
}

// A socket that carries data.
//
// The blob forms receive into the blob's capacity and set its size. A non-blocking socket answers
// resFE_TAVIKFW_NET_SOCK_WOULDBLOCK when it has nothing to receive or no room to send.
class IIoSocket : public virtual ISocket
{
public:
    virtual JxResult Connect(const CSocketAddr* pPeerAddress) = 0;
    virtual JxResult GetPeerAddress(CSocketAddr* pPeerAddress) = 0;

    virtual JxResult Recv(uint8_t* puData, unsigned uSize, unsigned* puSize) = 0;
    virtual JxResult RecvFrom(uint8_t* puData, unsigned uSize, unsigned* puSize, CSocketAddr* pPeerAddress) = 0;
    virtual JxResult Send(const uint8_t* puData, unsigned uSize, unsigned* puSizeSent) = 0;
    virtual JxResult SendTo(const uint8_t* puData, unsigned uSize, unsigned* puSizeSent,
                            const CSocketAddr* pPeerAddress) = 0;

    virtual JxResult Recv(CBlob* pblobData) = 0;
    virtual JxResult RecvFrom(CBlob* pblobData, CSocketAddr* pPeerAddress) = 0;
    virtual JxResult Send(const CBlob* pblobData, unsigned* puSizeSent) = 0;
    virtual JxResult SendTo(const CBlob* pblobData, unsigned* puSizeSent, const CSocketAddr* pPeerAddress) = 0;

protected:
    ~IIoSocket() = default;
};

// A socket that waits for connections.
class IServerSocket : public virtual ISocket
{
public:
    virtual JxResult Listen(int nBacklog) = 0;
    // The caller owns the accepted socket; null on failure.
    virtual JxResult Accept(IIoSocket** ppAccepted) = 0;

protected:
    ~IServerSocket() = default;
};

} // namespace JxTech
