#include "VoicePrompts/Prompts.h"

#include <cctype>
#include <numeric>
#include <string_view>

namespace JxTech
{

namespace
{

// The recordings follow each other in this order: 8000 samples a second, spoken by flite's voice "rms".
constexpr std::string_view symbols = "0123456789ABCDEF.";
constexpr size_t auLENGTHS[] = {4305, 3665, 4305, 3985, 3345, 3665, 4625, 4945, 3665,
                                4625, 3025, 3345, 3665, 3665, 3345, 1745, 3665};
constexpr uint8_t auSAMPLES[] = {
#include "prompts.inc"
};

static_assert(std::size(auLENGTHS) == symbols.size());
static_assert(std::accumulate(auLENGTHS, std::end(auLENGTHS), size_t{}) == sizeof auSAMPLES);

} // namespace

std::span<const uint8_t> GetPrompt(char cSymbol)
{
    const size_t uIndex = symbols.find(static_cast<char>(std::toupper(static_cast<unsigned char>(cSymbol))));
    if (uIndex == symbols.npos)
    {
        return {};
    }
    return {auSAMPLES + std::accumulate(auLENGTHS, auLENGTHS + uIndex, size_t{}), auLENGTHS[uIndex]};
}

} // namespace JxTech
