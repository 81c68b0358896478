/*
 * Fills in a master key field by field and tells whether an index lies in its range. A setter that
 * refuses its argument leaves the field as it was. Lifetimes and limits are only stored here;
 * whoever uses the key has to count and compare.
 */
#include "Srtp/CMasterKey.h"

#include <algorithm>

namespace JxTech
{

namespace
{

template <typename T>
JxResult StoreUpTo(T& rField, T value, T maximum)
{
    if (value > maximum)
    {
        return resFE_INVALID_ARGUMENT;
    }
    rField = value;
    return resS_OK;
}

JxResult StoreBytes(std::span<uint8_t> field, std::span<const uint8_t> bytes)
{
    // What the bytes do not fill becomes zero, so a 16-byte key leaves nothing of an earlier
    // 32-byte one. Callers must have checked that the bytes fit.
    std::fill(std::ranges::copy(bytes, field.begin()).out, field.end(), 0);
    return resS_OK;
}

} // namespace

JxResult CMasterKey::Reset()
{
    *this = {};
    return resS_OK;
}

JxResult CMasterKey::SetMasterKey(std::span<const uint8_t> key)
{
    if (!IsAesKeySize(key.size()))
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_uKeySize = static_cast<unsigned>(key.size());
    return StoreBytes(m_auKey, key);
}

JxResult CMasterKey::SetMasterSalt(std::span<const uint8_t> salt)
{
    return salt.empty() || salt.size() == uSRTP_SALT_SIZE ? StoreBytes(m_auSalt, salt) : resFE_INVALID_ARGUMENT;
}

JxResult CMasterKey::SetKeyDerivationRate(unsigned uExponent)
{
    return StoreUpTo(m_uDerivationExponent, uExponent, 24u);
}

JxResult CMasterKey::SetSrtpLifetime(uint64_t uPackets)
{
    return StoreUpTo(m_uSrtpLifetime, uPackets, uRTP_MASTER_KEY_MAX_LIFETIME);
}

JxResult CMasterKey::SetSrtcpLifetime(uint64_t uPackets)
{
    return StoreUpTo(m_uSrtcpLifetime, uPackets, uRTCP_MASTER_KEY_MAX_LIFETIME);
}

JxResult CMasterKey::SetFromIndex(uint64_t uIndex)
{
    return StoreUpTo(m_uFromIndex, uIndex, uNO_LIMIT);
}

JxResult CMasterKey::SetToIndex(uint64_t uIndex)
{
    return StoreUpTo(m_uToIndex, uIndex, uNO_LIMIT);
}

JxResult CMasterKey::SetMki(std::span<const uint8_t> mki)
{
    return !mki.empty() && mki.size() <= uSRTP_MAX_MKI_SIZE ? StoreBytes(m_auMki, mki) : resFE_INVALID_ARGUMENT;
}

JxResult CMasterKey::SetKeyUsageLimit(uint64_t uPackets)
{
    return StoreUpTo(m_uKeyUsageLimit, uPackets, uNO_LIMIT);
}

bool CMasterKey::Covers(uint64_t uIndex) const
{
    // Unsigned distances from the start make a wrapped range work: from 10 to 5, index 3 gives
    // 2^64-7 <= 2^64-5 and is covered, while index 7 gives 2^64-3 and is not.
    return uIndex - m_uFromIndex <= m_uToIndex - m_uFromIndex;
}

} // namespace JxTech
