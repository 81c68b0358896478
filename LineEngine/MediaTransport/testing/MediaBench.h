#pragma once

#include "Basic/JxAssert.h"
#include "Kernel/CTimer.h"
#include "MediaTransport/CRtpPacketPool.h"
#include "MediaTransport/IMediaPollThread.h"
#include "Network/CUdpSocket.h"

#include <algorithm>
#include <optional>
#include <poll.h>
#include <vector>

// What the tests and benchmarks of the media transport stand on.
namespace JxTech
{

using Bytes = std::vector<uint8_t>;

inline constexpr int nPATIENCE_MS = 30000;

// A process has one pool, which never shrinks, so all ask for the same.
inline constexpr unsigned uTEST_CHANNELS = 10;
inline constexpr unsigned uTEST_PACKETS = 25 * uTEST_CHANNELS;

inline std::unique_ptr<CRtpPacket> MakePacket(uint8_t uPayloadType, uint16_t uSequence, uint32_t uTimestamp,
                                              std::span<const uint8_t> payload, uint32_t uSsrc = 0x55AA55AA)
{
    CRtpPacketPool::Instance()->Initialize(uTEST_PACKETS);
    std::unique_ptr<CRtpPacket> pPacket = CRtpPacket::Allocate();
    pPacket->WriteHeader(uPayloadType, uSequence, uTimestamp, uSsrc);
    pPacket->Append(payload);
    return pPacket;
}

inline std::unique_ptr<CRtpPacket> ToPacket(std::span<const uint8_t> datagram)
{
    std::unique_ptr<CRtpPacket> pPacket = MakePacket(0, 0, 0, {});
    pPacket->Assign(datagram);
    return pPacket;
}

inline Bytes ToBytes(std::span<const uint8_t> bytes)
{
    return {bytes.begin(), bytes.end()};
}

inline CSocketAddr Loopback(uint16_t uPort, CSocketAddr::EStandardAddress eAddress = CSocketAddr::eINET_LOOPBACK)
{
    return CSocketAddr(eAddress, uPort);
}

// A UDP socket on the loopback.
class CUdpPeer
{
public:
    explicit CUdpPeer(const CSocketAddr& rAddress = Loopback(0))
    {
        m_socket.Create(rAddress.GetAddressFamily());
        m_socket.Bind(&rAddress, &m_address);
    }

    bool IsBound() const { return m_socket.IsBound(); }
    const CSocketAddr& GetAddress() const { return m_address; }
    uint16_t GetPort() const { return m_address.GetPort(); }

    void Send(uint16_t uPort, std::span<const uint8_t> datagram)
    {
        CSocketAddr to = m_address;
        to.SetPort(uPort);
        Send(to, datagram);
    }

    void Send(const CSocketAddr& rTo, std::span<const uint8_t> datagram)
    {
        unsigned uSent = 0;
        m_socket.SendTo(datagram.data(), static_cast<unsigned>(datagram.size()), &uSent, &rTo);
    }

    bool HasDatagram(int nWaitMs = 0) const
    {
        pollfd stWatched{m_socket.GetHandle(), POLLIN, 0};
        return poll(&stWatched, 1, nWaitMs) == 1;
    }

    // Empty when nothing comes.
    Bytes Receive()
    {
        uint8_t auBuffer[0x4000];
        unsigned uSize = 0;
        if (HasDatagram(nPATIENCE_MS))
        {
            m_socket.RecvFrom(auBuffer, sizeof auBuffer, &uSize, &m_sender);
        }
        return {auBuffer, auBuffer + uSize};
    }

    CSocketAddr m_sender;

private:
    CUdpSocket m_socket;
    CSocketAddr m_address;
};

// Two ports that follow each other.
struct SRtpPeer
{
    explicit SRtpPeer(CSocketAddr::EStandardAddress eAddress = CSocketAddr::eINET_LOOPBACK)
    {
        do
        {
            m_rtp.emplace(Loopback(0, eAddress));
            m_rtcp.emplace(Loopback(m_rtp->GetPort() + 1, eAddress));
        }
        while (m_rtp->IsBound() && !m_rtcp->IsBound());
    }

    std::optional<CUdpPeer> m_rtp;
    std::optional<CUdpPeer> m_rtcp;
};

// The DSP poll thread, with the caller as its clock.
class CHandTick final : public IMediaPollThread
{
public:
    void SetOptimizationCallbacks(Callback pfnPoll, Callback pfnEnter, Callback pfnLeave, void* pContext) override
    {
        m_stCallbacks = {pfnPoll, pfnEnter, pfnLeave, pContext};
    }
    void ResetOptimizationCallbacks() override { m_stCallbacks = {}; }
    bool HasCallbacks() const { return m_stCallbacks.m_pfnPoll != nullptr; }

    // The function stands for the poll of the DSPs.
    template <typename TFunction>
    void Tick(TFunction function) const
    {
        m_stCallbacks.m_pfnEnter(m_stCallbacks.m_pContext);
        m_stCallbacks.m_pfnPoll(m_stCallbacks.m_pContext);
        function();
        m_stCallbacks.m_pfnLeave(m_stCallbacks.m_pContext);
    }

    void Tick() const
    {
        Tick([] {});
    }

    template <typename TCondition>
    bool TickUntil(TCondition condition) const
    {
        const uint64_t uEndMs = CTimer::GetSystemUpTimeMs() + nPATIENCE_MS;
        while (!condition() && CTimer::GetSystemUpTimeMs() < uEndMs)
        {
            Tick();
        }
        return condition();
    }

private:
    struct
    {
        Callback m_pfnPoll;
        Callback m_pfnEnter;
        Callback m_pfnLeave;
        void* m_pContext;
    } m_stCallbacks{};
};

// Counts the failed assertions in place of their traces.
class CAssertionCount
{
public:
    CAssertionCount()
    {
        const SAssertFailHandler stHandler{[](void* pThis, const char*, int, const char*, const char*, unsigned) {
                                               ++static_cast<CAssertionCount*>(pThis)->m_uCount;
                                           },
                                           this};
        m_stFormer = JxAssertSetFailHandler(&stHandler);
    }
    ~CAssertionCount() { JxAssertSetFailHandler(&m_stFormer); }

    // Since the last call.
    unsigned Take() { return m_uCount.exchange(0); }

private:
    SAssertFailHandler m_stFormer;
    std::atomic<unsigned> m_uCount = 0;
};

} // namespace JxTech
