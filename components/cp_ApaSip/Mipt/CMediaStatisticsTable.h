#pragma once

#include "Config/Stubs/CVornMixTableStub.h"
#include "MediaTransport/MediaStatistics.h"

#include <deque>

namespace JxTech
{

// In ms; 0 without enough samples.
uint32_t GetAverageJitter(const CRtpMonitoredStatistics& rStatistics);
uint32_t GetAverageLatency(const CRtpMonitoredStatistics& rStatistics);

// The last ten connections, or the last ten periods; the oldest is row 1. Whoever uses it holds the supplier's mutex.
class CMediaStatisticsTable final : public IVornMixTableImplementer
{
public:
    CVornMixTableStub& GetStub() { return m_stub; }
    void Append(const CRtpMonitoredStatistics& rStatistics);

private:
    static constexpr unsigned uMAX_ROWS = 10;

    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool, bool,
                              CVornConfigRequestInfo*) override
    {
        return resS_OK;
    }

    std::deque<CRtpMonitoredStatistics> m_records;
    CVornMixTableStub m_stub;
};

} // namespace JxTech
