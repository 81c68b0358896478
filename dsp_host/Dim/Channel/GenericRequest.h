/*
 * Declares the request that sends several structures as one message.
 */
#pragma once

#include "DimApi/DimParams.h"

namespace JxTech
{

int dim_api_gen_req2(uint16_t uTcid, uint16_t uTransId, std::span<const DIM_GEN_ELEMENT> elements);

} // namespace JxTech
