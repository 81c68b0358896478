#include "Moh/CMp3Validator.h"

#include "platform/Root.h"

#include <fstream>

namespace JxTech
{

namespace
{

constexpr unsigned uHEAD_SIZE = 128 * 1024;

// Audio data can look like a header, and frame lengths are not followed: the first headers vote.
constexpr unsigned uVOTES = 10;
constexpr unsigned uMAJORITY = 6;

constexpr uint32_t uSYNC_AND_LAYER = 0xFFE60000;
constexpr uint32_t uLAYER_III = 0xFFE20000;
constexpr uint32_t uRATE_AND_MODE = 0x00000CC0;
constexpr uint32_t u8KHZ_MONO = 0x000008C0;

enum EVersion : unsigned
{
    eMPEG_2_5,
    eRESERVED,
    eMPEG_2,
    eMPEG_1,
    eVERSION_COUNT
};

EVersion GetVersion(uint32_t uHeader)
{
    return static_cast<EVersion>(uHeader >> 19 & 3);
}

} // namespace

bool CMp3Validator::Validate8KhzMono(const CString& rstrPath)
{
    std::ifstream file(RootedPath(rstrPath), std::ios::binary);
    unsigned auHeaders[eVERSION_COUNT] = {};
    unsigned uFitting = 0;
    uint32_t uWindow = 0;
    char cByte = 0;
    for (unsigned uRead = 0; uRead < uHEAD_SIZE && file.get(cByte); ++uRead)
    {
        uWindow = uWindow << 8 | static_cast<uint8_t>(cByte);
        const EVersion eVersion = GetVersion(uWindow);
        if ((uWindow & uSYNC_AND_LAYER) != uLAYER_III || eVersion == eRESERVED)
        {
            continue;
        }
        uFitting += eVersion == eMPEG_2_5 && (uWindow & uRATE_AND_MODE) == u8KHZ_MONO;
        if (++auHeaders[eVersion] == uVOTES)
        {
            return eVersion == eMPEG_2_5 && uFitting >= uMAJORITY;
        }
    }
    return false;
}

} // namespace JxTech
