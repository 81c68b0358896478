#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// The figures of one connection. Times are in ms, and octets those of the payloads.
class CRtpConnectionStatistics
{
public:
    uint32_t m_uPacketsSent = 0;
    uint32_t m_uOctetsSent = 0;
    uint32_t m_uPacketsReceived = 0;
    uint32_t m_uOctetsReceived = 0;
    int32_t m_nPacketsLost = 0; // Below zero when packets came twice.
    uint32_t m_uPacketsExpected = 0;
    uint32_t m_uJitter = 0;
    uint32_t m_uJitterSum = 0;
    uint32_t m_uJitterMin = 0;
    uint32_t m_uJitterMax = 0;
    uint32_t m_uJitterAverage = 0;
    uint32_t m_uLatency = 0;
    uint32_t m_uLatencyMin = 0;
    uint32_t m_uLatencyMax = 0;
    uint32_t m_uLatencyAverage = 0;
    uint32_t m_uDuration = 0;
    uint32_t m_uSsrc = 0;
    uint32_t m_uLastRemoteSrcUdpPort = 0;
};

// Figures that can be added up over connections and periods. Times are in ms.
class CRtpMonitoredStatistics
{
public:
    static constexpr uint32_t uNO_MINIMUM = 0xFFFFFFFF;

    void Reset() { *this = {}; }
    void ResetMinMax();

    // 0 while there is none.
    uint32_t GetJitterMin() const { return m_uJitterMin == uNO_MINIMUM ? 0 : m_uJitterMin; }
    uint32_t GetLatencyMin() const { return m_uLatencyMin == uNO_MINIMUM ? 0 : m_uLatencyMin; }

    // Both take the extremes of their two records, and leave the texts alone.
    void Summarize(const CRtpMonitoredStatistics& rOther);
    void SetDifferential(const CRtpMonitoredStatistics& rCurrent, const CRtpMonitoredStatistics& rPrevious);

    uint64_t m_uOctetsSent = 0;
    uint64_t m_uOctetsReceived = 0;
    uint64_t m_uPacketsSent = 0;
    uint64_t m_uPacketsReceived = 0;
    uint32_t m_uPacketsLost = 0;
    uint64_t m_uJitterSum = 0;
    uint32_t m_uJitterMin = uNO_MINIMUM;
    uint32_t m_uJitterMax = 0;
    uint32_t m_uLatencySum = 0; // Of round trips; the extremes are one way.
    uint32_t m_uLatencyMin = uNO_MINIMUM;
    uint32_t m_uLatencyMax = 0;
    uint32_t m_uLatencySamples = 0;
    CString m_strPeriodBeginning;
    CString m_strPeriodEnd;

private:
    template <typename TOperation>
    void Combine(const CRtpMonitoredStatistics& rA, const CRtpMonitoredStatistics& rB, TOperation operation);
};

class IRtpStatisticsMgr
{
public:
    // The totals of a connection, and what it did since the last summary. Runs on the thread that closes it, under
    // the media lock: copy the records and post them.
    virtual void EvConnectionClosed(const CRtpMonitoredStatistics& rTotal,
                                    const CRtpMonitoredStatistics& rDifferential) = 0;

protected:
    ~IRtpStatisticsMgr() = default;
};

} // namespace JxTech
