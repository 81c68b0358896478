#pragma once

#include "Kernel/CThread.h"
#include "Network/CSocketAddr.h"

#include <array>
#include <optional>
#include <span>

namespace JxTech
{

// Stands between the RADIUS library and the server for one exchange, on a thread of its own.
//
// The library believes every reply, whatever its authenticator. So it speaks to the gate, over loopback, and gets only
// the replies that the holder of the secret has made for this request.
class CRadiusGate
{
public:
    explicit CRadiusGate(const CString& rstrSecret);
    ~CRadiusGate();

    bool Open(const CSocketAddr& rServer);
    uint16_t GetLoopbackPort() const;
    CSocketAddr GetOwnAddress() const; // As the server sees it.
    bool HasDroppedReply() const { return m_bDropped; }

    // From any thread and at any time: the library gets a rejection instead of waiting any longer.
    void Cancel();

private:
    using CHeader = std::array<uint8_t, 20>; // Code, identifier, length, authenticator.

    void Wake() const;
    void Serve();
    void PassRequest();
    void PassReply();
    void Reject() const;
    bool IsAuthentic(std::span<const uint8_t> reply) const;
    std::array<uint8_t, 16> Sign(std::span<const uint8_t> reply) const;
    void SendToLibrary(std::span<const uint8_t> reply) const;

    const CString m_strSecret;
    const int m_nWake;
    int m_nServer = -1;
    int m_nLoopback = -1;
    CSocketAddr m_library;
    std::optional<CHeader> m_request;
    std::atomic<bool> m_bDropped{false};
    std::atomic<bool> m_bCancelled{false};
    std::atomic<bool> m_bClosing{false};
    std::optional<CThread> m_thread;
};

} // namespace JxTech
