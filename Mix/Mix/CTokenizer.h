#pragma once

#include "Basic/Result.h"

namespace JxTech
{

// Cuts a text into tokens at separators that stand outside quotes. It reads the text in place; what it hands out
// still has its quotes and escapes.
class CTokenizer
{
public:
    // ppszSeparators: texts up to a null; at each place the first that fits is taken. pszAlternate: pairs of an opening
    // and a closing quote. pszEscapes: characters that, within quotes, make the next one ordinary. pszEscapables: which
    // ones that may be besides the escapes; null: all. bEmptyTokens: a separator in front of nothing ends a token too.
    CTokenizer(char* pszText, const char* const* ppszSeparators, const char* pszAlternate, const char* pszEscapes,
               const char* pszEscapables, bool bEmptyTokens);

    // A null token is an empty one; at the end of the text the separator is null too. The last two may be null.
    // resFE_UNEXPECTED: the text is malformed here, and there are no more tokens.
    JxResult GetToken(char** ppszToken, unsigned* puLength, unsigned* puSteps, const char** ppszSeparator);

    // Copies a token without its quotes and escapes; pszOut may be the token. resFE_UNEXPECTED: it is malformed.
    static JxResult Straighten(const char* pszToken, const char* pszAlternate, const char* pszEscapes, char* pszOut);

private:
    enum class EState
    {
        eSTART,
        eTOKEN,
        eQUOTED,
        eESCAPED,
        eERROR,
        eSEPARATED,
        eEND
    };

    const char* FindSeparator() const; // That starts here; null when there is none.
    bool MayFollowEscape(char c) const;
    EState GetNextState(const char* pszSeparator);

    char* m_pszPosition;
    const char* const* const m_ppszSeparators;
    const char* const m_pszAlternate;
    const char* const m_pszEscapes;
    const char* const m_pszEscapables;
    const bool m_bEmptyTokens;
    EState m_eState = EState::eSTART;
    char m_cClosingQuote = '\0';
};

} // namespace JxTech
