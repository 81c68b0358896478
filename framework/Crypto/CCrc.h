#pragma once

#include "Cap/CBlob.h"

namespace JxTech
{

// A cyclic redundancy check over data that arrives in pieces: Begin, Update, End.
class CCrc
{
public:
    enum EType : uint32_t
    {
        eTYPE_CRC16 = 0, // CRC-16/X-25, the frame check sequence of HDLC.
        eTYPE_CRC32 = 1, // IEEE 802.3.
        eTYPE_CRC32C = 2 // Castagnoli, the result with its bytes reversed.
    };

    JxResult Begin(EType eType); // Refused while a computation runs.
    JxResult Update(const uint8_t* puData, unsigned uSize);
    JxResult Update(const CBlob* pData);
    // The result's width must be that of the type.
    JxResult End(uint32_t* puCrc);
    JxResult End(uint16_t* puCrc);

private:
    EType m_eType = eTYPE_CRC16;
    uint32_t m_uValue = 0xFFFFFFFF;
    bool m_bRunning = false;
};

} // namespace JxTech
