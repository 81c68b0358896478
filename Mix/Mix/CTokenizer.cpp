#include "Mix/CTokenizer.h"

#include "Basic/JxAssert.h"

#include <cstring>

namespace JxTech
{

namespace
{

// strchr finds the end of the text too.
const char* Find(const char* pszCharacters, char c)
{
    return c == '\0' ? nullptr : std::strchr(pszCharacters, c);
}

} // namespace

CTokenizer::CTokenizer(char* pszText, const char* const* ppszSeparators, const char* pszAlternate,
                       const char* pszEscapes, const char* pszEscapables, bool bEmptyTokens)
    : m_pszPosition(pszText), m_ppszSeparators(ppszSeparators),
      m_pszAlternate(JX_ASSERT(std::strlen(pszAlternate) % 2 == 0) ? pszAlternate : ""), m_pszEscapes(pszEscapes),
      m_pszEscapables(pszEscapables), m_bEmptyTokens(bEmptyTokens)
{
}

const char* CTokenizer::FindSeparator() const
{
    for (const char* const* ppsz = m_ppszSeparators; *ppsz != nullptr; ++ppsz)
    {
        const size_t uLength = std::strlen(*ppsz);
        if (uLength != 0 && std::strncmp(m_pszPosition, *ppsz, uLength) == 0)
        {
            return *ppsz;
        }
    }
    return nullptr;
}

bool CTokenizer::MayFollowEscape(char c) const
{
    return m_pszEscapables == nullptr || Find(m_pszEscapables, c) != nullptr || Find(m_pszEscapes, c) != nullptr;
}

CTokenizer::EState CTokenizer::GetNextState(const char* pszSeparator)
{
    const char c = *m_pszPosition;
    const bool bQuoted = m_eState == EState::eQUOTED || m_eState == EState::eESCAPED;
    if (c == '\0')
    {
        return bQuoted ? EState::eERROR : EState::eEND;
    }
    if (m_eState == EState::eESCAPED)
    {
        return MayFollowEscape(c) ? EState::eQUOTED : EState::eERROR;
    }
    if (pszSeparator != nullptr)
    {
        return bQuoted || (m_eState == EState::eSTART && !m_bEmptyTokens) ? m_eState : EState::eSEPARATED;
    }

    const char* const pszQuote = Find(m_pszAlternate, c);
    if (bQuoted)
    {
        return c == m_cClosingQuote                                      ? EState::eTOKEN
               : pszQuote == nullptr && Find(m_pszEscapes, c) != nullptr ? EState::eESCAPED
                                                                         : EState::eQUOTED;
    }
    if (pszQuote == nullptr)
    {
        return EState::eTOKEN;
    }
    if ((pszQuote - m_pszAlternate) % 2 != 0)
    {
        return EState::eERROR; // Closes what was never opened.
    }
    m_cClosingQuote = pszQuote[1];
    return EState::eQUOTED;
}

JxResult CTokenizer::GetToken(char** ppszToken, unsigned* puLength, unsigned* puSteps, const char** ppszSeparator)
{
    if (ppszToken == nullptr || puLength == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (m_eState == EState::eSEPARATED)
    {
        m_eState = EState::eSTART;
    }
    if (m_eState != EState::eSTART && m_eState != EState::eEND)
    {
        return resFE_UNEXPECTED;
    }

    char* pszToken = m_pszPosition;
    char* pszEnd = m_pszPosition;
    const char* pszSeparator = nullptr;
    unsigned uSteps = 0;
    while (m_eState != EState::eERROR && m_eState != EState::eSEPARATED && m_eState != EState::eEND)
    {
        pszSeparator = FindSeparator();
        m_eState = GetNextState(pszSeparator);
        pszEnd = m_pszPosition;
        m_pszPosition += pszSeparator != nullptr ? std::strlen(pszSeparator) : *m_pszPosition != '\0';
        ++uSteps;
        if (m_eState == EState::eSTART)
        {
            pszToken = m_pszPosition;
        }
    }
    if (m_eState == EState::eERROR)
    {
        return resFE_UNEXPECTED;
    }

    *puLength = static_cast<unsigned>(pszEnd - pszToken);
    *ppszToken = *puLength == 0 ? nullptr : pszToken;
    if (puSteps != nullptr)
    {
        *puSteps = uSteps;
    }
    if (ppszSeparator != nullptr)
    {
        *ppszSeparator = m_eState == EState::eEND ? nullptr : pszSeparator;
    }
    return resS_OK;
}

JxResult CTokenizer::Straighten(const char* pszToken, const char* pszAlternate, const char* pszEscapes, char* pszOut)
{
    if (pszToken == nullptr || pszAlternate == nullptr || pszEscapes == nullptr || pszOut == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }

    const char* const pszQuote = Find(pszAlternate, *pszToken);
    const char* pszFrom = pszToken;
    if (pszQuote == nullptr)
    {
        while (*pszFrom != '\0')
        {
            if (Find(pszAlternate, *pszFrom) != nullptr)
            {
                return resFE_UNEXPECTED;
            }
            *pszOut++ = *pszFrom++;
        }
        *pszOut = '\0';
        return resS_OK;
    }

    const char cClosing = pszAlternate[(pszQuote - pszAlternate) | 1];
    bool bClosed = false;
    for (++pszFrom; *pszFrom != '\0'; ++pszFrom)
    {
        const bool bEscape = Find(pszEscapes, *pszFrom) != nullptr;
        bClosed = !bEscape && *pszFrom == cClosing;
        if (bEscape && *++pszFrom == '\0')
        {
            return resFE_UNEXPECTED;
        }
        *pszOut++ = *pszFrom;
    }
    if (!bClosed)
    {
        return resFE_UNEXPECTED;
    }
    pszOut[-1] = '\0';
    return resS_OK;
}

} // namespace JxTech
