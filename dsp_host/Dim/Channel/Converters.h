#pragma once

// Each checks one structure of a request and adds its messages to the compound. It answers DIM_OK, or traces why not.

#include "Dim/Channel/CRequest.h"

namespace JxTech
{

// What is done on a channel.
int dim_api_conv(CCompound& rMessage, const DIM_TONE_GEN& rst);
int dim_api_conv(CCompound& rMessage, const DIM_DIGIT_REQ& rst);
int dim_api_conv(CCompound& rMessage, const DIM_VBD_REQ& rst);
int dim_api_conv(CCompound& rMessage, const DIM_P2P_MSG& rst);
int dim_api_conv(CCompound& rMessage, const DIM_CONN_REQ& rst);
int dim_api_conv(CCompound& rMessage, const DIM_AUTO_COT& rst);
int dim_api_conv(CCompound& rMessage, const DIM_CHANNEL_RESET& rst); // Without its channel state.
int dim_api_conv(CCompound& rMessage, const DIM_STAT_REQ& rst);
int dim_api_conv(CCompound& rMessage, const DIM_PATTERN_GEN& rst);
int dim_api_conv(CCompound& rMessage, const DIM_PCM_PATTERN_DETECT& rst);
int dim_api_conv(CCompound& rMessage, const DIM_VOICE_NOTIFY& rst);

// How a channel is set up.
int dim_api_conv(CCompound& rMessage, const DIM_CHANNEL_CONFIG& rst);
int dim_api_conv(CCompound& rMessage, const DIM_CHANNEL_STATE& rst);
int dim_api_conv(CCompound& rMessage, const DIM_TDM_CONFIG& rst);
int dim_api_conv(CCompound& rMessage, const DIM_ENCAP_CONFIG& rst);
int dim_api_conv(CCompound& rMessage, const DIM_PROFILE& rst);
int dim_api_conv(CCompound& rMessage, const DIM_P2P_RX_CONFIG& rst);
int dim_api_conv(CCompound& rMessage, const DIM_P2P_TX_CONFIG& rst);
int dim_api_conv(CCompound& rMessage, const DIM_GAIN& rst);
int dim_api_conv(CCompound& rMessage, const DIM_SECURITY_CONFIG& rst);

// How it carries voice and fax.
int dim_api_conv(CCompound& rMessage, const DIM_VOICE_CONFIG& rst);
int dim_api_conv(CCompound& rMessage, const DIM_ENCODE_CONFIG& rst);
int dim_api_conv(CCompound& rMessage, const DIM_EC_CONFIG& rst);
int dim_api_conv(CCompound& rMessage, const DIM_DIGIT_DETECT& rst);
int dim_api_conv(CCompound& rMessage, const DIM_TONE_DETECT& rst);
int dim_api_conv(CCompound& rMessage, const DIM_VOICE_PLAYOUT& rst);
int dim_api_conv(CCompound& rMessage, const DIM_VAD& rst);
int dim_api_conv(CCompound& rMessage, const DIM_RESAMPLER& rst);
int dim_api_conv(CCompound& rMessage, const DIM_VQM_CONTROL& rst);
int dim_api_conv(CCompound& rMessage, const DIM_FAX_RELAY_PARAMS& rst);

// Those that are there, in order, up to the first that fails.
template <class... T>
int ConvertParts(CCompound& rMessage, const T*... pParts)
{
    int nResult = DIM_OK;
    static_cast<void>(((pParts == nullptr || (nResult = dim_api_conv(rMessage, *pParts)) == DIM_OK) && ...));
    return nResult;
}

// Sends them as one message, which the channel's record follows, unless one fails.
template <class... T>
int SendParts(const CRequest& rRequest, const T*... pParts)
{
    CCompound message = rRequest.NewCompound();
    const int nResult = ConvertParts(message, pParts...);
    return nResult != DIM_OK ? nResult : message.PreProcessAndSend();
}

// Statistics can wait for everything else.
int dimp_stat_req_to_dim2(CCompound&& rMessage, const DIM_STAT_REQ& rst);

// The valid bits of a structure: called with a bit and a value, it answers the value if the bit is set, else 0.
struct SIfValid
{
    constexpr uint16_t operator()(unsigned uBit, uint32_t uValue) const
    {
        return HasBit(m_uBits, uBit) ? Low(uValue) : 0;
    }

    uint16_t m_uBits;
};

// Tenths of a dBm to the peak of a sine.
uint16_t dimp_tdb_to_pf16(int nLevel);

bool ConvertAcousticEcho(std::span<uint16_t, 20> words, const DIM_ACOUSTIC_EC& rCanceller);
std::array<uint16_t, 8> GetGainWords(const DIM_GAIN& rst);
bool IsKnownTone(unsigned uTone);

} // namespace JxTech
