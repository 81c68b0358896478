/*
 * Hands out the keys of one crypto session from the key list that it shares with its bundle. The
 * shared material is only read; each session keeps its own position in the list, which GetTek and
 * GetKeys both move on, so the order of their calls decides which key each one gets. A TEK is
 * given out as it is, while a TGK goes through Derive, which mixes in the session and bundle
 * identifiers and the random value.
 */
#include "Mikey/CMikeyCryptoSession.h"

#include "Mikey/CMikeyText.h"

#include <algorithm>

namespace JxTech
{

JxResult CMikeyCryptoSession::GetTek(unsigned uKeyLength, CMikeyKey& rTek)
{
    rTek = {};
    if (m_uNextKey >= m_pMaterial->m_vecKeys.size())
    {
        return resS_NOT_FOUND;
    }

    const CMikeyKey& rKey = m_pMaterial->m_vecKeys[m_uNextKey];
    // The copy brings along the SPI, the validity and any salt; for a TGK only the key itself, and
    // a missing salt, are replaced below.
    CMikeyKey tek = rKey;
    if (!rKey.IsTek())
    {
        JxResult res = Derive(rKey, CMikeyPrf::eTEK, uKeyLength, tek.m_blobKey);
        if (JxSucceeded(res) && !rKey.HasSalt())
        {
            // A derived salt gets the length of the key: with uKeyLength 16 both have 16 bytes. A
            // salt that came with the TGK keeps its own length.
            res = Derive(rKey, CMikeyPrf::eSALTING, uKeyLength, tek.m_blobSalt);
        }
        if (JxFailed(res))
        {
            return res;
        }
        tek.m_eKeyType = CMikeyKey::eTEK_SALT;
    }
    rTek = std::move(tek);
    // Only success uses up the key. After a failed derivation the next call meets the same TGK
    // again.
    ++m_uNextKey;
    return resS_OK;
}

JxResult CMikeyCryptoSession::GetKeys(unsigned uAuthenticationKeyLength, unsigned uEncryptionKeyLength,
                                      unsigned uSaltingKeyLength, CMikeyKey* pAuthenticationKey,
                                      CMikeyKey* pEncryptionKey, CMikeyKey* pSaltingKey)
{
    if (pAuthenticationKey == nullptr && pEncryptionKey == nullptr && pSaltingKey == nullptr)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSession (%p) - ::GetKeys() invalid pointer", this);
        return resFE_INVALID_ARGUMENT;
    }
    const auto emptyAll = [&] {
        for (CMikeyKey* const pKey : {pAuthenticationKey, pEncryptionKey, pSaltingKey})
        {
            if (pKey != nullptr)
            {
                *pKey = {};
            }
        }
    };
    // Done before the search, so that the caller holds no old keys if no TGK is left.
    emptyAll();
    while (!GetKeysLeft().empty() && GetKeysLeft().front().IsTek())
    {
        // With TEK, TEK, TGK left, the position moves from 0 to 2. The TEKs stay passed over even
        // if the call then fails.
        ++m_uNextKey;
    }
    if (GetKeysLeft().empty())
    {
        return resS_NOT_FOUND;
    }

    const CMikeyKey& rTgk = GetKeysLeft().front();
    const struct
    {
        CMikeyKey* m_pKey;
        CMikeyKey::EKeyType m_eType;
        CMikeyPrf::EConstant m_eConstant;
        unsigned m_uLength;
    } astWANTED[] = {
        {pAuthenticationKey, CMikeyKey::eAUTHENTICATION, CMikeyPrf::eAUTHENTICATION, uAuthenticationKeyLength},
        {pEncryptionKey, CMikeyKey::eENCRYPTION, CMikeyPrf::eENCRYPTION, uEncryptionKeyLength},
        {pSaltingKey, CMikeyKey::eSALTING, CMikeyPrf::eSALTING, uSaltingKeyLength}};
    for (const auto& [pKey, eType, eConstant, uLength] : astWANTED)
    {
        if (pKey == nullptr)
        {
            continue;
        }
        *pKey = {eType, rTgk.m_eKeyValidityType, {}, {}, rTgk.m_blobSpi, rTgk.m_blobValidFrom, rTgk.m_blobValidTo};
        // A salting key is put in m_blobSalt and its m_blobKey stays empty; the other two are the
        // reverse.
        const bool bSalt = eType == CMikeyKey::eSALTING;
        if (bSalt && rTgk.HasSalt())
        {
            // The TGK's own salt is taken whole, whatever uSaltingKeyLength says.
            pKey->m_blobSalt = rTgk.m_blobSalt;
        }
        else if (const JxResult res = Derive(rTgk, eConstant, uLength, bSalt ? pKey->m_blobSalt : pKey->m_blobKey);
                 JxFailed(res))
        {
            // Keys derived earlier in this loop go too: the caller gets all that it asked for or
            // none.
            emptyAll();
            return res;
        }
    }
    // One TGK for each call, however many keys were wanted. Keys that belong together must be
    // asked for in one call, or they come from different TGKs.
    ++m_uNextKey;
    return resS_OK;
}

bool CMikeyCryptoSession::Match(const CMikeyCryptoSession& rOther) const
{
    // Compares contents, so sessions of different bundle objects can match. Keys already used do
    // not count, but how far each session has come does, through the keys left.
    return m_uRoc == rOther.m_uRoc && m_uSsrc == rOther.m_uSsrc && m_policy.Match(rOther.m_policy) &&
           m_pMaterial->m_uCsbId == rOther.m_pMaterial->m_uCsbId && m_uCsId == rOther.m_uCsId &&
           m_pMaterial->m_blobRandom == rOther.m_pMaterial->m_blobRandom &&
           std::ranges::equal(GetKeysLeft(), rOther.GetKeysLeft());
}

void CMikeyCryptoSession::DumpToString(CString& rstrText, bool bIndent) const
{
    CMikeyText text(rstrText, "IMikeyCryptoSession", this, bIndent);
    text.AddObject(m_policy);
    // Both identifiers are in hexadecimal without a prefix, so 255 reads ff; Roc and Ssrc below
    // are decimal.
    text.Add("CsbId = %0x\n", m_pMaterial->m_uCsbId);
    text.Add("CsId = %0x\n", m_uCsId);
    text.AddObjects("MikeyKey", GetKeysLeft(), "No Mikey Keys.\n");
    text.AddBytes("Random:Data", m_pMaterial->m_blobRandom);
    text.Add("Roc = %u.\n", m_uRoc);
    text.Add("Ssrc = %u.\n", m_uSsrc);
}

JxResult CMikeyCryptoSession::Derive(const CMikeyKey& rTgk, CMikeyPrf::EConstant eConstant, unsigned uLength,
                                     CBlob& rblobKey) const
{
    // A policy from outside may name any length.
    if (uLength > uMAX_KEY_LENGTH)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSession(%p)::Derive-a key of %u bytes is too long", this, uLength);
        return resFE_INVALID_ARGUMENT;
    }
    // The constant keeps the keys from one TGK apart, and m_uCsId does so for the sessions of a
    // bundle, which share all the rest.
    return CMikeyPrf::GenerateKeyFromTgk(rTgk.m_blobKey, eConstant, m_uCsId, m_pMaterial->m_uCsbId,
                                         m_pMaterial->m_blobRandom, uLength, rblobKey);
}

} // namespace JxTech
