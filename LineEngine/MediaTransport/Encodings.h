#pragma once

#include <cstdint>

namespace JxTech
{

// What an RTP payload can be.
enum EEncodingName : uint32_t
{
    eENCODING_NAME_COMFORT_NOISE,
    eENCODING_NAME_TELEPHONE_EVENT,
    eENCODING_NAME_REDUNDANT_DATA,
    eENCODING_NAME_GENERIC_FEC,
    eENCODING_NAME_PCMU,
    eENCODING_NAME_PCMA,
    eENCODING_NAME_G723,
    eENCODING_NAME_G726_40,
    eENCODING_NAME_G726_32,
    eENCODING_NAME_G726_24,
    eENCODING_NAME_G726_16,
    eENCODING_NAME_G729,
    eENCODING_NAME_PCMU_CLEAR_CHANNEL,
    eENCODING_NAME_PCMA_CLEAR_CHANNEL,
    eENCODING_NAME_G726_40_CLEAR_CHANNEL,
    eENCODING_NAME_G726_32_CLEAR_CHANNEL,
    eENCODING_NAME_G726_24_CLEAR_CHANNEL,
    eENCODING_NAME_G726_16_CLEAR_CHANNEL,
    eENCODING_NAME_MAX, // None; where a QoS mark is set, all of them.

    eENCODING_NAME_MIN_CODEC = eENCODING_NAME_PCMU,
    eENCODING_NAME_MAX_CODEC = eENCODING_NAME_PCMU_CLEAR_CHANNEL // The first one after the codecs.
};

const char* GetDisplayName(EEncodingName eEncodingName);

// The direction that a payload type is for.
enum EEncodingMode : uint32_t
{
    eENCODING_MODE_SEND,
    eENCODING_MODE_RECV,
    eENCODING_MODE_SENDRECV // For setting only.
};

inline constexpr uint8_t uRTP_NO_PAYLOAD_TYPE = 72;
inline constexpr uint8_t uRTP_PAYLOAD_TYPE_PCMU = 0;
inline constexpr uint8_t uRTP_PAYLOAD_TYPE_PCMA = 8;
inline constexpr uint8_t uRTP_PAYLOAD_TYPE_COMFORT_NOISE = 13;

// As an 802.1p user priority: the packets are not marked.
inline constexpr uint8_t uNO_USER_PRIORITY = 255;

// The codecs, as the configuration and the calls name them.
enum ECompressionAlgorithm : uint32_t
{
    eALGORITHM_UNDEFINED,
    eALGORITHM_PCMU,
    eALGORITHM_PCMA,
    eALGORITHM_G723,
    eALGORITHM_G723_63,
    eALGORITHM_G723_53,
    eALGORITHM_G726_40,
    eALGORITHM_G726_32,
    eALGORITHM_G726_24,
    eALGORITHM_G726_16,
    eALGORITHM_G729,
    eALGORITHM_T38,
    eALGORITHM_CLEAR_MODE,
    eALGORITHM_CLEAR_CHANNEL,
    eALGORITHM_X_CCD
};

} // namespace JxTech
