#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>

namespace JxTech
{

// A Unix socket that keeps the bounds of its messages and never waits.
class CPacketSocket
{
public:
    explicit CPacketSocket(int nFd = -1) : m_nFd(nFd) {}
    CPacketSocket(CPacketSocket&& rOther) noexcept : m_nFd(std::exchange(rOther.m_nFd, -1)) {}
    CPacketSocket& operator=(CPacketSocket other) noexcept;
    ~CPacketSocket();

    // Both take the plain path, and answer a closed socket when they fail. Listen replaces what has that name.
    static CPacketSocket Listen(const std::string& rstrPath);
    static CPacketSocket Connect(const std::string& rstrPath);
    CPacketSocket Accept() const;

    bool IsOpen() const { return m_nFd >= 0; }
    int GetDescriptor() const { return m_nFd; }

    bool Send(std::span<const uint8_t> message) const;

    // The size of the next message, also when only a part of it fits. Nothing when none waits; and when none ever will,
    // the socket closes.
    std::optional<size_t> Receive(std::span<uint8_t> buffer);

private:
    int m_nFd;
};

} // namespace JxTech
