/*
 * Supplies the bytes for the coefficient memory of the line chips. A country set is read whole
 * from the file of the board, while loop currents and hook thresholds are looked up in constant
 * tables and packed together with the offset they belong to. The functions keep no state between
 * calls and write nothing to a chip; that is left to the caller.
 */
#include "LineChips/ChipCoefficients.h"

#include "Cap/ByteCursor.h"
#include "platform/Root.h"

#include <algorithm>
#include <cstdio>
#include <fstream>

namespace JxTech
{

namespace
{

// Five bytes for each mA.
constexpr uint64_t auLOOP_CURRENTS_A[] = {0x253993EB2A, 0x253993AB2A, 0x253993322B, 0x253993AC2B, 0x252993A42C,
                                          0x2529939A27, 0x252993BE24, 0x252993B223, 0x2529932D23, 0x252993AA22,
                                          0x2529935A22, 0x2529932B22, 0x252993231A, 0x25A9922A1A, 0x25A9923A1A,
                                          0x25A992EB1A, 0x25A992BC1A, 0x25A992AB1A};
// Both current tables hold 18 entries, for 15 to 32 mA.
constexpr uint64_t auLOOP_CURRENTS_B[] = {0xCBA99A232C, 0xCBA99A232C, 0xCBA99A232C, 0xCBA99A232C, 0xCBA99A232C,
                                          0xCBA99A232C, 0xCBA99ADA2D, 0xCBA99A2526, 0xCBA99A3C24, 0xCB299BD223,
                                          0xCB299B2123, 0xCB299BBC22, 0xCB299B4222, 0xCB299B2322, 0xCB299B251A,
                                          0xCB299B321A, 0xCB299B4B1A, 0xCB299BCA1A};

// Two bytes for each mA, of which twelve bits count. The AC ring trip has the table of the active line, and ringing
// the first 21 of message waiting.
constexpr uint16_t auTHRESHOLDS_POWER_DOWN[] = {0x0800, 0x7B02, 0x7B01, 0xAF00, 0x7B00};
// The index is the threshold in mA, so the lengths of the three tables, 5, 21 and 56, must each
// stay one above the maximum in anMAX_HOOK_THRESHOLDS.
constexpr uint16_t auTHRESHOLDS_ACTIVE[] = {0x8000, 0x005C, 0x004C, 0xC042, 0x003C, 0xB037, 0xC032,
                                            0x402A, 0x002C, 0x002D, 0xB027, 0xC023, 0xC022, 0x3022,
                                            0x401A, 0xF01A, 0x001C, 0x401B, 0x001D, 0x001E, 0xB017};
constexpr uint16_t auTHRESHOLDS_MESSAGE_WAITING[] = {
    0x0800, 0xC005, 0xC004, 0x2C04, 0xC003, 0x7B03, 0x2C03, 0xA402, 0xC002, 0xD002, 0x7B02, 0x3C02, 0x2C02, 0x2302,
    0xA401, 0xAF01, 0xC001, 0xB401, 0xD001, 0xE001, 0x7B01, 0x4C01, 0x3C01, 0x3301, 0x2C01, 0x2701, 0x2301, 0x3001,
    0xA400, 0xA500, 0xAF00, 0xAC00, 0xC000, 0xB300, 0xB400, 0xBE00, 0xD000, 0xC400, 0xE000, 0xE300, 0x7B00, 0x5D00,
    0x4C00, 0x4300, 0x3C00, 0x3600, 0x3300, 0x4000, 0x2C00, 0x2D00, 0x2700, 0x2400, 0x2300, 0x2300, 0x3000, 0x3000};

} // namespace

const char* GetCoefficientPath(EChipKind eKind)
{
    // Indexed by the value of EChipKind, so the order must follow that enumeration and not the
    // letters of the sets.
    static constexpr const char* s_apszPATHS[] = {"/vorn/persistent/Libraries/HwSdk/bin/CoefficientsB.bin",
                                                  "/vorn/persistent/Libraries/HwSdk/bin/CoefficientsC.bin",
                                                  "/vorn/persistent/Libraries/HwSdk/bin/CoefficientsA.bin"};
    return s_apszPATHS[static_cast<size_t>(eKind)];
}

std::unique_ptr<const CoefficientSet> LoadCoefficientSet(EChipKind eKind)
{
    auto pSet = std::make_unique<CoefficientSet>();
    std::ifstream file(RootedPath(GetCoefficientPath(eKind)), std::ios::binary);
    // The bytes go straight into the structures, so only a file of exactly their size will do. A
    // missing or short file fails in the read, and a longer one still has a byte to peek at.
    if (!file.read(reinterpret_cast<char*>(pSet->data()), sizeof *pSet) || file.peek() != EOF)
    {
        std::printf("ERROR: No %zu bytes of FXX coefficients in \"%s\"\n", sizeof *pSet, GetCoefficientPath(eKind));
        return nullptr;
    }
    return pSet;
}

SCoefficients<5> GetLoopCurrent(EChipKind eKind, unsigned uMa)
{
    const uint64_t* puTable = eKind == EChipKind::eSLIC_WITH_THRESHOLDS ? auLOOP_CURRENTS_A : auLOOP_CURRENTS_B;
    // 20 mA is entry 5. Nothing checks the range here, so a current outside 15 to 32 would read
    // beyond the table.
    const auto auBytes = ToBigEndian(puTable[uMa - uMIN_CHIP_CURRENT_MA]);
    SCoefficients<5> stCurrent{0x80, {}};
    // The entries have 40 bits, so the first three of the eight bytes are 0 and are left out.
    // 0x253993EB2A becomes 25 39 93 EB 2A.
    std::ranges::copy(std::span(auBytes).last(stCurrent.m_auData.size()), stCurrent.m_auData.begin());
    return stCurrent;
}

SCoefficients<8> GetHookThresholds(const HookThresholds& ranMa)
{
    // Where each stands in the eight bytes: neighbours share one.
    static constexpr struct
    {
        const uint16_t* m_puTable;
        uint16_t m_uMask;
        unsigned m_uFirstByte;
    } s_astFIELDS[] = {{auTHRESHOLDS_POWER_DOWN, 0xFF0F, 0},
                       {auTHRESHOLDS_ACTIVE, 0xF0FF, 1},
                       {auTHRESHOLDS_MESSAGE_WAITING, 0xFF0F, 3},
                       {auTHRESHOLDS_ACTIVE, 0xF0FF, 4},
                       {auTHRESHOLDS_MESSAGE_WAITING, 0xFF0F, 6}};

    uint64_t uBits = 0;
    for (size_t u = 0; u < ranMa.size(); ++u)
    {
        const auto& [puTable, uMask, uFirstByte] = s_astFIELDS[u];
        // The clamp keeps the index within the table, and the mask clears the four bits that do
        // not count, which would otherwise spill into the neighbour's half of a shared byte.
        const uint64_t uField = puTable[std::clamp(ranMa[u], 0, anMAX_HOOK_THRESHOLDS[u])] & uMask;
        // A field takes its first byte and the next, counted from the top of the 64 bits. Power
        // down at 1 mA gives 0x7B02 in bytes 0 and 1, active at 5 mA gives 0xB037 in bytes 1 and
        // 2, and together they read 7B B2 37.
        uBits |= uField << 8 * (6 - uFirstByte);
    }
    return {0x88, ToBigEndian(uBits)};
}

} // namespace JxTech
