/*
 * Checks how a text is cut into tokens and how a single token loses its quotes. Cut asks a
 * tokenizer for tokens until no separator follows and returns them as a list the table can
 * compare. Straighten is static and is tested on its own, with the same two pairs of quotes and
 * the same backslash.
 */
#include "Mix/CTokenizer.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

using namespace JxTech;

namespace
{

// The null ends the list. One separator has two characters, so "a:b" stays whole.
constexpr const char* apszSEPARATORS[] = {" ", "::", nullptr};

// All tokens, "-" for an empty one, "!" for a malformed text.
std::vector<std::string> Cut(std::string strText, bool bEmptyTokens)
{
    // The tokenizer takes writable characters, hence the parameter by value: it is a copy of the
    // literal.
    CTokenizer tokenizer(strText.data(), apszSEPARATORS, "\"\"()", "\\", "\"", bEmptyTokens);
    std::vector<std::string> vecTokens;
    for (;;)
    {
        char* pszToken = nullptr;
        unsigned uLength = 0;
        const char* pszSeparator = nullptr;
        if (JxFailed(tokenizer.GetToken(&pszToken, &uLength, nullptr, &pszSeparator)))
        {
            // After an error the tokenizer must go on failing rather than resume behind the bad
            // place.
            EXPECT_EQ(tokenizer.GetToken(&pszToken, &uLength, nullptr, nullptr), resFE_UNEXPECTED);
            vecTokens.push_back("!");
            return vecTokens;
        }
        // Neither token nor separator means that nothing was left, so "" gives no token at all. In
        // "a::::b" the second call finds a separator but no token, which gives the "-".
        if (pszToken != nullptr || pszSeparator != nullptr)
        {
            vecTokens.push_back(pszToken == nullptr ? "-" : std::string(pszToken, uLength));
        }
        if (pszSeparator == nullptr)
        {
            return vecTokens;
        }
    }
}

TEST(CTokenizer, CutsAtSeparatorsOutsideQuotes)
{
    using Tokens = std::vector<std::string>;
    // Quotes remain part of the token. Inside them the other kind of quote is an ordinary
    // character, and a backslash may stand only before a quote or a backslash; outside them it is
    // plain text.
    const struct
    {
        const char* pszText;
        bool bEmptyTokens;
        Tokens tokens;
    } astCASES[] = {
        {"", false, {}},
        {"  a  b::c ", false, {"a", "b", "c"}},
        {" a", true, {"-", "a"}},
        {"a::::b", true, {"a", "-", "b"}},
        {"a:b", false, {"a:b"}},
        {"x=\"a b\" (c \" d)", false, {"x=\"a b\"", "(c \" d)"}},
        {"\"a\\\" b\" c\\d", false, {"\"a\\\" b\"", "c\\d"}},
        {"\"a\\\\\" b", false, {"\"a\\\\\"", "b"}},
        {"a \"b", false, {"a", "!"}},
        {"\"b\\", false, {"!"}},
        {"\"a\\b\"", false, {"!"}},
        {"a )b", false, {"a", "!"}},
    };
    for (const auto& rstCase : astCASES)
    {
        EXPECT_EQ(Cut(rstCase.pszText, rstCase.bEmptyTokens), rstCase.tokens) << rstCase.pszText;
    }
}

TEST(CTokenizer, StraightensInPlace)
{
    static constexpr struct
    {
        const char* pszToken;
        const char* pszText; // Null: malformed.
    } astCASES[] = {
        {"ab", "ab"},           {"", ""},
        {"\"\"", ""},           {"\"a b\"", "a b"},
        {"\"a\\\\b\"", "a\\b"}, {"\"a\\\"\"", "a\""},
        {"a\\b", "a\\b"},       {"(a\")", "a\""},
        {"ab\"c", nullptr},     {"\"", nullptr},
        {"\"ab", nullptr},      {"\"a\"b", nullptr},
        {"\"a\\\"", nullptr},   {"\"a\\", nullptr},
    };
    for (const auto& rstCase : astCASES)
    {
        std::string strToken = rstCase.pszToken;
        // Source and target are the same buffer, so each character must be read before its place
        // is written.
        const JxResult res = CTokenizer::Straighten(strToken.c_str(), "\"\"()", "\\", strToken.data());
        EXPECT_EQ(res, rstCase.pszText == nullptr ? resFE_UNEXPECTED : resS_OK) << rstCase.pszToken;
        // What a refusal leaves in the buffer is not checked, so callers cannot count on it.
        if (rstCase.pszText != nullptr)
        {
            EXPECT_STREQ(strToken.c_str(), rstCase.pszText);
        }
    }
}

} // namespace
