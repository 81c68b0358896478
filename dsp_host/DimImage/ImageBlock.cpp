#include "DimImage/ImageList.h"

namespace JxTech
{
namespace
{

// The firmware is opaque to the host. This is that of the played DSP, which needs no code: a board with real DSPs
// puts its maker's block here.
constexpr uint32_t auBLOCK[] = {
    // The boot loader: header, section table, code.
    0x04300000, 0xBABEFACE, 1, 0x20, 0, 0, 0, 0x34, //
    0, 1, 0x30, 2,                                  //
    0x00010000,
    // Image 0: header, section table, information page, code.
    0x04300000, 0, 1, 0x20, 0x30, 0, 0, 0,                                                          //
    0, 1, 0x70, 2,                                                                                  //
    0xC0000000, 0x00010000, 0x00000000, 0x504C4159, 0x000B0000, 0x86020000, 0x00100080, 0x00000000, //
    0x0047003F, 0x00900008, 0x20000000, 0x00000000, 0x0000006C, 0x00000001, 0x63410000, 0x00000030, //
    0x00010000};

constexpr auto auBYTES = [] {
    std::array<uint8_t, sizeof(auBLOCK)> auBytes{};
    for (size_t uIndex = 0; uIndex < auBytes.size(); ++uIndex)
    {
        auBytes[uIndex] = static_cast<uint8_t>(auBLOCK[uIndex / 4] >> 8 * (3 - uIndex % 4));
    }
    return auBytes;
}();

} // namespace

std::span<const uint8_t> gg_dsp_code_ptr()
{
    return auBYTES;
}

} // namespace JxTech
