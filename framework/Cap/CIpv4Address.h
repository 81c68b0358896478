#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>

namespace JxTech
{

// An IPv4 address as its four bytes, in the order of the dotted text.
class CIpv4Address
{
public:
    constexpr CIpv4Address() = default; // 0.0.0.0
    explicit CIpv4Address(const char* pszAddress) { Set(pszAddress); }

    uint8_t GetByte0() const { return m_au[0]; }
    uint8_t GetByte1() const { return m_au[1]; }
    uint8_t GetByte2() const { return m_au[2]; }
    uint8_t GetByte3() const { return m_au[3]; }
    void SetByte0(uint8_t u) { m_au[0] = u; }
    void SetByte1(uint8_t u) { m_au[1] = u; }
    void SetByte2(uint8_t u) { m_au[2] = u; }
    void SetByte3(uint8_t u) { m_au[3] = u; }

    // Reads dotted text; what follows it is not looked at. The address stays when it is refused.
    bool Set(const char* pszAddress);
    // Answers the length, or uSize when the text was cut.
    size_t GetString(char* pszBuffer, size_t uSize) const;

    // In the order of the bytes.
    auto operator<=>(const CIpv4Address&) const = default;

    bool IsInRange(const CIpv4Address& rLow, const CIpv4Address& rHigh) const
    {
        return *this >= rLow && *this <= rHigh;
    }

private:
    uint8_t m_au[4] = {};
};

} // namespace JxTech
