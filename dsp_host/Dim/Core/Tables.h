#pragma once

#include "DimApi/DimRequests.h"

namespace JxTech
{

extern const DIM_REQ_IF dim_comm_req_if;
extern const DIM_CHN_REQ_IF dim_chn_req_if;
extern const DIM_PKT_RECV_IF dim_pkt_recv_if;
extern const DIM_CHAN2_REQ_IF dim_chan2_req_if;
extern const DIM_DIAG2_REQ_IF dim_diag2_req_if;

} // namespace JxTech
