/*
 * Keeps the statistics of the latest connections or periods and answers management queries for
 * single cells of that table. Append adds a record and, until the table is full, a row in the
 * stub; GetColumnarValue turns a row number into a place in m_records and finds the column's
 * reader in ms_astCOLUMNS. One column list serves both kinds of table, as each entry has the
 * column number of either. The averages are worked out from sums when a cell is read.
 */
#include "Mipt/CMediaStatisticsTable.h"

#include "GeneratedDefs/Mipt.h"

#include <functional>

namespace JxTech
{

namespace
{

using namespace MixObject;
using CRecord = CRtpMonitoredStatistics;

// The two tables have the same columns.
struct SColumn
{
    SUnalignedUInt16 m_uOfConnections;
    SUnalignedUInt16 m_uOfPeriods;
    // One instance of Read per column, so the lookup needs no switch over types.
    void (*m_pfnRead)(const CRecord& rRecord, CMixValue& rValue);
};

// FIELD is a member, or a function of the record.
template <auto FIELD>
void Read(const CRecord& rRecord, CMixValue& rValue)
{
    // A member gives a reference to the field, and a function gives a value whose life the
    // reference extends. Either way the type is a const reference, which the comparisons below
    // rely on.
    const auto& rField = std::invoke(FIELD, rRecord);
    if constexpr (std::is_same_v<decltype(rField), const CString&>)
    {
        rValue.SetString(rField);
    }
    else if constexpr (std::is_same_v<decltype(rField), const uint64_t&>)
    {
        rValue.SetUInt64(rField);
    }
    else
    {
        // Every type other than CString and uint64_t ends up here, so a new wide field needs a
        // branch of its own.
        rValue.SetUInt32(rField);
    }
}

// A 0 in the first place means that the connections table has no such column.
constexpr SColumn ms_astCOLUMNS[] = {
    {MiptLastConnectionsStatsOctetsTransmitted, MiptLastPeriodsStatsOctetsTransmitted, Read<&CRecord::m_uOctetsSent>},
    {MiptLastConnectionsStatsOctetsReceived, MiptLastPeriodsStatsOctetsReceived, Read<&CRecord::m_uOctetsReceived>},
    {MiptLastConnectionsStatsPacketsTransmitted, MiptLastPeriodsStatsPacketsTransmitted,
     Read<&CRecord::m_uPacketsSent>},
    {MiptLastConnectionsStatsPacketsReceived, MiptLastPeriodsStatsPacketsReceived, Read<&CRecord::m_uPacketsReceived>},
    {MiptLastConnectionsStatsPacketsLost, MiptLastPeriodsStatsPacketsLost, Read<&CRecord::m_uPacketsLost>},
    {MiptLastConnectionsStatsMinimumInterarrivalJitter, MiptLastPeriodsStatsMinimumInterarrivalJitter,
     Read<&CRecord::GetJitterMin>},
    {MiptLastConnectionsStatsMaximumInterarrivalJitter, MiptLastPeriodsStatsMaximumInterarrivalJitter,
     Read<&CRecord::m_uJitterMax>},
    {MiptLastConnectionsStatsAverageInterarrivalJitter, MiptLastPeriodsStatsAverageInterarrivalJitter,
     Read<GetAverageJitter>},
    {MiptLastConnectionsStatsMinimumLatency, MiptLastPeriodsStatsMinimumLatency, Read<&CRecord::GetLatencyMin>},
    {MiptLastConnectionsStatsMaximumLatency, MiptLastPeriodsStatsMaximumLatency, Read<&CRecord::m_uLatencyMax>},
    {MiptLastConnectionsStatsAverageLatency, MiptLastPeriodsStatsAverageLatency, Read<GetAverageLatency>},
    {0, MiptLastPeriodsStatsPeriodBeginning, Read<&CRecord::m_strPeriodBeginning>},
    {0, MiptLastPeriodsStatsPeriodEnd, Read<&CRecord::m_strPeriodEnd>},
};

} // namespace

// Five packets with a sum of 40 give 40 / 4 = 10. Fewer than two give 0, which also avoids a
// division by zero.
uint32_t GetAverageJitter(const CRtpMonitoredStatistics& rStatistics)
{
    // The first packet gives no sample.
    return rStatistics.m_uPacketsReceived < 2 ? 0 : rStatistics.m_uJitterSum / (rStatistics.m_uPacketsReceived - 1);
}

// Three samples with a sum of 240 average 80 for the round trip, so the latency is 40.
uint32_t GetAverageLatency(const CRtpMonitoredStatistics& rStatistics)
{
    // The samples are round trips.
    return rStatistics.m_uLatencySamples == 0 ? 0 : rStatistics.m_uLatencySum / rStatistics.m_uLatencySamples / 2;
}

void CMediaStatisticsTable::Append(const CRtpMonitoredStatistics& rStatistics)
{
    m_records.push_back(rStatistics);
    // Once ten rows exist they stay, and the records move beneath them: with the eleventh record,
    // the former row 2 becomes row 1.
    if (m_records.size() > uMAX_ROWS)
    {
        m_records.pop_front();
        return;
    }
    CMixValue row;
    // Taken after the record was added, so rows count from 1.
    row.SetUInt32(m_records.size());
    m_stub.AddRow(row);
}

JxResult CMediaStatisticsTable::GetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                                 CMixValue& rValue)
{
    // Row 0 wraps round to the largest unsigned value and then fails the size check below.
    const unsigned uPlace = rRow.GetUInt32() - 1;
    for (const SColumn& rstColumn : ms_astCOLUMNS)
    {
        if (uPlace < m_records.size() &&
            (uColumnar == rstColumn.m_uOfConnections || uColumnar == rstColumn.m_uOfPeriods))
        {
            rstColumn.m_pfnRead(m_records[uPlace], rValue);
        }
    }
    // An unknown row or column also gives resS_OK, with rValue left as it came.
    return resS_OK;
}

} // namespace JxTech
