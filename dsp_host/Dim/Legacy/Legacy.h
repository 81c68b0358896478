#pragma once

// The older channel requests turn their flat arguments into the structures of the newer ones. Each file fills its own
// operations into the table.

#include "Dim/Channel/Converters.h"
#include "Dim/Core/Tables.h"

namespace JxTech
{

void AddSimpleRequests(DIM_CHN_REQ_IF& rst);
void AddOpenRequests(DIM_CHN_REQ_IF& rst);
void AddChangeRequests(DIM_CHN_REQ_IF& rst);
void AddModeRequests(DIM_CHN_REQ_IF& rst);
void AddSignalRequests(DIM_CHN_REQ_IF& rst);

// The route of the payload profile for telephone events.
inline constexpr uint8_t uROUTE_DIGITS = 3;

// Of voice activity detection that is on: it adapts, unless it has a threshold.
constexpr uint16_t GetVadMode(uint16_t uThreshold)
{
    return uThreshold == 0x7FFF ? 2 : 1;
}

// Most of them answer this for a TCID without a DSP.
constexpr SNoDsp RefusedFor(const char* pszFormat)
{
    return {pszFormat, DIM_ERR_REFUSED};
}

template <class T>
const T* PointerIf(bool bPresent, const T& rPart)
{
    return bPresent ? &rPart : nullptr;
}

template <class T>
const T* PointerTo(const std::optional<T>& rPart)
{
    return rPart ? &*rPart : nullptr;
}

// What sends the channel's stream of digits anew.
inline DIM_P2P_TX_CONFIG GetDtmfRelayConfig(const SChannel& rChannel)
{
    return {4, {{{}, {}, rChannel.m_stDefaults.m_stDtmfRelay}}};
}

} // namespace JxTech
