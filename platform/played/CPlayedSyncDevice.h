#pragma once

#include "platform/Device.h"

#include <atomic>
#include <string>

namespace JxTech
{

// The device that exchanges timestamps with other units, played by whoever listens on a socket (SOCK_SEQPACKET) at its
// path: each command is a message to him, each message of 16 bytes from him an event. Without him it does not open.
class CPlayedSyncDevice final : public IPlayedDevice
{
public:
    explicit CPlayedSyncDevice(std::string strPath) : m_strPath(std::move(strPath)) {}

private:
    std::optional<int> Open(int nFlags) override;
    std::optional<ssize_t> Write(const void* pData, size_t uSize) override;
    std::optional<int> Control(unsigned long uRequest, void* pArgument) override;

    const std::string m_strPath;
    std::atomic<int> m_nFd = -1; // It has one user at a time, who owns this: the listener sees him close it.
};

} // namespace JxTech
