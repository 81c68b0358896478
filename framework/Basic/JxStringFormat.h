#pragma once

#include "Basic/Result.h"

#include <cstdarg>
#include <cstddef>

namespace JxTech
{

enum class EJxBase : unsigned
{
    eBINARY = 2,
    eOCTAL = 8,
    eDECIMAL = 10,
    eHEXADECIMAL = 16
};

// Numbers to text. Null and a length of 0 when the digits and their NUL do not fit, or for another base.
char* JxUintToString(uint64_t uValue, size_t uSize, char* pszDestination, size_t* puLength, EJxBase eBase);
char* JxIntToString(int64_t nValue, size_t uSize, char* pszDestination, size_t* puLength, EJxBase eBase);

// The whole text as a number: no sign (JxStringToInt: an optional "-"), no prefix, no blanks.
//
// A text that ends in something else fails; with puUsed the value so far and the place of the first wrong
// character are handed out all the same. Both out-parameters may be null.
uint64_t JxStringToUint(const char* pszText, EJxBase eBase, JxResult* pres, size_t* puUsed);
int64_t JxStringToInt(const char* pszText, EJxBase eBase, JxResult* pres, size_t* puUsed);

// Unsigned numbers of any length, most significant byte first.
//
// The text gets a NUL only where room is left behind the last digit; the count of characters is answered.
size_t JxByteArrayNumberToString(const uint8_t* puNumber, size_t uNumberSize, char* pszText, size_t uTextSize,
                                 EJxBase eBase);
JxResult JxStringToByteArrayNumber(const char* pszText, EJxBase eBase, uint8_t* puNumber, size_t uNumberSize);

// Bytes to pairs of hexadecimal digits and back. Answer the count of characters or bytes written.
size_t JxByteArrayToHexString(bool bUpperCase, const uint8_t* puData, size_t uAsciiSize, char* pszHex,
                              size_t uHexBufSize);
size_t JxHexStringToByteArray(const char* pszHex, size_t uHexSize, uint8_t* puData, size_t uAsciiBufSize,
                              JxResult* pres);

// Bounded printf: the text always ends with a NUL. Answers its length, or uSize when it was cut.
[[gnu::format(printf, 3, 0)]] size_t JxVsnprintf(char* pszBuffer, size_t uSize, const char* pszFormat,
                                                 va_list arguments);
[[gnu::format(printf, 3, 4)]] size_t JxSnprintf(char* pszBuffer, size_t uSize, const char* pszFormat, ...);

// Without regard to case; negative, 0 or positive.
int JxStringCaseCompare(const char* pszA, const char* pszB);
int JxStringCaseCompareLength(const char* pszA, const char* pszB, size_t uLength);

// The system's text for an error number; answers its length.
size_t JxStrError(char* pszBuffer, size_t uSize, int nError);

} // namespace JxTech
