#include "MediaTransport/MediaStatistics.h"

#include <algorithm>
#include <functional>

namespace JxTech
{

void CRtpMonitoredStatistics::ResetMinMax()
{
    m_uJitterMin = uNO_MINIMUM;
    m_uJitterMax = 0;
    m_uLatencyMin = uNO_MINIMUM;
    m_uLatencyMax = 0;
}

template <typename TOperation>
void CRtpMonitoredStatistics::Combine(const CRtpMonitoredStatistics& rA, const CRtpMonitoredStatistics& rB,
                                      TOperation operation)
{
    m_uOctetsSent = operation(rA.m_uOctetsSent, rB.m_uOctetsSent);
    m_uOctetsReceived = operation(rA.m_uOctetsReceived, rB.m_uOctetsReceived);
    m_uPacketsSent = operation(rA.m_uPacketsSent, rB.m_uPacketsSent);
    m_uPacketsReceived = operation(rA.m_uPacketsReceived, rB.m_uPacketsReceived);
    m_uPacketsLost = operation(rA.m_uPacketsLost, rB.m_uPacketsLost);
    m_uJitterSum = operation(rA.m_uJitterSum, rB.m_uJitterSum);
    m_uLatencySum = operation(rA.m_uLatencySum, rB.m_uLatencySum);
    m_uLatencySamples = operation(rA.m_uLatencySamples, rB.m_uLatencySamples);

    m_uJitterMin = std::min(rA.m_uJitterMin, rB.m_uJitterMin);
    m_uJitterMax = std::max(rA.m_uJitterMax, rB.m_uJitterMax);
    m_uLatencyMin = std::min(rA.m_uLatencyMin, rB.m_uLatencyMin);
    m_uLatencyMax = std::max(rA.m_uLatencyMax, rB.m_uLatencyMax);
}

void CRtpMonitoredStatistics::Summarize(const CRtpMonitoredStatistics& rOther)
{
    Combine(*this, rOther, std::plus());
}

void CRtpMonitoredStatistics::SetDifferential(const CRtpMonitoredStatistics& rCurrent,
                                              const CRtpMonitoredStatistics& rPrevious)
{
    Combine(rCurrent, rPrevious, std::minus());
}

} // namespace JxTech
