#include "CommandDigitsInterface/CDtmfTransformation.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CDtmfTransformation, RewritesANumberInTheOrderOfItsText)
{
    struct SCase
    {
        const char* m_pszText;
        const char* m_pszNumber;
        const char* m_pszResult; // Null: it cannot be applied.
    };
    constexpr SCase astCASES[] = {
        {"", "55", "55"},           {"x", "55", "55"},      {"9x#", "55", "955#"},  {"*12A", "55", "*12A"},
        {"{9}x", "955", "55"},      {"{9}x", "559", "559"}, {"{955}x", "95", "95"}, {"x{#}", "#55#", "#55"},
        {"(2)x", "123", "3"},       {"x(1)", "123", "12"},  {"(3)x", "123", ""},    {"(2)x", "5", nullptr},
        {"(1)x(2)", "12", nullptr}, {"1{9}x", "95", "195"}, {"{9}1x", "95", "15"},  {"{011}00x(1)*", "011331", "0033*"},
    };
    for (const SCase& rstCase : astCASES)
    {
        CDtmfTransformation transformation;
        CString strNumber = rstCase.m_pszNumber;
        ASSERT_TRUE(transformation.Parse(rstCase.m_pszText)) << rstCase.m_pszText;
        EXPECT_STREQ(transformation.Apply(strNumber) ? strNumber.CStr() : nullptr, rstCase.m_pszResult)
            << rstCase.m_pszText;
    }
}

TEST(CDtmfTransformation, KeepsNothingOfATextThatDoesNotParse)
{
    for (const char* pszText : {"xx", "9x{}", "()x", "x{9", "x(1a)", "x(*)", "9 x", "12a", "{9}", "x}", "{x}", "9X"})
    {
        CDtmfTransformation transformation;
        transformation.Parse("1x");
        EXPECT_FALSE(transformation.Parse(pszText)) << pszText;
        CString strNumber = "55";
        EXPECT_TRUE(transformation.Apply(strNumber) && strNumber == "55") << pszText;
    }
}

} // namespace JxTech
