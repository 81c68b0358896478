#pragma once

#include "Basic/CMutex.h"
#include "MediaTransport/CRtpPacket.h"
#include "MediaTransport/MediaClock.h"
#include "MediaTransport/MediaStatistics.h"
#include "Rtcp/IRtcpIntervalMgr.h"

#include <optional>

namespace JxTech
{

constexpr uint32_t ToRtpUnits(uint64_t uMs)
{
    return static_cast<uint32_t>(uMs * uRTP_UNITS_PER_MS);
}

// Counts what a session sends, and follows what it receives by RFC 3550: sequence (A.1), loss (A.3), jitter (A.8).
//
// Any thread may call it. Times are the up-time in ms.
class CRtpStatistics
{
public:
    // Where the stream that is sent stands.
    struct SPosition
    {
        uint16_t m_uSequence; // Of the last packet.
        uint32_t m_uTimestamp;
    };

    void ResetStatistics(uint64_t uNowMs);

    // Whether the packet counts: a stream must show two in a row first.
    bool ProcessIncomingRtpPacket(const CRtpPacket& rPacket, uint64_t uNowMs);
    void ProcessOutgoingRtpPacket(const CRtpPacket& rPacket, uint64_t uNowMs);

    // Nothing before the first packet.
    std::optional<SPosition> GetSentPosition(uint64_t uNowMs) const;
    // Of the sequence that runs. The latencies and the port are 0.
    CRtpConnectionStatistics GetStatistics(uint64_t uNowMs) const;
    // Of all sequences; duplicates make up for no loss, and a jump of the numbers is none.
    void GetMonitoredStatistics(CRtpMonitoredStatistics& rStatistics) const;
    // The fraction lost is that since the last call.
    IRtcpIntervalMgr::SRtcpInfo TakeRtcpInfo(uint64_t uNowMs);

private:
    struct SSent
    {
        uint32_t m_uPackets = 0;
        uint32_t m_uOctets = 0;
        uint32_t m_uSsrc = 0;
        uint16_t m_uSequence = 0;
        uint32_t m_uTimestampOffset = 0; // From the up-time.
    };

    // A run of numbers that follow each other, with gaps.
    struct SSequence
    {
        uint32_t GetExpected() const { return m_uCycles + m_uMax - m_uBase + 1; }
        int32_t GetLost() const { return m_uPackets == 0 ? 0 : static_cast<int32_t>(GetExpected() - m_uPackets); }

        uint16_t m_uBase = 0;
        uint16_t m_uMax = 0;
        uint32_t m_uCycles = 0;
        std::optional<uint16_t> m_uAfterJump{}; // With this number the sender has begun anew.
        uint32_t m_uPackets = 0;
        uint32_t m_uOctets = 0;
        uint32_t m_uExpectedPrior = 0;
        uint32_t m_uPacketsPrior = 0;
    };

    // In sixteenths of a timestamp unit.
    struct SJitter
    {
        uint32_t m_uNow = 0;
        uint32_t m_uMin = 0xFFFFFFFF;
        uint32_t m_uMax = 0;
        uint64_t m_uSum = 0;
        uint32_t m_uSamples = 0;
    };

    struct SReceived
    {
        std::optional<uint32_t> m_uTransit; // Of the last packet.
        uint32_t m_uSsrc = 0;
        unsigned m_uProbation = 2;
        SSequence m_stSequence;
        uint32_t m_uEarlierPackets = 0;
        uint32_t m_uEarlierOctets = 0;
        uint32_t m_uLostAdjustment = 0; // Signed.
        SJitter m_stJitter;
    };

    bool UpdateSequence(uint16_t uSequence);
    void StartSequence(uint16_t uSequence);
    void UpdateJitter(uint32_t uTransit);
    uint32_t GetTimestampRtp(uint64_t uNowMs) const;
    uint8_t GetFractionLost();

    CMutex m_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE};
    uint64_t m_uResetMs = 0;
    SSent m_stSent;
    SReceived m_stReceived;
};

} // namespace JxTech
