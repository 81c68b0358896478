#pragma once

#include "Cap/CBlob.h"

namespace JxTech
{

// The pseudo-random function that makes keys from keys (RFC 3830, section 4.1).
class CMikeyPrf
{
public:
    // What the key is for.
    enum EConstant : uint32_t
    {
        eTEK = 0x2AD01C64,
        eSALTING = 0x39A2C14B,
        eAUTHENTICATION = 0x1B5C7973,
        eENCRYPTION = 0x15798CEF,
        // These protect messages.
        eMESSAGE_ENCRYPTION = 0x150533E1,
        eMESSAGE_AUTHENTICATION = 0x2D22AC75,
        eMESSAGE_SALTING = 0x29B88916
    };

    static constexpr unsigned uMAX_RANDOM_SIZE = 255;

    // Gives the key exactly uKeyLength bytes. Allocates nothing when it has the room.
    static JxResult GenerateKeyFromTgk(const CBlob& rblobTgk, EConstant eConstant, uint8_t uCsId, uint32_t uCsbId,
                                       const CBlob& rblobRandom, unsigned uKeyLength, CBlob& rblobKey);
};

} // namespace JxTech
