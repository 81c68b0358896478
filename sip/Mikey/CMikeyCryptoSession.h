#pragma once

#include "Mikey/CMikeyKey.h"
#include "Mikey/CMikeyPrf.h"
#include "Mikey/CMikeySecurityPolicy.h"

#include <memory>

namespace JxTech
{

// What the keys of all crypto sessions of a bundle are made from.
struct SMikeyKeyMaterial
{
    uint32_t m_uCsbId = 0; // The bundle's identifier.
    CBlob m_blobRandom;
    std::vector<CMikeyKey> m_vecKeys;
};

// One protected media stream of a crypto session bundle, which creates it.
class CMikeyCryptoSession
{
public:
    static constexpr unsigned uMAX_KEY_LENGTH = 255;

    CMikeyCryptoSession(std::shared_ptr<const SMikeyKeyMaterial> pMaterial, uint8_t uCsId,
                        const CMikeySecurityPolicy& rPolicy)
        : m_pMaterial(std::move(pMaterial)), m_policy(rPolicy), m_uCsId(uCsId)
    {
    }

    const CMikeySecurityPolicy& GetSecurityPolicy() const { return m_policy; }

    // The session's next key, with its salt: each call uses up one key of the bundle. A derived key has
    // uKeyLength bytes. resS_NOT_FOUND when there is none left. It is empty unless the answer is resS_OK.
    JxResult GetTek(unsigned uKeyLength, CMikeyKey& rTek);
    // The like for the three keys that are derived from the next TGK; TEKs before it are passed over. Null: not wanted.
    JxResult GetKeys(unsigned uAuthenticationKeyLength, unsigned uEncryptionKeyLength, unsigned uSaltingKeyLength,
                     CMikeyKey* pAuthenticationKey, CMikeyKey* pEncryptionKey, CMikeyKey* pSaltingKey);

    // The same stream, protected alike, with the same keys left.
    bool Match(const CMikeyCryptoSession& rOther) const;

    void DumpToString(CString& rstrText, bool bIndent) const; // Without the keys.

    uint32_t GetSsrc() const { return m_uSsrc; } // 0: not yet known.
    void SetSsrc(uint32_t uSsrc) { m_uSsrc = uSsrc; }
    uint32_t GetRoc() const { return m_uRoc; }
    void SetRoc(uint32_t uRoc) { m_uRoc = uRoc; }

private:
    std::span<const CMikeyKey> GetKeysLeft() const { return std::span(m_pMaterial->m_vecKeys).subspan(m_uNextKey); }
    JxResult Derive(const CMikeyKey& rTgk, CMikeyPrf::EConstant eConstant, unsigned uLength, CBlob& rblobKey) const;

    std::shared_ptr<const SMikeyKeyMaterial> m_pMaterial;
    CMikeySecurityPolicy m_policy;
    size_t m_uNextKey = 0;
    uint32_t m_uSsrc = 0;
    uint32_t m_uRoc = 0; // The rollover counter.
    uint8_t m_uCsId;
};

} // namespace JxTech
