#include "Radius/CRadiusGate.h"

#include "Crypto/CHash.h"

#include <algorithm>
#include <openssl/crypto.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr size_t uMAX_PACKET_SIZE = 4096;
constexpr size_t uHEADER_SIZE = 20;
constexpr size_t uIDENTIFIER_AT = 1;
constexpr size_t uAUTHENTICATOR_AT = 4;
constexpr uint8_t uACCESS_REJECT = 3;

int OpenSocket(const CSocketAddr& rAddress)
{
    return socket(rAddress.GetSockAddr()->sa_family, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
}

CSocketAddr GetLocalAddress(int nSocket)
{
    CSocketAddr address;
    socklen_t uLength = CSocketAddr::uSOCK_ADDR_CAPACITY;
    getsockname(nSocket, address.GetSockAddr(), &uLength);
    return address;
}

} // namespace

CRadiusGate::CRadiusGate(const CString& rstrSecret)
    : m_strSecret(rstrSecret), m_nWake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))
{
}

CRadiusGate::~CRadiusGate()
{
    m_bClosing = true;
    Wake();
    m_thread.reset();
    for (const int nDescriptor : {m_nWake, m_nServer, m_nLoopback})
    {
        if (nDescriptor >= 0)
        {
            close(nDescriptor);
        }
    }
}

bool CRadiusGate::Open(const CSocketAddr& rServer)
{
    const CSocketAddr loopback(CSocketAddr::eINET_LOOPBACK);
    m_nServer = OpenSocket(rServer);
    m_nLoopback = OpenSocket(loopback);
    const auto serve = [](void* pThis) -> void* {
        static_cast<CRadiusGate*>(pThis)->Serve();
        return nullptr;
    };
    return m_nWake >= 0 && connect(m_nServer, rServer.GetSockAddr(), rServer.GetSockAddrLength()) == 0 &&
           bind(m_nLoopback, loopback.GetSockAddr(), loopback.GetSockAddrLength()) == 0 &&
           JxSucceeded(m_thread.emplace().StartThread(serve, this, "RadiusGate", 0, CThread::eNORMAL));
}

uint16_t CRadiusGate::GetLoopbackPort() const
{
    return GetLocalAddress(m_nLoopback).GetPort();
}

CSocketAddr CRadiusGate::GetOwnAddress() const
{
    return GetLocalAddress(m_nServer);
}

void CRadiusGate::Cancel()
{
    m_bCancelled = true;
    Wake();
}

void CRadiusGate::Wake() const
{
    eventfd_write(m_nWake, 1);
}

void CRadiusGate::Serve()
{
    while (!m_bClosing)
    {
        pollfd astWatched[] = {{m_nLoopback, POLLIN, 0}, {m_nServer, POLLIN, 0}, {m_nWake, POLLIN, 0}};
        poll(astWatched, std::size(astWatched), -1);
        eventfd_t uCount;
        eventfd_read(m_nWake, &uCount);
        PassRequest();
        PassReply();
        if (m_bCancelled && m_request)
        {
            Reject();
        }
    }
}

void CRadiusGate::PassRequest()
{
    uint8_t auPacket[uMAX_PACKET_SIZE];
    CSocketAddr sender;
    socklen_t uLength = CSocketAddr::uSOCK_ADDR_CAPACITY;
    const ssize_t nSize = recvfrom(m_nLoopback, auPacket, sizeof auPacket, 0, sender.GetSockAddr(), &uLength);
    if (nSize < ssize_t{uHEADER_SIZE} || (m_request && !(sender == m_library)))
    {
        return;
    }
    m_library = sender;
    std::copy_n(auPacket, uHEADER_SIZE, m_request.emplace().begin());
    send(m_nServer, auPacket, nSize, 0);
}

void CRadiusGate::PassReply()
{
    uint8_t auPacket[uMAX_PACKET_SIZE];
    const ssize_t nSize = recv(m_nServer, auPacket, sizeof auPacket, 0);
    if (nSize < 0)
    {
        return;
    }
    const size_t uLength = nSize < ssize_t{uHEADER_SIZE} ? 0 : auPacket[2] << 8 | auPacket[3];
    if (uLength < uHEADER_SIZE || uLength > static_cast<size_t>(nSize) || !IsAuthentic({auPacket, uLength}))
    {
        m_bDropped = true;
        return;
    }
    SendToLibrary({auPacket, uLength});
}

void CRadiusGate::Reject() const
{
    CHeader reply{uACCESS_REJECT, (*m_request)[uIDENTIFIER_AT], 0, uHEADER_SIZE};
    std::ranges::copy(Sign(reply), reply.begin() + uAUTHENTICATOR_AT);
    SendToLibrary(reply);
}

bool CRadiusGate::IsAuthentic(std::span<const uint8_t> reply) const
{
    return m_request && reply[uIDENTIFIER_AT] == (*m_request)[uIDENTIFIER_AT] &&
           CRYPTO_memcmp(Sign(reply).data(), &reply[uAUTHENTICATOR_AT], uHEADER_SIZE - uAUTHENTICATOR_AT) == 0;
}

// RFC 2865, section 3.
std::array<uint8_t, 16> CRadiusGate::Sign(std::span<const uint8_t> reply) const
{
    CBlob blobSigned(reply.data(), static_cast<unsigned>(reply.size()));
    std::copy(m_request->begin() + uAUTHENTICATOR_AT, m_request->end(),
              blobSigned.GetFirstIndexPtr() + uAUTHENTICATOR_AT);
    blobSigned.Append(m_strSecret.View());

    std::array<uint8_t, 16> auDigest;
    CMd5 md5;
    if (JxFailed(md5.Begin()) || JxFailed(md5.Update(&blobSigned)) || JxFailed(md5.End(auDigest.data())))
    {
        // Whatever the reply says, this differs from it.
        std::ranges::transform(reply.subspan(uAUTHENTICATOR_AT, auDigest.size()), auDigest.begin(),
                               std::bit_not<uint8_t>());
    }
    return auDigest;
}

void CRadiusGate::SendToLibrary(std::span<const uint8_t> reply) const
{
    sendto(m_nLoopback, reply.data(), reply.size(), 0, m_library.GetSockAddr(), m_library.GetSockAddrLength());
}

} // namespace JxTech
