#include "Basic/JxStringFormat.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <limits>
#include <span>
#include <string>
#include <strings.h>
#include <vector>

namespace JxTech
{

namespace
{

constexpr unsigned uNO_DIGIT = 0xFF;

bool IsBase(EJxBase eBase)
{
    return eBase == EJxBase::eBINARY || eBase == EJxBase::eOCTAL || eBase == EJxBase::eDECIMAL ||
           eBase == EJxBase::eHEXADECIMAL;
}

unsigned DigitValue(char c)
{
    if (c >= '0' && c <= '9')
    {
        return c - '0';
    }
    const char cLower = c | 0x20;
    return cLower >= 'a' && cLower <= 'z' ? cLower - 'a' + 10 : uNO_DIGIT;
}

char DigitCharacter(unsigned uValue)
{
    return "0123456789ABCDEF"[uValue];
}

// Number * factor + addend; false, and the number as it was, when that does not fit.
bool MultiplyAndAdd(std::span<uint8_t> number, unsigned uFactor, unsigned uAddend)
{
    unsigned uCarry = uAddend;
    for (size_t uIndex = number.size(); uIndex-- > 0;)
    {
        uCarry = (number[uIndex] * uFactor + uCarry) >> 8;
    }
    if (uCarry != 0)
    {
        return false;
    }
    uCarry = uAddend;
    for (size_t uIndex = number.size(); uIndex-- > 0;)
    {
        uCarry += number[uIndex] * uFactor;
        number[uIndex] = static_cast<uint8_t>(uCarry);
        uCarry >>= 8;
    }
    return true;
}

// Divides the number and answers the remainder.
unsigned Divide(std::span<uint8_t> number, unsigned uDivisor)
{
    unsigned uRemainder = 0;
    for (uint8_t& ruByte : number)
    {
        const unsigned uValue = (uRemainder << 8) | ruByte;
        ruByte = static_cast<uint8_t>(uValue / uDivisor);
        uRemainder = uValue % uDivisor;
    }
    return uRemainder;
}

} // namespace

char* JxUintToString(uint64_t uValue, size_t uSize, char* pszDestination, size_t* puLength, EJxBase eBase)
{
    if (pszDestination == nullptr || puLength == nullptr || uSize == 0 || !IsBase(eBase))
    {
        return nullptr;
    }
    *puLength = 0;

    const unsigned uBase = static_cast<unsigned>(eBase);
    char acDigits[64];
    char* const pcEnd = acDigits + sizeof(acDigits);
    char* pcFirst = pcEnd;
    do
    {
        *--pcFirst = DigitCharacter(uValue % uBase);
        uValue /= uBase;
    }
    while (uValue != 0);

    const size_t uDigits = pcEnd - pcFirst;
    if (uDigits >= uSize)
    {
        return nullptr;
    }
    memcpy(pszDestination, pcFirst, uDigits);
    pszDestination[uDigits] = '\0';
    *puLength = uDigits;
    return pszDestination;
}

char* JxIntToString(int64_t nValue, size_t uSize, char* pszDestination, size_t* puLength, EJxBase eBase)
{
    if (nValue >= 0 || uSize == 0 || pszDestination == nullptr || puLength == nullptr)
    {
        return JxUintToString(nValue, uSize, pszDestination, puLength, eBase);
    }
    *pszDestination = '-';
    *puLength = 0;
    if (JxUintToString(0 - static_cast<uint64_t>(nValue), uSize - 1, pszDestination + 1, puLength, eBase) == nullptr)
    {
        return nullptr;
    }
    ++*puLength;
    return pszDestination;
}

uint64_t JxStringToUint(const char* pszText, EJxBase eBase, JxResult* pres, size_t* puUsed)
{
    JxResult resIgnored;
    JxResult& rres = pres != nullptr ? *pres : resIgnored;
    size_t uUsedIgnored;
    size_t& ruUsed = puUsed != nullptr ? *puUsed : uUsedIgnored;

    ruUsed = 0;
    if (pszText == nullptr || *pszText == '\0' || !IsBase(eBase))
    {
        rres = resFE_INVALID_ARGUMENT;
        return 0;
    }

    const unsigned uBase = static_cast<unsigned>(eBase);
    uint64_t uValue = 0;
    rres = resFE_FAIL;
    for (; pszText[ruUsed] != '\0'; ++ruUsed)
    {
        const unsigned uDigit = DigitValue(pszText[ruUsed]);
        if (uDigit >= uBase)
        {
            return puUsed != nullptr ? uValue : 0;
        }
        if (__builtin_mul_overflow(uValue, uBase, &uValue) || __builtin_add_overflow(uValue, uDigit, &uValue))
        {
            return 0;
        }
    }
    rres = resS_OK;
    return uValue;
}

int64_t JxStringToInt(const char* pszText, EJxBase eBase, JxResult* pres, size_t* puUsed)
{
    constexpr uint64_t uMAX_POSITIVE = std::numeric_limits<int64_t>::max();

    const bool bNegative = pszText != nullptr && *pszText == '-';
    JxResult res;
    const uint64_t uMagnitude = JxStringToUint(bNegative ? pszText + 1 : pszText, eBase, &res, puUsed);
    if (bNegative && puUsed != nullptr)
    {
        ++*puUsed;
    }
    const bool bFits = uMagnitude <= uMAX_POSITIVE + (bNegative ? 1 : 0);
    if (pres != nullptr)
    {
        *pres = bFits ? res : resFE_FAIL;
    }
    if (!bFits)
    {
        return 0;
    }
    return static_cast<int64_t>(bNegative ? 0 - uMagnitude : uMagnitude);
}

size_t JxByteArrayNumberToString(const uint8_t* puNumber, size_t uNumberSize, char* pszText, size_t uTextSize,
                                 EJxBase eBase)
{
    if (puNumber == nullptr || uNumberSize == 0 || pszText == nullptr || uTextSize == 0 || !IsBase(eBase))
    {
        return 0;
    }

    std::vector<uint8_t> vecNumber(puNumber, puNumber + uNumberSize);
    std::span<uint8_t> rest(vecNumber);
    std::string strDigits; // The least significant first.
    while (!rest.empty())
    {
        if (rest.front() == 0)
        {
            rest = rest.subspan(1);
            continue;
        }
        strDigits += DigitCharacter(Divide(rest, static_cast<unsigned>(eBase)));
    }
    if (strDigits.empty())
    {
        strDigits += DigitCharacter(0);
    }

    const size_t uWritten = std::min(strDigits.size(), uTextSize);
    std::copy_n(strDigits.rbegin(), uWritten, pszText);
    if (uWritten < uTextSize)
    {
        pszText[uWritten] = '\0';
    }
    return uWritten;
}

JxResult JxStringToByteArrayNumber(const char* pszText, EJxBase eBase, uint8_t* puNumber, size_t uNumberSize)
{
    if (pszText == nullptr || *pszText == '\0' || puNumber == nullptr || !IsBase(eBase))
    {
        return resFE_INVALID_ARGUMENT;
    }

    const unsigned uBase = static_cast<unsigned>(eBase);
    memset(puNumber, 0, uNumberSize);
    for (; *pszText != '\0'; ++pszText)
    {
        const unsigned uDigit = DigitValue(*pszText);
        if (uDigit >= uBase || !MultiplyAndAdd({puNumber, uNumberSize}, uBase, uDigit))
        {
            return resFE_FAIL;
        }
    }
    return resS_OK;
}

size_t JxByteArrayToHexString(bool bUpperCase, const uint8_t* puData, size_t uAsciiSize, char* pszHex,
                              size_t uHexBufSize)
{
    JX_ASSERT(uHexBufSize >= uAsciiSize * 2);
    if (uAsciiSize == 0 || uHexBufSize <= 1)
    {
        return 0;
    }
    const char* pszDigits = bUpperCase ? "0123456789ABCDEF" : "0123456789abcdef";
    const size_t uBytes = std::min(uAsciiSize, (uHexBufSize - 1) / 2);
    char* pcNext = pszHex;
    for (const uint8_t uByte : std::span(puData, uBytes))
    {
        *pcNext++ = pszDigits[uByte >> 4];
        *pcNext++ = pszDigits[uByte & 0xF];
    }
    *pcNext = '\0';
    return 2 * uBytes;
}

size_t JxHexStringToByteArray(const char* pszHex, size_t uHexSize, uint8_t* puData, size_t uAsciiBufSize,
                              JxResult* pres)
{
    if (pres != nullptr)
    {
        *pres = resFE_FAIL;
    }
    else
    {
        JX_ASSERT(uHexSize % 2 == 0);
        JX_ASSERT(uAsciiBufSize >= uHexSize / 2);
    }
    if (uHexSize % 2 != 0 || uAsciiBufSize < uHexSize / 2)
    {
        return 0;
    }

    for (size_t uByte = 0; uByte < uHexSize / 2; ++uByte)
    {
        const unsigned uHigh = DigitValue(pszHex[2 * uByte]);
        const unsigned uLow = DigitValue(pszHex[2 * uByte + 1]);
        if (uHigh > 0xF || uLow > 0xF)
        {
            if (pres == nullptr)
            {
                JX_ASSERT(false);
            }
            return uByte;
        }
        puData[uByte] = static_cast<uint8_t>(uHigh << 4 | uLow);
    }
    if (pres != nullptr)
    {
        *pres = resS_OK;
    }
    return uHexSize / 2;
}

size_t JxVsnprintf(char* pszBuffer, size_t uSize, const char* pszFormat, va_list arguments)
{
    const int nLength = vsnprintf(pszBuffer, uSize, pszFormat, arguments);
    if (nLength < 0)
    {
        if (uSize != 0)
        {
            *pszBuffer = '\0';
        }
        return 0;
    }
    return std::min<size_t>(nLength, uSize);
}

size_t JxSnprintf(char* pszBuffer, size_t uSize, const char* pszFormat, ...)
{
    va_list arguments;
    va_start(arguments, pszFormat);
    const size_t uLength = JxVsnprintf(pszBuffer, uSize, pszFormat, arguments);
    va_end(arguments);
    return uLength;
}

int JxStringCaseCompare(const char* pszA, const char* pszB)
{
    return strcasecmp(pszA, pszB);
}

int JxStringCaseCompareLength(const char* pszA, const char* pszB, size_t uLength)
{
    return strncasecmp(pszA, pszB, uLength);
}

size_t JxStrError(char* pszBuffer, size_t uSize, int nError)
{
    char szScratch[128];
    return JxSnprintf(pszBuffer, uSize, "%s", strerror_r(nError, szScratch, sizeof(szScratch)));
}

} // namespace JxTech
