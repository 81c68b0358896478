#pragma once

#include "Cap/Text.h"

#include <cstdint>
#include <span>

namespace JxTech
{

// How the flash is laid out.
enum EBankingType : uint32_t
{
    eBT_NONE = 0, // Not declared.
    eBT_VORN_SINGLE = 1,
    eBT_VORN_DOUBLE = 2,
    eBT_FLASH_IMAGE = 3,
    eBT_INVALID = 4
};

// Where the program runs.
enum EExecutionType : uint32_t
{
    eET_NONE = 0,
    eET_FLASH_EXEC = 1,
    eET_RAM_EXEC = 2,
    eET_INVALID = 3
};

inline constexpr const char* g_apszBANKING_TYPES[] = {"", "VornSingle", "VornDouble", "FlashImage"};
inline constexpr const char* g_apszEXECUTION_TYPES[] = {"", "FlashExec", "RamExec"};

// The place of a name, in any case; the count of the names for every other text.
template <class ENUM>
constexpr ENUM FromName(std::span<const char* const> names, std::string_view text)
{
    size_t u = 0;
    while (u < names.size() && !IsEqualNoCase(names[u], text))
    {
        ++u;
    }
    return static_cast<ENUM>(u);
}

} // namespace JxTech
