#pragma once

#include <cstdint>
#include <span>

namespace JxTech
{

// The spoken digit, hexadecimal letter or point in G.711 mu-law. Empty for any other character.
std::span<const uint8_t> GetPrompt(char cSymbol);

} // namespace JxTech
