#include "VoicePrompts/Prompts.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace JxTech
{

// A length that is off would give a symbol the silent end of its neighbour.
TEST(Prompts, EachSymbolIsSpokenFromItsStartAndEndsInSilence)
{
    const auto isLoud = [](uint8_t uSample) { return (uSample & 0x7F) < 0x60; };
    for (const char cSymbol : std::string_view("0123456789abcdefABCDEF."))
    {
        const std::span<const uint8_t> samples = GetPrompt(cSymbol);
        ASSERT_GT(samples.size(), 1600u) << cSymbol;
        EXPECT_TRUE(std::ranges::any_of(samples.first(1600), isLoud)) << cSymbol;
        EXPECT_EQ(samples.back(), 0xFF) << cSymbol;
    }
    EXPECT_TRUE(GetPrompt('G').empty());
    EXPECT_TRUE(GetPrompt('\xE9').empty());
}

} // namespace JxTech
