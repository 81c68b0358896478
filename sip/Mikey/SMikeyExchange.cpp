/*
 * Derives the keys that protect the messages of an exchange and crypts the key data with them.
 * GenerateKey() feeds the shared key, the bundle's identifier and the random value to the
 * pseudo-random function, and the constant it is given sets apart the keys for authentication,
 * encryption and salting. Both sides need equal fields to get equal keys.
 */
#include "Mikey/SMikeyExchange.h"

#include "Cap/ByteCursor.h"
#include "Crypto/CAes.h"
#include "Mikey/MikeyResults.h"

#include <algorithm>

namespace JxTech
{

CBlob SMikeyExchange::GenerateKey(const CBlob& rblobPreSharedKey, CMikeyPrf::EConstant eConstant,
                                  unsigned uLength) const
{
    constexpr uint8_t uNO_CRYPTO_SESSION = 0xFF;

    CBlob blobKey;
    if (!rblobPreSharedKey.IsEmpty())
    {
        CMikeyPrf::GenerateKeyFromTgk(rblobPreSharedKey, eConstant, uNO_CRYPTO_SESSION, m_uCsbId, m_blobRandom, uLength,
                                      blobKey);
    }
    return blobKey;
}

CBlob SMikeyExchange::GetAuthenticationKey(const CBlob& rblobPreSharedKey) const
{
    return GenerateKey(rblobPreSharedKey, CMikeyPrf::eMESSAGE_AUTHENTICATION, CMikeyMessage::uMAC_SIZE);
}

JxResult SMikeyExchange::CryptKeyData(const CBlob& rblobPreSharedKey, CBlob& rblobData) const
{
    constexpr unsigned uKEY_SIZE = 16;
    constexpr unsigned uSALT_SIZE = 14;

    if (rblobData.IsEmpty())
    {
        return resS_OK;
    }
    if (rblobPreSharedKey.IsEmpty())
    {
        JxTrace2(nullptr, g_stMikey, "SMikeyExchange(%p)::CryptKeyData-no key to encrypt or decrypt with", this);
        return resFE_FAIL;
    }

    const CBlob blobKey = GenerateKey(rblobPreSharedKey, CMikeyPrf::eMESSAGE_ENCRYPTION, uKEY_SIZE);
    const CBlob blobSalt = GenerateKey(rblobPreSharedKey, CMikeyPrf::eMESSAGE_SALTING, uSALT_SIZE);
    // The counter block has 2 + 4 + 8 + 2 = 16 bytes. The 14 bytes of salt are combined with all
    // but the last two, which stay zero and count the blocks.
    CBlob blobCounter;
    CByteWriter writer(blobCounter);
    writer.Write<uint16_t>(0);
    writer.Write(m_uCsbId);
    writer.Write(m_stTimestamp.m_uValue);
    writer.Write<uint16_t>(0);
    const std::span<const uint8_t> salt = blobSalt.Span();
    std::transform(salt.begin(), salt.end(), blobCounter.GetFirstIndexPtr(), blobCounter.GetFirstIndexPtr(),
                   std::bit_xor<uint8_t>());

    // In counter mode both directions are the same.
    CAes aes;
    CBlob blobResult;
    JxResult res = aes.Begin(CCipher::eACTION_ENCRYPT, CCipher::eMODE_CTR, &blobKey, &blobCounter);
    res = JxFailed(res) ? res : aes.Update(&rblobData, &blobResult, false);
    res = JxFailed(res) ? res : aes.End(&blobResult, true);
    // The data is replaced on failure too, so a caller must look at the result before using it.
    rblobData = std::move(blobResult);
    return res;
}

std::array<uint8_t, sizeof(uint64_t)> SMikeyExchange::GetTimestampBytes() const
{
    std::array<uint8_t, sizeof(uint64_t)> auBytes;
    for (size_t uIndex = 0; uIndex < auBytes.size(); ++uIndex)
    {
        // Most significant byte first: index 0 shifts by 56, index 7 by 0.
        auBytes[uIndex] = static_cast<uint8_t>(m_stTimestamp.m_uValue >> (56 - 8 * uIndex));
    }
    return auBytes;
}

} // namespace JxTech
