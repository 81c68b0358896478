#include "RtpEngine/CRtpStatistics.h"

#include <algorithm>
#include <utility>

namespace JxTech
{

namespace
{

uint32_t JitterToMs(uint64_t uJitter)
{
    return static_cast<uint32_t>(uJitter / (16 * uRTP_UNITS_PER_MS));
}

} // namespace

void CRtpStatistics::ResetStatistics(uint64_t uNowMs)
{
    CMutexLock lock(m_mutex);
    m_uResetMs = uNowMs;
    m_stSent = {};
    m_stReceived = {};
}

void CRtpStatistics::ProcessOutgoingRtpPacket(const CRtpPacket& rPacket, uint64_t uNowMs)
{
    // The DSP's clock and the host's drift apart.
    constexpr uint32_t uPACKETS_PER_CALIBRATION = 4096;

    CMutexLock lock(m_mutex);
    m_stSent.m_uSsrc = rPacket.GetSsrc();
    m_stSent.m_uSequence = rPacket.GetSequence();
    m_stSent.m_uOctets += rPacket.GetPayloadSize();
    if (m_stSent.m_uPackets++ % uPACKETS_PER_CALIBRATION == 0)
    {
        m_stSent.m_uTimestampOffset = rPacket.GetTimestamp() - ToRtpUnits(uNowMs);
    }
}

bool CRtpStatistics::ProcessIncomingRtpPacket(const CRtpPacket& rPacket, uint64_t uNowMs)
{
    CMutexLock lock(m_mutex);
    SSequence& rstSequence = m_stReceived.m_stSequence;
    const uint32_t uTransit = ToRtpUnits(uNowMs) - rPacket.GetTimestamp();
    m_stReceived.m_uSsrc = rPacket.GetSsrc();
    if (!m_stReceived.m_uTransit)
    {
        m_stReceived.m_uTransit = uTransit;
        rstSequence.m_uMax = rPacket.GetSequence() - 1;
    }

    const bool bCounts = UpdateSequence(rPacket.GetSequence());
    if (bCounts)
    {
        ++rstSequence.m_uPackets;
        rstSequence.m_uOctets += rPacket.GetPayloadSize();
    }
    UpdateJitter(uTransit);
    return bCounts;
}

bool CRtpStatistics::UpdateSequence(uint16_t uSequence)
{
    constexpr uint16_t uMAX_DROPOUT = 3000;
    constexpr uint16_t uMAX_MISORDER = 100;
    constexpr int nMAX_LOSS = 100; // A wider gap is a jump.

    SSequence& rstSequence = m_stReceived.m_stSequence;
    const uint16_t uAhead = uSequence - rstSequence.m_uMax;
    if (m_stReceived.m_uProbation > 0)
    {
        m_stReceived.m_uProbation = uAhead == 1 ? m_stReceived.m_uProbation - 1 : 1;
        rstSequence.m_uMax = uSequence;
        if (m_stReceived.m_uProbation > 0)
        {
            return false;
        }
        StartSequence(uSequence);
    }
    else if (uAhead < uMAX_DROPOUT)
    {
        rstSequence.m_uCycles += uSequence < rstSequence.m_uMax ? 0x10000 : 0;
        const int nGap = uSequence - rstSequence.m_uMax - 1;
        m_stReceived.m_uLostAdjustment += nGap > nMAX_LOSS ? nGap : 0;
        rstSequence.m_uMax = uSequence;
    }
    else if (uAhead > 0x10000 - uMAX_MISORDER)
    {
        --m_stReceived.m_uLostAdjustment;
    }
    else if (uSequence == rstSequence.m_uAfterJump)
    {
        StartSequence(uSequence);
    }
    else
    {
        rstSequence.m_uAfterJump = uSequence + 1;
        return false;
    }
    return true;
}

void CRtpStatistics::StartSequence(uint16_t uSequence)
{
    SSequence& rstSequence = m_stReceived.m_stSequence;
    m_stReceived.m_uEarlierPackets += rstSequence.m_uPackets;
    m_stReceived.m_uEarlierOctets += rstSequence.m_uOctets;
    m_stReceived.m_uLostAdjustment -= rstSequence.GetLost();
    rstSequence = {.m_uBase = uSequence, .m_uMax = uSequence};
}

void CRtpStatistics::UpdateJitter(uint32_t uTransit)
{
    constexpr uint32_t uNEW_CLOCK = 1966080; // Four minutes: the timestamps have begun anew.

    const uint32_t uChange = uTransit - *std::exchange(m_stReceived.m_uTransit, uTransit);
    const uint32_t uDistance = std::min(uChange, -uChange);
    if (uDistance >= uNEW_CLOCK)
    {
        return;
    }
    SJitter& rstJitter = m_stReceived.m_stJitter;
    rstJitter.m_uNow += uDistance - (rstJitter.m_uNow + 8) / 16;
    if (m_stReceived.m_stSequence.m_uPackets >= 2)
    {
        ++rstJitter.m_uSamples;
        rstJitter.m_uMin = std::min(rstJitter.m_uMin, rstJitter.m_uNow);
        rstJitter.m_uMax = std::max(rstJitter.m_uMax, rstJitter.m_uNow);
        rstJitter.m_uSum += rstJitter.m_uNow;
    }
}

uint32_t CRtpStatistics::GetTimestampRtp(uint64_t uNowMs) const
{
    return ToRtpUnits(uNowMs) + m_stSent.m_uTimestampOffset;
}

uint8_t CRtpStatistics::GetFractionLost()
{
    SSequence& rstSequence = m_stReceived.m_stSequence;
    const uint32_t uExpected = rstSequence.GetExpected() - rstSequence.m_uExpectedPrior;
    const uint32_t uReceived = rstSequence.m_uPackets - rstSequence.m_uPacketsPrior;
    rstSequence.m_uExpectedPrior = rstSequence.GetExpected();
    rstSequence.m_uPacketsPrior = rstSequence.m_uPackets;
    return uExpected > uReceived ? static_cast<uint8_t>((uint64_t{uExpected - uReceived} << 8) / uExpected) : 0;
}

std::optional<CRtpStatistics::SPosition> CRtpStatistics::GetSentPosition(uint64_t uNowMs) const
{
    CMutexLock lock(m_mutex);
    if (m_stSent.m_uPackets == 0)
    {
        return std::nullopt;
    }
    return SPosition{m_stSent.m_uSequence, GetTimestampRtp(uNowMs)};
}

CRtpConnectionStatistics CRtpStatistics::GetStatistics(uint64_t uNowMs) const
{
    CMutexLock lock(m_mutex);
    const SSequence& rstSequence = m_stReceived.m_stSequence;
    const SJitter& rstJitter = m_stReceived.m_stJitter;
    const bool bSamples = rstJitter.m_uSamples > 0;
    return {.m_uPacketsSent = m_stSent.m_uPackets,
            .m_uOctetsSent = m_stSent.m_uOctets,
            .m_uPacketsReceived = rstSequence.m_uPackets,
            .m_uOctetsReceived = rstSequence.m_uOctets,
            .m_nPacketsLost = rstSequence.GetLost(),
            .m_uPacketsExpected = rstSequence.GetExpected(),
            .m_uJitter = JitterToMs(rstJitter.m_uNow),
            .m_uJitterSum = JitterToMs(rstJitter.m_uSum),
            .m_uJitterMin = JitterToMs(bSamples ? rstJitter.m_uMin : rstJitter.m_uNow),
            .m_uJitterMax = JitterToMs(bSamples ? rstJitter.m_uMax : rstJitter.m_uNow),
            .m_uJitterAverage = JitterToMs(bSamples ? rstJitter.m_uSum / rstJitter.m_uSamples : rstJitter.m_uNow),
            .m_uDuration = static_cast<uint32_t>(uNowMs - m_uResetMs),
            .m_uSsrc = m_stSent.m_uSsrc};
}

void CRtpStatistics::GetMonitoredStatistics(CRtpMonitoredStatistics& rStatistics) const
{
    CMutexLock lock(m_mutex);
    const CRtpConnectionStatistics now = GetStatistics(m_uResetMs);
    rStatistics.m_uOctetsSent = now.m_uOctetsSent;
    rStatistics.m_uOctetsReceived = uint64_t{now.m_uOctetsReceived} + m_stReceived.m_uEarlierOctets;
    rStatistics.m_uPacketsSent = now.m_uPacketsSent;
    rStatistics.m_uPacketsReceived = uint64_t{now.m_uPacketsReceived} + m_stReceived.m_uEarlierPackets;
    // A packet that came twice in a row must not make a loss of four billion.
    rStatistics.m_uPacketsLost = std::max(static_cast<int32_t>(now.m_nPacketsLost - m_stReceived.m_uLostAdjustment), 0);
    rStatistics.m_uJitterSum = now.m_uJitterSum;
    rStatistics.m_uJitterMin = now.m_uJitterMin;
    rStatistics.m_uJitterMax = now.m_uJitterMax;
}

IRtcpIntervalMgr::SRtcpInfo CRtpStatistics::TakeRtcpInfo(uint64_t uNowMs)
{
    CMutexLock lock(m_mutex);
    const CRtpConnectionStatistics now = GetStatistics(uNowMs);
    return {.m_uPacketsSent = now.m_uPacketsSent,
            .m_uOctetsSent = now.m_uOctetsSent,
            .m_uPacketsReceived = now.m_uPacketsReceived,
            .m_uOctetsReceived = now.m_uOctetsReceived,
            .m_uRemoteSsrc = m_stReceived.m_uSsrc,
            .m_uLocalSsrc = now.m_uSsrc,
            .m_uUpTimeMs = uNowMs,
            .m_uRtpTimestamp = GetTimestampRtp(uNowMs),
            .m_uFractionLost = GetFractionLost(),
            .m_nPacketsLost = now.m_nPacketsLost,
            .m_uExtendedHighestSeq = m_stReceived.m_stSequence.m_uCycles + m_stReceived.m_stSequence.m_uMax,
            .m_uJitterMs = now.m_uJitter,
            .m_uAverageJitterMs = now.m_uJitterAverage};
}

} // namespace JxTech
