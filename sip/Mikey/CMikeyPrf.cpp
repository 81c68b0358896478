// The block functions of SHA-1 work without the allocations that every context of the newer ones costs.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "Mikey/CMikeyPrf.h"

#include "Mikey/MikeyResults.h"

#include <algorithm>
#include <array>

#include <openssl/sha.h>

namespace JxTech
{

namespace
{

using CDigest = std::array<uint8_t, SHA_DIGEST_LENGTH>;

// HMAC-SHA-1 under one key of at most a block.
class CHMacSha1
{
public:
    // Both padded key blocks are hashed once here, and Calculate() goes on from copies of the two
    // states, which saves two blocks of hashing on each call.
    explicit CHMacSha1(std::span<const uint8_t> key) : m_stInner(Begin(key, 0x36)), m_stOuter(Begin(key, 0x5C)) {}

    CDigest Calculate(std::span<const uint8_t> first, std::span<const uint8_t> second = {}) const
    {
        CDigest digest;
        SHA_CTX stContext = m_stInner;
        SHA1_Update(&stContext, first.data(), first.size());
        SHA1_Update(&stContext, second.data(), second.size());
        SHA1_Final(digest.data(), &stContext);
        stContext = m_stOuter;
        SHA1_Update(&stContext, digest.data(), digest.size());
        SHA1_Final(digest.data(), &stContext);
        return digest;
    }

private:
    static SHA_CTX Begin(std::span<const uint8_t> key, uint8_t uPad)
    {
        // A key shorter than the block counts as filled up with zeros, and zero XOR pad is the pad
        // itself, hence the fill first. A key over 64 bytes would run past auBlock; P() is given
        // at most 32.
        std::array<uint8_t, SHA_CBLOCK> auBlock;
        auBlock.fill(uPad);
        std::transform(key.begin(), key.end(), auBlock.begin(),
                       [=](uint8_t uByte) { return static_cast<uint8_t>(uByte ^ uPad); });
        SHA_CTX stContext;
        SHA1_Init(&stContext);
        SHA1_Update(&stContext, auBlock.data(), auBlock.size());
        return stContext;
    }

    const SHA_CTX m_stInner;
    const SHA_CTX m_stOuter;
};

// Adds the output of one part of the input key.
void P(std::span<const uint8_t> keyPart, std::span<const uint8_t> label, std::span<uint8_t> output)
{
    const CHMacSha1 hmac(keyPart);
    CDigest chain = hmac.Calculate(label);
    // Each block is the HMAC of chain and label, while the chain moves on by an HMAC of itself
    // alone. For 30 bytes of output the first block gives 20 and the second its first 10.
    while (!output.empty())
    {
        const CDigest block = hmac.Calculate(chain, label);
        const size_t uSize = std::min(output.size(), block.size());
        std::transform(output.begin(), output.begin() + uSize, block.begin(), output.begin(), std::bit_xor<uint8_t>());
        output = output.subspan(uSize);
        chain = hmac.Calculate(chain);
    }
}

} // namespace

// Splits the input key into parts of 32 bytes and XORs the streams that P() makes of them: 48
// bytes give parts of 32 and 16. rblobKey must be another blob than the two inputs, as it is
// overwritten before their bytes are read.
JxResult CMikeyPrf::GenerateKeyFromTgk(const CBlob& rblobTgk, EConstant eConstant, uint8_t uCsId, uint32_t uCsbId,
                                       const CBlob& rblobRandom, unsigned uKeyLength, CBlob& rblobKey)
{
    constexpr size_t uKEY_PART_SIZE = 32;

    if (rblobTgk.IsEmpty() || rblobRandom.GetSize() > uMAX_RANDOM_SIZE || uKeyLength == 0)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyPrf (static) - ::GenerateKeyFromTgk() invalid arguments");
        return resFE_INVALID_ARGUMENT;
    }
    if (const JxResult res = rblobKey.ReserveCapacity(uKeyLength); JxFailed(res))
    {
        return res;
    }
    rblobKey.Resize(uKeyLength);
    const std::span<uint8_t> key(rblobKey.GetFirstIndexPtr(), uKeyLength);
    // P() XORs into what is there, so old bytes would spoil the key.
    std::fill(key.begin(), key.end(), 0);

    const auto Byte = [](uint32_t uValue, unsigned uShift) { return static_cast<uint8_t>(uValue >> uShift); };
    // Highest byte first, whatever the byte order of the machine: eTEK gives 2A D0 1C 64.
    const std::array<uint8_t, 9> auHeader = {
        Byte(eConstant, 24), Byte(eConstant, 16), Byte(eConstant, 8), Byte(eConstant, 0), uCsId,
        Byte(uCsbId, 24),    Byte(uCsbId, 16),    Byte(uCsbId, 8),    Byte(uCsbId, 0)};
    std::array<uint8_t, auHeader.size() + uMAX_RANDOM_SIZE> auLabel;
    const std::span<const uint8_t> random = rblobRandom.Span();
    const auto itEnd =
        std::copy(random.begin(), random.end(), std::copy(auHeader.begin(), auHeader.end(), auLabel.begin()));
    // Ends where the random value does, as the rest of auLabel is unset: 16 random bytes give a
    // label of 25.
    const std::span<const uint8_t> label(auLabel.begin(), itEnd);

    for (std::span<const uint8_t> rest = rblobTgk.Span(); !rest.empty();)
    {
        const size_t uSize = std::min(rest.size(), uKEY_PART_SIZE);
        P(rest.first(uSize), label, key);
        rest = rest.subspan(uSize);
    }
    return resS_OK;
}

} // namespace JxTech
