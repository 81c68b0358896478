/*
 * Converts bytes to Base64 text and back, carrying incomplete groups from one Update to the next.
 * Encoding works on groups of 3 bytes, decoding on groups of 4 characters; what does not fill a
 * group waits in m_auPending, with its length in m_uPending. Update first completes a waiting
 * group, then converts the whole groups of its input directly and keeps the rest. End writes the
 * padded last group when encoding, and fails when decoding stopped inside a group. The blob
 * versions ask for the size first, then convert into the reserved space.
 */
#include "Crypto/CBase64.h"

#include "Basic/FrameworkTraceNodes.h"

#include <algorithm>
#include <array>

namespace JxTech
{

namespace
{

constexpr char ms_aszCHARACTERS[][65] = {
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/",
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_",
};
// Cannot collide with a decoded value, as those end at 63.
constexpr uint8_t uNO_VALUE = 0xFF;
constexpr unsigned uMAX_INPUT = 0x80000000; // Its text still has a size.

// Inverts an alphabet: the character is the index, its 6-bit value the entry. Everything outside
// the alphabet, "=" included, keeps uNO_VALUE.
constexpr std::array<uint8_t, 256> MakeValues(const char* pszCharacters)
{
    std::array<uint8_t, 256> auValues{};
    auValues.fill(uNO_VALUE);
    for (uint8_t uValue = 0; uValue < 64; ++uValue)
    {
        auValues[static_cast<uint8_t>(pszCharacters[uValue])] = uValue;
    }
    return auValues;
}

constexpr std::array<uint8_t, 256> ms_aauVALUES[] = {MakeValues(ms_aszCHARACTERS[0]), MakeValues(ms_aszCHARACTERS[1])};

JxResult Refuse(const CBase64* pThis, const char* pszText, JxResult res)
{
    JxTrace2(nullptr, g_stFrameworkCrypto, "CBase64(%p)::%s", static_cast<const void*>(pThis), pszText);
    return res;
}

} // namespace

JxResult CBase64::Begin(EAction eAction, EMode, const uint8_t* puKey, unsigned, const uint8_t* puIv, unsigned)
{
    if (puKey != nullptr || puIv != nullptr)
    {
        return Refuse(this, "Begin-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    m_eAction = eAction == eACTION_DEFAULT ? eACTION_ENCRYPT : eAction;
    m_uPending = 0;
    return resS_OK;
}

JxResult CBase64::Begin(EAction eAction, EMode eMode, const CBlob*, const CBlob*)
{
    return Begin(eAction, eMode, nullptr, 0, nullptr, 0);
}

// Counts the waiting bytes too, but changes no state. Encoding with 2 waiting and 5 new bytes
// gives 7 / 3 * 4 = 8 characters; the seventh byte is left for later.
unsigned CBase64::GetOutputSize(const uint8_t* puIn, unsigned uInSize) const
{
    const unsigned uTotal = m_uPending + uInSize;
    if (m_eAction == eACTION_ENCRYPT)
    {
        return uTotal / 3 * 4;
    }
    // The input ends inside a group, so its last characters will wait and say nothing about
    // padding.
    if (uTotal % 4 != 0)
    {
        return uTotal / 4 * 3;
    }
    const uint8_t uLast = puIn[uInSize - 1];
    // With a single new character that completes a group, the one before it came with an earlier
    // Update and is the last one waiting.
    const uint8_t uLastButOne = uInSize > 1 ? puIn[uInSize - 2] : m_auPending[m_uPending - 1];
    return uTotal / 4 * 3 - (uLast != '=' ? 0 : uLastButOne != '=' ? 1 : 2);
}

void CBase64::EncodeGroup(const uint8_t* puIn, unsigned uSize, char* pcOut) const
{
    const char* const pszCharacters = ms_aszCHARACTERS[static_cast<unsigned>(m_eAlphabet)];
    // Missing bytes count as zero bits. "Ma" gives 0x4D6100, which splits into 19, 22, 4 and 0;
    // the last place becomes "=", so the text is "TWE=".
    const uint32_t uGroup =
        static_cast<uint32_t>(puIn[0] << 16) | (uSize > 1 ? puIn[1] << 8 : 0) | (uSize > 2 ? puIn[2] : 0);
    pcOut[0] = pszCharacters[uGroup >> 18];
    pcOut[1] = pszCharacters[(uGroup >> 12) & 0x3F];
    pcOut[2] = uSize > 1 ? pszCharacters[(uGroup >> 6) & 0x3F] : '=';
    pcOut[3] = uSize > 2 ? pszCharacters[uGroup & 0x3F] : '=';
}

JxResult CBase64::Decode(const uint8_t* puIn, unsigned uSize, uint8_t* puOut, unsigned& ruWritten, bool& rbPadded) const
{
    const std::array<uint8_t, 256>& rauValues = ms_aauVALUES[static_cast<unsigned>(m_eAlphabet)];
    for (; uSize != 0 && !rbPadded; puIn += 4, uSize -= 4)
    {
        // Padding can only be the last one or two characters. A "=" in the first two places fails
        // the table lookup below.
        const unsigned uPadding = puIn[2] == '=' ? 2 : puIn[3] == '=' ? 1 : 0;
        if (uPadding == 2 && puIn[3] != '=')
        {
            return Refuse(this, "Decode-Failure.", resFE_FAIL);
        }
        uint32_t uGroup = 0;
        for (unsigned u = 0; u < 4; ++u)
        {
            const uint8_t uValue = u < 4 - uPadding ? rauValues[puIn[u]] : 0;
            if (uValue == uNO_VALUE)
            {
                JxTrace2(nullptr, g_stFrameworkCrypto,
                         "CBase64(%p)::Decode-Character is not in the Base64 encoding table : %i.",
                         static_cast<const void*>(this), puIn[u]);
                return resFE_FAIL;
            }
            uGroup = (uGroup << 6) | uValue;
        }
        // Takes the bytes from the top down, with shifts of 16, 8 and 0. "TWE=" gives 0x4D6100
        // and, with one padding character, only 0x4D and 0x61 are written.
        for (unsigned u = 0; u < 3 - uPadding; ++u)
        {
            puOut[ruWritten++] = static_cast<uint8_t>(uGroup >> (16 - 8 * u));
        }
        rbPadded = uPadding != 0;
    }
    return resS_OK;
}

JxResult CBase64::Update(const uint8_t* puIn, unsigned uInSize, uint8_t* puOut, unsigned* puOutSize)
{
    if (puIn == nullptr || uInSize == 0 || uInSize > uMAX_INPUT || puOutSize == nullptr)
    {
        return Refuse(this, "Update-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    if (puOut == nullptr)
    {
        *puOutSize = GetOutputSize(puIn, uInSize);
        return resS_OK;
    }

    *puOutSize = 0;
    const unsigned uGroupSize = m_eAction == eACTION_ENCRYPT ? 3 : 4;
    bool bPadded = false;
    // *puOutSize doubles as the write position, so the output of the second call follows that of
    // the first.
    const auto convert = [&](const uint8_t* puGroups, unsigned uSize) {
        if (m_eAction != eACTION_ENCRYPT)
        {
            return Decode(puGroups, uSize, puOut, *puOutSize, bPadded);
        }
        for (unsigned u = 0; u < uSize; u += 3, *puOutSize += 4)
        {
            EncodeGroup(puGroups + u, 3, reinterpret_cast<char*>(puOut + *puOutSize));
        }
        return resS_OK;
    };

    if (m_uPending != 0)
    {
        // With 2 bytes waiting and 5 new ones to encode, 1 completes the group, 3 form a whole
        // group and 1 waits again.
        const unsigned uTaken = std::min(uGroupSize - m_uPending, uInSize);
        std::copy_n(puIn, uTaken, m_auPending + m_uPending);
        m_uPending += uTaken;
        puIn += uTaken;
        uInSize -= uTaken;
        if (m_uPending < uGroupSize)
        {
            return resS_OK;
        }
        // Reset before converting, so that a failed group is not left waiting at full size.
        m_uPending = 0;
        const JxResult res = convert(m_auPending, uGroupSize);
        if (JxFailed(res))
        {
            return res;
        }
    }

    const unsigned uWhole = uInSize - uInSize % uGroupSize;
    const JxResult res = convert(puIn, uWhole);
    // Padding ends the text: whatever follows it in this input is dropped and does not wait for
    // the next call.
    if (JxSucceeded(res) && !bPadded)
    {
        m_uPending = uInSize - uWhole;
        std::copy_n(puIn + uWhole, m_uPending, m_auPending);
    }
    return res;
}

JxResult CBase64::End(uint8_t* puOut, unsigned* puOutSize)
{
    if (puOutSize == nullptr)
    {
        return Refuse(this, "End-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    *puOutSize = 0;
    if (m_uPending == 0)
    {
        return resS_OK;
    }
    if (m_eAction != eACTION_ENCRYPT)
    {
        return Refuse(this, "End-Failure to decrypt.", resFE_FAIL);
    }
    *puOutSize = 4;
    // A mere question about the size keeps the waiting bytes, so that the real call can still
    // write them.
    if (puOut != nullptr)
    {
        EncodeGroup(m_auPending, m_uPending, reinterpret_cast<char*>(puOut));
        m_uPending = 0;
    }
    return resS_OK;
}

JxResult CBase64::Update(const CBlob* pIn, CBlob* pOut, bool bAppend)
{
    if (pIn == nullptr || pOut == nullptr)
    {
        return Refuse(this, "Update-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    unsigned uSize = 0;
    // This first pass leaves the waiting bytes alone, so the same input can be passed again for
    // the conversion.
    JxResult res = Update(pIn->GetFirstIndexPtr(), pIn->GetSize(), nullptr, &uSize);
    if (JxFailed(res))
    {
        return res;
    }
    const unsigned uStart = bAppend ? pOut->GetSize() : 0;
    // Computed in 64 bits, as the sum can exceed 32. The extra byte keeps the request above zero
    // even if no group is completed; a null output would make the second Update another size
    // query.
    const uint64_t uCapacity = uint64_t{uStart} + uSize + 1;
    res = uCapacity > UINT32_MAX ? resFE_OUT_OF_MEMORY : pOut->ReserveCapacity(static_cast<unsigned>(uCapacity));
    if (JxSucceeded(res))
    {
        res = Update(pIn->GetFirstIndexPtr(), pIn->GetSize(), pOut->GetFirstIndexPtr() + uStart, &uSize);
    }
    // The second Update has replaced uSize with what it really wrote, which is less than the
    // estimate if decoding stopped early at padding.
    return JxFailed(res) ? res : pOut->Resize(uStart + uSize);
}

JxResult CBase64::End(CBlob* pOut, bool bAppend)
{
    uint8_t auTail[4];
    unsigned uSize = 0;
    if (pOut == nullptr)
    {
        return Refuse(this, "End-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    const JxResult res = End(auTail, &uSize);
    if (JxFailed(res))
    {
        return res;
    }
    if (!bAppend)
    {
        pOut->EraseAll();
    }
    return pOut->Append(auTail, uSize);
}

} // namespace JxTech
