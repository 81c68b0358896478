#pragma once

#include <cstdint>

namespace JxTech
{

enum EEndPointType : uint32_t
{
    eEND_POINT_NONE = 0,
    eEND_POINT_FXS = 1,
    eEND_POINT_FXO = 2,
    eEND_POINT_FXO_GROUND_START = 3, // Served as eEND_POINT_FXO.
    eEND_POINT_DUAL = 5,             // FXS or FXO, by its mode.
    eEND_POINT_ISDN = 6              // One B channel.
};

// The values between the named ones are cadences too, which CLineEngineProvision::SetRingTempo can give.
enum ERingType : uint32_t
{
    RING_NORMAL = 0,
    RING_SPLASH = 1,
    RING_BELLCORE_DR1 = 2,
    RING_BELLCORE_DR2 = 3,
    RING_BELLCORE_DR3 = 4,
    RING_BELLCORE_DR4 = 5,
    RING_NOT_DEFINED = 12,
    RING_MAX = 13
};

// The tones of an exchange that a network line listens for.
enum EToneDetectionTypeMsg : uint32_t
{
    NO_DETECTION = 0,
    DIALTONE = 1,
    FAR_END_DISCONNECT = 2
};

enum EDigitType : uint32_t
{
    eDIGIT_TYPE_DTMF = 0,
    eDIGIT_TYPE_MF_R1 = 1,
    eDIGIT_TYPE_R2_FORWARD = 2,
    eDIGIT_TYPE_R2_BACKWARD = 3
};

} // namespace JxTech
