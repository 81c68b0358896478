#pragma once

#include "Cap/CString.h"

#include <array>

namespace JxTech
{

// An Ethernet address, kept as its 12 hexadecimal digits in the case in which they were given.
//
// Never all zeros; "0A1B2CFFFFFF" until it is set.
class CMac
{
public:
    using Bytes = std::array<uint8_t, 6>;

    CMac() = default;

    // Both answer false, and keep the address, for an invalid one. Digits stand without separators.
    bool SetMac(const CString& rstrMac);
    bool SetMac(const uint8_t* puMac); // 6 bytes.
    void SetDefault() { *this = CMac(); }

    CString GetMacStr() const { return CString(m_szDigits); }
    Bytes GetMac() const;

    static bool IsValid(const CString& rstrMac);
    static bool IsValid(const uint8_t* puMac);

private:
    char m_szDigits[2 * std::tuple_size_v<Bytes> + 1] = "0A1B2CFFFFFF";
};

} // namespace JxTech
