#include "Mikey/CMikeyCryptoSession.h"

#include "Mikey/CMikeyPrf.h"
#include "Mikey/MikeyResults.h"

namespace JxTech
{

JxResult CMikeyCryptoSession::GetTek(unsigned uKeyLength, CMikeyKey& rTek)
{
    // A policy from outside may name any length.
    if (uKeyLength > uMAX_KEY_LENGTH)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSession(%p)::GetTek-a key of %u bytes is too long", this, uKeyLength);
        return resFE_INVALID_ARGUMENT;
    }
    if (m_uNextKey >= m_pMaterial->m_vecKeys.size())
    {
        return resS_NOT_FOUND;
    }

    const CMikeyKey& rKey = m_pMaterial->m_vecKeys[m_uNextKey];
    rTek = rKey;
    if (!rKey.IsTek())
    {
        const SMikeyKeyMaterial& rst = *m_pMaterial;
        const auto Derive = [&](CMikeyPrf::EConstant eConstant, CBlob& rblob) {
            return CMikeyPrf::GenerateKeyFromTgk(rKey.m_blobKey, eConstant, m_uCsId, rst.m_uCsbId, rst.m_blobRandom,
                                                 uKeyLength, rblob);
        };

        JxResult res = Derive(CMikeyPrf::eTEK, rTek.m_blobKey);
        if (JxSucceeded(res) && !rKey.HasSalt())
        {
            res = Derive(CMikeyPrf::eSALTING, rTek.m_blobSalt);
        }
        if (JxFailed(res))
        {
            return res;
        }
        rTek.m_eKeyType = CMikeyKey::eTEK_SALT;
    }
    ++m_uNextKey;
    return resS_OK;
}

} // namespace JxTech
