#pragma once

#include "Basic/Result.h"

namespace JxTech
{

class CRtcpSession;

// The RTP side of an RTCP session, which knows what a report has to say.
class IRtcpIntervalMgr
{
public:
    struct SRtcpInfo
    {
        uint32_t m_uPacketsSent = 0;
        uint32_t m_uOctetsSent = 0;
        uint32_t m_uPacketsReceived = 0;
        uint32_t m_uOctetsReceived = 0;
        uint32_t m_uRemoteSsrc = 0;
        uint32_t m_uLocalSsrc = 0;
        uint64_t m_uUpTimeMs = 0;     // When these figures were taken,
        uint32_t m_uRtpTimestamp = 0; // and the same moment in the stream that is sent.
        uint8_t m_uFractionLost = 0;
        int32_t m_nPacketsLost = 0;
        uint32_t m_uExtendedHighestSeq = 0;
        uint32_t m_uJitterMs = 0;
        uint32_t m_uAverageJitterMs = 0;
    };

    // Answers what the session's UpdateStatistics answers. Runs under the RTCP lock, with or without the media lock.
    virtual JxResult EvRtcpReportDue(CRtcpSession& rSession) = 0;

protected:
    ~IRtcpIntervalMgr() = default;
};

} // namespace JxTech
