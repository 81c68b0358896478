#pragma once

#include "Dim/Core/Instance.h"

namespace JxTech
{

// The channel of a TCID, or of a transaction that stands in its place; the number becomes the TCID itself. Null when
// there is none or its DSP does not run.
SChannel* ResolveTcid(uint16_t& ruTcid);

bool IsComplete(const DIM_PKT_SEND_IF* pPackets);

// Forgets what belonged to the call.
void ClearSecurity(STcid& rTcid);

int dim_assoc_dsp_channel(uint16_t uTcid, uint16_t uDsp, uint16_t uChannel, const DIM_CHN_RESP_IF* pResponses,
                          const DIM_PKT_SEND_IF* pPackets);
int dim_dis_assoc_dsp_channel(uint16_t uTcid);
void dim_parse_tcid(uint16_t uTcid, uint16_t* puDsp, uint16_t* puChannel);

} // namespace JxTech
