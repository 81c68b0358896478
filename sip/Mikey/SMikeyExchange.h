#pragma once

#include "Mikey/CMikeyMessage.h"
#include "Mikey/CMikeyPrf.h"

namespace JxTech
{

// What the messages of one exchange have in common. The keys that protect them are made from it and from the key that
// both sides share; an empty shared key makes empty ones.
struct SMikeyExchange
{
    CBlob GetAuthenticationKey(const CBlob& rblobPreSharedKey) const;

    // Encrypts and decrypts.
    JxResult CryptKeyData(const CBlob& rblobPreSharedKey, CBlob& rblobData) const;

    std::array<uint8_t, sizeof(uint64_t)> GetTimestampBytes() const;

    uint32_t m_uCsbId = 0;
    CBlob m_blobRandom;
    CMikeyMessage::STimestamp m_stTimestamp; // Of the initiation.

private:
    CBlob GenerateKey(const CBlob& rblobPreSharedKey, CMikeyPrf::EConstant eConstant, unsigned uLength) const;
};

} // namespace JxTech
