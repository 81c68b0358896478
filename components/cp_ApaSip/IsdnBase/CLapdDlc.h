#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace JxTech
{

inline constexpr size_t nMAX_DLC_SIZE = 1024;
inline constexpr int nGROUP_TEI = 127;

// One frame of a D channel, from its first address octet, without flags and check sequence.
class CLapdDlc
{
public:
    enum class EKind
    {
        eINFORMATION,
        eSUPERVISORY,
        eUNNUMBERED
    };

    static constexpr size_t uUNNUMBERED_HEADER = 3;
    static constexpr size_t uNUMBERED_HEADER = 4;

    CLapdDlc() = default;
    CLapdDlc(std::initializer_list<uint8_t> octets) : m_vecOctets(octets) {}
    explicit CLapdDlc(std::span<const uint8_t> octets) : m_vecOctets(octets.begin(), octets.end()) {}

    size_t GetLength() const { return m_vecOctets.size(); }
    std::span<const uint8_t> GetOctets() const { return m_vecOctets; }

    // What a short frame lacks reads as 0.
    uint8_t operator[](size_t uIndex) const { return uIndex < GetLength() ? m_vecOctets[uIndex] : 0; }
    void Set(size_t uIndex, uint8_t uOctet)
    {
        m_vecOctets.resize(std::max(GetLength(), uIndex + 1));
        m_vecOctets[uIndex] = uOctet;
    }

    int GetSapi() const { return (*this)[0] >> 2; }
    bool GetCr() const { return ((*this)[0] & 0x02) != 0; }
    int GetTei() const { return (*this)[1] >> 1; }
    void SetTei(int nTei) { Set(1, static_cast<uint8_t>(nTei << 1 | 1)); }

    EKind GetKind() const
    {
        const uint8_t uControl = (*this)[2];
        return (uControl & 1) == 0   ? EKind::eINFORMATION
               : (uControl & 2) == 0 ? EKind::eSUPERVISORY
                                     : EKind::eUNNUMBERED;
    }
    size_t GetHeaderLength() const { return GetKind() == EKind::eUNNUMBERED ? uUNNUMBERED_HEADER : uNUMBERED_HEADER; }
    std::span<const uint8_t> GetInformation() const
    {
        return GetOctets().subspan(std::min(GetHeaderLength(), GetLength()));
    }

private:
    std::vector<uint8_t> m_vecOctets;
};

} // namespace JxTech
