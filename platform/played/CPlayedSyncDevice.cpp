/*
 * Plays a device over a packet socket: a write sends one message to the listener, and the one
 * control request it knows takes one message back as an event.
 */
#include "platform/played/CPlayedSyncDevice.h"

#include "platform/played/CPacketSocket.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/socket.h>

namespace JxTech
{

namespace
{

constexpr unsigned long uREQUEST_EVENT = 1;
constexpr ssize_t nEVENT_SIZE = 16;

} // namespace

std::optional<int> CPlayedSyncDevice::Open(int)
{
    m_nFd = fcntl(CPacketSocket::Connect(m_strPath).GetDescriptor(), F_DUPFD_CLOEXEC, 0);
    return m_nFd < 0 ? -ENODEV : m_nFd.load();
}

std::optional<ssize_t> CPlayedSyncDevice::Write(const void* pData, size_t uSize)
{
    const ssize_t nSent = send(m_nFd, pData, uSize, MSG_NOSIGNAL);
    return nSent < 0 ? -errno : nSent;
}

std::optional<int> CPlayedSyncDevice::Control(unsigned long uRequest, void* pArgument)
{
    if (uRequest != uREQUEST_EVENT)
    {
        return -ENOTTY;
    }
    // With MSG_TRUNC recv returns a message's true length, so one of 20 bytes gives 20 and -EAGAIN
    // instead of passing for 16.
    const ssize_t nSize = recv(m_nFd, pArgument, nEVENT_SIZE, MSG_TRUNC);
    if (nSize <= 0)
    {
        return nSize < 0 ? -errno : -ENODEV;
    }
    return nSize == nEVENT_SIZE ? 1 : -EAGAIN;
}

} // namespace JxTech
