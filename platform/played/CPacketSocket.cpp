#include "platform/played/CPacketSocket.h"

#include "platform/Root.h"

#include <cerrno>
#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

// The path of a board may be longer than an address, so the address names its folder by a descriptor.
template <class ATTACH>
CPacketSocket OpenAt(const std::string& rstrPath, ATTACH attach)
{
    const size_t uSlash = rstrPath.rfind('/');
    const int nFolder = open(RootedPath(rstrPath.substr(0, uSlash)).c_str(), O_PATH | O_CLOEXEC);
    sockaddr_un stAddress{.sun_family = AF_UNIX, .sun_path = {}};
    snprintf(stAddress.sun_path, sizeof stAddress.sun_path, "/proc/self/fd/%d/%s", nFolder,
             rstrPath.c_str() + uSlash + 1);

    CPacketSocket packetSocket(socket(AF_UNIX, SOCK_SEQPACKET | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    const bool bAttached = attach(packetSocket.GetDescriptor(), stAddress);
    close(nFolder);
    return bAttached ? std::move(packetSocket) : CPacketSocket();
}

} // namespace

CPacketSocket& CPacketSocket::operator=(CPacketSocket other) noexcept
{
    std::swap(m_nFd, other.m_nFd);
    return *this;
}

CPacketSocket::~CPacketSocket()
{
    if (IsOpen())
    {
        close(m_nFd);
    }
}

CPacketSocket CPacketSocket::Listen(const std::string& rstrPath)
{
    return OpenAt(rstrPath, [](int nFd, const sockaddr_un& rstAddress) {
        unlink(rstAddress.sun_path);
        return bind(nFd, reinterpret_cast<const sockaddr*>(&rstAddress), sizeof rstAddress) == 0 &&
               listen(nFd, SOMAXCONN) == 0;
    });
}

CPacketSocket CPacketSocket::Connect(const std::string& rstrPath)
{
    return OpenAt(rstrPath, [](int nFd, const sockaddr_un& rstAddress) {
        return connect(nFd, reinterpret_cast<const sockaddr*>(&rstAddress), sizeof rstAddress) == 0;
    });
}

CPacketSocket CPacketSocket::Accept() const
{
    return CPacketSocket(accept4(m_nFd, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
}

bool CPacketSocket::Send(std::span<const uint8_t> message) const
{
    return send(m_nFd, message.data(), message.size(), MSG_NOSIGNAL) >= 0;
}

std::optional<size_t> CPacketSocket::Receive(std::span<uint8_t> buffer)
{
    if (!IsOpen())
    {
        return std::nullopt;
    }
    ssize_t nSize = recv(m_nFd, buffer.data(), buffer.size(), MSG_TRUNC);
    if (nSize < 0 && errno == ECONNRESET) // The peer has left something unread; its own last words are still here.
    {
        nSize = recv(m_nFd, buffer.data(), buffer.size(), MSG_TRUNC);
    }
    if (nSize < 0 && (errno == EAGAIN || errno == EINTR))
    {
        return std::nullopt;
    }

    // An empty message reads like the end.
    pollfd stEnd{m_nFd, POLLRDHUP, 0};
    if (nSize > 0 || (nSize == 0 && poll(&stEnd, 1, 0) == 0))
    {
        return nSize;
    }
    *this = CPacketSocket();
    return std::nullopt;
}

} // namespace JxTech
