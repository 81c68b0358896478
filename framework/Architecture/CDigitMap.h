#pragma once

#include "Cap/CString.h"
#include "Cap/CVector.h"

namespace JxTech
{

enum EDigitMapResult
{
    eDIGIT_MAP_QUALIFIED = 0,       // A complete number.
    eDIGIT_MAP_UNDER_QUALIFIED = 1, // More digits can make one.
    eDIGIT_MAP_OVER_QUALIFIED = 2   // No pattern matches any more.
};

// Tells while a caller dials whether the digits so far are a number: 911, or (0T|[2-9]xxxxxx|011x.T).
//
// x is any digit, [..] one of a set, T the end of dialling, and a dot after one of them means any count.
class CDigitMap
{
public:
    static constexpr unsigned uMAX_SIZE = 511;
    static constexpr unsigned uNO_PATTERN = 0xFFFFFFFF;

    // False for a text that is no digit map. The patterns before the fault are in force all the same.
    bool Set(const char* pszDigitMap);

    // ruIndex receives the place of the first pattern that matches completely, or uNO_PATTERN.
    EDigitMapResult Apply(const char* pszDigits, unsigned& ruIndex) const;

private:
    CVector<CString> m_vecstrPatterns; // As written, without blanks.
};

} // namespace JxTech
