/*
 * Computes three kinds of CRC bytewise, each with a 256-entry table built at compile time. Begin
 * picks the type and start value, Update folds the data into m_uValue, and End inverts and returns
 * it. A refused End leaves the computation running, so the caller can still finish it with the
 * right overload.
 */
#include "Crypto/CCrc.h"

#include "Basic/FrameworkTraceNodes.h"

#include <array>

namespace JxTech
{

namespace
{

constexpr std::array<uint32_t, 256> MakeTable(uint32_t uPolynomial)
{
    std::array<uint32_t, 256> auTable{};
    for (uint32_t uByte = 0; uByte < auTable.size(); ++uByte)
    {
        uint32_t uValue = uByte;
        for (int nBit = 0; nBit < 8; ++nBit)
        {
            // Bits leave at the low end, and each 1 that drops out mixes in the polynomial. With
            // 0x8408, byte 1 becomes 0x8408 in the first round and 0x1189 after eight.
            uValue = (uValue >> 1) ^ ((uValue & 1) != 0 ? uPolynomial : 0);
        }
        auTable[uByte] = uValue;
    }
    return auTable;
}

// In the order of EType. The polynomials are written with their lowest power first, as the checks take the bits.
constexpr std::array<uint32_t, 256> ms_aauTABLES[] = {MakeTable(0x8408), MakeTable(0xEDB88320), MakeTable(0x82F63B78)};

JxResult Refuse(const CCrc* pThis, const char* pszText, JxResult res)
{
    JxTrace2(nullptr, g_stFrameworkCrypto, "CCrc(%p)::%s", static_cast<const void*>(pThis), pszText);
    return res;
}

} // namespace

JxResult CCrc::Begin(EType eType)
{
    if (m_bRunning)
    {
        return Refuse(this, "Begin-Invalid state.", resFE_INVALID_STATE);
    }
    m_eType = eType;
    // The 16-bit table has no higher bits, so with this start value the upper half stays zero.
    m_uValue = eType == eTYPE_CRC16 ? 0xFFFF : 0xFFFFFFFF;
    m_bRunning = true;
    return resS_OK;
}

JxResult CCrc::Update(const uint8_t* puData, unsigned uSize)
{
    if (puData == nullptr)
    {
        return Refuse(this, "Update-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    if (!m_bRunning)
    {
        return Refuse(this, "Update-Invalid state.", resFE_INVALID_STATE);
    }
    // Begin stores the type unchecked; this test keeps the table index in range.
    if (m_eType >= std::size(ms_aauTABLES))
    {
        return Refuse(this, "Update-Invalid CRC type.", resFE_FAIL);
    }
    const std::array<uint32_t, 256>& rauTable = ms_aauTABLES[m_eType];
    for (const uint8_t uByte : std::span(puData, uSize))
    {
        m_uValue = rauTable[(m_uValue ^ uByte) & 0xFF] ^ (m_uValue >> 8);
    }
    return resS_OK;
}

JxResult CCrc::Update(const CBlob* pData)
{
    // A null blob is passed on as null data, so the other Update refuses and traces it.
    return Update(pData == nullptr ? nullptr : pData->GetFirstIndexPtr(), pData == nullptr ? 0 : pData->GetSize());
}

JxResult CCrc::End(uint32_t* puCrc)
{
    if (!m_bRunning)
    {
        return Refuse(this, "End-Invalid state.", resFE_INVALID_STATE);
    }
    if (puCrc == nullptr || m_eType == eTYPE_CRC16)
    {
        return Refuse(this, "End-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    m_bRunning = false;
    *puCrc = m_eType == eTYPE_CRC32C ? __builtin_bswap32(~m_uValue) : ~m_uValue;
    return resS_OK;
}

JxResult CCrc::End(uint16_t* puCrc)
{
    if (!m_bRunning)
    {
        return Refuse(this, "End-Invalid state.", resFE_INVALID_STATE);
    }
    if (puCrc == nullptr || m_eType != eTYPE_CRC16)
    {
        return Refuse(this, "End-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    m_bRunning = false;
    *puCrc = static_cast<uint16_t>(~m_uValue);
    return resS_OK;
}

} // namespace JxTech
