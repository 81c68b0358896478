#pragma once

#include "DimApi/DimParams.h"
#include "LineProvision/CLineEngineProvision.h"
#include "MediaTransport/CConnectionOptions.h"
#include "MediaTransport/EPcmEncoding.h"

// The parts of a DSP channel's configuration that depend on nothing but their arguments.
namespace JxTech
{

// How a codec of the DSP is known to the network side and to the configuration.
struct SCodecNames
{
    TSG_CODING_ID_tag m_eCoding;
    EEncodingName m_eEncoding;
    ECompressionAlgorithm m_eAlgorithm;
    uint8_t m_uPayloadType; // Unless the call has agreed on another.
    uint16_t m_uFrameBits;  // Of the shortest packet.

    bool IsCompressed() const { return m_eCoding != TSG_CODING_G711_A && m_eCoding != TSG_CODING_G711_MU; }
    bool HasDynamicPayloadType() const { return m_uPayloadType >= 96; }
};

// In the order of a channel's profile.
inline constexpr SCodecNames g_astCODEC_NAMES[] = {
    {TSG_CODING_G711_A, eENCODING_NAME_PCMA, eALGORITHM_PCMA, 8, 640},
    {TSG_CODING_G711_MU, eENCODING_NAME_PCMU, eALGORITHM_PCMU, 0, 640},
    {TSG_CODING_G723_53, eENCODING_NAME_G723, eALGORITHM_G723_53, 4, 160},
    {TSG_CODING_G723_63, eENCODING_NAME_G723, eALGORITHM_G723_63, 4, 192},
    {TSG_CODING_G729A, eENCODING_NAME_G729, eALGORITHM_G729, 18, 160},
    {TSG_CODING_G726_16, eENCODING_NAME_G726_16, eALGORITHM_G726_16, 97, 160},
    {TSG_CODING_G726_24, eENCODING_NAME_G726_24, eALGORITHM_G726_24, 98, 240},
    {TSG_CODING_G726_32, eENCODING_NAME_G726_32, eALGORITHM_G726_32, 99, 320},
    {TSG_CODING_G726_40, eENCODING_NAME_G726_40, eALGORITHM_G726_40, 100, 400},
};

const SCodecNames& GetCodecNames(TSG_CODING_ID_tag eCoding);
// The line's companding under which a G.711 codec passes bit for bit.
std::optional<EPcmEncoding> GetPcmEncodingOf(TSG_CODING_ID_tag eCoding);

// For the removal of a DC offset and for the signal limiter, which both would spoil a modem's signal.
inline constexpr DIM_MODE_CONFIG g_stMODE_OFF{.valid_params = 1};

DIM_EC_CONFIG BuildVoiceEchoCancellerConfig();
DIM_EC_CONFIG BuildDataEchoCancellerConfig(bool bOn);
DIM_EC_CONFIG BuildEchoCancellerSwitch(bool bEcan, bool bNlp);
DIM_VAD BuildVadConfig(bool bOn);

// Listens for faxes and modems; without the DSP's call discriminator for nothing.
DIM_TONE_DETECT BuildToneDetectionConfig(bool bCallDiscriminator);
inline constexpr DIM_TONE_DETECT g_stNO_TONE_DETECTION{.tones = 0x3E3FFF};

// With the delays brought within what the DSP can do.
DIM_VOICE_PLAYOUT BuildPlayoutConfig(const CLineEngineProvision::SJitterBuffer& rstBuffer, bool bVoice,
                                     unsigned uEndPointNumber);

// It points to the options' keys. A channel takes its profile only once. bAnew: the DSP forgets its counters.
DIM_SECURITY_CONFIG BuildSecurityConfig(const CConnectionOptions& rOptions, bool bWithProfile, bool bAnew);
inline constexpr DIM_SECURITY_CONFIG g_stSUSPEND_SECURITY{
    .valid_params = 2, .control = {.valid_params = 3, .rtp = {.valid_params = 1, .tx_rx_ctrl = 0}}};
inline constexpr DIM_SECURITY_CONFIG g_stCLEAR_SECURITY{
    .valid_params = 2, .control = {.valid_params = 3, .rtp = {.valid_params = 1, .tx_rx_ctrl = 4}}};

DIM_FAX_RELAY_PARAMS BuildFaxRelayParams(CLineEngineProvision::ET38DetectionThreshold eThreshold);

} // namespace JxTech
