/*
 * Checks and converts Ethernet addresses between 6 bytes and 12 hexadecimal digits. Both setters
 * validate before they write, so a refused address leaves the former one in place.
 */
#include "Network/CMac.h"

#include "Basic/JxAssert.h"
#include "Basic/JxStringFormat.h"

#include <algorithm>
#include <cstring>

namespace JxTech
{

bool CMac::IsValid(const CString& rstrMac)
{
    const std::string_view digits = rstrMac.View();
    // 2 * 6 = 12 digits, not all '0'. An address with colons has 17 characters and fails on its
    // length.
    return digits.size() == 2 * std::tuple_size_v<Bytes> &&
           digits.find_first_not_of("0123456789abcdefABCDEF") == std::string_view::npos &&
           digits.find_first_not_of('0') != std::string_view::npos;
}

bool CMac::IsValid(const uint8_t* puMac)
{
    return std::any_of(puMac, puMac + std::tuple_size_v<Bytes>, [](uint8_t u) { return u != 0; });
}

bool CMac::SetMac(const CString& rstrMac)
{
    if (!IsValid(rstrMac))
    {
        return false;
    }
    // Copies 13 bytes: the 12 digits and the terminating null.
    std::memcpy(m_szDigits, rstrMac.CStr(), sizeof m_szDigits);
    return true;
}

bool CMac::SetMac(const uint8_t* puMac)
{
    if (!JX_ASSERT(puMac != nullptr) || !IsValid(puMac))
    {
        return false;
    }
    JxByteArrayToHexString(true, puMac, std::tuple_size_v<Bytes>, m_szDigits, sizeof m_szDigits);
    return true;
}

CMac::Bytes CMac::GetMac() const
{
    // The size less 1 leaves out the terminating null. The default digits give 0A 1B 2C FF FF FF.
    Bytes auMac{};
    JxHexStringToByteArray(m_szDigits, sizeof m_szDigits - 1, auMac.data(), auMac.size(), nullptr);
    return auMac;
}

} // namespace JxTech
