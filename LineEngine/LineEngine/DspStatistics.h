#pragma once

#include "DimApi/DimReports.h"

namespace JxTech
{

// Writes a channel's statistics to the traces, which is what they are asked for.
void TraceDspStatistics(unsigned uEndPointNumber, uint16_t uTransId, const DIM_STAT_REPORT& rstReport);

} // namespace JxTech
