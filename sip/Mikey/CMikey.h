#pragma once

#include "Mikey/CMikeyPreSharedKeyCache.h"
#include "Mikey/CMikeyReplayCache.h"

#include <memory>
#include <optional>

namespace JxTech
{

struct SMikeySettings
{
    // Bits of a set. Only the pre-shared key method is built.
    enum EKeyAgreementMethod : uint8_t
    {
        eKAM_DH_HMAC = 1,
        eKAM_DH_SIGN = 2,
        eKAM_PK = 4,
        eKAM_PS = 8
    };
    enum EEncryptionAlgorithm : uint8_t
    {
        eEA_NULL = 0,
        eEA_AES_CM_128 = 1
    };
    enum EMacAlgorithm : uint8_t
    {
        eMA_NULL = 0,
        eMA_HMAC_SHA_1_160 = 1
    };

    EKeyAgreementMethod m_eKeyAgreementMethod = eKAM_PS; // Of the messages to build.
    uint8_t m_uKeyAgreementMethodsEnabled = 0xFF;

    // What protects the keys and the messages. Without them the description that carries the messages must
    // be protected itself.
    EEncryptionAlgorithm m_eEncryptionAlgorithm = eEA_NULL;
    EMacAlgorithm m_eMacAlgorithm = eMA_NULL;

    std::optional<CMikeyIdentity> m_localIdentity;
    bool m_bIdentitiesIncluded = true; // In the messages.

    // The application's own keys, for peers whom the library's cache does not know.
    std::shared_ptr<CMikeyPreSharedKeyCache> m_pPreSharedKeyCache;

    unsigned m_uReplayCacheSize = 588; // In bytes, 32 for a message.
    uint64_t m_uMaximumClockSkewMs = 0xFFFFFFFF;
    uint64_t m_uMaximumPreSharedKeyValidityPeriodMs = 0; // For who inserts keys; the caches take any period.
};

// What crypto session bundles have in common: the settings that they begin with, the pre-shared keys and the messages
// that came before.
//
// Any thread may use it.
class CMikey
{
public:
    explicit CMikey(const SMikeySettings& rstSettings)
        : m_stSettings(rstSettings), m_replayCache(rstSettings.m_uReplayCacheSize, rstSettings.m_uMaximumClockSkewMs)
    {
    }

    const SMikeySettings& GetSettings() const { return m_stSettings; }
    CMikeyPreSharedKeyCache& GetPreSharedKeyCache() { return m_preSharedKeyCache; }
    CMikeyReplayCache& GetReplayCache() { return m_replayCache; }

    void DumpToString(CString& rstrText, bool bIndent) const;

private:
    const SMikeySettings m_stSettings;
    CMikeyPreSharedKeyCache m_preSharedKeyCache;
    CMikeyReplayCache m_replayCache;
};

} // namespace JxTech
