#pragma once

// The kit's traces and its console. Any thread may call these.

#include <array>
#include <cstdint>
#include <source_location>
#include <span>
#include <string_view>

namespace JxTech
{

// Levels run from 0, routine detail, to 5, the most severe. Nothing is traced at SPY_OFF.
inline constexpr int SPY_OFF = 6;

inline constexpr int SPY_ALL_KEYS = 0;
inline constexpr int SPY_ROOT = 1;
inline constexpr int SPY_DIM = 2;
inline constexpr int SPY_DIM_DNLD = 3;

// Without a hook the traces go to standard output.
void SetXspyTracingFunction(void (*pfnHook)(int nLevel, const char* pszText));

// The lowest level that the channel lets pass.
void XspySetLevel(int nChannel, int nLevel);
bool XspyIsOn(int nChannel, int nLevel);

[[gnu::format(printf, 3, 4)]] void Xspy(int nChannel, int nLevel, const char* pszFormat, ...);

// On the channel that nearly all of the kit uses. DimRefuse answers nResult, so that a refusal is one statement.
[[gnu::format(printf, 2, 3)]] void DimSpy(int nLevel, const char* pszFormat, ...);
[[gnu::format(printf, 3, 4)]] int DimRefuse(int nResult, int nLevel, const char* pszFormat, ...);

// Answers the channel of that name, which is added if need be; 0 when the table is full.
int gg_spy_table_add_entry(const char* pszName, int nLevel);
const char* gg_spy_get_name(int nChannel); // Null beyond the table.

[[gnu::format(printf, 1, 2)]] void XdbgPrintf(const char* pszFormat, ...);
void XdbgPutS(const char* pszText);

// Up to eight words, each as four hexadecimal digits behind the prefix and followed by a blank.
inline constexpr size_t uWORDS_PER_LINE = 8;
std::array<char, 64> FormatWords(std::span<const uint16_t> words, const char* pszPrefix = "");

// A word of a console command; base 0 goes by its prefix. What is no number is 0.
uint32_t ParseNumber(std::string_view strWord, int nBase = 0);

inline constexpr uint32_t GG_ERR_INTERNAL = 0x101;

// Says why, and ends the process with status 1 and without destructors: other threads still run.
[[noreturn]] void gg_fatal_error(uint32_t uCode, const char* pszDescription,
                                 std::source_location where = std::source_location::current());
[[noreturn]] void XfatalError(int nCode);

} // namespace JxTech
